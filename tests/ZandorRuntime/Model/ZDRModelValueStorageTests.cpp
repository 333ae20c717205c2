/*
 * Checks how a storage keeps model values apart from the presentation values that animations write
 * into the same objects. The fixture plays every part: track() registers a target and returns its
 * item, show() and addOnTop() write as animations, set() writes as the application, and
 * nextFrame() starts a frame. The object's memory holds what is shown, while item->modelValue
 * holds what the application set. Several items can cover the same memory, such as a vector, its
 * components and the matrix around it, and most tests are about keeping these in agreement.
 */
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Math/MathMatchers.h"

// A storage, and what animations and constraints do with it.
struct ModelValues : testing::Test {
    HBRef<ZDRModelValueStorage> storage = ZDRModelValueStorageCreate();
    HBRef<ZDRNode> node = ZDRNodeCreate();
    // Points into the node, so it has to be declared after it: members are initialised in the
    // order of their declaration.
    ZDRTransforms* transforms = ZDRNodeGetTransform(node);

    static ZDRModelInfo find(HBObject* object, const char* path)
    {
        return ZDRHBTypeGetModelInfoAtPath(object, HBStringCreate(path).get());
    }
    // Each call counts as one more user, also when it returns an item that exists already, and
    // each needs a release of its own before the item goes.
    ZDRModelValueStorageItem* track(HBObject* object, const char* path)
    {
        ZDRModelInfo found = find(object, path);
        return ZDRModelValueStorageAddAndRetainModelValue(
            storage, ZDRModelTargetCreateWithModelDescription(&found).get());
    }
    // As an animation that replaces the value.
    template <class T> void show(ZDRModelValueStorageItem* item, const T& value)
    {
        // The size of T goes along with the bytes, so callers have to pick the literal by the
        // target's type: 0.5f for an opacity, 1.0 for an angle.
        ZDRModelValueStorageUpdatePresentationValueWithValue(storage, item, &value, sizeof value);
    }
    // As an additive animation.
    void addOnTop(ZDRModelValueStorageItem* item, double difference)
    {
        // Brings the model value back if this frame has not touched it yet. Otherwise the
        // difference would be added to the sum of the last frame, and 10 + 2 would become 14 in
        // the second one.
        ZDRModelValueStorageUpdatePresentationValueInNeeded(storage, item);
        // Only for targets that are a double.
        double value;
        ZDRModelTarget* target = item->target;
        ZDRGetValue(target->target, target->targetAddress, &value, sizeof value);
        show(item, value + difference);
    }
    // As the application.
    template <class T> void set(HBObject* object, const char* path, const T& bytes)
    {
        ZDRModelInfo found = find(object, path);
        auto value = ZDRValueCreate(found.baseType, 1);
        ZDRValueInitFrom(value, &bytes);
        // The storage hears of the new value and the object is then written as well, so the value
        // arrives even where nobody tracks the path.
        ZDRModelValueStorageUpdateModelValueWithValue(storage, &found, value);
        ZDRSetValue(found.owner, found.address, &bytes, sizeof bytes);
    }
    void nextFrame() { ZDRModelValueStoragePrepareNextFrame(storage); }

    template <class T> static T modelOf(const ZDRModelValueStorageItem* item)
    {
        T value;
        // The number of copied bytes has to match T, which shows when an item holds a wider or
        // narrower type than the test assumes.
        EXPECT_EQ(ZDRValueCopyTo(item->modelValue, &value), int64_t(sizeof value));
        return value;
    }
    ZDRVector3 position() const
    {
        ZDRVector3 position;
        ZDRTransformsGetPosition(transforms, &position);
        return position;
    }
};

TEST_F(ModelValues, AreKeptUntilTheLastUserHasGone)
{
    auto first = track(node, "alpha");
    EXPECT_EQ(track(node, "alpha"), first);
    show(first, 0.5f);
    // One of two users goes. The item must still be able to restore the opacity in the next frame.
    ZDRModelValueStorageReleaseModelValue(storage, first);
    nextFrame();
    ZDRModelValueStorageUpdatePresentationValueInNeeded(storage, first);
    EXPECT_EQ(node->opacity, 1);
    // The model value is put back before the last release, as the item that holds it is gone
    // afterwards.
    ZDRModelValueStorageUpdatePresentationValueFromModelValue(storage, first);
    ZDRModelValueStorageReleaseModelValue(storage, first);
    EXPECT_TRUE(storage->items.empty());
    EXPECT_TRUE(storage->itemsByObject.empty());
}

