/*
 * Draws a small scene under a spot that casts shadows and checks colours along the middle row, or
 * compares whole pictures. The fixture puts ground, cover and lamp into the scene; a test changes
 * what it needs, draws and looks. A unit is 16 pixels at first, so the cover fills columns 24 to
 * 40 and its shadow 16 to 48, ends excluded. Later draws keep the renderer of the first one, so
 * tests set its size, background or context only after they have drawn once.
 */
#include "GLPicture.h"
#include "LogLines.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/FX/passes/EffectPictures.h"
#include "ZandorRuntime/FX/ZDRShaderModifier.h"
#include "ZandorRuntime/Primitives/ZDRTextGeometry.h"

#include <algorithm>
#include <epoxy/gl.h>

// A white plane of side 8 at z = 0 and a red one of side 1 at z = 2, under a spot at z = 4. From
// similar triangles the red one covers a square of side 2. The picture shows one of side 4.
class SpotShadows : public EffectPictures {
protected:
    SpotShadows()
    {
        ZDRProjectionInfosSetOrthographicScale(projection, 2);
        moveTo(eye, {0, 0, 5});
        for (auto& node : {ground, cover, lamp})
            ZDRNodeAddChildNode(root, node);
        moveTo(cover, {0, 0, 2});
    }

    // Closer to its planes the shadow is stronger: with these its strength is full.
    static HBRef<ZDRNode> makeLamp(double zNear = 1, double zFar = 5)
    {
        auto node = makeLight(kZDRLightTypeSpot, {0, 0, 0, 1});
        ZDRLight* light = ZDRNodeGetLight(node);
        ZDRLightSetCastShadow(light, true);
        ZDRLightSetShadowSoftenFactor(light, 0);
        // Depth is zFar / (zFar - zNear) * (1 - zNear / distance). With planes 1 and 5 the ground
        // at distance 4 gets 0.94 and the cover at 2 gets 0.63, a gap that gives about 12 times
        // the strength at which the shadow is full.
        ZDRLightSetZNear(light, zNear);
        ZDRLightSetZFar(light, zFar);
        for (auto angle : {kZDRLightSpotInnerAngle, kZDRLightSpotOuterAngle})
            ZDRLightSetFloatAttenuation(light, angle, 90);
        moveTo(node, {0, 0, 4});
        return node;
    }

    // Columns of the middle row that all have one colour, from one to before the next.
    struct Strip {
        int32_t first, end;
        Pixel color;
    };
    void expectStrips(std::initializer_list<Strip> strips) const
    {
        auto isNear = [](int32_t a, int32_t b) { return std::abs(a - b) <= 1; };
        for (auto& [first, end, color] : strips) {
            // Walks on while each channel is within one of the colour, and never past end, so a
            // failure names the first column that is wrong.
            int32_t column = first;
            while (column < end
                && std::ranges::equal(renderer->at(column, renderer->height / 2), color, isNear))
                column++;
            EXPECT_EQ(column, end)
                << testing::PrintToString(renderer->at(column, renderer->height / 2));
        }
    }
    void expectShadow(bool isThere)
    {
        Pixel shade = isThere ? kGrey : kWhite;
        expectStrips(
            {{0, 16, kWhite}, {16, 24, shade}, {24, 40, kRed}, {40, 48, shade}, {48, 64, kWhite}});
    }

    static constexpr Pixel kWhite{255, 255, 255, 255}, kGrey{128, 128, 128, 255},
        kRed{255, 0, 0, 255};
    ZDRNode* const root = ZDRSceneGetRootNode(scene);
    HBRef<ZDRNode> ground = makePlane(makeMaterial({1, 1, 1, 1}), 8);
    HBRef<ZDRNode> cover = makePlane(makeMaterial({1, 0, 0, 1}), 1);
    HBRef<ZDRNode> lamp = makeLamp();
    // Declared after lamp, since members are made in this order. It is a bare pointer and doesn't
    // keep the light alive.
    ZDRLight* const light = ZDRNodeGetLight(lamp);
};

