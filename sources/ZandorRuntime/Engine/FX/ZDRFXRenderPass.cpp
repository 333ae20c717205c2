/*
 * Keeps the state of a pass and leads it through a frame. ZDRFXRenderPassWillExecute makes the
 * framebuffers if they are out of date and binds them, ZDRFXRenderPassExecute draws, and
 * ZDRFXRenderPassDidExecute turns what was drawn into outputs and puts these into the inputs of
 * the consumers, so a producer has to be through before its consumers start. Changes of scale or
 * viewport only clear or set a flag, and the next frame does the work. Passes with a material of
 * their own also keep a table of program hash codes by element.
 */
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/FX/ZDRFXContext.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPassInternal.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPassSlot.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"
#include "ZandorRuntime/Engine/ZDRRendererElement.h"
#include "ZandorRuntime/Engine/ZDRRendererElementStore.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

static HBRef<HBString> copyDescription(const HBObject* pass)
{
    return HBStringCreateWithFormat("<ZDRFXRenderPass %p> (%@)", static_cast<const void*>(pass),
        static_cast<const ZDRFXRenderPass*>(pass)->name);
}

constinit HBClass kZDRFXRenderPassContextClass{
    .name = "ZDRFXRenderPass",
    .create = HBCreateInstance<ZDRFXRenderPass>,
    .copyDescription = copyDescription,
};

HBString* const kZDRFXRenderPassPointOfView = "pointOfView"_hb;
HBString* const kZDRFXRenderPassRootNode = "rootNode"_hb;
HBString* const kZDRFXRenderPassMirrorNode = "mirrorNode"_hb;
HBString* const kZDRFXRenderPassFloorNode = "floorNode"_hb;
HBString* const kZDRFXRenderPassDoClear = "doClear"_hb;
HBString* const kZDRFXRenderPassNoJittering = "noJittering"_hb;
HBString* const kZDRFXRenderPassRenderInColorBuffer = "renderInColorBuffer"_hb;
HBString* const kZDRFXRenderPassFrameHistoryCount = "frameHistoryCount"_hb;
HBString* const kZDRFXRenderPassIgnoreInfiniteFloor = "ignoreInfiniteFloor"_hb;
HBString* const kZDRFXRenderPassMaterialKey = "material"_hb;
HBString* const kZDRFXRenderPassProgramKey = "pass-program"_hb;
HBString* const kZDRFXRenderPassProgramNameKey = "programName"_hb;
HBString* const kZDRFXJitteringSkipUpdateOutput = "kZDRFXJitteringSkipUpdateOutput"_hb;
HBString* const kZDRFXRenderPassCombineRGBParameter = "combineRGBParameter"_hb;
HBString* const kZDRFXRenderPassOperationAdd = "add"_hb;
HBString* const kZDRFXRenderPassOperationMult = "mult"_hb;
HBString* const kZDRFXRenderPassOperationMultFloat = "multfloat"_hb;
HBString* const kZDRFXRenderPassCombineFactor = "factor"_hb;

uint32_t ZDRFXRenderPassGetTypeID()
{
    return ZDRTypeRegister(kZDRFXRenderPassContextClass);
}

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreate()
{
    return HBCreate<ZDRFXRenderPass>();
}

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateWithName(
    HBString* name, const ZDRFXRenderPassCallbacks* callbacks)
{
    auto pass = ZDRFXRenderPassCreate();
    pass->name = name;
    ZDRFXRenderPassSetCallbacks(pass, callbacks);
    return pass;
}

HBString* ZDRFXRenderPassGetName(const ZDRFXRenderPass* pass)
{
    return pass->name;
}

void ZDRFXRenderPassSetName(ZDRFXRenderPass* pass, HBString* name)
{
    pass->name = name;
}

ZDRFXRenderPassCallbacks* ZDRFXRenderPassGetCallbacks(ZDRFXRenderPass* pass)
{
    // Points into the pass: what is written there takes effect at once, and the pointer is good
    // for as long as the pass lives.
    return &pass->callbacks;
}

