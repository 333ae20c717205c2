/*
 * Lets the user change how one view draws, measure its speed and step through a frozen frame. Each
 * view has one panel, kept in a map until its window closes. Signals of the widgets lead to
 * methods that read the widget's state, pass it to the engine inside VORViewUseEngine and then ask
 * the view to draw again. The panel holds its view weakly: the methods do nothing once it is gone,
 * and the repeated update of the cameras then closes the window.
 */
#include "ZandorKit/Velkor/Tools/VORRendererOptionsPanelInternal.h"

#include "Host/Base/HBClock.h"
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBQueue.h"
#include "ZandorKit/Velkor/VORViewInternal.h"
#include "ZandorKit/classes/VORCamera.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"

#include <map>

// It has no create function, as the constructor needs a view.
constinit HBClass kVORRendererOptionsPanelClass{.name = "VORRendererOptionsPanel"};

// In the order of the rows in the drop-down "antialiasingLevels"; the constructor maps a sample
// count back to its row by hand.
static constexpr int32_t kSampleCounts[] = {0, 4, 8};
static constexpr double kBenchTime = 5;
static constexpr uint32_t kMostMarks = 74; // of the slider

// Of the main thread.
static std::map<const VORView*, HBRef<VORRendererOptionsPanel>>& panels()
{
    // Never deleted, so no destructor runs over the panels when the program exits.
    static auto& panels = *new std::map<const VORView*, HBRef<VORRendererOptionsPanel>>;
    return panels;
}

HBRef<VORRendererOptionsPanel> VORRendererOptionsPanel::rendererOptionsPanelForView(
    const HBRef<VORView>& view)
{
    // The brackets add an empty entry for a view that is not there yet. That is why the failing
    // path below erases it again. The key is a bare pointer and doesn't keep the view alive.
    HBRef<VORRendererOptionsPanel> panel = panels()[view.get()];
    if (!panel) {
        panel = HBCreate<VORRendererOptionsPanel>(view);
        if (!panel->mainView()) {
            panels().erase(view.get());
            return nullptr;
        }
        // This reference keeps the panel alive while its window is open.
        panels()[view.get()] = panel;
    }
    return panel;
}

void VORRendererOptionsPanel::open()
{
    gtk_window_present(GTK_WINDOW(mainView()));
}

void VORRendererOptionsPanel::close()
{
    // The entry in the map is not removed here but in windowDidClose.
    gtk_window_destroy(GTK_WINDOW(mainView()));
}

// Also with the view's window. Whoever asks again gets a new panel.
void VORRendererOptionsPanel::windowDidClose()
{
    // The map may hold the last reference. Without this one the panel could be deleted inside
    // erase_if, while the lambda still compares with it.
    HBRef<VORRendererOptionsPanel> self = this;
    std::erase_if(panels(), [this](const auto& entry) { return entry.second == this; });
    // The empty block carries the reference to a later turn of the main queue, so the panel
    // outlives the current call.
    HBMainQueueAsync([self] {}); // its widgets are still busy
}

