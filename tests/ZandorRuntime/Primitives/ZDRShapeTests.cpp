/*
 * Builds extruded meshes from 2D outlines and checks that they are closed, hold the expected
 * volume and contain finite numbers. Outlines go through pathOf into a path, through createMesh
 * into a mesh, and then into SolidMesh, which supplies volume and closedness. The geometric
 * predicates in the middle serve the random test alone: they reject outlines that touch or cross
 * themselves before a mesh is made of them.
 */
#include "SolidMesh.h"
#include "ZandorRuntime/Primitives/ZDRShape.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>

using Outline = std::vector<HGPoint>;

// The first point of an outline starts a new subpath and the rest are joined to it by lines.
// Closing inside the outer loop keeps the outlines separate, so that one can be a hole in another.
static HBRef<HGPath> pathOf(const std::vector<Outline>& outlines)
{
    auto path = HGPathCreate();
    for (const Outline& outline : outlines) {
        for (size_t i = 0; i < outline.size(); i++)
            i ? path->lineTo(outline[i]) : path->moveTo(outline[i]);
        path->close();
    }
    return path;
}

// The same parameters go into the shape and into the mesh made from it. What isn't set here keeps
// its default.
static HBRef<ZDRMesh> createMesh(HGPath* path, float depth, float chamferRadius)
{
    ZDRShapeParameters parameters;
    parameters.path = path;
    parameters.extrusionDepth = depth;
    parameters.chamferRadius = chamferRadius;
    return ZDRMeshCreateShape(ZDRShapeCreate(parameters).get(), parameters);
}

TEST(ZDRShape, EnclosesWhatItsOutlinesFill)
{
    const Outline square = {{0, 0}, {10, 0}, {10, 10}, {0, 10}};
    struct Case {
        const char* name;
        std::vector<Outline> outlines;
        double area;
    };
    // An outline inside another is cut out although both run the same way round: 100 - 16 = 84,
    // and an island inside the hole counts again: 100 - 64 + 4 = 40. Outlines that cross are
    // united, with the overlap counted once: 100 + 100 - 25 = 175. The two halves of the outline
    // that crosses itself run in opposite directions and add up to 0.
    const Case cases[] = {
        {"a square", {square}, 100},
        {"many bends",
            {{{4, 7}, {5, 7}, {8, 2}, {9, 4}, {9, 0}, {6, 2}, {1, 6}, {5, 4}, {2, 8}, {3, 7},
                {8, 1}}},
            14},
        {"a hole", {square, {{3, 3}, {7, 3}, {7, 7}, {3, 7}}}, 84},
        {"a hole on the corner", {square, {{0, 0}, {5, 2}, {2, 5}}}, 89.5},
        {"a hole on an edge", {square, {{5, 0}, {7, 5}, {3, 5}}}, 90},
        {"a hole along an edge", {square, {{2, 0}, {8, 0}, {8, 5}, {2, 5}}}, 70},
        {"a hole from side to side", {square, {{5, 0}, {10, 5}, {5, 10}, {0, 5}}}, 50},
        {"holes that touch", {square, {{2, 2}, {5, 5}, {2, 5}}, {{5, 5}, {8, 5}, {8, 8}}}, 91},
        {"an island", {square, {{1, 1}, {9, 1}, {9, 9}, {1, 9}}, {{4, 4}, {6, 4}, {6, 6}, {4, 6}}},
            40},
        {"two that cross", {square, {{5, 5}, {15, 5}, {15, 15}, {5, 15}}}, 175},
        {"one that crosses itself", {{{0, 0}, {10, 10}, {10, 0}, {0, 10}}}, 0},
        {"nothing", {}, 0},
    };
    for (const Case& each : cases) {
        auto path = pathOf(each.outlines);
        SolidMesh straight(createMesh(path, 2, 0).get()),
            chamfered(createMesh(path, 2, 0.3f).get());
        EXPECT_TRUE(straight.isClosed() && chamfered.isClosed()) << each.name;
        EXPECT_NEAR(straight.volume(), 2 * each.area, 1e-4) << each.name;
        // A chamfer takes material away, so the volume must shrink. With an area of 0 there is
        // nothing to shrink, and the mesh must have no triangles at all.
        if (each.area)
            EXPECT_LT(chamfered.volume(), straight.volume()) << each.name;
        else
            EXPECT_TRUE(chamfered.triangles.empty());
    }
}

