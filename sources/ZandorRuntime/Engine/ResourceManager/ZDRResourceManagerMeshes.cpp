/*
 * Finds or makes the GL buffers of mesh sources and mesh elements, with a table for each, and lets
 * them go again. A request looks in the table under the residency mutex, makes a missing buffer
 * without that mutex, first in the mesh packer and else on its own, and then stores it. When two
 * threads make the same one, the later is deleted and both use the first. Buffers handed in by a
 * caller are marked as attachments and are not replaced for their size or indices.
 */
#include "ZandorRuntime/Core/ZDRMeshElement.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextInternal.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManagerInternal.h"

static constexpr uint64_t kHeapSize = 4 << 20;

// Needs the packer mutex: the packer is made on the first call that wants one, and two threads
// could otherwise make two.
static HBRef<ZDRMeshPacker> packerIfWanted(ZDRResourceManager* manager)
{
    if (!manager->packsMeshes)
        return nullptr;
    if (!manager->meshPacker)
        manager->meshPacker = ZDRMeshPackerCreate(kHeapSize, kHeapSize);
    return manager->meshPacker;
}

// Hands out a reference of its own, so the buffer outlives the lock even if another thread takes
// it out of the table meanwhile.
template <class Table, class Key>
static HBRef<ZDRBufferObject> find(ZDRResourceManager* manager, const Table& table, const Key* key)
{
    std::lock_guard lock(manager->residencyMutex);
    const auto* buffer = table.find(key);
    return buffer ? *buffer : nullptr;
}

// The first one to come stays.
template <class Table, class Key>
static HBRef<ZDRBufferObject> store(
    ZDRResourceManager* manager, Table& table, Key* key, const HBRef<ZDRBufferObject>& made)
{
    HBRef<ZDRBufferObject> other;
    {
        std::lock_guard lock(manager->residencyMutex);
        if (const auto* present = table.find(key)) {
            other = *present;
        } else {
            made->source = key;
            table.set(key, made);
        }
    }
    if (!other)
        return made;
    // Deleted outside the lock. This buffer never entered the table, so no other thread can have
    // found it there.
    ZDRRendererContextDeleteBufferObject(nullptr, made);
    return other;
}

// Only empties the place in the table. The caller has to delete the buffer, after the lock is
// gone.
template <class Table, class Key>
static HBRef<ZDRBufferObject> take(ZDRResourceManager* manager, Table& table, const Key* key)
{
    HBRef<ZDRBufferObject> taken;
    std::lock_guard lock(manager->residencyMutex);
    if (const auto* buffer = table.find(key)) {
        taken = *buffer;
        table.remove(key);
    }
    return taken;
}

template <class Table, class Key>
static void remove(ZDRResourceManager* manager, Table& table, const Key* key)
{
    auto taken = take(manager, table, key);
    if (!taken)
        return;
    ZDRRendererContextDeleteBufferObject(nullptr, taken);
    // Comes after the table has lost the buffer, so that a vertex array made anew can't find the
    // old one there.
    ZDRResourceManagerDropVertexArrays(manager);
}

template <class Table, class Key>
static void attach(ZDRResourceManager* manager, Table& table, Key* key, ZDRBufferObject* buffer)
{
    auto present = find(manager, table, key);
    // The same GL name handed in again changes nothing. Without this test the buffer still in use
    // would be handed over for deletion below.
    if (present && present->name == buffer->name)
        return;
    remove(manager, table, key);
    // Marked before it is stored, so that no thread finds it in the table and judges it by its
    // size.
    buffer->isAttachment = true;
    store(manager, table, key, HBRef<ZDRBufferObject>(buffer));
}

// Sources

static HBRef<ZDRBufferObject> makeSourceBuffer(ZDRResourceManager* manager, ZDRMeshSource* source,
    ZDRRendererContext* context, int64_t vertexCount)
{
    // The packer isn't told the count, so it is asked only if the source has that many vertices.
    // With 100 in the source and 120 wanted, the buffer is made on its own for 120.
    if (ZDRVertexReader(source).count() >= vertexCount) {
        std::lock_guard lock(manager->packerMutex);
        auto packer = packerIfWanted(manager);
        auto made = packer ? ZDRMeshPackerAllocMeshSource(packer, context, source) : nullptr;
        if (made)
            return made;
    }
    return ZDRRendererContextCreateBufferObjectForMeshSource(context, source, vertexCount);
}