VORRendererOptionsPanel::VORRendererOptionsPanel(const HBRef<VORView>& view)
    : VORTool("VORRendererOptions")
    , view(view)
{
    if (!mainView())
        return;
    using Panel = VORRendererOptionsPanel;
    auto format = view->openGLContext() ? view->pixelFormat() : nullptr;
    int32_t samples = format ? format->samples : 4;
    // Selected before the signals are connected, or opening the panel would call
    // setAntialiasingLevel and give the view a new pixel format. Without a GL context 4 samples
    // are taken, so row 1; a count other than 4 or 8 shows row 0.
    gtk_drop_down_set_selected(
        find<GtkDropDown>("antialiasingLevels"), samples == 4 ? 1 : (samples == 8 ? 2 : 0));
    VORCallWhileShown(mainView(), 0.5, [this] { updateCameras(); });

    connect<&Panel::GLOWToggled>("GLOWToggled", "toggled");
    connect<&Panel::showBoundingBoxesToggled>("showBoundingBoxesToggled", "toggled");
    connect<&Panel::showBoundingSpheresToggled>("showBoundingSpheresToggled", "toggled");
    connect<&Panel::SSAOToggled>("SSAOToggled", "toggled");
    connect<&Panel::disablePassesToggle>("disablePassesToggle", "toggled");
    connect<&Panel::setAntialiasingLevel>("antialiasingLevels", "notify::selected");
    connect<&Panel::selectCamera>("selectCamera", "notify::selected");
    connect<&Panel::runBench>("runBench", "clicked");
    connect<&Panel::capture>("capture", "toggled");
    connect<&Panel::updateSeek>("seekStep", "value-changed");
    connect<&Panel::close>("close", "clicked");

    GtkRoot* root = gtk_widget_get_root(view->widget());
    // The root is null while the view is in no window; the panel then stands on its own.
    if (GTK_IS_WINDOW(root))
        gtk_window_set_transient_for(GTK_WINDOW(mainView()), GTK_WINDOW(root));
}

// Options of the engine

bool VORRendererOptionsPanel::isOn(const char* id) const
{
    return gtk_check_button_get_active(find<GtkCheckButton>(id));
}

void VORRendererOptionsPanel::setOption(const char* id, HBString* option, bool changesPasses)
{
    HBRef<VORView> shown = view.get();
    if (!shown)
        return;
    VORViewUseEngine(shown, [&](ZDREngineContext* context) {
        ZDREngineContextSetRenderingOptionForKey(context, option, HBBooleanFor(isOn(id)));
        // For options that change which passes there are: only SSAO and single pass rendering ask
        // for it.
        if (changesPasses)
            ZDRFXInvalidatePasses(context);
    });
    shown->setNeedsDisplay();
}

void VORRendererOptionsPanel::GLOWToggled()
{
    // Despite its name this switches environment mapping, which is kept in two places: the
    // renderer context and the options. setOption comes last because it also asks for the redraw.
    if (HBRef<VORView> shown = view.get())
        VORViewUseEngine(shown, [this](ZDREngineContext* context) {
            ZDRRendererContextSetEnableEnvMapping(
                ZDREngineContextGetRendererContext(context), isOn("GLOWToggled"));
        });
    setOption("GLOWToggled", kZDREngineRenderingOptionEnvironmentMapping, false);
}

void VORRendererOptionsPanel::showBoundingBoxesToggled()
{
    setOption("showBoundingBoxesToggled", kZDREngineRenderingOptionShowBoundingBoxes, false);
}

void VORRendererOptionsPanel::showBoundingSpheresToggled()
{
    setOption("showBoundingSpheresToggled", kZDREngineRenderingOptionShowBoundingSpheres, false);
}

void VORRendererOptionsPanel::SSAOToggled()
{
    setOption("SSAOToggled", kZDREngineRenderingOptionEnableSSAO, true);
}

void VORRendererOptionsPanel::disablePassesToggle()
{
    setOption("disablePassesToggle", kZDREngineRenderingOptionForceSinglePassRendering, true);
}

void VORRendererOptionsPanel::setAntialiasingLevel()
{
    HBRef<VORView> shown = view.get();
    guint level = gtk_drop_down_get_selected(find<GtkDropDown>("antialiasingLevels"));
    // Nothing selected gives an index beyond the array and ends here too.
    if (!shown || level >= std::size(kSampleCounts))
        return;
    if (auto format = VORView::defaultPixelFormatWithSampleCount(kSampleCounts[level]))
        shown->setPixelFormat(format);
}

// Cameras

