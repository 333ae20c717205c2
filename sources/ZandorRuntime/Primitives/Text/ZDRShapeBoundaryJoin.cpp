/*
 * Merges outlines into the border of what they fill together, with the GLU tessellator in its mode
 * for boundaries. The constructor opens a polygon, add() feeds it one outline at a time, and
 * finish() closes it, which runs the callbacks that collect the resulting outlines. The
 * tessellator hands back pointers to the corners it was given, so normals and origins of the input
 * survive, and new corners appear where edges cross. finish() can be called once, after the last
 * add().
 */
#include "ZandorRuntime/Primitives/Text/ZDRShapeBoundaryJoin.h"

#include <GL/glu.h>
#include <cmath>
#include <deque>
#include <memory>

namespace {

// A vertex on its way through the tessellator, with the ways along its outline.
struct Corner {
    ZDRShapeVertex vertex;
    ZDRVector2 toPrevious = {}, toNext = {}; // zeros where outlines met
};

ZDRVector2 directionBetween(const ZDRVector2& from, const ZDRVector2& to)
{
    ZDRVector2 direction = to - from;
    ZDRVector2Normalize(&direction);
    return direction;
}

// The normal to the left of one who leaves the corner that way. Outlines may come back reversed.
ZDRVector2 normalTowards(const Corner& corner, const ZDRVector2& direction)
{
    // The two products tell which way the outline is followed. Where it arrives along (1, 0) and
    // leaves along (0, 1), toPrevious is (-1, 0): the direction (0, 1) gives 1 against 0 and takes
    // the leaving normal, while (-1, 0) gives 0 against 1, so the arriving edge is followed
    // backwards and its normal (0, 1) turns to (0, -1).
    double alongNext = ZDRVector2Dot(direction, corner.toNext);
    double alongPrevious = ZDRVector2Dot(direction, corner.toPrevious);
    // Corners made by combine have no ways of their own, so the normal comes from the direction
    // itself.
    if (alongNext == 0 && alongPrevious == 0)
        return {-direction.y, direction.x};
    const ZDRShapeVertex& vertex = corner.vertex;
    if (alongNext < alongPrevious)
        return -vertex.normalIn;
    return vertex.hasTwoNormals ? vertex.normalOut : vertex.normalIn;
}

// Where the lines ab and cd meet.
ZDRVector2 ZDRComputeLinesIntersectionForPoints(
    const ZDRVector2& a, const ZDRVector2& b, const ZDRVector2& c, const ZDRVector2& d)
{
    ZDRVector2 ab = b - a, cd = d - c, ac = c - a;
    // For a (0, 0), b (2, 2), c (0, 2) and d (2, 0) this is -4 / -8, half of the way, at (1, 1).
    // Parallel lines divide by 0, and the caller has to check the result.
    double t = (ac.x * cd.y - ac.y * cd.x) / (ab.x * cd.y - ab.y * cd.x);
    return a + ab * t;
}

class Joiner {
public:
    explicit Joiner(ZDRShapeFilling filling)
    {
        setCallback(GLU_TESS_BEGIN_DATA, begin);
        setCallback(GLU_TESS_VERTEX_DATA, addVertex);
        setCallback(GLU_TESS_COMBINE_DATA, combine);
        gluTessProperty(tessellator.get(), GLU_TESS_BOUNDARY_ONLY, true);
        gluTessProperty(tessellator.get(), GLU_TESS_WINDING_RULE,
            filling == ZDRShapeFilling::NonZero ? GLU_TESS_WINDING_NONZERO
                                                : GLU_TESS_WINDING_NEGATIVE);
        // Without a given normal GLU would derive one from the outlines and could turn the sense
        // of their direction, on which the negative rule depends.
        gluTessNormal(tessellator.get(), 0, 0, 1);
        gluTessBeginPolygon(tessellator.get(), this);
    }

