// Effects, as those who only know the public classes meet them.

#include "GLPicture.h"
#include "GLProfiles.h"

#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"

#include <cstring>

// The example's main gets another name, so that both examples and the tests fit in one program.
// The macro is undone right after, or the next example would have its main renamed by it too.
#define main drawRings
#include "../../../examples/Rings.cpp"
#undef main
#define main drawNeon
#include "../../../examples/Neon.cpp"
#undef main

TEST(Rings, LookAsTheirPictureSays)
{
    expectExample(drawRings, "rings.png");
}

TEST(Neon, LooksAsItsPictureSays)
{
    expectExample(drawNeon, "neon.png");
}

// "" for refined pictures.
static HBString* const kEffects[] = {
    "fs-blur"_hb, "fs-motionblur"_hb, "SSAO"_hb, "SMAA"_hb, "subsampling"_hb, ""_hb};

// The parameters are the GL profile and the number of samples, 0 or 4.
class Effects : public testing::TestWithParam<std::tuple<int32_t, int32_t>> {
protected:
    // The order of the children matters to the tests: the boxes are 0 to 2, the eye is 3. The
    // boxes recede from left to right: the first is at x -1 and z 0, the last at x 1.2 and z -4.
    static HBRef<VORScene> makeScene()
    {
        auto scene = VORScene::scene();
        for (int i = 0; i < 3; i++) {
            auto box = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0));
            box->geometry()->firstMaterial()->diffuse()->setContents(
                HGColorCreate(1, 1 - 0.1 * i, 0.9));
            box->setPosition({i * 1.1 - 1, 0, i * -2.0});
            box->setRotation({1, 1, 0, 0.3 + i});
            scene->rootNode()->addChildNode(box);
        }
        auto eye = VORNode::node();
        eye->setCamera(VORCamera::camera());
        eye->setPosition({0, 0, 4});
        scene->rootNode()->addChildNode(eye);
        return scene;
    }
    HBRef<HGLContext> makeContext(int32_t samples = 0)
    {
        return HGLContextCreate(
            HGLPixelFormatChoose(std::get<0>(GetParam()), 24, 8, samples).get());
    }
    static void expectEqual(const HBRef<HGImage>& a, const HBRef<HGImage>& b, int tolerance)
    {
        ASSERT_TRUE(a && b);
        // Takes rows to be 64 * 4 bytes, without padding. The message names column and row: byte
        // 1000 is in pixel 250, at column 58 of row 3.
        for (int64_t i = 0; i < 64 * 64 * 4; i++)
            ASSERT_NEAR(a->bytes()[i], b->bytes()[i], tolerance) << i / 4 % 64 << " " << i / 256;
    }
};
INSTANTIATE_TEST_SUITE_P(, Effects,
    testing::Combine(testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), testing::Values(0, 4)),
    [](const auto& info) {
        return std::string(std::get<0>(info.param) == kHGLProfileLegacy ? "Legacy" : "Core")
            + (std::get<1>(info.param) ? "WithSamples" : "");
    });

