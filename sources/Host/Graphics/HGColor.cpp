/*
 * Makes colours that compare, hash and print by value. All three go through components(), so
 * equality and hash see the same four floats.
 */
#include "Host/Graphics/HGColor.h"

#include "Host/Base/HBFormat.h"
#include "Host/Base/HBTable.h"

#include <array>

static std::array<float, 4> components(const HBObject* object)
{
    auto color = static_cast<const HGColor*>(object);
    return {color->red, color->green, color->blue, color->alpha};
}

static bool equalColors(const HBObject* a, const HBObject* b)
{
    // Exact, without tolerance; a colour with a NaN does not even equal itself.
    return components(a) == components(b);
}

static size_t hashColor(const HBObject* color)
{
    size_t hash = 0;
    // 0 and -0 compare equal, and std::hash gives equal floats the same hash, as tables need.
    for (float component : components(color))
        hash = HBByValue::mix(hash + std::hash<float>()(component));
    return hash;
}

static HBRef<HBString> copyDescription(const HBObject* color)
{
    auto [red, green, blue, alpha] = components(color);
    return HBStringCreateWithFormat("(%g, %g, %g, %g)", red, green, blue, alpha);
}

constinit HBClass kHGColorClass{
    .name = "HGColor",
    .equal = equalColors,
    .hash = hashColor,
    .copyDescription = copyDescription,
};

HBRef<HGColor> HGColorCreate(double red, double green, double blue, double alpha)
{
    // Rounded before they are stored, so doubles that differ by less than a float can hold give
    // equal colours.
    return HBCreate<HGColor>(float(red), float(green), float(blue), float(alpha));
}

HBRef<HGColor> HGColorCreateWithGray(double white, double alpha)
{
    return HGColorCreate(white, white, white, alpha);
}