void ZDRFXRenderPassSetCallbacks(ZDRFXRenderPass* pass, const ZDRFXRenderPassCallbacks* callbacks)
{
    // Copied, so the caller's structure may be a temporary one.
    pass->callbacks = callbacks ? *callbacks : ZDRFXRenderPassCallbacks{};
}

// Inputs, outputs and connexions. Each dictionary is made with its first entry.

static HBObject* get(const HBDictionary* dictionary, const HBString* key)
{
    // A dictionary that was never made reads like one without the key, so callers need not tell
    // these cases apart.
    return dictionary ? dictionary->get(key) : nullptr;
}

static void set(HBRef<HBMutableDictionary>& dictionary, HBString* key, HBObject* value)
{
    if (!dictionary) {
        // Removing a key from nothing leaves nothing, and the dictionary stays null.
        if (!value)
            return;
        dictionary = HBMutableDictionaryCreate();
    }
    dictionary->set(key, value);
}

static void append(HBRef<HBMutableDictionary>& dictionary, HBString* key, HBObject* value)
{
    // Later values join the array of the first one, in the order of the calls. That order counts:
    // findConsumer takes the first enabled reader it meets.
    auto list = HBCast<HBMutableArray>(get(dictionary, key));
    if (list)
        return list->append(value);
    auto first = HBMutableArrayCreate();
    first->append(value);
    set(dictionary, key, first);
}

HBObject* ZDRFXRenderPassGetInput(const ZDRFXRenderPass* pass, const HBString* key)
{
    // Settings made by hand and textures delivered by producers share this dictionary, so a
    // connexion to a slot overwrites what was set under the same name.
    return get(pass->inputs, key);
}

void ZDRFXRenderPassSetInput(ZDRFXRenderPass* pass, HBString* key, HBObject* value)
{
    // The comparison is by address: another string object with the same letters would be stored,
    // but would miss these two cases. The mirror node is held in a field as well, for the start
    // and end of each frame; null clears it. Hash codes depend on the material, so those of the
    // former one have to go.
    if (key == kZDRFXRenderPassMirrorNode)
        pass->mirrorNode = HBCast<ZDRNode>(value);
    else if (key == kZDRFXRenderPassMaterialKey)
        pass->overridingProgramHashCodes.clear();
    set(pass->inputs, key, value);
}

HBObject* ZDRFXRenderPassGetOutput(const ZDRFXRenderPass* pass, const HBString* slot)
{
    return get(pass->outputs, slot);
}

void ZDRFXRenderPassSetOutput(ZDRFXRenderPass* pass, HBString* slot, HBObject* value)
{
    set(pass->outputs, slot, value);
}

// An input has one producer: connecting it again replaces the former slot. Outputs gather all
// their consumers instead.
void ZDRFXRenderPassAddInputConnexion(
    ZDRFXRenderPass* pass, HBString* input, ZDRFXRenderPassSlot* producer)
{
    set(pass->inputConnexions, input, producer);
}

void ZDRFXRenderPassAddOutputConnexion(
    ZDRFXRenderPass* pass, HBString* output, ZDRFXRenderPassSlot* consumer)
{
    append(pass->outputConnexions, output, consumer);
}

HBDictionary* ZDRFXRenderPassGetInputConnexions(const ZDRFXRenderPass* pass)
{
    return pass->inputConnexions;
}

ZDRFXRenderPass* ZDRFXRenderPassGetInputConnexion(
    const ZDRFXRenderPass* pass, const HBString* input)
{
    // Tells which pass feeds the input, but not from which of its outputs; that is in the slot.
    auto slot = static_cast<ZDRFXRenderPassSlot*>(get(pass->inputConnexions, input));
    return slot ? slot->pass.get() : nullptr;
}

HBDictionary* ZDRFXRenderPassGetOutputConnexions(const ZDRFXRenderPass* pass)
{
    return pass->outputConnexions;
}

HBArray* ZDRFXRenderPassGetOutputConnexionsForSlotNamed(
    const ZDRFXRenderPass* pass, const HBString* output)
{
    return static_cast<HBArray*>(get(pass->outputConnexions, output));
}

