#pragma once

#include "ZandorRuntime/Core/ZDRMaterial.h"

// Shortcuts to the properties of a material's common profile. Without one, getters answer null or 0
// and setters do nothing.

ZDRImage* ZDRMaterialGetImage(const ZDRMaterial* material, int32_t property);
void ZDRMaterialSetImage(ZDRMaterial* material, int32_t property, ZDRImage* image);
ZDRTextureSampler* ZDRMaterialGetTextureSampler(const ZDRMaterial* material, int32_t property);
void ZDRMaterialSetTextureSampler(
    ZDRMaterial* material, int32_t property, ZDRTextureSampler* sampler);
const ZDRColor4* ZDRMaterialGetColor(const ZDRMaterial* material, int32_t property);
void ZDRMaterialSetColor(ZDRMaterial* material, int32_t property, const ZDRColor4* color);
float ZDRMaterialGetFloatProperty(const ZDRMaterial* material, int32_t property);
void ZDRMaterialSetFloatProperty(ZDRMaterial* material, int32_t property, float value);
