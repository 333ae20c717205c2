/*
 * Makes geometries from a kind and a few parameters, and shares one mesh among those whose keys
 * are equal. The mesh is built when it is asked for: validate forms the key, finds or builds the
 * ZDRSharedMesh and shows it. A changed parameter leads to ZDRParametricGeometryInvalidate, which
 * drops the mesh until the next request. One mutex guards the table of shared meshes and their
 * counts. A geometry holds one count of its sharedMesh, and the last release takes the entry out
 * of the table.
 */
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"

#include "Host/Base/HBLock.h"
#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Core/ZDRGeometryInternal.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRMeshNormals.h"

#include <cstring>
#include <memory>
#include <utility>

// Shared meshes

namespace {

// What decides on a mesh: the kind and the primitive type, the kind's parameters, the materials of
// a box, and the tangents. There is room for a kind that has all parameters.
struct Key {
    // Words that a kind doesn't use stay 0, so keys can be compared and hashed whole.
    std::array<uint32_t, 2 + kZDRParameterEnd + 2> words = {};
    bool operator==(const Key&) const = default;
};

struct KeyComparison : HBByValue {
    static size_t hash(const Key& key)
    {
        size_t hash = 0;
        for (uint32_t word : key.words)
            hash = mix(hash * 31 + word);
        return hash;
    }
};

} // namespace

// Counts the geometries that show the mesh.
struct ZDRSharedMesh {
    // Kept here so that release can find the entry in the table.
    Key key;
    HBRef<ZDRMesh> mesh;
    // Starts at 1 for the geometry it is made for. Once the entry is in the table, the count
    // changes only under meshesMutex.
    int64_t count = 1;
};

static constinit HBMutex meshesMutex{"meshes of equal shapes"};

// Under the mutex. It outlives the shapes in an application's globals.
static HBTable<Key, ZDRSharedMesh*, KeyComparison>& getMeshes()
{
    static auto* meshes = new HBTable<Key, ZDRSharedMesh*, KeyComparison>;
    return *meshes;
}

// The kind comes first, so equal words of different kinds can't be confused. Only the parameters
// in the kind's list are taken in: if createMesh read one that isn't listed, geometries that
// differ in it would get the same mesh.
static Key keyOf(const ZDRParametricGeometry* geometry)
{
    const auto& parameters = geometry->parameters;
    Key key;
    uint32_t* word = key.words.data();
    *word++ = geometry->kind->type;
    *word++ = uint32_t(parameters.count(kZDRParameterPrimitiveType));
    // Comparing bits means that sizes of 0 and -0 make different keys.
    for (const auto& used : geometry->kind->parameters)
        *word++ = uint32_t(parameters.count(used.parameter)); // the bits, also of a size
    *word++ = parameters.boxMaterialMap;
    *word = geometry->needsTangents;
    return key;
}

// The caller must hold meshesMutex. The count is raised before the lock is let go, so another
// thread's release can't delete the entry in between. The caller owes one release.
static ZDRSharedMesh* findMesh(const Key& key)
{
    ZDRSharedMesh* found = getMeshes().get(key);
    if (found)
        found->count++;
    return found;
}

// Meshes are built outside the lock. When two threads build the same one, the first stays.
static ZDRSharedMesh* createSharedMesh(const ZDRParametricGeometry* geometry)
{
    Key key = keyOf(geometry);
    {
        std::lock_guard lock(meshesMutex);
        if (auto found = findMesh(key))
            return found;
    }
    auto mesh = geometry->kind->createMesh(geometry->parameters);
    if (!mesh)
        return nullptr;
    // Done before the mesh enters the table, since from then on other threads may show it.
    if (geometry->needsTangents)
        ZDRMeshCreateTextureTangentsIfNeeded(mesh);
    // Declared before the lock, and so destroyed after it: if another thread was first, the
    // surplus mesh goes away outside the mutex.
    auto made = std::make_unique<ZDRSharedMesh>(ZDRSharedMesh{key, std::move(mesh)});
    std::lock_guard lock(meshesMutex);
    if (auto found = findMesh(key))
        return found;
    getMeshes().set(key, made.get());
    return made.release();
}

