/*
 * Packs separate arrays of key times, values, tangents, curves and modes into one block, and reads
 * animated values back out of it. Creation first checks that the arrays fit together, then works
 * out a layout, and both the copying and the later reading go by those offsets. To evaluate, a key
 * is searched by time, the time becomes a part of the interval to the next key, a curve may bend
 * that part, and the interpolator mixes the two values. As another way to read the block, an
 * interval can be had as cubic polynomials. Key times have to ascend, since the search depends on
 * it.
 */
#include "ZandorRuntime/Animation/ZDRKeyframes.h"

#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Core/ZDRSourceAccessorInternal.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cstring>

constinit HBClass kZDRKeyframesClass{.name = "ZDRKeyframes"};

// Packing

static bool areDoubles(ZDRBaseType type)
{
    return type == kZDRBaseTypeDouble || type == kZDRBaseTypeHGFloat;
}

// Whether the source has this many values of that many components, and data for them.
static bool holds(const ZDRGenericSource* source, int64_t components, int64_t count)
{
    // The data is only asked for when there are values, so an empty source passes without any. The
    // source itself must not be null here.
    const ZDRSourceAccessor* accessor = source->accessor;
    return accessor && accessor->componentsCountPerValue == components && accessor->count == count
        && (!count || ZDRSourceAccessorHoldsValues(accessor, 0, count));
}

static bool holds(
    const ZDRGenericSource* source, ZDRBaseType type, int64_t components, int64_t count)
{
    // An optional source that is missing passes. The base type is compared last, because only then
    // is it known that there is an accessor.
    return !source || (holds(source, components, count) && source->accessor->baseType == type);
}

bool ZDRKeyframeSourcesAreConsistent(const ZDRKeyframeSources& sources)
{
    // Values and times come together or not at all. With neither the sources are consistent and
    // stand for no keys, but values without an accessor are refused.
    if (!sources.values || !sources.keyTimes || !sources.values->accessor)
        return !sources.values && !sources.keyTimes;
    ZDRBaseType type = sources.values->accessor->baseType;
    int64_t count = sources.values->accessor->count;
    if (type == kZDRBaseTypePtr || !holds(sources.values, 1, count))
        return false;
    // Tangents have one Vector2 for each component of each key: a value with three components
    // takes three of them.
    int64_t components = ZDRBaseTypeGetComponentCount(type);
    // Modes belong to the intervals and not to the keys, so 5 keys need 4 modes and a single key
    // needs none. Timing functions come one for each key, as four numbers, even though no interval
    // follows the last.
    return holds(sources.keyTimes, 1, count) && areDoubles(sources.keyTimes->accessor->baseType)
        && (!sources.timingFunctions
            || (holds(sources.timingFunctions, 4, count)
                && areDoubles(sources.timingFunctions->accessor->baseType)))
        && holds(sources.interpolationModes, kZDRBaseTypeChar, 1, std::max<int64_t>(count - 1, 0))
        && holds(sources.tensionValues, kZDRBaseTypeFloat, 1, count)
        && holds(sources.continuityValues, kZDRBaseTypeFloat, 1, count)
        && holds(sources.biasValues, kZDRBaseTypeFloat, 1, count)
        && holds(sources.inTangents, kZDRBaseTypeVector2, components, count)
        && holds(sources.outTangents, kZDRBaseTypeVector2, components, count);
}

// Lays out one key. For one double with tangents and no curves, the in tangent is at 0, the value
// at 16, the out tangent at 24, the mode at 40, and the size is 48. A part that is missing adds 0
// bytes, so its offset is that of the next part and must not be read. Tangents only count when
// both kinds are there.
static ZDRKeyframes::Layout layoutOf(const ZDRKeyframeSources& sources)
{
    ZDRBaseType type = sources.values->accessor->baseType;
    ZDRKeyframes::Layout layout;
    layout.hasTangents = sources.inTangents && sources.outTangents;
    layout.hasCurves = sources.timingFunctions != nullptr;

    int64_t tangentSize = layout.hasTangents ? ZDRBaseTypeGetComponentCount(type) * 16 : 0;
    auto add = [&](int64_t size) {
        uint16_t offset = layout.size;
        // Sizes are rounded up to a multiple of 8, 12 to 16 for example, which keeps the doubles
        // of each key aligned.
        layout.size = uint16_t(offset + (size + 7) / 8 * 8);
        return offset;
    };
    // The in tangent comes first and so is at offset 0. This offset is not stored, and readers use
    // the start of the key.
    add(tangentSize);
    layout.value = add(ZDRSizeOfBaseType(type));
    layout.outTangent = add(tangentSize);
    layout.curve = add(layout.hasCurves ? 4 * sizeof(double) : 0);
    layout.mode = add(sizeof(ZDRKeyframeInterpolationMode));
    return layout;
}

