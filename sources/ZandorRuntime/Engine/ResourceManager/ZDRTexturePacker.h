#pragma once

#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"

extern HBClass kZDRTexturePackerContextClass;

// Packs small textures into atlases of one size. A sampler that is applied to one of them applies
// to all in its atlas.
struct ZDRTexturePacker : HBObject {
    static constexpr HBClass& kClass = kZDRTexturePackerContextClass;

    std::vector<HBRef<ZDRRectanglePacker>> packers; // one for each atlas
    double width = 0, height = 0;
};

uint32_t ZDRTexturePackerGetTypeID();
HBRef<ZDRTexturePacker> ZDRTexturePackerCreateWithSize(double width, double height);

// A place in an atlas, of which a new one is made when the others are full. Null, after an error
// log, when there is none to be had.
HBRef<ZDRTexture> ZDRTexturePackerAllocateTextureWithSize(
    ZDRTexturePacker* packer, ZDRRendererContext* context, double width, double height);
// The last one takes its atlas along. False for a texture of its own.
bool ZDRTexturePackerReleaseTexture(
    ZDRTexturePacker* packer, ZDRRendererContext* context, ZDRTexture* texture);

void ZDRtexturePackerGetPackerSize(const ZDRTexturePacker* packer, double* width, double* height);
const std::vector<HBRef<ZDRRectanglePacker>>& ZDRTexturePackerGetRectanglePackers(
    const ZDRTexturePacker* packer);
