/*
 * Makes, copies, reads and edits single streams of vertex attributes. A source pairs a block of
 * bytes with an accessor that tells where each value lies, and access by index goes through that
 * accessor to an address, then component by component through the base type. The getters meet in
 * getValue; the setters and the vector appenders meet in storeValue, which also fills in
 * components that the caller did not give. Appending and removing adjust the accessor's count, so
 * the count and not the length of the data says how many values are in use. Changing values needs
 * data that is mutable.
 */
#include "ZandorRuntime/Core/ZDRMeshSource.h"

#include "ZandorRuntime/Core/ZDRComponent.h"
#include "ZandorRuntime/Core/ZDRMeshSourceInternal.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cmath>
#include <cstring>

HBString* const kZDRMeshSourceSemanticVertex = "kGeometrySourceSemanticVertex"_hb;
HBString* const kZDRMeshSourceSemanticNormal = "kGeometrySourceSemanticNormal"_hb;
HBString* const kZDRMeshSourceSemanticColor = "kGeometrySourceSemanticColor"_hb;
HBString* const kZDRMeshSourceSemanticTexcoord = "kGeometrySourceSemanticTexcoord"_hb;

static HBRef<HBString> copyDescription(const HBObject* source)
{
    // Only the low 32 bits of the address are printed, so on a 64-bit platform two sources can
    // show the same number.
    return HBStringCreateWithFormat(
        "<ZDRMeshSource %x>", uint32_t(reinterpret_cast<uintptr_t>(source)));
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    // The slots are addresses inside the live object, not copies, so the list is of use only while
    // the source exists.
    auto source = static_cast<ZDRMeshSource*>(object);
    return ZDRInstanceVariablesCreate({
        {"accessor"_hb, kZDRBaseTypePtr, &source->accessor, kZDRTypeSemanticObjectSlot},
        {"data"_hb, kZDRBaseTypePtr, &source->data, kZDRTypeSemanticObjectSlot},
        {"semantic"_hb, kZDRBaseTypeInt, &source->semantic},
    });
}

static void finalize(HBObject* source)
{
    ZDRNotificationCenterPostWillDie(kZDRNotificationMeshSourceWillDie, source);
}

static constexpr ZDRProtocolWords protocols{
    .copyInstanceVariables = copyInstanceVariables,
    .initWithPropertyList = ZDRMeshSourceInitWithPropertyList,
    .copyPropertyList = ZDRMeshSourceCopyPropertyList,
    .finalizeDeserialization = ZDRMeshSourceFinalizeDeserialization,
};

// With constinit the class object is ready before any code runs, so sources can be made even while
// other globals are being initialized.
constinit HBClass kZDRMeshSourceContextClass{
    .name = "ZDRMeshSource",
    .base = &kZDRGenericSourceContextClass,
    .create = HBCreateInstance<ZDRMeshSource>,
    .finalize = finalize,
    .copyDescription = copyDescription,
    .protocols = &protocols,
};

// Making and copying

HBRef<ZDRMeshSource> ZDRMeshSourceCreate()
{
    return HBCreate<ZDRMeshSource>();
}

// Base types other than float, signed byte and double are refused here, before anything is made.
// The two zeros given to the accessor are its stride and offset, for values that lie packed from
// the first byte.
HBRef<ZDRMeshSource> ZDRMeshSourceCreate(HBData* data, ZDRMeshSourceSemantic semantic,
    int64_t count, int64_t componentsCountPerValue, HBNumberType type)
{
    ZDRBaseType baseType = ZDRBaseTypeForHBNumberType(type);
    if (baseType != kZDRBaseTypeFloat && baseType != kZDRBaseTypeChar
        && baseType != kZDRBaseTypeDouble) {
        ZDRLogErr("ZDRMeshSourceCreate: unsupported type");
        return nullptr;
    }
    auto accessor = ZDRSourceAccessorCreate(baseType, componentsCountPerValue, count, 0, 0);
    return ZDRMeshSourceCreateWithData(accessor, data, semantic);
}

