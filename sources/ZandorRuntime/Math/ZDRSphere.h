#pragma once

#include "ZandorRuntime/Math/ZDRVector3.h"

struct ZDRSegment3;

// A negative radius marks the empty sphere, which bounds nothing.
struct ZDRSphere {
    ZDRVector3 center;
    double radius = 0;
    bool operator==(const ZDRSphere&) const = default;
};

inline void ZDRSphereMake(ZDRSphere* sphere, const ZDRVector3& center, double radius)
{
    *sphere = {center, radius};
}

inline bool ZDRSphereIsEqualToSphere(const ZDRSphere& a, const ZDRSphere& b)
{
    return &a == &b || a == b;
}

bool ZDRSphereContainsPoint(const ZDRSphere& sphere, const ZDRVector3& point);
bool ZDRSphereContainsSegment3(const ZDRSphere& sphere, const ZDRSegment3& segment);

// The smallest sphere around both.
void ZDRSphereMakeByMergingSpheres(ZDRSphere* result, const ZDRSphere& a, const ZDRSphere& b);

// The radius grows with the longest axis of the matrix.
void ZDRSphereXFormMatrix4x4(const ZDRSphere& sphere, const ZDRMatrix4x4& m, ZDRSphere* result);
