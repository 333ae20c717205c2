#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

struct ZDRFXParameter;
struct ZDRFXTechnique;

extern HBClass kZDREffectProfileContextClass;

enum ZDREffectProfileKind : int32_t {
    kZDREffectProfileCommon = 0,
    kZDREffectProfileGLSL = 1,
    kZDREffectProfileOpenCL = 2,
};

// What all descriptions of an effect begin with. The common profile uses only the kind.
struct ZDREffectProfile : HBObject {
    static constexpr HBClass& kClass = kZDREffectProfileContextClass;

    HBRef<HBMutableDictionary> parameters; // ID to ZDRFXParameter
    HBRef<HBMutableDictionary> techniques; // ID to ZDRFXTechnique
    ZDREffectProfileKind kind = kZDREffectProfileCommon;
    HBRef<HBObject> mainTechniqueID; // the first that got one
};

ZDREffectProfileKind ZDREffectProfileGetProfile(const ZDREffectProfile* profile);
ZDRFXParameter* ZDREffectProfileGetParameterWithID(
    const ZDREffectProfile* profile, const HBObject* identifier);
void ZDREffectProfileSetParameterWithID(
    ZDREffectProfile* profile, HBObject* identifier, ZDRFXParameter* parameter);
ZDRFXTechnique* ZDREffectProfileGetTechniqueWithID(
    const ZDREffectProfile* profile, const HBObject* identifier);
void ZDREffectProfileSetTechniqueWithID(
    ZDREffectProfile* profile, HBObject* identifier, ZDRFXTechnique* technique);
HBObject* ZDREffectProfileGetMainTechniqueID(const ZDREffectProfile* profile);

HBRef<HBArray> ZDREffectProfileCopyInstanceVariables(HBObject* profile); // for derived types
