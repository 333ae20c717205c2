#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDRFXParameterContextClass;

// A value of an effect profile that bindings refer to. With the semantic of a time or a transform,
// the engine gives the value.
struct ZDRFXParameter : HBObject {
    static constexpr HBClass& kClass = kZDRFXParameterContextClass;

    HBRef<HBString> semantic;
    ZDRBaseType type = kZDRBaseTypeNone;
    HBRef<HBString> name;
    HBRef<HBDictionary> options;
    HBRef<HBObject> value; // a ZDRValue or a ZDRFXSampler
};

uint32_t ZDRFXParameterGetTypeID();
HBRef<ZDRFXParameter> ZDRFXParameterCreate();
HBString* ZDRFXParameterGetSemantic(const ZDRFXParameter* parameter);
void ZDRFXParameterSetSemantic(ZDRFXParameter* parameter, HBString* semantic);
ZDRBaseType ZDRFXParameterGetType(const ZDRFXParameter* parameter);
void ZDRFXParameterSetType(ZDRFXParameter* parameter, ZDRBaseType type);
HBString* ZDRFXParameterGetName(const ZDRFXParameter* parameter);
void ZDRFXParameterSetName(ZDRFXParameter* parameter, HBString* name);
HBDictionary* ZDRFXParameterGetOptions(const ZDRFXParameter* parameter);
void ZDRFXParameterSetOptions(ZDRFXParameter* parameter, HBDictionary* options);
HBObject* ZDRFXParameterGetValue(const ZDRFXParameter* parameter);
void ZDRFXParameterSetValue(ZDRFXParameter* parameter, HBObject* value);
