/*
 * Each function fetches the material's common profile and passes the property number, and for
 * setters the value, on to it unchanged. Nothing is stored or checked here, so a missing profile
 * is left to the profile's own functions to handle.
 */
#include "ZandorRuntime/Utils/ZDRMaterialUtils.h"

ZDRImage* ZDRMaterialGetImage(const ZDRMaterial* material, int32_t property)
{
    return ZDREffectCommonProfileGetImage(ZDRMaterialGetCommonProfile(material), property);
}

void ZDRMaterialSetImage(ZDRMaterial* material, int32_t property, ZDRImage* image)
{
    ZDREffectCommonProfileSetImage(ZDRMaterialGetCommonProfile(material), property, image);
}

ZDRTextureSampler* ZDRMaterialGetTextureSampler(const ZDRMaterial* material, int32_t property)
{
    return ZDREffectCommonProfileGetTextureSampler(ZDRMaterialGetCommonProfile(material), property);
}

void ZDRMaterialSetTextureSampler(
    ZDRMaterial* material, int32_t property, ZDRTextureSampler* sampler)
{
    ZDREffectCommonProfileSetTextureSampler(
        ZDRMaterialGetCommonProfile(material), property, sampler);
}

// The pointer is the profile's answer as it stands, not a copy made here, and can be null.
const ZDRColor4* ZDRMaterialGetColor(const ZDRMaterial* material, int32_t property)
{
    return ZDREffectCommonProfileGetColor(ZDRMaterialGetCommonProfile(material), property);
}

void ZDRMaterialSetColor(ZDRMaterial* material, int32_t property, const ZDRColor4* color)
{
    ZDREffectCommonProfileSetColor(ZDRMaterialGetCommonProfile(material), property, color);
}

// An answer of 0 can be a stored value or the sign of a missing profile.
float ZDRMaterialGetFloatProperty(const ZDRMaterial* material, int32_t property)
{
    return ZDREffectCommonProfileGetFloatProperty(ZDRMaterialGetCommonProfile(material), property);
}

void ZDRMaterialSetFloatProperty(ZDRMaterial* material, int32_t property, float value)
{
    ZDREffectCommonProfileSetFloatProperty(ZDRMaterialGetCommonProfile(material), property, value);
}
