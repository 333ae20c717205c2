/*
 * Describes the tube to the class system and builds tubes from three sizes. The member table joins
 * names for key access to the accessors and to the runtime's parameter numbers, and the class
 * record names the functions that create the object and its core shape.
 */
#include "ZandorKit/classes/VORTube.h"

#include "ZandorKit/classes/VORParametricGeometryInternal.h"

static constexpr VORMember kMembers[] = {
    VORParameter<&VORTube::innerRadius, &VORTube::setInnerRadius>(
        "innerRadius"_hb, kZDRParameterInnerRadius),
    VORParameter<&VORTube::outerRadius, &VORTube::setOuterRadius>(
        "outerRadius"_hb, kZDRParameterOuterRadius),
    VORParameter<&VORTube::height, &VORTube::setHeight>("height"_hb, kZDRParameterHeight),
    VORParameter<&VORTube::radialSegmentCount, &VORTube::setRadialSegmentCount>(
        "radialSegmentCount"_hb, kZDRParameterRadialSegmentCount),
    VORParameter<&VORTube::heightSegmentCount, &VORTube::setHeightSegmentCount>(
        "heightSegmentCount"_hb, kZDRParameterHeightSegmentCount),
    VORParameter<&VORTube::radialSpan, &VORTube::setRadialSpan>(
        "radialSpan"_hb, kZDRParameterRadialSpan, kVORMemberHidden),
};

// The callbacks given to VORCreateShape decide which shape the runtime builds, so they must fit
// the parameters in the table.
constinit VORClass kVORTubeClass{{
    .name = "VORTube",
    .base = &kVORParametricGeometryClass,
    .members = kMembers,
    .create = HBCreateInstance<VORTube>,
    .createCoreObject = VORCreateShape<kZDRTubeCallBacks>,
}};

HBRef<VORTube> VORTube::tubeWithInnerRadius(double innerRadius, double outerRadius, double height)
{
    auto tube = VORCreate<VORTube>();
    // Span and segment counts aren't touched and stay as creation left them.
    tube->setInnerRadius(innerRadius);
    tube->setOuterRadius(outerRadius);
    tube->setHeight(height);
    return tube;
}
