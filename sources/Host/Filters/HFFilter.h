#pragma once

#include "Host/Base/HBLock.h"
#include "Host/Base/HBString.h"
#include "Host/Graphics/HGRect.h"

extern HBClass kHFFilterClass;

enum class HFFilterKind : uint8_t { GaussianBlur, Crop, ColorInvert };

// Says how a picture is to be changed. A node is drawn through its filters, one after the other:
//
//   auto blur = HFFilterCreate("GaussianBlur"_hb);
//   blur->setValue(4, "radius"_hb);
//   node->setFilters({blur});
//
// | name           | key         | value                                                        |
// | "GaussianBlur" | "radius"    | the standard deviation in pixels, at most 100; 10 at first   |
// | "Crop"         | "rectangle" | in pixels from the lower left corner; what is outside goes   |
// | "ColorInvert"  |             |                                                              |
//
// Values can be changed and read on any thread. Set by the key path "filters.name.key" of the node,
// they can be animated, and views draw the change.
struct HFFilter : HBObject {
    static constexpr HBClass& kClass = kHFFilterClass;

    // At first that of the kind.
    HBRef<HBString> name() const;
    void setName(const HBRef<HBString>& name);

    // 0 or an empty rectangle for a key that there isn't; setting one changes nothing and says so.
    double number(const HBString* key) const;
    HGRect rectangle(const HBString* key) const;
    void setValue(double number, const HBString* key);
    void setValue(const HGRect& rectangle, const HBString* key);

    // The same by their count: 1 for a number, 4 for a rectangle, 0 for no such key.
    int32_t valueCount(const HBString* key) const;
    bool getValues(double* values, int32_t count, const HBString* key) const;
    bool setValues(const double* values, int32_t count, const HBString* key);

    HFFilterKind kind{};

private:
    friend HBRef<HFFilter> HFFilterCreate(const HBString* name);

    mutable HBMutex mutex{"image filter"};
    HBRef<HBString> givenName;
    double values[4] = {};
};

// Null, after an error line, for a name that there isn't.
HBRef<HFFilter> HFFilterCreate(const HBString* name);
