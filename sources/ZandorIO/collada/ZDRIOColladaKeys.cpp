#include "ZandorIO/collada/ZDRIOColladaKeysInternal.h"

#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Math/ZDRQuaternion.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>

namespace ZDRIOCollada {

void Keys::convert(HBFunctionRef<double(size_t place, double number)> change)
{
    for (size_t i = 0; i < values.size(); i++) {
        values[i] = change(i % width, values[i]);
        if (isBent()) {
            in[2 * i + 1] = change(i % width, in[2 * i + 1]);
            out[2 * i + 1] = change(i % width, out[2 * i + 1]);
        }
    }
}

Keys Keys::ofNumbers(size_t first, size_t count) const
{
    Keys some{times, {}, count, kinds, {}, {}};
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

// Values

static void appendNumbers(ZDRBaseType type, const void* bytes, std::vector<double>& numbers)
{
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
    default:
        return append(double());
    }
}

// Curves

namespace {

    // From (0, 0) to (1, 1): how much of the way is done after which part of the time.
    struct Curve {
        double a, b, c, d;

        bool isStraight() const { return a == b && c == d; }
        double placeOfHeight(double height) const;
        double timeOfHeight(double height) const;
        Curve part(double from, double to) const;
    };

} // namespace

// Between two numbers of a cubic Bezier curve from 0 to 1 that are next to each other in their
// places on it: its control points are what it blends at its ends.
static double blend(double p1, double p2, double u, double v, double w)
{
    return p1 * (u * (1 - v) * (1 - w) + v * (1 - u) * (1 - w) + w * (1 - u) * (1 - v))
        + p2 * (u * v * (1 - w) + v * w * (1 - u) + w * u * (1 - v)) + u * v * w;
}

// The curve is taken to rise all the way.
double Curve::placeOfHeight(double height) const
{
    double low = 0, high = 1;
    for (int i = 0; i < 60; i++) {
        double middle = (low + high) / 2;
        (blend(b, d, middle, middle, middle) < height ? low : high) = middle;
    }
    return height <= 0 ? 0 : height >= 1 ? 1 : low;
}

double Curve::timeOfHeight(double height) const
{
    double s = placeOfHeight(height);
    return blend(a, c, s, s, s);
}

// What lies between two heights, as a curve of its own.
Curve Curve::part(double from, double to) const
{
    double s = placeOfHeight(from), t = placeOfHeight(to);
    auto scaled = [&](double p1, double p2, double u, double v, double w) {
        double start = blend(p1, p2, s, s, s), end = blend(p1, p2, t, t, t);
        return end > start ? (blend(p1, p2, u, v, w) - start) / (end - start) : 0;
    };
    return {
        scaled(a, c, s, s, t), scaled(b, d, s, s, t), scaled(a, c, s, t, t), scaled(b, d, s, t, t)};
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
        void sample();
        void beginAtRest(double start);
    };

} // namespace

// Keys are stretched to the animation's duration.
void KeyReader::readTimes(const KeyClock& clock)
{
    double end = source->duration, length = animation->duration > 0 ? animation->duration : end;
    if (const ZDRTimingFunction* function = animation->timingFunction) {
        const double* p = ZDRTimingFunctionGetControlPoints(function);
        if (Curve curve{p[0], p[1], p[2], p[3]}; function->solve)
            ZDRIOLogErr("a document can't hold the timing function of an animation");
        else if (!curve.isStraight())
            whole = curve;
    }
    for (int64_t i = 0; i < source->count; i++) {
        double part = end > 0 ? source->times()[i] / end : 0;
        if (whole)
            part = whole->timeOfHeight(part);
        keys.times.push_back(clock.start + clock.scale * part * length);
    }
}

void KeyReader::readValues()
{
    ZDRBaseType type = source->baseType;
    keys.width = size_t(ZDRBaseTypeGetComponentCount(type));
    for (int64_t i = 0; i < source->count; i++) {
        double value[16];
        std::memcpy(value, at(i, source->layout.value), size_t(ZDRSizeOfBaseType(type)));
        if (ZDRAnimationGetAdditive(animation))
            ZDRConcatBaseType(type, value, place.address, value);
        appendNumbers(type, value, keys.values);
    }
}

void KeyReader::readKinds()
{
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
    curves.assign(count(), std::nullopt);
    for (size_t i = 0; i + 1 < count(); i++) {
        if (source->layout.hasCurves) {
            Curve curve;
            std::memcpy(&curve, at(int64_t(i), source->layout.curve), sizeof curve);
            if (!curve.isStraight())
                curves[i] = curve;
        }
        if (!whole || !(source->duration > 0))
            continue;
        if (curves[i])
            ZDRIOLogErr("a document can't hold two timing functions for one way");
        else
            curves[i] = whole->part(
                source->times()[i] / source->duration, source->times()[i + 1] / source->duration);
    }
}