INSTANTIATE_TEST_SUITE_P(ZDR, SpotShadows,
    testing::Combine(testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), testing::Values(0, 4)),
    nameOfEffectPictures);

TEST_P(SpotShadows, EndWhereLightPassesTheCover)
{
    draw();
    expectShadow(true);
    // A light and its planes, as large as a parent makes them.
    auto parent = ZDRNodeCreate();
    ZDRNodeAddChildNode(root, parent);
    ZDRTransformsSetScale(ZDRNodeGetTransform(parent), {0.1, 0.1, 0.1});
    ZDRNodeAddChildNode(parent, lamp);
    // Under a scale of 0.1 this is 4 again, and the planes at 10 and 50 are at 1 and 5, so the
    // picture must stay the same.
    moveTo(lamp, {0, 0, 40});
    ZDRLightSetZNear(light, 10);
    ZDRLightSetZFar(light, 50);
    draw();
    expectShadow(true);
    ZDREngineContextSetAutoAdjustZRange(renderer->context, true);
    draw();
    expectShadow(true);
}

// With samples, a quarter of column 24 is ground in the shade, and three quarters of column 40.
TEST_P(SpotShadows, ReachTheSmoothEdgesOfThings)
{
    bool isSmooth = std::get<1>(GetParam());
    // A quarter of a pixel to the right, which moves the shadow by half a pixel.
    moveTo(cover, {1 / 64.0, 0, 2});
    draw();
    // Column 24 is a quarter grey and three quarters red: (128 + 3 * 255) / 4 = 223 for red and
    // 128 / 4 = 32 for green. Without samples its centre, 24.5, decides; that is past the edge at
    // 24.25, so it is all red.
    expectStrips({{18, 24, kGrey}, {24, 25, isSmooth ? Pixel{223, 32, 32, 255} : kRed},
        {25, 40, kRed}, {40, 41, isSmooth ? Pixel{160, 96, 96, 255} : kGrey}, {41, 48, kGrey}});
}

TEST_P(SpotShadows, AreTheSameFarFromTheOrigin)
{
    for (auto& node : {ground, cover, lamp, eye}) {
        ZDRVector3 place;
        ZDRTransformsGetPosition(ZDRNodeGetTransform(node), &place);
        // Floats near five million are half a unit apart, which is eight pixels here. Places have
        // to be taken relative to each other before they lose their precision.
        moveTo(node, place + ZDRVector3{5e6, 3e6, 5e5});
    }
    draw();
    expectShadow(true);
}

TEST_P(SpotShadows, HaveTheirPlaceInLargerPictures)
{
    draw(kZDREngineRenderingOptionSubsampling);
    expectShadow(true);
}

TEST_P(SpotShadows, FollowTheShapeOfThePicture)
{
    draw();
    // The view stays 4 units high, so a unit is still 16 pixels and only the middle moves, from
    // column 32 to 64.
    renderer->width = 128;
    draw();
    expectStrips(
        {{0, 48, kWhite}, {48, 56, kGrey}, {56, 72, kRed}, {72, 80, kGrey}, {80, 128, kWhite}});
}

TEST_P(SpotShadows, FollowModifiersOfTheShape)
{
    auto modifier =
        ZDRShaderModifierCreate("_geometry.position.xy *= .5;"_hb, kZDRShaderModifierGeometry);
    // The modifier has to work in the light's map as well as in the picture: the cover shrinks to
    // 8 columns and its shadow to 16.
    ZDREntitySetShaderModifiers(cover->geometry, HBArrayCreate({modifier}).get());
    draw();
    expectStrips(
        {{0, 24, kWhite}, {24, 28, kGrey}, {28, 36, kRed}, {36, 40, kGrey}, {40, 64, kWhite}});
}

