#pragma once

#include "ZandorRuntime/Engine/ResourceManager/ZDRBufferObject.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRCustomAllocatorGroup.h"

struct ZDRMeshElement;
struct ZDRMeshSource;

extern HBClass kZDRMeshPackerContextClass;

// Puts the data of many meshes into a few large GL buffers. Their ranges are never given back; the
// buffers go with the packer.
struct ZDRMeshPacker : HBObject {
    static constexpr HBClass& kClass = kZDRMeshPackerContextClass;

    HBRef<ZDRCustomAllocatorGroup> vertexHeaps, indexHeaps; // made by the first request
    uint64_t vertexHeapSize = 0, indexHeapSize = 0;         // bytes of each buffer
};

HBRef<ZDRMeshPacker> ZDRMeshPackerCreate(uint64_t vertexHeapSize, uint64_t indexHeapSize);

// Null for what is larger than a heap, and for mutable sources, which get a buffer of their own.
HBRef<ZDRBufferObject> ZDRMeshPackerAllocMeshSource(
    ZDRMeshPacker* packer, ZDRRendererContext* context, ZDRMeshSource* source);
HBRef<ZDRBufferObject> ZDRMeshPackerAllocVertexIndexes(
    ZDRMeshPacker* packer, ZDRRendererContext* context, ZDRMeshElement* element);
