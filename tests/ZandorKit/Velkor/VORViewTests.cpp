/*
 * These tests put views into real windows, run the GTK main loop until a condition holds, and then
 * check pixels, frame counts or lifetimes. Drawing goes on beside the test, so results are polled
 * and not expected at once. The tests cover snapshots, committed changes, closing and leaks,
 * interface files, hit tests and the end of the process. What must survive the end of a process
 * runs as a disabled test in a child process.
 */
#include "Host/Compositor/HCAnimation.h"
#include "Host/Graphics/HGColor.h"
#include "MemoryInUse.h"
#include "TemporaryFolder.h"
#include "ViewWindow.h"

#include <algorithm>
#include <fstream>
#include <thread>

TEST(VORView, ShowsItsSceneInAWindow)
{
    auto view = VORView::view();
    view->setScene(makeHalf());
    ViewWindow window(view);
    EXPECT_TRUE(waitUntil([&] { return showsHalf(window.picture()); }));
}

// A green plane stands behind the red one and is drawn after it.
TEST(VORView, IsSavedInAnySizeWhileItDraws)
{
    auto scene = makeHalf();
    auto front = scene->rootNode()->childNodeWithName("half"_hb), back = front->clone();
    // The geometry is copied before its material changes, so that green goes to the back plane
    // alone.
    back->setGeometry(front->geometry()->copy());
    auto green = VORMaterial::materialWithColor(HGColorCreate(0, 1, 0));
    green->setLightingModelName(VORLightingModelConstant);
    back->geometry()->setFirstMaterial(green);
    // The camera stands at z = 5 and the red plane at z = 0, so z = -1 is farther away. Since
    // green is added last, any green pixel would mean that depth was ignored.
    back->setPosition({0, 0.5, -1});
    scene->rootNode()->addChildNode(back);
    auto view = VORView::view();
    view->setScene(scene);
    ViewWindow window(view);
    ASSERT_TRUE(waitUntil([&] { return showsHalf(window.picture()); }));
    // 64 comes again after 200, so buffers have to shrink as well as grow. A side of 16 gives 128
    // pixels in each half.
    for (int side : {16, 64, 200, 64}) {
        view->setNeedsDisplay();
        auto picture = view->renderer()->copySnapshotWithSize({double(side), double(side)});
        ASSERT_TRUE(picture);
        auto pixels = reinterpret_cast<const uint32_t*>(picture->bytes());
        int64_t half = side * side / 2;
        // Bytes lie as blue, green, red, alpha, so a little-endian word reads as alpha, red,
        // green, blue: 0xFFFF0000 is opaque red.
        EXPECT_EQ(std::count(pixels, pixels + half, 0xFFFF0000), half) << side;
        EXPECT_EQ(std::count(pixels + half, pixels + 2 * half, 0xFFFFFFFF), half) << side;
    }
    // Snapshots of other sizes must not disturb what the window itself shows afterwards.
    runLoopFor(0.1);
    EXPECT_TRUE(showsHalf(window.picture()));
}

namespace {

// Saves what the view shows from within its first frame.
struct Photographer : VORSceneRendererDelegate {
    void rendererDidRenderScene(VORSceneRenderer& renderer, const HBRef<VORScene>&, double) override
    {
        // The flag is set before the snapshot is taken, so that a callback from the snapshot's own
        // rendering could not start another one.
        if (!std::exchange(hasBegun, true))
            picture =
                HBCast<VORView>(renderer.object())->renderer()->copySnapshotWithSize({64, 64});
    }
    bool hasBegun = false;
    HBRef<HGImage> picture;
};

} // namespace

TEST(VORView, CanBeSavedWithinAFrame)
{
    auto view = VORView::view();
    view->setScene(makeHalf());
    auto photographer = HBCreate<Photographer>();
    view->setDelegate(photographer);
    ViewWindow window(view);
    EXPECT_TRUE(waitUntil([&] { return showsHalf(window.picture()); }));
    EXPECT_TRUE(showsHalf(photographer->picture));
}

