/*
 * Builds the mesh of a flat rectangle, optionally with rounded corners. The arguments are first
 * brought into range and stored in a Plane, which then answers all questions about counts and
 * numbering. Vertices writes the points in the order that Plane describes, and Indexes connects
 * them by number without looking at the positions, so a change to that order has to be made in
 * both. The size is checked before anything is allocated, and a failed allocation ends in the same
 * log message and null result as a failed check.
 */
#include "ZandorRuntime/Primitives/ZDRPlaneMesh.h"

#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Primitives/ZDRProfileMesh.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

// The vertices are a grid over the inner rectangle, row by row from the lower left, and, around
// rounded corners, a ring: counter-clockwise from the lower left, for each of the four sides the
// inner points of the arc at its first corner, then the points of the edge.
struct Plane {
    ZDRMeshElementType type;
    // Columns and rows are at least 0 and cornerSegments is at least 1.
    // ZDRMeshCreatePlaneWithOffset sees to this, and the numbering below relies on it.
    int64_t columns, rows, cornerSegments;
    // The radius is at most half the shorter side, so the inner rectangle can shrink to a line or
    // a point but can't turn inside out.
    double width, height, radius;
    ZDRVector2 offset;

    bool isRounded() const { return radius > 0; }
    int64_t gridCount() const { return (columns + 1) * (rows + 1); }
    int64_t vertexCount() const
    {
        // A side adds cornerSegments - 1 points of its arc and one more point than it has
        // segments, together cornerSegments + segments. With 1 x 1 segments and 10 per corner this
        // is 4 + 40 + 4 = 48.
        return gridCount() + (isRounded() ? 4 * cornerSegments + 2 * (columns + rows) : 0);
    }

    // Of the four sides, beginning with the bottom.
    int64_t sideSegments(int side) const { return side % 2 ? rows : columns; }
    // The corner where a side begins, going counter-clockwise: 0 is lower left, 1 lower right, 2
    // upper right and 3 upper left. It is also the centre of the arc there.
    ZDRVector2 innerCorner(int side) const
    {
        double x = width / 2 - radius, y = height / 2 - radius;
        return {side == 1 || side == 2 ? x : -x, side == 2 || side == 3 ? y : -y};
    }
    // The number of the grid vertex at innerCorner(side). With 2 columns and 3 rows the four are
    // 0, 2, 11 and 9.
    int64_t gridCorner(int side) const
    {
        return (side == 1 || side == 2 ? columns : 0)
            + (side == 2 || side == 3 ? rows * (columns + 1) : 0);
    }
    // What to add to a grid vertex to follow the side counter-clockwise. With 2 columns the steps
    // are 1, 3, -1 and -3.
    int64_t gridStep(int side) const { return (side % 2 ? columns + 1 : 1) * (side < 2 ? 1 : -1); }
};

// Gives 0 for a zero divisor, so that a plane without segments or without width gets no NaN in its
// vertices.
double ratio(double dividend, double divisor)
{
    return divisor ? dividend / divisor : 0;
}

// Fills positions and coordinates together, so that vertex n begins at 3n in one and at 2n in the
// other. It keeps a reference to the plane, which has to outlive it.
class Vertices {
public:
    explicit Vertices(const Plane& plane)
        : plane(plane)
    {
        positions.reserve(size_t(plane.vertexCount()) * 3);
        coordinates.reserve(size_t(plane.vertexCount()) * 2);
        // The grid has to come first: Indexes takes gridCount() as the number of the first vertex
        // in the ring.
        addGrid();
        if (plane.isRounded())
            addRing();
    }

    HBRef<HBArray> createSources() const
    {
        std::vector<float> normals(positions.size());
        // The vector starts out as zeros, so setting each third number makes all normals (0, 0,
        // 1).
        for (size_t z = 2; z < normals.size(); z += 3)
            normals[z] = 1;
        return HBArrayCreate({createSource(positions, kZDRMeshSemanticVertex, 3).get(),
            createSource(normals, kZDRMeshSemanticNormal, 3).get(),
            createSource(coordinates, kZDRMeshSemanticTexcoord, 2).get()});
    }

private:
    HBRef<ZDRMeshSource> createSource(
        const std::vector<float>& floats, ZDRMeshSourceSemantic semantic, int64_t components) const
    {
        auto data = HBDataCreate(floats.data(), int64_t(floats.size() * sizeof(float)));
        // Turned into an exception so that it takes the same way out as a vector that can't grow.
        if (!data)
            throw std::bad_alloc();
        return ZDRMeshSourceCreate(
            data, semantic, plane.vertexCount(), components, kHBNumberTypeFloat);
    }

