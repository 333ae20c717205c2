#pragma once

#include "Host/Base/HBArray.h"
#include "Host/Base/HBDictionary.h"
#include "ZandorRuntime/Engine/FX/ZDRRenderTarget.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

struct ZDREngineContext;
struct ZDRFXRenderPass;
struct ZDRFXRenderPassSlot;
struct ZDRFramebuffer;
struct ZDRNode;
struct ZDRRendererElement;
struct ZDRRendererElementProgramHashCode;

extern HBClass kZDRFXRenderPassContextClass;

// What a pass does. Each may be null. Times are those of the frame, in seconds.
struct ZDRFXRenderPassCallbacks {
    bool (*execute)(ZDRFXRenderPass*, ZDREngineContext*, double time) = nullptr;
    // Before the first frame, one right after the other; again when shaders are reloaded.
    void (*setup)(ZDRFXRenderPass*, ZDREngineContext*) = nullptr;
    // After its framebuffers have been made anew, with the size of the viewport.
    void (*reshape)(ZDRFXRenderPass*, ZDREngineContext*, const ZDRVector2& size) = nullptr;
    void (*cleanup)(ZDRFXRenderPass*, ZDREngineContext*) = nullptr;
    bool (*willExecute)(ZDRFXRenderPass*, ZDREngineContext*, double time) = nullptr;
    void (*didSetup)(ZDRFXRenderPass*, ZDREngineContext*) = nullptr;

    // Which framebuffers it needs: the slots that it draws into, besides those that others read,
    // their size, by default that of the viewport, and what each slot holds.
    HBRef<HBArray> (*copyRequiredOutputTargetSlots)(ZDRFXRenderPass*) = nullptr;
    ZDRVector2 (*frameBufferDesiredSize)(ZDRFXRenderPass*, ZDREngineContext*) = nullptr;
    ZDRRenderBufferType (*renderBufferTypeForSlot)(ZDRFXRenderPass*, HBString* slot) = nullptr;
    int16_t (*renderBufferStorageTypeForSlot)(ZDRFXRenderPass*, HBString* slot) = nullptr;
};

// A step of a frame: it draws something into framebuffers of its own, from which other passes read,
// or into what is bound. Passes are connected by slots; a pass can have others inside. Connexions
// keep both ends until the pass is cleaned up or reset. Only for the thread that draws.
struct ZDRFXRenderPass : HBObject {
    static constexpr HBClass& kClass = kZDRFXRenderPassContextClass;

    HBRef<HBString> name;
    ZDRFXRenderPassCallbacks callbacks;

    // Null when there are none. Slots are under their names, or in arrays of them.
    HBRef<HBMutableDictionary> inputs; // textures by slot, and settings by the keys below
    HBRef<HBMutableDictionary> outputs;
    HBRef<HBMutableDictionary> inputConnexions;    // who feeds an input
    HBRef<HBMutableDictionary> outputConnexions;   // arrays: who reads an output
    HBRef<HBMutableDictionary> publishedInputs;    // arrays: which inner passes get an input
    HBRef<HBMutableDictionary> publishedOutputs;   // whose output inside is that of the pass
    HBRef<HBMutableDictionary> outputPublications; // as which output of the outer pass
    HBRef<HBMutableArray> subPasses;
    ZDRFXRenderPass* parent = nullptr; // not retained

    uint32_t timestamp = 0; // of the last evaluation
    bool isSetUp = false;
    bool isDisabled = false;
    bool hasFramebuffers = false; // as its connexions, size and samples need them
    bool viewportHasChanged = false;
    bool usesSceneClearColor = false;    // the colour that is set already
    bool readsRectangleTextures = false; // set by who makes such a pass
    bool hasConstantAlpha = true;
    float radius = 0;      // of blurs
    float scaleFactor = 1; // of its framebuffers, times those of the outer passes
    HBRef<ZDRNode> mirrorNode;

    HBRef<ZDRFramebuffer> framebuffer;
    uint32_t sampleCount = 0;
    HBRef<ZDRFramebuffer> multisampleFramebuffer; // from 2 samples on

