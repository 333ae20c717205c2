/*
 * Declares a torus whose measures live as parameters in the parametric base class, with no fields
 * of its own. The radii and the span go through size() and setSize(), the numbers of segments
 * through count() and setCount(). A getter and its setter must name the same parameter.
 */
#pragma once

#include "ZandorKit/classes/VORParametricGeometry.h"

extern VORClass kVORTorusClass;

// A pipe that goes round the y axis.
struct VORTorus : VORParametricGeometry {
    static constexpr VORClass& kClass = kVORTorusClass;

    // Radii of 2 and 0.5 give a ring that reaches from 1.5 to 2.5 from the axis, since ringRadius
    // ends in the middle of the pipe.
    static HBRef<VORTorus> torusWithRingRadius(double ringRadius, double pipeRadius);
    HBRef<VORTorus> presentationTorus() const { return HBCast<VORTorus>(presentationInstance()); }
    HBRef<VORTorus> copy() const { return VORCopy(this); }

    double ringRadius() const { return size(kZDRParameterRingRadius); } // to the middle of the pipe
    void setRingRadius(double radius) { setSize(kZDRParameterRingRadius, radius); }
    double pipeRadius() const { return size(kZDRParameterPipeRadius); }
    void setPipeRadius(double radius) { setSize(kZDRParameterPipeRadius, radius); }
    double radialSpan() const
    {
        return size(kZDRParameterRadialSpan);
    } // the part of a full turn that it covers
    void setRadialSpan(double span) { setSize(kZDRParameterRadialSpan, span); }

    int64_t ringSegmentCount() const { return count(kZDRParameterRingSegmentCount); }
    void setRingSegmentCount(int64_t count) { setCount(kZDRParameterRingSegmentCount, count); }
    int64_t pipeSegmentCount() const { return count(kZDRParameterPipeSegmentCount); }
    void setPipeSegmentCount(int64_t count) { setCount(kZDRParameterPipeSegmentCount, count); }
};
