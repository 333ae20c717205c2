#pragma once

#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"

struct ZDRFXRenderGraph;

// Blurs "color-0" by the pass's radius, which is the standard deviation in texels, at most 14:
// first along its rows, then along its columns. `programName` is "GaussianBlur", or
// "GaussianBlurAlpha", in which each texel counts as much as its alpha says. The name may be null.
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreate2PassesBlur(
    ZDRFXRenderGraph* graph, HBString* name, HBString* programName = nullptr);

// One of the two steps by itself, of "GaussianBlur".
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateBlurStep(bool isVertical);
