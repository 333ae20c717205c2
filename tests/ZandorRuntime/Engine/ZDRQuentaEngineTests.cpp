/*
 * Draws small scenes under a legacy and a 3.2 core GL profile and compares single pixels, or whole
 * areas, with colours worked out beforehand. A test builds its nodes with the makers of the
 * included helpers, hands the scene to a SceneRenderer, draws frames and reads the picture back
 * through at(x, y), with row 0 at the top. In a new scene the root's first child is the camera,
 * and nodes are added behind it. The last test has no fixed colours: it asks the hit test which
 * node and element lie at a pixel and expects the colour of that element's material.
 */
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"

#include "GLProfiles.h"
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNumber.h"
#include "LogLines.h"
#include "MaterialSquare.h"
#include "PictureFiles.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRLOD.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassCopy.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassNodeTree.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRImageProxy.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTextureProxy.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProfile.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRShaderModifier.h"
#include "ZandorRuntime/Utils/ZDRHitTest.h"

#include <algorithm>
#include <functional>
#include <numbers>
#include <random>

namespace {

class DrawingScenes : public testing::TestWithParam<int32_t> { };

constexpr ZDRColor4 kRed{1, 0, 0, 1}, kGreen{0, 1, 0, 1}, kBlue{0, 0, 1, 1};

constexpr ZDRColor4 grey(float value)
{
    return {value, value, value, 1};
}

void add(const HBRef<ZDRScene>& scene, const HBRef<ZDRNode>& node)
{
    ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), node);
}

void turn(const HBRef<ZDRNode>& node, const ZDRVector3& degrees)
{
    ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(node), degrees * (std::numbers::pi / 180));
}

// Compares red, green and blue but not alpha. The tolerance of 1 covers halves that may be rounded
// either way, such as 0.5 * 255 = 127.5.
void expectNear(const Pixel& pixel, const Pixel& expected, const char* name, int32_t tolerance = 1)
{
    for (int i = 0; i < 3; i++)
        EXPECT_NEAR(pixel[i], expected[i], tolerance) << name << ", channel " << i;
}

// Columns and rows of red pixels; the others must be white.
struct Area {
    int64_t left, right, top, bottom;
    bool operator==(const Area&) const = default;
};

std::ostream& operator<<(std::ostream& out, const Area& area)
{
    return out << "columns " << area.left << "-" << area.right << ", rows " << area.top << "-"
               << area.bottom;
}

// Widens the area by each pixel that isn't white, then compares the number of such pixels with the
// size of the area, so a hole or a ragged border fails. For columns and rows 24 to 39 both are 16
// * 16 = 256.
Area redArea(const SceneRenderer& renderer)
{
    // An empty range that the first red pixel replaces on all sides. If there is none, the check
    // at the end compares 0 with (-999) * (-999) = 998001, so an empty picture fails.
    Area area{999, -1, 999, -1};
    int64_t count = 0;
    for (int64_t y = 0; y < renderer.height; y++) {
        for (int64_t x = 0; x < renderer.width; x++) {
            Pixel pixel = renderer.at(x, y);
            if (pixel == Pixel{255, 255, 255, 255})
                continue;
            EXPECT_EQ(pixel, (Pixel{255, 0, 0, 255})) << x << ", " << y;
            area = {std::min(area.left, x), std::max(area.right, x), std::min(area.top, y),
                std::max(area.bottom, y)};
            count++;
        }
    }
    EXPECT_EQ(count, (area.right - area.left + 1) * (area.bottom - area.top + 1));
    return area;
}

} // namespace

