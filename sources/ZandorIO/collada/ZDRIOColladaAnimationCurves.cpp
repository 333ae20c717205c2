// How the keys of documents become those of the runtime, and how several of them become one.

#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/collada/ZDRIOColladaAnimationsInternal.h"
#include "ZandorIO/collada/ZDRTransformsArray.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Model/ZDRModelDescription.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

using ZDRIOCollada::getAttribute;
using ZDRIOCollada::getNumbers;
using ZDRIOCollada::Keys;

// Tells whether the numbers of a key have handles at different times, so that one timing function
// cannot serve them all. More than three numbers count as apart without a look, and a single
// number never does.
bool ZDRIO_COLLADA_BendsApart(const Keys& keys)
{
    static constexpr double kSameTime = 1e-4; // as a part of the way
    size_t count = keys.width;
    if (!keys.isBent() || count == 1)
        return false;
    if (count > 3)
        return true;
    for (size_t key = 0; key + 1 < keys.times.size(); key++) {
        // The tolerance grows with the distance of the keys: between 2 s and 4 s it is 0.0002 s.
        double tolerance = kSameTime * (keys.times[key + 1] - keys.times[key]);
        // Handles are pairs of time and value, one pair for each number of a key. With three
        // numbers, key 1 has its out handles from index 6, and the in handles of key 2 begin at
        // 12.
        size_t out = 2 * key * count, in = out + 2 * count;
        // Begins at 2 because the first number is what the others are compared with. Ways of
        // another kind are skipped, as their pairs are not handles in time.
        for (size_t i = 2; keys.kinds[key] == Keys::Bezier && i < 2 * count; i += 2) {
            if (std::abs(keys.out[out + i] - keys.out[out]) > tolerance
                || std::abs(keys.in[in + i] - keys.in[in]) > tolerance)
                return true;
        }
    }
    return false;
}

// Controllers

// Handles at a third and two thirds of the way let its time pass evenly. With all others it passes
// as the handles of the first number say.
static HBRef<ZDRTimingFunction> createTimingFunction(const Keys& keys, size_t key)
{
    // Null stands for time that passes evenly. The last key has no way after it.
    if (keys.kinds[key] != Keys::Bezier || key + 1 == keys.times.size())
        return nullptr;
    double start = keys.times[key], length = keys.times[key + 1] - start;
    size_t number = 2 * key * keys.width, next = number + 2 * keys.width;
    double out = (keys.out[number] - start) / length;
    double in = (keys.in[next] - start) / length;
    bool isEven = std::abs(out - 1.0 / 3) < 1e-4 && std::abs(in - 2.0 / 3) < 1e-4;
    // Two keys at the same time give a length of 0, and the division then yields infinity or NaN,
    // which ends here. Keys at 1 and 4 with handles at 2 and 3 give 1/3 and 2/3 and need no
    // function either.
    if (isEven || !std::isfinite(out) || !std::isfinite(in))
        return nullptr;
    // With heights of 1/3 and 2/3 the height of the curve equals its parameter, so the function
    // turns time into the parameter of the Bezier curve, and the tangents shape the values from
    // there. Clamping keeps time from running backwards.
    return ZDRTimingFunctionCreateWithControlPoints(
        std::clamp(out, 0.0, 1.0), 1.0 / 3, std::clamp(in, 0.0, 1.0), 2.0 / 3);
}

// The runtime's are the speeds at the ends of a way. That into a key belongs to the way before it.
static std::vector<double> makeTangents(const Keys& keys, size_t key, bool isIn)
{
    const auto& given = isIn ? keys.in : keys.out;
    size_t stride = keys.width;
    std::vector<double> tangents(2 * stride);
    // The first key has no way before it; taken as linear, it gets tangents of 0.
    auto kind = isIn ? (key ? keys.kinds[key - 1] : Keys::Linear) : keys.kinds[key];
    double sign = isIn ? -1 : 1;
    for (size_t i = 0; i < stride; i++) {
        size_t number = key * stride + i;
        double time = given[2 * number], value = given[2 * number + 1];
        // The speed at the end of a Bezier curve is three times the distance to the handle, and
        // into a key it points from the handle to the key, hence the sign. With a value of 2, an
        // out handle at 5 gives 9, and an in handle at 1 gives 3.
        if (kind == Keys::Bezier) {
            tangents[2 * i] = 3 * sign * (time - keys.times[key]);
            tangents[2 * i + 1] = 3 * sign * (value - keys.values[number]);
        } else if (kind == Keys::Hermite) {
            // Hermite keys already hold tangents and pass unchanged. Linear and stepped ways keep
            // the zeros.
            tangents[2 * i] = time;
            tangents[2 * i + 1] = value;
        }
    }
    return tangents;
}

