#pragma once

#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"

// The framebuffers of a pass. Without consumers it has none.
void ZDRFXRenderPassMakeFramebuffers(ZDRFXRenderPass* pass, ZDREngineContext* context);
void ZDRFXRenderPassDeleteFramebuffers(ZDRFXRenderPass* pass, ZDREngineContext* context);
void ZDRFXRenderPassBindFramebuffer(ZDRFXRenderPass* pass, ZDREngineContext* context);
// Merges the samples, and makes the textures the pass's outputs.
void ZDRFXRenderPassPublishFramebuffer(ZDRFXRenderPass* pass, ZDREngineContext* context);
