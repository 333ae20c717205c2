/*
 * Creates timing curves from two control points, or from a name that is looked up in a table of
 * presets. Both ways end in the same function, so a named curve is an object like any other.
 */
#include "Host/Compositor/HCMediaTimingFunction.h"

constinit HBClass kHCMediaTimingFunctionClass{.name = "HCMediaTimingFunction"};

HBRef<HCMediaTimingFunction> HCMediaTimingFunctionCreate(float c1x, float c1y, float c2x, float c2y)
{
    return HBCreate<HCMediaTimingFunction>(c1x, c1y, c2x, c2y);
}

HBRef<HCMediaTimingFunction> HCMediaTimingFunctionCreateWithName(const HBRef<HBString>& name)
{
    static constexpr struct {
        std::string_view name;
        float points[4];
    } presets[] = {
        {"default", {0.25f, 0.1f, 0.25f, 1}},
        {"easeIn", {0.42f, 0, 1, 1}},
        {"easeOut", {0, 0, 0.58f, 1}},
        {"easeInEaseOut", {0.42f, 0, 0.58f, 1}},
    };
    for (auto& [text, points] : presets) {
        // A null name matches no preset and so ends up linear.
        if (name && name->equals(text))
            return HCMediaTimingFunctionCreate(points[0], points[1], points[2], points[3]);
    }
    // With the control points on the ends of the curve, x and y are equal all along it, which is a
    // straight line.
    return HCMediaTimingFunctionCreate(0, 0, 1, 1);
}
