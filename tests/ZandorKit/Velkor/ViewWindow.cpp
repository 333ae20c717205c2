/*
 * What the view tests share: starting GTK, opening a window around a view, reading back its
 * pixels, and waiting. GTK does its work in the main loop, so waitUntil checks a condition and
 * runs the loop in short turns through runLoopFor. makeHalf builds a scene whose picture is known
 * exactly, and showsHalf compares a picture with it.
 */
#include "ViewWindow.h"

#include "Host/Graphics/HGColor.h"

#include <cstdlib>
#include <unistd.h>
#include <vector>

void startToolkit()
{
    setenv("GTK_A11Y", "none", true); // which would ask for a session bus
    gtk_init();
    // Warnings from GTK end the process, so a test can't pass while GTK complains. Further calls
    // of this function do no harm, as gtk_init returns at once when it has run before.
    g_log_set_always_fatal(GLogLevelFlags(G_LOG_LEVEL_CRITICAL | G_LOG_LEVEL_WARNING));
}

int runDisabledTest(const std::string& name, const std::string& environment)
{
    // The path leads to the running test program. It names this process by number, as "self" would
    // mean the process that looks it up. The shell splits the environment into words, so "A=1 B=2"
    // sets two variables.
    std::string command = "env " + environment + " /proc/" + std::to_string(getpid())
        + "/exe --gtest_brief=1 --gtest_also_run_disabled_tests --gtest_filter=" + name;
    // This is a wait status and not a plain exit code, but 0 still means that the child ended
    // well.
    return std::system(command.c_str());
}

static GtkWidget* makeWindow(GtkWidget* child, int width, int height)
{
    GtkWidget* window = gtk_window_new();
    // Without a title bar or borders the child gets the whole of the window's size.
    gtk_window_set_decorated(GTK_WINDOW(window), false);
    gtk_window_set_default_size(GTK_WINDOW(window), width, height);
    gtk_window_set_child(GTK_WINDOW(window), child);
    gtk_window_present(GTK_WINDOW(window));
    return window;
}

// The reference is the test's own: it looks at widgets that have left their window, too.
static GtkWidget* widgetOf(const HBRef<VORView>& view)
{
    startToolkit();
    return GTK_WIDGET(g_object_ref_sink(view->widget()));
}

ViewWindow::ViewWindow(const HBRef<VORView>& view, int width, int height)
    : window(makeWindow(widgetOf(view), width, height))
    , widget(view->widget())
{
    // The size comes only when the main loop has laid out the window. Before that, pictures would
    // be empty.
    EXPECT_TRUE(waitUntil([&] { return gtk_widget_get_width(widget) > 0; }));
}

ViewWindow::~ViewWindow()
{
    // Closing the window releases its own hold on the widget, and then the test gives up its
    // reference.
    gtk_window_destroy(GTK_WINDOW(window));
    g_object_unref(widget);
}

HBRef<HGImage> copyPictureOfWidget(GtkWidget* widget, int pixelsPerPoint)
{
    GdkPaintable* paintable = gtk_widget_paintable_new(widget);
    GtkSnapshot* snapshot = gtk_snapshot_new();
    int width = gtk_widget_get_width(widget) * pixelsPerPoint;
    int height = gtk_widget_get_height(widget) * pixelsPerPoint;
    gdk_paintable_snapshot(paintable, snapshot, width, height);
    GskRenderNode* node = gtk_snapshot_free_to_node(snapshot);
    g_object_unref(paintable);
    // There is no node when the widget has drawn nothing, which callers take as "not yet".
    if (!node)
        return nullptr;
    // The area fixes the size of the texture, whatever the bounds of the node are.
    graphene_rect_t area = GRAPHENE_RECT_INIT(0, 0, float(width), float(height));
    GdkTexture* texture = gsk_renderer_render_texture(
        gtk_native_get_renderer(gtk_widget_get_native(widget)), node, &area);
    gsk_render_node_unref(node);
    std::vector<uint8_t> bytes(size_t(width * height * 4));
    gdk_texture_download(texture, bytes.data(), size_t(width) * 4);
    g_object_unref(texture);
    // This has to match what the download writes on little-endian machines: blue first,
    // premultiplied, with no padding between rows.
    HGPixelLayout layout{.width = width,
        .height = height,
        .bytesPerRow = width * 4,
        .byteOrder = HGByteOrder::BGRA,
        .alphaKind = HGAlphaKind::PremultipliedFirst};
    return HGImageCreate(layout, bytes.data(), int64_t(bytes.size()));
}

HBRef<HGImage> ViewWindow::picture() const
{
    return copyPictureOfWidget(widget);
}

bool waitUntil(const std::function<bool()>& holds)
{
    // The condition is checked before the loop runs, so one that holds already costs no time.
    // After 30 seconds the wait gives up.
    double end = HBClockNow() + 30;
    while (!holds()) {
        if (HBClockNow() > end)
            return false;
        runLoopFor(0.002);
    }
    return true;
}

void runLoopFor(double seconds)
{
    bool isOver = false;
    g_timeout_add(
        guint(seconds * 1000),
        [](void* isOver) {
            *static_cast<bool*>(isOver) = true;
            // The source fires once and is removed. The loop below can't end before that, so the
            // pointer to the local stays valid.
            return G_SOURCE_REMOVE;
        },
        &isOver);
    while (!isOver)
        g_main_context_iteration(nullptr, true);
}

// The camera sees y from -1 to 1, and the plane, 1 high and centred at 0.5, covers 0 to 1: the
// upper half. Constant lighting keeps the red exact. The plane is the first child and the camera
// the second, which tests rely on.
HBRef<VORScene> makeHalf()
{
    auto plane = VORPlane::planeWithWidth(2, 1);
    plane->firstMaterial()->setLightingModelName(VORLightingModelConstant);
    plane->firstMaterial()->diffuse()->setContents(HGColorCreate(1, 0, 0));
    auto node = VORNode::nodeWithGeometry(plane);
    node->setPosition({0, 0.5, 0});
    node->setName("half"_hb);
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->camera()->setUsesOrthographicProjection(true);
    eye->camera()->setOrthographicScale(1);
    eye->setPosition({0, 0, 5});
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(node);
    scene->rootNode()->addChildNode(eye);
    return scene;
}

bool showsHalf(const HBRef<HGImage>& picture)
{
    if (!picture || picture->layout.height != 64)
        return false;
    auto pixels = reinterpret_cast<const uint32_t*>(picture->bytes());
    for (int64_t i = 0; i < 64 * 64; i++) {
        // The first 2048 pixels, 32 rows of 64, must be pure red and the rest white. Even one
        // blended pixel at the edge fails.
        if (pixels[i] != (i < 32 * 64 ? 0xFFFF0000 : 0xFFFFFFFF))
            return false;
    }
    return true;
}
