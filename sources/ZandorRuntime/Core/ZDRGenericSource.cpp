/*
 * Holds the values of a mesh as data and an accessor that describes how they lie in it. The
 * accessor may read the source's own data or that of another source, which is then kept through
 * `dataOwner`; this has to be brought up to date whenever the accessor or its source changes.
 * Copies either carry the data over whole or pack the values they need. Archives are read in two
 * steps: the property list gives each source an accessor that reads the source itself, and
 * finalizing then settles which sources may read another.
 */
#include "ZandorRuntime/Core/ZDRGenericSource.h"

#include "Host/Base/HBBox.h"
#include "ZandorRuntime/Core/ZDRComponent.h"
#include "ZandorRuntime/Core/ZDREntityModelPath.h"
#include "ZandorRuntime/Core/ZDRSourceAccessorInternal.h"
#include "ZandorRuntime/Foundation/ZDRArchiveData.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <cstring>

static HBString* const kDelegationBlockKey = "delegationBlock"_hb;

static HBRef<HBString> copyDescription(const HBObject* source)
{
    return HBStringCreateWithFormat("<ZDRGenericSource %lx>", reinterpret_cast<uintptr_t>(source));
}

static void setValue(HBObject* object, void* address, const void* bytes, int64_t length)
{
    // The bytes are in place before the block runs, so it sees the new value. They may overlap the
    // address.
    std::memmove(address, bytes, size_t(length));
    auto source = static_cast<ZDRGenericSource*>(object);
    if (!(source->flags & kZDRGenericSourceHasDelegationBlock))
        return;
    // Kept, since it may replace itself.
    HBRef<HBObject> block = ZDREntityGetAttribute(source, kDelegationBlockKey);
    if (auto function = HBCallableGet<ZDRGenericSourceDelegationBlock>(block))
        (*function)(source);
}

static HBObject* searchByID(HBObject* source, HBObject* identifier)
{
    bool isIt = ZDREqual(static_cast<ZDRGenericSource*>(source)->identifier, identifier);
    return isIt ? source : nullptr;
}

static void finalize(HBObject* object)
{
    // The accessor may live on.
    auto source = static_cast<ZDRGenericSource*>(object);
    // An accessor that reads another source is left alone, since its values are still there.
    // Sources that read this one need no care here: their `dataOwner` keeps it alive.
    if (source->accessor && source->accessor->source == source)
        source->accessor->source = nullptr;
}

// "[3]", "weights(3)" or "3".
static int64_t indexIn(std::string_view word)
{
    // In "weights(3)" there is no square bracket, so the round ones count: they are at 7 and 9,
    // and one character from 8 on is parsed. A bracket that is never closed counts as none.
    for (std::string_view brackets : {"[]", "()"}) {
        size_t begin = word.find(brackets[0]);
        size_t end = begin == word.npos ? word.npos : word.find(brackets[1], begin);
        if (end != word.npos)
            return HBParseInteger(word.substr(begin + 1, end - begin - 1));
    }
    return HBParseInteger(word);
}

void ZDRResolveSourceIndexPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    auto source = static_cast<ZDRGenericSource*>(object);
    // The owner is named even when no value is found. The address and the base type then stay as
    // the caller had them.
    result->owner = source;
    const ZDRSourceAccessor* accessor = source->accessor;
    if (path.isAtEnd() || !accessor)
        return;
    int64_t index = indexIn(path.word());
    // Both checks are needed: the data may go on after the last value that the accessor counts, or
    // end before it.
    if (index >= accessor->count || !ZDRSourceAccessorHoldsValues(accessor, index, 1))
        return;
    result->address = ZDRSourceAccessorGetMutableValuePtrAtIndex(accessor, index);
    result->baseType = accessor->baseType;
}

