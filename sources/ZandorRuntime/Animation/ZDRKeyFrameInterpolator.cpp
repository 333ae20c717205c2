/*
 * Computes the value between two keyframes for each base type that can be animated.
 * ZDRKeyFrameInterpolatorForType picks a function once by type and semantic, and all of these
 * share one signature, so the caller needs no knowledge of the type. Plain numbers go through one
 * template that works in doubles and converts at the end. Quaternions and matrices are
 * interpolated as a whole, and axis-angle rotations first have their axes brought into line. None
 * of the functions keeps any state.
 */
#include "ZandorRuntime/Animation/ZDRKeyFrameInterpolator.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRQuaternion.h"
#include "ZandorRuntime/Math/ZDRVector3.h"

#include <algorithm>
#include <cmath>
#include <numbers>

using Mode = ZDRKeyframeInterpolationMode;

// Numbers, one or several side by side

static int32_t truncate(double value)
{
    // Converting a double outside the range of int32_t is undefined, and so is NaN, hence the
    // clamp first. The fraction is cut towards 0: 2.9 gives 2 and -2.9 gives -2.
    return std::isnan(value) ? 0 : int32_t(std::clamp<double>(value, INT32_MIN, INT32_MAX));
}

template <class T> static T narrow(double value)
{
    if constexpr (std::is_integral_v<T>)
        return T(truncate(value));
    else
        return T(value);
}

// Bytes wrap around.
template <class T> static T add(double value, T present)
{
    // A byte sum of 200 and 100 is 300 and ends as 44. Wider integers are summed as doubles and
    // stop at the limits of int32_t instead. There the fraction is cut after the sum, for bytes
    // before it.
    if constexpr (sizeof(T) == 1)
        return T(narrow<T>(value) + present);
    else
        return narrow<T>(value + present);
}

namespace {

// The weights of a cubic between two values and their tangents.
struct Hermite {
    // At t = 0 only from counts, at t = 1 only to, so the curve meets both keys exactly. Half way
    // the weights are 0.5, 0.125, 0.5 and -0.125.
    double from, outTangent, to, inTangent;

    explicit Hermite(double t)
        : from((2 * t - 3) * t * t + 1)
        , outTangent(((t - 2) * t + 1) * t)
        , to((3 - 2 * t) * t * t)
        , inTangent((t - 1) * t * t)
    {
    }
};

} // namespace

template <class T, int count, bool hasCubic>
static bool interpolateNumbers(const void* fromBytes, const void* toBytes, Mode mode,
    const double* outTangent, const double* inTangent, bool additive, void* destination, double t)
{
    if (!fromBytes)
        return false;
    auto from = static_cast<const T*>(fromBytes), to = static_cast<const T*>(toBytes);
    // Complete before anything is written, so the destination may be the memory of one of the
    // keys.
    double result[count];
    if (!to || mode == kZDRKeyframeInterpolationDiscrete) {
        std::copy_n(from, count, result);
    } else if (hasCubic && mode != kZDRKeyframeInterpolationLinear && outTangent && inTangent) {
        Hermite weights(t);
        for (int i = 0; i < count; i++) {
            // Component i has its (time, value) pair at 2 * i, and only the value is used here.
            result[i] = weights.from * from[i] + weights.outTangent * outTangent[2 * i + 1]
                + weights.to * to[i] + weights.inTangent * inTangent[2 * i + 1];
        }
    } else {
        // The difference is taken in doubles, as that of two far apart int32_t values would
        // overflow. From 200 to 100 at t = 0.25 gives 175.
        for (int i = 0; i < count; i++)
            result[i] = from[i] + (double(to[i]) - from[i]) * t;
    }
    auto values = static_cast<T*>(destination);
    for (int i = 0; i < count; i++)
        values[i] = additive ? add(result[i], values[i]) : narrow<T>(result[i]);
    return true;
}

