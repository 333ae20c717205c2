#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

#include <array>

class HBMD5;
struct ZDREngineContext;
struct ZDRFXGLSLProgram;
struct ZDRShaderModifier;

extern HBClass kZDRShaderModifierContextClass;

enum ZDRShaderModifierEntryPoint : int32_t {
    kZDRShaderModifierGeometry = 0,
    kZDRShaderModifierSurface = 1,
    kZDRShaderModifierFragment = 2,
    kZDRShaderModifierLightingModel = 3,
};

enum ZDRShaderModifierFlag : uint16_t {
    kZDRShaderModifierOpaque = 0x1,      // #pragma opaque
    kZDRShaderModifierTransparent = 0x2, // #pragma transparent
    kZDRShaderModifierUsesTangents = 0x4,
};

// What the engine's own modifiers do beside the values of their uniforms. Each may be null. The
// last argument is the material or geometry that has the modifier.
struct ZDRShaderModifierHooks {
    void (*assignUniforms)(ZDRShaderModifier*, ZDRFXGLSLProgram*) = nullptr;
    void (*bindUniforms)(ZDRShaderModifier*, ZDREngineContext*, HBObject*) = nullptr;
    void (*unbindUniforms)(ZDRShaderModifier*, ZDREngineContext*, HBObject*) = nullptr;
};

// A piece of GLSL that an application adds to a geometry or material. It changes the generated
// program at its entry point, and reads and writes the structs that are there. Immutable.
struct ZDRShaderModifier : HBObject {
    static constexpr HBClass& kClass = kZDRShaderModifierContextClass;

    HBRef<HBString> declaration;          // before the functions of its stage; null when empty
    HBRef<HBString> code;                 // null when empty
    HBRef<HBDictionary> defines;          // what it needs of the generated program; null when empty
    HBRef<HBDictionary> standardUniforms; // name to GLSL type, of those it mentions; null for none
    HBRef<HBDictionary> uniforms;         // name to base type, of its own ones; null for none
    ZDRShaderModifierEntryPoint entryPoint = kZDRShaderModifierGeometry;
    ZDRShaderModifierHooks hooks;
    uint16_t flags = 0;
    uint16_t texcoordMask = 0; // a bit for each ZDREffectProperty whose coordinates it reads

    // For each of its own uniforms, also the name of the matrix that goes with a texture.
    struct Uniform {
        HBRef<HBString> name, matrixName;
    };
    std::vector<Uniform> uniformNames;

    std::array<uint64_t, 2> digest{}; // of everything that changes a program
};

uint32_t ZDRShaderModifierGetTypeID();

// From an application's text. Lines with `uniform`, and those behind `#pragma declaration` or in
// front of `#pragma body`, are the declaration.
HBRef<ZDRShaderModifier> ZDRShaderModifierCreate(
    const HBString* text, ZDRShaderModifierEntryPoint entryPoint);
// What the code mentions is added to the defines and flags. Hooks may be null.
HBRef<ZDRShaderModifier> ZDRShaderModifierCreateWithComponents(HBString* code,
    HBString* declaration, HBDictionary* defines, HBDictionary* uniforms,
    ZDRShaderModifierEntryPoint entryPoint, const ZDRShaderModifierHooks* hooks, uint16_t flags);

HBString* ZDRShaderModifierGetDeclaration(const ZDRShaderModifier* modifier);
HBString* ZDRShaderModifierGetCode(const ZDRShaderModifier* modifier);
HBDictionary* ZDRShaderModifierGetDefines(const ZDRShaderModifier* modifier);
HBDictionary* ZDRShaderModifierGetStandardUniformsUsed(const ZDRShaderModifier* modifier);
HBDictionary* ZDRShaderModifierGetUniforms(const ZDRShaderModifier* modifier);
// What the modifier declares for the name of a uniform, 0 for nothing.
ZDRBaseType ZDRShaderModifierGetUniformType(
    const ZDRShaderModifier* modifier, const HBString* name);
ZDRShaderModifierEntryPoint ZDRShaderModifierGetEntryPoint(const ZDRShaderModifier* modifier);
uint16_t ZDRShaderModifierGetFlags(const ZDRShaderModifier* modifier);
uint16_t ZDRShaderModifierGetTexcoordMask(const ZDRShaderModifier* modifier);

void ZDRShaderModifierUpdateHashCode(const ZDRShaderModifier* modifier, HBMD5& md5);

// For the generator of programs, and for the renderer while the program is bound. The values are
// those of the owner, by name; textures take units from the first one on, and the number of those
// taken is the result.
void ZDRShaderModifierAssignUniforms(ZDRShaderModifier* modifier, ZDRFXGLSLProgram* program);
int32_t ZDRShaderModifierBindUniforms(ZDRShaderModifier* modifier, ZDREngineContext* context,
    const HBDictionary* values, HBObject* owner, int32_t firstTextureUnit);
void ZDRShaderModifierUnbindUniforms(ZDRShaderModifier* modifier, ZDREngineContext* context,
    const HBDictionary* values, HBObject* owner);
