/*
 * Builds a sphere mesh from an icosahedron on the unit sphere. passCount turns the wanted segments
 * into a number of subdivisions, subdivide applies them and puts the points back on the sphere,
 * and Wrapping gives the corners texture coordinates, doubling vertices along the seam and at the
 * poles. The radius comes in only at the end, in createMesh, so the earlier steps work at unit
 * scale. Failures of size or memory meet in ZDRMeshCreateGeosphere, which logs them and returns
 * null.
 */
#include "ZandorRuntime/Primitives/ZDRGeosphere.h"

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMeshSubdivide.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Primitives/ZDRProfileMesh.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

using std::numbers::pi;
using Triangle = std::array<uint32_t, 3>;

namespace {

// A unit sphere without texture coordinates, where each place has one vertex.
struct Ball {
    std::vector<ZDRVector3> points;
    std::vector<uint32_t> indexes;
};

Ball createSmoothIcosahedron()
{
    Ball ball;
    // The rings lie at y = -0.447 and 0.447 and have twice that, 0.894, as radius: 0.2 + 0.8 = 1,
    // so their points are on the unit sphere.
    double height = 1 / std::sqrt(5.);
    ball.points = {{0, -1, 0}, {0, 1, 0}};
    for (int i = 0; i < 10; i++) { // the lower and the upper ring in turn
        double angle = i * pi / 5;
        ball.points.push_back(
            {2 * height * std::sin(angle), i % 2 ? height : -height, 2 * height * std::cos(angle)});
    }
    for (uint32_t i = 0; i < 10; i += 2) {
        // Vertices 0 and 1 are the poles; from 2 on, even numbers are on the lower ring and odd
        // ones on the upper. The remainder closes the rings: for i = 8, nextLow is 2 and nextHigh
        // is 3. Each of the 5 steps adds a triangle at either pole and two between the rings, 20
        // in all.
        uint32_t low = 2 + i, high = 3 + i, nextLow = 2 + (i + 2) % 10, nextHigh = 3 + (i + 2) % 10;
        ball.indexes.insert(ball.indexes.end(),
            {0, nextLow, low, low, nextLow, high, high, nextLow, nextHigh, high, nextHigh, 1});
    }
    return ball;
}

// 0 for up to 6 segments, then one more for each 3 times as many.
int passCount(int64_t segments)
{
    int passes = 0;
    // For 24 segments the limit is 19: reached goes through 1, 3 and 9 and stops at 27, which
    // makes 3 passes.
    for (int64_t reached = 1; reached < segments - 5; reached *= 3)
        passes++;
    return passes;
}

bool subdivide(Ball* ball, int passes)
{
    auto count = int64_t(ball->points.size());
    auto points =
        ZDRMeshSourceCreateMutable(nullptr, kZDRMeshSemanticVertex, count, 3, kHBNumberTypeFloat);
    for (int64_t i = 0; i < count; i++)
        ZDRMeshSourceSetValueAtIndexAsVector3(points, ball->points[size_t(i)], i);
    // On a unit sphere a point is its own normal, so a copy of the points will do.
    auto normals = ZDRMeshSourceCreateMutableCopy(points);
    auto element = ZDRMeshElementCreateWithIndexes(kZDRMeshElementTriangles, ball->indexes, 2);
    for (int i = 0; i < passes && element; i++)
        element = ZDRMeshSubdivide(nullptr, 0, element, points, normals, nullptr, true);
    if (!element)
        return false;
    ZDRVertexReader reader(points);
    // The passes add vertices, so the size comes from the reader. Normalizing brings the points,
    // read back from floats, to unit length.
    ball->points.resize(size_t(reader.count()));
    for (int64_t i = 0; i < reader.count(); i++) {
        ball->points[size_t(i)] = reader.vector3(i);
        ZDRVector3Normalize(&ball->points[size_t(i)]);
    }
    ball->indexes = ZDRMeshElementListTriangles(ZDRIndexReader(element, reader.count()));
    return true;
}

// Gives the triangles texture coordinates, and cuts those that lie across the seam.
class Wrapping {
public:
    explicit Wrapping(Ball ball)
        : ball(std::move(ball))
    {
        // The parameter has been moved from, hence this->ball. The local list hides the member
        // indexes, which addTriangle fills with the numbers of finished vertices.
        const auto indexes = this->ball.indexes;
        for (size_t i = 0; i + 2 < indexes.size(); i += 3)
            addTriangle({indexes[i], indexes[i + 1], indexes[i + 2]});
    }