static constexpr ZDRProtocolWords protocols{
    .setValue = setValue,
    .resolveModelPath = ZDRResolveSourceIndexPath,
    .searchByID = searchByID,
    .initWithPropertyList = ZDRGenericSourceInitWithPropertyList,
    .copyPropertyList = ZDRGenericSourceCopyPropertyList,
    .finalizeDeserialization = ZDRGenericSourceFinalizeDeserialization,
};

constinit HBClass kZDRGenericSourceContextClass{
    .name = "ZDRGenericSource",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRGenericSource>,
    .finalize = finalize,
    .copyDescription = copyDescription,
    .protocols = &protocols,
};

uint32_t ZDRGenericSourceGetTypeID()
{
    return ZDRTypeRegister(kZDRGenericSourceContextClass);
}

// Making

HBRef<ZDRGenericSource> ZDRGenericSourceCreateEmpty()
{
    return HBCreate<ZDRGenericSource>();
}

HBRef<ZDRGenericSource> ZDRGenericSourceCreate(ZDRSourceAccessor* accessor)
{
    auto source = HBCreate<ZDRGenericSource>();
    ZDRGenericSourceInit(source, accessor);
    return source;
}

// Takes the accessor as it is and doesn't point it at this source. One that reads another source
// must name it beforehand, or that source isn't kept.
void ZDRGenericSourceInit(ZDRGenericSource* source, ZDRSourceAccessor* accessor)
{
    ZDRGenericSourceSetAccessor(source, accessor);
}

// Without `allocate` the source is marked as mutable but has no data yet. With it, the data is as
// long as the accessor asks for, and the answer is null when there is no memory for it.
HBRef<ZDRGenericSource> ZDRGenericSourceCreateMutable(ZDRSourceAccessor* accessor, bool allocate)
{
    auto source = ZDRGenericSourceCreate(accessor);
    source->flags = kZDRGenericSourceMutable;
    if (!allocate)
        return source;
    source->data = HBMutableDataCreate(ZDRSourceAccessorGetLength(accessor));
    return source->data ? source : nullptr;
}

// Copying

static void initPackedCopy(ZDRGenericSource* source, ZDRGenericSource* copy)
{
    const ZDRSourceAccessor* accessor = source->accessor;
    auto packed = ZDRSourceAccessorCreate(
        accessor->baseType, accessor->componentsCountPerValue, accessor->count, 0, 0);
    packed->source = copy;
    ZDRGenericSourceSetAccessor(copy, packed);
    // Without values the copy still gets data, though empty, so that it isn't taken for a source
    // that has none of its own.
    if (!accessor->count)
        copy->data = HBMutableDataCreate();
    if (!ZDRSourceAccessorHoldsValues(accessor, 0, accessor->count))
        return;
    // Must come before the values are copied: the target is given as an accessor alone, which
    // finds the memory through its source, the copy.
    copy->data = HBMutableDataCreate(ZDRSourceAccessorGetLength(packed));
    ZDRSourceAccessorCopyDataToAccessor(accessor, packed, 0);
}

// True when the copy needs no more: the source has no data that could be shared or copied whole.
static bool initCopiedAccessor(ZDRGenericSource* source, ZDRGenericSource* copy)
{
    if (!source->accessor)
        return false;
    // The data belongs to another source here and may hold much else, so the values are taken out
    // of it.
    if (!source->data && ZDRSourceAccessorGetData(source->accessor)) {
        initPackedCopy(source, copy);
        return true;
    }
    // Offset and stride stay as they were and fit only the whole data, which the caller has to
    // carry over after an answer of false.
    auto accessor = ZDRSourceAccessorCreateCopy(source->accessor);
    accessor->source = copy;
    ZDRGenericSourceSetAccessor(copy, accessor);
    return false;
}

void ZDRGenericSourceInitCopy(ZDRGenericSource* source, ZDRGenericSource* copy)
{
    if (!initCopiedAccessor(source, copy) && source->data) {
        // Data that nobody may change can be shared. That of a mutable source is copied, or later
        // changes would show in the copy. The copy itself isn't marked as mutable.
        copy->data = ZDRGenericSourceIsMutable(source)
            ? HBDataCreate(source->data->bytes(), source->data->length())
            : source->data;
    }
    ZDREntityCopyTo(source, copy);
}

