#pragma once

#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"

// Draws the scene, or the tree under the input "rootNode". Inputs choose another point of view,
// material or program.
extern const ZDRFXRenderPassCallbacks kZDRFXRenderPassNodeTreeCallbacks;
