#pragma once

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

// Whether a matrix makes mirror images of shapes. What it makes flat has none.
bool ZDRMatrix4x4IsMirror(const ZDRMatrix4x4& matrix);

// For normals that are drawn. Those of what a matrix makes flat stand upright on it, of any length.
ZDRMatrix4x4 ZDRMatrix4x4GetNormalMatrix(const ZDRMatrix4x4& matrix);
