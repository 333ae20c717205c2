/*
 * Checks how a keyframe controller turns keys into values, how it is archived and read back, and
 * how a keyframed animation plays it. Most tests build a controller of doubles with
 * createController, which stores the keys and then sets the controller up, and read it with
 * valueAt. The archive tests go through a property list, which some of them damage or write by
 * hand in older layouts. The last tests hand controllers to an animation, which evaluates them by
 * a fraction of its duration and accepts targets of the same base type.
 */
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"

#include "Host/Base/HBData.h"
#include "Host/Base/HBFormat.h"
#include "LogLines.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Math/ZDRVector3.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <thread>

namespace {

struct Key {
    double time, value;
};

struct KeyframeCase {
    const char* name;
    std::vector<Key> keys;
    ZDRKeyframeInterpolationMode mode;
    // Room for tangents. Cubic keys without it are blended in a straight line.
    bool hasTangents;
    double time, value;
};

class Keyframes : public testing::TestWithParam<KeyframeCase> { };

} // namespace

static HBRef<ZDRKeyframeController> createController(
    const std::vector<Key>& keys, ZDRKeyframeInterpolationMode mode, bool hasTangents = false)
{
    auto controller = ZDRKeyframeControllerCreateWithCapacity(
        int64_t(keys.size()), kZDRBaseTypeDouble, false, false, hasTangents, hasTangents);
    ZDRKeyframeControllerSetDefaultInterpolationMode(controller, mode);
    for (size_t i = 0; i < keys.size(); i++) {
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, int64_t(i), &keys[i].value, mode,
            nullptr, nullptr, nullptr, keys[i].time, 0, 0, 0);
    }
    // Has to come after the loop: with no tangents passed in, a key's tangents depend on the keys
    // beside it.
    ZDRKeyframeControllerSetup(controller);
    return controller;
}

// NaN when nothing is written.
static double valueAt(ZDRKeyframeController* controller, double time, bool reverse = false)
{
    // NaN equals no number, so a test that expects a value fails if none is written.
    double value = NAN;
    ZDRKeyframeControllerEvaluateAtTime(controller, reverse, false, &value, time);
    return value;
}

static constexpr auto kLinear = kZDRKeyframeInterpolationLinear;
static constexpr auto kDiscrete = kZDRKeyframeInterpolationDiscrete;
static constexpr auto kCubic = kZDRKeyframeInterpolationCubic;

static const std::vector<Key> kHill{{0, 0}, {1, 10}, {2, 0}};
// Two keys share the time 1, which makes the value jump from 10 to 20 there.
static const std::vector<Key> kJump{{0, 0}, {1, 10}, {1, 20}, {2, 30}};

TEST_P(Keyframes, GiveTheValueOfATime)
{
    const KeyframeCase& test = GetParam();
    auto controller = createController(test.keys, test.mode, test.hasTangents);
    EXPECT_DOUBLE_EQ(valueAt(controller, test.time), test.value);
}