    // Takes x and y from the middle of the plane. The offset moves the position but not the
    // texture, which runs from 0 at the left and at the top: in a plane of 2 x 2 the point (-1,
    // -1) gets (0, 1).
    void add(double x, double y)
    {
        positions.insert(
            positions.end(), {float(plane.offset.x + x), float(plane.offset.y + y), 0.f});
        coordinates.insert(coordinates.end(),
            {float(ratio(x, plane.width) + 0.5), float(0.5 - ratio(y, plane.height))});
    }

    void addGrid()
    {
        auto [left, bottom] = plane.innerCorner(0);
        for (int64_t row = 0; row <= plane.rows; row++) {
            // Goes from bottom to -bottom. For a height of 4, a radius of 1 and 2 rows the values
            // are -1, 0 and 1.
            double y = bottom - 2 * bottom * ratio(double(row), double(plane.rows));
            for (int64_t column = 0; column <= plane.columns; column++)
                add(left - 2 * left * ratio(double(column), double(plane.columns)), y);
        }
    }

    void addRing()
    {
        using std::numbers::pi;
        for (int side = 0; side < 4; side++) {
            ZDRVector2 from = plane.innerCorner(side), to = plane.innerCorner((side + 1) % 4);
            // The arc leaves out both of its ends, because they are the last point of the edge
            // before and the first point of the edge after it. With one corner segment nothing is
            // added and the corner is cut off straight.
            for (int64_t k = 1; k < plane.cornerSegments; k++) {
                // A quarter turn that begins at the direction of the side before: side 0 goes from
                // -pi, left, to -pi / 2, down.
                double angle = (side - 2 + double(k) / double(plane.cornerSegments)) * pi / 2;
                add(from.x + plane.radius * std::cos(angle),
                    from.y + plane.radius * std::sin(angle));
            }
            static constexpr ZDRVector2 outward[] = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}};
            int64_t segments = plane.sideSegments(side);
            // Both ends of the edge are included, and the points stand opposite those of the grid
            // so that quads can join them.
            for (int64_t k = 0; k <= segments; k++) {
                double t = ratio(double(k), double(segments));
                add(from.x + (to.x - from.x) * t + plane.radius * outward[side].x,
                    from.y + (to.y - from.y) * t + plane.radius * outward[side].y);
            }
        }
    }

    const Plane& plane;
    std::vector<float> positions, coordinates;
};

class Indexes {
public:
    explicit Indexes(const Plane& plane)
        : plane(plane)
    {
        if (plane.type == kZDRMeshElementTriangles)
            addTriangles();
        else if (plane.type == kZDRMeshElementLines)
            addLines();
        else if (plane.type == kZDRMeshElementPoints)
            for (int64_t vertex = 0; vertex < plane.vertexCount(); vertex++)
                add({vertex});
    }

    HBRef<ZDRMeshElement> createElement() const
    {
        // Goes by the number of indices, not of vertices. 100 x 100 cells of triangles without
        // rounding have 60000 and take 2 bytes each; 110 x 110 have 72600 and take 4, although
        // there are just 12321 vertices.
        return ZDRMeshElementCreateWithIndexes(plane.type, indexes, indexes.size() < 65536 ? 2 : 4);
    }

private:
    void add(std::initializer_list<int64_t> vertices)
    {
        for (int64_t vertex : vertices)
            indexes.push_back(uint32_t(vertex));
    }

    // visit(first corner point, first grid vertex, its distance to the next, segments)
    template <class Visit> void forEachSide(Visit&& visit)
    {
        int64_t first = plane.gridCount();
        for (int side = 0; plane.isRounded() && side < 4; side++) {
            visit(first, plane.gridCorner(side), plane.gridStep(side), plane.sideSegments(side));
            // Has to advance by as many points as addRing writes for a side. With 1 x 1 segments
            // and 10 per corner, the sides begin at 4, 15, 26 and 37.
            first += plane.cornerSegments + plane.sideSegments(side);
        }
    }