// The thread that draws has to wait with its next frame, which would find the camera first.
TEST(VORView, IsSavedFromACameraThatHasJustCome)
{
    auto scene = makeHalf();
    // The camera is the second child because makeHalf adds the plane first.
    auto root = scene->rootNode(), eye = root->childNodes().at(1), later = eye->clone();
    later->setPosition({0, 1, 5});
    auto view = VORView::view();
    view->setScene(scene);
    ViewWindow window(view);
    ASSERT_TRUE(waitUntil([&] { return showsHalf(window.picture()); }));
    auto context = view->context();
    // The lock is held to the end of the test, so the snapshot below is the first to meet the new
    // camera.
    HGLContextLock lock(context);
    eye->removeFromParentNode();
    root->addChildNode(later);
    auto picture = view->renderer()->copySnapshotWithSize({64, 64});
    auto pixels = reinterpret_cast<const uint32_t*>(picture->bytes());
    // From y = 1 the camera sees 0 to 2, and the plane covers 0 to 1. Red therefore fills the
    // lower 32 rows, 2048 pixels, where the old camera had it in the upper ones.
    EXPECT_EQ(std::count(pixels + 64 * 32, pixels + 64 * 64, 0xFFFF0000), 64 * 32);
}

// GTK gives it another size than it asks for, and would stretch the frame.
TEST(VORView, DrawsNothingBeforeItHasItsPlace)
{
    startToolkit();
    auto view = VORView::viewWithFrame({0, 0, 200, 100});
    auto frames = HBCreate<FrameCounter>();
    view->setDelegate(frames);
    view->setScene(makeHalf());
    GtkWidget* window = gtk_window_new();
    gtk_window_set_child(GTK_WINDOW(window), view->widget());
    gtk_window_present(GTK_WINDOW(window));
    // The main loop has not run since the window was presented, so the widget has no size yet and
    // even an explicit call must draw nothing.
    view->drawRect();
    EXPECT_EQ(frames->count, 0);
    EXPECT_TRUE(waitUntil([&] { return frames->count > 0; }));
    gtk_window_destroy(GTK_WINDOW(window));
}

TEST(VORView, IsKeptByItsWidgetAndCanBeShownAgain)
{
    // The weak reference tells when the view ends without keeping it alive.
    HBWeak<VORView> weak;
    {
        auto view = VORView::view();
        weak = view;
        {
            ViewWindow first(view);
            EXPECT_EQ(VORView::viewForWidget(first.widget), view);
            // A widget that belongs to no view gives null.
            EXPECT_EQ(VORView::viewForWidget(first.window), nullptr);
        }
        ViewWindow second(view);
        // From here on only the widget, which the second window holds, keeps the view. After the
        // first window closed, the local reference did.
        view = nullptr;
        EXPECT_TRUE(weak.get());
    }
    // The last references may go only once the main loop runs, so this waits.
    EXPECT_TRUE(waitUntil([&] { return !weak.get(); }));
}

TEST(VORView, SwitchesFromCameraToCamera)
{
    auto view = VORView::view();
    auto scene = VORScene::scene();
    std::vector<HBRef<VORNode>> eyes;
    for (int i = 0; i < 3; i++) {
        eyes.push_back(VORNode::node());
        eyes.back()->setCamera(VORCamera::camera());
        scene->rootNode()->addChildNode(eyes.back());
    }
    eyes[1]->setName("second"_hb);
    view->setScene(scene);
    // Commits the nodes before the view is asked to go through their cameras.
    VORTransaction::flush();
    // This node is not in the scene, so switching has no current camera to go on from and begins
    // with the first. After the third it wraps round to the first again.
    view->setPointOfView(VORNode::node());
    for (int expected : {0, 1, 2, 0}) {
        view->switchToNextCamera();
        EXPECT_EQ(view->pointOfView(), eyes[size_t(expected)]);
    }
    view->switchToCameraNamed("second"_hb);
    // An unknown name leaves the point of view as it was.
    view->switchToCameraNamed("nobody"_hb);
    EXPECT_EQ(view->pointOfView(), eyes[1]);
}

// Paused

