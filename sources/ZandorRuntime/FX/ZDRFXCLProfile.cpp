/*
 * Implements the effect profile for OpenCL as a thin layer over the shared effect profile.
 * Parameters and techniques go straight to the shared functions, with the profile passed as its
 * base type. What it adds is a table of mesh sources by semantic, and the step that leads a model
 * path to a parameter's value so that it can be animated.
 */
#include "ZandorRuntime/FX/ZDRFXCLProfile.h"

#include "ZandorRuntime/Core/ZDRMeshSource.h"
#include "ZandorRuntime/FX/ZDRFXParameter.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"

// The ID of a parameter, whose value may be animated.
static void resolveModelPath(HBObject* profile, ZDRModelPath path, ZDRModelInfo* result)
{
    // The path's current word becomes the key. The temporary string lives until the whole
    // expression ends, which covers the lookup.
    const ZDRFXParameter* parameter = ZDRFXCLProfileGetParameterWithID(
        static_cast<ZDRFXCLProfile*>(profile), HBStringCreate(path.word()).get());
    if (!parameter)
        return path.log("_ZDRModelPathResolveKernel unknown parameter");
    // The owner is the profile, not the parameter or its value. It is noted before the kind of
    // value is known, so it is also set when the last branch only logs.
    result->owner = profile;
    // Only a ZDRValue has typed storage that the rest of the path can address. For a path of a
    // parameter ID and then a component, the ID is used up above and path.next() goes on at the
    // component.
    if (auto value = HBCast<ZDRValue>(parameter->value.get()))
        ZDRResolveValuePath(value->storage, value->baseType, value->semantic, path.next(), result);
    else
        path.log("_ZDRModelPathResolveKernel can only animate single values, not");
}

static constexpr ZDRProtocolWords protocols{
    .resolveModelPath = resolveModelPath,
    .copyInstanceVariables = ZDREffectProfileCopyInstanceVariables,
};

constinit HBClass kZDRFXCLProfileContextClass{
    .name = "ZDRFXCLProfile",
    .base = &kZDREffectProfileContextClass,
    .create = HBCreateInstance<ZDRFXCLProfile>,
    .protocols = &protocols,
};

HBRef<ZDRFXCLProfile> ZDRFXCLProfileCreate()
{
    return HBCreate<ZDRFXCLProfile>();
}

ZDRFXParameter* ZDRFXCLProfileGetParameterWithID(
    const ZDRFXCLProfile* profile, const HBObject* identifier)
{
    return ZDREffectProfileGetParameterWithID(profile, identifier);
}

void ZDRFXCLProfileSetParameterWithID(
    ZDRFXCLProfile* profile, HBObject* identifier, ZDRFXParameter* parameter)
{
    ZDREffectProfileSetParameterWithID(profile, identifier, parameter);
}

ZDRFXTechnique* ZDRFXCLProfileGetTechniqueWithID(
    const ZDRFXCLProfile* profile, const HBObject* identifier)
{
    return ZDREffectProfileGetTechniqueWithID(profile, identifier);
}

void ZDRFXCLProfileSetTechniqueWithID(
    ZDRFXCLProfile* profile, HBObject* identifier, ZDRFXTechnique* technique)
{
    ZDREffectProfileSetTechniqueWithID(profile, identifier, technique);
}

HBObject* ZDRFXCLProfileGetMainTechniqueID(const ZDRFXCLProfile* profile)
{
    return ZDREffectProfileGetMainTechniqueID(profile);
}

int64_t ZDRFXCLProfileOverridingSourceCount(const ZDRFXCLProfile* profile)
{
    return profile->overridingSources->count();
}

ZDRMeshSource* ZDRFXCLProfileGetOverridingSourceForSemantic(
    const ZDRFXCLProfile* profile, const HBString* semantic)
{
    return profile->overridingSources->get<ZDRMeshSource>(semantic);
}

void ZDRFXCLProfileSetOverridingSourceForSemantic(
    ZDRFXCLProfile* profile, HBString* semantic, ZDRMeshSource* source)
{
    profile->overridingSources->set(semantic, source);
}

void ZDRFXCLProfileApplyForOverridingSources(
    const ZDRFXCLProfile* profile, const std::function<void(HBString*, ZDRMeshSource*)>& function)
{
    // Walks the profile's own table, not a copy, so a function that sets overriding sources
    // changes what is being walked. The casts are unchecked and rely on the setter above, which
    // takes only a string as key and a mesh source as value.
    for (auto [semantic, source] : *profile->overridingSources)
        function(static_cast<HBString*>(semantic), static_cast<ZDRMeshSource*>(source));
}
