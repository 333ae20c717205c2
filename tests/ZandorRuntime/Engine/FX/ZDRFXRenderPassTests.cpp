/*
 * Runs render passes one by one, without a scene, and reads back the pixels they leave. A test
 * makes passes from callbacks, links them in the fixture's graph and runs producers before their
 * consumers. A pass that nothing consumes draws into the picture that is bound, which is where the
 * results are read. Passes hold GL objects, so the tests that count framebuffers clean up first,
 * pass by pass or by a reset of the context that has the graph.
 */
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"

#include "Host/Base/HBNumber.h"
#include "LogLines.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXImageFilters.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassCopy.h"
#include "ZandorRuntime/Engine/ResourceManager/GPUFixture.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ZDRDebugInfos.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"

static HBString* const kColor = kZDRFramebufferColorSlot0Key;

class RenderPasses : public testing::TestWithParam<int32_t> {
protected:
    RenderPasses()
    {
        // No scene is drawn here that would set a size, so both the context and GL are told of the
        // 64 by 64 pixels that the passes scale their framebuffers from.
        fxContext()->viewportWidth = fxContext()->viewportHeight = 64;
        glViewport(0, 0, 64, 64);
    }

    ZDRFXContext* fxContext() { return ZDREngineContextGetFXContext(engine); }

    // Fills what is bound with red.
    static HBRef<ZDRFXRenderPass> makeRedPass()
    {
        ZDRFXRenderPassCallbacks callbacks;
        callbacks.execute = [](ZDRFXRenderPass*, ZDREngineContext*, double) {
            glClearColor(1, 0, 0, 1);
            glClear(GL_COLOR_BUFFER_BIT);
            return true;
        };
        return ZDRFXRenderPassCreateWithName("red"_hb, &callbacks);
    }
    static HBRef<ZDRFXRenderPass> makeCopy()
    {
        return ZDRFXRenderPassCreateWithName("copy"_hb, &kZDRFXRenderPassCopyCallbacks);
    }
    // The graph takes the consumer first, the reverse of the order here. Both ends use colour slot
    // 0.
    void connect(ZDRFXRenderPass* producer, ZDRFXRenderPass* consumer)
    {
        ZDRFXRenderGraphAddConnexion(graph, consumer, kColor, producer, kColor);
    }
    // Does for one pass what a frame does: setup at the first run, then the three steps of
    // execution in their fixed order. Producers have to be run before the passes that read them.
    void run(ZDRFXRenderPass* pass)
    {
        if (!ZDRFXRenderPassIsInitialized(pass))
            ZDRFXRenderPassSetup(pass, engine);
        // A pass with a framebuffer of another size may change the viewport, so it is put back for
        // the next pass.
        ZDRVector4 viewport = ZDRRendererContextGetViewport(engine->rendererContext);
        ZDRFXRenderPassWillExecute(pass, engine, 0);
        ZDRFXRenderPassExecute(pass, engine, 0);
        ZDRFXRenderPassDidExecute(pass, engine);
        ZDRRendererContextSetViewport(engine->rendererContext, viewport);
    }
    // Without a framebuffer the result is what a new ZDRVector2 holds.
    ZDRVector2 sizeOf(const ZDRFXRenderPass* pass)
    {
        ZDRVector2 size;
        if (pass->framebuffer)
            ZDRFramebufferGetSize(pass->framebuffer, &size.x, &size.y);
        return size;
    }

    HBRef<HGLContext> glContext =
        HGLContextCreate(HGLPixelFormatChoose(GetParam(), 24, 8, 0).get());
    // Members are destroyed in reverse order, so the graph and the engine go while the context
    // still exists and is locked. The lock has to stay between the context and the engine.
    HGLContextLock lock{glContext};
    HBRef<ZDREngineContext> engine = ZDREngineContextCreateWithGLContext(glContext);
    HBRef<ZDRFXRenderGraph> graph = ZDRFXRenderGraphCreate();
};

