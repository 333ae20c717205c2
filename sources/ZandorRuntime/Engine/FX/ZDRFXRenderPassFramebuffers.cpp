/*
 * Finds out whether a pass needs framebuffers, makes them, binds them before it draws and
 * publishes their textures afterwards. The need follows from the connexions: findConsumer answers
 * it for the pass as a whole and again for each slot, which becomes a texture only if somebody
 * reads it. From 2 samples on there are two framebuffers: drawing goes into the one with samples,
 * which is then resolved into the plain one for the consumers. Binding and publishing both ask
 * drawsSamples, so its answer must not change between them.
 */
#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPassInternal.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPassSlot.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <epoxy/gl.h>

#include <algorithm>
#include <cmath>

// The first enabled pass that reads the output, directly or as an output of the outer pass.
static ZDRFXRenderPass* findConsumer(const ZDRFXRenderPass* pass, const HBString* output)
{
    // Readers connected directly come first; disabled ones are passed over, as are slots without a
    // pass.
    if (HBArray* consumers = ZDRFXRenderPassGetOutputConnexionsForSlotNamed(pass, output)) {
        for (ZDRFXRenderPassSlot* object : HBEach<ZDRFXRenderPassSlot>(consumers)) {
            ZDRFXRenderPass* consumer = object->pass;
            if (consumer && !consumer->isDisabled)
                return consumer;
        }
    }
    auto outer = pass->outputPublications
        ? static_cast<ZDRFXRenderPassSlot*>(pass->outputPublications->get(output))
        : nullptr;
    // Continues one level up under the outer name: if "a" is published as "b", it looks for
    // readers of "b" on the outer pass, and so on outwards until there is no publication.
    return outer && outer->pass ? findConsumer(outer->pass, outer->slotName) : nullptr;
}

bool ZDRFXRenderPassGetNeedsFBO(const ZDRFXRenderPass* pass)
{
    if (!pass->outputConnexions)
        return false;
    for (auto [output, consumers] : *pass->outputConnexions) {
        if (findConsumer(pass, static_cast<const HBString*>(output)))
            return true;
    }
    return false;
}

using Slots = std::vector<HBRef<HBString>>;

static void addSlot(Slots* slots, HBString* slot)
{
    // A slot can be both required and connected, or wanted by several inner passes, but must get
    // just one render target in a framebuffer.
    if (std::find(slots->begin(), slots->end(), slot) == slots->end())
        slots->push_back(slot);
}

static void addRequiredSlots(Slots* slots, ZDRFXRenderPass* pass)
{
    auto copySlots = pass->callbacks.copyRequiredOutputTargetSlots;
    if (auto required = copySlots ? copySlots(pass) : nullptr) {
        for (HBString* slot : HBEach<HBString>(required))
            addSlot(slots, slot);
    }
    if (pass->subPasses) {
        // Inner passes without a framebuffer draw into the one bound around them, so it has to
        // offer their slots as well.
        for (ZDRFXRenderPass* subPass : HBEach<ZDRFXRenderPass>(pass->subPasses))
            addRequiredSlots(slots, subPass);
    }
}

static Slots requiredSlots(ZDRFXRenderPass* pass)
{
    Slots slots;
    addRequiredSlots(&slots, pass);
    if (pass->outputConnexions) {
        // Includes slots whose readers are all disabled. Whether they become textures is decided
        // in addRenderTargets.
        for (auto [output, consumers] : *pass->outputConnexions)
            addSlot(&slots, const_cast<HBString*>(static_cast<const HBString*>(output)));
    }
    return slots;
}

// In whole pixels: at least one, since a quarter of a small picture is a picture, too, and at most
// what GL can hold, in the same shape.
static ZDRVector2 scaledSize(const ZDRVector2& size, double factor)
{
    GLint most = 0;
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &most);
    // With a limit of 16384, a size of 8192 x 4096 and a factor of 4 the smallest is 2, which
    // gives 16384 x 8192. At the other end, 3 x 2 with 0.25 would be rounded down to 0 x 0 and
    // becomes 1 x 1. A zero width divides to infinity, does not lower the factor and ends as 1,
    // too.
    factor = std::min({factor, most / size.x, most / size.y});
    return {std::max(1.0, std::floor(size.x * factor)), std::max(1.0, std::floor(size.y * factor))};
}

static HBRef<ZDRFramebuffer> makeFramebuffer(
    uint32_t bufferCount, const ZDRVector2& size, uint32_t sampleCount)
{
    auto framebuffer = ZDRFramebufferCreateWithBufferCount(bufferCount);
    ZDRFramebufferSetSize(framebuffer, size.x, size.y);
    ZDRFramebufferSetSamples(framebuffer, sampleCount);
    return framebuffer;
}

// What nobody reads is there only while the pass draws: in the framebuffer with several samples, if
// there is one.
static void addRenderTargets(ZDRFXRenderPass* pass, HBString* slot)
{
    const ZDRFXRenderPassCallbacks& callbacks = pass->callbacks;
    const ZDRFXRenderPass* consumer = findConsumer(pass, slot);
    ZDRRenderBufferType type = callbacks.renderBufferTypeForSlot
        ? callbacks.renderBufferTypeForSlot(pass, slot)
        : ZDRRenderBufferGetBufferTypeForSlot(slot);
    int16_t storage = callbacks.renderBufferStorageTypeForSlot
        ? callbacks.renderBufferStorageTypeForSlot(pass, slot)
        : int16_t(0);
    // With 4 samples, a slot that is read gets a texture here and a target with samples below, and
    // one that is not read gets only the latter. Without samples both kinds go here, and only the
    // one that is read is a texture.
    if (consumer || !pass->multisampleFramebuffer) {
        auto target = ZDRRenderTargetCreate(type, storage, consumer != nullptr);
        ZDRRenderTargetSetForceTextureRect(target, consumer && consumer->readsRectangleTextures);
        ZDRFramebufferAddRenderTarget(pass->framebuffer, slot, target);
    }
    if (pass->multisampleFramebuffer)
        ZDRFramebufferAddRenderTarget(
            pass->multisampleFramebuffer, slot, ZDRRenderTargetCreate(type, storage, false).get());
}

