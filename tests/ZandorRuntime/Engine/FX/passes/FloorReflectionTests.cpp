/*
 * Checks what reflective floors show, in two ways. FloorReflections puts a red plane on a white
 * floor and follows columns of pixels, where plane, reflection and bare floor have known greens.
 * Twins builds random boxes together with upside down copies, works out the expected picture from
 * frames without the floor, and compares it with a frame that has the floor. Both rest on the
 * mirror lying in the plane y = 0.
 */
#include "GLPicture.h"
#include "Host/Filters/HFFilter.h"
#include "ZandorRuntime/Engine/FX/passes/EffectPictures.h"
#include "ZandorRuntime/FX/ZDRShaderModifier.h"
#include "ZandorRuntime/Primitives/ZDRFloor.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"

#include <cmath>
#include <random>

static void setMaterial(ZDRGeometry* geometry, const HBRef<ZDRMaterial>& material)
{
    // Removed first, so that the new material doesn't end up behind the old one.
    ZDRGeometryRemoveMaterialAndBindInfoAtIndex(geometry, 0);
    ZDRGeometryAppendMaterial(geometry, material);
}

static HBRef<ZDRNode> makeFloor()
{
    auto floor = ZDRFloorCreate();
    ZDRFloorSetReflectivity(floor, 0.5f);
    auto material = makeMaterial({1, 1, 1, 1});
    // One test looks at the floor from below.
    ZDRMaterialSetDoubleSided(material, true);
    setMaterial(floor, material);
    auto node = ZDRNodeCreate();
    ZDRNodeSetGeometry(node, floor);
    return node;
}

// A red plane of side 2 that stands on a white floor, seen from 4 units away: 8 pixels are a unit.
class FloorReflections : public EffectPictures {
protected:
    FloorReflections()
    {
        ZDRProjectionInfosSetOrtho(projection, false);
        // The eye is as high as the middle of the plane, so y = 1 is at row 32. The plane covers
        // rows 24 to 40 and columns 24 to 40, and its reflection rows 40 to 56.
        moveTo(eye, {0, 1, 4});
        auto material = makeMaterial({1, 0, 0, 1});
        ZDRMaterialSetDoubleSided(material, true);
        auto plane = makePlane(material);
        moveTo(plane, {0, 1, 0});
        for (auto& node : {plane, floorNode})
            ZDRNodeAddChildNode(root, node);
    }

    // Green and blue, which are 0 where the plane is seen and 128 in its reflection.
    void expectColumn(
        int32_t first, int32_t end, int32_t expected, int32_t column = 32, int32_t tolerance = 1)
    {
        // Stops at the first row that differs, so a failure names that row and its pixel. The
        // message is built on failure only, so the row after the last one is never read.
        int32_t row = first;
        while (row < end && std::abs(renderer->at(column, row)[1] - expected) <= tolerance)
            row++;
        EXPECT_EQ(row, end) << testing::PrintToString(renderer->at(column, row));
    }
    void expectReflection()
    {
        expectColumn(24, 40, 0);
        expectColumn(40, 56, 128);
        expectColumn(56, 64, 255);
        // Columns 22 and 42 are just beside the plane, so the floor has to be plain white there.
        expectColumn(40, 64, 255, 22);
        expectColumn(40, 64, 255, 42);
    }

    ZDRNode* const root = ZDRSceneGetRootNode(scene);
    HBRef<ZDRNode> floorNode = makeFloor();
    ZDRFloor* const floor = static_cast<ZDRFloor*>(ZDRNodeGetFloor(floorNode));
};

INSTANTIATE_TEST_SUITE_P(ZDR, FloorReflections,
    testing::Combine(testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), testing::Values(0, 4)),
    nameOfEffectPictures);

TEST_P(FloorReflections, StandOnTheirHeads)
{
    draw();
    expectReflection();
    ZDRFloorSetReflectivity(floor, 0);
    draw();
    expectColumn(40, 64, 255);
    ZDRFloorSetReflectivity(floor, 0.5f);
    draw();
    expectReflection();
}

