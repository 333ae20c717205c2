/*
 * Keeps a mesh's sources, in one list for each semantic, and its elements, and works out bounding
 * volumes, element boxes and primitive normals from them when somebody asks. The computed results
 * stay in the mesh under computedMutex, and the helpers that change sources or elements drop those
 * that no longer hold. Changes of sources also post the notification that the mesh will die, while
 * changes of elements post nothing. The geometries that show the mesh have a mutex of their own
 * and are told when the bounding volumes are reset.
 */
#include "ZandorRuntime/Core/ZDRMesh.h"

#include "ZandorRuntime/Core/ZDRGeometryInternal.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMeshInternal.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"

#include <algorithm>
#include <cassert>
#include <cfloat>
#include <utility>

// Runs for changes of sources as well as for the real end. It also forgets whether there are
// mutable sources, so that the next ZDRMeshHasMutableSources looks at them anew.
static void postWillDie(ZDRMesh* mesh)
{
    mesh->flags &= ~kZDRMeshKnowsMutableSources;
    ZDRNotificationCenterPostWillDie(kZDRNotificationMeshWillDie, mesh);
}

static void finalize(HBObject* object)
{
    auto mesh = static_cast<ZDRMesh*>(object);
    // Posted first, while the edge antialiasing cache is still there for whoever listens.
    postWillDie(mesh);
    ZDRMeshFreeEdgeAntialiasingCacheIfNeeded(mesh);
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto mesh = static_cast<ZDRMesh*>(object);
    // Takes the address of the slot in the mesh, not the list in it, so a semantic that has no
    // list yet can be described too.
    auto list = [&](ZDRMeshSourceSemantic semantic, HBString* name) {
        return ZDRInstanceVariable{
            name, kZDRBaseTypePtr, &mesh->sources[semantic], kZDRTypeSemanticObjectSlot};
    };
    return ZDRInstanceVariablesCreate({
        list(kZDRMeshSemanticVertex, "vertex"_hb),
        list(kZDRMeshSemanticNormal, "normal"_hb),
        list(kZDRMeshSemanticColor, "color"_hb),
        list(kZDRMeshSemanticTexcoord, "texCoord"_hb),
        list(kZDRMeshSemanticTexTangent, "texTangent"_hb),
        list(kZDRMeshSemanticJoints, "joints"_hb),
        list(kZDRMeshSemanticWeights, "weight"_hb),
        list(kZDRMeshSemanticEdgeAA, "edgeAA"_hb),
        {"boundingSphere"_hb, kZDRBaseTypePtr, &mesh->boundingSphere},
        {"boundingBox"_hb, kZDRBaseTypePtr, &mesh->boundingBox},
        {"meshElements"_hb, kZDRBaseTypePtr, &mesh->elements, kZDRTypeSemanticObjectSlot},
        {"primarySource"_hb, kZDRBaseTypePtr, &mesh->primarySource, kZDRTypeSemanticObjectSlot},
    });
}

static bool getBoundingBox(HBObject* object, bool, ZDRVector3* minimum, ZDRVector3* maximum)
{
    auto mesh = static_cast<ZDRMesh*>(object);
    // Held during the whole computation: threads that ask at the same time wait, and the box is
    // computed once.
    std::lock_guard lock(mesh->computedMutex);
    if (!mesh->boundingBox) {
        const ZDRMeshSource* vertices = ZDRMeshGetVertices(mesh);
        // Positions without data fail and nothing is kept, so a later call tries again. A mesh
        // with no vertex source at all goes on to the computation below.
        if (vertices && !ZDRMeshSourceGetData(vertices))
            return false;
        ZDRMesh::Box box;
        // A failed computation counts as a default box. It is kept and returned as a success, and
        // not tried again until ZDRMeshResetBoundingVolumes drops it.
        if (!ZDRMeshComputeBoundingBox(mesh, &box.minimum, &box.maximum))
            box = {};
        mesh->boundingBox = std::make_unique<ZDRMesh::Box>(box);
    }
    *minimum = mesh->boundingBox->minimum;
    *maximum = mesh->boundingBox->maximum;
    return true;
}

