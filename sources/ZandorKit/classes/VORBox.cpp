/*
 * Registers the box as a parametric geometry and makes boxes of a given size. The member table
 * joins a script name and a pair of accessors to a parameter key. The factory first creates the
 * object and then sizes it through the same setters that other callers use.
 */
#include "ZandorKit/classes/VORBox.h"

#include "ZandorKit/classes/VORParametricGeometryInternal.h"

// The key in a row has to be the one that its accessors use in the header, or the two would speak
// of different parameters.
static constexpr VORMember kMembers[] = {
    VORParameter<&VORBox::width, &VORBox::setWidth>("width"_hb, kZDRParameterWidth),
    VORParameter<&VORBox::height, &VORBox::setHeight>("height"_hb, kZDRParameterHeight),
    VORParameter<&VORBox::length, &VORBox::setLength>("length"_hb, kZDRParameterLength),
    VORParameter<&VORBox::chamferRadius, &VORBox::setChamferRadius>(
        "chamferRadius"_hb, kZDRParameterChamferRadius),
    VORParameter<&VORBox::widthSegmentCount, &VORBox::setWidthSegmentCount>(
        "widthSegmentCount"_hb, kZDRParameterWidthSegmentCount),
    VORParameter<&VORBox::heightSegmentCount, &VORBox::setHeightSegmentCount>(
        "heightSegmentCount"_hb, kZDRParameterHeightSegmentCount),
    VORParameter<&VORBox::lengthSegmentCount, &VORBox::setLengthSegmentCount>(
        "lengthSegmentCount"_hb, kZDRParameterLengthSegmentCount),
    VORParameter<&VORBox::chamferSegmentCount, &VORBox::setChamferSegmentCount>(
        "chamferSegmentCount"_hb, kZDRParameterChamferSegmentCount),
};

constinit VORClass kVORBoxClass{{
    .name = "VORBox",
    .base = &kVORParametricGeometryClass,
    .members = kMembers,
    .create = HBCreateInstance<VORBox>,
    .createCoreObject = VORCreateShape<kZDRBoxCallBacks>,
}};

// Sets the three sizes and the chamfer; the segment counts stay as a new box has them.
HBRef<VORBox> VORBox::boxWithWidth(double width, double height, double length, double chamferRadius)
{
    auto box = VORCreate<VORBox>();
    box->setWidth(width);
    box->setHeight(height);
    box->setLength(length);
    box->setChamferRadius(chamferRadius);
    return box;
}
