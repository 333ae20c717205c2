// What characters look like. Each is drawn in both GL profiles, bent by the GPU and by the
// processor.

#include "GLProfiles.h"
#include "MaterialSquare.h"
#include "ZandorRuntime/Controllers/CharacterFixtures.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Core/ZDRLOD.h"
#include "ZandorRuntime/Engine/ZDRDebugInfos.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProfile.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/Primitives/ZDRPrimitiveMeshes.h"
#include "ZandorRuntime/Utils/ZDRHitTest.h"

#include <algorithm>

// Each test runs four times, since both profiles are combined with both values of the flag. The
// pictures expected are the same in all four, so a failure in some runs only points to one profile
// or one way of bending.
class Characters : public testing::TestWithParam<std::tuple<int32_t, bool>> {
protected:
    const int32_t profile = std::get<0>(GetParam());
    const bool isSoftware = std::get<1>(GetParam());

    // True forces the processor. False leaves the choice to the skinner, which may still take the
    // processor, as it does for a vertex with five influences.
    void chooseRoad(const Character& character) const
    {
        ZDRSkinnerSetForcesSoftwareRendering(character.skinner, isSoftware);
    }
};
INSTANTIATE_TEST_SUITE_P(, Characters,
    testing::Combine(testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), testing::Bool()),
    [](const auto& info) {
        return std::string(std::get<0>(info.param) == kHGLProfileLegacy ? "Legacy" : "Core")
            + (std::get<1>(info.param) ? "Software" : "GPU");
    });

static const Pixel kRedPixel{255, 0, 0, 255}, kBluePixel{0, 0, 255, 255};
static const Pixel kEmptyPixel{255, 255, 255, 255};

// The camera stands at (0, 0, 4) and sees 4 to each side.
static Pixel pixelAt(const SceneRenderer& renderer, double x, double y)
{
    // The picture is 64 pixels wide, so a unit is 8 pixels and the origin is at pixel 32. Rows
    // count downwards, hence the minus: (-0.5, 0.5) gives column 28 and row 28. This holds on the
    // plane z = 0 and while the camera stands in its usual place.
    return renderer.at(int64_t(32 + 8 * x), int64_t(32 - 8 * y));
}

// A square around a point, seen from +z.
static HBRef<ZDRMesh> makeSquare(
    const ZDRVector3& center, double half = 0.4, const ZDRVector3& normal = {0, 0, 1})
{
    std::vector<float> positions, normals;
    // The corners go round anticlockwise as seen from +z. A negative half starts at the opposite
    // corner, which is the same square turned by half a turn. The first pair is spelt out so that
    // the compiler can deduce the type of the list.
    for (auto [x, y] : {std::pair(-half, -half), {half, -half}, {half, half}, {-half, half}}) {
        for (double number : {center.x + x, center.y + y, center.z})
            positions.push_back(float(number));
        for (double number : {normal.x, normal.y, normal.z})
            normals.push_back(float(number));
    }
    return makeMesh({makeSource(kZDRMeshSemanticVertex, 3, positions),
                        makeSource(kZDRMeshSemanticNormal, 3, normals),
                        makeSource(kZDRMeshSemanticTexcoord, 2, {0, 0, 1, 0, 1, 1, 0, 1})},
        {makeElement(kZDRMeshElementTriangles, {0, 1, 2, 0, 2, 3})});
}

// All corners have the same influences.
static Character makeSquareCharacter(
    const HBRef<ZDRMesh>& mesh, int16_t jointCount, const Influences& influences)
{
    // The list has four entries, so the mesh must have four vertices, as those of makeSquare do.
    // The red material gets index 0, where the lighting tests put their white one.
    Character character(mesh, jointCount, std::vector<Influences>(4, influences));
    ZDRGeometryAppendMaterial(character.node->geometry, makeMaterial(kRed).get());
    return character;
}

