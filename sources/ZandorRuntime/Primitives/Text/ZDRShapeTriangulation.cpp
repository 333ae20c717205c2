// An incremental constrained Delaunay triangulation.

#include "ZandorRuntime/Primitives/Text/ZDRShapeTriangulationInternal.h"

#include "ZandorRuntime/Math/ZDRExactSign.h"

#include <algorithm>
#include <cmath>
#include <random>

using Triangulation = ZDRShapeTriangulation;

static constexpr size_t kFirstPoint = 3; // after the corners of the large triangle

// Points

// One that contains the point, at its border or inside. Looks from the newest triangle on.
static int32_t ZDRShapeTriangulationTriangleContainingPoint(
    Triangulation& triangulation, const ZDRVector2& point)
{
    int32_t edge = int32_t(triangulation.triangles.size() - 1) * 4;
    for (int looks = 0; looks < 3; looks++) {
        if (ZDRSignOfTurn(triangulation.startPoint(edge), triangulation.endPoint(edge), point)
            < 0) {
            edge = triangulation.across(edge);
            looks = 0; // at the edge back
        }
        edge = Triangulation::next(edge);
    }
    return edge >> 2;
}

// The two triangles at an edge take the other diagonal between them.
static void flip(Triangulation& triangulation, int32_t edge)
{
    int32_t other = triangulation.across(edge);
    int32_t after = Triangulation::next(edge), afterOther = Triangulation::next(other);
    int32_t apex = triangulation.end(after), otherApex = triangulation.end(afterOther);
    int32_t outside = triangulation.across(after), otherOutside = triangulation.across(afterOther);
    triangulation.start(after) = otherApex;
    triangulation.start(afterOther) = apex;
    triangulation.link(edge, otherOutside);
    triangulation.link(other, outside);
    triangulation.link(after, afterOther);
}

// Flips the edges on the stack, which face a new point, and those behind them, until the circle
// around no triangle has the point inside.
static void ZDRShapeTriangulationResolveSwaps(Triangulation& triangulation, const ZDRVector2& point)
{
    auto& stack = triangulation.stack;
    while (!stack.empty()) {
        int32_t edge = stack.back(), other = triangulation.across(edge);
        stack.pop_back();
        if (other == Triangulation::kNone)
            continue;
        const ZDRVector2& apex = triangulation.endPoint(Triangulation::next(other));
        if (ZDRCircumcircleContainsPoint(
                triangulation.startPoint(other), triangulation.endPoint(other), apex, point)) {
            flip(triangulation, edge);
            stack.push_back(edge);
            stack.push_back(Triangulation::previous(other));
        }
    }
}

// Makes three triangles of the one around a point. A point on an edge leaves one of them flat at
// first, whose circle contains the corner across.
static void ZDRShapeTriangulationTriangleSplitInside(
    Triangulation& triangulation, int32_t first, int32_t point)
{
    auto [a, b, c] = triangulation.triangles[size_t(first)].corners;
    auto second = int32_t(triangulation.triangles.size()), third = second + 1;
    int32_t edge = first * 4, outsideSecond = triangulation.across(edge + 1),
            outsideThird = triangulation.across(edge + 2);
    triangulation.triangles[size_t(first)].corners[2] = point;
    triangulation.triangles.push_back({.corners = {b, c, point}});
    triangulation.triangles.push_back({.corners = {c, a, point}});
    triangulation.link(second * 4, outsideSecond);
    triangulation.link(third * 4, outsideThird);
    triangulation.link(edge + 1, second * 4 + 2);
    triangulation.link(second * 4 + 1, third * 4 + 2);
    triangulation.link(third * 4 + 1, edge + 2);
    triangulation.stack = {edge, second * 4, third * 4};
}