// Cubic adds an eighth of the tangents' difference to the middle: the first tangent is 10, the one
// at the top is 0, so 5 + 10 / 8 = 6.25. Linear keys run on before the first key, to -5 at -0.5,
// while the cubic ones hold the last value at 7. At a jump the later of the two keys counts. A
// single key gives its value at a time other than its own, too.
INSTANTIATE_TEST_SUITE_P(ZDRKeyframeController, Keyframes,
    testing::Values(KeyframeCase{"Linear", kHill, kLinear, false, 0.5, 5},
        KeyframeCase{"Cubic", kHill, kCubic, true, 0.5, 6.25},
        KeyframeCase{"CubicWithoutTangents", kHill, kCubic, false, 0.5, 5},
        KeyframeCase{"Discrete", kHill, kDiscrete, false, 0.5, 0},
        KeyframeCase{"AtAKey", kHill, kLinear, false, 1, 10},
        KeyframeCase{"BeforeTheFirst", kHill, kLinear, false, -0.5, -5},
        KeyframeCase{"AfterTheLast", kHill, kCubic, true, 7, 0},
        KeyframeCase{"AtAJump", kJump, kLinear, false, 1, 20},
        KeyframeCase{"AfterAJump", kJump, kLinear, false, 1.5, 25},
        KeyframeCase{"OneKey", {{3, 7}}, kCubic, true, 1, 7}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRKeyframeController, BendsTheWayByTensionContinuityAndBias)
{
    // The intervals are 1 and 2 long, so that the correction for uneven times shows. At the middle
    // key the tangents would be -3.75 on the way in and -1.25 on the way out; the factors 2 * 1 /
    // 3 and 2 * 2 / 3 make them -2.5 and -5 / 3.
    static constexpr Key kKeys[] = {{0, 0}, {1, 10}, {3, 0}};
    auto controller =
        ZDRKeyframeControllerCreateWithCapacity(3, kZDRBaseTypeDouble, false, false, true, true);
    ZDRKeyframeControllerSetDefaultInterpolationMode(controller, kCubic);
    for (int i = 0; i < 3; i++) {
        // Tension 0.5, continuity 0.25 and bias -0.5 all differ in size or sign, so mixing them up
        // changes the tangents. An end key uses its one neighbouring difference for both sides: 10
        // * (0.15625 + 0.28125) = 4.375.
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, i, &kKeys[i].value, kCubic, nullptr,
            nullptr, nullptr, kKeys[i].time, 0.5f, 0.25f, -0.5f);
    }
    ZDRKeyframeControllerSetup(controller);
    // Half of 10, and an eighth of the difference of the tangents: 4.375 and -2.5 in the first
    // interval, -5/3 and -5.625 in the second one.
    EXPECT_DOUBLE_EQ(valueAt(controller, 0.5), 5 + (4.375 + 2.5) / 8);
    EXPECT_DOUBLE_EQ(valueAt(controller, 2), 5 + (-5 / 3.0 + 5.625) / 8);
}

TEST(ZDRKeyframeController, FindsTheIntervalAmongManyKeys)
{
    // Squares give each interval its own slope, so running on from a wrong interval misses the
    // expected value. Between 3 and 4 the middle of 9 and 16 is 12.5, which is 3 * 3 + 3 + 0.5.
    std::vector<Key> keys;
    for (int i = 0; i < 100; i++)
        keys.push_back({double(i), double(i * i)});
    auto controller = createController(keys, kLinear);
    for (int i = 0; i < 99; i++)
        EXPECT_DOUBLE_EQ(valueAt(controller, i + 0.5), i * i + i + 0.5);
}

TEST(ZDRKeyframeController, ShowsEachKeyAtItsTimeAndTheNextOneOnTheWayBack)
{
    // On the way back the key passed last is the one with the later time: 2.5 shows 30, where
    // playing forwards would show 20. Outside the keys the nearest one holds.
    auto controller = createController({{1, 10}, {2, 20}, {3, 30}}, kDiscrete);
    for (auto [time, value] :
        {std::pair{4.0, 30}, {3, 30}, {2.5, 30}, {2, 20}, {1.5, 20}, {1, 10}, {0.5, 10}})
        EXPECT_EQ(valueAt(controller, time, true), value) << time;
}

TEST(ZDRKeyframeController, HasAModeAndACurveForEachInterval)
{
    auto controller =
        ZDRKeyframeControllerCreateWithCapacity(3, kZDRBaseTypeDouble, true, true, false, false);
    auto easeIn = ZDRTimingFunctionCreateWithName(kZDRTimingFunctionEaseIn);
    for (int i = 0; i < 3; i++) {
        // An interval takes its mode from the key at its start. The first one is discrete and
        // stays at 0 until the second key; the next one is linear.
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, i, &kHill[i].value,
            i ? kLinear : kDiscrete, easeIn, nullptr, nullptr, kHill[i].time, 0, 0, 0);
    }
    EXPECT_EQ(valueAt(controller, 0.5), 0);
    // The curve bends the fraction inside the interval before the blend: from 10 down to 0 by the
    // solved part of 0.5.
    EXPECT_DOUBLE_EQ(valueAt(controller, 1.5), 10 - 10 * ZDRTimingFunctionSolve(easeIn, 0.5));
    // The capacity is fixed at 3, so index 3 is refused and not appended.
    EXPECT_FALSE(ZDRKeyframeControllerSetKeyframeAtIndex(
        controller, 3, &kHill[0].value, kLinear, nullptr, nullptr, nullptr, 3, 0, 0, 0));
}

