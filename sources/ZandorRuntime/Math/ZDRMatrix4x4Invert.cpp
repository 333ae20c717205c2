#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <cmath>
#include <utility>

// By cofactors, which are exact enough while the determinant has no cancellation. False, with
// nothing written, otherwise.
static bool invertAffine(const double* m, double* result)
{
    constexpr double kSmallest = 1e-60, kLargest = 1e60, kCancellation = 0.001;
    double c0 = m[5] * m[10] - m[6] * m[9];
    double c4 = m[6] * m[8] - m[4] * m[10];
    double c8 = m[4] * m[9] - m[5] * m[8];
    double t0 = m[0] * c0, t1 = m[1] * c4, t2 = m[2] * c8;
    double determinant = t0 + t1 + t2, size = std::abs(determinant);
    if (!(size >= kSmallest && size <= kLargest
            && size > kCancellation * (std::abs(t0) + std::abs(t1) + std::abs(t2))))
        return false;

    double f = 1 / determinant;
    double r0 = c0 * f, r1 = (m[2] * m[9] - m[1] * m[10]) * f, r2 = (m[1] * m[6] - m[2] * m[5]) * f;
    double r4 = c4 * f, r5 = (m[0] * m[10] - m[2] * m[8]) * f, r6 = (m[2] * m[4] - m[0] * m[6]) * f;
    double r8 = c8 * f, r9 = (m[1] * m[8] - m[0] * m[9]) * f, r10 = (m[0] * m[5] - m[1] * m[4]) * f;
    double x = m[12], y = m[13], z = m[14];
    const double inverse[16] = {r0, r1, r2, 0, r4, r5, r6, 0, r8, r9, r10, 0,
        -(x * r0 + y * r4 + z * r8), -(x * r1 + y * r5 + z * r9), -(x * r2 + y * r6 + z * r10), 1};
    __builtin_memcpy(result, inverse, sizeof inverse);
    return true;
}

// Gauss-Jordan elimination with partial pivoting on the matrix with the identity to its right. Only
// an exact zero counts as singular.
static bool invertByElimination(const double* m, double* result)
{
    double storage[4][8] = {};
    double* rows[4];
    for (int i = 0; i < 4; i++) {
        rows[i] = storage[i];
        for (int j = 0; j < 4; j++)
            rows[i][j] = m[4 * i + j];
        rows[i][4 + i] = 1;
    }
    for (int column = 0; column < 4; column++) {
        for (int i = 3; i > column; i--) {
            if (std::abs(rows[i][column]) > std::abs(rows[i - 1][column]))
                std::swap(rows[i], rows[i - 1]);
        }
        const double* pivot = rows[column];
        if (pivot[column] == 0)
            return false;
        for (int i = column + 1; i < 4; i++) {
            double factor = rows[i][column] / pivot[column];
            for (int j = column + 1; j < 8; j++)
                rows[i][j] -= factor * pivot[j];
        }
    }
    for (int column = 3; column >= 0; column--) {
        double* pivot = rows[column];
        double factor = 1 / pivot[column];
        for (int j = 4; j < 8; j++)
            pivot[j] *= factor;
        for (int i = 0; i < column; i++) {
            for (int j = 4; j < 8; j++)
                rows[i][j] -= rows[i][column] * pivot[j];
        }
    }
    for (int i = 0; i < 16; i++)
        result[i] = rows[i / 4][4 + i % 4];
    return true;
}

bool ZDRMatrix4x4Invert(const ZDRMatrix4x4& m, ZDRMatrix4x4* result)
{
    bool isAffine = m.m[3] == 0 && m.m[7] == 0 && m.m[11] == 0 && m.m[15] == 1;
    return (isAffine && invertAffine(m.m, result->m)) || invertByElimination(m.m, result->m);
}
