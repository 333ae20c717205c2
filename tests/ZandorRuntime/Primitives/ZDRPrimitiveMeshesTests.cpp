/*
 * Builds round and angular solids and checks them as a whole instead of vertex by vertex: whether
 * they are closed, how many holes go through them, their volume, normals and texture coordinates.
 * A table of shapes runs through the two tests of the Shape suite. The other tests look at parts
 * of a sweep, line meshes, materials of a box, and at sizes and segment counts that must be
 * refused or give finite numbers.
 */
#include "ZandorRuntime/Primitives/ZDRPrimitiveMeshes.h"

#include "Host/Base/HBSystem.h"
#include "LogLines.h"
#include "SolidMesh.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Primitives/ZDRPlaneMesh.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <set>

static constexpr ZDRMeshElementType kTriangles = kZDRMeshElementTriangles;
static const double kNaN = std::nan("");

static SolidMesh solidOf(const HBRef<ZDRMesh>& mesh)
{
    return SolidMesh(mesh, 1e-5);
}

static size_t triangleCount(ZDRMesh* mesh, int64_t element)
{
    return trianglesOf(ZDRMeshGetElementAtIndex(mesh, element)).size();
}

struct ShapeCase {
    const char* name;
    HBRef<ZDRMesh> (*create)();
    int64_t vertices; // 0: not looked at
    size_t triangles;
    int64_t elements;
    int64_t eulerNumber;
    double volume;
};

class Shape : public testing::TestWithParam<ShapeCase> { };

TEST_P(Shape, IsClosedAndHasItsVolume)
{
    const ShapeCase& shape = GetParam();
    auto mesh = shape.create();
    SolidMesh solid = solidOf(mesh);
    if (shape.vertices) {
        // Counts the vertices as stored, doubled where faces or the ends of a picture meet. The
        // solid is judged by places instead: the 24 vertices of the box are 8 corners there.
        EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(mesh)), shape.vertices);
    }
    EXPECT_EQ(solid.triangles.size(), shape.triangles);
    EXPECT_EQ(ZDRMeshGetElementsCount(mesh), shape.elements);
    EXPECT_TRUE(solid.isClosed());
    // Corners minus edges plus triangles: for the box 8 - 18 + 12 = 2. A shape with a hole right
    // through it, such as the tube or the torus, has 0.
    EXPECT_EQ(solid.eulerNumber(), shape.eulerNumber);
    EXPECT_NEAR(solid.volume(), shape.volume, 2e-6);
}

// Corners at a pole lie in one place, where a triangle has no area.
TEST_P(Shape, FacesTheWayOfItsNormalsUnderAWholePicture)
{
    auto mesh = GetParam().create();
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh)), normals(ZDRMeshGetNormals(mesh));
    ZDRVertexReader coordinates(
        ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, 0));
    int wrong = 0;
    for (int64_t i = 0; i < coordinates.count(); i++) {
        auto [s, t] = coordinates.vector2(i);
        // Written as a negation so that a coordinate that is no number counts as wrong too.
        wrong += !(s >= 0 && s <= 1 && t >= 0 && t <= 1);
    }
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
        for (auto [a, b, c] : trianglesOf(ZDRMeshGetElementAtIndex(mesh, i))) {
            ZDRVector3 face;
            ZDRVector3CrossProduct(positions.vector3(b) - positions.vector3(a),
                positions.vector3(c) - positions.vector3(a), &face);
            // A triangle without area gives 0 and counts as wrong, so the quads at a pole may have
            // only one triangle each.
            for (uint32_t corner : {a, b, c})
                wrong += !(ZDRVector3Dot(face, normals.vector3(corner)) > 0);
        }
    }
    EXPECT_EQ(wrong, 0);
}

static HBRef<ZDRMesh> sphere(int64_t segments, int32_t type = 3, double span = 1)
{
    // In the tests below type 3 is the whole sphere, 2 the half that is open at its rim, and 1 the
    // geodesic one. A span below 1 makes only that part of the full turn.
    return ZDRMeshCreateSphere(kTriangles, segments, type, 0.5, span);
}

static HBRef<ZDRMesh> box(double chamferRadius)
{
    return ZDRMeshCreateChamferBox(kTriangles, 1, 1, 1, 10, 0, 1, 2, 3, chamferRadius);
}