// Setters ask for a frame, which may be drawn before the flush. The next one comes by itself, too.
static void expectFramesAfterCommits(VORRendererOwner& owner)
{
    auto frames = HBCreate<FrameCounter>();
    owner.setDelegate(frames);
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"SSAO", [&] { owner.setEnableSSAO(true); }},
        {"no SSAO", [&] { owner.setEnableSSAO(false); }},
        {"point of view", [&] { owner.setPointOfView(nullptr); }},
        {"time", [&] { owner.setCurrentTime(5); }},
    };
    // Each change has to bring two frames: one while the transaction is still open, and one after
    // its commit. The count is taken anew in between, once the first frames have settled, so that
    // they can't pass for the second.
    owner.setNeedsDisplay();
    for (auto& [name, change] : changes) {
        int before = frames->count;
        VORTransaction::begin();
        VORNode::node()->setHidden(true); // holds up all that follows
        change();
        ASSERT_TRUE(waitUntil([&] { return frames->count > before; })) << name;
        runLoopFor(0.05); // it rests
        before = frames->count;
        VORTransaction::commit();
        EXPECT_TRUE(waitUntil([&] { return frames->count > before; })) << name;
    }
}

static bool isHalfFaded(const HBRef<HGImage>& picture)
{
    if (!picture)
        return false;
    // Row 16, column 32 is the middle of the upper half. Red at opacity 0.5 over white leaves
    // green and blue at 127.5, which may round to 0x7F or 0x80.
    uint32_t pixel = reinterpret_cast<const uint32_t*>(picture->bytes())[16 * 64 + 32];
    return pixel == 0xFFFF7F7F || pixel == 0xFFFF8080;
}

TEST(VORView, ShowsWhatIsCommittedAfterItsFrame)
{
    auto scene = makeHalf();
    auto fade = HCBasicAnimationCreate("opacity"_hb);
    fade->fromValue = VORBoxed(1.).object;
    fade->toValue = VORBoxed(0.).object;
    fade->duration = 10;
    // The fade follows the scene's time and not the clock. At time 0 the plane is opaque; the last
    // change in expectFramesAfterCommits sets time 5 of 10, which makes it half transparent.
    fade->usesSceneTimeBase = true;
    scene->rootNode()->childNodeWithName("half"_hb)->addAnimation(fade);
    auto view = VORView::view();
    view->setScene(scene);
    ViewWindow window(view);
    ASSERT_TRUE(waitUntil([&] { return showsHalf(window.picture()); }));
    expectFramesAfterCommits(*view);
    EXPECT_TRUE(waitUntil([&] { return isHalfFaded(window.picture()); }));

    auto layer = VORLayer::layer();
    layer->setBounds({0, 0, 64, 64});
    // White lies below the layer's scene too, so that the same blended colours are expected as in
    // the view.
    layer->setBackgroundColor(HGColorCreate(1, 1, 1));
    layer->setScene(scene);
    GdkPaintable* paintable = VORLayerCreatePaintable(layer);
    GtkWidget* widget = gtk_picture_new_for_paintable(paintable);
    // The picture widget has its own reference to the paintable by now.
    g_object_unref(paintable);
    // This takes the view's widget out of the window. It stays valid, as ViewWindow holds a
    // reference until its end.
    gtk_window_set_child(GTK_WINDOW(window.window), widget);
    expectFramesAfterCommits(*layer);
    EXPECT_TRUE(waitUntil([&] { return isHalfFaded(copyPictureOfWidget(widget)); }));
}

// Ends

