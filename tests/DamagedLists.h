#pragma once

#include "Host/Base/HBArray.h"
#include "Host/Base/HBData.h"
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"

#include <cmath>
#include <optional>
#include <random>
#include <vector>

// Cut short, or with a few other bits.
inline HBRef<HBData> damageBytes(const HBData* whole, std::mt19937& random)
{
    auto damaged = HBDataCreateMutableCopy(whole);
    auto length = uint64_t(whole->length());
    if (random() % 3 == 0)
        damaged->setLength(int64_t(random() % length));
    for (int bit = 0; bit < 4 && uint64_t(damaged->length()) == length; bit++)
        damaged->mutableBytes()[random() % length] ^= uint8_t(1 << random() % 8);
    return damaged;
}

// Property lists as no writer makes them. Whoever reads them must take no harm.

// What may stand in the place of a value; null stands for nothing.
inline std::vector<HBRef<HBObject>> substitutesFor(HBObject* value)
{
    std::vector<HBRef<HBObject>> others{nullptr, HBStringCreate(""), HBStringCreate("text"),
        kHBTrue, HBArrayCreate(), HBArrayCreate({"1"_hb}), HBDictionaryCreate(),
        HBDictionaryCreate({{"1"_hb, "1"_hb}}), HBDataCreate("1234567", 7)};
    for (int64_t number : {int64_t(-1), int64_t(0), int64_t(1), int64_t(2), int64_t(5), int64_t(11),
             int64_t(14), int64_t(1) << 30, int64_t(INT32_MAX), int64_t(INT32_MIN), INT64_MAX})
        others.push_back(HBNumberCreate(number));
    for (double number : {0.5, -1e300, double(INFINITY), double(NAN)})
        others.push_back(HBNumberCreate(number));
    if (auto array = HBCast<HBArray>(value); array && array->count()) {
        auto longer = HBArrayCreateMutableCopy(array);
        longer->append(array->at(0));
        others.push_back(longer);
    }
    return others;
}

// A copy in which replace(value) has put others in the place of some values. It is asked for each,
// outer ones first, and answers nothing to keep one.
template <class Replace> HBRef<HBObject> damage(HBObject* value, const Replace& replace)
{
    if (std::optional<HBRef<HBObject>> other = replace(value))
        return *other;
    if (auto dictionary = HBCast<HBDictionary>(value)) {
        auto copy = HBMutableDictionaryCreate();
        for (auto [key, member] : *dictionary)
            copy->set(key, damage(member, replace));
        return copy;
    }
    if (auto array = HBCast<HBArray>(value)) {
        auto copy = HBMutableArrayCreate();
        for (HBObject* member : *array)
            copy->append(damage(member, replace));
        return copy;
    }
    return value;
}

// Calls use(list) for copies with one other value, until each value has been replaced by each of
// its substitutes.
template <class Use> void damageEachValue(HBObject* list, const Use& use)
{
    for (int place = 0, isThere = true; isThere; place++) {
        size_t substituteCount = 1;
        for (size_t i = 0; i < substituteCount && isThere; i++) {
            int valuesBefore = place;
            auto damaged = damage(list, [&](HBObject* value) -> std::optional<HBRef<HBObject>> {
                if (valuesBefore--)
                    return {};
                auto others = substitutesFor(value);
                substituteCount = others.size();
                return others[i];
            });
            isThere = valuesBefore < 0;
            if (isThere)
                use(damaged.get());
        }
    }
}
