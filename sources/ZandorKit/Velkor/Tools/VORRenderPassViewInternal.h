#pragma once

#include "ZandorKit/Velkor/Tools/VORTexturePictureInternal.h"
#include "ZandorKit/Velkor/Tools/VORToolInternal.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"

struct VORView;
struct ZDREngineContext;

extern HBClass kVORRenderPassViewClass;

// The pictures that the passes of a frame leave, as they are drawn.
struct VORRenderPassView : VORTool {
    static constexpr HBClass& kClass = kVORRenderPassViewClass;

    VORRenderPassView();

    void setView(const HBRef<VORView>& view); // not kept

private:
    void reParsePasses();
    void updateTargets();
    void autoUpdate();
    template <int segment> void setFilterChannel();
    HBRef<ZDRFXRenderPass> currentPass() const;
    const ZDRTexture* currentTexture() const;

    HBWeak<VORView> view;
    std::vector<HBRef<ZDRFXRenderPass>> renderPasses; // as in the list
    int32_t filterChannel = 255;
    gint64 drawTime = 0;
};