TEST_P(SpotShadows, LeaveHolesInPictures)
{
    // The left half is clear and the right half red, so only the right half may be seen and cast a
    // shadow.
    static constexpr uint8_t kPixels[] = {0, 0, 0, 0, 255, 0, 0, 255};
    auto image = ZDRImageCreateWithHGImage(HGImageCreate({2, 1, 8}, kPixels, sizeof kPixels).get());
    ZDREffectCommonProfile* profile =
        ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(cover->geometry, 0));
    ZDREffectCommonProfileSetImage(profile, kZDREffectPropertyDiffuse, image);
    // Linear sampling would mix the two pixels around column 32 and leave no sharp end to test.
    ZDREffectCommonProfileSetTextureSampler(
        profile, kZDREffectPropertyDiffuse, ZDRTextureSamplerNearest());
    draw();
    expectStrips({{0, 32, kWhite}, {32, 40, kRed}, {40, 48, kGrey}, {48, 64, kWhite}});
}

TEST_P(SpotShadows, OfTwoLightsDarkenTwice)
{
    auto other = makeLamp();
    // From x = 1 the cover's edges at -0.5 and 0.5 fall on -2 and 0, which are columns 0 and 32.
    // Between 16 and 24 both shadows show, and 128 is halved to 64.
    moveTo(other, {1, 0, 4});
    ZDRNodeAddChildNode(root, other);
    draw();
    expectStrips({{0, 16, kGrey}, {16, 24, {64, 64, 64, 255}}, {24, 40, kRed}, {40, 48, kGrey},
        {48, 64, kWhite}});
}

TEST_P(SpotShadows, HaveTheirColor)
{
    ZDRLightSetShadowColor(light, {0, 0, 1, 1});
    draw();
    expectStrips({{0, 16, kWhite}, {16, 24, {0, 0, 255, 255}}, {24, 40, kRed},
        {40, 48, {0, 0, 255, 255}}, {48, 64, kWhite}});
}

TEST_P(SpotShadows, HaveASoftEdge)
{
    ZDRLightSetShadowSoftenFactor(light, 3);
    draw();
    for (int column = 10; column < 22; column++)
        EXPECT_GE(renderer->at(column, 32)[0], renderer->at(column + 1, 32)[0]) << column;
    // 191 is about halfway from white to grey: the soft edge must stay centred where the hard one
    // was.
    EXPECT_GT(renderer->at(15, 32)[0], 191);
    EXPECT_LT(renderer->at(16, 32)[0], 191);
}

// The camera stands between the letters and the wall. Their strokes are half as wide as the soft
// edge: what has shade without one must have some with it, too.
TEST_P(SpotShadows, OfThinLettersHaveNoHoles)
{
    auto text = ZDRTextGeometryCreate();
    ZDRTextGeometrySetString(text, "Wire mesh"_hb);
    ZDRTextGeometrySetFont(text, HTFontCreate("DejaVu Sans"_hb, 0.36).get());
    ZDRNodeSetGeometry(cover, text);
    moveTo(cover, {-0.95, 0, 2});
    moveTo(eye, {0, 0, 1});
    draw();
    renderer->width = renderer->height = 256;
    renderer->frame();
    auto hard = renderer->picture;
    ZDRLightSetShadowSoftenFactor(light, 3);
    renderer->frame();
    int shaded = 0, holes = 0;
    for (int64_t y = 0; y < hard->layout.height; y++) {
        for (int64_t x = 0; x < hard->layout.width; x++) {
            bool isShaded = hard->bytes()[y * hard->layout.bytesPerRow + 4 * x] < 255;
            shaded += isShaded;
            holes += isShaded && renderer->at(x, y)[0] == 255;
        }
    }
    // Without any shade there could be no holes either, and the test would pass for nothing.
    EXPECT_GT(shaded, 1000);
    EXPECT_EQ(holes, 0);
}

