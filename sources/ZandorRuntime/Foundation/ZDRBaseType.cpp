/*
 * Answers questions about base types and computes with single values of them, from one constant
 * table of layouts indexed by the type's number. The queries read sizes, component counts and
 * flags from a layout. The arithmetic picks a C++ number type by the layout's scalar and works
 * component by component on raw memory, so a vector needs no code of its own. A type outside the
 * table gets an empty layout, which leads it into the error logs without a range check in each
 * function. No state is kept between calls.
 */
#include "ZandorRuntime/Foundation/ZDRBaseType.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>

namespace {

// The number type in which the arithmetic treats each component. None marks a type that can't be
// computed with, even when it has a size, as Bool and Ptr do.
enum class Scalar : uint8_t { None, Float, Double, Int, Short, UShort };

struct Layout {
    uint8_t size = 0;
    // 0 when archives have no form for the type: a Short takes 2 bytes in memory, but asking for
    // its archived size logs an error.
    uint8_t archiveSize = 0;
    uint8_t components = 0; // 0: not a type of values in memory
    bool isFloating = false;
    bool changesWidth = false; // between memory and archive
    Scalar scalar = Scalar::None;
};

// By base type.
constexpr Layout kLayouts[] = {
    {},                                        // None
    {4, 4, 1, true, false, Scalar::Float},     // Float
    {4, 4, 1, false, false, Scalar::Int},      // Int
    {1, 1, 1, false, false, Scalar::None},     // Bool
    {1, 1, 1, false, false, Scalar::None},     // Char
    {8, 4, 1, false, true, Scalar::None},      // Ptr
    {8, 8, 1, true, false, Scalar::Double},    // Double
    {8, 4, 1, true, true, Scalar::Double},     // HGFloat
    {16, 8, 2, true, true, Scalar::Double},    // Vector2
    {24, 12, 3, true, true, Scalar::Double},   // Vector3
    {32, 16, 4, true, true, Scalar::Double},   // Vector4
    {128, 64, 16, true, true, Scalar::Double}, // Matrix4x4
    {},                                        // Matrix3x3
    {16, 16, 4, true, false, Scalar::Float},   // Color4
    {2, 0, 1, false, false, Scalar::Short},    // Short
    {2, 0, 1, false, false, Scalar::None},     // Half
    {1, 1, 1, false, false, Scalar::None},     // UChar
    {2, 0, 1, false, false, Scalar::UShort},   // UShort
    {16, 8, 2, true, true, Scalar::Double},    // IVector2
    {24, 12, 3, true, true, Scalar::Double},   // IVector3
    {32, 16, 4, true, true, Scalar::Double},   // IVector4
};

// Pieces for the messages of logNotComputable. Adding a Bool gives "ZDRAddBaseType - type 3 can't
// be added", adding a Half "ZDRAddBaseType - addition of half float not supported".
struct OperationTexts {
    const char* function;
    const char* participle;
    const char* noun;
};

constexpr OperationTexts kAddTexts{"ZDRAddBaseType", "added", "addition of"};
constexpr OperationTexts kSubTexts{"ZDRSubBaseType", "substracted", "substraction of"};
constexpr OperationTexts kMultTexts{"ZDRMultBaseTypeWithFloat", "multiplied", "multiply"};

} // namespace

// The type's number is the index into kLayouts, so a new enum value needs its row at the same
// position. Matrix3x3 passes this test although its row is empty.
static bool isKnown(ZDRBaseType type)
{
    return type > kZDRBaseTypeNone && size_t(type) < std::size(kLayouts);
}

// What isn't known gets the default layout: sizes and components of 0, and Scalar::None.
static Layout layoutOf(ZDRBaseType type)
{
    return isKnown(type) ? kLayouts[type] : Layout();
}