HBRef<ZDRMeshSource> ZDRMeshSourceCreateWithData(
    ZDRSourceAccessor* accessor, HBData* data, ZDRMeshSourceSemantic semantic)
{
    auto source = HBCreate<ZDRMeshSource>();
    // This changes the caller's accessor: from here on it reads the new source. An accessor that
    // already serves another source must therefore be copied first, as ZDRMeshSourceCreateCopy
    // does.
    accessor->source = source;
    ZDRGenericSourceInit(source, accessor);
    source->data = data;
    source->semantic = semantic;
    return source;
}

HBRef<ZDRMeshSource> ZDRMeshSourceCreateWithAccessor(
    ZDRSourceAccessor* accessor, ZDRMeshSourceSemantic semantic)
{
    // Unlike ZDRMeshSourceCreateWithData this neither redirects the accessor nor sets data.
    // Interleaved sources use it: one of them holds the block and the others reach it through
    // their accessors.
    auto source = HBCreate<ZDRMeshSource>();
    ZDRGenericSourceInit(source, accessor);
    source->semantic = semantic;
    return source;
}

HBRef<ZDRMeshSource> ZDRMeshSourceCreateMutable(const HBData* data, ZDRMeshSourceSemantic semantic,
    int64_t count, int64_t componentsCountPerValue, HBNumberType type)
{
    ZDRBaseType baseType = ZDRBaseTypeForHBNumberType(type);
    if (!baseType)
        return nullptr;
    // The length matters only without data to copy: 100 values of 3 floats take 100 * 3 * 4 = 1200
    // bytes. Given data is copied whole, so that later edits don't reach the caller's block.
    int64_t length = count * componentsCountPerValue * ZDRSizeOfBaseType(baseType);
    auto own = data ? HBDataCreateMutableCopy(data) : HBMutableDataCreate(length);
    auto source =
        own ? ZDRMeshSourceCreate(own, semantic, count, componentsCountPerValue, type) : nullptr;
    // Null gets this far when the bytes could not be had or when ZDRMeshSourceCreate refuses the
    // type, so the flag is set only on a source that exists.
    if (source)
        source->flags |= kZDRGenericSourceMutable;
    return source;
}

HBRef<ZDRMeshSource> ZDRMeshSourceCreateMutableWithAccessor(
    ZDRSourceAccessor* accessor, HBMutableData* data, ZDRMeshSourceSemantic semantic)
{
    auto source = ZDRMeshSourceCreateWithData(accessor, data, semantic);
    source->flags |= kZDRGenericSourceMutable;
    return source;
}

// Both kinds of copy differ only in the generic initializer, which is passed as a template
// argument. That initializer works on the generic part; the semantic belongs to mesh sources and
// has to be carried over here.
template <auto init> static HBRef<ZDRMeshSource> createCopy(ZDRMeshSource* source)
{
    auto copy = HBCreate<ZDRMeshSource>();
    init(source, copy);
    copy->semantic = source->semantic;
    return copy;
}

HBRef<ZDRMeshSource> ZDRMeshSourceCreateDeepCopy(ZDRMeshSource* source)
{
    return createCopy<ZDRGenericSourceInitDeepCopy>(source);
}

HBRef<ZDRMeshSource> ZDRMeshSourceCreateMutableCopy(ZDRMeshSource* source)
{
    return createCopy<ZDRGenericSourceInitMutableCopy>(source);
}

HBRef<ZDRMeshSource> ZDRMeshSourceCreateCopy(ZDRMeshSource* source)
{
    // A source without data of its own reads through its accessor from another one, so there is no
    // block here to hand on and the values are copied instead.
    if (!source->data || !source->accessor)
        return ZDRMeshSourceCreateDeepCopy(source);
    // The accessor is copied because ZDRMeshSourceCreateWithData points it at the new source; with
    // the old one the original would lose its own. The data is shared, but the result is not
    // marked mutable.
    auto accessor = ZDRSourceAccessorCreateCopy(source->accessor);
    return ZDRMeshSourceCreateWithData(accessor, source->data, source->semantic);
}

