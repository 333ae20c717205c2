/*
 * Declares a technique as an ordered list of passes with a dictionary of parameters, and the
 * functions that append passes and read them back.
 */
#pragma once

#include "ZandorRuntime/FX/ZDRFXPass.h"

extern HBClass kZDRFXTechniqueContextClass;

// One way to draw an effect, in passes.
struct ZDRFXTechnique : HBObject {
    static constexpr HBClass& kClass = kZDRFXTechniqueContextClass;

    // Made together with the technique, so the pass functions use it without a null test.
    HBRef<HBMutableArray> passes = HBMutableArrayCreate();
    HBRef<HBMutableDictionary> parameters = HBMutableDictionaryCreate(); // shown by the inspector
};

uint32_t ZDRFXTechniqueGetTypeID();
HBRef<ZDRFXTechnique> ZDRFXTechniqueCreate();
void ZDRFXTechniqueAppendPass(ZDRFXTechnique* technique, ZDRFXPass* pass);
int64_t ZDRFXTechniqueGetPassCount(const ZDRFXTechnique* technique);
ZDRFXPass* ZDRFXTechniqueGetPassAtIndex(const ZDRFXTechnique* technique, int64_t index);