HBRef<ZDRBufferObject> ZDRResourceManagerMakeMeshSourceResident(ZDRResourceManager* manager,
    ZDRMeshSource* source, ZDRRendererContext* context, int64_t vertexCount)
{
    // Say a buffer of 1200 bytes was made for 100 vertices, and 150 now need 1800. A source that
    // can't change gets a new buffer, while a mutable one keeps what it has.
    int64_t length = ZDRMeshSourceLengthForVertices(source, vertexCount);
    auto holdsAll = [length](const ZDRBufferObject* buffer) {
        return buffer->isAttachment || buffer->size >= length;
    };
    auto buffer = find(manager, manager->meshSources, source);
    if (!buffer) {
        // A source whose data belongs to another source uses the owner's buffer if that is long
        // enough. It then gets no entry of its own, so ZDRResourceManagerIsMeshSourceResident says
        // false for it.
        auto owner = HBCast<ZDRMeshSource>(source->dataOwner);
        auto shared =
            owner ? ZDRResourceManagerMakeMeshSourceResident(manager, owner, context) : nullptr;
        if (shared && holdsAll(shared))
            return shared;
    } else if (!holdsAll(buffer) && !ZDRMeshSourceIsMutable(source)) {
        // Another mesh with fewer vertices has asked for it.
        ZDRResourceManagerRemoveResidentMeshSource(manager, source, context);
        buffer = nullptr;
    }
    if (!buffer) {
        auto made = makeSourceBuffer(manager, source, context, vertexCount);
        if (!made)
            return nullptr;
        buffer = store(manager, manager->meshSources, source, made);
    }
    ZDRRendererContextWaitForResource(context, buffer);
    return buffer;
}

bool ZDRResourceManagerIsMeshSourceResident(
    ZDRResourceManager* manager, const ZDRMeshSource* source)
{
    return find(manager, manager->meshSources, source) != nullptr;
}

void ZDRResourceManagerRemoveResidentMeshSource(
    ZDRResourceManager* manager, const ZDRMeshSource* source, ZDRRendererContext*)
{
    remove(manager, manager->meshSources, source);
}

void ZDRResourceManagerMakeMeshSourceResident(ZDRResourceManager* manager, ZDRMeshSource* source,
    ZDRBufferObject* buffer, ZDRRendererContext*)
{
    attach(manager, manager->meshSources, source, buffer);
}

// Elements

HBRef<ZDRBufferObject> ZDRResourceManagerMakeMeshElementResident(
    ZDRResourceManager* manager, ZDRMeshElement* element, ZDRRendererContext* context)
{
    auto buffer = find(manager, manager->meshElements, element);
    // Compares the index objects, not what is in them: an element given another object gets a new
    // buffer, but a change within the same object goes unnoticed here.
    if (buffer && !buffer->isAttachment && buffer->indexes.get() != element->indexes.get()) {
        ZDRResourceManagerRemoveResidentMeshElement(manager, element, context);
        buffer = nullptr;
    }
    if (!buffer) {
        HBRef<ZDRBufferObject> made;
        {
            // One lock covers both making the packer and allocating from it. It ends before the
            // element gets a buffer of its own.
            std::lock_guard lock(manager->packerMutex);
            if (auto packer = packerIfWanted(manager))
                made = ZDRMeshPackerAllocVertexIndexes(packer, context, element);
        }
        if (!made)
            made = ZDRRendererContextCreateBufferObjectForMeshElement(context, element);
        if (!made)
            return nullptr;
        buffer = store(manager, manager->meshElements, element, made);
    }
    ZDRRendererContextWaitForResource(context, buffer);
    return buffer;
}

bool ZDRResourceManagerIsMeshElementResident(
    ZDRResourceManager* manager, const ZDRMeshElement* element)
{
    return find(manager, manager->meshElements, element) != nullptr;
}

void ZDRResourceManagerRemoveResidentMeshElement(
    ZDRResourceManager* manager, const ZDRMeshElement* element, ZDRRendererContext*)
{
    // No vertex array names a buffer of indices.
    if (auto taken = take(manager, manager->meshElements, element))
        ZDRRendererContextDeleteBufferObject(nullptr, taken);
}

void ZDRResourceManagerMakeMeshElementResident(ZDRResourceManager* manager, ZDRMeshElement* element,
    ZDRBufferObject* buffer, ZDRRendererContext*)
{
    attach(manager, manager->meshElements, element, buffer);
}
