/*
 * Checks what GTK gets to draw from layers that are wrapped in paintables. A helper takes a
 * paintable's snapshot and renders it with cairo into 64 x 64 pixels, and the tests look in the
 * middle column for red and white rows. A new picture takes a while to arrive, so they poll for
 * it. They own the paintable references they get and give them back, and where a scene and a layer
 * show each other they take the layer out of the material at the end.
 */
#include "ViewWindow.h"

#include "Host/Compositor/HCAnimation.h"
#include "Host/Graphics/HGColor.h"
#include "TemporaryFolder.h"

#include <thread>

// What GTK draws, 64 x 64 pixels, from the top.
static std::vector<uint32_t> picture(GdkPaintable* paintable)
{
    // Zeros, so a paintable that draws nothing gives pixels that are neither red nor white, and a
    // wait goes on. Cairo writes straight into this memory, 64 * 4 = 256 bytes a row, so the
    // vector must outlive the surface.
    std::vector<uint32_t> pixels(64 * 64);
    GtkSnapshot* snapshot = gtk_snapshot_new();
    gdk_paintable_snapshot(paintable, snapshot, 64, 64);
    GskRenderNode* node = gtk_snapshot_free_to_node(snapshot);
    if (!node)
        return pixels;
    cairo_surface_t* surface = cairo_image_surface_create_for_data(
        reinterpret_cast<unsigned char*>(pixels.data()), CAIRO_FORMAT_ARGB32, 64, 64, 64 * 4);
    cairo_t* context = cairo_create(surface);
    gsk_render_node_draw(node, context);
    gsk_render_node_unref(node);
    cairo_destroy(context);
    cairo_surface_destroy(surface);
    return pixels;
}

static HBRef<VORLayer> makeLayer(const HBRef<VORScene>& scene)
{
    auto layer = VORLayer::layer();
    layer->setBounds({0, 0, 64, 64});
    layer->setBackgroundColor(HGColorCreate(1, 1, 1));
    layer->setScene(scene);
    return layer;
}

// A red pixel there, and a white one above or below.
static bool isRedBetween(const uint32_t* pixels, size_t first, size_t last)
{
    // Both ends count: 0 and 31 mean the upper half. With 64 and 64 no row is left, so the whole
    // column has to be white.
    for (size_t y = 0; y < 64; y++) {
        if (pixels[y * 64 + 32] != (y >= first && y <= last ? 0xFFFF0000 : 0xFFFFFFFF))
            return false;
    }
    return true;
}

static bool isRedBetween(GdkPaintable* paintable, size_t first, size_t last)
{
    return isRedBetween(picture(paintable).data(), first, last);
}

TEST(VORLayerPaintable, ShowsOneSceneInTwoPoses)
{
    startToolkit();
    auto scene = makeHalf();
    auto layer = makeLayer(scene), other = makeLayer(scene);
    GdkPaintable* paintable = VORLayerCreatePaintable(layer);
    GdkPaintable* otherPaintable = VORLayerCreatePaintable(other);
    EXPECT_EQ(gdk_paintable_get_intrinsic_width(paintable), 64);
    EXPECT_TRUE(waitUntil([&] { return isRedBetween(paintable, 0, 31); }));

    GdkPaintable* kept = gdk_paintable_get_current_image(paintable);
    // The key path starts at the layer, so the pose belongs to this layer, and the other one keeps
    // the scene's own. One unit is 32 pixels: from y 0.5 to 0 the red rows move from 0-31 to
    // 16-47.
    auto animation = HCBasicAnimationCreate("scene.half.position"_hb);
    animation->toValue = VORBoxed(VORVector3{0, 0, 0}).object;
    animation->duration = 0.1;
    animation->removedOnCompletion = false;
    animation->fillMode = kHCFillModeForwards;
    layer->addAnimation(animation, "down"_hb);
    EXPECT_TRUE(waitUntil([&] { return isRedBetween(paintable, 16, 47); }));
    runLoopFor(0.1);
    EXPECT_TRUE(isRedBetween(paintable, 16, 47));
    auto saved = layer->renderer()->copySnapshotWithSize({64, 64});
    ASSERT_TRUE(saved);
    EXPECT_TRUE(isRedBetween(reinterpret_cast<const uint32_t*>(saved->bytes()), 16, 47));
    EXPECT_TRUE(isRedBetween(otherPaintable, 0, 31));
    EXPECT_TRUE(isRedBetween(kept, 0, 31));
    g_object_unref(kept);
    g_object_unref(paintable);
    g_object_unref(otherPaintable);
}

