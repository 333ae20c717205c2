/*
 * Checks the functions that blend two key values of one base type into the value at a fraction t
 * of the way between them. The tests with keys go through one helper, which looks up the function
 * by type and semantic and hands it both keys and an output value. A present value makes the call
 * additive: the blend is then joined to what the output already holds. The last test calls the
 * functions directly, to pass null keys.
 */
#include "ZandorRuntime/Animation/ZDRKeyFrameInterpolator.h"

#include "ZandorRuntime/Math/MathMatchers.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

static constexpr auto kLinear = kZDRKeyframeInterpolationLinear;
static constexpr auto kDiscrete = kZDRKeyframeInterpolationDiscrete;

template <class T>
static T interpolate(ZDRBaseType type, T from, T to, double t, ZDRTypeSemantic semantic = {},
    ZDRKeyframeInterpolationMode mode = kLinear, const T* present = nullptr)
{
    // An additive call reads its present value from the output itself, so the value has to be
    // filled in before the call.
    T value = present ? *present : T();
    ZDRKeyFrameInterpolatorForType(type, semantic)(
        &from, &to, mode, nullptr, nullptr, present != nullptr, &value, t);
    return value;
}

TEST(ZDRKeyFrameInterpolator, CutsIntegersTowardZero)
{
    // The exact values are 1.5 and -1.5; rounding down would turn the second into -2. Past the
    // end, 5 * 2000000000 doesn't fit 32 bits and is held at the largest integer.
    EXPECT_EQ(interpolate<int32_t>(kZDRBaseTypeInt, 0, 3, 0.5), 1);
    EXPECT_EQ(interpolate<int32_t>(kZDRBaseTypeInt, 0, -3, 0.5), -1);
    EXPECT_EQ(interpolate<int32_t>(kZDRBaseTypeInt, 0, 2000000000, 5), INT32_MAX);
    int32_t present = 5;
    EXPECT_EQ(interpolate<int32_t>(kZDRBaseTypeInt, 0, 3, 0.5, {}, kLinear, &present), 6);
    uint8_t byte = 250;
    // Additive bytes wrap around instead of stopping at 255: 250 + 10 = 260, less 256 is 4.
    EXPECT_EQ(interpolate<uint8_t>(kZDRBaseTypeUChar, 10, 10, 0, {}, kDiscrete, &byte), 4);
}

TEST(ZDRKeyFrameInterpolator, SwitchesBooleansAtTheEnd)
{
    EXPECT_EQ(interpolate<uint8_t>(kZDRBaseTypeBool, 0, 1, 0.99), 0);
    EXPECT_EQ(interpolate<uint8_t>(kZDRBaseTypeBool, 0, 1, 1), 1);
}

TEST(ZDRKeyFrameInterpolator, TurnsQuaternionsAndBlendsOtherVectors)
{
    // A quaternion holds the sine and cosine of half its angle, so a quarter turn about y has
    // those of pi / 4.
    ZDRVector4 none{0, 0, 0, 1}, quarter{0, std::sin(kPi / 4), 0, std::sqrt(0.5)};
    ZDRVector4 eighth{0, std::sin(kPi / 8), 0, std::cos(kPi / 8)};
    auto type = kZDRBaseTypeVector4;
    EXPECT_TRUE(
        isNear(interpolate(type, none, quarter, 0.5, kZDRTypeSemanticQuaternion), eighth, 1e-9));
    // Without the semantic each component is blended alone, and the result is no longer of unit
    // length: y is about 0.354 and w about 0.854.
    EXPECT_TRUE(isNear(interpolate(type, none, quarter, 0.5),
        (ZDRVector4{0, quarter.y / 2, 0, (1 + quarter.w) / 2}), 1e-9));
    // The present quaternion is added by component, not multiplied in. A product with the identity
    // would leave w as it was.
    EXPECT_TRUE(
        isNear(interpolate(type, none, quarter, 0.5, kZDRTypeSemanticQuaternion, kLinear, &none),
            (ZDRVector4{0, eighth.y, 0, eighth.w + 1}), 1e-9));
}