TEST_F(ModelValues, ComeBackOnceInAFrame)
{
    auto alpha = track(node, "alpha");
    show(alpha, 0.5f);
    ZDRModelValueStorageUpdatePresentationValueInNeeded(storage, alpha);
    EXPECT_EQ(node->opacity, 0.5f);
    // show() has marked the item as current for this frame, which is why the call above left 0.5
    // alone. A timestamp of 0 makes it look old again, and the next call restores 1.
    ZDRModelValueStorageSetTimestamp(storage, alpha, 0);
    ZDRModelValueStorageUpdatePresentationValueInNeeded(storage, alpha);
    EXPECT_EQ(node->opacity, 1);
}

// Both components share one vector. Restoring y must not undo what was just added to x, and no
// frame may build on the one before: 10 + 2 and 20 + 3 give 12 and 23 each time.
TEST_F(ModelValues, OfOneVectorDoNotAddUp)
{
    set(node, "translation", ZDRVector3{10, 20, 0});
    auto x = track(node, "translation.x"), y = track(node, "translation.y");
    for (int i = 0; i < 3; i++) {
        nextFrame();
        addOnTop(x, 2);
        addOnTop(y, 3);
        EXPECT_EQ(position(), (ZDRVector3{12, 23, 0}));
    }
}

TEST_F(ModelValues, UnderAConstraintFollowTheApplication)
{
    // Tracked before the application moves the node. If its matrix did not follow, restoring it
    // would put the node back to where it was.
    auto pose = track(node, "transform");
    set(node, "translation", ZDRVector3{5, 0, 0});
    nextFrame();
    ZDRModelValueStorageUpdatePresentationValueInNeeded(storage, pose);
    EXPECT_EQ(position(), (ZDRVector3{5, 0, 0}));
}

TEST_F(ModelValues, OfAMovingNodeAreNotItsPoseInBetween)
{
    // Of length one, as 0.36 + 0.64 = 1, so it can be compared with the rotation that is read
    // back.
    ZDRQuaternion turned{0, 0.6, 0, 0.8};
    set(node, "translation", ZDRVector3{1, 2, 3});
    auto place = track(node, "translation"), rotation = track(node, "rotation.quaternion");
    show(place, ZDRVector3{7, 7, 7});
    show(rotation, turned);
    // At this moment the object shows 7, 7, 7. The pose has to take its model value from the other
    // items, not from that memory, and must leave the shown place as it is.
    auto pose = track(node, "transform");
    EXPECT_EQ(position(), (ZDRVector3{7, 7, 7}));

    // A constraint builds on what the animations show.
    nextFrame();
    show(place, ZDRVector3{8, 8, 8});
    show(rotation, turned);
    // Comes last in the frame and must keep what the two animations have shown, instead of putting
    // the model pose over it.
    ZDRModelValueStorageUpdatePresentationValueInNeeded(storage, pose);
    EXPECT_EQ(position(), (ZDRVector3{8, 8, 8}));
    EXPECT_TRUE(isNear(ZDRTransformsGetQuaternionRotation(transforms), turned, 1e-9));

    nextFrame();
    for (auto item : {place, rotation, pose}) {
        ZDRModelValueStorageUpdatePresentationValueFromModelValue(storage, item);
        ZDRModelValueStorageReleaseModelValue(storage, item);
    }
    // The expected pose has the place that was set and no rotation. It would differ if the item
    // had kept the pose shown while it was created.
    ZDRMatrix4x4 model;
    ZDRMatrix4x4MakeTranslation(&model, {1, 2, 3});
    EXPECT_TRUE(isNear(ZDRTransformsGetMatrix(transforms), model, 1e-9));
}

TEST_F(ModelValues, BecomeWhatIsOnScreenInAllForms)
{
    auto place = track(node, "translation"), pose = track(node, "transform");
    show(place, ZDRVector3{4, 5, 6});
    ZDRModelValueStorageUpdateModelValueFromPresentationValue(storage, place);
    // m[13] is the y of the translation, so the item of the whole matrix has followed the one of
    // the vector.
    EXPECT_EQ(modelOf<ZDRMatrix4x4>(pose).m[13], 5);
    EXPECT_EQ(modelOf<ZDRVector3>(place), (ZDRVector3{4, 5, 6}));
}

