/*
 * Checks the values a light derives for drawing, and its property lists. The tests start from
 * makeLight or a new light and change single fields to reach the edges, such as cone angles in the
 * wrong order or a far plane of zero. Lists are either written by one light and read into another,
 * or built by hand to cover older keys and refused types.
 */
#include "ZandorRuntime/Core/ZDRLight.h"

#include "Host/Base/HBNumber.h"
#include "LogLines.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRProjectionInfos.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/Foundation/ZDRError.h"

#include <gtest/gtest.h>

#include <algorithm>

static HBRef<ZDRLight> makeLight(
    ZDRLightType type, float start = 0, float end = 0, float exponent = 2)
{
    auto light = ZDRLightCreate();
    ZDRLightSetType(light, type);
    ZDRLightSetFloatAttenuation(light, kZDRLightAttenuationStart, start);
    ZDRLightSetFloatAttenuation(light, kZDRLightAttenuationEnd, end);
    ZDRLightSetFloatAttenuation(light, kZDRLightAttenuationFalloffExponent, exponent);
    return light;
}

TEST(ZDRLight, TellsWhichShaderItNeeds)
{
    auto black = makeLight(kZDRLightTypeOmni);
    ZDRLightSetColor(black, {0, 0, 0, 1});
    // Among the omni lights with a range, the codes share 2 and differ by fall-off: 2 + 12 = 14
    // for exponent 2, 2 + 8 = 10 for exponent 1, 2 + 4 = 6 when the start lies beyond the end. A
    // directional light ignores the range and stays at 1.
    struct {
        HBRef<ZDRLight> light;
        uint32_t code;
    } cases[] = {
        {ZDRLightCreate(), 0},
        {makeLight(kZDRLightTypeOmni, 0, 10), 14},
        {makeLight(kZDRLightTypeOmni, 0, 10, 1), 10},
        {makeLight(kZDRLightTypeOmni, 10, 5), 6},
        {makeLight(kZDRLightTypeDirectional, 0, 10), 1},
        {makeLight(kZDRLightTypeSpot), 35},
        {black, 66},
        {makeLight(kZDRLightTypeRim), 0},
    };
    for (auto& [light, code] : cases)
        EXPECT_EQ(ZDRLightGetProgramHashCode(light), code);

    auto light = ZDRLightCreate();
    ZDREffectSlot* slot = ZDRLightGetGobo(light, true);
    EXPECT_EQ(ZDRLightGetProgramHashCode(light), 0u);
    // A gobo counts once it has a texture: its own hash moves up by 8 bits and 128 is added.
    ZDREffectSlotSetTexture(slot, ZDRTextureCreate().get());
    uint32_t gobo = ZDREffectSlotGetHashCode(slot);
    EXPECT_EQ(ZDRLightGetProgramHashCode(light), (gobo << 8 | 128));
}

TEST(ZDRLight, FadesBetweenTheCones)
{
    auto light = makeLight(kZDRLightTypeSpot);
    double terms[3];
    // The outer angle starts at 45 and cos 22.5° is 0.92388, so the slope is 1 / (1 - 0.92388) =
    // 13.137 and the offset is -0.92388 times that. Slope times cosine plus offset thus runs from
    // 0 at the rim to 1 on the axis.
    ZDRLightComputeSpotAttenuations(light, terms);
    EXPECT_NEAR(terms[0], 13.13707, 1e-4);
    EXPECT_NEAR(terms[1], -12.13707, 1e-4);
    EXPECT_EQ(terms[2], 1);

    ZDRLightSetFloatAttenuation(light, kZDRLightSpotInnerAngle, 50);
    ZDRLightSetFloatAttenuation(light, kZDRLightSpotOuterAngle, 40);
    // The inner cone is now the wider one, which leaves no room to fade: the first term is cos
    // 25°, from half the inner angle, and the others are 0.
    ZDRLightComputeSpotAttenuations(light, terms);
    EXPECT_NEAR(terms[0], 0.9063078, 1e-6);
    EXPECT_EQ(terms[1], 0);
    EXPECT_EQ(terms[2], 0);
}

