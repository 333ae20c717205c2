// What all public classes have in common, shown with cameras.

#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include "LogLines.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

// Declared ahead because each needs the other: Periscope names this object as its kClass, and the
// definition below needs the finished Periscope for its create function.
extern VORClass kPeriscopeClass;

struct Periscope : VORCamera {
    static constexpr VORClass& kClass = kPeriscopeClass;
};

constexpr VORMember kPeriscopeMembers[] = {
    VORCustomProperty<double>("depth"_hb), VORCustomProperty<HBRef<HGColor>>("tint"_hb)};

constinit VORClass kPeriscopeClass{{
    .name = "Periscope",
    .base = &kVORCameraClass,
    .members = kPeriscopeMembers,
    .create = HBCreateInstance<Periscope>,
}};

// A scene that holds a camera, and what a renderer does with it.
struct Picture {
    HBRef<ZDRScene> scene = ZDRSceneCreate();

    // The camera sits on no node. Its runtime object takes the scene's ID instead, which ties it
    // to the scene whose value storage and animations frame() works on.
    explicit Picture(const HBRef<VORCamera>& camera)
    {
        ZDRSetSceneID(camera->cameraRef().get(), ZDRGetSceneID(scene));
    }
    // Draws nothing: it readies the scene's value storage, then applies the animations for one
    // moment. The time counts from the transactions' atomic time, so a test says only how far into
    // the animation it wants to be.
    void frame(double secondsAfterTheFlush)
    {
        ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(scene));
        ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(scene),
            ZDRTransactionGetAtomicTime() + secondsAfterTheFlush, 0);
    }
};

} // namespace

TEST(VORObject, ChangesInTransactionsAndShowsWhatIsOnScreen)
{
    auto camera = VORCamera::camera();
    Picture picture(camera);
    auto shown = camera->presentationCamera();
    {
        VORTransactionScope scope;
        VORTransaction::setAnimationDuration(2);
        VORTransaction::setAnimationTimingFunction(
            HCMediaTimingFunctionCreateWithName("linear"_hb));
        // The presentation camera still answers 0 while the scope is open. The camera itself
        // answers 40 as soon as the scope has closed, long before the animation ends.
        camera->setYFov(40);
        EXPECT_EQ(shown->yFov(), 0);
    }
    EXPECT_EQ(camera->yFov(), 40);
    // A quarter of the 2 seconds is over, so the linear change has come to 60 - 0.25 * 20 = 55.
    picture.frame(0.5);
    EXPECT_NEAR(shown->yFov(), 55, 0.01); // 0 stands for 60

    // One that is made now still knows what was set.
    ZDRCamera* core = camera->cameraRef().get();
    camera = nullptr;
    EXPECT_EQ(VORCamera::cameraWithCameraRef(core)->yFov(), 40);
}

TEST(VORObject, ImmediateModeChangesTheRuntimeBeforeTheSetterReturns)
{
    auto camera = VORCamera::camera();
    Picture picture(camera);
    // Not flushed here, so that an older 40 may still be waiting when immediate mode writes 50.
    camera->setYFov(40);
    {
        VORTransactionScope scope;
        VORTransaction::setImmediateMode(true);
        camera->setYFov(50);
        EXPECT_EQ(camera->cameraRef()->projectionInfos.yFov, 50);
    }
    VORTransaction::flush(); // brings back nothing from before
    EXPECT_EQ(camera->cameraRef()->projectionInfos.yFov, 50);
}

// 0.1 has no exact float, so the stored aperture differs from the double passed in. A setter that
// compared the two unrounded would take the second call for a change and count 2.
TEST(VORObject, ComparesFloatsAsTheyAreStored)
{
    auto camera = VORCamera::camera();
    int changes = 0;
    camera->addObserver(camera, "aperture"_hb, [&] { changes++; });
    camera->setAperture(0.1);
    camera->setAperture(0.1);
    camera->setFocalSize(3);
    EXPECT_EQ(changes, 1);
    camera->removeObserver(camera, "aperture"_hb);
    camera->setAperture(0.2);
    EXPECT_EQ(changes, 1);
}

