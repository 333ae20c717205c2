/*
 * Turns a vector path into outlines of vertices with normals, cutting curves into straight pieces,
 * and measures and reverses such outlines. Elements are split at each move, outlines with unusable
 * coordinates are dropped, and the box around the rest sets how finely lines may be cut and how
 * close two points may be before they merge. A pen then appends each outline to its own boundary.
 * It keeps no position but goes on from the last vertex, so an outline has to begin with a move.
 * The sign of the area gives the orientation.
 */
#include "ZandorRuntime/Primitives/Text/ZDRShapeBoundary.h"

#include "Host/Graphics/HGPath.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <span>

// Curves are cut no finer than this part of their own size and lines than this part of the path's,
// so that there is an end to it.
static constexpr double kFinest = 1e-4;

// Points closer together than this are one, in small paths than a part of the larger side.
static constexpr double kSamePoint = 0.01, kSamePointOfSide = 1e-3;
static constexpr double kLargestCoordinate = 1e37; // the vertices of meshes are floats

// A quarter turn counterclockwise: (1, 0) gives (0, 1). On a counterclockwise outline it points
// inward.
static ZDRVector2 leftNormal(const ZDRVector2& direction)
{
    ZDRVector2 normal{-direction.y, direction.x};
    ZDRVector2Normalize(&normal);
    return normal;
}

static double squareOf(const ZDRVector2& vector)
{
    return ZDRVector2Dot(vector, vector);
}

namespace {

struct CubicCurve {
    ZDRVector2 start, control1, control2, end;

    // The larger side of the box around all four points. The curve stays within their hull, so it
    // is never larger than this.
    double size() const
    {
        auto [lowX, highX] = std::minmax({start.x, control1.x, control2.x, end.x});
        auto [lowY, highY] = std::minmax({start.y, control1.y, control2.y, end.y});
        return std::max(highX - lowX, highY - lowY);
    }
    ZDRVector2 at(double t) const
    {
        double s = 1 - t;
        return start * (s * s * s) + control1 * (3 * s * s * t) + control2 * (3 * s * t * t)
            + end * (t * t * t);
    }
    // The derivative without its factor 3, which doesn't matter as only the direction is used.
    ZDRVector2 directionAt(double t) const
    {
        double s = 1 - t;
        return (control1 - start) * (s * s) + (control2 - control1) * (2 * s * t)
            + (end - control2) * (t * t);
    }
    // Where a control point lies on the end of its curve, the next one shows the way.
    ZDRVector2 directionAtStart() const
    {
        return (control1 != start ? control1 : control2 != start ? control2 : end) - start;
    }
    ZDRVector2 directionAtEnd() const
    {
        return end - (control2 != end ? control2 : control1 != end ? control1 : start);
    }
};

// Draws outlines.
class Pen {
public:
    // Keeps a pointer to the boundary's vertices, so the boundary must not move while the pen
    // draws.
    Pen(ZDRShapeBoundary& boundary, double flatness, double maxLength, double samePoint)
        : vertices(&boundary.vertices)
        , flatness(flatness)
        , maxLength(maxLength)
        , samePoint(samePoint)
    {
    }

    void begin(const ZDRVector2& point) { add(kZDRShapeVertexOriginLine, point, {}); }

    void addLine(const ZDRVector2& end)
    {
        // The first vertex is there already, so a line back to it only adds the points between.
        if (end == vertices->front().position)
            return close();
        // A copy, as add may move the vertices.
        ZDRVector2 start = vertices->back().position;
        double pieces = countPieces(end - start);
        // With a length of 10 and at most 4 per piece there are 3 pieces, ending at 1/3, 2/3 and
        // the end itself.
        for (double i = 1; i <= pieces; i++)
            add(kZDRShapeVertexOriginLine, start + (end - start) * (i / pieces), {});
    }

    void close()
    {
        ZDRVector2 start = vertices->back().position, way = vertices->front().position - start;
        double pieces = countPieces(way);
        // Stops one short, because the last piece ends on the first vertex.
        for (double i = 1; i < pieces; i++)
            add(kZDRShapeVertexOriginLine, start + way * (i / pieces), {});
    }

    void addCurve(const ZDRVector2& control, const ZDRVector2& end)
    {
        ZDRVector2 start = vertices->back().position;
        double bend = squareOf(start - control * 2 + end) * 27 / 64;
        // A quadratic curve equals the cubic whose controls lie two thirds of the way to its
        // single one: (0, 0), (3, 3), (6, 0) gets the controls (2, 2) and (4, 2).
        addCurve(
            {start, start + (control - start) * (2. / 3), end + (control - end) * (2. / 3), end},
            bend, 1. / 32);
    }

