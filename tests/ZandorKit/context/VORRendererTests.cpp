/*
 * Draws small scenes with VORRenderer, mostly into pictures of 64 by 64 pixels, and compares
 * pixels, red rectangles or whole pictures with what geometry predicts. Beyond drawing, the tests
 * cover hit testing and projection, the clock, delegates that interfere during a frame, GL state
 * and textures shared with the program, and the copying of settings. Property changes reach what
 * is shown through a flush or the next picture, so the order of setting, flushing and drawing
 * matters. Picture rows count from the top, while points given to the renderer count from the
 * bottom.
 */
#include "Host/Base/HBClock.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"

#include "LogLines.h"
#include "RendererTest.h"
#include "TemporaryFolder.h"
#include "ZandorKit/classes/NodeTrees.h"

#include <algorithm>
#include <cmath>
#include <epoxy/gl.h>
#include <numeric>
#include <utility>

// Runs each test twice, once for either value of the flag, from which the fixture chooses the GL
// context. Where the fixture has none to give, tests that need one of the program's own create a
// legacy context.
class VORRenderers : public RendererTest { };
INSTANTIATE_TEST_SUITE_P(, VORRenderers, testing::Bool(), nameOfContext);

TEST_P(VORRenderers, TakePicturesOfAnySize)
{
    auto renderer = makeRenderer(half());
    auto picture = renderer->copySnapshotWithSize({64, 64});
    ASSERT_TRUE(picture);
    EXPECT_EQ(redPart(picture), (Rectangle{0, 0, 63, 31}));
    EXPECT_EQ(picture->layout.alphaKind, HGAlphaKind::PremultipliedFirst);
    // What lies outside the framebuffer is empty.
    LogLines log;
    // A picture of 100 by 80 would show the red square in columns 10 to 89 and its upper half in
    // rows 0 to 39. The framebuffer holds just the lower left 64 by 64 of that, columns 0 to 63
    // and rows 16 to 79, and the two overlap in columns 10 to 63 and rows 16 to 39. Rectangles
    // name their last column and row, not the ones after.
    EXPECT_EQ(redPart(renderer->copySnapshotWithSize({100, 80})), (Rectangle{10, 16, 63, 39}));
    auto lines = log.take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_TRUE(lines[0].starts_with("[VORKit ERROR] copySnapshotWithSize")) << lines[0];
    // The larger request must not have resized the renderer's own buffer.
    EXPECT_EQ(renderer->offscreenBufferSize(), (ZDRVector2{64, 64}));
    EXPECT_NE(renderer->offscreenTextureID(), 0u);
}

TEST_P(VORRenderers, ShowFloorsUpToTheHorizon)
{
    auto floor = VORNode::nodeWithGeometry(VORFloor::floor());
    floor->geometry()->setFirstMaterial(VORMaterial::materialWithColor(HGColorCreate(1, 0, 0)));
    floor->geometry()->firstMaterial()->setLightingModelName(VORLightingModelConstant);
    // The eye looks level from above the floor, so the horizon lies in the middle of the picture
    // and red must begin exactly at row 32. A floor that ended at some distance would begin lower.
    floor->setPosition({0, -1, 0});
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(floor);
    scene->rootNode()->addChildNode(makeEye(0));
    auto picture = makeRenderer(scene)->copySnapshotWithSize({64, 64});
    EXPECT_EQ(redPart(picture), (Rectangle{0, 32, 63, 63}));
}

// Makes a separate segment from each pair of points, so the number of ends must be even. Indices
// are single bytes, which limits a shape to 256 ends.
static HBRef<VORNode> lines(const std::vector<VORVector3>& ends)
{
    std::vector<uint8_t> order(ends.size());
    std::iota(order.begin(), order.end(), uint8_t(0));
    auto count = int64_t(ends.size());
    auto shape = VORGeometry::geometryWithSources(
        {VORGeometrySource::geometrySourceWithVertices(ends.data(), count)},
        {VORGeometryElement::geometryElementWithData(
            HBDataCreate(order.data(), count), VORGeometryPrimitiveTypeLine, count / 2, 1)});
    shape->setFirstMaterial(VORMaterial::materialWithColor(HGColorCreate(1, 0, 0)));
    shape->firstMaterial()->setLightingModelName(VORLightingModelConstant);
    return VORNode::nodeWithGeometry(shape);
}

// Each column has a pixel in the line's own colour, and there are no holes beside it.
TEST_P(VORRenderers, ShowLinesWhateverIsAddedLater)
{
    // Runs past both sides of the view and slightly in front of the wall, so it crosses all 64
    // columns without leaving the picture at the top or bottom.
    auto line = lines({{-2, -0.7, 0.1}, {2, 0.8, 0.1}});
    for (auto [opacity, wallOpacity] :
        {std::pair(1., 1.), std::pair(0.5, 1.), std::pair(1., 0.5), std::pair(0.5, 0.5)}) {
        line->setOpacity(opacity);
        auto wall = plane(kBlue, {1, 1, 1});
        wall->setOpacity(wallOpacity);
        HBRef<HGImage> pictures[2];
        // Puts the line into the scene before the wall and then after it. The two pictures must
        // agree, as the order of adding is not the order of depth.
        for (bool isLast : {false, true}) {
            auto scene = VORScene::scene();
            for (auto& node : {isLast ? wall : line, isLast ? line : wall, makeEye(1)})
                scene->rootNode()->addChildNode(node);
            pictures[isLast] = makeRenderer(scene)->copySnapshotWithSize({64, 64});
        }
        expectPicture(pictures[0], pictures[1], "line and wall", 0);
        for (int64_t x = 0; x < 64; x++) {
            uint32_t red = 0, alpha = 255;
            // The highest red of a column is the line at its full strength, 255 * 0.5 for a line
            // of half opacity. The lowest alpha is that of the bare wall, so a smaller value would
            // be a hole next to the line.
            for (int64_t y = 0; y < 64; y++) {
                red = std::max(red, pixelAt(pictures[0], x, y) >> 16 & 255);
                alpha = std::min(alpha, pixelAt(pictures[0], x, y) >> 24);
            }
            EXPECT_NEAR(red, 255 * opacity, 1) << x;
            EXPECT_NEAR(alpha, 255 * wallOpacity, 1) << x;
        }
    }
}

// They lie on its faces.
TEST_P(VORRenderers, ShowTheEdgesOfABoxWhateverIsAddedFirst)
{
    std::vector<VORVector3> ends;
    // The bits 1, 2 and 4 of a corner say on which side it lies along x, y and z. An edge joins
    // two corners that differ in one bit, and taking it just from the corner without that bit
    // gives 12 edges, not 24. Corner 0 with axis 1 gives the edge from {-0.5, -0.5, -0.5} to {0.5,
    // -0.5, -0.5}.
    for (int corner = 0; corner < 8; corner++) {
        for (int axis : {1, 2, 4}) {
            for (int end : {corner, corner | axis}) {
                if (!(corner & axis))
                    ends.push_back(
                        {end & 1 ? 0.5 : -0.5, end & 2 ? 0.5 : -0.5, end & 4 ? 0.5 : -0.5});
            }
        }
    }
    auto box = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0)), edges = lines(ends);
    box->geometry()->setFirstMaterial(VORMaterial::materialWithColor(HGColorCreate(0, 0, 1)));
    HBRef<HGImage> pictures[2];
    for (bool isLast : {false, true}) {
        auto scene = VORScene::scene();
        auto thing = VORNode::node();
        // The slant brings several faces into view. The edges have the same depth as the faces
        // they lie on, so a tie that went to whichever was drawn first would make the pictures
        // differ.
        thing->setRotation({0.6, 0.8, 0, 0.7});
        thing->addChildNode(isLast ? box : edges);
        thing->addChildNode(isLast ? edges : box);
        scene->rootNode()->addChildNode(thing);
        scene->rootNode()->addChildNode(makeEye(1));
        pictures[isLast] = makeRenderer(scene)->copySnapshotWithSize({64, 64});
    }
    expectPicture(pictures[0], pictures[1], "box and edges", 0);
}

