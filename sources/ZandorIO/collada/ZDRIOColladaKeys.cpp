/*
 * Turns keyframed animations into curves as documents hold them, and cuts, joins and evens out
 * such curves. copyKeys() leads the reading: a KeyReader takes times, numbers, kinds and timing
 * curves from the source, samples the ways or gives them handles where needed, and lays the result
 * over the value at rest. Each step fills members that later ones read, so their order matters.
 * Keys holds flat lists side by side: `width` numbers for each key and, once bent, a pair of time
 * and number for each of those in `in` and `out`. Whatever adds or drops keys must keep these
 * lists in step.
 */
#include "ZandorIO/collada/ZDRIOColladaKeysInternal.h"

#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Math/ZDRQuaternion.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>

namespace ZDRIOCollada {

void Keys::straighten()
{
    // Empty handle lists are what isBent() goes by, so both go at once, and no kind that needs
    // handles may stay behind.
    in.clear();
    out.clear();
    for (Kind& kind : kinds)
        kind = kind == Step ? Step : Linear;
}

void Keys::convert(HBFunctionRef<double(size_t place, double number)> change)
{
    for (size_t i = 0; i < values.size(); i++) {
        values[i] = change(i % width, values[i]);
        // Handles hold absolute numbers at the odd places, so they take the same change as the
        // key. Their times at the even places stay.
        if (isBent()) {
            in[2 * i + 1] = change(i % width, in[2 * i + 1]);
            out[2 * i + 1] = change(i % width, out[2 * i + 1]);
        }
    }
}

// Documents multiply them from the other side.
void Keys::transposeMatrices()
{
    // Expects a width of 16. Only the numbers below the diagonal are visited, since swapping a
    // pair twice would undo it.
    for (size_t i = 0; i < values.size(); i += 16) {
        for (size_t row = 0; row < 4; row++) {
            for (size_t column = 0; column < row; column++)
                std::swap(values[i + 4 * row + column], values[i + 4 * column + row]);
        }
    }
}

Keys Keys::ofNumbers(size_t first, size_t count) const
{
    Keys some{times, {}, count, kinds, {}, {}};
    // With a width of 3, `first` 1 and `count` 2, the second and third number of each key stay,
    // together with their handles.
    for (size_t i = 0; i < values.size(); i++) {
        if (i % width < first || i % width >= first + count)
            continue;
        some.values.push_back(values[i]);
        if (isBent()) {
            some.in.insert(some.in.end(), {in[2 * i], in[2 * i + 1]});
            some.out.insert(some.out.end(), {out[2 * i], out[2 * i + 1]});
        }
    }
    return some;
}

Keys Keys::repeated(size_t count) const
{
    Keys wide{times, {}, count, kinds, {}, {}};
    // Expects a width of 1. With a `count` of 3, the places 0 to 2 take the number of key 0, and 3
    // to 5 that of key 1.
    for (size_t i = 0; i < values.size() * count; i++) {
        size_t key = i / count;
        wide.values.push_back(values[key]);
        if (isBent()) {
            wide.in.insert(wide.in.end(), {in[2 * key], in[2 * key + 1]});
            wide.out.insert(wide.out.end(), {out[2 * key], out[2 * key + 1]});
        }
    }
    return wide;
}

// Cutting and joining

// Times so close to each other are the same.
static constexpr double kSameTime = 1e-6;
// Where a value jumps, two keys are so far apart: no frame falls between them, and other programs
// take keys of one time for one.
static constexpr double kJump = 0.001;

// What is between the points of a cubic Bezier curve at three places on it, from 0 to 1: the points
// of a part of it are what its ends blend.
static double blend(const double (&points)[4], double u, double v, double w)
{
    // The order of u, v and w makes no difference. Three times the same place gives the point of
    // the curve there, while 0, 0, s gives the first handle of the part that ends at s.
    return points[0] * (1 - u) * (1 - v) * (1 - w)
        + points[1] * (u * (1 - v) * (1 - w) + v * (1 - u) * (1 - w) + w * (1 - u) * (1 - v))
        + points[2] * (u * v * (1 - w) + v * w * (1 - u) + w * u * (1 - v)) + points[3] * u * v * w;
}

// The curve is taken to rise all the way.
static double placeOfHeight(const double (&points)[4], double height)
{
    double low = 0, high = 1;
    // Each round halves the range, so 60 of them use up the precision of a double.
    for (int i = 0; i < 60; i++) {
        double middle = (low + high) / 2;
        (blend(points, middle, middle, middle) < height ? low : high) = middle;
    }
    // The ends are answered exactly, so that a key at the border of a way gets precisely the point
    // there.
    return height <= points[0] ? 0 : height >= points[3] ? 1 : low;
}

void Keys::append(const Keys& other, size_t first, size_t last)
{
    // `count` is how many entries a key has in the list: 1, `width`, or twice that for handles.
    auto add = [&](auto& list, const auto& more, size_t count) {
        list.insert(list.end(), more.begin() + ptrdiff_t(first * count),
            more.begin() + ptrdiff_t(last * count));
    };
    add(times, other.times, 1);
    add(values, other.values, width);
    add(kinds, other.kinds, 1);
    // A straight source adds no handles. Appended to bent keys it would leave `in` and `out`
    // shorter than the values, which is why cover() calls bendAlike() first.
    if (other.isBent()) {
        add(in, other.in, 2 * width);
        add(out, other.out, 2 * width);
    }
}

Keys Keys::part(size_t first, size_t last) const
{
    Keys some{{}, {}, width, {}, {}, {}};
    some.append(*this, first, last);
    return some;
}

void Keys::endAt(double time)
{
    // A key at that very time stays. When all keys come later, none is left.
    auto end = std::ranges::upper_bound(times, time + kSameTime);
    *this = part(0, size_t(end - times.begin()));
}

// At a third and two thirds of the way to the next key. They let the time pass evenly.
void Keys::layHandles(size_t key)
{
    // Needs a next key. Between 0 at time 1 and 6 at time 4, the handles come to lie at 2 with the
    // number 2, and at 3 with the number 4.
    for (size_t i = key * width; i < (key + 1) * width; i++) {
        size_t next = i + width;
        for (auto [handle, part] : {std::pair(&out[2 * i], 1.0 / 3), {&in[2 * next], 2.0 / 3}}) {
            handle[0] = std::lerp(times[key], times[key + 1], part);
            handle[1] = std::lerp(values[i], values[next], part);
        }
    }
}

void Keys::bend()
{
    if (isBent())
        return;
    // All handles start on their own keys. The first key's `in` and the last one's `out` stay
    // there, since no way leads to them.
    for (size_t i = 0; i < values.size(); i++)
        in.insert(in.end(), {times[i / width], values[i]});
    out = in;
    for (size_t key = 0; key + 1 < times.size(); key++)
        layHandles(key);
}

// Puts a new key onto the way between its neighbours, which doesn't change.
void Keys::splitWay(size_t key)
{
    // The key needs a neighbour on both sides and its final time. Its values are still a copy and
    // are replaced here.
    double time = times[key], start = times[key - 1], end = times[key + 1];
    for (size_t i = key * width; i < (key + 1) * width; i++) {
        size_t last = i - width, next = i + width;
        if (!isBent()) {
            values[i] = std::lerp(values[last], values[next], (time - start) / (end - start));
            continue;
        }
        // These are copies, because the handles they come from are overwritten below.
        const double moments[] = {start, out[2 * last], in[2 * next], end};
        const double heights[] = {values[last], out[2 * last + 1], in[2 * next + 1], values[next]};
        // The place on the curve is looked up by time and then used for the numbers. The same
        // share of the time would be wrong, as handles can make it pass unevenly.
        double s = placeOfHeight(moments, time);
        values[i] = blend(heights, s, s, s);
        for (size_t k : {0, 1}) {
            const auto& points = k ? heights : moments;
            // The two parts follow the old curve exactly. With points at 0, 1, 2, 3 and s = 0.5,
            // the key is at 1.5, the handles before it at 0.5 and 1, and those after it at 2 and
            // 2.5.
            out[2 * last + k] = blend(points, 0, 0, s);
            in[2 * i + k] = blend(points, 0, s, s);
            out[2 * i + k] = blend(points, s, s, 1);
            in[2 * next + k] = blend(points, s, 1, 1);
        }
    }
}

// There must be a key already, as a new one begins as a copy of its neighbour. Places from the
// returned one on move up by one when a key is added, so places found earlier stay right only if
// they lie before it.
size_t Keys::cut(double time)
{
    auto place = size_t(std::ranges::lower_bound(times, time - kSameTime) - times.begin());
    if (place < times.size() && times[place] <= time + kSameTime)
        return place;
    size_t before = place ? place - 1 : 0;
    // Only between two keys, and not on a step, does the value change on the way. Before the first
    // key, after the last one and within a step it stands still.
    bool moves = place && place < times.size() && kinds[before] != Step;
    Keys parts = part(0, place);
    parts.append(*this, before, before + 1);
    parts.append(*this, place, times.size());
    parts.times[place] = time;
    if (moves) {
        parts.splitWay(place);
    } else {
        // Before the first key, both places are 0 and the new key holds the first value. After the
        // last one, the old last key must become a step too, as its kind now matters.
        parts.kinds[before] = parts.kinds[place] = Step;
        // The copied handles still have the times of the key they came from.
        for (size_t i = 2 * place * width; isBent() && i < 2 * (place + 1) * width; i += 2)
            parts.in[i] = parts.out[i] = time;
    }
    *this = std::move(parts);
    return place;
}

void bendAlike(Keys& a, Keys& b)
{
    if (a.isBent() || b.isBent()) {
        a.bend();
        b.bend();
    }
}

// The value stands still for a moment before and after. Otherwise programs that lay handles of
// their own would bend the ways beside it.
void Keys::jumpTo(const Keys& other, size_t key)
{
    // From a last key at 0.997, `other` with a key at 1 gives 0.997 and 0.998 with the old value
    // and 0.999 with the new one. The caller then appends the key at 1 itself.
    kinds.back() = Step;
    append(part(times.size() - 1, times.size()), 0, 1);
    times.back() += kJump;
    append(other, key, key + 1);
    times.back() -= kJump;
    kinds.back() = Step;
}

// Expects `from` to be before `to`, and a key in both. Infinite times mean that there is no border
// on that side.
void Keys::cover(Keys above, double from, double to)
{
    bendAlike(*this, above);
    Keys whole = part(0, 0);
    size_t first = 0;
    if (from > 3 * kJump) { // before that there is no room for a jump
        // Both get a key at the border, so that their values there can be compared.
        first = above.cut(from);
        size_t place = cut(from);
        auto value = values.begin() + ptrdiff_t(place * width);
        if (std::equal(
                value, value + ptrdiff_t(width), above.values.begin() + ptrdiff_t(first * width))) {
            whole.append(*this, 0, place); // it goes on from there
            // The key at the border comes from `above`, but the way that leads to it is still the
            // old one and needs its handle.
            if (isBent())
                std::copy_n(in.begin() + ptrdiff_t(2 * place * width), 2 * width,
                    above.in.begin() + ptrdiff_t(2 * first * width));
        } else {
            // This cut may shift places in these keys, but `place` and `value` aren't used any
            // more.
            whole.append(*this, 0, cut(from - 3 * kJump) + 1);
            whole.jumpTo(above, first);
        }
    }
    // `first` stays right, because the new key comes after it.
    size_t last = to < HUGE_VAL ? above.cut(to) + 1 : above.times.size();
    whole.append(above, first, last);
    if (to < HUGE_VAL) {
        // The old curve returns 0.003 after the border, which leaves room for the two keys of the
        // jump between them.
        size_t place = cut(to + 3 * kJump);
        whole.jumpTo(*this, place);
        whole.append(*this, place, times.size());
    }
    *this = std::move(whole);
}

void Keys::unifyKinds()
{
    // No way leaves the last key, so its kind must not keep the others from being alike.
    if (times.size() > 1)
        kinds.back() = kinds[times.size() - 2];
    auto isAlways = [&](Kind kind) { return std::ranges::count(kinds, kind) == std::ssize(kinds); };
    if (isAlways(isBent() ? Bezier : Step))
        return;
    Keys even = part(0, 0);
    for (size_t key = 0; key < times.size(); key++) {
        even.append(*this, key, key + 1);
        auto value = values.begin() + ptrdiff_t(key * width);
        // A step from 1 at time 0 to 5 at time 2 gets another key of 1 at 1.999, and the change is
        // squeezed into the last 0.001. Steps that short already, or between equal values, need
        // none.
        if (kinds[key] == Step && key + 1 < times.size()
            && times[key + 1] - times[key] > kJump + kSameTime
            && !std::equal(value, value + ptrdiff_t(width), value + ptrdiff_t(width))) {
            even.append(*this, key, key + 1);
            even.times.back() = times[key + 1] - kJump;
        }
    }
    // This has to come before the kinds are overwritten, as they tell which ways were steps. The
    // added keys are copies of steps, so their short ways get handles too.
    for (size_t key = 0; isBent() && key + 1 < even.times.size(); key++) {
        if (even.kinds[key] == Step)
            even.layHandles(key);
    }
    std::ranges::fill(even.kinds, isBent() ? Bezier : Linear);
    *this = std::move(even);
}

// Time

KeyClock KeyClock::inside(const ZDRAnimation* animation) const
{
    KeyClock inner = *this;
    // With a start of 2 and a scale of 1 outside, an animation that begins at 1, lasts 4 and has a
    // speed of 2 starts at 3 with a scale of 0.5, and its first cycle ends at 5.
    inner.start += scale * animation->beginTime;
    if (!(animation->duration > 0))
        return inner; // it never ends
    if (animation->speed != 0)
        inner.scale /= std::abs(animation->speed);
    uint16_t fills = ZDRAnimationGetFillModeMask(animation);
    // Cycles after the first one aren't written. Its last value stays meanwhile.
    double end = inner.start + inner.scale * animation->duration;
    // The end with all repetitions decides how long something is shown, and the end of the first
    // cycle how far the keys are played.
    double over = inner.start + inner.scale * ZDRAnimationGetTotalDuration(animation);
    bool isTooLate = inner.start > last + kSameTime, isTooEarly = over < first - kSameTime;
    // Without filling backwards nothing shows before the start. If the surrounding time stops
    // before that, `from` becomes infinite and isShown() is false.
    if (inner.start > first + kSameTime) {
        if (!(fills & kZDRFillModeBackwards))
            inner.from = isTooLate ? HUGE_VAL : inner.start;
        inner.first = std::min(inner.start, last);
    }
    // The same at the other end: when all is over before the surrounding time begins, `to` lies
    // before everything.
    if (over < last - kSameTime && !(fills & kZDRFillModeForwards))
        inner.to = isTooEarly ? -HUGE_VAL : over;
    inner.last = std::clamp(end, inner.first, last);
    return inner;
}

// Values

static void appendNumbers(ZDRBaseType type, const void* bytes, std::vector<double>& numbers)
{
    // The argument only carries the type to read the bytes as; its value isn't used.
    auto append = [&](auto first) {
        auto values = static_cast<const decltype(first)*>(bytes);
        numbers.insert(numbers.end(), values, values + ZDRBaseTypeGetComponentCount(type));
    };
    switch (type) {
    case kZDRBaseTypeFloat:
    case kZDRBaseTypeColor4:
        return append(float());
    case kZDRBaseTypeInt:
        return append(int32_t());
    case kZDRBaseTypeBool:
    case kZDRBaseTypeUChar:
        return append(uint8_t());
    case kZDRBaseTypeChar:
        return append(int8_t());
    // All other types are read as doubles.
    default:
        return append(double());
    }
}

// Curves

namespace {

