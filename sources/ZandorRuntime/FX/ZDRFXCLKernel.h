/*
 * Declares a program type that carries OpenCL source, an entry point name and a table of bindings.
 * A kernel starts from one of the two create functions; its name and bindings are added
 * afterwards.
 */
#pragma once

#include "Host/Base/HBDictionary.h"
#include "ZandorRuntime/FX/ZDRFXProgram.h"

struct ZDRFXBinding;

extern HBClass kZDRFXCLKernelContextClass;

// An OpenCL kernel of an effect, and what its arguments are bound to.
struct ZDRFXCLKernel : ZDRFXProgram {
    static constexpr HBClass& kClass = kZDRFXCLKernelContextClass;

    // Only the create function that takes a source fills it; there is no setter.
    HBRef<HBString> source;
    HBRef<HBString> entryPointFunctionName;
    // Made together with the kernel, so the binding functions use it without a null test.
    HBRef<HBMutableDictionary> bindings = HBMutableDictionaryCreate(); // by symbol
};

HBRef<ZDRFXCLKernel> ZDRFXCLKernelCreate();
HBRef<ZDRFXCLKernel> ZDRFXCLKernelCreateWithSource(HBString* source);
HBString* ZDRFXCLKernelGetSource(const ZDRFXCLKernel* kernel);
HBString* ZDRFXCLKernelGetEntryPointFunctionName(const ZDRFXCLKernel* kernel);
void ZDRFXCLKernelSetEntryPointFunctionName(ZDRFXCLKernel* kernel, HBString* name);

ZDRFXBinding* ZDRFXCLKernelGetBindingForSymbol(const ZDRFXCLKernel* kernel, const HBString* symbol);
void ZDRFXCLKernelSetBindingForSymbol( // null removes it
    ZDRFXCLKernel* kernel, HBString* symbol, ZDRFXBinding* binding);
using ZDRFXCLKernelBindingFunction = void (*)(
    HBString* symbol, ZDRFXBinding* binding, void* context);
// The context is handed to each call unchanged.
void ZDRFXCLKernelApplyFunctionForBindings(
    const ZDRFXCLKernel* kernel, ZDRFXCLKernelBindingFunction function, void* context);
