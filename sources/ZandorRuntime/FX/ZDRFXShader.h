#pragma once

#include "ZandorRuntime/FX/ZDRFXBinding.h"

extern HBClass kZDRFXShaderContextClass;

enum ZDRFXShaderStage : uint32_t {
    kZDRFXShaderStageTessellation = 0,
    kZDRFXShaderStageVertex = 1,
    kZDRFXShaderStageGeometry = 2,
    kZDRFXShaderStageFragment = 3,
};
constexpr uint32_t kZDRFXShaderStageCount = 4;

// The text of one stage of a program, and what its names are bound to.
struct ZDRFXShader : HBObject {
    static constexpr HBClass& kClass = kZDRFXShaderContextClass;

    ZDRFXShaderStage stage = kZDRFXShaderStageVertex;
    HBRef<HBString> source;
    HBRef<HBString> compilerTarget; // from a document
    HBRef<HBString> entryPointFunctionName;
    std::vector<HBRef<ZDRFXBinding>> bindings;
    HBTable<HBRef<HBString>, ZDRFXBinding*, HBObjectsByValue> bindingsBySymbol;
};

uint32_t ZDRFXShaderGetTypeID();
HBRef<ZDRFXShader> ZDRFXShaderCreate(ZDRFXShaderStage stage);
ZDRFXShaderStage ZDRFXShaderGetStage(const ZDRFXShader* shader);
HBString* ZDRFXShaderGetSource(const ZDRFXShader* shader);
void ZDRFXShaderSetSource(ZDRFXShader* shader, HBString* source);
HBString* ZDRFXShaderGetEntryPointFunctionName(const ZDRFXShader* shader);
void ZDRFXShaderSetEntryPointFunctionName(ZDRFXShader* shader, HBString* name);

// The symbol counts as it is now. Of two with one symbol the later is found by it.
void ZDRFXShaderAppendBinding(ZDRFXShader* shader, ZDRFXBinding* binding);
int64_t ZDRFXShaderGetBindingCount(const ZDRFXShader* shader);
ZDRFXBinding* ZDRFXShaderGetBindingAtIndex(const ZDRFXShader* shader, int64_t index);
ZDRFXBinding* ZDRFXShaderGetBindingWithSymbol(const ZDRFXShader* shader, const HBString* symbol);
