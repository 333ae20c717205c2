/*
 * Checks the panel of statistics that a renderer draws over its picture: how numbers are
 * shortened, where the panel stands, what it counts and where its buttons are. The fixture makes
 * an offscreen renderer of 320 by 200 pixels for either GL profile and reads the log layer out of
 * the renderer's reserved part. Tests switch the statistics on, draw, and then look at the pixels
 * or at the numbers of that layer, which belong to the frame just drawn.
 */
#include "ZandorKit/context/VORRendererLogLayer.h"

#include "GLPicture.h"
#include "GLProfiles.h"
#include "Host/Graphics/HGBitmap.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorKit/context/VORRendererInternal.h"
#include "ZandorRuntime/Controllers/CharacterFixtures.h"

TEST(VORStringForCount, TakesUnits)
{
    // Three significant digits, in steps of 1000: 1234 becomes 1.23K. 999'500 is still counted in
    // K, but 999.5 rounds up to four digits and so turns into 1e+03K.
    const std::pair<uint64_t, const char*> counts[] = {{0, "0"}, {999, "999"}, {1000, "1K"},
        {1234, "1.23K"}, {999'500, "1e+03K"}, {1'000'000, "1M"}, {4'294'967'295, "4.29G"}};
    for (auto [count, text] : counts)
        EXPECT_STREQ(VORStringForCount(count)->utf8(), text);
    // Steps of 1024, but the next unit begins one short of it: 1023 / 1024 gives 0.999KB, and 1023
    // * 1024 bytes give 0.999MB. Zero has no unit.
    const std::pair<uint64_t, const char*> sizes[] = {{0, "0"}, {1022, "1022B"}, {1023, "0.999KB"},
        {1024, "1KB"}, {1536, "1.5KB"}, {1'047'552, "0.999MB"}, {4'294'967'295, "4GB"}};
    for (auto [size, text] : sizes)
        EXPECT_STREQ(VORStringForMemSize(size)->utf8(), text);
}

class Statistics : public testing::TestWithParam<int32_t> {
protected:
    static HBRef<VORScene> makeSpheres(int count)
    {
        auto scene = VORScene::scene();
        auto sphere = VORSphere::sphereWithRadius(0.2);
        sphere->firstMaterial()->setTransparency(0.5); // never drawn together
        for (int i = 0; i < count; i++) {
            auto node = VORNode::nodeWithGeometry(sphere);
            // Twenty to a row, 0.3 apart. The integer division comes first, so sphere 299 stands
            // in column 19 and row 14, at {2.7, 2.2}.
            node->setPosition({i % 20 * 0.3 - 3, i / 20 * 0.3 - 2, 0});
            scene->rootNode()->addChildNode(node);
        }
        auto eye = VORNode::node();
        eye->setCamera(VORCamera::camera());
        eye->setPosition({0, 0, 8});
        scene->rootNode()->addChildNode(eye);
        return scene;
    }
    HBRef<VORRenderer> makeRenderer(int sphereCount)
    {
        auto context = HGLContextCreate(HGLPixelFormatChoose(GetParam(), 24, 8, 0).get());
        auto renderer = VORRenderer::offscreenRendererWithSize({320, 200}, context);
        renderer->setScene(makeSpheres(sphereCount));
        return renderer;
    }
    static HBRef<VORRendererLogLayer> logOf(const HBRef<VORRenderer>& renderer)
    {
        return VORRendererReserved::of(renderer).read(&VORRendererReserved::logLayer);
    }
    static HBRef<HGImage> draw(const HBRef<VORRenderer>& renderer)
    {
        return renderer->copySnapshotWithSize({320, 200});
    }
    // From the lower left corner.
    static void expectPixel(
        const HBRef<HGImage>& picture, int64_t x, int64_t y, std::array<int, 3> color)
    {
        // Rows are stored from the top and colours as blue, green, red, so both indices run
        // backwards.
        const uint8_t* pixel = picture->bytes() + (199 - y) * picture->layout.bytesPerRow + x * 4;
        for (int i = 0; i < 3; i++)
            EXPECT_NEAR(pixel[2 - i], color[i], 1) << x << " " << y << " " << i;
    }
};
INSTANTIATE_TEST_SUITE_P(
    , Statistics, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

TEST_P(Statistics, StandAtTheLowerEdge)
{
    auto renderer = makeRenderer(10);
    auto plain = draw(renderer);
    renderer->setShowsStatistics(true);
    draw(renderer);
    auto log = logOf(renderer);
    ZDRRendererContextStats stats{};
    stats.frameCount = 2;
    stats.frmAvgTime = 1 / 30.0;
    stats.waitDisplayLinkTime = 1 / 60.0;
    // Puts the made-up numbers in before each try and draws again if the frame has replaced them,
    // so that the picture returned shows known values.
    auto drawStats = [&] {
        HBRef<HGImage> picture;
        do { // once a second real ones take their place
            log->setStats(stats);
            picture = draw(renderer);
        } while (log->stats().frmAvgTime != stats.frmAvgTime);
        return picture;
    };
    auto collapsed = drawStats();
    expectPixel(collapsed, 60, 10, {255, 252, 0});
    expectPixel(collapsed, 60, 5, {0, 128, 255});
    // The collapsed panel may touch the lowest 18 rows and nothing above them.
    for (int64_t row = 0; row < 200 - 18; row++)
        ASSERT_EQ(std::memcmp(plain->bytes() + row * plain->layout.bytesPerRow,
                      collapsed->bytes() + row * plain->layout.bytesPerRow, 320 * 4),
            0)
            << row;

    // Expanding moves the same two colours up by 85 pixels, from 10 and 5 to 95 and 90.
    renderer->setStatisticsLevel(2);
    auto expanded = drawStats();
    expectPixel(expanded, 60, 95, {255, 252, 0});
    expectPixel(expanded, 60, 90, {0, 128, 255});
    renderer->setShowsStatistics(false);
    auto without = draw(renderer);
    EXPECT_EQ(std::memcmp(without->bytes(), plain->bytes(), 320 * 200 * 4), 0);
}

TEST_P(Statistics, CountFromWhenTheyAreSwitchedOn)
{
    auto renderer = makeRenderer(300);
    for (int i = 0; i < 70; i++)
        draw(renderer);
    // Taken before the switch, so that the time counted for the one frame cannot exceed what has
    // passed since. The 70 earlier frames must not be in the count, and each of the 300
    // transparent spheres is a draw call of its own.
    double start = HBClockNow();
    renderer->setStatisticsLevel(2);
    draw(renderer);
    auto stats = logOf(renderer)->stats();
    EXPECT_EQ(stats.frameCount, 1u);
    EXPECT_EQ(stats.drawCount, 300u);
    EXPECT_GT(stats.cpuTime, 0);
    EXPECT_LE(stats.cpuTime, HBClockNow() - start);
}

TEST_P(Statistics, CountTheVerticesOfCharactersBentByTheProcessor)
{
    for (bool isSoftware : {false, true}) {
        Character strip = makeStrip();
        ZDRSkinnerSetForcesSoftwareRendering(strip.skinner, isSoftware);
        auto renderer = makeRenderer(0);
        renderer->setScene(
            VORScene::sceneWithSceneRef(makeScene({strip.node, strip.skeleton}).get()));
        // The first upload of the mesh happens here, before the statistics are on. What is counted
        // later comes from bending the strip again, which uploads vertices when the processor does
        // it.
        draw(renderer);
        renderer->setShowsStatistics(true);
        moveTo(strip.joints[1], {0, 0.5, 0});
        draw(renderer);
        EXPECT_EQ(logOf(renderer)->stats().vboUploaded > 0, isSoftware);
    }
}

TEST(VORRendererLogLayer, HasButtonsThatSlideWithIt)
{
    auto log = HBCreate<VORRendererLogLayer>();
    log->setLogLevel(1);
    EXPECT_EQ(log->buttonAtPoint({10, 9}), VORRendererLogButton::Expand);
    EXPECT_EQ(log->buttonAtPoint({30, 9}), VORRendererLogButton::Options);
    EXPECT_EQ(log->buttonAtPoint({50, 9}), VORRendererLogButton::None);
    // Points are divided by the scale: {60, 18} is {30, 9} of the unscaled panel.
    log->setScale(2);
    EXPECT_EQ(log->buttonAtPoint({60, 18}), VORRendererLogButton::Options);
    // {60, 188} is {30, 94} unscaled, which is the old height of 9 moved up by the 85 pixels of
    // the expanded panel.
    log->setLogLevel(2);
    EXPECT_EQ(log->buttonAtPoint({60, 188}), VORRendererLogButton::Options);
}
