#include "ZandorRuntime/Foundation/ZDRBaseType.h"

#include "LogLines.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

using Lines = std::vector<std::string>;

TEST(ZDRBaseType, SixteenBitNumbersAreOrdinaryInMemoryAndHaveNoArchiveSize)
{
    LogLines log;
    for (auto type : {kZDRBaseTypeShort, kZDRBaseTypeHalf, kZDRBaseTypeUShort}) {
        EXPECT_EQ(ZDRSizeOfBaseType(type), 2);
        EXPECT_EQ(ZDRBaseTypeGetComponentCount(type), 1);
        EXPECT_FALSE(ZDRBaseTypeIsFloatingValue(type));
        EXPECT_FALSE(ZDRBaseTypeRequires32to64Conversion(type));
        EXPECT_EQ(log.take(), Lines());
        EXPECT_EQ(ZDRSizeOfBaseType_32(type), 0);
        log.take();
    }
}

TEST(ZDRBaseType, CodesWithoutALayoutAreReported)
{
    LogLines log;
    for (int code : {-1, 12, 21, 3000}) {
        auto type = ZDRBaseType(code);
        EXPECT_EQ(ZDRSizeOfBaseType(type), 0);
        EXPECT_EQ(ZDRBaseTypeGetComponentCount(type), 1);
        EXPECT_FALSE(ZDRBaseTypeIsFloatingValue(type));
        EXPECT_EQ(log.take().size(), 3u);
    }
    EXPECT_EQ(ZDRSizeOfBaseType(kZDRBaseTypeNone), 0);
    EXPECT_EQ(ZDRBaseTypeFromString("Vec3"), kZDRBaseTypeNone);
    EXPECT_EQ(log.take(),
        (Lines{"Vorlane: error, ZDRSizeOfBaseType: asking for sizeof type 'none'",
            "Vorlane: error, ZDRBaseTypeFromString: unknown type name 'Vec3'"}));
}

template <class T> static T times(ZDRBaseType type, T value, float factor)
{
    ZDRMultBaseTypeWithFloat(type, &value, &value, factor);
    return value;
}

TEST(ZDRBaseType, IntegersAreCutTowardZeroAndHeldInTheirRange)
{
    EXPECT_EQ(times<int32_t>(kZDRBaseTypeInt, 7, 0.5f), 3);
    EXPECT_EQ(times<int16_t>(kZDRBaseTypeShort, -7, 0.5f), -3);
    EXPECT_EQ(times<uint16_t>(kZDRBaseTypeUShort, 50000, 0.5f), 25000);
    EXPECT_EQ(times<int32_t>(kZDRBaseTypeInt, INT32_MAX, 2), INT32_MAX);
    EXPECT_EQ(times<int32_t>(kZDRBaseTypeInt, INT32_MAX, -2), INT32_MIN);
    EXPECT_EQ(times<int16_t>(kZDRBaseTypeShort, 300, 300), INT16_MAX);
    EXPECT_EQ(times<int32_t>(kZDRBaseTypeInt, 7, std::nanf("")), 0);
    EXPECT_EQ(times<double>(kZDRBaseTypeDouble, 3, 0.1f), 3 * double(0.1f));
}

TEST(ZDRBaseType, SumsOfIntegersWrap)
{
    int32_t a = INT32_MAX, one = 1, sum;
    ZDRAddBaseType(kZDRBaseTypeInt, &a, &one, &sum);
    EXPECT_EQ(sum, INT32_MIN);
    ZDRSubBaseType(kZDRBaseTypeInt, &sum, &one, &sum);
    EXPECT_EQ(sum, INT32_MAX);
}

TEST(ZDRBaseType, VectorsAndColorsAreComputedByComponent)
{
    double a[] = {1, 2, 3, 100}, b[] = {10, 20, 30, 100};
    ZDRAddBaseType(kZDRBaseTypeVector3, a, b, a);
    ZDRMultBaseTypeWithFloat(kZDRBaseTypeIVector2, a, a, 2);
    EXPECT_EQ(std::to_array(a), (std::array{22., 44., 33., 100.}));
    float color[] = {1, 2, 3, 4};
    ZDRSubBaseType(kZDRBaseTypeColor4, color, color, color);
    EXPECT_EQ(std::to_array(color), (std::array{0.f, 0.f, 0.f, 0.f}));
}

TEST(ZDRBaseType, WhatCannotBeComputedIsReportedAndLeftAlone)
{
    LogLines log;
    uint16_t value = 5;
    ZDRAddBaseType(kZDRBaseTypeHalf, &value, &value, &value);
    ZDRSubBaseType(kZDRBaseTypeBool, &value, &value, &value);
    ZDRMultBaseTypeWithFloat(kZDRBaseTypeNone, &value, &value, 2);
    EXPECT_EQ(value, 5);
    EXPECT_EQ(log.take(),
        (Lines{"Vorlane: error, ZDRAddBaseType - addition of half float not supported",
            "Vorlane: error, ZDRSubBaseType - type 3 can't be substracted",
            "Vorlane: error, ZDRMultBaseTypeWithFloat - unknown type"}));
}