static void retain(ZDRSharedMesh* shared)
{
    std::lock_guard lock(meshesMutex);
    if (shared)
        shared->count++;
}

// Null is allowed, for geometries without a shared mesh.
static void release(ZDRSharedMesh* shared)
{
    if (!shared)
        return;
    {
        std::lock_guard lock(meshesMutex);
        // The count and the table change under the same lock; otherwise findMesh could hand out an
        // entry that is about to be deleted. The mesh itself is destroyed after the lock is let
        // go.
        if (--shared->count)
            return;
        getMeshes().remove(shared->key);
    }
    delete shared;
}

// Counts different meshes, not geometries: ten equal boxes that share one mesh count as 1.
int64_t ZDRParametricGeometryGetSharedMeshCount()
{
    std::lock_guard lock(meshesMutex);
    return int64_t(getMeshes().size());
}

// The mesh of a geometry

// The same number for the same material: 1 + the place of its first use.
static uint32_t computeMaterialMap(const ZDRGeometry* geometry)
{
    int64_t count = ZDRGeometryGetMaterialsAndBindInfoCount(geometry);
    // The map has 8 fields. 0 stands both for more materials than that and for none at all.
    if (count > 8)
        return 0;
    uint32_t map = 0;
    for (int64_t i = 0; count && i < 8; i++) {
        auto material = ZDRGeometryGetMaterialAtIndex(geometry, i);
        // The lowest field is the first material: A, B, A gives 1, 2, 1, which is 0x121 in the
        // lowest three fields. The highest place, 7, gives 8 and still fits into 4 bits.
        map |= uint32_t(ZDRGeometryGetIndexOfMaterial(geometry, material) + 1) << 4 * i;
    }
    return map;
}

static bool isBox(const ZDRParametricGeometry* geometry)
{
    return geometry->kind->type == kZDRParametricBox;
}

// Takes over the caller's count of shared, which may be null. The old one is released last, when
// the geometry no longer shows its mesh.
static void showMesh(ZDRParametricGeometry* geometry, ZDRSharedMesh* shared)
{
    ZDRSharedMesh* old = std::exchange(geometry->sharedMesh, shared);
    ZDRGeometryExchangeMesh(geometry, shared ? shared->mesh.get() : nullptr);
    release(old);
}

static void validate(ZDRGeometry* object)
{
    // Parameters that make no mesh are tried once; isRefused then stops further attempts until
    // ZDRParametricGeometryInvalidate clears it.
    auto geometry = static_cast<ZDRParametricGeometry*>(object);
    if (geometry->mesh || geometry->isRefused)
        return;
    // Has to come before createSharedMesh, because the map is part of the key.
    if (isBox(geometry))
        geometry->parameters.boxMaterialMap = computeMaterialMap(geometry);
    showMesh(geometry, createSharedMesh(geometry));
    geometry->isRefused = !geometry->mesh;
}

void ZDRParametricGeometryInvalidate(ZDRParametricGeometry* geometry)
{
    // The flag and sharedMesh are cleared before ZDRGeometrySetMesh, since whoever hears of the
    // change may ask for the mesh at once. validate then runs inside that call and stores a new
    // sharedMesh, which must not be overwritten afterwards.
    geometry->isRefused = false;
    ZDRSharedMesh* old = std::exchange(geometry->sharedMesh, nullptr);
    ZDRGeometrySetMesh(geometry, nullptr);
    release(old);
}

void ZDRParametricGeometryMaterialDidChange(ZDRParametricGeometry* geometry)
{
    // With neither a mesh nor a refusal there is nothing to drop, and validate will compute the
    // map itself. Otherwise only the pattern counts: replacing A, B by C, D leaves the map the
    // same and keeps the mesh.
    bool isKnown = geometry->mesh || geometry->isRefused;
    if (isKnown && isBox(geometry)
        && geometry->parameters.boxMaterialMap != computeMaterialMap(geometry))
        ZDRParametricGeometryInvalidate(geometry);
}

