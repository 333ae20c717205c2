#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include "ZandorRuntime/Math/ZDRRoutine.h"

#include <cmath>
#include <immintrin.h>
#include <utility>

// Gauss-Jordan elimination with partial pivoting on the matrix with the identity to its right. Only
// an exact zero counts as singular.
static bool invertByElimination(const ZDRMatrix4x4& m, ZDRMatrix4x4* result)
{
    double storage[4][8] = {};
    double* rows[4];
    for (int i = 0; i < 4; i++) {
        rows[i] = storage[i];
        for (int j = 0; j < 4; j++)
            rows[i][j] = m.m[4 * i + j];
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
        result->m[i] = rows[i / 4][4 + i % 4];
    return true;
}

// The first three elements of a row as y, z, x. The fourth of the result means nothing, here and
// until the rows are put together again.
[[gnu::target("avx"), gnu::always_inline]] static inline __m256d yzx(const double* row)
{
    return _mm256_blend_pd(_mm256_loadu_pd(row + 1), _mm256_broadcast_sd(row), 0b0100);
}

// As z, x, y; not for the first row, because it reads the element before.
[[gnu::target("avx"), gnu::always_inline]] static inline __m256d zxy(const double* row)
{
    return _mm256_blend_pd(_mm256_loadu_pd(row - 1), _mm256_broadcast_sd(row + 2), 0b0001);
}

// An affine matrix by cofactors, in a tenth of the time. They are exact enough while the
// determinant has no cancellation. False, with nothing written, otherwise.
[[gnu::target("avx")]] static bool invertAffine_AVX(const double* m, double* result)
{
    constexpr double kSmallest = 1e-60, kLargest = 1e60, kCancellation = 0.001;
    __m256d x = _mm256_loadu_pd(m), y = _mm256_loadu_pd(m + 4), z = _mm256_loadu_pd(m + 8);
    __m256d x1 = yzx(m), y1 = yzx(m + 4), z1 = yzx(m + 8);

    // Cross products of the rows, as z, x, y.
    __m256d yz = y * z1 - y1 * z, zx = z * x1 - z1 * x, xy = x * y1 - x1 * y;
    __m256d terms = zxy(m + 4) * zx;
    double determinant = terms[0] + terms[1] + terms[2], size = std::abs(determinant);
    double sizes = std::abs(terms[0]) + std::abs(terms[1]) + std::abs(terms[2]);
    if (!(size >= kSmallest && size <= kLargest && size > kCancellation * sizes))
        return false;

    // Divided by the determinant they are the columns of the inverse.
    double factor = 1 / determinant;
    yz *= factor;
    zx *= factor;
    xy *= factor;
    const __m256d zero = _mm256_setzero_pd();
    __m256d low = _mm256_unpacklo_pd(yz, zx), lowEnd = _mm256_unpacklo_pd(xy, zero);
    __m256d high = _mm256_unpackhi_pd(yz, zx), highEnd = _mm256_unpackhi_pd(xy, zero);
    __m256d row0 = _mm256_permute2f128_pd(high, highEnd, 0x20);
    __m256d row1 = _mm256_permute2f128_pd(low, lowEnd, 0x31);
    __m256d row2 = _mm256_permute2f128_pd(low, lowEnd, 0x20);
    __m256d row3 = _mm256_setr_pd(0, 0, 0, 1) - (row0 * m[12] + row1 * m[13] + row2 * m[14]);
    _mm256_storeu_pd(result, row0);
    _mm256_storeu_pd(result + 4, row1);
    _mm256_storeu_pd(result + 8, row2);
    _mm256_storeu_pd(result + 12, row3);
    return true;
}

[[gnu::target("avx")]] static bool invert_AVX(const ZDRMatrix4x4& m, ZDRMatrix4x4* result)
{
    bool isAffine = m.m[3] == 0 && m.m[7] == 0 && m.m[11] == 0 && m.m[15] == 1;
    return (isAffine && invertAffine_AVX(m.m, result->m)) || invertByElimination(m, result);
}

bool ZDRMatrix4x4Invert(const ZDRMatrix4x4& m, ZDRMatrix4x4* result)
{
    return ZDRRoutine<invertByElimination, invert_AVX>::call(m, result);
}