INSTANTIATE_TEST_SUITE_P(
    ZDR, RenderPasses, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

TEST_P(RenderPasses, FeedEachOther)
{
    auto red = makeRedPass(), half = makeCopy(), sum = makeCopy();
    ZDRFXRenderPassSetInput(
        half, kZDRFXRenderPassCombineRGBParameter, kZDRFXRenderPassOperationMultFloat);
    ZDRFXRenderPassSetInput(half, kZDRFXRenderPassCombineFactor, HBNumberCreate(0.5f).get());
    ZDRFXRenderPassSetInput(sum, kZDRFXRenderPassCombineRGBParameter, kZDRFXRenderPassOperationAdd);
    // Samples can't be read like a plain texture, so the next pass gets its input right only if
    // they are resolved before.
    ZDRFXRenderPassSetSampleCount(red, 4);
    connect(red, half);
    connect(half, sum);
    // The same output feeds both slots of the sum: 1 * 0.5 is added to itself and gives 1 again.
    ZDRFXRenderGraphAddConnexion(graph, sum, kZDRFramebufferColorSlot1Key, half, kColor);

    GLPicture picture(64, 64);
    glClearColor(0, 0.5f, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    // The second frame finds the passes set up and has to give the same picture with what they
    // kept.
    for (int frame = 0; frame < 2; frame++) {
        for (const auto& pass : {red, half, sum})
            run(pass);
        Pixel pixel = readPixel(32, 32);
        EXPECT_NEAR(pixel[0], 255, 1); // half and half
        // The picture was cleared with a green of 0.5, so 0 shows that the last pass has covered
        // it.
        EXPECT_EQ(pixel[1], 0);
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    // One consumer is enough: the other two passes are found by following the connexions back from
    // it.
    ZDRFXRenderGraphAddConsumer(graph, sum);
    EXPECT_EQ(ZDRFXRenderGraphCopyAllPasses(graph)->count(), 3);
    ZDRFXContextSetRenderGraph(fxContext(), graph);
    // The reset cleans up the passes of the graph that is set at that time, so the graph has to be
    // set before.
    ZDRFXContextReset(fxContext(), engine);
    EXPECT_EQ(engine->rendererContext->stats.fboCount, 0u);
}

TEST_P(RenderPasses, HaveFramebuffersOnlyForEnabledConsumers)
{
    auto red = makeRedPass(), copy = makeCopy(), group = makeCopy(), reader = makeCopy();
    EXPECT_FALSE(ZDRFXRenderPassGetNeedsFBO(red));
    connect(red, copy);
    EXPECT_TRUE(ZDRFXRenderPassGetNeedsFBO(red));
    // The connexion stays, but a disabled consumer doesn't count.
    ZDRFXRenderPassSetEnable(copy, false);
    EXPECT_FALSE(ZDRFXRenderPassGetNeedsFBO(red));
    GLPicture picture(64, 64);
    run(red);
    EXPECT_EQ(readPixel(5, 5), (Pixel{255, 0, 0, 255})); // into what was bound

    // An output of the outer pass counts, too.
    ZDRFXRenderPassAddSubPass(group, red);
    ZDRFXRenderPassPublishOutput(red, kColor, group, kColor);
    connect(group, reader);
    EXPECT_TRUE(ZDRFXRenderPassGetNeedsFBO(red));
    ZDRFXRenderPassSetScaleFactor(group, 0.5f);
    ZDRFXRenderPassSetScaleFactor(red, 0.5f);
    run(red);
    // The factors of the pass and of the pass around it multiply: 64 * 0.5 * 0.5 = 16. The first
    // run of this pass had no framebuffer, so this one has to make it.
    EXPECT_EQ(sizeOf(red), (ZDRVector2{16, 16}));

    ZDRFXRenderPassSetInput(red, kZDRFXRenderPassFrameHistoryCount, HBNumberCreate(3).get());
    // The pass already has a framebuffer when the count is set. It is told of a change of the
    // viewport, though the size is the same, before it runs with the history.
    ZDRFXRenderPassViewportDidChange(red, engine, {64, 64});
    // The references keep the textures alive, so equal pointers mean the same texture and not a
    // new one at an old address. With a history of three the fourth run comes back to the first
    // texture.
    HBRef<HBObject> outputs[4];
    for (auto& output : outputs) {
        run(red);
        output = ZDRFXRenderPassGetOutput(red, kColor);
    }
    EXPECT_NE(outputs[0], outputs[1]);
    EXPECT_NE(outputs[0], outputs[2]);
    EXPECT_EQ(outputs[0], outputs[3]);
    for (const auto& pass : {red, copy, group, reader})
        ZDRFXRenderPassCleanup(pass, engine);
}

TEST_P(RenderPasses, LeaveTheColourThatFramesAreClearedWith)
{
    ZDRFXRenderPassCallbacks callbacks;
    // There is no execute callback, so the targets hold nothing but what they were cleared with.
    callbacks.copyRequiredOutputTargetSlots = [](ZDRFXRenderPass*) {
        return HBRef<HBArray>(HBArrayCreate({kColor, kZDRFramebufferDepthSlot0Key}));
    };
    GLPicture picture(64, 64);
    glClearColor(0, 0.5f, 1, 1);
    // The clear colour is set once, before both rounds. The first round clears with transparent
    // black and has to put the colour back, or the second would not find 0, 128, 255.
    for (bool usesSceneColor : {false, true}) {
        auto pass = ZDRFXRenderPassCreateWithName("empty"_hb, &callbacks), copy = makeCopy();
        ZDRFXRenderPassSetUsesSceneClearColor(pass, usesSceneColor);
        connect(pass, copy);
        run(pass);
        run(copy);
        EXPECT_EQ(readPixel(5, 5), usesSceneColor ? (Pixel{0, 128, 255, 255}) : Pixel{});
        for (const auto& each : {pass, copy})
            ZDRFXRenderPassCleanup(each, engine);
    }
}

// Greens of 60, 120 and 180 have means of 60, 90 and 120.
TEST_P(RenderPasses, AccumulateFrames)
{
    // The callback captures nothing, so the value reaches it through a static.
    static float green;
    ZDRFXRenderPassCallbacks callbacks;
    callbacks.execute = [](ZDRFXRenderPass*, ZDREngineContext*, double) {
        glClearColor(0, green, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        return true;
    };
    auto scene = ZDRFXRenderPassCreateWithName("scene"_hb, &callbacks);
    auto accumulation = ZDRFXRenderPassCreateAccumPass(graph);
    connect(scene, accumulation);
    GLPicture picture(64, 64);
    // A reference to the counter in the context, so the loop below sets what the accumulating pass
    // sees. At 0 a new mean begins.
    uint16_t& iteration = fxContext()->jitterIteration;
    for (int round = 0; round < 2; round++) { // the second begins anew
        for (iteration = 0; iteration < 3; iteration++) {
            green = float(60 * (iteration + 1)) / 255;
            // A skipped update leaves the mean of the first frame on show, which is 60. The frame
            // after it shows 120 as in the first round.
            bool isSkipped = round == 1 && iteration == 1;
            ZDRFXRenderPassSetInput(
                accumulation, kZDRFXJitteringSkipUpdateOutput, isSkipped ? kHBTrue : kHBFalse);
            run(scene);
            run(accumulation);
            EXPECT_NEAR(readPixel(32, 32)[1], isSkipped ? 60 : 60 + 30 * iteration, 1);
        }
        // Wipes the mean that the last run drew, so the 120 below must come from the call that
        // follows.
        glClear(GL_COLOR_BUFFER_BIT);
        ZDRFXRenderAccumPassUpdateFramebuffer(accumulation, engine);
        EXPECT_NEAR(readPixel(32, 32)[1], 120, 1);
    }
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    for (const auto& pass : {scene, accumulation})
        ZDRFXRenderPassCleanup(pass, engine);
    EXPECT_EQ(engine->rendererContext->stats.fboCount, 0u);
}

// The left half is white.
TEST_P(RenderPasses, BlurAsTheFilterDoes)
{
    ZDRFXRenderPassCallbacks callbacks;
    callbacks.execute = [](ZDRFXRenderPass*, ZDREngineContext*, double) {
        // glClear heeds the scissor box, so only columns 0 to 31 turn white. The test is switched
        // off again, or later clears would be cut off as well.
        glEnable(GL_SCISSOR_TEST);
        glScissor(0, 0, 32, 64);
        glClearColor(1, 1, 1, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        glDisable(GL_SCISSOR_TEST);
        return true;
    };
    auto half = ZDRFXRenderPassCreateWithName("half"_hb, &callbacks);
    auto blur = ZDRFXRenderPassCreateHFGaussianBlur();
    ZDRFXRenderPassSetRadius(blur, 2.5f);
    connect(half, blur);
    GLPicture picture(64, 64);
    for (int frame = 0; frame < 2; frame++) {
        run(half);
        run(blur);
        // The radius acts as the standard deviation. The centre of column 31 is 0.5 from the edge,
        // which is 0.2 deviations, and 58% of 255 is 148. Columns at the same distance on both
        // sides add up to 255, as 148 and 107 do.
        const int reds[] = {246, 235, 215, 185, 148, 107, 70, 40, 20, 9};
        for (int i = 0; i < 10; i++)
            EXPECT_NEAR(readPixel(27 + i, 32)[0], reds[i], 2) << i;
    }
    for (const auto& pass : {half, blur})
        ZDRFXRenderPassCleanup(pass, engine);
    // The framebuffer that the filters share is in the context, so cleaning up the passes doesn't
    // delete it.
    ZDRFXContextDeleteHFSharedFBO(fxContext(), engine);
}

TEST_P(RenderPasses, SayWhatACopyLacks)
{
    LogLines log;
    // Nothing is connected to this copy, so drawing fails and says why in a single line.
    auto copy = makeCopy();
    EXPECT_FALSE(ZDRFXRenderPassDrawFullScreenQuad(copy, engine, nullptr, nullptr));
    auto lines = log.take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_NE(lines[0].find("no input color target"), std::string::npos);
}

TEST_P(RenderPasses, CanBeCoveredWithLines)
{
    GLPicture picture(64, 64);
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    ZDRDebugInfos* infos = ZDREngineContextGetDebugInfos(engine);
    ZDRDebugInfosCommit(infos);
    // The coordinates run from -1 to 1 over 64 pixels, so -31/64 is at 16.5, the middle of column
    // 16. On the border of two columns the line could fall into either one.
    ZDRDebugInfosDrawRect(infos, {-31 / 64.f, -31 / 64.f, 1, 1}, {0, 1, 0, 1});
    ZDRDebugInfosDrawSphere(infos, {{}, 0.25}, nullptr, {0, 0, 1, 1});
    for (int i = 0; i < 2000; i++) // more than one drawing can hold
        ZDRDebugInfosDrawBox(infos, {{}, {47 / 64., 47 / 64., 0}}, nullptr, {1, 0, 0, 1});
    // 2000 boxes of 12 edges would have 48000 line ends, so the list can't have kept them all
    // until the commit.
    EXPECT_LE(infos->lists[0].vertices.size(), 8192u);
    ZDRDebugInfosCommit(infos);
    auto row = [](int32_t x) {
        Pixel sum{};
        for (int32_t y = 0; y < 64; y++) {
            Pixel pixel = readPixel(x, y);
            // The integer division makes this a count of pixels with the full 255 in a channel.
            for (size_t i = 0; i < 3; i++)
                sum[i] += pixel[i] / 255;
        }
        return sum;
    };
    EXPECT_GE(row(16)[1], 30); // the left side of the rectangle
    // From -47/64 to 47/64 are the pixels 8.5 to 55.5, so the side is in column 8 and about 47
    // rows high.
    EXPECT_GE(row(8)[0], 46);  // and of the boxes
    EXPECT_GE(row(32)[2], 2);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}
