/*
 * Turns the elapsed part of an interval into the part of the way done, along a cubic Bezier curve
 * from (0, 0) to (1, 1). A function is made from control points or from a preset name, and may
 * have a solve function that takes the place of its curve. Solving a curve takes two steps: find
 * the parameter at which the horizontal coordinate is x, then take the vertical coordinate there.
 * Newton's method is tried first, with halving to fall back on.
 */
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"

#include <cmath>

constinit HBClass kZDRTimingFunctionContextClass{.name = "ZDRTimingFunction"};

HBString* const kZDRTimingFunctionDefault = "default"_hb;
HBString* const kZDRTimingFunctionEaseIn = "easeIn"_hb;
HBString* const kZDRTimingFunctionEaseOut = "easeOut"_hb;
HBString* const kZDRTimingFunctionEaseInEaseOut = "easeInEaseOut"_hb;
HBString* const kZDRTimingFunctionLinear = "linear"_hb;

uint32_t ZDRTimingFunctionGetTypeID()
{
    return ZDRTypeRegister(kZDRTimingFunctionContextClass);
}

HBRef<ZDRTimingFunction> ZDRTimingFunctionCreateWithControlPoints(
    double c1x, double c1y, double c2x, double c2y)
{
    auto function = HBCreate<ZDRTimingFunction>();
    double* points = function->controlPoints;
    points[0] = c1x;
    points[1] = c1y;
    points[2] = c2x;
    points[3] = c2y;
    return function;
}

static double ZDRTimingFunctionLinear(const ZDRTimingFunction*, double x)
{
    return x;
}

HBRef<ZDRTimingFunction> ZDRTimingFunctionCreateWithName(HBString* name)
{
    // Single precision is part of the curves: other software draws the same ones.
    if (name == kZDRTimingFunctionDefault)
        return ZDRTimingFunctionCreateWithControlPoints(0.25, 0.1f, 0.25, 1);
    if (name == kZDRTimingFunctionEaseIn)
        return ZDRTimingFunctionCreateWithControlPoints(0.42f, 0, 1, 1);
    if (name == kZDRTimingFunctionEaseOut)
        return ZDRTimingFunctionCreateWithControlPoints(0, 0, 0.58f, 1);
    if (name == kZDRTimingFunctionEaseInEaseOut)
        return ZDRTimingFunctionCreateWithControlPoints(0.42, 0, 0.58f, 1);
    auto function = HBCreate<ZDRTimingFunction>();
    // Returns x exactly, without the tolerance of a solved curve. The control points stay 0, which
    // describes the same line: both coordinates are then s * s * s.
    function->solve = ZDRTimingFunctionLinear;
    return function;
}

ZDRTimingFunction* ZDRTimingFunctionGetDefaultFunction()
{
    // Made on the first call, which C++ guards against several threads at once. The reference is
    // given up on purpose, so the function lives as long as the process and callers don't own it.
    static ZDRTimingFunction* function =
        ZDRTimingFunctionCreateWithName(kZDRTimingFunctionDefault).leak();
    return function;
}

const double* ZDRTimingFunctionGetControlPoints(const ZDRTimingFunction* function)
{
    return function->controlPoints;
}

double ZDRTimingFunctionSolve(const ZDRTimingFunction* function, double x)
{
    return function->solve ? function->solve(function, x)
                           : ZDRTimingFunctionSolveCurve(function->controlPoints, x);
}

namespace {

// One coordinate of the curve, ((a s + b) s + c) s.
struct Polynomial {
    double a, b, c;

    // The Bezier form multiplied out, with the end points fixed at 0 and 1. For 0.25 and 0.25, c
    // is 0.75, b is -0.75 and a is 1. The three add up to 1, so the curve reaches 1 at s = 1. The
    // order counts, as b needs c and a needs both.
    Polynomial(double first, double second)
        : c(3 * first)
    {
        b = 3 * (second - first) - c;
        a = 1 - c - b;
    }
    double at(double s) const { return ((a * s + b) * s + c) * s; }
    double slopeAt(double s) const { return (3 * a * s + 2 * b) * s + c; }
};

} // namespace

// Applies to x. How far the result is off depends on how steep the curve is there.
static constexpr double kTolerance = 0.001;

// Where the curve is at x, by Newton's method. False when that does not get there.
static bool approach(const Polynomial& curve, double x, double* s)
{
    *s = x;
    // The search starts at s = x, which is already right for a straight line, and gives up after
    // eight steps.
    for (int i = 0; i < 8; i++) {
        double error = curve.at(*s) - x;
        if (std::abs(error) < kTolerance)
            return true;
        double slope = curve.slopeAt(*s);
        // Where the curve is almost flat, the division would throw s far away.
        if (std::abs(slope) < 1e-6)
            return false;
        *s -= error / slope;
    }
    return false;
}

// The same by halving, which some control points would let go on for ever.
static double bisect(const Polynomial& curve, double x)
{
    // Needs x between 0 and 1, which the caller makes sure of. After each miss one bound moves to
    // s, so the range halves.
    double low = 0, high = 1, s = x;
    for (int i = 0; i < 100 && low < high; i++) {
        double reached = curve.at(s);
        if (std::abs(reached - x) < kTolerance)
            break;
        (x > reached ? low : high) = s;
        s = low + (high - low) * 0.5;
    }
    return s;
}

double ZDRTimingFunctionSolveCurve(const double* controlPoints, double x)
{
    Polynomial horizontal(controlPoints[0], controlPoints[2]);
    Polynomial vertical(controlPoints[1], controlPoints[3]);
    double s;
    // Tried before the range of x is looked at, so an x outside 0 to 1 may follow the curve beyond
    // its ends. The fixed results 0 and 1 are only for when this fails.
    if (approach(horizontal, x, &s))
        return vertical.at(s);
    if (x < 0)
        return 0;
    if (x > 1)
        return 1;
    return vertical.at(bisect(horizontal, x));
}
