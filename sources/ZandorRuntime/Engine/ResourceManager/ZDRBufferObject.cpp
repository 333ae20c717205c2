/*
 * Records the name, target and byte size of a GL buffer in a reference-counted object and reads
 * them back. No GL calls are made here, so the caller brings a name that it has already obtained.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRBufferObject.h"

#include "Host/Base/HBFormat.h"

static HBRef<HBString> copyDescription(const HBObject* object)
{
    auto buffer = static_cast<const ZDRBufferObject*>(object);
    return HBStringCreateWithFormat(
        "<ZDRBufferObject vbo:%ld  addr:0x%x lockCount:%d target:%d retainCount:%d>", buffer->name,
        uint32_t(reinterpret_cast<uintptr_t>(buffer)), buffer->lockCount, buffer->target,
        buffer->retainCount());
}

constinit HBClass kZDRBufferObjectContextClass{
    .name = "ZDRBufferObject",
    .base = &kZDRVRAMResourceContextClass,
    .create = HBCreateInstance<ZDRBufferObject>,
    .copyDescription = copyDescription,
};

HBRef<ZDRBufferObject> ZDRBufferObjectCreate(
    uint32_t name, ZDRBufferObjectTarget target, uint32_t size)
{
    // memoryBlock keeps its null default, so the object stands for a whole buffer until a range is
    // set on it.
    auto buffer = HBCreate<ZDRBufferObject>();
    buffer->name = name;
    buffer->target = target;
    buffer->size = size;
    return buffer;
}

uint32_t ZDRBufferObjectGetBufferID(const ZDRBufferObject* buffer)
{
    // The field is wider than a GL name; a name given to ZDRBufferObjectCreate has 32 bits and
    // survives the cast.
    return uint32_t(buffer->name);
}

ZDRBufferObjectTarget ZDRBufferObjectGetTarget(const ZDRBufferObject* buffer)
{
    return buffer->target;
}

uint32_t ZDRBufferObjectGetSize(const ZDRBufferObject* buffer)
{
    return buffer->size;
}