// Runs each TEST_P of the suite once for each profile, which the test gets from GetParam(). The
// empty first argument leaves the suite's name without a prefix.
INSTANTIATE_TEST_SUITE_P(
    , DrawingScenes, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

TEST_P(DrawingScenes, ProjectThroughTheCamera)
{
    auto scene = makeScene({makePlane(kRed)});
    SceneRenderer renderer(GetParam(), scene);
    ZDRNode* eye = ZDRSceneGetRootNode(scene)->firstChild;
    // The plane is 2 units wide and covers 16 pixels from 4 units away, so a unit is 8 pixels
    // here. Many places and colours further down rest on this.
    renderer.frame();
    EXPECT_EQ(redArea(renderer), (Area{24, 39, 24, 39}));

    moveTo(eye, {1, 0, 4});
    renderer.frame();
    EXPECT_EQ(redArea(renderer), (Area{16, 31, 24, 39}));

    moveTo(eye, {0, 0, 4});
    ZDRProjectionInfos* projection = ZDRCameraGetProjectionInfosPtr(ZDRNodeGetCamera(eye));
    ZDRProjectionInfosSetOrtho(projection, true);
    // The scale is half the height that is seen, so 4 units fill 64 pixels and the plane covers 2
    // * 16 = 32 of them.
    ZDRProjectionInfosSetOrthographicScale(projection, 2);
    renderer.frame();
    EXPECT_EQ(redArea(renderer), (Area{16, 47, 16, 47}));

    ZDRProjectionInfosSetOrtho(projection, false);
    // The height decides the size: the plane keeps its 16 pixels and only moves to the middle of
    // the wider picture, where it begins at 64 - 8 = 56.
    renderer.width = 128;
    renderer.frame();
    EXPECT_EQ(redArea(renderer), (Area{56, 71, 24, 39}));
}

TEST_P(DrawingScenes, FindAPlaceForTheDefaultCamera)
{
    auto scene = makeScene({makePlane(kRed)});
    HBRef<ZDRNode> root = ZDRSceneGetRootNode(scene);
    // Without the camera node the engine has to place one by itself. The root's offset of 100
    // shows that it goes by where the content is, not by the origin.
    ZDRNodeRemoveFromParentNode(root->firstChild);
    moveTo(root, {100, 0, 0});
    SceneRenderer renderer(GetParam(), scene);
    renderer.frame();
    Area area = redArea(renderer);
    EXPECT_GT(area.right - area.left, 30);
    EXPECT_EQ(area.left, 63 - area.right);
    EXPECT_EQ(area.top, 63 - area.bottom);

    auto options =
        HBDictionaryCreate({{kZDREngineRenderingOptionUseDefaultCamera, HBBooleanFor(false)}});
    SceneRenderer blind(GetParam(), scene, options);
    LogLines log; // nothing can be sorted
    blind.frame();
    EXPECT_EQ(ZDREngineContextGetPointOfView(blind.context), nullptr);
}

TEST_P(DrawingScenes, GoOnInAnotherGLContext)
{
    auto plane = makePlane(makeMaterial(kRed, kZDRLightingModelLambert));
    auto scene = makeScene({plane, makeLight(kZDRLightTypeDirectional)});
    SceneRenderer renderer(GetParam(), scene);
    renderer.frame();
    // Takes the profile that isn't under test. GL objects belong to the context they were made in,
    // so what the first frame made can't serve the second one.
    int32_t other = GetParam() == kHGLProfileLegacy ? kHGLProfile3_2Core : kHGLProfileLegacy;
    renderer.glContext = HGLContextCreate(HGLPixelFormatChoose(other, 24, 8, 0).get());
    ZDREngineContextSetGLContext(renderer.context, renderer.glContext);
    renderer.frame();
    EXPECT_EQ(redArea(renderer), (Area{24, 39, 24, 39}));
}

// Lights

namespace {

// A white plane that takes light, in front of the usual camera.
struct LitPlane {
    HBRef<ZDRMaterial> material = makeMaterial(grey(1), kZDRLightingModelLambert);
    HBRef<ZDRNode> plane = makePlane(material);
    HBRef<ZDRScene> scene = makeScene({plane});

    // Returns a plain pointer, which is good only while the node keeps the light and the scene
    // keeps the node.
    ZDRLight* addLight(ZDRLightType type, const ZDRColor4& color = grey(1),
        const ZDRVector3& position = {}, const ZDRVector3& degrees = {})
    {
        auto node = makeLight(type, color);
        moveTo(node, position);
        turn(node, degrees);
        add(scene, node);
        return ZDRNodeGetLight(node);
    }
    void setDiffuse(const ZDRColor4& color)
    {
        ZDREffectCommonProfileSetColor(
            ZDRMaterialGetCommonProfile(material), kZDREffectPropertyDiffuse, &color);
    }
    // Replaces the geometry alone, so plane and material stay the objects that the other methods
    // change. 8 units of 8 pixels each fill the picture.
    void enlarge()
    {
        auto large = makePlane(material, 8);
        ZDRNodeSetGeometry(plane, ZDRNodeGetGeometry(large));
    }
    void scale(const ZDRVector3& factors)
    {
        ZDRTransformsSetScale(ZDRNodeGetTransform(plane), factors);
    }
};

struct LightCase {
    const char* name;
    std::function<void(LitPlane&)> setUp;
    Pixel expected; // in the middle
};

constexpr Pixel same(int32_t value)
{
    return {value, value, value, 255};
}

// Turns the light around the x axis. The plane then gets the cosine of the angle: 1 at 0 degrees,
// 0.5 at 60, and nothing at 120, where it would be negative.
void addDirectional(LitPlane& s, double degrees)
{
    s.addLight(kZDRLightTypeDirectional, grey(1), {}, {degrees, 0, 0});
}

// Halves the colour, so a plane lit straight from the front gives 128, which is neither the white
// background (255) nor an unlit surface (0).
void addScaled(LitPlane& s, const ZDRVector3& factors)
{
    s.setDiffuse(grey(0.5f));
    addDirectional(s, 0);
    s.scale(factors);
}

// Any light in the scene turns lighting on, even a black one: that case gives 0, while the case
// with no light shows the plain colour, such as 0.25 * 255 = 64.
const LightCase kLightCases[] = {
    {"no light",
        [](auto& s) {
            s.setDiffuse({0.25f, 0.5f, 0.75f, 1});
        },
        {64, 128, 191, 255}},
    {"from the front", [](auto& s) { addDirectional(s, 0); }, same(255)},
    {"from above", [](auto& s) { addDirectional(s, 60); }, same(128)},
    {"from behind", [](auto& s) { addDirectional(s, 120); }, same(0)},
    {"attenuated",
        [](auto& s) {
            // The plane is 4 units away and the light ends at 8 with a linear falloff, so half of
            // it is left.
            ZDRLight* light = s.addLight(kZDRLightTypeOmni, grey(1), {0, 0, 4});
            ZDRLightSetFloatAttenuation(light, kZDRLightAttenuationEnd, 8);
            ZDRLightSetFloatAttenuation(light, kZDRLightAttenuationFalloffExponent, 1);
        },
        same(128)},
    {"the first eight of nine",
        [](auto& s) {
            // Eight lights give 0.8 * 255 = 204. A ninth would bring it to 230.
            for (int i = 0; i < 9; i++)
                s.addLight(kZDRLightTypeDirectional, grey(0.1f));
        },
        same(204)},
    {"a black one", [](auto& s) { s.addLight(kZDRLightTypeDirectional, grey(0)); }, same(0)},
    {"ambient ones",
        [](auto& s) {
            ZDREffectCommonProfileSetEnableLockAmbientWithDiffuse(
                ZDRMaterialGetCommonProfile(s.material), true);
            s.addLight(kZDRLightTypeAmbient, grey(0.25f));
            s.addLight(kZDRLightTypeAmbient, grey(0.25f));
        },
        same(128)},
    {"flat",
        [](auto& s) {
            // A factor of 0 leaves the node's matrix without an inverse, yet the normal must still
            // point at the light.
            addScaled(s, {2, 2, 0});
        },
        same(128)},
    {"flat, double-sided",
        [](auto& s) {
            addScaled(s, {2, 2, 0});
            ZDRMaterialSetDoubleSided(s.material, true);
        },
        same(128)},
    {"flat, from the side",
        [](auto& s) {
            addScaled(s, {2, 2, 0});
            turn(s.plane, {0, 60, 0});
        },
        same(64)},
    {"mirrored",
        [](auto& s) {
            // One negative factor reverses the order of the corners on the screen. The side that
            // faces the eye must still count as the front, or back-face culling would take the
            // plane away.
            addScaled(s, {-1, 1, 1});
        },
        same(128)},
    {"mirrored, front faces culled",
        [](auto& s) {
            addScaled(s, {-1, 1, 1});
            ZDRMaterialSetCullMode(s.material, kZDRCullModeFront);
        },
        same(255)}, // the background
    {"mirrored, double-sided",
        [](auto& s) {
            addScaled(s, {-1, 1, 1});
            // If the mirrored front were taken for the back, its normal would be turned away from
            // the light and the plane would be black.
            ZDRMaterialSetDoubleSided(s.material, true);
        },
        same(128)},
};

} // namespace

TEST_P(DrawingScenes, LightSurfaces)
{
    for (const LightCase& test : kLightCases) {
        LitPlane setting;
        test.setUp(setting);
        SceneRenderer renderer(GetParam(), setting.scene);
        renderer.frame();
        expectNear(renderer.at(32, 32), test.expected, test.name);
    }
}

TEST_P(DrawingScenes, TakeTheLightsOfAnotherScene)
{
    LitPlane bright, dark;
    addDirectional(bright, 0);
    addDirectional(dark, 60);
    SceneRenderer renderer(GetParam(), bright.scene);
    renderer.frame();
    expectNear(renderer.at(32, 32), same(255), "one scene");
    // The same engine goes over to a scene that differs only in the angle of its light, so a light
    // remembered from the first one would leave 255 here.
    ZDREngineAdaptorSetupEngineWithScene(renderer.engine, dark.scene, nullptr);
    renderer.frame();
    expectNear(renderer.at(32, 32), same(128), "the other one");
}

TEST_P(DrawingScenes, ForgetALightThatIsTakenOffBeforeItsNodeGoes)
{
    for (bool isOnlyHidden : {false, true}) {
        LitPlane setting;
        auto node = makeLight(kZDRLightTypeDirectional);
        turn(node, {120, 0, 0});
        add(setting.scene, node);
        SceneRenderer renderer(GetParam(), setting.scene);
        renderer.frame();
        expectNear(renderer.at(32, 32), same(0), "lit from behind");
        // The light goes first, so when the node is hidden or removed the engine can't learn from
        // it which light went. One that was kept would leave the plane black instead of white.
        ZDRNodeSetLight(node, nullptr);
        if (isOnlyHidden)
            ZDRNodeSetHidden(node, true);
        else
            ZDRNodeRemoveFromParentNode(node);
        renderer.frame();
        expectNear(renderer.at(32, 32), same(255), isOnlyHidden ? "hidden" : "removed");
    }
}

TEST_P(DrawingScenes, ShineSpots)
{
    LitPlane setting;
    setting.enlarge();
    setting.addLight(kZDRLightTypeSpot, grey(1), {0, 0, 4});
    SceneRenderer renderer(GetParam(), setting.scene);
    renderer.frame();
    expectNear(renderer.at(32, 32), same(254), "in the middle");
    // Column 40 is 8.5 pixels, or 1.06 units, from the axis. At a distance of 4 that is about 15
    // degrees, where the light is already fading.
    expectNear(renderer.at(40, 32), same(137), "on the way out", 2);
    // Column 45 is 13.5 pixels off, about 23 degrees, and past the cone.
    for (int x = 45; x < 64; x++)
        expectNear(renderer.at(x, 32), same(0), "outside");
}

TEST_P(DrawingScenes, ProjectThePictureOfEachSpot)
{
    LitPlane setting;
    setting.enlarge();
    const Pixel colors[] = {{255, 0, 0, 255}, {0, 255, 0, 255}};
    for (int i = 0; i < 2; i++) {
        // The lights stand at x = -2 and x = 2, 16 pixels to either side of the middle. For each
        // of them the place below the other is 45 degrees off and outside its cone, so the colours
        // don't mix there.
        ZDRLight* light = setting.addLight(kZDRLightTypeSpot, grey(1), {4.0 * i - 2, 0, 4});
        ZDRLightSetFloatAttenuation(light, kZDRLightSpotInnerAngle, 40);
        ZDREffectSlotSetImage(ZDRLightGetGobo(light, true), makePixel(colors[i]).get());
    }
    SceneRenderer renderer(GetParam(), setting.scene);
    renderer.frame();
    // Light that falls straight on the plane, below (-2, 0) and (2, 0).
    expectNear(renderer.at(16, 32), colors[0], "left", 2);
    expectNear(renderer.at(47, 32), colors[1], "right", 2);
}

// The eye looks at the reflection from below the mirror, and light comes from the front all the
// same.
TEST_P(DrawingScenes, LightBothSidesInAMirror)
{
    LitPlane setting;
    setting.setDiffuse(grey(0.5f));
    ZDRMaterialSetDoubleSided(setting.material, true);
    addDirectional(setting, 0);
    auto mirror = ZDRNodeCreate();
    // The plane's reflection in y = -1 has its middle at y = -2, which is 16 pixels below the
    // middle of the picture.
    moveTo(mirror, {0, -1, 0});
    add(setting.scene, mirror);
    SceneRenderer renderer(GetParam(), setting.scene);
    renderer.frame();
    // Only the reflection is drawn here, so the plane's own place must be white although the frame
    // before showed it there.
    renderer.draw([&] {
        renderer.context->fxContext->mirrorNode = mirror;
        ZDRQuentaEngineRenderNodeTree(
            renderer.context, nullptr, ZDRSceneGetRootNode(setting.scene));
        // Taken back at once, or whatever this context draws next would be mirrored too.
        renderer.context->fxContext->mirrorNode = nullptr;
    });
    expectNear(renderer.at(32, 47), same(128), "below the mirror");
    expectNear(renderer.at(32, 32), same(255), "where the plane itself stands");
}

TEST_P(DrawingScenes, ShowAndReportBrokenModifiers)
{
    LitPlane setting;
    auto broken =
        ZDRShaderModifierCreate("_surface.diffuse = nonsense;"_hb, kZDRShaderModifierSurface);
    ZDREntitySetShaderModifiers(setting.material, HBArrayCreate({broken.get()}).get());
    SceneRenderer renderer(GetParam(), setting.scene);
    LogLines log;
    // The failure has to be remembered: ten frames need the same program, but only one line of the
    // log may name the bad word.
    for (int i = 0; i < 10; i++)
        renderer.frame();
    EXPECT_EQ(renderer.at(32, 32), (Pixel{255, 0, 255, 255}));
    int reports = 0;
    for (const std::string& line : log.take())
        reports += line.find("nonsense") != line.npos;
    EXPECT_EQ(reports, 1);
}

// Order

namespace {

struct OrderCase {
    const char* name;
    std::function<void(const HBRef<ZDRNode>& red, const HBRef<ZDRNode>& blue, ZDRNode* group)>
        setUp;
    Pixel expected;
};

const OrderCase kOrderCases[] = {
    {"transparent",
        [](auto& red, auto& blue, auto) {
            // Blue goes first and turns white into (127.5, 127.5, 255). Half of red on top gives
            // 0.5 * 255 + 0.5 * 127.5 = 191 for the red channel.
            ZDRNodeSetAlpha(red, 0.5f);
            ZDRNodeSetAlpha(blue, 0.5f);
        },
        {191, 64, 128, 255}},
    {"transparent, the far one later",
        [](auto& red, auto& blue, auto) {
            ZDRNodeSetAlpha(red, 0.5f);
            ZDRNodeSetAlpha(blue, 0.5f);
            // The higher priority is drawn later, whatever its depth. Red has then written its own
            // depth, so blue fails the depth test behind it and only half of red over white is
            // left.
            ZDRNodeSetRenderingPriority(blue, 1);
        },
        {255, 128, 128, 255}},
    {"opaque", [](auto&, auto&, auto) {}, {255, 0, 0, 255}},
    {"hidden", [](auto&, auto&, auto group) { ZDRNodeSetHidden(group, true); }, same(255)},
};

} // namespace

TEST_P(DrawingScenes, KeepTheOrderOfDepthAndPriority)
{
    for (const OrderCase& test : kOrderCases) {
        // The order among the children must not decide anything, so each case runs both ways.
        for (bool redFirst : {true, false}) {
            auto red = makePlane(kRed), blue = makePlane(kBlue), group = ZDRNodeCreate();
            moveTo(blue, {0, 0, -1});
            ZDRNodeAddChildNode(group, redFirst ? red : blue);
            ZDRNodeAddChildNode(group, redFirst ? blue : red);
            auto scene = makeScene({group});
            test.setUp(red, blue, group);
            SceneRenderer renderer(GetParam(), scene);
            renderer.frame();
            renderer.frame(); // with the programs known
            expectNear(renderer.at(32, 32), test.expected, test.name);
        }
    }
}

// In this mode an invisible surface would still write its depth.
TEST_P(DrawingScenes, LeaveOutWhatIsBelowAnInvisibleGroup)
{
    auto red = makePlane(kRed), blue = makePlane(kBlue), group = ZDRNodeCreate();
    ZDREffectCommonProfileSetTransparencyMode(
        ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(ZDRNodeGetGeometry(red), 0)),
        kZDRTransparencyModeRGBZero);
    ZDRNodeSetAlpha(group, 0);
    ZDRNodeAddChildNode(group, red);
    moveTo(blue, {0, 0, -1});
    ZDRNodeSetAlpha(blue, 0.5f);
    // Puts blue after red, so that depth written by red would hide it. Half of blue over white
    // gives (128, 128, 255).
    ZDRNodeSetRenderingPriority(blue, 1);
    SceneRenderer renderer(GetParam(), makeScene({group, blue}));
    renderer.frame();
    expectNear(renderer.at(32, 32), {128, 128, 255, 255}, "blue before white");
}