TEST_P(VORRenderers, MergeSamplesOfWhatIsNearest)
{
    for (int64_t samples : {0, 4, 64}) {
        auto scene = VORScene::scene();
        auto far = plane(kBlue, {3, 3, 1});
        far->setPosition({0, 0, -1});
        // Draws the far plane after the near one, so that it is the depth of the samples, and not
        // the order of drawing, that must keep the near one in front.
        far->setRenderingOrder(1);
        auto near = plane(kRed, {0.5, 0.5, 1});
        // A slanted edge runs through pixels at changing places, so some of them are partly
        // covered. Row 18 cuts it.
        near->setRotation({0, 0, 1, 0.3});
        for (auto& node : {near, far, makeEye(1)})
            scene->rootNode()->addChildNode(node);
        auto picture = makeRenderer(scene, samples)->copySnapshotWithSize({64, 64});
        EXPECT_EQ(pixelAt(picture, 32, 32), kRedPixel) << samples;
        EXPECT_EQ(pixelAt(picture, 2, 2), 0xFF0000FF) << samples;
        int64_t mixed = 0;
        for (int64_t x = 0; x < 64; x++) {
            uint32_t pixel = pixelAt(picture, x, 18);
            mixed += pixel != kRedPixel && pixel != 0xFF0000FF;
        }
        // Without samples a pixel is wholly red or wholly blue. With them some pixels on the edge
        // must be a mixture.
        EXPECT_EQ(mixed > 0, samples > 0) << samples;
    }
}

// Counts the callbacks around each pass over the scene. A refined picture takes many passes, so
// these numbers can be far above the number of pictures.
struct FrameCounter : VORSceneRendererDelegate {
    int before = 0, after = 0;
    void rendererWillRenderScene(VORSceneRenderer&, const HBRef<VORScene>&, double) override
    {
        before++;
    }
    void rendererDidRenderScene(VORSceneRenderer&, const HBRef<VORScene>&, double) override
    {
        after++;
    }
};

// Swaps the renderer's scene from inside a frame, and can then fail in the same callback. Both
// requests are used up by the exchange, so later frames run undisturbed.
struct SceneChanger : VORSceneRendererDelegate {
    HBRef<VORScene> next;
    bool throws = false;
    void rendererWillRenderScene(
        VORSceneRenderer& renderer, const HBRef<VORScene>&, double) override
    {
        if (next)
            renderer.setScene(std::exchange(next, nullptr));
        if (std::exchange(throws, false))
            throw std::runtime_error("the next level is not ready");
    }
};

TEST_P(VORRenderers, ShowTheNextSceneAfterTheFrameThatHasAskedForIt)
{
    const Rectangle top{0, 0, 63, 31}, bottom{0, 32, 63, 63};
    auto lower = half();
    lower->rootNode()->childNodes().at(0)->setPosition({0, -0.5, 0});
    auto changer = HBCreate<SceneChanger>();
    auto renderer = makeRenderer(half());
    renderer->setDelegate(changer);
    auto picture = [&] { return redPart(renderer->copySnapshotWithSize({64, 64})); };
    EXPECT_EQ(picture(), top);
    changer->next = lower;
    // The frame in which the scene is swapped still shows the old one from start to end. The point
    // of view already belongs to the new scene when the picture is done.
    EXPECT_EQ(picture(), top);
    EXPECT_EQ(renderer->pointOfView()->scene(), lower);
    EXPECT_EQ(picture(), bottom);

    changer->next = half();
    // The exception must reach the caller without undoing the swap. The scene shown before had its
    // red at the bottom, so red at the top in the next picture proves that the new one is in use.
    changer->throws = true;
    EXPECT_THROW(picture(), std::runtime_error);
    EXPECT_EQ(picture(), top);
    EXPECT_EQ(renderer->pointOfView()->scene(), renderer->scene());
}

// White to the right of this many sixteenths of a pixel from the middle.
static HBRef<VORScene> makeEdge(double sixteenths)
{
    auto scene = VORScene::scene();
    auto white = plane({1, 1, 1, 1}, {8, 40, 1});
    // The plane is 16 units wide, so moving its centre 8 to the right of the edge puts its left
    // side exactly there. Its 80 units of height cover all rows.
    white->setPosition({sixteenths / 16 + 8, 0, 0});
    scene->rootNode()->addChildNode(white);
    scene->rootNode()->addChildNode(makeEye(32));
    return scene;
}

// One unit is a pixel. The left edge of a white plane lies in column 32.
TEST_P(VORRenderers, RefineEdgesToTheCoverageOfEachPixel)
{
    struct Case {
        double edge;
        int plain, refined;
    };
    // A plain picture tests the middle of the pixel, at 8 sixteenths: edges at 1 and 5 leave it
    // white, edges at 9 and 13 leave it black. The refined values follow the covered area roughly.
    // An edge at 5 covers 11 sixteenths, which is 175 of 255 against the 176 expected, and one at
    // 13 covers 3 sixteenths, 48 against 63.
    for (auto [edge, plain, refined] :
        {Case{1, 255, 227}, {5, 255, 176}, {9, 0, 120}, {13, 0, 63}}) {
        auto scene = makeEdge(edge);
        auto renderer = makeRenderer(scene);
        auto counter = HBCreate<FrameCounter>();
        renderer->setDelegate(counter);
        auto column = [&] {
            return int(pixelAt(renderer->copySnapshotWithSize({64, 64}), 32, 30) & 255);
        };
        EXPECT_NEAR(column(), plain, 1) << edge;
        EXPECT_EQ(counter->before, 1);
        renderer->setJitteringEnabled(true);
        EXPECT_NEAR(column(), refined, 1) << edge;
        // One pass for the plain picture and 82 for the refined one. Both callbacks run for each
        // of them, so a delegate must expect more than one call for a picture.
        EXPECT_EQ(counter->before, 83);
        EXPECT_EQ(counter->after, 83);
        // A reference to the live numbers, so the comparisons below see what the next picture has
        // changed. Another refined picture must get by with the textures and framebuffers that
        // exist.
        const ZDRRendererContextStats& stats = renderer->engineContext()->rendererContext->stats;
        uint32_t textures = stats.texCount, framebuffers = stats.fboCount;
        EXPECT_NEAR(column(), refined, 1) << edge;
        EXPECT_EQ(stats.texCount, textures);
        EXPECT_EQ(stats.fboCount, framebuffers);
        renderer->setJitteringEnabled(false);
        EXPECT_NEAR(column(), plain, 1) << edge;
    }
}

