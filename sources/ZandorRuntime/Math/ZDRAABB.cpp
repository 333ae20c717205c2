/*
 * Converts boxes between centre with half-extents and two corners, and merges, transforms,
 * projects and prints them. A box is empty as soon as one half-extent is negative or NaN. Merging
 * and printing look for that; the other functions calculate with the half-extents as they are. No
 * state is kept between calls, and each result goes to memory the caller provides, apart from the
 * description.
 */
#include "ZandorRuntime/Math/ZDRAABB.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRVector3Internal.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

// Written as a negated comparison so that NaN, which fails every comparison, makes the box empty
// as well.
static bool isEmpty(const ZDRAABB& box)
{
    return !(box.halfExtents.x >= 0 && box.halfExtents.y >= 0 && box.halfExtents.z >= 0);
}

static ZDRVector3 smaller(const ZDRVector3& a, const ZDRVector3& b)
{
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)};
}

static ZDRVector3 larger(const ZDRVector3& a, const ZDRVector3& b)
{
    return {std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)};
}

void ZDRAABBInvalidate(ZDRAABB* box)
{
    // Around centre 0 this gives swapped extrema, a minimum of 3.4e37 and a maximum of -3.4e37,
    // and they stay finite.
    constexpr double kEmpty = -3.402823466e37f;
    *box = {{}, {kEmpty, kEmpty, kEmpty}};
}

void ZDRAABBCreateFromExtrema(ZDRAABB* box, const ZDRVector3& minimum, const ZDRVector3& maximum)
{
    *box = {(minimum + maximum) * 0.5, (maximum - minimum) * 0.5};
}

void ZDRAABBGetExtrema(const ZDRAABB& box, ZDRVector3* minimum, ZDRVector3* maximum)
{
    *minimum = box.center - box.halfExtents;
    *maximum = box.center + box.halfExtents;
}

void ZDRAABBMerge(ZDRAABB* box, const ZDRAABB& other)
{
    if (isEmpty(other))
        return;
    if (isEmpty(*box)) { // copied: a way through the corners would round
        *box = other;
        return;
    }
    ZDRVector3 minimum, maximum, otherMinimum, otherMaximum;
    ZDRAABBGetExtrema(*box, &minimum, &maximum);
    ZDRAABBGetExtrema(other, &otherMinimum, &otherMaximum);
    // Along one axis, centre 0 with half-extent 1 and centre 5 with half-extent 1 span -1 to 1 and
    // 4 to 6; together -1 to 6, so centre 2.5 and half-extent 3.5.
    ZDRAABBCreateFromExtrema(box, smaller(minimum, otherMinimum), larger(maximum, otherMaximum));
}

void ZDRAABBXFormMatrix4x4(const ZDRAABB& box, const ZDRMatrix4x4& m, ZDRAABB* result)
{
    ZDRVector3 center, x, y, z;
    ZDRVector3MultMatrix4x4(box.center, m, &center);
    ZDRMatrix4x4GetAxis(m, &x, &y, &z);
    auto [hx, hy, hz] = box.halfExtents;
    // Each new half-extent adds up how far the three old ones reach along that axis, whatever
    // their sign. With half-extents 1, 2, 3 and a quarter turn about z the result is 2, 1, 3. The
    // absolute values would also turn the negative extents of an empty box into a huge box, hence
    // the precondition.
    auto extent = [&](double x, double y, double z) {
        return std::abs(hx * x) + std::abs(hy * y) + std::abs(hz * z);
    };
    *result = {center, {extent(x.x, y.x, z.x), extent(x.y, y.y, z.y), extent(x.z, y.z, z.z)}};
}

void ZDRAABBComputeCorners(const ZDRAABB& box, const ZDRMatrix4x4* m, void* result, int64_t stride)
{
    ZDRVector3 extrema[2], corners[8];
    ZDRAABBGetExtrema(box, &extrema[0], &extrema[1]);
    // Index 5 is binary 101: the larger x, the smaller y and the larger z.
    for (int i = 0; i < 8; i++)
        corners[i] = {extrema[i >> 2].x, extrema[i >> 1 & 1].y, extrema[i & 1].z};
    if (m)
        ZDRVector3MultMatrix4x4(corners, 8, *m, corners);
    if (stride == 0)
        stride = sizeof(ZDRVector3);
    // Copied as bytes because a stride need not keep the corners aligned for doubles. The bytes
    // between two corners stay untouched.
    for (int i = 0; i < 8; i++)
        std::memcpy(static_cast<char*>(result) + i * stride, &corners[i], sizeof corners[i]);
}

void ZDRAABBProject(
    const ZDRAABB& box, const ZDRMatrix4x4& m, ZDRVector3* minimum, ZDRVector3* maximum)
{
    ZDRVector3 first = box.center - box.halfExtents;
    ZDRVector4 corner, edges[3];
    ZDRVector4MultMatrix4x4({first.x, first.y, first.z, 1}, m, &corner);
    const double lengths[3] = {2 * box.halfExtents.x, 2 * box.halfExtents.y, 2 * box.halfExtents.z};
    // Before the division by w the mapping is linear, so an edge of the box becomes a matrix
    // column times the edge's length. One transformed corner plus sums of these edges gives all
    // eight.
    for (int i = 0; i < 3; i++) {
        ZDRMatrix4x4GetColumn(m, i, &edges[i]);
        ZDRVector4MultFloat(edges[i], &edges[i], float(lengths[i]));
    }

    constexpr double kMost = std::numeric_limits<double>::max();
    *minimum = {kMost, kMost, kMost};
    *maximum = {-kMost, -kMost, -kMost};
    for (int i = 0; i < 8; i++) {
        ZDRVector4 p = corner;
        for (int edge = 0; edge < 3; edge++) {
            // Corner 5 is the first corner plus edges 0 and 2.
            if (i >> edge & 1)
                ZDRVector4Add(p, edges[edge], &p);
        }
        ZDRVector3 projected = {p.x / p.w, p.y / p.w, p.z / p.w};
        *minimum = smaller(*minimum, projected);
        *maximum = larger(*maximum, projected);
    }
}

HBRef<HBString> ZDRAABBCopyDescription(const ZDRAABB& box)
{
    // Printed as numbers, the extents set by ZDRAABBInvalidate would take 38 digits each.
    if (isEmpty(box))
        return "[infinite box]"_hb;
    return HBStringCreateWithFormat("[%.1f,%.1f,%.1f %.1f,%.1f,%.1f]", box.center.x, box.center.y,
        box.center.z, box.halfExtents.x, box.halfExtents.y, box.halfExtents.z);
}