TEST(ZDRKeyframeController, GivesPacedValuesAnEvenSpeed)
{
    // The times are all 0, as paced mode works out its own from the distances between the values.
    // Steps of 1 and 2 out of 3 put the keys at 0, 1/3 and 1.
    auto controller = createController({{0, 0}, {0, 1}, {0, 3}}, kLinear);
    ZDRKeyframeControllerSetCalculationMode(controller, kZDRKeyframeCalculationPaced);
    // createController ran its setup before the mode was changed, so the paced times need another
    // one.
    ZDRKeyframeControllerSetup(controller);
    EXPECT_DOUBLE_EQ(valueAt(controller, 1 / 3.0), 1);
    EXPECT_DOUBLE_EQ(valueAt(controller, 2 / 3.0), 2);

    // Equal values have a total distance of 0, which can't be divided by. The keys are spread
    // evenly instead, the middle one at 0.5.
    auto still = createController({{0, 4}, {0, 4}, {0, 4}}, kLinear);
    ZDRKeyframeControllerSetupKeyTimesForPacedMode(still);
    EXPECT_EQ(ZDRKeyframeControllerGetKeyTimeAtIndex(still, 1), 0.5);
}

TEST(ZDRKeyframeController, ShowsWhatASetterHasChanged)
{
    auto controller = createController(kHill, kLinear);
    ZDRKeyframeControllerCopyKeyframes(controller); // frames go on with them
    uint64_t revision = ZDRAnimationGetRevision();
    auto other = createController({{0, 1}, {1, 2}, {2, 3}}, kLinear);
    // No setup follows the setters here, yet the next evaluation has to go by them: halfway from 1
    // to 2 is 1.5, and the discrete mode then shows the 1.
    ZDRKeyframeControllerSetValues(controller, ZDRKeyframeControllerGetValues(other));
    // The revision tells that some animation data has changed, so a setter that leaves it alone
    // would go unnoticed by whoever compares it.
    EXPECT_NE(ZDRAnimationGetRevision(), revision);
    EXPECT_EQ(valueAt(controller, 0.5), 1.5);
    ZDRKeyframeControllerSetDefaultInterpolationMode(controller, kDiscrete);
    EXPECT_EQ(valueAt(controller, 0.5), 1);
}

TEST(ZDRKeyframeController, HasNothingToShowWithoutKeys)
{
    // Room for modes, curves and tangents is asked for, but for no keys, so setup must cope with
    // empty arrays.
    auto empty =
        ZDRKeyframeControllerCreateWithCapacity(0, kZDRBaseTypeDouble, true, true, true, true);
    ZDRKeyframeControllerSetup(empty);
    EXPECT_TRUE(std::isnan(valueAt(empty, 0)));
    EXPECT_EQ(ZDRKeyframeControllerGetDuration(empty), 0);
    // A plain controller has not even been given times or values, and evaluating it still has to
    // write nothing.
    EXPECT_TRUE(std::isnan(valueAt(ZDRKeyframeControllerCreate().get(), 0)));
}

// Copies of an animation share its controller.
TEST(ZDRKeyframeController, CanBePlayedByTwoScenesAtOnce)
{
    auto animation = ZDRKeyframedAnimationCreate();
    auto controller = createController(kHill, kCubic, true);
    // Changed after the setup in createController, so both threads set up and read one controller
    // whose mode is new. The equal steps of 10 put the paced keys at 0, 0.5 and 1, and the middle
    // key is expected at 0.5.
    ZDRKeyframeControllerSetCalculationMode(controller, kZDRKeyframeCalculationPaced);
    ZDRKeyframedAnimationSetController(animation, controller);
    // Each run has its own number, target and copy. What the two threads share is the original
    // animation and, through the copies, its controller.
    auto play = [&animation] {
        double number = 0;
        auto target = ZDRModelTargetCreate(nullptr, &number, kZDRBaseTypeDouble, {});
        auto copy = ZDRAnimationCreateCopy(animation);
        EXPECT_TRUE(ZDRAnimationSetup(copy, nullptr, target));
        for (int i = 0; i < 1000; i++) {
            ZDRAnimationEvaluate(copy, false, &number, 0.5);
            EXPECT_EQ(number, 10);
        }
    };
    std::thread other(play);
    play();
    // The thread uses play and animation by reference, so it has to end before they go out of
    // scope.
    other.join();
}

