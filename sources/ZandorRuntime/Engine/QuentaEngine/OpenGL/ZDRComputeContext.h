#pragma once

#include "Host/Base/HBArray.h"
#include "Host/GL/HGLContext.h"

struct ZDRFXCLKernel;
struct ZDRFXCLKernelObject;
struct ZDRRendererContext;
struct ZDRVRAMResource;
struct ZDRValue;

extern HBClass kZDRComputeContextClass;

// An OpenCL context and its queue, one for each group of GL contexts that share objects, so that
// one memory object serves a GL buffer in all of them.
struct ZDRComputeContext : HBObject {
    static constexpr HBClass& kClass = kZDRComputeContextClass;

    void* context = nullptr;
    void* queue = nullptr;
    void* device = nullptr;
    // Whether kernels work on GL's own buffers. Else acquiring copies them, and releasing copies
    // them back.
    bool sharesWithGL = false;
};

// Made on demand. Null, after a warning, when the machine has no device.
ZDRComputeContext* ZDRRendererContextGetComputeContext(ZDRRendererContext* context);
void* ZDRRendererContextGetCLContext(ZDRRendererContext* context);
void* ZDRRendererContextGetCLCommandQueue(ZDRRendererContext* context);

// Null, after an error log, for what can't be shared.
void* ZDRRendererContextGetCLMemForVRAMResource(
    ZDRRendererContext* context, ZDRVRAMResource* resource);
// Around the kernels that work on these buffers.
void ZDRRendererContextCLAcquireGLObjects(ZDRRendererContext* context, const HBArray* resources);
void ZDRRendererContextCLReleaseGLObjects(ZDRRendererContext* context, const HBArray* resources);

int64_t ZDRRendererContextGetKernelArgumentsCount(const ZDRFXCLKernelObject* kernel);
int64_t ZDRRendererContextGetKernelArgumentIndex( // -1 when there is none of that name
    const ZDRFXCLKernelObject* kernel, const HBString* name);
// A float in a ZDRValue, or a GL buffer. Anything else does nothing and answers false.
bool ZDRRendererContextSetKernelObjectValueAtIndex(
    ZDRRendererContext* context, ZDRFXCLKernelObject* kernel, uint32_t index, HBObject* value);
bool ZDRRendererContextSetKernelObjectValueByName(ZDRRendererContext* context,
    ZDRFXCLKernelObject* kernel, const HBString* name, HBObject* value);
void ZDRRendererContextExecuteCLKernel(
    ZDRRendererContext* context, ZDRFXCLKernelObject* kernel, uint64_t count);

// On any thread. Null does nothing.
void ZDRComputeReleaseMemory(void* memory);
void ZDRComputeReleaseKernel(void* kernel);

// Null, after the compiler's words in the log, when it can't be built.
HBRef<ZDRFXCLKernelObject> ZDRRendererContextCreateKernelObject(
    ZDRRendererContext* context, const ZDRFXCLKernel* kernel);
