/*
 * Checks the thresholds of levels of detail and which geometry and shader code get drawn for them.
 * The drawing tests run once for each of two GL profiles. They put a near geometry with one
 * farther level before the eye, so far off that the level applies, and tell by colour whose shader
 * modifier was at work.
 */
#include "ZandorKit/Vorlane.h"

#include "GLProfiles.h"
#include "SceneRenderer.h"

#include <gtest/gtest.h>

TEST(VORLevelOfDetail, AnswersOneOfTwoThresholds)
{
    auto geometry = VORGeometry::geometry();
    auto level = VORLevelOfDetail::levelOfDetailWithGeometryScreenSpaceRadius(geometry, 20);
    EXPECT_EQ(level->screenSpaceRadius(), 20);
    EXPECT_EQ(level->worldSpaceDistance(), 0);
    EXPECT_EQ(level->geometry(), geometry);
    // Copied, to see that the copy keeps the kind of threshold as well as its number.
    auto far = VORLevelOfDetail::levelOfDetailWithGeometryWorldSpaceDistance(geometry, 5)->copy();
    EXPECT_EQ(far->screenSpaceRadius(), 0);
    EXPECT_EQ(far->worldSpaceDistance(), 5);
    EXPECT_EQ(VORLevelOfDetail::levelOfDetailWithLODRef(nullptr), nullptr);
    EXPECT_TRUE(far->description()->contains("threshold:5.000000 useDistance:1"));
}

class VORLevelsOfDetail : public testing::TestWithParam<int32_t> {
protected:
    // Of the geometry in the middle of a black picture, 5 away from the eye, and of a corner.
    std::pair<Pixel, Pixel> draw(const HBRef<VORGeometry>& geometry)
    {
        auto scene = VORScene::scene();
        scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(geometry));
        auto eye = VORNode::node();
        eye->setCamera(VORCamera::camera());
        // Slightly above the plane of a floor at 0, yet within the half height 0.5 of a box, so
        // the middle pixel still meets the box.
        eye->setPosition({0, 0.2, 5});
        scene->rootNode()->addChildNode(eye);
        // The renderer works on the runtime scene, which gets the changes by this flush.
        VORTransaction::flush();
        SceneRenderer renderer(GetParam(), scene->sceneRef());
        renderer.background = {0, 0, 0, 1};
        renderer.frame();
        return {renderer.at(32, 32), renderer.at(4, 60)};
    }
};
INSTANTIATE_TEST_SUITE_P(
    , VORLevelsOfDetail, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

static HBRef<VORGeometry> makeBox()
{
    HBRef<VORGeometry> box = VORBox::boxWithWidth(1, 1, 1, 0);
    box->setFirstMaterial(VORMaterial::materialWithColor(HGColorCreate(1, 1, 1)));
    // Without lighting the pixel has exactly the colour of the material, so it can be compared for
    // equality.
    box->firstMaterial()->setLightingModelName(VORLightingModelConstant);
    return box;
}

static void paint(const HBRef<VORGeometry>& geometry, const VORVector4& color)
{
    geometry->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointSurface,
        "uniform vec4 paint;\n_surface.diffuse = paint;"_hb}}));
    geometry->setValue(color, "paint"_hb);
}

// A mirror floor has GLSL of the engine, too, which is for no box.
TEST_P(VORLevelsOfDetail, AreDrawnWithTheirOwnGLSLOrThatOfTheNearOne)
{
    constexpr Pixel red{255, 0, 0, 255}, blue{0, 0, 255, 255}, black{0, 0, 0, 255};
    auto floor = VORFloor::floor();
    floor->setReflectivity(0.5);
    for (const HBRef<VORGeometry>& near : {makeBox(), HBRef<VORGeometry>(floor)}) {
        auto far = makeBox();
        // The eye is about 5 away, beyond the threshold of 1, so the far box is drawn in both
        // checks.
        near->setLevelsOfDetail(
            {VORLevelOfDetail::levelOfDetailWithGeometryWorldSpaceDistance(far, 1)});
        paint(near, {1, 0, 0, 1});
        // The far box has no modifier yet and takes the red one of the near geometry. Once it has
        // its own, blue wins.
        EXPECT_EQ(draw(near), std::pair(red, black));
        paint(far, {0, 0, 1, 1});
        EXPECT_EQ(draw(near), std::pair(blue, black));
    }
}
