#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDREffectProfileContextClass;

enum ZDREffectProfileKind : int32_t {
    kZDREffectProfileCommon = 0,
    kZDREffectProfileGLSL = 1,
    kZDREffectProfileOpenCL = 2,
};

// What all descriptions of an effect begin with. The common profile uses only the kind.
struct ZDREffectProfile : HBObject {
    static constexpr HBClass& kClass = kZDREffectProfileContextClass;

    HBRef<HBMutableDictionary> parameters;
    HBRef<HBMutableDictionary> techniques;
    ZDREffectProfileKind kind = kZDREffectProfileCommon;
    HBRef<HBObject> mainTechniqueID;
};

ZDREffectProfileKind ZDREffectProfileGetProfile(const ZDREffectProfile* profile);
