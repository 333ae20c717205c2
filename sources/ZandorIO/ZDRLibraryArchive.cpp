// {"libraryStorage": {name of a kind: {entry ID: the entry's list}, "effect": {material ID: its
// effect}}}

#include "Host/Base/HBArray.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBURL.h"
#include "ZandorIO/ZDRLibraryInternal.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Primitives/ZDRFloor.h"

#include <algorithm>

static HBString* const kStorageKey = "libraryStorage"_hb;

// Writing

template <class CopyList>
static HBRef<HBDictionary> copyEntries(const ZDRLibrarySubStorage* kind, CopyList copyList)
{
    // An entry's key is its index plus one, and gaps stay: with the second of three entries
    // removed, the keys are "1" and "3", the same as the entry IDs.
    auto lists = HBMutableDictionaryCreate();
    for (size_t i = 0; i < kind->entries.size(); i++) {
        HBRef<HBObject> list = kind->entries[i] ? copyList(kind->entries[i].get()) : nullptr;
        // An entry that yields no list is left out, while the others are still written.
        if (list)
            lists->set(HBStringCreate(std::to_string(i + 1)).get(), list.get());
    }
    return lists;
}

// The entries come from the library passed as object; the library parameter is just handed on to
// them. A kind without an archive name, or one that isn't serializable, is logged and skipped, so
// the rest still gets written.
HBRef<HBObject> ZDRLibraryCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto self = static_cast<ZDRLibrary*>(object);
    auto storage = HBMutableDictionaryCreate();
    for (auto [type, kind] : self->kinds) {
        HBString* name = ZDRLibraryGetStringForType(type);
        if (!name)
            ZDRLogErr("unknown type: %d\n", type);
        else if (!ZDRTypeConformsToProtocol(type, kZDRProtocolSerializable))
            ZDRLogErr("type %d is not serializable\n", type);
        else
            storage->set(name, copyEntries(kind, [&](HBObject* entry) {
                return ZDRCopyPropertyList(entry, library, options, error);
            }));
    }
    // Effects come from a second pass over the materials. Both passes number their entries in
    // copyEntries, so the effect of material 3 lies under "3" as well.
    auto materials = self->kinds.find(HBClassGetTypeID(kZDRMaterialContextClass));
    if (materials)
        storage->set(
            kZDREffectTypeKey, copyEntries(*materials, [&](HBObject* entry) -> HBRef<HBObject> {
                return ZDRMaterialCopyEffectPropertyList(
                    static_cast<ZDRMaterial*>(entry), library, options);
            }));
    return HBDictionaryCreate({{kStorageKey, storage}});
}

// Reading

namespace {

// Makes objects from the lists of one archive and enters them into the library. References between
// objects are not resolved here: what that needs is left in remapInfos and propertyLists for the
// finalization.
class Reader {
public:
    Reader(ZDRLibrary* library, HBDictionary* context, HBRef<HBError>* error)
        : library(library)
        , context(context)
        , error(error)
    {
    }

    bool read(const HBDictionary* storage);

private:
    void readKind(uint32_t type, HBString* name, const HBDictionary* lists);
    HBRef<HBObject> readEntry(uint32_t type, HBObject* list);
    HBRef<HBObject> findKnownImage(const HBDictionary* list);
    void add(HBObject* object, HBObject* list, int64_t archivedID);
    void addMembers(ZDRAnimationGroup* group);
    void nameTheNameless();

    ZDRLibrary* library;
    HBDictionary* context;
    HBRef<HBError>* error;
    std::vector<HBRef<HBObject>> nameless;
    // Turns false with the first entry that can't be made and stays so; the reading itself goes
    // on.
    bool isComplete = true;
};

} // namespace

// Null for objects that aren't entities as well as for entities without an ID, so both kinds end
// up among the nameless.
static HBString* identifierOf(HBObject* object)
{
    auto entity = HBCast<ZDREntity>(object);
    return entity ? ZDREntityGetID(entity) : nullptr;
}

bool Reader::read(const HBDictionary* storage)
{
    struct Kind {
        uint32_t type;
        HBString* name;
        HBDictionary* lists;
    };
    // Collected before anything is made, as the order of a dictionary says nothing about which
    // kinds must be read first.
    std::vector<Kind> kinds;
    for (auto [key, value] : *storage) {
        auto name = HBCast<HBString>(key);
        uint32_t type = name ? ZDRLibraryGetTypeForString(name) : 0;
        auto lists = HBCast<HBDictionary>(value);
        // Unknown names and values that aren't dictionaries are passed over without making the
        // load incomplete.
        if (!type || !lists)
            continue;
        // readEntry calls create unchecked, so a type without it must not get any further than
        // this.
        if (HBClassWithTypeID(type)->create)
            kinds.push_back({type, name, lists});
        else
            ZDRLogWarn("Library: entries of the type %@ are left out", name);
    }
    std::ranges::stable_sort(
        kinds, {}, [](const Kind& kind) { return ZDRLibraryGetOrderOfType(kind.type); });
    for (const Kind& kind : kinds)
        readKind(kind.type, kind.name, kind.lists);
    nameTheNameless();
    return isComplete;
}