// On both sides of a cover. The first one's shadow falls on a picture that is still large.
TEST_P(SpotShadows, OfEqualLightsAreEquallySoftInLargerPictures)
{
    auto other = makeLamp();
    ZDRNodeAddChildNode(root, other);
    // The lamps mirror each other about the middle, so column 10 must look like column 53.
    for (auto& [node, x] : {std::pair(lamp, 0.5), {other, -0.5}}) {
        moveTo(node, {x, 0, 4});
        ZDRLightSetShadowSoftenFactor(ZDRNodeGetLight(node), 3);
    }
    draw();
    auto plain = std::move(renderer);
    draw(kZDREngineRenderingOptionSubsampling);
    for (int64_t column = 0; column < 64; column++) {
        int32_t shade = renderer->at(column, 32)[1];
        EXPECT_NEAR(shade, renderer->at(63 - column, 32)[1], 1) << column;
        EXPECT_NEAR(shade, plain->at(column, 32)[1], 1) << column;
    }
}

// By the depths d and m of ground and cover: min(1, 100 / e^d (d - m)) of the shadow's alpha. That
// the camera's planes are fitted to the scene makes no difference.
TEST_P(SpotShadows, AreDarkerBetweenClosePlanes)
{
    moveTo(lamp, {0, 0, 10});
    moveTo(cover, {0, 0, 1});
    draw();
    for (bool fitsCamera : {false, true}) {
        ZDREngineContextSetAutoAdjustZRange(renderer->context, fitsCamera);
        // The ground is 10 from the lamp and the cover 9. Planes 1 and 100 give depths 0.909 and
        // 0.898, hence 40.3 * 0.0112 = 0.45 of the alpha of one half, and 255 * (1 - 0.226) = 197.
        // Planes 8 and 11 reach full strength, which is 128.
        for (auto [zNear, zFar, shade] : {std::tuple{1, 100, 197}, {8, 11, 128}}) {
            ZDRLightSetZNear(light, zNear);
            ZDRLightSetZFar(light, zFar);
            draw();
            // The shadow ends 0.5 * 10 / 9 = 0.56 units from the middle, at 23.1, so a single
            // column of it shows beside the cover.
            expectStrips({{23, 24, {shade, shade, shade, 255}}});
        }
    }
}

TEST_P(SpotShadows, ComeAndGoWithTheirLights)
{
    auto expect = [this](bool isThere) {
        draw();
        expectShadow(isThere);
    };
    expect(true);
    ZDRNodeRemoveFromParentNode(lamp);
    expect(false);
    ZDRNodeAddChildNode(root, lamp);
    expect(true);
    {
        LogLines lines;
        ZDRLightSetType(light, kZDRLightTypeOmni);
        expect(false);
        // Drawn a second time because the message must not be repeated with each frame.
        expect(false);
        EXPECT_EQ(lines.take().size(), 1u);
    }
    ZDRLightSetType(light, kZDRLightTypeSpot);
    expect(true);
    ZDRLightSetCastShadow(light, false);
    expect(false);
    ZDRLightSetCastShadow(light, true);
    expect(true);
    // Holds the light while it belongs to no node, so that it can be put back.
    HBRef<ZDRLight> kept = light;
    ZDRNodeSetLight(lamp, nullptr);
    expect(false);
    ZDRNodeSetLight(lamp, kept);
    expect(true);
    ZDRNodeSetHidden(lamp, true);
    expect(false);
    ZDRNodeSetHidden(lamp, false);
    expect(true);
}

// It has drawn over the scene without depths.
TEST_P(SpotShadows, StayWhateverTheProgramSwitchesOff)
{
    draw();
    ZDREngineContextGetRenderCallbacks(renderer->context)->didRender = [](auto, double) {
        // With the mask off even glClear leaves depths as they are, so whatever is drawn after
        // this callback has to set both states itself.
        glDisable(GL_DEPTH_TEST);
        glDepthMask(false);
    };
    draw();
    expectShadow(true);
}

TEST_P(SpotShadows, NeedSomethingToFallOn)
{
    draw();
    ZDRNodeRemoveFromParentNode(ground);
    // The light now reaches far behind the cover, yet pixels where nothing was drawn must keep the
    // background's zero alpha.
    ZDRLightSetZFar(light, 1000);
    renderer->background = {0, 0, 0, 0};
    draw();
    expectStrips({{0, 24, {0, 0, 0, 0}}, {24, 40, kRed}, {40, 64, {0, 0, 0, 0}}});
}