    HBRef<ZDRMesh> createMesh(double radius) const
    {
        auto count = int64_t(normals.size() / 3);
        std::vector<float> positions;
        positions.reserve(places.size());
        for (double number : places)
            positions.push_back(float(number * radius));
        auto create = [count](const std::vector<float>& numbers, ZDRMeshSourceSemantic semantic,
                          int64_t length) {
            auto data = HBDataCreate(numbers.data(), int64_t(numbers.size() * sizeof(float)));
            // Caught in ZDRMeshCreateGeosphere, like a failed allocation of the vectors.
            if (!data)
                throw std::bad_alloc();
            return ZDRMeshSourceCreate(data, semantic, count, length, kHBNumberTypeFloat);
        };
        auto sources = HBArrayCreateWithVector({create(positions, kZDRMeshSemanticVertex, 3),
            create(normals, kZDRMeshSemanticNormal, 3),
            create(coordinates, kZDRMeshSemanticTexcoord, 2)});
        auto element = ZDRMeshElementCreateWithIndexes(
            kZDRMeshElementTriangles, indexes, ZDRBytesPerIndexForVertexCount(count));
        return ZDRMeshCreateWithMeshSourcesAndMeshElements(
            sources, HBArrayCreate({element.get()}).get());
    }

private:
    // 1 for x > 0, where the texture begins, and -1 for x < 0, where it ends.
    int sideOf(uint32_t vertex) const
    {
        // The margin is for rounding: sin(pi), for one, isn't quite 0. Without it a point on the
        // seam could count as beside it, and its triangles would be cut into slivers.
        double x = ball.points[vertex].x;
        return (x > 1e-6) - (x < -1e-6);
    }

    void addTriangle(const Triangle& triangle)
    {
        ZDRVector3 sum;
        bool isOnSide[3] = {};
        for (uint32_t vertex : triangle) {
            sum = sum + ball.points[vertex];
            isOnSide[sideOf(vertex) + 1] = true;
        }
        // Only a triangle with corners on both sides in front is cut. At the back the coordinate
        // passes through 0.5 without a jump, so a triangle may lie across x = 0. The side handed
        // on matters only to corners on the seam.
        if (!isOnSide[0] || !isOnSide[2] || sum.z < 0)
            return add(triangle, isOnSide[0] && (!isOnSide[2] || sum.x < 0) ? -1 : 1);
        for (int side : {1, -1}) {
            std::vector<uint32_t> part = cut(triangle, side);
            for (size_t i = 2; i < part.size(); i++)
                add({part[0], part[i - 1], part[i]}, side);
        }
    }

    std::vector<uint32_t> cut(const Triangle& triangle, int side)
    {
        // Walks round the triangle, so the part keeps its winding. If a is on side 1 and b and c
        // are on side -1, side 1 gets a, ab, ca and side -1 gets ab, b, c, ca, which the caller
        // splits into two triangles. A corner on the seam goes to both parts.
        std::vector<uint32_t> part;
        for (size_t i = 0; i < 3; i++) {
            uint32_t from = triangle[i], to = triangle[(i + 1) % 3];
            if (sideOf(from) != -side)
                part.push_back(from);
            // The smaller number goes first because the neighbouring triangle may run along the
            // edge the other way and must arrive at the same key.
            if (sideOf(from) * sideOf(to) < 0)
                part.push_back(crossingOf(std::min(from, to), std::max(from, to)));
        }
        return part;
    }

