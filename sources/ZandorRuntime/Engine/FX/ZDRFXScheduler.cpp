/*
 * Turns the scene and its options into a graph of render passes and runs that graph for each
 * frame. A frame enters at ZDRFXProcessPasses, which rebuilds the graph if it is stale, readies
 * the framebuffers and then pulls from the root: a pass asks for its producers before it draws, so
 * the main pass is drawn before the effects although it was added after them. Runs can nest, and a
 * flag and time stamps in the shared ZDRFXContext keep the inner from disturbing the outer. The
 * rest controls the accumulation pass, which refines still pictures.
 */
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"

#include "Host/Base/HBClock.h"
#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderGraph.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPassSlot.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXEffectPasses.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassAccumInternal.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassCopy.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassNodeTree.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <epoxy/gl.h>

constinit uint8_t ZDRSMAADisableTemporal = 0;

static constexpr uint16_t kIterationsOfAFinishedPicture = 81;

// The graph, which is built from the last pass backwards

namespace {

// Serves for one build. A pass that is added becomes the source of colour for the one added before
// it, so the order of the calls to add is the reverse of the order of drawing.
class GraphBuilder {
public:
    explicit GraphBuilder(ZDREngineContext* context);
    void build();

private:
    // Null, for an effect that can't be made, adds nothing.
    void add(const HBRef<ZDRFXRenderPass>& pass, bool needsDepth = false);
    void addEffects();
    void addShadows();
    void addSupersampling();
    void addMainPass();
    void addFloors();
    void addFilters(ZDRFXRenderPass* outerPass);
    ZDRFXRenderPass* addFilter(ZDRNode* node, ZDRFXRenderPass* outerPass);

    bool isOn(const HBString* option) const
    {
        return ZDREngineContextGetBooleanOptionForKey(context, option, false);
    }

    ZDREngineContext* const context;
    ZDRFXContext* const fxContext;
    ZDRNode* const sceneRoot;
    HBRef<ZDRFXRenderGraph> graph = ZDRFXRenderGraphCreate();
    // Made without callbacks. It is the consumer at which evaluation starts, and the chain hangs
    // below it as a sub-pass.
    HBRef<ZDRFXRenderPass> root = ZDRFXRenderPassCreateWithName("Root"_hb, nullptr);
    HBRef<ZDRFXRenderPass> last;
    // Passes that also read the main pass's depth. They wait here until addMainPass can connect
    // them.
    std::vector<HBRef<ZDRFXRenderPass>> depthReaders;
    HBTable<ZDRNode*, HBRef<ZDRFXRenderPass>> filterPasses; // inside of one pass
};

} // namespace

GraphBuilder::GraphBuilder(ZDREngineContext* context)
    : context(context)
    , fxContext(context->fxContext)
    , sceneRoot(ZDRSceneGetRootNode(context->scene))
{
}

void GraphBuilder::add(const HBRef<ZDRFXRenderPass>& pass, bool needsDepth)
{
    if (!pass)
        return;
    // The reader is named first, then the source: adding glow and then SSAO makes glow's color-0
    // input come from SSAO's color-0 output. The first pass has no reader and goes below the root
    // instead.
    if (last)
        ZDRFXRenderGraphAddConnexion(
            graph, last, kZDRFramebufferColorSlot0Key, pass, kZDRFramebufferColorSlot0Key);
    else
        ZDRFXRenderPassAddSubPass(root, pass);
    last = pass;
    if (needsDepth)
        depthReaders.push_back(pass);
}

static bool hasDepthOfField(ZDREngineContext* context)
{
    const ZDRNode* pointOfView = ZDREngineContextGetPointOfView(context);
    const ZDRCamera* camera = pointOfView ? ZDRNodeGetCamera(pointOfView) : nullptr;
    return camera && ZDRCameraHasDepthOfField(camera);
}

void GraphBuilder::addShadows()
{
    ZDRNodeApplyHierarchySkippingHiddenNodes(sceneRoot, [this](ZDRNode* node) {
        const ZDRLight* light = ZDRNodeGetLight(node);
        if (!light || !ZDRLightGetCastShadow(light))
            return kZDRNodeWalkOn;
        if (light->type == kZDRLightTypeSpot)
            add(ZDRFXRenderPassCreateSpotShadowPass(graph, node), true);
        else
            ZDRLogErr("shadows are not supported for non-spot light");
        return kZDRNodeWalkOn;
    });
}

