/*
 * Holds a colour as four floats and does arithmetic on it component by component, with alpha
 * treated like the other three. Results go through a pointer that must not be null.
 */
#pragma once

#include "Host/Base/HBObject.h"

struct HBArray;
struct HBDictionary;
struct HBError;

// Red, green, blue and alpha as floats. No function clamps them.
struct ZDRColor4 {
    float r = 0, g = 0, b = 0, a = 0;
    // Compares as floats do: 0 equals -0, and a colour with a NaN component is not even equal to
    // itself.
    bool operator==(const ZDRColor4&) const = default;
};

inline void ZDRColor4Make(ZDRColor4* result, float r, float g, float b, float a)
{
    *result = {r, g, b, a};
}

inline void ZDRColor4Copy(const ZDRColor4& source, ZDRColor4* result)
{
    *result = source;
}

inline float ZDRColor4Red(const ZDRColor4& color)
{
    return color.r;
}

inline float ZDRColor4Green(const ZDRColor4& color)
{
    return color.g;
}

inline float ZDRColor4Blue(const ZDRColor4& color)
{
    return color.b;
}

inline float ZDRColor4Alpha(const ZDRColor4& color)
{
    return color.a;
}

inline bool ZDRColor4IsEqualToColor4(const ZDRColor4& a, const ZDRColor4& b)
{
    return a == b;
}

// Unless alpha is ignored, every colour with alpha 0 counts as black and with alpha 1 as white.
bool ZDRColor4IsBlack(const ZDRColor4& color, bool ignoreAlpha);
bool ZDRColor4IsWhite(const ZDRColor4& color, bool ignoreAlpha);

// The new colour is complete before it is stored, so the result may be one of the operands. This
// holds for the functions below too.
inline void ZDRColor4Add(const ZDRColor4& a, const ZDRColor4& b, ZDRColor4* result)
{
    *result = {a.r + b.r, a.g + b.g, a.b + b.b, a.a + b.a};
}

inline void ZDRColor4Sub(const ZDRColor4& a, const ZDRColor4& b, ZDRColor4* result)
{
    *result = {a.r - b.r, a.g - b.g, a.b - b.b, a.a - b.a};
}

inline void ZDRColor4Mult(const ZDRColor4& a, const ZDRColor4& b, ZDRColor4* result)
{
    *result = {a.r * b.r, a.g * b.g, a.b * b.b, a.a * b.a};
}

// The result comes before the scalar here, unlike in the functions above, where it is last.
inline void ZDRColor4MultFloat(const ZDRColor4& color, ZDRColor4* result, float scalar)
{
    *result = {color.r * scalar, color.g * scalar, color.b * scalar, color.a * scalar};
}

// From 0.2 to 0.6 with t = 0.25 gives 0.3. A t outside 0 to 1 goes on beyond the two colours, and
// at t = 1 rounding can miss b slightly.
inline void ZDRColor4Lerp(const ZDRColor4& a, const ZDRColor4& b, ZDRColor4* result, float t)
{
    *result = {
        a.r + (b.r - a.r) * t, a.g + (b.g - a.g) * t, a.b + (b.b - a.b) * t, a.a + (b.a - a.a) * t};
}

// Works in place and negates alpha too.
inline void ZDRColor4Neg(ZDRColor4* color)
{
    *color = {-color->r, -color->g, -color->b, -color->a};
}

double ZDRColor4Distance(const ZDRColor4& a, const ZDRColor4& b);

// As for ZDRVector3.
HBRef<HBArray> ZDRColor4CopyPropertyList(const ZDRColor4* color);
bool ZDRColor4InitWithPropertyList(
    ZDRColor4* color, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
