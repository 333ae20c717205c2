/*
 * Runs the monitor's window and keeps its tools on the scene of one view. VORMonitor remembers the
 * view and creates the window at launch; the window creates each tool when it is first chosen. The
 * view is held weakly on both sides, so the scene is looked up anew at each regular call of
 * sceneDidChange, and a view that has gone leaves the tools empty.
 */
#include "ZandorKit/Velkor/Tools/VORMonitor.h"

#include "ZandorKit/Velkor/Tools/VORLibraryViewInternal.h"
#include "ZandorKit/Velkor/Tools/VORRenderPassViewInternal.h"
#include "ZandorKit/Velkor/Tools/VORResourceViewInternal.h"
#include "ZandorKit/Velkor/Tools/VORSceneGraphViewInternal.h"
#include "ZandorKit/classes/VORScene.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDRScene.h"

constinit HBClass kVORMonitorClass{.name = "VORMonitor"};
static constinit HBClass kMonitorWindowClass{.name = "VORMonitorWindow"};

namespace {

struct MonitorWindow : VORTool {
    static constexpr HBClass& kClass = kMonitorWindowClass;

    MonitorWindow()
        : VORTool("VORMonitor")
    {
        // Without its interface the window stays an empty shell, and launchMonitor has nothing to
        // present.
        if (!mainView())
            return;
        connect<&MonitorWindow::modelTypeChanged>("inspectors", "notify::selected");
        VORCallWhileShown(mainView(), 0.5, [this] { sceneDidChange(); });
        show(0);
    }

    void show(int32_t index);
    void setView(const HBRef<VORView>& newView);
    void sceneDidChange();
    void modelTypeChanged()
    {
        show(int32_t(gtk_drop_down_get_selected(find<GtkDropDown>("inspectors"))));
    }
    void windowDidClose() override { isGone = true; }

    HBWeak<VORView> view;
    // Null until show first needs them. They are kept afterwards, so a tool that is chosen again
    // is the same one.
    HBRef<VORSceneGraphView> nodes;
    HBRef<VORResourceView> resources;
    HBRef<VORLibraryView> library;
    HBRef<VORRenderPassView> passes;
    bool isGone = false; // closed with the view's window
};

} // namespace

struct VORMonitorReserved {
    HBWeak<VORView> view;
    HBRef<MonitorWindow> window;

    // Null when it has been closed. GTK doesn't show such a window again, and tied to the next
    // view's it would be closed a second time.
    MonitorWindow* openWindow()
    {
        if (window && window->isGone)
            window = nullptr;
        return window;
    }
};

void MonitorWindow::show(int32_t index)
{
    auto make = [](auto& tool) -> VORTool* {
        using Tool = std::remove_reference_t<decltype(*tool)>;
        if (!tool)
            tool = HBCreate<Tool>();
        return tool;
    };
    // Any other index gives no tool and leaves the container empty.
    VORTool* tool = index == 0 ? make(nodes)
        : index == 1           ? make(resources)
        : index == 2           ? make(library)
        : index == 3           ? make(passes)
                               : nullptr;
    // Comes after the tool was made, so that a new one gets the view and its scene at once.
    setView(view.get());
    auto container = find<GtkBox>("_modelViewContainer");
    // The container holds one tool at most, so its first child is all there is to remove.
    if (GtkWidget* shown = gtk_widget_get_first_child(GTK_WIDGET(container)))
        gtk_box_remove(container, shown);
    if (tool && tool->mainView())
        gtk_box_append(container, tool->mainView());
}

void MonitorWindow::setView(const HBRef<VORView>& newView)
{
    view = newView;
    if (resources)
        resources->setView(newView);
    if (passes)
        passes->setView(newView);
    sceneDidChange();
}

void MonitorWindow::sceneDidChange()
{
    HBRef<VORView> shown = view.get();
    GtkRoot* root = shown ? gtk_widget_get_root(shown->widget()) : nullptr;
    auto window = find<GtkWindow>("_mainView");
    // The first test also covers a view that is null or in no window. The comparison keeps the
    // regular calls from setting the same parent again and again.
    if (GTK_IS_WINDOW(root) && window && gtk_window_get_transient_for(window) != GTK_WINDOW(root))
        gtk_window_set_transient_for(window, GTK_WINDOW(root));
    HBRef<VORScene> scene = shown ? shown->scene() : nullptr;
    auto core = scene ? HBCast<ZDRScene>(scene->coreObject().get()) : nullptr;
    // Null is passed on as well: without a scene the tools must let go of the former one.
    if (nodes)
        nodes->setRootNode(core ? ZDRSceneGetRootNode(core) : nullptr);
    if (library)
        library->setLibrary(scene ? scene->library() : nullptr);
}

HBRef<VORMonitor> VORMonitor::monitor()
{
    return HBCreate<VORMonitor>();
}

VORMonitor::VORMonitor()
    : own(std::make_unique<VORMonitorReserved>())
{
}

VORMonitor::~VORMonitor() = default;

void VORMonitor::setVORView(const HBRef<VORView>& view)
{
    // Remembered even without a window, because launchMonitor hands it to the one that it creates.
    own->view = view;
    if (auto window = own->openWindow())
        window->setView(view);
}

void VORMonitor::launchMonitor()
{
    if (!gtk_init_check())
        return VORKitLogErr("VORKitError : no display for the monitor");
    // The constructor has already shown the first tool, but without a view. setView supplies it
    // afterwards.
    if (!own->openWindow()) {
        own->window = HBCreate<MonitorWindow>();
        own->window->setView(own->view.get());
    }
    if (GtkWidget* window = own->window->mainView())
        gtk_window_present(GTK_WINDOW(window));
}

void VORMonitor::showModelInspector(int32_t index)
{
    auto window = own->openWindow();
    // Goes through the drop-down, whose notification calls modelTypeChanged and so show. This way
    // the choice that is displayed and the tool agree.
    if (window && window->mainView())
        gtk_drop_down_set_selected(window->find<GtkDropDown>("inspectors"), guint(index));
}

GtkWidget* VORMonitor::window() const
{
    auto window = own->openWindow();
    return window ? window->mainView() : nullptr;
}
