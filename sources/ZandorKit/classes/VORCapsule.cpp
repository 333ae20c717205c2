/*
 * Registers the capsule as a parametric geometry and makes capsules of a given size. As with other
 * shapes, the member table joins script names and accessors to parameter keys, and the factory
 * sizes a new object through its setters.
 */
#include "ZandorKit/classes/VORCapsule.h"

#include "ZandorKit/classes/VORParametricGeometryInternal.h"

// Scripts say capRadius where the key is the general kZDRParameterRadius.
static constexpr VORMember kMembers[] = {
    VORParameter<&VORCapsule::capRadius, &VORCapsule::setCapRadius>(
        "capRadius"_hb, kZDRParameterRadius),
    VORParameter<&VORCapsule::height, &VORCapsule::setHeight>("height"_hb, kZDRParameterHeight),
    VORParameter<&VORCapsule::radialSegmentCount, &VORCapsule::setRadialSegmentCount>(
        "radialSegmentCount"_hb, kZDRParameterRadialSegmentCount),
    VORParameter<&VORCapsule::heightSegmentCount, &VORCapsule::setHeightSegmentCount>(
        "heightSegmentCount"_hb, kZDRParameterHeightSegmentCount),
    VORParameter<&VORCapsule::capSegmentCount, &VORCapsule::setCapSegmentCount>(
        "capSegmentCount"_hb, kZDRParameterCapSegmentCount),
};

constinit VORClass kVORCapsuleClass{{
    .name = "VORCapsule",
    .base = &kVORParametricGeometryClass,
    .members = kMembers,
    .create = HBCreateInstance<VORCapsule>,
    .createCoreObject = VORCreateShape<kZDRCapsuleCallBacks>,
}};

// Sets the two sizes; the three segment counts stay as a new capsule has them.
HBRef<VORCapsule> VORCapsule::capsuleWithCapRadius(double capRadius, double height)
{
    auto capsule = VORCreate<VORCapsule>();
    capsule->setCapRadius(capRadius);
    capsule->setHeight(height);
    return capsule;
}