// Two threads wrap the same runtime cameras at once, each into a vector of its own. The vectors
// hold their references until the comparison, so no wrapper can go and be made anew in between.
TEST(VORObject, IsTheOnlyOneForItsRuntimeObject)
{
    std::vector<HBRef<ZDRCamera>> cores(10000);
    for (auto& core : cores)
        core = ZDRCameraCreate();
    auto wrapAll = [&](std::vector<HBRef<VORCamera>>* cameras) {
        for (ZDRCamera* core : cores)
            cameras->push_back(VORCamera::cameraWithCameraRef(core));
    };
    std::vector<HBRef<VORCamera>> first, second;
    std::thread other(wrapAll, &first);
    wrapAll(&second);
    other.join();
    EXPECT_EQ(first, second);
}

TEST(VORObject, CustomPropertiesAnimateAndAreCopied)
{
    auto periscope = VORCreate<Periscope>();
    Picture picture(periscope);
    EXPECT_EQ(periscope->valueForKey<double>("depth"_hb), 0);
    periscope->setValue(10.0, "depth"_hb);
    // Puts 10 on the screen as the start of the animation, which is at 15 after half of its
    // second.
    VORTransaction::flush();
    {
        VORTransactionScope scope;
        VORTransaction::setAnimationTimingFunction(
            HCMediaTimingFunctionCreateWithName("linear"_hb));
        VORTransaction::setAnimationDuration(1);
        periscope->setValue(20.0, "depth"_hb);
    }
    picture.frame(0.5);
    EXPECT_EQ(periscope->valueForKey<double>("depth"_hb), 20);
    auto shown = periscope->presentationCamera();
    EXPECT_NEAR(shown->valueForKey<double>("depth"_hb), 15, 0.01);

    auto copy = VORCopy(periscope.get());
    ASSERT_TRUE(copy); // of the same class
    EXPECT_EQ(copy->valueForKey<double>("depth"_hb), 20);
    // The copy shows 20 at once, though the original is still shown at 15.
    EXPECT_EQ(copy->presentationCamera()->valueForKey<double>("depth"_hb), 20);

    VORDeclareProperty<VORVector3>(kVORCameraClass, "shake"_hb);
    // The text is turned into the declared kind, here a vector.
    copy->setValue("1 2 3"_hb, "shake"_hb);
    VORTransaction::flush();
    EXPECT_EQ(
        copy->presentationCamera()->valueForKey<VORVector3>("shake"_hb), (VORVector3{1, 2, 3}));
}

// A refused value costs one log line and leaves the old value in place. Taking the lines also
// empties the log, so the second count covers the last two refusals only.
TEST(VORObject, RefusesValuesOfAnotherKind)
{
    LogLines log;
    auto camera = VORCamera::camera();
    camera->setValue(VORVector3{1, 2, 3}, "yFov"_hb);
    camera->setValue(camera, "presentationCamera"_hb);
    EXPECT_EQ(camera->yFov(), 0);
    EXPECT_EQ(log.take().size(), 2u);

    auto periscope = VORCreate<Periscope>();
    periscope->setValue(10.0, "depth"_hb);
    periscope->setValue(camera, "depth"_hb);
    EXPECT_EQ(periscope->valueForKey<double>("depth"_hb), 10);
    auto red = HGColorCreate(1, 0, 0);
    periscope->setValue(red, "tint"_hb);
    periscope->setValue(10.0, "tint"_hb);
    EXPECT_EQ(periscope->valueForKey("tint"_hb), red);
    EXPECT_EQ(log.take().size(), 2u);
}

TEST(VORObject, SaysThatAKeyIsNull)
{
    LogLines log;
    auto node = VORNode::node();
    auto scene = VORScene::scene();
    auto material = VORMaterial::material();
    const std::function<void()> cases[] = {
        [&] { node->attributeForKey(nullptr); },
        [&] { node->setAttribute(1, nullptr); },
        [&] { scene->attributeForKey(nullptr); },
        [&] { scene->setAttribute(1, nullptr); },
        [&] { node->addObserver(scene, nullptr, [] {}); },
        [&] { material->handleBindingOfSymbol(nullptr, nullptr); },
    };
    // Taking the lines after each call keeps the cases apart. The pointer difference is the index
    // of the case that failed.
    for (auto& use : cases) {
        use();
        EXPECT_EQ(log.take().size(), 1u) << &use - cases;
    }
}
