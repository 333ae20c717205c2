#pragma once

#include "Host/Base/HBFunctionRef.h"
#include "ZandorRuntime/Model/ZDRModelDescription.h"

#include <vector>

struct ZDRKeyframedAnimation;

namespace ZDRIOCollada {

// The keys of an animation as documents have them.
struct Keys {
    enum Kind : uint8_t { Linear, Step, Bezier }; // of the way to the next key

    std::vector<double> times;
    std::vector<double> values; // `width` for each key
    size_t width = 1;
    std::vector<Kind> kinds;
    // A time and a number for each value. Empty when all ways are straight.
    std::vector<double> in, out;

    bool isBent() const { return !in.empty(); }
    // The numbers of the keys and of their handles, one by one: change(place in the key, number).
    void convert(HBFunctionRef<double(size_t place, double number)> change);
    Keys ofNumbers(size_t first, size_t count) const; // some of each key's
    Keys repeated(size_t count) const;                // the one number of each key
};

// What one second and the beginning of an animation are in the time of the scene.
struct KeyClock {
    double start = 0, scale = 1;
};

// Those of an animation that drives the value at that place, without any when it has no keys.
Keys copyKeys(
    const ZDRKeyframedAnimation* animation, const ZDRModelInfo& place, const KeyClock& clock);

} // namespace ZDRIOCollada
