/*
 * Puts views into GTK windows and judges their drawing by how often a delegate hears of a frame
 * and by the pixels that a window then shows. The tests alternate waits for a condition with fixed
 * pauses; a pause before a counter is read lets frames under way end, so that later ones can be
 * told from them. Views may call their delegates on another thread while a test reads the numbers,
 * hence the locks and atomics. The last tests compare pictures refined in many passes with an
 * offscreen one.
 */
#include "Host/Base/HBQueue.h"
#include "Host/Graphics/HGColor.h"
#include "ViewWindow.h"
#include "ZandorKit/context/VORRendererOwnerInternal.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"

#include <chrono>
#include <memory>
#include <random>
#include <semaphore>
#include <thread>

// When frames are drawn.

static HBRef<VORNode> halfOf(const HBRef<VORView>& view)
{
    return view->scene()->rootNode()->childNodeWithName("half"_hb);
}

static uint32_t pixelAt(const HBRef<HGImage>& picture, int64_t x, int64_t y)
{
    // Rows must follow each other without padding: in a picture 64 wide, (32, 48) is pixel 48 * 64
    // + 32 = 3104. Without a picture the answer is 0, neither opaque red nor white, so a wait for
    // these goes on.
    return picture
        ? reinterpret_cast<const uint32_t*>(picture->bytes())[y * picture->layout.width + x]
        : 0;
}

TEST(VORDrawing, RestsUntilSomethingChangesAndMissesNothing)
{
    auto view = VORView::view();
    auto frames = HBCreate<FrameCounter>();
    view->setDelegate(frames);
    view->setScene(makeHalf());
    ViewWindow window(view);
    ASSERT_TRUE(waitUntil([&] { return showsHalf(window.picture()); }));
    runLoopFor(0.3);
    int count = frames->count;
    runLoopFor(0.3);
    EXPECT_EQ(frames->count, count);
    halfOf(view)->setPosition({0, -0.5, 0});
    VORTransaction::flush();
    ASSERT_TRUE(waitUntil([&] { return pixelAt(window.picture(), 32, 48) == 0xFFFF0000; }));
    runLoopFor(0.3);
    EXPECT_EQ(frames->count, count + 1);

    // It goes up and down. The middle of the picture is red when it is down.
    unsigned seed = std::random_device()();
    std::minstd_rand random(seed);
    auto half = halfOf(view);
    for (int i = 0; i < 200; i++) {
        // The change comes from outside the main thread. It is flushed by the thread that made it,
        // and the join makes sure of that before the wait starts. Move 0 goes to -0.5 and expects
        // red, move 1 to 0.5 and expects white, so a single lost change leaves the wrong colour.
        std::thread([&] {
            half->setPosition({0, i % 2 ? 0.5 : -0.5, 0});
            VORTransaction::flush();
        }).join();
        uint32_t lower = i % 2 ? 0xFFFFFFFF : 0xFFFF0000;
        ASSERT_TRUE(waitUntil([&] { return pixelAt(window.picture(), 32, 48) == lower; }))
            << "move " << i << ", seed " << seed;
        runLoopFor(double(random() % 20) / 1000);
    }
}

namespace {

// Says after each frame that another one is due that many seconds later.
struct Schedule : VORSceneRendererDelegate {
    void rendererWillRenderScene(
        VORSceneRenderer& renderer, const HBRef<VORScene>&, double) override
    {
        auto view = HBCast<VORView>(renderer.object());
        std::lock_guard lock(mutex);
        times.push_back(HBClockNow());
        // Reckoned from the time just stored. While the delay is still INFINITY the sum is too, so
        // no further frame becomes due.
        ZDREngineContextSetNextFrameTime(
            view->renderer()->engineContext().get(), times.back() + delay);
    }
    size_t count()
    {
        std::lock_guard lock(mutex);
        return times.size();
    }
    // The shortest time between two frames, from that one on.
    double shortestAfter(size_t frame)
    {
        std::lock_guard lock(mutex);
        // Stays INFINITY until a later frame is stored, so a wait for a gap below some delay can't
        // succeed too early. With frame 8 the first gap is times[9] - times[8].
        double shortest = INFINITY;
        for (size_t i = frame + 1; i < times.size(); i++)
            shortest = std::min(shortest, times[i] - times[i - 1]);
        return shortest;
    }
    void setDelay(double seconds)
    {
        std::lock_guard lock(mutex);
        delay = seconds;
    }

private:
    std::mutex mutex;
    double delay = INFINITY;
    std::vector<double> times;
};

} // namespace

