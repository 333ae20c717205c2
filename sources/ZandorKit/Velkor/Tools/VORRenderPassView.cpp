/*
 * Shows what a render pass of a view's frame leaves in its textures. A repeated call reads the
 * passes from the engine's render graph into renderPasses and the first drop-down, whose choice
 * fills the second one with the targets of that pass. A tick callback then draws the chosen
 * target, through VORShowTexture. The drop-downs hold only titles, so their order must match
 * renderPasses and the slots that currentTexture reads. The view is held weakly and asked for
 * again at each step.
 */
#include "ZandorKit/Velkor/Tools/VORRenderPassViewInternal.h"

#include "Host/Base/HBFormat.h"
#include "Host/Base/HBSet.h"
#include "ZandorKit/Velkor/VORViewInternal.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXNodeHFFilterPass.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"

#include <algorithm>

constinit HBClass kVORRenderPassViewClass{
    .name = "VORRenderPassView",
    .create = HBCreateInstance<VORRenderPassView>,
};

// At most about 30 pictures a second. On a 60 Hz clock two ticks take about 33333 microseconds, so
// every second tick draws.
static constexpr gint64 kInterval = 33000; // microseconds between two pictures
// Ids of the toggle buttons. The place of each is also its bit in filterChannel: "blue" is at 2,
// so its bit is 4.
static constexpr const char* kSegments[] = {"red", "green", "blue", "alpha"};

VORRenderPassView::VORRenderPassView()
    : VORTool("VORKitRenderPassView")
{
    if (!mainView())
        return;
    VORCallWhileShown(mainView(), 0.5, [this] { reParsePasses(); });
    connect<&VORRenderPassView::updateTargets>("_passes", "notify::selected");
    connect<&VORRenderPassView::setFilterChannel<0>>(kSegments[0], "clicked");
    connect<&VORRenderPassView::setFilterChannel<1>>(kSegments[1], "clicked");
    connect<&VORRenderPassView::setFilterChannel<2>>(kSegments[2], "clicked");
    connect<&VORRenderPassView::setFilterChannel<3>>(kSegments[3], "clicked");
    // Each picture waits for the frame in work. A timer would leave GTK no time to draw.
    gtk_widget_add_tick_callback(
        find<GtkWidget>("_targetView"),
        [](GtkWidget*, GdkFrameClock* clock, gpointer self) -> gboolean {
            auto view = static_cast<VORRenderPassView*>(self);
            gint64 now = gdk_frame_clock_get_frame_time(clock);
            // drawTime starts at 0, so the first tick draws at once.
            if (now - view->drawTime >= kInterval) {
                view->drawTime = now;
                view->autoUpdate();
            }
            return G_SOURCE_CONTINUE;
        },
        this, nullptr);
}

void VORRenderPassView::setView(const HBRef<VORView>& newView)
{
    view = newView;
    if (mainView())
        reParsePasses();
}

// The lists

static bool hasPictures(const ZDRFXRenderPass* pass)
{
    // A pass without a framebuffer counts only if it is a node filter pass, since currentTexture
    // can ask that kind for its outputs by key.
    auto framebuffer = ZDRFXRenderPassGetFramebuffer(pass);
    return framebuffer ? !ZDRFramebufferGetTextures(framebuffer).empty()
                       : ZDRFXRenderPassIsNodeHFFilter(pass);
}

static std::string titleOf(const ZDRFXRenderPass* pass)
{
    // The address tells passes of the same name apart, and gives them a fixed order when sorted.
    return HBFormat("%@ [%p]", ZDRFXRenderPassGetName(pass), static_cast<const void*>(pass));
}