namespace {

// Room for any value.
union KeyValue {
    double doubles[16];
    float floats[4];
    int32_t integer;
    uint8_t boolean;
};

} // namespace

// Relies on canHold having accepted type and count: that is what keeps the copies within the 4
// floats or 16 doubles of the union.
static KeyValue makeValue(const double* numbers, size_t count, ZDRBaseType type)
{
    KeyValue value{};
    if (type == kZDRBaseTypeInt)
        value.integer = int32_t(std::clamp<double>(numbers[0], INT32_MIN, INT32_MAX));
    else if (type == kZDRBaseTypeBool)
        value.boolean = numbers[0] != 0;
    else if (type == kZDRBaseTypeFloat || type == kZDRBaseTypeColor4)
        std::copy_n(numbers, count, value.floats);
    else
        std::copy_n(numbers, count, value.doubles);
    return value;
}

static bool canHold(ZDRBaseType type, size_t count)
{
    // These are the types that makeValue can lay out. Another one is refused even if its number of
    // components fits, so extend both together.
    static constexpr ZDRBaseType kTypes[] = {kZDRBaseTypeFloat, kZDRBaseTypeInt, kZDRBaseTypeBool,
        kZDRBaseTypeDouble, kZDRBaseTypeHGFloat, kZDRBaseTypeVector2, kZDRBaseTypeVector3,
        kZDRBaseTypeVector4, kZDRBaseTypeMatrix4x4, kZDRBaseTypeColor4};
    return std::ranges::find(kTypes, type) != std::end(kTypes)
        && size_t(ZDRBaseTypeGetComponentCount(type)) == count;
}

// Lights have colours of three numbers.
static Keys makeOpaque(const Keys& keys)
{
    Keys opaque = keys;
    // Comes before the width changes, because handles are indexed by the width and those for three
    // numbers would be misread with four.
    opaque.straighten();
    opaque.values.clear();
    opaque.width = 4;
    // Reads from the original, since the copy's values are already cleared: 0.2, 0.4, 0.6 becomes
    // 0.2, 0.4, 0.6, 1.
    for (size_t i = 0; i < keys.values.size(); i += 3)
        opaque.values.insert(
            opaque.values.end(), {keys.values[i], keys.values[i + 1], keys.values[i + 2], 1});
    return opaque;
}

HBRef<ZDRKeyframeController> ZDRIO_COLLADA_CreateController(const Keys& keys, ZDRBaseType type)
{
    if (type == kZDRBaseTypeNone) {
        ZDRIOLogWarn("trying to animate kZDRBaseTypeNone\n");
        return nullptr;
    }
    size_t count = keys.times.size(), stride = keys.width;
    // Calls itself once at most, for the widened keys have four numbers.
    if (type == kZDRBaseTypeColor4 && stride == 3)
        return ZDRIO_COLLADA_CreateController(makeOpaque(keys), type);
    if (!canHold(type, stride)) {
        ZDRIOLogWarn("inconsistent keyframe length\n");
        return nullptr;
    }
    bool isBent = keys.isBent();
    // Made before the controller, which has to be told at creation whether it will hold any
    // functions. Keys without handles leave them all null.
    std::vector<HBRef<ZDRTimingFunction>> functions(count);
    for (size_t i = 0; isBent && i < count; i++)
        functions[i] = createTimingFunction(keys, i);
    bool hasFunctions =
        std::ranges::any_of(functions, [](const auto& function) { return function != nullptr; });
    bool hasModes =
        std::ranges::any_of(keys.kinds, [](Keys::Kind kind) { return kind != Keys::Linear; });

    auto controller = ZDRKeyframeControllerCreateWithCapacity(
        int64_t(count), type, hasModes, hasFunctions, false, isBent);
    for (size_t i = 0; i < count; i++) {
        auto kind = keys.kinds[i];
        // Bezier and Hermite both become cubic; they differ only in how makeTangents gets their
        // tangents.
        auto mode = kind == Keys::Step ? kZDRKeyframeInterpolationDiscrete
            : kind == Keys::Linear     ? kZDRKeyframeInterpolationLinear
                                       : kZDRKeyframeInterpolationCubic;
        auto value = makeValue(&keys.values[i * stride], stride, type);
        std::vector<double> in, out;
        if (isBent) {
            in = makeTangents(keys, i, true);
            out = makeTangents(keys, i, false);
        }
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, int64_t(i), &value, mode, functions[i],
            isBent ? in.data() : nullptr, isBent ? out.data() : nullptr, keys.times[i], 0, 0, 0);
    }
    return controller;
}