    void addCurve(const ZDRVector2& control1, const ZDRVector2& control2, const ZDRVector2& end)
    {
        ZDRVector2 start = vertices->back().position;
        // Three quarters of the larger second difference bounds how far a cubic strays from its
        // chord; squared, that is 9/16. Halving a piece quarters the distance, so its square falls
        // to 1/16.
        double bend = std::max(squareOf(start - control1 * 2 + control2),
                          squareOf(control1 - control2 * 2 + end))
            * 9 / 16;
        addCurve({start, control1, control2, end}, bend, 1. / 16);
    }

private:
    double countPieces(const ZDRVector2& line) const
    {
        return std::max(1., std::ceil(ZDRVector2Length(line) / maxLength));
    }

    // Each doubling of the pieces takes the square of their bend to this part of it.
    void addCurve(const CubicCurve& curve, double bend, double part)
    {
        // A curve 100000 wide may stray by 10 even when the flatness is 0.6. This also gives a
        // flatness of zero or less a usable limit.
        double allowed = std::max(flatness, kFinest * curve.size());
        int pieces = 1;
        // Compares squares to save the root. For a cubic with a bend of 9 and 0.6 allowed, 9 falls
        // to 0.5625 and then to 0.035, below 0.36, which makes 4 pieces.
        for (; bend > allowed * allowed && pieces < 65537; bend *= part)
            pieces *= 2;
        // The curve starts at the last vertex, so this adds no vertex but gives that one its
        // outgoing normal.
        add(kZDRShapeVertexOriginCurveStart, curve.start, leftNormal(curve.directionAtStart()));
        for (int i = 1; i < pieces; i++) {
            double t = double(i) / pieces;
            add(kZDRShapeVertexOriginCurveInterior, curve.at(t), leftNormal(curve.directionAt(t)));
        }
        add(kZDRShapeVertexOriginCurveEnd, curve.end, leftNormal(curve.directionAtEnd()));
    }

    // Curves know their normals, lines take them from their ends. The outline is kept as if the
    // last vertex led back to the first.
    void add(ZDRShapeVertexOrigin origin, const ZDRVector2& point, const ZDRVector2& normal)
    {
        ZDRShapeVertex added{.position = point,
            .insetPosition = point,
            .hasTwoNormals = origin != kZDRShapeVertexOriginCurveInterior,
            .origin = origin};
        if (vertices->empty()) {
            // The first vertex gets its normals when later points arrive.
            vertices->push_back(added);
            return;
        }
        ZDRShapeVertex &first = vertices->front(), &last = vertices->back();
        bool isLast = ZDRVector2Distance(point, last.position) < samePoint;
        bool isFirst = ZDRVector2Distance(point, first.position) < samePoint;
        if (isLast || isFirst) {
            if (origin == kZDRShapeVertexOriginCurveStart)
                last.normalOut = normal;
            // The curve closes the outline, so its own end normal replaces the one assumed for a
            // straight way back.
            if (origin == kZDRShapeVertexOriginCurveEnd && isFirst)
                first.normalIn = normal;
            return;
        }
        added.normalIn = normal;
        // Both ends of a line share its normal. The last vertex loses the one it had for leading
        // back to the first.
        if (origin == kZDRShapeVertexOriginLine)
            last.normalOut = added.normalIn = leftNormal(point - last.position);
        // Provisional until the next vertex comes, and right if none does. Points inside a curve
        // need no second normal, and the curve's end follows them.
        if (origin != kZDRShapeVertexOriginCurveInterior)
            first.normalIn = added.normalOut = leftNormal(first.position - point);
        // Comes last, since growing the vector invalidates the references to the first and last
        // vertex.
        vertices->push_back(added);
    }

    std::vector<ZDRShapeVertex>* vertices;
    double flatness, maxLength, samePoint;
};

} // namespace

using Elements = std::span<const HGPathElement>;

static std::vector<Elements> split(Elements elements)
{
    std::vector<Elements> outlines;
    for (size_t begin = 0, end; begin < elements.size(); begin = end) {
        // Takes the first element whatever it is, so each outline has at least one. Two moves in a
        // row make an outline of a single point.
        end = begin + 1;
        while (end < elements.size() && elements[end].type != HGPathElementType::Move)
            end++;
        outlines.push_back(elements.subspan(begin, end - begin));
    }
    return outlines;
}

static ZDRVector2 vector(const HGPoint& point)
{
    return {point.x, point.y};
}

