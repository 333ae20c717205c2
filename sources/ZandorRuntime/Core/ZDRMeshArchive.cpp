// Vertex data, elements and meshes in scene archives. Sources are entries of their own; the mesh
// holds their data, once for each block that they share, and its elements.

#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMeshElementInternal.h"
#include "ZandorRuntime/Core/ZDRMeshInternal.h"
#include "ZandorRuntime/Core/ZDRMeshSourceInternal.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Core/ZDRSourceAccessorInternal.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRArchiveData.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <charconv>

// Sources

static constexpr const char* kSemanticNames[kZDRMeshSemanticCount] = {
    "vertex", "normal", "color", "texcoord", "textangent", "joints", "weights", "edgeAA"};

static ZDRMeshSourceSemantic semanticNamed(const HBString* name)
{
    // Needs the exact name; the place in the table is the semantic's number. A null name skips the
    // loop and gives the unknown semantic.
    for (int i = 0; name && i < kZDRMeshSemanticCount; i++) {
        if (name->equals(kSemanticNames[i]))
            return ZDRMeshSourceSemantic(i);
    }
    return kZDRMeshSemanticUnknown;
}

// Whether the values of a source that reads another one's data are written with those.
static bool isArchivedWithOwner(const ZDRLibrary* library, const ZDRMeshSource* source)
{
    // The blocks are made by ZDRMeshFillLibraryForSerialization, so that must have run before any
    // source or mesh is written. Before it, every source would look as if it were written alone.
    const HBArray* others = ZDRLibraryGetOthersInBlock(library, source->accessor->source);
    return others && others->indexOfIdentical(source) >= 0;
}

HBRef<HBObject> ZDRMeshSourceCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto source = static_cast<ZDRMeshSource*>(object);
    auto list = HBCast<HBMutableDictionary>(
        ZDRGenericSourceCopyPropertyList(source, library, options, error));
    if (!list)
        return nullptr;
    const ZDRSourceAccessor* accessor = source->accessor;
    // A source that owns its data, or lies in its owner's block, keeps the accessor it has. One
    // that reads another's data but is written alone gets an accessor that names itself and
    // describes its values by themselves, to match the deep copy that Group::createData writes for
    // it.
    if (accessor->source != source && !isArchivedWithOwner(library, source)) {
        auto own = ZDRSourceAccessorCreate(
            accessor->baseType, accessor->componentsCountPerValue, accessor->count, 0, 0);
        own->source = source;
        list->set("accessor"_hb, ZDRCopyPropertyList(own, library, options, error));
    }
    // A semantic without a name is logged and left out of the entry. When it is read again, the
    // source has no semantic and the mesh does without it.
    if (uint32_t(source->semantic) < kZDRMeshSemanticCount)
        list->set("semantic"_hb, HBStringCreate(kSemanticNames[source->semantic]));
    else
        ZDRLogErr("_ZDRMeshSourceCopyPropertyList unsupported semantic");
    return list;
}

static bool readsMeshData(const HBDictionary* list)
{
    auto accessor = list->get<HBDictionary>("accessor"_hb);
    if (!accessor)
        return true; // the source holds its data itself
    // The accessor may name entries of other kinds as its source. Without a type, or with one that
    // is not a generic source, the values can't be read as vertex data.
    uint32_t type = ZDRLibraryGetTypeForString(accessor->get<HBString>("sourceTypeID"_hb));
    return type && HBClassIsKindOf(HBClassWithTypeID(type), &kZDRGenericSourceContextClass);
}

// Always true: a source that can't be used costs the mesh no more than that source. It stays
// without semantic and is left out when the mesh is put together.
bool ZDRMeshSourceInitWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary* options, HBRef<HBError>*)
{
    auto source = static_cast<ZDRMeshSource*>(object);
    // Set before anything can go wrong. The real semantic comes last, after the rest of the source
    // has been read, so a known semantic also says that the reading worked.
    source->semantic = kZDRMeshSemanticUnknown;
    auto list = HBCast<HBDictionary>(value);
    auto name = list ? list->get<HBString>("semantic"_hb) : nullptr;
    if (!name)
        ZDRLogErr("no meshSource deserialize => semantic in mesh source");
    else if (readsMeshData(list)
        && ZDRGenericSourceInitWithPropertyList(source, value, options, nullptr))
        source->semantic = semanticNamed(name);
    return true;
}

bool ZDRMeshSourceFinalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* value, HBRef<HBError>*)
{
    auto source = static_cast<ZDRMeshSource*>(object);
    auto list = HBCast<HBDictionary>(value);
    // A source written without an accessor has no reference to another entry to resolve. Failures
    // are passed over here too, for the reason given at the initialisation above.
    if (source->accessor && list && list->contains("accessor"_hb))
        ZDRGenericSourceFinalizeDeserialization(source, library, value, nullptr);
    return true;
}

// Elements

static constexpr const char* kElementTypeNames[] = {
    "trianglesArray", "trianglesStrip", "linesArray", "pointsArray"};

static HBNumberType numberTypeOfIndexes(uint32_t length)
{
    return length == 1 ? kHBNumberTypeChar : length == 2 ? kHBNumberTypeShort : kHBNumberTypeInt;
}

// Only what the element really has is written, since readers refuse more.
HBRef<HBObject> ZDRMeshElementCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>*)
{
    auto element = static_cast<ZDRMeshElement*>(object);
    // Used for its counts and index length alone, so the number of vertices doesn't matter and 0
    // will do.
    ZDRIndexReader reader(element, 0);
    auto list = ZDREntityCopyPropertyList(element, library, options);
    // Taken from the reader and not from the element's own count, so that the number of faces
    // agrees with the indexes written below.
    list->set("facesCount"_hb, HBNumberCreate(int32_t(reader.primitiveCount())));
    if (uint32_t(element->type) < std::size(kElementTypeNames))
        list->set("geometryElement"_hb, HBStringCreate(kElementTypeNames[element->type]));
    list->set("bytesPerIndex"_hb, HBNumberCreate(int32_t(reader.indexLength())));
    // Archives are little-endian whatever the host is. The index length sets how many bytes are
    // swapped together.
    auto indexes = ZDRCopyHostToLittleEndianRepresentationOfData(
        element->indexes, numberTypeOfIndexes(reader.indexLength()), reader.indexCount());
    // An element without indexes gets empty data instead of no key.
    list->set("indexes"_hb, indexes ? indexes : HBDataCreate(nullptr, 0));
    list->set("doubleSided"_hb, HBBooleanFor(element->doubleSided));
    return list;
}

static bool readElementType(const HBObject* value, ZDRMeshElementType* type)
{
    int32_t number;
    // The type may be a number or a name. An unknown number fails the element, while an unknown
    // name is logged and taken for a list of triangles.
    if (HBNumberGet(value, &number)) {
        *type = ZDRMeshElementType(number);
        // The cast lets one comparison refuse negative numbers as well as those past the table,
        // whose four names allow 0 to 3.
        return uint32_t(number) < std::size(kElementTypeNames);
    }
    auto name = HBCast<HBString>(value);
    if (!name)
        return false;
    for (uint32_t i = 0; i < std::size(kElementTypeNames); i++) {
        if (name->equals(kElementTypeNames[i])) {
            *type = ZDRMeshElementType(i);
            return true;
        }
    }
    ZDRLogWarn("Unknown mesh element type %@, assuming triangles array.", name);
    *type = kZDRMeshElementTriangles;
    return true;
}

