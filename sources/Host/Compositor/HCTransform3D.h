#pragma once

// A transform of row vectors, p' = p m, row by row:
//
//   m[0]   m[1]   m[2]   m[3]      image of the x axis, 0
//   m[4]   m[5]   m[6]   m[7]      image of the y axis, 0
//   m[8]   m[9]   m[10]  m[11]     image of the z axis, 0
//   m[12]  m[13]  m[14]  m[15]     translation,         1
//
// The functions that compute with it are in ZandorRuntime/Math/ZDRMatrix4x4.h.
struct HCTransform3D {
    double m[16] = {};
    bool operator==(const HCTransform3D&) const = default;
};

inline constexpr HCTransform3D kHCTransform3DIdentity{
    {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}};