    void addTriangles()
    {
        for (int64_t row = 0; row < plane.rows; row++) {
            for (int64_t column = 0; column < plane.columns; column++) {
                // Here a is the lower left vertex of the cell and d the upper left. Both triangles
                // run counter-clockwise as seen from +z, the side that the normals point to.
                int64_t a = row * (plane.columns + 1) + column, d = a + plane.columns + 1;
                add({a, a + 1, d + 1, a, d + 1, d});
            }
        }
        forEachSide([this](int64_t first, int64_t grid, int64_t step, int64_t segments) {
            // A fan around the grid corner. Its first triangle starts at the last point of the
            // side before, which for side 0 is the end of the ring, hence beforeInRing.
            for (int64_t k = 0; k < plane.cornerSegments; k++)
                add({grid, beforeInRing(first + k), first + k});
            // Skips the inner points of the arc and so is the first point of the edge.
            int64_t edge = first + plane.cornerSegments - 1;
            for (int64_t k = 0; k < segments; k++, edge++, grid += step)
                add({grid, edge, edge + 1, edge + 1, grid + step, grid});
        });
    }

    void addLines()
    {
        int64_t stride = plane.columns + 1;
        for (int64_t row = 0; row < plane.rows; row++) {
            for (int64_t column = 0; column < plane.columns; column++) {
                int64_t a = row * stride + column;
                // A cell draws its bottom and its right side, so that lines between cells aren't
                // doubled. The left side of the grid and its top are still open then, and the next
                // two loops draw them.
                add({a, a + 1, a + 1, a + 1 + stride});
            }
        }
        for (int64_t row = 0; row < plane.rows; row++)
            add({row * stride, (row + 1) * stride});
        for (int64_t column = 0; column < plane.columns; column++)
            add({plane.rows * stride + column, plane.rows * stride + column + 1});

        forEachSide([this](int64_t first, int64_t grid, int64_t step, int64_t segments) {
            int64_t edge = first + plane.cornerSegments - 1;
            for (int64_t vertex = first; vertex < edge; vertex++)
                add({grid, vertex, vertex, vertex + 1});
            // One more than the segments: the last point also needs its line to the grid, and its
            // line along the ring leads to the next corner or, at the very end, back to the start.
            for (int64_t k = 0; k <= segments; k++, edge++, grid += step)
                add({grid, edge, edge, afterInRing(edge)});
        });
    }

    int64_t beforeInRing(int64_t vertex) const
    {
        return vertex == plane.gridCount() ? plane.vertexCount() - 1 : vertex - 1;
    }
    int64_t afterInRing(int64_t vertex) const
    {
        return vertex + 1 == plane.vertexCount() ? plane.gridCount() : vertex + 1;
    }

    const Plane& plane;
    std::vector<uint32_t> indexes;
};

// A bound: the numbers may be too large for integers.
double boundOfVertices(const Plane& plane)
{
    // Multiplied out, this is 8 more than vertexCount() with rounded corners: 56 against 48 for 1
    // x 1 segments and 10 per corner.
    double cells = (double(plane.columns) + 3) * (double(plane.rows) + 3);
    return cells + 4 * double(plane.cornerSegments);
}

} // namespace

HBRef<ZDRMesh> ZDRMeshCreatePlane(ZDRMeshElementType type, int64_t widthSegments,
    int64_t heightSegments, int64_t cornerSegments, double width, double height,
    double cornerRadius)
{
    return ZDRMeshCreatePlaneWithOffset(
        type, widthSegments, heightSegments, cornerSegments, width, height, cornerRadius, 0, 0);
}

HBRef<ZDRMesh> ZDRMeshCreatePlaneWithOffset(ZDRMeshElementType type, int64_t widthSegments,
    int64_t heightSegments, int64_t cornerSegments, double width, double height,
    double cornerRadius, double offsetX, double offsetY)
{
    double largestRadius = std::min(std::abs(width), std::abs(height)) / 2;
    // A plane of 4 x 2 with a radius of 3 gets 1, which makes its short sides half circles. A
    // negative radius becomes 0.
    double radius = std::clamp(cornerRadius, 0., largestRadius);
    Plane plane{type, std::max<int64_t>(widthSegments, 0), std::max<int64_t>(heightSegments, 0),
        radius > 0 ? std::max<int64_t>(cornerSegments, 1) : 1, width, height, radius,
        {offsetX, offsetY}};
    try {
        // Tested before vertexCount() is used, since its integer products could overflow for huge
        // counts.
        if (ZDRPrimitiveFitsMemory(boundOfVertices(plane))) {
            auto sources = Vertices(plane).createSources();
            auto element = Indexes(plane).createElement();
            return ZDRMeshCreateWithMeshSourcesAndMeshElements(
                sources, HBArrayCreate({element.get()}).get());
        }
    } catch (const std::bad_alloc&) {
    }
    ZDRLogErr("A plane of %ld x %ld segments is too large", widthSegments, heightSegments);
    return nullptr;
}