TEST_P(Characters, AreDrawnWhereTheirJointsAre)
{
    struct Case {
        const char* name;
        ZDRVector3 position;
        Influences influences;
        void (*pose)(const Character& character);
        ZDRVector3 expected;
    };
    const Case cases[] = {
        {"between two joints", {0, 1, 0}, {{0, 0.5f}, {1, 0.5f}},
            [](const Character& c) {
                // The middle (0, 1) stays for the first joint and goes to (-1, 0) for the second.
                // Half of each gives (-0.5, 0.5).
                turn(c.joints[1], {0, 0, kQuarter});
            },
            {-0.5, 0.5, 0}},
        {"about a bound joint", {2, 0, 0}, {{0, 1.f}},
            [](const Character& c) {
                // The inverse bind matrix takes (2, 0) to (1, 0) in the joint's own space, the
                // quarter turn makes that (0, 1), and the joint's place adds (1, 0). Without the
                // matrix the result would be (1, 2).
                ZDRMatrix4x4MakeTranslation(ZDRSkinGetInverseBindMatricesPtr(c.skin), {-1, 0, 0});
                moveTo(c.joints[0], {1, 0, 0});
                turn(c.joints[0], {0, 0, kQuarter});
            },
            {1, 1, 0}},
        {"whatever the node's place", {0, 0, 0}, {{0, 1.f}},
            [](const Character& c) {
                // The shape matrix comes first and lifts the middle to (0, 1), which the joint
                // turns to (-1, 0). The node's own place must not count, since the joints alone
                // say where the mesh is.
                ZDRMatrix4x4 shape;
                ZDRMatrix4x4MakeTranslation(&shape, {0, 1, 0});
                ZDRSkinSetDefaultShapeMatrix(c.skin, shape);
                moveTo(c.node, {7, 0, 0});
                turn(c.joints[0], {0, 0, kQuarter});
            },
            {-1, 0, 0}},
    };
    for (const Case& test : cases) {
        Character character = makeSquareCharacter(makeSquare(test.position), 2, test.influences);
        chooseRoad(character);
        test.pose(character);
        SceneRenderer renderer(profile, makeScene({character.node, character.skeleton}));
        renderer.frame();
        EXPECT_EQ(pixelAt(renderer, test.expected.x, test.expected.y), kRedPixel) << test.name;
        // The place in the mesh must be empty, or a second square drawn without the pose would go
        // unnoticed.
        EXPECT_EQ(pixelAt(renderer, test.position.x, test.position.y), kEmptyPixel) << test.name;
    }
}

TEST_P(Characters, TurnTheirNormalsAgainstTheScaleOfAJoint)
{
    // The square lies flat at z = 0 although its normal leans, so scaling in z changes the
    // brightness and not the place.
    Character character = makeSquareCharacter(makeSquare({}, 1, {0.6, 0, 0.8}), 1, {{0, 1.f}});
    chooseRoad(character);
    auto white = makeMaterial({1, 1, 1, 1}, kZDRLightingModelLambert);
    ZDRGeometryReplaceMaterialAtIndex(character.node->geometry, white, 0);
    auto scene =
        makeScene({character.node, character.skeleton, makeLight(kZDRLightTypeDirectional)});
    SceneRenderer renderer(profile, scene);
    renderer.frame();
    EXPECT_NEAR(renderer.at(32, 32)[0], 204, 1); // 0.8
    // Where a position is multiplied by a scale, its normal is divided by it: (0.6, 0, 0.8)
    // becomes (0.6, 0, 0.4) with a length of 0.72, and 0.4 / 0.72 * 255 is 141. Multiplying would
    // give (0.6, 0, 1.6) and about 239.
    scale(character.joints[0], {1, 1, 2});
    renderer.frame();
    EXPECT_NEAR(renderer.at(32, 32)[0], 141, 1); // 0.4 of the length of (0.6, 0, 0.4)
}

TEST_P(Characters, KeepTheirNormalsWhenAJointIsFlat)
{
    Character character = makeSquareCharacter(makeSquare({}, 1), 2, {{0, 0.5f}, {1, 0.5f}});
    chooseRoad(character);
    auto white = makeMaterial({1, 1, 1, 1}, kZDRLightingModelLambert);
    ZDRGeometryReplaceMaterialAtIndex(character.node->geometry, white, 0);
    // A scale of 0 leaves this joint's matrix without an inverse, so no normal can be worked out
    // from it alone. Blended half and half with the other joint the scale in z is 0.5, and the
    // normal must still face the light.
    scale(character.joints[1], {1, 1, 0});
    SceneRenderer renderer(profile,
        makeScene({character.node, character.skeleton, makeLight(kZDRLightTypeDirectional)}));
    renderer.frame();
    EXPECT_NEAR(renderer.at(32, 32)[0], 255, 1);
}

