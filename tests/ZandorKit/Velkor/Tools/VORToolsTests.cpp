/*
 * Works the inspector, the monitor, the options panel and the texture pictures through GTK
 * widgets, and in one test with the real mouse, then compares what the view draws, the widgets
 * show or the nodes hold. Several tests share a row of five squares, whose picture is read back as
 * a string such as "0.234", with a dot for a square that is not seen. Widgets are found by walking
 * down from the monitor's window. Changes reach the screen and the lists while the main loop runs,
 * so the tests flush the transaction and run the loop or wait before they look.
 */
#include "../ViewWindow.h"

#include "Host/Base/GermanLocale.h"
#include "TemporaryFolder.h"
#include "ZandorKit/Velkor/Tools/VORRendererOptionsPanelInternal.h"
#include "ZandorKit/Velkor/Tools/VORSceneGraphViewInternal.h"
#include "ZandorKit/Velkor/Tools/VORTexturePictureInternal.h"
#include "ZandorRuntime/Controllers/CharacterFixtures.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <epoxy/gl.h>
#include <filesystem>
#include <optional>
#include <thread>

namespace {

// By its name in the interface texts.
GtkWidget* findWidget(GtkWidget* widget, const std::string& name)
{
    // Widgets without a name give null, which must not reach the comparison with the string.
    const char* own = gtk_buildable_get_buildable_id(GTK_BUILDABLE(widget));
    if (own && own == name)
        return widget;
    // The walk goes depth first and ends at the first match. Without one the result stays null.
    GtkWidget* found = nullptr;
    for (GtkWidget* child = gtk_widget_get_first_child(widget); child && !found;
         child = gtk_widget_get_next_sibling(child))
        found = findWidget(child, name);
    return found;
}

// The first widget of that type in the row with that text.
GtkWidget* findBeside(GtkWidget* widget, const std::string& text, GType type, bool* isBehind)
{
    // The blank put before both texts lets whole words match at the end of a label: "alpha" finds
    // "alpha" and "its alpha", but not "subalpha".
    if (GTK_IS_LABEL(widget)
        && (" " + std::string(gtk_label_get_text(GTK_LABEL(widget)))).ends_with(" " + text))
        *isBehind = true;
    // The flag is shared by the entire walk and is not reset, so "behind" means visited later: in
    // a label's own subtree, among its siblings, or in a following row if this one has no such
    // widget.
    if (*isBehind && G_TYPE_CHECK_INSTANCE_TYPE(widget, type))
        return widget;
    GtkWidget* found = nullptr;
    for (GtkWidget* child = gtk_widget_get_first_child(widget); child && !found;
         child = gtk_widget_get_next_sibling(child))
        found = findBeside(child, text, type, isBehind);
    return found;
}

// Rows are filled in while the main loop runs, so the search is repeated until it succeeds. A miss
// marks the test as failed but lets it go on, with null as the result.
GtkWidget* waitForBeside(GtkWidget* widget, const std::string& text, GType type)
{
    GtkWidget* found = nullptr;
    EXPECT_TRUE(waitUntil([&] {
        // A fresh flag for each attempt. If one attempt found the label but not the widget, a flag
        // left set would make the next attempt accept widgets before the label.
        bool isBehind = false;
        return (found = findBeside(widget, text, type, &isBehind));
    })) << text;
    return found;
}

// The pixel at x, y, counted from the upper left, without its fourth byte. The order of the
// colours is that of the picture: pure red reads as 0x0000FF in pictures of textures and as
// 0xFF0000 in pictures of a material's contents. Without a picture the result is 0. The place is
// not checked against the picture's size.
uint32_t pixelAt(const HBRef<HGImage>& picture, int64_t x, int64_t y)
{
    uint32_t pixel = 0;
    if (picture)
        std::memcpy(&pixel, picture->bytes() + y * picture->layout.bytesPerRow + x * 4, 4);
    return pixel & 0xFFFFFF;
}

// The background of the view, which reads the same in either order of colours.
constexpr uint32_t kWhite = 0xFFFFFF;

// Five squares side by side in a view of 100 x 40, each a node of its own.
HBRef<VORScene> makeRow()
{
    auto scene = VORScene::scene();
    for (int i = 0; i < 5; i++) {
        auto square = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(1, 1));
        square->geometry()->firstMaterial()->setLightingModelName(VORLightingModelConstant);
        square->geometry()->firstMaterial()->diffuse()->setContents(HGColorCreate(0, 0, 1));
        // The middles are at x = -4, -2, 0, 2 and 4, which leaves a gap as wide as a square
        // between neighbours.
        square->setPosition({i * 2.0 - 4, 0, 0});
        square->setName(HBStringCreate("square " + std::to_string(i)));
        scene->rootNode()->addChildNode(square);
    }
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->camera()->setUsesOrthographicProjection(true);
    // Two units above and two below the middle fill the 40 points of height. So a unit takes 10
    // points, and the 100 points of width show x from -5 to 5.
    eye->camera()->setOrthographicScale(2);
    eye->setPosition({0, 0, 5});
    eye->setName("eye"_hb);
    scene->rootNode()->addChildNode(eye);
    return scene;
}

