#pragma once

#include "ZandorRuntime/FX/ZDREffectProfile.h"

#include <functional>

struct HBString;
struct ZDREngineContext;
struct ZDRMeshSource;
struct ZDRRendererElement;

extern HBClass kZDRFXCLProfileContextClass;

// An effect that runs OpenCL kernels on the vertices of a mesh. What a kernel computes can stand in
// for a source of the mesh.
struct ZDRFXCLProfile : ZDREffectProfile {
    static constexpr HBClass& kClass = kZDRFXCLProfileContextClass;

    // By the semantic's public name.
    HBRef<HBMutableDictionary> overridingSources = HBMutableDictionaryCreate();

protected:
    ZDRFXCLProfile() { kind = kZDREffectProfileOpenCL; }
};

HBRef<ZDRFXCLProfile> ZDRFXCLProfileCreate();

ZDRFXParameter* ZDRFXCLProfileGetParameterWithID(
    const ZDRFXCLProfile* profile, const HBObject* identifier);
void ZDRFXCLProfileSetParameterWithID(
    ZDRFXCLProfile* profile, HBObject* identifier, ZDRFXParameter* parameter);
ZDRFXTechnique* ZDRFXCLProfileGetTechniqueWithID(
    const ZDRFXCLProfile* profile, const HBObject* identifier);
void ZDRFXCLProfileSetTechniqueWithID(
    ZDRFXCLProfile* profile, HBObject* identifier, ZDRFXTechnique* technique);
HBObject* ZDRFXCLProfileGetMainTechniqueID(const ZDRFXCLProfile* profile);

int64_t ZDRFXCLProfileOverridingSourceCount(const ZDRFXCLProfile* profile);
ZDRMeshSource* ZDRFXCLProfileGetOverridingSourceForSemantic(
    const ZDRFXCLProfile* profile, const HBString* semantic);
void ZDRFXCLProfileSetOverridingSourceForSemantic( // null removes it
    ZDRFXCLProfile* profile, HBString* semantic, ZDRMeshSource* source);
void ZDRFXCLProfileApplyForOverridingSources(const ZDRFXCLProfile* profile,
    const std::function<void(HBString* semantic, ZDRMeshSource* source)>& function);

// For applications: runs the kernel once over the vertices of the element's mesh. Its arguments are
// the profile's parameters. GL's buffers change, the mesh itself doesn't. Needs the lock of the GL
// context. Without a device for OpenCL nothing happens.
void ZDRFXCLProfileEvaluateRendererElement(
    const ZDRRendererElement* element, ZDREngineContext* context, const ZDRFXCLProfile* profile);
