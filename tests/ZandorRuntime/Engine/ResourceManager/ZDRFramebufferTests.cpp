/*
 * Tests a framebuffer that owns several buffers and moves on to the next with each swap. The
 * fixture gives its three buffers the names 10 to 12 and a colour texture each; the tests then
 * swap and compare names and textures. No GL context is made here, the names are plain numbers.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"

#include "LogLines.h"

#include <gtest/gtest.h>

namespace {

struct FramebufferRing : testing::Test {
    FramebufferRing()
    {
        ZDRFramebufferAddRenderTarget(ring, kZDRFramebufferColorSlot0Key,
            ZDRRenderTargetCreate(kZDRRenderBufferTypeColor, 0, true).get());
        setUp();
    }
    ~FramebufferRing() { ZDRFramebufferCleanup(ring); }

    // Validating ends the work on one buffer, and the next round fills another. After the third
    // the first is current again, which the tests start from.
    void setUp()
    {
        for (uint32_t i = 0; i < 3; i++) {
            ZDRFramebufferSetFBO(ring, 10 + i);
            EXPECT_TRUE(ZDRFramebufferAddTexture(ring, textures[i], kZDRFramebufferColorSlot0Key));
            ZDRFramebufferBufferValidateBuffer(ring);
        }
    }

    HBRef<ZDRTexture> textures[3] = {ZDRTextureCreate(), ZDRTextureCreate(), ZDRTextureCreate()};
    HBRef<ZDRFramebuffer> ring = ZDRFramebufferCreateWithBufferCount(3);
};

} // namespace

TEST_F(FramebufferRing, ReadsWhatEarlierFramesDrew)
{
    // One row a frame, with a swap after each. Reading stays one buffer behind drawing: after the
    // first swap slot 0 is still read, though name 11 is current. Five frames back means slot 0 in
    // each row, as there have been three swaps at most.
    struct {
        int slot, previous1, previous5;
    } expected[] = {{0, 0, 0}, {0, 0, 0}, {1, 1, 0}, {2, 2, 0}};
    auto key = kZDRFramebufferColorSlot0Key;
    for (auto [slot, previous1, previous5] : expected) {
        EXPECT_EQ(ZDRFramebufferGetTextureWithSlot(ring, key), textures[slot]);
        EXPECT_EQ(ZDRFramebufferGetPreviousTextureWithSlot(ring, key, 1), textures[previous1]);
        EXPECT_EQ(ZDRFramebufferGetPreviousTextureWithSlot(ring, key, 5), textures[previous5]);
        ZDRFramebufferSwap(ring);
    }
}

TEST_F(FramebufferRing, StartsAnewAfterACleanup)
{
    ZDRFramebufferSwap(ring);
    EXPECT_EQ(ZDRFramebufferGetFBO(ring), 11u);
    ZDRFramebufferCleanup(ring);
    EXPECT_EQ(ZDRFramebufferGetFBO(ring), 0u);
    // The cleanup made room, so the same three textures can be added again.
    setUp();
    EXPECT_EQ(ZDRFramebufferGetFBO(ring), 10u);

    LogLines log;
    // All three buffers have a texture for this key by now, so a fourth is refused with one line
    // in the log.
    EXPECT_FALSE(ZDRFramebufferAddTexture(ring, textures[0], kZDRFramebufferColorSlot0Key));
    auto lines = log.take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_NE(lines[0].find("reach maximum texture count"), std::string::npos);
}

TEST(ZDRFramebuffer, AnswersNullWhereThereIsNoTexture)
{
    // With 0 buffers there is nothing to go round in; with 2 there are buffers, but no textures in
    // them. Three swaps go past the end of both.
    for (uint32_t buffers : {0u, 2u}) {
        auto framebuffer = ZDRFramebufferCreateWithBufferCount(buffers);
        for (int i = 0; i < 3; i++) {
            EXPECT_EQ(ZDRFramebufferGetTextureWithSlot(framebuffer, "color-0"_hb), nullptr);
            EXPECT_EQ(
                ZDRFramebufferGetPreviousTextureWithSlot(framebuffer, "color-0"_hb, 2), nullptr);
            ZDRFramebufferSwap(framebuffer);
        }
        EXPECT_EQ(framebuffer->swapCount, 3u);
    }
}