// The source's values, `distance` bytes apart.
static void copyValues(const ZDRGenericSource* source, uint8_t* destination, size_t distance)
{
    const ZDRSourceAccessor* accessor = source->accessor;
    auto length = size_t(ZDRSourceAccessorGetPlatformValueLength(accessor));
    const uint8_t* value = ZDRSourceAccessorGetData(accessor)->bytes() + accessor->offset;
    // The step through the source is its own stride, so values that lie interleaved with other
    // data are picked out one by one.
    for (int64_t i = 0; i < accessor->count; i++)
        std::memcpy(destination + i * distance, value + i * accessor->stride, length);
}

static void copyModes(const ZDRKeyframeSources& sources, const ZDRKeyframes* keys, uint8_t* modes)
{
    const ZDRSourceAccessor* accessor =
        sources.interpolationModes ? sources.interpolationModes->accessor.get() : nullptr;
    // Each key gets the mode of the interval that begins at it. With 3 keys and modes A and B the
    // keys get A, B and B. The 8-bit modes of the source are widened to the 32 bits that
    // evaluation reads.
    for (int64_t i = 0; i < keys->count; i++) {
        int32_t mode = sources.defaultInterpolationMode;
        if (accessor && accessor->count) { // the last key counts to the last interval
            int64_t interval = std::min(i, accessor->count - 1);
            mode = *static_cast<const int8_t*>(
                ZDRSourceAccessorGetValuePtrAtIndex(accessor, interval));
        }
        std::memcpy(modes + i * keys->layout.size, &mode, sizeof mode);
    }
}

HBRef<ZDRKeyframes> ZDRKeyframesCreate(const ZDRKeyframeSources& sources)
{
    // Sources that don't fit and sources without keys give the same result: keys with a count of
    // 0, for which evaluation returns false.
    bool isConsistent = ZDRKeyframeSourcesAreConsistent(sources);
    if (!isConsistent)
        ZDRLogErr("keyframes that don't fit together are ignored");
    int64_t count = isConsistent && sources.values ? sources.values->accessor->count : 0;
    if (!count)
        return HBCreate<ZDRKeyframes>();

    ZDRKeyframes::Layout layout = layoutOf(sources);
    // This size has to agree with tailSize(). Three keys of 48 bytes take 3 * (8 + 48) = 168 bytes
    // behind the record.
    auto keys = HBCreateWithTail<ZDRKeyframes>(size_t(count) * (sizeof(double) + layout.size));
    // Layout and count must be set before the copying below, as copyModes() and times() work from
    // them.
    keys->layout = layout;
    keys->baseType = sources.values->accessor->baseType;
    keys->count = count;
    keys->interpolator = ZDRKeyFrameInterpolatorForType(keys->baseType, kZDRTypeSemanticPlain);
    int64_t components = ZDRBaseTypeGetComponentCount(keys->baseType);
    // A cubic can stand for the way only if a value is nothing but doubles, which the size shows:
    // three components must take 24 bytes. A timing curve rules it out, since it bends the time
    // itself.
    keys->hasCubics = !layout.hasCurves && components <= 3
        && ZDRBaseTypeIsFloatingValue(keys->baseType)
        && ZDRSizeOfBaseType(keys->baseType) == components * int64_t(sizeof(double));

    auto times = reinterpret_cast<uint8_t*>(keys.get() + 1);
    uint8_t* key = times + count * sizeof(double);
    copyValues(sources.keyTimes, times, sizeof(double));
    copyValues(sources.values, key + layout.value, layout.size);
    if (layout.hasTangents) {
        copyValues(sources.inTangents, key, layout.size);
        copyValues(sources.outTangents, key + layout.outTangent, layout.size);
    }
    if (layout.hasCurves)
        copyValues(sources.timingFunctions, key + layout.curve, layout.size);
    copyModes(sources, keys, key + layout.mode);
    keys->duration = keys->times()[count - 1];
    return keys;
}

// Evaluation

static bool isBetween(const ZDRKeyframes* keys, int64_t index, double time)
{
    // The interval is half open, so a time that is exactly on a key belongs to the interval after
    // it. Two keys with the same time have nothing between them and don't match, and neither does
    // the last key. An index that is too large is turned down before any time is read, but a
    // negative one is not.
    const double* times = keys->times() + index;
    return index + 1 < keys->count && times[0] <= time && time < times[1];
}

