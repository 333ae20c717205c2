/*
 * Describes how values lie in the data of a generic source, and finds, checks, copies and archives
 * them by that description. The accessor has no bytes itself: data is reached through its source,
 * so without one there is none. Range checks work out where the last value ends and compare that
 * with the real length of the data, and copying relies on them. Loading takes two steps: the
 * property list first gives the numbers of the layout, then finalizing looks up the source in the
 * library and connects it.
 */
#include "ZandorRuntime/Core/ZDRSourceAccessor.h"

#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Core/ZDRSourceAccessorInternal.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <cassert>
#include <cstring>

static HBRef<HBString> copyDescription(const HBObject* accessor)
{
    return HBStringCreateWithFormat(
        "<ZDRSourceAccessor %lx>", reinterpret_cast<uintptr_t>(accessor));
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto accessor = static_cast<ZDRSourceAccessor*>(object);
    ZDRGenericSource* source = accessor->source;
    // The entries point into the live accessor and its source. Without a source, the first two
    // have a null address.
    return ZDRInstanceVariablesCreate({
        {"accessor"_hb, kZDRBaseTypePtr, source ? &source->accessor : nullptr},
        {"data"_hb, kZDRBaseTypePtr, source ? &source->data : nullptr, kZDRTypeSemanticObjectSlot},
        {"type"_hb, kZDRBaseTypeInt, &accessor->baseType},
        {"componentsCountPerValue"_hb, kZDRBaseTypeInt, &accessor->componentsCountPerValue},
        {"count"_hb, kZDRBaseTypeInt, &accessor->count},
        {"stride"_hb, kZDRBaseTypeInt, &accessor->stride},
        {"offset"_hb, kZDRBaseTypeInt, &accessor->offset},
        {"padding"_hb, kZDRBaseTypeInt, &accessor->padding},
    });
}

static constexpr ZDRProtocolWords protocols{
    .copyInstanceVariables = copyInstanceVariables,
    .initWithPropertyList = ZDRSourceAccessorInitWithPropertyList,
    .copyPropertyList = ZDRSourceAccessorCopyPropertyList,
    .finalizeDeserialization = ZDRSourceAccessorFinalizeDeserialization,
};

constinit HBClass kZDRSourceAccessorContextClass{
    .name = "ZDRSourceAccessor",
    .create = HBCreateInstance<ZDRSourceAccessor>,
    .copyDescription = copyDescription,
    .protocols = &protocols,
};

uint32_t ZDRSourceAccessorGetTypeID()
{
    return ZDRTypeRegister(kZDRSourceAccessorContextClass);
}

HBRef<ZDRSourceAccessor> ZDRSourceAccessorCreate()
{
    return HBCreate<ZDRSourceAccessor>();
}

HBRef<ZDRSourceAccessor> ZDRSourceAccessorCreate(ZDRBaseType baseType,
    int64_t componentsCountPerValue, int64_t count, int64_t stride, int64_t offset)
{
    auto accessor = HBCreate<ZDRSourceAccessor>();
    accessor->baseType = baseType;
    accessor->componentsCountPerValue = componentsCountPerValue;
    accessor->count = count;
    // Needs the base type and the component count, so these are set first. Three floats without a
    // stride get 12.
    accessor->stride = stride ? stride : ZDRSourceAccessorGetPlatformValueLength(accessor);
    accessor->offset = offset;
    return accessor;
}

HBRef<ZDRSourceAccessor> ZDRSourceAccessorCreateCopy(const ZDRSourceAccessor* accessor)
{
    auto copy = ZDRSourceAccessorCreate(accessor->baseType, accessor->componentsCountPerValue,
        accessor->count, accessor->stride, accessor->offset);
    // Copy and original read the same data. The stride is taken over but the padding is not, so
    // the copy of a padded accessor counts as interleaved.
    copy->source = accessor->source;
    return copy;
}

ZDRBaseType ZDRSourceAccessorGetComponentsValueType(const ZDRSourceAccessor* accessor)
{
    return accessor->baseType;
}

int64_t ZDRSourceAccessorGetComponentsCountPerValue(const ZDRSourceAccessor* accessor)
{
    return accessor->componentsCountPerValue;
}

int64_t ZDRSourceAccessorGetCount(const ZDRSourceAccessor* accessor)
{
    return accessor->count;
}

int64_t ZDRSourceAccessorGetStride(const ZDRSourceAccessor* accessor)
{
    return accessor->stride;
}

int64_t ZDRSourceAccessorGetOffset(const ZDRSourceAccessor* accessor)
{
    return accessor->offset;
}

ZDRGenericSource* ZDRSourceAccessorGetSource(const ZDRSourceAccessor* accessor)
{
    return accessor->source;
}