void GraphBuilder::addSupersampling()
{
    // Written before the early return, because the context outlives the graph and may still hold 2
    // from the last one.
    fxContext->supersamplingFactor = 1;
    if (!isOn(kZDREngineRenderingOptionSubsampling) || !fxContext->sampleCount
        || context->rendererContext->maxTextureWidth < 4096)
        return;
    auto pass = ZDRFXRenderPassCreateWithName("Supersampling"_hb, &kZDRFXRenderPassCopyCallbacks);
    ZDRFXRenderPassSetScaleFactor(pass, 2);
    add(pass);
    fxContext->supersamplingFactor = 2;
}

void GraphBuilder::addEffects()
{
    // From here on, effects are added from the last drawn to the first. With everything on, the
    // picture goes from the main pass through SMAA, supersampling, SSAO, shadows, glow, depth of
    // field and motion blur to accumulation.
    fxContext->accumulationPass = ZDRFXRenderPassCreateAccumPass(graph);
    // It starts switched off, so a rebuilt graph has jittering off until ZDRFXSetEnableJittering
    // is called again. It can stay in the chain because evaluate visits the producers of a
    // disabled pass too.
    if (fxContext->accumulationPass)
        ZDRFXRenderPassSetEnable(fxContext->accumulationPass, false);
    add(fxContext->accumulationPass);
    if (isOn(kZDREngineRenderingOptionPostProcessMotionBlur))
        add(ZDRFXRenderPassCreateScreenMotionBlurPass(graph));
    // Kept so that updateGraph notices when the point of view gains or loses the effect.
    fxContext->hasDepthOfField = hasDepthOfField(context);
    if (fxContext->hasDepthOfField)
        add(ZDRFXRenderPassCreateDOFPass(graph), true);
    if (isOn(kZDREngineRenderingOptionPostProcessGlow))
        add(ZDRFXRenderPassCreateGlowPass(graph));
    addShadows();
    if (isOn(kZDREngineRenderingOptionEnableSSAO))
        add(ZDRFXRenderPassCreateSSAOPass(graph), true);
    addSupersampling();
    fxContext->usesTemporalSMAA = false;
    if (!isOn(kZDREngineRenderingOptionEnableSMAA))
        return;
    auto pass = ZDRFXRenderPassCreateSMAAPass(graph);
    // Must be false if no SMAA pass could be made, since settle asks for an extra frame on the
    // strength of it.
    fxContext->usesTemporalSMAA = pass && !ZDRSMAADisableTemporal;
    add(pass, true);
}

void GraphBuilder::addMainPass()
{
    // The main pass is carried over from graph to graph unless the flag asks for a new one. Its
    // sample count is set again below, as the destination may have changed.
    if (!fxContext->mainPass || fxContext->mainPassMustBeRecreated) {
        fxContext->mainPass =
            ZDRFXRenderPassCreateWithName("Render mesh"_hb, &kZDRFXRenderPassNodeTreeCallbacks);
        fxContext->mainPassMustBeRecreated = false;
    }
    ZDRFXRenderPass* pass = fxContext->mainPass;
    ZDRFXRenderPassSetUsesSceneClearColor(pass, true);
    ZDRFXRenderPassSetSampleCount(pass, fxContext->sampleCount);
    add(pass);
    // Depth bypasses the chain: with SSAO and SMAA on, SSAO's colour comes through SMAA, but its
    // depth comes straight from the main pass. The list is complete by now because addEffects ran
    // first.
    for (ZDRFXRenderPass* reader : depthReaders)
        ZDRFXRenderGraphAddConnexion(
            graph, reader, kZDRFramebufferDepthSlot0Key, pass, kZDRFramebufferDepthSlot0Key);
}

// Reflections are drawn inside of the main pass, before the scene.
void GraphBuilder::addFloors()
{
    ZDRNodeApplyHierarchySkippingHiddenNodes(sceneRoot, [this](ZDRNode* node) {
        if (!ZDRNodeGetFloor(node))
            return kZDRNodeWalkOn;
        ZDRFXRenderPass* mirrorPass = nullptr;
        auto pass = ZDRFXRenderPassCreateFloorPass(
            graph, node, ZDRFXRenderPassGetSampleCount(fxContext->mainPass), &mirrorPass);
        if (mirrorPass)
            addFilters(mirrorPass);
        if (pass)
            ZDRFXRenderPassAddSubPass(fxContext->mainPass, pass);
        return kZDRNodeWalkOn;
    });
}

