/*
 * Couples a texture sampler with a picture, which can be held as an image, as a texture or as
 * both. The setters work independently of each other, and the inspection list covers only the
 * sampler and the image.
 */
#include "ZandorRuntime/FX/ZDRFXSampler.h"

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto sampler = static_cast<ZDRFXSampler*>(object);
    // Each entry carries the address of the field and not its present value. The texture has no
    // entry.
    return ZDRInstanceVariablesCreate({
        {"sampler"_hb, kZDRBaseTypePtr, &sampler->textureSampler, kZDRTypeSemanticObjectSlot},
        {"image"_hb, kZDRBaseTypePtr, &sampler->image, kZDRTypeSemanticObjectSlot},
    });
}

static constexpr ZDRProtocolWords protocols{.copyInstanceVariables = copyInstanceVariables};

constinit HBClass kZDRFXSamplerContextClass{
    .name = "ZDRFXSampler",
    .create = HBCreateInstance<ZDRFXSampler>,
    .protocols = &protocols,
};

uint32_t ZDRFXSamplerGetTypeID()
{
    return ZDRTypeRegister(kZDRFXSamplerContextClass);
}

HBRef<ZDRFXSampler> ZDRFXSamplerCreate()
{
    return HBCreate<ZDRFXSampler>();
}

ZDRTextureSampler* ZDRFXSamplerGetTextureSampler(const ZDRFXSampler* sampler)
{
    return sampler->textureSampler;
}

void ZDRFXSamplerSetTextureSampler(ZDRFXSampler* sampler, ZDRTextureSampler* textureSampler)
{
    sampler->textureSampler = textureSampler;
}

ZDRImage* ZDRFXSamplerGetImage(const ZDRFXSampler* sampler)
{
    return sampler->image;
}

void ZDRFXSamplerSetImage(ZDRFXSampler* sampler, ZDRImage* image)
{
    sampler->image = image;
}

ZDRTexture* ZDRFXSamplerGetTexture(const ZDRFXSampler* sampler)
{
    return sampler->texture;
}

void ZDRFXSamplerSetTexture(ZDRFXSampler* sampler, ZDRTexture* texture)
{
    // The image stays as it was, so a caller that wants the texture alone has to clear the image
    // too.
    sampler->texture = texture;
}
