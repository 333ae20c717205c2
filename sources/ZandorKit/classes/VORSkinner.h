#pragma once

#include "ZandorKit/classes/VORAnimatable.h"

struct VORGeometry;
struct VORNode;
struct ZDRSkinner;

extern VORClass kVORSkinnerClass;

// Bends a node's geometry with the joints of a skeleton. Loaded characters have one. The clone of a
// node above both the mesh and its joints has joints of its own. A copy of the mesh alone follows
// those of the original until it gets others:
//
//   auto twin = mesh->copy();
//   twin->skinner()->setSkeleton(otherHips);
//
// Each node has a skinner of its own. One that is set for a second node, such as a coat with the
// vertices of the body, is copied.
struct VORSkinner : VORAnimatable {
    static constexpr VORClass& kClass = kVORSkinnerClass;

    // The one that stands for it. Skinners are made from numbers with ZDRSkin.h and ZDRSkinner.h.
    static HBRef<VORSkinner> skinnerWithSkinnerRef(ZDRSkinner* skinner);
    HBRef<ZDRSkinner> skinnerRef() const;
    HBRef<VORSkinner> copy() const { return VORCopy(this); } // with the same skin and joints

    // The root of the joints. Another one must be built like it, or have nodes with the joints'
    // names; else, after a warning, the old one stays. Null leaves the joints as they are.
    HBRef<VORNode> skeleton() const;
    void setSkeleton(const HBRef<VORNode>& skeleton);
    int64_t countOfJoints() const;
    HBRef<VORNode> objectInJointsAtIndex(int64_t index) const; // null outside

    HBRef<VORGeometry> baseGeometry() const;                  // as it is at rest
    void setBaseGeometry(const HBRef<VORGeometry>& geometry); // at once

protected:
    VORSkinner();
    HBRef<VORObject> createCopy() const override;

private:
    friend VORNode;
    friend struct VORSkinnerReserved;
    HBWeak<VORNode> node; // that it belongs to
};
