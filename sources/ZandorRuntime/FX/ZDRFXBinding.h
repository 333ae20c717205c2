#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDRFXBindingContextClass;

// Ties a name in a shader or kernel to a parameter of the effect profile.
struct ZDRFXBinding : HBObject {
    static constexpr HBClass& kClass = kZDRFXBindingContextClass;

    HBRef<HBObject> parameter; // nobody sets it
    HBRef<HBString> symbol;
    int64_t symbolIndex = -1; // of a kernel's argument; -1: it is found by its symbol
    HBRef<HBString> paramRef; // the parameter's ID in the profile
    HBRef<HBObject> value;    // a ZDRValue, ZDRFXSampler or ZDRImage
};

uint32_t ZDRFXBindingGetTypeID();
HBRef<ZDRFXBinding> ZDRFXBindingCreate();
HBString* ZDRFXBindingGetSymbol(const ZDRFXBinding* binding);
void ZDRFXBindingSetSymbol(ZDRFXBinding* binding, HBString* symbol);
int64_t ZDRFXBindingGetSymbolIndex(const ZDRFXBinding* binding);
void ZDRFXBindingSetSymbolIndex(ZDRFXBinding* binding, int64_t index);
HBString* ZDRFXBindingGetParamRef(const ZDRFXBinding* binding);
void ZDRFXBindingSetParamRef(ZDRFXBinding* binding, HBString* identifier);
HBObject* ZDRFXBindingGetValue(const ZDRFXBinding* binding);
void ZDRFXBindingSetValue(ZDRFXBinding* binding, HBObject* value);