static bool readIndexes(ZDRMeshElement* element, const HBDictionary* list, HBRef<HBError>* error)
{
    auto archived = list->get<HBData>("indexes"_hb);
    // Indexes may be missing when there are no faces, and just then.
    if (!archived && element->count)
        return ZDRFailAsMalformed(error, "Mesh element deserialization: no serialized indices");
    // Holds when the key is missing. A key that is there but is no number is an error, not a
    // reason to fall back to 4.
    int32_t length = 4;
    HBObject* archivedLength = list->get("bytesPerIndex"_hb);
    if (archivedLength && !HBNumberGet(archivedLength, &length))
        return ZDRFailAsMalformed(error, "Mesh element deserialization: no bytes per index");
    // Length 0 is accepted for an element without faces. With faces, a length other than 1, 2 or 4
    // fails: 3 would have no number type to read it with.
    bool isKnown = length == 1 || length == 2 || length == 4 || (!length && !element->count);
    if (!isKnown)
        return ZDRFailAsMalformed(
            error, "Mesh element deserialization: %d bytes per index", length);
    element->bytesPerIndex = uint32_t(length);
    if (!element->count)
        return true;
    // The index count follows from the count and type already set on the element, so both must be
    // read before this is called. Two faces of a triangle list need 6 indexes, 12 bytes at a
    // length of 2.
    element->indexes = ZDRCopyLittleEndianToHostRepresentationOfData(
        archived, numberTypeOfIndexes(uint32_t(length)), ZDRMeshElementGetIndexCount(element));
    return element->indexes || ZDRFailAsMalformed(error, "Could not read the indexes");
}

bool ZDRMeshElementInitWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary*, HBRef<HBError>* error)
{
    auto element = static_cast<ZDRMeshElement*>(object);
    auto list = HBCast<HBDictionary>(value);
    int32_t count;
    // A negative count has to be refused here: as an unsigned number, -1 would ask for 4294967295
    // faces.
    if (!list || !HBNumberGet(list->get("facesCount"_hb), &count) || count < 0)
        return ZDRFailAsMalformed(error, "Mesh element deserialization: no faces count");
    ZDREntityInitWithPropertyList(element, list);
    element->count = uint32_t(count);
    if (!readElementType(list->get("geometryElement"_hb), &element->type))
        return ZDRFailAsMalformed(error, "Mesh element deserialization: no mesh element type");
    if (!readIndexes(element, list, error))
        return false;
    element->doubleSided = HBIsTrue(list->get("doubleSided"_hb));
    // Comes last, because the conversion works on the type, count and indexes read above.
    return ZDRMeshElementConvertStripToTriangleList(element);
}

// Meshes: writing

// Shorts become floats, whose unit is always 1.
static bool isScaledForArchive(const ZDRMeshSource* source)
{
    ZDRBaseType type = source->accessor->baseType;
    // True when the archive uses another base type than the source and a step of 1 in the source's
    // numbers does not stand for 1. Converting the numbers alone would then lose the scale.
    return ZDRArchivedBaseType(type) != type && ZDRUnitOfComponents(source->semantic, type) != 1;
}

// The source of the mesh whose data this one reads, when both can be written as one block.
static ZDRMeshSource* findOwner(const ZDRMesh* mesh, const ZDRMeshSource* source)
{
    auto owner = HBCast<ZDRMeshSource>(source->accessor->source);
    // A block is laid out from its owner's data, so the owner must really hold data, be in this
    // mesh and have as many values. Scaled sources stay out, since they are written from a copy of
    // their own. Where one condition fails, the source is written by itself with its values
    // copied.
    bool isShared = owner && owner != source && !source->data && ZDRGenericSourceIsPrimary(owner)
        && ZDRMeshGetInputSetForSource(mesh, owner) >= 0
        && ZDRMeshSourceGetCount(owner) == ZDRMeshSourceGetCount(source)
        && !isScaledForArchive(owner) && !isScaledForArchive(source);
    return isShared ? owner : nullptr;
}

void ZDRMeshFillLibraryForSerialization(HBObject* object, ZDRLibrary* library, HBDictionary*)
{
    auto mesh = static_cast<ZDRMesh*>(object);
    auto sources = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(sources)) {
        // Without an accessor there is nothing to describe. The source gets no entry here, and
        // ZDRMeshCopyPropertyList passes over sources whose entry ID is 0.
        if (!source->accessor)
            continue;
        // Comes for every source with an accessor, also those that join a block: the block shares
        // data, not the entry.
        ZDRLibraryAddEntry(library, source);
        if (ZDRMeshSource* owner = findOwner(mesh, source))
            ZDRLibraryAddToBlock(library, owner, source);
    }
}

