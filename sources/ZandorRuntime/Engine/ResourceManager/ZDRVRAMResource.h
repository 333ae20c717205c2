#pragma once

#include "Host/GL/HGLContext.h"
#include "ZandorRuntime/Foundation/ZDRList.h"

struct ZDRRendererContext;

extern HBClass kZDRVRAMResourceContextClass;

// Where a GL object was made, so that any thread can let it go, also when the engine has gone on to
// another GL context.
struct ZDRGLOrigin {
    HBRef<HBObject> shareGroup;
    HBWeak<HGLContext> glContext;
    HBWeak<ZDRRendererContext> counter; // its figures of what is alive have gone up
};

// The head of everything that the engine keeps on the GPU: textures, buffers, programs, kernels.
// The links belong to the resource manager's list of what is resident.
struct ZDRVRAMResource : ZDRLinkable {
    static constexpr HBClass& kClass = kZDRVRAMResourceContextClass;

    HBObject* source = nullptr; // what it was made for; not retained
    uint64_t lockCount = 0;     // uses to come; the engine deletes only what has none
    uint64_t name = 0;          // of the GL object, or the kernel's id
    // Made outside and attached to its source: never deleted by the engine.
    bool isAttachment = false;
    void* computeMemory = nullptr;

    ZDRGLOrigin origin;
    // GL's word that the object is complete. Other contexts wait for it once. Null: they needn't.
    void* fence = nullptr;
    std::atomic<bool> isComplete = true;
};

uint64_t ZDRVRAMResourceGetID(const ZDRVRAMResource* resource);
void ZDRVRAMResourceSetID(ZDRVRAMResource* resource, uint64_t name);
bool ZDRVRAMResourceIsAttachment(const ZDRVRAMResource* resource);
HBObject* ZDRVRAMResourceGetSource(const ZDRVRAMResource* resource);

// The compute object that shares a GL buffer. Neither retained nor released here.
void* ZDRVRAMResourceGetCLMem(const ZDRVRAMResource* resource);
void ZDRVRAMResourceSetCLMem(ZDRVRAMResource* resource, void* memory);

uint64_t ZDRVRAMResourceLockCount(const ZDRVRAMResource* resource);
void ZDRVRAMResourceLock(ZDRVRAMResource* resource);
uint64_t ZDRVRAMResourceUnlock(ZDRVRAMResource* resource); // the new count
