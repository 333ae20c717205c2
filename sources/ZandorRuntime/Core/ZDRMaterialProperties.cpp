/*
 * Reads and writes a material's values by way of its common profile: the getters and setters hand
 * the matching profile function to one helper, which looks the profile up on every call and passes
 * the arguments on. When the profile is gone, a setter does nothing and a getter returns the zero
 * value of its type, so a caller can't tell a missing profile from a null image or a float of 0.
 */
#include "ZandorRuntime/Core/ZDRMaterial.h"

// The common profile can have been removed; such a material has no properties.
template <class Function, class... Arguments>
static auto withProfile(const ZDRMaterial* material, Function* function, Arguments... arguments)
{
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    using Result = decltype(function(profile, arguments...));
    // Result() is null for the pointer getters, 0 for the float one and void for the setters. With
    // a void function both branches are void, which is why one expression serves all of them.
    return profile ? function(profile, arguments...) : Result();
}

ZDRImage* ZDRMaterialGetImage(const ZDRMaterial* material, int32_t property)
{
    return withProfile(material, ZDREffectCommonProfileGetImage, property);
}

void ZDRMaterialSetImage(ZDRMaterial* material, int32_t property, ZDRImage* image)
{
    withProfile(material, ZDREffectCommonProfileSetImage, property, image);
}

ZDRTextureSampler* ZDRMaterialGetTextureSampler(const ZDRMaterial* material, int32_t property)
{
    return withProfile(material, ZDREffectCommonProfileGetTextureSampler, property);
}

void ZDRMaterialSetTextureSampler(
    ZDRMaterial* material, int32_t property, ZDRTextureSampler* sampler)
{
    withProfile(material, ZDREffectCommonProfileSetTextureSampler, property, sampler);
}

const ZDRColor4* ZDRMaterialGetColor(const ZDRMaterial* material, int32_t property)
{
    return withProfile(material, ZDREffectCommonProfileGetColor, property);
}

void ZDRMaterialSetColor(ZDRMaterial* material, int32_t property, const ZDRColor4* color)
{
    withProfile(material, ZDREffectCommonProfileSetColor, property, color);
}

float ZDRMaterialGetFloatProperty(const ZDRMaterial* material, int32_t property)
{
    return withProfile(material, ZDREffectCommonProfileGetFloatProperty, property);
}

void ZDRMaterialSetFloatProperty(ZDRMaterial* material, int32_t property, float value)
{
    withProfile(material, ZDREffectCommonProfileSetFloatProperty, property, value);
}