TEST(VORLayerPaintable, KeepsItsLayerAndOpensFiles)
{
    startToolkit();
    TemporaryFolder folder;
    std::string path = folder.path / "half.zdr";
    ASSERT_TRUE(makeHalf()->writeToURL(HBURLCreateWithFileSystemPath(path)));
    auto layer = makeLayer(nullptr);
    HBWeak<VORLayer> weak = layer;
    GdkPaintable* paintable = VORLayerCreatePaintable(layer);
    // The second call gives the same object with one reference more, which is given back at once.
    GdkPaintable* same = VORLayerCreatePaintable(layer);
    EXPECT_EQ(same, paintable);
    g_object_unref(same);
    layer = nullptr;
    g_object_set(paintable, "path", path.c_str(), nullptr);
    EXPECT_TRUE(waitUntil([&] { return isRedBetween(paintable, 0, 31); }));
    // There is no such file, so just the layer's white background is left.
    g_object_set(paintable, "path", "/nowhere", nullptr);
    EXPECT_TRUE(waitUntil([&] { return isRedBetween(paintable, 64, 64); }));
    g_object_unref(paintable);
    EXPECT_TRUE(waitUntil([&] { return !weak.get(); }));
}

// The thread makes many pictures, and GTK shows the last one.
TEST(VORLayerPaintable, ShowsOneRefinedPicture)
{
    startToolkit();
    auto layer = makeLayer(makeHalf());
    GdkPaintable* paintable = VORLayerCreatePaintable(layer);
    ASSERT_TRUE(waitUntil([&] { return isRedBetween(paintable, 0, 31); }));
    runLoopFor(0.3);
    int count = 0;
    auto increase = +[](GdkPaintable*, int* count) { ++*count; };
    g_signal_connect(paintable, "invalidate-contents", G_CALLBACK(increase), &count);
    layer->setJitteringEnabled(true);
    EXPECT_TRUE(waitUntil([&] { return count >= 2; })); // the frame itself is the first one
    runLoopFor(0.3);
    // The passes in between are not announced to GTK: after the frame's own signal a single one
    // follows for the refined picture.
    EXPECT_EQ(count, 2);
    g_object_unref(paintable);
}

static HBRef<VORNode> addScreen(const HBRef<VORScene>& scene, const HBRef<VORLayer>& layer)
{
    // With its place at y -0.5 it covers the lower half, rows 32 to 63. Constant lighting leaves
    // the layer's colours as they are.
    auto plane = VORPlane::planeWithWidth(2, 1);
    plane->firstMaterial()->setLightingModelName(VORLightingModelConstant);
    plane->firstMaterial()->diffuse()->setContents(layer);
    auto node = VORNode::nodeWithGeometry(plane);
    node->setPosition({0, -0.5, 0});
    scene->rootNode()->addChildNode(node);
    return node;
}

