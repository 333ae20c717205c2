#include "ZandorRuntime/Math/ZDRMirror.h"

#include <cmath>

bool ZDRMatrix4x4IsMirror(const ZDRMatrix4x4& matrix)
{
    double determinant = ZDRMatrix4x4Dot(matrix);
    if (!(determinant < 0))
        return false;
    // That of something flat is 0 but for rounding once it has been turned.
    double size = 0;
    for (int i : {0, 1, 2, 4, 5, 6, 8, 9, 10})
        size += std::abs(matrix.m[i]);
    return determinant < -1e-15 * size * size * size;
}
