/*
 * Moves points through a 4x4 matrix, one by one or in runs. A point counts as a row with a fourth
 * component of 1, so the translation is added in full, and the fourth component of the product is
 * not computed. Runs go through ZDRRoutine, which is given a plain loop and an AVX loop with the
 * same parameters. The AVX loop regroups the coordinates of four points by axis, multiplies, and
 * puts them back in order.
 */
#include "ZandorRuntime/Math/ZDRVector3Internal.h"

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRRoutine.h"

#include <immintrin.h>

static inline ZDRVector3 multiplyPoint(const ZDRVector3& p, const double* m)
{
    // The sum is returned by value, so the caller can store it over the point it came from.
    return {p.x * m[0] + p.y * m[4] + p.z * m[8] + m[12],
        p.x * m[1] + p.y * m[5] + p.z * m[9] + m[13],
        p.x * m[2] + p.y * m[6] + p.z * m[10] + m[14]};
}

void ZDRVector3MultMatrix4x4(const ZDRVector3& point, const ZDRMatrix4x4& m, ZDRVector3* result)
{
    *result = multiplyPoint(point, m.m);
}

static void multiplyPoints(
    const ZDRVector3* points, int64_t count, const ZDRMatrix4x4& m, ZDRVector3* results)
{
    ZDRMatrix4x4 copy = m; // the results can't change it, so it stays in registers
    for (int64_t i = 0; i < count; i++)
        results[i] = multiplyPoint(points[i], copy.m);
}

namespace {

// A column of the matrix, each element four times.
struct Column {
    __m256d x, y, z, w;
};

} // namespace

[[gnu::target("avx"), gnu::always_inline]] static inline Column spread(const double* column)
{
    // The elements of a column lie four doubles apart, as the matrix is stored row by row.
    return {_mm256_broadcast_sd(column), _mm256_broadcast_sd(column + 4),
        _mm256_broadcast_sd(column + 8), _mm256_broadcast_sd(column + 12)};
}

// Four points at a time.
[[gnu::target("avx")]] static void multiplyPoints_AVX(
    const ZDRVector3* points, int64_t count, const ZDRMatrix4x4& m, ZDRVector3* results)
{
    const Column toX = spread(m.m), toY = spread(m.m + 1), toZ = spread(m.m + 2);
    int64_t done = 0;
    // Four points are twelve doubles and fill three registers. Of 10 points, two rounds take 8 and
    // leave 2.
    for (; done + 4 <= count; done += 4) {
        // x0 y0 z0 x1 | y1 z1 x2 y2 | z2 x3 y3 z3
        auto from = reinterpret_cast<const double*>(points + done);
        // A ZDRVector3 is aligned for a double only, hence the unaligned loads. All twelve numbers
        // are read before the first store, which lets a run be transformed in place.
        __m256d a = _mm256_loadu_pd(from), b = _mm256_loadu_pd(from + 4);
        __m256d c = _mm256_loadu_pd(from + 8);
        __m256d xy = _mm256_blend_pd(a, b, 0b1100);      // x0 y0 x2 y2
        __m256d zx = _mm256_permute2f128_pd(a, c, 0x21); // z0 x1 z2 x3
        __m256d yz = _mm256_blend_pd(b, c, 0b1100);      // y1 z1 y3 z3
        // Gives x0 x1 x2 x3; the next two lines do the same for y and z.
        __m256d x = _mm256_shuffle_pd(xy, zx, 0b1010);
        __m256d y = _mm256_shuffle_pd(xy, yz, 0b0101);
        __m256d z = _mm256_shuffle_pd(zx, yz, 0b1010);

        // Adds in the same order as multiplyPoint, so that a point's result doesn't depend on
        // which loop took it.
        __m256d newX = x * toX.x + y * toX.y + z * toX.z + toX.w;
        __m256d newY = x * toY.x + y * toY.y + z * toY.z + toY.w;
        __m256d newZ = x * toZ.x + y * toZ.y + z * toZ.z + toZ.w;

        // The way back: xy is x0 y0 x2 y2, zx is z0 x1 z2 x3 and yz is y1 z1 y3 z3, from which the
        // stores rebuild the order of the loads.
        xy = _mm256_shuffle_pd(newX, newY, 0b0000);
        zx = _mm256_shuffle_pd(newZ, newX, 0b1010);
        yz = _mm256_shuffle_pd(newY, newZ, 0b1111);
        auto to = reinterpret_cast<double*>(results + done);
        _mm256_storeu_pd(to, _mm256_permute2f128_pd(xy, zx, 0x20));
        _mm256_storeu_pd(to + 4, _mm256_blend_pd(yz, xy, 0b1100));
        _mm256_storeu_pd(to + 8, _mm256_permute2f128_pd(zx, yz, 0x31));
    }
    // The last points, three at most, or the whole run if it is shorter than four.
    multiplyPoints(points + done, count - done, m, results + done);
}

void ZDRVector3MultMatrix4x4(
    const ZDRVector3* points, int64_t count, const ZDRMatrix4x4& m, ZDRVector3* results)
{
    ZDRRoutine<multiplyPoints, multiplyPoints_AVX>::call(points, count, m, results);
}