TEST_P(DrawingScenes, ChooseLevelsOfDetailByDistance)
{
    auto plane = makePlane(kBlue);
    auto levels = HBMutableArrayCreate();
    // Each pair is a coarser level and the distance it begins at, in rising order. Below 10 the
    // plane's own geometry is used.
    const std::pair<ZDRColor4, double> coarser[] = {{kRed, 10}, {kGreen, 20}};
    for (auto [color, distance] : coarser) {
        auto other = makePlane(color);
        levels->append(
            ZDRLODCreate(ZDRNodeGetGeometry(other), kZDRLODWorldSpaceDistance, distance));
    }
    ZDRGeometrySetLOD(ZDRNodeGetGeometry(plane), levels);
    auto scene = makeScene({plane});
    SceneRenderer renderer(GetParam(), scene);
    const std::pair<double, Pixel> expected[] = {
        {5, {0, 0, 255, 255}}, {15, {255, 0, 0, 255}}, {25, {0, 255, 0, 255}}};
    for (auto [distance, color] : expected) {
        // At 25 a unit is still 32 / 25 = 1.28 pixels, so the plane reaches the middle of pixel
        // (32, 32), which is half a pixel from the centre.
        moveTo(ZDRSceneGetRootNode(scene)->firstChild, {0, 0, distance});
        renderer.frame();
        EXPECT_EQ(renderer.at(32, 32), color) << distance;
    }
}

