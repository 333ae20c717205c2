/*
 * Implements the effect profile that carries its own GLSL programs, and finds the program that
 * draws an element. Sources are kept by ID in a table of the profile, while parameters and
 * techniques go to the shared effect profile. The opacity test, the single-pass setup and the
 * evaluation for the renderer start from the main technique and go through its passes to a
 * program. Each of them has to cope with a profile that has no main technique yet.
 */
#include "ZandorRuntime/FX/ZDRFXGLSLProfile.h"

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto profile = static_cast<ZDRFXGLSLProfile*>(object);
    // The list is copied to a mutable one so that the entries of the shared profile can follow the
    // one for the sources. That entry gets the address of the field itself, not the dictionary it
    // holds now.
    auto variables = HBArrayCreateMutableCopy(ZDRInstanceVariablesCreate(
        {
            {"sources"_hb, kZDRBaseTypePtr, &profile->sources, kZDRTypeSemanticObjectSlot},
        })
                                                  .get());
    variables->appendArray(ZDREffectProfileCopyInstanceVariables(profile).get());
    return variables;
}

static constexpr ZDRProtocolWords protocols{.copyInstanceVariables = copyInstanceVariables};

constinit HBClass kZDRFXGLSLProfileContextClass{
    .name = "ZDRFXGLSLProfile",
    .base = &kZDREffectProfileContextClass,
    .create = HBCreateInstance<ZDRFXGLSLProfile>,
    .copyDescription = [](const HBObject*) { return HBRef<HBString>("<kZDRProfileGLSL>"_hb); },
    .protocols = &protocols,
};

uint32_t ZDRFXGLSLProfileGetTypeID()
{
    return ZDRTypeRegister(kZDRFXGLSLProfileContextClass);
}

HBRef<ZDRFXGLSLProfile> ZDRFXGLSLProfileCreate()
{
    return HBCreate<ZDRFXGLSLProfile>();
}

HBString* ZDRFXGLSLProfileGetSourceWithID(
    const ZDRFXGLSLProfile* profile, const HBObject* identifier)
{
    return profile->sources->get<HBString>(identifier);
}

void ZDRFXGLSLProfileSetSourceWithID(
    ZDRFXGLSLProfile* profile, HBObject* identifier, HBString* source)
{
    profile->sources->set(identifier, source);
}

ZDRFXParameter* ZDRFXGLSLProfileGetParameterWithID(
    const ZDRFXGLSLProfile* profile, const HBObject* identifier)
{
    return ZDREffectProfileGetParameterWithID(profile, identifier);
}

void ZDRFXGLSLProfileSetParameterWithID(
    ZDRFXGLSLProfile* profile, HBObject* identifier, ZDRFXParameter* parameter)
{
    ZDREffectProfileSetParameterWithID(profile, identifier, parameter);
}

ZDRFXTechnique* ZDRFXGLSLProfileGetTechniqueWithID(
    const ZDRFXGLSLProfile* profile, const HBObject* identifier)
{
    return ZDREffectProfileGetTechniqueWithID(profile, identifier);
}

void ZDRFXGLSLProfileSetTechniqueWithID(
    ZDRFXGLSLProfile* profile, HBObject* identifier, ZDRFXTechnique* technique)
{
    ZDREffectProfileSetTechniqueWithID(profile, identifier, technique);
}

HBObject* ZDRFXGLSLProfileGetMainTechniqueID(const ZDRFXGLSLProfile* profile)
{
    return ZDREffectProfileGetMainTechniqueID(profile);
}

static ZDRFXTechnique* mainTechnique(const ZDRFXGLSLProfile* profile)
{
    // Without a main ID there is no lookup and the result is null, so callers test it before they
    // ask for passes.
    const HBObject* identifier = profile->mainTechniqueID;
    return identifier ? ZDREffectProfileGetTechniqueWithID(profile, identifier) : nullptr;
}

bool ZDRFXGLSLProfileIsOpaque(const ZDRFXGLSLProfile* profile)
{
    const ZDRFXTechnique* technique = mainTechnique(profile);
    // Each step falls back to null or 0, so a missing technique, an empty one and a pass without a
    // program all end as opaque. With 3 passes the one at index 2 is asked; with 0 passes the
    // index would be -1, which the test of count prevents.
    int64_t count = technique ? ZDRFXTechniqueGetPassCount(technique) : 0;
    const ZDRFXPass* last = count ? ZDRFXTechniqueGetPassAtIndex(technique, count - 1) : nullptr;
    return !last || !last->program || ZDRFXProgramIsOpaque(last->program);
}

void ZDRFXGLSLProfileSetupSinglePassEffectWithProgram(
    ZDRFXGLSLProfile* profile, ZDRFXProgram* program)
{
    // A counted reference, because a technique created below has no other owner until the profile
    // takes it.
    HBRef<ZDRFXTechnique> technique = mainTechnique(profile);
    if (!technique) {
        technique = ZDRFXTechniqueCreate();
        // A main ID that is set but has no technique keeps its name, and the new technique goes
        // under it. Only without an ID is the key "main".
        HBObject* main = profile->mainTechniqueID;
        ZDREffectProfileSetTechniqueWithID(profile, main ? main : "main"_hb, technique);
    }
    // Guarantees that index 0 exists. Calling this again reuses the same technique and pass and
    // just replaces the program; further passes stay as they are.
    if (!ZDRFXTechniqueGetPassCount(technique))
        ZDRFXTechniqueAppendPass(technique, ZDRFXPassCreate().get());
    ZDRFXPass* pass = ZDRFXTechniqueGetPassAtIndex(technique, 0);
    ZDRFXPassSetDrawInstruction(pass, kZDRFXDrawGeometry);
    ZDRFXPassSetProgram(pass, program);
}

ZDRFXProgram* ZDRGLSLProfileEvaluateRendererElement(
    const ZDRRendererElement*, const ZDRFXGLSLProfile* profile)
{
    const ZDRFXTechnique* technique = mainTechnique(profile);
    ZDRFXProgram* program = nullptr;
    // There is no break, so the last pass that matches wins, even if it has no program. The
    // comparison takes kZDRFXDrawNone (0) as well as kZDRFXDrawGeometry (1): with passes that draw
    // 1, 0 and 3, the program of the second is returned. A null technique ends the loop before its
    // passes are counted.
    for (int64_t i = 0; technique && i < ZDRFXTechniqueGetPassCount(technique); i++) {
        const ZDRFXPass* pass = ZDRFXTechniqueGetPassAtIndex(technique, i);
        if (pass->draw <= kZDRFXDrawGeometry)
            program = pass->program;
    }
    // Passes hold programs by their base type, so the one found is marked as GLSL on each call,
    // before the renderer gets it. The program is changed although the profile is const.
    if (program)
        ZDRFXProgramSetProfile(program, kZDRFXProgramProfileGLSL);
    return program;
}