// The program clears a corner in green over each frame.
TEST_P(VORRenderers, KeepTheirBackgroundWhateverTheProgramClearsWith)
{
    struct Painter : VORSceneRendererDelegate {
        void rendererDidRenderScene(VORSceneRenderer&, const HBRef<VORScene>&, double) override
        {
            // The clear colour is left green on purpose, while the scissor test is switched off
            // again.
            glEnable(GL_SCISSOR_TEST);
            glScissor(0, 0, 8, 8);
            glClearColor(0, 1, 0, 1);
            glClear(GL_COLOR_BUFFER_BIT);
            glDisable(GL_SCISSOR_TEST);
        }
    };
    auto renderer = makeRenderer(half());
    auto painter = HBCreate<Painter>();
    renderer->setDelegate(painter);
    // Many passes make up this picture, so each one after the first starts with the green clear
    // colour that the delegate left behind.
    renderer->setJitteringEnabled(true);
    auto picture = renderer->copySnapshotWithSize({64, 64});
    // Row 61 from the top is row 2 from the bottom, where GL puts the corner of 8 by 8. The pixel
    // on the right lies outside it and would turn green if the renderer cleared with the program's
    // colour.
    EXPECT_EQ(pixelAt(picture, 2, 61), 0xFF00FF00);
    EXPECT_EQ(pixelAt(picture, 61, 61), kNoPixel);
}

// As views do while nothing moves.
TEST_P(VORRenderers, RefineFrameByFrame)
{
    auto scene = makeEdge(9);
    auto renderer = makeRenderer(scene);
    auto counter = HBCreate<FrameCounter>();
    renderer->setDelegate(counter);
    auto column = [&] {
        return int(pixelAt(renderer->copySnapshotWithSize({64, 64}), 32, 30) & 255);
    };
    column();
    auto context = renderer->engineContext();
    // The engine functions below are called directly rather than through the renderer, so the
    // context must be locked here. The lock is held across the pictures too.
    HGLContextLock lock(renderer->context().get());
    ZDRFXSetEnableJittering(context, true);
    ZDRFXJitteringReset(context);
    // The edge at 9 sixteenths leaves the pixel black in a plain picture. Each picture now adds
    // one pass to the average: the first two passes miss the white plane and the third meets it,
    // which gives 255 / 3 = 85.
    for (int expected : {0, 0, 85})
        EXPECT_NEAR(column(), expected, 1);
    int drawn = counter->before;
    // In this mode the average so far is shown again. The value stays at 85 and the delegate is
    // not called, as the scene is not drawn.
    ZDRFXSetJitteringPresentationMode(context, true);
    EXPECT_NEAR(column(), 85, 1);
    EXPECT_EQ(counter->before, drawn);
}

TEST_P(VORRenderers, FollowTheClockOfTheScene)
{
    auto scene = VORScene::scene();
    auto square = plane(kRed, {4, 4, 1});
    scene->rootNode()->addChildNode(square);
    scene->rootNode()->addChildNode(makeEye(32));
    auto animation = HCBasicAnimationCreate("position.x"_hb);
    // The square reaches 4 units to the left of its centre, so its edge starts at 32 + 0.25 - 4 =
    // 28.25 and moves one pixel in each thirtieth of a second. The quarter keeps the edge away
    // from the middles of pixels, where rounding could tip it either way.
    animation->fromValue = HBNumberCreate(0.25);
    animation->toValue = HBNumberCreate(30.25);
    animation->duration = 1;
    animation->usesSceneTimeBase = true;
    // The times below also run backwards, so the animation has to remain after its end has come
    // near.
    animation->removedOnCompletion = false;
    square->addAnimation(animation);
    scene->setEndTime(2);
    auto renderer = makeRenderer(scene);
    auto left = [&] { return redPart(renderer->copySnapshotWithSize({64, 64})).left; };
    for (int i : {0, 1, 9, 28, 27, 3, 0}) {
        renderer->setCurrentTime(i / 30.);
        EXPECT_EQ(left(), 28 + i);
    }
    renderer->play();
    // The first system time after play is where counting starts, so 7 itself means no progress.
    // From there each thirtieth of a second moves the square by a pixel, as when the time was set
    // directly.
    for (int i = 0; i < 29; i += 7) {
        renderer->setSystemTime(7 + i / 30.);
        EXPECT_EQ(left(), 28 + i);
    }
}

TEST_P(VORRenderers, ShowTheirOwnMomentUntilATimeIsGiven)
{
    auto scene = VORScene::scene();
    auto square = plane(kRed, {4, 4, 1});
    scene->rootNode()->addChildNode(square);
    scene->rootNode()->addChildNode(makeEye(32));
    auto renderer = makeRenderer(scene);
    renderer->render();
    VORTransaction::begin();
    // The new position is reached by an animation of 0.05 seconds, and as long as it runs the
    // renderer must ask for further frames at once.
    VORTransaction::setAnimationDuration(0.05);
    square->setPosition({20, 0, 0});
    VORTransaction::commit();
    EXPECT_TRUE(renderer->copySnapshotWithSize({64, 64}));
    EXPECT_TRUE(renderer->needsRepetitiveRedraw());
    EXPECT_LE(renderer->nextFrameTime(), HBClockNow());
    // Waits twice as long as the animation takes. The square then rests at 20, with its left side
    // at 32 + 20 - 4 = 48.
    for (double end = HBClockNow() + 0.1; HBClockNow() < end;) { }
    EXPECT_EQ(redPart(renderer->copySnapshotWithSize({64, 64})).left, 48);
    // One more frame lets the renderer notice that nothing moves. Then no frame is due at any
    // time, which is given as infinity.
    renderer->render();
    EXPECT_FALSE(renderer->needsRepetitiveRedraw());
    EXPECT_EQ(renderer->nextFrameTime(), INFINITY);
}

TEST_P(VORRenderers, GiveNoPictureThatTheyCannotDraw)
{
    // Each refused request below gives null and exactly one line in the log. Taking the lines
    // after each request keeps the counts apart.
    LogLines log;
    auto renderer = makeRenderer(half());
    EXPECT_EQ(renderer->copySnapshotWithSize({0, 10}), nullptr);
    EXPECT_EQ(log.take().size(), 1u);
    GLint largest = 0;
    {
        HGLContextLock lock(renderer->context().get());
        // The limit belongs to the context and is asked for under its lock. One pixel more than it
        // in width has to be refused.
        glGetIntegerv(GL_MAX_TEXTURE_SIZE, &largest);
    }
    EXPECT_EQ(renderer->copySnapshotWithSize({largest + 1., 1}), nullptr);
    EXPECT_EQ(log.take().size(), 1u);
    EXPECT_EQ(VORRenderer::rendererWithContext(nullptr)->copySnapshotWithSize({64, 64}), nullptr);
    EXPECT_EQ(log.take().size(), 1u);
    // Nothing creates a framebuffer to draw into for this context, unlike in
    // DrawIntoTheFramebufferOfTheProgram, where a GLPicture is bound.
    auto bare = HGLContextCreate(HGLPixelFormatChoose(kHGLProfileLegacy, 24, 0, 0).get());
    auto other = VORRenderer::rendererWithContext(bare);
    other->setScene(half());
    EXPECT_EQ(other->copySnapshotWithSize({64, 64}), nullptr);
    EXPECT_EQ(log.take().size(), 1u);
    // A refused picture must not leave an error behind that the program would later take for its
    // own.
    for (const auto& context : {renderer->context(), bare}) {
        HGLContextLock lock(context);
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    }
    // The refusals leave the renderer usable, and a picture that succeeds logs nothing.
    EXPECT_EQ(redPart(renderer->copySnapshotWithSize({64, 64})), (Rectangle{0, 0, 63, 31}));
    EXPECT_EQ(log.take(), std::vector<std::string>());
}

