/*
 * Converts arrays of numbers between the layout in memory and that of archives. The two main
 * functions map a base type to a kind of scalar and a count, check both buffers against their
 * lengths and strides, and then run one loop for that kind. In the archive, floats and doubles
 * have their bytes reversed, most significant first, while integers stay little-endian. The
 * doubles of vectors and matrices shrink to floats of 4 bytes. The functions that create data
 * objects build on these two and return null if the conversion fails.
 */
#include "ZandorRuntime/Foundation/ZDRArchiveData.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <bit>
#include <cstdlib>
#include <cstring>

// Integers are copied as they are and floats always swapped, which gives the archive layout only
// on a little-endian host.
static_assert(std::endian::native == std::endian::little);

namespace {

enum class Scalar : uint8_t { None, Byte, Boolean, Short, Int, Float, Double, NarrowedDouble };

// Both tables are indexed by Scalar and must keep its order. They differ only in the last entry, a
// double of 8 bytes here that takes 4 in the archive.
constexpr int64_t kHostSizes[] = {0, 1, 1, 2, 4, 4, 8, 8};
constexpr int64_t kArchiveSizes[] = {0, 1, 1, 2, 4, 4, 8, 4};

// How many scalars of which kind make up one value of a base type. The default, None, marks a type
// that can't be converted.
struct Layout {
    Scalar scalar = Scalar::None;
    int64_t count = 0;
};

// Values at equal distances.
template <class Byte> struct Buffer {
    Byte* bytes;
    int64_t length, stride;

    bool holds(int64_t valueCount, int64_t scalarCount, int64_t scalarSize) const
    {
        int64_t valueSize;
        // No values need no bytes, so lengths and strides don't matter then.
        if (!valueCount)
            return true;
        if (stride < 0 || scalarCount < 0
            || __builtin_mul_overflow(scalarCount, scalarSize, &valueSize) || valueSize > length)
            return false;
        // The last value needs only its own size, not a full stride. With 12 bytes per value, a
        // stride of 16 and a length of 44, (44 - 12) / 16 = 2, so 3 values fit. A stride of 0 puts
        // all values in one place and must not reach the division.
        return !stride || valueCount - 1 <= (length - valueSize) / stride;
    }
};

struct Conversion {
    const char* function;
    Buffer<const uint8_t> source;
    Buffer<uint8_t> destination;
    int64_t valueCount;
    int64_t scalarCount = 0; // of one value

    bool run(Layout layout, int64_t componentCount, bool toArchive);

private:
    void convertAll(Scalar scalar, bool toArchive) const;
    template <class Source, class Destination>
    void convertEach(Destination (*convert)(Source)) const;
};

} // namespace

static Layout layoutOf(ZDRBaseType type)
{
    switch (type) {
    case kZDRBaseTypeFloat:
        return {Scalar::Float, 1};
    case kZDRBaseTypeInt:
        return {Scalar::Int, 1};
    case kZDRBaseTypeBool:
        return {Scalar::Boolean, 1};
    case kZDRBaseTypeChar:
    case kZDRBaseTypeUChar:
        return {Scalar::Byte, 1};
    case kZDRBaseTypeDouble:
        return {Scalar::Double, 1};
    case kZDRBaseTypeHGFloat:
        return {Scalar::NarrowedDouble, 1};
    case kZDRBaseTypeVector2:
    case kZDRBaseTypeIVector2:
        return {Scalar::NarrowedDouble, 2};
    case kZDRBaseTypeVector3:
    case kZDRBaseTypeIVector3:
        return {Scalar::NarrowedDouble, 3};
    case kZDRBaseTypeVector4:
    case kZDRBaseTypeIVector4:
        return {Scalar::NarrowedDouble, 4};
    case kZDRBaseTypeMatrix4x4:
        return {Scalar::NarrowedDouble, 16};
    case kZDRBaseTypeMatrix3x3:
        return {Scalar::NarrowedDouble, 9};
    case kZDRBaseTypeColor4:
        return {Scalar::Float, 4};
    case kZDRBaseTypeShort:
    case kZDRBaseTypeUShort:
        return {Scalar::Short, 1};
    default:
        return {};
    }
}

template <class Source, class Destination>
static void convertScalars(
    const uint8_t* from, uint8_t* to, int64_t count, Destination (*convert)(Source))
{
    for (int64_t i = 0; i < count; i++) {
        Source in;
        // memcpy() works at any alignment, which matters because strides and archive bytes need
        // not respect that of the type.
        std::memcpy(&in, from + i * int64_t(sizeof in), sizeof in);
        Destination out = convert(in);
        std::memcpy(to + i * int64_t(sizeof out), &out, sizeof out);
    }
}