static bool getBoundingSphere(HBObject* object, bool, ZDRSphere* sphere)
{
    auto mesh = static_cast<ZDRMesh*>(object);
    {
        // Let go before the computation, which asks for the box: getBoundingBox takes the same
        // mutex and would wait for ever.
        std::lock_guard lock(mesh->computedMutex);
        if (mesh->boundingSphere) {
            *sphere = *mesh->boundingSphere;
            return true;
        }
    }
    if (!ZDRMeshComputeBoundingSphere(mesh, sphere)) // which asks for the box
        return false;
    // Two threads may both have computed the sphere by now. The second replaces the first's, which
    // does no harm, since readers copy the value under the lock and keep no pointer to it.
    std::lock_guard lock(mesh->computedMutex);
    mesh->boundingSphere = std::make_unique<ZDRSphere>(*sphere);
    return true;
}

static HBObject* searchByID(HBObject* mesh, HBObject* identifier)
{
    return ZDREqual(static_cast<ZDRMesh*>(mesh)->identifier, identifier) ? mesh : nullptr;
}

static constexpr ZDRProtocolWords protocols{
    .copyInstanceVariables = copyInstanceVariables,
    .getBoundingBox = getBoundingBox,
    .getBoundingSphere = getBoundingSphere,
    .searchByID = searchByID,
    .initWithPropertyList = ZDRMeshInitWithPropertyList,
    .copyPropertyList = ZDRMeshCopyPropertyList,
    .finalizeDeserialization = ZDRMeshFinalizeDeserialization,
    .fillLibraryForSerialization = ZDRMeshFillLibraryForSerialization,
};

// constinit has the class filled in before any dynamic initialiser runs, so static constructors
// elsewhere can already use it.
constinit HBClass kZDRMeshContextClass{
    .name = "ZDRMesh",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRMesh>,
    .finalize = finalize,
    .protocols = &protocols,
};

// Making and copying

HBRef<ZDRMesh> ZDRMeshCreate()
{
    return HBCreate<ZDRMesh>();
}

static HBRef<ZDRMesh> createCopyOfHead(ZDRMesh* mesh)
{
    auto copy = ZDRMeshCreate();
    // Takes over the morph mask alone. The other bits tell what has been computed, and the copy
    // has computed nothing yet: flags of 0x1D, with mask 3, mutability known and boxes valid,
    // become 0x18.
    copy->flags = uint8_t(mesh->flags & kZDRMeshVerticesMask);
    ZDREntityCopyTo(mesh, copy);
    return copy;
}

HBRef<ZDRMesh> ZDRMeshCreateCopy(ZDRMesh* mesh)
{
    auto copy = createCopyOfHead(mesh);
    // The lists are new but hold the same source objects, so adding to one mesh leaves the other
    // alone, while writing into a source shows in both. The primary source is left null and is
    // looked up when asked for.
    for (int i = 0; i < kZDRMeshSemanticCount; i++) {
        if (mesh->sources[i])
            copy->sources[i] = HBArrayCreateMutableCopy(mesh->sources[i]);
    }
    copy->elements = HBArrayCreateMutableCopy(mesh->elements);
    return copy;
}

// Shares only data that nobody can change.
static HBRef<ZDRMeshSource> createOwnCopy(ZDRMeshSource* source)
{
    return HBCast<HBMutableData>(source->data) ? ZDRMeshSourceCreateDeepCopy(source)
                                               : ZDRMeshSourceCreateCopy(source);
}

HBRef<ZDRMesh> ZDRMeshCreateDeepCopy(ZDRMesh* mesh)
{
    auto copy = createCopyOfHead(mesh);
    for (int i = 0; i < kZDRMeshSemanticCount; i++) {
        if (!mesh->sources[i])
            continue;
        // Sources are appended in their old order, so each keeps its input set.
        copy->sources[i] = HBMutableArrayCreate();
        for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(mesh->sources[i]))
            copy->sources[i]->append(createOwnCopy(source));
    }
    for (ZDRMeshElement* element : HBEach<ZDRMeshElement>(mesh->elements))
        copy->elements->append(ZDRMeshElementCreateDeepCopy(element));
    return copy;
}

// Sources

static void sourcesDidChange(ZDRMesh* mesh, ZDRMeshSourceSemantic semantic)
{
    // Primitive normals are made from the normals alone, so changes of other semantics leave them.
    // The notification comes after this, when the mesh is already in its new state.
    if (semantic == kZDRMeshSemanticNormal)
        mesh->elementNormals.clear();
    postWillDie(mesh);
}

