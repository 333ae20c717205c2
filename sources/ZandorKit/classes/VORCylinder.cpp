/*
 * Describes the cylinder as a public class and creates cylinders. The member table ties property
 * names to accessors and shape parameters, with the radial span flagged as hidden, and the class
 * record adds how an instance and its core object are made.
 */
#include "ZandorKit/classes/VORCylinder.h"

#include "ZandorKit/classes/VORParametricGeometryInternal.h"

static constexpr VORMember kMembers[] = {
    VORParameter<&VORCylinder::radius, &VORCylinder::setRadius>("radius"_hb, kZDRParameterRadius),
    VORParameter<&VORCylinder::height, &VORCylinder::setHeight>("height"_hb, kZDRParameterHeight),
    VORParameter<&VORCylinder::radialSegmentCount, &VORCylinder::setRadialSegmentCount>(
        "radialSegmentCount"_hb, kZDRParameterRadialSegmentCount),
    VORParameter<&VORCylinder::heightSegmentCount, &VORCylinder::setHeightSegmentCount>(
        "heightSegmentCount"_hb, kZDRParameterHeightSegmentCount),
    VORParameter<&VORCylinder::radialSpan, &VORCylinder::setRadialSpan>(
        "radialSpan"_hb, kZDRParameterRadialSpan, kVORMemberHidden),
};

constinit VORClass kVORCylinderClass{{
    .name = "VORCylinder",
    .base = &kVORParametricGeometryClass,
    .members = kMembers,
    .create = HBCreateInstance<VORCylinder>,
    .createCoreObject = VORCreateShape<kZDRCylinderCallBacks>,
}};

HBRef<VORCylinder> VORCylinder::cylinderWithRadius(double radius, double height)
{
    // Only radius and height are given; the span and the segment counts stay as a new cylinder has
    // them.
    auto cylinder = VORCreate<VORCylinder>();
    cylinder->setRadius(radius);
    cylinder->setHeight(height);
    return cylinder;
}