// By parts

char ZDRIO_COLLADA_GetRotationAxis(daeElement* rotation)
{
    // Expects an axis and an angle. The comparison is with the exact unit axes, so an axis of
    // another length, such as (0, 0, 2), answers 0 just like a slanted one.
    auto v = getNumbers(rotation);
    if (v.size() != 4)
        return 0;
    ZDRVector3 axis{v[0], v[1], v[2]};
    return axis == ZDRVector3{1, 0, 0} ? 'x'
        : axis == ZDRVector3{0, 1, 0}  ? 'y'
        : axis == ZDRVector3{0, 0, 1}  ? 'z'
                                       : 0;
}

static bool areClose(double a, double b)
{
    // Absolute near 0 and relative for large numbers: 0.000001 is allowed at 0, about 0.001 at
    // 1000.
    return std::abs(a - b) <= 1e-6 * (1 + std::abs(b));
}

namespace {

// The scale and the turns about x, y and z that the elements of a node have at rest.
struct RestingParts {
    double scale[3] = {1, 1, 1}, angles[3] = {};

    explicit RestingParts(daeElement* node)
    {
        // Scales multiply and turns about the same axis add up: 30 and 15 degrees about y give 45,
        // kept in radians. Turns about other axes and matrices are passed over, so where they
        // matter the comparison with the real matrix fails.
        for (auto child : ZDRIOCollada::getChildren(node)) {
            std::string_view name = child->getElementName();
            if (name != "scale" && name != "rotate")
                continue;
            auto v = getNumbers(child);
            if (name == "scale" && v.size() == 3) {
                for (int i = 0; i < 3; i++)
                    scale[i] *= v[size_t(i)];
            } else if (char axis = name == "rotate" ? ZDRIO_COLLADA_GetRotationAxis(child) : 0) {
                // A nonzero axis implies four numbers, so v[3] exists.
                angles[axis - 'x'] += v[3] * std::numbers::pi / 180;
            }
        }
    }
};

} // namespace

// A matrix gives back the parts that nothing drives, and sometimes with other numbers: a heading of
// 120 degrees as (180, 60, 180), a mirrored scale with other signs, and no rotation beside a scale
// of 0.
bool ZDRIO_COLLADA_CanMoveByParts(
    daeElement* node, ZDRTransforms* resting, const ZDRIOColladaMovements& movements)
{
    bool changesShape = false, drivesAngle[3] = {};
    for (const auto& [target, component, keys, group] : movements) {
        std::string_view name = target->transformation->getElementName();
        if (name == "rotate") {
            char axis = ZDRIO_COLLADA_GetRotationAxis(target->transformation);
            // Component 3 is the angle; a movement of the axis or of the whole rotation cannot go
            // by parts. Neither can a slanted axis with curved keys.
            if (component != 3 || (!axis && keys.isBent()))
                return false;
            if (axis)
                drivesAngle[axis - 'x'] = true;
        }
        changesShape |= name == "rotate" || name == "scale";
    }
    // Without a driven scale or rotation, the parts taken from the matrix need no comparison.
    if (!changesShape)
        return true;
    RestingParts parts(node);
    auto [x, y, z] = ZDRTransformsGetScale(resting);
    const double scale[] = {x, y, z};
    auto euler = ZDRTransformsGetEulerRotation(resting);
    const double angles[] = {euler.x, euler.y, euler.z};
    // Angles are compared only when one of them is driven, and then only the others, which must
    // keep their resting values. With a heading of 120 degrees driven about y, the matrix gives
    // 180 about x where the elements have 0, and the answer is false.
    bool turns = drivesAngle[0] || drivesAngle[1] || drivesAngle[2];
    for (int i = 0; i < 3; i++) {
        if (parts.scale[i] == 0 || !areClose(scale[i], parts.scale[i])
            || (turns && !drivesAngle[i] && !areClose(angles[i], parts.angles[i])))
            return false;
    }
    return true;
}

