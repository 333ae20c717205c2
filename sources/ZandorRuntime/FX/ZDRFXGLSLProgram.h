#pragma once

#include "ZandorRuntime/FX/ZDRFXProgram.h"
#include "ZandorRuntime/FX/ZDRFXShader.h"

extern HBClass kZDRFXGLSLProgramContextClass;

// The texts of a GLSL program, and the fixed numbers under which the engine knows its attributes
// and uniforms. Whoever draws sets uniforms by number; one that the program doesn't use costs
// nothing.
struct ZDRFXGLSLProgram : ZDRFXProgram {
    static constexpr HBClass& kClass = kZDRFXGLSLProgramContextClass;

    HBRef<ZDRFXShader> shaders[kZDRFXShaderStageCount]; // vertex and fragment are compiled
    // Name to number, null when there are none. Programs share immutable ones.
    HBRef<HBDictionary> attributeIndexes;
    HBRef<HBDictionary> uniformIndexes;
    HBRef<HBObject> runProgram; // the engine's, to draw many elements at once; null until then

protected:
    ZDRFXGLSLProgram() { profile = kZDRFXProgramProfileGLSL; }
};

uint32_t ZDRFXGLSLProgramGetTypeID();
HBRef<ZDRFXGLSLProgram> ZDRFXGLSLProgramCreate();
HBRef<ZDRFXGLSLProgram> ZDRFXGLSLProgramCreateWithSources(
    HBString* vertexSource, HBString* fragmentSource);

// Programs of the engine's own. A new description each time; null, after error logs, for a name
// that there is not.
HBRef<ZDRFXGLSLProgram> ZDRFXGLSLProgramCreateWithName(const HBString* name);
HBString* ZDRFXGLSLProgramGetVertexShaderSourceWithName(const HBString* name);
HBString* ZDRFXGLSLProgramGetFragmentShaderSourceWithName(const HBString* name);
// Draws in magenta what has no program that compiles. Shared, and never released.
ZDRFXGLSLProgram* ZDRFXGLSLProgramGetDefaultProgram();

ZDRFXShader* ZDRFXGLSLProgramGetShader(const ZDRFXGLSLProgram* program, ZDRFXShaderStage stage);
void ZDRFXGLSLProgramSetShader(ZDRFXGLSLProgram* program, ZDRFXShader* shader); // at its stage

// A name without a number reads as 0. Those of attributes are kept in 8 bits with a sign.
int64_t ZDRFXGLSLProgramGetUniformIndex(const ZDRFXGLSLProgram* program, const HBString* name);
void ZDRFXGLSLProgramSetUniformIndex(ZDRFXGLSLProgram* program, HBString* name, int64_t index);
int64_t ZDRFXGLSLProgramGetAttributeIndex(const ZDRFXGLSLProgram* program, const HBString* name);
void ZDRFXGLSLProgramSetAttributeIndex(ZDRFXGLSLProgram* program, HBString* name, int64_t index);
HBRef<HBArray> ZDRFXGLSLProgramCopyUniformsNames(const ZDRFXGLSLProgram* program);
HBRef<HBArray> ZDRFXGLSLProgramCopyAttributesNames(const ZDRFXGLSLProgram* program);

// Whole tables. An immutable one is shared until a single number is set.
void ZDRFXGLSLProgramSetUniformDictionary(ZDRFXGLSLProgram* program, const HBDictionary* indexes);
void ZDRFXGLSLProgramSetAttributesDictionary(
    ZDRFXGLSLProgram* program, const HBDictionary* indexes);