// The sphere has 49 * 49 vertices, as the first and last meridian lie in one place, and 2 * 48 *
// 47 triangles, as the two rows at the poles have half. Volumes are those of the shapes with flat
// sides: the cylinder is a prism over 48 triangles, 48 * 0.5² / 2 * sin(7.5°) = 0.783157, the cone
// a third of it, and the tube that minus a quarter. The box holds 1 * 2 * 3 and the pyramid 2 * 3
// * 4 / 3.
INSTANTIATE_TEST_SUITE_P(ZDRPrimitiveMeshes, Shape,
    testing::Values(ShapeCase{"Sphere", [] { return sphere(48); }, 2401, 4512, 1, 2, 0.521546},
        ShapeCase{"Geosphere", [] { return sphere(48, 1); }, 0, 5152, 1, 2, 0.522467},
        ShapeCase{"Icosahedron", [] { return sphere(6, 1); }, 0, 22, 1, 2, 0.317019},
        ShapeCase{"Cylinder", [] { return ZDRMeshCreateCylinder(kTriangles, 48, 1, 0.5, 1, 1); },
            294, 192, 3, 2, 0.783157},
        ShapeCase{"Cone", [] { return ZDRMeshCreateCone(kTriangles, 48, 1, 0, 0.5, 1); }, 196, 96,
            2, 2, 0.261052},
        ShapeCase{"CutCone", [] { return ZDRMeshCreateCone(kTriangles, 48, 1, 0.2, 0.5, 1); }, 294,
            192, 3, 2, 0.407242},
        ShapeCase{"Tube", [] { return ZDRMeshCreateTube(kTriangles, 48, 1, 0.25, 0.5, 1, 1); }, 392,
            384, 4, 0, 0.587368},
        ShapeCase{"Capsule", [] { return ZDRMeshCreateCapsule(kTriangles, 48, 1, 24, 0.5, 2); },
            2548, 4608, 1, 2, 1.304703},
        ShapeCase{"Torus", [] { return ZDRMeshCreateTorus(kTriangles, 48, 24, 0.5, 0.25, 1); },
            1225, 2304, 1, 0, 0.608088},
        ShapeCase{"Box", [] { return box(0); }, 24, 12, 6, 2, 6},
        ShapeCase{"RoundedBox", [] { return box(0.2); }, 1176, 1452, 6, 2, 5.801858},
        ShapeCase{"Pyramid", [] { return ZDRMeshCreatePyramid(kTriangles, 1, 1, 1, 2, 3, 4); }, 20,
            6, 5, 2, 8}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRPrimitiveMeshes, ComeNearerToRoundShapesWithMoreSegments)
{
    auto lack = [](int64_t segments) {
        // pi / 6 is the volume of a true ball of radius 0.5. Twice the segments have to leave
        // about a quarter of what is missing.
        return std::numbers::pi / 6 - solidOf(sphere(segments)).volume();
    };
    EXPECT_NEAR(lack(24), 0.0082, 1e-4);
    EXPECT_NEAR(lack(48), 0.0021, 1e-4);
    EXPECT_NEAR(lack(96), 0.0005, 1e-4);
}

TEST(ZDRPrimitiveMeshes, AreClosedWhereASweepBeginsAndEnds)
{
    // A part of a turn needs walls at both of its ends. With them even the tube and the torus are
    // simple solids, as their ring no longer closes, so the number is 2 for all four.
    for (double span : {0.25, 0.5, 0.75}) {
        SCOPED_TRACE(span);
        auto cylinder = ZDRMeshCreateCylinder(kTriangles, 48, 1, 0.5, 1, span);
        for (const auto& mesh : {sphere(48, 3, span), cylinder,
                 ZDRMeshCreateTube(kTriangles, 48, 1, 0.25, 0.5, 1, span),
                 ZDRMeshCreateTorus(kTriangles, 48, 24, 0.5, 0.25, span)}) {
            SolidMesh solid = solidOf(mesh);
            EXPECT_TRUE(solid.isClosed());
            EXPECT_EQ(solid.eulerNumber(), 2);
        }
        if (span == 0.5) {
            // The 48 segments now share half a turn, 3.75 degrees each: 48 * 0.5² / 2 = 6 times
            // the sine of that.
            EXPECT_NEAR(
                solidOf(cylinder).volume(), 6 * std::sin(3.75 / 180 * std::numbers::pi), 1e-6);
        }
    }
}

TEST(ZDRPrimitiveMeshes, LeaveTheRimOfAHalfSphereOpen)
{
    EXPECT_EQ(solidOf(sphere(48, 2)).openEdgeCount(), 48);
    // The rim keeps its 48 segments in half a turn, and two more edges are open.
    EXPECT_EQ(solidOf(sphere(48, 2, 0.5)).openEdgeCount(), 50);
}

TEST(ZDRPrimitiveMeshes, ShowEachLineOnce)
{
    auto lineCount = [](const HBRef<ZDRMesh>& mesh) {
        SolidMesh solid = solidOf(mesh);
        ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
        // Lines are told apart by the places of their ends, rounded to a thousandth, since
        // vertices that lie in one place have different indexes.
        std::set<std::pair<std::array<int, 3>, std::array<int, 3>>> lines;
        auto indexes = indexesOf(ZDRMeshGetElementAtIndex(mesh, 0));
        auto placeOf = [&](uint32_t vertex) {
            ZDRVector3 place = positions.vector3(vertex) * 1000;
            return std::array{
                int(std::lround(place.x)), int(std::lround(place.y)), int(std::lround(place.z))};
        };
        for (size_t i = 0; i < indexes.size(); i += 2)
            lines.insert(std::minmax(placeOf(indexes[i]), placeOf(indexes[i + 1])));
        return lines.size();
    };
    // Six meridians of six lines and five circles of six between the poles make 66. A line from a
    // pole to itself would be counted as well and spoil the number.
    EXPECT_EQ(lineCount(ZDRMeshCreateSphere(kZDRMeshElementLines, 6, 3, 0.5, 1)), 66);
    // Both ways round the torus there are 6 * 4 lines, and none is lost at a pole.
    EXPECT_EQ(lineCount(ZDRMeshCreateTorus(kZDRMeshElementLines, 6, 4, 0.5, 0.25, 1)), 48);
}

// Fields of four bits, the lowest for the front.
TEST(ZDRPrimitiveMeshes, GroupTheFacesOfABoxByMaterial)
{
    struct Case {
        uint32_t map;
        std::vector<size_t> triangles;
    };
    // In 0x121121 the fields are 1, 2, 1, 1, 2, 1 from the lowest on, so four faces join under the
    // first material and two under the second: 8 and 4 triangles. A number that is skipped, like 2
    // in 0x311311, keeps an empty element so that the later ones stay at their index.
    for (const auto& [map, triangles] :
        {Case{0x111111, {12}}, Case{0x121121, {8, 4}}, Case{0x311311, {8, 0, 4}},
            Case{0x152321, {4, 4, 2, 0, 2}}, Case{0x654321, {2, 2, 2, 2, 2, 2}}}) {
        auto mesh = ZDRMeshCreateChamferBox(kTriangles, 1, 1, 1, 10, map, 1, 2, 3, 0);
        std::vector<size_t> found;
        for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++)
            found.push_back(triangleCount(mesh, i));
        EXPECT_EQ(found, triangles) << map;
    }
    // Six faces of 111 * 111 vertices make 73926, more than 16 bits can number. The triangles are
    // 6 * 110 * 110 * 2.
    auto fine = ZDRMeshCreateChamferBox(kTriangles, 110, 110, 110, 10, 0x111111, 1, 1, 1, 0);
    EXPECT_EQ(triangleCount(fine, 0), 145200u);
}

