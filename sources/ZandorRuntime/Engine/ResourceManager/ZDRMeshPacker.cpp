/*
 * Carves buffer objects for mesh data out of large GL buffers. A request for a vertex source or an
 * index element goes through allocate, which finds or makes a heap and takes a block from it, and
 * ends with an upload into that range. Vertices and indices have separate heap groups, because
 * their heaps are made for different GL targets. Finalizing deletes the heaps, so no buffer handed
 * out may be drawn with after the packer has gone.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRMeshPacker.h"

#include "ZandorRuntime/Core/ZDRMeshElement.h"
#include "ZandorRuntime/Core/ZDRMeshSource.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"

static void deleteHeaps(const ZDRCustomAllocatorGroup* group)
{
    // No request of this kind has come, so there is no group.
    if (!group)
        return;
    for (const auto& allocator : group->allocators)
        ZDRRendererContextDeleteBufferObject(
            nullptr, static_cast<ZDRBufferObject*>(allocator->heap.get()));
}

static void finalize(HBObject* object)
{
    auto packer = static_cast<ZDRMeshPacker*>(object);
    deleteHeaps(packer->vertexHeaps);
    deleteHeaps(packer->indexHeaps);
}

constinit HBClass kZDRMeshPackerContextClass{.name = "ZDRMeshPacker", .finalize = finalize};

HBRef<ZDRMeshPacker> ZDRMeshPackerCreate(uint64_t vertexHeapSize, uint64_t indexHeapSize)
{
    auto packer = HBCreate<ZDRMeshPacker>();
    packer->vertexHeapSize = vertexHeapSize;
    packer->indexHeapSize = indexHeapSize;
    return packer;
}

static HBRef<HBObject> createVertexHeap(void* context, uint64_t size)
{
    return ZDRRendererContextAllocateBufferObject(
        static_cast<ZDRRendererContext*>(context), kZDRBufferObjectTargetVertices, uint32_t(size));
}

static HBRef<HBObject> createIndexHeap(void* context, uint64_t size)
{
    return ZDRRendererContextAllocateBufferObject(
        static_cast<ZDRRendererContext*>(context), kZDRBufferObjectTargetIndices, uint32_t(size));
}

// The group knows the renderer context only for as long as the request runs.
static HBRef<ZDRBufferObject> allocate(HBRef<ZDRCustomAllocatorGroup>& group, uint64_t heapSize,
    ZDRHeapCreateCallback createHeap, ZDRRendererContext* context, const HBData* data)
{
    if (!data || !data->length())
        return nullptr;
    if (!group)
        group = ZDRCustomAllocatorGroupCreate(heapSize, createHeap, context);
    // Set for each request, since a later one may come with another context than the one that made
    // the group.
    group->userData = context;
    auto size = uint64_t(data->length());
    // A size of 10 gives 13 / 4 * 4 = 12, and 12 stays 12.
    uint64_t aligned = (size + 3) / 4 * 4; // so that the next range can hold any type
    ZDRCustomAllocator* allocator = ZDRCustomAllocatorGroupAllocatorForSize(group, aligned);
    group->userData = nullptr;
    ZDRMemoryBlock* block = allocator ? ZDRCustomAllocatorAllocBlock(allocator, aligned) : nullptr;
    if (!block)
        return nullptr;
    auto heap = static_cast<ZDRBufferObject*>(allocator->heap.get());
    // The result bears the heap's GL name and target, with the unpadded size; its memory block
    // tells it from its neighbours.
    auto buffer = ZDRBufferObjectCreate(uint32_t(heap->name), heap->target, uint32_t(size));
    buffer->memoryBlock = block;
    buffer->origin = heap->origin;
    return buffer;
}

HBRef<ZDRBufferObject> ZDRMeshPackerAllocMeshSource(
    ZDRMeshPacker* packer, ZDRRendererContext* context, ZDRMeshSource* source)
{
    if (ZDRMeshSourceIsMutable(source))
        return nullptr;
    auto buffer = allocate(packer->vertexHeaps, packer->vertexHeapSize, createVertexHeap, context,
        ZDRMeshSourceGetData(source));
    // Null means that nothing was reserved, so there is nothing to upload into.
    if (buffer)
        ZDRRendererContextUploadMeshSourceToBufferObject(context, source, buffer);
    return buffer;
}

HBRef<ZDRBufferObject> ZDRMeshPackerAllocVertexIndexes(
    ZDRMeshPacker* packer, ZDRRendererContext* context, ZDRMeshElement* element)
{
    auto buffer = allocate(packer->indexHeaps, packer->indexHeapSize, createIndexHeap, context,
        ZDRMeshElementGetIndexes(element));
    if (buffer)
        ZDRRendererContextUploadMeshElementToBufferObject(context, element, buffer);
    return buffer;
}
