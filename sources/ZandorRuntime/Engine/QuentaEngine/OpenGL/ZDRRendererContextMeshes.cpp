/*
 * Puts vertices and indices of meshes into GL buffers, records how GL reads them in vertex arrays,
 * and draws elements. A mesh is bound first, which finds or makes its vertex array and notes the
 * count of its vertices; then an element is bound, whose largest index is checked against that
 * count and whose draw call is prepared in elementDraw; the render calls go by elementDraw alone.
 * What is bound is remembered in the context, so that binding it again costs nothing. Binding
 * needs the GL context to be locked, while the map of vertex arrays has its own mutex, because a
 * mesh can also be dropped outside of binding.
 */
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRMeshSourceInternal.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRComputeContext.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContextInternal.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cassert>
#include <epoxy/gl.h>

using Stats = ZDRRendererContextStats;

// Buffers. Those of indices are uploaded as vertices are: the binding for indices belongs to the
// vertex array that happens to be bound.

// Null when GL has no memory for it.
static HBRef<ZDRBufferObject> makeBuffer(ZDRRendererContext* context, ZDRBufferObjectTarget target,
    int64_t size, const void* bytes, GLenum usage)
{
    // The error flag is emptied before glBufferData and read after it, so a failure seen here
    // belongs to this allocation. The name is then given back and the figures stay as they were,
    // since they go up only once GL has taken the data.
    GLuint name = 0;
    glGenBuffers(1, &name);
    glBindBuffer(GL_ARRAY_BUFFER, name);
    while (glGetError()) { } // somebody else's
    glBufferData(GL_ARRAY_BUFFER, size, bytes, usage);
    context->stats.vboSwitches++;
    if (GLenum error = glGetError()) {
        ZDRLogErr("GL can't hold a buffer of %ld bytes: error 0x%x", size, error);
        glDeleteBuffers(1, &name);
        return nullptr;
    }
    bool isVertices = target == kZDRBufferObjectTargetVertices;
    ZDRRendererContextCountAlive(context, isVertices ? &Stats::vboCount : &Stats::iboCount, 1);
    ZDRRendererContextCountAlive(context, isVertices ? &Stats::vboMemory : &Stats::iboMemory, size);
    auto buffer = ZDRBufferObjectCreate(name, target, uint32_t(size));
    ZDRRendererContextDidMakeResource(context, buffer);
    return buffer;
}

HBRef<ZDRBufferObject> ZDRRendererContextAllocateBufferObject(
    ZDRRendererContext* context, ZDRBufferObjectTarget target, uint32_t size)
{
    // Null bytes reserve storage without filling it; the contents are undefined until something
    // writes them.
    return makeBuffer(context, target, size, nullptr, GL_STATIC_DRAW);
}

// The last vertex needs its value but not the rest of its stride. With a stride of 32, an offset
// of 12 and values of 12 bytes, 100 vertices take 32 * 99 + 12 + 12 = 3192 bytes, not 3200. No
// accessor or no vertices gives 0. An overflow gives INT64_MAX, so that the data counts as too
// short instead of seeming long enough.
int64_t ZDRMeshSourceLengthForVertices(const ZDRMeshSource* source, int64_t vertexCount)
{
    const ZDRSourceAccessor* accessor = ZDRMeshSourceGetAccessor(source);
    if (!accessor || vertexCount < 1)
        return 0;
    int64_t length = 0;
    if (__builtin_mul_overflow(accessor->stride, vertexCount - 1, &length)
        || __builtin_add_overflow(length, accessor->offset, &length)
        || __builtin_add_overflow(
            length, ZDRSourceAccessorGetPlatformValueLength(accessor), &length))
        return INT64_MAX;
    return length;
}