// It gives the scene its pose twice in one frame.
TEST(VORLayerPaintable, ALayerInItsOwnSceneLeavesThatAsItIs)
{
    startToolkit();
    auto scene = makeHalf();
    auto layer = makeLayer(scene);
    auto screen = addScreen(scene, layer);
    auto animation = HCBasicAnimationCreate("scene.half.position"_hb);
    // Equal ends hold the half at y 1 for the whole 1000 seconds, so red is left in rows 0 to 15
    // and row 20 is white. The scene itself has it at 0.5, which the presentation node must say
    // again after the frames.
    animation->fromValue = animation->toValue = VORBoxed(VORVector3{0, 1, 0}).object;
    animation->duration = 1000;
    layer->addAnimation(animation, "up"_hb);
    GdkPaintable* paintable = VORLayerCreatePaintable(layer);
    EXPECT_TRUE(waitUntil([&] { return picture(paintable)[20 * 64 + 32] == 0xFFFFFFFF; }));
    g_object_unref(paintable);
    auto half = scene->rootNode()->childNodeWithName("half"_hb);
    EXPECT_EQ(half->presentationNode()->position(), (VORVector3{0, 0.5, 0}));
    screen->geometry()->firstMaterial()->diffuse()->setContents(nullptr);
}

// Each is drawn by a thread of its own, and a third one changes them.
TEST(VORLayerPaintable, ScenesCanShowEachOther)
{
    static constexpr double kSeconds = 2;
    startToolkit();
    HBRef<VORScene> scenes[] = {makeHalf(), makeHalf()};
    HBRef<VORLayer> layers[] = {makeLayer(scenes[0]), makeLayer(scenes[1])};
    HBRef<VORNode> screens[] = {addScreen(scenes[0], layers[1]), addScreen(scenes[1], layers[0])};
    GdkPaintable* paintables[] = {
        VORLayerCreatePaintable(layers[0]), VORLayerCreatePaintable(layers[1])};
    std::atomic<bool> isOver = false;
    std::thread editor([&] {
        for (int i = 0; !isOver; i++) {
            // Moves 0 and 1 put the two halves at 0.6, moves 2 and 3 at 0.5, so both scenes keep
            // changing while they are drawn.
            scenes[i % 2]->rootNode()->childNodeWithName("half"_hb)->setPosition(
                {0, i / 2 % 2 ? 0.5 : 0.6, 0});
            VORTransaction::flush();
        }
    });
    runLoopFor(kSeconds);
    isOver = true;
    editor.join();
    for (const auto& scene : scenes)
        scene->rootNode()->childNodeWithName("half"_hb)->setPosition({0, 0.5, 0});
    // Both screens show the other scene: its upper half is red as well.
    for (GdkPaintable* paintable : paintables) {
        EXPECT_TRUE(waitUntil([&] {
            // Row 16 is the scene's own half. Row 40 lies on the screen, which squeezes 64 rows
            // into 32: (40 - 32) * 2 = row 16 of the other scene's picture.
            auto pixels = picture(paintable);
            return pixels[16 * 64 + 32] == 0xFFFF0000 && pixels[40 * 64 + 32] == 0xFFFF0000;
        }));
        g_object_unref(paintable);
    }
    for (const auto& screen : screens)
        screen->geometry()->firstMaterial()->diffuse()->setContents(nullptr);
}

// Also when the view that has it rests.
TEST(VORLayerPaintable, LayersWakeTheViewsOfWhatShowsThem)
{
    auto inner = makeHalf();
    auto layer = makeLayer(inner);
    auto view = VORView::view();
    auto scene = makeHalf();
    scene->rootNode()
        ->childNodeWithName("half"_hb)
        ->geometry()
        ->firstMaterial()
        ->diffuse()
        ->setContents(layer);
    view->setScene(scene);
    ViewWindow window(view);
    // Row 24 lies on the half that carries the layer and shows the lower part of the layer's
    // picture: white while the inner half is up, red when it is down. The first move goes down, so
    // the opening picture can't pass for its result.
    auto pixel = [&] {
        auto picture = window.picture();
        return picture ? reinterpret_cast<const uint32_t*>(picture->bytes())[24 * 64 + 32] : 0;
    };
    for (int i = 0; i < 10; i++) {
        inner->rootNode()->childNodeWithName("half"_hb)->setPosition({0, i % 2 ? 0.5 : -0.5, 0});
        EXPECT_TRUE(waitUntil([&] { return pixel() == (i % 2 ? 0xFFFFFFFF : 0xFFFF0000); })) << i;
        runLoopFor(0.05);
    }
}
