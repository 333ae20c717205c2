#pragma once

#include "ZandorRuntime/Core/ZDREffectCommonProfile.h"
#include "ZandorRuntime/Core/ZDREntity.h"

extern HBClass kZDRMaterialContextClass;

enum ZDRCullMode : int32_t {
    kZDRCullModeBack = 0,
    kZDRCullModeFront = 1,
};

// What a surface looks like: the standard effect, or a program of the application in its place, and
// how it is drawn into the depth buffer.
struct ZDRMaterial : ZDREntity {
    static constexpr HBClass& kClass = kZDRMaterialContextClass;

    HBRef<ZDREffectProfile> profiles[3]; // by ZDREffectProfileKind
    bool writesDepth = true;
    bool readsDepth = true;
    bool doubleSided = false;
    int32_t cullMode = kZDRCullModeBack;
};

uint32_t ZDRMaterialGetTypeID();
HBRef<ZDRMaterial> ZDRMaterialCreate();
// Copies have slot intensities of 1 and the default per-pixel lighting.
HBRef<ZDRMaterial> ZDRMaterialCreateCopy(ZDRMaterial* material);
void ZDRMaterialCopy(ZDRMaterial* source, ZDRMaterial* destination); // without a GLSL profile
ZDRMaterial* ZDRMaterialGetDefault(); // for geometries without a material; never released

HBString* ZDRMaterialGetName(const ZDRMaterial* material);
void ZDRMaterialSetName(ZDRMaterial* material, HBString* name);

ZDREffectCommonProfile* ZDRMaterialGetCommonProfile(const ZDRMaterial* material);
// The common or the GLSL profile; the latter is made on request.
ZDREffectProfile* ZDRMaterialGetProfile(ZDRMaterial* material, int32_t kind, bool create);
ZDREffectProfile* ZDRMaterialGetPreferredProfile(const ZDRMaterial* material); // to draw with
bool ZDRMaterialRemoveProfile(ZDRMaterial* material, int32_t kind); // false when there was none

bool ZDRMaterialIsDoubleSided(const ZDRMaterial* material);
void ZDRMaterialSetDoubleSided(ZDRMaterial* material, bool flag);
int32_t ZDRMaterialGetCullMode(const ZDRMaterial* material);
void ZDRMaterialSetCullMode(ZDRMaterial* material, int32_t mode);
bool ZDRMaterialGetEnableWriteInDepthBuffer(const ZDRMaterial* material);
void ZDRMaterialSetEnableWriteInDepthBuffer(ZDRMaterial* material, bool flag);
bool ZDRMaterialGetEnableReadsFromDepthBuffer(const ZDRMaterial* material);
void ZDRMaterialSetEnableReadsFromDepthBuffer(ZDRMaterial* material, bool flag);

// Something that the material is drawn with has changed; the engine is told.
void ZDRMaterialShadingDidUpdate(ZDRMaterial* material);

// {"commonProfile": its archive}, what scene archives store of a material beside the material.
HBRef<HBMutableDictionary> ZDRMaterialCopyEffectPropertyList(
    ZDRMaterial* material, ZDRLibrary* library, HBDictionary* options);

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
