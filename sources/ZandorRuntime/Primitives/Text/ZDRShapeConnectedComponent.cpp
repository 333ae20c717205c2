/*
 * Sorts outlines into filled regions with their holes, then gives the regions triangles and the
 * inset for a chamfer. General outlines are first nested to find out which are holes and to set
 * their directions; if some meet, the join relies on those directions, and its result is nested
 * anew. Glyph outlines bring directions that count, so they are joined before any nesting. Both
 * ways end in finish(), which needs outlines that no longer cross.
 */
#include "ZandorRuntime/Primitives/Text/ZDRShapeConnectedComponent.h"

#include "ZandorRuntime/Primitives/Text/ZDRShapeBoundaryCrossings.h"
#include "ZandorRuntime/Primitives/Text/ZDRShapeBoundaryJoin.h"
#include "ZandorRuntime/Primitives/Text/ZDRShapeTriangulation.h"
#include "ZandorRuntime/Primitives/Text/ZDRStraightSkeleton.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace {

enum class Side { Inside, Outside, Border };

struct Outline {
    // Needs at least one vertex. The area is read from the member, as the parameter has been moved
    // from; so `boundary` must stay declared before `area`.
    explicit Outline(ZDRShapeBoundary boundary)
        : boundary(std::move(boundary))
        , area(std::abs(ZDRShapeBoundaryGetArea(this->boundary)))
    {
        const auto& vertices = this->boundary.vertices;
        low = high = vertices[0].position;
        for (const ZDRShapeVertex& vertex : vertices) {
            low = {std::min(low.x, vertex.position.x), std::min(low.y, vertex.position.y)};
            high = {std::max(high.x, vertex.position.x), std::max(high.y, vertex.position.y)};
        }
        tolerance = 1e-9 * std::max(high.x - low.x, high.y - low.y);
    }

    Side sideOf(const ZDRVector2& point) const
    {
        bool isInside = false;
        const auto& vertices = boundary.vertices;
        for (size_t i = 0, before = vertices.size() - 1; i < vertices.size(); before = i++) {
            ZDRVector2 a = vertices[before].position - point, b = vertices[i].position - point;
            ZDRVector2 edge = b - a;
            double cross = a.x * b.y - a.y * b.x, square = ZDRVector2Dot(edge, edge);
            // The place on the edge that is nearest to the point, from 0 at its start to 1 at its
            // end.
            double along = std::clamp(-ZDRVector2Dot(a, edge) / square, 0., 1.);
            if (ZDRVector2Length(a + edge * along) <= tolerance)
                return Side::Border;
            // Counts the edges that a ray to the right passes. A height of exactly 0 belongs to
            // the lower side, so a vertex on the ray isn't counted twice. In a square from 0 to 10
            // the point (5, 5) passes just the edge at x = 10: an odd number, thus inside.
            if ((a.y > 0) != (b.y > 0) && (cross > 0) == (b.y > a.y))
                isInside = !isInside;
        }
        return isInside ? Side::Inside : Side::Outside;
    }

    // Corners and middles of edges tell it, unless they lie on this outline. The first of them is
    // enough when the two don't cross.
    bool contains(const Outline& other, bool mayCross) const
    {
        if (other.low.x < low.x - tolerance || other.low.y < low.y - tolerance
            || other.high.x > high.x + tolerance || other.high.y > high.y + tolerance)
            return false;
        const auto& vertices = other.boundary.vertices;
        for (size_t i = 0, before = vertices.size() - 1; i < vertices.size(); before = i++) {
            ZDRVector2 corner = vertices[i].position;
            for (ZDRVector2 point : {corner, (corner + vertices[before].position) * 0.5}) {
                Side side = sideOf(point);
                // A point on the border decides nothing. When the outlines may cross, one point
                // inside proves nothing either, and the search goes on for one outside.
                if (side == Side::Outside || (side == Side::Inside && !mayCross))
                    return side == Side::Inside;
            }
        }
        // Also reached when all points lie on the border, so of two equal outlines one contains
        // the other.
        return true;
    }

    ZDRShapeBoundary boundary;
    double area;
    ZDRVector2 low, high;
    double tolerance; // for points on the outline
};

} // namespace

static void orient(ZDRShapeBoundary& boundary, ZDRShapeOrientation orientation)
{
    if (ZDRShapeBoundaryGetOrientation(boundary) != orientation)
        ZDRShapeBoundaryReverse(boundary);
    // Reversing or joining may leave a corner whose two normals are equal; it then counts as
    // smooth and gets one vertex in a ring.
    for (ZDRShapeVertex& vertex : boundary.vertices)
        vertex.hasTwoNormals = vertex.hasTwoNormals && vertex.normalIn != vertex.normalOut;
}

