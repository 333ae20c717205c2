#include "ZandorRuntime/Primitives/Text/ZDRShapeTriangulationInternal.h"

#include "ZandorRuntime/Math/ZDRExactSign.h"

#include <algorithm>
#include <cmath>
#include <random>

using Triangulation = ZDRShapeTriangulation;

static constexpr size_t kFirstPoint = 3; // after the corners of the large triangle

// Points

// One that contains the point, at its border or inside. Looks from the newest triangle on.
static int32_t findTriangle(Triangulation& triangulation, const ZDRVector2& point)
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
static void restoreCircles(Triangulation& triangulation, const ZDRVector2& point)
{
    auto& stack = triangulation.stack;
    while (!stack.empty()) {
        int32_t edge = stack.back(), other = triangulation.across(edge);
        stack.pop_back();
        if (other == Triangulation::kNone)
            continue;
        const ZDRVector2& apex = triangulation.endPoint(Triangulation::next(other));
        if (ZDRSignInCircumcircle(
                triangulation.startPoint(other), triangulation.endPoint(other), apex, point)
            > 0) {
            flip(triangulation, edge);
            stack.push_back(edge);
            stack.push_back(Triangulation::previous(other));
        }
    }
}

// The number of the point in its place: its own or that of an earlier one. A point on an edge makes
// a flat triangle at first, whose circle doesn't hold.
static int32_t addPoint(Triangulation& triangulation, int32_t point)
{
    const ZDRVector2& position = triangulation.points[size_t(point)];
    int32_t first = findTriangle(triangulation, position);
    auto [a, b, c] = triangulation.triangles[size_t(first)].corners;
    for (int32_t corner : {a, b, c}) {
        if (triangulation.points[size_t(corner)] == position)
            return corner;
    }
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
    restoreCircles(triangulation, position);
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

// False for what has no width or height, or isn't finite. A power of two gives the coordinates the
// sizes in which signs are exact, and rounds none; those that are next to nothing count as 0.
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

// From the corners of the large triangle on, which lie outside, each border leads in or out.
static void fill(Triangulation& triangulation)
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
}

std::vector<ZDRShapeTriangle> ZDRShapeConnectedComponentTriangulate(
    const ZDRShapeConnectedComponent& component)
{
    Triangulation triangulation;
    std::vector<const ZDRShapeVertex*> vertices;
    if (!readPoints(component, triangulation, vertices))
        return {};

    auto& points = triangulation.points;
    ZDRVector2 minimum = points[kFirstPoint], maximum = minimum;
    for (size_t i = kFirstPoint; i < points.size(); i++) {
        minimum = {std::min(minimum.x, points[i].x), std::min(minimum.y, points[i].y)};
        maximum = {std::max(maximum.x, points[i].x), std::max(maximum.y, points[i].y)};
    }
    ZDRVector2 size{maximum.x - minimum.x, maximum.y - minimum.y};
    if (size.x == 0 || size.y == 0)
        return {};
    points[0] = {minimum.x - 100 * size.x, minimum.y - 100 * size.y};
    points[1] = {minimum.x + 100 * size.x, minimum.y - 100 * size.y};
    points[2] = {minimum.x, minimum.y + 100 * size.y};

    triangulation.triangles.reserve(2 * points.size());
    triangulation.triangles.push_back({.corners = {0, 1, 2}});
    std::vector<int32_t> pointOf(points.size());
    for (int32_t point : chooseOrder(points, minimum, size))
        pointOf[size_t(point)] = addPoint(triangulation, point);

    triangulation.edgeFrom.resize(points.size());
    for (size_t i = 0; i < triangulation.triangles.size(); i++) {
        for (int corner = 0; corner < 3; corner++)
            triangulation.edgeFrom[size_t(triangulation.triangles[i].corners[corner])] =
                int32_t(i) * 4 + corner;
    }
    if (!addBoundaries(component, triangulation, pointOf))
        return {};

    fill(triangulation);
    std::vector<ZDRShapeTriangle> result;
    for (const auto& triangle : triangulation.triangles) {
        auto [a, b, c] = triangle.corners;
        if (triangle.isFilled)
            result.push_back({{vertices[size_t(a)], vertices[size_t(b)], vertices[size_t(c)]}});
    }
    return result;
}
