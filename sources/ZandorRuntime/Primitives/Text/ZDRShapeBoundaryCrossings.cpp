/*
 * Tells whether outlines cross or touch each other, and takes out those that do so to themselves.
 * The edges of all outlines are copied into one list, a grid gathers those that share a cell, and
 * the segment test runs just on such pairs. An outline that meets itself is emptied while the
 * pairs are visited and erased after the visit, so that the outline numbers in the edges stay
 * valid until then.
 */
#include "ZandorRuntime/Primitives/Text/ZDRShapeBoundaryCrossings.h"

#include "ZandorRuntime/Math/ZDRExactSign.h"

#include <algorithm>
#include <cmath>

namespace {

struct Edge {
    ZDRVector2 start, end;
    size_t boundary, place, count; // among the edges of its outline

    double left() const { return std::min(start.x, end.x); }
    double right() const { return std::max(start.x, end.x); }
    double bottom() const { return std::min(start.y, end.y); }
    double top() const { return std::max(start.y, end.y); }
};

// About as many cells as edges. Each knows the edges that pass it.
class Grid {
public:
    explicit Grid(const std::vector<Edge>& edges)
        : edges(edges)
    {
        // Starts are enough for the bounds, since outlines are closed and the end of an edge is
        // also the start of one. The list must not be empty.
        low = high = edges[0].start;
        for (const Edge& edge : edges) {
            low = {std::min(low.x, edge.start.x), std::min(low.y, edge.start.y)};
            high = {std::max(high.x, edge.start.x), std::max(high.y, edge.start.y)};
        }
        side = int(std::clamp(std::sqrt(double(edges.size())), 1., 1000.));
        ends.resize(size_t(side * side) + 1);
        // Counts first, fills afterwards. With 2 edges in the first of two cells and 3 in the
        // second, the counts {0, 2, 3} sum up to the starts {0, 2, 5}; filling moves them on to
        // the ends {2, 5, 5}, which forEachPair reads.
        forEachCell([this](size_t cell, size_t) { ends[cell + 1]++; });
        for (size_t i = 1; i < ends.size(); i++)
            ends[i] += ends[i - 1];
        passing.resize(ends.back());
        forEachCell([this](size_t cell, size_t edge) { passing[ends[cell]++] = uint32_t(edge); });
    }

    // visit(edge, other), at least once for each pair in one cell
    template <class Visit> void forEachPair(Visit&& visit) const
    {
        for (size_t cell = 0, begin = 0; cell + 1 < ends.size(); begin = ends[cell++]) {
            for (size_t i = begin; i < ends[cell]; i++) {
                for (size_t k = begin; k < i; k++)
                    visit(edges[passing[k]], edges[passing[i]]);
            }
        }
    }

private:
    int cellOf(double value, double low, double high) const
    {
        // The highest value would fall just past the last cell, so it is clamped. Without extent
        // all values share cell 0.
        return high > low ? std::clamp(int((value - low) / (high - low) * side), 0, side - 1) : 0;
    }

    template <class Visit> void forEachCell(Visit&& visit)
    {
        for (size_t i = 0; i < edges.size(); i++) {
            const Edge& edge = edges[i];
            int bottom = cellOf(edge.bottom(), low.y, high.y);
            int top = cellOf(edge.top(), low.y, high.y);
            for (int row = bottom; row <= top; row++) {
                auto [left, right] = columnsIn(edge, row, bottom, top);
                for (int column = left; column <= right; column++)
                    visit(size_t(row * side + column), i);
            }
        }
    }

    // Those that an edge passes in a row, with one more on each side against rounding.
    std::pair<int, int> columnsIn(const Edge& edge, int row, int bottom, int top) const
    {
        int left = cellOf(edge.left(), low.x, high.x), right = cellOf(edge.right(), low.x, high.x);
        // Beyond this line the edge spans several rows, so its height isn't 0 and can divide.
        if (bottom == top || left == right)
            return {left, right};
        double height = (high.y - low.y) / side;
        auto columnAt = [&](int row) {
            double y = std::clamp(low.y + row * height, edge.bottom(), edge.top());
            double t = (y - edge.start.y) / (edge.end.y - edge.start.y);
            return cellOf(edge.start.x + (edge.end.x - edge.start.x) * t, low.x, high.x);
        };
        // With 10 by 10 cells over 0 to 10, the diagonal passes row 3 between x 3 and 4, which
        // gives columns 2 to 5.
        auto [first, last] = std::minmax({columnAt(row), columnAt(row + 1)});
        return {std::max(left, first - 1), std::min(right, last + 1)};
    }

    const std::vector<Edge>& edges;
    ZDRVector2 low, high;
    int side;
    std::vector<size_t> ends; // of the cells' parts of `passing`
    std::vector<uint32_t> passing;
};

} // namespace

bool ZDRShapeResolveSelfIntersectingBoundaries(std::vector<ZDRShapeBoundary>* boundaries)
{
    std::vector<Edge> edges;
    for (size_t i = 0; i < boundaries->size(); i++) {
        const auto& vertices = (*boundaries)[i].vertices;
        for (size_t k = 0; k < vertices.size(); k++)
            edges.push_back({vertices[k].position, vertices[(k + 1) % vertices.size()].position, i,
                k, vertices.size()});
    }
    if (edges.empty())
        return false;
    bool doOthersMeet = false;
    Grid(edges).forEachPair([&](const Edge& a, const Edge& b) {
        bool isSame = a.boundary == b.boundary;
        size_t distance = a.place > b.place ? a.place - b.place : b.place - a.place;
        // Neighbours share a vertex and would always meet: of 5 edges, 0 and 4 lie 4 apart and are
        // skipped like 0 and 1. Pairs from different outlines need no test once one such pair has
        // met.
        if (isSame ? distance <= 1 || distance + 1 >= a.count : doOthersMeet)
            return;
        if (!ZDRSegmentIntersectsSegment(a.start, a.end, b.start, b.end))
            return;
        if (isSame)
            (*boundaries)[a.boundary].vertices.clear();
        else
            doOthersMeet = true;
    });
    std::erase_if(
        *boundaries, [](const ZDRShapeBoundary& boundary) { return boundary.vertices.empty(); });
    return doOthersMeet;
}
