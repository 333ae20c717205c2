/*
 * Supplies small scenes of plain red planes and the means to measure what a renderer made of them.
 * A test builds a scene, draws it with a renderer from the fixture and reduces the snapshot to the
 * rectangle of its red pixels, which can be compared and printed. The fixture's parameter decides
 * whose GL context does the drawing, and renderers made within one test share that context if one
 * is given.
 */
#pragma once

#include "ZandorKit/Vorlane.h"

#include "GLPicture.h"
#include "SceneRenderer.h"

#include <algorithm>

inline constexpr ZDRColor4 kRed{1, 0, 0, 1}, kBlue{0, 0, 1, 1};

inline HBRef<VORNode> plane(const ZDRColor4& color, const ZDRVector3& scale)
{
    auto node = VORNode::nodeWithNodeRef(makePlane(color).get());
    node->setScale(scale);
    return node;
}

// A scale of 0 selects perspective instead, with a field of 90 degrees: from z = 5 it shows 5
// units above and below the centre at z = 0.
inline HBRef<VORNode> makeEye(double orthographicScale)
{
    auto camera = VORCamera::camera();
    camera->setUsesOrthographicProjection(orthographicScale > 0);
    camera->setOrthographicScale(orthographicScale);
    camera->setYFov(90);
    auto eye = VORNode::node();
    eye->setCamera(camera);
    eye->setPosition({0, 0, 5});
    return eye;
}

// A red plane that fills the upper half.
inline HBRef<VORScene> half()
{
    auto scene = VORScene::scene();
    auto node = plane(kRed, {1, 0.5, 1});
    node->setPosition({0, 0.5, 0});
    scene->rootNode()->addChildNode(node);
    scene->rootNode()->addChildNode(makeEye(1));
    return scene;
}

inline uint32_t pixelAt(const HBRef<HGImage>& picture, int64_t x, int64_t y)
{
    uint32_t pixel;
    std::memcpy(&pixel, picture->bytes() + y * picture->layout.bytesPerRow + x * 4, 4);
    return pixel;
}

// Read as a little-endian number, the bytes 00 00 FF FF (blue, green, red, alpha) give 0xFFFF0000.
inline constexpr uint32_t kRedPixel = 0xFFFF0000, kNoPixel = 0;

struct Rectangle {
    int64_t left, top, right, bottom; // of the red pixels, with the last ones
    bool operator==(const Rectangle&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const Rectangle& r)
    {
        return out << r.left << " " << r.top << " " << r.right << " " << r.bottom;
    }
};

// All other pixels must be transparent.
inline Rectangle redPart(const HBRef<HGImage>& picture)
{
    // The start values lose against the first pixel found, whatever its place.
    Rectangle found{INT32_MAX, INT32_MAX, -1, -1};
    int64_t count = 0;
    for (int64_t y = 0; y < picture->layout.height; y++) {
        for (int64_t x = 0; x < picture->layout.width; x++) {
            if (pixelAt(picture, x, y) == kNoPixel)
                continue;
            EXPECT_EQ(pixelAt(picture, x, y), kRedPixel);
            found = {std::min(found.left, x), std::min(found.top, y), std::max(found.right, x),
                std::max(found.bottom, y)};
            count++;
        }
    }
    // Equal only if the rectangle has no holes: a filled upper half of 64 by 64 gives 64 * 32 =
    // 2048. An empty picture fails too, since the start values give 2147483647 squared, which
    // still fits into int64_t, against a count of 0.
    EXPECT_EQ(count, (found.right - found.left + 1) * (found.bottom - found.top + 1));
    return found;
}

// Each test with the renderer's own GL context and with a core one of the program.
class RendererTest : public testing::TestWithParam<bool> {
protected:
    HBRef<HGLContext> given = GetParam()
        ? HGLContextCreate(HGLPixelFormatChoose(kHGLProfile3_2Core, 24, 0, 0).get())
        : nullptr;

    HBRef<VORRenderer> makeRenderer(const HBRef<VORScene>& scene, int64_t samples = 0)
    {
        auto options =
            HBDictionaryCreate({{VORRendererOffscreenSampleCount, HBNumberCreate(samples).get()}});
        auto renderer = VORRenderer::offscreenRendererWithSize({64, 64}, given, options);
        renderer->setScene(scene);
        return renderer;
    }
};
inline std::string nameOfContext(const testing::TestParamInfo<bool>& info)
{
    return info.param ? "InACoreContext" : "InTheirOwnContext";
}