// A filtered node inside of another one is filtered first.
ZDRFXRenderPass* GraphBuilder::addFilter(ZDRNode* node, ZDRFXRenderPass* outerPass)
{
    // A node may already have its pass, made on behalf of a filtered node inside of it. The lookup
    // keeps it from getting a second one below the same outer pass.
    if (auto known = filterPasses.find(node))
        return *known;
    ZDRFXRenderPass* parent = nullptr;
    // Climbs to the nearest ancestor that has a filter pass, making that pass first if need be. If
    // A holds B, B holds C, and A and C have filters, C's pass goes below A's; sub-passes run
    // before their pass, so C is filtered first. An ancestor whose pass can't be made is passed
    // over.
    for (ZDRNode* above = node->parent; above && !parent; above = above->parent) {
        if (ZDRNodeGetFilters(above))
            parent = addFilter(above, outerPass);
    }
    auto pass = ZDRFXRenderPassCreateNodeHFFilterPass(graph, node);
    if (pass) {
        ZDRFXRenderPassAddSubPass(parent ? parent : outerPass, pass);
        filterPasses.set(node, pass);
    }
    return pass;
}

void GraphBuilder::addFilters(ZDRFXRenderPass* outerPass)
{
    // Entries left from a mirror pass would make addFilter return passes that hang below the
    // mirror, and the main pass would get none for those nodes.
    filterPasses.clear();
    if (const HBSet* nodes = ZDRSceneGetRegisteredNodeFilters(context->scene)) {
        for (HBObject* node : *nodes)
            addFilter(static_cast<ZDRNode*>(node), outerPass);
    }
}

// Those of the window, or of the framebuffer that the program has bound.
static uint32_t samplesOfDestination(const ZDREngineContext* context)
{
    GLint bound = 0;
    glGetIntegerv(GL_SAMPLES, &bound);
    return uint32_t(std::max(bound, context->rendererContext->glContext->pixelFormat->samples));
}

void GraphBuilder::build()
{
    fxContext->sampleCount = samplesOfDestination(context);
    ZDRFXRenderGraphAddConsumer(graph, root);
    ZDRFXContextSetRenderGraph(fxContext, graph);
    // The order matters: the effects leave an open colour input and a list of depth readers, the
    // main pass closes both, and floors and filters then hang below it. The sample count above is
    // needed by the first two steps.
    addEffects();
    addMainPass();
    addFloors();
    if (ZDRSceneGetRegisteredNodeFilters(context->scene))
        addFilters(fxContext->mainPass);
    else
        ZDRFXContextDeleteHFSharedFBO(fxContext, context);
}

static void setUpPasses(ZDREngineContext* context)
{
    ZDRFXContext* fxContext = context->fxContext;
    fxContext->jitterIteration = 0;
    ZDRFXContextReset(fxContext, context);
    // GraphBuilder asks the scene for its root at once and walks down from it, so neither may be
    // null.
    if (!context->scene || !ZDRSceneGetRootNode(context->scene))
        return;
    GraphBuilder(context).build();
}

void ZDRFXInvalidatePasses(ZDREngineContext* context)
{
    // Raises a flag and no more. The graph is rebuilt at the start of the next outer run, so a
    // call in mid-frame doesn't take passes away from the run that is using them.
    context->passesAreInvalid = true;
}

// A frame

static void updateGraph(ZDREngineContext* context)
{
    ZDRFXContext* fxContext = context->fxContext;
    // The exchange stands first so that it happens whatever the other tests say. Behind a test
    // that is true it would be skipped, and the flag, still up, would cause another rebuild in the
    // next frame. A request that arrives after the exchange is kept for that next frame.
    bool isInvalid = context->passesAreInvalid.exchange(false) || !fxContext->graphIsValid
        || hasDepthOfField(context) != fxContext->hasDepthOfField;
    if (isInvalid) {
        setUpPasses(context);
        context->sceneHasChanged = true;
    }
    fxContext->graphIsValid = true;
    if (!fxContext->passes && fxContext->renderGraph)
        fxContext->passes = ZDRFXRenderGraphCopyAllPasses(fxContext->renderGraph);
}