static void didSetSource(ZDRMesh* mesh, ZDRMeshSource* source)
{
    // The newest source that owns its data becomes the known one, even when another was known
    // before.
    if (ZDRGenericSourceIsPrimary(source))
        mesh->primarySource = source;
    // Comes before the notification, so that whoever reacts to it finds no volumes of the old
    // positions.
    if (source->semantic == kZDRMeshSemanticVertex)
        ZDRMeshResetBoundingVolumes(mesh);
    sourcesDidChange(mesh, source->semantic);
}

int64_t ZDRMeshAddSource(ZDRMesh* mesh, ZDRMeshSource* source)
{
    // The cast folds negative semantics into the same test: -1 becomes 4294967295 and is refused.
    if (uint32_t(source->semantic) >= kZDRMeshSemanticCount)
        return -1;
    auto& list = mesh->sources[source->semantic];
    if (!list)
        list = HBMutableArrayCreate();
    list->append(source);
    didSetSource(mesh, source);
    return list->count() - 1;
}

bool ZDRMeshSetSourceWithInputSet(ZDRMesh* mesh, ZDRMeshSource* source, int64_t inputSet)
{
    if (uint32_t(source->semantic) >= kZDRMeshSemanticCount)
        return false;
    HBMutableArray* list = mesh->sources[source->semantic];
    // Without a list, input set 0 adds the first source and 1 is refused. In a list of two, 2
    // appends, 0 and 1 go on to the replacement below, and 3 finds no old source there and returns
    // false.
    if (!list || !list->count() || inputSet == list->count())
        return (list || !inputSet) && ZDRMeshAddSource(mesh, source) >= 0;
    // Retained, since the list may hold the last reference: the old source then lives until the
    // notification has been posted.
    HBRef<HBObject> old = list->at(inputSet);
    if (!old)
        return false;
    // The pointer is not retained and must not outlive the source's place in the list.
    // didSetSource sets it again if the new source owns its data, otherwise
    // ZDRMeshGetPrimarySource searches later.
    if (mesh->primarySource == old.get())
        mesh->primarySource = nullptr;
    list->replace(inputSet, source);
    didSetSource(mesh, source);
    return true;
}

void ZDRMeshRemoveSource(ZDRMesh* mesh, ZDRMeshSource* source)
{
    // A source that is not in this mesh gives -1 and nothing happens, so callers may pass sources
    // of other meshes or the same one twice.
    int64_t inputSet = ZDRMeshGetInputSetForSource(mesh, source);
    if (inputSet >= 0)
        ZDRMeshRemoveSourceWithSemanticAndInputSet(mesh, source->semantic, inputSet);
}

void ZDRMeshRemoveSourceWithSemanticAndInputSet(
    ZDRMesh* mesh, ZDRMeshSourceSemantic semantic, int64_t inputSet)
{
    // Keeps the source alive past its removal from the list, as the caller may have no reference
    // of its own.
    HBRef<ZDRMeshSource> source = ZDRMeshGetSourceWithSemanticAtIndex(mesh, semantic, inputSet);
    if (!source)
        return;
    if (mesh->primarySource == source)
        mesh->primarySource = nullptr;
    // Sources behind it move down: input set 2 becomes 1 when 1 is removed. An input set
    // remembered from before has to be asked for again.
    mesh->sources[semantic]->remove(inputSet);
    sourcesDidChange(mesh, semantic);
}

HBArray* ZDRMeshGetSourcesForSemantic(const ZDRMesh* mesh, ZDRMeshSourceSemantic semantic)
{
    // A semantic out of range gives null, as does one that never had a source. The functions that
    // count and look up sources build on this and need no test of their own.
    return uint32_t(semantic) < kZDRMeshSemanticCount ? mesh->sources[semantic].get() : nullptr;
}

int64_t ZDRMeshGetSourcesCountForSemantic(const ZDRMesh* mesh, ZDRMeshSourceSemantic semantic)
{
    const HBArray* list = ZDRMeshGetSourcesForSemantic(mesh, semantic);
    return list ? list->count() : 0;
}

bool ZDRMeshContainsSourcesWithSemantic(const ZDRMesh* mesh, ZDRMeshSourceSemantic semantic)
{
    return ZDRMeshGetSourcesCountForSemantic(mesh, semantic) > 0;
}

ZDRMeshSource* ZDRMeshGetSourceWithSemanticAtIndex(
    const ZDRMesh* mesh, ZDRMeshSourceSemantic semantic, int64_t index)
{
    const HBArray* list = ZDRMeshGetSourcesForSemantic(mesh, semantic);
    return list ? static_cast<ZDRMeshSource*>(list->at(index)) : nullptr;
}

