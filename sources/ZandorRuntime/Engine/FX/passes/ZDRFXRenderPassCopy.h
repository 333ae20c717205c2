#pragma once

#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"

struct ZDRFXUniforms;
struct ZDRTextureSampler;

// Draws its input textures, "color-0" to "color-3" or "depth-0", through a built-in program.
extern const ZDRFXRenderPassCallbacks kZDRFXRenderPassCopyCallbacks;

// Fills what is bound with the pass's program and textures. Without a sampler, textures as large as
// the viewport are taken pixel by pixel, others smoothly. The function sets further uniforms; both
// may be null. False, after an error log, when there is no texture or no program.
using ZDRFXRenderPassUniformsFunction = void (*)(
    ZDRFXRenderPass* pass, ZDREngineContext* context, const ZDRFXUniforms& uniforms);
bool ZDRFXRenderPassDrawFullScreenQuad(ZDRFXRenderPass* pass, ZDREngineContext* context,
    ZDRTextureSampler* sampler, ZDRFXRenderPassUniformsFunction setUniforms);