static HBRef<ZDRMeshSource> createScaledCopy(const ZDRMeshSource* source)
{
    ZDRVertexReader reader(source);
    auto components = int(reader.componentCount());
    auto copy = ZDRMeshSourceCreateMutable(
        nullptr, source->semantic, reader.count(), components, kHBNumberTypeFloat);
    ZDRVertexWriter writer(copy);
    // One buffer for all vertices. The values pass through doubles, which hold every float and
    // short exactly.
    std::vector<double> numbers(size_t(components), 0);
    for (int64_t i = 0; i < reader.count(); i++) {
        reader.read(i, numbers.data(), components);
        writer.write(i, numbers.data(), components);
    }
    return copy;
}

namespace {

// One block of data on its way into the archive. The two lists run side by side: the accessor and
// the entry ID of a member are at the same place in both.
struct Group {
    // Not retained: the array of sources that the groups are made from has to outlive them, as it
    // does in ZDRMeshCopyPropertyList.
    ZDRMeshSource* owner;
    HBRef<HBMutableArray> accessors = HBMutableArrayCreate();
    HBRef<HBMutableArray> entryIDs = HBMutableArrayCreate();

    void add(ZDRLibrary* library, ZDRMeshSource* source)
    {
        accessors->append(source->accessor);
        entryIDs->append(HBNumberCreate(int32_t(ZDRLibraryGetEntryID(library, source))));
    }

    HBRef<HBData> createData() const
    {
        // Holds a reference, so that a copy made below lives until its bytes have been written.
        HBRef<ZDRMeshSource> source = owner;
        // In both cases that need a copy the owner is alone in its group: findOwner accepts no
        // owner that is scaled, and none without data of its own.
        if (isScaledForArchive(owner))
            source = createScaledCopy(owner);
        else if (!owner->data)
            source = ZDRMeshSourceCreateDeepCopy(owner);
        if (source == owner)
            return ZDRGenericSourceCreateSerializedDataWithAccessors(owner, accessors);
        if (!source)
            return nullptr;
        // The copy has a layout of its own, so it is written with its own accessor. The group's
        // list still describes the data the copy was made from.
        auto own = HBArrayCreate({source->accessor});
        return ZDRGenericSourceCreateSerializedDataWithAccessors(source, own);
    }
};

} // namespace

// A block has all that share it in the archive, also those of other meshes: readers lay the data
// out anew for each mesh that names its owner.
static std::vector<Group> groupSources(ZDRLibrary* library, const HBArray* sources)
{
    std::vector<Group> groups;
    for (ZDRMeshSource* owner : HBEach<ZDRMeshSource>(sources)) {
        // A source that lies in another's block is written there and starts no group.
        if (!owner->accessor || isArchivedWithOwner(library, owner))
            continue;
        std::vector<ZDRMeshSource*> members{owner}; // as they lie in the block
        const HBArray* others = ZDRLibraryGetOthersInBlock(library, owner);
        for (int64_t i = 0; others && i < others->count(); i++)
            members.push_back(others->at<ZDRMeshSource>(i));
        // Owners need not come first in the data: with the owner at offset 12 and another member
        // at 0, the other leads. Stable, so at equal offsets the owner stays in front.
        std::ranges::stable_sort(
            members, {}, [](const ZDRMeshSource* member) { return member->accessor->offset; });
        // The list that add fills names the owner as well, at its place among the others. Reading
        // allows for that by leaving the owner out of its checks and flags.
        groups.push_back({owner});
        for (ZDRMeshSource* member : members)
            groups.back().add(library, member);
    }
    return groups;
}