TEST_P(VORRenderers, DrawIntoTheFramebufferOfTheProgram)
{
    auto context =
        given ? given : HGLContextCreate(HGLPixelFormatChoose(kHGLProfileLegacy, 24, 0, 0).get());
    HGLContextLock lock(context);
    GLPicture target(64, 64);
    // Remembers the framebuffer bound for the target, to find out later whether the snapshot has
    // put it back.
    GLint framebuffer = 0;
    glGetIntegerv(GL_FRAMEBUFFER_BINDING, &framebuffer);
    glViewport(0, 0, 64, 64);
    glClearColor(0, 0, 0, 0);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    auto renderer = VORRenderer::rendererWithContext(context);
    renderer->setScene(half());
    renderer->render();
    auto drawn = target.read();
    EXPECT_EQ(pixelAt(drawn, 10, 10), 0xFF0000FF); // red first
    EXPECT_EQ(pixelAt(drawn, 10, 40), kNoPixel);

    // Values unlike those the renderer would set itself, so that a state which was not restored
    // stands out. The colour parts are exact in binary, which allows the comparison with 0.5 for
    // equality.
    glViewport(3, 4, 50, 40);
    glClearColor(0.25, 0.5, 0.75, 1);
    EXPECT_EQ(redPart(renderer->copySnapshotWithSize({64, 64})), (Rectangle{0, 0, 63, 31}));
    GLint viewport[4], bound = 0;
    GLfloat clear[4];
    glGetIntegerv(GL_VIEWPORT, viewport);
    glGetFloatv(GL_COLOR_CLEAR_VALUE, clear);
    glGetIntegerv(GL_FRAMEBUFFER_BINDING, &bound);
    EXPECT_EQ(viewport[0], 3);
    EXPECT_EQ(viewport[3], 40);
    EXPECT_EQ(clear[1], 0.5f);
    EXPECT_EQ(bound, framebuffer);
    // Viewport, clear colour, framebuffer and current context all belong to the program, which
    // goes on drawing after the snapshot.
    EXPECT_EQ(HGLContextGetCurrent(), context);
}

TEST_P(VORRenderers, KeepPicturesApartFromThoseOfTheProgram)
{
    auto context =
        given ? given : HGLContextCreate(HGLPixelFormatChoose(kHGLProfileLegacy, 24, 0, 0).get());
    HGLContextLock lock(context);
    GLPicture target(64, 64);
    GLuint buffer;
    // The buffer never gets any storage. While it is bound, GL takes the pointers of pixel
    // transfers for offsets into it, so an upload or a read that left it bound would not reach the
    // renderer's memory.
    glGenBuffers(1, &buffer);
    const std::pair<GLenum, GLint> settings[] = {{GL_UNPACK_ALIGNMENT, 8}, {GL_UNPACK_SKIP_ROWS, 1},
        {GL_PACK_ALIGNMENT, 8}, {GL_PACK_SKIP_ROWS, 1}};
    for (auto [name, value] : settings)
        glPixelStorei(name, value);
    glBindBuffer(GL_PIXEL_UNPACK_BUFFER, buffer);
    glBindBuffer(GL_PIXEL_PACK_BUFFER, buffer);

    auto scene = half();
    // Three pixels make rows of 12 bytes. The alignment of 8 would stretch them to 16 and the
    // skipped row would shift them further, so the picture comes out red just if the renderer
    // uploads with settings of its own.
    std::vector<uint32_t> red(3 * 3, 0xFF0000FF);
    scene->rootNode()->childNodes().at(0)->geometry()->firstMaterial()->diffuse()->setContents(
        HGImageCreate({.width = 3, .height = 3, .bytesPerRow = 12}, red.data(), 36));
    auto renderer = VORRenderer::rendererWithContext(context);
    renderer->setScene(scene);
    EXPECT_EQ(redPart(renderer->copySnapshotWithSize({64, 64})), (Rectangle{0, 0, 63, 31}));
    // The program's settings must still be in force after the snapshot, however the renderer
    // transferred its pixels.
    for (auto [name, value] : settings) {
        GLint kept = 0;
        glGetIntegerv(name, &kept);
        EXPECT_EQ(kept, value) << name;
    }
    glDeleteBuffers(1, &buffer);
    // Back to the defaults of GL: 4 for the alignments and 0 for the skipped rows.
    for (auto [name, value] : settings)
        glPixelStorei(name, name == GL_UNPACK_ALIGNMENT || name == GL_PACK_ALIGNMENT ? 4 : 0);
}

TEST_P(VORRenderers, DrawATreeByItself)
{
    auto context =
        given ? given : HGLContextCreate(HGLPixelFormatChoose(kHGLProfileLegacy, 24, 0, 0).get());
    auto scene = half();
    // A sibling that would fill the lower half. It must be missing from the result, since just the
    // first child is asked to draw.
    auto other = plane(kBlue, {1, 1, 1});
    other->setPosition({0, -1, 0});
    scene->rootNode()->addChildNode(other);
    HGLContextLock lock(context);
    GLPicture target(64, 64);
    glClearColor(0, 0, 0, 0);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    scene->rootNode()->childNodes().at(0)->renderInContext(context);
    auto drawn = target.read();
    EXPECT_EQ(pixelAt(drawn, 10, 10), 0xFF0000FF); // red first
    EXPECT_EQ(pixelAt(drawn, 10, 40), kNoPixel);
}

static HBRef<HCBasicAnimation> slide(double from, double to)
{
    auto animation = HCBasicAnimationCreate("position.x"_hb);
    animation->fromValue = HBNumberCreate(from);
    animation->toValue = HBNumberCreate(to);
    animation->duration = 10;
    return animation;
}

// Without a camera they look at where things are in the first picture, not at where they rest.
TEST_P(VORRenderers, SeeWhatMovesInEachOfSeveralDocuments)
{
    auto renderer = makeRenderer(nullptr);
    for (int i = 0; i < 2; i++) {
        auto scene = VORScene::scene();
        auto box = plane(kRed, {1, 1, 1});
        scene->rootNode()->addChildNode(box);
        // At rest the box lies at 0, but the animation starts it at 20. An eye placed by the
        // resting position would miss it. The second round shows that a new scene is looked at
        // afresh and not with the eye found for the first.
        scene->addSceneAnimation(slide(20, 30), "slide"_hb, box);
        VORTransaction::flush();
        renderer->setScene(scene);
        // Before its first picture the renderer has placed no eye, and a hit test finds nothing.
        EXPECT_TRUE(renderer->hitTest({0, 0}, {64, 64}, nullptr).isEmpty());
        EXPECT_GE(redPart(renderer->copySnapshotWithSize({64, 64})).right, 0) << i;
    }
}

