#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"

#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPassSlot.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

constinit HBClass kZDRFXRenderGraphContextClass{
    .name = "ZDRFXRenderGraph",
    .create = HBCreateInstance<ZDRFXRenderGraph>,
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
    graph->consumers->removeAll();
}

static HBRef<ZDRFXRenderPassSlot> makeSlot(ZDRFXRenderPass* pass, HBString* name)
{
    auto slot = ZDRFXRenderPassSlotCreate();
    slot->pass = pass;
    slot->slotName = name;
    return slot;
}

void ZDRFXRenderGraphAddConnexion(ZDRFXRenderGraph*, ZDRFXRenderPass* consumer, HBString* inputSlot,
    ZDRFXRenderPass* producer, HBString* outputSlot)
{
    ZDRFXRenderPassAddInputConnexion(consumer, inputSlot, makeSlot(producer, outputSlot).get());
    ZDRFXRenderPassAddOutputConnexion(producer, outputSlot, makeSlot(consumer, inputSlot).get());
}

// Stops at what it has found already: passes that feed several others would be walked again and
// again.
static void addPass(HBMutableSet* passes, ZDRFXRenderPass* pass)
{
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
