#pragma once

#include "ZandorRuntime/Engine/ResourceManager/ZDRVRAMResource.h"

extern HBClass kZDRFXCLKernelObjectContextClass;

// A compiled OpenCL kernel: its name is the kernel's address. The renderer context releases it.
struct ZDRFXCLKernelObject : ZDRVRAMResource {
    static constexpr HBClass& kClass = kZDRFXCLKernelObjectContextClass;
};

uint32_t ZDRFXCLKernelObjectGetTypeID();
HBRef<ZDRFXCLKernelObject> ZDRFXCLKernelObjectCreateWithKernelID(void* kernel);
void* ZDRFXCLKernelObjectGetKernelID(const ZDRFXCLKernelObject* object);