// Archives

static HBRef<HBDictionary> archive(ZDRKeyframeController* controller)
{
    return HBCast<HBDictionary>(ZDRCopyPropertyList(controller, nullptr, nullptr, nullptr));
}

static HBRef<ZDRKeyframeController> unarchive(HBObject* list)
{
    return ZDRKeyframeControllerCreateWithPropertyList(list, nullptr, nullptr);
}

TEST(ZDRKeyframeController, ComesBackFromAnArchive)
{
    auto copy = unarchive(archive(createController(kHill, kCubic, true).get()).get());
    // Two of the times lie off the keys and off the middle, as a lost tangent or mode wouldn't
    // show at the keys themselves.
    for (double time : {0.0, 0.3, 0.5, 1.9})
        EXPECT_NEAR(
            valueAt(copy, time), valueAt(createController(kHill, kCubic, true).get(), time), 1e-6);

    auto paced = createController({{0, 0}, {0, 1}, {0, 3}}, kLinear);
    // The mode has to survive the archive: the stored times were all 0, and the value 1 at 1/3
    // comes from pacing.
    ZDRKeyframeControllerSetCalculationMode(paced, kZDRKeyframeCalculationPaced);
    auto pacedCopy = unarchive(archive(paced).get());
    ZDRKeyframeControllerSetup(pacedCopy);
    EXPECT_DOUBLE_EQ(valueAt(pacedCopy, 1 / 3.0), 1);
}

TEST(ZDRKeyframeController, ArchivesValuesThatLieBetweenTheTimes)
{
    // Time and value take turns in one buffer: times at bytes 0 and 16, values at 8 and 24. Both
    // accessors step by 16 bytes and differ in their offset.
    double timesAndValues[] = {0, 5, 1, 7};
    auto times = ZDRGenericSourceCreateEmpty();
    auto createAccessor = [&times](int64_t offset) {
        auto accessor = ZDRSourceAccessorCreate(kZDRBaseTypeDouble, 1, 2, 16, offset);
        ZDRSourceAccessorSetSource(accessor, times);
        return accessor;
    };
    ZDRGenericSourceSetAccessor(times, createAccessor(0).get());
    ZDRGenericSourceSetData(times, HBDataCreate(timesAndValues, sizeof timesAndValues).get());
    auto controller = ZDRKeyframeControllerCreate();
    ZDRKeyframeControllerSetKeyTimes(controller, times);
    // This source has no data of its own; its accessor points into the data of times. Ignoring the
    // offset or the step, here or in the archive, would miss the 6 halfway between 5 and 7.
    ZDRKeyframeControllerSetValues(
        controller, ZDRGenericSourceCreate(createAccessor(8).get()).get());
    EXPECT_EQ(valueAt(controller, 0.5), 6);
    EXPECT_EQ(valueAt(unarchive(archive(controller).get()).get(), 0.5), 6);
}

TEST(ZDRKeyframeController, ReadsTheRecordsOfOldArchives)
{
    // A record is a time of 8 bytes and then three floats, 20 bytes without padding. It is put
    // together by hand because a struct of a double and three floats would usually be padded to
    // 24.
    std::string bytes;
    for (float first : {1.0f, 3.0f}) {
        double time = first;
        float vector[] = {first, 2, 0};
        bytes.append(reinterpret_cast<char*>(&time), 8);
        bytes.append(reinterpret_cast<char*>(vector), 12);
    }
    // No count is stored, so it follows from the size: 40 bytes make two keys.
    auto list = HBDictionaryCreate({{"keyframeType"_hb, HBNumberCreate(4).get()},
        {"data"_hb, HBDataCreate(bytes.data(), int64_t(bytes.size())).get()}});
    auto controller = unarchive(list);
    EXPECT_EQ(ZDRKeyframeControllerGetKeyframeType(controller), kZDRBaseTypeVector3);
    ASSERT_EQ(ZDRKeyframeControllerGetKeyCount(controller), 2);
    ZDRVector3 value;
    ZDRKeyframeControllerEvaluateAtTime(controller, false, false, &value, 2);
    // Time 2 is halfway between the keys at 1 and 3, so x is the middle of 1 and 3 while y and z
    // stay.
    EXPECT_EQ(value, (ZDRVector3{2, 2, 0}));

    // Keys read from records have to be as changeable as those of a controller built in memory.
    value = {8, 8, 8};
    EXPECT_TRUE(ZDRKeyframeControllerSetKeyframeAtIndex(
        controller, 1, &value, kLinear, nullptr, nullptr, nullptr, 3, 0, 0, 0));
    ZDRKeyframeControllerEvaluateAtTime(controller, false, false, &value, 3);
    EXPECT_EQ(value, (ZDRVector3{8, 8, 8}));
}