// One character for each square: its digit if something other than white is there, else a dot. The
// places tried are 10, 30, 50, 70 and 90, the middles of the squares, and 17 lies between their
// edges at 15 and 25.
std::string shownSquares(const HBRef<HGImage>& picture)
{
    std::string shown;
    for (int i = 0; i < 5; i++)
        shown += pixelAt(picture, 10 + i * 20, 17) == kWhite ? '.' : char('0' + i);
    return shown;
}

// Goes down the outline by the texts of the first column, one level for each name. A name that is
// missing marks the test as failed and gives an empty row, so callers check the number of texts
// before they use them.
VOROutlineRow findRow(VOROutlineSource* source, const std::vector<std::string>& path)
{
    VOROutlineRow found;
    for (const std::string& name : path) {
        // As long as nothing has been found the source is asked for its top rows.
        auto rows = source->rowsBelow(found.info ? &found : nullptr);
        auto next = std::ranges::find(rows, name, [](const auto& row) { return row.texts[0]; });
        if (next == rows.end()) {
            ADD_FAILURE() << "no row " << name;
            return {};
        }
        // Copied, since the vector it is in ends with this turn of the loop.
        found = *next;
    }
    return found;
}

} // namespace

// Types a text into each of several rows and checks three things: the text shown before, the text
// shown after, and what the node itself then answers.
TEST(VORTypeInspector, ChangesWhatTheProgramSees)
{
    startToolkit();
    auto node = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(1, 1));
    node->setCamera(VORCamera::camera());
    auto diffuse = node->geometry()->firstMaterial()->diffuse();
    diffuse->setContents(HGColorCreate(0, 0, 1));
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(node);
    VORTransaction::flush();
    auto inspector = HBCreate<VORTypeInspector>();
    // The inspector gets the core object and not the node. The getters below ask the node, so they
    // show that an edit arrives there too.
    inspector->setInstance(node->coreObject());

    // A truth value can be typed as 1, a number may have a blank and a plus sign before it, and
    // the numbers of a matrix may be parted by blanks, commas or slashes: "7,8/9" makes the
    // position (7, 8, 9), whose y is the 8 that the getter finds. The last row types two numbers
    // where a scale has three, and the old scale stays.
    const struct {
        std::vector<std::string> path;
        const char *before, *typed, *after;
        std::function<double()> getter;
        double value;
    } kRows[] = {
        {{"alpha"}, "1.000000", " +0.5", "0.500000", [&] { return node->opacity(); }, 0.5},
        {{"hidden"}, "false", "1", "true", [&] { return double(node->isHidden()); }, 1},
        {{"attributes", "kCameraKey", "yfov"}, "0.000000", "30", "30.000000",
            [&] { return node->camera()->yFov(); }, 30},
        {{"transforms", "matrix"}, "identity", "1 0 0 0 0 1 0 0 0 0 1 0 7,8/9 1",
            "[1.000000, 0.000000, 0.000000, 0.000000][0.000000, 1.000000, 0.000000, 0.000000]"
            "[0.000000, 0.000000, 1.000000, 0.000000][7.000000, 8.000000, 9.000000, 1.000000]",
            [&] { return node->position().y; }, 8},
        {{"geometry", "materials", "0", "commonProfile", "diffuse", "color"},
            "[0.000000, 0.000000, 1.000000, 1.000000]", "[1, 0.5, 0, 1]",
            "[1.000000, 0.500000, 0.000000, 1.000000]",
            [&] { return HBCast<HGColor>(diffuse->contents().get())->green; }, 0.5},
        {{"transforms", "scale"}, "[1.000000, 1.000000, 1.000000]", "1 2",
            "[1.000000, 1.000000, 1.000000]", [&] { return node->scale().x; }, 1},
    };
    // In the second round the decimal sign is a comma. The table is the same for both rounds, so
    // neither reading nor writing of numbers may follow the locale.
    std::optional<GermanLocale> locale;
    for (bool isGerman : {false, true}) {
        if (isGerman)
            locale.emplace();
        for (const auto& row : kRows) {
            std::vector<std::string> path = row.path;
            path.insert(path.begin(), "selection");
            VOROutlineRow found = findRow(inspector, path);
            ASSERT_EQ(found.texts.size(), 2);
            EXPECT_EQ(found.texts[1], row.before) << path.back();
            inspector->setText(found, 1, row.typed);
            EXPECT_EQ(findRow(inspector, path).texts[1], row.after) << path.back();
            EXPECT_EQ(row.getter(), row.value) << path.back();
            // Puts the first value back for the next round. "identity" and "false" are replaced by
            // numbers; the other texts are typed just as they were shown, so the inspector has to
            // read its own format with brackets and commas.
            inspector->setText(found, 1,
                row.before == std::string("identity")    ? "1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1"
                    : row.before == std::string("false") ? "0"
                                                         : row.before);
        }
    }
    locale.reset();

    // One radian around z, which is the third Euler angle. This change comes from the node, so it
    // is flushed before the inspector is asked.
    node->setRotation({0, 0, 1, 1});
    VORTransaction::flush();
    EXPECT_EQ(findRow(inspector, {"selection", "transforms", "euler"}).texts[1],
        "[0.000000, 0.000000, 1.000000]");
    node->setHidden(false);
    EXPECT_FALSE(node->isHidden());
}