HBData* ZDRSourceAccessorGetData(const ZDRSourceAccessor* accessor)
{
    // Null without a source, and also when the source has no data.
    return accessor->source ? accessor->source->data.get() : nullptr;
}

void ZDRSourceAccessorSetSource(ZDRSourceAccessor* accessor, ZDRGenericSource* source)
{
    accessor->source = source;
}

void ZDRSourceAccessorSetCount(ZDRSourceAccessor* accessor, int64_t count)
{
    // Changes the description alone: the data is neither resized nor compared with the new count.
    accessor->count = count;
}

void ZDRSourceAccessorSetPadding(ZDRSourceAccessor* accessor, int64_t padding)
{
    accessor->padding = padding;
}

const void* ZDRSourceAccessorGetValuePtrAtIndex(const ZDRSourceAccessor* accessor, int64_t index)
{
    const HBData* data = ZDRSourceAccessorGetData(accessor);
    if (!data) {
        ZDRLogErr("ZDRSourceAccessorGetValuePtrAtIndex - no data");
        return nullptr;
    }
    // With stride 32 and offset 12, value 2 begins at byte 76. The index is taken as it is, so the
    // caller must know that it is in range, for instance from ZDRSourceAccessorHoldsValues().
    return data->bytes() + index * accessor->stride + accessor->offset;
}

void* ZDRSourceAccessorGetMutableValuePtrAtIndex(const ZDRSourceAccessor* accessor, int64_t index)
{
    // As an unsigned number a negative index is huge, so one comparison rejects both ends. The
    // limit is the accessor's count, not the length of the data.
    if (uint64_t(index) >= uint64_t(accessor->count)) {
        ZDRLogErr("ZDRSourceAccessorGetMutableValuePtrAtIndex - index out of bounds : %d > %d",
            index, accessor->count);
        return nullptr;
    }
    // Data that is not mutable gives null here, without a message.
    auto data = HBCast<HBMutableData>(ZDRSourceAccessorGetData(accessor));
    return data ? data->mutableBytes() + index * accessor->stride + accessor->offset : nullptr;
}

bool ZDRSourceAccessorIsInterleaved(const ZDRSourceAccessor* accessor)
{
    // Three floats with 4 bytes of padding and stride 16 are not interleaved, as 12 + 4 = 16. With
    // stride 32 they are: 16 more bytes lie between them.
    return accessor->stride
        != ZDRSourceAccessorGetPlatformValueLength(accessor) + accessor->padding;
}

int64_t ZDRSourceAccessorGetLength(const ZDRSourceAccessor* accessor)
{
    // Covers the gaps between values, too: 10 values with stride 32 give 320, even if each has
    // only 12 bytes of components, which make 120 in ZDRSourceAccessorGetPlatformLength().
    return accessor->count * accessor->stride;
}

int64_t ZDRSourceAccessorGetPlatformValueLength(const ZDRSourceAccessor* accessor)
{
    return ZDRSizeOfBaseType(accessor->baseType) * accessor->componentsCountPerValue;
}

int64_t ZDRSourceAccessorGetPlatformLength(const ZDRSourceAccessor* accessor)
{
    return ZDRSourceAccessorGetPlatformValueLength(accessor) * accessor->count;
}

int64_t ZDRSourceAccessorGetPlatformIndependentValueLength(const ZDRSourceAccessor* accessor)
{
    // Differs from the length in memory for types that are archived as another one: three halves
    // take 6 bytes in memory and 12 as floats.
    return ZDRSizeOfBaseType_32(ZDRArchivedBaseType(accessor->baseType))
        * accessor->componentsCountPerValue;
}

int64_t ZDRSourceAccessorGetPlatformIndependentLength(const ZDRSourceAccessor* accessor)
{
    return ZDRSourceAccessorGetPlatformIndependentValueLength(accessor) * accessor->count;
}

bool ZDRSourceAccessorFitsLength(
    const ZDRSourceAccessor* accessor, int64_t first, int64_t count, int64_t length)
{
    // An empty range does not fit anywhere. With negative numbers out of the way, the sums below
    // can only grow.
    if (first < 0 || count <= 0 || accessor->stride < 0 || accessor->offset < 0)
        return false;
    int64_t valueLength = ZDRSourceAccessorGetPlatformValueLength(accessor);
    int64_t end;
    // Computes the end of the last value, not of its stride. Values 2 to 4 with stride 32, offset
    // 12 and 12 bytes each end at 4 x 32 + 12 + 12 = 152, so 152 bytes are enough where 5 strides
    // would ask for 160. Each step runs only if the one before did not overflow.
    return valueLength > 0 && !__builtin_add_overflow(first, count - 1, &end)
        && !__builtin_mul_overflow(end, accessor->stride, &end)
        && !__builtin_add_overflow(end, accessor->offset, &end)
        && !__builtin_add_overflow(end, valueLength, &end) && end <= length;
}

