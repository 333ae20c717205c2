/*
 * Measures how well edges are smoothed, on a white square before a black wall. A unit of the scene
 * is one pixel, so the square fills columns and rows 32 to 95 exactly until it is turned or moved.
 * Jittered pictures of the same scene serve as the reference, and distance gives the mean error
 * against them. The first test makes a new renderer for each picture; the other two reuse one to
 * look for leftovers.
 */
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"

#include "GLProfiles.h"
#include "ZandorKit/Vorlane.h"

#include <cmath>

// A white square of 64 pixels in a black picture of 128.
class SMAA : public testing::TestWithParam<int32_t> {
protected:
    SMAA()
    {
        auto material = VORMaterial::materialWithColor(HGColorCreate(1, 1, 1));
        material->setLightingModelName(VORLightingModelConstant);
        square->geometry()->setFirstMaterial(material);
        auto wall = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(200, 200));
        wall->geometry()->setFirstMaterial(VORMaterial::materialWithColor(HGColorCreate(0, 0, 0)));
        wall->geometry()->firstMaterial()->setLightingModelName(VORLightingModelConstant);
        wall->setPosition({0, 0, -1});
        auto eye = VORNode::node();
        eye->setCamera(VORCamera::camera());
        eye->camera()->setUsesOrthographicProjection(true);
        eye->camera()->setOrthographicScale(64);
        eye->setPosition({0, 0, 5});
        for (auto& node : {square, wall, eye})
            scene->rootNode()->addChildNode(node);
    }
    // The switch is global and would otherwise reach the tests that follow, also when an assertion
    // ends a test early.
    ~SMAA() { ZDRSMAADisableTemporal = 0; }

    HBRef<VORRenderer> makeRenderer(bool hasSMAA = true)
    {
        auto context = HGLContextCreate(HGLPixelFormatChoose(GetParam(), 24, 0, 0).get());
        auto renderer = VORRenderer::offscreenRendererWithSize(
            {128, 128}, context, HBDictionaryCreate({{"SMAA"_hb, HBBooleanFor(hasSMAA)}}));
        renderer->setScene(scene);
        return renderer;
    }
    static HBRef<HGImage> draw(const HBRef<VORRenderer>& renderer, bool isRefined = false)
    {
        // Set for each picture, so that a refined one doesn't leave the next one jittered.
        renderer->setJitteringEnabled(isRefined);
        return renderer->copySnapshotWithSize({128, 128});
    }
    static int redAt(const HBRef<HGImage>& picture, int64_t x, int64_t y)
    {
        // Blue comes first in memory, so red is the third byte of a pixel.
        return picture->bytes()[y * picture->layout.bytesPerRow + 4 * x + 2];
    }
    // Over all pixels that the refined picture shows between black and white.
    static double distance(const HBRef<HGImage>& picture, const HBRef<HGImage>& refined)
    {
        double sum = 0, count = 0;
        for (int64_t i = 0; i < 128 * 128; i++) {
            int expected = redAt(refined, i % 128, i / 128);
            if (expected == 0 || expected == 255)
                continue;
            sum += std::abs(redAt(picture, i % 128, i / 128) - expected);
            count++;
        }
        // Without a single grey pixel in the refined picture this would be 0 / 0, so the square
        // has to stand at a slant.
        return sum / count;
    }

    HBRef<VORScene> scene = VORScene::scene();
    HBRef<VORNode> square = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(64, 64));
};
INSTANTIATE_TEST_SUITE_P(
    ZDR, SMAA, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

TEST_P(SMAA, ComesNearToRefinedPictures)
{
    static constexpr struct {
        double angle, most, mostWithoutTheFrameBefore;
    } kCases[] = {{0.1, 11, 14}, {0.2, 11, 14}, {0.35, 13, 17}, {0.6, 13, 18}};
    for (auto [angle, most, mostWithoutTheFrameBefore] : kCases) {
        square->setRotation({0, 0, 1, angle});
        auto refined = draw(makeRenderer(false), true);
        // Unsmoothed edges must be far off, or the bounds below would say little.
        EXPECT_GT(distance(draw(makeRenderer(false)), refined), 40);
        ZDRSMAADisableTemporal = 0;
        EXPECT_LE(distance(draw(makeRenderer()), refined), most) << angle;
        ZDRSMAADisableTemporal = 1;
        EXPECT_LE(distance(draw(makeRenderer()), refined), mostWithoutTheFrameBefore) << angle;
    }
}

TEST_P(SMAA, LeavesNoTraceOfThePictureBefore)
{
    auto renderer = makeRenderer();
    auto first = draw(renderer);
    for (int64_t i = 0; i < 128 * 128; i++) {
        int64_t x = i % 128, y = i / 128;
        bool isInside = x >= 32 && x < 96 && y >= 32 && y < 96;
        bool isAtTheEdge = isInside && (x == 32 || x == 95 || y == 32 || y == 95);
        bool isBesideIt = !isInside && x >= 31 && x < 97 && y >= 31 && y < 97;
        // Pixels on either side of the edge may be off by 45, so at least 210 inside and at most
        // 45 outside. The others must match exactly.
        ASSERT_NEAR(redAt(first, x, y), isInside ? 255 : 0, isAtTheEdge || isBesideIt ? 45 : 0)
            << x << " " << y;
    }
    // Otherwise the move could be animated, and the next picture show the square on its way.
    VORTransaction::setDisableActions(true);
    square->setPosition({16, 0, 0});
    auto moved = draw(renderer);
    // The square now covers columns 48 to 111. Column 40 was white before, so a blend with the
    // last picture would show here.
    for (int64_t y = 0; y < 128; y++)
        ASSERT_EQ(redAt(moved, 40, y), 0) << y;
}

TEST_P(SMAA, LeavesRefinedPicturesAlone)
{
    square->setRotation({0, 0, 1, 0.3});
    auto renderer = makeRenderer();
    auto first = draw(renderer, true);
    // A plain picture in between must not change what refining arrives at.
    draw(renderer);
    auto third = draw(renderer, true);
    for (int64_t i = 0; i < 128 * 128; i++)
        ASSERT_NEAR(redAt(first, i % 128, i / 128), redAt(third, i % 128, i / 128), 2) << i;
}
