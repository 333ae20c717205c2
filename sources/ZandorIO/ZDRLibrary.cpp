/*
 * Keeps the objects of a scene by kind and gives each a number, so that they can be named and
 * found again when scenes are saved and loaded. An entry's ID is its place in the list of its
 * kind, counted from 1, and a second table leads from the object back to that ID. Beside the
 * numbers stand string IDs: unique and document IDs lead to objects across all kinds, and archived
 * IDs replace an entity's own ID within one library when it clashes with another's. Adding an
 * entry also tracks its document ID, which the search for a free archived ID relies on.
 */
#include "ZandorIO/ZDRLibrary.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBRandom.h"
#include "ZandorIO/ZDRLibraryInternal.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>

static constexpr ZDRProtocolWords protocols{
    .initWithPropertyList = ZDRLibraryInitWithPropertyList,
    .copyPropertyList = ZDRLibraryCopyPropertyList,
    .finalizeDeserialization = ZDRLibraryFinalizeDeserialization,
};

constinit HBClass kZDRLibraryContextClass{
    .name = "ZDRLibrary",
    .create = HBCreateInstance<ZDRLibrary>,
    .protocols = &protocols,
};

// Without protocols: the property list functions belong to the library's class alone.
constinit HBClass kZDRLibrarySubStorageContextClass{
    .name = "ZDRLibrarySubStorage",
    .create = HBCreateInstance<ZDRLibrarySubStorage>,
};

// These names stand before the slash in entry identifiers, so identifiers made with an old name
// are no longer understood once it changes. Two are crossed: the geometry class is called "mesh"
// and the mesh class "geometry".
constexpr HBString* const kZDRGeometryTypeKey = "mesh"_hb;
constexpr HBString* const kZDRMeshTypeKey = "geometry"_hb;
constexpr HBString* const kZDRAnimationGroupTypeKey = "animation"_hb;
constexpr HBString* const kZDRMaterialTypeKey = "material"_hb;
constexpr HBString* const kZDRImageTypeKey = "image"_hb;
constexpr HBString* const kZDRMeshElementTypeKey = "geometryElement"_hb;
constexpr HBString* const kZDRNodeTypeKey = "node"_hb;
constexpr HBString* const kZDRCameraTypeKey = "camera"_hb;
constexpr HBString* const kZDRLightTypeKey = "light"_hb;
constexpr HBString* const kZDRSkinTypeKey = "skin"_hb;
constexpr HBString* const kZDRMeshSourceTypeKey = "geometrySource"_hb;
constexpr HBString* const kZDRGenericSourceTypeKey = "genericSource"_hb;
constexpr HBString* const kZDRMorphTypeKey = "morph"_hb;
constexpr HBString* const kZDRKeyframedAnimationTypeKey = "keyframedAnimations"_hb;
constexpr HBString* const kZDREffectTypeKey = "effect"_hb;

// Lower orders are read first; 0 is not read.
static constexpr struct {
    HBString* name;
    HBClass* type;
    // Images (2) come before materials (4), mesh sources (5) before meshes (7) and geometries (9),
    // and nodes (14) after all other kinds that are read.
    int32_t order;
} kKinds[] = {
    {kZDRGeometryTypeKey, &kZDRGeometryContextClass, 9},
    {kZDRMeshTypeKey, &kZDRMeshContextClass, 7},
    {kZDRAnimationGroupTypeKey, &kZDRAnimationGroupContextClass, 1},
    {kZDRMaterialTypeKey, &kZDRMaterialContextClass, 4},
    {kZDRImageTypeKey, &kZDRImageContextClass, 2},
    {kZDRMeshElementTypeKey, &kZDRMeshElementContextClass, 8},
    {kZDRNodeTypeKey, &kZDRNodeContextClass, 14},
    {kZDRCameraTypeKey, &kZDRCameraContextClass, 12},
    {kZDRLightTypeKey, &kZDRLightContextClass, 13},
    {kZDRSkinTypeKey, &kZDRSkinContextClass, 10},
    {kZDRMorphTypeKey, &kZDRMorphContextClass, 11},
    {kZDRMeshSourceTypeKey, &kZDRMeshSourceContextClass, 5},
    {kZDRGenericSourceTypeKey, &kZDRGenericSourceContextClass, 6},
    {"scene"_hb, &kZDRSceneContextClass, 0},
    {kZDRKeyframedAnimationTypeKey, &kZDRKeyframedAnimationContextClass, 0},
};