TEST_P(Characters, TakeOverNormalsThatTheirMeshGetsLater)
{
    auto mesh = makeSquare({}, 1);
    ZDRMeshRemoveSourceWithSemanticAndInputSet(mesh, kZDRMeshSemanticNormal, 0);
    // Five influences of 0.2 add up to 1 like the single one, but are more than the GPU takes. In
    // that round the processor bends the mesh in all four runs.
    Influences five;
    for (int16_t joint = 0; joint < 5; joint++)
        five.push_back({joint, 0.2f});
    for (const Influences& influences : {Influences{{0, 1.f}}, five}) {
        // Each round needs a copy, since the normals are added to the mesh of the geometry and the
        // next round has to start without them.
        Character character = makeSquareCharacter(ZDRMeshCreateCopy(mesh), 5, influences);
        chooseRoad(character);
        ZDRGeometry* geometry = character.node->geometry;
        auto white = makeMaterial({1, 1, 1, 1}, kZDRLightingModelLambert);
        ZDRGeometryReplaceMaterialAtIndex(geometry, white, 0);
        SceneRenderer renderer(profile,
            makeScene({character.node, character.skeleton, makeLight(kZDRLightTypeDirectional)}));
        renderer.frame();
        EXPECT_NEAR(renderer.at(32, 32)[0], 255, 1) << influences.size();
        auto normals = makeSquare({}, 1, {0.6, 0, 0.8});
        // The source goes straight into the mesh, so the geometry is told of the change before the
        // next frame. The fall from 255 to 0.8 * 255 = 204 shows that the normals of the first
        // frame aren't kept.
        ZDRMeshAddSource(ZDRGeometryGetMesh(geometry), ZDRMeshGetNormals(normals));
        ZDRNotifyGeometryDidChange(geometry);
        renderer.frame();
        EXPECT_NEAR(renderer.at(32, 32)[0], 204, 1) << influences.size();
    }
}

// White, lit from the right, with bumps that face there.
static void makeBumpy(ZDRGeometry* geometry)
{
    // A colour c stands for c / 127.5 - 1, so the pixel means (0.57, 0, 0.73), or (0.62, 0, 0.79)
    // at length 1. It leans along the first texture coordinate, which is +x on a square at rest.
    // The geometry must have a first material already, since this one replaces it.
    auto material = makeMaterial({1, 1, 1, 1}, kZDRLightingModelLambert);
    ZDREffectCommonProfileSetImage(ZDRMaterialGetCommonProfile(material), kZDREffectPropertyNormal,
        makePixel({200, 128, 220, 255}).get());
    ZDRGeometryReplaceMaterialAtIndex(geometry, material, 0);
}

static HBRef<ZDRNode> makeLightFromTheRight()
{
    // Turned by 0.5 about y, the light comes from (0.48, 0, 0.88). On the bumps that gives 0.62 *
    // 0.48 + 0.79 * 0.88 = 0.99, or 252 of 255. A face without bumps would show 224.
    auto light = makeLight(kZDRLightTypeDirectional);
    turn(light, {0, 0.5, 0});
    return light;
}

TEST_P(Characters, TurnTheirBumpsWithThem)
{
    Character character = makeSquareCharacter(makeSquare({}, 1), 1, {{0, 1.f}});
    chooseRoad(character);
    makeBumpy(character.node->geometry);
    SceneRenderer renderer(
        profile, makeScene({character.node, character.skeleton, makeLightFromTheRight()}));
    // Half a turn maps the square onto itself but points its bumps to the left: -0.62 * 0.48 +
    // 0.79 * 0.88 = 0.40, or 101. The last round goes back to 0 to show that turns don't pile up
    // from frame to frame.
    for (auto [angle, brightness] : {std::pair(0., 252), {2 * kQuarter, 101}, {0., 252}}) {
        turn(character.joints[0], {0, 0, angle});
        renderer.frame();
        EXPECT_NEAR(renderer.at(32, 32)[0], brightness, 3) << angle;
    }
}

