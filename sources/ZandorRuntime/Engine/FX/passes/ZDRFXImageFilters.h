#pragma once

#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Math/ZDRVector4.h"

#include <vector>

struct HFFilter;

extern HBClass kZDRFXImageFiltersContextClass;

// Draws pictures through image filters. The FX context keeps one, with the framebuffers that serve
// one picture after the other.
struct ZDRFXImageFilters : HBObject {
    static constexpr HBClass& kClass = kZDRFXImageFiltersContextClass;

    struct Target {
        HBRef<ZDRFramebuffer> framebuffer;
        bool hasDepth;
        bool isTaken;
    };
    std::vector<Target> targets;

    HBRef<ZDRFXRenderPass> blurSteps[2]; // along the rows, along the columns
    HBRef<ZDRFXRenderPass> copy, invert;
    HBRef<ZDRFXRenderPass> composite; // shows filtered nodes in the scene; null until the first
};

ZDRFXImageFilters* ZDRFXImageFiltersGetShared(ZDREngineContext* context);
void ZDRFXImageFiltersDeleteTargets(ZDRFXImageFilters* filters, ZDREngineContext* context);

// One that nobody uses, of that size; empty and bound from here to the second call.
ZDRFramebuffer* ZDRFXImageFiltersBindTarget(ZDREngineContext* context, const ZDRVector2& size,
    bool hasDepth = false, uint32_t sampleCount = 0);
void ZDRFXImageFiltersUnbindTarget(ZDREngineContext* context);
void ZDRFXImageFiltersFreeTarget(ZDREngineContext* context, ZDRFramebuffer* target);

// Areas are (x0, y0, x1, y1) in pixels from the lower left corner. How far the filtered picture
// reaches, and the picture: `source` itself, or another target. Whoever has taken both frees them.
// `scale` is how many of its pixels one of the filters' has on a side.
ZDRVector4 ZDRFXImageFiltersGrowArea(const HBArray* filters, ZDRVector4 area, double scale);
ZDRFramebuffer* ZDRFXImageFiltersApply(ZDREngineContext* context, const HBArray* filters,
    ZDRFramebuffer* source, const ZDRVector4& area, double scale = 1);

// Shows its input blurred by the pass's radius, 10 at first, as the filter does it.
HBRef<ZDRFXRenderPass> ZDRFXRenderPassCreateHFGaussianBlur();
