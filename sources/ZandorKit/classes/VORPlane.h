/*
 * Declares a plane that has no fields of its own. Each size goes through size and setSize of the
 * base class and each number of segments through count and setCount, with a runtime parameter to
 * say which is meant. The member table in VORPlane.cpp offers the same accessors by key.
 */
#pragma once

#include "ZandorKit/classes/VORParametricGeometry.h"

extern VORClass kVORPlaneClass;

// A rectangle in the plane z = 0 that faces +z. Its corners can be round.
struct VORPlane : VORParametricGeometry {
    static constexpr VORClass& kClass = kVORPlaneClass;

    static HBRef<VORPlane> planeWithWidth(double width, double height);
    HBRef<VORPlane> presentationPlane() const { return HBCast<VORPlane>(presentationInstance()); }
    HBRef<VORPlane> copy() const { return VORCopy(this); }

    double width() const { return size(kZDRParameterWidth); }
    void setWidth(double width) { setSize(kZDRParameterWidth, width); }
    double height() const { return size(kZDRParameterHeight); }
    void setHeight(double height) { setSize(kZDRParameterHeight, height); }
    // Runs on the chamfer parameter, as does cornerSegmentCount, so look for that word on the
    // runtime's side.
    double cornerRadius() const { return size(kZDRParameterChamferRadius); }
    void setCornerRadius(double radius) { setSize(kZDRParameterChamferRadius, radius); }

    int64_t widthSegmentCount() const { return count(kZDRParameterWidthSegmentCount); }
    // The argument hides the inherited count() in this body, so a setter that has to read the old
    // value must call the getter.
    void setWidthSegmentCount(int64_t count) { setCount(kZDRParameterWidthSegmentCount, count); }
    int64_t heightSegmentCount() const { return count(kZDRParameterHeightSegmentCount); }
    void setHeightSegmentCount(int64_t count) { setCount(kZDRParameterHeightSegmentCount, count); }
    int64_t cornerSegmentCount() const
    {
        return count(kZDRParameterChamferSegmentCount);
    } // of each round corner
    void setCornerSegmentCount(int64_t count) { setCount(kZDRParameterChamferSegmentCount, count); }
};