// Follows a node's visibility from the check box to the picture and from the program back to the
// check box, then works the two buttons that change the tree.
TEST(VORMonitor, HidesAddsAndRemovesNodes)
{
    auto view = VORView::view();
    auto scene = makeRow();
    view->setScene(scene);
    ViewWindow window(view, 100, 40);
    auto monitor = VORMonitor::monitor();
    monitor->setVORView(view);
    monitor->launchMonitor();
    EXPECT_TRUE(waitUntil([&] { return shownSquares(window.picture()) == "01234"; }));

    auto check =
        GTK_CHECK_BUTTON(waitForBeside(monitor->window(), "square 1", GTK_TYPE_CHECK_BUTTON));
    gtk_check_button_set_active(check, false);
    EXPECT_TRUE(waitUntil([&] { return shownSquares(window.picture()) == "0.234"; }));
    auto square = scene->rootNode()->childNodeWithName("square 1"_hb);
    EXPECT_TRUE(square->isHidden());
    // Now the program makes the change, and both the picture and the box have to follow without a
    // click.
    square->setHidden(false);
    EXPECT_TRUE(waitUntil([&] { return shownSquares(window.picture()) == "01234"; }));
    EXPECT_TRUE(waitUntil([&] { return gtk_check_button_get_active(check); }));

    // A leaf gets a child, which goes again with the leaf.
    GtkWidget* list = findWidget(monitor->window(), "_outlineView");
    GtkSelectionModel* rows = gtk_column_view_get_model(GTK_COLUMN_VIEW(list));
    auto count = [&] { return g_list_model_get_n_items(G_LIST_MODEL(rows)); };
    // The root, five squares and the eye. The root is row 0, so row 2 is "square 1".
    EXPECT_EQ(count(), 7);
    gtk_selection_model_select_item(rows, 2, true);
    g_signal_emit_by_name(findWidget(monitor->window(), "add"), "clicked");
    EXPECT_EQ(square->childNodes().count(), 1);
    // The selection has to stay on the leaf and not go to its new child, because the next button
    // removes what is selected.
    EXPECT_TRUE(gtk_selection_model_is_selected(rows, 2));
    g_signal_emit_by_name(findWidget(monitor->window(), "del"), "clicked");
    // The leaf and its child are gone. The list is right as soon as the button's handler returns,
    // while the picture needs another frame.
    EXPECT_EQ(count(), 6);
    EXPECT_TRUE(waitUntil([&] { return shownSquares(window.picture()) == "0.234"; }));

    view->setScene(makeHalf());
    EXPECT_TRUE(waitUntil([&] { return count() == 3; }));
}