// Copies the accessor and the values only: ID, name and attributes are left behind, unlike in
// ZDRGenericSourceInitCopy.
void ZDRGenericSourceInitDeepCopy(ZDRGenericSource* source, ZDRGenericSource* copy)
{
    if (!initCopiedAccessor(source, copy) && source->data)
        copy->data = HBDataCreateMutableCopy(source->data);
}

void ZDRGenericSourceInitMutableCopy(ZDRGenericSource* source, ZDRGenericSource* copy)
{
    ZDRGenericSourceInitDeepCopy(source, copy);
    // The deep copy has mutable data already, packed or whole, but lacks the flag that
    // ZDRGenericSourceIsMutable looks at.
    copy->flags |= kZDRGenericSourceMutable;
}

HBRef<ZDRGenericSource> ZDRGenericSourceCreateCopy(ZDRGenericSource* source)
{
    auto copy = HBCreate<ZDRGenericSource>();
    ZDRGenericSourceInitCopy(source, copy);
    return copy;
}

HBRef<ZDRGenericSource> ZDRGenericSourceCreateDeepCopy(ZDRGenericSource* source)
{
    auto copy = HBCreate<ZDRGenericSource>();
    ZDRGenericSourceInitDeepCopy(source, copy);
    return copy;
}

HBRef<ZDRGenericSource> ZDRGenericSourceCreateMutableCopy(ZDRGenericSource* source)
{
    auto copy = HBCreate<ZDRGenericSource>();
    ZDRGenericSourceInitMutableCopy(source, copy);
    return copy;
}

// Reading and changing

ZDRSourceAccessor* ZDRGenericSourceGetAccessor(const ZDRGenericSource* source)
{
    return source->accessor;
}

// Accessors don't keep the source that they read: it would usually keep itself.
static void keepDataOwner(ZDRGenericSource* source)
{
    ZDRGenericSource* owner = source->accessor ? source->accessor->source : nullptr;
    // Null for a source that reads itself, which could otherwise never go.
    source->dataOwner = owner != source ? owner : nullptr;
}

void ZDRGenericSourceSetAccessor(ZDRGenericSource* source, ZDRSourceAccessor* accessor)
{
    source->accessor = accessor;
    keepDataOwner(source);
}

HBData* ZDRGenericSourceGetData(const ZDRGenericSource* source)
{
    // Own data comes first, even when the accessor reads another source. ZDRGenericSourceIsPrimary
    // tells whether both are the same.
    if (source->data || !source->accessor)
        return source->data;
    return ZDRSourceAccessorGetData(source->accessor);
}

HBData* ZDRGenericSourceGetOwnData(const ZDRGenericSource* source)
{
    return source->data;
}

void ZDRGenericSourceSetData(ZDRGenericSource* source, HBData* data)
{
    source->data = data;
}

bool ZDRGenericSourceIsPrimary(const ZDRGenericSource* source)
{
    // Compares the data objects, not their bytes: equal bytes in another object don't count.
    return source->data && source->accessor
        && ZDRSourceAccessorGetData(source->accessor) == source->data;
}

bool ZDRGenericSourceIsMutable(const ZDRGenericSource* source)
{
    return source->flags & kZDRGenericSourceMutable;
}

void ZDRGenericSourceMakeImmutable(ZDRGenericSource* source)
{
    // The data stays the same object, and from now on ZDRGenericSourceInitCopy shares it instead
    // of copying it.
    source->flags &= ~kZDRGenericSourceMutable;
}