    // For passes with a material of their own. Valid for these counts of the scene's pipeline.
    HBTable<const ZDRRendererElement*, HBRef<ZDRRendererElementProgramHashCode>>
        overridingProgramHashCodes;
    uint64_t deadElementCount = 0, lightsChangeCount = 0;
};

// Keys of inputs. They are compared by address.
extern HBString* const kZDRFXRenderPassPointOfView;         // node, in place of the renderer's
extern HBString* const kZDRFXRenderPassRootNode;            // in place of the scene's
extern HBString* const kZDRFXRenderPassMirrorNode;          // whose plane mirrors the picture
extern HBString* const kZDRFXRenderPassFloorNode;           // of a reflection
extern HBString* const kZDRFXRenderPassDoClear;             // not read
extern HBString* const kZDRFXRenderPassNoJittering;         // boolean
extern HBString* const kZDRFXRenderPassRenderInColorBuffer; // not read
extern HBString* const kZDRFXRenderPassFrameHistoryCount;   // buffers in the ring, 1 by default
extern HBString* const kZDRFXRenderPassIgnoreInfiniteFloor; // boolean: draw no floors
extern HBString* const kZDRFXRenderPassMaterialKey;         // in place of all materials
extern HBString* const kZDRFXRenderPassProgramKey;          // the program it draws with
extern HBString* const kZDRFXRenderPassProgramNameKey;      // a built-in one, made by the set-up
extern HBString* const kZDRFXJitteringSkipUpdateOutput;     // boolean, of the accumulation pass

// What a copy pass does with its inputs, and the factor.
extern HBString* const kZDRFXRenderPassCombineRGBParameter;
extern HBString* const kZDRFXRenderPassOperationAdd;
extern HBString* const kZDRFXRenderPassOperationMult;
extern HBString* const kZDRFXRenderPassOperationMultFloat;
extern HBString* const kZDRFXRenderPassCombineFactor;

uint32_t ZDRFXRenderPassGetTypeID();
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreate();
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateWithName(
    HBString* name, const ZDRFXRenderPassCallbacks* callbacks);
HBString* ZDRFXRenderPassGetName(const ZDRFXRenderPass* pass);
void ZDRFXRenderPassSetName(ZDRFXRenderPass* pass, HBString* name);
ZDRFXRenderPassCallbacks* ZDRFXRenderPassGetCallbacks(ZDRFXRenderPass* pass);
void ZDRFXRenderPassSetCallbacks(
    ZDRFXRenderPass* pass, const ZDRFXRenderPassCallbacks* callbacks); // null: none

// Null as value removes the key.
HBObject* ZDRFXRenderPassGetInput(const ZDRFXRenderPass* pass, const HBString* key);
void ZDRFXRenderPassSetInput(ZDRFXRenderPass* pass, HBString* key, HBObject* value);
HBObject* ZDRFXRenderPassGetOutput(const ZDRFXRenderPass* pass, const HBString* slot);
void ZDRFXRenderPassSetOutput(ZDRFXRenderPass* pass, HBString* slot, HBObject* value);

// Passes are connected with ZDRFXRenderGraphAddConnexion, which calls both of these.
void ZDRFXRenderPassAddInputConnexion(
    ZDRFXRenderPass* pass, HBString* input, ZDRFXRenderPassSlot* producer);
void ZDRFXRenderPassAddOutputConnexion(
    ZDRFXRenderPass* pass, HBString* output, ZDRFXRenderPassSlot* consumer);
HBDictionary* ZDRFXRenderPassGetInputConnexions(const ZDRFXRenderPass* pass);
ZDRFXRenderPass* ZDRFXRenderPassGetInputConnexion(
    const ZDRFXRenderPass* pass, const HBString* input);
HBDictionary* ZDRFXRenderPassGetOutputConnexions(const ZDRFXRenderPass* pass);
HBArray* ZDRFXRenderPassGetOutputConnexionsForSlotNamed(
    const ZDRFXRenderPass* pass, const HBString* output);

