/*
 * Holds the last passes of a frame and finds all others from them, by going back along input
 * connexions and down into inner passes. A connexion is kept in the two passes themselves, as a
 * slot at each end, so the graph argument goes unused there. The description and the collected set
 * come from separate depth-first walks, which both mark a pass before they go on from it: shared
 * passes turn up once, and a ring of connexions ends.
 */
#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPassSlot.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

// Which slots a pass reads, of whom: its producers, and the pass around it.
static std::string describeInputs(const ZDRFXRenderPass* pass, const ZDRFXRenderPass* outer)
{
    // Each entry starts with a comma, to follow the name and size in the same line: "blur 512x256,
    // color = image of scene".
    std::string text;
    if (pass->inputConnexions) {
        for (auto [input, object] : *pass->inputConnexions) {
            auto producer = static_cast<const ZDRFXRenderPassSlot*>(object);
            text += HBFormat(", %@ = %@ of %@", input, producer->slotName, producer->pass->name);
        }
    }
    if (outer && outer->publishedInputs) {
        for (auto [outerInput, slots] : *outer->publishedInputs) {
            for (ZDRFXRenderPassSlot* slot :
                HBEach<ZDRFXRenderPassSlot>(static_cast<HBArray*>(slots))) {
                // The outer pass lists the slots of all its inner passes under one input, so those
                // of the others are skipped.
                if (slot->pass == pass)
                    text += HBFormat(", %@ = %@ of %@", slot->slotName, outerInput, outer->name);
            }
        }
    }
    return text;
}

namespace {

// A line for each pass: its producers before it, and the passes inside of it below, indented.
struct Description {
    void add(ZDRFXRenderPass* pass, const ZDRFXRenderPass* outer, size_t depth);

    std::string text = "<ZDRFXRenderGraph>";
    HBRef<HBMutableSet> passes = HBMutableSetCreate();
};

} // namespace

void Description::add(ZDRFXRenderPass* pass, const ZDRFXRenderPass* outer, size_t depth)
{
    if (!passes->add(pass))
        return;
    if (pass->inputConnexions) {
        // Producers have the same outer pass and depth as their reader. They are added before its
        // own line is written: if A feeds B, A stands above B.
        for (auto [input, producer] : *pass->inputConnexions)
            add(static_cast<ZDRFXRenderPassSlot*>(producer)->pass, outer, depth);
    }
    text += '\n' + std::string(depth * 4, ' ') + HBFormat("%@", pass->name);
    if (const ZDRFramebuffer* framebuffer = pass->framebuffer)
        text += HBFormat(" %gx%g", framebuffer->width, framebuffer->height);
    if (pass->isDisabled)
        text += " (off)";
    text += describeInputs(pass, outer);
    if (pass->subPasses) {
        for (ZDRFXRenderPass* subPass : HBEach<ZDRFXRenderPass>(pass->subPasses))
            add(subPass, pass, depth + 1);
    }
}

static HBRef<HBString> copyDescription(const HBObject* graph)
{
    // One for all consumers: a producer shared by two of them is listed with the first.
    Description description;
    for (ZDRFXRenderPass* pass :
        HBEach<ZDRFXRenderPass>(static_cast<const ZDRFXRenderGraph*>(graph)->consumers))
        description.add(pass, nullptr, 0);
    return HBStringCreate(description.text);
}

constinit HBClass kZDRFXRenderGraphContextClass{
    .name = "ZDRFXRenderGraph",
    .create = HBCreateInstance<ZDRFXRenderGraph>,
    .copyDescription = copyDescription,
};

uint32_t ZDRFXRenderGraphGetTypeID()
{
    return ZDRTypeRegister(kZDRFXRenderGraphContextClass);
}

HBRef<ZDRFXRenderGraph> ZDRFXRenderGraphCreate()
{
    return HBCreate<ZDRFXRenderGraph>();
}

void ZDRFXRenderGraphAddConsumer(ZDRFXRenderGraph* graph, ZDRFXRenderPass* pass)
{
    graph->consumers->append(pass);
}

HBArray* ZDRFXRenderGraphGetConsumers(const ZDRFXRenderGraph* graph)
{
    return graph->consumers;
}

void ZDRFXRenderGraphClear(ZDRFXRenderGraph* graph)
{
    // The connexions stay in the passes; ZDRFXRenderPassReset drops those.
    graph->consumers->removeAll();
}

void ZDRFXRenderGraphAddConnexion(ZDRFXRenderGraph*, ZDRFXRenderPass* consumer, HBString* inputSlot,
    ZDRFXRenderPass* producer, HBString* outputSlot)
{
    // Both halves are needed: the walks here follow the input side, while
    // ZDRFXRenderPassDidExecute hands results on along the output side.
    ZDRFXRenderPassAddInputConnexion(
        consumer, inputSlot, ZDRFXRenderPassSlotCreate(producer, outputSlot).get());
    ZDRFXRenderPassAddOutputConnexion(
        producer, outputSlot, ZDRFXRenderPassSlotCreate(consumer, inputSlot).get());
}

// Stops at what it has found already: passes that feed several others would be walked again and
// again.
static void addPass(HBMutableSet* passes, ZDRFXRenderPass* pass)
{
    // A slot may have no pass any more, so null is taken as the end of a branch.
    if (!pass || !passes->add(pass))
        return;
    if (pass->subPasses) {
        for (ZDRFXRenderPass* subPass : HBEach<ZDRFXRenderPass>(pass->subPasses))
            addPass(passes, subPass);
    }
    if (pass->inputConnexions) {
        for (auto [input, producer] : *pass->inputConnexions)
            addPass(passes, static_cast<ZDRFXRenderPassSlot*>(producer)->pass);
    }
}

HBRef<HBMutableSet> ZDRFXRenderGraphCopyAllPasses(const ZDRFXRenderGraph* graph)
{
    auto passes = HBMutableSetCreate();
    for (ZDRFXRenderPass* pass : HBEach<ZDRFXRenderPass>(graph->consumers))
        addPass(passes, pass);
    return passes;
}
