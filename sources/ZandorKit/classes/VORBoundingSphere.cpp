/*
 * Registers the sphere under its script name and writes its centre and radius as text.
 */
#include "ZandorKit/classes/VORBoundingSphere.h"

#include "Host/Base/HBFormat.h"

// The radius comes with its setter, the centre with its getter alone, so this table offers no way
// to move the sphere.
static constexpr VORMember kMembers[] = {
    VORProperty<&VORBoundingSphere::center>("center"_hb),
    VORProperty<&VORBoundingSphere::radius, &VORBoundingSphere::setRadius>("radius"_hb),
};

constinit VORClass kVORBoundingSphereClass{{
    .name = "VORBoundingSphere",
    .base = &kVORObjectClass,
    .members = kMembers,
    .create = HBCreateInstance<VORBoundingSphere>,
}};

HBRef<HBString> VORBoundingSphere::description() const
{
    return HBStringCreateWithFormat(
        "bsphere %p - center:[%f %f %f] radius:%f", this, middle.x, middle.y, middle.z, size);
}