void ZDRFXRenderPassAddSubPass(ZDRFXRenderPass* parent, ZDRFXRenderPass* pass);
HBArray* ZDRFXRenderPassGetSubPasses(const ZDRFXRenderPass* pass);
ZDRFXRenderPass* ZDRFXRenderPassGetParent(const ZDRFXRenderPass* pass);
// An outer input can go to several inner passes.
void ZDRFXRenderPassPublishInput(
    ZDRFXRenderPass* subPass, HBString* input, ZDRFXRenderPass* outer, HBString* outerInput);
void ZDRFXRenderPassPublishOutput(
    ZDRFXRenderPass* subPass, HBString* output, ZDRFXRenderPass* outer, HBString* outerOutput);

bool ZDRFXRenderPassGetEnable(const ZDRFXRenderPass* pass);
void ZDRFXRenderPassSetEnable(ZDRFXRenderPass* pass, bool enable);
uint32_t ZDRFXRenderPassGetTimestamp(const ZDRFXRenderPass* pass);
void ZDRFXRenderPassSetTimestamp(ZDRFXRenderPass* pass, uint32_t timestamp);
uint32_t ZDRFXRenderPassGetSampleCount(const ZDRFXRenderPass* pass);
void ZDRFXRenderPassSetSampleCount(ZDRFXRenderPass* pass, uint32_t count);
bool ZDRFXRenderPassGetUsesSceneClearColor(const ZDRFXRenderPass* pass);
void ZDRFXRenderPassSetUsesSceneClearColor(ZDRFXRenderPass* pass, bool flag);
float ZDRFXRenderPassGetRadius(const ZDRFXRenderPass* pass);
void ZDRFXRenderPassSetRadius(ZDRFXRenderPass* pass, float radius);
float ZDRFXRenderPassGetScaleFactor(const ZDRFXRenderPass* pass); // with those of the outer passes
void ZDRFXRenderPassSetScaleFactor(ZDRFXRenderPass* pass, float factor);
bool ZDRFXRenderPassHasConstantAlpha(const ZDRFXRenderPass* pass);
void ZDRFXRenderPassSetHasConstantAlpha(ZDRFXRenderPass* pass, bool flag);
bool ZDRFXRenderPassIsInitialized(const ZDRFXRenderPass* pass);
void ZDRFXRenderPassViewportDidChange(
    ZDRFXRenderPass* pass, ZDREngineContext* context, const ZDRVector2& size);
ZDRFramebuffer* ZDRFXRenderPassGetFramebuffer(const ZDRFXRenderPass* pass);
// Whether an enabled pass reads from it. Without one it draws into what is bound.
bool ZDRFXRenderPassGetNeedsFBO(const ZDRFXRenderPass* pass);

// For the scheduler, in this order; the inner passes come after the second one.
void ZDRFXRenderPassSetup(ZDRFXRenderPass* pass, ZDREngineContext* context);
bool ZDRFXRenderPassWillExecute(ZDRFXRenderPass* pass, ZDREngineContext* context, double time);
bool ZDRFXRenderPassExecute(ZDRFXRenderPass* pass, ZDREngineContext* context, double time);
void ZDRFXRenderPassDidExecute(ZDRFXRenderPass* pass, ZDREngineContext* context);
// Deletes its framebuffers and resets it.
void ZDRFXRenderPassCleanup(ZDRFXRenderPass* pass, ZDREngineContext* context);
void ZDRFXRenderPassReset(ZDRFXRenderPass* pass); // drops connexions and inner passes

// With a material in place of all others. Transparent elements keep their own.
bool ZDRFXRenderPassIsOverridingPrograms(const ZDRFXRenderPass* pass);
ZDRRendererElementProgramHashCode* ZDRFXRenderPassGetOverridingProgramHashCode(
    ZDRFXRenderPass* pass, ZDRRendererElement* element, ZDREngineContext* context);