ZDRMeshSource* ZDRMeshGetSourceWithSemanticAndInputSet(
    const ZDRMesh* mesh, ZDRMeshSourceSemantic semantic, int64_t inputSet)
{
    return ZDRMeshGetSourceWithSemanticAtIndex(mesh, semantic, inputSet);
}

ZDRMeshSource* ZDRMeshGetVertices(const ZDRMesh* mesh)
{
    return ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticVertex, 0);
}

ZDRMeshSource* ZDRMeshGetNormals(const ZDRMesh* mesh)
{
    return ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticNormal, 0);
}

int64_t ZDRMeshGetInputSetForSource(const ZDRMesh* mesh, const ZDRMeshSource* source)
{
    const HBArray* list = ZDRMeshGetSourcesForSemantic(mesh, source->semantic);
    // Compares identity, not contents, and looks just in the list of the source's present
    // semantic: if that is changed after the source was added, the source is no longer found.
    return list ? list->indexOfIdentical(source) : -1;
}

HBRef<HBArray> ZDRMeshCopyAllSources(const ZDRMesh* mesh)
{
    // A list apart from the mesh's own: callers replace and remove sources of the mesh while they
    // go through it.
    auto all = HBMutableArrayCreate();
    for (const auto& list : mesh->sources) {
        if (list)
            all->appendArray(list);
    }
    return all;
}

ZDRMeshSource* ZDRMeshGetPrimarySource(ZDRMesh* mesh)
{
    // Asking may write the pointer, so threads that share the mesh take turns.
    std::lock_guard lock(mesh->computedMutex);
    if (mesh->primarySource)
        return mesh->primarySource;
    auto all = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(all)) {
        // The first in order of semantics wins, a vertex source before one of normals. When none
        // is found that is not remembered, and the next call searches again.
        if (ZDRGenericSourceIsPrimary(source))
            return mesh->primarySource = source;
    }
    return nullptr;
}

void ZDRMeshMakeSourcesMutable(ZDRMesh* mesh)
{
    auto all = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(all)) {
        if (ZDRMeshSourceIsMutable(source))
            continue;
        auto copy = ZDRMeshSourceCreateMutableCopy(source);
        // Replaces in place, so input sets stay as they were. Each replacement posts the
        // notification, and one of positions resets the bounding volumes too.
        ZDRMeshSetSourceWithInputSet(mesh, copy, ZDRMeshGetInputSetForSource(mesh, source));
    }
}

void ZDRMeshMakeSourcesImmutable(ZDRMesh* mesh)
{
    auto all = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(all))
        ZDRMeshSourceMakeImmutable(source);
    // The sources are changed themselves and not replaced, so no notification is posted here. The
    // remembered answer must still go, or ZDRMeshHasMutableSources would return the one from
    // before.
    mesh->flags &= ~kZDRMeshKnowsMutableSources;
}

bool ZDRMeshHasMutableSources(ZDRMesh* mesh)
{
    // Reads the answer without the lock. The mutable bit means something just while the known bit
    // is set.
    if (mesh->flags & kZDRMeshKnowsMutableSources)
        return mesh->flags & kZDRMeshHasMutableSources;
    bool any = false;
    auto all = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(all))
        any |= ZDRMeshSourceIsMutable(source);
    std::lock_guard lock(mesh->computedMutex);
    if (any)
        mesh->flags |= kZDRMeshHasMutableSources;
    else
        mesh->flags &= uint8_t(~kZDRMeshHasMutableSources);
    // Set last: a thread that sees this bit without the lock must find the answer already in the
    // other one.
    mesh->flags |= kZDRMeshKnowsMutableSources;
    return any;
}

uint32_t ZDRMeshComputeClientStateMask(const ZDRMesh* mesh)
{
    if (!mesh)
        return 0;
    // The shifts bind tighter than the bitwise or. A mesh with normals and texture coordinates but
    // no colours gives 1 + 2 + 4 = 7, one with colours alone 1 + 8 = 9.
    return 1u | ZDRMeshContainsSourcesWithSemantic(mesh, kZDRMeshSemanticNormal) << 1
        | ZDRMeshContainsSourcesWithSemantic(mesh, kZDRMeshSemanticTexcoord) << 2
        | ZDRMeshContainsSourcesWithSemantic(mesh, kZDRMeshSemanticColor) << 3;
}

