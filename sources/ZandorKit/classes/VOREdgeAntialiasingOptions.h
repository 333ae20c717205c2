#pragma once

#include "ZandorKit/classes/VORObject.h"

struct VORGeometry;

extern VORClass kVOREdgeAntialiasingOptionsClass;

// How the open edges of a geometry are to be smoothed. This is kept and stored, but changes no
// picture. That of a geometry changes it; copies change nothing.
struct VOREdgeAntialiasingOptions : VORObject {
    static constexpr VORClass& kClass = kVOREdgeAntialiasingOptionsClass;

    static HBRef<VOREdgeAntialiasingOptions> options();
    HBRef<VOREdgeAntialiasingOptions> copy() const { return VORCopy(this); }

    bool isEnabled() const;
    void setEnabled(bool isEnabled);
    double trimFactor() const;
    void setTrimFactor(double factor);
    double minimumEdgeLength() const;
    void setMinimumEdgeLength(double length);
    double minimumEdgeAngle() const;
    void setMinimumEdgeAngle(double angle);
    double minimumTriangleArea() const;
    void setMinimumTriangleArea(double area);
    bool debugMode() const;
    void setDebugMode(bool isOn);

    void setParent(VORGeometry* geometry); // not kept

protected:
    VOREdgeAntialiasingOptions();

    HBRef<VORObject> createCopy() const override;

private:
    template <auto field, class T> void set(T value);
};
