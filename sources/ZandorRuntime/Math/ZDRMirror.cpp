/*
 * Judges by the determinant whether a matrix mirrors or flattens, and builds matrices for normals
 * that work in the flat case too.
 */
#include "ZandorRuntime/Math/ZDRMirror.h"

#include <cmath>

// The determinant of something flat is 0 but for rounding once it has been turned.
static bool isFlat(const ZDRMatrix4x4& matrix, double determinant)
{
    // The cube of this sum grows with scale just as the determinant does, so small is not taken
    // for flat: a uniform scale of 1e-6 has 1e-18 against a limit of about 2.7e-32.
    double size = 0;
    for (int i : {0, 1, 2, 4, 5, 6, 8, 9, 10})
        size += std::abs(matrix.m[i]);
    return std::abs(determinant) <= 1e-15 * size * size * size;
}

bool ZDRMatrix4x4IsMirror(const ZDRMatrix4x4& matrix)
{
    double determinant = ZDRMatrix4x4Dot(matrix);
    return determinant < 0 && !isFlat(matrix, determinant);
}

ZDRMatrix4x4 ZDRMatrix4x4GetNormalMatrix(const ZDRMatrix4x4& matrix)
{
    ZDRMatrix4x4 result = kZDRMatrix4x4Identity;
    if (!isFlat(matrix, ZDRMatrix4x4Dot(matrix))) {
        ZDRMatrix4x4ComputeNormalMatrix(matrix, &result);
        return result;
    }
    // Cross products need no division by the determinant. A scale of (1, 1, 0) leaves only X cross
    // Y, so the third row is (0, 0, 1) and the others are zero.
    ZDRVector3 axes[3], normals[3];
    ZDRMatrix4x4GetAxis(matrix, &axes[0], &axes[1], &axes[2]);
    for (int i = 0; i < 3; i++) {
        ZDRVector3CrossProduct(axes[(i + 1) % 3], axes[(i + 2) % 3], &normals[i]);
        result.m[4 * i] = normals[i].x;
        result.m[4 * i + 1] = normals[i].y;
        result.m[4 * i + 2] = normals[i].z;
    }
    return result;
}
