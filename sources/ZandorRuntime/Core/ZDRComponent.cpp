/*
 * Converts single components between the type they are stored in and double, the common type for
 * calculations. The types that C++ has are picked by one switch, while half floats take a path of
 * their own through the two conversions at the end. Bytes are copied rather than accessed through
 * typed pointers, so addresses need no alignment.
 */
#include "ZandorRuntime/Core/ZDRComponent.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

// Calls use(T()) with the type that holds a component, except for half floats.
template <class Use> static bool withComponentType(ZDRBaseType type, Use&& use)
{
    switch (type) {
    case kZDRBaseTypeFloat:
        return use(float());
    case kZDRBaseTypeDouble:
        return use(double());
    case kZDRBaseTypeInt:
        return use(int32_t());
    case kZDRBaseTypeChar:
        return use(int8_t());
    case kZDRBaseTypeUChar:
        return use(uint8_t());
    case kZDRBaseTypeShort:
        return use(int16_t());
    case kZDRBaseTypeUShort:
        return use(uint16_t());
    default:
        return false;
    }
}

bool ZDRComponentTypeIsKnown(ZDRBaseType type)
{
    return type == kZDRBaseTypeHalf || withComponentType(type, [](auto) { return true; });
}

double ZDRComponentRead(ZDRBaseType type, const void* address)
{
    if (type == kZDRBaseTypeHalf) {
        uint16_t half;
        std::memcpy(&half, address, sizeof half);
        return ZDRFloatFromHalf(half);
    }
    // Stays 0 for a type that the switch doesn't know.
    double value = 0;
    withComponentType(type, [&](auto stored) {
        std::memcpy(&stored, address, sizeof stored);
        value = double(stored);
        return true;
    });
    return value;
}

void ZDRComponentWrite(ZDRBaseType type, void* address, double value)
{
    if (type == kZDRBaseTypeHalf) {
        uint16_t half = ZDRHalfFromFloat(float(value));
        std::memcpy(address, &half, sizeof half);
        return;
    }
    // The value comes in as zero, which is what not-a-number leaves in an integer. For 8 bits
    // without sign, 300 becomes 255 and -3 becomes 0.
    withComponentType(type, [&]<class T>(T stored) {
        if constexpr (std::is_floating_point_v<T>)
            stored = T(value);
        else if (value == value)
            stored = T(std::clamp<double>(
                value, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
        std::memcpy(address, &stored, sizeof stored);
        return true;
    });
}

double ZDRComponentUnit(ZDRBaseType type)
{
    double unit = 1;
    withComponentType(type, [&]<class T>(T) {
        // So 127 for signed and 255 for unsigned bytes, but 1 for 32-bit integers and floats.
        if constexpr (std::is_integral_v<T> && sizeof(T) <= 2)
            unit = std::numeric_limits<T>::max();
        return true;
    });
    return unit;
}

//   float: | sign 1 | exponent 8, 127 for 1 | mantissa 23 |
//   half:  | sign 1 | exponent 5, 15 for 1  | mantissa 10 |

uint16_t ZDRHalfFromFloat(float value)
{
    auto bits = std::bit_cast<uint32_t>(value);
    uint32_t sign = bits >> 16 & 0x8000;
    uint32_t exponent = bits >> 23 & 0xFF;
    uint32_t mantissa = bits & 0x7FFFFF;
    // Infinity stays infinity. Not-a-number keeps one bit of mantissa, without which it would turn
    // into infinity.
    if (exponent == 0xFF)
        return uint16_t(sign | 0x7C00 | (mantissa != 0));
    // 142 is 127 + 15, the largest exponent of a finite half float; 0x7BFF is 65504.
    if (exponent > 142)
        return uint16_t(sign | 0x7BFF);
    // Below 2^-14 only the sign is left.
    if (exponent < 113)
        return uint16_t(sign);
    // 1.5 has exponent 127 and mantissa 0x400000, which gives 15 << 10 | 0x200, or 0x3E00.
    return uint16_t(sign | (exponent - 112) << 10 | mantissa >> 13);
}

float ZDRFloatFromHalf(uint16_t half)
{
    uint32_t sign = uint32_t(half & 0x8000) << 16;
    uint32_t exponent = half >> 10 & 0x1F;
    uint32_t mantissa = half & 0x3FF;
    // The mantissa counts steps of 2^-24 here, and zero keeps its sign.
    if (!exponent) // other writers have subnormals
        return std::copysign(std::ldexp(float(mantissa), -24), sign ? -1.0f : 1.0f);
    uint32_t wide = exponent == 0x1F ? 0xFF : exponent + 112;
    return std::bit_cast<float>(sign | wide << 23 | mantissa << 13);
}
