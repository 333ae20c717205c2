#pragma once

#include "Host/Base/HBFunctionRef.h"
#include "ZandorRuntime/Model/ZDRModelDescription.h"

#include <cmath>
#include <vector>

struct ZDRAnimation;
struct ZDRKeyframedAnimation;

namespace ZDRIOCollada {

inline constexpr double kUsualAngle = 60; // from top to bottom, of cameras without one

// The keys of an animation as documents have them.
struct Keys {
    enum Kind : uint8_t { Linear, Step, Bezier, Hermite }; // of the way to the next key

    std::vector<double> times;  // ascending
    std::vector<double> values; // `width` for each key
    size_t width = 1;
    std::vector<Kind> kinds;
    // A time and a number for each value. Empty when all ways are straight.
    std::vector<double> in, out;

    bool isBent() const { return !in.empty(); }
    // The numbers of the keys and of their handles, one by one: change(place in the key, number).
    void convert(HBFunctionRef<double(size_t place, double number)> change);
    void straighten();
    void transposeMatrices();
    Keys ofNumbers(size_t first, size_t count = 1) const; // some of each key's
    Keys repeated(size_t count) const;                    // the one number of each key

    // Before the first and after the last key the value stays as it is there.
    size_t cut(double time); // the place of the key there, which is added without changing a way
    Keys part(size_t first, size_t last) const; // without the last one
    void append(const Keys& other, size_t first, size_t last);
    void endAt(double time); // without the keys after it
    void bend();             // gives straight ways handles
    // Shows other keys of the same value from one time to another.
    void cover(Keys above, double from, double to);
    // Other programs know one kind of way for a whole curve. Steps become level ways.
    void unifyKinds();

private:
    void jumpTo(const Keys& other, size_t key);
    void layHandles(size_t key);
    void splitWay(size_t key);
};

// Gives both handles if one has some, so that readers play them in the same way.
void bendAlike(Keys& a, Keys& b);

// How the time of an animation passes in that of the scene.
struct KeyClock {
    double start = 0, scale = 1;               // its beginning, and one of its seconds
    double first = -HUGE_VAL, last = HUGE_VAL; // it stands still before and after them,
    double from = -HUGE_VAL, to = HUGE_VAL;    // and shows nothing before and after these

    KeyClock inside(const ZDRAnimation* animation) const; // which belongs to a group of this time
    bool isShown() const { return from < to; }
};

// Those of an animation that drives the value at that place, in its own time. Where it shows
// nothing, they have the value at rest. None when it has no keys, or is never shown.
Keys copyKeys(
    const ZDRKeyframedAnimation* animation, const ZDRModelInfo& place, const KeyClock& clock);

} // namespace ZDRIOCollada
