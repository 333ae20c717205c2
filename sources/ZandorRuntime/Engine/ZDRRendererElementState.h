#pragma once

#include "ZandorRuntime/Core/ZDREffectCommonProfile.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/Engine/ZDRRendererElementStore.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"
#include "ZandorRuntime/FX/ZDRFXProgram.h"

#include <span>

struct ZDRRendererContext;
struct ZDRResourceManager;

extern HBClass kZDRRendererElementStateContextClass;

inline constexpr int64_t kZDRMaximumLightCount = 8; // that one program can have

// The textures that a common profile has bound.
struct ZDRTextureUnitTable {
    struct Entry {
        int32_t property = 0;
        HBRef<ZDRTexture> texture;
        int32_t unit = 0;
        HBRef<ZDRTextureSampler> sampler;
    };
    static constexpr uint8_t kIsOpaque = 2;

    Entry entries[13]; // in the order of binding
    int32_t usedCount = 0;
    uint8_t transparency = 0; // a ZDRTransparencyMode, or kIsOpaque: nothing was blended
};

// What one element of a tree leaves bound for the next, so that only differences are sent to GL.
// Only for the thread that draws, from the beginning to the end of a tree.
struct ZDRRendererElementState : HBObject {
    static constexpr HBClass& kClass = kZDRRendererElementStateContextClass;

    ZDREngineContext* engineContext = nullptr;
    ZDRRendererContext* rendererContext = nullptr;
    ZDRResourceManager* resourceManager = nullptr;

    // Of the pass, read once.
    ZDRFXRenderPass* pass = nullptr;
    ZDREffectProfile* passProfile = nullptr; // that of the pass's own material, if any
    bool passHasConstantAlpha = true;

    // Null: nothing that is known.
    const ZDRRendererElement* lastElement = nullptr;
    HBRef<ZDREffectCommonProfile> lastCommonProfile;
    HBRef<ZDRFXProgram> program;
    HBRef<ZDRFXGLSLProgramObject> programObject;
    ZDRTextureUnitTable textures;

    // Of the lights, from their space to that of the eye, and what their gobos had before the tree.
    HBRef<HBArray> lights;
    ZDRMatrix4x4 lightMatrices[kZDRMaximumLightCount];
    HBRef<ZDRTexture> goboTextures[kZDRMaximumLightCount];

    // From the world to the eye, and to the screen.
    ZDRMatrix4x4 view, projection;
    ZDRMatrix4x4 modelView, product; // of the element: here nobody fills them with zeros first

    // What was sent last, -1 for unknown.
    int32_t writesDepth = -1, readsDepth = -1, blends = -1, doubleSided = -1, cullMode = -1;
    int32_t forcedCullMode = -1; // in place of those of materials, until the next reset

    // Of the elements that are drawn together: they and what differs between them.
    std::vector<ZDRRendererElement*> run;
    std::vector<float> runNumbers;
};

uint32_t ZDRRendererElementStateGetTypeID();
HBRef<ZDRRendererElementState> ZDRRendererElementStateCreate();

void ZDRRendererElementStateBeginProcessing(
    ZDRRendererElementState* state, ZDRFXRenderPass* pass, ZDREngineContext* context);
void ZDRRendererElementStateProcessRendererElement(
    ZDRRendererElementState* state, ZDRRendererElement* element, const ZDREngineSubTree* tree);
// How many of the first elements are drawn in the same way, at least one. Either this has drawn
// them together, or each is to be processed.
struct ZDRRunResult {
    size_t count;
    bool isDrawn;
};
ZDRRunResult ZDRRendererElementStateProcessRun(ZDRRendererElementState* state,
    const ZDRRendererElementStore* store, std::span<const ZDRRendererElementReference> elements);
void ZDRRendererElementStateEndProcessing(
    ZDRRendererElementState* state, ZDRFXRenderPass* pass, ZDREngineContext* context);
// Unbinds everything, for whoever else draws now.
void ZDRRendererElementStateReset(ZDRRendererElementState* state, ZDREngineContext* context);

int32_t ZDRRendererElementStateGetForcedCullMode(const ZDRRendererElementState* state);
void ZDRRendererElementStateSetForcedCullMode(ZDRRendererElementState* state, int32_t mode);

// The system time of the first frame that anybody has drawn, from which `u_time` counts. The
// argument is that of the present one.
double ZDRRendererElementStateGetFirstTime(double now);
