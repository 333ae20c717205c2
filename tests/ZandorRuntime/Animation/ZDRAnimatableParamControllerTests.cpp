/*
 * Lets a parameter controller read and write the numbers of a dictionary through describe, get and
 * set. The test looks up descriptions by name, then passes their addresses to ZDRGetValue and
 * ZDRSetValue, which end up in the callbacks.
 */
#include "ZandorRuntime/Animation/ZDRAnimatableParamController.h"

#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"

#include <gtest/gtest.h>

// The numbers of a dictionary as parameters. "alias" is another name of "radius".
static ZDRBaseType describe(
    HBObject* object, HBString* key, HBRef<HBObject>*, HBRef<HBString>* otherKey)
{
    if (key->equals("alias"))
        *otherKey = "radius"_hb;
    // An alias is known without a look into the dictionary, which has no such key. For "none" both
    // conditions fail, and the controller gives no description.
    bool isKnown = *otherKey || static_cast<HBDictionary*>(object)->contains(key);
    return isKnown ? kZDRBaseTypeDouble : kZDRBaseTypeNone;
}

static void get(HBObject* object, HBString* key, void* bytes, ZDRBaseType)
{
    HBNumberGet(static_cast<HBDictionary*>(object)->get(key), static_cast<double*>(bytes));
}

static void set(HBObject* object, HBString* key, const void* bytes, ZDRBaseType)
{
    // The object must be a mutable dictionary here, while get needs just a readable one.
    static_cast<HBMutableDictionary*>(object)->set(
        key, HBNumberCreate(*static_cast<const double*>(bytes)));
}

TEST(ZDRAnimatableParamController, ReadsAndWritesParametersByTheirTokens)
{
    auto parameters = HBMutableDictionaryCreate();
    parameters->set("radius"_hb, HBNumberCreate(3.0));
    parameters->set("angle"_hb, HBNumberCreate(5.0));
    auto controller = ZDRAnimatableParamControllerCreate(parameters, {describe, get, set});
    ZDRModelDescription* alias =
        ZDRAnimatableParamControllerGetParamDescription(controller, "alias"_hb);
    ZDRModelDescription* angle =
        ZDRAnimatableParamControllerGetParamDescription(controller, "angle"_hb);
    ASSERT_TRUE(alias && angle);
    EXPECT_NE(alias->address, angle->address);
    // A second lookup gives the same description, not a new one.
    EXPECT_EQ(ZDRAnimatableParamControllerGetParamDescription(controller, "alias"_hb), alias);
    EXPECT_EQ(ZDRAnimatableParamControllerGetParamDescription(controller, "none"_hb), nullptr);

    double value = 4, read = 0;
    ZDRSetValue(controller, alias->address, &value, sizeof value);
    ZDRGetValue(controller, alias->address, &read, sizeof read);
    EXPECT_EQ(read, 4);
    // The value written by way of the alias lies under "radius", so set was called with the other
    // name.
    EXPECT_TRUE(HBEqual(parameters->get("radius"_hb), HBNumberCreate(4.0).get()));
    ZDRGetValue(controller, angle->address, &read, sizeof read);
    EXPECT_EQ(read, 5);
}
