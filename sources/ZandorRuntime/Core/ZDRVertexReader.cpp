/*
 * Reads and writes vertex components of many types as doubles. Both constructors have layoutOf
 * check the accessor against the data and cut the count to what fits; after that, each access
 * needs only an index check. Two helpers decide, by semantic and stored type, how a number is
 * interpreted and scaled, so that reader and writer agree. Floats take a short path: inline in the
 * reader, at the top of write in the writer.
 */
#include "ZandorRuntime/Core/ZDRVertexReader.h"

#include "ZandorRuntime/Core/ZDRComponent.h"
#include "ZandorRuntime/Core/ZDRMeshSourceInternal.h"

#include <algorithm>
#include <cmath>

namespace {

// A count of 0 stands for anything unusable, and the constructors test nothing else.
struct Layout {
    int64_t offset = 0, stride = 0, count = 0, components = 0;
    ZDRBaseType type = kZDRBaseTypeNone;
};

} // namespace

// The values that lie inside the data.
static Layout layoutOf(const ZDRMeshSource* source, const HBData* data)
{
    const ZDRSourceAccessor* accessor = source ? source->accessor.get() : nullptr;
    if (!accessor || !data || !ZDRComponentTypeIsKnown(accessor->baseType)
        || accessor->componentsCountPerValue <= 0 || accessor->offset < 0 || accessor->stride < 0)
        return {};
    // Bytes of one value. The offset is compared with what remains after one value, as adding the
    // two could overflow.
    int64_t length;
    if (__builtin_mul_overflow(
            accessor->componentsCountPerValue, ZDRSizeOfBaseType(accessor->baseType), &length)
        || length > data->length() || accessor->offset > data->length() - length)
        return {};
    // A stride of 0 means that the values are packed.
    int64_t stride = accessor->stride ? accessor->stride : length;
    // The last value needs only its own length, not a full stride. With 100 bytes, offset 4,
    // length 12 and stride 16, this is 84 / 16 + 1 = 6; the sixth value ends at byte 96.
    int64_t held = (data->length() - length - accessor->offset) / stride + 1;
    return {accessor->offset, stride, std::clamp<int64_t>(accessor->count, 0, held),
        accessor->componentsCountPerValue, accessor->baseType};
}

// Colours in signed integers are taken as unsigned ones of the same size. Scale and access must
// both use this type, or the unit would not match the numbers read.
ZDRBaseType ZDRTypeOfComponents(ZDRMeshSourceSemantic semantic, ZDRBaseType type)
{
    if (semantic != kZDRMeshSemanticColor)
        return type;
    return type == kZDRBaseTypeChar ? kZDRBaseTypeUChar
        : type == kZDRBaseTypeShort ? kZDRBaseTypeUShort
                                    : type;
}

double ZDRUnitOfComponents(ZDRMeshSourceSemantic semantic, ZDRBaseType type)
{
    bool asStored = semantic == kZDRMeshSemanticVertex || semantic == kZDRMeshSemanticJoints
        || semantic == kZDRMeshSemanticEdgeAA;
    return asStored ? 1 : ZDRComponentUnit(ZDRTypeOfComponents(semantic, type));
}

ZDRVertexReader::ZDRVertexReader(const ZDRMeshSource* source)
{
    const HBData* data = source ? ZDRGenericSourceGetData(source) : nullptr;
    Layout layout = layoutOf(source, data);
    // Set before the return below, so that even an empty colour source reads as ones.
    if (source && source->semantic == kZDRMeshSemanticColor)
        absent = 1;
    if (!layout.count)
        return;
    base = data->bytes() + layout.offset;
    stride = layout.stride;
    valueCount = layout.count;
    components = layout.components;
    // Stays 0 for other types, which sends read() to readAny, where the conversion happens.
    floats = layout.type == kZDRBaseTypeFloat ? components : 0;
    unit = ZDRUnitOfComponents(source->semantic, layout.type);
    type = ZDRTypeOfComponents(source->semantic, layout.type);
}

void ZDRVertexReader::readAny(int64_t index, double* numbers, int numberCount) const
{
    // As an unsigned number a negative index is huge, so one comparison covers both ends.
    if (uint64_t(index) >= uint64_t(valueCount)) {
        std::fill_n(numbers, numberCount, absent);
        return;
    }
    const uint8_t* value = base + index * stride;
    int64_t size = ZDRSizeOfBaseType(type);
    // An unsigned byte of 51 in a colour has the unit 255 and reads as 0.2.
    for (int i = 0; i < numberCount; i++)
        numbers[i] = i < components ? ZDRComponentRead(type, value + i * size) / unit : 0;
}

ZDRVertexWriter::ZDRVertexWriter(ZDRMeshSource* source)
{
    auto data = source ? HBCast<HBMutableData>(ZDRGenericSourceGetData(source)) : nullptr;
    Layout layout = layoutOf(source, data);
    // With the count left at 0, write ignores every index.
    if (!layout.count)
        return;
    base = data->mutableBytes() + layout.offset;
    stride = layout.stride;
    valueCount = layout.count;
    components = layout.components;
    unit = ZDRUnitOfComponents(source->semantic, layout.type);
    semantic = source->semantic;
    type = ZDRTypeOfComponents(semantic, layout.type);
}

void ZDRVertexWriter::write(int64_t index, const double* numbers, int64_t numberCount)
{
    if (uint64_t(index) >= uint64_t(valueCount))
        return;
    uint8_t* value = base + index * stride;
    if (type == kZDRBaseTypeFloat && components <= numberCount) {
        for (int64_t i = 0; i < components; i++) {
            auto number = float(numbers[i]);
            // Offset and stride are arbitrary byte counts, so the address may not be aligned for a
            // float; memcpy allows that.
            std::memcpy(value + i * 4, &number, 4);
        }
        return;
    }
    int64_t size = ZDRSizeOfBaseType(type);
    // Covers all components of the source, not just the numbers given. Three numbers written to
    // four components leave the last to ZDRMissingComponent; surplus numbers are dropped.
    for (int64_t i = 0; i < components; i++) {
        double number =
            i < numberCount ? numbers[i] : ZDRMissingComponent(semantic, i == components - 1);
        // Scaled integers are rounded, not cut off: 0.5 in an unsigned byte is 127.5 and becomes
        // 128.
        if (unit == 1)
            ZDRStoreComponent(type, value + i * size, number);
        else
            ZDRComponentWrite(type, value + i * size, std::round(number * unit));
    }
}