namespace {

struct AxisAngleCase {
    const char* name;
    // Axis in x, y and z, angle in radians in w; half is what t = 0.5 has to give.
    ZDRVector4 from, to, half;
};

class AxisAngle : public testing::TestWithParam<AxisAngleCase> { };

} // namespace

TEST_P(AxisAngle, KeepsACommonAxis)
{
    auto [name, from, to, half] = GetParam();
    EXPECT_TRUE(isNear(
        interpolate(kZDRBaseTypeVector4, from, to, 0.5, kZDRTypeSemanticAxisAngle), half, 1e-12));
}

// A zero axis counts as angle 0 about the other key's axis, so its 9 is ignored. An opposite axis
// is the same axis with a negated angle: -1 and 2 give 0.5. At the back, -3 is taken as 2 * pi -
// 3, so the halfway angle is pi and not 0. Axes that have nothing in common are blended by
// component.
INSTANTIATE_TEST_SUITE_P(ZDRKeyFrameInterpolator, AxisAngle,
    testing::Values(AxisAngleCase{"FromNone", {0, 0, 0, 9}, {0, 1, 0, 3}, {0, 1, 0, 1.5}},
        AxisAngleCase{"ToNone", {0, 1, 0, 3}, {0, 0, 0, 9}, {0, 1, 0, 1.5}},
        AxisAngleCase{"OneAxis", {0, 1, 0, 1}, {0, 1, 0, 3}, {0, 1, 0, 2}},
        AxisAngleCase{"OppositeAxes", {0, -1, 0, 1}, {0, 1, 0, 2}, {0, 1, 0, 0.5}},
        AxisAngleCase{"OppositeQuarters", {0, -1, 0, 1.5708}, {0, 1, 0, 1.5708}, {0, 1, 0, 0}},
        AxisAngleCase{"OppositeAxesAtTheBack", {0, -1, 0, 3}, {0, 1, 0, 3}, {0, 1, 0, kPi}},
        AxisAngleCase{
            "AWholeTurnFromRest", {0, -1, 0, 0.0002}, {0, 1, 0, 2 * kPi}, {0, 1, 0, kPi - 0.0001}},
        AxisAngleCase{"ManyTurns", {0, -1, 0, 1}, {0, 1, 0, 20 * kPi}, {0, 1, 0, 11 * kPi - 0.5}},
        AxisAngleCase{"TwoAxes", {1, 0, 0, 1}, {0, 1, 0, 3}, {0.5, 0.5, 0, 2}}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRKeyFrameInterpolator, AppliesAnAdditiveMatrixFirst)
{
    ZDRMatrix4x4 twice, moved;
    ZDRMatrix4x4MakeScale(&twice, {2, 2, 2});
    ZDRMatrix4x4MakeTranslation(&moved, {5, 0, 0});
    // At t = 0 the discrete blend is the scale itself. It acts before the present translation,
    // which stays 5; in the other order it would be doubled to 10.
    auto result = interpolate(kZDRBaseTypeMatrix4x4, twice, twice, 0, {}, kDiscrete, &moved);
    EXPECT_EQ(result.m[0], 2);
    EXPECT_EQ(result.m[12], 5);
}

TEST(ZDRKeyFrameInterpolator, WritesNothingWithoutAValue)
{
    // With neither key there is nothing to blend: the function returns false and leaves the output
    // alone.
    for (ZDRBaseType type : {kZDRBaseTypeFloat, kZDRBaseTypeBool, kZDRBaseTypeMatrix4x4}) {
        ZDRMatrix4x4 value = kZDRMatrix4x4Identity;
        EXPECT_FALSE(ZDRKeyFrameInterpolatorForType(type, {})(
            nullptr, nullptr, kLinear, nullptr, nullptr, false, &value, 0));
        EXPECT_EQ(value, kZDRMatrix4x4Identity);
    }
    // Pointers can't be blended, so the lookup gives null and a caller has to check before the
    // call.
    EXPECT_EQ(ZDRKeyFrameInterpolatorForType(kZDRBaseTypePtr, {}), nullptr);
}