HBRef<ZDRMeshSource> ZDRMeshSourceCreateCopyWithComponentsBaseType(
    ZDRMeshSource* source, ZDRBaseType type)
{
    // The source must have an accessor, since it is read before any test. The checks that follow
    // come before the new block is made, so a refusal costs only the log line.
    const ZDRSourceAccessor* from = source->accessor;
    if (from->baseType != kZDRBaseTypeFloat) {
        ZDRLogErr("Conversion from other types than float is not supported");
        return nullptr;
    }
    if (ZDRSourceAccessorIsInterleaved(from)) {
        ZDRLogErr("Conversion of an interleaved source is not supported, please convert your "
                  "sources before interleaving");
        return nullptr;
    }
    if (type != kZDRBaseTypeChar && type != kZDRBaseTypeUChar && type != kZDRBaseTypeShort
        && type != kZDRBaseTypeHalf) {
        ZDRLogErr("ZDRMeshSourceCreateCopyWithComponentsBaseType: unsupported type");
        return nullptr;
    }
    int64_t components = from->componentsCountPerValue;
    int64_t size = ZDRSizeOfBaseType(type);
    // Rounded up to a multiple of 4: three bytes take 4 with 1 of padding, three shorts or half
    // floats take 8 with 2 of padding, and two half floats fill their 4 exactly.
    int64_t stride = (components * size + 3) / 4 * 4;
    auto accessor = ZDRSourceAccessorCreate(type, components, from->count, stride, 0);
    accessor->padding = stride - components * size;
    auto data = HBMutableDataCreate(from->count * stride);
    if (!data)
        return nullptr;

    ZDRVertexReader reader(source);
    // The stored number that stands for 1 in the new type. Each value is multiplied by it, so a
    // component of 0.5 is stored as half the unit.
    double unit = ZDRComponentUnit(type);
    std::vector<double> value(size_t(components), 0);
    // The reader counts the values that the data really holds, which can be fewer than the
    // accessor's count. The new source keeps the accessor's count, and the values without a
    // counterpart stay as the new block was made.
    for (int64_t i = 0; i < reader.count(); i++) {
        reader.read(i, value.data(), int(components));
        for (int64_t k = 0; k < components; k++)
            ZDRComponentWrite(
                type, data->mutableBytes() + i * stride + k * size, value[size_t(k)] * unit);
    }
    return ZDRMeshSourceCreateWithData(accessor, data, source->semantic);
}

// Queries

ZDRMeshSourceSemantic ZDRMeshSourceGetSemantic(const ZDRMeshSource* source)
{
    return source->semantic;
}

int64_t ZDRMeshSourceGetCount(const ZDRMeshSource* source)
{
    // The number the accessor states, or 0 without one. The data may hold fewer values, so loops
    // over the bytes take their limit from ZDRVertexReader instead.
    return source->accessor ? source->accessor->count : 0;
}

int64_t ZDRMeshSourceGetComponentsCountPerValue(const ZDRMeshSource* source)
{
    return source->accessor ? source->accessor->componentsCountPerValue : 0;
}

HBNumberType ZDRMeshSourceGetComponentsValueType(const ZDRMeshSource* source)
{
    // Needs an accessor, unlike the two counts above. The public types don't tell signed from
    // unsigned, so both kinds of byte give char and both kinds of short give short. Half floats,
    // which the conversion above can produce, have no public type and end in the default case.
    switch (source->accessor->baseType) {
    case kZDRBaseTypeFloat:
        return kHBNumberTypeFloat;
    case kZDRBaseTypeChar:
    case kZDRBaseTypeUChar:
        return kHBNumberTypeChar;
    case kZDRBaseTypeDouble:
        return kHBNumberTypeDouble;
    case kZDRBaseTypeShort:
    case kZDRBaseTypeUShort:
        return kHBNumberTypeShort;
    default:
        ZDRLogErr("ZDRMeshSourceGetComponentsValueType: unknown type");
        return kHBNumberTypeUnknown;
    }
}

