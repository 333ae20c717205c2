/*
 * Turns a path of words into the owner, address and base type of a value that an entity holds. A
 * custom value is tried first; failing that, a path of several words goes to a sampler's slot, and
 * a single word to a uniform, whose value may be made on the way.
 */
#include "ZandorRuntime/Core/ZDREntityModelPath.h"

#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

static ZDRValue* customValue(const ZDREntity* entity, ZDRModelPath path)
{
    if (path.word() != "customProperty")
        return nullptr;
    ZDRModelPath key = path.next();
    return key.isAtEnd()
        ? nullptr
        : HBCast<ZDRValue>(ZDREntityGetValueForKey(entity, HBStringCreate(key.word()).get()));
}

static ZDRValue* uniformValue(ZDREntity* entity, std::string_view word)
{
    if (!ZDREntityIsTypeSupportingShaderModifiers(entity) || !ZDREntityGetShaderModifiers(entity))
        return nullptr;
    auto name = HBStringCreate(word);
    // An undeclared name stops here, so that a value left over in the dictionary isn't found once
    // no modifier declares it.
    if (ZDREntityGetShaderModifierUniformType(entity, name) == kZDRBaseTypeNone)
        return nullptr;
    return ZDREntityGetShaderModifierUniformValue(entity, name, true);
}

// Of all uniforms only samplers have words of their own. Others may be called like something that
// has some, such as "emission".
static bool resolveSamplerPath(ZDREntity* entity, ZDRModelPath path, ZDRModelInfo* result)
{
    // Creates nothing, unlike the look-up of a single word, so a path that leads nowhere leaves
    // the entity as it was.
    ZDREffectSlot* slot = ZDREntityGetShaderModifierUniforms(entity)
        ? ZDREntityGetCustomSlot(entity, HBStringCreate(path.word()).get(), false)
        : nullptr;
    return slot && ZDRResolveModelPath(slot, path.next(), result);
}

bool ZDRResolveEntityPath(ZDREntity* entity, ZDRModelPath path, ZDRModelInfo* result)
{
    if (path.isAtEnd())
        return false;
    ZDRValue* value = customValue(entity, path);
    if (!value && !path.next().isAtEnd())
        return resolveSamplerPath(entity, path, result);
    if (!value)
        value = uniformValue(entity, path.word());
    if (!value)
        return false;
    *result = {.owner = value, .address = ZDRValueGetBytes(value), .baseType = value->baseType};
    return true;
}