// The other one may be a movie that is being exported, or another window.
TEST_P(VORRenderers, FindWhatTheyShowWhenOthersShowAnotherTime)
{
    for (bool usesSceneTime : {false, true}) {
        auto scene = VORScene::scene();
        auto square = plane(kRed, {0.2, 0.2, 1}), eye = makeEye(1);
        scene->rootNode()->addChildNode(square);
        scene->rootNode()->addChildNode(eye);
        // A tenth of a unit a second. At 0 seconds the centre is at -0.5, pixel 16, and at 9
        // seconds at 0.4, pixel 44.8. The square reaches 6.4 pixels to either side, so the points
        // at 16 and 45 tell the two times apart.
        auto movement = slide(-0.5, 0.5);
        movement->usesSceneTimeBase = usesSceneTime;
        int calls = 0;
        // The event is due halfway, at 5 seconds. It must be called once, when the second renderer
        // goes from 0 to 9.
        movement->animationEvents = HBArrayCreate(
            {VORAnimationEvent::animationEventWithKeyTime(0.5, [&](const auto&, const auto&, bool) {
                calls++;
            }).get()});
        square->addAnimation(movement);
        VORTransaction::flush();
        double start = ZDRTransactionGetAtomicTime();
        HBRef<VORRenderer> renderers[] = {makeRenderer(scene), makeRenderer(scene)};
        for (double time : {0., 9.}) {
            auto& renderer = renderers[time > 0];
            // Sets both clocks to the same moment, so the square stands at the same place whether
            // the animation follows the time of the scene or that of the system.
            renderer->setCurrentTime(time);
            renderer->setSystemTime(start + time);
            renderer->copySnapshotWithSize({64, 64});
        }
        EXPECT_EQ(calls, 1);
        // Going back and forth makes each renderer bring the scene to its own time again before it
        // looks. The presentation node then holds the position at the time of the renderer asked
        // last.
        for (int i : {0, 1, 0}) {
            EXPECT_EQ(renderers[i]->hitTest({16, 32}).isEmpty(), i == 1) << usesSceneTime;
            EXPECT_EQ(renderers[i]->hitTest({45, 32}).isEmpty(), i == 0) << usesSceneTime;
            EXPECT_NEAR(square->presentationNode()->position().x, i ? 0.4 : -0.5, 1e-6);
        }
        EXPECT_EQ(calls, 1); // looking back calls nothing
    }
}

// No program should: two threads that do can wait for each other. Builds that check the order of
// locks end there.
#ifdef NDEBUG
TEST_P(VORRenderers, FinishTheirPictureWhenAnotherOneIsAskedMeanwhile)
{
    struct Asker : VORSceneRendererDelegate {
        HBRef<VORRenderer> other;
        void rendererWillRenderScene(VORSceneRenderer&, const HBRef<VORScene>&, double) override
        {
            // Brings the shared scene to the other renderer's time, 0 seconds, in the middle of a
            // frame that shows 9.
            other->hitTest({16, 32});
        }
    };
    auto scene = VORScene::scene();
    auto square = plane(kRed, {0.2, 0.2, 1}), eye = makeEye(1);
    scene->rootNode()->addChildNode(square);
    scene->rootNode()->addChildNode(eye);
    auto movement = slide(-0.5, 0.5);
    movement->usesSceneTimeBase = true;
    square->addAnimation(movement);
    auto asker = HBCreate<Asker>();
    asker->other = makeRenderer(scene);
    asker->other->copySnapshotWithSize({64, 64});
    auto renderer = makeRenderer(scene);
    renderer->setCurrentTime(9);
    // The reference, taken before the delegate is set. The picture after it must be the same to
    // the last pixel.
    auto picture = renderer->copySnapshotWithSize({64, 64});
    renderer->setDelegate(asker);
    expectPicture(renderer->copySnapshotWithSize({64, 64}), picture, "asked", 0);
}
#endif

TEST_P(VORRenderers, FindWhatTheyShow)
{
    auto scene = VORScene::scene();
    auto square = plane(kRed, {1, 1, 1}), eye = makeEye(0);
    eye->setPosition({0, 0, 4});
    scene->rootNode()->addChildNode(square);
    scene->rootNode()->addChildNode(eye);
    auto renderer = makeRenderer(scene);
    auto picture = renderer->copySnapshotWithSize({64, 64});
    EXPECT_EQ(renderer->pointOfView(), eye); // adopted
    for (int64_t y = 0; y < 64; y += 3) {
        for (int64_t x = 0; x < 64; x++) {
            // Half a pixel is added to hit the middle of the pixel, which is also where drawing
            // decides on its colour. The row is turned over, as hit points count from the bottom.
            auto hits = renderer->hitTest({x + 0.5, 63 - y + 0.5});
            EXPECT_EQ(!hits.isEmpty(), pixelAt(picture, x, y) == kRedPixel) << x << " " << y;
        }
    }
    // From 4 units away the eye sees 4 units up and down, so a point 1 unit off the axis lies a
    // quarter of the way to the border: 32 + 32 / 4 = 40.
    VORVector3 corner = renderer->projectPoint({1, 1, 0});
    EXPECT_NEAR(corner.x, 40, 1e-6);
    EXPECT_NEAR(corner.y, 40, 1e-6);
    VORVector3 back = renderer->unprojectPoint(corner);
    EXPECT_NEAR(ZDRVector3Length(back - VORVector3{1, 1, 0}), 0, 1e-6);
    EXPECT_TRUE(renderer->isNodeInsideFrustum(square));
    square->setPosition({9, 0, 0});
    EXPECT_FALSE(renderer->isNodeInsideFrustum(square));
    // The new position has not been shown yet. The node itself is out of view at once, while its
    // presentation still stands where the last picture had it.
    EXPECT_TRUE(renderer->isNodeInsideFrustum(square->presentationNode()));
}

// Either the renderer or the camera itself can fit the planes to what is there.
TEST_P(VORRenderers, FindWhatOnlyAFittedCameraShows)
{
    auto wall = plane(kRed, {100, 100, 1}), eye = makeEye(0);
    wall->setPosition({0, 0, -500}); // five times as far as the camera sees
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(wall);
    scene->rootNode()->addChildNode(eye);
    // The renderer's setting has to come first, as it goes away with that renderer. The camera is
    // shared by both rounds and keeps its setting, so in the other order the wall would be seen
    // too early.
    for (bool isOwn : {true, false}) {
        auto renderer = makeRenderer(scene);
        // Drawing, hit tests, the frustum and projection must agree on the planes in use. A depth
        // of at most 1 means that the point is not beyond the far plane.
        auto expectSeen = [&](bool isSeen) {
            auto picture = renderer->copySnapshotWithSize({64, 64});
            EXPECT_EQ(pixelAt(picture, 32, 32), isSeen ? kRedPixel : kNoPixel);
            EXPECT_EQ(!renderer->hitTest({32.2, 32.4}).isEmpty(), isSeen);
            EXPECT_EQ(renderer->isNodeInsideFrustum(wall), isSeen);
            EXPECT_EQ(renderer->projectPoint({0, 0, -500}).z <= 1, isSeen);
        };
        expectSeen(false);
        if (isOwn)
            renderer->setAutoAdjustCamera(true);
        else
            eye->camera()->setAutomaticallyAdjustsZRange(true);
        expectSeen(true);
    }
}