// The passes keep their framebuffers while the viewport keeps its size. Each frame clears them.
static void prepareFramebuffers(ZDREngineContext* context)
{
    ZDRFXContext* fxContext = context->fxContext;
    ZDRVector4 viewport = ZDRRendererContextGetViewport(context->rendererContext);
    // A viewport that moves without changing its size keeps its framebuffers, since x and y aren't
    // compared.
    bool hasChanged =
        viewport.z != fxContext->viewportWidth || viewport.w != fxContext->viewportHeight;
    fxContext->viewportWidth = viewport.z;
    fxContext->viewportHeight = viewport.w;
    if (hasChanged) {
        ZDRFXContextDeleteHFSharedFBO(fxContext, context);
        context->sceneHasChanged = true;
    }
    if (!fxContext->passes)
        return;
    for (HBObject* object : *fxContext->passes) {
        auto pass = static_cast<ZDRFXRenderPass*>(object);
        if (hasChanged)
            ZDRFXRenderPassViewportDidChange(pass, context, {viewport.z, viewport.w});
        if (ZDRFramebuffer* framebuffer =
                pass->multisampleFramebuffer ? pass->multisampleFramebuffer : pass->framebuffer)
            ZDRFramebufferSetDirty(framebuffer, true);
    }
}

namespace {

// One run over the graph. Each pass runs once, after those that feed it; a run inside of another
// one has a time stamp of its own.
class Evaluation {
public:
    Evaluation(ZDREngineContext* context, double time)
        : context(context)
        , time(time)
    {
        // The number is copied into this object. When a nested run bumps the counter in the
        // context, this run goes on comparing with its own.
        ZDRFXContextBumpTimestamp(context->fxContext);
        timestamp = ZDRFXContextGetTimestamp(context->fxContext);
    }
    void evaluate(const HBArray* passes)
    {
        for (ZDRFXRenderPass* pass : HBEach<ZDRFXRenderPass>(passes))
            evaluate(pass);
    }

private:
    void evaluate(ZDRFXRenderPass* pass);
    void evaluateProducers(const ZDRFXRenderPass* pass);
    void evaluateSubPasses(ZDRFXRenderPass* pass);
    void execute(ZDRFXRenderPass* pass);

    ZDREngineContext* const context;
    const double time;
    uint32_t timestamp;
};

} // namespace

void Evaluation::evaluate(ZDRFXRenderPass* pass)
{
    bool isEnabled = ZDRFXRenderPassGetEnable(pass);
    // Setup waits for the first visit of an enabled pass, so one that stays off isn't set up here.
    // prepareFramebuffers reports the size only when it changes, so a pass that is new to an
    // unchanged viewport has to be told here.
    if (isEnabled
        && (!ZDRFXRenderPassIsInitialized(pass)
            || ZDREngineContextShouldForceShaderReload(context))) {
        ZDRFXRenderPassSetup(pass, context);
        const ZDRFXContext* fxContext = context->fxContext;
        ZDRFXRenderPassViewportDidChange(
            pass, context, {fxContext->viewportWidth, fxContext->viewportHeight});
    }
    // SMAA may lead to the main pass through colour and SSAO through depth. The second visit ends
    // here.
    if (ZDRFXRenderPassGetTimestamp(pass) == timestamp)
        return;
    // The stamp is set before the producers are visited, so even a ring of connexions would end
    // instead of recursing for ever.
    ZDRFXRenderPassSetTimestamp(pass, timestamp);
    evaluateProducers(pass); // of a disabled one, too: what it shows is needed all the same
    if (isEnabled)
        execute(pass);
}

void Evaluation::evaluateProducers(const ZDRFXRenderPass* pass)
{
    const HBDictionary* connexions = ZDRFXRenderPassGetInputConnexions(pass);
    if (!connexions)
        return;
    for (auto [input, slot] : *connexions)
        evaluate(ZDRFXRenderPassSlotGetPass(static_cast<ZDRFXRenderPassSlot*>(slot)));
}

void Evaluation::evaluateSubPasses(ZDRFXRenderPass* pass)
{
    const HBArray* subPasses = ZDRFXRenderPassGetSubPasses(pass);
    if (!subPasses)
        return;
    // Inputs are handed down before the sub-passes run, and outputs are taken up after them. The
    // other way round, both sides would work with values from before this run. One input can feed
    // several sub-passes.
    if (pass->publishedInputs) {
        for (auto [input, slots] : *pass->publishedInputs) {
            HBObject* value = ZDRFXRenderPassGetInput(pass, static_cast<HBString*>(input));
            for (ZDRFXRenderPassSlot* slot :
                HBEach<ZDRFXRenderPassSlot>(static_cast<HBArray*>(slots))) {
                ZDRFXRenderPassSetInput(slot->pass, slot->slotName, value);
            }
        }
    }
    evaluate(subPasses);
    if (pass->publishedOutputs) {
        for (auto [output, object] : *pass->publishedOutputs) {
            auto slot = static_cast<ZDRFXRenderPassSlot*>(object);
            ZDRFXRenderPassSetOutput(pass, static_cast<HBString*>(output),
                ZDRFXRenderPassGetOutput(slot->pass, slot->slotName));
        }
    }
}