// An open text editor competes with changes by the program, with a new selection and with the
// removal of its inspector. What was typed goes to the node it was typed for, and what was not
// typed is not written.
TEST(VORMonitor, WritesOnlyWhatIsTyped)
{
    auto view = VORView::view();
    auto scene = makeRow();
    view->setScene(scene);
    auto monitor = VORMonitor::monitor();
    monitor->setVORView(view);
    monitor->launchMonitor(); // before anything has been flushed
    ViewWindow window(view, 100, 40);
    GtkWidget* list = findWidget(monitor->window(), "_outlineView");
    GtkSelectionModel* rows = gtk_column_view_get_model(GTK_COLUMN_VIEW(list));
    // When the monitor was launched the scene had not been flushed, so the rows have to come by
    // themselves later.
    EXPECT_TRUE(waitUntil([&] { return g_list_model_get_n_items(G_LIST_MODEL(rows)) == 7; }));
    gtk_selection_model_select_item(rows, 1, true);
    auto node = scene->rootNode()->childNodeWithName("square 0"_hb);
    auto label =
        GTK_EDITABLE_LABEL(waitForBeside(monitor->window(), "alpha", GTK_TYPE_EDITABLE_LABEL));

    // The program changes the value meanwhile.
    for (bool commits : {false, true}) {
        // Nothing is typed in these two rounds. The editor still holds the old text when it ends,
        // yet the program's value stays: 0.75 after the edit is given up, and 0.25 even after it
        // is confirmed.
        gtk_editable_label_start_editing(label);
        node->setOpacity(commits ? 0.25 : 0.75);
        VORTransaction::flush();
        runLoopFor(0.6);
        gtk_editable_label_stop_editing(label, commits);
        EXPECT_EQ(node->opacity(), commits ? 0.25 : 0.75);
    }
    // Its first child comes, and another node is selected before the text has been confirmed.
    gtk_editable_label_start_editing(label);
    gtk_editable_set_text(GTK_EDITABLE(label), "0.5");
    node->addChildNode(VORNode::node());
    VORTransaction::flush();
    runLoopFor(0.6);
    // Neither the new child nor the inspector's updates in between may end the editing, or the 0.5
    // would be lost.
    EXPECT_TRUE(gtk_editable_label_get_editing(label));
    // Taking the focus away ends the editing while the selection moves on to "square 1". The 0.5
    // must still arrive at "square 0", and the opacity of "square 1" must stay 1.
    gtk_widget_grab_focus(list);
    gtk_selection_model_select_item(rows, 2, true);
    runLoopFor(0.01);
    std::this_thread::sleep_for(std::chrono::milliseconds(600)); // as in a slow frame
    runLoopFor(0.6);
    EXPECT_EQ(node->opacity(), 0.5);
    EXPECT_EQ(scene->rootNode()->childNodeWithName("square 1"_hb)->opacity(), 1);

    // The selected leaf gets a child, and moves to the end.
    auto selected = scene->rootNode()->childNodeWithName("square 1"_hb);
    // Three changes in one flush. The selection belongs to the node and not to the row number, so
    // it moves along from row 2 to row 6, behind the root, squares 0, 2, 3 and 4 and the eye. The
    // children of squares 0 and 1 are folded away and take no rows.
    selected->addChildNode(VORNode::node());
    selected->removeFromParentNode();
    scene->rootNode()->addChildNode(selected);
    VORTransaction::flush();
    EXPECT_TRUE(waitUntil([&] { return gtk_selection_model_is_selected(rows, 6); }));

    GtkWidget* container = findWidget(monitor->window(), "_modelViewContainer");
    gtk_editable_label_start_editing(
        GTK_EDITABLE_LABEL(waitForBeside(monitor->window(), "alpha", GTK_TYPE_EDITABLE_LABEL)));
    // With -1 no inspector is shown. The container has to be emptied even though a text in it is
    // being edited.
    monitor->showModelInspector(-1);
    EXPECT_FALSE(gtk_widget_get_first_child(container));
    runLoopFor(0.2); // GTK looks at what has lost the focus
    monitor->showModelInspector(0);
    EXPECT_TRUE(gtk_widget_get_first_child(container));
}