// GL reads a value for each vertex. What the source lacks is all ones in colours, else zero.
static HBRef<HBMutableData> copyFilledUp(const ZDRMeshSource* source, int64_t vertexCount)
{
    const HBData* data = ZDRMeshSourceGetData(source);
    const ZDRSourceAccessor* accessor = ZDRMeshSourceGetAccessor(source);
    auto copy = HBMutableDataCreate(ZDRMeshSourceLengthForVertices(source, vertexCount));
    // The wanted length can be huge, up to INT64_MAX, so a failed allocation is an expected result
    // that callers check for.
    if (!copy)
        return nullptr;
    std::copy_n(data->bytes(), std::min(data->length(), copy->length()), copy->mutableBytes());
    if (source->semantic != kZDRMeshSemanticColor)
        return copy;
    ZDRBaseType type = ZDRTypeOfComponents(source->semantic, accessor->baseType);
    // The stored number that means 1.0 for this type. Where it isn't 1, the attribute is set up as
    // normalized, so both places have to agree.
    double one = ZDRUnitOfComponents(source->semantic, type);
    int64_t valueLength = ZDRSourceAccessorGetPlatformValueLength(accessor);
    // A value of 4 bytes with 4 components gives 1 byte each. The maximum keeps a count of 0 from
    // dividing by zero.
    int64_t componentLength = valueLength / std::max<int64_t>(accessor->componentsCountPerValue, 1);
    // Starts behind the last vertex that the source really has. With an offset of 12, a stride of
    // 16 and components of 1 byte, component 2 of vertex 5 is written at 12 + 80 + 2 = 94. The
    // last value ends exactly where the copy does, because its length was computed from the same
    // accessor and count.
    for (int64_t i = ZDRVertexReader(source).count(); i < vertexCount; i++) {
        uint8_t* value = copy->mutableBytes() + accessor->offset + i * accessor->stride;
        for (int64_t c = 0; c < accessor->componentsCountPerValue; c++)
            ZDRStoreComponent(type, value + c * componentLength, one);
    }
    return copy;
}

HBRef<ZDRBufferObject> ZDRRendererContextCreateBufferObjectForMeshSource(
    ZDRRendererContext* context, ZDRMeshSource* source, int64_t vertexCount)
{
    HBRef<HBData> data = ZDRMeshSourceGetData(source);
    if (!data)
        return nullptr;
    // Data that is long enough is uploaded whole and without a copy, even when it holds more than
    // these vertices need.
    if (data->length() < ZDRMeshSourceLengthForVertices(source, vertexCount))
        data = copyFilledUp(source, vertexCount);
    if (!data)
        return nullptr;
    // The hint follows mutability because refillMutableSources gives the buffers of mutable
    // sources new contents again and again.
    return makeBuffer(context, kZDRBufferObjectTargetVertices, data->length(), data->bytes(),
        ZDRMeshSourceIsMutable(source) ? GL_DYNAMIC_DRAW : GL_STATIC_DRAW);
}

// Kept with the buffer, so that binding needn't look at the data.
static void noteIndexes(ZDRBufferObject* buffer, const ZDRMeshElement* element)
{
    // Reads through all indices, which is slow for large elements; hence the results are kept and
    // noteIndexesIfNeeded decides when they are stale. An element without indices leaves the
    // largest at 0.
    ZDRIndexReader reader(element, INT64_MAX);
    uint32_t largest = 0;
    for (int64_t i = 0; i < reader.indexCount(); i++)
        largest = std::max(largest, reader[i]);
    buffer->indexes = element->indexes;
    buffer->largestIndex = largest;
    buffer->indexCount = reader.indexCount();
    buffer->primitiveCount = reader.primitiveCount();
    buffer->elementCount = element->count;
    buffer->elementType = element->type;
}

// An element can draw more of its data than before.
static void noteIndexesIfNeeded(ZDRBufferObject* buffer, const ZDRMeshElement* element)
{
    // The data is compared by identity, not by its bytes, so the usual case costs three
    // comparisons.
    if (buffer->elementCount != element->count || buffer->elementType != element->type
        || buffer->indexes.get() != element->indexes.get())
        noteIndexes(buffer, element);
}

HBRef<ZDRBufferObject> ZDRRendererContextCreateBufferObjectForMeshElement(
    ZDRRendererContext* context, ZDRMeshElement* element)
{
    const HBData* data = ZDRMeshElementGetIndexes(element);
    if (!data)
        return nullptr;
    auto buffer = makeBuffer(
        context, kZDRBufferObjectTargetIndices, data->length(), data->bytes(), GL_STATIC_DRAW);
    if (buffer)
        noteIndexes(buffer, element);
    return buffer;
}