// Each outline belongs to the smallest one around it, as a hole or as an island in a hole.
static std::vector<ZDRShapeConnectedComponent> nest(
    std::vector<ZDRShapeBoundary> boundaries, bool mayCross)
{
    std::vector<Outline> outlines;
    for (ZDRShapeBoundary& boundary : boundaries)
        outlines.emplace_back(std::move(boundary));
    // Largest first, so what surrounds an outline stands before it, and the search backwards meets
    // the smallest container first.
    std::stable_sort(outlines.begin(), outlines.end(),
        [](const Outline& a, const Outline& b) { return a.area > b.area; });

    struct Place {
        bool isHole;
        size_t component;
    };
    std::vector<Place> places;
    std::vector<ZDRShapeConnectedComponent> components;
    for (const Outline& outline : outlines) {
        // One more than the index of the container; 0 means that there is none.
        size_t container = places.size();
        while (container > 0 && !outlines[container - 1].contains(outline, mayCross))
            container--;
        // Three outlines within each other, the largest first: the first opens region 0, the
        // second is a hole in region 0, and the third lies in a hole and opens region 1.
        bool isHole = container > 0 && !places[container - 1].isHole;
        places.push_back({isHole, isHole ? places[container - 1].component : components.size()});
        if (!isHole)
            components.emplace_back();
    }
    // The boundaries move out only now, since the search above reads them. The order by area also
    // puts the outer outline of a region before its holes.
    for (size_t i = 0; i < outlines.size(); i++) {
        orient(outlines[i].boundary,
            places[i].isHole ? ZDRShapeOrientation::CounterClockwise
                             : ZDRShapeOrientation::Clockwise);
        components[places[i].component].boundaries.push_back(std::move(outlines[i].boundary));
    }
    return components;
}

// Without triangles a region would be a wall around nothing.
static void ZDRShapeBuildDelaunayTriangulation(std::vector<ZDRShapeConnectedComponent>* components)
{
    // Triangles point to vertices in the region's boundaries. Moving a region keeps these pointers
    // valid, but a copy would still point into the original, and adding or removing vertices would
    // break them.
    for (ZDRShapeConnectedComponent& component : *components)
        component.triangles = ZDRShapeConnectedComponentTriangulate(component);
    std::erase_if(*components,
        [](const ZDRShapeConnectedComponent& component) { return component.triangles.empty(); });
}

static std::vector<ZDRShapeConnectedComponent> finish(
    std::vector<ZDRShapeConnectedComponent> components, double chamferRadius)
{
    ZDRShapeBuildDelaunayTriangulation(&components);
    for (ZDRShapeConnectedComponent& component : components)
        ZDRShapeConnectedComponentSkeletonize(component, chamferRadius);
    return components;
}

std::vector<ZDRShapeConnectedComponent> ZDRShapeBuildConnectedComponents(
    std::vector<ZDRShapeBoundary> boundaries, double chamferRadius)
{
    bool doMeet = ZDRShapeResolveSelfIntersectingBoundaries(&boundaries);
    // An outline with fewer than 3 vertices has no area, and one with none would break the
    // constructor of Outline.
    std::erase_if(
        boundaries, [](const ZDRShapeBoundary& boundary) { return boundary.vertices.size() < 3; });
    auto components = nest(std::move(boundaries), doMeet);
    if (!doMeet)
        return finish(std::move(components), chamferRadius);

    // Clockwise outlines count -1 and holes 1. Two overlapping regions make -2 and stay filled; a
    // hole within one makes 0 and stays empty.
    std::vector<ZDRShapeBoundary> oriented;
    for (ZDRShapeConnectedComponent& component : components)
        std::move(
            component.boundaries.begin(), component.boundaries.end(), std::back_inserter(oriented));
    // Rounding can leave small crossings where outlines crossed. Three more times remove them:
    // after one, a shape in a million still had some.
    auto joined = ZDRShapeBoundariesJoin(oriented, ZDRShapeFilling::Clockwise);
    for (int i = 0; i < 3; i++)
        joined = ZDRShapeBoundariesJoin(joined, ZDRShapeFilling::Clockwise);
    return finish(nest(std::move(joined), false), chamferRadius);
}

std::vector<ZDRShapeConnectedComponent> ZDRShapeBuildGlyphComponents(
    const std::vector<ZDRShapeBoundary>& boundaries, double chamferRadius)
{
    return finish(
        nest(ZDRShapeBoundariesJoin(boundaries, ZDRShapeFilling::NonZero), false), chamferRadius);
}
