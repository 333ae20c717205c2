#pragma once

#include "Host/Base/HBObject.h"

struct ZDREngineContext;
struct ZDRFXRenderGraph;
struct ZDRFXRenderPass;
struct ZDRNode;

// The effects that the scheduler puts between the picture of the scene and what is seen. Each takes
// the picture as input "color-0" and gives the new one as output "color-0"; some need "depth-0",
// too. Null for one that can't be made.

HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateAccumPass(ZDRFXRenderGraph* graph);
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateScreenMotionBlurPass(ZDRFXRenderGraph* graph);
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateDOFPass(ZDRFXRenderGraph* graph);
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateGlowPass(ZDRFXRenderGraph* graph);
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateSpotShadowPass(
    ZDRFXRenderGraph* graph, ZDRNode* lightNode);
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateSSAOPass(ZDRFXRenderGraph* graph);
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateSMAAPass(ZDRFXRenderGraph* graph);

// These two draw inside of the scene's own pass. `mirrorPass` is set to the one that draws the
// reflected scene, or to null; the result keeps it.
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateFloorPass(ZDRFXRenderGraph* graph, ZDRNode* floorNode,
    uint32_t sampleCount, ZDRFXRenderPass** mirrorPass);
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateNodeHFFilterPass(
    ZDRFXRenderGraph* graph, ZDRNode* node);

// Draws the scene's normals in the space of the eye, as "color-0", and its depth, as "depth-0". For
// applications with a graph of their own: no frame of the engine has it.
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateDeferredLightingPass();

// Of the accumulation pass: shows what it has, and lets go of the framebuffers that it keeps of the
// plain picture.
void ZDRFXRenderAccumPassUpdateFramebuffer(ZDRFXRenderPass* pass, ZDREngineContext* context);
void ZDRFXJitteringCleanupFBOCache(ZDRFXRenderPass* pass, ZDREngineContext* context);