ZDRSourceAccessor* ZDRMeshSourceGetAccessor(const ZDRMeshSource* source)
{
    return source->accessor;
}

HBData* ZDRMeshSourceGetData(const ZDRMeshSource* source)
{
    return ZDRGenericSourceGetData(source);
}

bool ZDRMeshSourceIsMutable(const ZDRMeshSource* source)
{
    return ZDRGenericSourceIsMutable(source);
}

void ZDRMeshSourceMakeImmutable(ZDRMeshSource* source)
{
    ZDRGenericSourceMakeImmutable(source);
}

// Reading and writing values

static bool isValueType(ZDRBaseType type)
{
    // Shorts and half floats are missing here, so the getters and setters by index refuse
    // converted sources of those types with an error.
    return type == kZDRBaseTypeFloat || type == kZDRBaseTypeChar || type == kZDRBaseTypeDouble
        || type == kZDRBaseTypeUChar;
}

static void getValue(const ZDRMeshSource* source, double* numbers, int64_t numberCount,
    int64_t index, const char* message)
{
    // The output is written only once the type and the address are known to be good; otherwise the
    // caller keeps what was there, so it should be set beforehand. Reading a texture coordinate
    // (0.25, 0.5) as four numbers gives (0.25, 0.5, 0, 0), and a colour without alpha reads with a
    // fourth component of 0, although storing one would fill in 1.
    const ZDRSourceAccessor* accessor = source->accessor;
    if (!isValueType(accessor->baseType))
        return ZDRLogErr("%s", message);
    auto value = static_cast<const uint8_t*>(ZDRSourceAccessorGetValuePtrAtIndex(accessor, index));
    if (!value)
        return;
    int64_t size = ZDRSizeOfBaseType(accessor->baseType);
    for (int64_t i = 0; i < numberCount; i++) {
        bool stored = i < accessor->componentsCountPerValue;
        numbers[i] = stored ? ZDRComponentRead(accessor->baseType, value + i * size) : 0;
    }
}

void ZDRMeshSourceGetValueAtIndexAsVector4(
    const ZDRMeshSource* source, ZDRVector4* value, int64_t index)
{
    // The address of x is used as the start of an array, so the vector's members must be doubles
    // that follow each other in order. The other vector getters, setters and appenders rely on the
    // same.
    getValue(
        source, &value->x, 4, index, "ZDRMeshSourceGetValueAtIndexAsVector4: type not supported");
}

void ZDRMeshSourceGetValueAtIndexAsVector3(
    const ZDRMeshSource* source, ZDRVector3* value, int64_t index)
{
    getValue(
        source, &value->x, 3, index, "ZDRMeshSourceGetValueAtIndexAsVector3 - Type not supported");
}

void ZDRMeshSourceGetValueAtIndexAsVector2(
    const ZDRMeshSource* source, ZDRVector2* value, int64_t index)
{
    getValue(
        source, &value->x, 2, index, "ZDRMeshSourceGetValueAtIndexAsVector2 - Type not supported");
}

// Two numbers stored in a texture coordinate of four components become (u, v, 0, 1), and in one of
// three (u, v, 1). Positions and colours fall into the default case, which gives a w or an alpha
// of 1. The -1 of a joint ends up as 255 in a byte.
double ZDRMissingComponent(ZDRMeshSourceSemantic semantic, bool isLast)
{
    switch (semantic) {
    case kZDRMeshSemanticNormal:
    case kZDRMeshSemanticTexTangent:
    case kZDRMeshSemanticWeights:
        return 0;
    case kZDRMeshSemanticTexcoord:
        return isLast ? 1 : 0;
    case kZDRMeshSemanticJoints:
        return -1;
    default:
        return 1;
    }
}