// Elements

static HBMutableArray* elementsToChange(ZDRMesh* mesh)
{
    // To be called before any change of the list. Boxes and primitive normals are found by the
    // element's place, so after an insertion or removal they would belong to the wrong elements.
    mesh->flags &= ~kZDRMeshElementBoxesValid;
    mesh->elementNormals.clear();
    return mesh->elements;
}

HBArray* ZDRMeshGetMeshElements(const ZDRMesh* mesh)
{
    return mesh->elements;
}

void ZDRMeshSetMeshElements(ZDRMesh* mesh, const HBArray* elements)
{
    // Elements are later taken from the list with a static_cast, so an object of another class
    // would be read as an element. Builds with NDEBUG leave this check out.
    assert(HBArrayHoldsOnly<ZDRMeshElement>(elements));
    // Giving a mesh its own list back keeps the computed boxes and normals.
    if (elements == mesh->elements.get())
        return;
    elementsToChange(mesh);
    mesh->elements = HBArrayCreateMutableCopy(elements);
}

int64_t ZDRMeshGetElementsCount(const ZDRMesh* mesh)
{
    return mesh->elements->count();
}

ZDRMeshElement* ZDRMeshGetElementAtIndex(const ZDRMesh* mesh, int64_t index)
{
    return static_cast<ZDRMeshElement*>(mesh->elements->at(index));
}

int64_t ZDRMeshGetIndexOfElement(const ZDRMesh* mesh, const ZDRMeshElement* element)
{
    return mesh->elements->indexOfIdentical(element);
}

void ZDRMeshAppendElement(ZDRMesh* mesh, ZDRMeshElement* element)
{
    elementsToChange(mesh)->append(element);
}

void ZDRMeshInsertElementAtIndex(ZDRMesh* mesh, ZDRMeshElement* element, int64_t index)
{
    elementsToChange(mesh)->insert(index, element);
}

void ZDRMeshReplaceElementAtIndex(ZDRMesh* mesh, ZDRMeshElement* element, int64_t index)
{
    elementsToChange(mesh)->replace(index, element);
}

void ZDRMeshRemoveElementAtIndex(ZDRMesh* mesh, int64_t index)
{
    elementsToChange(mesh)->remove(index);
}

void ZDRMeshRemoveElement(ZDRMesh* mesh, ZDRMeshElement* element)
{
    ZDRMeshRemoveElementAtIndex(mesh, mesh->elements->indexOfIdentical(element));
}

void ZDRMeshRemoveAllElements(ZDRMesh* mesh)
{
    elementsToChange(mesh)->removeAll();
}

// The empty element belongs to meshes of all threads: nothing may be written into it.
static bool isSharedByAll(const ZDRMeshElement* element)
{
    return element == ZDRMeshElementGetEmptyElement();
}

static bool hasTriangles(const ZDRMeshElement* element)
{
    return element->type == kZDRMeshElementTriangles
        || element->type == kZDRMeshElementTriangleStrip;
}

static HBRef<ZDRMeshElement> createWithTrianglesAs(ZDRMeshElement* element, ZDRMeshElementType type)
{
    // No positions are looked at here, so the vertex count passed is the largest there is and
    // rules out no index.
    ZDRIndexReader reader(element, INT64_MAX);
    std::vector<uint32_t> indexes;
    reader.forEachTriangle([&](int64_t, uint32_t a, uint32_t b, uint32_t c) {
        if (type == kZDRMeshElementLines)
            indexes.insert(indexes.end(), {a, b, b, c, c, a});
        else
            indexes.insert(indexes.end(), {a, b, c});
    });
    // Works on a copy, because the element may be in other meshes that go on showing triangles.
    // The vertex numbers are the same as before, so the old index length still holds them.
    auto changed = ZDRMeshElementCreateCopy(element);
    changed->indexes = ZDRIndexDataCreate(indexes, reader.indexLength());
    changed->type = type;
    // Counts primitives, not indexes: two triangles give 12 indexes and so 6 lines, or 6 indexes
    // and 6 points.
    changed->count = uint32_t(indexes.size() / (type == kZDRMeshElementLines ? 2 : 1));
    return changed;
}

