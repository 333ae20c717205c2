#include "MathMatchers.h"

#include "Host/Base/HBLog.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRQuaternion.h"
#include "ZandorRuntime/Utils/ZDRUtils.h"

#include <cstring>
#include <numbers>
#include <random>

static constexpr double kPi = std::numbers::pi;

// Any bits at all: also infinities, NaNs and the smallest numbers.
static ZDRMatrix4x4 randomBits(std::mt19937_64& random)
{
    ZDRMatrix4x4 m;
    for (double& element : m.m) {
        uint64_t bits = random();
        std::memcpy(&element, &bits, sizeof bits);
    }
    return m;
}

static ZDRMatrix4x4 randomMatrix(std::mt19937_64& random)
{
    std::uniform_real_distribution<double> number(-10, 10);
    ZDRMatrix4x4 m;
    for (double& element : m.m)
        element = number(random);
    return m;
}

static bool sameBits(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b)
{
    for (int i = 0; i < 16; i++) {
        if (std::memcmp(&a.m[i], &b.m[i], sizeof a.m[i])
            && !(std::isnan(a.m[i]) && std::isnan(b.m[i])))
            return false;
    }
    return true;
}

TEST(ZDRMatrix4x4, BothRoutinesOfTheProductAgreeBitForBit)
{
    if (!__builtin_cpu_supports("avx"))
        GTEST_SKIP();
    std::mt19937_64 random(1);
    for (int i = 0; i < 100000; i++) {
        auto make = i % 2 ? randomMatrix : randomBits;
        ZDRMatrix4x4 a = make(random), b = make(random), product;
        ZDRMatrix4x4Mult_C(a, b, &product);
        for (auto multiply : {ZDRMatrix4x4Mult_C, ZDRMatrix4x4Mult_AVX, ZDRMatrix4x4Mult}) {
            ZDRMatrix4x4 separate, overA = a, overB = b;
            multiply(a, b, &separate);
            multiply(overA, b, &overA);
            multiply(a, overB, &overB);
            ASSERT_TRUE(sameBits(separate, product));
            ASSERT_TRUE(sameBits(overA, product));
            ASSERT_TRUE(sameBits(overB, product));
        }
    }
}

TEST(ZDRMatrix4x4, ProductAppliesTheFirstMatrixFirst)
{
    ZDRMatrix4x4 scale, move, both;
    ZDRMatrix4x4MakeScale(&scale, {2, 2, 2});
    ZDRMatrix4x4MakeTranslation(&move, {10, 0, 0});
    ZDRMatrix4x4Mult(scale, move, &both);
    ZDRVector3 point;
    ZDRVector3MultMatrix4x4({1, 1, 1}, both, &point);
    EXPECT_EQ(point, (ZDRVector3{12, 2, 2}));
}