// On a busy machine a frame may take so long that the next one is due soon when it ends.
TEST(VORDrawing, FollowsTheDisplayOnlyWhenTheNextFrameIsDueSoon)
{
    // Lies between the two delays. With 0.2 the view should follow the display, so some gap
    // becomes shorter than 0.2. With 0.6 it should wait, and the frames must be more than 0.6 -
    // 0.25 = 0.35 seconds apart.
    static constexpr double kSoon = 0.25;
    for (double delay : {0.2, 0.6}) {
        auto view = VORView::view();
        auto schedule = HBCreate<Schedule>();
        view->setDelegate(schedule);
        view->setScene(makeHalf());
        ViewWindow window(view);
        // Only at rest: GTK has no picture of what is about to be drawn again.
        EXPECT_TRUE(waitUntil([&] { return showsHalf(window.picture()); }));
        runLoopFor(0.3);
        size_t first = schedule->count() + 3;
        schedule->setDelay(delay);
        // The new delay is read when a frame is drawn, but the view rests. This move causes that
        // frame, which then schedules the next.
        halfOf(view)->setPosition({0, -0.5, 0});
        VORTransaction::flush();
        if (delay < kSoon) {
            EXPECT_TRUE(waitUntil([&] { return schedule->shortestAfter(first) < delay; }));
        } else {
            EXPECT_TRUE(waitUntil([&] { return schedule->count() > first + 4; }));
            EXPECT_GT(schedule->shortestAfter(first), delay - kSoon);
        }
    }
}

TEST(VORDrawing, LetsAnimationsEndWhereNobodySeesThem)
{
    auto view = VORView::view();
    auto frames = HBCreate<FrameCounter>();
    view->setDelegate(frames);
    view->setScene(makeHalf());
    startToolkit();
    GtkWidget* stack = gtk_stack_new();
    GtkWidget* page = gtk_label_new("another page");
    gtk_stack_add_child(GTK_STACK(stack), view->widget());
    gtk_stack_add_child(GTK_STACK(stack), page);
    GtkWidget* window = gtk_window_new();
    gtk_window_set_child(GTK_WINDOW(window), stack);
    gtk_window_present(GTK_WINDOW(window));
    ASSERT_TRUE(waitUntil([&] { return frames->count > 0; }));
    gtk_stack_set_visible_child(GTK_STACK(stack), page);
    ASSERT_TRUE(waitUntil([&] { return !gtk_widget_get_mapped(view->widget()); }));
    runLoopFor(0.1);

    int count = frames->count;
    bool isComplete = false;
    VORTransaction::begin();
    // Both settings belong to the transaction just begun and must come before the move that they
    // are meant for. The completion has to arrive although no frame is drawn.
    VORTransaction::setAnimationDuration(0.3);
    VORTransaction::setCompletionBlock([&] { isComplete = true; });
    halfOf(view)->setPosition({0, -0.5, 0});
    VORTransaction::commit();
    EXPECT_TRUE(waitUntil([&] { return isComplete; }));
    EXPECT_EQ(frames->count, count);
    gtk_window_destroy(GTK_WINDOW(window));
}

namespace {

// Moves something for ever.
struct Mover : VOREventHandler {
    bool wantsRedraw() override
    {
        count++;
        return true;
    }
    std::atomic<int> count = 0;
};

} // namespace

