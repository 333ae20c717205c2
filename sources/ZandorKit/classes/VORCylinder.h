/*
 * Offers a cylinder shape whose values live in the parametric base under parameter keys. Sizes,
 * the radial span among them, pass through size and setSize as doubles, while segment counts pass
 * through count and setCount as 64-bit integers.
 */
#pragma once

#include "ZandorKit/classes/VORParametricGeometry.h"

extern VORClass kVORCylinderClass;

// Its materials are for the side, the top and the bottom.
struct VORCylinder : VORParametricGeometry {
    static constexpr VORClass& kClass = kVORCylinderClass;

    static HBRef<VORCylinder> cylinderWithRadius(double radius, double height);
    HBRef<VORCylinder> presentationCylinder() const
    {
        return HBCast<VORCylinder>(presentationInstance());
    }
    HBRef<VORCylinder> copy() const { return VORCopy(this); }

    // The key must agree with the one that the member table gives for "radius", and likewise for
    // the other accessors; otherwise access by name and by method would reach different
    // parameters.
    double radius() const { return size(kZDRParameterRadius); }
    void setRadius(double radius) { setSize(kZDRParameterRadius, radius); }
    double height() const { return size(kZDRParameterHeight); }
    void setHeight(double height) { setSize(kZDRParameterHeight, height); }
    double radialSpan() const
    {
        return size(kZDRParameterRadialSpan);
    } // the part of a full turn that it covers
    void setRadialSpan(double span) { setSize(kZDRParameterRadialSpan, span); }

    int64_t radialSegmentCount() const { return count(kZDRParameterRadialSegmentCount); }
    void setRadialSegmentCount(int64_t count) { setCount(kZDRParameterRadialSegmentCount, count); }
    int64_t heightSegmentCount() const { return count(kZDRParameterHeightSegmentCount); }
    void setHeightSegmentCount(int64_t count) { setCount(kZDRParameterHeightSegmentCount, count); }
};