// The number of the point in its place: its own or that of an earlier one.
static int32_t ZDRShapeTriangulationAddPoint(Triangulation& triangulation, int32_t point)
{
    const ZDRVector2& position = triangulation.points[size_t(point)];
    int32_t triangle = ZDRShapeTriangulationTriangleContainingPoint(triangulation, position);
    for (int32_t corner : triangulation.triangles[size_t(triangle)].corners) {
        if (triangulation.points[size_t(corner)] == position)
            return corner;
    }
    ZDRShapeTriangulationTriangleSplitInside(triangulation, triangle, point);
    ZDRShapeTriangulationResolveSwaps(triangulation, position);
    return point;
}

// The place of a cell among 65,536 x 65,536 on a curve that runs from each to a neighbour.
static uint32_t placeOnHilbertCurve(uint32_t x, uint32_t y)
{
    uint32_t place = 0;
    for (uint32_t side = 1 << 15; side; side /= 2) {
        bool right = x & side, up = y & side;
        place = place * 4 + (right ? 3 - up : up);
        if (up)
            continue;
        if (right) {
            x = ~x;
            y = ~y;
        }
        std::swap(x, y);
    }
    return place;
}

// Any half of the points first, each half made the same way, and each sorted along a curve. So few
// edges are turned for nothing, and the next point is near.
static std::vector<int32_t> chooseOrder(
    const std::vector<ZDRVector2>& points, const ZDRVector2& minimum, const ZDRVector2& size)
{
    std::vector<std::pair<uint32_t, int32_t>> places;
    places.reserve(points.size());
    for (size_t i = kFirstPoint; i < points.size(); i++) {
        double x = (points[i].x - minimum.x) / size.x, y = (points[i].y - minimum.y) / size.y;
        places.emplace_back(placeOnHilbertCurve(uint32_t(x * 65535), uint32_t(y * 65535)), i);
    }
    std::shuffle(places.begin(), places.end(), std::minstd_rand());
    for (auto end = places.end(); end != places.begin();) {
        auto begin = end - places.begin() > 64 ? places.begin() + (end - places.begin()) / 2
                                               : places.begin();
        std::sort(begin, end);
        end = begin;
    }
    std::vector<int32_t> order;
    order.reserve(places.size());
    for (auto [place, point] : places)
        order.push_back(point);
    return order;
}

// A component

// False when one isn't finite. A power of two gives the coordinates the sizes in which signs are
// exact, and rounds none; those that are next to nothing count as 0.
static bool readPoints(const ZDRShapeConnectedComponent& component, Triangulation& triangulation,
    std::vector<const ZDRShapeVertex*>& vertices)
{
    vertices.resize(kFirstPoint);
    double largest = 0;
    for (const ZDRShapeBoundary& boundary : component.boundaries) {
        for (const ZDRShapeVertex& vertex : boundary.vertices) {
            vertices.push_back(&vertex);
            auto [x, y] = vertex.position;
            if (!std::isfinite(x) || !std::isfinite(y))
                return false;
            largest = std::max({largest, std::abs(x), std::abs(y)});
        }
    }
    if (largest == 0 || vertices.size() > INT32_MAX / 16)
        return false;
    double scale = std::ldexp(1, std::clamp(-std::ilogb(largest), -1000, 1000));
    auto scaled = [scale](
                      double value) { return std::abs(value * scale) < 1e-60 ? 0 : value * scale; };
    triangulation.points.resize(kFirstPoint);
    for (size_t i = kFirstPoint; i < vertices.size(); i++) {
        auto [x, y] = vertices[i]->position;
        triangulation.points.push_back({scaled(x), scaled(y)});
    }
    return true;
}