// Frames, edits of another thread and all inspectors at a time.
TEST(VORMonitor, FollowsATreeThatChanges)
{
    auto view = VORView::view();
    auto scene = makeRow();
    view->setScene(scene);
    view->setShowsStatistics(true);
    ViewWindow window(view, 100, 40);
    auto monitor = VORMonitor::monitor();
    monitor->setVORView(view);
    monitor->launchMonitor();
    GtkWidget* list = findWidget(monitor->window(), "_outlineView");
    GtkSelectionModel* rows = gtk_column_view_get_model(GTK_COLUMN_VIEW(list));
    // Row 3 is "square 2", which the other thread leaves alone.
    gtk_selection_model_select_item(rows, 3, true);

    std::atomic<bool> ends = false;
    std::thread editor([&] {
        // Each turn adds a node below "square 0" and one at the end of the root, then takes both
        // away again. However often it runs, the tree ends as it began, which the checks after the
        // join rely on.
        for (int i = 0; !ends; i++) {
            auto node = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(1, 1));
            auto parent = scene->rootNode()->childNodeWithName("square 0"_hb);
            parent->addChildNode(node);
            auto last = VORNode::node();
            scene->rootNode()->addChildNode(last);
            VORTransaction::flush();
            node->removeFromParentNode();
            last->removeFromParentNode();
            VORTransaction::flush();
        }
    });
    // Eight steps of 0.15 seconds, so each of the four inspectors is shown twice while the tree
    // changes.
    for (int i = 0; i < 8; i++) {
        monitor->showModelInspector(i % 4);
        runLoopFor(0.15);
    }
    monitor->showModelInspector(0);
    // Has to come before the join, which would otherwise never return. The join in turn has to
    // come before the scene and the flag end, since the thread refers to both.
    ends = true;
    editor.join();
    EXPECT_TRUE(waitUntil([&] { return g_list_model_get_n_items(G_LIST_MODEL(rows)) == 7; }));
    EXPECT_TRUE(gtk_selection_model_is_selected(rows, 3));
}

// Moves and presses the mouse. Without a window manager windows are in the screen's corner.
static void useMouse(const std::string& actions)
{
    // The command takes places on the screen. Afterwards the loop runs for a moment so that GTK
    // can deal with the events.
    EXPECT_EQ(std::system(("xdotool " + actions).c_str()), 0);
    runLoopFor(0.1);
}

TEST(VORRendererOptionsPanel, OpensWithAClickOnTheStatistics)
{
    auto view = VORView::view();
    view->setScene(makeRow());
    view->setShowsStatistics(true);
    ViewWindow window(view, 200, 100);
    // The statistics are drawn along the lower edge, so a pixel there that is not white means they
    // can be clicked.
    EXPECT_TRUE(waitUntil([&] { return pixelAt(window.picture(), 100, 98) != kWhite; }));

    // The button goes down on the statistics and up elsewhere. That is no click, and the level
    // stays 1.
    useMouse("mousemove 10 91 mousedown 1 mousemove 100 20 mouseup 1");
    EXPECT_EQ(view->statisticsLevel(), 1);
    useMouse("mousemove 10 91 click 1");
    EXPECT_EQ(view->statisticsLevel(), 2);
    runLoopFor(0.4);
    // With level 2 the place that leads back to level 1 is near the upper edge.
    useMouse("mousemove 10 6 click 1");
    EXPECT_EQ(view->statisticsLevel(), 1);
    runLoopFor(0.4);
    guint windows = g_list_model_get_n_items(gtk_window_get_toplevels());
    // 20 points further to the right, the same line opens the panel, which is seen as one more
    // window.
    useMouse("mousemove 30 91 click 1");
    EXPECT_TRUE(waitUntil(
        [&] { return g_list_model_get_n_items(gtk_window_get_toplevels()) == windows + 1; }));
    auto panel = VORRendererOptionsPanel::rendererOptionsPanelForView(view);
    // The view already has its panel, so asking for it opens no second window. After it has been
    // closed, asking gives a new one.
    EXPECT_EQ(g_list_model_get_n_items(gtk_window_get_toplevels()), windows + 1);
    panel->close();
    EXPECT_NE(VORRendererOptionsPanel::rendererOptionsPanelForView(view), panel);
}

TEST(VORRendererOptionsPanel, ClosesWithItsView)
{
    startToolkit();
    GtkWidget* window = gtk_window_new();
    auto view = VORView::view();
    gtk_window_set_child(GTK_WINDOW(window), view->widget());
    VORRendererOptionsPanel::rendererOptionsPanelForView(view)->open();
    auto count = [] { return g_list_model_get_n_items(gtk_window_get_toplevels()); };
    guint before = count();
    // The window holds the view's widget, so both this and the variable have to let go before the
    // view can end.
    gtk_window_set_child(GTK_WINDOW(window), nullptr);
    view = nullptr;
    // One window fewer: the panel is gone, and the window that held the view is still there.
    EXPECT_TRUE(waitUntil([&] { return count() == before - 1; }));
    // GTK keeps a reference to each top-level window until it is destroyed.
    gtk_window_destroy(GTK_WINDOW(window));
}