TEST_P(Characters, ShowLevelsOfDetailAtRest)
{
    Character character = makeSquareCharacter(makeSquare({}), 1, {{0, 1.f}});
    chooseRoad(character);
    // The joint would take the red square to x = 2. The level must ignore the joint and appear at
    // the origin, where its own mesh is.
    moveTo(character.joints[0], {2, 0, 0});
    auto simple = ZDRGeometryCreate();
    ZDRGeometrySetMesh(simple, makeSquare({}).get());
    ZDRGeometryAppendMaterial(simple, makeMaterial(kBlue).get());
    // The camera is at least 4 away, beyond the distance of 1, so this level replaces the red
    // square.
    auto level = ZDRLODCreate(simple, kZDRLODWorldSpaceDistance, 1);
    ZDRGeometrySetLOD(character.node->geometry, HBArrayCreate({level}).get());
    SceneRenderer renderer(profile, makeScene({character.node, character.skeleton}));
    renderer.frame();
    EXPECT_EQ(pixelAt(renderer, 0, 0), kBluePixel);
}

TEST_P(Characters, AreSeenAndPickedWhereLooseWeightsPullThem)
{
    // The only weight is 0.5 and isn't made up to 1, so positions are halved: the middle goes from
    // 8 to 4 and the side from 2 to 1. The mesh itself reaches from x = 7 to 9 and would be out of
    // view, so its box must follow the joints too.
    Character character = makeSquareCharacter(makeSquare({8, 0, 0}, 1), 1, {{0, 0.5f}});
    chooseRoad(character);
    auto scene = makeScene({character.node, character.skeleton});
    // The camera is the first child of the root. At z = 2 it sees half as far to each side as
    // usual, so a unit is 16 pixels here.
    ZDRNode* camera = ZDRSceneGetRootNode(scene)->firstChild;
    moveTo(camera, {4, 0, 2}); // sees x from 2 to 6
    SceneRenderer renderer(profile, scene);
    renderer.frame();
    EXPECT_EQ(renderer.at(32, 32), kRedPixel);
    EXPECT_EQ(renderer.at(32 + 10, 32), kEmptyPixel); // its side is 1
    // Beside the edge between its triangles.
    auto hits = ZDRSceneCreateHitTestResultsAtPoint(scene, camera, nullptr, 33, 32, 64, 64);
    // One pixel beside the middle is x = 4.06, which lies in one triangle only. On the edge that
    // both share, a ray could count twice.
    EXPECT_EQ(hits->count(), 1);
}

TEST_P(Characters, ArePickedBeforeTheFirstFrame)
{
    Character character = makeSquareCharacter(makeSquare({}, 1), 1, {{0, 1.f}});
    chooseRoad(character);
    moveTo(character.joints[0], {2, 0, 0});
    auto scene = makeScene({character.node, character.skeleton});
    auto hitAt = [&](double x) {
        return ZDRSceneCreateHitTestResultsWithSegment(scene, {{x, 0, 2}, {x, 0, -2}}, nullptr);
    };
    // Nothing has been drawn yet, so picking has to bend the mesh by itself. The square now
    // reaches from x = 1 to 3, and a segment at 0, where the mesh has it, must miss.
    EXPECT_EQ(hitAt(0)->count(), 0);
    auto hits = hitAt(2.5);
    ASSERT_EQ(hits->count(), 1);
    // x = 2.5 is 0.5 to the right of the moved middle, and (0.5 + 1) / 2 is 0.75 of the width.
    ZDRVector2 place = ZDRHitTestResultGetTextureCoordinate(hits->at<ZDRHitTestResult>(0), 0);
    EXPECT_NEAR(place.x, 0.75, 1e-6);
    EXPECT_NEAR(place.y, 0.5, 1e-6);
    SceneRenderer renderer(profile, scene);
    renderer.frame();
    EXPECT_EQ(pixelAt(renderer, 2.5, 0), kRedPixel);
    // Picking must not change the way in which the skinner bends the mesh for drawing.
    EXPECT_EQ(ZDRSkinnerUsesSoftwareRendering(character.skinner), isSoftware);
}

