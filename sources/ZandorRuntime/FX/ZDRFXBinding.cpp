/*
 * Stores what a binding ties together and describes its object fields to the type system. The
 * setters are independent of each other and check nothing, so keeping symbol, index and parameter
 * reference consistent is up to the caller.
 */
#include "ZandorRuntime/FX/ZDRFXBinding.h"

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto binding = static_cast<ZDRFXBinding*>(object);
    // These entries point at the fields of this very binding. The symbol index isn't among them.
    return ZDRInstanceVariablesCreate({
        {"parameter"_hb, kZDRBaseTypePtr, &binding->parameter, kZDRTypeSemanticObjectSlot},
        {"symbol"_hb, kZDRBaseTypePtr, &binding->symbol, kZDRTypeSemanticObjectSlot},
        {"paramRef"_hb, kZDRBaseTypePtr, &binding->paramRef, kZDRTypeSemanticObjectSlot},
        {"value"_hb, kZDRBaseTypePtr, &binding->value, kZDRTypeSemanticObjectSlot},
    });
}

// The class below keeps the address of this table, so it needs static storage, which also lets
// constinit hold.
static constexpr ZDRProtocolWords protocols{.copyInstanceVariables = copyInstanceVariables};

constinit HBClass kZDRFXBindingContextClass{
    .name = "ZDRFXBinding",
    .create = HBCreateInstance<ZDRFXBinding>,
    .protocols = &protocols,
};

uint32_t ZDRFXBindingGetTypeID()
{
    return ZDRTypeRegister(kZDRFXBindingContextClass);
}

HBRef<ZDRFXBinding> ZDRFXBindingCreate()
{
    return HBCreate<ZDRFXBinding>();
}

HBString* ZDRFXBindingGetSymbol(const ZDRFXBinding* binding)
{
    return binding->symbol;
}

void ZDRFXBindingSetSymbol(ZDRFXBinding* binding, HBString* symbol)
{
    binding->symbol = symbol;
}

int64_t ZDRFXBindingGetSymbolIndex(const ZDRFXBinding* binding)
{
    return binding->symbolIndex;
}

// Leaves the symbol as it is; passing -1 goes back to finding the argument by symbol.
void ZDRFXBindingSetSymbolIndex(ZDRFXBinding* binding, int64_t index)
{
    binding->symbolIndex = index;
}

HBString* ZDRFXBindingGetParamRef(const ZDRFXBinding* binding)
{
    return binding->paramRef;
}

void ZDRFXBindingSetParamRef(ZDRFXBinding* binding, HBString* identifier)
{
    binding->paramRef = identifier;
}

HBObject* ZDRFXBindingGetValue(const ZDRFXBinding* binding)
{
    return binding->value;
}

void ZDRFXBindingSetValue(ZDRFXBinding* binding, HBObject* value)
{
    binding->value = value;
}