    // From (0, 0) to (1, 1): how much of the way is done after which part of the time.
    struct Curve {
        // The two handles, a time and a height each: (a, b) and (c, d).
        double a, b, c, d;

        // With both handles on the diagonal, time and height are equal all along.
        bool isStraight() const { return a == b && c == d; }
        double timeOfHeight(double height) const;
        Curve part(double from, double to) const;
    };

} // namespace

double Curve::timeOfHeight(double height) const
{
    double s = placeOfHeight({0, b, d, 1}, height);
    return blend({0, a, c, 1}, s, s, s);
}

// What lies between two heights, as a curve of its own.
Curve Curve::part(double from, double to) const
{
    // Scaled so that it runs from (0, 0) to (1, 1) again. The part from 0 to 1 is the curve
    // itself.
    double s = placeOfHeight({0, b, d, 1}, from), t = placeOfHeight({0, b, d, 1}, to);
    auto scaled = [&](const double(&points)[4], double u, double v, double w) {
        double start = blend(points, s, s, s), end = blend(points, t, t, t);
        // A part without any extent would divide by zero.
        return end > start ? (blend(points, u, v, w) - start) / (end - start) : 0;
    };
    return {scaled({0, a, c, 1}, s, s, t), scaled({0, b, d, 1}, s, s, t),
        scaled({0, a, c, 1}, s, t, t), scaled({0, b, d, 1}, s, t, t)};
}

// Keys

namespace {