// Such a program knows nothing of joints. What it doesn't draw stays in the same pose.
TEST_P(Characters, AreBentForAProgramOfTheApplication)
{
    // Neither the strip nor the patch is green by itself, so a green pixel shows both that the
    // program is in use and where it puts the mesh.
    const Pixel green{0, 255, 0, 255};
    auto program = ZDRFXGLSLProgramCreateWithSources(
        "attribute vec4 a_position; uniform mat4 u_modelViewProjectionTransform;"
        "void main() { gl_Position = u_modelViewProjectionTransform * a_position; }"_hb,
        "void main() { gl_FragColor = vec4(0., 1., 0., 1.); }"_hb);
    ZDRFXGLSLProgramSetUniformIndex(program, "u_modelViewProjectionTransform"_hb, 6);
    struct Case {
        const char* owner;
        HBRef<ZDRMaterial> (*materialOf)(ZDRGeometry* geometry);
        Pixel strip, patch;
    };
    const Case cases[] = {
        {"the strip",
            [](ZDRGeometry* geometry) { return HBRef(ZDRGeometryGetMaterialAtIndex(geometry, 0)); },
            green, kBluePixel},
        {"the patch",
            [](ZDRGeometry* geometry) { return HBRef(ZDRGeometryGetMaterialAtIndex(geometry, 1)); },
            kRedPixel, green},
        {"the geometry",
            [](ZDRGeometry* geometry) {
                // An override stands in for both materials, so the program draws the strip and the
                // patch. The reference returned keeps the material alive when the override is
                // cleared later.
                ZDRGeometrySetOverrideMaterial(geometry, ZDRMaterialCreate().get());
                return HBRef(ZDRGeometryGetOverrideMaterial(geometry));
            },
            green, green},
    };
    for (const Case& test : cases) {
        Character strip = makeStrip();
        chooseRoad(strip);
        SceneRenderer renderer(profile, makeScene({strip.node, strip.skeleton}));
        // A frame is drawn first, so each call sees the pose and the materials set just before it.
        // The strip and the patch are looked up at places that move with height, while the third
        // place is fixed and must be white in each pose.
        auto expectAt = [&](double height, const Pixel& expectedStrip, const Pixel& expectedPatch) {
            renderer.frame();
            EXPECT_EQ(pixelAt(renderer, 2, height + 3.25), expectedStrip) << test.owner;
            EXPECT_EQ(pixelAt(renderer, 0, height + 2.45), expectedPatch) << test.owner;
            EXPECT_EQ(pixelAt(renderer, 2, 2.25), kEmptyPixel) << test.owner;
        };
        expectAt(0, kRedPixel, kBluePixel);
        auto material = test.materialOf(strip.node->geometry);
        ZDRFXGLSLProfileSetupSinglePassEffectWithProgram(
            static_cast<ZDRFXGLSLProfile*>(
                ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, true)),
            program);
        // Each change of materials comes with a move of the skeleton, so a mesh left in an older
        // pose would miss the new places.
        moveTo(strip.skeleton, {0, -2, 0});
        expectAt(-2, test.strip, test.patch);
        // Taking the program away has to bring back red and blue in yet another pose. Clearing the
        // override changes nothing for the first two owners, which never set one.
        ZDRMaterialRemoveProfile(material, kZDREffectProfileGLSL);
        ZDRGeometrySetOverrideMaterial(strip.node->geometry, nullptr);
        moveTo(strip.skeleton, {0, -4, 0});
        expectAt(-4, kRedPixel, kBluePixel);
        // Once the program is gone, the way of bending must be the chosen one again.
        EXPECT_EQ(ZDRSkinnerUsesSoftwareRendering(strip.skinner), isSoftware) << test.owner;
    }
}

TEST(ZDRSkinner, DrawsLinesAroundWhatItsJointsMove)
{
    // The one vertex follows the second joint alone, from x = 1 by 5 to 6. A box around a single
    // point has no size, so its eight corners are all at 6. The first joint moves nothing and adds
    // no box.
    Character character(oneVertex({1, 0, 0}), 2, {{{1, 1.f}}});
    moveTo(character.joints[1], {5, 0, 0});
    SceneRenderer renderer(kHGLProfile3_2Core, makeScene({character.node, character.skeleton}));
    ZDRDebugInfos* infos = ZDREngineContextGetDebugInfos(renderer.context);
    ZDRSkinnerDrawDebug(character.skinner, infos, character.node);
    const auto& vertices = infos->lists[0].vertices;
    ASSERT_EQ(vertices.size(), 8u);
    for (const ZDRDebugInfos::Vertex& vertex : vertices)
        EXPECT_EQ(vertex.x, 6);
}

