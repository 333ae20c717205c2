/*
 * Checks how a camera's projection is chosen and carried between the public object, its
 * presentation object and the runtime camera. A custom matrix and the separate projection values
 * exclude each other, and several tests turn on which of the two holds. Runtime state is read
 * after a flush, except where a copy must have its values at once.
 */
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include "LogLines.h"

#include <gtest/gtest.h>

static bool hasCustomProjection(const HBRef<VORCamera>& camera)
{
    VORTransaction::flush();
    return camera->cameraRef()->projectionInfos.flags & kZDRProjectionCustomMatrix;
}

TEST(VORCamera, StartsWithSixtyDegrees)
{
    HCTransform3D projection = VORCamera::camera()->projectionTransform();
    // 1 / tan(30°) = 1.7320508, for width and height alike. The depth terms fit a range from 1 to
    // 100: -101 / 99 = -1.0202020 and -200 / 99 = -2.0202020.
    EXPECT_NEAR(projection.m[0], 1.7320508, 1e-7);
    EXPECT_NEAR(projection.m[5], 1.7320508, 1e-7);
    EXPECT_NEAR(projection.m[10], -1.0202020, 1e-7);
    EXPECT_EQ(projection.m[11], -1);
    EXPECT_NEAR(projection.m[14], -2.0202020, 1e-7);
}

TEST(VORCamera, AnyProjectionValueTakesThePlaceOfACustomProjection)
{
    HCTransform3D custom{{2, 0, 0, 0, 0, 3, 0, 0, 0, 0, 4, 0, 0, 0, 0, 1}};
    // Writing back the value a camera already has still drops the matrix, and so does a change
    // made through the presentation camera.
    void (*const changes[])(VORCamera*) = {
        [](VORCamera* camera) { camera->setXFov(camera->xFov()); },
        [](VORCamera* camera) { camera->setZNear(camera->zNear()); },
        [](VORCamera* camera) { camera->setUsesOrthographicProjection(false); },
        [](VORCamera* camera) { camera->presentationCamera()->setYFov(0); },
    };
    for (auto change : changes) {
        auto camera = VORCamera::camera();
        camera->setProjectionTransform(custom);
        EXPECT_TRUE(hasCustomProjection(camera));
        EXPECT_EQ(camera->projectionTransform(), custom);
        EXPECT_EQ(camera->presentationCamera()->projectionTransform(), custom);
        change(camera);
        EXPECT_FALSE(hasCustomProjection(camera));
        // The custom matrix has 2 here, so this tells the two apart. A yFov of 0 leaves the sixty
        // degrees in place.
        EXPECT_NEAR(camera->projectionTransform().m[0], 1.7320508, 1e-7);
    }
}

TEST(VORCamera, RefusesANearPlaneOfZero)
{
    LogLines log;
    auto camera = VORCamera::camera();
    camera->setZNear(-0.5);
    // Negative values are taken but zero is not, even as -0.0, and the earlier value stays.
    camera->setZNear(-0.0);
    EXPECT_EQ(camera->zNear(), -0.5);
    EXPECT_EQ(log.take(), std::vector<std::string>{"[VORKit ERROR] 0 is not a valid zNear value"});
}

TEST(VORCamera, KnowsWhatALoadedCameraHas)
{
    auto loaded = ZDRCameraCreate();
    HCTransform3D custom{{2, 0, 0, 0, 0, 3, 0, 0, 0, 0, 4, 0, 0, 0, 0, 1}};
    ZDRProjectionInfosSetMatrix(&loaded->projectionInfos, custom);
    // Set on the runtime camera before the wrapper exists, so that the wrapper's setter has a flag
    // to clear below.
    loaded->projectionInfos.flags |= kZDRProjectionAutomaticZRange;
    ZDREntitySetName(loaded, "front"_hb);

    auto camera = VORCamera::cameraWithCameraRef(loaded);
    EXPECT_EQ(camera->projectionTransform(), custom);
    EXPECT_TRUE(HBEqual(camera->name(), "front"_hb));
    camera->setAutomaticallyAdjustsZRange(false);
    VORTransaction::flush();
    EXPECT_FALSE(loaded->projectionInfos.flags & kZDRProjectionAutomaticZRange);
}

TEST(VORCamera, CopiesAllButACustomProjection)
{
    auto camera = VORCamera::camera();
    camera->setName("front"_hb);
    camera->setIdentifier("camera-1"_hb);
    camera->setAutomaticallyAdjustsZRange(true);
    camera->setAperture(0.1);
    camera->setYFov(30);
    // Comes last because a field of view set after it would take its place.
    camera->setProjectionTransform(kHCTransform3DIdentity);
    auto copy = camera->copy();
    EXPECT_TRUE(HBEqual(copy->name(), "front"_hb));
    EXPECT_TRUE(HBEqual(copy->identifier(), "camera-1"_hb));
    EXPECT_TRUE(copy->automaticallyAdjustsZRange());
    EXPECT_EQ(copy->cameraRef()->aperture, 0.1f); // before any flush
    // 1 / tan(15°) = 3.7320508 for the 30 degrees, where a copied identity matrix would give 1.
    EXPECT_NEAR(copy->projectionTransform().m[5], 3.7320508, 1e-7);
    VORTransaction::flush();
    EXPECT_EQ(copy->presentationCamera()->yFov(), 30);
}
