/*
 * Tests colours for black and white by exact comparison, without a tolerance, and measures how far
 * two colours are apart.
 */
#include "ZandorRuntime/Math/ZDRColor4.h"

#include <cmath>

static bool hasComponents(const ZDRColor4& color, float value, bool ignoreAlpha)
{
    return (color.r == value && color.g == value && color.b == value)
        || (!ignoreAlpha && color.a == value);
}

bool ZDRColor4IsBlack(const ZDRColor4& color, bool ignoreAlpha)
{
    return hasComponents(color, 0, ignoreAlpha);
}

bool ZDRColor4IsWhite(const ZDRColor4& color, bool ignoreAlpha)
{
    return hasComponents(color, 1, ignoreAlpha);
}

double ZDRColor4Distance(const ZDRColor4& a, const ZDRColor4& b)
{
    ZDRColor4 d;
    ZDRColor4Sub(a, b, &d);
    // Alpha counts like the other components: opaque black and opaque white are sqrt(3) apart.
    float squares = d.r * d.r + d.g * d.g + d.b * d.b + d.a * d.a;
    return std::sqrt(double(squares));
}
