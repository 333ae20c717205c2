/*
 * Registers the box under its script name and writes its two corners as text.
 */
#include "ZandorKit/classes/VORBoundingBox.h"

#include "Host/Base/HBFormat.h"

// Both rows name a getter alone; setMin and setMax are there for callers in C++.
static constexpr VORMember kMembers[] = {
    VORProperty<&VORBoundingBox::min>("min"_hb),
    VORProperty<&VORBoundingBox::max>("max"_hb),
};

constinit VORClass kVORBoundingBoxClass{{
    .name = "VORBoundingBox",
    .base = &kVORObjectClass,
    .members = kMembers,
    .create = HBCreateInstance<VORBoundingBox>,
}};

HBRef<HBString> VORBoundingBox::description() const
{
    return HBStringCreateWithFormat("bbox %p - min:[%f %f %f] max:[%f %f %f]", this, minimum.x,
        minimum.y, minimum.z, maximum.x, maximum.y, maximum.z);
}
