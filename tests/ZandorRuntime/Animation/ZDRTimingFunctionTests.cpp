/*
 * Checks timing functions, which bend the fraction of an interval along a cubic curve from (0, 0)
 * to (1, 1). The presets are compared with a slow but simple walk along the curve through their
 * control points. Other tests cover names that are no preset and control points far outside the
 * usual range.
 */
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"

#include <gtest/gtest.h>

#include <cmath>

// The curve with control points a and b, at x, found by small steps along it.
static double walk(double ax, double ay, double bx, double by, double x)
{
    // One coordinate of the curve at parameter s. The end points are 0 and 1, so the first has no
    // term and the last is plain s * s * s.
    auto at = [](double a, double b, double s) {
        return 3 * a * s * (1 - s) * (1 - s) + 3 * b * s * s * (1 - s) + s * s * s;
    };
    double s = 0;
    // Finds the first s whose x is reached, in up to a million steps. The loop needs an x that the
    // curve gets to, which holds here for values up to 0.9.
    while (at(ax, bx, s) < x)
        s += 1e-6;
    return at(ay, by, s);
}

namespace {

struct TimingCase {
    const char* name;
    HBString* preset;
    double points[4];
};

class TimingPreset : public testing::TestWithParam<TimingCase> { };

} // namespace

TEST_P(TimingPreset, FollowsItsCurve)
{
    auto function = ZDRTimingFunctionCreateWithName(GetParam().preset);
    const double* p = GetParam().points;
    for (double x : {0.1, 0.25, 0.5, 0.75, 0.9})
        EXPECT_NEAR(ZDRTimingFunctionSolve(function, x), walk(p[0], p[1], p[2], p[3], x), 0.004);
}

INSTANTIATE_TEST_SUITE_P(ZDRTimingFunction, TimingPreset,
    testing::Values(TimingCase{"Default", kZDRTimingFunctionDefault, {0.25, 0.1, 0.25, 1}},
        TimingCase{"EaseIn", kZDRTimingFunctionEaseIn, {0.42, 0, 1, 1}},
        TimingCase{"EaseOut", kZDRTimingFunctionEaseOut, {0, 0, 0.58, 1}},
        TimingCase{"EaseInEaseOut", kZDRTimingFunctionEaseInEaseOut, {0.42, 0, 0.58, 1}}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRTimingFunction, IsLinearForOtherNames)
{
    // A string made here is another object than the constants of the presets, and gives a linear
    // function. The 1.3 shows that such a function doesn't hold x to the range from 0 to 1 either.
    auto copiedText = HBStringCreate("easeIn");
    for (HBString* name : {kZDRTimingFunctionLinear, copiedText.get()})
        EXPECT_EQ(ZDRTimingFunctionSolve(ZDRTimingFunctionCreateWithName(name).get(), 1.3), 1.3);
}

TEST(ZDRTimingFunction, EndsForAnyControlPoints)
{
    // These are x coordinates. So far out of range, x no longer rises steadily along the curve,
    // and a search for it could run on or divide its way to NaN. A solver that doesn't end would
    // hang the test.
    for (auto [c1, c2] : {std::pair{-1e30, 1e30}, {-3.0, -1e16}, {1e9, -1e30}}) {
        double points[] = {c1, 0, c2, 1};
        for (double x = 0; x <= 1; x += 0.01)
            EXPECT_FALSE(std::isnan(ZDRTimingFunctionSolveCurve(points, x)));
    }
}