// For buffers that are a block of a larger one: the name is that of the whole, and memoryBlock
// must be set. The length is cut to the block so that neighbours aren't overwritten. With a block
// of 256 bytes at 4096, data of 300 bytes fills 4096 to 4351 and its last 44 bytes are left out.
static void uploadRange(
    ZDRRendererContext* context, const ZDRBufferObject* buffer, const HBData* data)
{
    glBindBuffer(GL_ARRAY_BUFFER, GLuint(buffer->name));
    glBufferSubData(GL_ARRAY_BUFFER, GLintptr(buffer->memoryBlock->offset),
        std::min(data->length(), int64_t(buffer->memoryBlock->size)), data->bytes());
    context->stats.vboSwitches++;
}

void ZDRRendererContextUploadMeshSourceToBufferObject(
    ZDRRendererContext* context, ZDRMeshSource* source, ZDRBufferObject* buffer)
{
    uploadRange(context, buffer, ZDRMeshSourceGetData(source));
    context->stats.vboUploaded += uint32_t(buffer->memoryBlock->size);
}

void ZDRRendererContextUploadMeshElementToBufferObject(
    ZDRRendererContext* context, ZDRMeshElement* element, ZDRBufferObject* buffer)
{
    uploadRange(context, buffer, ZDRMeshElementGetIndexes(element));
    context->stats.iboUploaded += uint32_t(buffer->memoryBlock->size);
    // Noted without asking whether it is needed, since the buffer has just received these indices.
    noteIndexes(buffer, element);
}

static void deleteName(uint32_t name)
{
    glDeleteBuffers(1, &name);
}

void ZDRRendererContextDeleteBufferObject(ZDRRendererContext*, ZDRBufferObject* buffer)
{
    // Locked resources and attachments stay untouched: neither their GL name nor the figures
    // change.
    if (ZDRVRAMResourceLockCount(buffer) || buffer->isAttachment)
        return;
    // The exchange clears the field before the release runs, so the buffer doesn't keep a pointer
    // to released memory and a second call has nothing left to release.
    ZDRComputeReleaseMemory(std::exchange(buffer->computeMemory, nullptr));
    // Deleting the name here would take away the storage of the other blocks as well, so this
    // buffer merely forgets it.
    if (buffer->memoryBlock) { // the heap has the name
        buffer->name = 0;
        return;
    }
    // Returning here also keeps the figures from going down twice for one buffer.
    if (!buffer->name) {
        ZDRLogWarn("Trying to delete an empty or already released VBO");
        return;
    }
    bool isVertices = buffer->target == kZDRBufferObjectTargetVertices;
    // Goes through the origin and not through the context that was passed, as the buffer may have
    // been made by another one. The size must be the one last counted, which is why
    // refillMutableSources keeps it up to date.
    ZDRGLOriginCountAlive(buffer->origin, isVertices ? &Stats::vboCount : &Stats::iboCount, -1);
    ZDRGLOriginCountAlive(
        buffer->origin, isVertices ? &Stats::vboMemory : &Stats::iboMemory, -int64_t(buffer->size));
    ZDRVRAMResourceDeleteInGL(buffer, deleteName);
}

// Vertex arrays

// The place of each semantic, in the order of the attributes' default names.
static int32_t placeOf(ZDRMeshSourceSemantic semantic, int64_t inputSet)
{
    switch (semantic) {
    case kZDRMeshSemanticVertex:
        return 0;
    case kZDRMeshSemanticNormal:
        return 1;
    case kZDRMeshSemanticTexTangent:
        return 2;
    case kZDRMeshSemanticColor:
        return 3;
    case kZDRMeshSemanticJoints:
        return 4;
    case kZDRMeshSemanticWeights:
        return 5;
    case kZDRMeshSemanticTexcoord:
        // Sets 0 to 7 take places 6 to 13. This case must stay the last of the places, since it is
        // the one that grows.
        return 6 + int32_t(inputSet);
    // ZDRRendererContextSetupResidentMeshSourceAtLocation skips negative places.
    default:
        return -1;
    }
}

// With the six places before them this makes 14 attributes, within the 16 that GL guarantees.
static constexpr int64_t kMostTexcoords = 8;

