/*
 * Builds kernels as effect programs marked with the OpenCL profile, and gives access to their
 * source, entry point name and bindings. The bindings are looked up, replaced and visited in one
 * dictionary keyed by symbol.
 */
#include "ZandorRuntime/FX/ZDRFXCLKernel.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/FX/ZDRFXBinding.h"

static HBRef<HBString> copyDescription(const HBObject* kernel)
{
    return HBStringCreateWithFormat("<ZDRFXCLKernel %p>", static_cast<const void*>(kernel));
}

constinit HBClass kZDRFXCLKernelContextClass{
    .name = "ZDRFXCLKernel",
    .base = &kZDRFXProgramContextClass,
    .create = HBCreateInstance<ZDRFXCLKernel>,
    .copyDescription = copyDescription,
};

HBRef<ZDRFXCLKernel> ZDRFXCLKernelCreate()
{
    auto kernel = HBCreate<ZDRFXCLKernel>();
    // The profile is stored in the base part, so every kernel has to be made through here to carry
    // it.
    ZDRFXProgramSetProfile(kernel, kZDRFXProgramProfileOpenCL);
    return kernel;
}

HBRef<ZDRFXCLKernel> ZDRFXCLKernelCreateWithSource(HBString* source)
{
    // The entry point name stays null until it is set.
    auto kernel = ZDRFXCLKernelCreate();
    kernel->source = source;
    return kernel;
}

HBString* ZDRFXCLKernelGetSource(const ZDRFXCLKernel* kernel)
{
    return kernel->source;
}

HBString* ZDRFXCLKernelGetEntryPointFunctionName(const ZDRFXCLKernel* kernel)
{
    return kernel->entryPointFunctionName;
}

void ZDRFXCLKernelSetEntryPointFunctionName(ZDRFXCLKernel* kernel, HBString* name)
{
    kernel->entryPointFunctionName = name;
}

ZDRFXBinding* ZDRFXCLKernelGetBindingForSymbol(const ZDRFXCLKernel* kernel, const HBString* symbol)
{
    return kernel->bindings->get<ZDRFXBinding>(symbol);
}

void ZDRFXCLKernelSetBindingForSymbol(
    ZDRFXCLKernel* kernel, HBString* symbol, ZDRFXBinding* binding)
{
    kernel->bindings->set(symbol, binding);
}

void ZDRFXCLKernelApplyFunctionForBindings(
    const ZDRFXCLKernel* kernel, ZDRFXCLKernelBindingFunction function, void* context)
{
    // The walk runs over the live dictionary and not a copy, so the function shouldn't set
    // bindings on this kernel.
    for (auto [symbol, binding] : *kernel->bindings)
        function(static_cast<HBString*>(symbol), static_cast<ZDRFXBinding*>(binding), context);
}
