/*
 * Gives names and types to the parameters of a box. The struct adds no fields: an accessor passes
 * a parameter key to the base, sizes as doubles through size and setSize, segment counts as 64-bit
 * integers through count and setCount. A further parameter needs a pair of accessors here and a
 * row in the member table of the source file.
 */
#pragma once

#include "ZandorKit/classes/VORParametricGeometry.h"

// Has to come before the struct, as kClass binds to it.
extern VORClass kVORBoxClass;

// A box. Each face takes a material of its own where there are several, in this order: front,
// right, back, left, top, bottom.
struct VORBox : VORParametricGeometry {
    // A reference, so templates that take T::kClass, such as VORWithCoreObject, reach the one
    // class object.
    static constexpr VORClass& kClass = kVORBoxClass;

    // Four doubles in a row: the compiler won't notice when two are swapped.
    static HBRef<VORBox> boxWithWidth(
        double width, double height, double length, double chamferRadius);
    HBRef<VORBox> presentationBox() const { return HBCast<VORBox>(presentationInstance()); }
    HBRef<VORBox> copy() const { return VORCopy(this); }

    double width() const { return size(kZDRParameterWidth); }
    void setWidth(double width) { setSize(kZDRParameterWidth, width); }
    double height() const { return size(kZDRParameterHeight); }
    void setHeight(double height) { setSize(kZDRParameterHeight, height); }
    double length() const { return size(kZDRParameterLength); }
    void setLength(double length) { setSize(kZDRParameterLength, length); }
    double chamferRadius() const { return size(kZDRParameterChamferRadius); } // rounds the edges
    void setChamferRadius(double radius) { setSize(kZDRParameterChamferRadius, radius); }

    int64_t widthSegmentCount() const { return count(kZDRParameterWidthSegmentCount); }
    void setWidthSegmentCount(int64_t count) { setCount(kZDRParameterWidthSegmentCount, count); }
    int64_t heightSegmentCount() const { return count(kZDRParameterHeightSegmentCount); }
    void setHeightSegmentCount(int64_t count) { setCount(kZDRParameterHeightSegmentCount, count); }
    int64_t lengthSegmentCount() const { return count(kZDRParameterLengthSegmentCount); }
    void setLengthSegmentCount(int64_t count) { setCount(kZDRParameterLengthSegmentCount, count); }
    int64_t chamferSegmentCount() const
    {
        return count(kZDRParameterChamferSegmentCount);
    } // across each edge
    void setChamferSegmentCount(int64_t count)
    {
        setCount(kZDRParameterChamferSegmentCount, count);
    }
};
