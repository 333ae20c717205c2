#pragma once

#include "Host/Base/HBArray.h"
#include "Host/Base/HBSet.h"

struct ZDRFXRenderPass;

extern HBClass kZDRFXRenderGraphContextClass;

// The passes of a frame, from the last ones backwards: each knows which passes feed it. Its
// description (%@) lists them in the order in which they run.
struct ZDRFXRenderGraph : HBObject {
    static constexpr HBClass& kClass = kZDRFXRenderGraphContextClass;

    HBRef<HBMutableArray> consumers = HBMutableArrayCreate();
};

uint32_t ZDRFXRenderGraphGetTypeID();
HBRef<ZDRFXRenderGraph> ZDRFXRenderGraphCreate();
void ZDRFXRenderGraphAddConsumer(ZDRFXRenderGraph* graph, ZDRFXRenderPass* pass);
HBArray* ZDRFXRenderGraphGetConsumers(const ZDRFXRenderGraph* graph);
void ZDRFXRenderGraphClear(ZDRFXRenderGraph* graph);
// Lets the consumer's input read the producer's output.
void ZDRFXRenderGraphAddConnexion(ZDRFXRenderGraph* graph, ZDRFXRenderPass* consumer,
    HBString* inputSlot, ZDRFXRenderPass* producer, HBString* outputSlot);
// With inner passes and producers, each once.
HBRef<HBMutableSet> ZDRFXRenderGraphCopyAllPasses(const ZDRFXRenderGraph* graph);