    // Where an edge crosses the seam. Both of its triangles get the same point.
    uint32_t crossingOf(uint32_t from, uint32_t to)
    {
        // 0 means not yet known; no crossing has that number, since the ball's own points come
        // first.
        uint32_t& crossing = crossings[uint64_t(from) << 32 | to];
        if (!crossing) {
            ZDRVector3 a = ball.points[from], b = ball.points[to], middle;
            // With a.x = 0.3 and b.x = -0.1 the share is 0.75. The point stays on the straight
            // edge, not on the sphere, so the cut doesn't change the surface.
            ZDRVector3Lerp(a, b, &middle, a.x / (a.x - b.x));
            middle.x = 0;
            crossing = uint32_t(ball.points.size());
            ball.points.push_back(middle);
        }
        return crossing;
    }

    bool isPole(uint32_t vertex) const { return std::abs(ball.points[vertex].y) > 1 - 1e-9; }

    double coordinateOf(uint32_t vertex, int side) const
    {
        const ZDRVector3& point = ball.points[vertex];
        if (!sideOf(vertex) && point.z > 0)
            return side < 0 ? 1 : 0;
        // Seen as (x, z), (1, 0) gives 0.25, (0, -1) gives 0.5 and (-1, 0) gives -0.25 + 1 = 0.75.
        double turn = std::atan2(point.x, point.z) / (2 * pi);
        return turn < 0 ? turn + 1 : turn;
    }

    // At a pole each triangle has a corner of its own, midway between the other two.
    void add(const Triangle& triangle, int side)
    {
        for (size_t i = 0; i < 3; i++) {
            uint32_t vertex = triangle[i];
            double s = coordinateOf(vertex, side);
            if (isPole(vertex)) {
                // With the other corners at 0.9 and 1 the pole gets 0.95.
                s = (coordinateOf(triangle[(i + 1) % 3], side)
                        + coordinateOf(triangle[(i + 2) % 3], side))
                    / 2;
            }
            // A vertex on the seam is kept twice, with s = 0 and with s = 1. The stored number is
            // one too high so that 0 can mean missing.
            uint32_t& known = vertices[uint64_t(vertex) << 1 | (s == 1)];
            if (!known || isPole(vertex))
                known = append(ball.points[vertex], s) + 1;
            indexes.push_back(known - 1);
        }
    }

    uint32_t append(const ZDRVector3& point, double s)
    {
        ZDRVector3 normal = point;
        ZDRVector3Normalize(&normal);
        places.insert(places.end(), {point.x, point.y, point.z});
        normals.insert(normals.end(), {float(normal.x), float(normal.y), float(normal.z)});
        // 0 at the top, y = 1, and 1 at the bottom. The clamp keeps a rounding error from making
        // acos return NaN.
        double t = std::acos(std::clamp(normal.y, -1., 1.)) / pi;
        coordinates.insert(coordinates.end(), {float(s), float(t)});
        return uint32_t(normals.size() / 3 - 1);
    }

    Ball ball;
    HBTable<uint64_t, uint32_t> crossings;
    HBTable<uint64_t, uint32_t> vertices; // + 1; by vertex and whether s is 1
    std::vector<double> places;
    std::vector<float> normals, coordinates;
    std::vector<uint32_t> indexes;
};

} // namespace

HBRef<ZDRMesh> ZDRMeshCreateGeosphere(ZDRMeshElementType type, int64_t segments, double radius)
{
    int passes = passCount(segments);
    // Four times as many triangles with each pass: 3 passes give about 640 vertices. The estimate
    // is checked before anything is subdivided.
    double vertexCount = 10 * std::pow(4, passes);
    try {
        Ball ball = createSmoothIcosahedron();
        if (ZDRPrimitiveFitsMemory(vertexCount) && subdivide(&ball, passes)) {
            auto mesh = Wrapping(std::move(ball)).createMesh(radius);
            ZDRMeshSetElementType(mesh, type);
            return mesh;
        }
    } catch (const std::bad_alloc&) {
    }
    ZDRLogErr("A sphere of %ld segments is too large", segments);
    return nullptr;
}
