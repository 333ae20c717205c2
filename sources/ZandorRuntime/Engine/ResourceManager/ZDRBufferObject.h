#pragma once

#include "ZandorRuntime/Engine/ResourceManager/ZDRVRAMResource.h"

struct ZDRMemoryBlock;

extern HBClass kZDRBufferObjectContextClass;

enum ZDRBufferObjectTarget : uint32_t {
    kZDRBufferObjectTargetVertices = 0, // GL_ARRAY_BUFFER
    kZDRBufferObjectTargetIndices = 1,  // GL_ELEMENT_ARRAY_BUFFER
};

// A GL buffer, or a range of one that several meshes share. Finalizing deletes nothing in GL: the
// renderer context does that when the resource manager lets the buffer go.
struct ZDRBufferObject : ZDRVRAMResource {
    static constexpr HBClass& kClass = kZDRBufferObjectContextClass;

    ZDRBufferObjectTarget target = kZDRBufferObjectTargetVertices;
    uint32_t size = 0;                     // bytes
    ZDRMemoryBlock* memoryBlock = nullptr; // the range of a shared buffer; null: a whole one

    // Of indices: the element that they were read for, as it was then, and what was found.
    HBRef<HBObject> indexes;
    uint32_t elementCount = 0;
    int32_t elementType = 0;
    int64_t indexCount = 0, primitiveCount = 0;
    uint32_t largestIndex = 0;
    bool wasRefused = false; // an error line has said that an index lies outside of the vertices
};

HBRef<ZDRBufferObject> ZDRBufferObjectCreate(
    uint32_t name, ZDRBufferObjectTarget target, uint32_t size);
uint32_t ZDRBufferObjectGetBufferID(const ZDRBufferObject* buffer);
ZDRBufferObjectTarget ZDRBufferObjectGetTarget(const ZDRBufferObject* buffer);
uint32_t ZDRBufferObjectGetSize(const ZDRBufferObject* buffer);
