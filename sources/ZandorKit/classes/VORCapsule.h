/*
 * Offers a capsule shape whose sizes and segment counts are not fields of their own: each accessor
 * hands a parameter key to size, setSize, count or setCount of the parametric base. A getter and
 * its setter must name the same key, or a value that is set is not the one read back.
 */
#pragma once

#include "ZandorKit/classes/VORParametricGeometry.h"

extern VORClass kVORCapsuleClass;

// A cylinder with round ends, which belong to the height.
struct VORCapsule : VORParametricGeometry {
    static constexpr VORClass& kClass = kVORCapsuleClass;

    static HBRef<VORCapsule> capsuleWithCapRadius(double capRadius, double height);
    HBRef<VORCapsule> presentationCapsule() const
    {
        return HBCast<VORCapsule>(presentationInstance());
    }
    HBRef<VORCapsule> copy() const { return VORCopy(this); }

    double capRadius() const { return size(kZDRParameterRadius); }
    void setCapRadius(double radius) { setSize(kZDRParameterRadius, radius); }
    // Measured over both caps: a capsule of height 4 and cap radius 1 has a straight part of 4 - 2
    // * 1 = 2.
    double height() const { return size(kZDRParameterHeight); }
    void setHeight(double height) { setSize(kZDRParameterHeight, height); }

    int64_t radialSegmentCount() const { return count(kZDRParameterRadialSegmentCount); }
    void setRadialSegmentCount(int64_t count) { setCount(kZDRParameterRadialSegmentCount, count); }
    int64_t heightSegmentCount() const { return count(kZDRParameterHeightSegmentCount); }
    void setHeightSegmentCount(int64_t count) { setCount(kZDRParameterHeightSegmentCount, count); }
    int64_t capSegmentCount() const { return count(kZDRParameterCapSegmentCount); }
    void setCapSegmentCount(int64_t count) { setCount(kZDRParameterCapSegmentCount, count); }
};