// Copies 64 rows whatever the size of the picture, with their padding, so it serves for pictures
// of that height alone.
static std::vector<uint8_t> bytesOf(const HBRef<HGImage>& picture)
{
    return {picture->bytes(), picture->bytes() + picture->layout.bytesPerRow * 64};
}

// The light comes from the eye: each pixel has the cosine of the angle at which it sees the shape.
TEST_P(VORRenderers, ShadeWhatRaysMeet)
{
    auto scene = VORScene::scene();
    auto ball = VORNode::nodeWithGeometry(VORSphere::sphereWithRadius(1));
    auto ring = VORNode::nodeWithGeometry(VORTorus::torusWithRingRadius(1.7, 0.15));
    scene->rootNode()->addChildNode(ball);
    scene->rootNode()->addChildNode(ring);
    auto renderer = makeRenderer(scene);
    renderer->setAutoenablesDefaultLighting(true);
    auto picture = renderer->copySnapshotWithSize({64, 64});

    struct Meeting {
        HBRef<VORNode> node;
        double cosine = 0;
    };
    std::vector<Meeting> meetings(64 * 64);
    for (int i = 0; i < 64 * 64; i++) {
        double x = i % 64 + 0.5, y = 63 - i / 64 + 0.5;
        // Depth 0 lies on the near plane and depth 1 on the far one, so the difference is the
        // direction in which this pixel looks.
        VORVector3 from = renderer->unprojectPoint({x, y, 0});
        VORVector3 ray = renderer->unprojectPoint({x, y, 1}) - from;
        double nearest = INFINITY;
        for (VORHitTestResult* hit : renderer->hitTest({x, y})) {
            VORVector3 place = hit->worldCoordinates(), middle{};
            double distance = ZDRVector3Length(place - from);
            // Hits are compared by distance, so the result does not depend on the order in which
            // the hit test lists them.
            if (distance >= nearest)
                continue;
            nearest = distance;
            // The normal of the ball points away from its centre, the origin. For the ring it
            // points away from the nearest place on the circle inside the tube: from {1.85, 0, 0}
            // the middle is {1.7, 0, 0} and the normal {0.15, 0, 0}.
            if (hit->node() == ring)
                middle = VORVector3{place.x, 0, place.z} * (1.7 / std::hypot(place.x, place.z));
            VORVector3 normal = place - middle;
            double product = normal.x * ray.x + normal.y * ray.y + normal.z * ray.z;
            meetings[size_t(i)] = {
                hit->node(), -product / ZDRVector3Length(normal) / ZDRVector3Length(ray)};
        }
    }
    int count = 0;
    // Leaves out the first and last row, so the neighbours at -65 and +65 stay within the 4096
    // pixels: the last index is 4030, and 4030 + 65 is 4095.
    for (int i = 65; i < 64 * 63 - 1; i++) {
        auto& [node, cosine] = meetings[size_t(i)];
        bool isInside = node != nullptr;
        // A pixel counts if its eight neighbours show the same shape. At an outline the colour may
        // be that of another shape or of the background.
        for (int next : {-65, -64, -63, -1, 1, 63, 64, 65})
            isInside &= meetings[size_t(i + next)].node == node;
        if (!isInside)
            continue;
        count++;
        EXPECT_NEAR(pixelAt(picture, i % 64, i / 64) & 255, 255 * cosine, 16)
            << i % 64 << " " << i / 64;
    }
    // Makes sure that the loop has compared a good number of pixels and has not skipped nearly all
    // of them.
    EXPECT_GT(count, 300);

    auto eye = makeEye(0);
    eye->setPosition({0, 1, 3});
    scene->rootNode()->addChildNode(eye);
    // The renderer has used an eye of its own so far. The one added here is saved with the scene,
    // so the loaded copy can be seen from the same place.
    renderer->setPointOfView(eye);
    picture = renderer->copySnapshotWithSize({64, 64});
    TemporaryFolder folder;
    auto url = HBURLCreateWithFileSystemPath(folder / "ball.zdr");
    ASSERT_TRUE(scene->writeToURL(
        url, HBDictionaryCreate({{VORSceneSourceFormat, VORSceneSourceFormatZDR}})));
    auto loaded = makeRenderer(VORScene::sceneWithURL(url));
    // This is a setting of the renderer and not of the scene, so it has to be made again before
    // the pictures can match byte for byte.
    loaded->setAutoenablesDefaultLighting(true);
    EXPECT_EQ(bytesOf(loaded->copySnapshotWithSize({64, 64})), bytesOf(picture));
}

TEST_P(VORRenderers, ShowWhatAppearsWhileTheirSceneIsSaved)
{
    TemporaryFolder folder;
    for (const char* name : {"scene.zdr", "scene.dae"}) {
        auto scene = VORScene::scene();
        auto hidden = plane(kRed, {0.5, 1, 1}), added = plane(kRed, {0.5, 1, 1});
        hidden->setPosition({-0.5, 0, 0});
        hidden->setHidden(true);
        added->setPosition({0.5, 0, 0});
        scene->rootNode()->addChildNode(makeEye(1));
        scene->rootNode()->addChildNode(hidden);
        auto renderer = makeRenderer(scene);
        renderer->render();
        ASSERT_TRUE(scene->writeToURL(HBURLCreateWithFileSystemPath(folder / name), nullptr,
            nullptr, [&](float, HBError*, bool*) {
                // The progress callback may come more than once, but the change is made the first
                // time, while the file is being written.
                if (!hidden->isHidden())
                    return;
                hidden->setHidden(false);
                scene->rootNode()->addChildNode(added);
                // Sends the changes out in the middle of saving instead of leaving them for later.
                // They must still reach the renderer, which has already drawn the scene without
                // them.
                VORTransaction::flush();
            }));
        // The two planes are one unit wide each and stand side by side, so the picture is full of
        // red when both have appeared.
        EXPECT_EQ(redPart(renderer->copySnapshotWithSize({64, 64})), (Rectangle{0, 0, 63, 63}))
            << name;
    }
}

// Clears the test's own reference from inside the frame, which drops the last one that the test
// holds.
struct Releaser : VORSceneRendererDelegate {
    HBRef<VORRenderer>* last = nullptr;
    void rendererDidRenderScene(VORSceneRenderer&, const HBRef<VORScene>&, double) override
    {
        *last = nullptr;
    }
};