TEST(VORRendererOptionsPanel, DrawsAFrameStepByStep)
{
    auto view = VORView::view();
    view->setScene(makeRow());
    view->setShowsStatistics(true);
    view->setJitteringEnabled(true);
    ViewWindow window(view, 100, 40);
    auto panel = VORRendererOptionsPanel::rendererOptionsPanelForView(view);
    auto shows = [&](const std::string& squares) {
        return waitUntil([&] { return shownSquares(window.picture()) == squares; });
    };
    EXPECT_TRUE(shows("01234"));
    auto step = panel->find<GtkAdjustment>("seekStep");
    auto capture = panel->find<GtkCheckButton>("capture");
    gtk_check_button_set_active(capture, true);
    // One step for each square. Statistics and jittering are turned on and add none. The slider
    // starts at its end, which is the complete frame.
    EXPECT_EQ(gtk_adjustment_get_upper(step), 5);
    EXPECT_EQ(gtk_adjustment_get_value(step), 5);
    // Step k shows the first k squares: 0 is the empty background, 3 is "012..". The loop goes
    // backwards from 4, since the slider already stands at 5.
    const char* kSteps[] = {".....", "0....", "01...", "012..", "0123."};
    for (int k = 4; k >= 0; k--) {
        gtk_adjustment_set_value(step, k);
        EXPECT_TRUE(shows(kSteps[k])) << k;
    }
    gtk_check_button_set_active(capture, false);
    EXPECT_TRUE(shows("01234"));
}

TEST(VORResourceView, KeepsTheChosenTextureInItsList)
{
    startToolkit();
    GtkWidget* window = gtk_window_new();
    // Starts without any choices, so the first call has to choose an entry by itself.
    auto menu = GTK_DROP_DOWN(gtk_drop_down_new_from_strings(nullptr));
    gtk_window_set_child(GTK_WINDOW(window), GTK_WIDGET(menu));
    VORSetChoices(menu, {"1", "2", "3"});
    EXPECT_EQ(gtk_drop_down_get_selected(menu), 0);
    gtk_drop_down_set_selected(menu, 2);
    // "3" is still in the longer list and stays chosen. The shorter list below no longer has it,
    // and the choice falls back to the first entry.
    VORSetChoices(menu, {"1", "2", "3", "4"});
    EXPECT_EQ(gtk_drop_down_get_selected(menu), 2);
    VORSetChoices(menu, {"1", "2"});
    EXPECT_EQ(gtk_drop_down_get_selected(menu), 0);
    gtk_window_destroy(GTK_WINDOW(window));
}

