#pragma once

#include "ZandorKit/classes/VORParametricGeometry.h"

extern VORClass kVORConeClass;

// One of the radii may be 0. Its materials are for the side, the top and the bottom. The side
// has horizontal normals: it is lit like a cylinder.
struct VORCone : VORParametricGeometry {
    static constexpr VORClass& kClass = kVORConeClass;

    static HBRef<VORCone> coneWithTopRadius(double topRadius, double bottomRadius, double height);
    HBRef<VORCone> presentationCone() const { return HBCast<VORCone>(presentationInstance()); }
    HBRef<VORCone> copy() const { return VORCopy(this); }

    double topRadius() const { return size(kZDRParameterTopRadius); }
    void setTopRadius(double radius) { setSize(kZDRParameterTopRadius, radius); }
    double bottomRadius() const { return size(kZDRParameterBottomRadius); }
    void setBottomRadius(double radius) { setSize(kZDRParameterBottomRadius, radius); }
    double height() const { return size(kZDRParameterHeight); }
    void setHeight(double height) { setSize(kZDRParameterHeight, height); }

    int64_t radialSegmentCount() const { return count(kZDRParameterRadialSegmentCount); }
    void setRadialSegmentCount(int64_t count) { setCount(kZDRParameterRadialSegmentCount, count); }
    int64_t heightSegmentCount() const { return count(kZDRParameterHeightSegmentCount); }
    void setHeightSegmentCount(int64_t count) { setCount(kZDRParameterHeightSegmentCount, count); }
};