template <class Source, class Destination>
void Conversion::convertEach(Destination (*convert)(Source)) const
{
    // If neither side has gaps, 100 values of 3 scalars become a single run of 300.
    if (source.stride == scalarCount * int64_t(sizeof(Source))
        && destination.stride == scalarCount * int64_t(sizeof(Destination)))
        return convertScalars(source.bytes, destination.bytes, valueCount * scalarCount, convert);
    for (int64_t value = 0; value < valueCount; value++)
        convertScalars(source.bytes + value * source.stride,
            destination.bytes + value * destination.stride, scalarCount, convert);
}

template <class T> static T keep(T value)
{
    return value;
}

static uint8_t makeBoolean(uint8_t value) // any other byte in a bool is undefined
{
    return value != 0;
}

// Takes the bits as an integer, because reversed bytes handled as a float could form a signalling
// NaN and be altered on the way.
static uint32_t swap32(uint32_t value)
{
    return __builtin_bswap32(value);
}

static uint64_t swap64(uint64_t value)
{
    return __builtin_bswap64(value);
}

// 1.0 becomes the float 0x3F800000, stored as the bytes 3F 80 00 00. Digits beyond float precision
// are lost for good.
static uint32_t narrow(double value)
{
    return swap32(std::bit_cast<uint32_t>(float(value)));
}

// The reverse of narrow(): the bytes are swapped before they are read as a float, and the step to
// double is exact.
static double widen(uint32_t archived)
{
    return std::bit_cast<float>(swap32(archived));
}

void Conversion::convertAll(Scalar scalar, bool toArchive) const
{
    switch (scalar) {
    case Scalar::None:
        return;
    case Scalar::Byte:
        return convertEach(keep<uint8_t>);
    case Scalar::Boolean:
        return convertEach(makeBoolean);
    case Scalar::Short:
        return convertEach(keep<uint16_t>);
    case Scalar::Int:
        return convertEach(keep<uint32_t>);
    case Scalar::Float:
        return convertEach(swap32);
    case Scalar::Double:
        return convertEach(swap64);
    case Scalar::NarrowedDouble:
        // Only this kind needs a function for each direction. Swapping twice restores a number,
        // and the remaining functions serve both ways unchanged.
        return toArchive ? convertEach(narrow) : convertEach(widen);
    }
}

bool Conversion::run(Layout layout, int64_t componentCount, bool toArchive)
{
    if (layout.scalar == Scalar::None) {
        ZDRLogErr("%s - Type not supported", function);
        return false;
    }
    // The two tables change places with the direction, so each buffer is measured with the sizes
    // of its own side.
    auto sourceSizes = toArchive ? kHostSizes : kArchiveSizes;
    auto destinationSizes = toArchive ? kArchiveSizes : kHostSizes;
    // This also sets scalarCount, which the loops use, so it must come before them. Two components
    // of kZDRBaseTypeVector3 give 2 * 3 = 6 scalars: 48 bytes in memory, 24 in the archive.
    if (__builtin_mul_overflow(componentCount, layout.count, &scalarCount)
        || !source.holds(valueCount, scalarCount, sourceSizes[int(layout.scalar)])
        || !destination.holds(valueCount, scalarCount, destinationSizes[int(layout.scalar)])) {
        ZDRLogErr("%s - the data is too short", function);
        return false;
    }
    convertAll(layout.scalar, toArchive);
    return true;
}

static bool skipHalf()
{
    ZDRLogErr("ZDRConvertToPlatformIndependentData - half float not supported");
    // Counts as done, though the destination stays as it was.
    return true;
}

bool ZDRConvertToPlatformIndependentData(const void* source, void* destination,
    int64_t sourceLength, int64_t destinationLength, ZDRBaseType type, int64_t componentCount,
    int64_t valueCount, int64_t sourceStride, int64_t destinationStride)
{
    if (type == kZDRBaseTypeHalf)
        return skipHalf();
    if (type == kZDRBaseTypePtr) {
        ZDRLogErr("ZDRConvertToPlatformIndependentData - archiving pointers makes no sense");
        return true;
    }
    Conversion conversion{"ZDRConvertToPlatformIndependentData",
        {static_cast<const uint8_t*>(source), sourceLength, sourceStride},
        {static_cast<uint8_t*>(destination), destinationLength, destinationStride}, valueCount};
    // These types get an empty layout, so run() refuses to write them, while layoutOf() still
    // knows some for reading. The comparison relies on the order of the enum.
    bool onlyRead = type >= kZDRBaseTypeIVector2;
    return conversion.run(onlyRead ? Layout() : layoutOf(type), componentCount, true);
}

