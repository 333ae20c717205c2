/*
 * Turns property lists into JSON and compares the whole text, so order, indentation and escapes
 * all count. A list with a value that has no JSON form gives no text at all instead of a partial
 * one.
 */
#include "Host/Base/HBJSON.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBData.h"
#include "Host/Base/HBDate.h"
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"

#include <gtest/gtest.h>

#include <cmath>

static std::string textOf(const HBRef<HBObject>& list)
{
    auto text = HBJSONCreateText(list);
    return text ? std::string(text->text()) : "(null)";
}

TEST(HBJSON, KeepsOrderAndLinesOfAPropertyList)
{
    auto numbers = HBArrayCreate(
        {HBNumberCreate(0.1f), HBNumberCreate(0.1), HBNumberCreate(-7), HBNumberCreate(1e300)});
    // "z" stays ahead of "a", as entries keep the order they were given in. The array of numbers
    // fits on one line, while the one with containers gets a line for each.
    auto list = HBDictionaryCreate({{"z"_hb, numbers}, {"a \"ü\"\\\n\x01"_hb, kHBTrue},
        {"nested"_hb, HBArrayCreate({HBDictionaryCreate(), HBArrayCreate()})}, {"n"_hb, kHBNull}});
    EXPECT_EQ(textOf(list), R"({
  "z": [0.1, 0.1, -7, 1e+300],
  "a \"ü\"\\\n\u0001": true,
  "nested": [
    {},
    []
  ],
  "n": null
})");
}

TEST(HBJSON, RefusesWhatItDoesNotKnow)
{
    // Nests 10,000 arrays, which are refused for their depth alone.
    HBRef<HBObject> deep = HBArrayCreate();
    for (int i = 0; i < 10'000; i++)
        deep = HBArrayCreate({deep});
    const HBRef<HBObject> values[] = {HBDataCreate("x", 1), HBDateCreateNow(),
        HBNumberCreate(INFINITY), HBNumberCreate(NAN), deep};
    for (const HBRef<HBObject>& value : values)
        EXPECT_EQ(textOf(HBArrayCreate({value})), "(null)");
}
