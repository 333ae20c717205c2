#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDRShaderModifierContextClass;

// A piece of shader source that an application adds to a geometry or material.
struct ZDRShaderModifier : HBObject {
    static constexpr HBClass& kClass = kZDRShaderModifierContextClass;
};

int32_t ZDRShaderModifierGetEntryPoint(const ZDRShaderModifier* modifier);
// What the modifier declares for the name of a uniform, 0 for nothing.
ZDRBaseType ZDRShaderModifierGetUniformType(
    const ZDRShaderModifier* modifier, const HBString* name);