// The first joint has a corner of a square and a point in front of its middle.
TEST_P(Characters, ShowTheBoxesOfTheirJointsForDebugging)
{
    // The point (0, 0, 1) belongs to no triangle and isn't drawn, but it makes the first joint's
    // box reach from (-2, -2, 0) to (0, 0, 1).
    auto mesh = makeMesh(
        {makeSource(kZDRMeshSemanticVertex, 3, {-2, -2, 0, 2, -2, 0, 2, 2, 0, -2, 2, 0, 0, 0, 1})},
        {makeElement(kZDRMeshElementTriangles, {0, 1, 2, 0, 2, 3})});
    Character character(mesh, 2, {{{0, 1.f}}, {{1, 1.f}}, {{1, 1.f}}, {{1, 1.f}}, {{0, 1.f}}});
    chooseRoad(character);
    ZDRGeometryAppendMaterial(character.node->geometry, makeMaterial(kBlue).get());
    SceneRenderer renderer(profile, makeScene({character.node, character.skeleton}));
    ZDREngineContextSetRenderingOptionForKey(
        renderer.context, kZDREngineRenderingOptionShowBoundingBoxes, HBBooleanFor(true));
    renderer.frame();
    int count = 0;
    for (int i = 0; i < 64 * 64; i++)
        count += renderer.at(i % 64, i / 64) == kRedPixel;
    // The near side of that box is 3 from the camera, where a unit is 32 / 3 = 10.7 pixels. An
    // edge of 2 is then about 21 pixels long, and two of them 42.
    EXPECT_NEAR(count, 42, 6); // two edges
}

// A face and a pose at once.

static HBRef<ZDRMorph> makeMorph(const HBRef<ZDRMesh>& target, float weight)
{
    // The geometry only carries the mesh of the target. Blending goes vertex by vertex, so the
    // callers pass meshes with as many vertices as the base, in the same order.
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, target);
    auto morph = ZDRMorphCreate();
    ZDRMorphSetTargets(morph, HBArrayCreateWithVector({geometry}).get());
    ZDRMorphSetWeightAtIndex(morph, 0, weight);
    return morph;
}

TEST_P(Characters, BendTheBlendedShape)
{
    Character character = makeSquareCharacter(makeSquare({}), 1, {{0, 1.f}});
    chooseRoad(character);
    moveTo(character.joints[0], {2, 0, 0});
    // The target stands 4 higher, so a weight of 0.25 lifts the square by 1, and the joint then
    // moves it to (2, 1). Bending first and blending afterwards would give x = 2 * 0.75 = 1.5, and
    // the pixel at 2 would stay empty.
    auto morph = makeMorph(makeSquare({0, 4, 0}), 0.25f);
    ZDRNodeSetMorpher(character.node, ZDRMorpherCreateWith(morph).get());
    SceneRenderer renderer(profile, makeScene({character.node, character.skeleton}));
    renderer.frame();
    EXPECT_EQ(pixelAt(renderer, 2, 1), kRedPixel);
    EXPECT_EQ(pixelAt(renderer, 2, 0), kEmptyPixel);
    ZDRMorphSetWeightAtIndex(morph, 0, 0.75);
    renderer.frame();
    EXPECT_EQ(pixelAt(renderer, 2, 3), kRedPixel);
    EXPECT_EQ(pixelAt(renderer, 2, 1), kEmptyPixel);
    // Without the morpher the skinner has to go back to the mesh of the geometry, at y = 0.
    ZDRNodeSetMorpher(character.node, nullptr);
    renderer.frame();
    EXPECT_EQ(pixelAt(renderer, 2, 0), kRedPixel);
    EXPECT_EQ(ZDRSkinnerUsesSoftwareRendering(character.skinner), isSoftware);
}

TEST(ZDRMorpher, KeepsTheNormalsThatTargetsDoNotHave)
{
    auto plane = makePlane(makeMaterial({1, 1, 1, 1}, kZDRLightingModelLambert));
    auto bare = makeMesh(
        {makeSource(kZDRMeshSemanticVertex, 3, {-1, -1, 0, 1, -1, 0, -1, 1, 0, 1, 1, 0})}, {});
    ASSERT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(ZDRGeometryGetMesh(plane->geometry))), 4);
    auto morph = makeMorph(bare, 0);
    ZDRNodeSetMorpher(plane, ZDRMorpherCreateWith(morph).get());
    SceneRenderer renderer(
        kHGLProfile3_2Core, makeScene({plane, makeLight(kZDRLightTypeDirectional)}));
    // If a missing normal counted as zero, a weight of 1 would leave none at all and the plane
    // would turn black.
    for (float weight : {0.f, 0.9f, 1.f}) {
        ZDRMorphSetWeightAtIndex(morph, 0, weight);
        renderer.frame();
        EXPECT_EQ(renderer.at(32, 33)[0], 255) << weight;
    }
}

