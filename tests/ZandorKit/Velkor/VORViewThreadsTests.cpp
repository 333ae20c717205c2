/*
 * These tests let threads change a view, its scene or its camera while the main thread handles the
 * mouse and runs GTK. The first two set one thread against camera control, on a view without a
 * window. The third mixes random changes to two views in windows, then joins its threads and
 * checks that a last, known state reaches the screen. Threads are joined before the locals they
 * capture go away.
 */
#include "Host/Graphics/HGColor.h"
#include "ViewWindow.h"

#include <random>
#include <thread>

// With the mouse, so that it goes on turning.
static void throwAround(const HBRef<VOREventHandler>& handler)
{
    handler->mouseDown({.location = {10, 10}, .time = HBClockNow()});
    handler->mouseDragged({.location = {14, 12}, .time = HBClockNow()});
    handler->mouseUp({.location = {14, 12}, .time = HBClockNow()});
}

// It looks through the scene's own camera at first.
static HBRef<VORView> makeTurnableView()
{
    auto view = VORView::viewWithFrame({0, 0, 200, 200});
    view->setScene(makeHalf());
    view->setAllowsCameraControl(true);
    // Commits the scene, so that the callers find its camera as the point of view right away.
    VORTransaction::flush();
    return view;
}

// The node belongs to that thread. The user turns a copy of what it shows.
TEST(VORViewThreads, TurnTheSceneWhileAThreadMovesItsCamera)
{
    auto view = makeTurnableView();
    auto eye = view->pointOfView();
    ASSERT_TRUE(eye);
    std::atomic<bool> isOver = false;
    std::thread owner([&] {
        for (int i = 0; !isOver; i++) {
            eye->setName(HBStringCreateWithFormat("eye %d", i));
            // Position, camera and field of view differ from the round before, so the main thread
            // may meet the node in any state: z switches between 5 and 6, and the angle runs from
            // 30 to 89.
            eye->setPosition({0, 0, 5.0 + i % 2});
            eye->setCamera(VORCamera::camera());
            eye->camera()->setYFov(30 + i % 60);
            VORTransaction::flush();
        }
    });
    for (int i = 0; i < 1000; i++) {
        // Every other drag begins with Alt held, so that both kinds of camera movement are tried.
        uint32_t modifiers = i % 2 ? uint32_t(kVOREventAlt) : 0;
        auto handler = view->eventHandler();
        handler->mouseDown({.location = {10, 10}, .modifiers = modifiers, .time = HBClockNow()});
        handler->mouseDragged({.location = {14, 12}, .time = HBClockNow()});
        // The drag has put a copy in the place of the thread's node. Resetting drops it, so that
        // the next round has to copy again while the node changes.
        EXPECT_NE(view->pointOfView(), eye);
        view->resetBrowseMode();
    }
    isOver = true;
    owner.join();
}

// The scene's own camera stays where it is, also when the view looks through it again.
TEST(VORViewThreads, ChooseTheCameraDuringAPan)
{
    auto view = makeTurnableView();
    auto eye = view->pointOfView();
    ASSERT_TRUE(eye);
    std::atomic<bool> isOver = false;
    std::thread owner([&] {
        // Odd rounds choose the scene's camera and even ones none, so the choice may change
        // between any two steps of a drag.
        for (int i = 0; !isOver; i++)
            view->setPointOfView(i % 2 ? eye : nullptr);
    });
    auto handler = view->eventHandler();
    for (int i = 0; i < 3000; i++) {
        handler->mouseDown({.location = {10, 10}, .modifiers = kVOREventAlt});
        // Nine steps, from 11 to 19, give the other thread time to switch in the middle of a pan.
        for (double x = 11; x < 20; x++)
            handler->mouseDragged({.location = {x, 10}});
    }
    isOver = true;
    owner.join();
    // This is where makeHalf put the camera. A pan that moved the node itself and not a copy would
    // show here.
    EXPECT_EQ(eye->position(), VORVector3(0, 0, 5));
}

