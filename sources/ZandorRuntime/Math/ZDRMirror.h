#pragma once

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

// Whether a matrix makes mirror images of shapes. What it makes flat has none.
bool ZDRMatrix4x4IsMirror(const ZDRMatrix4x4& matrix);
