/*
 * Describes the plane to the class system and builds one from a width and a height. The member
 * table ties each key to its accessors and its runtime parameter, and the class record joins that
 * table with the functions that create the public object and its runtime shape.
 */
#include "ZandorKit/classes/VORPlane.h"

#include "ZandorKit/classes/VORParametricGeometryInternal.h"

// The parameter given here must be the one the accessors in VORPlane.h use. The corner keys go
// with the chamfer parameters.
static constexpr VORMember kMembers[] = {
    VORParameter<&VORPlane::width, &VORPlane::setWidth>("width"_hb, kZDRParameterWidth),
    VORParameter<&VORPlane::height, &VORPlane::setHeight>("height"_hb, kZDRParameterHeight),
    VORParameter<&VORPlane::cornerRadius, &VORPlane::setCornerRadius>(
        "cornerRadius"_hb, kZDRParameterChamferRadius),
    VORParameter<&VORPlane::widthSegmentCount, &VORPlane::setWidthSegmentCount>(
        "widthSegmentCount"_hb, kZDRParameterWidthSegmentCount),
    VORParameter<&VORPlane::heightSegmentCount, &VORPlane::setHeightSegmentCount>(
        "heightSegmentCount"_hb, kZDRParameterHeightSegmentCount),
    VORParameter<&VORPlane::cornerSegmentCount, &VORPlane::setCornerSegmentCount>(
        "cornerSegmentCount"_hb, kZDRParameterChamferSegmentCount),
};

constinit VORClass kVORPlaneClass{{
    .name = "VORPlane",
    .base = &kVORParametricGeometryClass,
    .members = kMembers,
    .create = HBCreateInstance<VORPlane>,
    .createCoreObject = VORCreateShape<kZDRPlaneCallBacks>,
}};

// Sets only the two sizes: corners and segment counts stay as VORCreate leaves them.
HBRef<VORPlane> VORPlane::planeWithWidth(double width, double height)
{
    auto plane = VORCreate<VORPlane>();
    plane->setWidth(width);
    plane->setHeight(height);
    return plane;
}