// Sampling

namespace {

// A movement on its way into the element that it drives.
struct Player {
    HBRef<ZDRKeyframes> keys;
    ZDRModelInfo place;
    int64_t lastKey = 0;

    void play(double time)
    {
        double value[16];
        // The key found last is where the next search starts, so a player carries state from one
        // time to the next.
        lastKey = ZDRKeyframesFindKey(keys, time, lastKey);
        // When nothing can be evaluated, the element keeps the value it had. The buffer has room
        // for a matrix, the largest type that canHold accepts.
        if (ZDRKeyframesEvaluate(keys, false, false, value, time, lastKey))
            ZDRSetValue(place.owner, place.address, value, ZDRSizeOfBaseType(place.baseType));
    }
};

} // namespace

// Rotations keep their own axes here.
static HBRef<HBString> makePathInElement(const ZDRIOColladaMovement& movement)
{
    std::string_view name = movement.target->transformation->getElementName();
    std::string path = name == "translate" ? "translation"
        : name == "rotate"                 ? "rotation.axisAngle"
        : name == "scale"                  ? "scale"
                                           : "matrix";
    // A negative component means the whole element. In a matrix, 6 becomes ".m23"; elsewhere it
    // must lie between 0 and 3, so the angle of a rotation, 3, becomes ".w".
    int component = movement.component;
    if (component >= 0 && name == "matrix")
        path += ".m" + std::to_string(component / 4 + 1) + std::to_string(component % 4 + 1);
    else if (component >= 0)
        path += std::string(".") + "xyzw"[component];
    return HBStringCreate(path);
}

static std::vector<Player> makePlayers(
    const ZDRTransformsArray* array, const ZDRIOColladaMovements& movements)
{
    std::vector<Player> players;
    for (const auto& movement : movements) {
        auto element = movement.target->transformation;
        // Elements are matched by their sid. One without a match costs only its own movement; the
        // others still play.
        auto sid = ZDRIOCollada::copyText(getAttribute(element, "sid"));
        auto transforms = sid ? ZDRTransformsArrayGetTransformsWithIdentifier(array, sid) : nullptr;
        if (!transforms) {
            ZDRIOLogErr(
                "unable to sample transform animation - no transform found with sid %@", sid);
            continue;
        }
        auto v = getNumbers(element);
        // Sets the axis and the resting angle in radians first, so that a movement of the angle
        // alone turns about the element's own axis.
        if (std::string_view(element->getElementName()) == "rotate" && v.size() == 4)
            ZDRTransformsSetAxisAngleRotation(
                transforms, {v[0], v[1], v[2], v[3] * std::numbers::pi / 180});
        auto place =
            ZDRHBTypeGetModelInfoAtPath(transforms, makePathInElement(movement).get(), true);
        // A path that leads nowhere or keys of the wrong width give no player, so the result can
        // be shorter than the movements, or empty.
        auto controller =
            place.address ? ZDRIO_COLLADA_CreateController(movement.keys, place.baseType) : nullptr;
        if (controller)
            players.push_back({ZDRKeyframeControllerCopyKeyframes(controller), place});
    }
    return players;
}

namespace {

struct Sample {
    double time;
    ZDRMatrix4x4 matrix;
};

// The matrices of a node while its elements move.
struct Sampler {
    // The players write into the elements of this array, so both belong together, and the array
    // shows the time sampled last.
    HBRef<ZDRTransformsArray> array;
    std::vector<Player> players;
    size_t room; // for so many samples between the regular ones
    std::vector<Sample> samples{};