HBRef<HBObject> ZDRMeshCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto mesh = static_cast<ZDRMesh*>(object);
    auto list = ZDREntityCopyPropertyList(mesh, library, options);
    auto sources = ZDRMeshCopyAllSources(mesh);
    auto entryIDs = HBMutableArrayCreate();
    for (HBObject* source : *sources) {
        if (auto entryID = int32_t(ZDRLibraryGetEntryID(library, source)))
            entryIDs->append(HBNumberCreate(entryID));
    }
    auto infos = HBMutableDictionaryCreate();
    for (const Group& group : groupSources(library, sources)) {
        auto data = group.createData();
        if (!data)
            continue;
        // Each block is found under the entry ID of its owner, written as decimal text; findGroup
        // turns it back into a number.
        auto entryID = std::to_string(ZDRLibraryGetEntryID(library, group.owner));
        infos->set(HBStringCreate(entryID).get(),
            HBDictionaryCreate({{"data"_hb, data}, {"subIDs"_hb, group.entryIDs}}));
    }
    auto elements = HBMutableArrayCreate();
    for (HBObject* element : *mesh->elements)
        elements->append(ZDRCopyPropertyList(element, library, options, error));

    list->set("sources"_hb, entryIDs);
    list->set("primarySourcesInfo"_hb, infos);
    list->set("geometryElements"_hb, elements);
    // Shifts the mask down to plain numbers: the default flags 0x18 are written as 3.
    int32_t mask = (mesh->flags & kZDRMeshVerticesMask) >> kZDRMeshVerticesMaskShift;
    list->set("verticesMask"_hb, HBNumberCreate(mask));
    return list;
}

// Meshes: reading

// Before there was a mask: the second byte of each number is a semantic.
static uint32_t maskOfSourceLocators(const HBArray* locators)
{
    // Logged once for the whole process, however many archives have such locators.
    static std::atomic_flag said;
    uint32_t mask = 0;
    for (HBObject* locator : *locators) {
        int64_t number;
        // The shift comes first, then the masks: 0x0300 names semantic 3 and sets bit 3, which
        // adds 8. The mask of 31 is needed because a shift by 32 or more is undefined for a number
        // of 32 bits.
        if (HBNumberGet(locator, &number))
            mask |= 1u << (number >> 8 & 0xFF & 31);
        else if (!said.test_and_set())
            ZDRLogErr("Could not deserialize a source locator in %@", locators);
    }
    return mask;
}

bool ZDRMeshInitWithPropertyList(HBObject* object, HBObject* value, HBDictionary*, HBRef<HBError>*)
{
    auto mesh = static_cast<ZDRMesh*>(object);
    auto list = HBCast<HBDictionary>(value);
    // Accepted as it stands: readMesh finds no sources in such an entry later and reports the
    // error there.
    if (!list)
        return true;
    ZDREntityInitWithPropertyList(mesh, list);
    int32_t mask;
    // The old locators come before the mask when an archive has both. With neither, the mesh keeps
    // its default of 3.
    if (auto locators = list->get<HBArray>("baseSourceLocators"_hb))
        mask = int32_t(maskOfSourceLocators(locators));
    else if (!HBNumberGet(list->get("verticesMask"_hb), &mask))
        return true;
    mesh->flags &= ~kZDRMeshVerticesMask;
    // Cut to its four bits after the shift, so a larger number from the file can't set the flags
    // beside it: 0x1F becomes 0xF8 and then 0x78.
    mesh->flags |= mask << kZDRMeshVerticesMaskShift & kZDRMeshVerticesMask;
    return true;
}

static ZDRMeshSource* findSource(ZDRLibrary* library, int64_t archivedID)
{
    uint32_t type = HBClassGetTypeID(kZDRMeshSourceContextClass);
    // The ID in the archive need not be the one the entry has in this library, so it is translated
    // first. An entry that is no mesh source gives null.
    int64_t entryID = ZDRLibraryGetRemappedID(library, archivedID, type);
    return HBCast<ZDRMeshSource>(ZDRLibraryGetEntry(library, type, entryID));
}

// Tools make room for a value at every vertex, also in sources that have none: its length must not
// be the file's choice. Nothing is larger than a matrix of doubles.
static bool hasValuesOfVertices(const ZDRMeshSource* source)
{
    // 16 doubles of 8 bytes, so 128 bytes for a value at most.
    constexpr int64_t kLargestValue = 16 * sizeof(double);
    return source->accessor
        && ZDRSourceAccessorGetPlatformValueLength(source->accessor) <= kLargestValue;
}