void ZDRFXRenderPassMakeFramebuffers(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    ZDRRendererContext* rendererContext = ZDREngineContextGetRendererContext(context);
    const ZDRFXContext* fxContext = ZDREngineContextGetFXContext(context);
    ZDRVector2 viewport{fxContext->viewportWidth, fxContext->viewportHeight};
    // Done even if no new ones follow, so that a pass which has lost its readers gives up its old
    // framebuffers.
    ZDRFXRenderPassDeleteFramebuffers(pass, context);
    if (ZDRFXRenderPassGetNeedsFBO(pass)) {
        ZDRVector2 size = pass->callbacks.frameBufferDesiredSize
            ? pass->callbacks.frameBufferDesiredSize(pass, context)
            : viewport;
        // The factor applies to a size of the pass's own choice as well as to the viewport.
        size = scaledSize(size, double(ZDRFXRenderPassGetScaleFactor(pass)));
        auto history =
            HBCast<HBNumber>(ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassFrameHistoryCount));
        int64_t bufferCount = history ? history->integer() : 1;
        // Clamped before the conversion: -1 becomes 1 and not a huge unsigned number, and 100
        // becomes 64.
        pass->framebuffer =
            makeFramebuffer(uint32_t(std::clamp<int64_t>(bufferCount, 1, 64)), size, 0);
        // One buffer is enough here, since the history is kept in the plain framebuffer after
        // resolving.
        if (pass->sampleCount >= 2)
            pass->multisampleFramebuffer = makeFramebuffer(1, size, pass->sampleCount);
        for (const auto& slot : requiredSlots(pass))
            addRenderTargets(pass, slot);
        // Set up only now that all render targets have been added.
        if (pass->multisampleFramebuffer)
            ZDRRendererContextSetupFramebuffer(rendererContext, pass->multisampleFramebuffer);
        ZDRRendererContextSetupFramebuffer(rendererContext, pass->framebuffer);
    }
    // Also set when no framebuffer was needed. Otherwise such a pass would come through here, and
    // be reshaped, in each frame.
    pass->hasFramebuffers = true;
    pass->viewportHasChanged = false;
    // Gets the viewport itself, not the scaled size. The flags are set before, so a change of
    // scale in the callback is kept for the next frame.
    if (pass->callbacks.reshape)
        pass->callbacks.reshape(pass, context, viewport);
}

void ZDRFXRenderPassDeleteFramebuffers(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    for (auto* framebuffer : {&pass->framebuffer, &pass->multisampleFramebuffer})
        ZDRRendererContextDropFramebuffer(
            ZDREngineContextGetRendererContext(context), *framebuffer);
}

static bool drawsSamples(const ZDRFXRenderPass* pass)
{
    // Asked anew each time: if all readers have been disabled since the framebuffers were made,
    // the pass draws straight into the plain one.
    return pass->multisampleFramebuffer && pass->sampleCount >= 2
        && ZDRFXRenderPassGetNeedsFBO(pass);
}

void ZDRFXRenderPassBindFramebuffer(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    ZDRFramebuffer* bound =
        drawsSamples(pass) ? pass->multisampleFramebuffer.get() : pass->framebuffer.get();
    if (!bound)
        return;
    ZDRRendererContext* rendererContext = ZDREngineContextGetRendererContext(context);
    ZDRRendererContextBindFramebuffer(rendererContext, bound);
    if (!bound->width || !bound->height)
        ZDRLogErr("ZDRFXRenderPassWillExecute: invalid framebuffer");
    // Binding again without a new mark keeps what has been drawn.
    if (!ZDRFramebufferGetDirty(bound))
        return;
    // GL does not clear depth while writing to it is off, and an earlier pass may have left it so.
    ZDRRendererContextSetEnableWriteToDepth(rendererContext, true);
    if (pass->usesSceneClearColor)
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    else
        ZDRRendererContextClearFramebuffer(rendererContext);
    ZDRFramebufferSetDirty(bound, false);
}

void ZDRFXRenderPassPublishFramebuffer(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    ZDRRendererContext* rendererContext = ZDREngineContextGetRendererContext(context);
    ZDRFramebuffer* framebuffer = pass->framebuffer;
    if (drawsSamples(pass)) {
        ZDRRendererContextSetEnableWriteToDepth(rendererContext, true);
        // The targets with samples are not textures, so their contents have to be in the plain
        // framebuffer before anything is published.
        ZDRRendererContextResolveFramebuffer(
            rendererContext, framebuffer, pass->multisampleFramebuffer);
    }
    // Reading a texture while it is attached to the framebuffer being drawn into is undefined in
    // GL, so it is unbound before consumers get it.
    ZDRRendererContextUnbindFramebuffer(rendererContext);
    for (auto [key, target] : *framebuffer->renderTargets) {
        auto slot = const_cast<HBString*>(static_cast<const HBString*>(key));
        bool isTexture = static_cast<ZDRRenderTarget*>(target)->rendersToTexture;
        // Null removes the output of a slot that is no longer a texture, so that no old one is
        // handed on.
        ZDRFXRenderPassSetOutput(pass, slot,
            isTexture ? ZDRFramebufferGetPreviousTextureWithSlot(framebuffer, slot, 0) : nullptr);
    }
}