TEST_P(FloorReflections, AreTheSameWhereverTheNodeIs)
{
    ZDRTransforms* transform = ZDRNodeGetTransform(floorNode);
    // A floor has no end, so moving it within its plane, scaling it or turning it about its normal
    // must not change the picture. The changes add up, as the node stays at 300.
    moveTo(floorNode, {300, 0, 0});
    draw();
    expectReflection();
    ZDRTransformsSetScale(transform, {0.05, 0.05, 0.05});
    draw();
    expectReflection();
    ZDRTransformsSetScale(transform, {4, 1, 0.05});
    ZDRTransformsSetEulerRotation(transform, {0, 1, 0});
    draw();
    expectReflection();
}

TEST_P(FloorReflections, LieAcrossTheUpAxis)
{
    // Each turn brings its axis to +y: (0, 0, 1) turned by -90 degrees about x is (0, 1, 0). So
    // the floor lies in the same plane each time and the picture is the same.
    static constexpr std::pair<ZDRVector3, ZDRVector3> kAxesAndTurns[] = {
        {{0, 0, 1}, {-M_PI / 2, 0, 0}}, {{1, 0, 0}, {0, 0, M_PI / 2}}, {{0, -1, 0}, {M_PI, 0, 0}}};
    for (auto& [axis, turn] : kAxesAndTurns) {
        ZDRSceneSetUpAxis(scene, axis);
        ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(floorNode), turn);
        draw();
        expectReflection();
    }
}

TEST_P(FloorReflections, ShowTheSideThatIsSeen)
{
    auto below = makePlane(makeMaterial({0, 0, 1, 1}));
    ZDRNodeAddChildNode(root, below);
    moveTo(floorNode, {3, 0, 0});
    // A blue plane under the floor. Its green is 0, so it would show in the rows expected to be
    // 255 if the floor let it through or mirrored it.
    for (double height : {-1.0, -2.0}) {
        moveTo(below, {0, height, 1});
        draw();
        expectReflection();
    }
    // Now the eye is below, with y = -1 at row 32. The blue plane covers rows 24 to 40 and is
    // mirrored upwards to rows 8 to 24.
    moveTo(eye, {0, -1, 4});
    moveTo(below, {0, -1, 0});
    draw();
    expectColumn(0, 8, 255);
    expectColumn(8, 24, 128);
    expectColumn(24, 40, 0);
}

// Of several samples the depth is that of one, which doesn't lie in the middle of the pixel.
TEST_P(FloorReflections, FadeWithTheHeight)
{
    int32_t tolerance = std::get<1>(GetParam()) ? 12 : 1;
    // The reflection ends at a height of 1, which is 8 rows. The middle of row 40 + i is (2i + 1)
    // / 16 high, so green is 0.5 + (2i + 1) / 32: 135 for the first row and 247 for the last.
    ZDRFloorSetReflectionFallOffEnd(floor, 1);
    for (double x : {0, 300}) {
        moveTo(floorNode, {x, 0, 0});
        draw();
        for (int32_t i = 0; i < 8; i++)
            expectColumn(40 + i, 41 + i, int32_t(std::lround(255 * (0.5 + (2 * i + 1) / 32.0))), 32,
                tolerance);
        expectColumn(48, 64, 255);
    }
}

TEST_P(FloorReflections, StayWithModifiersOfTheApplication)
{
    auto change = [this](const char* code) {
        auto modifier =
            ZDRShaderModifierCreate(HBStringCreate(code).get(), kZDRShaderModifierSurface);
        ZDREntitySetShaderModifiers(floor, HBArrayCreate({modifier}).get());
    };
    // The floor has been drawn with its reflection before it gets a modifier. The first one
    // changes nothing, so the reflection has to look as before.
    draw();
    change("_surface.diffuse = _surface.diffuse;");
    draw();
    expectReflection();
    // With a red floor green is 0, whether the plane is reflected or not.
    change("_surface.diffuse = vec4(1., 0., 0., 1.);");
    draw();
    expectColumn(40, 64, 0);
    ZDREngineContextSetRenderingOptionForKey(
        renderer->context, kZDREngineRenderingOptionPostProcessGlow, kHBTrue);
    draw();
    expectColumn(50, 64, 0);
}

