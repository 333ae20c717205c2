#pragma once

#include "ZandorKit/classes/VORAnimatable.h"

struct VORNode;
struct ZDRSkinner;

extern VORClass kVORSkinnerClass;

// Bends a node's geometry with the joints of a skeleton.
struct VORSkinner : VORAnimatable {
    static constexpr VORClass& kClass = kVORSkinnerClass;

    static HBRef<VORSkinner> skinnerWithSkinnerRef(ZDRSkinner* skinner); // that stands for it
    HBRef<ZDRSkinner> skinnerRef() const;
    HBRef<VORSkinner> copy() const { return VORCopy(this); }

    HBRef<VORNode> skeleton() const; // the root of the joints
    void setSkeleton(const HBRef<VORNode>& skeleton);

protected:
    VORSkinner();
};