// Folds all geometry types into one, so that they share a list and a run of IDs. Access to `kinds`
// and `remapInfos` by type has to go through this, or such entries are not found.
static uint32_t kindOf(uint32_t type)
{
    return HBTypeIsZDRGeometry(type) ? HBClassGetTypeID(kZDRGeometryContextClass) : type;
}

// Also names the kinds with order 0, which ZDRLibraryGetTypeForString doesn't accept. Null for a
// type outside the table.
HBString* ZDRLibraryGetStringForType(uint32_t type)
{
    type = kindOf(type);
    for (const auto& kind : kKinds) {
        if (HBClassGetTypeID(*kind.type) == type)
            return kind.name;
    }
    return nullptr;
}

uint32_t ZDRLibraryGetTypeForString(const HBString* name)
{
    for (const auto& kind : kKinds) {
        // Kinds that are not read are passed over, so "scene" gives 0 just like an unknown name.
        if (kind.order && HBEqual(kind.name, name))
            return HBClassGetTypeID(*kind.type);
    }
    return 0;
}

// Compares the type as it is, without kindOf. 0 stands both for a kind that is not read and for a
// type outside the table.
int32_t ZDRLibraryGetOrderOfType(uint32_t type)
{
    for (const auto& kind : kKinds) {
        if (HBClassGetTypeID(*kind.type) == type)
            return kind.order;
    }
    return 0;
}

uint32_t ZDRLibraryGetTypeID()
{
    return ZDRTypeRegister(kZDRLibraryContextClass);
}

uint32_t ZDRLibrarySubStorageGetTypeID()
{
    return ZDRTypeRegister(kZDRLibrarySubStorageContextClass);
}

HBRef<ZDRLibrary> ZDRLibraryCreate()
{
    return HBCreate<ZDRLibrary>();
}

ZDRLibrary* ZDRLibraryGetSharedInstance()
{
    // The reference is leaked on purpose of lifetime: the library stays until the process ends,
    // and callers don't own it.
    static ZDRLibrary* const library = ZDRLibraryCreate().leak();
    return library;
}

// Entries

static ZDRLibrarySubStorage* findKind(ZDRLibrary* library, uint32_t type)
{
    // Doesn't create the kind, unlike ZDRLibraryGetSubStorage, so mere lookups leave no empty
    // kinds behind. A null library has none.
    auto kind = library ? library->kinds.find(kindOf(type)) : nullptr;
    return kind ? kind->get() : nullptr;
}

ZDRLibrarySubStorage* ZDRLibraryGetSubStorage(ZDRLibrary* library, uint32_t type)
{
    // The lookup inserts an empty slot for a new kind, which is filled right here. The library
    // owns the result, so the pointer must not be used after ZDRLibraryRemoveAllEntries.
    HBRef<ZDRLibrarySubStorage>& kind = library->kinds[kindOf(type)];
    if (!kind) {
        kind = HBCreate<ZDRLibrarySubStorage>();
        kind->type = kindOf(type);
    }
    return kind;
}

// Adding an object twice gives the ID it already has. IDs start at 1 because 0 means "not in the
// library": the third image is put at index 2 and gets ID 3.
int64_t ZDRLibraryAddEntry(ZDRLibrary* library, HBObject* object)
{
    ZDRLibrarySubStorage* kind = ZDRLibraryGetSubStorage(library, object->typeID());
    if (int64_t known = kind->entryIDs.get(object))
        return known;
    kind->entries.push_back(object);
    auto entryID = int64_t(kind->entries.size());
    kind->entryIDs.set(object, entryID);
    auto entity = HBCast<ZDREntity>(object);
    if (HBString* identifier = entity ? ZDREntityGetID(entity) : nullptr)
        ZDRLibraryTrackID(library, identifier, entryID, object);
    return entryID;
}

