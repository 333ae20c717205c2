#pragma once

#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"

extern HBClass kZDRFXSamplerContextClass;

// A picture as the value of an effect parameter: a texture, or an image that becomes one.
struct ZDRFXSampler : HBObject {
    static constexpr HBClass& kClass = kZDRFXSamplerContextClass;

    HBRef<ZDRTextureSampler> textureSampler; // nothing is bound without one
    HBRef<ZDRImage> image;
    HBRef<ZDRTexture> texture;
};

uint32_t ZDRFXSamplerGetTypeID();
HBRef<ZDRFXSampler> ZDRFXSamplerCreate();
ZDRTextureSampler* ZDRFXSamplerGetTextureSampler(const ZDRFXSampler* sampler);
void ZDRFXSamplerSetTextureSampler(ZDRFXSampler* sampler, ZDRTextureSampler* textureSampler);
ZDRImage* ZDRFXSamplerGetImage(const ZDRFXSampler* sampler);
void ZDRFXSamplerSetImage(ZDRFXSampler* sampler, ZDRImage* image);
ZDRTexture* ZDRFXSamplerGetTexture(const ZDRFXSampler* sampler);
void ZDRFXSamplerSetTexture(ZDRFXSampler* sampler, ZDRTexture* texture);