// Passes

static int pictureCount;

// The scene goes through a group that halves its colours, and a copy shows the result.
TEST_P(DrawingScenes, RunPassesOnceAfterThoseThatFeedThem)
{
    SceneRenderer renderer(GetParam(), makeScene({makePlane(kRed)}));
    auto graph = ZDRFXRenderGraphCreate();
    auto tree = ZDRFXRenderPassCreateWithName("scene"_hb, &kZDRFXRenderPassNodeTreeCallbacks);
    auto group = ZDRFXRenderPassCreateWithName("group"_hb, nullptr);
    auto half = ZDRFXRenderPassCreateWithName("half"_hb, &kZDRFXRenderPassCopyCallbacks);
    auto copy = ZDRFXRenderPassCreateWithName("copy"_hb, &kZDRFXRenderPassCopyCallbacks);
    ZDRFXRenderPassSetInput(
        half, kZDRFXRenderPassCombineRGBParameter, kZDRFXRenderPassOperationMultFloat);
    ZDRFXRenderPassSetInput(half, kZDRFXRenderPassCombineFactor, HBNumberCreate(0.5f).get());
    HBString* const color = kZDRFramebufferColorSlot0Key;
    ZDRFXRenderPassAddSubPass(group, half);
    ZDRFXRenderPassPublishInput(half, color, group, color);
    ZDRFXRenderPassPublishOutput(half, color, group, color);
    ZDRFXRenderGraphAddConsumer(graph, copy);
    // The receiver and its input come first, then the source and its output. The links are made
    // from the end of the chain backwards, so the order of running must come from them and not
    // from the order of these calls.
    ZDRFXRenderGraphAddConnexion(graph, copy, color, group, color);
    // The scene feeds a second input here and must still be drawn just once a frame.
    ZDRFXRenderGraphAddConnexion(graph, copy, kZDRFramebufferColorSlot1Key, tree, color);
    ZDRFXRenderGraphAddConnexion(graph, group, color, tree, color);

    renderer.frame(); // which makes the usual graph
    ZDRFXContext* fxContext = renderer.context->fxContext;
    {
        // The lock covers the reset, which drops the usual graph, and its block ends before the
        // next frame is drawn.
        HGLContextLock lock(renderer.glContext);
        ZDRFXContextReset(fxContext, renderer.context);
    }
    ZDRFXContextSetRenderGraph(fxContext, graph);
    fxContext->mainPass = tree;
    pictureCount = 0;
    renderer.context->renderCallbacks.willRender = [](ZDREngineContext*, double) {
        pictureCount++;
    };
    for (int i = 1; i <= 3; i++) {
        renderer.frame();
        expectNear(renderer.at(32, 32), {128, 0, 0, 255}, "the plane");
        EXPECT_EQ(pictureCount, i);
    }
    EXPECT_EQ(HBFormat("%@", graph), R"(<ZDRFXRenderGraph>
scene 64x64
group 64x64, color-0 = color-0 of scene
    half, color-0 = color-0 of group
copy, color-0 = color-0 of group, color-1 = color-0 of scene)");
}

