/*
 * Sorts boxes into inside, outside or cutting for six planes. A box is judged by comparing a
 * plane's value at its centre with how far the box reaches along the plane's normal. classifyBox
 * and classifyBox_AVX do the same test and have to change together. A box with a matrix is either
 * wrapped in a new axis-aligned box first or tested by its eight transformed corners.
 */
#include "ZandorRuntime/Math/ZDRFrustum.h"

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRRoutine.h"

#include <cmath>
#include <immintrin.h>

double ZDRPlaneBoxClassify(const ZDRPlane& plane, const ZDRAABB& box)
{
    const ZDRVector3 &c = box.center, &h = box.halfExtents;
    double value = plane.a * c.x + plane.b * c.y + plane.c * c.z + plane.d;
    // The normal need not have length 1, since value and reach scale alike, but the returned value
    // scales with it. For the plane x = 5 and centre x = 7, a half-extent of 1 gives 2 and one of
    // 3 gives 0.
    double reach = std::abs(plane.a) * h.x + std::abs(plane.b) * h.y + std::abs(plane.c) * h.z;
    return std::abs(value) > reach ? value : 0;
}

static int classifyBox(const ZDRPlane* planes, const ZDRAABB& box)
{
    const ZDRVector3 &center = box.center, &h = box.halfExtents;
    int result = kZDRFrustumInside;
    for (int i = 0; i < 6; i++) {
        const ZDRPlane& p = planes[i];
        double value = p.a * center.x + p.b * center.y + p.c * center.z + p.d;
        double reach = std::abs(p.a) * h.x + std::abs(p.b) * h.y + std::abs(p.c) * h.z;
        if (value < -reach)
            return kZDRFrustumOutside;
        // Negated so that NaN counts as cutting. The loop goes on, because a later plane may still
        // reject the box.
        if (!(value > reach))
            result = kZDRFrustumIntersects;
    }
    return result;
}

// All planes are tested, without a branch: which of them rejects a box can't be predicted, and a
// wrong guess costs more than the tests it saves.
[[gnu::target("avx")]] static int classifyBox_AVX(const ZDRPlane* planes, const ZDRAABB& box)
{
    const ZDRVector3 &center = box.center, &h = box.halfExtents;
    // Only the sign bit is set, so the and-not below takes absolute values.
    const __m256d sign = _mm256_set1_pd(-0.0);
    int outside = 0, inside = 0b1111;
    for (int first : {0, 2}) { // four planes at a time; two of them are tested twice
        // Reads the planes as one run of doubles, so ZDRPlane must be exactly a, b, c, d without
        // padding.
        const double* p = &planes[first].a;
        __m256d ab02 = _mm256_loadu2_m128d(p + 8, p);
        __m256d ab13 = _mm256_loadu2_m128d(p + 12, p + 4);
        __m256d cd02 = _mm256_loadu2_m128d(p + 10, p + 2);
        __m256d cd13 = _mm256_loadu2_m128d(p + 14, p + 6);
        // ab02 holds a0 b0 a2 b2 and ab13 holds a1 b1 a3 b3; unpacking turns them into a0 a1 a2 a3
        // and b0 b1 b2 b3.
        __m256d a = _mm256_unpacklo_pd(ab02, ab13), b = _mm256_unpackhi_pd(ab02, ab13);
        __m256d c = _mm256_unpacklo_pd(cd02, cd13), d = _mm256_unpackhi_pd(cd02, cd13);

        __m256d value = a * center.x + b * center.y + c * center.z + d;
        __m256d reach = _mm256_andnot_pd(sign, a) * h.x + _mm256_andnot_pd(sign, b) * h.y
            + _mm256_andnot_pd(sign, c) * h.z;
        // Both comparisons are false for NaN, which ends as cutting, as in classifyBox. The planes
        // tested twice do no harm to an OR or an AND.
        outside |= _mm256_movemask_pd(_mm256_cmp_pd(value, -reach, _CMP_LT_OQ));
        inside &= _mm256_movemask_pd(_mm256_cmp_pd(value, reach, _CMP_GT_OQ));
    }
    if (outside)
        return kZDRFrustumOutside;
    return inside == 0b1111 ? kZDRFrustumInside : kZDRFrustumIntersects;
}

int ZDRFrustumClassifyBox(const ZDRPlane* planes, const ZDRAABB& box)
{
    return ZDRRoutine<classifyBox, classifyBox_AVX>::call(planes, box);
}

int ZDRFrustumClassifyLocalBox(const ZDRPlane* planes, const ZDRAABB& box, const ZDRMatrix4x4& m)
{
    ZDRAABB transformed;
    ZDRAABBXFormMatrix4x4(box, m, &transformed);
    return ZDRFrustumClassifyBox(planes, transformed);
}

double ZDRFrustumBoxDistance(const ZDRPlane* planes, const ZDRAABB& box)
{
    double product = 1;
    for (int i = 0; i < 6; i++) {
        double value = ZDRPlaneBoxClassify(planes[i], box);
        if (value > 0)
            return value;
        // Only negative values and 0 get here. Six of them have a product of at least 0, so the
        // result below is never positive. A 0 doesn't end the loop, as a later plane may have the
        // whole box on its positive side.
        product *= value;
    }
    return -product;
}

static int countCornersInside(const ZDRPlane& plane, const ZDRVector3* corners)
{
    int inside = 0;
    for (int i = 0; i < 8; i++) {
        const ZDRVector3& p = corners[i];
        inside += float(plane.a * p.x + plane.b * p.y + plane.c * p.z + plane.d) > 0;
    }
    return inside;
}

int ZDRGetOBBRelativePositionAgainstFrustum(const ZDRVector3& minimum, const ZDRVector3& maximum,
    const ZDRMatrix4x4& m, const ZDRPlane* planes, int* hint)
{
    ZDRAABB box;
    ZDRVector3 corners[8];
    ZDRAABBCreateFromExtrema(&box, minimum, maximum);
    ZDRAABBComputeCorners(box, &m, corners, 0);

    int result = kZDRFrustumInside;
    int first = hint ? *hint : 0;
    for (int i = 0; i < 6; i++) {
        // A hint of 4 gives the order 4, 5, 0, 1, 2, 3.
        int index = (first + i) % 6;
        int inside = countCornersInside(planes[index], corners);
        // Only a plane with all eight corners behind it rejects the box. One that is out of view
        // but behind no single plane counts as cutting. The hint changes only on rejection.
        if (inside == 0) {
            if (hint)
                *hint = index;
            return kZDRFrustumOutside;
        }
        if (inside < 8)
            result = kZDRFrustumIntersects;
    }
    return result;
}
