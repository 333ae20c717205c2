/*
 * Wraps an OpenCL kernel pointer in a counted resource object: creation stores the address as the
 * integer name of the resource base, and the getter casts it back.
 */
#include "ZandorRuntime/FX/ZDRFXCLKernelObject.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

static HBRef<HBString> copyDescription(const HBObject* object)
{
    return HBStringCreateWithFormat("<ZDRFXCLKernelObject %p>", static_cast<const void*>(object));
}

constinit HBClass kZDRFXCLKernelObjectContextClass{
    .name = "ZDRFXCLKernelObject",
    .base = &kZDRVRAMResourceContextClass,
    .copyDescription = copyDescription,
};

uint32_t ZDRFXCLKernelObjectGetTypeID()
{
    return ZDRTypeRegister(kZDRFXCLKernelObjectContextClass);
}

HBRef<ZDRFXCLKernelObject> ZDRFXCLKernelObjectCreateWithKernelID(void* kernel)
{
    auto object = HBCreate<ZDRFXCLKernelObject>();
    // Only the address is noted, nothing is retained, so the kernel has to outlive its use through
    // this object.
    object->name = reinterpret_cast<uint64_t>(kernel);
    return object;
}

void* ZDRFXCLKernelObjectGetKernelID(const ZDRFXCLKernelObject* object)
{
    return reinterpret_cast<void*>(object->name);
}
