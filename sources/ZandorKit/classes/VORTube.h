/*
 * Gives the sizes and segment counts of a tube as typed accessors. The class has no fields: each
 * accessor hands a parameter number to the base class, which reads or writes the value, so copies
 * and presentation objects work with the same code.
 */
#pragma once

#include "ZandorKit/classes/VORParametricGeometry.h"

extern VORClass kVORTubeClass;

// Its materials are for the outside, the inside, the top and the bottom.
struct VORTube : VORParametricGeometry {
    static constexpr VORClass& kClass = kVORTubeClass;

    static HBRef<VORTube> tubeWithInnerRadius(
        double innerRadius, double outerRadius, double height);
    // Null when the presentation instance isn't a tube.
    HBRef<VORTube> presentationTube() const { return HBCast<VORTube>(presentationInstance()); }
    HBRef<VORTube> copy() const { return VORCopy(this); }

    double innerRadius() const { return size(kZDRParameterInnerRadius); }
    void setInnerRadius(double radius) { setSize(kZDRParameterInnerRadius, radius); }
    double outerRadius() const { return size(kZDRParameterOuterRadius); }
    void setOuterRadius(double radius) { setSize(kZDRParameterOuterRadius, radius); }
    double height() const { return size(kZDRParameterHeight); }
    void setHeight(double height) { setSize(kZDRParameterHeight, height); }
    double radialSpan() const
    {
        return size(kZDRParameterRadialSpan);
    } // the part of a full turn that it covers
    // A share of the turn, not an angle: 0.5 is half a tube.
    void setRadialSpan(double span) { setSize(kZDRParameterRadialSpan, span); }

    // Segment counts go through count and setCount as whole numbers, while sizes go through size
    // and setSize as doubles.
    int64_t radialSegmentCount() const { return count(kZDRParameterRadialSegmentCount); }
    void setRadialSegmentCount(int64_t count) { setCount(kZDRParameterRadialSegmentCount, count); }
    int64_t heightSegmentCount() const { return count(kZDRParameterHeightSegmentCount); }
    void setHeightSegmentCount(int64_t count) { setCount(kZDRParameterHeightSegmentCount, count); }
};
