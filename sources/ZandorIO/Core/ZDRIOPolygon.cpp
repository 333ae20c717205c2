/*
 * Cuts a polygon, with or without holes, into triangles and appends their corner numbers to the
 * caller's list. Triangles and convex outlines become a fan around corner 0; the others are laid
 * flat and given to the triangulation for shapes, whose vertices are then traced back to corners
 * by their addresses. The fan, which leaves holes out, also serves where there is no usable plane,
 * where there are too many corners, or where the triangulation yields nothing.
 */
#include "ZandorIO/Core/ZDRIOPolygon.h"

#include "ZandorRuntime/Primitives/Text/ZDRShapeTriangulation.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

// A triangulation needs a few hundred bytes for each, a file only two.
static constexpr size_t kMaximumCornerCount = 1'000'000;

static ZDRVector3 cross(const ZDRVector3& a, const ZDRVector3& b)
{
    ZDRVector3 result;
    ZDRVector3CrossProduct(a, b, &result);
    return result;
}

// Twice the polygon's area long.
static ZDRVector3 computeNormal(std::span<const ZDRVector3> outline)
{
    ZDRVector3 normal;
    // Triangles of the fan that run backwards are subtracted, so the sum is right for concave
    // outlines, too. A unit square gives 1 + 1 = 2.
    for (size_t i = 1; i + 1 < outline.size(); i++) {
        ZDRVector3 a = outline[i] - outline[0], b = outline[i + 1] - outline[0];
        normal = normal + cross(a, b);
    }
    return normal;
}

static bool isConvex(std::span<const ZDRVector3> outline, const ZDRVector3& normal)
{
    // Both the normal's square and the products below grow with the fourth power of the size, so
    // the tolerance works alike for small and large polygons.
    double tolerance = 1e-6 * ZDRVector3Dot(normal, normal);
    for (size_t i = 0; i < outline.size(); i++) {
        const auto& corner = outline[(i + 1) % outline.size()];
        auto turn = cross(corner - outline[i], outline[(i + 2) % outline.size()] - corner);
        if (ZDRVector3Dot(turn, normal) < -tolerance)
            return false;
    }
    return true;
}

// Five corners give 0 1 2, 0 2 3 and 0 3 4; fewer than three give nothing.
static void appendFan(size_t cornerCount, std::vector<uint32_t>& triangles)
{
    for (uint32_t i = 1; i + 1 < cornerCount; i++)
        triangles.insert(triangles.end(), {0, i, i + 1});
}

// The corners in the polygon's plane, which is seen so that the outline runs counterclockwise.
// Tolerances of the triangulation are meant for letters, so the polygon gets their size.
static ZDRShapeConnectedComponent flatten(
    std::span<const ZDRVector3> corners, std::span<const uint32_t> holes, const ZDRVector3& normal)
{
    ZDRVector3 z = normal / std::sqrt(ZDRVector3Dot(normal, normal));
    // Either choice is perpendicular to z. Taking the second once z.x reaches 0.5 keeps x at least
    // half a unit long, so the division below is sound.
    ZDRVector3 x = std::abs(z.x) < 0.5 ? ZDRVector3{0, z.z, -z.y} : ZDRVector3{-z.z, 0, z.x};
    x = x / std::sqrt(ZDRVector3Dot(x, x));
    ZDRVector3 y = cross(z, x);
    double size = 0;
    for (const auto& corner : corners) {
        ZDRVector3 way = corner - corners[0];
        size = std::max({size, std::abs(way.x), std::abs(way.y), std::abs(way.z)});
    }

    ZDRShapeConnectedComponent component;
    component.boundaries.resize(holes.size() + 1);
    for (size_t i = 0; i <= holes.size(); i++) {
        size_t end = i < holes.size() ? holes[i] : corners.size();
        // Each hole ends where the next begins. Ten corners with holes at 4 and 7 give 0 to 3, 4
        // to 6 and 7 to 9.
        for (size_t k = i ? holes[i - 1] : 0; k < end; k++) {
            ZDRVector3 way = (corners[k] - corners[0]) * (1000 / size);
            component.boundaries[i].vertices.push_back(
                {.position = {ZDRVector3Dot(way, x), ZDRVector3Dot(way, y)}});
        }
    }
    return component;
}

void ZDRIOPolygonTriangulate(std::span<const ZDRVector3> corners, std::span<const uint32_t> holes,
    std::vector<uint32_t>& triangles)
{
    auto outline = corners.first(holes.empty() ? corners.size() : holes[0]);
    if (outline.size() < 3)
        return;
    ZDRVector3 normal = computeNormal(outline);
    double length = ZDRVector3Dot(normal, normal);
    // Corners on one line give 0, and coordinates that overflow give infinity or NaN; none of them
    // passes.
    bool hasPlane = length > 0 && std::isfinite(length);
    if (!hasPlane || corners.size() > kMaximumCornerCount
        || (holes.empty() && (outline.size() == 3 || isConvex(outline, normal))))
        return appendFan(outline.size(), triangles);

    auto component = flatten(corners, holes, normal);
    // flatten keeps the corners' order, so counting through the boundaries gives each vertex its
    // corner number. The keys are addresses, so the component must stay unchanged until the last
    // lookup.
    std::unordered_map<const ZDRShapeVertex*, uint32_t> places;
    for (const auto& boundary : component.boundaries) {
        for (const auto& vertex : boundary.vertices)
            places.insert({&vertex, uint32_t(places.size())});
    }
    auto filled = ZDRShapeConnectedComponentTriangulate(component);
    if (filled.empty())
        return appendFan(outline.size(), triangles);
    for (ZDRShapeTriangle triangle : filled) {
        auto& [a, b, c] = triangle.vertices;
        ZDRVector2 first{b->position.x - a->position.x, b->position.y - a->position.y};
        ZDRVector2 second{c->position.x - a->position.x, c->position.y - a->position.y};
        // A negative area means that the triangle runs clockwise, against the outline. With a at
        // (0, 0), b at (0, 1) and c at (1, 0), 0 is less than 1, and b and c change places.
        if (first.x * second.y < first.y * second.x)
            std::swap(b, c);
        triangles.insert(triangles.end(), {places[a], places[b], places[c]});
    }
}