TEST(VORDrawing, RestsWhereNobodySeesWhatAHandlerMoves)
{
    auto view = VORView::view();
    auto mover = HBCreate<Mover>();
    view->setEventHandler(mover);
    view->setScene(makeHalf());
    ViewWindow window(view);
    EXPECT_TRUE(waitUntil([&] { return mover->count > 5; }));
    gtk_widget_set_child_visible(window.widget, false);
    runLoopFor(0.3);
    int count = mover->count;
    runLoopFor(0.3);
    // One question may have been under way when the count was read; more would mean that the
    // hidden view goes on.
    EXPECT_LE(mover->count, count + 1);
    gtk_widget_set_child_visible(window.widget, true);
    EXPECT_TRUE(waitUntil([&] { return mover->count > count + 5; }));
}

// A movie takes its scene for each picture, and gives it back for a moment only.
TEST(VORDrawing, GoesOnWhileSomebodyHasAScene)
{
    HBRef<VORView> views[] = {VORView::view(), VORView::view()};
    HBRef<FrameCounter> frames[] = {HBCreate<FrameCounter>(), HBCreate<FrameCounter>()};
    for (int i = 0; i < 2; i++) {
        views[i]->setScene(makeHalf());
        views[i]->setDelegate(frames[i]);
        views[i]->setEventHandler(HBCreate<Mover>());
    }
    ViewWindow taken(views[0]), free(views[1]);
    EXPECT_TRUE(waitUntil([&] { return frames[0]->count > 5; }));
    auto goesOn = [](const FrameCounter& counter) {
        return waitUntil([&, first = counter.count.load()] { return counter.count > first + 5; });
    };

    // The first tells that the movie's thread holds the scene, the second lets it give the scene
    // back. While that thread runs the test uses EXPECT: an ASSERT would return and destroy a
    // joinable thread, which ends the program.
    std::binary_semaphore isTaken(0), isEnough(0);
    std::atomic<bool> isOver = false;
    std::thread movie([&, scene = views[0]->scene()] {
        {
            std::lock_guard lock(*scene);
            isTaken.release();
            isEnough.acquire();
        }
        while (!isOver) {
            // Called without the lock. Right afterwards the thread takes the scene again for 20
            // ms, and still the first view must get its frames.
            VORWaitingView::letAllDraw();
            std::lock_guard lock(*scene);
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
    });
    isTaken.acquire();
    EXPECT_TRUE(goesOn(*frames[1]));
    isEnough.release();
    EXPECT_TRUE(goesOn(*frames[0]));
    isOver = true;
    movie.join();
}

// Refinement

namespace {

// Counts passes. Each waits until the main thread has shown the picture of the last one, but not
// for ever: that thread may itself be waiting for the pass to end.
struct Passes : FrameCounter {
    void rendererWillRenderScene(
        VORSceneRenderer& renderer, const HBRef<VORScene>& scene, double time) override
    {
        FrameCounter::rendererWillRenderScene(renderer, scene, time);
        times.push_back(HBClockNow());
        // Shared with the block, because the wait may give up after 50 ms, before the main thread
        // runs it. A semaphore on the stack would be gone by then.
        auto isShown = std::make_shared<std::binary_semaphore>(0);
        HBMainQueueAsync([isShown] { isShown->release(); });
        (void)isShown->try_acquire_for(std::chrono::milliseconds(50));
    }
    std::vector<double> times; // the view's thread writes it; read when that rests
};

} // namespace

// Turned by 20 degrees.
static HBRef<VORScene> makeSlanted()
{
    auto scene = makeHalf();
    scene->rootNode()->childNodeWithName("half"_hb)->setRotation({0, 0, 1, 0.35});
    return scene;
}

static HBRef<HGImage> refinedPicture(const HBRef<VORScene>& scene)
{
    auto renderer = VORRenderer::offscreenRendererWithSize({64, 64});
    renderer->setScene(scene);
    renderer->setJitteringEnabled(true);
    return renderer->copySnapshotWithSize({64, 64});
}

// The largest difference between a picture and another one over white.
static int differenceOverWhite(const HBRef<HGImage>& picture, const HBRef<HGImage>& other)
{
    int largest = 0;
    for (int64_t i = 0; i < 64 * 64 * 4; i++) {
        // The other picture's colours are multiplied by alpha, so white adds 255 - alpha to each
        // byte. Byte 6 is in the pixel that starts at 4 and has its alpha at 7. Where that pixel
        // is empty, a white one here gives 255 - 0 - 255 = 0.
        int white = 255 - other->bytes()[i / 4 * 4 + 3];
        largest = std::max(largest, std::abs(picture->bytes()[i] - other->bytes()[i] - white));
    }
    return largest;
}

TEST(VORDrawing, RefinesAPictureThatStandsStill)
{
    auto scene = makeSlanted();
    auto view = VORView::view();
    view->setPixelFormat(VORView::defaultPixelFormatWithSampleCount(0));
    view->setScene(scene);
    auto plainFrames = HBCreate<FrameCounter>();
    view->setDelegate(plainFrames);
    ViewWindow window(view);
    ASSERT_TRUE(waitUntil([&] { return plainFrames->count > 0; }));
    runLoopFor(0.3);
    EXPECT_FALSE(view->isJitteringEnabled());

    auto refined = refinedPicture(scene);
    EXPECT_GT(differenceOverWhite(window.picture(), refined), 50);
    auto passes = HBCreate<Passes>();
    view->setDelegate(passes);
    view->setJitteringEnabled(true);
    // One plain frame and 81 passes. The passes begin after at least 0.2 seconds of stillness, and
    // after the last one the view rests.
    ASSERT_TRUE(waitUntil([&] { return passes->count >= 1 + 81; }));
    runLoopFor(0.1);
    EXPECT_EQ(passes->count, 1 + 81);
    EXPECT_GE(passes->times[1] - passes->times[0], 0.2);
    EXPECT_LE(differenceOverWhite(window.picture(), refined), 2);

    // A change in the middle begins anew.
    view->setBackgroundColor(HGColorCreate(0, 0, 0));
    ASSERT_TRUE(waitUntil([&] { return passes->count >= 82 + 1 + 40; }));
    view->setBackgroundColor(HGColorCreate(1, 1, 1));
    int before = passes->count;
    ASSERT_TRUE(waitUntil([&] { return passes->count >= before + 1 + 81; }));
    // One more than needed is allowed, as a pass over the old background may still begin after the
    // count was read.
    EXPECT_LE(passes->count, before + 2 + 81);
    runLoopFor(0.1);
    EXPECT_LE(differenceOverWhite(window.picture(), refined), 2);
}

TEST(VORDrawing, RefinesOnWhilePicturesAreSaved)
{
    auto scene = makeSlanted();
    auto refined = refinedPicture(scene);
    auto view = VORView::view();
    view->setPixelFormat(VORView::defaultPixelFormatWithSampleCount(0));
    view->setScene(scene);
    ViewWindow window(view);
    ASSERT_TRUE(waitUntil([&] { return window.picture() != nullptr; }));
    runLoopFor(0.3);
    auto passes = HBCreate<Passes>();
    view->setDelegate(passes);
    view->setJitteringEnabled(true);
    for (int saved = 0; saved < 3; saved++) {
        // At 20, 40 and 60 frames, before the 82nd, so the snapshots fall into the refinement.
        // Their other size must not spoil the passes gathered so far.
        ASSERT_TRUE(waitUntil([&] { return passes->count >= 20 * (saved + 1); }));
        EXPECT_TRUE(view->renderer()->copySnapshotWithSize({100, 50}));
    }
    ASSERT_TRUE(waitUntil([&] { return passes->count >= 1 + 81 + 3; }));
    runLoopFor(0.1);
    // The snapshots reach the same delegate and add three calls; the 81 passes are neither begun
    // anew nor cut short.
    EXPECT_EQ(passes->count, 1 + 81 + 3);
    EXPECT_LE(differenceOverWhite(window.picture(), refined), 2);
}
