/*
 * Implements a parameter of an effect profile as a plain record with a getter and a setter for
 * each field. Profiles find parameters by ID and read the value from here, and the list of
 * instance variables gives access to the fields by name.
 */
#include "ZandorRuntime/FX/ZDRFXParameter.h"

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto parameter = static_cast<ZDRFXParameter*>(object);
    // Entries point at the fields themselves, so the base type given must fit the width of the
    // field. The object semantic marks slots that hold counted objects. The options have no entry.
    return ZDRInstanceVariablesCreate({
        {"name"_hb, kZDRBaseTypePtr, &parameter->name, kZDRTypeSemanticObjectSlot},
        {"semantic"_hb, kZDRBaseTypePtr, &parameter->semantic, kZDRTypeSemanticObjectSlot},
        {"type"_hb, kZDRBaseTypeShort, &parameter->type},
        {"value"_hb, kZDRBaseTypePtr, &parameter->value, kZDRTypeSemanticObjectSlot},
    });
}

static constexpr ZDRProtocolWords protocols{.copyInstanceVariables = copyInstanceVariables};

constinit HBClass kZDRFXParameterContextClass{
    .name = "ZDRFXParameter",
    .create = HBCreateInstance<ZDRFXParameter>,
    .protocols = &protocols,
};

uint32_t ZDRFXParameterGetTypeID()
{
    return ZDRTypeRegister(kZDRFXParameterContextClass);
}

HBRef<ZDRFXParameter> ZDRFXParameterCreate()
{
    // A new parameter has the type kZDRBaseTypeNone and null for everything else, so getters may
    // return null until the setters have run.
    return HBCreate<ZDRFXParameter>();
}

HBString* ZDRFXParameterGetSemantic(const ZDRFXParameter* parameter)
{
    return parameter->semantic;
}

void ZDRFXParameterSetSemantic(ZDRFXParameter* parameter, HBString* semantic)
{
    parameter->semantic = semantic;
}

ZDRBaseType ZDRFXParameterGetType(const ZDRFXParameter* parameter)
{
    return parameter->type;
}

void ZDRFXParameterSetType(ZDRFXParameter* parameter, ZDRBaseType type)
{
    // Changes only the type. Nothing compares it with the value, so whoever sets one has to keep
    // the other in step.
    parameter->type = type;
}

HBString* ZDRFXParameterGetName(const ZDRFXParameter* parameter)
{
    return parameter->name;
}

void ZDRFXParameterSetName(ZDRFXParameter* parameter, HBString* name)
{
    parameter->name = name;
}

HBDictionary* ZDRFXParameterGetOptions(const ZDRFXParameter* parameter)
{
    return parameter->options;
}

void ZDRFXParameterSetOptions(ZDRFXParameter* parameter, HBDictionary* options)
{
    parameter->options = options;
}

HBObject* ZDRFXParameterGetValue(const ZDRFXParameter* parameter)
{
    return parameter->value;
}

void ZDRFXParameterSetValue(ZDRFXParameter* parameter, HBObject* value)
{
    // Any object is accepted here, and the kind matters only to readers: the OpenCL profile, for
    // example, can animate a ZDRValue and logs other values.
    parameter->value = value;
}
