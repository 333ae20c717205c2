/*
 * Sends mouse and key events through xdotool to windows on the screen and compares what a view's
 * handler hears. The listener notes the name of each mouse or gesture call but keeps just the
 * latest event, so locations and modifiers are checked in small steps, before the next action is
 * sent. Finger gestures are emitted as signals by hand. The later tests put the view into
 * something that scrolls and watch whether a press, a key or the wheel moves it.
 */
#include "ViewWindow.h"

#include <cstdlib>

namespace {

// Keeps what it hears, and answers as it is told.
struct Listener : VOREventHandler {
    bool mouseDown(const VOREvent& event) override { return hear("down", event); }
    bool mouseDragged(const VOREvent& event) override { return hear("dragged", event); }
    bool mouseUp(const VOREvent& event) override { return hear("up", event); }
    void mouseCancelled() override { hear("cancelled", {}); }
    bool scrollWheel(const VOREvent& event) override { return hear("wheel", event); }
    bool magnifyWithEvent(const VOREvent& event) override { return hear("magnify", event); }
    bool rotateWithEvent(const VOREvent& event) override { return hear("rotate", event); }
    void becomeFirstResponder() override { hasFocus = true; }
    void resignFirstResponder() override { hasFocus = false; }

    bool hear(const std::string& name, const VOREvent& event)
    {
        names.push_back(name);
        last = event;
        // Tells the view whether the event was used. With false it goes on to the widgets around,
        // as the last test shows.
        return answer;
    }

    std::vector<std::string> names;
    VOREvent last{};
    bool answer = true;
    bool hasFocus = false;
};

// Moves and presses the mouse. Without a window manager windows are in the screen's corner.
void useMouse(const std::string& actions)
{
    EXPECT_EQ(std::system(("xdotool " + actions).c_str()), 0);
}

struct VORViewEvents : testing::Test {
    VORViewEvents() { view->setEventHandler(listener); }

    // Waits until more was heard than has been checked, then takes the next name. The ASSERT
    // leaves just this method, so after a time-out the test goes on with the count as it was.
    void expectNext(const std::string& name, HGPoint location, uint32_t modifiers)
    {
        ASSERT_TRUE(waitUntil([&] { return heard().size() > count; })) << name;
        EXPECT_EQ(heard()[count++], name);
        EXPECT_EQ(listener->last.location, location) << name;
        EXPECT_EQ(listener->last.modifiers, modifiers) << name;
    }
    const std::vector<std::string>& heard() const { return listener->names; }

    HBRef<Listener> listener = HBCreate<Listener>();
    HBRef<VORView> view = VORView::view();
    size_t count = 0; // of what was expected
};

// One of the widget's own.
GtkEventController* controllerOf(GtkWidget* widget, GType type)
{
    GListModel* controllers = gtk_widget_observe_controllers(widget);
    GtkEventController* found = nullptr;
    for (guint i = 0; i < g_list_model_get_n_items(controllers); i++) {
        auto controller = static_cast<GtkEventController*>(g_list_model_get_item(controllers, i));
        if (G_TYPE_CHECK_INSTANCE_TYPE(controller, type))
            found = controller;
        // The list hands out a new reference for each item. It can go at once, since the widget
        // keeps its controllers; the result is borrowed, and null if none fits.
        g_object_unref(controller);
    }
    g_object_unref(controllers);
    return found;
}

} // namespace

// In points from the lower left corner.
TEST_F(VORViewEvents, TellWhatTheMouseDoes)
{
    ViewWindow window(view, 64, 64);
    useMouse("mousemove 20 10 mousedown 1");
    // GTK counts y from the top, so 10 becomes 64 - 10 = 54.
    expectNext("down", {20, 54}, 0);
    EXPECT_TRUE(gtk_widget_is_focus(window.widget));
    useMouse("mousemove 50 40");
    expectNext("dragged", {50, 24}, 0);
    useMouse("mouseup 1");
    expectNext("up", {50, 24}, 0);
    useMouse("keydown shift keydown ctrl mousedown 2");
    // The middle button counts as Alt. It still does at its release, when Shift and Control are
    // already up.
    expectNext("down", {50, 24}, kVOREventShift | kVOREventControl | kVOREventAlt);
    useMouse("keyup shift keyup ctrl mouseup 2");
    expectNext("up", {50, 24}, kVOREventAlt);
    useMouse("click 4");
    expectNext("wheel", {50, 24}, 0);
    EXPECT_EQ(listener->last.deltaY, 10);
    useMouse("mousedown 3 mousemove 10 10 mouseup 3 click 5"); // that button is for menus
    expectNext("wheel", {10, 54}, 0);
    EXPECT_EQ(listener->last.deltaY, -10);
}

