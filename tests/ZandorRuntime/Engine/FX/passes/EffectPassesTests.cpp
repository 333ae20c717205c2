/*
 * Compares glow, motion blur, focal blur and ambient occlusion with numbers worked out for simple
 * scenes. Columns of one colour are placed before the camera, the frame is drawn and reds of the
 * middle row are compared from a given column on. The first draw makes the renderer and is the one
 * that heeds an option, so later changes go through the context, the camera or the nodes.
 */
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"

#include "Host/Base/HBRandom.h"
#include "LogLines.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/FX/passes/EffectPictures.h"

#include <cmath>

INSTANTIATE_TEST_SUITE_P(ZDR, EffectPictures,
    testing::Combine(testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), testing::Values(0, 4)),
    nameOfEffectPictures);

TEST_P(EffectPictures, GlowBesideWhatIsNearlyWhite)
{
    addColumns(28, 36, {0.9f, 0.9f, 0.9f, 1});
    addColumns(0, 4, {0.79f, 1, 1, 1});
    // One channel is enough to stop the glow: red is 0.79 on the left and blue 0.7 on the right.
    // The columns next to both stay 0, while 0.9 in all three channels glows.
    addColumns(60, 64, {1, 1, 0.7f, 1});
    draw(kZDREngineRenderingOptionPostProcessGlow);
    expectRow(19, {2, 5, 10, 17, 28, 43, 61, 82, 102}, 2);
    expectRow(36, {102, 82, 61, 43, 28, 17, 10, 5, 2}, 2);
    expectRow(3, {201, 0});
    expectRow(59, {0, 255});
}

TEST_P(EffectPictures, GlowWithoutADarkRimBeforeATransparentBackground)
{
    addColumns(4, 24, {0.5f, 0.5f, 0.5f, 1});
    addColumns(40, 60);
    draw();
    renderer->background = {};
    // The renderer exists by now, so an option given to draw() would be ignored. It is set in the
    // context instead, and the passes are invalidated so that they are made again with it.
    ZDREngineContextSetRenderingOptionForKey(
        renderer->context, kZDREngineRenderingOptionPostProcessGlow, kHBTrue);
    ZDRFXInvalidatePasses(renderer->context);
    draw();
    EXPECT_EQ(renderer->at(23, 32), (Pixel{128, 128, 128, 255}));
    // The first column beside the grey. It has to stay fully transparent, as any alpha without
    // colour would be seen as a dark rim.
    EXPECT_EQ(renderer->at(24, 32), (Pixel{0, 0, 0, 0}));
    EXPECT_NEAR(renderer->at(39, 32)[3], 114, 2);
}

// Steps that work on a quarter of the size have a pixel at least.
TEST_P(EffectPictures, ReachTheSmallestPictures)
{
    ZDRCameraSetFocalDistance(camera, 2);
    ZDRCameraSetAperture(camera, 1);
    ZDRCameraSetFocalBlurRadius(camera, 8);
    // One even grey fills the picture, so blurring it at any size has to give the same grey.
    addColumns(-1000, 1000, {0.5f, 0.5f, 0.5f, 1});
    LogLines log;
    draw(kZDREngineRenderingOptionPostProcessGlow);
    // A quarter of 1, 2 or 3 is 0 in whole numbers, and a framebuffer can't have that size.
    for (auto [width, height] : {std::pair(1, 1), {3, 2}, {7, 1}}) {
        renderer->width = width;
        renderer->height = height;
        draw();
        EXPECT_EQ(renderer->at(width - 1, height - 1), (Pixel{128, 128, 128, 255})) << width;
    }
    EXPECT_EQ(log.take().size(), 0u);
}

TEST_P(EffectPictures, LeaveTrailsUntilTheyHaveFaded)
{
    auto plane = addColumns(8, 24);
    draw(kZDREngineRenderingOptionPostProcessMotionBlur);
    expectRow(7, {0, 255});
    // From columns 8 to 24 the plane goes to columns 40 to 56.
    moveTo(plane, {16, 0, -20});
    renderer->context->sceneHasChanged = true;
    int frameCount = 0;
    // Each frame keeps 0.7 of the last picture: 255 * 0.7 = 179, then 125, 87 and 61. The new
    // place gains what the old one loses.
    for (int32_t old : {179, 125, 87, 61}) {
        draw();
        frameCount++;
        expectRow(16, {old}, 2);
        expectRow(48, {255 - old}, 2);
    }
    // While the trail fades, the engine asks for another frame. Infinity means that none is due,
    // and by then 255 * 0.7^19 = 0.3 is left.
    for (; ZDREngineContextGetNextFrameTime(renderer->context) < INFINITY; frameCount++)
        draw();
    EXPECT_EQ(frameCount, 19);
    expectRow(16, {0}, 2);
    expectRow(48, {255}, 2);
}