void Evaluation::execute(ZDRFXRenderPass* pass)
{
    ZDRRendererContext* renderer = context->rendererContext;
    // Read before anything of this pass runs and put back at the end, so that a pass that draws at
    // another size doesn't change the size for those after it.
    ZDRVector4 viewport = ZDRRendererContextGetViewport(renderer);
    ZDRFXRenderPassWillExecute(pass, context, time);
    evaluateSubPasses(pass);
    // The sub-passes are done, and each has put the current pass back, so this is still the one
    // from outside. The reference holds it while this pass takes its place.
    HBRef<ZDRFXRenderPass> outer = ZDRFXContextGetCurrentExecutedPass(context->fxContext);
    ZDRFXContextSetCurrentExecutedPass(context->fxContext, pass);
    ZDRFXRenderPassExecute(pass, context, time);
    ZDRFXContextSetCurrentExecutedPass(context->fxContext, outer);
    ZDRFXRenderPassDidExecute(pass, context);
    if (ZDRRendererContextGetViewport(renderer) != viewport)
        ZDRRendererContextSetViewport(renderer, viewport);
}

// Effects that mix in earlier frames show the last change for a while. Whoever draws only when
// something happens is asked for as many frames as that takes.
static void settle(ZDREngineContext* context)
{
    ZDRFXContext* fxContext = context->fxContext;
    bool leavesTrails = ZDREngineContextGetBooleanOptionForKey(
        context, kZDREngineRenderingOptionPostProcessMotionBlur, false);
    // The frame of the change counts as 0. With 18, frames 0 to 17 each ask for another, so frame
    // 18 is the last; with temporal SMAA alone one more frame follows, and with 0 none is asked
    // for.
    uint32_t frameCount = leavesTrails ? 18 : fxContext->usesTemporalSMAA ? 1 : 0;
    fxContext->framesSinceChange =
        context->sceneHasChanged.exchange(false) ? 0 : fxContext->framesSinceChange + 1;
    if (fxContext->framesSinceChange < frameCount)
        ZDREngineContextSetNextFrameTime(context, HBClockNow());
}

static bool isSinglePass(const ZDREngineContext* context)
{
    double number = 0;
    return HBNumberGetLenient(ZDREngineContextGetRenderingOptionForKey(
                                  context, kZDREngineRenderingOptionForceSinglePassRendering),
               &number)
        && number >= 1 && number < 2; // as an integer 1
}

void ZDRFXProcessPasses(ZDREngineContext* context, double time)
{
    HBRef<ZDRFXContext> fxContext = context->fxContext;
    if (!fxContext) {
        ZDRLogErr("_ZDRFXSetupPasses : no context");
        return;
    }
    if (fxContext->isJitteringPresented && fxContext->accumulationPass)
        return ZDRFXRenderAccumPassUpdateFramebuffer(fxContext->accumulationPass, context);
    // A call from inside of a running pass leaves the graph and the framebuffers as they are,
    // because the outer run is still walking through them.
    bool isNested = fxContext->isEvaluating;
    if (!isNested) {
        updateGraph(context);
        prepareFramebuffers(context);
    }
    if (!fxContext->renderGraph || !fxContext->mainPass)
        return;
    // The main pass is executed alone, without its producers or sub-passes, and neither
    // jitterIteration nor settle comes into play.
    if (isSinglePass(context)) {
        ZDRFXRenderPassExecute(fxContext->mainPass, context, time);
        return;
    }
    fxContext->isEvaluating = true;
    Evaluation(context, time).evaluate(ZDRFXRenderGraphGetConsumers(fxContext->renderGraph));
    // The flag belongs to the outer run. If a nested one lowered it, the next nested one would
    // take itself for an outer run and could rebuild the graph in mid-frame.
    if (isNested)
        return;
    fxContext->isEvaluating = false;
    // An outer run counts as one iteration, however many runs were nested in it.
    if (ZDRFXGetEnableJittering(context))
        fxContext->jitterIteration++;
    else
        settle(context);
}

// Refining still pictures

static ZDRFXRenderPass* accumulationPass(const ZDREngineContext* context)
{
    return context->fxContext ? context->fxContext->accumulationPass.get() : nullptr;
}

bool ZDRFXJitteringSupported(ZDREngineContext* context)
{
    return context->rendererContext
        && ZDRRendererContextExtensionSupported(context->rendererContext, "GL_ARB_texture_float");
}