void ZDRGenericSourceSetSourceDidChangeDelegationBlock(
    ZDRGenericSource* source, std::function<ZDRGenericSourceDelegationBlock> block)
{
    // Flag and attribute have to agree, since setValue looks at the flag before it asks for the
    // attribute. Without a block, the flag stays cleared and the null value removes the attribute.
    source->flags &= ~kZDRGenericSourceHasDelegationBlock;
    HBRef<HBCallable> callable;
    if (block) {
        callable = HBCallableCreate<ZDRGenericSourceDelegationBlock>(std::move(block));
        source->flags |= kZDRGenericSourceHasDelegationBlock;
    }
    ZDREntitySetAttribute(source, kDelegationBlockKey, callable);
}

const std::function<ZDRGenericSourceDelegationBlock>*
ZDRGenericSourceGetSourceDidChangeDelegationBlock(const ZDRGenericSource* source)
{
    if (!(source->flags & kZDRGenericSourceHasDelegationBlock))
        return nullptr;
    // Points into the stored callable. Whoever calls it should hold the attribute meanwhile, as
    // setValue does, since setting another block lets go of this one.
    return HBCallableGet<ZDRGenericSourceDelegationBlock>(
        ZDREntityGetAttribute(source, kDelegationBlockKey));
}

// The archive form of data
//
//   | value 0 of accessor 0 | value 0 of accessor 1 | ... | value 1 of accessor 0 | ...

namespace {

// Where archived values go: `length` bytes in all, with `stride` bytes from one value of an
// accessor to its next, which leaves room for those of the other accessors.
struct Block {
    uint8_t* bytes;
    int64_t length, stride;
};

} // namespace

static HBRef<HBData> createFloats(const uint8_t* values, const ZDRSourceAccessor* accessor)
{
    int64_t components = accessor->componentsCountPerValue;
    int64_t size = ZDRSizeOfBaseType(accessor->baseType);
    auto floats = HBMutableDataCreate(accessor->count * components * 4);
    for (int64_t i = 0; floats && i < accessor->count * components; i++) {
        // Component 7 of values with three components is component 1 of value 2. With a stride of
        // 8 and components of 2 bytes it is read at 2 * 8 + 1 * 2 = 18, and written at 28.
        int64_t at = i / components * accessor->stride + i % components * size;
        auto number = float(ZDRComponentRead(accessor->baseType, values + at));
        std::memcpy(floats->mutableBytes() + i * 4, &number, 4);
    }
    return floats;
}

static bool archiveValues(
    const HBData* data, const ZDRSourceAccessor* accessor, const Block& block, int64_t offset)
{
    const uint8_t* values = data->bytes() + accessor->offset;
    // What is left after the offset. The caller has checked that the values fit, so this isn't
    // negative.
    int64_t length = data->length() - accessor->offset;
    int64_t stride = accessor->stride;
    int64_t components = accessor->componentsCountPerValue;
    ZDRBaseType type = ZDRArchivedBaseType(accessor->baseType);
    // Declared out here because `values` may point into it until the conversion is done.
    HBRef<HBData> floats;
    // Base types that archives don't store as they are become packed floats first. Start, length
    // and stride then describe these, and the accessor's own stride no longer applies.
    if (type != accessor->baseType) {
        floats = createFloats(values, accessor);
        if (!floats)
            return false;
        values = floats->bytes();
        length = floats->length();
        stride = components * 4;
    }
    return ZDRConvertToPlatformIndependentData(values, block.bytes + offset, length,
        block.length - offset, type, components, accessor->count, stride, block.stride);
}