TEST(ZDRMorpher, KeepsTheBumpsOfItsGeometryInPlace)
{
    auto node = ZDRNodeCreate();
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, makeSquare({}, 1).get());
    ZDRGeometryAppendMaterial(geometry, makeMaterial(kRed).get());
    makeBumpy(geometry);
    ZDRNodeSetGeometry(node, geometry);
    auto morph = makeMorph(makeSquare({}, -1), 1); // turned by half a turn
    ZDRNodeSetMorpher(node, ZDRMorpherCreateWith(morph).get());
    SceneRenderer renderer(kHGLProfile3_2Core, makeScene({node, makeLightFromTheRight()}));
    // Directions for the bumps taken from the blended mesh would give 101 at weight 1, as for a
    // character turned by half a turn. 252 at both weights means that those of the geometry are
    // kept.
    for (float weight : {1.f, 0.f}) {
        ZDRMorphSetWeightAtIndex(morph, 0, weight);
        renderer.frame();
        EXPECT_NEAR(renderer.at(32, 32)[0], 252, 3) << weight;
    }
}

// Thirty joints, more than an element can have on the GPU

// A tube, each part of which follows two of the joints.
static Character makeTube(const Influences& extra = {})
{
    auto mesh = ZDRMeshCreateCylinder(kZDRMeshElementTriangles, 24, 60, 0.5, 6, 1);
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
    std::vector<Influences> influences;
    for (int64_t i = 0; i < positions.count(); i++) {
        // The height from -3 to 3 becomes a place from 0 to 29 along the joints. At y = 0 that is
        // 14.5, so joints 14 and 15 get half each. The limit of 28.999 keeps joint + 1 at 29, the
        // last one, even at the top.
        double place = std::clamp((positions.vector3(i).y + 3) / 6 * 29, 0., 28.999);
        auto joint = int16_t(place);
        auto part = float(place - joint);
        influences.push_back({{joint, 1 - part}, {int16_t(joint + 1), part}});
    }
    // Only one vertex gets the extra influences. With a weight of 0 they raise its number of
    // influences without moving it.
    influences[100].insert(influences[100].end(), extra.begin(), extra.end());
    Character tube(mesh, 30, influences);
    for (int i = 0; i < 30; i++) {
        double height = -3 + i * 6 / 29.;
        ZDRMatrix4x4MakeTranslation(
            ZDRSkinGetInverseBindMatricesPtr(tube.skin) + i, {0, -height, 0});
        // The first joint is the foot of the tube, 2 to the right. The others are placed relative
        // to the one before, so the small turns add up to a bend.
        moveTo(tube.joints[size_t(i)], i ? ZDRVector3{0, 6 / 29., 0} : ZDRVector3{2, -3, 0});
        turn(tube.joints[size_t(i)], {0.02, 0.05, 0.05});
        // Each is scaled for itself: the next one is as large as before.
        scale(tube.joints[size_t(i)],
            i % 2 ? ZDRVector3{1.5, 1, 0.6} : ZDRVector3{1 / 1.5, 1, 1 / 0.6});
    }
    // Lit colours with bumps make wrong normals and tangents visible, and not only wrong places.
    for (const ZDRColor4& color : {ZDRColor4{1, 0.5, 0.25, 1}, ZDRColor4{0.25, 0.5, 1, 1}}) {
        auto material = makeMaterial(color, kZDRLightingModelLambert);
        ZDREffectCommonProfileSetImage(ZDRMaterialGetCommonProfile(material),
            kZDREffectPropertyNormal, makePixel({200, 90, 220, 255}).get());
        ZDRGeometryAppendMaterial(tube.node->geometry, material);
    }
    return tube;
}

static std::vector<Pixel> drawTube(const Character& tube, int32_t profile)
{
    auto light = makeLight(kZDRLightTypeDirectional);
    turn(light, {-0.3, 0.4, 0});
    SceneRenderer renderer(profile, makeScene({tube.node, tube.skeleton, light}));
    renderer.frame();
    std::vector<Pixel> pixels;
    for (int i = 0; i < 64 * 64; i++)
        pixels.push_back(renderer.at(i % 64, i / 64));
    return pixels;
}