static HBRef<HBArray> numbers(std::initializer_list<double> values)
{
    auto array = HBMutableArrayCreate();
    for (double value : values)
        array->append(HBNumberCreate(value));
    return array;
}

TEST(ZDRKeyframeController, ReadsTheListsOfTheOldestArchives)
{
    // Times and values take turns in the list. The pair whose time is a text is left out, and the
    // other two give 2 in each component halfway between them.
    auto pairs = HBArrayCreate({HBNumberCreate(0).get(), numbers({1, 2, 3}).get(), "late"_hb,
        numbers({9, 9, 9}).get(), HBNumberCreate(2).get(), numbers({3, 2, 1}).get()});
    auto controller = unarchive(
        HBDictionaryCreate({{"keyframeType"_hb, HBNumberCreate(4).get()}, {"keyframes"_hb, pairs}})
            .get());
    ZDRVector3 value;
    ZDRKeyframeControllerEvaluateAtTime(controller, false, false, &value, 1);
    EXPECT_EQ(value, (ZDRVector3{2, 2, 2}));
}

namespace {

struct HostileKeysCase {
    const char* name;
    HBString* source; // whose entry in the archive is changed
    HBString* key;    // of its accessor, or null for the data
    // The new entry of the accessor or, when key is null, the number of bytes left in the data.
    int32_t number;
};

class HostileKeyframes : public testing::TestWithParam<HostileKeysCase> { };

} // namespace

TEST_P(HostileKeyframes, AreNoKeys)
{
    const HostileKeysCase& test = GetParam();
    auto list =
        HBDictionaryCreateMutableCopy(archive(createController(kHill, kCubic, true).get()).get());
    // The archive is nested, so each level is copied before it is changed, and the copies are put
    // back from the inside out.
    auto source = HBDictionaryCreateMutableCopy(list->get<HBDictionary>(test.source));
    auto accessor = HBDictionaryCreateMutableCopy(source->get<HBDictionary>("accessor"_hb));
    if (test.key)
        accessor->set(test.key, HBNumberCreate(test.number));
    source->set("accessor"_hb, accessor);
    list->set(test.source, source);
    if (!test.key) {
        // The bytes of a source lie beside it in the list, under its name with "-data" added, such
        // as "values-data".
        auto dataKey = HBStringCreate(std::string(test.source->text()) + "-data");
        // Takes its bytes from a text of eight characters, so a case without a key may ask for at
        // most 8.
        list->set(dataKey, HBDataCreate("12345678", test.number));
    }
    LogLines log;
    auto controller = unarchive(list);
    EXPECT_FALSE(log.take().empty());
    EXPECT_EQ(ZDRKeyframeControllerGetKeyCount(controller), 0);
    // A controller that was refused its keys must still bear being set up and evaluated.
    ZDRKeyframeControllerSetup(controller);
    EXPECT_TRUE(std::isnan(valueAt(controller, 1)));
}