int64_t ZDRKeyframesFindKey(const ZDRKeyframes* keys, double time, int64_t lastKey)
{
    static constexpr int64_t kFew = 16; // so many are counted faster than halved
    for (int64_t near : {lastKey, lastKey + 1}) {
        if (isBetween(keys, near, time))
            return near;
    }
    const double* times = keys->times();
    int64_t index = 0;
    if (keys->count <= kFew) {
        // Adds up comparisons without branching. For the times 0, 1, 1, 2 and the time 1 the count
        // is 3, which makes index 2, the later of the equal keys.
        for (int64_t i = 0; i < keys->count; i++)
            index += times[i] <= time;
    } else {
        index = std::upper_bound(times, times + keys->count, time) - times;
    }
    // A time before the first key is counted as 0 and would give -1.
    index = std::max<int64_t>(index - 1, 0);
    // Matters before the first key, when several keys share the first time: for 0, 0, 1 and the
    // time -1 it moves on from index 0 to 1. The next key is then always later than the one found,
    // so evaluation doesn't divide by zero.
    while (index + 1 < keys->count && times[index + 1] == times[index])
        index++;
    return index;
}

bool ZDRKeyframesEvaluate(const ZDRKeyframes* keys, bool reverse, bool additive, void* destination,
    double time, int64_t lastKey)
{
    if (!keys->count || !keys->interpolator)
        return false;
    const ZDRKeyframes::Layout& layout = keys->layout;
    int64_t index = ZDRKeyframesFindKey(keys, time, lastKey);
    const uint8_t* key = keys->key(index);
    const uint8_t* from = key + layout.value;
    // At the last key there is nothing to go to: the interpolator then gets null for the second
    // value and a part of 0.
    const uint8_t* to = index + 1 < keys->count ? from + layout.size : nullptr;
    auto mode = ZDRKeyframeInterpolationMode(*reinterpret_cast<const int32_t*>(key + layout.mode));

    if (mode == kZDRKeyframeInterpolationDiscrete || keys->baseType == kZDRBaseTypeBool) {
        // A step backwards leaves the later key at once, and comes to the earlier one at its end.
        bool isOnTheWay = to && time > keys->times()[index];
        const uint8_t* value = reverse && isOnTheWay ? to : from;
        return keys->interpolator(
            value, value, mode, nullptr, nullptr, additive, destination, time);
    }
    double part = 0;
    if (to) {
        const double* times = keys->times() + index;
        // With keys at 1 and 3 the time 2.5 gives 0.75. The part is not clamped, so the time 0
        // gives -0.5.
        part = (time - times[0]) / (times[1] - times[0]);
        if (layout.hasCurves) {
            auto curve = reinterpret_cast<const double*>(key + layout.curve);
            part = ZDRTimingFunctionSolveCurve(curve, part);
        }
    }
    const double *outTangent = nullptr, *inTangent = nullptr;
    if (to && layout.hasTangents) {
        outTangent = reinterpret_cast<const double*>(key + layout.outTangent);
        // The in tangent belongs to the next key and is its first part, so it begins one key size
        // further on.
        inTangent = reinterpret_cast<const double*>(key + layout.size);
    }
    return keys->interpolator(from, to, mode, outTangent, inTangent, additive, destination, part);
}

bool ZDRKeyframesGetCubics(
    const ZDRKeyframes* keys, int64_t index, double length, double (*cubics)[4])
{
    const ZDRKeyframes::Layout& layout = keys->layout;
    if (!keys->hasCubics || index + 1 >= keys->count)
        return false;
    const uint8_t* key = keys->key(index);
    int32_t mode = *reinterpret_cast<const int32_t*>(key + layout.mode);
    if (mode == kZDRKeyframeInterpolationDiscrete)
        return false;
    auto from = reinterpret_cast<const double*>(key + layout.value);
    auto to = reinterpret_cast<const double*>(key + layout.size + layout.value);
    auto outTangent = reinterpret_cast<const double*>(key + layout.outTangent);
    auto inTangent = reinterpret_cast<const double*>(key + layout.size);
    // Without tangents the two addresses above point at other parts of the keys. They are not read
    // then, because the way counts as linear.
    bool isLinear = mode == kZDRKeyframeInterpolationLinear || !layout.hasTangents;
    // The length must not be 0.
    double scale = 1 / length;
    int64_t components = ZDRBaseTypeGetComponentCount(keys->baseType);
    for (int64_t i = 0; i < components; i++) {
        double way = to[i] - from[i];
        // Of each pair only the second number is used. It is the slope for a whole interval of
        // length 1, which the scale below converts to `length`.
        double out = isLinear ? way : outTangent[2 * i + 1];
        double in = isLinear ? way : inTangent[2 * i + 1];
        cubics[i][0] = from[i];
        cubics[i][1] = out * scale;
        // Hermite form: the cubic starts at `from`, ends at `to` and has the given slopes there.
        // From 0 to 10 in a length of 2, a linear way gives 0, 5, 0, 0. With both slopes 0 it
        // gives 0, 0, 7.5, -2.5, which is 5 at time 1 and 10 at time 2.
        cubics[i][2] = (3 * way - 2 * out - in) * scale * scale;
        cubics[i][3] = (out + in - 2 * way) * scale * scale * scale;
    }
    return true;
}
