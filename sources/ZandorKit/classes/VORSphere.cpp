/*
 * Describes a sphere by parameters that its parametric base class stores. Radius, span and segment
 * count have a parameter each, while geodesic and hemispheric are two readings of a single one,
 * kZDRParameterSphereType. Setting one of them to true therefore ends the other.
 */
#include "ZandorKit/classes/VORSphere.h"

#include "ZandorKit/classes/VORParametricGeometryInternal.h"
#include "ZandorRuntime/Primitives/ZDRPrimitiveMeshes.h"

static constexpr VORMember kMembers[] = {
    VORParameter<&VORSphere::radius, &VORSphere::setRadius>("radius"_hb, kZDRParameterRadius),
    VORProperty<&VORSphere::isGeodesic, &VORSphere::setGeodesic>("geodesic"_hb),
    VORProperty<&VORSphere::isHemispheric, &VORSphere::setHemispheric>("hemispheric"_hb),
    VORParameter<&VORSphere::segmentCount, &VORSphere::setSegmentCount>(
        "segmentCount"_hb, kZDRParameterSegmentCount),
    VORParameter<&VORSphere::radialSpan, &VORSphere::setRadialSpan>(
        "radialSpan"_hb, kZDRParameterRadialSpan, kVORMemberHidden),
};

constinit VORClass kVORSphereClass{{
    .name = "VORSphere",
    .base = &kVORParametricGeometryClass,
    .members = kMembers,
    .create = HBCreateInstance<VORSphere>,
    .createCoreObject = VORCreateShape<kZDRSphereCallBacks>,
}};

HBRef<VORSphere> VORSphere::sphereWithRadius(double radius)
{
    auto sphere = VORCreate<VORSphere>();
    sphere->setRadius(radius);
    return sphere;
}

bool VORSphere::isGeodesic() const
{
    return count(kZDRParameterSphereType) == kZDRSphereGeodesic;
}

void VORSphere::setGeodesic(bool isGeodesic)
{
    // Writes only on a change, since false is stored as 0 for both kinds. Without the test,
    // setGeodesic(false) on a hemisphere would make it a whole sphere.
    if (isGeodesic != this->isGeodesic())
        setCount(kZDRParameterSphereType, isGeodesic ? kZDRSphereGeodesic : 0);
}

bool VORSphere::isHemispheric() const
{
    return count(kZDRParameterSphereType) == kZDRSphereHemisphere;
}

void VORSphere::setHemispheric(bool isHemispheric)
{
    // Likewise, setHemispheric(false) must leave a geodesic sphere alone, while true replaces the
    // geodesic type.
    if (isHemispheric != this->isHemispheric())
        setCount(kZDRParameterSphereType, isHemispheric ? kZDRSphereHemisphere : 0);
}