void ZDRFXRenderPassAddSubPass(ZDRFXRenderPass* parent, ZDRFXRenderPass* pass)
{
    if (!parent->subPasses)
        parent->subPasses = HBMutableArrayCreate();
    // The list holds on to the inner pass, while the way back is a plain pointer, so the two do
    // not keep each other alive. ZDRFXRenderPassReset has to clear that pointer when it drops the
    // list.
    parent->subPasses->append(pass);
    pass->parent = parent;
}

HBArray* ZDRFXRenderPassGetSubPasses(const ZDRFXRenderPass* pass)
{
    return pass->subPasses;
}

ZDRFXRenderPass* ZDRFXRenderPassGetParent(const ZDRFXRenderPass* pass)
{
    return pass->parent;
}

void ZDRFXRenderPassPublishInput(
    ZDRFXRenderPass* subPass, HBString* input, ZDRFXRenderPass* outer, HBString* outerInput)
{
    // Only the outer pass records this, and no value moves here. Each call adds one more inner
    // slot under the outer name.
    append(outer->publishedInputs, outerInput, ZDRFXRenderPassSlotCreate(subPass, input).get());
}

// Recorded in both directions: the outer pass can find whose output it shows, and the inner pass
// can find under which name it is shown. findConsumer needs the second one to get from an inner
// output to the readers of the outer pass.
void ZDRFXRenderPassPublishOutput(
    ZDRFXRenderPass* subPass, HBString* output, ZDRFXRenderPass* outer, HBString* outerOutput)
{
    set(outer->publishedOutputs, outerOutput, ZDRFXRenderPassSlotCreate(subPass, output).get());
    set(subPass->outputPublications, output, ZDRFXRenderPassSlotCreate(outer, outerOutput).get());
}

// Settings

bool ZDRFXRenderPassGetEnable(const ZDRFXRenderPass* pass)
{
    return !pass->isDisabled;
}

void ZDRFXRenderPassSetEnable(ZDRFXRenderPass* pass, bool enable)
{
    pass->isDisabled = !enable;
}

uint32_t ZDRFXRenderPassGetTimestamp(const ZDRFXRenderPass* pass)
{
    return pass->timestamp;
}

void ZDRFXRenderPassSetTimestamp(ZDRFXRenderPass* pass, uint32_t timestamp)
{
    pass->timestamp = timestamp;
}

uint32_t ZDRFXRenderPassGetSampleCount(const ZDRFXRenderPass* pass)
{
    return pass->sampleCount;
}

void ZDRFXRenderPassSetSampleCount(ZDRFXRenderPass* pass, uint32_t count)
{
    pass->sampleCount = count;
}

bool ZDRFXRenderPassGetUsesSceneClearColor(const ZDRFXRenderPass* pass)
{
    return pass->usesSceneClearColor;
}

void ZDRFXRenderPassSetUsesSceneClearColor(ZDRFXRenderPass* pass, bool flag)
{
    pass->usesSceneClearColor = flag;
}

float ZDRFXRenderPassGetRadius(const ZDRFXRenderPass* pass)
{
    return pass->radius;
}

void ZDRFXRenderPassSetRadius(ZDRFXRenderPass* pass, float radius)
{
    pass->radius = radius;
}

float ZDRFXRenderPassGetScaleFactor(const ZDRFXRenderPass* pass)
{
    float factor = 1;
    // Goes up to the outermost pass: 0.5 inside a pass with 0.5 gives 0.25, so a viewport 1024
    // wide leads to a framebuffer 256 wide.
    for (; pass; pass = pass->parent)
        factor *= pass->scaleFactor;
    return factor;
}

void ZDRFXRenderPassSetScaleFactor(ZDRFXRenderPass* pass, float factor)
{
    // Setting the same factor in each frame must not make the framebuffers anew each time.
    if (pass->scaleFactor == factor)
        return;
    pass->scaleFactor = factor;
    // The old ones stay in place until the next ZDRFXRenderPassWillExecute replaces them.
    pass->hasFramebuffers = false;
}

bool ZDRFXRenderPassHasConstantAlpha(const ZDRFXRenderPass* pass)
{
    return pass->hasConstantAlpha;
}

void ZDRFXRenderPassSetHasConstantAlpha(ZDRFXRenderPass* pass, bool flag)
{
    pass->hasConstantAlpha = flag;
}