// Widens the box by all points. Outlines with one that isn't finite are left out.
static bool measure(Elements outline, ZDRVector2& low, ZDRVector2& high)
{
    // Works on copies, so that a rejected outline leaves the common box as it was.
    ZDRVector2 ownLow = low, ownHigh = high;
    for (const HGPathElement& element : outline) {
        for (int i = -1; i < element.controlCount(); i++) {
            ZDRVector2 point = vector(i < 0 ? element.end : element.controls[i]);
            // Written as a negation because comparisons with NaN are false, which rejects it too.
            if (!(std::abs(point.x) < kLargestCoordinate && std::abs(point.y) < kLargestCoordinate))
                return false;
            ownLow = {std::min(ownLow.x, point.x), std::min(ownLow.y, point.y)};
            ownHigh = {std::max(ownHigh.x, point.x), std::max(ownHigh.y, point.y)};
        }
    }
    low = ownLow;
    high = ownHigh;
    return true;
}

static void draw(Elements outline, Pen pen)
{
    for (const HGPathElement& element : outline) {
        ZDRVector2 end = vector(element.end);
        ZDRVector2 control1 = vector(element.controls[0]), control2 = vector(element.controls[1]);
        switch (element.type) {
        case HGPathElementType::Move:
            pen.begin(end);
            break;
        case HGPathElementType::Line:
            pen.addLine(end);
            break;
        case HGPathElementType::QuadCurve:
            pen.addCurve(control1, end);
            break;
        case HGPathElementType::Curve:
            pen.addCurve(control1, control2, end);
            break;
        case HGPathElementType::Close:
            pen.close();
            break;
        }
    }
}

std::vector<ZDRShapeBoundary> ZDRShapeBoundaryMakeWithHGPath(
    const HGPath* path, double flatness, double maxLength)
{
    std::vector<Elements> outlines = split(path->elements());
    ZDRVector2 low{kLargestCoordinate, kLargestCoordinate}, high = -low;
    // The test also widens the box, which therefore covers just the outlines that stay.
    std::erase_if(outlines, [&](Elements outline) { return !measure(outline, low, high); });
    if (!std::isfinite(flatness))
        flatness = 0.6;
    double side = std::max(high.x - low.x, high.y - low.y);
    // Zero, a negative number or NaN means lines aren't cut. Otherwise a path 1000 wide allows no
    // pieces shorter than 0.1.
    maxLength = maxLength > 0 ? std::max(maxLength, kFinest * side) : DBL_MAX;
    // A side of 5 gives 0.005, and from 10 on it is 0.01. The lower bound stays above zero so that
    // equal points merge even in a path without extent, as the start of a curve relies on.
    double samePoint = std::clamp(kSamePointOfSide * side, DBL_MIN, kSamePoint);

    // Sized in advance, since the pens point into the elements.
    std::vector<ZDRShapeBoundary> boundaries(outlines.size());
    for (size_t i = 0; i < outlines.size(); i++)
        draw(outlines[i], Pen(boundaries[i], flatness, maxLength, samePoint));
    return boundaries;
}

// From the first vertex on, so that an outline far from the origin keeps its area.
double ZDRShapeBoundaryGetArea(const ZDRShapeBoundary& boundary)
{
    // Adds up the triangles between the first vertex and each later pair. The unit square,
    // counterclockwise from the origin, gives 1 + 1, halved to 1. Fewer than three vertices give
    // 0.
    const auto& vertices = boundary.vertices;
    double sum = 0;
    for (size_t i = 2; i < vertices.size(); i++) {
        ZDRVector2 a = vertices[i - 1].position - vertices[0].position;
        ZDRVector2 b = vertices[i].position - vertices[0].position;
        sum += a.x * b.y - a.y * b.x;
    }
    return sum / 2;
}

ZDRShapeOrientation ZDRShapeBoundaryGetOrientation(const ZDRShapeBoundary& boundary)
{
    // An outline without area counts as counterclockwise.
    return ZDRShapeBoundaryGetArea(boundary) < 0 ? ZDRShapeOrientation::Clockwise
                                                 : ZDRShapeOrientation::CounterClockwise;
}

void ZDRShapeBoundaryReverse(ZDRShapeBoundary& boundary)
{
    for (ZDRShapeVertex& vertex : boundary.vertices) {
        // Points inside a curve hold their single normal in normalIn, which stands for both sides.
        // In and out trade places and turn round, as left becomes right: in (0, 1) and out (-1, 0)
        // become in (1, 0) and out (0, -1).
        ZDRVector2 normalOut = vertex.hasTwoNormals ? vertex.normalOut : vertex.normalIn;
        vertex.normalOut = -vertex.normalIn;
        vertex.normalIn = -normalOut;
    }
    std::reverse(boundary.vertices.begin(), boundary.vertices.end());
}