bool ZDRFXGetEnableJittering(ZDREngineContext* context)
{
    const ZDRFXRenderPass* pass = accumulationPass(context);
    return pass && ZDRFXRenderPassGetEnable(pass);
}

static bool hasSizeOfViewport(const ZDRFXContext* context, ZDRFramebuffer* framebuffer)
{
    return framebuffer && ZDRFramebufferGetFBO(framebuffer)
        && framebuffer->width == context->viewportWidth
        && framebuffer->height == context->viewportHeight;
}

// The accumulation pass keeps the framebuffers that its producers have while it is off, so that
// switching back is cheap.
static void exchangeFramebuffers(ZDREngineContext* context, ZDRFXRenderPass* producer)
{
    auto pass = static_cast<ZDRFXRenderPassAccum*>(accumulationPass(context));
    // The caller has already switched the pass, so this branch means that it has just been turned
    // off.
    if (!ZDRFXRenderPassGetEnable(pass)) {
        if (producer->framebuffer) {
            pass->parkedFramebuffer = std::move(producer->framebuffer);
            pass->parkedMultisampleFramebuffer = std::move(producer->multisampleFramebuffer);
        }
        return;
    }
    // The viewport may have changed while the framebuffers were parked. A plain one without a
    // multisampled partner will do for a sample count of 0 or 1; at 4 the pair is given up, even
    // if the size fits.
    bool isUsable = hasSizeOfViewport(context->fxContext, pass->parkedFramebuffer)
        && (pass->parkedMultisampleFramebuffer
                ? hasSizeOfViewport(context->fxContext, pass->parkedMultisampleFramebuffer)
                : ZDRFXRenderPassGetSampleCount(pass) <= 1);
    if (isUsable) {
        producer->framebuffer = std::move(pass->parkedFramebuffer);
        producer->multisampleFramebuffer = std::move(pass->parkedMultisampleFramebuffer);
    } else {
        ZDRFXJitteringCleanupFBOCache(pass, context);
        producer->hasFramebuffers = false;
    }
}

void ZDRFXSetEnableJittering(ZDREngineContext* context, bool enable)
{
    ZDRFXRenderPass* pass = accumulationPass(context);
    // A second call with true must not get as far as the exchange: the parked framebuffers have
    // been handed back by then, and the producer would be marked as having none.
    if (!pass || ZDRFXRenderPassGetEnable(pass) == enable)
        return;
    ZDRFXRenderPassSetEnable(pass, enable);
    if (const HBDictionary* connexions = ZDRFXRenderPassGetInputConnexions(pass)) {
        for (auto [input, slot] : *connexions)
            exchangeFramebuffers(
                context, ZDRFXRenderPassSlotGetPass(static_cast<ZDRFXRenderPassSlot*>(slot)));
    }
}

void ZDRFXJitteringReset(ZDREngineContext* context)
{
    if (context->fxContext)
        context->fxContext->jitterIteration = 0;
}

uint16_t ZDRFXJitteringGetCurrentIteration(ZDREngineContext* context)
{
    return context->fxContext ? context->fxContext->jitterIteration : 0;
}

uint16_t ZDRFXJitteringGetTotalIterations()
{
    return kIterationsOfAFinishedPicture;
}

bool ZDRFXJitteringGetUpdatesMainFrameBuffer(ZDREngineContext* context)
{
    const ZDRFXRenderPass* pass = accumulationPass(context);
    // The setting is stored the other way round, as an input that tells the accumulation pass to
    // skip. Without that pass the answer is true.
    return !pass || !HBIsTrue(ZDRFXRenderPassGetInput(pass, kZDRFXJitteringSkipUpdateOutput));
}

void ZDRFXJitteringSetUpdatesMainFrameBuffer(ZDREngineContext* context, bool updates)
{
    if (ZDRFXRenderPass* pass = accumulationPass(context))
        ZDRFXRenderPassSetInput(pass, kZDRFXJitteringSkipUpdateOutput, HBBooleanFor(!updates));
}

bool ZDRFXGetJitteringPresentationMode(ZDREngineContext* context)
{
    return context->fxContext && context->fxContext->isJitteringPresented;
}

void ZDRFXSetJitteringPresentationMode(ZDREngineContext* context, bool flag)
{
    // Takes effect at the next ZDRFXProcessPasses, and there only if an accumulation pass exists.
    if (context->fxContext)
        context->fxContext->isJitteringPresented = flag;
}