// Only texture coordinates can have several sources.
template <class Visit> static void forEachDrawnSource(const ZDRMesh* mesh, Visit&& visit)
{
    // Making a vertex array and refilling its buffers both walk through here, so they agree on
    // which sources count. Of ten sources of texture coordinates the first eight are visited, of
    // two sources of normals the first. A source without vertices is passed over and its attribute
    // stays disabled.
    for (int i = 0; i < kZDRMeshSemanticCount; i++) {
        auto semantic = ZDRMeshSourceSemantic(i);
        int64_t count = ZDRMeshGetSourcesCountForSemantic(mesh, semantic);
        count = std::min(count, semantic == kZDRMeshSemanticTexcoord ? kMostTexcoords : 1);
        for (int64_t set = 0; set < count; set++) {
            ZDRMeshSource* source = ZDRMeshGetSourceWithSemanticAtIndex(mesh, semantic, set);
            if (source && ZDRVertexReader(source).count())
                visit(source, placeOf(semantic, set));
        }
    }
}

// 0 for what GL can't read.
static GLenum componentTypeInGL(ZDRBaseType type)
{
    switch (type) {
    case kZDRBaseTypeFloat:
        return GL_FLOAT;
    case kZDRBaseTypeInt:
        return GL_INT;
    case kZDRBaseTypeChar:
        return GL_BYTE;
    // glVertexAttribPointer turns doubles into floats for the shader, so these cost memory but
    // need no conversion here.
    case kZDRBaseTypeDouble:
    case kZDRBaseTypeHGFloat:
        return GL_DOUBLE;
    case kZDRBaseTypeShort:
        return GL_SHORT;
    case kZDRBaseTypeHalf:
        return GL_HALF_FLOAT;
    case kZDRBaseTypeUChar:
        return GL_UNSIGNED_BYTE;
    case kZDRBaseTypeUShort:
        return GL_UNSIGNED_SHORT;
    default:
        return 0;
    }
}

void ZDRRendererContextSetupResidentMeshSourceAtLocation(ZDRRendererContext* context,
    const ZDRMeshSource* source, const ZDRBufferObject* buffer, int32_t place)
{
    if (place < 0)
        return;
    const ZDRSourceAccessor* accessor = ZDRMeshSourceGetAccessor(source);
    GLenum type = componentTypeInGL(ZDRTypeOfComponents(source->semantic, accessor->baseType));
    if (!type) {
        ZDRLogErr("ZDRRendererContextSetupResidentMeshSourceAtLocation:not handling type, using "
                  "float as default");
        return;
    }
    // GL counts from the start of the whole buffer. For a block at 4096 and an accessor offset of
    // 12, the pointer is 4108; a buffer of its own starts at 0.
    uint64_t offset = buffer->memoryBlock ? buffer->memoryBlock->offset : 0;
    bool isNormalized = ZDRUnitOfComponents(source->semantic, accessor->baseType) != 1;
    glEnableVertexAttribArray(GLuint(place));
    // GL takes the buffer that is bound to GL_ARRAY_BUFFER at this moment and stores it in the
    // bound vertex array, so the caller binds both first. GL accepts 1 to 4 components, hence the
    // clamp.
    glVertexAttribPointer(GLuint(place),
        GLint(std::clamp<int64_t>(accessor->componentsCountPerValue, 1, 4)), type, isNormalized,
        GLsizei(accessor->stride),
        reinterpret_cast<const void*>(offset + uint64_t(accessor->offset)));
    context->stats.attEnabling++;
    context->stats.attSwitches++;
}

static uint32_t makeVertexArray(ZDRRendererContext* context, ZDRResourceManager* manager,
    const ZDRMesh* mesh, int64_t vertexCount)
{
    GLuint name = 0;
    glGenVertexArrays(1, &name);
    // Bound before the attributes are set, as they are recorded in whatever array is bound. It is
    // still bound on return, which ZDRRendererContextBindMesh relies on.
    glBindVertexArray(name);
    ZDRRendererContextCountAlive(context, &Stats::vaoCount, 1);
    context->stats.vaoSwitches++;
    forEachDrawnSource(mesh, [&](ZDRMeshSource* source, int32_t place) {
        auto buffer =
            ZDRResourceManagerMakeMeshSourceResident(manager, source, context, vertexCount);
        if (!buffer)
            return;
        // Needed even though uploading binds buffers too: a buffer that was resident already may
        // not be the one bound now.
        glBindBuffer(GL_ARRAY_BUFFER, GLuint(buffer->name));
        context->stats.vboSwitches++;
        ZDRRendererContextSetupResidentMeshSourceAtLocation(context, source, buffer, place);
    });
    return name;
}