TEST_P(DrawingScenes, DrawLargerAndShrinkForSmoothEdges)
{
    auto options = HBDictionaryCreate({{kZDREngineRenderingOptionSubsampling, HBBooleanFor(true)}});
    SceneRenderer renderer(GetParam(), makeScene({makePlane(kRed)}), options, 4);
    renderer.background = {0, 0.5f, 1, 1};
    for (int i = 0; i < 3; i++) {
        renderer.frame();
        for (int y = 0; y < 64; y++) {
            for (int x = 0; x < 64; x++) {
                // Twice the distance from the middle of the picture, which keeps it whole: column
                // 24 gives 15 and column 23 gives 17, so the plane ends at 16. The pixels at 15
                // and 17, one on either side of the border, are left out since they may be mixed.
                int distance = std::max(std::abs(2 * x - 63), std::abs(2 * y - 63));
                if (distance > 13 && distance < 19)
                    continue; // an edge
                Pixel expected = distance < 16 ? Pixel{255, 0, 0, 255} : Pixel{0, 128, 255, 255};
                ASSERT_EQ(renderer.at(x, y), expected) << x << ", " << y;
            }
        }
    }
    // Shows that a larger picture was used at all, as the colours alone would also be right
    // without one.
    EXPECT_EQ(renderer.context->fxContext->supersamplingFactor, 2);
}

// A unit is a pixel here, and the plane begins in column 32, that far from its left edge.
TEST_P(DrawingScenes, SmoothEdgesWithManyMovedFrames)
{
    auto plane = makePlane(makeMaterial(grey(1)), 16);
    auto scene = makeScene({plane});
    ZDRProjectionInfos* projection =
        ZDRCameraGetProjectionInfosPtr(ZDRNodeGetCamera(ZDRSceneGetRootNode(scene)->firstChild));
    ZDRProjectionInfosSetOrtho(projection, true);
    ZDRProjectionInfosSetOrthographicScale(projection, 32);
    SceneRenderer renderer(GetParam(), scene);
    renderer.background = {0, 0, 0, 1};
    // The offset in sixteenths of a pixel, then the value of one frame and that of all the moved
    // frames together. One frame only asks whether the pixel's middle, at 8 sixteenths, is
    // covered: 5 gives 255 and 9 gives 0.
    const std::tuple<double, int, int> cases[] = {
        {1, 255, 227}, {5, 255, 176}, {9, 0, 120}, {13, 0, 63}};
    for (auto [sixteenths, plain, smooth] : cases) {
        moveTo(plane, {8 + sixteenths / 16, 0, 0});
        renderer.frame();
        EXPECT_EQ(renderer.at(32, 32)[0], plain) << sixteenths;
        ZDRFXSetEnableJittering(renderer.context, true);
        // Starts the average anew. Otherwise frames from before the plane moved could be part of
        // it.
        ZDRFXJitteringReset(renderer.context);
        for (int i = 0; i < ZDRFXJitteringGetTotalIterations(); i++)
            renderer.frame();
        EXPECT_NEAR(renderer.at(32, 32)[0], smooth, 1) << sixteenths;
        ZDRFXSetEnableJittering(renderer.context, false);
    }
}

TEST_P(DrawingScenes, DrawOpaqueElementsWithTheMaterialOfAPass)
{
    auto opaque = makePlane(kRed), transparent = makePlane(kBlue);
    moveTo(opaque, {-1, 0, 0});
    moveTo(transparent, {1, 0, 0});
    ZDRNodeSetAlpha(transparent, 0.5f);
    auto scene = makeScene({opaque, transparent});
    SceneRenderer renderer(GetParam(), scene);
    renderer.frame();
    auto pass = ZDRFXRenderPassCreate();
    // The material of the pass takes the place of red on the opaque plane. The transparent one
    // keeps its own and shows half of blue over white.
    ZDRFXRenderPassSetInput(pass, kZDRFXRenderPassMaterialKey, makeMaterial(kGreen).get());
    for (int i = 0; i < 2; i++) {
        renderer.draw([&] {
            ZDRQuentaEngineRenderNodeTree(renderer.context, pass, ZDRSceneGetRootNode(scene));
        });
        expectNear(renderer.at(24, 32), {0, 255, 0, 255}, "opaque");
        expectNear(renderer.at(40, 32), {128, 128, 255, 255}, "transparent");
    }
}

// Programs of applications

TEST_P(DrawingScenes, DrawWithAProgramOfTheApplication)
{
    auto program = ZDRFXGLSLProgramCreateWithSources(
        "attribute vec4 a_position; uniform mat4 u_modelViewProjectionTransform;"
        "void main() { gl_Position = u_modelViewProjectionTransform * a_position; }"_hb,
        "uniform vec4 tint; void main() { gl_FragColor = tint; }"_hb);
    ZDRFXGLSLProgramSetUniformIndex(program, "u_modelViewProjectionTransform"_hb, 6);
    // The application gives `tint` the colour of the node's name.
    ZDRFXProgramDelegateCallbacks callbacks;
    callbacks.bindValueForSymbol = [](ZDREngineContext*, HBString* symbol, uint32_t,
                                       int32_t location, ZDRNode* node, HBObject*) {
        if (symbol->text() != "tint")
            return false;
        // Both nodes share one material and program, so the uniform must be set for each node and
        // not once for the program.
        bool isRed = ZDRNodeGetName(node)->text() == "red";
        glUniform4f(location, isRed ? 1 : 0, isRed ? 0 : 1, 0, 1);
        return true;
    };
    auto owner = HBStringCreate("owner");
    ZDRFXProgramSetDelegate(program, ZDRFXProgramDelegateCreate(owner, callbacks).get());
    auto material = ZDRMaterialCreate();
    ZDRFXGLSLProfileSetupSinglePassEffectWithProgram(
        static_cast<ZDRFXGLSLProfile*>(
            ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, true)),
        program);
    auto red = makePlane(material), green = makePlane(material);
    ZDRNodeSetName(red, "red"_hb);
    ZDRNodeSetName(green, "green"_hb);
    moveTo(red, {-1, 0, 0});
    moveTo(green, {1, 0, 0});
    // The blue plane has another program, so the engine may have to come back to the
    // application's. It covers columns 24 to 39 and overlaps both neighbours, which is why the
    // checks look at 20 and 44.
    SceneRenderer renderer(GetParam(), makeScene({red, makePlane(kBlue), green}));
    renderer.frame();
    EXPECT_EQ(renderer.at(20, 32), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(renderer.at(44, 32), (Pixel{0, 255, 0, 255}));
}