bool ZDRSourceAccessorHoldsValues(const ZDRSourceAccessor* accessor, int64_t first, int64_t count)
{
    // Measures against the data that is there; the accessor's own count plays no part.
    const HBData* data = ZDRSourceAccessorGetData(accessor);
    return data && ZDRSourceAccessorFitsLength(accessor, first, count, data->length());
}

bool ZDRSourceAccessorCopyDataToAccessor(
    const ZDRSourceAccessor* from, const ZDRSourceAccessor* to, int64_t index)
{
    // Components are copied as raw bytes, so types and counts must agree. With a destination
    // stride of 0 all values would land on one another.
    if (from->baseType != to->baseType
        || from->componentsCountPerValue != to->componentsCountPerValue || !to->stride
        || from->count <= 0 || !ZDRSourceAccessorHoldsValues(from, 0, from->count))
        return false;
    auto data = HBCast<HBMutableData>(ZDRSourceAccessorGetData(to));
    // Room means bytes in the destination's data. Its count may be smaller than what is written
    // and is not raised here.
    if (!data || !ZDRSourceAccessorHoldsValues(to, index, from->count)) {
        ZDRLogErr("The destination does not have enough room to copy this data");
        return false;
    }
    auto source = ZDRSourceAccessorGetData(from)->bytes() + from->offset;
    uint8_t* destination = data->mutableBytes() + to->offset + index * to->stride;
    int64_t length = ZDRSourceAccessorGetPlatformValueLength(from);
    // One block is possible only when the values are equally far apart and nothing foreign lies
    // between them. Otherwise it would overwrite the neighbours in the destination.
    if (from->stride == to->stride && !ZDRSourceAccessorIsInterleaved(from)
        && !ZDRSourceAccessorIsInterleaved(to)) {
        // The last value goes without its padding, since the checks above vouch only for its
        // components: 10 values of 12 bytes with stride 16 make 9 x 16 + 12 = 156 bytes. Both
        // accessors may read the same data, which memmove allows for.
        std::memmove(destination, source, size_t((from->count - 1) * from->stride + length));
        return true;
    }
    for (int64_t i = 0; i < from->count; i++)
        std::memmove(destination + i * to->stride, source + i * from->stride, size_t(length));
    return true;
}

void ZDRSourceAccessorsConvertToCurrentPlatform(const HBArray* accessors)
{
    assert(HBArrayHoldsOnly<ZDRSourceAccessor>(accessors));
    int64_t stride = 0;
    // The running sum gives each accessor its offset, and its final value is the stride that all
    // share, which is why a second pass follows. Two accessors of 3 floats and one of 2 get
    // offsets 0, 12 and 24, and stride 32. Only the descriptions change; no data is moved.
    for (ZDRSourceAccessor* accessor : HBEach<ZDRSourceAccessor>(accessors)) {
        accessor->offset = stride;
        accessor->padding = 0;
        stride += ZDRSourceAccessorGetPlatformValueLength(accessor);
    }
    for (ZDRSourceAccessor* element : HBEach<ZDRSourceAccessor>(accessors))
        element->stride = stride;
}

// Archives

ZDRBaseType ZDRArchivedBaseType(ZDRBaseType type)
{
    // Both the type written to the list and the archive lengths come from here, so they agree on
    // float for these types.
    bool hasNoArchiveForm =
        type == kZDRBaseTypeShort || type == kZDRBaseTypeUShort || type == kZDRBaseTypeHalf;
    return hasNoArchiveForm ? kZDRBaseTypeFloat : type;
}

static HBRef<HBObject> failToWrite(const char* reason)
{
    ZDRLogErr("%s", reason);
    ZDRLogErr("Accessor serialization failed");
    return nullptr;
}

HBRef<HBObject> ZDRSourceAccessorCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary*, HBRef<HBError>*)
{
    auto accessor = static_cast<ZDRSourceAccessor*>(object);
    // The unsigned comparison rejects negative numbers as well. The list takes 32 bits, and a
    // larger number would lose its upper ones.
    if (uint64_t(accessor->count) > INT32_MAX)
        return failToWrite("accessor->_count too big");
    if (uint64_t(accessor->offset) > INT32_MAX)
        return failToWrite("accessor->_offset too big");
    if (uint64_t(accessor->padding) > INT32_MAX)
        return failToWrite("accessor->_padding too big");

    auto list = HBMutableDictionaryCreate();
    auto write = [&](HBString* key, int64_t value) {
        list->set(key, HBNumberCreate(int32_t(value)));
    };
    write("componentsType"_hb, ZDRArchivedBaseType(accessor->baseType));
    write("valuesCount"_hb, accessor->count);
    write("componentsPerValue"_hb, accessor->componentsCountPerValue);
    write("stride"_hb, accessor->stride);
    write("offset"_hb, accessor->offset);
    write("padding"_hb, accessor->padding);
    // ZDRSourceAccessorFinalizeDeserialization() finds the source again by these two keys. Without
    // a source neither is written.
    if (ZDRGenericSource* source = accessor->source) {
        list->set("sourceID"_hb, HBNumberCreate(ZDRLibraryGetEntryID(library, source)));
        list->set("sourceTypeID"_hb, ZDRLibraryGetStringForType(source->typeID()));
    }
    return list;
}