// Their vertices may have become more since the last frame.
static void refillMutableSources(ZDRRendererContext* context, ZDRResourceManager* manager,
    const ZDRMesh* mesh, int64_t vertexCount)
{
    forEachDrawnSource(mesh, [&](ZDRMeshSource* source, int32_t) {
        if (!ZDRMeshSourceIsMutable(source))
            return;
        auto buffer =
            ZDRResourceManagerMakeMeshSourceResident(manager, source, context, vertexCount);
        if (!buffer || buffer->isAttachment)
            return;
        HBRef<HBData> data = ZDRMeshSourceGetData(source);
        if (data->length() < ZDRMeshSourceLengthForVertices(source, vertexCount))
            data = copyFilledUp(source, vertexCount);
        if (!data)
            return;
        glBindBuffer(GL_ARRAY_BUFFER, GLuint(buffer->name));
        // Gives the buffer a new store under the same name, so it can grow while the vertex arrays
        // that refer to the name remain valid.
        glBufferData(GL_ARRAY_BUFFER, data->length(), data->bytes(), GL_DYNAMIC_DRAW);
        context->stats.vboSwitches++;
        context->stats.vboUploaded += uint32_t(data->length());
        // The figure moves by the difference: from 1200 to 1500 bytes it rises by 300. This has to
        // come before the size is overwritten.
        ZDRGLOriginCountAlive(
            buffer->origin, &Stats::vboMemory, data->length() - int64_t(buffer->size));
        buffer->size = uint32_t(data->length());
    });
}

static ZDRRendererContext::VertexArray findVertexArray(
    ZDRRendererContext* context, const ZDRMesh* mesh)
{
    // Returns a copy, so that nothing points into the map once the mutex is released and another
    // thread may remove the entry.
    std::lock_guard lock(context->vertexArrayMutex);
    return context->vertexArrays.get(mesh);
}

void ZDRRendererContextBindMesh(
    ZDRRendererContext* context, ZDRResourceManager* manager, ZDRMesh* mesh)
{
    assert(ZDRRendererContextIsLocked(context));
    // Binding the bound mesh again also skips the refill of mutable sources; they are refreshed
    // when something else, or null, was bound in between.
    if (context->boundMesh.load(std::memory_order_relaxed) == mesh)
        return;
    context->boundMesh = mesh;
    // The binding for indices belongs to the vertex array, and the check of the indices depends on
    // the vertex count. Both change with the mesh, so elements have to be bound anew after it.
    context->boundMeshElement = nullptr;
    context->boundVertexCount = 0;
    if (!mesh) {
        glBindBuffer(GL_ARRAY_BUFFER, 0);
        glBindVertexArray(0);
        context->stats.vboSwitches++;
        context->stats.vaoSwitches++;
        return;
    }
    auto array = findVertexArray(context, mesh);
    bool isMutable = ZDRMeshHasMutableSources(mesh);
    // A mesh without mutable sources keeps the count stored with its array, so its vertices aren't
    // looked at again.
    if (!array.name || isMutable)
        array.vertexCount = ZDRVertexReader(ZDRMeshGetVertices(mesh)).count();
    context->boundVertexCount = array.vertexCount;
    if (array.name) {
        glBindVertexArray(array.name);
        context->stats.vaoSwitches++;
    } else {
        // The mutex is taken only to store the result, not while buffers are made and uploaded.
        array.name = makeVertexArray(context, manager, mesh, array.vertexCount);
        std::lock_guard lock(context->vertexArrayMutex);
        context->vertexArrays.set(mesh, array);
    }
    if (isMutable) // also for a new array: another renderer may have filled the buffers long ago
        refillMutableSources(context, manager, mesh, array.vertexCount);
}