HBRef<HBData> ZDRGenericSourceCreateSerializedDataWithAccessors(
    const ZDRGenericSource* source, const HBArray* accessors)
{
    // Only the source's own data is archived. One that merely reads another source gets null.
    const HBData* data = source->data;
    int64_t length = 0, stride = 0;
    for (ZDRSourceAccessor* accessor : HBEach<ZDRSourceAccessor>(accessors)) {
        length += ZDRSourceAccessorGetPlatformIndependentLength(accessor);
        stride += ZDRSourceAccessorGetPlatformIndependentValueLength(accessor);
    }
    auto archived = data ? HBMutableDataCreate(length) : nullptr;
    if (!archived)
        return nullptr;
    // For accessors of 12, 12 and 8 archived bytes per value the stride is 32, and their first
    // values go to 0, 12 and 24.
    Block block{archived->mutableBytes(), length, stride};
    int64_t offset = 0;
    for (ZDRSourceAccessor* accessor : HBEach<ZDRSourceAccessor>(accessors)) {
        // An accessor without values writes nothing but keeps its place in the stride. The others
        // must fit before archiveValues steps to their offset.
        if (accessor->count
            && (!ZDRSourceAccessorFitsLength(accessor, 0, accessor->count, data->length())
                || !archiveValues(data, accessor, block, offset)))
            return nullptr;
        offset += ZDRSourceAccessorGetPlatformIndependentValueLength(accessor);
    }
    return archived;
}

// The common count of the accessors, or -1 when they don't have one that the data can fill.
static int64_t countOfArchivedValues(const HBData* archived, const HBArray* accessors)
{
    int64_t count = -1, stride = 0;
    for (ZDRSourceAccessor* accessor : HBEach<ZDRSourceAccessor>(accessors)) {
        int64_t length = ZDRSourceAccessorGetPlatformIndependentValueLength(accessor);
        // The stride is 0 only for the first accessor, whose count the others must then match.
        if (length <= 0 || accessor->count < 0 || (stride && accessor->count != count))
            return -1;
        count = accessor->count;
        stride += length;
    }
    // Dividing avoids a product that could overflow. With 100 bytes and a stride of 24 there is
    // room for 4 values, so a count of 5 fails. Without accessors the stride is 0, and the answer
    // is -1.
    return stride && count <= archived->length() / stride ? count : -1;
}

HBRef<HBMutableData> ZDRGenericSourceCreateDeserializedDataWithAccessors(
    const ZDRGenericSource*, const HBData* archived, const HBArray* accessors)
{
    int64_t count = countOfArchivedValues(archived, accessors);
    if (count < 0)
        return nullptr;
    // A value may have another size in memory than in the archive, so each side has its own stride
    // and offset.
    int64_t stride = 0, archivedStride = 0;
    for (ZDRSourceAccessor* accessor : HBEach<ZDRSourceAccessor>(accessors)) {
        stride += ZDRSourceAccessorGetPlatformValueLength(accessor);
        archivedStride += ZDRSourceAccessorGetPlatformIndependentValueLength(accessor);
    }
    auto data = HBMutableDataCreate(count * stride);
    int64_t offset = 0, archivedOffset = 0;
    // A count of 0 gives empty data and converts nothing. The values stay interleaved in the order
    // of the array; the offsets and strides of the accessors themselves aren't used.
    for (int64_t i = 0; data && count && i < accessors->count(); i++) {
        auto accessor = accessors->at<ZDRSourceAccessor>(i);
        if (!ZDRConvertFromPlatformIndependentData(archived->bytes() + archivedOffset,
                data->mutableBytes() + offset, archived->length() - archivedOffset,
                data->length() - offset, accessor->baseType, accessor->componentsCountPerValue,
                count, archivedStride, stride))
            return nullptr;
        offset += ZDRSourceAccessorGetPlatformValueLength(accessor);
        archivedOffset += ZDRSourceAccessorGetPlatformIndependentValueLength(accessor);
    }
    return data;
}

// Property lists

HBRef<HBObject> ZDRGenericSourceCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto source = static_cast<ZDRGenericSource*>(object);
    auto list = ZDREntityCopyPropertyList(source, library, options);
    HBRef<HBObject> accessor =
        source->accessor ? ZDRCopyPropertyList(source->accessor, library, options, error) : nullptr;
    // A list without an accessor would be taken for the older form when it is read, so none is
    // written.
    if (!accessor) {
        ZDRLogErr("Could not serialize an accessor");
        return nullptr;
    }
    list->set("accessor"_hb, accessor);
    return list;
}

