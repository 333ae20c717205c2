#pragma once

#include "ZandorKit/classes/VORParametricGeometry.h"

extern VORClass kVORSphereClass;

struct VORSphere : VORParametricGeometry {
    static constexpr VORClass& kClass = kVORSphereClass;

    static HBRef<VORSphere> sphereWithRadius(double radius);
    HBRef<VORSphere> presentationSphere() const
    {
        return HBCast<VORSphere>(presentationInstance());
    }
    HBRef<VORSphere> copy() const { return VORCopy(this); }

    double radius() const { return size(kZDRParameterRadius); }
    void setRadius(double radius) { setSize(kZDRParameterRadius, radius); }
    double radialSpan() const
    {
        return size(kZDRParameterRadialSpan);
    } // the part of a full turn that it covers
    void setRadialSpan(double span) { setSize(kZDRParameterRadialSpan, span); }

    int64_t segmentCount() const { return count(kZDRParameterSegmentCount); }
    void setSegmentCount(int64_t count) { setCount(kZDRParameterSegmentCount, count); }

    // Of triangles of nearly equal size.
    bool isGeodesic() const;
    void setGeodesic(bool isGeodesic);
    // Only the upper half, open below, with the box of the whole. A sphere is one of the two at
    // most.
    bool isHemispheric() const;
    bool hemispheric() const { return isHemispheric(); }
    void setHemispheric(bool isHemispheric);
};
