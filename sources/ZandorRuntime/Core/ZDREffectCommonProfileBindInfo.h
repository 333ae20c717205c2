#pragma once

#include "ZandorRuntime/Core/ZDREffectCommonProfile.h"

extern HBClass kZDREffectCommonProfileBindInfoContextClass;

constexpr int32_t kZDRBindInfoPropertyCount = 9; // the slots and shininess

// Which texture coordinates of a mesh each property of a material uses. Geometries have one beside
// each material, since meshes that share a material may have different coordinates.
struct ZDREffectCommonProfileBindInfo : HBObject {
    static constexpr HBClass& kClass = kZDREffectCommonProfileBindInfoContextClass;

    int64_t uvSets[kZDRBindInfoPropertyCount] = {0, 0, 0, 0, -1}; // -1: none
};

uint32_t ZDREffectCommonProfileBindInfoGetTypeID();
HBRef<ZDREffectCommonProfileBindInfo> ZDREffectCommonProfileBindInfoCreate();
HBRef<ZDREffectCommonProfileBindInfo> ZDREffectCommonProfileBindInfoCreateCopy(
    const ZDREffectCommonProfileBindInfo* bindInfo);
void ZDREffectCommonProfileBindInfoCopy(
    const ZDREffectCommonProfileBindInfo* source, ZDREffectCommonProfileBindInfo* destination);
bool ZDREffectCommonProfileBindInfoIsEqual(
    const ZDREffectCommonProfileBindInfo* a, const ZDREffectCommonProfileBindInfo* b);

int64_t ZDREffectCommonProfileBindInfoGetPropertyUV(
    const ZDREffectCommonProfileBindInfo* bindInfo, int32_t property);
void ZDREffectCommonProfileBindInfoSetPropertyUV(
    ZDREffectCommonProfileBindInfo* bindInfo, int32_t property, int64_t uvSet);
// The one to draw with: a slot can have a set of its own. The profile may be null.
int64_t ZDREffectCommonProfileBindInfoGetPropertyUVForCommonProfile(
    const ZDREffectCommonProfileBindInfo* bindInfo, int32_t property,
    const ZDREffectCommonProfile* profile);
