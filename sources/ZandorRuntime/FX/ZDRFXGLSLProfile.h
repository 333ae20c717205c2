#pragma once

#include "ZandorRuntime/FX/ZDREffectProfile.h"
#include "ZandorRuntime/FX/ZDRFXParameter.h"
#include "ZandorRuntime/FX/ZDRFXTechnique.h"

struct ZDREngineContext;
struct ZDRFXGLSLProgramObject;
struct ZDRRendererElement;

extern HBClass kZDRFXGLSLProfileContextClass;

// An effect that brings its own GLSL programs: from a document, from the application, or one that
// an engine's pass always draws with.
struct ZDRFXGLSLProfile : ZDREffectProfile {
    static constexpr HBClass& kClass = kZDRFXGLSLProfileContextClass;

    HBRef<HBMutableDictionary> sources = HBMutableDictionaryCreate(); // ID to text

protected:
    ZDRFXGLSLProfile() { kind = kZDREffectProfileGLSL; }
};

uint32_t ZDRFXGLSLProfileGetTypeID();
HBRef<ZDRFXGLSLProfile> ZDRFXGLSLProfileCreate();

HBString* ZDRFXGLSLProfileGetSourceWithID(
    const ZDRFXGLSLProfile* profile, const HBObject* identifier);
void ZDRFXGLSLProfileSetSourceWithID(
    ZDRFXGLSLProfile* profile, HBObject* identifier, HBString* source);
ZDRFXParameter* ZDRFXGLSLProfileGetParameterWithID(
    const ZDRFXGLSLProfile* profile, const HBObject* identifier);
void ZDRFXGLSLProfileSetParameterWithID(
    ZDRFXGLSLProfile* profile, HBObject* identifier, ZDRFXParameter* parameter);
ZDRFXTechnique* ZDRFXGLSLProfileGetTechniqueWithID(
    const ZDRFXGLSLProfile* profile, const HBObject* identifier);
void ZDRFXGLSLProfileSetTechniqueWithID(
    ZDRFXGLSLProfile* profile, HBObject* identifier, ZDRFXTechnique* technique);
HBObject* ZDRFXGLSLProfileGetMainTechniqueID(const ZDRFXGLSLProfile* profile);

// What the last pass of the main technique says; true when there is no program to ask.
bool ZDRFXGLSLProfileIsOpaque(const ZDRFXGLSLProfile* profile);

// Lets the first pass of the main technique draw geometry with this program.
void ZDRFXGLSLProfileSetupSinglePassEffectWithProgram(
    ZDRFXGLSLProfile* profile, ZDRFXProgram* program);

// For the renderer. The program that draws an element's geometry, or null; and the values of the
// profile's parameters for it, once its object is bound.
ZDRFXProgram* ZDRGLSLProfileEvaluateRendererElement(
    const ZDRRendererElement* element, const ZDRFXGLSLProfile* profile);
void ZDRGLSLProfileBindParameters(const ZDRRendererElement* element, ZDREngineContext* context,
    const ZDRFXProgram* program, const ZDRFXGLSLProgramObject* programObject,
    const ZDRFXGLSLProfile* profile);