void VORRenderPassView::reParsePasses()
{
    // Emptied first, so that both lists end up empty when the view is gone or has no graph.
    renderPasses.clear();
    auto list = [this](ZDREngineContext* context) {
        ZDRFXContext* fxContext = ZDREngineContextGetFXContext(context);
        auto graph = fxContext ? ZDRFXContextGetRenderGraph(fxContext) : nullptr;
        auto passes = graph ? ZDRFXRenderGraphCopyAllPasses(graph) : nullptr;
        if (!passes)
            return;
        for (HBObject* object : *passes) {
            auto pass = HBCast<ZDRFXRenderPass>(object);
            if (pass && hasPictures(pass))
                renderPasses.push_back(pass);
        }
    };
    if (auto shown = view.get())
        VORViewUseEngine(shown, list);
    std::vector<std::string> titles;
    // The passes are sorted, not the titles, and the titles are made from the result. So title i
    // names renderPasses[i], on which currentPass relies.
    std::ranges::sort(renderPasses, {}, titleOf);
    std::ranges::transform(renderPasses, std::back_inserter(titles), titleOf);
    VORSetChoices(find<GtkDropDown>("_passes"), titles);
    // Comes after the new choices, since it reads the selection. It is called even if the index
    // stays, because another pass may stand there now.
    updateTargets();
}

HBRef<ZDRFXRenderPass> VORRenderPassView::currentPass() const
{
    guint index = gtk_drop_down_get_selected(find<GtkDropDown>("_passes"));
    // With nothing selected GTK gives GTK_INVALID_LIST_POSITION, the largest guint, which fails
    // this test too.
    return index < renderPasses.size() ? renderPasses[index] : nullptr;
}

void VORRenderPassView::updateTargets()
{
    std::vector<std::string> titles;
    auto list = [&](ZDREngineContext*) {
        HBRef<ZDRFXRenderPass> pass = currentPass();
        if (auto framebuffer = pass ? ZDRFXRenderPassGetFramebuffer(pass) : nullptr) {
            for (size_t i = 0; i < ZDRFramebufferGetTextures(framebuffer).size(); i++)
                titles.push_back(HBFormat("output #%d", i));
        } else if (pass) {
            // The order matters: currentTexture takes 0 for the colour slot and any other index
            // for the depth slot.
            titles = {"<hf-output>", "<hf-depth>"};
        }
    };
    if (auto shown = view.get())
        VORViewUseEngine(shown, list);
    VORSetChoices(find<GtkDropDown>("_target"), titles);
}

// The picture

const ZDRTexture* VORRenderPassView::currentTexture() const
{
    HBRef<ZDRFXRenderPass> pass = currentPass();
    guint index = gtk_drop_down_get_selected(find<GtkDropDown>("_target"));
    if (!pass)
        return nullptr;
    if (auto framebuffer = ZDRFXRenderPassGetFramebuffer(pass)) {
        const auto& textures = ZDRFramebufferGetTextures(framebuffer);
        return index < textures.size() ? textures[index].get() : nullptr;
    }
    return HBCast<ZDRTexture>(ZDRFXRenderPassGetOutput(
        pass, index ? kZDRFramebufferDepthSlot0Key : kZDRFramebufferColorSlot0Key));
}

void VORRenderPassView::autoUpdate()
{
    auto picture = find<GtkPicture>("_targetView");
    HBRef<VORView> shown = view.get();
    if (!shown)
        return gtk_picture_set_paintable(picture, nullptr);
    // Cut to a whole number, and at least 1: 0.255 gives 25, and 0.005 gives 0 and so 1, which
    // leaves the values as they are.
    double coefficient = gtk_range_get_value(find<GtkRange>("_depthCoef")) * 100;
    VORViewUseEngine(shown, [&](ZDREngineContext*) {
        VORShowTexture(picture, currentTexture(),
            {.startsBelow = true,
                .channels = filterChannel,
                .depthCoefficient = std::max(1, int32_t(coefficient))});
    });
}

// Shows one channel alone, or all again.
template <int segment> void VORRenderPassView::setFilterChannel()
{
    int32_t bit = 1 << segment;
    // A click on green has bit 2. From 255 other bits remain, so green is shown alone; from 2
    // nothing remains, so it goes back to 255.
    filterChannel = filterChannel & ~bit ? bit : 255;
    // The clicked button has already flipped itself, so all four are set anew. At 255 none is
    // down. Setting them emits "toggled", not "clicked", so this isn't called again.
    for (int i = 0; i < 4; i++)
        gtk_toggle_button_set_active(find<GtkToggleButton>(kSegments[i]), filterChannel == 1 << i);
    autoUpdate();
}
