/*
 * Sets three light attributes to a value and then to null, and expects a null to read back as the
 * zero of that attribute's type, a number or a boxed vector, with nothing logged.
 */
#include "ZandorKit/Vorlane.h"

#include "LogLines.h"

#include <gtest/gtest.h>

TEST(VORLights, SetAttributesToZeroWithoutAValue)
{
    LogLines log;
    auto light = VORLight::light();
    auto one = VORBoxValue(VORVector3{1, 1, 1}), none = VORBoxValue(VORVector3());
    // First what is set, then what must be read after null.
    std::pair<HBString*, std::pair<HBRef<HBObject>, HBRef<HBObject>>> cases[] = {
        {VORLightSpotOuterAngleKey, {HBNumberCreate(1.f), HBNumberCreate(0.f)}},
        {VORLightShadowFarClippingKey, {HBNumberCreate(1.f), HBNumberCreate(0.f)}},
        {VORLightFresnelBias, {one, none}},
    };
    for (auto& [key, values] : cases) {
        light->setAttribute(values.first, key);
        EXPECT_TRUE(HBEqual(light->attributeForKey(key), values.first)) << key->text();
        light->setAttribute(nullptr, key);
        EXPECT_TRUE(HBEqual(light->attributeForKey(key), values.second)) << key->text();
    }
    EXPECT_EQ(log.take(), std::vector<std::string>());
}