bool ZDRFXRenderPassIsInitialized(const ZDRFXRenderPass* pass)
{
    return pass->isSetUp;
}

void ZDRFXRenderPassViewportDidChange(ZDRFXRenderPass* pass, ZDREngineContext*, const ZDRVector2&)
{
    // The size is not kept, since ZDRFXRenderPassMakeFramebuffers takes it from the FX context.
    // Several changes between two frames cost a single rebuild.
    pass->viewportHasChanged = true;
}

ZDRFramebuffer* ZDRFXRenderPassGetFramebuffer(const ZDRFXRenderPass* pass)
{
    return pass->framebuffer;
}

// A frame

void ZDRFXRenderPassSetup(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    // A second call is logged but still carried out, callbacks included.
    if (pass->isSetUp)
        ZDRLogErr("setup called 2 times on pass");
    // Set before the callbacks, which therefore find the pass initialized already.
    pass->isSetUp = true;
    if (pass->callbacks.setup)
        pass->callbacks.setup(pass, context);
    if (pass->callbacks.didSetup)
        pass->callbacks.didSetup(pass, context);
}

bool ZDRFXRenderPassWillExecute(ZDRFXRenderPass* pass, ZDREngineContext* context, double time)
{
    // The FX context is shared by the passes, so this holds just until ZDRFXRenderPassDidExecute
    // takes it back.
    if (pass->mirrorNode)
        ZDREngineContextGetFXContext(context)->mirrorNode = pass->mirrorNode;
    // Comes before the checks below, so that a callback that changes the scale or the history
    // count can still affect framebuffers made in this frame. A new scale brings about the rebuild
    // by itself, a new count does not.
    if (pass->callbacks.willExecute)
        pass->callbacks.willExecute(pass, context, time);
    if (pass->viewportHasChanged)
        pass->hasFramebuffers = false;
    if (!pass->hasFramebuffers)
        ZDRFXRenderPassMakeFramebuffers(pass, context);
    // Last, since the calls before may have replaced the framebuffer. A pass without one leaves
    // the current binding as it is.
    ZDRFXRenderPassBindFramebuffer(pass, context);
    return true;
}

bool ZDRFXRenderPassExecute(ZDRFXRenderPass* pass, ZDREngineContext* context, double time)
{
    // Without this callback the pass draws nothing itself, but the result is still true: a pass
    // may exist just for its inner ones.
    if (pass->callbacks.execute)
        pass->callbacks.execute(pass, context, time);
    return true;
}

void ZDRFXRenderPassDidExecute(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    if (pass->mirrorNode)
        ZDREngineContextGetFXContext(context)->mirrorNode = nullptr;
    // Has to come before the outputs are handed on: it fills them with the textures of this frame.
    if (pass->framebuffer)
        ZDRFXRenderPassPublishFramebuffer(pass, context);
    if (pass->outputConnexions) {
        for (auto [output, consumers] : *pass->outputConnexions) {
            // Null if the output has no value. Handing that on removes the consumer's input, so no
            // texture of an earlier frame is left there.
            HBObject* value = get(pass->outputs, static_cast<const HBString*>(output));
            for (ZDRFXRenderPassSlot* slot :
                HBEach<ZDRFXRenderPassSlot>(static_cast<HBArray*>(consumers))) {
                // Goes through the setter and not straight into the dictionary, so that a mirror
                // node or material that arrives over a connexion gets its special treatment, too.
                if (slot->pass)
                    ZDRFXRenderPassSetInput(slot->pass, slot->slotName, value);
            }
        }
    }
    // Moves on in the ring of buffers. This must follow the publishing, which looks up the texture
    // by its place relative to the current buffer.
    if (pass->framebuffer)
        ZDRFramebufferSwap(pass->framebuffer);
}

void ZDRFXRenderPassReset(ZDRFXRenderPass* pass)
{
    // Clears this pass's side only: the slots in its neighbours still lead here until they are
    // reset as well.
    pass->inputConnexions = nullptr;
    pass->outputConnexions = nullptr;
    // Inner passes can outlive this one if somebody else holds them, and would be left with a
    // dangling parent.
    if (pass->subPasses) {
        for (ZDRFXRenderPass* subPass : HBEach<ZDRFXRenderPass>(pass->subPasses))
            subPass->parent = nullptr;
    }
    pass->subPasses = nullptr;
    pass->publishedOutputs = nullptr;
    pass->outputPublications = nullptr;
    pass->overridingProgramHashCodes.clear();
}