TEST_P(FloorReflections, OfTransparentFloorsHaveTheirFullStrength)
{
    ZDRNodeSetAlpha(floorNode, 0.5f);
    draw();
    // There is no renderer before the first draw, and that draw sets a black background, so the
    // transparent one has to wait until now.
    renderer->background = {0, 0, 0, 0};
    draw();
    EXPECT_NEAR(renderer->at(10, 50)[3], 128, 1);
    // The reflection keeps its 0.5, and the white of the floor adds 0.5 * 0.5 = 0.25. Alpha and
    // red are 0.75 or 191, and green, which is the white alone, is 0.25 or 64.
    EXPECT_NEAR(renderer->at(32, 50)[3], 191, 1);
    EXPECT_NEAR(renderer->at(32, 50)[0], 191, 1);
    EXPECT_NEAR(renderer->at(32, 50)[1], 64, 1);
    ZDRNodeSetAlpha(floorNode, 1);
    draw();
    expectReflection();
}

// Each has its own, also where both are one geometry. Neither shows in the other one's.
TEST_P(FloorReflections, OfTwoFloorsAreApart)
{
    auto ceiling = ZDRNodeCreate();
    ZDRNodeSetGeometry(ceiling, floor);
    moveTo(ceiling, {0, 2, 0});
    ZDRNodeAddChildNode(root, ceiling);
    draw();
    auto first = renderer->picture;
    expectReflection();
    // Mirrored at y = 2, the plane reaches from 2 to 4, which is rows 8 to 24.
    expectColumn(8, 24, 128);
    expectColumn(0, 8, 255);
    // The second frame must match the first exactly, though both floors share a geometry and by
    // now have been drawn once.
    draw();
    expectPicture(renderer->picture, first, "two-floors", 0);
}

// Scenes end although passes hold what they draw.
TEST_P(FloorReflections, KeepNothingAlive)
{
    draw();
    HBWeak<ZDRNode> kept = floorNode.get();
    HBWeak<ZDRScene> keptScene = scene.get();
    // The renderer goes first, as it was given the scene. After these lines root, floor and camera
    // point to objects that should be gone, so nothing may use them.
    renderer = nullptr;
    eye = floorNode = nullptr;
    scene = nullptr;
    EXPECT_FALSE(kept.get());
    EXPECT_FALSE(keptScene.get());
}

namespace {

// Boxes above a floor that lies anywhere, and a camera that looks down on them so steeply that the
// floor fills the picture.
class Twins : public testing::TestWithParam<std::tuple<int32_t, bool>> {
protected:
    Twins()
    {
        // Five places in x from -4 to 4 and four in z from -3 to 3: box 7 is at x = 0 and z = -1.
        // Heights begin at 1, which leaves room above the floor.
        for (int i = 0; i < 20; i++)
            addBox({2.0 * (i % 5) - 4, between(1, 4), 2.0 * (i / 5) - 3}); // none touches another
        // Mirrors the children at y = 0. The node isn't added to the root here, since drawWith
        // shows it for single frames.
        ZDRTransformsSetScale(ZDRNodeGetTransform(twins), {1, -1, 1});
        auto infos = ZDRCameraGetProjectionInfosPtr(ZDRNodeGetCamera(eye));
        ZDRProjectionInfosSetOrtho(infos, std::get<1>(GetParam()));
        ZDRProjectionInfosSetOrthographicScale(infos, 7);
        ZDRProjectionInfosSetYFov(infos, 60);
        moveTo(eye, {0, 0, 12});
        // The eye is 12 units from the rig's origin, so turning the rig takes it around the boxes
        // while it looks at the middle.
        ZDRNodeAddChildNode(rig, eye);
        for (const HBRef<ZDRNode>& node : {rig, boxes})
            ZDRNodeAddChildNode(root, node);
        renderer.width = renderer.height = 96;
        renderer.background = {0, 0, 0, 0};
    }

    double between(double least, double most)
    {
        return std::uniform_real_distribution(least, most)(random);
    }

    // The second one is what a mirror shows: it stands in a node that is turned upside down.
    void addBox(const ZDRVector3& place)
    {
        auto geometry = ZDRParametricGeometryCreate(nullptr, kZDRBoxCallBacks);
        auto channel = [this] { return float(between(0, 0.9)); };
        // Braced lists are evaluated from left to right, so the random numbers are used in a fixed
        // order and a seed gives the same boxes again.
        setMaterial(geometry, makeMaterial({channel(), channel(), channel(), 1}));
        // Drawn once for both parents: the twin needs the same angles, and its parent's scale does
        // the mirroring.
        ZDRVector3 angles{between(0, 3), between(0, 3), 0};
        for (const HBRef<ZDRNode>& parent : {boxes, twins}) {
            auto node = ZDRNodeCreate();
            ZDRNodeSetGeometry(node, geometry);
            moveTo(node, place);
            ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(node), angles);
            ZDRNodeAddChildNode(parent, node);
        }
    }