int64_t ZDRSizeOfBaseType(ZDRBaseType type)
{
    int64_t size = layoutOf(type).size;
    // None differs from an unknown type only in the message; both answer 0.
    if (type == kZDRBaseTypeNone)
        ZDRLogErr("ZDRSizeOfBaseType: asking for sizeof type 'none'");
    else if (!size)
        ZDRLogErr("ZDRSizeOfBaseType:: unknown type");
    return size;
}

// A Vector3, for example, has 24 bytes in memory and 12 here, three floats.
int64_t ZDRSizeOfBaseType_32(ZDRBaseType type)
{
    int64_t size = layoutOf(type).archiveSize;
    if (!size)
        ZDRLogErr("ZDRSizeOfBaseType:: unknown type");
    return size;
}

int64_t ZDRBaseTypeGetComponentCount(ZDRBaseType type)
{
    if (int64_t components = layoutOf(type).components)
        return components;
    // Reached for None, Matrix3x3 and numbers outside the table, whose layouts have 0 components.
    ZDRLogErr("ZDRSizeOfBaseType:: unknown type");
    return 1;
}

bool ZDRBaseTypeIsFloatingValue(ZDRBaseType type)
{
    Layout layout = layoutOf(type);
    if (!layout.components)
        ZDRLogErr("ZDRBaseTypeIsFloatingValue:: unknown type");
    return layout.isFloating;
}

// True for a Ptr as well, which shrinks from 8 to 4 bytes, and not only for what goes from doubles
// to floats. A Double keeps its 8 bytes and needs no conversion.
bool ZDRBaseTypeRequires32to64Conversion(ZDRBaseType type)
{
    Layout layout = layoutOf(type);
    if (!layout.components)
        ZDRLogErr("ZDRBaseTypeRequires32to64bitConversion:: unknown type");
    return layout.changesWidth;
}

ZDRBaseType ZDRBaseTypeFromString(std::string_view name)
{
    // Several names may lead to one type, so the way back from a type to its name is not unique.
    // Names have to match in full, including case.
    static constexpr std::pair<std::string_view, ZDRBaseType> kNames[] = {
        {"int", kZDRBaseTypeInt},
        {"sampler1D", kZDRBaseTypePtr},
        {"sampler2D", kZDRBaseTypePtr},
        {"samplerCube", kZDRBaseTypePtr},
        {"float", kZDRBaseTypeFloat},
        {"vec2", kZDRBaseTypeVector2},
        {"vec3", kZDRBaseTypeVector3},
        {"vec4", kZDRBaseTypeVector4},
        {"ivec2", kZDRBaseTypeIVector2},
        {"ivec3", kZDRBaseTypeIVector3},
        {"ivec4", kZDRBaseTypeIVector4},
        {"mat4", kZDRBaseTypeMatrix4x4},
        {"mat44", kZDRBaseTypeMatrix4x4},
    };
    for (auto [known, type] : kNames) {
        if (known == name)
            return type;
    }
    ZDRLogErr("ZDRBaseTypeFromString: unknown type name '%s'", name);
    return kZDRBaseTypeNone;
}

ZDRBaseType ZDRBaseTypeForHBNumberType(HBNumberType type)
{
    switch (type) {
    case kHBNumberTypeChar:
        return kZDRBaseTypeChar;
    case kHBNumberTypeShort:
        return kZDRBaseTypeShort;
    case kHBNumberTypeInt:
        return kZDRBaseTypeInt;
    case kHBNumberTypeFloat:
        return kZDRBaseTypeFloat;
    case kHBNumberTypeDouble:
        return kZDRBaseTypeDouble;
    default:
        ZDRLogErr("ZDRBaseTypeForHBNumberType: Type not supported");
        return kZDRBaseTypeNone;
    }
}

// Half is asked for before the general case because it has a message of its own.
static void logNotComputable(ZDRBaseType type, const OperationTexts& texts)
{
    if (!isKnown(type))
        ZDRLogErr("%s - unknown type", texts.function);
    else if (type == kZDRBaseTypeHalf)
        ZDRLogErr("%s - %s half float not supported", texts.function, texts.noun);
    else
        ZDRLogErr("%s - type %d can't be %s", texts.function, type, texts.participle);
}

