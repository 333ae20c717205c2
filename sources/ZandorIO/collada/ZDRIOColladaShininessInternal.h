#pragma once

#include <algorithm>
#include <cmath>

namespace ZDRIOCollada {

// Documents have the exponent of the highlight. With Blinn's model, numbers up to 1 are its width.

inline constexpr double kWidestHighlight = 0.64893, kHighlightDecay = -3.3611;

inline double writtenShininess(double shininess, bool isBlinn)
{
    double exponent = shininess * 100;
    return isBlinn && exponent <= 1
        ? std::clamp(std::exp(shininess * kHighlightDecay) * kWidestHighlight, 0.0, 1.0)
        : exponent;
}

inline double readShininess(double value, bool isBlinn)
{
    return isBlinn && value <= 1
        ? std::clamp(std::log(value / kWidestHighlight) / kHighlightDecay, 0.0, 1.0)
        : value / 100;
}

} // namespace ZDRIOCollada