TEST(VORTexturePicture, ShowsEachTexelAsItIs)
{
    auto context = HGLContextCreate(VORView::defaultPixelFormatWithSampleCount(0));
    // The calls of OpenGL below need a current context, so the lock is held to the end of the
    // test.
    HGLContextLock lock(context);
    ASSERT_TRUE(lock);
    // Four texels of red, green, blue and white. The white one has an alpha of 51, which is 0x33,
    // to tell alpha from the colours.
    static constexpr uint8_t kColors[] = {
        255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255, 255, 255, 255, 255, 51};
    // A cube map is bound as a whole but filled side by side, hence the two parameters. For the
    // other kinds both are the same.
    auto make = [](GLenum target, GLenum side, GLint kind, GLenum type, const void* texels) {
        GLuint name = 0;
        glGenTextures(1, &name);
        glBindTexture(target, name);
        GLenum format = kind == GL_DEPTH_COMPONENT32F ? GL_DEPTH_COMPONENT : GL_RGBA;
        glTexImage2D(side, 0, kind, 2, 2, 0, format, type, texels);
        glBindTexture(target, 0);
        auto texture = ZDRTextureCreate();
        ZDRTextureSetID(texture, name, target);
        return texture;
    };
    // Red and green above, blue and white below.
    auto colors = [](const HBRef<HGImage>& picture) {
        // In a picture of 6 x 4 a texel covers 3 x 2 pixels, and one pixel is read from each. The
        // middle of row 1 lies at 0.75 texels, not at a texel's middle of 0.5, so smoothing
        // between texels would change its colour.
        std::vector<uint32_t> colors;
        for (int y : {1, 3}) {
            for (int x : {1, 5})
                colors.push_back(pixelAt(picture, x, y));
        }
        return colors;
    };
    using Colors = std::vector<uint32_t>;
    for (auto [target, side] : {std::pair(GL_TEXTURE_2D, GL_TEXTURE_2D),
             std::pair(GL_TEXTURE_RECTANGLE, GL_TEXTURE_RECTANGLE),
             std::pair(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_CUBE_MAP_POSITIVE_X)}) {
        auto texture = make(target, side, GL_RGBA8, GL_UNSIGNED_BYTE, kColors);
        auto show = [&](VORTextureLook look) {
            look.width = 6;
            look.height = 4;
            return colors(VORCopyPictureOfTexture(texture, look));
        };
        // White appears as full white in spite of its alpha.
        EXPECT_EQ(show({}), Colors({0x0000FF, 0x00FF00, 0xFF0000, 0xFFFFFF}));
        EXPECT_EQ(show({.startsBelow = true}), Colors({0xFF0000, 0xFFFFFF, 0x0000FF, 0x00FF00}));
        // 1 shows red alone, in its own colour, so the red and the white texel remain. 8 shows
        // alpha as grey, which is 0x33 for the white texel.
        EXPECT_EQ(show({.channels = 1}), Colors({0x0000FF, 0, 0, 0x0000FF}));
        EXPECT_EQ(show({.channels = 8}), Colors({0xFFFFFF, 0xFFFFFF, 0xFFFFFF, 0x333333}));
    }
    static constexpr float kDepths[] = {0.9f, 0.9f, 0.9f, 0.9f};
    auto depth = make(GL_TEXTURE_2D, GL_TEXTURE_2D, GL_DEPTH_COMPONENT32F, GL_FLOAT, kDepths);
    auto greyAt = [&](int32_t coefficient) {
        auto picture = VORCopyPictureOfTexture(
            depth, {.width = 2, .height = 2, .depthCoefficient = coefficient});
        return int(pixelAt(picture, 0, 0) & 0xFF);
    };
    // 0.9 x 255 is 229.5. A larger coefficient makes the same depth darker.
    EXPECT_NEAR(greyAt(1), 230, 1);
    EXPECT_NEAR(greyAt(5), 94, 1);
}

TEST(VORTexturePicture, ShowsWhatAMaterialHas)
{
    startToolkit();
    TemporaryFolder folder;
    std::vector<uint8_t> red(200 * 100 * 4, 255);
    for (size_t i = 0; i < red.size(); i += 4)
        red[i + 1] = red[i + 2] = 0;
    HGPixelLayout layout{.width = 200, .height = 100, .bytesPerRow = 800};
    auto image = HGImageCreate(layout, red.data(), int64_t(red.size()));
    std::string path = folder.path / "red.png";
    HBFileWrite(path, HGImageCopyEncoded(image, HGFileFormat::PNG));
    // The number is the expected width. An image is made smaller, from 200 to 64, while a path or
    // a URL gives the file in its full size. A colour or nothing at all gives no picture, which
    // counts as 0.
    const std::pair<HBRef<HBObject>, int> kContents[] = {{image, 64}, {HBStringCreate(path), 200},
        {HBURLCreateWithFileSystemPath(path), 200}, {HGColorCreate(1, 0, 0), 0}, {nullptr, 0}};
    for (const auto& [contents, width] : kContents) {
        GdkTexture* texture = VOR_HKImageFromSlotContents::transformedValue(contents);
        auto back = VOR_HKImageFromSlotContents::reverseTransformedValue(texture);
        ASSERT_EQ(back ? back->layout.width : 0, width);
        EXPECT_EQ(pixelAt(back, 5, 5), width ? 0xFF0000 : 0);
        // The caller owns the texture and has to release it.
        if (texture)
            g_object_unref(texture);
    }
}

// Pictures for people, in the build folder.

static void savePicture(GtkWidget* widget, const std::string& name)
{
    // The link leads to the running program, so the folder does not depend on the current
    // directory.
    auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "pictures";
    std::filesystem::create_directories(folder);
    int scale = gtk_widget_get_scale_factor(widget);
    HBRef<HGImage> picture;
    // A widget may not have been drawn yet, so the copy is tried until there is one. If it never
    // comes, this function returns and the calling test goes on.
    ASSERT_TRUE(waitUntil([&] { return bool(picture = copyPictureOfWidget(widget, scale)); }))
        << name;
    std::string file = folder / (name + (scale == 1 ? ".png" : "@2x.png"));
    EXPECT_TRUE(HBFileWrite(file, HGImageCopyEncoded(picture, HGFileFormat::PNG)));
}

