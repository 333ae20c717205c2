/*
 * Holds what the passes of a render graph have in common while a frame is drawn. Most functions
 * are plain access to fields of the context; the caller decides when they change. Shared
 * framebuffers and effect targets live in collections that are made on first use, so the functions
 * here accept their absence. At the end, ZDRFXContextReset cleans up the passes and empties the
 * graph, while ZDRFXContextCleanup first deletes the buffers of the image filters and then does
 * the same.
 */
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"

#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXImageFilters.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"

constinit HBClass kZDRFXContextContextClass{
    .name = "ZDRFXContext",
    .create = HBCreateInstance<ZDRFXContext>,
};

uint32_t ZDRFXContextGetTypeID()
{
    return ZDRTypeRegister(kZDRFXContextContextClass);
}

HBRef<ZDRFXContext> ZDRFXContextCreate()
{
    return HBCreate<ZDRFXContext>();
}

ZDRFXRenderGraph* ZDRFXContextGetRenderGraph(const ZDRFXContext* context)
{
    return context->renderGraph;
}

// Replaces the reference and nothing else. ZDRFXContextReset reaches only the graph that is set
// when it runs, so passes of the old graph must be cleaned up before it is replaced.
void ZDRFXContextSetRenderGraph(ZDRFXContext* context, ZDRFXRenderGraph* graph)
{
    context->renderGraph = graph;
}

ZDRFXRenderPass* ZDRFXContextGetMainPass(const ZDRFXContext* context)
{
    return context->mainPass;
}

ZDRFXRenderPass* ZDRFXContextGetCurrentExecutedPass(const ZDRFXContext* context)
{
    return context->currentExecutedPass;
}

void ZDRFXContextSetCurrentExecutedPass(ZDRFXContext* context, ZDRFXRenderPass* pass)
{
    context->currentExecutedPass = pass;
}

ZDRNode* ZDRFXContextGetMirrorNode(const ZDRFXContext* context)
{
    return context->mirrorNode;
}

// Reads 0 until a factor has been set.
float ZDRFXContextGetSupersamplingFactor(const ZDRFXContext* context)
{
    return context->supersamplingFactor;
}

void ZDRFXContextSetSupersamplingFactor(ZDRFXContext* context, float factor)
{
    context->supersamplingFactor = factor;
}

uint32_t ZDRFXContextGetSampleCount(const ZDRFXContext* context)
{
    return context->sampleCount;
}

void ZDRFXContextSetSampleCount(ZDRFXContext* context, uint32_t count)
{
    context->sampleCount = count;
}

bool ZDRFXContextGetEnableTemporalSMAA(const ZDRFXContext* context)
{
    return context->usesTemporalSMAA;
}

uint32_t ZDRFXContextGetSMAAJitteringSeed(const ZDRFXContext* context)
{
    // Follows ZDRFXContextBumpTimestamp: timestamp 6 gives 0 and 7 gives 1. The alternation
    // survives the wrap of the counter, since its largest value is odd and is followed by 0.
    return context->timestamp % 2;
}

uint32_t ZDRFXContextGetTimestamp(const ZDRFXContext* context)
{
    return context->timestamp;
}

void ZDRFXContextBumpTimestamp(ZDRFXContext* context)
{
    context->timestamp++;
}

// Framebuffers that passes share

ZDRFramebuffer* ZDRFXContextGetFramebufferForKey(const ZDRFXContext* context, const HBString* key)
{
    return context->sharedFramebuffers ? context->sharedFramebuffers->get<ZDRFramebuffer>(key)
                                       : nullptr;
}

void ZDRFXContextSetFramebufferForKey(
    ZDRFXContext* context, HBString* key, ZDRFramebuffer* framebuffer)
{
    if (!context->sharedFramebuffers) {
        // Removing a key from a dictionary that does not exist needs no work, so none is made for
        // it.
        if (!framebuffer)
            return;
        context->sharedFramebuffers = HBMutableDictionaryCreate();
    }
    context->sharedFramebuffers->set(key, framebuffer);
}

void ZDRFXContextDeleteHFSharedFBO(ZDRFXContext* context, ZDREngineContext* engineContext)
{
    ZDRRendererContext* rendererContext = ZDREngineContextGetRendererContext(engineContext);
    // Without a renderer context nothing can be deleted, so the keys and the filters' targets are
    // kept too.
    if (!rendererContext)
        return;
    for (HBString* key : {"hffboM"_hb, "hffboA"_hb, "hffboB"_hb}) {
        if (ZDRFramebuffer* framebuffer = ZDRFXContextGetFramebufferForKey(context, key)) {
            // The pointer is not retained here and the dictionary may hold the last reference, so
            // the entry goes only after the deletion. Removing it keeps later passes from finding
            // a deleted framebuffer.
            ZDRRendererContextDeleteFramebuffer(rendererContext, framebuffer);
            ZDRFXContextSetFramebufferForKey(context, key, nullptr);
        }
    }
    // The field is declared as a plain HBObject, hence the cast. Only the targets go; the object
    // itself stays until ZDRFXContextCleanup.
    if (auto filters = HBCast<ZDRFXImageFilters>(context->imageFilterContext.get()))
        ZDRFXImageFiltersDeleteTargets(filters, engineContext);
}

void ZDRFXContextAddFXRenderTarget(ZDRFXContext* context, ZDRRenderTarget* target)
{
    if (!context->effectRenderTargets)
        context->effectRenderTargets = HBMutableArrayCreate();
    context->effectRenderTargets->append(target);
}

ZDRRenderTarget* ZDRFXContextGetFXRenderTargetAtIndex(const ZDRFXContext* context, int64_t index)
{
    // Null until the first target is added, which reads like an index out of range.
    const HBArray* targets = context->effectRenderTargets;
    return targets && index >= 0 && index < targets->count()
        ? HBCast<ZDRRenderTarget>(targets->at(index))
        : nullptr;
}

int64_t ZDRFXContextFindTargetWithIdentifier(const ZDRFXContext*, HBString*)
{
    return 0;
}

// Ends

void ZDRFXContextReset(ZDRFXContext* context, ZDREngineContext* engineContext)
{
    if (!context->renderGraph)
        return;
    // The passes are taken from the graph, so they must be collected and cleaned up before it is
    // cleared. The loop runs over the copied collection, not over the graph itself.
    auto passes = ZDRFXRenderGraphCopyAllPasses(context->renderGraph);
    for (HBObject* pass : *passes)
        ZDRFXRenderPassCleanup(static_cast<ZDRFXRenderPass*>(pass), engineContext);
    ZDRFXRenderGraphClear(context->renderGraph);
    // Drops the context's own set of passes. The separate references, such as mainPass and
    // currentExecutedPass, keep their values.
    context->passes = nullptr;
}

void ZDRFXContextCleanup(ZDRFXContext* context, ZDREngineContext* engineContext)
{
    // Must come before imageFilterContext is cleared: the call finds the filters' targets through
    // that field and would otherwise skip them.
    ZDRFXContextDeleteHFSharedFBO(context, engineContext);
    ZDRFXContextReset(context, engineContext);
    context->imageFilterContext = nullptr;
}
