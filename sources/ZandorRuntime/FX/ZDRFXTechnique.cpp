/*
 * Keeps the passes of an effect in the order in which they are appended, and that order is their
 * index. The parameters have no accessor here and are reached through the field or the instance
 * variable list.
 */
#include "ZandorRuntime/FX/ZDRFXTechnique.h"

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto technique = static_cast<ZDRFXTechnique*>(object);
    return ZDRInstanceVariablesCreate({
        {"passes"_hb, kZDRBaseTypePtr, &technique->passes, kZDRTypeSemanticObjectSlot},
        {"parameters"_hb, kZDRBaseTypePtr, &technique->parameters, kZDRTypeSemanticObjectSlot},
    });
}

static constexpr ZDRProtocolWords protocols{.copyInstanceVariables = copyInstanceVariables};

constinit HBClass kZDRFXTechniqueContextClass{
    .name = "ZDRFXTechnique",
    .create = HBCreateInstance<ZDRFXTechnique>,
    .protocols = &protocols,
};

uint32_t ZDRFXTechniqueGetTypeID()
{
    return ZDRTypeRegister(kZDRFXTechniqueContextClass);
}

HBRef<ZDRFXTechnique> ZDRFXTechniqueCreate()
{
    return HBCreate<ZDRFXTechnique>();
}

void ZDRFXTechniqueAppendPass(ZDRFXTechnique* technique, ZDRFXPass* pass)
{
    // The first pass appended gets index 0. Nothing here looks for a pass that is already in the
    // list.
    technique->passes->append(pass);
}

int64_t ZDRFXTechniqueGetPassCount(const ZDRFXTechnique* technique)
{
    return technique->passes->count();
}

ZDRFXPass* ZDRFXTechniqueGetPassAtIndex(const ZDRFXTechnique* technique, int64_t index)
{
    return technique->passes->at<ZDRFXPass>(index);
}