void ZDRStoreComponent(ZDRBaseType type, void* address, double value)
{
    if (type != kZDRBaseTypeChar && type != kZDRBaseTypeUChar)
        return ZDRComponentWrite(type, address, value);
    // The cast to int64_t cuts off the fraction and the second one keeps the low byte: 2.9 becomes
    // 2, 300 becomes 44 and -1 becomes 255. Converting a double outside the range of int64_t is
    // undefined, hence the limit; a NaN fails the comparison too and gives 0.
    uint8_t low = std::abs(value) < 0x1p62 ? uint8_t(int64_t(value)) : 0;
    std::memcpy(address, &low, 1);
}

static void storeValue(
    ZDRMeshSource* source, uint8_t* value, const double* numbers, int64_t numberCount)
{
    const ZDRSourceAccessor* accessor = source->accessor;
    // The loop runs over the components that the source has, not over those given. A vector of
    // three written to a source of two loses its z, and one written to a source of four gets its
    // last component from ZDRMissingComponent.
    int64_t components = accessor->componentsCountPerValue;
    int64_t size = ZDRSizeOfBaseType(accessor->baseType);
    for (int64_t i = 0; i < components; i++) {
        double number = i < numberCount
            ? numbers[i]
            : ZDRMissingComponent(source->semantic, i == components - 1);
        ZDRStoreComponent(accessor->baseType, value + i * size, number);
    }
}

static void setValue(ZDRMeshSource* source, const double* numbers, int64_t numberCount,
    int64_t index, const char* message)
{
    if (!isValueType(source->accessor->baseType))
        return ZDRLogErr("%s", message);
    // A null address means that the value can't be written, and the call then ends without a
    // message.
    void* value = ZDRSourceAccessorGetMutableValuePtrAtIndex(source->accessor, index);
    if (value)
        storeValue(source, static_cast<uint8_t*>(value), numbers, numberCount);
}

void ZDRMeshSourceSetValueAtIndexAsVector3(
    ZDRMeshSource* source, const ZDRVector3& value, int64_t index)
{
    setValue(
        source, &value.x, 3, index, "ZDRMeshSourceSetValueAtIndexAsVector3 - Type not supported");
}

void ZDRMeshSourceSetValueAtIndexAsVector2(
    ZDRMeshSource* source, const ZDRVector2& value, int64_t index)
{
    setValue(
        source, &value.x, 2, index, "ZDRMeshSourceSetValueAtIndexAsVector2 - Type not supported");
}

// Makes room behind the last value in use and returns the address of the first new one; the next
// ones follow at the accessor's stride. The count grows only after the data did, so a failure
// leaves the source as it was. Pointers into the data that were taken earlier must not be used
// afterwards.
void* ZDRMeshSourcePrepareAppend(ZDRMeshSource* source, int64_t count)
{
    ZDRSourceAccessor* accessor = source->accessor;
    auto data = HBCast<HBMutableData>(ZDRSourceAccessorGetData(accessor));
    int64_t first = accessor->count, length;
    if (!data || count < 0 || __builtin_mul_overflow(first + count, accessor->stride, &length))
        return nullptr;
    // Whole strides, and the values of interleaved sources share them.
    int64_t end = accessor->offset + length - accessor->stride
        + ZDRSourceAccessorGetPlatformValueLength(accessor);
    // The whole strides or the end of the last value, whichever is further. For 10 packed values
    // of 12 bytes that begin at offset 100, the strides give 120 but the last value ends at 220.
    // For 10 values of 12 bytes at offset 12 in strides of 24, both give 240, so a neighbour that
    // has already grown the block leaves nothing to add.
    length = std::max(length, end);
    if (length > data->length() && !data->setLength(length))
        return nullptr;
    accessor->count += count;
    // Taken after the change of length, which can move the bytes.
    uint8_t* values = data->mutableBytes() + accessor->offset + first * accessor->stride;
    // Only the value's own bytes are cleared, not the stride, because in an interleaved block the
    // rest belongs to other sources.
    auto valueLength = size_t(ZDRSourceAccessorGetPlatformValueLength(accessor));
    for (int64_t i = 0; i < count; i++) // values that have been removed are still there
        std::memset(values + i * accessor->stride, 0, valueLength);
    return values;
}

