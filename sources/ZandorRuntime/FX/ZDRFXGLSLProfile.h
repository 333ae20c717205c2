#pragma once

#include "ZandorRuntime/FX/ZDREffectProfile.h"

extern HBClass kZDRFXGLSLProfileContextClass;

// An effect that brings its own shader program.
struct ZDRFXGLSLProfile : ZDREffectProfile {
    static constexpr HBClass& kClass = kZDRFXGLSLProfileContextClass;
};

HBRef<ZDRFXGLSLProfile> ZDRFXGLSLProfileCreate();
bool ZDRFXGLSLProfileIsOpaque(const ZDRFXGLSLProfile* profile);