bool ZDRConvertFromPlatformIndependentData(const void* source, void* destination,
    int64_t sourceLength, int64_t destinationLength, ZDRBaseType type, int64_t componentCount,
    int64_t valueCount, int64_t sourceStride, int64_t destinationStride)
{
    if (type == kZDRBaseTypeHalf)
        return skipHalf();
    Conversion conversion{"ZDRConvertFromPlatformIndependentData",
        {static_cast<const uint8_t*>(source), sourceLength, sourceStride},
        {static_cast<uint8_t*>(destination), destinationLength, destinationStride}, valueCount};
    return conversion.run(layoutOf(type), componentCount, false);
}

// Zeroed bytes that the function fills; it answers whether it could.
template <class Fill> static HBRef<HBData> createData(int64_t length, Fill fill)
{
    // A conversion can answer true without writing anything, and the zeros are then what the data
    // contains.
    void* bytes = std::calloc(1, size_t(length));
    auto data = HBDataCreateTakingOver(bytes, length);
    // The data object owns the bytes by now, so a failed fill needs no free() here.
    return data && fill(bytes) ? data : nullptr;
}

HBRef<HBData> ZDRCreateSerializedDataFromZDRFloatBuffer(const double* numbers, int64_t count)
{
    // 3 numbers take 24 bytes in memory and 12 in the data, hence the strides of 8 and 4.
    return createData(count * 4, [&](void* bytes) {
        return ZDRConvertToPlatformIndependentData(
            numbers, bytes, count * 8, count * 4, kZDRBaseTypeHGFloat, 1, count, 8, 4);
    });
}

bool ZDRInitZDRFloatArrayWithSerializedData(const HBData* data, int64_t count, double* numbers)
{
    // Dividing the length avoids an overflow in count * 4. Surplus bytes are allowed: 10 bytes
    // hold 2 numbers.
    if (!data || count < 0 || count > data->length() / 4)
        return false;
    return ZDRConvertFromPlatformIndependentData(
        data->bytes(), numbers, data->length(), count * 8, kZDRBaseTypeHGFloat, 1, count, 4, 8);
}

// Serves both directions, which differ only in the function passed in. A number takes the same
// size on either side here, so lengths and strides are equal.
static HBRef<HBData> convertNumbers(const HBData* data, HBNumberType numberType, int64_t count,
    decltype(ZDRConvertToPlatformIndependentData)* convert)
{
    if (!data || !numberType || count <= 0)
        return nullptr;
    ZDRBaseType type = ZDRBaseTypeForHBNumberType(numberType);
    int64_t size = type ? ZDRSizeOfBaseType(type) : 0;
    // A size of 0 stands for a type without a counterpart and must be caught before the division.
    if (!size || count > data->length() / size)
        return nullptr;
    int64_t length = size * count;
    // Relies on the integer types coming first in the enum. Only the first count numbers are kept:
    // 3 numbers of 4 bytes from 20 bytes of data give 12.
    if (numberType <= kHBNumberTypeInt) // integers are archived as they lie here
        return length == data->length() ? HBDataCreateCopy(data)
                                        : HBDataCreate(data->bytes(), length);
    return createData(length, [&](void* bytes) {
        return convert(data->bytes(), bytes, length, length, type, 1, count, size, size);
    });
}

HBRef<HBData> ZDRCopyHostToLittleEndianRepresentationOfData(
    const HBData* data, HBNumberType type, int64_t count)
{
    return convertNumbers(data, type, count, ZDRConvertToPlatformIndependentData);
}

HBRef<HBData> ZDRCopyLittleEndianToHostRepresentationOfData(
    const HBData* data, HBNumberType type, int64_t count)
{
    return convertNumbers(data, type, count, ZDRConvertFromPlatformIndependentData);
}

// Stays in the host's byte order, unlike the archive functions, and rounds each number to float.
void ZDRConvertDoubleToFloat(const double* doubles, float* floats, int64_t count)
{
    for (int64_t i = 0; i < count; i++)
        floats[i] = float(doubles[i]);
}

// Loses nothing, as a double can hold any float. The arrays must not overlap: the first double
// written would cover the second float before it is read.
void ZDRConvertFloatToDouble(const float* floats, double* doubles, int64_t count)
{
    for (int64_t i = 0; i < count; i++)
        doubles[i] = floats[i];
}
