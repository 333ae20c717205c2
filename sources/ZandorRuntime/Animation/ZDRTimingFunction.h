#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDRTimingFunctionContextClass;

// Maps the elapsed part of an interval to the part of the way that is done. Unchangeable, so any
// thread may solve it.
struct ZDRTimingFunction : HBObject {
    static constexpr HBClass& kClass = kZDRTimingFunctionContextClass;

    double (*solve)(const ZDRTimingFunction* function, double x) = nullptr; // in place of the curve
    // c1x, c1y, c2x, c2y: those between (0, 0) and (1, 1) of a cubic Bezier curve.
    double controlPoints[4] = {};
};

// Presets. They are told apart by address; any other text is the linear function.
extern HBString* const kZDRTimingFunctionDefault;
extern HBString* const kZDRTimingFunctionEaseIn;
extern HBString* const kZDRTimingFunctionEaseOut;
extern HBString* const kZDRTimingFunctionEaseInEaseOut;
extern HBString* const kZDRTimingFunctionLinear;

uint32_t ZDRTimingFunctionGetTypeID();
HBRef<ZDRTimingFunction> ZDRTimingFunctionCreateWithName(HBString* name);
HBRef<ZDRTimingFunction> ZDRTimingFunctionCreateWithControlPoints(
    double c1x, double c1y, double c2x, double c2y);
ZDRTimingFunction* ZDRTimingFunctionGetDefaultFunction(); // one for the whole process

const double* ZDRTimingFunctionGetControlPoints(const ZDRTimingFunction* function);

double ZDRTimingFunctionSolve(const ZDRTimingFunction* function, double x);
double ZDRTimingFunctionSolveCurve(const double* controlPoints, double x); // x is met within 0.001