// Angles that are read from a matrix are others than those that were set.
TEST_F(ModelValues, OfAnAngleLeaveTheOtherAnglesAlone)
{
    auto matrix = track(node, "transform");
    set(node, "rotation.euler", ZDRVector3{0.3, 2, 0.4});
    // Makes the matrix that is shown the model value while no angle is tracked yet.
    ZDRModelValueStorageUpdateModelValueFromPresentationValue(storage, matrix);
    auto angle = track(node, "rotation.euler.y");
    // A y of 2 lies past a quarter turn, about 1.57, where a matrix can be read as three other
    // angles. Each frame restores the whole matrix and then shows y alone, so x and z stay 0.3 and
    // 0.4 only if they are not worked out anew from the matrix.
    for (double y : {2.05, 2.1, 2.15}) {
        nextFrame();
        ZDRModelValueStorageUpdatePresentationValueInNeeded(storage, matrix);
        show(angle, y);
        EXPECT_TRUE(isNear(ZDRTransformsGetEulerRotation(transforms), {0.3, y, 0.4})) << y;
        // Lives until the end of the loop body and shows the model angles meanwhile.
        ZDRModelValueScope scope(storage);
        EXPECT_TRUE(isNear(ZDRTransformsGetEulerRotation(transforms), {0.3, 2, 0.4})) << y;
    }
}

TEST_F(ModelValues, StandInTheObjectsForAWhile)
{
    track(node, "transform");
    auto angle = track(node, "rotation.euler.y");
    set(node, "rotation.euler", ZDRVector3{0.3, 2, 0.4});
    ZDRMatrix4x4 model = ZDRTransformsGetMatrix(transforms);
    nextFrame();
    show(angle, 1.0);
    ZDRMatrix4x4 shown = ZDRTransformsGetMatrix(transforms);
    // Without a clear difference between the two poses, the checks below would pass even if the
    // scope did nothing.
    EXPECT_FALSE(isNear(shown, model, 0.1));
    {
        ZDRModelValueScope scope(storage);
        EXPECT_TRUE(isNear(ZDRTransformsGetMatrix(transforms), model, 1e-12));
    }
    // The end of the scope has brought the shown pose back.
    EXPECT_TRUE(isNear(ZDRTransformsGetMatrix(transforms), shown, 1e-12));
}

// A vector and its first component lie at one address.
TEST_F(ModelValues, AreAsWideAsTheWidestType)
{
    set(node, "translation", ZDRVector3{1, 2, 3});
    auto x = track(node, "translation.x"), y = track(node, "translation.y");
    show(y, 50.0);
    // The item of the single double grows to hold the vector and stays the same object, so
    // pointers to it remain valid.
    EXPECT_EQ(track(node, "translation"), x);
    // The y in memory is 50 by now. The 2 can only come from the item of y.
    EXPECT_EQ(modelOf<ZDRVector3>(x), (ZDRVector3{1, 2, 3}));
    set(node, "translation.x", 9.0);
    EXPECT_EQ(modelOf<ZDRVector3>(x), (ZDRVector3{9, 2, 3}));
    set(node, "translation", ZDRVector3{4, 5, 6});
    EXPECT_EQ(modelOf<double>(y), 5);
}

TEST_F(ModelValues, OfAColourFollowItsComponents)
{
    auto light = HBCreate<ZDRLight>();
    auto green = track(light, "color.g");
    // Shown before the whole colour is tracked, so its memory already holds 0.25 for green, and
    // the model value of 1 has to come from this item.
    show(green, 0.25f);
    auto color = track(light, "color");
    EXPECT_EQ(modelOf<ZDRColor4>(color), (ZDRColor4{1, 1, 1, 1}));
    set(light, "color", ZDRColor4{0, 0.5f, 0, 1});
    EXPECT_EQ(modelOf<float>(green), 0.5f);
    set(light, "color.b", 0.75f);
    EXPECT_EQ(modelOf<ZDRColor4>(color), (ZDRColor4{0, 0.5f, 0.75f, 1}));
}
