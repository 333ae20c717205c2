/*
 * Sends the values of a shader modifier's uniforms to the bound program, and releases them
 * afterwards. Plain values go straight to their location, while effect slots take a texture unit
 * each. The flags in the program's initialValues carry state from one element to the next: binding
 * marks a value as replaced and in use, unbinding clears only the use, and a later bind without a
 * value puts the initial one back.
 */
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"
#include "ZandorRuntime/FX/ZDRShaderModifier.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

using Uniform = ZDRShaderModifier::Uniform;

// Without a picture it reads black from a unit of its own. On that of another picture GL would draw
// nothing if one of them is a cube.
static void bindSlot(const ZDREngineContext* context, const Uniform& uniform, int32_t location,
    ZDREffectSlot* slot, int32_t unit)
{
    ZDRRendererContext* renderer = context->rendererContext;
    int32_t matrixLocation = ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(
        renderer->programObject, uniform.matrixName);
    if (!ZDRRendererContextBindEffectSlot(
            renderer, context->resourceManager, slot, location, unit, matrixLocation)) {
        ZDRRendererContextUnbindTextureUnit(renderer, uint32_t(unit));
        ZDRRendererContextSetIntUniformAtLocation(renderer, location, unit);
    }
}

// False when there is nothing to send.
static bool bindValue(const ZDREngineContext* context, const Uniform& uniform, int32_t location,
    const ZDRValue* value, int32_t firstUnit, int32_t* unitCount)
{
    if (!value)
        return false;
    if (value->semantic != kZDRTypeSemanticObject) {
        ZDRRendererContextSetValueUniformAtLocation(context->rendererContext, location, value);
        return true;
    }
    // An object that isn't an effect slot counts as no value and takes no unit.
    auto slot = HBCast<ZDREffectSlot>(*static_cast<HBObject**>(value->storage));
    if (!slot)
        return false;
    // The count moves on only for slots, so units are handed out without gaps: with firstUnit 4,
    // two slots get 4 and 5.
    bindSlot(context, uniform, location, slot, firstUnit + (*unitCount)++);
    return true;
}

// The program still holds what the element before it brought. Material and geometry may declare the
// same uniform: the one that has a value for it counts.
static void bindUniform(const ZDREngineContext* context, const Uniform& uniform,
    const HBDictionary* values, int32_t firstUnit, int32_t* unitCount)
{
    ZDRFXGLSLProgramObject* program = context->rendererContext->programObject;
    int32_t location = ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(program, uniform.name);
    if (location == -1)
        return;
    auto value = values ? values->get<ZDRValue>(uniform.name) : nullptr;
    bool isBound = bindValue(context, uniform, location, value, firstUnit, unitCount);
    auto initial = program->initialValues.find(location);
    if (!initial)
        return;
    if (isBound) {
        initial->isReplaced = initial->isInUse = true;
    } else if (initial->isReplaced && !initial->isInUse) {
        // Reached when an earlier element left its value here and nothing bound for this one has
        // replaced it. isInUse holds the reset back when, say, the geometry has just sent a value
        // and the material has none.
        ZDRRendererContextResetUniformAtLocation(context->rendererContext, location);
        initial->isReplaced = false;
    }
}

int32_t ZDRShaderModifierBindUniforms(ZDRShaderModifier* modifier, ZDREngineContext* context,
    const HBDictionary* values, HBObject* owner, int32_t firstTextureUnit)
{
    int32_t unitCount = 0;
    // bindUniform uses the context's program object unchecked, so nothing is sent without one. The
    // hook below runs either way.
    if (ZDRRendererContextBindedProgramObject(context->rendererContext)) {
        for (const Uniform& uniform : modifier->uniformNames)
            bindUniform(context, uniform, values, firstTextureUnit, &unitCount);
    }
    if (modifier->hooks.bindUniforms)
        modifier->hooks.bindUniforms(modifier, context, owner);
    // The units taken from firstTextureUnit on. Any that the hook binds aren't included.
    return unitCount;
}

void ZDRShaderModifierUnbindUniforms(
    ZDRShaderModifier* modifier, ZDREngineContext* context, const HBDictionary*, HBObject* owner)
{
    if (auto program = ZDRRendererContextBindedProgramObject(context->rendererContext)) {
        for (const Uniform& uniform : modifier->uniformNames) {
            int32_t location =
                ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(program, uniform.name);
            // isReplaced stays set, as the program still holds the value; the next bind needs it
            // to know that a reset is due.
            if (auto initial = program->initialValues.find(location))
                initial->isInUse = false;
        }
    }
    if (modifier->hooks.unbindUniforms)
        modifier->hooks.unbindUniforms(modifier, context, owner);
}