void ZDRParametricGeometryCreateTextureTangents(ZDRParametricGeometry* geometry)
{
    // The flag is set in any case. Without a shared mesh that is enough, as the next one built
    // will have tangents.
    if (std::exchange(geometry->needsTangents, true) || !geometry->sharedMesh)
        return;
    // needsTangents is part of the key, so this yields another entry, and geometries without
    // tangents keep the old one. If it fails, the present mesh stays.
    if (auto shared = createSharedMesh(geometry))
        showMesh(geometry, shared);
}

// The type

static void initialize(HBObject* object)
{
    auto geometry = static_cast<ZDRParametricGeometry*>(object);
    ZDRGeometryInit(geometry);
    geometry->kind = &kZDRPlaneCallBacks; // until it is told
    ZDRGeometrySetValidationCallBack(geometry, validate);
}

// While it is finalized, observers may still ask for the mesh.
ZDRParametricGeometry::~ZDRParametricGeometry()
{
    ::release(sharedMesh);
}

static void setValue(HBObject* object, void* address, const void* bytes, int64_t length)
{
    // The address is one that resolving a path has given, such as a value in parameters. The mesh
    // is dropped even when the bytes are the same as before.
    std::memcpy(address, bytes, size_t(length));
    ZDRParametricGeometryInvalidate(static_cast<ZDRParametricGeometry*>(object));
}

static void resolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    auto geometry = static_cast<ZDRParametricGeometry*>(object);
    // Two words may lead to one value: radius and capRadius both reach kZDRParameterRadius. The
    // kind isn't asked whether it uses the parameter. Words not found here go on to the base
    // geometry.
    for (auto [parameter, type, word, command] : kZDRParameterInfos) {
        if (!word || word->text() != path.word())
            continue;
        return ZDRResolveValuePath(&geometry->parameters.values[size_t(parameter)], type,
            kZDRTypeSemanticPlain, path.next(), result);
    }
    ZDRGeometryResolveModelPath(object, path, result);
}

static bool getBoundingBox(HBObject* object, bool flag, ZDRVector3* minimum, ZDRVector3* maximum)
{
    auto geometry = static_cast<ZDRParametricGeometry*>(object);
    if (geometry->explicitBox)
        return ZDRGeometryGetBoundingBox(object, flag, minimum, maximum);
    // The kind works from the parameters alone, so no mesh has to be built for this. A box that
    // was set explicitly goes first.
    geometry->kind->getBoundingBox(geometry->parameters, minimum, maximum);
    return true;
}

static bool getBoundingSphere(HBObject* object, bool, ZDRSphere* sphere)
{
    auto geometry = static_cast<ZDRParametricGeometry*>(object);
    *sphere = geometry->kind->getBoundingSphere(geometry->parameters);
    return true;
}

static HBRef<HBObject> createCopy(HBObject* object)
{
    auto copy = HBCreate<ZDRParametricGeometry>();
    ZDRParametricGeometryCopy(static_cast<ZDRParametricGeometry*>(object), copy);
    return copy;
}

// Archives keep the mesh and the materials, and no parameters.
static constexpr ZDRProtocolWords protocols{
    .setValue = setValue,
    .resolveModelPath = resolveModelPath,
    .copyInstanceVariables = ZDRGeometryCopyInstanceVariables,
    .getBoundingBox = getBoundingBox,
    .getBoundingSphere = getBoundingSphere,
    .setSceneID = ZDRGeometrySetSceneID,
    .searchByID = ZDRGeometrySearchByID,
    .initWithPropertyList = ZDRGeometryInitWithPropertyList,
    .copyPropertyList = ZDRGeometryCopyPropertyList,
    .finalizeDeserialization = ZDRGeometryFinalizeDeserialization,
    .fillLibraryForSerialization = ZDRGeometryFillLibraryForSerialization,
    .createCopy = createCopy,
};

constinit HBClass kZDRParametricGeometryContextClass{
    .name = "ZDRParametricGeometry",
    .base = &kZDRGeometryContextClass,
    .create = HBCreateInstance<ZDRParametricGeometry>,
    .init = initialize,
    .copyDescription = ZDRGeometryHBCopyFormatDescription,
    .protocols = &protocols,
};

