#pragma once

#include "Host/Base/HBDictionary.h"

// The uniforms that the engine fills for every program and shader modifier that names them.
struct ZDRShaderStandardUniform {
    HBString* typeName; // in GLSL
    int32_t index;      // the fixed index, the same for all programs
    int32_t extra;      // not used
};
using ZDRShaderStandardUniforms = HBTable<HBString*, ZDRShaderStandardUniform, HBObjectsByValue>;

const ZDRShaderStandardUniforms& ZDRShaderGetStandardUniforms(); // by name
void ZDRShaderAddStandardUniform(ZDRShaderStandardUniforms& uniforms, HBString* name,
    HBString* typeName, int32_t index, int32_t extra);
void ZDRShaderFeedStandardUniformsToIndex(HBMutableDictionary* indexes); // name to index