static bool addSource(ZDRMesh* mesh, ZDRLibrary* library, HBObject* archived, HBRef<HBError>* error)
{
    HBRef<ZDRMeshSource> source;
    int64_t archivedID;
    // Sources are entry IDs, or are written out in place. An ID that leads nowhere fails the whole
    // mesh, since the archive contradicts itself; a source that is there but can't be used is just
    // left out.
    if (HBNumberGet(archived, &archivedID)) {
        source = findSource(library, archivedID);
        if (!source)
            return ZDRFailAsMalformed(
                error, "Mesh deserialization: cannot find the specified source");
    } else {
        source = ZDRMeshSourceCreate();
        // The result tells nothing, as reading a source succeeds in any case. One that failed has
        // no semantic and is turned away by ZDRMeshAddSource below.
        ZDRInitWithPropertyList(source, archived, nullptr, nullptr);
    }
    if (!hasValuesOfVertices(source) || ZDRMeshAddSource(mesh, source) < 0)
        ZDRLogWarn("Mesh deserialization: left out a source that can't be used");
    return true;
}

static bool findGroup(ZDRLibrary* library, const HBObject* key, const HBDictionary* info,
    std::vector<ZDRMeshSource*>* members)
{
    auto text = HBCast<HBString>(key)->text();
    int64_t archivedID = 0;
    // Leaves the ID at 0 when the text does not begin with a number.
    std::from_chars(text.data(), text.data() + text.size(), archivedID);
    // The owner goes in front, whatever its place in the block. If subIDs names it too, it is in
    // the list twice, and readGroup expects that.
    members->push_back(findSource(library, archivedID));
    if (!members->front()) {
        ZDRLogErr("Cannot find the specified primary source");
        return false;
    }
    auto subIDs = info ? info->get<HBArray>("subIDs"_hb) : nullptr;
    for (int64_t i = 0; subIDs && i < subIDs->count(); i++) {
        ZDRMeshSource* member =
            HBNumberGet(subIDs->at(i), &archivedID) ? findSource(library, archivedID) : nullptr;
        if (!member) {
            ZDRLogErr("Cannot find the specified source");
            return false;
        }
        members->push_back(member);
    }
    // Fails when there is no list of members, so a caller that gets true knows that info is not
    // null.
    return subIDs;
}

// Lets the first source own the data and the others read it. False when the data does not hold what
// they describe, or when others read one of them already.
static bool readGroup(std::span<ZDRMeshSource* const> members, const HBData* archived)
{
    ZDRMeshSource* owner = members.front();
    auto accessors = HBMutableArrayCreate();
    for (ZDRMeshSource* member : members.subspan(1)) {
        // If other sources read this member's data, making it a reader of the new owner would take
        // their data away. The owner may be among the members itself and is let through.
        bool isOwnerOfAnother = member != owner && member->flags & kZDRGenericSourceIsShared;
        // All members are tested before the first one is changed, so a group refused here leaves
        // its sources as they were.
        if (!member->accessor || isOwnerOfAnother)
            return false;
        accessors->append(member->accessor);
    }
    auto data = archived && owner->accessor
        ? ZDRGenericSourceCreateDeserializedDataWithAccessors(owner, archived, accessors)
        : nullptr;
    if (!data)
        return false;
    ZDRSourceAccessorsConvertToCurrentPlatform(accessors);
    for (ZDRMeshSource* member : members) {
        member->data = nullptr;
        member->accessor->source = owner;
        ZDRGenericSourceSetAccessor(member, member->accessor);
        // Marks the owner as read by others, which is what the test above looks for when a later
        // block names it as a member.
        if (member != owner)
            owner->flags |= kZDRGenericSourceIsShared;
    }
    // Set after the loop, since the loop clears the data of every member and the owner is one of
    // them.
    owner->data = data;
    return true;
}

static bool readSourceData(ZDRMesh* mesh, ZDRLibrary* library, const HBDictionary* infos)
{
    for (auto [key, value] : *infos) {
        auto info = HBCast<HBDictionary>(value);
        std::vector<ZDRMeshSource*> members;
        if (!findGroup(library, key, info, &members))
            return false;
        // A member that can't be found fails the whole mesh, while data that doesn't fit costs
        // just the sources of this block.
        if (readGroup(members, info->get<HBData>("data"_hb)))
            continue;
        ZDRLogWarn("Mesh deserialization: left out sources that their data does not hold");
        // Does nothing for members that are not in this mesh, or that come a second time in the
        // list.
        for (ZDRMeshSource* member : members)
            ZDRMeshRemoveSource(mesh, member);
    }
    return true;
}

