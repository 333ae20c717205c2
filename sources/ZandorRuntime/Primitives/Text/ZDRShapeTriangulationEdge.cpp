#include "ZandorRuntime/Primitives/Text/ZDRShapeTriangulationInternal.h"

#include "ZandorRuntime/Math/ZDRExactSign.h"

using Triangulation = ZDRShapeTriangulation;

namespace {

// What is left of the triangles that a new edge crosses: a hole with a border of old edges, which
// the new one cuts in two. Their records are used again for the triangles that fill it.
class Hole {
public:
    explicit Hole(Triangulation& triangulation)
        : triangulation(triangulation)
    {
    }

    // Follows the new edge, which leaves its first triangle through `crossed`, to its end or to a
    // point that it meets on the way, and returns that. kNone when an outline is in the way.
    int32_t open(int32_t from, int32_t to, int32_t crossed)
    {
        std::vector<int32_t> right{Triangulation::previous(crossed)};
        std::vector<int32_t> left{Triangulation::next(crossed)};
        const auto& points = triangulation.points;
        free = {crossed >> 2};
        int32_t apex;
        for (int side = 1; side;) {
            if (triangulation.edge(crossed).isFixed)
                return Triangulation::kNone;
            int32_t other = triangulation.across(crossed);
            free.push_back(other >> 2);
            int32_t toApex = Triangulation::next(other), fromApex = Triangulation::next(toApex);
            apex = triangulation.end(toApex);
            side = ZDRSignOfTurn(points[size_t(from)], points[size_t(to)], points[size_t(apex)]);
            if (side <= 0)
                right.push_back(toApex);
            if (side >= 0)
                left.push_back(fromApex);
            crossed = side > 0 ? toApex : fromApex;
        }
        middle = int32_t(right.size());
        for (int32_t edge : right)
            addToBorder(edge);
        for (auto edge = left.rbegin(); edge != left.rend(); ++edge)
            addToBorder(*edge);
        border.push_back({.start = from});
        findTwins();
        return apex;
    }

    // Returns the new edge.
    int32_t close()
    {
        int32_t rightSide = fill(0, middle);
        triangulation.link(fill(middle, int32_t(border.size()) - 1), rightSide);
        return rightSide;
    }

private:
    // Counter-clockwise around the hole, beginning with the right side of the new edge.
    struct Border {
        int32_t start;                       // a point
        int32_t edge = Triangulation::kNone; // of a removed triangle
        int32_t outside = Triangulation::kNone;
        Triangulation::Edge kind = {};
        int32_t twin = Triangulation::kNone; // the same edge on its way back
    };
    // The part of the hole between a piece of its border and the edge from `first` to `last`.
    struct Part {
        int32_t first, last;
        int32_t edge; // of the triangle beyond
    };

    void addToBorder(int32_t edge)
    {
        border.push_back({triangulation.start(edge), edge, triangulation.across(edge),
            triangulation.edge(edge)});
    }

    // An old edge can end within the hole. The border then runs along it and back.
    void findTwins()
    {
        constexpr int32_t kFirstMark = -2;
        for (int32_t i = 0; i + 1 < int32_t(border.size()); i++)
            triangulation.across(border[size_t(i)].edge) = kFirstMark - i;
        for (Border& piece : border) {
            if (piece.outside == Triangulation::kNone)
                continue;
            int32_t mark = triangulation.across(piece.outside);
            if (mark <= kFirstMark)
                piece.twin = kFirstMark - mark;
        }
    }

    // The side of the new edge that has this part of the border. Returns the edge on that side.
    int32_t fill(int32_t first, int32_t last)
    {
        int32_t result = free.back() * 4;
        parts = {{first, last, Triangulation::kNone}};
        while (!parts.empty()) {
            Part part = parts.back();
            parts.pop_back();
            if (part.first + 1 == part.last)
                attach(border[size_t(part.first)], part.edge);
            else
                addTriangle(part);
        }
        return result;
    }

    // On the edge from the part's last corner to its first, with the corner between them whose
    // circle holds no other.
    void addTriangle(const Part& part)
    {
        int32_t start = corner(part.last), end = corner(part.first), best = Triangulation::kNone;
        for (int32_t i = part.first + 1; i < part.last; i++) {
            if (corner(i) == start || corner(i) == end)
                continue;
            if (best == Triangulation::kNone
                || ZDRCircumcircleContainsPoint(
                    point(start), point(end), point(corner(best)), point(corner(i))))
                best = i;
        }
        int32_t edge = free.back() * 4;
        free.pop_back();
        triangulation.triangleOf(edge) = {.corners = {start, end, corner(best)}};
        for (int32_t i = 0; i < 3; i++)
            triangulation.edgeFrom[size_t(triangulation.start(edge + i))] = edge + i;
        triangulation.link(edge, part.edge);
        parts.push_back({part.first, best, edge + 1});
        parts.push_back({best, part.last, edge + 2});
    }

    // The first of two twins waits for the other.
    void attach(Border& piece, int32_t edge)
    {
        triangulation.edge(edge) = piece.kind;
        if (piece.twin == Triangulation::kNone) {
            triangulation.link(edge, piece.outside);
        } else {
            border[size_t(piece.twin)].outside = edge;
            border[size_t(piece.twin)].twin = Triangulation::kNone;
        }
    }

    int32_t corner(int32_t place) const { return border[size_t(place)].start; }
    const ZDRVector2& point(int32_t number) const { return triangulation.points[size_t(number)]; }

    Triangulation& triangulation;
    std::vector<int32_t> free; // triangles
    std::vector<Border> border;
    int32_t middle = 0; // where the left side begins
    std::vector<Part> parts;
};

} // namespace

static int compare(double a, double b)
{
    return (a > b) - (a < b);
}

// Of a triangle that the way between two points enters first: the edge that lies on the way, or
// the one through which it leaves.
static int32_t findFirstEdge(Triangulation& triangulation, int32_t from, int32_t to)
{
    const ZDRVector2 &start = triangulation.points[size_t(from)],
                     &target = triangulation.points[size_t(to)];
    int32_t edge = triangulation.edgeFrom[size_t(from)];
    int side = ZDRSignOfTurn(start, target, triangulation.endPoint(edge));
    for (;;) {
        const ZDRVector2& end = triangulation.endPoint(edge);
        if (side == 0 && compare(end.x, start.x) == compare(target.x, start.x)
            && compare(end.y, start.y) == compare(target.y, start.y))
            return edge;
        int32_t opposite = Triangulation::next(edge);
        int nextSide = ZDRSignOfTurn(start, target, triangulation.endPoint(opposite));
        if (side < 0 && nextSide > 0)
            return opposite;
        edge = triangulation.across(Triangulation::next(opposite));
        side = nextSide;
    }
}

bool ZDRShapeTriangulationAddEdge(Triangulation& triangulation, int32_t from, int32_t to)
{
    while (from != to) {
        int32_t edge = findFirstEdge(triangulation, from, to), reached = triangulation.end(edge);
        if (triangulation.start(edge) != from) {
            Hole hole(triangulation);
            reached = hole.open(from, to, edge);
            if (reached == Triangulation::kNone)
                return false;
            edge = hole.close();
        }
        for (int32_t side : {edge, triangulation.across(edge)}) {
            auto& kind = triangulation.edge(side);
            kind = {.isFixed = true, .isBorder = !kind.isBorder};
        }
        from = reached;
    }
    return true;
}