TEST_P(DrawingScenes, OutlineNodesAndStopEarlyForDebugging)
{
    auto options =
        HBDictionaryCreate({{kZDREngineRenderingOptionShowBoundingBoxes, HBBooleanFor(true)}});
    SceneRenderer renderer(GetParam(), makeScene({makePlane(kRed)}), options);
    auto countOfLines = [&] {
        int count = 0;
        for (int i = 0; i < 64 * 64; i++)
            count += renderer.at(i % 64, i / 64) == Pixel{255, 255, 229, 255};
        return count;
    };
    renderer.frame();
    EXPECT_EQ(countOfLines(), 0); // it is switched on later only
    ZDREngineContextSetRenderingOptionForKey(
        renderer.context, kZDREngineRenderingOptionShowBoundingBoxes, HBBooleanFor(true));
    renderer.frame();
    EXPECT_NEAR(countOfLines(), 64, 4); // around 16 x 16 pixels
    // With a limit of 1 the plane isn't drawn yet and the middle stays white, so green is 255.
    // With 2 the plane is there and red, so green is 0.
    for (auto [most, expected] : {std::pair(1u, 255), std::pair(2u, 0)}) {
        // Cleared before each limited frame, so that both limits count from the same start.
        ZDRRendererContextResetStats(renderer.context->rendererContext);
        ZDREngineContextSetMaxDrawingCommand(renderer.context, most);
        renderer.frame();
        EXPECT_EQ(renderer.at(32, 32)[1], expected);
    }
}

// A screen in the scene

namespace {

// Shows what another camera of the scene sees. Drawn whenever the screen's material is.
struct Monitor {
    HBRef<ZDRFXRenderPass> pass = ZDRFXRenderPassCreate();
    HBRef<ZDRNode> root;
    HBRef<ZDRFramebuffer> framebuffer;
    int count = 0;

    HBRef<ZDRTexture> draw(ZDREngineContext* context)
    {
        count++;
        ZDRRendererContext* renderer = context->rendererContext;
        // Made at the first drawing, when a renderer context is at hand, and kept for the later
        // ones. The test has to delete it.
        if (!framebuffer) {
            framebuffer = ZDRFramebufferCreateWithSize({32, 32});
            ZDRRendererContextSetupFramebuffer(renderer, framebuffer);
        }
        // This happens in the middle of the main picture, so binding and unbinding must stay a
        // pair for the drawing to go on where it was.
        ZDRRendererContextBindFramebuffer(renderer, framebuffer);
        ZDRQuentaEngineRenderNodeTree(context, pass, root);
        ZDRRendererContextUnbindFramebuffer(renderer);
        return ZDRFramebufferGetTextureWithSlot(framebuffer, kZDRFramebufferColorSlot0Key);
    }
};

// The callbacks capture nothing, so they find their monitor here. It must be set before the first
// frame and outlive the last one.
Monitor* monitor;

HBRef<ZDRTextureProxy> copyTextureProxy(ZDRRendererContext*, ZDRTextureSampler*, HBObject*)
{
    auto proxy = ZDRTextureProxyCreate();
    proxy->callbacks.getTexture = [](ZDREngineContext* context, HBObject*, ZDRTextureSampler*) {
        return monitor->draw(context);
    };
    return proxy;
}

} // namespace

// The other camera looks to the side; the light on the screen must not turn with it.
TEST_P(DrawingScenes, ShowAnotherViewOnAScreen)
{
    LitPlane screen;
    // At 60 degrees the screen shows its red picture at half strength, 128. A light left in the
    // space of the other camera would give another value.
    addDirectional(screen, 60);
    Monitor shown;
    monitor = &shown;
    auto proxy = ZDRImageProxyCreate();
    ZDRImageProxySetCallbacks(proxy, {.copyTextureProxy = copyTextureProxy});
    ZDREffectCommonProfileSetImageProxy(
        ZDRMaterialGetCommonProfile(screen.material), kZDREffectPropertyDiffuse, proxy);

    auto other = makeCamera();
    moveTo(other, {100, 0, 0});
    // A turn by 90 degrees makes the camera look along -x, from 100 to the plane at 96, which is
    // turned the same way and so faces it.
    turn(other, {0, 90, 0});
    ZDRFXRenderPassSetInput(shown.pass, kZDRFXRenderPassPointOfView, other);
    shown.root = makePlane(makeMaterial(kRed), 20);
    moveTo(shown.root, {96, 0, 0});
    turn(shown.root, {0, 90, 0});
    add(screen.scene, other);
    add(screen.scene, shown.root);
    // Shows that the main camera is in force again for what is drawn besides the screen. It covers
    // columns 8 to 23.
    auto beside = makePlane(kGreen);
    moveTo(beside, {-2, 0, 0});
    add(screen.scene, beside);

    SceneRenderer renderer(GetParam(), screen.scene);
    for (int i = 1; i <= 3; i++) {
        renderer.frame();
        EXPECT_EQ(shown.count, i);
        expectNear(renderer.at(32, 32), {128, 0, 0, 255}, "the screen");
        expectNear(renderer.at(16, 32), {0, 255, 0, 255}, "beside it");
    }
    // GL objects can only be deleted while their context is current.
    HGLContextLock lock(renderer.glContext);
    ZDRRendererContextDeleteFramebuffer(renderer.context->rendererContext, shown.framebuffer);
}