// By the circles of confusion, which are 20 / depth - 1 here.
TEST_P(EffectPictures, BlurWhatIsOutOfFocus)
{
    ZDRProjectionInfosSetOrtho(projection, false);
    ZDRProjectionInfosSetYFov(projection, 60);
    ZDRCameraSetFocalDistance(camera, 20);
    ZDRCameraSetFocalSize(camera, 20);
    ZDRCameraSetAperture(camera, 2 / 3.0f);
    ZDRCameraSetFocalBlurRadius(camera, 16);
    auto black = addColumns(-1000, 32, {0, 0, 0, 1}), white = addColumns(32, 1000);
    // The x values are the centres addColumns gave the planes, so only the depth changes. The edge
    // is at x = 0 and stays between columns 31 and 32 in perspective as well.
    auto drawAt = [&](double depth) {
        moveTo(black, {-516, 0, -depth});
        moveTo(white, {484, 0, -depth});
        draw();
    };
    drawAt(20);
    expectRow(30, {0, 0, 255, 255});
    // 20 / 15 - 1 is 1/3 and 20 / 30 - 1 is -1/3: as much blur before the focus as behind it.
    // Depths of 12 and 60 give 2/3 and -2/3.
    for (double depth : {15, 30}) {
        drawAt(depth);
        expectRow(29, {0, 30, 90, 165, 225, 255}, 2);
    }
    for (double depth : {12, 60}) {
        drawAt(depth);
        expectRow(26, {8, 24, 40, 56, 80, 112, 144, 176, 200, 216, 231, 247}, 2);
    }
    drawAt(10);
    expectRow(31, {124, 131}, 2);
    expectRow(16, {40}, 2);

    ZDRProjectionInfosSetOrtho(projection, true);
    drawAt(20);
    expectRow(30, {0, 0, 255, 255});
    // Without perspective the blur goes by the distance from the focus, so 10 and 30, both 10 away
    // from it, look alike.
    drawAt(10);
    auto near = renderer->picture;
    drawAt(30);
    for (int64_t x = 0; x < 64; x++)
        EXPECT_NEAR(near->bytes()[4 * x], renderer->picture->bytes()[4 * x], 1) << x;
}

// A white wall at depth 20 with a strip before its left half. The test follows the same places
// around each pixel with plane geometry.
TEST_P(EffectPictures, DarkenTheFootOfThings)
{
    addColumns(-1000, 1000);
    auto strip = addColumns(30, 32, {1, 1, 1, 1}, 19);
    for (bool isOrthographic : {false, true}) {
        ZDRProjectionInfosSetOrtho(projection, isOrthographic);
        ZDRProjectionInfosSetOrthographicScale(projection, 3.2);
        // The angle that shows 20 * 0.16 = 3.2 units above the middle at the depth of the wall, as
        // the orthographic scale does. So 10 pixels are a unit in both rounds.
        ZDRProjectionInfosSetYFov(projection, 2 * std::atan(0.16) * 180 / M_PI);
        draw(kZDREngineRenderingOptionEnableSSAO);
        for (int column = 32; column < 38; column++) {
            double x = (column + 0.5 - 32) / 10, light = 0;
            // Begins with the same seed for each column, as each pixel uses the same 32 offsets.
            // Three numbers are taken for each, so the unused one for the height must be drawn
            // too.
            HBRandom random(0);
            auto next = [&random] { return random.next() / 2147483647.0 - 0.5; };
            for (int i = 0; i < 32; i++) {
                double sampleX = x + next();
                next(); // up or down
                double depth = 20 - next();
                // Where the line from the eye to the sample passes the depth of the strip, which
                // covers x from -2 to 0.
                double ray = isOrthographic ? sampleX : sampleX / depth * 19;
                double seen = ray > -2 && ray < 0 ? 19 : 20;
                // A sample at depth 19.8 behind the strip gives 0.35 * 0.8 = 0.28 and a light of 1
                // / 1.078 = 0.93. One before the surface that is seen gives 1.
                double behind = 0.35 * std::max(depth - seen, 0.0);
                light += 1 / (1 + behind * behind) / 32;
            }
            expectRow(column, {int32_t(std::lround(255 * light))}, 2);
        }
    }
}