static constexpr auto ZDRKeyFrameFloatInterpolator = interpolateNumbers<float, 1, true>;
static constexpr auto ZDRKeyFrameIntInterpolator = interpolateNumbers<int32_t, 1, true>;
static constexpr auto ZDRKeyFrameCharInterpolator = interpolateNumbers<uint8_t, 1, true>;
static constexpr auto ZDRKeyFrameDoubleInterpolator = interpolateNumbers<double, 1, true>;
static constexpr auto ZDRKeyFrameVector2Interpolator = interpolateNumbers<double, 2, true>;
static constexpr auto ZDRKeyFrameVector3Interpolator = interpolateNumbers<double, 3, true>;
// Without the cubic, tangents are ignored and cubic modes run linear.
static constexpr auto ZDRKeyFrameVector4Interpolator = interpolateNumbers<double, 4, false>;
static constexpr auto ZDRKeyFrameColor4Interpolator = interpolateNumbers<float, 4, false>;

// Switches when the way is over. The rest does not matter to it.
static bool ZDRKeyFrameBoolInterpolator(const void* from, const void* to, Mode, const double*,
    const double*, bool, void* destination, double t)
{
    // With no second value the first one holds, even at t = 1.
    const void* value = to && t >= 1 ? to : from;
    if (value)
        *static_cast<uint8_t*>(destination) = *static_cast<const uint8_t*>(value);
    return value != nullptr;
}

// Transforms

template <class T>
static bool interpolateWhole(const void* fromBytes, const void* toBytes, Mode mode, bool additive,
    void* destination, double t, void (*interpolate)(const T&, const T&, T*, double),
    void (*combine)(const T&, const T&, T*))
{
    if (!fromBytes)
        return false;
    T result = *static_cast<const T*>(fromBytes);
    // The output is also the first input here, and below it is the second one, so functions passed
    // in must cope with that.
    if (toBytes && mode != kZDRKeyframeInterpolationDiscrete)
        interpolate(result, *static_cast<const T*>(toBytes), &result, t);
    auto value = static_cast<T*>(destination);
    // The order matters for matrices, whose product depends on it: the interpolated one is the
    // first factor, the present value the second.
    if (additive)
        combine(result, *value, value);
    else
        *value = result;
    return true;
}

static bool ZDRKeyFrameQuaternionInterpolator(const void* from, const void* to, Mode mode,
    const double*, const double*, bool additive, void* destination, double t)
{
    return interpolateWhole<ZDRQuaternion>(
        from, to, mode, additive, destination, t, ZDRQuaternionSlerp, ZDRQuaternionAdd);
}

static bool ZDRKeyFrameMatrix4x4Interpolator(const void* from, const void* to, Mode mode,
    const double*, const double*, bool additive, void* destination, double t)
{
    return interpolateWhole<ZDRMatrix4x4>(
        from, to, mode, additive, destination, t, ZDRMatrix4x4Interpolate, ZDRMatrix4x4Mult);
}

static ZDRVector3 axisOf(const ZDRVector4& rotation)
{
    return {rotation.x, rotation.y, rotation.z};
}

// A rotation without an axis is one by no angle about the other's.
static void takeMissingAxis(ZDRVector4* rotation, const ZDRVector4& other)
{
    // The stored angle is dropped: (0, 0, 0, 1.5) next to (0, 1, 0, 2) becomes (0, 1, 0, 0).
    if (ZDRVector3IsZero(axisOf(*rotation)))
        *rotation = {other.x, other.y, other.z, 0};
}

// Half way from one such axis to the other there is hardly any, and the rotation would jump.
static bool haveOppositeAxes(const ZDRVector4& a, const ZDRVector4& b)
{
    // A cosine below -0.8 means axes more than about 143 degrees apart.
    return ZDRVector3NormalizedDot(axisOf(a), axisOf(b)) < -0.8;
}