// The archive holds three keys, and each case makes one source disagree with the rest: 2 times for
// 3 values, 8 bytes where three doubles need 24, or one bias for three keys. A count of 1 << 30
// would lead far past the data if it were believed. Numbers marked as pointers must not be taken
// for addresses.
INSTANTIATE_TEST_SUITE_P(ZDRKeyframeController, HostileKeyframes,
    testing::Values(HostileKeysCase{"TimesAreNoDoubles", "keytimes"_hb, "componentsType"_hb, 1},
        HostileKeysCase{"FewerTimes", "keytimes"_hb, "valuesCount"_hb, 2},
        HostileKeysCase{"MoreValues", "values"_hb, "valuesCount"_hb, 1 << 30},
        HostileKeysCase{"MoreComponents", "values"_hb, "componentsPerValue"_hb, 2},
        HostileKeysCase{"Addresses", "values"_hb, "componentsType"_hb, kZDRBaseTypePtr},
        HostileKeysCase{"WiderValues", "values"_hb, "componentsType"_hb, kZDRBaseTypeMatrix4x4},
        HostileKeysCase{"ShortData", "values"_hb, nullptr, 8},
        HostileKeysCase{"NoTangents", "inTangents"_hb, nullptr, 0},
        HostileKeysCase{"ShortParameters", "biasValues"_hb, "valuesCount"_hb, 1}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRKeyframeController, IgnoresArchivedAddresses)
{
    // A number from an archive says nothing about memory in this process, so keys of a pointer
    // type are dropped, whether they come as a list or, further down, as data.
    auto pairs = HBArrayCreate({HBNumberCreate(0).get(), HBNumberCreate(0x1000).get()});
    auto list = HBMutableDictionaryCreate();
    list->set("keyframeType"_hb, HBNumberCreate(8)); // as it was numbered then
    list->set("keyframes"_hb, pairs);
    EXPECT_EQ(ZDRKeyframeControllerGetKeyCount(unarchive(list).get()), 0);
    list->set("data"_hb, HBDataCreate("0123456789ab", 12));
    EXPECT_EQ(ZDRKeyframeControllerGetKeyCount(unarchive(list).get()), 0);
}

// The animation that plays them

TEST(ZDRKeyframedAnimation, StretchesTheKeysToItsDuration)
{
    auto animation = ZDRKeyframedAnimationCreate();
    auto controller = createController(kHill, kLinear);
    ZDRKeyframedAnimationSetController(animation, controller);
    // An animation without a duration takes that of its keys. Once it has one, setting the
    // controller again doesn't replace it.
    EXPECT_EQ(ZDRAnimationGetDuration(animation), 2);
    ZDRAnimationSetDuration(animation, 5);
    ZDRKeyframedAnimationSetController(animation, controller);
    EXPECT_EQ(ZDRAnimationGetDuration(animation), 5);
    double value;
    // The last argument is a fraction and not a time: 0.75 of the keys' 2 seconds is 1.5, halfway
    // down from 10 to 0. The duration of 5 plays no part in it.
    EXPECT_TRUE(ZDRAnimationEvaluate(animation, false, &value, 0.75));
    EXPECT_EQ(value, 5);
}

TEST(ZDRKeyframedAnimation, DrivesOnlyValuesOfItsNumberType)
{
    auto node = ZDRNodeCreate();
    auto alpha = ZDRModelTargetCreate(node, &node->opacity, kZDRBaseTypeFloat, {});
    // Takes a new animation for each type, so an earlier setup can't influence the next one.
    auto setUp = [&](ZDRBaseType type) {
        auto animation = ZDRKeyframedAnimationCreate();
        ZDRKeyframedAnimationSetController(animation,
            ZDRKeyframeControllerCreateWithCapacity(2, type, false, false, false, false).get());
        return ZDRAnimationSetup(animation, nullptr, alpha);
    };
    LogLines log;
    EXPECT_TRUE(setUp(kZDRBaseTypeFloat));
    EXPECT_EQ(log.take(), std::vector<std::string>{});
    // Values aren't converted, not even from double to float. A double takes 8 bytes and a matrix
    // more, and writing them to the 4 bytes of the opacity would spill over.
    for (ZDRBaseType type : {kZDRBaseTypeDouble, kZDRBaseTypeInt, kZDRBaseTypeMatrix4x4}) {
        EXPECT_FALSE(setUp(type));
        EXPECT_EQ(log.take(),
            std::vector{HBFormat("Vorlane: error, keys of ZDRBaseType %d can't animate a value of "
                                 "ZDRBaseType 1",
                type)});
    }
}