uint32_t ZDRParametricGeometryGetTypeID()
{
    return ZDRTypeRegister(kZDRParametricGeometryContextClass);
}

static ZDRParametricGeometryParameters defaultsOf(const ZDRParametricGeometryCallBacks& kind)
{
    // Parameters that the kind doesn't list stay 0. The type decides which member of the union is
    // written, and it must be the one that is read later.
    ZDRParametricGeometryParameters parameters;
    for (auto [parameter, value] : kind.parameters) {
        auto& stored = parameters.values[size_t(parameter)];
        if (ZDRParameterIsFloat(parameter))
            stored.size = float(value);
        else
            stored.count = int32_t(value);
    }
    return parameters;
}

HBRef<ZDRParametricGeometry> ZDRParametricGeometryCreate(
    const ZDRParametricGeometryParameters* parameters, const ZDRParametricGeometryCallBacks& kind)
{
    auto geometry = HBCreate<ZDRParametricGeometry>();
    // Only the address is kept, so the kind must outlive the geometry. The parameters are copied.
    geometry->kind = &kind;
    geometry->parameters = parameters ? *parameters : defaultsOf(kind);
    auto material = ZDRMaterialCreate();
    const ZDRColor4 white{1, 1, 1, 1};
    ZDRMaterialSetColor(material, kZDREffectPropertyDiffuse, &white);
    ZDRGeometryAppendMaterial(geometry, material);
    return geometry;
}

HBRef<ZDRParametricGeometry> ZDRParametricGeometryCreateCopy(ZDRParametricGeometry* geometry)
{
    return HBCast<ZDRParametricGeometry>(ZDRCreateCopy(geometry));
}

void ZDRParametricGeometryCopy(ZDRParametricGeometry* source, ZDRParametricGeometry* destination)
{
    if (source == destination)
        return;
    // Asking for the mesh has the source build it if need be, so that both can share it instead of
    // the copy building its own.
    ZDRGeometryGetMesh(source);
    // Retained before the destination's old mesh is released: when both already share one, its
    // count can't drop to 0 on the way.
    retain(source->sharedMesh);
    ZDRSharedMesh* old = std::exchange(destination->sharedMesh, source->sharedMesh);
    destination->kind = source->kind;
    destination->parameters = source->parameters;
    destination->isRefused = source->isRefused;
    destination->needsTangents = source->needsTangents;
    ZDRGeometryCopy(source, destination);
    release(old);
}

// Parameters

double ZDRParametricGeometryGetFloatValue(const ZDRParametricGeometry* geometry, int64_t parameter)
{
    // The check also guards the array: a number such as 19 or -1, which no parameter has, gives 0
    // without being used as an index.
    return ZDRParameterIsFloat(parameter) ? geometry->parameters.size(ZDRParameter(parameter)) : 0;
}

int64_t ZDRParametricGeometryGetIntValue(const ZDRParametricGeometry* geometry, int64_t parameter)
{
    return ZDRParameterIsInteger(parameter) ? geometry->parameters.count(ZDRParameter(parameter))
                                            : 0;
}

// The value comes first: whoever hears that the old mesh has gone may ask for the new one.
bool ZDRParametricGeometrySetFloatValue(
    ZDRParametricGeometry* geometry, int64_t parameter, double value)
{
    // The type is checked first, as the comparison already reads the array. An equal value returns
    // early and keeps the mesh.
    if (!ZDRParameterIsFloat(parameter)
        || value == geometry->parameters.size(ZDRParameter(parameter)))
        return false;
    geometry->parameters.values[size_t(parameter)].size = float(value);
    ZDRParametricGeometryInvalidate(geometry);
    return true;
}

bool ZDRParametricGeometrySetIntValue(
    ZDRParametricGeometry* geometry, int64_t parameter, int64_t value)
{
    if (!ZDRParameterIsInteger(parameter)
        || value == geometry->parameters.count(ZDRParameter(parameter)))
        return false;
    geometry->parameters.values[size_t(parameter)].count = int32_t(value);
    ZDRParametricGeometryInvalidate(geometry);
    return true;
}