void ZDRMeshSetElementType(ZDRMesh* mesh, ZDRMeshElementType type)
{
    const ZDRMeshElement* first = ZDRMeshGetElementAtIndex(mesh, 0);
    // The first element decides for the whole mesh. Once it has been turned into lines or points,
    // a second call does nothing, so there is no way back to triangles from here.
    bool isWanted = type == kZDRMeshElementLines || type == kZDRMeshElementPoints;
    if (!first || first->type != kZDRMeshElementTriangles || !isWanted)
        return;
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
        ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, i);
        // Strips behind the first element are converted as well, and elements that are lines or
        // points already stay. The empty element is known by identity, not by having no indexes.
        if (hasTriangles(element) && !isSharedByAll(element))
            ZDRMeshReplaceElementAtIndex(mesh, createWithTrianglesAs(element, type).get(), i);
    }
}

static ZDRMesh::Box computeBox(const ZDRMeshElement* element, const ZDRVertexReader& positions)
{
    if (!element->indexes)
        return {};
    // Starts inside out, so the first vertex sets both corners: with (2, 3, 4) minimum and maximum
    // are both (2, 3, 4).
    ZDRVector3 minimum{FLT_MAX, FLT_MAX, FLT_MAX}, maximum = -minimum;
    ZDRIndexReader indexes(element, positions.count());
    for (int64_t i = 0; i < indexes.indexCount(); i++) {
        uint32_t vertex = indexes[i];
        // An index past the last position would read outside the data, so it does not count for
        // the box.
        if (vertex >= positions.count())
            continue;
        auto [x, y, z] = positions.vector3(vertex);
        minimum = {std::min(minimum.x, x), std::min(minimum.y, y), std::min(minimum.z, z)};
        maximum = {std::max(maximum.x, x), std::max(maximum.y, y), std::max(maximum.z, z)};
    }
    return {minimum, maximum};
}

// False when they were there.
static bool computeElementBoxes(ZDRMesh* mesh)
{
    std::lock_guard lock(mesh->computedMutex);
    // Tested again under the lock, as another thread may have finished while this one waited. So
    // one caller gets true for each computation and goes on to write the boxes into the elements.
    if (mesh->flags & kZDRMeshElementBoxesValid)
        return false;
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
    mesh->elementBoxes.clear();
    for (ZDRMeshElement* element : HBEach<ZDRMeshElement>(mesh->elements))
        mesh->elementBoxes.push_back(computeBox(element, positions));
    // Set when the list is complete, since others test the flag without the lock.
    mesh->flags |= kZDRMeshElementBoxesValid;
    return true;
}

void ZDRMeshUpdateElementsBBoxIfNeeded(ZDRMesh* mesh)
{
    if (mesh->flags & kZDRMeshElementBoxesValid || !computeElementBoxes(mesh))
        return;
    // One mutex for all meshes: computedMutex belongs to a single mesh and would not keep two
    // meshes from writing into the same element at once.
    static HBMutex elementsMutex{"boxes of mesh elements"}; // which may be in several meshes
    std::lock_guard lock(elementsMutex);
    for (size_t i = 0; i < mesh->elementBoxes.size(); i++) {
        ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, int64_t(i));
        if (isSharedByAll(element))
            continue;
        // An element in several meshes ends up with the box of the one that wrote last. What holds
        // for this mesh is in elementBoxes.
        element->boxMinimum = mesh->elementBoxes[i].minimum;
        element->boxMaximum = mesh->elementBoxes[i].maximum;
    }
}

void ZDRMeshGetElementBBoxAtIndex(
    ZDRMesh* mesh, int64_t index, ZDRVector3* minimum, ZDRVector3* maximum)
{
    ZDRMeshUpdateElementsBBoxIfNeeded(mesh);
    // A negative index turns into a huge number and fails the same comparison. Outside the list
    // the caller gets a default box.
    bool isThere = uint64_t(index) < mesh->elementBoxes.size();
    ZDRMesh::Box box = isThere ? mesh->elementBoxes[size_t(index)] : ZDRMesh::Box();
    *minimum = box.minimum;
    *maximum = box.maximum;
}