TEST_P(VORRenderers, MayGoWhileTheyDraw)
{
    auto renderer = makeRenderer(half());
    // The context is kept beyond the renderer, so that the texture's name can still be asked about
    // at the end. The name itself must be read while the renderer exists.
    HBRef<HGLContext> context = renderer->context();
    uint32_t texture = renderer->offscreenTextureID();
    auto releaser = HBCreate<Releaser>();
    releaser->last = &renderer;
    renderer->setDelegate(releaser);
    // The renderer loses its owner during this call and must last until the frame is finished.
    // Afterwards its texture has to be gone from the context.
    renderer->render();
    EXPECT_FALSE(renderer);
    HGLContextLock lock(context);
    EXPECT_FALSE(glIsTexture(texture));
}

// The second renderer gets its GL context when the texture has been attached.
TEST_P(VORRenderers, ShowTexturesOfTheProgram)
{
    auto format =
        HGLPixelFormatChoose(GetParam() ? kHGLProfile3_2Core : kHGLProfileLegacy, 24, 0, 0);
    auto context = HGLContextCreate(format);
    // Shares its objects with the first context, so a texture made in one can be drawn in the
    // other.
    auto sibling = HGLContextCreate(format, context);
    uint32_t texture = 0;
    {
        HGLContextLock lock(sibling);
        const uint8_t red[] = {255, 0, 0, 255};
        glGenTextures(1, &texture);
        glBindTexture(GL_TEXTURE_2D, texture);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, red);
        // The default filter of GL needs smaller levels, and without them a texture with one level
        // is incomplete and cannot be sampled.
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        // The upload must be complete before another context reads the texture.
        glFinish();
    }
    auto scene = half();
    auto node = scene->rootNode()->childNodes().at(0);
    auto material = node->geometry()->firstMaterial();
    material->diffuse()->setContents(HGColorCreate(0, 0, 1));
    auto first = VORRenderer::offscreenRendererWithSize({64, 64}, context);
    first->setScene(scene);
    // Draws once in blue, so that the texture later replaces contents that this renderer has
    // already used.
    first->render();
    material->diffuse()->setContents(
        VORTextureContentWithGLInfo(sibling, texture, GL_TEXTURE_2D, {1, 1}));
    const Rectangle upperHalf{0, 0, 63, 31};
    EXPECT_EQ(redPart(first->copySnapshotWithSize({64, 64})), upperHalf);
    auto second = VORRenderer::offscreenRendererWithSize({64, 64}, context);
    second->setScene(scene);
    EXPECT_EQ(redPart(second->copySnapshotWithSize({64, 64})), upperHalf);
    material->diffuse()->setContents(HGColorCreate(1, 0, 0));
    EXPECT_EQ(redPart(first->copySnapshotWithSize({64, 64})), upperHalf);
}

// To the right, left, up, down, behind the eye and ahead of it.
static constexpr uint32_t kSides[] = {
    0xFFFF0000, 0xFF00FFFF, 0xFF00FF00, 0xFFFF00FF, 0xFF0000FF, 0xFFFFFF00};

// One picture of a single pixel for each side, in the order of kSides. The colours are taken apart
// into red, green, blue and alpha, as images store them.
static HBRef<HBObject> makeSurroundings()
{
    auto pictures = HBMutableArrayCreate();
    for (uint32_t color : kSides) {
        uint8_t pixel[] = {uint8_t(color >> 16), uint8_t(color >> 8), uint8_t(color), 255};
        pictures->append(HGImageCreate({.width = 1, .height = 1, .bytesPerRow = 4}, pixel, 4));
    }
    return pictures;
}

TEST_P(VORRenderers, SurroundTheSceneWithSixPictures)
{
    auto scene = VORScene::scene();
    auto eye = makeEye(0);
    scene->rootNode()->addChildNode(eye);
    scene->background()->setContents(makeSurroundings());
    auto renderer = makeRenderer(scene);
    // The eye looks along -z when not turned. Turning it by -90 degrees about y makes it look
    // along +x, to the right, so turn number i faces side number i.
    const VORVector4 turns[] = {{0, 1, 0, -M_PI_2}, {0, 1, 0, M_PI_2}, {1, 0, 0, M_PI_2},
        {1, 0, 0, -M_PI_2}, {0, 1, 0, M_PI}, {0, 1, 0, 0}};
    for (int i = 0; i < 6; i++) {
        eye->setRotation(turns[i]);
        EXPECT_EQ(pixelAt(renderer->copySnapshotWithSize({64, 64}), 32, 32), kSides[i]) << i;
    }
}

TEST_P(VORRenderers, MirrorWhatIsBehindTheEye)
{
    auto scene = VORScene::scene();
    // Black, so that the colour in the middle comes from the reflection alone.
    auto mirror = plane({0, 0, 0, 1}, {1, 1, 1});
    scene->rootNode()->addChildNode(mirror);
    scene->rootNode()->addChildNode(makeEye(1));
    auto renderer = makeRenderer(scene);
    mirror->geometry()->firstMaterial()->reflective()->setContents(makeSurroundings());
    // The pictures stand upright, wherever up is.
    const std::pair<ZDRVector3, int> cases[] = {
        {{0, 1, 0}, 4}, {{0, 0, 1}, 2}, {{0, 0, -1}, 3}, {{0, -1, 0}, 5}};
    for (const auto& [up, side] : cases) {
        ZDRSceneSetUpAxis(scene->sceneRef().get(), up);
        EXPECT_EQ(pixelAt(renderer->copySnapshotWithSize({64, 64}), 32, 32), kSides[side]) << side;
    }
    // The single picture below needs y as the upward direction again.
    ZDRSceneSetUpAxis(scene->sceneRef().get(), {0, 1, 0});

    // A single picture lies around a ball. Its middle is what the eye sees ahead.
    std::vector<uint32_t> pixels(64 * 64, 0xFF0000FF);
    // Fills a square of 16 by 16 pixels around the middle, rows and columns 24 to 39. Its red and
    // blue differ, 0x20 and 0x10 in the order of the image's bytes, so the expected value also
    // shows that the two are not swapped.
    for (size_t i = 0; i < 256; i++)
        pixels[(24 + i / 16) * 64 + 24 + i % 16] = 0xFF10FF20;
    mirror->geometry()->firstMaterial()->reflective()->setContents(
        HGImageCreate({.width = 64, .height = 64, .bytesPerRow = 256}, pixels.data(), 64 * 256));
    EXPECT_EQ(pixelAt(renderer->copySnapshotWithSize({64, 64}), 32, 32), 0xFF20FF10);
}

TEST_P(VORRenderers, TellTheProgramOfAMaterial)
{
    auto scene = half();
    auto renderer = makeRenderer(scene);
    auto node = scene->rootNode()->childNodes().at(0);
    auto material = node->geometry()->firstMaterial();
    EXPECT_TRUE(renderer->copySnapshotWithSize({64, 64}));
    auto program = renderer->programWithNode(node, material);
    ASSERT_TRUE(program);
    material->setProgram(program); // as if it were the application's own
    EXPECT_TRUE(program->vertexShader()->text().find("gl_Position") != std::string::npos);
    EXPECT_TRUE(program->fragmentShader()->text().find("main") != std::string::npos);
    // A node that does not carry the material has no program for it.
    EXPECT_EQ(renderer->programWithNode(VORNode::node(), material), nullptr);
}