TEST(ZDRLight, SeesItsShadowsThroughItsCone)
{
    auto light = makeLight(kZDRLightTypeSpot);
    ZDRProjectionInfos infos;
    infos.flags = kZDRProjectionOrthographic | kZDRProjectionCustomMatrix;
    ZDRLightSetZFar(light, 0);
    ASSERT_TRUE(ZDRLightGetProjectionInfo(light, &infos));
    EXPECT_EQ(infos.flags, 0);
    EXPECT_EQ(infos.yFov, 45);
    EXPECT_EQ(infos.zFar, 100);
    ZDRLightSetFloatAttenuation(light, kZDRLightSpotOuterAngle, 200);
    // A cone of 200 degrees cannot be projected, so 60 is used instead.
    ZDRLightGetProjectionInfo(light, &infos);
    EXPECT_EQ(infos.xFov, 60);
}

TEST(ZDRLight, SurvivesItsArchive)
{
    auto light = makeLight(kZDRLightTypeSpot, 1, 20, 1);
    ZDRLightSetColor(light, {1, 0.5f, 0.25f, 1});
    ZDRLightSetShadowColor(light, {0, 0, 1, 0.5f});
    ZDRLightSetCastShadow(light, true);
    ZDRLightSetZNear(light, 0);
    ZDRLightSetZFar(light, 64);
    auto list = ZDRCopyPropertyList(light, nullptr, nullptr, nullptr);
    auto copy = ZDRLightCreate();
    ASSERT_TRUE(ZDRInitWithPropertyList(copy, list, nullptr, nullptr));
    EXPECT_EQ(copy->type, kZDRLightTypeSpot);
    EXPECT_EQ(copy->color, light->color);
    EXPECT_EQ(copy->shadowColor, light->shadowColor);
    EXPECT_TRUE(copy->castShadow);
    EXPECT_EQ(copy->zNear, 0);
    EXPECT_EQ(copy->zFar, 64);
    EXPECT_TRUE(std::ranges::equal(copy->attenuation, light->attenuation));
}

TEST(ZDRLight, ReadsTheAnglesOfOlderArchives)
{
    auto light = ZDRLightCreate();
    // property4 is a share of the outer angle: 0.5 * 40 gives an inner angle of 20. A single
    // number as shadow colour becomes an opaque grey.
    auto list = HBDictionaryCreate({{"type"_hb, HBNumberCreate(3).get()},
        {"property3"_hb, HBNumberCreate(40.0f).get()}, {"property4"_hb, HBNumberCreate(0.5f).get()},
        {"shadowColor"_hb, HBNumberCreate(0.25f).get()}});
    ASSERT_TRUE(ZDRInitWithPropertyList(light, list, nullptr, nullptr));
    EXPECT_EQ(ZDRLightGetFloatAttenuation(light, kZDRLightSpotOuterAngle), 40);
    EXPECT_EQ(ZDRLightGetFloatAttenuation(light, kZDRLightSpotInnerAngle), 20);
    EXPECT_EQ(light->shadowColor, (ZDRColor4{0.25f, 0.25f, 0.25f, 1}));
}

TEST(ZDRLight, IsRefusedWithoutAKnownType)
{
    LogLines log;
    // No type, a type that is not a number, and numbers below and above the range.
    const HBRef<HBObject> types[] = {nullptr, "spot"_hb, HBNumberCreate(-1), HBNumberCreate(5)};
    for (HBObject* type : types) {
        HBRef<HBError> error;
        auto list = HBDictionaryCreate({{"type"_hb, type}});
        EXPECT_FALSE(ZDRInitWithPropertyList(ZDRLightCreate().get(), list, nullptr, &error));
        ASSERT_TRUE(error);
        EXPECT_EQ(error->code, kZDRErrorMalformedDocument);
    }
}
