/*
 * Gives scripts a colour object around an HGColor, which the "constructor" row makes from up to
 * four optional numbers and the r, g, b and a rows read.
 */
#include "ZandorKit/js/VORHKColor.h"

static constexpr VORMember kMembers[] = {
    VORMessage<&VORHKColor::colorForJavascript>("constructor"_hb),
    VORProperty<&VORHKColor::r>("r"_hb),
    VORProperty<&VORHKColor::g>("g"_hb),
    VORProperty<&VORHKColor::b>("b"_hb),
    VORProperty<&VORHKColor::a>("a"_hb),
};

constinit VORClass kVORHKColorClass{
    {.name = "VORColor", .base = &kVORJSObjectClass, .members = kMembers}};

HBRef<VORHKColor> VORHKColor::colorWithColor(const HBRef<HGColor>& color)
{
    return HBCreate<VORHKColor>(color);
}

HBRef<VORHKColor> VORHKColor::colorForJavascript(const HBRef<HBNumber>& red,
    const HBRef<HBNumber>& green, const HBRef<HBNumber>& blue, const HBRef<HBNumber>& alpha)
{
    auto level = [](const HBRef<HBNumber>& number) { return number ? number->doubleValue() : 0; };
    // What counts is whether an argument is there, not its value: 0, 0, 0 makes opaque black,
    // while 0.5 alone goes on to the grey branch.
    if (blue || alpha) {
        return colorWithColor(
            HGColorCreate(level(red), level(green), level(blue), alpha ? alpha->doubleValue() : 1));
    }
    if (red || green) {
        return colorWithColor(HGColorCreateWithGray(level(red), green ? green->doubleValue() : 1));
    }
    return colorWithColor(HGColorCreate(1, 0, 0));
}
