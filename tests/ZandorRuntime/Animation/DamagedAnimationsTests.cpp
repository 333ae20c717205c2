#include "Host/Base/HBData.h"
#include "LogLines.h"
#include "ZandorRuntime/Animation/AnimatedScene.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"

#include <cmath>
#include <functional>

// One value of each kind and size that a reader must not trust.
static std::vector<HBRef<HBObject>> createBadValues()
{
    std::vector<HBRef<HBObject>> values{nullptr, HBStringCreate("text"), HBRef<HBObject>(kHBTrue),
        HBArrayCreate(), HBDictionaryCreate(), HBDataCreate("1234567", 7)};
    for (int64_t number : {int64_t(-1), int64_t(0), int64_t(1), int64_t(2), int64_t(5), int64_t(11),
             int64_t(14), int64_t(1) << 30, int64_t(INT32_MAX), int64_t(INT32_MIN), INT64_MAX})
        values.push_back(HBNumberCreate(number));
    for (double number : {0.5, -1e300, double(INFINITY), double(NAN)})
        values.push_back(HBNumberCreate(number));
    return values;
}

using Visit = std::function<void(HBObject* changed)>;

// Shows copies of a property list, each with another value in place of one of those inside.
static void changeEachValue(
    HBObject* value, const std::vector<HBRef<HBObject>>& others, const Visit& visit)
{
    for (const auto& other : others)
        visit(other);
    if (auto dictionary = HBCast<HBDictionary>(value)) {
        for (auto [key, entry] : *dictionary) {
            changeEachValue(entry, others, [&, key = key](HBObject* changed) {
                auto copy = HBDictionaryCreateMutableCopy(dictionary);
                copy->set(key, changed);
                visit(copy);
            });
        }
    } else if (auto array = HBCast<HBArray>(value)) {
        for (int64_t i = 0; i < array->count(); i++) {
            changeEachValue(array->at(i), others, [&](HBObject* changed) {
                auto copy = HBArrayCreateMutableCopy(array);
                copy->replace(i, changed);
                visit(copy);
            });
        }
    }
}

static HBRef<HBObject> archiveKeys()
{
    auto controller =
        ZDRKeyframeControllerCreateWithCapacity(3, kZDRBaseTypeVector3, true, true, true, true);
    for (int i = 0; i < 3; i++) {
        ZDRVector3 value{double(i), 1, 2};
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, i, &value,
            kZDRKeyframeInterpolationCubic, nullptr, nullptr, nullptr, i, 0, 0, 0);
    }
    ZDRKeyframeControllerSetup(controller);
    return ZDRCopyPropertyList(controller, nullptr, nullptr, nullptr);
}

// Two keys as they were archived before there were typed arrays.
static HBRef<HBObject> archiveOldKeys(HBString* key, const HBRef<HBObject>& keys)
{
    return HBDictionaryCreate({{"keyframeType"_hb, HBNumberCreate(4).get()}, {key, keys}});
}

static HBRef<HBObject> archivePairs()
{
    auto vector = HBArrayCreate(
        {HBNumberCreate(1.0).get(), HBNumberCreate(2.0).get(), HBNumberCreate(3.0).get()});
    return HBArrayCreate({HBNumberCreate(0).get(), vector, HBNumberCreate(1).get(), vector});
}

static HBRef<HBObject> archiveGroup(const HBRef<HBObject>& keys)
{
    auto animation = HBDictionaryCreate(
        {{"duration"_hb, HBNumberCreate(1.0).get()}, {"keyframeController"_hb, keys}});
    auto channel = HBDictionaryCreate(
        {{"animation"_hb, animation}, {"targetPath"_hb, HBArrayCreate({"translation"_hb}).get()}});
    auto member = HBDictionaryCreate({{"channels"_hb, HBArrayCreate({channel}).get()}});
    return HBDictionaryCreate({{"subAnimations"_hb, HBArrayCreate({member}).get()},
        {"duration"_hb, HBNumberCreate(1.0).get()}, {"repeatCount"_hb, HBNumberCreate(2).get()},
        {"cumulative"_hb, HBNumberCreate(1).get()}, {"autoreverses"_hb, HBNumberCreate(0).get()}});
}

using DamagedAnimations = AnimatedScene;

TEST_F(DamagedAnimations, LeaveNothingBehind)
{
    LogLines log;
    moveTo({4, 5, 6});
    auto badValues = createBadValues();
    int playedCount = 0;
    auto play = [&](HBObject* list) {
        auto group = ZDRAnimationGroupCreate();
        if (!ZDRInitWithPropertyList(group, list, nullptr, nullptr))
            return;
        add(group, "damaged"_hb);
        for (double time : {0.0, 0.3, 1.5, 1e9}) {
            frame(time);
            playedCount += !(position() == ZDRVector3{4, 5, 6});
        }
        ZDRCopyPropertyList(group, nullptr, nullptr, nullptr);
        ZDREntityRemoveAllAnimations(node);
        frame(1e9);
        ASSERT_EQ(position(), (ZDRVector3{4, 5, 6}));
        log.take();
    };
    char records[40] = {};
    for (const auto& keys : {archiveKeys(), archiveOldKeys("data"_hb, HBDataCreate(records, 40)),
             archiveOldKeys("keyframes"_hb, archivePairs())})
        changeEachValue(archiveGroup(keys).get(), badValues, play);
    EXPECT_GT(playedCount, 0);
}