// Begins with the large triangle. False for points without a width or height.
static bool ZDRShapeTriangulationInit(
    Triangulation& triangulation, ZDRVector2* minimum, ZDRVector2* size)
{
    auto& points = triangulation.points;
    ZDRVector2 low = points[kFirstPoint], high = low;
    for (size_t i = kFirstPoint; i < points.size(); i++) {
        low = {std::min(low.x, points[i].x), std::min(low.y, points[i].y)};
        high = {std::max(high.x, points[i].x), std::max(high.y, points[i].y)};
    }
    *minimum = low;
    *size = high - low;
    points[0] = {low.x - 100 * size->x, low.y - 100 * size->y};
    points[1] = {low.x + 100 * size->x, low.y - 100 * size->y};
    points[2] = {low.x, low.y + 100 * size->y};
    triangulation.triangles.reserve(2 * points.size());
    triangulation.triangles.push_back({.corners = {0, 1, 2}});
    return size->x > 0 && size->y > 0;
}

// Returns for each point the number that stands for its place.
static std::vector<int32_t> addPoints(
    Triangulation& triangulation, const std::vector<int32_t>& order)
{
    std::vector<int32_t> pointOf(triangulation.points.size());
    for (int32_t point : order)
        pointOf[size_t(point)] = ZDRShapeTriangulationAddPoint(triangulation, point);
    triangulation.edgeFrom.resize(triangulation.points.size());
    for (size_t i = 0; i < triangulation.triangles.size(); i++) {
        for (int corner = 0; corner < 3; corner++)
            triangulation.edgeFrom[size_t(triangulation.triangles[i].corners[corner])] =
                int32_t(i) * 4 + corner;
    }
    return pointOf;
}

// False when an outline crosses one that is there already.
static bool addBoundaries(const ZDRShapeConnectedComponent& component, Triangulation& triangulation,
    const std::vector<int32_t>& pointOf)
{
    auto vertex = pointOf.begin() + kFirstPoint;
    for (const ZDRShapeBoundary& boundary : component.boundaries) {
        auto end = vertex + std::ptrdiff_t(boundary.vertices.size());
        for (auto from = vertex; from != end; from++) {
            auto to = from + 1 == end ? vertex : from + 1;
            if (!ZDRShapeTriangulationAddEdge(triangulation, *from, *to))
                return false;
        }
        vertex = end;
    }
    return true;
}

// Removes what isn't filled. From the corners of the large triangle on, which lie outside, each
// border leads in or out.
static void ZDRShapeTriangulationClean(Triangulation& triangulation)
{
    auto& stack = triangulation.stack;
    stack = {triangulation.edgeFrom[0] >> 2};
    triangulation.triangles[size_t(stack[0])].isVisited = true;
    while (!stack.empty()) {
        auto triangle = triangulation.triangles[size_t(stack.back())];
        stack.pop_back();
        for (int i = 0; i < 3; i++) {
            if (triangle.across[i] == Triangulation::kNone)
                continue;
            auto& neighbour = triangulation.triangles[size_t(triangle.across[i] >> 2)];
            if (neighbour.isVisited)
                continue;
            neighbour.isVisited = true;
            neighbour.isFilled = triangle.isFilled != triangle.edges[i].isBorder;
            stack.push_back(triangle.across[i] >> 2);
        }
    }
    std::erase_if(triangulation.triangles,
        [](const Triangulation::Triangle& triangle) { return !triangle.isFilled; });
}

std::vector<ZDRShapeTriangle> ZDRShapeConnectedComponentTriangulate(
    const ZDRShapeConnectedComponent& component)
{
    Triangulation triangulation;
    std::vector<const ZDRShapeVertex*> vertices;
    ZDRVector2 minimum, size;
    if (!readPoints(component, triangulation, vertices)
        || !ZDRShapeTriangulationInit(triangulation, &minimum, &size))
        return {};
    auto pointOf = addPoints(triangulation, chooseOrder(triangulation.points, minimum, size));
    if (!addBoundaries(component, triangulation, pointOf))
        return {};
    ZDRShapeTriangulationClean(triangulation);
    std::vector<ZDRShapeTriangle> result;
    for (const auto& triangle : triangulation.triangles) {
        auto [a, b, c] = triangle.corners;
        result.push_back({{vertices[size_t(a)], vertices[size_t(b)], vertices[size_t(c)]}});
    }
    return result;
}
