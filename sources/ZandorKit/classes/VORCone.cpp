/*
 * Describes the cone as a public class and creates cones. The member table ties each property name
 * to its accessors and its shape parameter, and the class record adds how an instance and its core
 * object are made.
 */
#include "ZandorKit/classes/VORCone.h"

#include "ZandorKit/classes/VORParametricGeometryInternal.h"

static constexpr VORMember kMembers[] = {
    VORParameter<&VORCone::topRadius, &VORCone::setTopRadius>(
        "topRadius"_hb, kZDRParameterTopRadius),
    VORParameter<&VORCone::height, &VORCone::setHeight>("height"_hb, kZDRParameterHeight),
    VORParameter<&VORCone::bottomRadius, &VORCone::setBottomRadius>(
        "bottomRadius"_hb, kZDRParameterBottomRadius),
    VORParameter<&VORCone::radialSegmentCount, &VORCone::setRadialSegmentCount>(
        "radialSegmentCount"_hb, kZDRParameterRadialSegmentCount),
    VORParameter<&VORCone::heightSegmentCount, &VORCone::setHeightSegmentCount>(
        "heightSegmentCount"_hb, kZDRParameterHeightSegmentCount),
};

constinit VORClass kVORConeClass{{
    .name = "VORCone",
    .base = &kVORParametricGeometryClass,
    .members = kMembers,
    .create = HBCreateInstance<VORCone>,
    .createCoreObject = VORCreateShape<kZDRConeCallBacks>,
}};

HBRef<VORCone> VORCone::coneWithTopRadius(double topRadius, double bottomRadius, double height)
{
    // The sizes go through the ordinary setters; both segment counts stay as a new cone has them.
    auto cone = VORCreate<VORCone>();
    cone->setTopRadius(topRadius);
    cone->setBottomRadius(bottomRadius);
    cone->setHeight(height);
    return cone;
}
