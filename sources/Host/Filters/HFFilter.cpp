/*
 * Creates picture filters from a table of kinds and gives access to their values by key.
 * HFFilterCreate stores the row of the table as the filter's kind, and valueCount goes back to
 * that row to tell whether a key fits. The calls for numbers and rectangles all pass through
 * getValues and setValues, which check key and count before they copy under the mutex.
 */
#include "Host/Filters/HFFilter.h"

#include "Host/Base/HBLog.h"

#include <algorithm>

constinit HBClass kHFFilterClass{
    .name = "HFFilter",
    .create = HBCreateInstance<HFFilter>,
};

namespace {

struct Kind {
    HBString* name;
    HBString* key = nullptr; // each has one at most
    int32_t valueCount = 0;
    double values[4] = {};
};

} // namespace

// In the order of HFFilterKind.
static constexpr Kind kKinds[] = {
    {"GaussianBlur"_hb, "radius"_hb, 1, {10}},
    {"Crop"_hb, "rectangle"_hb, 4},
    {"ColorInvert"_hb},
};

HBRef<HFFilter> HFFilterCreate(const HBString* name)
{
    for (const Kind& kind : kKinds) {
        if (!name || !kind.name->equals(name))
            continue;
        auto filter = HBCreate<HFFilter>();
        // The loop variable has to be a reference, as its distance from the start of the table is
        // the kind: 1 for "Crop".
        filter->kind = HFFilterKind(&kind - kKinds);
        filter->givenName = kind.name;
        // All four are copied, so a "Crop" begins with the empty rectangle 0, 0, 0, 0.
        std::copy_n(kind.values, 4, filter->values);
        return filter;
    }
    HBLogLine(HBFormat("Vorlane: error, there is no image filter %@", name));
    return nullptr;
}

HBRef<HBString> HFFilter::name() const
{
    std::lock_guard lock(mutex);
    return givenName;
}

void HFFilter::setName(const HBRef<HBString>& name)
{
    HBRef<HBString> old = name; // released after the lock
    std::lock_guard lock(mutex);
    // Now `old` has the former name. It was declared before the lock and so is destroyed after it.
    std::swap(givenName, old);
}

int32_t HFFilter::valueCount(const HBString* key) const
{
    // The row is found by the kind and not by the name, so a renamed filter keeps its key.
    const Kind& own = kKinds[int(kind)];
    return key && own.key && own.key->equals(key) ? own.valueCount : 0;
}

bool HFFilter::getValues(double* result, int32_t count, const HBString* key) const
{
    // A count of 0 would equal the 0 that stands for a missing key, so it is refused first. What
    // passes is a count from the table, at most 4, which `values` has room for.
    if (!count || valueCount(key) != count)
        return false;
    std::lock_guard lock(mutex);
    std::copy_n(values, count, result);
    return true;
}

bool HFFilter::setValues(const double* source, int32_t count, const HBString* key)
{
    // name() takes the mutex itself, so the message is made before this function locks it.
    if (!count || valueCount(key) != count) {
        HBLogLine(HBFormat(
            "Vorlane: error, the image filter %@ has no such value for the key %@", name(), key));
        return false;
    }
    std::lock_guard lock(mutex);
    std::copy_n(source, count, values);
    return true;
}

double HFFilter::number(const HBString* key) const
{
    // This 0 is what remains when the key is unknown or belongs to a rectangle.
    double number = 0;
    getValues(&number, 1, key);
    return number;
}

HGRect HFFilter::rectangle(const HBString* key) const
{
    double v[4] = {};
    getValues(v, 4, key);
    return {v[0], v[1], v[2], v[3]};
}

void HFFilter::setValue(double number, const HBString* key)
{
    setValues(&number, 1, key);
}

void HFFilter::setValue(const HGRect& r, const HBString* key)
{
    const double v[] = {r.x, r.y, r.width, r.height};
    setValues(v, 4, key);
}