    void moveEyeAndFloor()
    {
        ZDRTransformsSetScale(ZDRNodeGetTransform(eye), {1, between(0.7, 1.3), between(0.7, 1.3)});
        // The eye looks down by 52 to 74 degrees. A flatter view could let the horizon into the
        // picture, where no floor is.
        ZDRTransformsSetEulerRotation(
            ZDRNodeGetTransform(rig), {between(-1.3, -0.9), between(0, 6), 0});
        // The height has to stay 0, since the twins are mirrored there. The rest may be anything,
        // as the floor is endless.
        moveTo(floor, {between(-300, 300), 0, between(-300, 300)});
        ZDRTransforms* transform = ZDRNodeGetTransform(floor);
        ZDRTransformsSetEulerRotation(transform, {0, between(0, 6), 0});
        ZDRTransformsSetScale(transform, {between(0.1, 9), between(0.1, 9), between(0.1, 9)});
    }

    HBRef<HGImage> drawWith(const HBRef<ZDRNode>& node)
    {
        ZDRNodeAddChildNode(root, node);
        renderer.frame();
        // Taken out again, so that the next frame shows the boxes alone or with another node.
        ZDRNodeRemoveFromParentNode(node);
        return renderer.picture;
    }

    // Where a twin is seen, white and its colour are mixed. The rest is that of the boxes.
    HBRef<HGImage> drawExpected()
    {
        auto all = drawWith(twins);
        renderer.frame();
        auto bytes = renderer.picture->bytes();
        std::vector<uint8_t> expected(bytes, bytes + renderer.picture->layout.bytesPerRow * 96);
        for (size_t i = 0; i < expected.size(); i++) {
            // i | 3 is the alpha byte of the pixel that byte i belongs to. An alpha of 0 means
            // that no box is there, so the floor is seen: a twin's 100 becomes (255 + 100) / 2 =
            // 177, and a place without a twin 255.
            if (!bytes[i | 3])
                expected[i] = all->bytes()[i | 3] ? uint8_t((255 + all->bytes()[i]) / 2) : 255;
        }
        return HGImageCreate(renderer.picture->layout, expected.data(), int64_t(expected.size()));
    }

    // New in each run. It is declared before the generator that begins with it, as members are
    // initialized in the order of their declaration.
    const uint32_t seed = std::random_device()();
    std::mt19937 random{seed};
    HBRef<ZDRScene> scene = makeScene({});
    ZDRNode* const root = ZDRSceneGetRootNode(scene);
    HBRef<ZDRNode> eye = ZDRGetFirstNodeWithCameraAttribute(root);
    HBRef<ZDRNode> rig = ZDRNodeCreate(), boxes = ZDRNodeCreate(), twins = ZDRNodeCreate(),
                   floor = makeFloor();
    SceneRenderer renderer{std::get<0>(GetParam()), scene};
};

} // namespace

INSTANTIATE_TEST_SUITE_P(ZDR, Twins,
    testing::Combine(testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), testing::Bool()));

TEST_P(Twins, AreSeenWhereTheFloorReflects)
{
    // Adds the seed to each failure. Put in place of the random one, it repeats the run.
    SCOPED_TRACE(seed);
    for (int i = 0; i < 4; i++) {
        for (const HBRef<ZDRNode>& parent : {boxes, twins}) {
            // In the last round the first box and its twin get the same filter, so the reflection
            // has to show the filtered box.
            if (i == 3)
                ZDRNodeSetFilters(
                    parent->firstChild, HBArrayCreate({HFFilterCreate("ColorInvert"_hb)}).get());
        }
        moveEyeAndFloor();
        // Worked out after the eye has moved and before the floor is shown, as both frames it
        // takes must be without the floor.
        auto expected = drawExpected();
        expectPicture(drawWith(floor), expected, "twins", 2, 33);
    }
}
