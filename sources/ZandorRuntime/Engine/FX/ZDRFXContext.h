#pragma once

#include "Host/Base/HBArray.h"
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBSet.h"
#include "ZandorRuntime/Engine/FX/ZDRRenderTarget.h"

struct ZDREngineContext;
struct ZDRFXRenderGraph;
struct ZDRFXRenderPass;
struct ZDRFramebuffer;
struct ZDRNode;

extern HBClass kZDRFXContextContextClass;

// The passes of one engine context, and what they share. Only for the thread that draws.
struct ZDRFXContext : HBObject {
    static constexpr HBClass& kClass = kZDRFXContextContextClass;

    HBRef<ZDRFXRenderGraph> renderGraph;
    HBRef<HBMutableSet> passes;                // all of the graph
    HBRef<HBMutableArray> effectRenderTargets; // null when there are none
    HBRef<ZDRFXRenderPass> currentExecutedPass;
    HBRef<ZDRFXRenderPass> mainPass;         // draws the scene; kept when the graph is made anew
    HBRef<ZDRFXRenderPass> accumulationPass; // refines still pictures
    ZDRNode* mirrorNode = nullptr;           // of the pass that runs; not retained
    double viewportWidth = 0, viewportHeight = 0;
    float supersamplingFactor = 0; // 2 when the main pass draws at twice the size, else 1
    uint32_t sampleCount = 0;      // of the destination

    bool graphIsValid = false;
    bool hasDepthOfField = false; // the graph was made for a camera with it
    bool mainPassMustBeRecreated = false;
    bool isEvaluating = false;
    bool usesTemporalSMAA = false;
    bool isJitteringPresented = false; // frames only show what has been accumulated
    uint16_t jitterIteration = 0;      // frames accumulated so far
    uint32_t framesSinceChange = 0;    // plain ones, of what is seen

    HBRef<HBMutableDictionary> sharedFramebuffers; // null until the first is set
    HBRef<HBObject> imageFilterContext;
    uint32_t timestamp = 0; // of the evaluation
};

uint32_t ZDRFXContextGetTypeID();
HBRef<ZDRFXContext> ZDRFXContextCreate();
ZDRFXRenderGraph* ZDRFXContextGetRenderGraph(const ZDRFXContext* context);
void ZDRFXContextSetRenderGraph(ZDRFXContext* context, ZDRFXRenderGraph* graph);
ZDRFXRenderPass* ZDRFXContextGetMainPass(const ZDRFXContext* context);
ZDRFXRenderPass* ZDRFXContextGetCurrentExecutedPass(const ZDRFXContext* context);
void ZDRFXContextSetCurrentExecutedPass(ZDRFXContext* context, ZDRFXRenderPass* pass);
ZDRNode* ZDRFXContextGetMirrorNode(const ZDRFXContext* context);
float ZDRFXContextGetSupersamplingFactor(const ZDRFXContext* context);
void ZDRFXContextSetSupersamplingFactor(ZDRFXContext* context, float factor);
uint32_t ZDRFXContextGetSampleCount(const ZDRFXContext* context);
void ZDRFXContextSetSampleCount(ZDRFXContext* context, uint32_t count);
bool ZDRFXContextGetEnableTemporalSMAA(const ZDRFXContext* context);
uint32_t ZDRFXContextGetSMAAJitteringSeed(const ZDRFXContext* context); // 0 and 1 in turn
uint32_t ZDRFXContextGetTimestamp(const ZDRFXContext* context);
void ZDRFXContextBumpTimestamp(ZDRFXContext* context);

// Framebuffers that passes share. Null removes the key.
ZDRFramebuffer* ZDRFXContextGetFramebufferForKey(const ZDRFXContext* context, const HBString* key);
void ZDRFXContextSetFramebufferForKey(
    ZDRFXContext* context, HBString* key, ZDRFramebuffer* framebuffer);
// Those of image filters: "hffboM", "hffboA" and "hffboB".
void ZDRFXContextDeleteHFSharedFBO(ZDRFXContext* context, ZDREngineContext* engineContext);

void ZDRFXContextAddFXRenderTarget(ZDRFXContext* context, ZDRRenderTarget* target);
ZDRRenderTarget* ZDRFXContextGetFXRenderTargetAtIndex(const ZDRFXContext* context, int64_t index);
int64_t ZDRFXContextFindTargetWithIdentifier(
    const ZDRFXContext* context, HBString* identifier); // 0

// Cleans up all passes and empties the graph; the second also deletes what passes share.
void ZDRFXContextReset(ZDRFXContext* context, ZDREngineContext* engineContext);
void ZDRFXContextCleanup(ZDRFXContext* context, ZDREngineContext* engineContext);