template <class T, class Operation>
static void combine(const void* a, const void* b, void* result, int count, Operation operation)
{
    // Both operands are read before the component is written, so the result may be the same memory
    // as either of them. The cast brings 16-bit sums back from int: 60000 + 10000 gives 70000,
    // stored as 4464.
    auto first = static_cast<const T*>(a), second = static_cast<const T*>(b);
    for (int i = 0; i < count; i++)
        static_cast<T*>(result)[i] = T(operation(first[i], second[i]));
}

// Integers are combined without sign, where a sum that does not fit is defined to wrap.
template <class Operation>
static void combineValues(ZDRBaseType type, const void* a, const void* b, void* result,
    const OperationTexts& texts, Operation operation)
{
    Layout layout = layoutOf(type);
    // A Vector3 runs as 3 doubles, a Color4 as 4 floats. Signed and unsigned numbers can share a
    // case since wrapped sums and differences have the same bits: for a Short, 5 - 7 is stored as
    // 65534, which reads back as -2.
    switch (layout.scalar) {
    case Scalar::Float:
        return combine<float>(a, b, result, layout.components, operation);
    case Scalar::Double:
        return combine<double>(a, b, result, layout.components, operation);
    case Scalar::Int:
        return combine<uint32_t>(a, b, result, layout.components, operation);
    case Scalar::Short:
    case Scalar::UShort:
        return combine<uint16_t>(a, b, result, layout.components, operation);
    case Scalar::None:
        return logNotComputable(type, texts);
    }
}

void ZDRAddBaseType(ZDRBaseType type, const void* a, const void* b, void* result)
{
    combineValues(type, a, b, result, kAddTexts, [](auto x, auto y) { return x + y; });
}

void ZDRSubBaseType(ZDRBaseType type, const void* a, const void* b, void* result)
{
    combineValues(type, a, b, result, kSubTexts, [](auto x, auto y) { return x - y; });
}

template <class T> static void multiply(const void* a, void* result, int count, float factor)
{
    for (int i = 0; i < count; i++) {
        // Taken by value before the product is written, so that a and result may be the same
        // memory.
        T value = static_cast<const T*>(a)[i];
        T& product = static_cast<T*>(result)[i];
        if constexpr (std::is_floating_point_v<T>) {
            product = value * factor;
        } else {
            // Cut toward zero and held at the ends of the range.
            using Limits = std::numeric_limits<T>;
            float exact = float(value) * factor;
            // Converting NaN or a number outside the range to an integer is undefined, so both are
            // dealt with before the cast. The clamp works in doubles because a float can't hold
            // the largest 32-bit integer. For a Short, -7 * 0.5 gives -3.5 and is stored as -3,
            // while 30000 * 2 is held at 32767; for a UShort, 5 * -1 becomes 0.
            product = std::isnan(exact)
                ? T(0)
                : T(std::clamp<double>(exact, Limits::min(), Limits::max()));
        }
    }
}

void ZDRMultBaseTypeWithFloat(ZDRBaseType type, const void* a, void* result, float factor)
{
    Layout layout = layoutOf(type);
    // Unlike in combineValues, signed and unsigned numbers need separate cases, as the sign
    // decides both the product and the ends of the range.
    switch (layout.scalar) {
    case Scalar::Float:
        return multiply<float>(a, result, layout.components, factor);
    case Scalar::Double:
        return multiply<double>(a, result, layout.components, factor);
    case Scalar::Int:
        return multiply<int32_t>(a, result, layout.components, factor);
    case Scalar::Short:
        return multiply<int16_t>(a, result, layout.components, factor);
    case Scalar::UShort:
        return multiply<uint16_t>(a, result, layout.components, factor);
    case Scalar::None:
        return logNotComputable(type, kMultTexts);
    }
}