TEST(VORMonitor, DISABLED_LooksLikeThis)
{
    TemporaryFolder folder;
    Character strip = makeStrip();
    auto url = HBURLCreateWithFileSystemPath(folder / "strip");
    // The scene is written and loaded again, so that the library has a document to show.
    VORScene::sceneWithSceneRef(makeScene({strip.node, strip.skeleton}).get())->writeToURL(url);
    auto view = VORView::view();
    view->setScene(VORScene::sceneWithURL(url));
    view->setShowsStatistics(true);
    view->setStatisticsLevel(2);
    view->setEnableSSAO(true);
    view->setAutoenablesDefaultLighting(true);
    ViewWindow window(view, 640, 360);
    auto monitor = VORMonitor::monitor();
    monitor->setVORView(view);
    monitor->launchMonitor();
    runLoopFor(1.1); // the statistics change once a second
    savePicture(window.widget, "statistics");
    GtkWidget* list = findWidget(monitor->window(), "_outlineView");
    // Row 0 is the root, so this is the first node below it.
    gtk_selection_model_select_item(gtk_column_view_get_model(GTK_COLUMN_VIEW(list)), 1, true);
    const char* kNames[] = {"nodes", "textures", "library", "passes"};
    for (int i = 0; i < 4; i++) {
        monitor->showModelInspector(i);
        runLoopFor(0.6);
        savePicture(monitor->window(), std::string("monitor-") + kNames[i]);
    }
    auto panel = VORRendererOptionsPanel::rendererOptionsPanelForView(view);
    panel->open();
    runLoopFor(0.6);
    savePicture(panel->mainView(), "options");
}

TEST(VORMonitor, LooksAsInThePictures)
{
    // GTK takes the scale from the environment when it opens the display, so it is handed to a
    // separate run for each of the two sizes.
    for (const char* scale : {"GDK_SCALE=1", "GDK_SCALE=2"})
        EXPECT_EQ(runDisabledTest("VORMonitor.DISABLED_LooksLikeThis", scale), 0);
}

// Each window of a view is closed, and that of the monitor goes along.
TEST(VORMonitor, GoesOnToTheNextWindow)
{
    auto monitor = VORMonitor::monitor();
    for (bool isLaunched : {true, false, true}) {
        auto view = VORView::view();
        view->setScene(makeRow());
        ViewWindow window(view, 100, 40);
        // The monitor outlives the views and windows, which end with each turn of the loop. It
        // must have no window left from the turn before.
        monitor->setVORView(view);
        EXPECT_FALSE(monitor->window());
        // Choosing an inspector does not open the window; launching does. The round without a
        // launch shows that the monitor also copes with a view it was never opened for.
        monitor->showModelInspector(1);
        if (isLaunched)
            monitor->launchMonitor();
        EXPECT_EQ(monitor->window() != nullptr, isLaunched);
        runLoopFor(0.1);
    }
}

// Timers are due meanwhile, and warnings of GTK end the process.
TEST(VORMonitor, EndsInAnyOrder)
{
    // What goes first: 0 the view's window, 1 the panel, 2 the monitor, 3 none of them. The number
    // also chooses the inspector that is open meanwhile.
    for (int order = 0; order < 4; order++) {
        auto view = VORView::view();
        view->setScene(makeRow());
        auto window = std::make_unique<ViewWindow>(view, 100, 40);
        auto monitor = VORMonitor::monitor();
        monitor->setVORView(view);
        monitor->launchMonitor();
        monitor->showModelInspector(order);
        auto panel = VORRendererOptionsPanel::rendererOptionsPanelForView(view);
        panel->open();
        runLoopFor(0.1);
        if (order == 0)
            window = nullptr;
        if (order == 1)
            panel->close();
        if (order == 2)
            monitor = nullptr;
        view = nullptr;
        panel = nullptr;
        runLoopFor(0.6);
        // Launched once more after the test has let go of its view, and in round 0 after the
        // window has gone too.
        if (monitor)
            monitor->launchMonitor();
        window = nullptr;
        monitor = nullptr;
        runLoopFor(0.1);
    }
}
