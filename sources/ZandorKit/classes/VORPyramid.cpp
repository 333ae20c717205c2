/*
 * Describes the pyramid to the class system and builds one from its three sizes. Access by key
 * goes through the member table to the accessors of VORPyramid.h, while the class record names the
 * callbacks from which the runtime shape is created.
 */
#include "ZandorKit/classes/VORPyramid.h"

#include "ZandorKit/classes/VORParametricGeometryInternal.h"

// An entry names its parameter a second time, beside the accessors that already use it. The two
// must agree, or the key and the method would stand for different values.
static constexpr VORMember kMembers[] = {
    VORParameter<&VORPyramid::width, &VORPyramid::setWidth>("width"_hb, kZDRParameterWidth),
    VORParameter<&VORPyramid::height, &VORPyramid::setHeight>("height"_hb, kZDRParameterHeight),
    VORParameter<&VORPyramid::length, &VORPyramid::setLength>("length"_hb, kZDRParameterLength),
    VORParameter<&VORPyramid::widthSegmentCount, &VORPyramid::setWidthSegmentCount>(
        "widthSegmentCount"_hb, kZDRParameterWidthSegmentCount),
    VORParameter<&VORPyramid::heightSegmentCount, &VORPyramid::setHeightSegmentCount>(
        "heightSegmentCount"_hb, kZDRParameterHeightSegmentCount),
    VORParameter<&VORPyramid::lengthSegmentCount, &VORPyramid::setLengthSegmentCount>(
        "lengthSegmentCount"_hb, kZDRParameterLengthSegmentCount),
};

constinit VORClass kVORPyramidClass{{
    .name = "VORPyramid",
    .base = &kVORParametricGeometryClass,
    .members = kMembers,
    .create = HBCreateInstance<VORPyramid>,
    .createCoreObject = VORCreateShape<kZDRPyramidCallBacks>,
}};

// The segment counts are left as VORCreate gives them; VORGeometry::pyramidWithWidth adds those
// from options afterwards.
HBRef<VORPyramid> VORPyramid::pyramidWithWidth(double width, double height, double length)
{
    auto pyramid = VORCreate<VORPyramid>();
    pyramid->setWidth(width);
    pyramid->setHeight(height);
    pyramid->setLength(length);
    return pyramid;
}
