/*
 * Decides whose shader modifiers apply when a node is drawn with a given geometry, and which
 * geometry holds the values of their uniforms. The drawn geometry's own list wins. Failing that,
 * the list of the node's geometry is taken, less the modifiers with an assignUniforms hook if the
 * node has a floor. An empty list counts as none.
 */
#include "ZandorRuntime/Engine/QuentaEngine/ZDRGeometryModifiers.h"

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/FX/ZDRShaderModifier.h"

static HBArray* modifiersOf(const ZDRGeometry* geometry)
{
    HBArray* modifiers = geometry ? ZDREntityGetShaderModifiers(geometry) : nullptr;
    return modifiers && modifiers->count() ? modifiers : nullptr;
}

// What the engine has added to a floor is for its own mesh alone.
static bool isEngines(const HBObject* object)
{
    auto modifier = HBCast<ZDRShaderModifier>(object);
    return modifier && modifier->hooks.assignUniforms;
}

static HBRef<HBArray> copyWithoutEngines(const HBArray* modifiers)
{
    std::vector<HBRef<HBObject>> others;
    for (HBObject* modifier : *modifiers) {
        if (!isEngines(modifier))
            others.push_back(modifier);
    }
    return others.empty() ? nullptr : HBArrayCreateWithVector(std::move(others));
}

ZDRGeometryModifiers ZDRGeometryGetModifiers(const ZDRNode* node, ZDRGeometry* drawn)
{
    ZDRGeometry* near = node ? node->geometry.get() : nullptr;
    HBArray* own = modifiersOf(drawn);
    if (own || !near || near == drawn)
        return {drawn, own};
    HBArray* modifiers = modifiersOf(near);
    // With no drawn geometry the node's own mesh is drawn, so nothing is left out.
    if (drawn && modifiers && node->flags & kZDRNodeHasFloor)
        return {near, copyWithoutEngines(modifiers)};
    return {near, modifiers};
}
