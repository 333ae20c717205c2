// What set-up works out: key times for an even speed, and tangents.

#include "ZandorRuntime/Animation/ZDRKeyframeControllerInternal.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Core/ZDRSourceAccessorInternal.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Math/ZDRColor4.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRVector2.h"
#include "ZandorRuntime/Math/ZDRVector3.h"

#include <cmath>
#include <cstring>

// Paced key times

namespace {

// One value of any base type.
union KeyValue {
    // As large as the largest type, so a value of any type loads into the bytes and is then taken
    // out as its own type. The doubles are for types that consist of them.
    uint8_t bytes[sizeof(ZDRMatrix4x4)];
    double numbers[16];
};

} // namespace

template <class T> static double difference(const KeyValue& a, const KeyValue& b)
{
    T first, second;
    std::memcpy(&first, a.bytes, sizeof(T));
    std::memcpy(&second, b.bytes, sizeof(T));
    // Converted before subtracting, so small unsigned types can't wrap and 32-bit integers can't
    // overflow: -2000000000 and 2000000000 are 4000000000 apart.
    return std::abs(double(first) - double(second));
}

template <class T, double (*measure)(const T&, const T&)>
static double distance(const KeyValue& a, const KeyValue& b)
{
    T first, second;
    std::memcpy(&first, a.bytes, sizeof(T));
    std::memcpy(&second, b.bytes, sizeof(T));
    return measure(first, second);
}

// How far apart two values are, never negative for the plain numbers, where the order of the two
// doesn't matter. Integer types need their own cases because their bytes are read as that type.
static double ZDRKeyDistance(ZDRBaseType type, const KeyValue& a, const KeyValue& b)
{
    switch (type) {
    case kZDRBaseTypeFloat:
        return difference<float>(a, b);
    case kZDRBaseTypeInt:
        return difference<int32_t>(a, b);
    case kZDRBaseTypeBool:
    case kZDRBaseTypeUChar:
        return difference<uint8_t>(a, b);
    case kZDRBaseTypeChar:
        return difference<int8_t>(a, b);
    case kZDRBaseTypeDouble:
    case kZDRBaseTypeHGFloat:
        return difference<double>(a, b);
    case kZDRBaseTypeVector2:
    case kZDRBaseTypeIVector2:
        return distance<ZDRVector2, ZDRVector2Distance>(a, b);
    case kZDRBaseTypeVector3:
    case kZDRBaseTypeIVector3:
        return std::hypot(
            a.numbers[0] - b.numbers[0], a.numbers[1] - b.numbers[1], a.numbers[2] - b.numbers[2]);
    case kZDRBaseTypeVector4:
    case kZDRBaseTypeIVector4:
        return distance<ZDRVector4, ZDRVector4Distance>(a, b);
    case kZDRBaseTypeMatrix4x4:
        return distance<ZDRMatrix4x4, ZDRMatrix4x4Distance>(a, b);
    case kZDRBaseTypeColor4:
        return distance<ZDRColor4, ZDRColor4Distance>(a, b);
    case kZDRBaseTypeShort:
        return difference<int16_t>(a, b);
    case kZDRBaseTypeUShort:
        return difference<uint16_t>(a, b);
    default:
        // With 0 for every pair the total is 0 too, and createPacedKeyTimes spaces the keys
        // evenly.
        ZDRLogWarn("_ZDRKeyDistance - can't compute key distance for type %d", type);
        return 0;
    }
}

// Null for fewer than two values.
static HBRef<ZDRGenericSource> createPacedKeyTimes(const ZDRGenericSource* values)
{
    int64_t count = ZDRKeyframeSourceGetCount(values);
    // The loads below don't look at their results, so all values must be known to be there first.
    // Two keys are the least that have a distance, and they keep count - 1 from being 0.
    if (count < 2 || !ZDRSourceAccessorHoldsValues(values->accessor, 0, count))
        return nullptr;
    std::vector<double> times(size_t(count), 0.0);
    KeyValue previous, next;
    ZDRKeyframeSourceLoad(values, 0, previous.bytes, sizeof previous);
    for (int64_t i = 1; i < count; i++) {
        ZDRKeyframeSourceLoad(values, i, next.bytes, sizeof next);
        // Running sums of the distances. The values 0, 1 and 4 give 0, 1 and 4, and after division
        // by the total the times 0, 0.25 and 1.
        times[i] = times[i - 1] + ZDRKeyDistance(values->accessor->baseType, previous, next);
        previous = next;
    }
    double total = times.back();
    // Equal values give a total of 0, and odd ones can make it infinite or not a number. Dividing
    // by that would spoil the times, so such keys are spaced evenly: three get 0, 0.5 and 1.
    bool moves = total > 0 && std::isfinite(total);
    auto source = ZDRKeyframeSourceCreate(kZDRBaseTypeDouble, 1, count);
    for (int64_t i = 0; i < count; i++) {
        double time = moves ? times[i] / total : double(i) / double(count - 1);
        ZDRKeyframeSourceStore(source, i, &time);
    }
    return source;
}

void ZDRKeyframeControllerSetupKeyTimesForPacedMode(ZDRKeyframeController* controller)
{
    // Doesn't look at the calculation mode. With fewer than two values the key times stay as they
    // are.
    if (auto keyTimes = createPacedKeyTimes(controller->sources.values))
        ZDRKeyframeControllerSetKeyTimes(controller, keyTimes);
}

// Tangents from tension, continuity and bias

namespace {

// The ways to the next key and from the one before it, in time or in one component. At the ends the
// missing one is like the other.
struct Steps {
    double next, previous;