// Into a part of a framebuffer of the program's own, whose other pixels stay. The program protects
// them by itself, too.
TEST_P(Effects, DrawIntoAnyViewport)
{
    auto scene = makeScene();
    scene->rootNode()->childNodes().at(0)->setFilters({HFFilterCreate("ColorInvert"_hb)});
    GLsizei samples = std::get<1>(GetParam());
    for (HBString* effect : kEffects) {
        auto options = HBDictionaryCreate(
            {{effect, kHBTrue}, {VORRendererOffscreenSampleCount, HBNumberCreate(samples).get()}});
        auto offscreen = VORRenderer::offscreenRendererWithSize({64, 64}, makeContext(), options);
        offscreen->setScene(scene);
        offscreen->setAutoenablesDefaultLighting(true);
        offscreen->setJitteringEnabled(effect->isEmpty());
        auto expected = offscreen->copySnapshotWithSize({64, 64});

        auto context = makeContext();
        auto renderer = VORRenderer::rendererWithContext(context, options);
        renderer->setScene(scene);
        renderer->setAutoenablesDefaultLighting(true);
        renderer->setJitteringEnabled(effect->isEmpty());
        HGLContextLock lock(context);
        GLuint framebuffers[2], buffers[3];
        glGenFramebuffers(2, framebuffers);
        glGenRenderbuffers(3, buffers);
        // The first framebuffer has colour and depth with the samples of this test, and is drawn
        // into. The second has one colour buffer without samples, since glReadPixels can't read a
        // multisampled one.
        const struct {
            GLuint framebuffer, buffer;
            GLsizei samples;
            GLenum format, attachment;
        } parts[] = {{framebuffers[0], buffers[0], samples, GL_RGBA8, GL_COLOR_ATTACHMENT0},
            {framebuffers[0], buffers[1], samples, GL_DEPTH_COMPONENT24, GL_DEPTH_ATTACHMENT},
            {framebuffers[1], buffers[2], 0, GL_RGBA8, GL_COLOR_ATTACHMENT0}};
        for (auto [framebuffer, buffer, count, format, attachment] : parts) {
            glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
            glBindRenderbuffer(GL_RENDERBUFFER, buffer);
            // With a count of 0 this is plain storage, so one loop makes both kinds.
            glRenderbufferStorageMultisample(GL_RENDERBUFFER, count, format, 100, 100);
            glFramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, buffer);
        }
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffers[0]);
        // Cleared before the scissor test is on, which would limit glClear too: the pixels around
        // the viewport have to be 0 for the comparison below.
        glClearColor(0, 0, 0, 0);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        glViewport(20, 30, 64, 64);
        glScissor(20, 30, 64, 64);
        glEnable(GL_SCISSOR_TEST);
        for (int i = 0; i < (effect->equals("SMAA"_hb) ? 2 : 1); i++)
            renderer->render();
        // render() has to leave the program's own state as it was. One number each stands for the
        // viewport and the scissor box.
        GLint bound, viewport[4], scissorBox[4];
        glGetIntegerv(GL_FRAMEBUFFER_BINDING, &bound);
        glGetIntegerv(GL_VIEWPORT, viewport);
        EXPECT_EQ(GLuint(bound), framebuffers[0]);
        EXPECT_EQ(viewport[0], 20);
        glGetIntegerv(GL_SCISSOR_BOX, scissorBox);
        EXPECT_EQ(scissorBox[1], 30);
        EXPECT_TRUE(glIsEnabled(GL_SCISSOR_TEST));
        // The scissor box would cut the blit as well, leaving the rest of the second framebuffer
        // undefined.
        glDisable(GL_SCISSOR_TEST);
        // Just the drawing side is rebound; reading still goes to the first framebuffer. The blit
        // resolves samples, for which both rectangles must have the same size.
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffers[1]);
        glBlitFramebuffer(0, 0, 100, 100, 0, 0, 100, 100, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffers[1]);
        std::vector<uint8_t> pixels(100 * 100 * 4);
        glReadPixels(0, 0, 100, 100, GL_BGRA, GL_UNSIGNED_BYTE, pixels.data());
        for (int64_t i = 0; i < 100 * 100 * 4; i++) {
            // GL counts rows from the bottom, the snapshot from the top. Byte 16120 is at column
            // 30 of row 40, so x and y are both 10, and its counterpart in the snapshot is at
            // column 10 of row 53.
            int64_t x = i / 4 % 100 - 20, y = i / 400 - 30;
            bool isInside = x >= 0 && x < 64 && y >= 0 && y < 64;
            int wanted = isInside ? expected->bytes()[((63 - y) * 64 + x) * 4 + i % 4] : 0;
            ASSERT_NEAR(pixels[i], wanted, 1) << effect->utf8() << " " << x << " " << y;
        }
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        glDeleteFramebuffers(2, framebuffers);
        glDeleteRenderbuffers(3, buffers);
    }
}

TEST_P(Effects, AreLeftOutOfSinglePasses)
{
    // Each call has a context, a renderer and a scene of its own, so no picture can inherit
    // anything from another.
    auto draw = [&](const HBRef<HBDictionary>& options, const HBRef<HBObject>& isSinglePass) {
        auto renderer = VORRenderer::offscreenRendererWithSize({64, 64}, makeContext(), options);
        renderer->setScene(makeScene());
        renderer->setAutoenablesDefaultLighting(true);
        ZDREngineContextSetRenderingOptionForKey(renderer->engineContext().get(),
            kZDREngineRenderingOptionForceSinglePassRendering, isSinglePass.get());
        return renderer->copySnapshotWithSize({64, 64});
    };
    auto glow = HBDictionaryCreate({{"fs-blur"_hb, kHBTrue}});
    auto plain = draw(nullptr, nullptr), glowing = draw(glow, nullptr);
    size_t length = 64 * 64 * 4;
    // Were the glow invisible, the equality below would prove nothing.
    EXPECT_NE(std::memcmp(plain->bytes(), glowing->bytes(), length), 0);
    // A boolean and a number both have to count as true, and then not a single byte may differ.
    for (const HBRef<HBObject>& value :
        {HBRef<HBObject>(kHBTrue), HBRef<HBObject>(HBNumberCreate(1))})
        expectEqual(draw(glow, value), plain, 0);
}