namespace {

// Each frame counts itself first and then takes at least 50 ms, so the window is likely to close
// while one is under way.
struct SlowDelegate : FrameCounter {
    void rendererWillRenderScene(
        VORSceneRenderer& renderer, const HBRef<VORScene>& scene, double time) override
    {
        FrameCounter::rendererWillRenderScene(renderer, scene, time);
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
};

} // namespace

TEST(VORView, CallsNobodyAfterItsWindowHasClosed)
{
    auto view = VORView::view();
    auto delegate = HBCreate<SlowDelegate>();
    view->setDelegate(delegate);
    auto scene = makeHalf();
    scene->setEndTime(10);
    view->setScene(scene);
    view->play();
    for (int i = 0; i < 3; i++) {
        int before = delegate->count;
        int after;
        {
            ViewWindow window(view);
            // Round i waits for i + 1 new frames, so that the window closes at different stages:
            // after the first, the second or the third.
            ASSERT_TRUE(waitUntil([&] { return delegate->count > before + i; }));
        }
        // Read only after the window's destructor has run. Any call that comes in the next 0.2 s
        // would raise the count and fail the test.
        after = delegate->count;
        runLoopFor(0.2);
        EXPECT_EQ(delegate->count, after);
    }
}

// A leak grows each time, unlike what drivers and threads keep for the next one.
TEST(VORView, LeavesNothingBehind)
{
    // Infinity lets the first round run. Rounds end with the first that grows by at most half a
    // megabyte: growths of 3, 0.8 and 0.2 would pass after three rounds. A steady leak fails all
    // five.
    double growth = INFINITY;
    for (int round = 0; round < 5 && growth > 0.5; round++) {
        double before = megabytesInUse();
        for (int i = 0; i < 20; i++) {
            auto view = VORView::view();
            view->setScene(makeHalf());
            ViewWindow window(view);
            ASSERT_TRUE(waitUntil([&] { return window.picture() != nullptr; }));
        }
        // Gives the main loop time for cleaning up that closed windows have left to it.
        runLoopFor(0.1);
        growth = megabytesInUse() - before;
    }
    EXPECT_LE(growth, 0.5);
}

TEST(VORView, PlaysOnWhileProgramsKeepItsPictures)
{
    auto view = VORView::view();
    auto scene = makeHalf();
    scene->setEndTime(10);
    auto frames = HBCreate<FrameCounter>();
    view->setDelegate(frames);
    view->setScene(scene);
    view->play();
    ViewWindow window(view);
    std::vector<GdkPaintable*> kept;
    GdkPaintable* widget = gtk_widget_paintable_new(window.widget);
    for (int i = 0; i < 5; i++) {
        int count = frames->count;
        ASSERT_TRUE(waitUntil([&] { return frames->count > count + 3; }));
        // The image is a fixed copy of the current state, which holds on to what the frame was
        // drawn into. Keeping five of them deprives the view of five frames' buffers if it would
        // reuse them.
        kept.push_back(gdk_paintable_get_current_image(widget));
    }
    int count = frames->count;
    // Ten more frames must come while all five images are still held. A view that waited for their
    // release would stop here.
    EXPECT_TRUE(waitUntil([&] { return frames->count > count + 10; }));
    for (GdkPaintable* picture : kept)
        g_object_unref(picture);
    g_object_unref(widget);
}

// Interface files

TEST(VORView, IsMadeByInterfaceFilesAndFollowsBindings)
{
    // No ViewWindow is made here, so the toolkit has to be started before the builder creates
    // widgets.
    startToolkit();
    TemporaryFolder folder;
    std::string path = folder.path / "half.zdr";
    ASSERT_TRUE(makeHalf()->writeToURL(HBURLCreateWithFileSystemPath(path)));
    GtkBuilder* builder = gtk_builder_new_from_string(R"(<interface>
        <object class="GtkEntryBuffer" id="entry"/>
        <object class="VORView" id="view">
          <property name="loops">false</property>
          <property name="allows-camera-control">true</property>
          <property name="wants-multisampling">false</property>
          <property name="background-color">#f00</property>
          <property name="path" bind-source="entry" bind-property="text"/>
        </object></interface>)",
        -1);
    // The builder owns its objects. This reference is the test's own and is released at the end,
    // after the builder.
    auto widget = GTK_WIDGET(g_object_ref(gtk_builder_get_object(builder, "view")));
    auto entry = GTK_ENTRY_BUFFER(gtk_builder_get_object(builder, "entry"));
    auto view = VORView::viewForWidget(widget);
    ASSERT_TRUE(view);
    EXPECT_EQ(view->widget(), widget);
    EXPECT_FALSE(view->loops());
    EXPECT_TRUE(view->allowsCameraControl());
    EXPECT_EQ(view->pixelFormat()->samples, 0);
    EXPECT_EQ(view->backgroundColor()->green, 0);