// GTK tells the sum since the fingers have touched.
TEST_F(VORViewEvents, TellWhatTwoFingersDo)
{
    ViewWindow window(view, 64, 64);
    GtkEventController* zoom = controllerOf(window.widget, GTK_TYPE_GESTURE_ZOOM);
    GtkEventController* turn = controllerOf(window.widget, GTK_TYPE_GESTURE_ROTATE);
    useMouse("mousemove 20 10 mousedown 1");
    EXPECT_TRUE(waitUntil([&] { return !heard().empty(); }));
    for (int i = 0; i < 2; i++) {
        // Starts the sums anew, that of the angle as well: the second round expects the same
        // numbers as the first.
        g_signal_emit_by_name(zoom, "begin", nullptr);
        g_signal_emit_by_name(zoom, "scale-changed", 2.0);
        EXPECT_EQ(listener->last.magnification, 1);
        g_signal_emit_by_name(zoom, "scale-changed", 3.0);
        // Relative to the signal before: 3 / 2 - 1 = 0.5.
        EXPECT_EQ(listener->last.magnification, 0.5);
        g_signal_emit_by_name(turn, "angle-changed", 1.0, 0.5);
        EXPECT_NEAR(listener->last.rotation, -28.648, 0.001);
        g_signal_emit_by_name(turn, "angle-changed", 1.0, 6.2); // round the other way
        // The short way round, 6.2 radians are about -0.083, which is 0.583 less than the 0.5
        // before. With the sign turned that makes 33.415 degrees.
        EXPECT_NEAR(listener->last.rotation, 33.415, 0.001);
    }
    useMouse("mousemove 50 40 mouseup 1");
    runLoopFor(0.1);
    // The fingers take the press away. Two rounds give one cancel, and the later release is not
    // told.
    EXPECT_EQ(std::count(heard().begin(), heard().end(), "cancelled"), 1);
    EXPECT_EQ(std::count(heard().begin(), heard().end(), "up"), 0);
}

TEST_F(VORViewEvents, TellOfTheFocus)
{
    ViewWindow window(view);
    gtk_widget_grab_focus(window.widget);
    EXPECT_TRUE(waitUntil([&] { return listener->hasFocus; }));
    gtk_window_set_focus(GTK_WINDOW(window.window), nullptr);
    EXPECT_TRUE(waitUntil([&] { return !listener->hasFocus; }));
}

namespace {

// A view of 300 points in the middle of a page that shows 400 of its 900.
struct ScrollingPage {
    explicit ScrollingPage(GtkWidget* view)
    {
        gtk_widget_set_size_request(view, 100, 300);
        gtk_widget_set_margin_top(view, 300);
        gtk_widget_set_margin_bottom(view, 300);
        GtkWidget* box = gtk_box_new(GTK_ORIENTATION_VERTICAL, 0);
        gtk_box_append(GTK_BOX(box), view);
        gtk_scrolled_window_set_child(GTK_SCROLLED_WINDOW(list), box);
        // The scrolled window puts this viewport around the box, which can't scroll by itself. The
        // reference keeps it alive when the window has lost it, so that a test can still ask for
        // its settings.
        page = GTK_VIEWPORT(g_object_ref(gtk_scrolled_window_get_child(GTK_SCROLLED_WINDOW(list))));
        gtk_window_set_default_size(GTK_WINDOW(window), 100, 400);
        gtk_window_set_decorated(GTK_WINDOW(window), false);
        gtk_window_set_child(GTK_WINDOW(window), list);
        gtk_window_present(GTK_WINDOW(window));
        EXPECT_TRUE(waitUntil([&] { return gtk_widget_get_height(view) == 300; }));
        // Nothing has the focus at first, so it is a press or a key that brings it to the view.
        gtk_window_set_focus(GTK_WINDOW(window), nullptr);
    }
    ~ScrollingPage()
    {
        gtk_window_destroy(GTK_WINDOW(window));
        g_object_unref(page);
    }

