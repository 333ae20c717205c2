#pragma once

#include "Host/Base/HBNumber.h"
#include "Host/Graphics/HGColor.h"
#include "ZandorKit/js/VORJSObject.h"

extern VORClass kVORHKColorClass;

// The VORColor of scripts.
struct VORHKColor : VORJSObject {
    static constexpr VORClass& kClass = kVORHKColorClass;

    static HBRef<VORHKColor> colorWithColor(const HBRef<HGColor>& color);
    // With what is given: red, green, blue and alpha; the first three; grey and alpha; grey. With
    // nothing it is red.
    static HBRef<VORHKColor> colorForJavascript(const HBRef<HBNumber>& red,
        const HBRef<HBNumber>& green, const HBRef<HBNumber>& blue, const HBRef<HBNumber>& alpha);

    double r() const { return color->red; }
    double g() const { return color->green; }
    double b() const { return color->blue; }
    double a() const { return color->alpha; }

    HBRef<HBObject> hostObject() const override { return color; }
    HBRef<HBString> description() const override { return HBCopyDescription(color); }

protected:
    explicit VORHKColor(const HBRef<HGColor>& color)
        : color(color)
    {
    }

private:
    const HBRef<HGColor> color;
};