    void add(const ZDRShapeBoundary& boundary)
    {
        const auto& vertices = boundary.vertices;
        gluTessBeginContour(tessellator.get());
        for (size_t i = 0, count = vertices.size(); i < count; i++) {
            const ZDRVector2& position = vertices[i].position;
            double location[] = {position.x, position.y, 0};
            gluTessVertex(tessellator.get(), location,
                &corners.emplace_back(vertices[i],
                    directionBetween(position, vertices[(i + count - 1) % count].position),
                    directionBetween(position, vertices[(i + 1) % count].position)));
        }
        gluTessEndContour(tessellator.get());
    }

    std::vector<ZDRShapeBoundary> finish()
    {
        // Until here nothing has arrived in `outlines`; the callbacks fill it during this call.
        gluTessEndPolygon(tessellator.get());
        std::vector<ZDRShapeBoundary> boundaries;
        for (const auto& outline : outlines) {
            if (outline.size() >= 3)
                boundaries.push_back(boundaryOf(outline));
        }
        return boundaries;
    }

private:
    using Outline = std::vector<const Corner*>;

    template <class Function> void setCallback(GLenum which, Function function)
    {
        gluTessCallback(tessellator.get(), which, reinterpret_cast<_GLUfuncptr>(function));
    }

    static void begin(GLenum, void* joiner)
    {
        static_cast<Joiner*>(joiner)->outlines.emplace_back();
    }

    static void addVertex(void* corner, void* joiner)
    {
        static_cast<Joiner*>(joiner)->outlines.back().push_back(static_cast<Corner*>(corner));
    }

    // Two vertices in one place, or the four ends of two edges that cross. The place that comes
    // with them is rounded to floats.
    static void combine(
        const double location[3], void* corners[4], float[4], void** result, void* joiner)
    {
        auto position = [corners](
                            int i) { return static_cast<Corner*>(corners[i])->vertex.position; };
        // When vertices merge, the last two pointers are null and the place of the first is kept
        // as it is.
        ZDRVector2 place = position(0);
        if (corners[2] && corners[3])
            place = ZDRComputeLinesIntersectionForPoints(
                position(0), position(1), position(2), position(3));
        // Edges that are nearly or wholly parallel may have no usable intersection, and then the
        // rounded place has to do.
        if (!std::isfinite(place.x) || !std::isfinite(place.y))
            place = {location[0], location[1]};
        *result =
            &static_cast<Joiner*>(joiner)->corners.emplace_back(ZDRShapeVertex{.position = place});
    }

    // Backwards, since the filled side comes back on the left.
    static ZDRShapeBoundary boundaryOf(const Outline& outline)
    {
        ZDRShapeBoundary boundary;
        // Of 4 corners, i = 4 takes corner 3, which comes after 0 and before 2; i = 1 takes corner
        // 0, between 1 and 3.
        for (size_t count = outline.size(), i = count; i > 0; i--) {
            const Corner& corner = *outline[i - 1];
            ZDRVector2 position = corner.vertex.position;
            ZDRVector2 previous = outline[i % count]->vertex.position;
            ZDRVector2 next = outline[(i + count - 2) % count]->vertex.position;
            // normalTowards expects to leave the corner, but this edge arrives, so its normal is
            // turned round. For a smooth vertex both normals come out the same.
            ZDRVector2 in = -normalTowards(corner, directionBetween(position, previous));
            ZDRVector2 out = normalTowards(corner, directionBetween(position, next));
            boundary.vertices.push_back({.position = position,
                .normalIn = in,
                .normalOut = out,
                .insetPosition = position,
                .hasTwoNormals = in != out,
                .origin = corner.vertex.origin});
        }
        return boundary;
    }

    std::unique_ptr<GLUtesselator, void (*)(GLUtesselator*)> tessellator{
        gluNewTess(), gluDeleteTess};
    // A deque, since the tessellator holds pointers to the corners while more are added, and a
    // vector would move them.
    std::deque<Corner> corners;
    std::vector<Outline> outlines;
};

} // namespace

std::vector<ZDRShapeBoundary> ZDRShapeBoundariesJoin(
    const std::vector<ZDRShapeBoundary>& boundaries, ZDRShapeFilling filling)
{
    Joiner joiner(filling);
    for (const ZDRShapeBoundary& boundary : boundaries)
        joiner.add(boundary);
    return joiner.finish();
}