void ZDRFXRenderPassCleanup(ZDRFXRenderPass* pass, ZDREngineContext* context)
{
    // Posted first, while framebuffers, connexions and inner passes are all still there for the
    // observers.
    ZDRNotificationCenterPostNotification(
        ZDRNotificationCenterGetSharedInstance(), kZDRNotificationRenderPassWillDie, pass);
    ZDRFXRenderPassDeleteFramebuffers(pass, context);
    ZDRFXRenderPassReset(pass);
    // The callback comes after the reset, so it finds no connexions or inner passes any more.
    // Inputs and outputs are still in place.
    if (pass->callbacks.cleanup)
        pass->callbacks.cleanup(pass, context);
    // If the pass is used again, its next frame makes new framebuffers.
    pass->hasFramebuffers = false;
}

// Materials in place of all others

bool ZDRFXRenderPassIsOverridingPrograms(const ZDRFXRenderPass* pass)
{
    return ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassMaterialKey) != nullptr;
}

// Dead elements leave their addresses to new ones, and other lights need other programs.
static void forgetStaleHashCodes(ZDRFXRenderPass* pass, const ZDREngineContext* context)
{
    // Without a scene or its pipeline there are no counts to compare with, and the table is left
    // alone.
    ZDRScene* scene = ZDREngineContextGetScene(context);
    const ZDREnginePipeline* pipeline = scene ? ZDRSceneGetEnginePipeline(scene) : nullptr;
    if (!pipeline)
        return;
    uint64_t deadElementCount = pipeline->elementStore->deadElementCount;
    // Only equality counts. With 7 dead elements noted here and 8 in the store, one has died
    // since, but not which one, so the whole table goes.
    if (pass->deadElementCount == deadElementCount
        && pass->lightsChangeCount == pipeline->programLightsChangeCount)
        return;
    pass->deadElementCount = deadElementCount;
    pass->lightsChangeCount = pipeline->programLightsChangeCount;
    pass->overridingProgramHashCodes.clear();
}

// Finds the program for an element under the pass's material. Null means that there is none to use
// in its place: the pass has no such material, or that material brings its own GLSL program. A
// code made here belongs to the table and is good until the table is cleared.
ZDRRendererElementProgramHashCode* ZDRFXRenderPassGetOverridingProgramHashCode(
    ZDRFXRenderPass* pass, ZDRRendererElement* element, ZDREngineContext* context)
{
    auto material = HBCast<ZDRMaterial>(ZDRFXRenderPassGetInput(pass, kZDRFXRenderPassMaterialKey));
    if (!material)
        return nullptr;
    // Before the lookup, or a new element at the address of a dead one would be given the other's
    // code.
    forgetStaleHashCodes(pass, context);
    if (const auto* known = pass->overridingProgramHashCodes.find(element))
        return *known;
    // Transparent elements get the code of their own material and are not entered in the table.
    if (!ZDRRendererElementIsOpaque(element))
        return ZDRRendererElementGetHashCode(element, context);
    if (ZDREffectProfileGetProfile(ZDRMaterialGetPreferredProfile(material))
        == kZDREffectProfileGLSL)
        return nullptr; // the material's own program
    // Geometry, lights and sides are those of the element and the scene; only the material is that
    // of the pass. A change of lights therefore makes these codes stale.
    auto hashCode = ZDRRendererElementProgramHashCodeCreate(element->node, element->mesh,
        element->bindInfo, ZDREngineContextGetLights(context),
        ZDREngineContextGetLightingEnabled(context), material,
        ZDRRendererElementIsDoubleSided(element), element->meshElement, element->geometry);
    pass->overridingProgramHashCodes.set(element, hashCode);
    // Returned from the table, whose reference keeps the code alive after the local one is gone.
    return *pass->overridingProgramHashCodes.find(element);
}
