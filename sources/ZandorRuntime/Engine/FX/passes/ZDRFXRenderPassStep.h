#pragma once

#include "ZandorRuntime/Engine/FX/passes/ZDRFXRenderPassCopy.h"

#include <span>

// What a step of an effect draws with. It reads the textures "color-0" to "color-3" through the
// units 0 to 3, whose samplers have the indices 1 to 4.
struct ZDRFXRenderPassStepInfo {
    struct Uniform {
        HBString* name;
        int64_t index;
    };

    HBString* name;
    HBString* programName; // a built-in one
    std::span<const Uniform> uniforms;
    ZDRFXRenderPassUniformsFunction setUniforms = nullptr;
    bool readsSmoothly = false; // also textures as large as the viewport
    float scaleFactor = 1;
};

// Fills what is bound, or its own framebuffer, through the program. The info must outlive it.
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateStep(const ZDRFXRenderPassStepInfo* info);
// Its set-up, for a step that has one of its own.
void ZDRFXRenderPassSetupStep(ZDRFXRenderPass* step, ZDREngineContext* context);

// (1 / width, 1 / height) of the texture in that input, else of the viewport.
ZDRVector2 ZDRFXRenderPassGetTexelSize(
    const ZDRFXRenderPass* pass, const ZDREngineContext* context, const HBString* input);