static void appendValues(ZDRMeshSource* source, const double* numbers, int64_t numberCount,
    int64_t count, const char* message)
{
    auto value = static_cast<uint8_t*>(ZDRMeshSourcePrepareAppend(source, count));
    if (!value)
        return;
    if (!isValueType(source->accessor->baseType))
        return ZDRLogErr("%s", message);
    // The input is one run of numbers, so with vectors of three the value at i = 2 begins at
    // number 6. The output advances by the stride, which may be wider than the value.
    for (int64_t i = 0; i < count; i++)
        storeValue(
            source, value + i * source->accessor->stride, numbers + i * numberCount, numberCount);
}

void ZDRMeshSourceAppendVector3(ZDRMeshSource* source, const ZDRVector3* values, int64_t count)
{
    appendValues(source, &values->x, 3, count, "ZDRMeshSourceAppendVector3 - Type not supported");
}

void ZDRMeshSourceAppendVector2(ZDRMeshSource* source, const ZDRVector2* values, int64_t count)
{
    appendValues(source, &values->x, 2, count, "ZDRMeshSourceAppendVector2 - Type not supported");
}

void ZDRMeshSourceAppendCopyOfElement(ZDRMeshSource* source, int64_t index)
{
    const ZDRSourceAccessor* accessor = source->accessor;
    // As an unsigned number a negative index is huge, so this one comparison refuses both ends.
    if (uint64_t(index) >= uint64_t(accessor->count))
        return;
    // Room first, then the address of the value to copy: growing can move the data, and an address
    // taken before would point to the old place.
    void* value = ZDRMeshSourcePrepareAppend(source, 1);
    if (value)
        std::memcpy(value, ZDRSourceAccessorGetValuePtrAtIndex(accessor, index),
            size_t(ZDRSourceAccessorGetPlatformValueLength(accessor)));
}

void ZDRMeshSourceRemoveValuesInRange(ZDRMeshSource* source, int64_t location, int64_t length)
{
    ZDRSourceAccessor* accessor = source->accessor;
    // Written as a subtraction so that the sum of location and length can't overflow. With 10
    // values and a length of 3 the last location allowed is 7, and a length above the count leaves
    // a negative limit that no location meets.
    if (location < 0 || length <= 0 || location > accessor->count - length)
        return;
    auto valueLength = size_t(ZDRSourceAccessorGetPlatformValueLength(accessor));
    // The values behind the gap move forward, lowest first, so each is read before it is
    // overwritten. Removing 3 of 10 at location 2 moves 5 to 2 and so on up to 9 to 6, and leaves
    // a count of 7. The data keeps its length, and a later append uses the space again.
    for (int64_t i = location + length; i < accessor->count; i++) {
        void* value = ZDRSourceAccessorGetMutableValuePtrAtIndex(accessor, i - length);
        if (!value)
            return;
        std::memcpy(value, ZDRSourceAccessorGetValuePtrAtIndex(accessor, i), valueLength);
    }
    accessor->count -= length;
}

ZDRMeshSourceSemantic ZDRMeshSourceSemanticForSemanticString(const HBString* name)
{
    // The position in this array is cast to the semantic, so the order must be that of the enum's
    // values 0 to 3. Tangents, joints, weights and edge data have no name here and get the
    // warning.
    HBString* const names[] = {kZDRMeshSourceSemanticVertex, kZDRMeshSourceSemanticNormal,
        kZDRMeshSourceSemanticColor, kZDRMeshSourceSemanticTexcoord};
    for (int i = 0; i < 4; i++) {
        if (HBEqual(name, names[i]))
            return ZDRMeshSourceSemantic(i);
    }
    ZDRLogWarn("Unknown semantic %@", name);
    return kZDRMeshSemanticVertex;
}
