/*
 * Builds a tool's widgets from interface texts held in the program and ties GTK's callbacks to the
 * tool's life. Widgets and GTK's list of windows get the tool as a bare pointer, so the destructor
 * disconnects them before it gives up the view and the builder. A tool whose main view is a window
 * also watches that list, to learn when the window is gone. Two helpers stand apart: one repeats a
 * function while a widget is mapped, the other fills a drop-down.
 */
#include "ZandorKit/Velkor/Tools/VORToolInternal.h"

#include "ZandorKit/utils/VORLog.h"

#include <algorithm>
#include <string_view>

static constexpr std::pair<std::string_view, std::string_view> kInterfaces[] = {
#include "VORInterfaces.inc" // made by the build
};

// Null, after an error line.
static GtkBuilder* createInterface(const char* name)
{
    for (auto [file, text] : kInterfaces) {
        // The name is compared without its ending: "Panel.ui" answers to "Panel". Without a dot,
        // rfind gives npos and substr keeps the whole.
        if (file.substr(0, file.rfind('.')) != name)
            continue;
        GtkBuilder* builder = gtk_builder_new();
        GError* error = nullptr;
        if (gtk_builder_add_from_string(builder, text.data(), gssize(text.size()), &error))
            return builder;
        VORKitLogErr("can't load zorf named : %s (%s)", name, error->message);
        g_error_free(error);
        g_object_unref(builder);
        return nullptr;
    }
    VORKitLogErr("can't load zorf named : %s", name);
    return nullptr;
}

namespace {

// The widget's data owns it, while the timer and the map handlers hold bare pointers to it; so the
// destructor stops the timer.
struct Repetition {
    double interval;
    std::function<void()> function;
    guint timer = 0;

    void start()
    {
        if (timer)
            return;
        timer = g_timeout_add(
            guint(interval * 1000),
            [](gpointer data) -> gboolean {
                static_cast<Repetition*>(data)->function();
                return G_SOURCE_CONTINUE;
            },
            this);
        // The timer first fires after a whole interval; this call fills the widget at once.
        function();
    }
    void stop()
    {
        if (timer)
            g_source_remove(timer);
        timer = 0;
    }
    ~Repetition() { stop(); }
};

} // namespace

void VORCallWhileShown(GtkWidget* widget, double interval, std::function<void()> function)
{
    static constexpr char kKey[] = "VORRepetition";
    // Before the data is replaced: that deletes the old repetition, whose pointer these handlers
    // would still be given.
    if (gpointer last = g_object_get_data(G_OBJECT(widget), kKey))
        g_signal_handlers_disconnect_by_data(widget, last);
    g_object_set_data(G_OBJECT(widget), kKey, nullptr);
    if (!function)
        return;
    auto own = new Repetition{interval, std::move(function)};
    g_object_set_data_full(
        G_OBJECT(widget), kKey, own, [](gpointer data) { delete static_cast<Repetition*>(data); });
    g_signal_connect_swapped(
        widget, "map", G_CALLBACK(+[](Repetition* own) { own->start(); }), own);
    g_signal_connect_swapped(
        widget, "unmap", G_CALLBACK(+[](Repetition* own) { own->stop(); }), own);
    // A widget that is mapped already sends no "map" for it.
    if (gtk_widget_get_mapped(widget))
        own->start();
}

VORTool::VORTool(const char* interface)
    : builder(createInterface(interface))
    , view(builder ? GTK_WIDGET(g_object_ref_sink(gtk_builder_get_object(builder, "_mainView")))
                   : nullptr)
{
    if (GTK_IS_WINDOW(view))
        g_signal_connect_swapped(
            gtk_window_get_toplevels(), "items-changed", G_CALLBACK(findWindow), this);
}

// A window that somebody keeps doesn't say itself that it has been closed for good.
void VORTool::findWindow(VORTool* tool)
{
    GListModel* windows = gtk_window_get_toplevels();
    bool isFound = false;
    for (guint i = 0; i < g_list_model_get_n_items(windows); i++) {
        gpointer window = g_list_model_get_item(windows, i);
        isFound = isFound || window == tool->view;
        g_object_unref(window);
    }
    if (isFound)
        return;
    // First, so that later changes of the list don't report the same closing again.
    g_signal_handlers_disconnect_by_data(windows, tool);
    gtk_window_set_transient_for(GTK_WINDOW(tool->view), nullptr); // which may be going, too
    tool->windowDidClose();
}

VORTool::~VORTool()
{
    if (!builder)
        return;
    GSList* objects = gtk_builder_get_objects(builder);
    for (GSList* object = objects; object; object = object->next)
        g_signal_handlers_disconnect_by_data(object->data, this);
    g_slist_free(objects);
    if (GTK_IS_WINDOW(view)) {
        // Destroying the window changes the list, which would call findWindow, and with it a
        // virtual function, on a half destroyed tool.
        g_signal_handlers_disconnect_by_data(gtk_window_get_toplevels(), this);
        gtk_window_destroy(GTK_WINDOW(view));
    }
    g_object_unref(view);
    g_object_unref(builder);
}

void VORSetChoices(GtkDropDown* menu, const std::vector<std::string>& texts)
{
    auto list = GTK_STRING_LIST(gtk_drop_down_get_model(menu));
    std::vector<std::string> present;
    while (const char* text = gtk_string_list_get_string(list, guint(present.size())))
        present.push_back(text);
    if (texts == present)
        return;
    guint selected = gtk_drop_down_get_selected(menu);
    // No selection is GTK_INVALID_LIST_POSITION, beyond the size. With A, B, C present, C chosen
    // and the new texts C, D, the choice moves from 2 to 0.
    auto kept =
        selected < present.size() ? std::ranges::find(texts, present[selected]) : texts.end();
    std::vector<const char*> strings;
    for (const std::string& text : texts)
        strings.push_back(text.c_str());
    strings.push_back(nullptr);
    gtk_string_list_splice(list, 0, guint(present.size()), strings.data());
    gtk_drop_down_set_selected(menu, kept == texts.end() ? 0 : guint(kept - texts.begin()));
}