    template <class Read> Steps(int64_t index, int64_t count, Read&& read)
    {
        double here = read(index);
        // Needs at least two keys, which computeTangents makes sure of. For the values 0, 2 and 6
        // the middle key gets next 4 and previous 2, the first gets 2 for both and the last 4 for
        // both.
        next = index + 1 < count ? read(index + 1) - here : here - read(index - 1);
        previous = index > 0 ? here - read(index - 1) : next;
    }
};

// How much of each way goes into the two tangents.
struct TangentWeights {
    double outNext = 0, outPrevious = 0, inNext = 0, inPrevious = 0;

    TangentWeights(const Steps& times, float tension, float continuity, float bias)
    {
        // These are Kochanek-Bartels weights, scaled by the share of each interval. With all three
        // parameters 0 and steps in time of 3 to the next key and 1 from the previous one, the out
        // weights are 0.75 and the in weights 0.25. Value steps of 6 and 2 then give an out
        // tangent of 6 and an in tangent of 2. A tension of 1 makes every weight 0.
        double duration = times.next + times.previous;
        // Keys at the same time would divide by zero. The weights stay 0, and so do the tangents.
        if (duration == 0)
            return;
        double a = (1 - continuity) * (1 - tension), b = (1 + continuity) * (1 - tension);
        double out = times.next / duration, in = times.previous / duration;
        outNext = out * a * (1 - bias);
        outPrevious = out * b * (1 + bias);
        inNext = in * b * (1 - bias);
        inPrevious = in * a * (1 + bias);
    }
};

// Of one key: a time and a value for each component.
struct Tangents {
    // Component i has its time at 2 * i and its value at 2 * i + 1; the room is for the 16
    // components of a matrix.
    double in[2 * 16], out[2 * 16];

    void set(int64_t index, const TangentWeights& weights, const Steps& steps)
    {
        in[index] = weights.inNext * steps.next + weights.inPrevious * steps.previous;
        out[index] = weights.outNext * steps.next + weights.outPrevious * steps.previous;
    }
};

} // namespace

template <class T> static T valueAt(const ZDRGenericSource* source, int64_t index)
{
    // What isn't loaded stays zero, so a key without tension, continuity or bias counts as having
    // 0.
    T value{};
    ZDRKeyframeSourceLoad(source, index, &value, sizeof value);
    return value;
}

static Tangents tangentsAt(
    const ZDRKeyframeSources& sources, int64_t index, int64_t count, int64_t components)
{
    Steps times(index, count, [&](int64_t key) { return valueAt<double>(sources.keyTimes, key); });
    TangentWeights weights(times, valueAt<float>(sources.tensionValues, index),
        valueAt<float>(sources.continuityValues, index), valueAt<float>(sources.biasValues, index));
    Tangents tangents;
    for (int64_t i = 0; i < components; i++) {
        auto read = [&](int64_t key) { return valueAt<KeyValue>(sources.values, key).numbers[i]; };
        // The time part is the same for each component but is stored with each, since every
        // component has a pair of its own.
        tangents.set(2 * i, weights, times);
        tangents.set(2 * i + 1, weights, Steps(index, count, read));
    }
    return tangents;
}

// Only for values that are doubles. Others keep the tangents that they have.
static void computeTangents(ZDRKeyframeSources& sources)
{
    int64_t count = ZDRKeyframeSourceGetCount(sources.values);
    if (count < 2 || !ZDRKeyframeSourcesAreConsistent(sources))
        return;
    ZDRBaseType type = sources.values->accessor->baseType;
    int64_t components = ZDRBaseTypeGetComponentCount(type);
    // Leaves out floats, integers and colors, because tangentsAt reads the components as doubles:
    // a color has 4 components but only 16 bytes, not 32.
    if (ZDRSizeOfBaseType(type) != components * int64_t(sizeof(double)))
        return;
    // One pair for each component, so a value of three components has three pairs, or 48 bytes,
    // for each key.
    auto in = ZDRKeyframeSourceCreate(kZDRBaseTypeVector2, components, count);
    auto out = ZDRKeyframeSourceCreate(kZDRBaseTypeVector2, components, count);
    for (int64_t i = 0; i < count; i++) {
        Tangents tangents = tangentsAt(sources, i, count, components);
        ZDRKeyframeSourceStore(in, i, tangents.in);
        ZDRKeyframeSourceStore(out, i, tangents.out);
    }
    sources.inTangents = std::move(in);
    sources.outTangents = std::move(out);
}

// Copies the sources under the mutex, works on the copy without it and takes the mutex again to
// put the result in place. Readers are thus not held up by the computation, and several scenes may
// call this at once.
void ZDRKeyframeControllerSetup(ZDRKeyframeController* controller)
{
    ZDRKeyframeSources sources;
    uint32_t revision;
    {
        std::lock_guard lock(controller->mutex);
        if (controller->isSetUp)
            return;
        sources = controller->sources;
        revision = controller->revision;
    }
    // New sources, since another scene may be reading the old ones.
    bool isPaced = sources.calculationMode == kZDRKeyframeCalculationPaced;
    // Has to come before the tangents, which are weighted by the key times.
    if (auto keyTimes = isPaced ? createPacedKeyTimes(sources.values) : nullptr)
        sources.keyTimes = std::move(keyTimes);
    if (sources.computesTangents)
        computeTangents(sources);

    std::lock_guard lock(controller->mutex);
    // Another caller may have finished first, or the sources may have changed meanwhile. The
    // result would then be redundant or out of date, so it is dropped and the flag is not set
    // here.
    if (controller->isSetUp || controller->revision != revision)
        return;
    if (isPaced || sources.computesTangents) {
        ZDRKeyframeControllerOutdate(controller);
        std::swap(controller->sources, sources);
    }
    // Also set when there was nothing to work out, so that the next call returns early.
    controller->isSetUp = true;
}