// The first object to claim a document ID keeps it; later calls with that ID change nothing. When
// an entity with the ID "a" is added and then tracked as "b", both lead to it and its own ID
// becomes "b".
void ZDRLibraryTrackID(ZDRLibrary* library, HBString* documentID, int64_t entryID, HBObject* object)
{
    if (library->documentIDs.contains(documentID))
        return;
    library->documentIDs.set(documentID, object);
    // Scenes share pictures, which another thread may be saving: their own ID is not set again.
    if (HBTypeIsZDREntity(object) && ZDREntityGetID(static_cast<ZDREntity*>(object)) != documentID)
        ZDREntitySetID(static_cast<ZDREntity*>(object), documentID);
    ZDRLibraryGetSubStorage(library, object->typeID())->documentIDs.set(entryID, documentID);
}

int64_t ZDRLibraryGetEntryID(ZDRLibrary* library, HBObject* object)
{
    ZDRLibrarySubStorage* kind = object ? findKind(library, object->typeID()) : nullptr;
    return kind ? kind->entryIDs.get(object) : 0;
}

HBObject* ZDRLibraryGetEntry(ZDRLibrary* library, uint32_t type, int64_t entryID)
{
    ZDRLibrarySubStorage* kind = findKind(library, type);
    // The unsigned cast covers both ends with one comparison: ID 0 becomes -1 and so the largest
    // 64-bit number, which no list reaches.
    return kind && uint64_t(entryID - 1) < kind->entries.size()
        ? kind->entries[size_t(entryID - 1)].get()
        : nullptr;
}

bool ZDRLibraryContainsEntry(ZDRLibrary* library, HBObject* object)
{
    return ZDRLibraryGetEntryID(library, object) != 0;
}

void ZDRLibraryRemoveEntry(ZDRLibrary* library, uint32_t type, int64_t entryID)
{
    // Holds the object until the end of the function, as the tables below may let go of the last
    // reference.
    HBRef<HBObject> object = ZDRLibraryGetEntry(library, type, entryID);
    if (!object)
        return;
    ZDRLibrarySubStorage* kind = findKind(library, type);
    kind->entryIDs.remove(object.get());
    kind->documentIDs.remove(entryID);
    // The slot is emptied, not erased, because IDs are positions: after removing entry 2 of 3, the
    // third must still be found as 3. The next object added gets 4.
    kind->entries[size_t(entryID - 1)] = nullptr;
}

// The new object takes over the ID of the old one. It has to be of the same kind, since
// ZDRLibraryGetEntryID searches under the object's own type. A null object removes the entry, and
// an ID without an entry changes nothing.
void ZDRLibraryReplaceEntry(ZDRLibrary* library, uint32_t type, int64_t entryID, HBObject* object)
{
    HBRef<HBObject> old = ZDRLibraryGetEntry(library, type, entryID);
    if (!object) {
        ZDRLibraryRemoveEntry(library, type, entryID);
    } else if (old) {
        ZDRLibrarySubStorage* kind = findKind(library, type);
        kind->entryIDs.remove(old.get());
        kind->entryIDs.set(object, entryID);
        kind->entries[size_t(entryID - 1)] = object;
    }
}

void ZDRLibraryRemoveAllEntries(ZDRLibrary* library)
{
    // Numbering starts at 1 again afterwards. The serialized dictionary and the remap tables stay,
    // as they describe what was read and not the entries.
    library->kinds.clear();
    library->uniqueIDs.clear();
    library->documentIDs.clear();
    library->blocks.clear();
    library->archivedIDs.clear();
}

// An unknown kind gives an empty array, whereas ZDRLibraryCopyKinds gives null when there is
// nothing.
HBRef<HBArray> ZDRLibraryCopyEntriesWithKind(ZDRLibrary* library, uint32_t type)
{
    auto entries = HBMutableArrayCreate();
    if (ZDRLibrarySubStorage* kind = findKind(library, type)) {
        for (HBObject* entry : kind->entries)
            entries->append(entry);
    }
    return entries;
}

