/*
 * Implements one pass of a technique, which pairs a program with an instruction for what to draw,
 * and lists both fields as instance variables.
 */
#include "ZandorRuntime/FX/ZDRFXPass.h"

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto pass = static_cast<ZDRFXPass*>(object);
    // The draw instruction is listed as an int because its enum is declared with 32 bits; both
    // have to change together.
    return ZDRInstanceVariablesCreate({
        {"program"_hb, kZDRBaseTypePtr, &pass->program, kZDRTypeSemanticObjectSlot},
        {"draw"_hb, kZDRBaseTypeInt, &pass->draw},
    });
}

static constexpr ZDRProtocolWords protocols{.copyInstanceVariables = copyInstanceVariables};

constinit HBClass kZDRFXPassContextClass{
    .name = "ZDRFXPass",
    .create = HBCreateInstance<ZDRFXPass>,
    .protocols = &protocols,
};

uint32_t ZDRFXPassGetTypeID()
{
    return ZDRTypeRegister(kZDRFXPassContextClass);
}

HBRef<ZDRFXPass> ZDRFXPassCreate()
{
    return HBCreate<ZDRFXPass>();
}

ZDRFXProgram* ZDRFXPassGetProgram(const ZDRFXPass* pass)
{
    return pass->program;
}

void ZDRFXPassSetProgram(ZDRFXPass* pass, ZDRFXProgram* program)
{
    // Null is possible, and the GLSL profile tests for it when it asks for opacity and when it
    // evaluates an element.
    pass->program = program;
}

ZDRFXDrawInstruction ZDRFXPassGetDrawInstruction(const ZDRFXPass* pass)
{
    return pass->draw;
}

void ZDRFXPassSetDrawInstruction(ZDRFXPass* pass, ZDRFXDrawInstruction instruction)
{
    pass->draw = instruction;
}