// What was written before there were accessors: packed floats, in the property list itself.
static bool readFloats(ZDRGenericSource* source, const HBDictionary* list)
{
    int32_t count, components;
    // Names the first key that is missing or out of range. The data type only has to be a number:
    // whatever it says, the values are read as floats.
    const char* missing = !HBCast<HBNumber>(list->get("componentsType"_hb)) ? "data type"
        : !HBNumberGet(list->get("valuesCount"_hb), &count) || count < 0    ? "count"
        : !HBNumberGet(list->get("componentsPerValue"_hb), &components) || components < 1 ? "stride"
                                                                                          : nullptr;
    if (missing) {
        ZDRLogErr("ERROR: GenericSource deserialize => no %s, bailing out", missing);
        return false;
    }
    auto accessor = ZDRSourceAccessorCreate(kZDRBaseTypeFloat, components, count, 0, 0);
    accessor->source = source;
    ZDRGenericSourceSetAccessor(source, accessor);
    // Only the order of bytes changes, for which floats are like integers of the same size. The
    // product is made in 64 bits, since two large 32-bit factors could overflow.
    source->data = ZDRCopyLittleEndianToHostRepresentationOfData(
        list->get<HBData>("data"_hb), kHBNumberTypeInt, int64_t(count) * components);
    return true;
}

bool ZDRGenericSourceInitWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary* options, HBRef<HBError>* error)
{
    auto source = static_cast<ZDRGenericSource*>(object);
    auto list = HBCast<HBDictionary>(value);
    // Any other kind of value passes here, but ZDRGenericSourceFinalizeDeserialization fails for
    // it.
    if (!list)
        return true;
    ZDREntityInitWithPropertyList(source, list);
    HBObject* archived = list->get("accessor"_hb);
    if (!archived)
        return readFloats(source, list);
    auto accessor = ZDRSourceAccessorCreate();
    if (!ZDRInitWithPropertyList(accessor, archived, options, error))
        return ZDRFailAsMalformed(error, "Could not deserialize an accessor");
    // The source reads itself until finalizing puts another one there. limitSharing needs one to
    // be set, and takes an owner that isn't finalized yet for one that reads itself.
    accessor->source = source;
    ZDRGenericSourceSetAccessor(source, accessor);
    return true;
}

// Sources of an archive may name each other in any way. Only one that reads itself is read by
// others, and stays so: there are no rings and no chains that keep each other.
static void limitSharing(ZDRGenericSource* source)
{
    ZDRGenericSource* owner = source->accessor->source;
    if (owner == source)
        return;
    bool ownerReadsItself = owner->accessor && owner->accessor->source == owner;
    // If A names B and B names A, finalizing A marks B as shared. When B is finalized, that mark
    // makes it read itself, and the ring is cut. A third source that names A then reads itself,
    // too, because A doesn't.
    if (ownerReadsItself && !(source->flags & kZDRGenericSourceIsShared))
        owner->flags |= kZDRGenericSourceIsShared;
    else
        source->accessor->source = source;
}

bool ZDRGenericSourceFinalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* value, HBRef<HBError>* error)
{
    auto source = static_cast<ZDRGenericSource*>(object);
    auto list = HBCast<HBDictionary>(value);
    HBObject* archived = list ? list->get("accessor"_hb) : nullptr;
    if (!archived || !source->accessor) {
        return ZDRFailAsMalformed(
            error, "Cannot finalize the deserialization of mesh source: accessor data missing");
    }
    if (!ZDRFinalizeDeserialization(source->accessor, library, archived, error))
        return false;
    limitSharing(source);
    // Setting the accessor noted no other owner, as the source still read itself then. This has to
    // follow limitSharing, which may turn down the one that the archive names.
    keepDataOwner(source);
    return true;
}