std::vector<HBRef<HBString>> ZDRLibraryCopyIDsWithKind(ZDRLibrary* library, uint32_t type)
{
    std::vector<HBRef<HBString>> identifiers;
    if (ZDRLibrarySubStorage* kind = findKind(library, type)) {
        for (auto [entryID, identifier] : kind->documentIDs)
            identifiers.push_back(identifier);
    }
    return identifiers;
}

HBRef<HBArray> ZDRLibraryCopyKinds(ZDRLibrary* library)
{
    if (library->kinds.empty())
        return nullptr;
    auto types = HBMutableArrayCreate();
    for (auto [type, kind] : library->kinds)
        types->append(HBNumberCreate(int32_t(type)));
    return types;
}

void ZDRLibraryApplyEntriesWithType(
    ZDRLibrary* library, uint32_t type, HBFunctionRef<void(HBObject*)> block)
{
    // Goes through a copy, so the block may add or remove entries without disturbing the loop.
    // Entries added meanwhile are not visited.
    auto entries = ZDRLibraryCopyEntriesWithKind(library, type);
    for (HBObject* entry : *entries)
        block(entry);
}

bool ZDRLibraryGetEntryInfo(ZDRLibrary* library, HBObject* object, uint32_t* type, int64_t* entryID)
{
    // Without an entry both outputs stay untouched. The type given back is the folded one, so it
    // fits the other functions here.
    int64_t found = ZDRLibraryGetEntryID(library, object);
    if (!found)
        return false;
    *type = kindOf(object->typeID());
    *entryID = found;
    return true;
}

void ZDRLibraryAddToBlock(ZDRLibrary* library, HBObject* owner, HBObject* source)
{
    HBRef<HBMutableArray>& others = library->blocks[owner];
    if (!others)
        others = HBMutableArrayCreate();
    // Compared by identity, so a source is listed once per owner, in the order of first adding.
    if (others->indexOfIdentical(source) < 0)
        others->append(source);
}

HBArray* ZDRLibraryGetOthersInBlock(const ZDRLibrary* library, HBObject* owner)
{
    auto others = library ? library->blocks.find(owner) : nullptr;
    return others ? others->get() : nullptr;
}

// Identifiers

HBObject* ZDRLibraryGetEntryWithUniqueID(ZDRLibrary* library, HBString* identifier)
{
    return identifier ? library->uniqueIDs.get(identifier).get() : nullptr;
}

HBObject* ZDRLibraryGetEntryWithDocumentID(ZDRLibrary* library, HBString* identifier)
{
    return identifier ? library->documentIDs.get(identifier).get() : nullptr;
}

bool ZDRLibraryContainsUniqueID(ZDRLibrary* library, HBString* identifier)
{
    return ZDRLibraryGetEntryWithUniqueID(library, identifier) != nullptr;
}

// Unlike any in another file. The kind before it shows that nobody has given it.
static HBRef<HBString> makeUpID(const ZDREntity* entity)
{
    auto identifier = HBCreateRandomIdentifier();
    HBString* kind = ZDRLibraryGetStringForType(entity->typeID());
    return kind ? HBStringCreateWithFormat("%@/%@", kind, identifier) : identifier;
}

// Gives an ID that no other object in this library has. When three nodes are all called "Box" and
// the first was added under it, the others get "Box-2" and "Box-3". Calling again for the same
// entity returns the same ID, because an ID that leads to the entity itself doesn't count as
// taken.
HBString* ZDRLibraryMakeArchivedID(ZDRLibrary* library, ZDREntity* entity)
{
    if (!ZDREntityGetID(entity))
        ZDREntitySetID(entity, makeUpID(entity).get());
    auto isTaken = [&](HBString* identifier) {
        HBObject* known = ZDRLibraryGetEntryWithUniqueID(library, identifier);
        if (!known)
            known = ZDRLibraryGetEntryWithDocumentID(library, identifier);
        return identifier->isEmpty() || (known && known != entity); // paths can't name an empty one
    };
    HBString* own = ZDRLibraryGetArchivedID(library, entity);
    if (!isTaken(own))
        return own;
    HBRef<HBString> free;
    int suffix = 2;
    do {
        free = HBStringCreateWithFormat("%@-%d", own, suffix++);
    } while (isTaken(free));
    // Entered as a document ID too, so that the next entity in search of a free ID finds this one
    // taken. The entity's own ID is left alone, as other libraries may hold it too.
    library->documentIDs.set(free, entity);
    library->archivedIDs.set(entity, free);
    // Read back from the table, whose reference keeps the string alive once `free` is gone.
    return ZDRLibraryGetArchivedID(library, entity);
}

