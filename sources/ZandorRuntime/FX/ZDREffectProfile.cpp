/*
 * Looks up and stores the parameters and techniques of an effect by ID. Each dictionary is made by
 * the first call that sets something in it, so until then the getters answer null without a
 * lookup. The first technique ID to be set also becomes the main one.
 */
#include "ZandorRuntime/FX/ZDREffectProfile.h"

#include "ZandorRuntime/FX/ZDRFXParameter.h"
#include "ZandorRuntime/FX/ZDRFXTechnique.h"

constinit HBClass kZDREffectProfileContextClass{.name = "ZDREffectProfile"};

ZDREffectProfileKind ZDREffectProfileGetProfile(const ZDREffectProfile* profile)
{
    return profile->kind;
}

ZDRFXParameter* ZDREffectProfileGetParameterWithID(
    const ZDREffectProfile* profile, const HBObject* identifier)
{
    return profile->parameters ? profile->parameters->get<ZDRFXParameter>(identifier) : nullptr;
}

void ZDREffectProfileSetParameterWithID(
    ZDREffectProfile* profile, HBObject* identifier, ZDRFXParameter* parameter)
{
    if (!profile->parameters)
        profile->parameters = HBMutableDictionaryCreate();
    profile->parameters->set(identifier, parameter);
}

ZDRFXTechnique* ZDREffectProfileGetTechniqueWithID(
    const ZDREffectProfile* profile, const HBObject* identifier)
{
    return profile->techniques ? profile->techniques->get<ZDRFXTechnique>(identifier) : nullptr;
}

void ZDREffectProfileSetTechniqueWithID(
    ZDREffectProfile* profile, HBObject* identifier, ZDRFXTechnique* technique)
{
    if (!profile->techniques)
        profile->techniques = HBMutableDictionaryCreate();
    profile->techniques->set(identifier, technique);
    // Later calls don't move it: after setting A and then B, the main ID is still A, even if A
    // gets another technique.
    if (!profile->mainTechniqueID)
        profile->mainTechniqueID = identifier;
}

HBObject* ZDREffectProfileGetMainTechniqueID(const ZDREffectProfile* profile)
{
    return profile->mainTechniqueID;
}

// Lists the two dictionaries by the address of their fields; the kind and the main technique ID
// are left out.
HBRef<HBArray> ZDREffectProfileCopyInstanceVariables(HBObject* object)
{
    auto profile = static_cast<ZDREffectProfile*>(object);
    return ZDRInstanceVariablesCreate({
        {"parameters"_hb, kZDRBaseTypePtr, &profile->parameters, kZDRTypeSemanticObjectSlot},
        {"techniques"_hb, kZDRBaseTypePtr, &profile->techniques, kZDRTypeSemanticObjectSlot},
    });
}