// Handles a third of the way from the keys let the time pass evenly.
void KeyReader::addHandles()
{
    static constexpr double kThird = 1.0 / 3;
    size_t width = keys.width;
    keys.in.resize(2 * keys.values.size());
    keys.out.resize(2 * keys.values.size());
    for (size_t i = 0; i < keys.values.size(); i++) {
        keys.in[2 * i] = keys.out[2 * i] = keys.times[i / width];
        keys.in[2 * i + 1] = keys.out[2 * i + 1] = keys.values[i];
    }
    for (size_t key = 0; key + 1 < count(); key++) {
        double start = keys.times[key], length = keys.times[key + 1] - start;
        auto curve = curves[key].value_or(Curve{kThird, kThird, 2 * kThird, 2 * kThird});
        if (keys.kinds[key] == Keys::Step)
            continue;
        bool isCubic = keys.kinds[key] == Keys::Bezier;
        if (isCubic && curves[key]
            && (std::abs(curve.b - kThird) > 1e-6 || std::abs(curve.d - 2 * kThird) > 1e-6)) {
            ZDRIOLogErr("a document can't hold the timing function of a cubic way");
            curve = {kThird, kThird, 2 * kThird, 2 * kThird};
        }
        for (size_t i = key * width; i < (key + 1) * width; i++) {
            size_t next = i + width;
            double from = keys.values[i], to = keys.values[next];
            keys.out[2 * i] = start + curve.a * length;
            keys.in[2 * next] = start + curve.c * length;
            if (isCubic) { // pairs of a time and a number
                auto tangentsOut =
                    static_cast<const double*>(at(int64_t(key), source->layout.outTangent));
                auto tangentsIn = static_cast<const double*>(at(int64_t(key) + 1, 0));
                keys.out[2 * i + 1] = from + tangentsOut[2 * (i - key * width) + 1] / 3;
                keys.in[2 * next + 1] = to - tangentsIn[2 * (i - key * width) + 1] / 3;
            } else {
                keys.out[2 * i + 1] = std::lerp(from, to, curve.b);
                keys.in[2 * next + 1] = std::lerp(from, to, curve.d);
            }
        }
        if (curves[key])
            keys.kinds[key] = Keys::Bezier;
    }
}

// Matrices and quaternions take a way of their own between two keys, which no handles describe.
void KeyReader::sample()
{
    static constexpr int kSteps = 64;
    bool isQuaternion = place.typeSemantic == kZDRTypeSemanticQuaternion;
    Keys samples{{}, {}, keys.width, {}, {}, {}};
    ZDRVector4 last{0, 0, 1, 0};
    auto add = [&](size_t key, double part) {
        double value[16];
        auto next = std::min(key + 1, count() - 1);
        double solved = curves[key] && part > 0 && part < 1
            ? ZDRTimingFunctionSolveCurve(&curves[key]->a, part)
            : part;
        auto interpolate = ZDRKeyFrameInterpolatorForType(source->baseType, place.typeSemantic);
        interpolate(at(int64_t(key), source->layout.value), at(int64_t(next), source->layout.value),
            kZDRKeyframeInterpolationLinear, nullptr, nullptr, false, value, solved);
        if (isQuaternion) {
            ZDRVector4 turn;
            ZDRQuaternionGetAxisAngle({value[0], value[1], value[2], value[3]}, &turn);
            bool isTurnedOver = turn.x * last.x + turn.y * last.y + turn.z * last.z < 0;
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
        bool isBent =
            key + 1 < count() && keys.kinds[key] != Keys::Step && (isQuaternion || curves[key]);
        for (int i = 0; i < (isBent ? kSteps : 1); i++)
            add(key, double(i) / kSteps);
    }
    keys = std::move(samples);
}

// Until it begins, an animation shows nothing, unless it is told to.
void KeyReader::beginAtRest(double start)
{
    bool fills = ZDRAnimationGetFillModeMask(animation) & kZDRFillModeBackwards;
    if (start <= 0 || fills)
        return;
    std::vector<double> rest;
    appendNumbers(place.baseType, place.address, rest);
    if (rest.size() != keys.width)
        return;
    keys.times.insert(keys.times.begin(), 0);
    keys.values.insert(keys.values.begin(), rest.begin(), rest.end());
    keys.kinds.insert(keys.kinds.begin(), Keys::Step);
    if (!keys.isBent())
        return;
    std::vector<double> handles;
    for (double number : rest)
        handles.insert(handles.end(), {0, number});
    keys.in.insert(keys.in.begin(), handles.begin(), handles.end());
    keys.out.insert(keys.out.begin(), handles.begin(), handles.end());
}

Keys copyKeys(
    const ZDRKeyframedAnimation* animation, const ZDRModelInfo& place, const KeyClock& clock)
{
    ZDRKeyframeController* controller = animation->controller;
    if (!controller)
        return {};
    ZDRKeyframeControllerSetup(controller);
    KeyReader reader{animation, place, ZDRKeyframeControllerCopyKeyframes(controller)};
    if (!reader.source->count || reader.source->baseType == kZDRBaseTypePtr)
        return {};
    reader.readTimes(clock);
    reader.readValues();
    reader.readKinds();
    reader.readCurves();
    bool isBent = std::ranges::any_of(reader.curves, [](const auto& curve) { return !!curve; })
        || std::ranges::find(reader.keys.kinds, Keys::Bezier) != reader.keys.kinds.end();
    if (place.typeSemantic == kZDRTypeSemanticQuaternion || (reader.keys.width == 16 && isBent))
        reader.sample();
    else if (isBent)
        reader.addHandles();
    reader.beginAtRest(clock.start);
    return std::move(reader.keys);
}

} // namespace ZDRIOCollada