// Two views of one scene in two windows, while other threads change what they show. Each round has
// a new seed.
TEST(VORViewThreads, CanChangeWhatIsShownMeanwhile)
{
    static constexpr double kSeconds = 3;
    auto scene = makeHalf();
    scene->setEndTime(1);
    auto node = scene->rootNode()->childNodeWithName("half"_hb);
    auto other = makeHalf();
    HBRef<VORView> views[] = {VORView::view(), VORView::view()};
    for (const auto& view : views) {
        view->setScene(scene);
        view->setAllowsCameraControl(true);
        view->setJitteringEnabled(true);
    }
    ViewWindow first(views[0]), second(views[1]);

    unsigned seed = std::random_device()();
    // Prints the seed if a check below fails, so that the random choices can be repeated, though
    // not the timing of the threads.
    SCOPED_TRACE(seed);
    double end = HBClockNow() + kSeconds;
    std::vector<std::thread> threads;
    // Each thread has its own generator, as one can't be shared without a lock. Capturing it by
    // value and drawing from it needs a mutable lambda.
    threads.emplace_back([&, random = std::minstd_rand(seed)]() mutable {
        while (HBClockNow() < end) {
            VORTransaction::begin();
            // About half of the moves are animated and the others take effect at once.
            VORTransaction::setAnimationDuration(random() % 2 ? 0.1 : 0);
            node->setPosition({0, double(random() % 100) / 100, 0});
            VORTransaction::commit();
            std::this_thread::sleep_for(std::chrono::milliseconds(random() % 300));
        }
    });
    threads.emplace_back([&, random = std::minstd_rand(seed + 1)]() mutable {
        while (HBClockNow() < end) {
            const auto& view = views[random() % 2];
            // Hit tests read the scene while the other thread moves the plane and the main thread
            // may exchange the scene.
            view->hitTest({32, 48});
            view->setBackgroundColor(HGColorCreateWithGray(double(random() % 2)));
            view->setPlaying(random() % 2);
            view->setCurrentTime(0.5);
            VORTransaction::flush();
            std::this_thread::sleep_for(std::chrono::milliseconds(random() % 300));
        }
    });
    // What touches windows or the mouse stays on this thread, because GTK may be used from its
    // main thread only.
    std::minstd_rand random(seed + 2);
    while (HBClockNow() < end) {
        const auto& view = views[random() % 2];
        switch (random() % 6) {
        case 0:
            // Both views share these two scenes, so they show sometimes the same one and sometimes
            // different ones.
            view->setScene(view->scene() == scene ? other : scene);
            break;
        case 1:
            view->switchToNextCamera();
            break;
        case 2:
            view->rotateOf(10);
            break;
        case 3:
            // Sides from 32 to 95 make the view change its size while it draws.
            gtk_window_set_default_size(
                GTK_WINDOW(first.window), 32 + int(random() % 64), 32 + int(random() % 64));
            break;
        case 4:
            view->drawRect();
            break;
        case 5:
            throwAround(view->eventHandler());
            break;
        }
        // Up to 99 ms, in which GTK lays out and draws. At 0 the next change follows almost
        // immediately.
        runLoopFor(double(random() % 100) / 1000);
    }
    // All threads must be done before the last state is set, or a late one could change the
    // background or play again.
    for (std::thread& thread : threads)
        thread.join();
    for (const auto& view : views) {
        view->pause();
        view->setScene(nullptr);
        view->setBackgroundColor(HGColorCreate(0, 0, 1));
    }
    // Without a scene only the background is left, so the first pixel must be opaque blue:
    // 0xFF0000FF.
    EXPECT_TRUE(waitUntil([&] {
        auto picture = second.picture();
        return picture && *reinterpret_cast<const uint32_t*>(picture->bytes()) == 0xFF0000FF;
    }));
}