TEST_P(Characters, LookTheSameOnEachRoad)
{
    // The reference is drawn once in a process and then shared. Its tube must cover enough pixels,
    // since two empty pictures would be equal too.
    static const auto reference = drawTube(makeTube(), kHGLProfile3_2Core);
    EXPECT_GT(
        std::ranges::count_if(reference, [](const Pixel& pixel) { return pixel != kEmptyPixel; }),
        500);
    auto expectReference = [](const std::vector<Pixel>& pixels) {
        int different = 0;
        for (size_t i = 0; i < pixels.size(); i++) {
            bool isSame = true;
            // Rounding may differ between the ways of drawing, so a step of 1 in a channel still
            // counts as the same.
            for (size_t c = 0; c < 4; c++)
                isSame &= std::abs(pixels[i][c] - reference[i][c]) <= 1;
            different += !isSame;
        }
        EXPECT_LT(different, 6); // on the edge
    };
    Character tube = makeTube();
    chooseRoad(tube);
    expectReference(drawTube(tube, profile));
    // Thirty joints alone must not push the skinner to the processor.
    EXPECT_EQ(ZDRSkinnerUsesSoftwareRendering(tube.skinner), isSoftware);

    // One influence too many for the GPU. The mesh isn't cut.
    Character five = makeTube({{3, 0}, {4, 0}, {5, 0}});
    chooseRoad(five);
    expectReference(drawTube(five, profile));
    EXPECT_TRUE(ZDRSkinnerUsesSoftwareRendering(five.skinner));
    ZDRMesh *shown = ZDRSkinnerGetShownMesh(five.skinner),
            *base = ZDRGeometryGetMesh(five.node->geometry);
    EXPECT_EQ(ZDRMeshGetElementsCount(shown), ZDRMeshGetElementsCount(base));
    EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(shown)),
        ZDRMeshSourceGetCount(ZDRMeshGetVertices(base)));
}

static void expectStrip(const SceneRenderer& renderer, double height)
{
    // Thirty places from -2.9 to 2.9 are 1.6 pixels apart, so a missing part of the strip doesn't
    // slip through.
    for (double x = -2.9; x < 3; x += 0.2)
        EXPECT_EQ(pixelAt(renderer, x, height + 3.25), kRedPixel) << height << " " << x;
    EXPECT_EQ(pixelAt(renderer, 0, height + 2.45), kBluePixel) << height;
}

TEST_P(Characters, HaveClonesWithAPoseOfTheirOwn)
{
    Character strip = makeStrip();
    chooseRoad(strip);
    auto statue = ZDRNodeCreate(); // shows the same geometry without joints
    ZDRNodeSetGeometry(statue, strip.node->geometry);
    // The statue shares the geometry, so bending the strip must not change the mesh that the
    // statue shows.
    moveTo(statue, {0, -2, 0});
    auto scene = makeScene({strip.node, strip.skeleton, statue});
    SceneRenderer renderer(profile, scene);
    renderer.frame();

    // The node is copied without its children, but the skeleton with all its joints. The clone's
    // skinner then has to be moved over to the copied joints, or it would not follow the new
    // skeleton.
    auto clone = ZDRNodeCreateCopy(strip.node, false);
    auto skeleton = ZDRNodeCreateCopy(strip.skeleton, true);
    ZDRSkinner* skinner = ZDRNodeGetSkinner(clone);
    ZDRSkinnerSetForcesSoftwareRendering(skinner, isSoftware);
    ASSERT_TRUE(ZDRSkinnerTransposeSkeleton(skinner, skeleton));
    moveTo(skeleton, {0, -4, 0});
    ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), clone);
    ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), skeleton);
    renderer.frame();
    for (double height : {0, -2, -4})
        expectStrip(renderer, height);

    auto other = ZDRGeometryCreate();
    ZDRGeometrySetMesh(other, makeSquare({0, 3, 0}).get());
    ZDRGeometryAppendMaterial(other, makeMaterial(kBlue).get());
    // The new mesh still follows the clone's joints, so its middle goes from 3 down by 4 to -1.
    // The strip that the clone showed before was at -4 + 3.25 = -0.75, which must be empty now.
    ZDRNodeSetGeometry(clone, other);
    renderer.frame();
    expectStrip(renderer, 0);
    expectStrip(renderer, -2);
    EXPECT_EQ(pixelAt(renderer, 0, -1), kBluePixel);
    EXPECT_EQ(pixelAt(renderer, 2, -0.75), kEmptyPixel);
}