// An entry that fails makes the result incomplete but doesn't keep the following ones from being
// read.
void Reader::readKind(uint32_t type, HBString* name, const HBDictionary* lists)
{
    for (auto [key, list] : *lists) {
        auto text = HBCast<HBString>(key);
        // A key that isn't text gives 0, which is no entry's number, since those start at 1.
        int64_t archivedID = text ? HBParseInteger(text->text()) : 0;
        auto object = readEntry(type, list);
        if (object) {
            add(object, list, archivedID);
            continue;
        }
        ZDRLogErr("Library: could not deserialize the substorage for the type %@", name);
        isComplete = false;
    }
}

HBRef<HBObject> Reader::readEntry(uint32_t type, HBObject* list)
{
    auto dictionary = HBCast<HBDictionary>(list);
    if (!dictionary)
        return nullptr;
    // An image that is already loaded is shared instead of being made a second time. Its list
    // isn't applied here, but add() still files it under its archived ID, so that references to it
    // can be resolved.
    if (type == HBClassGetTypeID(kZDRImageContextClass)) {
        if (auto known = findKnownImage(dictionary))
            return known;
    }
    // Floors lie among the geometries in an archive, so the type alone doesn't tell which class to
    // create; the content of the list does.
    bool isFloor =
        type == HBClassGetTypeID(kZDRGeometryContextClass) && ZDRFloorIsInPropertyList(dictionary);
    auto object = isFloor ? HBCreate<ZDRFloor>() : HBClassWithTypeID(type)->create();
    return ZDRInitWithPropertyList(object, list, context, error) ? object : nullptr;
}

// Looks for the image under the absolute URL made of the enclosing folder and the relative path.
// The result is null, and readEntry then makes a new image, when the context names no folder, when
// the path is missing or absolute, or when nothing is cached.
HBRef<HBObject> Reader::findKnownImage(const HBDictionary* list)
{
    auto folder = context ? context->get<HBURL>(kZDRIOSerializationEnclosingFolderURLKey) : nullptr;
    auto path = list->get<HBString>("imageRelativePath"_hb);
    if (!folder || !path || path->hasPrefix("/"))
        return nullptr;
    auto url = HBURLCreateWithPathInFolder(path->text(), folder);
    url = url ? url->copyAbsoluteURL() : nullptr;
    // What safe mode refuses may still be there from another load.
    if (url && HBIsTrue(context->get(kZDRIOSceneSourceUseSafeMode)))
        url = ZDRIOCopyResolvedImageURL(url, context);
    return url ? ZDRImageGetCachedImageForSource(url) : nullptr;
}

void Reader::add(HBObject* object, HBObject* list, int64_t archivedID)
{
    int64_t entryID = ZDRLibraryAddEntry(library, object);
    // The type of the storage may differ from that of the object: a floor is filed with the
    // geometries, and its remapping must be found there too.
    uint32_t kind = ZDRLibraryGetSubStorage(library, object->typeID())->type;
    // The library may give out another number than the archive had. If the archive has just the
    // entries "1" and "3", the latter may become entry 2, and a reference to 3 must then lead to
    // 2.
    library->remapInfos[kind].set(archivedID, entryID);
    // finalizeEntriesOf hands the same list to the object once more, when everything it can refer
    // to exists.
    library->propertyLists.set(object, list);
    if (!identifierOf(object))
        nameless.push_back(object);
    if (auto group = HBCast<ZDRAnimationGroup>(object))
        addMembers(group);
}

// Enters the animations of the group's channels and, level by level, its subgroups. They were made
// along with the group, so no archived ID or list is noted for them here.
void Reader::addMembers(ZDRAnimationGroup* group)
{
    auto addNamed = [this](HBObject* object) {
        ZDRLibraryAddEntry(library, object);
        if (!identifierOf(object))
            nameless.push_back(object);
    };
    for (ZDRAnimationChannel* channel : HBEach<ZDRAnimationChannel>(group->channels)) {
        if (ZDRAnimation* animation = channel->animation)
            addNamed(animation);
    }
    for (ZDRAnimationGroup* subGroup : HBEach<ZDRAnimationGroup>(group->subGroups)) {
        addNamed(subGroup);
        addMembers(subGroup);
    }
}

// Only now are all identifiers known that the archive holds: a name that is made up must not be
// that of another object, whose animations it would take.
void Reader::nameTheNameless()
{
    for (const auto& object : nameless) {
        int64_t entryID = ZDRLibraryGetEntryID(library, object);
        auto identifier = ZDRLibraryCreateEntryIdentifier(entryID, object->typeID());
        if (!identifier)
            continue;
        HBRef<HBString> free = identifier;
        // If "node/12" is taken, "node/12-2" is tried, then "node/12-3" and so on. The name is
        // tracked before the next object gets its turn, so that two made-up names don't meet
        // either.
        for (int suffix = 2; library->documentIDs.contains(free); suffix++)
            free = HBStringCreateWithFormat("%@-%d", identifier, suffix);
        ZDRLibraryTrackID(library, free, entryID, object);
    }
}