    struct KeyReader {
        const ZDRKeyframedAnimation* animation;
        const ZDRModelInfo& place;
        HBRef<ZDRKeyframes> source;
        Keys keys{};
        std::optional<Curve> whole{};               // of the animation
        std::vector<std::optional<Curve>> curves{}; // of the ways that aren't even

        const void* at(int64_t key, uint16_t offset) const { return source->key(key) + offset; }
        size_t count() const { return size_t(source->count); }
        void readTimes(const KeyClock& clock);
        void readValues();
        void readKinds();
        void readCurves();
        void addHandles();
        int countSteps(size_t key) const;
        void sample();
        std::vector<double> copyRest() const;
        void showAt(const KeyClock& clock);
    };

} // namespace

// Keys are stretched to the animation's duration.
void KeyReader::readTimes(const KeyClock& clock)
{
    double end = source->duration, length = animation->duration > 0 ? animation->duration : end;
    if (const ZDRTimingFunction* function = animation->timingFunction) {
        const double* p = ZDRTimingFunctionGetControlPoints(function);
        // A function with a solver of its own has no curve to write. It is logged, and the time
        // then passes evenly.
        if (Curve curve{p[0], p[1], p[2], p[3]}; function->solve)
            ZDRIOLogErr("a document can't hold the timing function of an animation");
        else if (!curve.isStraight())
            whole = curve;
    }
    for (int64_t i = 0; i < source->count; i++) {
        // In a source of 2 seconds, a key at 1 is half way. If the animation lasts 4 and the scale
        // is 0.5, it comes 1 second after the start.
        double part = end > 0 ? source->times()[i] / end : 0;
        // The curve tells the progress for a time, but here the progress is known and the moment
        // it is reached is wanted, hence the inverse.
        if (whole)
            part = whole->timeOfHeight(part);
        keys.times.push_back(clock.start + clock.scale * part * length);
    }
    // Times must ascend for the searches in Keys. Going backwards lets a shift carry on: 1, 1, 1
    // becomes 0.998, 0.999, 1. Without any key, `count() - 1` would wrap around, so copyKeys()
    // returns before that.
    for (size_t i = count() - 1; i > 0; i--) {
        if (keys.times[i - 1] > keys.times[i] - kSameTime)
            keys.times[i - 1] = keys.times[i] - kJump;
    }
}

void KeyReader::readValues()
{
    ZDRBaseType type = source->baseType;
    keys.width = size_t(ZDRBaseTypeGetComponentCount(type));
    for (int64_t i = 0; i < source->count; i++) {
        // Room for the largest value, a matrix of 16 doubles.
        double value[16];
        std::memcpy(value, at(i, source->layout.value), size_t(ZDRSizeOfBaseType(type)));
        // Additive keys are concatenated with what is at the place now, so that the written
        // numbers stand alone.
        if (ZDRAnimationGetAdditive(animation))
            ZDRConcatBaseType(type, value, place.address, value);
        appendNumbers(type, value, keys.values);
    }
}

void KeyReader::readKinds()
{
    // Needs the width, so readValues() comes first. Wider values never get cubic ways here.
    bool canBend = source->layout.hasTangents && keys.width <= 3;
    for (int64_t i = 0; i < source->count; i++) {
        int32_t mode;
        std::memcpy(&mode, at(i, source->layout.mode), sizeof mode);
        keys.kinds.push_back(mode == kZDRKeyframeInterpolationDiscrete ? Keys::Step
                : mode == kZDRKeyframeInterpolationLinear || !canBend  ? Keys::Linear
                                                                       : Keys::Bezier);
    }
}

// The function of a way, or the part of the whole animation's that passes there.
void KeyReader::readCurves()
{
    // One for each key, although the last stays empty as no way leaves it.
    curves.assign(count(), std::nullopt);
    for (size_t i = 0; i + 1 < count(); i++) {
        if (source->layout.hasCurves) {
            Curve curve;
            std::memcpy(&curve, at(int64_t(i), source->layout.curve), sizeof curve);
            if (!curve.isStraight())
                curves[i] = curve;
        }
        // The share of the whole curve is chosen by progress, which is the key's time in the
        // source, not the shifted one from readTimes().
        if (!whole || !(source->duration > 0))
            continue;
        if (curves[i])
            ZDRIOLogErr("a document can't hold two timing functions for one way");
        else
            curves[i] = whole->part(
                source->times()[i] / source->duration, source->times()[i + 1] / source->duration);
    }
}

void KeyReader::addHandles()
{
    static constexpr double kThird = 1.0 / 3;
    static constexpr Curve kEven{kThird, kThird, 2 * kThird, 2 * kThird};
    size_t width = keys.width;
    // This already gives all ways straight handles, so that steps and even ways can be skipped
    // below.
    keys.bend();
    for (size_t key = 0; key + 1 < count(); key++) {
        double start = keys.times[key], length = keys.times[key + 1] - start;
        auto curve = curves[key].value_or(kEven);
        bool isCubic = keys.kinds[key] == Keys::Bezier;
        if (keys.kinds[key] == Keys::Step || (!isCubic && !curves[key]))
            continue;
        // With b at 1/3 and d at 2/3 the height equals the place on the curve, so the timing only
        // shifts the handles in time. Any other curve within a cubic way would make one of a
        // higher degree.
        if (isCubic && curves[key]
            && (std::abs(curve.b - kThird) > 1e-6 || std::abs(curve.d - 2 * kThird) > 1e-6)) {
            ZDRIOLogErr("a document can't hold the timing function of a cubic way");
            curve = kEven;
        }
        for (size_t i = key * width; i < (key + 1) * width; i++) {
            size_t next = i + width;
            double from = keys.values[i], to = keys.values[next];
            keys.out[2 * i] = start + curve.a * length;
            keys.in[2 * next] = start + curve.c * length;
            if (isCubic) { // pairs of a time and a number
                auto tangentsOut =
                    static_cast<const double*>(at(int64_t(key), source->layout.outTangent));
                // The incoming tangent is at the very beginning of the key.
                auto tangentsIn = static_cast<const double*>(at(int64_t(key) + 1, 0));
                // A tangent is the change over the whole way, and a handle lies a third along it:
                // from 10 with a tangent of 6, it is at 12.
                keys.out[2 * i + 1] = from + tangentsOut[2 * (i - key * width) + 1] / 3;
                keys.in[2 * next + 1] = to - tangentsIn[2 * (i - key * width) + 1] / 3;
            } else {
                // A straight way with a curve takes the curve's heights as shares: from 10 to 20
                // with b = 0 and d = 1, the handles are at 10 and 20.
                keys.out[2 * i + 1] = std::lerp(from, to, curve.b);
                keys.in[2 * next + 1] = std::lerp(from, to, curve.d);
            }
        }
        keys.kinds[key] = Keys::Bezier;
    }
}

static ZDRQuaternion readUnitQuaternion(const void* numbers)
{
    ZDRQuaternion result;
    std::memcpy(&result, numbers, sizeof result);
    ZDRQuaternionNormalize(&result);
    return result;
}

// From a key to the next one: so many for half a turn, and for all of a curve.
int KeyReader::countSteps(size_t key) const
{
    static constexpr int kSteps = 64;
    if (key + 1 == count() || keys.kinds[key] == Keys::Step)
        return 1;
    double part = curves[key] ? 1 : 0;
    // A curve of the whole animation is spread over its ways, so each gets only its part of the 64
    // steps, by time.
    if (curves[key] && whole)
        part = std::min(1.0, // whatever the times are
            (keys.times[key + 1] - keys.times[key]) / (keys.times.back() - keys.times.front()));
    if (place.typeSemantic == kZDRTypeSemanticQuaternion) {
        auto from = readUnitQuaternion(at(int64_t(key), source->layout.value));
        auto to = readUnitQuaternion(at(int64_t(key) + 1, source->layout.value));
        // Rounding can take the product slightly past 1, where acos() gives no number.
        double cosine = std::clamp(ZDRQuaternionDot(from, to), -1.0, 1.0);
        // The turn is twice the angle between the quaternions. Half a turn gives 1 and thus 64
        // steps, a quarter about 32.
        part = std::max(part, 2 * std::acos(cosine) / M_PI);
    }
    return int(std::ceil(std::max(kSteps * part, 1.0)));
}

// Matrices and quaternions take a way of their own between two keys, which no handles describe.
void KeyReader::sample()
{
    bool isQuaternion = place.typeSemantic == kZDRTypeSemanticQuaternion;
    Keys samples{{}, {}, keys.width, {}, {}, {}};
    ZDRVector4 last{0, 0, 1, 0};
    auto add = [&](size_t key, double part) {
        double value[16];
        // The last key has no next one and is blended with itself.
        auto next = std::min(key + 1, count() - 1);
        // The ends are left out, so that the keys themselves are hit exactly.
        double solved = curves[key] && part > 0 && part < 1
            ? ZDRTimingFunctionSolveCurve(&curves[key]->a, part)
            : part;
        source->interpolator(at(int64_t(key), source->layout.value),
            at(int64_t(next), source->layout.value), kZDRKeyframeInterpolationLinear, nullptr,
            nullptr, false, value, solved);
        if (isQuaternion) {
            ZDRVector4 turn;
            ZDRQuaternionGetAxisAngle(readUnitQuaternion(value), &turn);
            // An axis that points away from the last one is reversed together with its angle,
            // which is the same turn. Otherwise the numbers would leap between two samples: 0.1
            // around -z after +z becomes -0.1 around +z.
            bool isTurnedOver = turn.x * last.x + turn.y * last.y + turn.z * last.z < 0;
            // Without a turn the axis means nothing, so the last one goes on.
            if (turn.w == 0)
                turn = {last.x, last.y, last.z, 0};
            else if (isTurnedOver)
                turn = {-turn.x, -turn.y, -turn.z, -turn.w};
            last = turn;
            std::memcpy(value, &turn, sizeof turn);
        }
        samples.times.push_back(std::lerp(keys.times[key], keys.times[next], part));
        samples.values.insert(samples.values.end(), value, value + keys.width);
        samples.kinds.push_back(keys.kinds[key] == Keys::Step ? Keys::Step : Keys::Linear);
    };
    for (size_t key = 0; key < count(); key++) {
        int stepCount = countSteps(key);
        // The end of a way is left to the next key, which adds it as its own first sample.
        for (int i = 0; i < stepCount; i++)
            add(key, double(i) / stepCount);
    }
    keys = std::move(samples);
}

// Of a camera that nobody has given an angle. Other programs show nothing in one of 0.
static bool isMissingAngle(const ZDRModelInfo& place)
{
    auto camera = HBCast<ZDRCamera>(place.owner);
    if (!camera || place.address != &camera->projectionInfos.yFov)
        return false;
    const auto& infos = camera->projectionInfos;
    return infos.yFov == 0 && infos.xFov == 0 && !ZDRProjectionInfosGetOrtho(&infos);
}

// Without their axis where nothing is turned.
std::vector<double> KeyReader::copyRest() const
{
    if (isMissingAngle(place))
        return {kUsualAngle};
    std::vector<double> rest;
    appendNumbers(place.baseType, place.address, rest);
    if (place.typeSemantic == kZDRTypeSemanticQuaternion) {
        ZDRVector4 turn;
        ZDRQuaternionGetAxisAngle(readUnitQuaternion(rest.data()), &turn);
        rest = {turn.x, turn.y, turn.z, turn.w};
    }
    // The angle is the fourth number.
    bool isTurn = place.typeSemantic == kZDRTypeSemanticQuaternion
        || place.typeSemantic == kZDRTypeSemanticAxisAngle;
    return isTurn && rest[3] == 0 ? std::vector<double>(4) : rest;
}

// Only what the clock passes is shown, and the value at rest before and after it.
void KeyReader::showAt(const KeyClock& clock)
{
    // `first` is found before the second cut, which adds a key only after it and so doesn't move
    // it.
    size_t first = clock.first > keys.times.front() ? keys.cut(clock.first) : 0;
    size_t last = clock.last < keys.times.back() ? keys.cut(clock.last) + 1 : keys.times.size();
    keys = keys.part(first, last);
    // The value at the place can have another number of components than the keys. Then there is
    // nothing to lay them over, and they stay as they are.
    if (std::vector<double> rest = copyRest(); rest.size() == keys.width) {
        // A single step at 0 stands for the value at all times.
        Keys resting{{0}, rest, keys.width, {Keys::Step}, {}, {}};
        resting.cover(std::move(keys), clock.from, clock.to);
        keys = std::move(resting);
    }
}

Keys copyKeys(
    const ZDRKeyframedAnimation* animation, const ZDRModelInfo& place, const KeyClock& clock)
{
    ZDRKeyframeController* controller = animation->controller;
    if (!controller || !clock.isShown())
        return {};
    ZDRKeyframeControllerSetup(controller);
    KeyReader reader{animation, place, ZDRKeyframeControllerCopyKeyframes(controller)};
    if (!reader.source->count || reader.source->baseType == kZDRBaseTypePtr)
        return {};
    // readCurves() needs the whole curve that readTimes() finds, and readKinds() the width from
    // readValues().
    reader.readTimes(clock);
    reader.readValues();
    reader.readKinds();
    reader.readCurves();
    bool isBent = std::ranges::any_of(reader.curves, [](const auto& curve) { return !!curve; })
        || std::ranges::find(reader.keys.kinds, Keys::Bezier) != reader.keys.kinds.end();
    // Quaternions are always sampled, as they are written as axis and angle. Matrices need it only
    // when a way isn't straight, and otherwise keep their keys.
    if (place.typeSemantic == kZDRTypeSemanticQuaternion || (reader.keys.width == 16 && isBent))
        reader.sample();
    else if (isBent)
        reader.addHandles();
    // Comes last, as its cuts must find the final handles or samples to split the ways without
    // changing them.
    reader.showAt(clock);
    return std::move(reader.keys);
}

} // namespace ZDRIOCollada