    GtkWidget* const window = gtk_window_new();
    GtkWidget* const list = gtk_scrolled_window_new();
    GtkAdjustment* const place = gtk_scrolled_window_get_vadjustment(GTK_SCROLLED_WINDOW(list));
    GtkViewport* page;
};

} // namespace

// A press scrolled to the view, which turned the camera. The Tab key still does.
TEST_F(VORViewEvents, LeaveThePageWhereItIs)
{
    startToolkit();
    ScrollingPage around(view->widget());
    gtk_adjustment_set_value(around.place, 30);
    runLoopFor(0.1);
    useMouse("mousemove 50 350 mousedown 1 mousemove 52 350");
    EXPECT_TRUE(waitUntil([&] { return heard().size() == 2; }));
    EXPECT_TRUE(listener->hasFocus);
    // The view begins at 300 - 30 = 270 in the window, so 350 is 80 below its top and 300 - 80 =
    // 220 above its bottom.
    EXPECT_NEAR(listener->last.location.y, 220, 0.01);
    useMouse("mouseup 1");
    runLoopFor(0.3); // GTK scrolls slowly
    EXPECT_EQ(gtk_adjustment_get_value(around.place), 30);
    EXPECT_TRUE(gtk_viewport_get_scroll_to_focus(around.page));

    gtk_window_set_focus(GTK_WINDOW(around.window), nullptr);
    useMouse("key Tab key Tab");
    // The view spans 300 to 600 on the page, and 600 - 400 = 200 is the least scrolling that shows
    // all of it.
    EXPECT_TRUE(waitUntil([&] { return gtk_adjustment_get_value(around.place) == 200; }));
}

TEST_F(VORViewEvents, MayTakeTheViewAwayWithTheFocus)
{
    startToolkit();
    ScrollingPage around(view->widget());
    // The press moves the focus, and this handler then empties the window, so the view loses its
    // place because of its own press. The viewport must be set to scroll to the focus afterwards
    // all the same.
    auto empty = +[](GtkWindow* window) { gtk_window_set_child(window, nullptr); };
    g_signal_connect(around.window, "notify::focus-widget", G_CALLBACK(empty), nullptr);
    useMouse("mousemove 50 350 mousedown 1 mouseup 1");
    EXPECT_TRUE(waitUntil([&] { return !gtk_widget_get_root(GTK_WIDGET(around.page)); }));
    runLoopFor(0.1);
    EXPECT_TRUE(gtk_viewport_get_scroll_to_focus(around.page));
}

// A list that scrolls, with a view in it.
TEST_F(VORViewEvents, GoToTheWidgetsAroundWhenNobodyWantsThem)
{
    startToolkit();
    GtkWidget* list = gtk_scrolled_window_new();
    GtkWidget* window = gtk_window_new();
    gtk_widget_set_size_request(view->widget(), 64, 1000);
    gtk_scrolled_window_set_child(GTK_SCROLLED_WINDOW(list), view->widget());
    gtk_window_set_default_size(GTK_WINDOW(window), 64, 64);
    gtk_window_set_decorated(GTK_WINDOW(window), false);
    gtk_window_set_child(GTK_WINDOW(window), list);
    gtk_window_present(GTK_WINDOW(window));
    ASSERT_TRUE(waitUntil([&] { return gtk_widget_get_width(view->widget()) > 0; }));
    GtkAdjustment* place = gtk_scrolled_window_get_vadjustment(GTK_SCROLLED_WINDOW(list));

    useMouse("mousemove 20 20 click 5");
    EXPECT_TRUE(waitUntil([&] { return !heard().empty(); }));
    runLoopFor(0.1);
    EXPECT_EQ(gtk_adjustment_get_value(place), 0);
    // A plain handler keeps the wheel from the list too; the list moves once a handler answers
    // false.
    view->setEventHandler(VOREventHandler::eventHandler());
    useMouse("click 5");
    runLoopFor(0.1);
    EXPECT_EQ(gtk_adjustment_get_value(place), 0);
    view->setEventHandler(listener);
    listener->answer = false;
    useMouse("click 5");
    EXPECT_TRUE(waitUntil([&] { return gtk_adjustment_get_value(place) > 0; }));
    gtk_window_destroy(GTK_WINDOW(window));
}