static void deleteVertexArrays(ZDRRendererContext* context, const std::vector<uint32_t>& names)
{
    if (names.empty() || !context->glContext)
        return;
    ZDRRendererContextCountAlive(context, &Stats::vaoCount, -int64_t(names.size()));
    // Vertex arrays aren't shared between GL contexts, so they must be deleted in this very one,
    // unlike buffers. The names are copied into the closure because it may run after this function
    // has returned.
    context->glContext->whenCurrent(
        [names] { glDeleteVertexArrays(GLsizei(names.size()), names.data()); });
}

void ZDRRendererContextMeshWillDie(ZDRRendererContext* context, const ZDRMesh* mesh)
{
    std::vector<uint32_t> names;
    {
        std::lock_guard lock(context->vertexArrayMutex);
        if (const auto* array = context->vertexArrays.find(mesh)) {
            names.push_back(array->name);
            context->vertexArrays.remove(mesh);
        }
    }
    // Another mesh could later be made at the same address and be mistaken for the bound one. The
    // exchange happens only if this mesh is still bound, and the local variable is there because a
    // failed exchange writes into it. The unknown mesh differs from null too, so even unbinding
    // does its work next time.
    const ZDRMesh* bound = mesh;
    context->boundMesh.compare_exchange_strong(bound, ZDRRendererContext::unknownMesh());
    deleteVertexArrays(context, names);
}

void ZDRRendererContextForgetVertexArrays(ZDRRendererContext* context)
{
    std::vector<uint32_t> names;
    {
        std::lock_guard lock(context->vertexArrayMutex);
        for (auto [mesh, array] : context->vertexArrays)
            names.push_back(array.name);
        context->vertexArrays.clear();
    }
    // All arrays go, so whichever mesh was bound, the next bind must not return early.
    context->boundMesh = ZDRRendererContext::unknownMesh();
    deleteVertexArrays(context, names);
}

int32_t ZDRRendererContextGetMaxAttributesCount(const ZDRRendererContext* context)
{
    return context->maxAttributes;
}

void ZDRRendererContextDisableAttributeAtIndex(ZDRRendererContext* context, int32_t place)
{
    // Changes the vertex array that is bound, and thereby the mesh it belongs to.
    glDisableVertexAttribArray(GLuint(place));
    context->stats.attEnabling++;
}

// Elements

static GLenum indexTypeInGL(uint32_t bytesPerIndex)
{
    // Any other width, such as 3, gives 0, and the element is then not drawn.
    return bytesPerIndex == 1 ? GL_UNSIGNED_BYTE
        : bytesPerIndex == 2  ? GL_UNSIGNED_SHORT
        : bytesPerIndex == 4  ? GL_UNSIGNED_INT
                              : 0;
}

static GLenum modeInGL(ZDRMeshElementType type)
{
    // Indexed by the value of the type, so the order must follow ZDRMeshElementType and a new type
    // needs its entry at the same position.
    static constexpr GLenum kModes[] = {GL_TRIANGLES, GL_TRIANGLE_STRIP, GL_LINES, GL_POINTS};
    return kModes[type];
}

// An index outside of the vertices would make GL read whatever lies behind them.
static bool staysWithinVertices(const ZDRRendererContext* context, ZDRBufferObject* buffer)
{
    // Indices count from 0: with 24 vertices the largest allowed is 23. Attachments pass
    // unchecked.
    if (buffer->isAttachment || buffer->largestIndex < context->boundVertexCount)
        return true;
    // The flag stays with the buffer, so the message comes once and not with every frame.
    if (!std::exchange(buffer->wasRefused, true))
        ZDRLogErr("an element names vertex %u of %ld and is not drawn", buffer->largestIndex,
            context->boundVertexCount);
    return false;
}