TEST_P(VORRenderers, PrepareWhatTheyWillShow)
{
    auto scene = half();
    for (int i = 0; i < 20; i++) {
        auto node = plane(kBlue, {0.1, 0.1, 1});
        // The pixels differ from one picture to the next, so none can stand in for another and all
        // have to be uploaded.
        uint8_t pixel[] = {uint8_t(i), 0, 0, 255};
        node->geometry()->firstMaterial()->diffuse()->setContents(
            HGImageCreate({.width = 1, .height = 1, .bytesPerRow = 4}, pixel, 4));
        scene->rootNode()->addChildNode(node);
    }
    auto renderer = makeRenderer(scene);
    EXPECT_TRUE(renderer->prepareObject(scene));
    // Refers to the live numbers, which are compared again after the frame. A frame that follows
    // the preparation must create no further buffers or textures.
    const ZDRRendererContextStats& stats = renderer->engineContext()->rendererContext->stats;
    uint32_t buffers = stats.vboCount, textures = stats.texCount;
    renderer->render();
    EXPECT_EQ(stats.vboCount, buffers);
    EXPECT_EQ(stats.texCount, textures);
    // The function is asked whether to stop. As it says yes, the preparation counts as not done.
    EXPECT_FALSE(renderer->prepareObject(scene, [] { return true; }));
}

// The clock by itself

TEST(VORRenderer, AdvancesTheClockOfTheScene)
{
    struct Case {
        double start, end;
        float speed;
        bool loops;
        double before, passed, after;
        bool isPlaying = true;
    };
    // With loops the time wraps by the length of the scene: from 9.5 one second leads to 10.5 and
    // so to 0.5, and in a scene from 2 to 5, 5.5 becomes 2.5. Without loops it stops at 10 and
    // playing ends. A time before the start is first raised to it, 0 to 3 and then 3.5. A scene
    // without length stays at 0.
    const Case cases[] = {
        {0, 10, 1, true, 9.5, 1, 0.5},
        {2, 5, 1, true, 5, 0.5, 2.5},
        {0, 10, 1, false, 9.5, 1, 10, false},
        {0, 10, 2, true, 1, 1, 3},
        {3, 10, 1, true, 0, 0.5, 3.5},
        {0, 0, 1, true, 0, 1, 0},
    };
    for (const Case& test : cases) {
        auto scene = VORScene::scene();
        scene->setStartTime(test.start);
        scene->setEndTime(test.end);
        scene->setPlaybackSpeed(test.speed);
        auto renderer = VORRenderer::rendererWithContext(nullptr);
        renderer->setScene(scene);
        renderer->setLoops(test.loops);
        renderer->setCurrentTime(test.before);
        // The time set above takes effect with the flush, so it must come before playing begins.
        VORTransaction::flush();
        renderer->play();
        // The first system time is the point to count from, and the second moves the clock by the
        // difference times the speed.
        renderer->setSystemTime(0);
        renderer->setSystemTime(test.passed);
        EXPECT_DOUBLE_EQ(renderer->currentTime(), test.after);
        EXPECT_EQ(renderer->isPlaying(), test.isPlaying);
        renderer->stop();
        EXPECT_EQ(renderer->currentTime(), test.start);
    }
}

TEST(VORRenderer, SetsTheTimeWithTheNextFlush)
{
    auto renderer = VORRenderer::rendererWithContext(nullptr);
    renderer->setScene(VORScene::scene());
    int heard = 0;
    renderer->addObserver(renderer, "currentTime"_hb, [&] { heard++; });
    renderer->setCurrentTime(1.1);
    EXPECT_EQ(renderer->currentTime(), 0);
    VORTransaction::flush();
    // The time passes through single precision on its way, so 1.1 comes back as the nearest float.
    EXPECT_EQ(renderer->currentTime(), 1.100000023841858);
    EXPECT_EQ(heard, 1);
    // While frozen, the renderer ignores both the system time and a new current time, even after a
    // flush.
    renderer->setFrozen(true);
    renderer->setSystemTime(5);
    renderer->setCurrentTime(3);
    VORTransaction::flush();
    EXPECT_EQ(renderer->systemTime(), 0);
    EXPECT_EQ(renderer->currentTime(), 1.100000023841858);
}

// Those of one GL context share what they have uploaded.
TEST_P(VORRenderers, ShowBlendedShapesAsTheyAreAlsoInTheirFirstPicture)
{
    auto square = [](double side) {
        return VORNode::nodeWithNodeRef(makePlane(makeMaterial(kRed), side).get());
    };
    auto morpher = VORMorpher::morpher();
    // The node has a side of 2 and fills the picture. Its target has a side of 1 and fills rows
    // and columns 16 to 47. Weight 0 shows the first shape and weight 1 the second.
    morpher->setTargets({square(1)->geometry()});
    auto scene = VORScene::scene();
    auto node = square(2);
    node->setMorpher(morpher);
    scene->rootNode()->addChildNode(node);
    scene->rootNode()->addChildNode(makeEye(1));
    // Keeps the first renderer alive while the second draws its first picture, so that vertices
    // uploaded for weight 0 are still around and must not be shown for weight 1.
    std::vector<HBRef<VORRenderer>> renderers;
    for (auto [weight, expected] :
        {std::pair(0., Rectangle{0, 0, 63, 63}), {1., Rectangle{16, 16, 47, 47}}}) {
        morpher->setWeightForTargetAtIndex(weight, 0);
        renderers.push_back(makeRenderer(scene));
        EXPECT_EQ(redPart(renderers.back()->copySnapshotWithSize({64, 64})), expected);
    }
}

// As for what is printed. A slanted box stands on a wall, and fills a part of the picture.
TEST_P(VORRenderers, ShowWhatOthersShow)
{
    // Each setting is tried alone. The far plane at 1 gives the fitting of planes something to
    // change, while the others use a distance that leaves the scene in view.
    const struct {
        const char* name;
        void (VORRenderer::*set)(bool);
        double zFar;
    } settings[] = {
        {"fitted planes", &VORRenderer::setAutoAdjustCamera, 1},
        {"dark corners", &VORRenderer::setEnableSSAO, 100},
        {"smooth edges", &VORRenderer::setJitteringEnabled, 100},
        {"light", &VORRenderer::setAutoenablesDefaultLighting, 100},
    };
    for (const auto& [name, set, zFar] : settings) {
        auto scene = VORScene::scene();
        auto box = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0));
        box->setRotation({0, 0, 1, 0.3});
        scene->rootNode()->addChildNode(box);
        scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(VORPlane::planeWithWidth(2, 2)));
        auto eye = makeEye(0);
        eye->camera()->setZFar(zFar);
        scene->rootNode()->addChildNode(eye);

        auto other = makeRenderer(scene), renderer = makeRenderer(nullptr);
        auto plain = bytesOf(other->copySnapshotWithSize({64, 64}));
        (other.get()->*set)(true);
        auto shown = bytesOf(other->copySnapshotWithSize({64, 64}));
        // A setting that did not change the picture would make the comparison below meaningless.
        EXPECT_NE(shown, plain) << name;
        // The second renderer has no scene of its own, so the scene has to come over together with
        // the setting.
        renderer->setupSettingsWithRenderer(*other);
        EXPECT_EQ(bytesOf(renderer->copySnapshotWithSize({64, 64})), shown) << name;
    }
}
