#pragma once

#include <algorithm>
#include <cmath>

namespace ZDRIOCollada {

// Documents have the exponent of the highlight, or with Blinn's model, up to 1, its width.

inline constexpr double kWidestHighlight = 0.64893, kHighlightDecay = -3.3611;

inline double writtenShininess(double shininess, bool isBlinn)
{
    return isBlinn && shininess <= 1
        ? std::clamp(std::exp(shininess * kHighlightDecay) * kWidestHighlight, 0.0, 1.0)
        : shininess * 100;
}

// Tools that write more than 1 with Blinn's model mean an exponent.
inline double readShininess(double value, bool isBlinn)
{
    return isBlinn && value <= 1
        ? std::clamp(std::log(value / kWidestHighlight) / kHighlightDecay, 0.0, 1.0)
        : value / 100;
}

} // namespace ZDRIOCollada