// Behind the camera something covers the lower half of a pale column, which glows.
TEST_P(SpotShadows, DarkenBeforeThingsGlow)
{
    ZDRProjectionInfosSetOrthographicScale(projection, 32);
    moveTo(eye, {0, 0, 20});
    ZDRNodeRemoveFromParentNode(ground);
    auto column = makePlane(makeMaterial({0.9f, 0.9f, 0.9f, 1}), 1);
    ZDRTransformsSetScale(ZDRNodeGetTransform(column), {8, 64, 1});
    ZDRNodeAddChildNode(root, column);
    ZDRTransformsSetScale(ZDRNodeGetTransform(cover), {200, 100, 1});
    moveTo(cover, {0, -50, 50});
    moveTo(lamp, {0, 0, 100});
    ZDRLightSetZNear(light, 40);
    ZDRLightSetZFar(light, 110);
    ZDRLightSetShadowColor(light, {0, 0, 0, 1});
    draw(kZDREngineRenderingOptionPostProcessGlow);
    // A unit is one pixel here and the pale column ends at 36, so these pixels show glow alone.
    // Row 48 is beside the shaded half: were the shade laid on after the glow, light would be left
    // there.
    for (auto [x, glow] : {std::pair(36, 102), {37, 82}, {38, 61}}) {
        EXPECT_NEAR(renderer->at(x, 16)[0], glow, 2);
        EXPECT_EQ(renderer->at(x, 48)[0], 0);
    }
}

TEST_P(SpotShadows, HideBehindTheirCoversFromTheLight)
{
    ZDRProjectionInfosSetOrtho(projection, false);
    // Light and eye now share their rays, so the shadow is hidden behind the cover and its colour
    // can't matter.
    ZDRNodeSetLight(eye, light);
    ZDRNodeRemoveFromParentNode(lamp);
    draw();
    auto shaded = renderer->picture;
    ZDRLightSetShadowColor(light, {0, 0, 0, 0});
    draw();
    expectPicture(shaded, renderer->picture, "shadow-of-the-eye", 0);
}

// However flat the light falls, and however coarse its map is.
TEST_P(SpotShadows, AreNotCastByASurfaceOnItself)
{
    ZDRNodeRemoveFromParentNode(cover);
    auto drawWith = [this](const ZDRColor4& color, bool refines) {
        ZDRLightSetShadowColor(light, color);
        // The calls below need the renderer's context, which the first draw provides.
        draw();
        ZDRFXSetEnableJittering(renderer->context, refines);
        ZDRFXJitteringReset(renderer->context);
        for (int i = 0; i < 8; i++)
            draw();
        return renderer->picture;
    };
    // Tilted by up to 1.3 radians, about 74 degrees, where one texel of the map spans a long
    // stretch of the surface and depths differ most within it.
    for (ZDRVector3 angles : {ZDRVector3{0.6, 0, 0}, {0, 1.3, 0}, {-1, 0.9, 0}}) {
        ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(ground), angles);
        for (float radius : {0.f, 3.f}) {
            ZDRLightSetShadowSoftenFactor(light, radius);
            for (bool refines : {false, true}) {
                auto shaded = drawWith({0, 0, 0, 1}, refines);
                expectPicture(shaded, drawWith({0, 0, 0, 0}, refines), "shadow-on-itself", 0);
            }
        }
    }
}

TEST_P(SpotShadows, StayTheSameAfterARefinedPicture)
{
    ZDRLightSetShadowSoftenFactor(light, 3);
    draw();
    auto plain = renderer->picture;
    // Four refined pictures, then four plain ones, the last of which must match the one drawn
    // before refining.
    for (bool refines : {true, false}) {
        ZDRFXSetEnableJittering(renderer->context, refines);
        ZDRFXJitteringReset(renderer->context);
        for (int i = 0; i < 4; i++)
            draw();
    }
    expectPicture(renderer->picture, plain, "shadow-after-refined", 0);
}