void ZDRRendererContextBindMeshElement(
    ZDRRendererContext* context, ZDRResourceManager* manager, ZDRMeshElement* element)
{
    assert(ZDRRendererContextIsLocked(context));
    if (context->boundMeshElement == element)
        return;
    context->boundMeshElement = element;
    // Cleared before anything can fail. Each early return below thus leaves an index count of 0,
    // for which the render calls draw nothing. A failed element also counts as bound and isn't
    // tried again until the binding changes.
    context->elementDraw = {};
    if (!element) {
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, 0);
        context->stats.iboSwitches++;
        return;
    }
    auto buffer = ZDRResourceManagerMakeMeshElementResident(manager, element, context);
    if (!buffer) {
        ZDRLogErr("ZDRRendererContextBindMeshElement - no indexes");
        return;
    }
    GLenum indexType = indexTypeInGL(element->bytesPerIndex);
    if (!indexType) {
        ZDRLogErr("ZDRRendererContextBindMeshElement unsupported byte per index (%d)",
            element->bytesPerIndex);
        return;
    }
    // Must precede the check and the draw call, as both use the figures kept with the buffer,
    // which may date from an earlier state of the element.
    noteIndexesIfNeeded(buffer, element);
    if (staysWithinVertices(context, buffer)) {
        context->elementDraw = {modeInGL(element->type), uint32_t(buffer->indexCount), indexType,
            buffer->memoryBlock ? buffer->memoryBlock->offset : 0,
            uint32_t(buffer->primitiveCount)};
    }
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, GLuint(buffer->name));
    context->stats.iboSwitches++;
}

// Lines lie on the faces that they outline, so they pass the depth test at equal depth whatever
// their material says.
void ZDRRendererContextRenderResidentMeshElements(ZDRRendererContext* context, uint32_t count)
{
    const auto& element = context->elementDraw;
    if (!element.indexCount)
        return;
    context->stats.drawCount++;
    context->stats.primitivesProcessed += element.primitiveCount * count;
    context->stats.verticesProcessed += element.indexCount * count;
    if (element.mode == GL_LINES)
        glDepthFunc(GL_LEQUAL);
    // A byte offset into the bound index buffer in the form of a pointer, as glDrawElements wants
    // it.
    auto offset = reinterpret_cast<const void*>(element.indexOffset);
    if (count == 1)
        glDrawElements(element.mode, GLsizei(element.indexCount), element.indexType, offset);
    else
        glDrawElementsInstanced(
            element.mode, GLsizei(element.indexCount), element.indexType, offset, GLsizei(count));
    // Puts back what the context has noted, so whoever changes the depth function in GL must keep
    // depthFunction in step.
    if (element.mode == GL_LINES)
        glDepthFunc(context->depthFunction);
}

void ZDRRendererContextRenderResidentMeshElement(ZDRRendererContext* context, ZDRMeshElement*)
{
    // Lines are drawn twice where GL smooths them: first solid and with depths, then blended for
    // the soft edges. The second pass gets through at the depths of the first because lines are
    // drawn with GL_LEQUAL.
    ZDRRendererContextRenderResidentMeshElements(context, 1);
    if (context->elementDraw.mode != GL_LINES || !ZDRRendererContextBeginLineEdges(context))
        return;
    ZDRRendererContextRenderResidentMeshElements(context, 1);
    ZDRRendererContextEndLineEdges();
}

// The core profile has none, and samples make them better.
bool ZDRRendererContextSmoothsLines(const ZDRRendererContext* context)
{
    return context->sampleCount <= 1 && context->profile == kZDRProfileLegacy;
}

// They leave no depths, so that what comes later and lies behind them is seen through them.
bool ZDRRendererContextBeginLineEdges(const ZDRRendererContext* context)
{
    // True means that attributes were pushed and ZDRRendererContextEndLineEdges must follow; after
    // false it must not be called. With blending already on, the lines keep the blending they
    // have.
    if (!ZDRRendererContextSmoothsLines(context) || glIsEnabled(GL_BLEND))
        return false;
    glPushAttrib(GL_ENABLE_BIT | GL_LINE_BIT | GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glEnable(GL_LINE_SMOOTH);
    glEnable(GL_BLEND);
    glDepthMask(false);
    // Alpha has its own factors so that an opaque background stays opaque: 0.5 over 1 gives 0.5 +
    // 1 * 0.5 = 1, while GL_SRC_ALPHA would give 0.25 + 0.5 = 0.75.
    glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    return true;
}

void ZDRRendererContextEndLineEdges()
{
    glPopAttrib();
}

void ZDRRendererContextBindReset(ZDRRendererContext* context, ZDRResourceManager* manager)
{
    // The element goes first. Binding a null mesh clears boundMeshElement, after which unbinding
    // the element would return early and leave the old elementDraw in place.
    ZDRRendererContextBindMeshElement(context, manager, nullptr);
    ZDRRendererContextBindMesh(context, manager, nullptr);
    context->boundProgram = nullptr;
}