static bool readElements(ZDRMesh* mesh, const HBArray* archived, HBRef<HBError>* error)
{
    // A mesh without a list of elements is accepted and has none.
    for (int64_t i = 0; archived && i < archived->count(); i++) {
        auto element = ZDRMeshElementCreate();
        if (!ZDRInitWithPropertyList(element, archived->at(i), nullptr, error))
            return ZDRFailAsMalformed(error, "Mesh deserialization: cannot init a mesh element");
        ZDRMeshAppendElement(mesh, element);
    }
    return true;
}

static bool readMesh(
    ZDRMesh* mesh, ZDRLibrary* library, const HBDictionary* list, HBRef<HBError>* error)
{
    auto sources = list ? list->get<HBArray>("sources"_hb) : nullptr;
    if (!sources)
        return ZDRFailAsMalformed(
            error, "Mesh deserialization: cannot find the sources in %@", list);
    // The sources must be in the mesh before their data is read, since readSourceData takes out
    // those whose data doesn't fit.
    for (HBObject* source : *sources) {
        if (!addSource(mesh, library, source, error))
            return false;
    }
    auto infos = list->get<HBDictionary>("primarySourcesInfo"_hb);
    if (infos && !readSourceData(mesh, library, infos))
        return ZDRFailAsMalformed(error, "Mesh deserialization: cannot deserialize a source");
    // The indexes are not compared with the vertices yet: that waits for
    // ZDRMeshFinishDeserialization, which runs when all meshes are there.
    return readElements(mesh, list->get<HBArray>("geometryElements"_hb), error);
}

static void empty(ZDRMesh* mesh)
{
    auto sources = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(sources))
        ZDRMeshRemoveSource(mesh, source);
    ZDRMeshRemoveAllElements(mesh);
    // Needed by itself: removing sources does not touch the bounding volumes. It also tells the
    // geometries that show the mesh.
    ZDRMeshResetBoundingVolumes(mesh);
}

bool ZDRMeshFinalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error)
{
    auto mesh = static_cast<ZDRMesh*>(object);
    bool isWhole = readMesh(mesh, library, HBCast<HBDictionary>(list), error);
    // Nothing half read stays behind: a mesh that failed has neither sources nor elements.
    if (!isWhole)
        empty(mesh);
    return isWhole;
}

static bool hasAllVertices(const ZDRMeshElement* element, int64_t vertexCount)
{
    ZDRIndexReader reader(element, vertexCount);
    // Stops at the first index that names no vertex. An element without indexes passes, whatever
    // the vertex count.
    for (int64_t i = 0; i < reader.indexCount(); i++) {
        if (!reader.hasVertex(reader[i]))
            return false;
    }
    return true;
}

bool ZDRMeshFinishDeserialization(ZDRMesh* mesh, HBRef<HBError>* error)
{
    auto sources = ZDRMeshCopyAllSources(mesh);
    for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(sources)) {
        // Compares the values that can be read from the data with the number the source claims to
        // have. A claim that the data doesn't bear out costs the source its place in the mesh.
        if (ZDRVertexReader(source).count() == ZDRMeshSourceGetCount(source))
            continue;
        ZDRLogWarn("Mesh deserialization: left out a source that its data does not hold");
        ZDRMeshRemoveSource(mesh, source);
    }
    // Counted after the removals above, as they may have taken out the first vertex source and
    // moved another into its place.
    int64_t vertexCount = ZDRVertexReader(ZDRMeshGetVertices(mesh)).count();
    for (ZDRMeshElement* element : HBEach<ZDRMeshElement>(mesh->elements)) {
        if (hasAllVertices(element, vertexCount))
            continue;
        // One bad index costs the whole mesh, not just its element, so the elements that remain
        // after a success name existing vertices throughout.
        empty(mesh);
        return ZDRFailAsMalformed(
            error, "Mesh deserialization: an element names a vertex that is not there");
    }
    return true;
}
