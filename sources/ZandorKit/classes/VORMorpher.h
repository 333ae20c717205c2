#pragma once

#include "ZandorKit/classes/VOREntity.h"

struct ZDRMorph;

extern VORClass kVORMorpherClass;

// Blends the shapes of the nodes that carry it.
struct VORMorpher : VOREntity {
    static constexpr VORClass& kClass = kVORMorpherClass;

    static HBRef<VORMorpher> morpherWithMorphRef(ZDRMorph* morph); // the one that stands for it
    HBRef<ZDRMorph> morphRef() const;
    HBRef<VORMorpher> copy() const { return VORCopy(this); }

protected:
    VORMorpher();
};
