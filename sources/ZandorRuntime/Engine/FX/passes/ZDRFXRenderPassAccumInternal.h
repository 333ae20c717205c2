#pragma once

#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"

// Frames of a still picture are added up in one buffer, by blending, and what is shown is their
// mean.
struct ZDRFXRenderPassAccum : ZDRFXRenderPass {
    HBRef<ZDRFXRenderPass> copy, multiply;
    HBRef<ZDRFramebuffer> sum;
    // Those of the pass that feeds it, while refining is off.
    HBRef<ZDRFramebuffer> parkedFramebuffer, parkedMultisampleFramebuffer;
};
