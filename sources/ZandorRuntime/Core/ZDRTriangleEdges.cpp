/*
 * Finds the triangles along an edge without hashing, by a counting sort of all sides. The
 * constructor puts the sides into one bucket for each smaller vertex, then sorts each bucket by
 * larger vertex and corner. Lookups go straight to a bucket and search it by halves.
 */
#include "ZandorRuntime/Core/ZDRTriangleEdges.h"

#include <algorithm>
#include <utility>

static uint32_t nextCorner(uint32_t corner)
{
    return corner % 3 == 2 ? corner - 2 : corner + 1;
}

static bool isBefore(const ZDRTriangleEdges::Side& a, const ZDRTriangleEdges::Side& b)
{
    return a.bits < b.bits;
}

ZDRTriangleEdges::ZDRTriangleEdges(std::span<const uint32_t> corners, int64_t vertexCount)
    : starts(size_t(vertexCount) + 1)
    , sides(corners.size())
{
    for (uint32_t i = 0; i < corners.size(); i++)
        starts[std::min(corners[i], corners[nextCorner(i)])]++;
    // Turns counts into the first place of each bucket. For triangles 0 1 2 and 2 1 3, the counts
    // 2 3 1 0 0 become 0 2 5 6 6.
    uint32_t sum = 0;
    for (uint32_t& start : starts)
        sum += std::exchange(start, sum);

    for (uint32_t i = 0; i < corners.size(); i++) {
        auto [smaller, larger] = std::minmax(corners[i], corners[nextCorner(i)]);
        sides[starts[smaller]++] = {uint64_t(larger) << 32 | i};
    }
    // Each start has moved to the next one.
    std::copy_backward(starts.begin(), starts.end() - 1, starts.end());
    // In that example the filling left 2 5 6 6 6; the shift and this zero restore 0 2 5 6 6.
    starts[0] = 0;
    for (size_t vertex = 0; vertex + 1 < starts.size(); vertex++)
        std::sort(sides.begin() + starts[vertex], sides.begin() + starts[vertex + 1], isBefore);
}

std::span<const ZDRTriangleEdges::Side> ZDRTriangleEdges::sidesBetween(uint64_t a, uint64_t b) const
{
    auto [smaller, larger] = std::minmax(a, b);
    if (larger + 1 >= starts.size())
        return {};
    auto first = sides.begin() + starts[smaller], end = sides.begin() + starts[smaller + 1];
    // A key with corner 0 sorts before every real side with the same larger vertex. The same key
    // for the next vertex therefore marks the end, and an edge without sides gives an empty span.
    auto from = std::lower_bound(first, end, Side{larger << 32}, isBefore);
    auto to = std::lower_bound(from, end, Side{(larger + 1) << 32}, isBefore);
    return {from, to};
}