    Sample sampleAt(double time);
    void add(const Sample& sample, int maximumHalvings);
    HBRef<ZDRKeyframeController> createController() const;
};

Sample Sampler::sampleAt(double time)
{
    // Each player must have written its value before the array is evaluated, or the matrix would
    // mix two times.
    for (auto& player : players)
        player.play(time);
    return {time, ZDRTransformsArrayEval(array)};
}

// The axes and the place are compared for themselves: the unit of the document must not matter.
static bool areFarApart(const ZDRMatrix4x4& a, const ZDRMatrix4x4& b)
{
    // Relative to the length of b: a place 200 units away may differ by 1. The small constant
    // keeps rounding from counting when the length is 0.
    static constexpr double kTolerance = 0.005, kRounding = 1e-9;
    auto differ = [&](int first, int last) {
        double distance = 0, length = 0;
        for (int i = first; i < last; i++) {
            distance += (a.m[i] - b.m[i]) * (a.m[i] - b.m[i]);
            length += b.m[i] * b.m[i];
        }
        return std::sqrt(distance) > kTolerance * std::sqrt(length) + kRounding;
    };
    // The first twelve numbers hold the axes, 12 to 14 the place. Taken together, a distant place
    // would hide an error in the axes.
    return differ(0, 12) || differ(12, 15);
}

// The runtime takes the short way between two samples. Where that is another one than the node's,
// as in a fast turn about a distant place, some more are taken.
void Sampler::add(const Sample& sample, int maximumHalvings)
{
    // The first sample has nothing before it to compare with. Once the halvings or the room are
    // used up, the sample is appended as it is.
    if (!samples.empty() && maximumHalvings && room) {
        // Copied, because the calls below append to the vector and could move its contents.
        Sample last = samples.back(), middle = sampleAt((last.time + sample.time) / 2);
        ZDRMatrix4x4 shown;
        ZDRMatrix4x4Interpolate(last.matrix, sample.matrix, &shown, 0.5);
        if (areFarApart(shown, middle.matrix)) {
            // The middle goes in first, which keeps the times ascending and makes it the start of
            // the second half. Four halvings add at most 15 samples between two regular ones,
            // 1/480 s apart.
            room--;
            add(middle, maximumHalvings - 1);
            return add(sample, maximumHalvings - 1);
        }
    }
    samples.push_back(sample);
}

HBRef<ZDRKeyframeController> Sampler::createController() const
{
    auto controller = ZDRKeyframeControllerCreateWithCapacity(
        int64_t(samples.size()), kZDRBaseTypeMatrix4x4, false, false, false, false);
    for (size_t i = 0; i < samples.size(); i++)
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, int64_t(i), &samples[i].matrix,
            kZDRKeyframeInterpolationLinear, nullptr, nullptr, nullptr, samples[i].time, 0, 0, 0);
    return controller;
}

} // namespace

HBRef<ZDRKeyframeController> ZDRIO_COLLADA_CreateSampledController(
    domNode* node, const ZDRIOColladaMovements& movements, ZDRIOColladaImport& import)
{
    static constexpr double kRate = 30, kMaximumSamples = 1'000'000;
    static constexpr size_t kMaximumSamplesOfAll = 2'000'000;
    static constexpr int kMaximumHalvings = 4;
    double duration = 0;
    // Needs at least one key in each movement. Sampling starts at 0, whatever the time of the
    // first key.
    for (const auto& movement : movements)
        duration = std::max(duration, movement.keys.times.back());
    // Tested as a double, before the conversion to size_t could overflow. The limit is reached at
    // about 33,333 seconds.
    if (duration * kRate >= kMaximumSamples) {
        ZDRIOLogWarn("The animation of the node %s takes too long, leaving it out",
            getAttribute(node, "id"));
        return nullptr;
    }
    // The distance is stretched to fit the duration: 1.01 s gives 30 steps and 31 samples, about
    // 0.0337 s apart.
    auto count = size_t(std::rint(duration * kRate)) + 1;
    // The limit is shared by all nodes of the document. The set of warnings makes sure that this
    // is said only once.
    if (import.sampleCount + count > kMaximumSamplesOfAll) {
        if (import.warnings.insert("samples").second)
            ZDRIOLogWarn("The animations of the document take too long, leaving out some nodes");
        return nullptr;
    }
    auto array = ZDRIO_COLLADA_CreateTransformsArray(node, import);
    auto players = makePlayers(array, movements);
    if (players.empty())
        return nullptr;
    // The regular samples are subtracted beforehand, so halvings can use only what is left. The
    // check above keeps this from going below 0.
    Sampler sampler{array, std::move(players), kMaximumSamplesOfAll - import.sampleCount - count};
    sampler.samples.reserve(count);
    for (size_t i = 0; i < count; i++) { // the last one exactly at the end, where a step may be
        // A single sample would divide 0 by 0. Otherwise the last part is exactly 1.
        double part = count > 1 ? double(i) / double(count - 1) : 0;
        sampler.add(sampler.sampleAt(part * duration), kMaximumHalvings);
    }
    import.sampleCount += sampler.samples.size();
    // The total has by now grown by the samples really taken, including those from halvings, which
    // leaves less for the nodes that follow.
    return sampler.createController();
}
