/*
 * Declares a pyramid with three sizes and a number of segments for each direction. Nothing is
 * stored here: the accessors pass a runtime parameter to the base class, which reads or changes
 * the value. Sizes are doubles and segment counts are whole numbers, so they take different pairs
 * of base methods.
 */
#pragma once

#include "ZandorKit/classes/VORParametricGeometry.h"

extern VORClass kVORPyramidClass;

// Its base lies in the plane y = 0.
struct VORPyramid : VORParametricGeometry {
    static constexpr VORClass& kClass = kVORPyramidClass;

    static HBRef<VORPyramid> pyramidWithWidth(double width, double height, double length);
    // Gives the presentation instance its own type, so width() and the others can be read from it
    // directly.
    HBRef<VORPyramid> presentationPyramid() const
    {
        return HBCast<VORPyramid>(presentationInstance());
    }
    HBRef<VORPyramid> copy() const { return VORCopy(this); }

    double width() const { return size(kZDRParameterWidth); }
    void setWidth(double width) { setSize(kZDRParameterWidth, width); }
    double height() const { return size(kZDRParameterHeight); }
    void setHeight(double height) { setSize(kZDRParameterHeight, height); }
    double length() const { return size(kZDRParameterLength); }
    void setLength(double length) { setSize(kZDRParameterLength, length); }

    int64_t widthSegmentCount() const { return count(kZDRParameterWidthSegmentCount); }
    // As in VORPlane, the argument hides the inherited count() within the body.
    void setWidthSegmentCount(int64_t count) { setCount(kZDRParameterWidthSegmentCount, count); }
    int64_t heightSegmentCount() const { return count(kZDRParameterHeightSegmentCount); }
    void setHeightSegmentCount(int64_t count) { setCount(kZDRParameterHeightSegmentCount, count); }
    int64_t lengthSegmentCount() const { return count(kZDRParameterLengthSegmentCount); }
    void setLengthSegmentCount(int64_t count) { setCount(kZDRParameterLengthSegmentCount, count); }
};