// The mean of the normals at three neighbouring indices for each primitive: the corners of a
// triangle, in lists and in strips.
static HBRef<ZDRMeshSource> createPrimitiveNormals(
    const ZDRMeshElement* element, const ZDRVertexReader& normals)
{
    int64_t components = normals.componentCount();
    auto made = ZDRMeshSourceCreateMutable(
        nullptr, kZDRMeshSemanticNormal, element->count, components, kHBNumberTypeFloat);
    if (!made)
        return nullptr;
    ZDRVertexWriter writer(made);
    ZDRIndexReader indexes(element, normals.count());
    int64_t step = ZDRMeshElementGetIndexCountPerPrimitive(element);
    for (int64_t i = 0; i < indexes.primitiveCount(); i++) {
        ZDRVector4 sum;
        // The step is what tells lists and strips apart: with 3, primitive 2 reads the indexes at
        // 6, 7 and 8, with 1 those at 2, 3 and 4.
        for (int64_t k = 0; k < 3; k++)
            ZDRVector4Add(sum, normals.vector4(indexes[i * step + k]), &sum);
        ZDRVector3 normal{sum.x / 3, sum.y / 3, sum.z / 3};
        // The mean of unit vectors is shorter than 1: (1, 0, 0), (0, 1, 0) and (0, 0, 1) give a
        // length of about 0.58. Normals of four components keep the plain mean.
        if (components == 3)
            ZDRVector3Normalize(&normal);
        writer.set(i, ZDRVector4{normal.x, normal.y, normal.z, sum.w / 3});
    }
    ZDRMeshSourceMakeImmutable(made);
    return made;
}

ZDRMeshSource* ZDRMeshGetElementPrimitiveNormalsAtIndex(ZDRMesh* mesh, int64_t index)
{
    const ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, index);
    if (!element || isSharedByAll(element))
        return nullptr;
    // Normals given to the element come before computed ones, and are not put into the mesh's
    // list.
    if (element->primitiveNormals)
        return element->primitiveNormals;
    const ZDRMeshSource* source = ZDRMeshGetNormals(mesh);
    ZDRVertexReader normals(source);
    if (!hasTriangles(element) || normals.componentCount() < 3 || normals.componentCount() > 4)
        return nullptr;
    // Declared before the lock and so destroyed after it: if this was the last reference, the old
    // source ends when the mutex is free again.
    HBRef<ZDRMeshSource> old; // let go without the lock
    std::lock_guard lock(mesh->computedMutex);
    // Changes of elements or normals clear the list, so the places are made again here. Those that
    // are filled stay, new ones are null.
    mesh->elementNormals.resize(size_t(ZDRMeshGetElementsCount(mesh)));
    auto& made = mesh->elementNormals[size_t(index)];
    // With a mutable source the normals are made anew on each call, and the source returned by the
    // call before is let go.
    if (!made || ZDRMeshSourceIsMutable(source)) // nobody says when it is written
        old = std::exchange(made, createPrimitiveNormals(element, normals));
    return made;
}

// Bounding volumes

void ZDRMeshAddGeometry(ZDRMesh* mesh, ZDRGeometry* geometry)
{
    std::lock_guard lock(mesh->geometriesMutex);
    mesh->geometries.set(geometry);
}

void ZDRMeshRemoveGeometry(ZDRMesh* mesh, ZDRGeometry* geometry)
{
    std::lock_guard lock(mesh->geometriesMutex);
    mesh->geometries.remove(geometry);
}

bool ZDRMeshIsShared(ZDRMesh* mesh)
{
    // A geometry counts until it is taken out with ZDRMeshRemoveGeometry, even if its last
    // reference has already gone.
    std::lock_guard lock(mesh->geometriesMutex);
    return mesh->geometries.size() > 1;
}

static std::vector<HBRef<ZDRGeometry>> copyGeometries(ZDRMesh* mesh)
{
    std::vector<HBRef<ZDRGeometry>> living;
    std::lock_guard lock(mesh->geometriesMutex);
    for (auto [geometry, nothing] : mesh->geometries) {
        // The table does not retain, so a geometry may be on its way out while it is still listed.
        // tryRetain fails for such a one, and adopt takes over the reference it won, without
        // adding a second.
        if (geometry->tryRetain())
            living.push_back(HBRef<ZDRGeometry>::adopt(geometry));
    }
    return living;
}

void ZDRMeshResetBoundingVolumes(ZDRMesh* mesh)
{
    // Everything is dropped before the geometries hear of it, since they may ask for the new box
    // at once. They are told from a copy of the table, outside geometriesMutex, so they can add or
    // remove themselves meanwhile.
    mesh->boundingBox = nullptr;
    mesh->boundingSphere = nullptr;
    mesh->flags &= ~kZDRMeshElementBoxesValid;
    for (ZDRGeometry* geometry : copyGeometries(mesh))
        ZDRGeometryBoundingBoxDidUpdate(geometry);
}
