#pragma once

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

// Positions, directions and scales.
using VORVector3 = ZDRVector3;

// A rotation as an axis and an angle in radians, or a quaternion.
using VORVector4 = ZDRVector4;

inline bool VORVector3EqualToVector3(const VORVector3& a, const VORVector3& b)
{
    return a == b;
}

inline bool VORVector4EqualToVector4(const VORVector4& a, const VORVector4& b)
{
    return a == b;
}