// Counts and lengths of 31 bits keep every later product within 63.
static bool readNatural(const HBDictionary* list, const HBString* key, int64_t* value)
{
    int32_t number;
    // On failure `value` keeps what it had.
    if (!HBNumberGet(list->get(key), &number) || number < 0)
        return false;
    *value = number;
    return true;
}

bool ZDRSourceAccessorInitWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary*, HBRef<HBError>* error)
{
    auto accessor = static_cast<ZDRSourceAccessor*>(object);
    auto list = HBCast<HBDictionary>(value);
    if (!list)
        return false;
    int64_t type;
    // A type that does not survive 16 bits is refused before the cast: 65537 would be cut to 1 and
    // pass for another type. One without a size is refused too, as lengths are computed from it.
    if (!readNatural(list, "componentsType"_hb, &type) || type != int16_t(type)
        || !ZDRSizeOfBaseType_32(ZDRBaseType(type)))
        return ZDRFailAsMalformed(error, "GenericSource deserialize => no data type");
    accessor->baseType = ZDRBaseType(type);
    if (!readNatural(list, "valuesCount"_hb, &accessor->count))
        return ZDRFailAsMalformed(error, "GenericSource deserialize => no count, bailing out");
    // A count of 0 values is accepted, but 0 components are not: such values would have no length.
    if (!readNatural(list, "componentsPerValue"_hb, &accessor->componentsCountPerValue)
        || !accessor->componentsCountPerValue)
        return ZDRFailAsMalformed(error, "GenericSource deserialize => no comp/value, bailing out");
    if (!readNatural(list, "stride"_hb, &accessor->stride))
        return ZDRFailAsMalformed(error, "GenericSource deserialize => no stride, bailing out");
    if (!readNatural(list, "offset"_hb, &accessor->offset))
        return ZDRFailAsMalformed(error, "GenericSource deserialize => no offset, bailing out");
    // The padding may be missing and then stays as it was, 0 in a new accessor. When it is there,
    // it must be valid.
    if (list->contains("padding"_hb) && !readNatural(list, "padding"_hb, &accessor->padding))
        return ZDRFailAsMalformed(error, "GenericSource deserialize => no padding, bailing out");
    // As on creation, 0 stands for packed values. The type and the component count have been read
    // by now.
    if (!accessor->stride)
        accessor->stride = ZDRSourceAccessorGetPlatformValueLength(accessor);
    return true;
}

bool ZDRSourceAccessorFinalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* value, HBRef<HBError>* error)
{
    auto accessor = static_cast<ZDRSourceAccessor*>(object);
    auto list = HBCast<HBDictionary>(value);
    if (!list)
        return ZDRFailAsMalformed(error, "Accessor deserialization: : no serialized data");
    int64_t archivedID;
    if (!HBNumberGet(list->get("sourceID"_hb), &archivedID))
        return ZDRFailAsMalformed(error, "Accessor deserialization: Could not find the source ID");
    uint32_t type = ZDRLibraryGetTypeForString(list->get<HBString>("sourceTypeID"_hb));
    // Classes derived from the generic source are accepted as well. The type is settled first
    // because both the remapping and the lookup need it.
    if (!type || !HBClassIsKindOf(HBClassWithTypeID(type), &kZDRGenericSourceContextClass))
        return ZDRFailAsMalformed(
            error, "Accessor deserialization: Could not find a valid source type");
    // The archived number is valid only within the archive and has to be translated into that of
    // this library.
    int64_t entryID = ZDRLibraryGetRemappedID(library, archivedID, type);
    auto source = HBCast<ZDRGenericSource>(ZDRLibraryGetEntry(library, type, entryID));
    if (!source) {
        return ZDRFailAsMalformed(
            error, "Accessor deserialization: Could not remap the ID for source %d", entryID);
    }
    // Set only after all checks, so a failure leaves the accessor's source as it was. The pointer
    // does not keep the source alive.
    accessor->source = source;
    return true;
}