TEST(ZDRPrimitiveMeshes, WrapAPictureOnceRoundAGeodesicSphere)
{
    for (int64_t segments : {6, 12, 48}) {
        auto mesh = sphere(segments, 1);
        ZDRVertexReader coordinates(
            ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, 0));
        double area = 0;
        for (auto [a, b, c] : trianglesOf(ZDRMeshGetElementAtIndex(mesh, 0))) {
            ZDRVector2 p = coordinates.vector2(a), q = coordinates.vector2(b),
                       r = coordinates.vector2(c);
            double twice = (q.x - p.x) * (r.y - p.y) - (r.x - p.x) * (q.y - p.y);
            EXPECT_LT(twice, 1e-9); // t runs down
            // A triangle across the seam must not run from near 1 back to near 0, which would
            // squeeze the whole picture into it.
            EXPECT_LE(std::max({p.x, q.x, r.x}) - std::min({p.x, q.x, r.x}), 0.2 + 1e-6);
            area -= twice / 2;
        }
        if (segments == 48) {
            // The triangles cover nearly the whole picture once; laid over it twice they would
            // come to about 2.
            EXPECT_NEAR(area, 0.978, 0.001);
        }
    }
}

TEST(ZDRPrimitiveMeshes, AreNullOrFiniteWhateverIsAskedFor)
{
    static constexpr int64_t kHuge = INT32_MAX;
    auto isSound = [](const HBRef<ZDRMesh>& mesh) {
        // Refusing is a fair answer here, so null passes. Only a mesh with numbers that are not
        // finite fails.
        if (!mesh)
            return true;
        for (int semantic : {0, 1, 3}) {
            for (double number : numbersOf(ZDRMeshGetSourceWithSemanticAtIndex(
                     mesh, ZDRMeshSourceSemantic(semantic), 0))) {
                if (!std::isfinite(number))
                    return false;
            }
        }
        return true;
    };
    for (double size : {0., -1., kNaN, double(INFINITY)}) {
        EXPECT_FALSE(ZDRMeshCreateSphere(kTriangles, 8, 3, size, 1));
        EXPECT_FALSE(ZDRMeshCreateSphere(kTriangles, 8, 1, size, 1));
        EXPECT_FALSE(ZDRMeshCreateCylinder(kTriangles, 8, 1, 1, size, 1));
        EXPECT_FALSE(ZDRMeshCreateCone(kTriangles, 8, 1, 1, 1, size));
        EXPECT_FALSE(ZDRMeshCreateTorus(kTriangles, 8, 8, 1, size, 1));
        // A box or pyramid may have a side of 0, so these need not be null, just finite.
        EXPECT_TRUE(isSound(ZDRMeshCreateChamferBox(kTriangles, 1, 1, 1, 4, 0, size, 1, 1, 0.1)));
        EXPECT_TRUE(isSound(ZDRMeshCreatePyramid(kTriangles, 1, 1, 1, size, 0, 1)));
    }
    EXPECT_FALSE(ZDRMeshCreateCone(kTriangles, 8, 1, 0, 0, 1));
    // A capsule has to be at least as high as its two round ends, 2 * 0.5. At exactly 1 nothing is
    // left between them, and that is still allowed.
    EXPECT_FALSE(ZDRMeshCreateCapsule(kTriangles, 8, 1, 4, 0.5, 0.99));
    EXPECT_TRUE(ZDRMeshCreateCapsule(kTriangles, 8, 1, 4, 0.5, 1));
    EXPECT_FALSE(ZDRMeshCreateTube(kTriangles, 8, 1, 0.6, 0.5, 1, 1));
    for (int64_t segments : {int64_t(-5), int64_t(0), kHuge}) {
        SCOPED_TRACE(segments);
        LogLines log;
        EXPECT_TRUE(isSound(ZDRMeshCreateSphere(kTriangles, segments, 3, 1, 1)));
        // The comparison gives 1 or 0: the huge count has to log one line, while too small ones
        // are put right in silence.
        EXPECT_EQ(log.take().size(), segments == kHuge);
        for (double span : {1., 0.5}) {
            EXPECT_TRUE(isSound(ZDRMeshCreateSphere(kTriangles, segments, 1, 1, span)));
            EXPECT_TRUE(isSound(ZDRMeshCreateCylinder(kTriangles, segments, segments, 1, 1, span)));
            EXPECT_TRUE(isSound(ZDRMeshCreateTorus(kTriangles, segments, 4, 1, 0.5, span)));
        }
        EXPECT_TRUE(isSound(ZDRMeshCreateCapsule(kTriangles, 4, segments, segments, 0.5, 2)));
        EXPECT_TRUE(isSound(
            ZDRMeshCreateChamferBox(kTriangles, segments, 1, 1, segments, 0, 1, 1, 1, 0.1)));
        EXPECT_TRUE(isSound(ZDRMeshCreatePyramid(kTriangles, 1, segments, segments, 1, 1, 1)));
    }
    auto strip = ZDRMeshCreateSphere(kZDRMeshElementTriangleStrip, 8, 3, 1, 1);
    // A type that these shapes can not be made of gives a mesh with nothing to draw, not null.
    EXPECT_EQ(ZDRMeshElementGetCount(ZDRMeshGetElementAtIndex(strip, 0)), 0);
}

TEST(ZDRPrimitiveMeshes, LeaveMemoryForOthers)
{
    static constexpr double kVertexSize = 32;
    // Chosen so that segments² vertices of this size would fill the whole memory of the machine:
    // with 32 GiB that is sqrt(2^35 / 2^5) = 32768. The test thereby asks for too much on small
    // and large machines alike.
    auto segments = int64_t(std::sqrt(double(HBGetMemorySize()) / kVertexSize));
    LogLines log;
    EXPECT_FALSE(ZDRMeshCreateSphere(kTriangles, segments, 3, 1, 1));
    EXPECT_FALSE(ZDRMeshCreateSphere(kTriangles, segments * 10, 1, 1, 1));
    EXPECT_FALSE(ZDRMeshCreatePlane(kTriangles, segments, segments, 1, 1, 1, 0));
    // Each refusal leaves one line.
    EXPECT_EQ(log.take().size(), 3);
}
