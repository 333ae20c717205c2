/*
 * Stores the source text of one stage and the bindings of its names. A binding goes into a vector,
 * which gives it an index, and, if it has a symbol, also into a table for lookup by that symbol.
 * The two must be kept in step, so additions go through ZDRFXShaderAppendBinding.
 */
#include "ZandorRuntime/FX/ZDRFXShader.h"

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto shader = static_cast<ZDRFXShader*>(object);
    return ZDRInstanceVariablesCreate({
        {"source"_hb, kZDRBaseTypePtr, &shader->source, kZDRTypeSemanticObjectSlot},
        {"compilerTarget"_hb, kZDRBaseTypePtr, &shader->compilerTarget, kZDRTypeSemanticObjectSlot},
        {"entryPointFunctionName"_hb, kZDRBaseTypePtr, &shader->entryPointFunctionName,
            kZDRTypeSemanticObjectSlot},
    });
}

static constexpr ZDRProtocolWords protocols{.copyInstanceVariables = copyInstanceVariables};

constinit HBClass kZDRFXShaderContextClass{
    .name = "ZDRFXShader",
    .create = HBCreateInstance<ZDRFXShader>,
    .protocols = &protocols,
};

uint32_t ZDRFXShaderGetTypeID()
{
    return ZDRTypeRegister(kZDRFXShaderContextClass);
}

HBRef<ZDRFXShader> ZDRFXShaderCreate(ZDRFXShaderStage stage)
{
    auto shader = HBCreate<ZDRFXShader>();
    shader->stage = stage;
    return shader;
}

ZDRFXShaderStage ZDRFXShaderGetStage(const ZDRFXShader* shader)
{
    return shader->stage;
}

HBString* ZDRFXShaderGetSource(const ZDRFXShader* shader)
{
    return shader->source;
}

void ZDRFXShaderSetSource(ZDRFXShader* shader, HBString* source)
{
    shader->source = source;
}

HBString* ZDRFXShaderGetEntryPointFunctionName(const ZDRFXShader* shader)
{
    return shader->entryPointFunctionName;
}

void ZDRFXShaderSetEntryPointFunctionName(ZDRFXShader* shader, HBString* name)
{
    shader->entryPointFunctionName = name;
}

void ZDRFXShaderAppendBinding(ZDRFXShader* shader, ZDRFXBinding* binding)
{
    shader->bindings.push_back(binding);
    // The table holds a plain pointer, and the reference in the vector keeps the binding alive. A
    // binding without a symbol can be reached by index only.
    if (binding->symbol)
        shader->bindingsBySymbol.set(binding->symbol, binding);
}

int64_t ZDRFXShaderGetBindingCount(const ZDRFXShader* shader)
{
    return int64_t(shader->bindings.size());
}

ZDRFXBinding* ZDRFXShaderGetBindingAtIndex(const ZDRFXShader* shader, int64_t index)
{
    // The cast turns a negative index into a huge one, so one comparison covers both ends: with 3
    // bindings, -1 and 3 both give null.
    return size_t(index) < shader->bindings.size() ? shader->bindings[index].get() : nullptr;
}

ZDRFXBinding* ZDRFXShaderGetBindingWithSymbol(const ZDRFXShader* shader, const HBString* symbol)
{
    return shader->bindingsBySymbol.get(symbol);
}