// Backgrounds

static HBRef<ZDRImage> makePicture(int width, int height, const std::vector<uint8_t>& pixels)
{
    // Goes through an encoded PNG with 3 bytes a pixel, top row first, so the decoder has its part
    // in the test.
    auto file = encodePicture("png", width, height, 3, pixels);
    return ZDRImageCreateWithData(HBDataCreate(file.data(), int64_t(file.size())).get());
}

TEST_P(DrawingScenes, FillTheViewportWithAPictureUpright)
{
    auto scene = makeScene({});
    ZDREffectSlot* background = ZDRSceneGetBackgroundMap(scene, true);
    ZDREffectSlotSetImage(
        background, makePicture(2, 2, {255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 0}).get());
    // Without mixing between neighbours each corner keeps the pure colour of one pixel.
    ZDREffectSlotSetTextureSampler(background, ZDRTextureSamplerNearest());
    SceneRenderer renderer(GetParam(), scene);
    renderer.frame();
    EXPECT_EQ(renderer.at(0, 0), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(renderer.at(63, 0), (Pixel{0, 255, 0, 255}));
    EXPECT_EQ(renderer.at(0, 63), (Pixel{0, 0, 255, 255}));
    EXPECT_EQ(renderer.at(63, 63), (Pixel{255, 255, 0, 255}));
}

TEST_P(DrawingScenes, SurroundTheEyeWithACube)
{
    auto scene = makeScene({});
    // To the right, left, top, bottom, back and front.
    const Pixel colors[] = {{255, 0, 0, 255}, {0, 255, 0, 255}, {0, 0, 255, 255},
        {255, 255, 0, 255}, {255, 0, 255, 255}, {0, 255, 255, 255}};
    auto cube = ZDRImageCreateWithType(kZDRImageTypeCube);
    HBString* const faces[] = {kZDRImageSubImage1, kZDRImageSubImage2, kZDRImageSubImage3,
        kZDRImageSubImage4, kZDRImageSubImage5, kZDRImageSubImage6};
    for (int i = 0; i < 6; i++)
        ZDRImageSetAttribute(cube, faces[i], makePixel(colors[i]).get());
    ZDREffectSlotSetImage(ZDRSceneGetBackgroundMap(scene, true), cube);
    SceneRenderer renderer(GetParam(), scene);
    HBRef<ZDRNode> eye = ZDRSceneGetRootNode(scene)->firstChild;
    // Each view is a rotation in degrees and the index of the side it must show. A turn by -90
    // around y looks to the right, at side 0.
    const std::pair<ZDRVector3, int> views[] = {{{0, -90, 0}, 0}, {{0, 90, 0}, 1}, {{90, 0, 0}, 2},
        {{-90, 0, 0}, 3}, {{0, 180, 0}, 4}, {{0, 0, 0}, 5}};
    // The cube goes along with the eye, so a place far away must show the same sides.
    for (const ZDRVector3& place : {ZDRVector3{0, 0, 4}, ZDRVector3{-300, 20, 1000}}) {
        moveTo(eye, place);
        for (auto [angles, color] : views) {
            turn(eye, angles);
            renderer.frame();
            EXPECT_EQ(renderer.at(32, 32), colors[color]) << color;
        }
    }
}

// What picking finds at a place is what is seen there

namespace {

// Planes, boxes and ready-made shapes, turned, scaled and mirrored, some of them below others.
class Heap {
public:
    // Gives the same heap for the same seed only as long as the calls of random keep their number
    // and order: an added pick() changes what a known seed stands for. The C++ standard doesn't
    // fix how the distribution in real() works, so another library may build another heap.
    explicit Heap(uint32_t seed)
        : random(seed)
    {
        std::vector<HBRef<ZDRNode>> nodes;
        for (int i = 0; i < 60; i++) {
            auto node = makeNode();
            ZDRNode* parent = ZDRSceneGetRootNode(scene);
            // The first node goes below the root, which also keeps pick() from a count of 0, a
            // division by zero. Later ones have an even chance of an earlier node as parent.
            // Scales multiply down the tree, so the limit on depth bounds them.
            if (i && pick(2)) {
                ZDRNode* other = nodes[pick(nodes.size())];
                parent = ZDRNodeGetDepth(other) < 5 ? other : parent;
            }
            ZDRNodeAddChildNode(parent, node);
            nodes.push_back(node);
        }
        ZDRNode* eye = ZDRSceneGetRootNode(scene)->firstChild;
        moveTo(eye, {0, 0, 12});
        if (pick(2)) {
            ZDRProjectionInfos* projection = ZDRCameraGetProjectionInfosPtr(ZDRNodeGetCamera(eye));
            ZDRProjectionInfosSetOrtho(projection, true);
            ZDRProjectionInfosSetOrthographicScale(projection, 8);
        }
    }

    // Initialized before random, which is declared further down, so making it must not draw random
    // numbers.
    HBRef<ZDRScene> scene = makeScene({});

private:
    size_t pick(size_t count) { return random() % count; }
    double real(double from, double to)
    {
        return std::uniform_real_distribution<double>(from, to)(random);
    }

    HBRef<ZDRMesh> makeBody()
    {
        if (pick(2))
            return makeQuad();
        std::vector<float> corners;
        for (int corner = 0; corner < 8; corner++) {
            // Bit 0 of the corner's number decides x, bit 1 y and bit 2 z, so corner 5 is (1, -1,
            // 1).
            for (int axis = 0; axis < 3; axis++)
                corners.push_back(corner >> axis & 1 ? 1.0f : -1.0f);
        }
        // Each element holds two opposite sides, in turn those across x, y and z. The corners run
        // counter-clockwise seen from outside, which tells front from back when faces are culled.
        return makeMesh({makeSource(kZDRMeshSemanticVertex, 3, corners)},
            {makeElement(kZDRMeshElementTriangles, {1, 3, 7, 1, 7, 5, 0, 4, 6, 0, 6, 2}),
                makeElement(kZDRMeshElementTriangles, {2, 6, 7, 2, 7, 3, 0, 1, 5, 0, 5, 4}),
                makeElement(kZDRMeshElementTriangles, {4, 5, 7, 4, 7, 6, 0, 2, 3, 0, 3, 1})});
    }

    HBRef<ZDRGeometry> makeGeometry()
    {
        static const ZDRParametricGeometryCallBacks* const kinds[] = {&kZDRPlaneCallBacks,
            &kZDRBoxCallBacks, &kZDRPyramidCallBacks, &kZDRSphereCallBacks, &kZDRCylinderCallBacks,
            &kZDRConeCallBacks, &kZDRTubeCallBacks, &kZDRCapsuleCallBacks, &kZDRTorusCallBacks};
        if (pick(2)) {
            auto shape = ZDRParametricGeometryCreate(nullptr, *kinds[pick(std::size(kinds))]);
            // Leaves only the materials that makeNode appends, so colorOf finds the colours chosen
            // there.
            ZDRGeometryRemoveAllMaterialsAndBindInfo(shape);
            return shape;
        }
        auto geometry = ZDRGeometryCreate();
        ZDRGeometrySetMesh(geometry, makeBody().get());
        return geometry;
    }

    HBRef<ZDRNode> makeNode()
    {
        auto geometry = makeGeometry();
        // One to three materials, whatever the number of elements. Where there are fewer, drawing
        // and colorOf must agree on the material an element gets.
        for (size_t count = 1 + pick(3); count; count--) {
            auto material = makeMaterial(
                {float(pick(256)) / 255, float(pick(256)) / 255, float(pick(256)) / 255, 1});
            ZDRMaterialSetDoubleSided(material, !pick(4));
            ZDRMaterialSetCullMode(material, pick(4) ? kZDRCullModeBack : kZDRCullModeFront);
            ZDRGeometryAppendMaterial(geometry, material);
        }
        auto node = ZDRNodeCreate();
        ZDRNodeSetGeometry(node, geometry);
        moveTo(node, {real(-4, 4), real(-4, 4), real(-4, 4)});
        turn(node, {real(0, 360), real(0, 360), real(0, 360)});
        // About half of the factors are negative. An odd number of them mirrors the node and
        // reverses its corners on the screen.
        auto factor = [this] { return pick(2) ? real(0.5, 1.5) : real(-1.5, -0.5); };
        double x = factor(), y = factor();
        ZDRTransformsSetScale(ZDRNodeGetTransform(node), {x, y, factor()});
        return node;
    }

    std::mt19937 random;
};

using Hit = std::pair<const ZDRNode*, int64_t>; // a node and an element of its mesh

} // namespace

// Nearest first.
static std::vector<Hit> pickAllAt(const HBRef<ZDRScene>& scene, double x, double y)
{
    // The place is in pixels of a 64 by 64 view, with y counted from the bottom.
    auto results = ZDRSceneCreateHitTestResultsAtPoint(
        scene, ZDRSceneGetRootNode(scene)->firstChild, nullptr, x, y, 64, 64);
    std::vector<Hit> hits;
    for (ZDRHitTestResult* result : HBEach<ZDRHitTestResult>(results))
        hits.emplace_back(result->node, result->geometryIndex);
    return hits;
}

static Hit pickAt(const HBRef<ZDRScene>& scene, double x, double y)
{
    auto hits = pickAllAt(scene, x, y);
    // Where nothing is hit the node is null, which colorOf turns into the white of the background.
    return hits.empty() ? Hit() : hits[0];
}

static Pixel colorOf(const Hit& hit)
{
    if (!hit.first)
        return same(255);
    const ZDRColor4* color = ZDREffectCommonProfileGetColor(
        ZDRMaterialGetCommonProfile(
            ZDRGeometryGetMaterialAtIndex(ZDRNodeGetGeometry(hit.first), hit.second)),
        kZDREffectPropertyDiffuse);
    return {int32_t(std::lround(color->r * 255)), int32_t(std::lround(color->g * 255)),
        int32_t(std::lround(color->b * 255)), 255};
}

// GL moves corners by parts of a pixel, and something thin may just miss the middle of one. What
// lies behind counts, too: where a round thing turns away, that moves its depth by far.
static bool isAtAnEdge(const HBRef<ZDRScene>& scene, double x, double y)
{
    auto hits = pickAllAt(scene, x, y);
    // Tries 41 places along each axis, up to 0.02 pixels to either side. The bound lies half a
    // step past the last one, so rounding in the sum can't drop it. A change anywhere in the list
    // counts, not only one of the nearest hit.
    for (double offset = -0.02; offset < 0.0205; offset += 0.001) {
        if (pickAllAt(scene, x + offset, y) != hits || pickAllAt(scene, x, y + offset) != hits)
            return true;
    }
    return false;
}

TEST_P(DrawingScenes, ShowWhatPickingFinds)
{
    static constexpr uint32_t kOutlineBehind = 3157579714; // of a round thing, in a pixel's middle
    for (int i = 0; i < 5; i++) {
        // The first round repeats a known heap and the other four are new in each run. The trace
        // prints the seed, from which a failing heap can be built again.
        uint32_t seed = i ? std::random_device()() : kOutlineBehind;
        SCOPED_TRACE(seed);
        Heap heap(seed);
        SceneRenderer renderer(GetParam(), heap.scene);
        renderer.frame();
        std::vector<Hit> hits;
        for (int y = 0; y < 64; y++) {
            // Asks at the middles of the pixels, row by row from the top as in the picture.
            // Picking counts from the bottom, so row 0 asks at 63.5.
            for (int x = 0; x < 64; x++)
                hits.push_back(pickAt(heap.scene, x + 0.5, 63.5 - y));
        }
        int compared = 0;
        for (int y = 1; y < 63; y++) {
            for (int x = 1; x < 63; x++) {
                bool isInside = true;
                // k runs over a square of 3 by 3 pixels: 0 is up and left, 4 the pixel itself, 8
                // down and right. All nine must hit the same element of the same node, or all of
                // them nothing.
                for (int k = 0; k < 9; k++)
                    isInside &= hits[(y + k / 3 - 1) * 64 + x + k % 3 - 1] == hits[y * 64 + x];
                if (!isInside)
                    continue;
                compared++;
                Pixel expected = colorOf(hits[y * 64 + x]), pixel = renderer.at(x, y);
                // The search for an edge takes up to 83 picks, so it runs only for pixels that
                // differ.
                if (pixel != expected && !isAtAnEdge(heap.scene, x + 0.5, 63.5 - y))
                    expectNear(pixel, expected, HBFormat("%d, %d", x, y).c_str());
            }
        }
        // At most 62 * 62 = 3844 pixels can be compared. With too few of them a pass would say
        // little.
        EXPECT_GT(compared, 1000);
    }
}