// The same one about the opposite axis, in the turn that is nearest to the end. From one quarter to
// the opposite one the way leads through 0. Whoever asks for many turns sees them, and from next to
// nothing, which is rounding, the way is as long as the end says.
static ZDRVector4 withOppositeAxis(const ZDRVector4& rotation, double end)
{
    constexpr double kTurn = 2 * std::numbers::pi, kRounding = 0.001, kNearlyOne = 0.999;
    // An end further away than this doesn't pull the start along. A start of one turn or less may
    // move by a turn at most, one of next to nothing stays near 0.
    double size = std::abs(rotation.w), reach = size < kRounding ? 0 : std::max(size, kTurn);
    double nearEnd = std::clamp(end, -reach, reach);
    // The factor keeps an exact half from rounding up. With a quarter turn at both ends the sum is
    // half a turn, 0.4995 rounds to 0, and the start becomes minus a quarter. With three quarters
    // to one quarter 0.999 rounds to 1, and the start becomes one quarter, which is the end
    // already.
    double turns = std::round(kNearlyOne * (rotation.w + nearEnd) / kTurn);
    return {-rotation.x, -rotation.y, -rotation.z, turns * kTurn - rotation.w};
}

static bool ZDRKeyFrameAxisAngleInterpolator(const void* fromBytes, const void* toBytes, Mode mode,
    const double*, const double*, bool additive, void* destination, double t)
{
    if (!fromBytes)
        return false;
    auto from = *static_cast<const ZDRVector4*>(fromBytes);
    // Still the key as stored, before an axis is borrowed. It is the result when there is no
    // second key or a discrete one is not additive.
    ZDRVector4 result = from;
    if (auto end = static_cast<const ZDRVector4*>(toBytes)) {
        ZDRVector4 to = *end;
        takeMissingAxis(&from, to);
        if (mode == kZDRKeyframeInterpolationDiscrete) {
            if (additive)
                result = from;
        } else {
            takeMissingAxis(&to, from);
            // Additive results keep the axis as given, since the four numbers are added to those
            // in the destination.
            if (!additive && haveOppositeAxes(from, to))
                from = withOppositeAxis(from, to.w);
            // Equal axes are copied, not interpolated, so they pick up no rounding and just the
            // angle moves.
            if (!additive && axisOf(from) == axisOf(to))
                result = {from.x, from.y, from.z, from.w + (to.w - from.w) * t};
            else
                ZDRVector4Lerp(from, to, &result, t);
        }
    }
    auto value = static_cast<ZDRVector4*>(destination);
    if (additive)
        ZDRVector4Add(result, *value, value);
    else
        *value = result;
    return true;
}

ZDRKeyFrameInterpolator ZDRKeyFrameInterpolatorForType(ZDRBaseType type, ZDRTypeSemantic semantic)
{
    switch (type) {
    case kZDRBaseTypeFloat:
        return ZDRKeyFrameFloatInterpolator;
    case kZDRBaseTypeInt:
        return ZDRKeyFrameIntInterpolator;
    case kZDRBaseTypeBool:
        return ZDRKeyFrameBoolInterpolator;
    case kZDRBaseTypeChar:
    case kZDRBaseTypeUChar:
        return ZDRKeyFrameCharInterpolator;
    case kZDRBaseTypeDouble:
    case kZDRBaseTypeHGFloat:
        return ZDRKeyFrameDoubleInterpolator;
    case kZDRBaseTypeVector2:
    case kZDRBaseTypeIVector2:
        return ZDRKeyFrameVector2Interpolator;
    case kZDRBaseTypeVector3:
    case kZDRBaseTypeIVector3:
        return ZDRKeyFrameVector3Interpolator;
    case kZDRBaseTypeVector4:
    case kZDRBaseTypeIVector4:
        // The semantic matters for these types alone. Any other one means four independent
        // numbers.
        return semantic == kZDRTypeSemanticQuaternion ? ZDRKeyFrameQuaternionInterpolator
            : semantic == kZDRTypeSemanticAxisAngle   ? ZDRKeyFrameAxisAngleInterpolator
                                                      : ZDRKeyFrameVector4Interpolator;
    case kZDRBaseTypeMatrix4x4:
        return ZDRKeyFrameMatrix4x4Interpolator;
    case kZDRBaseTypeColor4:
        return ZDRKeyFrameColor4Interpolator;
    default:
        ZDRLogErr("no interpolator for type : %d", type);
        return nullptr;
    }
}