void VORRendererOptionsPanel::updateCameras()
{
    HBRef<VORView> shown = view.get();
    if (!shown)
        return close();
    auto scene = shown->scene();
    cameras.clear();
    if (scene) {
        for (const auto& node : scene->rootNode()->childNodesPassingTest(
                 [](VORNode*node, bool*) -> bool { return node->camera() != nullptr; }))
            cameras.push_back(node);
    }
    std::vector<std::string> names;
    // Stays so when the view looks through a node that is not in the list; the menu then shows no
    // choice.
    guint selected = GTK_INVALID_LIST_POSITION;
    for (const auto& node : cameras) {
        if (node == shown->pointOfView())
            selected = guint(names.size());
        auto name = node->presentationNode()->name(); // another thread may be changing the node's
        names.push_back(name ? name->utf8() : "untitled");
    }
    // Filling the menu and selecting in it can emit notify::selected, which calls selectCamera.
    // Without this flag a mere update could move the view to another camera.
    isListing = true;
    auto menu = find<GtkDropDown>("selectCamera");
    VORSetChoices(menu, names);
    gtk_drop_down_set_selected(menu, selected);
    isListing = false;
}

void VORRendererOptionsPanel::selectCamera()
{
    guint index = gtk_drop_down_get_selected(find<GtkDropDown>("selectCamera"));
    HBRef<VORView> shown = view.get();
    if (!isListing && shown && index < cameras.size())
        shown->setPointOfView(cameras[index], true);
}

// Frames a second, as many as can be drawn

void VORRendererOptionsPanel::runBench()
{
    HBRef<VORView> shown = view.get();
    if (!shown)
        return;
    int frames = 0;
    double elapsed = 0;
    VORViewUseEngine(shown, [&](ZDREngineContext*) {
        double start = HBClockNow();
        // Runs on the calling thread, so the interface stands still for at least 5 seconds. One
        // frame is always drawn, and the last may run over, so the real time is divided: 6 frames
        // of 0.9 s take 5.4 s and give 1.1 fps.
        do {
            shown->drawRect();
            frames++;
            elapsed = HBClockNow() - start;
        } while (elapsed < kBenchTime);
    });
    // Stays 0 if the block was never run; the label then keeps its text.
    if (frames)
        gtk_label_set_text(
            find<GtkLabel>("benchResult"), HBFormat("%.1f fps", float(frames / elapsed)).c_str());
}

// A captured frame

void VORRendererOptionsPanel::limitElements(uint32_t count)
{
    HBRef<VORView> shown = view.get();
    if (!shown)
        return;
    VORViewUseEngine(shown, [count](ZDREngineContext* context) {
        ZDREngineContextSetMaxDrawingCommand(context, count);
    });
    shown->setNeedsDisplay();
}

void VORRendererOptionsPanel::capture()
{
    HBRef<VORView> shown = view.get();
    if (!shown)
        return;
    bool isCaptured = isOn("capture");
    // Frozen before the count is read and before limitElements has the view drawn again.
    shown->renderer()->setFrozen(isCaptured);
    auto slider = find<GtkScale>("seekSlider");
    gtk_widget_set_sensitive(GTK_WIDGET(slider), isCaptured);
    gtk_widget_set_sensitive(find<GtkWidget>("seekStepper"), isCaptured);
    if (!isCaptured)
        return limitElements(0);
    uint32_t count = VORRendererReserved::of(shown->renderer()).drawnElements;
    auto step = find<GtkAdjustment>("seekStep");
    // The upper bound must come first, as GTK clamps the value to it: with an old bound of 10, a
    // value of 50 would become 10.
    gtk_adjustment_set_upper(step, count);
    gtk_adjustment_set_value(step, count);
    gtk_scale_clear_marks(slider);
    // Up to 74 elements get a mark each, and one at 0. Above that only the ends are marked: 100
    // gives marks at 0 and 100. With a count of 0 the step is 1, so the loop ends.
    for (uint32_t i = 0; i <= count; i += count <= kMostMarks ? 1 : count)
        gtk_scale_add_mark(slider, i, GTK_POS_BOTTOM, nullptr);
    // Called directly, since value-changed doesn't come when the value was already the same.
    updateSeek();
}

// The slider doesn't round.
void VORRendererOptionsPanel::updateSeek()
{
    double step = gtk_adjustment_get_value(find<GtkAdjustment>("seekStep"));
    if (isOn("capture"))
        limitElements(uint32_t(std::lround(step)) + 1);
}