// At twice its size this picture is wider than GL's textures.
TEST_P(Effects, SupersampleWhatGLCanHold)
{
    auto context = makeContext();
    GLint most = 0;
    {
        HGLContextLock lock(context);
        glGetIntegerv(GL_MAX_TEXTURE_SIZE, &most);
    }
    auto scene = VORScene::scene();
    auto wall = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(1000, 1000));
    wall->geometry()->firstMaterial()->setLightingModelName(VORLightingModelConstant);
    wall->setPosition({0, 0, -10});
    scene->rootNode()->addChildNode(wall);
    // Half the limit plus one: with a limit of 16384 the picture is 8193 wide and would need 16386
    // at twice its size.
    ZDRVector2 size{most / 2 + 1.0, 2};
    auto samples = HBNumberCreate(std::get<1>(GetParam()));
    auto renderer = VORRenderer::offscreenRendererWithSize(size, context,
        HBDictionaryCreate(
            {{"subsampling"_hb, kHBTrue}, {VORRendererOffscreenSampleCount, samples.get()}}));
    renderer->setScene(scene);
    auto picture = renderer->copySnapshotWithSize(size);
    // A quarter of the limit is about the middle of the first row. The wall has to be there at
    // full brightness.
    EXPECT_EQ(picture->bytes()[most / 4 * 4], 255);
}

TEST_P(Effects, WorkTogetherAndLetGo)
{
    auto scene = makeScene();
    scene->rootNode()->childNodes().at(0)->setFilters({HFFilterCreate("GaussianBlur"_hb)});
    auto eye = scene->rootNode()->childNodes().at(3);
    eye->camera()->setFocalDistance(5);
    eye->camera()->setFocalSize(5);
    eye->camera()->setFocalBlurRadius(4);
    auto options = HBMutableDictionaryCreate();
    for (HBString* effect : kEffects)
        options->set(effect, kHBTrue);
    options->set(VORRendererOffscreenSampleCount, HBNumberCreate(std::get<1>(GetParam())).get());
    auto renderer = VORRenderer::offscreenRendererWithSize({64, 64}, makeContext(), options);
    renderer->setScene(scene);
    renderer->setAutoenablesDefaultLighting(true);
    HBRef<HGImage> pictures[4];
    // Jittering is off, on, off, on. Each picture is compared with the one of the same mode, so
    // neither mode may leave traces in the other.
    for (int i = 0; i < 4; i++) {
        renderer->setJitteringEnabled(i % 2);
        pictures[i] = renderer->copySnapshotWithSize({64, 64});
    }
    expectEqual(pictures[0], pictures[2], 2);
    expectEqual(pictures[1], pictures[3], 2);

    auto context = renderer->engineContext();
    auto glContext = renderer->context();
    HGLContextLock lock(glContext);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    if (GetParam() != std::tuple(kHGLProfile3_2Core, 0))
        return; // once is enough
    renderer->setJitteringEnabled(false);
    // Counts the names below 20000 that are in use. Each of these kinds has names of its own, so
    // one number may count up to five times.
    auto countObjects = [] {
        int count = 0;
        for (GLuint name = 1; name < 20000; name++)
            count += glIsTexture(name) + glIsFramebuffer(name) + glIsRenderbuffer(name)
                + glIsProgram(name) + glIsBuffer(name);
        return count;
    };
    int countBefore = 0;
    for (int i = 0; i < 120; i++) {
        HBString* effect = kEffects[i % std::size(kEffects)];
        // Six pictures switch the effects off one by one, the next six on again. Both counts are
        // taken when a round of switching on has just ended (35 / 6 = 5 and 119 / 6 = 19 are odd),
        // so they compare equal states.
        ZDREngineContextSetRenderingOptionForKey(
            context, effect, HBBooleanFor(i / std::size(kEffects) % 2));
        ZDRFXInvalidatePasses(context);
        renderer->copySnapshotWithSize({64, 64});
        // By now each effect has been off and on three times, so that what is made once and kept
        // is in the first count.
        if (i == 35)
            countBefore = countObjects();
    }
    EXPECT_EQ(countObjects(), countBefore);
}