// The first of two steps; ZDRLibraryFinalizeDeserialization is the second. It fails when the
// storage is missing or an entry couldn't be made, yet the entries that were made stay in the
// library.
bool ZDRLibraryInitWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary* context, HBRef<HBError>* error)
{
    auto library = static_cast<ZDRLibrary*>(object);
    auto list = HBCast<HBDictionary>(value);
    HBRef<HBDictionary> storage = list ? list->get<HBDictionary>(kStorageKey) : nullptr;
    // Remappings left from an earlier archive would lead the IDs of this one to the wrong entries.
    ZDRLibraryForgetArchive(library);
    library->serializedDictionary = storage ? storage : HBDictionaryCreate();
    return storage && Reader(library, context, error).read(storage);
}

// Meshes may share their sources, so all of them must be there first.
static bool finishMeshes(ZDRLibrary* library, HBRef<HBError>* error)
{
    bool isComplete = true;
    auto meshes = ZDRLibraryCopyEntriesWithKind(library, HBClassGetTypeID(kZDRMeshContextClass));
    // The operator &= doesn't short-circuit, so the remaining meshes are finished even after one
    // has failed.
    for (ZDRMesh* mesh : HBEach<ZDRMesh>(meshes))
        isComplete &= ZDRMeshFinishDeserialization(mesh, error);
    return isComplete;
}

static bool finalizeEntriesOf(
    const ZDRLibrarySubStorage* kind, ZDRLibrary* library, HBRef<HBError>* error)
{
    bool isComplete = true;
    for (size_t i = 0; i < kind->entries.size(); i++) {
        // The index and the reference held here stay valid even if finalizing an entry adds others
        // to the vector.
        HBRef<HBObject> entry = kind->entries[i];
        if (!entry || !ZDRTypeConformsToProtocol(entry->typeID(), kZDRProtocolSerializable))
            continue;
        // Null for entries without a noted list, such as those that the library held before this
        // archive was read.
        HBRef<HBObject> list = library->propertyLists.get(entry.get());
        if (ZDRFinalizeDeserialization(entry, library, list, error))
            continue;
        isComplete = ZDRFailAsMalformed(
            error, "Library Deserialization: cannot finalize the deserialization of %@", entry);
    }
    return isComplete;
}

// Turns the references of each entry into objects, in the order of reading. What uses meshes finds
// them checked.
static bool finalizeEntries(ZDRLibrary* library, HBRef<HBError>* error)
{
    std::vector<ZDRLibrarySubStorage*> kinds;
    for (auto [type, kind] : library->kinds)
        kinds.push_back(kind);
    std::ranges::stable_sort(kinds, {},
        [](const ZDRLibrarySubStorage* kind) { return ZDRLibraryGetOrderOfType(kind->type); });
    // The kinds fall into two parts: those up to the mesh elements in reading order, and those
    // after them. With orders 1, 2, 3 and 5 and the mesh elements at 3, users would point to the
    // kind with 5. partition_point relies on the sorting above.
    int32_t lastOfMeshes = ZDRLibraryGetOrderOfType(HBClassGetTypeID(kZDRMeshElementContextClass));
    auto isPartOfMeshes = [lastOfMeshes](const ZDRLibrarySubStorage* kind) {
        return ZDRLibraryGetOrderOfType(kind->type) <= lastOfMeshes;
    };
    auto users = std::ranges::partition_point(kinds, isPartOfMeshes);
    bool isComplete = true;
    for (auto kind = kinds.begin(); kind != users; kind++)
        isComplete &= finalizeEntriesOf(*kind, library, error);
    // Must stand between the two loops: the sources and elements have been finalized by now, and
    // the kinds that follow may rely on finished meshes.
    isComplete &= finishMeshes(library, error);
    for (auto kind = users; kind != kinds.end(); kind++)
        isComplete &= finalizeEntriesOf(*kind, library, error);
    return isComplete;
}

bool ZDRLibraryFinalizeDeserialization(
    HBObject* object, ZDRLibrary*, HBObject*, HBRef<HBError>* error)
{
    auto library = static_cast<ZDRLibrary*>(object);
    bool isComplete = finalizeEntries(library, error);
    if (!isComplete)
        ZDRLogErr("Library deserialization: could not finalize the deserialization of a "
                  "substorage");
    // Done after a failure, too. From here on archived IDs can't be resolved any more, so whatever
    // refers to entries by them, such as the scene, must be finalized earlier.
    ZDRLibraryForgetArchive(library);
    return isComplete;
}

// Entries and their identifiers stay. The keys of propertyLists are plain pointers that don't keep
// their objects alive, so a table left behind could match a later object at the same address.
void ZDRLibraryForgetArchive(ZDRLibrary* library)
{
    library->propertyLists.clear();
    library->remapInfos.clear();
    library->serializedDictionary = nullptr;
}