    // The entry's text reaches the view's path through the binding, and the scene is there as soon
    // as the call returns.
    gtk_entry_buffer_set_text(entry, path.c_str(), -1);
    ASSERT_TRUE(view->scene());
    EXPECT_TRUE(view->scene()->rootNode()->childNodeWithName("half"_hb));
    // A path that can't be read clears the scene; the earlier one doesn't stay.
    gtk_entry_buffer_set_text(entry, "/nowhere", -1);
    EXPECT_FALSE(view->scene());

    // The other way: a toggle bound to the view follows the program.
    GtkWidget* toggle = gtk_toggle_button_new();
    // The toggle has no parent to take its floating reference, so the test takes it.
    g_object_ref_sink(toggle);
    g_object_bind_property(widget, "playing", toggle, "active", G_BINDING_DEFAULT);
    view->play();
    EXPECT_TRUE(waitUntil([&] { return gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(toggle)); }));
    g_object_unref(toggle);
    g_object_unref(builder);
    g_object_unref(widget);
}

// The upper half is one colour. Files that are there stay.
TEST(VORView, SavesAPictureOfWhatHitTestsFind)
{
    const std::filesystem::path desktop = g_get_user_special_dir(G_USER_DIRECTORY_DESKTOP);
    std::filesystem::create_directory(desktop);
    std::ofstream(desktop / "output0.png") << "somebody's";
    auto view = VORView::viewWithFrame({0, 0, 16, 16});
    view->setScene(makeHalf());
    VORTransaction::flush();
    view->testHitTest();
    // The text written above has ten characters. The same length shows that the file was left
    // alone, and the picture goes to the next free number.
    EXPECT_EQ(HBFileRead((desktop / "output0.png").string())->length(), 10);
    GdkPixbuf* picture = gdk_pixbuf_new_from_file((desktop / "output1.png").c_str(), nullptr);
    ASSERT_TRUE(picture);
    auto isBlack = [&](int y) {
        // Rows may be padded, so the step from row to row is the stride and not the width times
        // the channels.
        const guchar* row = gdk_pixbuf_get_pixels(picture) + y * gdk_pixbuf_get_rowstride(picture);
        const guchar* pixel = row + 8 * gdk_pixbuf_get_n_channels(picture);
        return !pixel[0] && !pixel[1] && !pixel[2];
    };
    // The plane ends at row 8 of 16. Rows 2 and 13 lie well away from that edge, and column 8 is
    // in the middle.
    EXPECT_FALSE(isBlack(2));
    EXPECT_TRUE(isBlack(13));
    g_object_unref(picture);
}

// Run by the test below.
TEST(VORView, DISABLED_EndsTheProcess)
{
    auto view = VORView::view();
    auto scene = makeHalf();
    scene->setEndTime(10);
    auto frames = HBCreate<FrameCounter>();
    view->setDelegate(frames);
    view->setScene(scene);
    view->play();
    ViewWindow window(view);
    // The process should end in the midst of playing, so a few frames must have been drawn first.
    waitUntil([&] { return frames->count > 3; });
    // Exit runs the destructors of statics but not those of locals, so the window and the playing
    // view are still there while the process ends.
    std::exit(0);
}

TEST(VORView, MayPlayWhenTheProcessEnds)
{
    // Whether drawing collides with the end depends on timing, hence several tries. A crash or a
    // failure makes the child's status nonzero.
    for (int i = 0; i < 4; i++)
        EXPECT_EQ(runDisabledTest("VORView.DISABLED_EndsTheProcess"), 0);
}

TEST(VORView, CanPrepareItsSceneBeforeItIsShown)
{
    // The view gets no window here, so nothing else would start the toolkit.
    startToolkit();
    auto view = VORView::view();
    auto scene = makeHalf();
    EXPECT_TRUE(view->prepareObject(scene));
}