// Twice the signed area of the triangle abc: its sign tells on which side of the line ab the point
// c lies, and 0 means that the three are in line. For (0, 0), (1, 0), (0, 1) it is 1.
static double turn(const HGPoint& a, const HGPoint& b, const HGPoint& c)
{
    return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

// Products of 0 count, so segments that merely share a point touch as well. The comparisons of
// ranges are for segments on one line, where all turns are 0: (0, 0)-(1, 0) and (2, 0)-(3, 0) pass
// the first line but fail because 2 > 1.
static bool touch(const HGPoint& a, const HGPoint& b, const HGPoint& c, const HGPoint& d)
{
    return turn(a, b, c) * turn(a, b, d) <= 0 && turn(c, d, a) * turn(c, d, b) <= 0
        && std::min(a.x, b.x) <= std::max(c.x, d.x) && std::min(c.x, d.x) <= std::max(a.x, b.x)
        && std::min(a.y, b.y) <= std::max(c.y, d.y) && std::min(c.y, d.y) <= std::max(a.y, b.y);
}

static bool isSimple(const Outline& outline)
{
    size_t count = outline.size();
    for (size_t i = 0; i < count; i++) {
        const HGPoint &a = outline[i], &b = outline[(i + 1) % count], &c = outline[(i + 2) % count];
        // Also catches repeated points and edges that fold back on themselves, as their turn is 0
        // too.
        if (turn(a, b, c) == 0)
            return false;
        // Compares edge i with later edges that aren't its neighbours, as those share a corner
        // with it anyway. The second condition matters for i = 0, whose neighbour is also the last
        // edge: with 4 points, edge 0 meets edge 2 but not edge 3.
        for (size_t k = i + 2; k < count && k + 1 < i + count; k++) {
            if (touch(a, b, outline[k], outline[(k + 1) % count]))
                return false;
        }
    }
    return true;
}

TEST(ZDRShape, IsClosedHoweverOutlinesLie)
{
    // Crossings that leave others behind when they are rounded.
    const std::vector<Outline> cases[] = {
        {{{1, 6}, {3, 4}, {4, 8}}, {{2, 1}, {5, 7}, {0, 5}, {2, 0}}, {{0, 7}, {6, 1}, {0, 6}}},
        {{{0, 4}, {1, 3}, {4, 6}, {3, 8}}, {{5, 2}, {3, 5}, {2, 4}},
            {{5, 5}, {5, 3}, {2, 2}, {3, 6}, {3, 5}}},
        {{{2, 1}, {6, 4}, {5, 8}, {2, 2}}, {{3, 0}, {0, 7}, {0, 3}},
            {{0, 8}, {1, 2}, {3, 4}, {4, 6}}},
    };
    for (const auto& outlines : cases) {
        for (float chamferRadius : {0.f, 0.3f}) {
            auto mesh = createMesh(pathOf(outlines).get(), 2, chamferRadius);
            EXPECT_TRUE(SolidMesh(mesh).isClosed());
        }
    }

    // The fixed seed yields the same outlines in every run, so a failure can be repeated. The loop
    // stops at the first one.
    std::mt19937 random(1);
    for (int i = 0; i < 10000 && !HasFailure(); i++) {
        std::vector<Outline> outlines(1 + random() % 4);
        for (Outline& outline : outlines) {
            // Draws 3 to 6 points on a 9 by 9 grid until they form a simple outline. Different
            // outlines may still cross, touch or coincide, and the small grid makes that frequent.
            do {
                outline.resize(3 + random() % 4);
                for (HGPoint& point : outline)
                    point = {double(random() % 9), double(random() % 9)};
            } while (!isSimple(outline));
        }
        auto mesh = createMesh(pathOf(outlines).get(), 2, i % 2 ? 0.3f : 0);
        EXPECT_TRUE(SolidMesh(mesh).isClosed());
    }
}

TEST(ZDRShape, HasAChamferOfHalfItsDepthAtMost)
{
    auto path = pathOf({{{0, 0}, {10, 0}, {10, 10}, {0, 10}}});
    // Half of the depth of 2 is 1, so a radius of 3 must give exactly the mesh volume of a radius
    // of 1.
    SolidMesh most(createMesh(path, 2, 1).get()), more(createMesh(path, 2, 3).get());
    EXPECT_TRUE(more.isClosed());
    EXPECT_EQ(more.volume(), most.volume());
    // The shape is centred on z = 0 and thus reaches from -1 to 1. An excessive chamfer must not
    // push points beyond that.
    for (const ZDRVector3& place : more.places)
        EXPECT_LE(std::abs(place.z), 1);
}

TEST(ZDRShape, IsFiniteForAnyNumbers)
{
    const float numbers[] = {0, -1, 1e-30f, 1e30f, INFINITY, NAN, 2};
    auto path = HGPathCreate(), many = HGPathCreate(), closes = HGPathCreate();
    path->addEllipse({0, 0, 10, 20});
    path->addRect({3, 3, 4, 4});
    // Two degenerate paths: one repeats a single point without a preceding moveTo, the other
    // closes subpaths that were never begun.
    for (int i = 0; i < 10000; i++) {
        many->lineTo({5, 5});
        closes->close();
    }
    auto check = [](const ZDRShapeParameters& parameters) {
        auto mesh = ZDRMeshCreateShape(ZDRShapeCreate(parameters).get(), parameters);
        for (int semantic :
            {kZDRMeshSemanticVertex, kZDRMeshSemanticNormal, kZDRMeshSemanticTexcoord}) {
            ZDRVertexReader values(
                ZDRMeshGetSourceWithSemanticAtIndex(mesh, ZDRMeshSourceSemantic(semantic), 0));
            for (int64_t i = 0; i < values.count(); i++) {
                ZDRVector3 value = values.vector3(i);
                // The sum is not finite as soon as one component isn't, since infinities of
                // opposite sign add up to NaN. A failed assertion leaves just this lambda, so the
                // callers go on with their next parameters.
                ASSERT_TRUE(std::isfinite(value.x + value.y + value.z)) << semantic;
            }
        }
        // Without a positive, finite depth there is no solid to close. A depth of 1e-30 still has
        // to give a closed mesh.
        EXPECT_TRUE(SolidMesh(mesh).isClosed() || parameters.extrusionDepth <= 0
            || !std::isfinite(parameters.extrusionDepth));
    };
    for (float number : numbers) {
        SCOPED_TRACE(number);
        // One parameter at a time gets the odd number while the others stay usable, so that a
        // failure points at that parameter.
        for (float ZDRShapeParameters::*member : {&ZDRShapeParameters::flatness,
                 &ZDRShapeParameters::extrusionDepth, &ZDRShapeParameters::chamferRadius,
                 &ZDRShapeParameters::maxDiscretizedStraightLineLength}) {
            ZDRShapeParameters parameters;
            parameters.path = path;
            parameters.extrusionDepth = 4;
            parameters.chamferRadius = 1;
            parameters.*member = number;
            check(parameters);
        }
        ZDRShapeParameters parameters;
        parameters.extrusionDepth = 4;
        parameters.chamferRadius = 1;
        // A new path for each number, because the rectangles would otherwise pile up. The number
        // serves once as a position and once as a width.
        parameters.path = HGPathCreate();
        parameters.path->addRect({number, 0, 10, 10});
        parameters.path->addRect({0, 0, number, 10});
        check(parameters);
    }
    for (HGPath* odd : {many.get(), closes.get()}) {
        ZDRShapeParameters parameters;
        parameters.extrusionDepth = 4;
        parameters.path = odd;
        check(parameters);
    }
}