HBString* ZDRLibraryGetArchivedID(const ZDRLibrary* library, const ZDREntity* entity)
{
    // Without a replacement in this library, or without a library, the entity's own ID counts.
    auto other =
        library && !library->archivedIDs.empty() ? library->archivedIDs.find(entity) : nullptr;
    return other ? other->get() : ZDREntityGetID(entity);
}

int64_t ZDRLibraryAddEntryWithUniqueID(
    ZDRLibrary* library, HBString* uniqueID, const char* documentID, HBObject* object)
{
    // A missing unique ID is only logged; the object is still added. One that is already in use
    // stays with its first object.
    if (!uniqueID)
        ZDRLogWarn("ZDRLibraryAddEntryWithUniqueID - object has no unique ID\n");
    else if (!library->uniqueIDs.contains(uniqueID))
        library->uniqueIDs.set(uniqueID, object);
    // Has to come before the tracking, which needs the entry ID. It also tracks the entity's own
    // ID first.
    int64_t entryID = ZDRLibraryAddEntry(library, object);
    if (auto identifier = documentID ? HBStringCreate(documentID) : nullptr)
        ZDRLibraryTrackID(library, identifier, entryID, object);
    return entryID;
}

// Gives "image/3" for the third image. ZDRLibraryGetEntryAndKindFromEntryIdentifier takes it apart
// again.
HBRef<HBString> ZDRLibraryCreateEntryIdentifier(int64_t entryID, uint32_t type)
{
    if (HBString* name = ZDRLibraryGetStringForType(type))
        return HBStringCreateWithFormat("%@/%d", name, entryID);
    ZDRLogErr("ZDRLibraryCreateEntryIdentifier - unknown type");
    return nullptr;
}

bool ZDRLibraryGetEntryAndKindFromEntryIdentifier(
    const HBString* identifier, int64_t* entryID, uint32_t* type)
{
    std::string_view text = identifier->text();
    size_t slash = text.find('/');
    // True only tells that there was a slash. "scene/1" returns true with type 0, so callers have
    // to check the type; without a slash the outputs stay untouched.
    if (slash == text.npos)
        return false;
    *type = ZDRLibraryGetTypeForString(HBStringCreate(text.substr(0, slash)).get());
    *entryID = HBParseInteger(text.substr(slash + 1));
    return true;
}

// Translates an ID from the file into the one in this library: if the table of images leads from 5
// to 2, archived image 5 is entry 2. Gives 0 when there is no such entry, or when the library
// holds no serialized dictionary.
int64_t ZDRLibraryGetRemappedID(ZDRLibrary* library, int64_t archivedID, uint32_t type)
{
    if (!archivedID || !library || !library->serializedDictionary)
        return 0;
    if (!ZDRLibraryGetStringForType(type)) {
        ZDRLogErr("library does not contain an entry %d with kind %d", archivedID, type);
        return 0;
    }
    auto kind = library->remapInfos.find(kindOf(type));
    int64_t entryID = kind ? kind->get(archivedID) : 0;
    if (!entryID)
        ZDRLogErr("_remapInfos does not contain an entry %@",
            ZDRLibraryCreateEntryIdentifier(archivedID, type));
    return entryID;
}

HBDictionary* ZDRLibraryGetSerializedDictionary(const ZDRLibrary* library)
{
    return library->serializedDictionary;
}

ZDRLibrary* ZDRLibraryFromOptions(const HBDictionary* options)
{
    // The library travels in the options under this key, so code that is only handed the options
    // can reach it.
    return options ? options->get<ZDRLibrary>("__library__"_hb) : nullptr;
}

void ZDRLibraryFillWithContentOfScene(ZDRLibrary* library, ZDRScene* scene, HBDictionary* options)
{
    ZDRFillLibraryForSerialization(scene, library, options);
}
