/*
 * Draws a scene that needs reflection, shadow, depth of field and several screen effects at the
 * same time, and holds the results against stored pictures and against each other. Plain and
 * refined snapshots alternate on one renderer, so whatever one kind leaves behind would spoil the
 * next. The same scene is drawn under two GL profiles, which have to agree. A separate test
 * compares an example program, its main renamed on inclusion, with its own picture.
 */
#include "GLPicture.h"

#include "Host/GL/HGLContext.h"
#include "LogLines.h"

#include <gtest/gtest.h>

#include <epoxy/gl.h>

// The example as it stands.
#define main drawMountains
#include "../../../examples/Mountains.cpp"
#undef main

TEST(Mountains, LookAsTheirPictureSays)
{
    expectExample(drawMountains, "mountains.png");
}

// A box on a floor that reflects it, balls in a row from front to back, and a lamp that is seen.
// Only the box is sharp.
static HBRef<VORScene> makeFocusedStillLife()
{
    auto scene = VORScene::scene();
    // Without a shape it gives a bare node, as the lamp and the eye need.
    auto add = [&scene](const HBRef<VORGeometry>& shape, const VORVector3& place) {
        auto node = VORNode::nodeWithGeometry(shape);
        node->setPosition(place);
        scene->rootNode()->addChildNode(node);
        return node;
    };
    auto floor = VORFloor::floor();
    floor->setReflectivity(0.5);
    add(floor, {});
    auto box = add(VORBox::boxWithWidth(1, 1, 1, 0), {0, 0.7, 0});
    box->geometry()->firstMaterial()->diffuse()->setContents(HGColorCreate(0.9, 0.3, 0.1, 1));
    auto ball = VORSphere::sphereWithRadius(0.35);
    // Depths run from 2.6 through 1.1, -0.4 and -1.9 to -3.4, so there are balls on both sides of
    // the box.
    for (int i = 0; i < 5; i++)
        add(ball, {-2, 0.4, 2.6 - 1.5 * i});
    // The bulb only looks lit: constant shading shows its colour as it is. The light that casts
    // the shadows hangs elsewhere, at (3, 5, 5).
    auto bulb = add(VORSphere::sphereWithRadius(0.2), {1.4, 1.5, 0});
    auto wall = add(VORPlane::planeWithWidth(200, 200), {0, 0, -30});
    for (auto& node : {bulb, wall})
        node->geometry()->firstMaterial()->setLightingModelName(VORLightingModelConstant);
    wall->geometry()->firstMaterial()->diffuse()->setContents(HGColorCreate(0.1, 0.15, 0.3, 1));

    auto light = VORLight::light();
    light->setType(VORLightTypeSpot);
    light->setSpotOuterAngle(90);
    light->setCastsShadow(true);
    // The lamp is about 7.2 units from the box, well within this range from 4 to 14.
    light->setZNear(4);
    light->setZFar(14);
    auto lamp = add(nullptr, {3, 5, 5});
    lamp->setLight(light);
    auto camera = VORCamera::camera();
    // The eye is about 6.1 units from the centre of the box, which puts the box in focus.
    camera->setFocalDistance(6);
    camera->setFocalSize(2);
    camera->setAperture(0.5);
    camera->setFocalBlurRadius(3);
    auto eye = add(nullptr, {0, 2, 6});
    eye->setCamera(camera);
    for (auto& node : {lamp, eye})
        node->setConstraints({VORLookAtConstraint::lookAtConstraintWithTarget(box)});
    return scene;
}

// Plain and refined pictures in turns.
static std::vector<HBRef<HGImage>> drawInTurns(size_t count, int32_t profile, bool hasTrails)
{
    auto options = HBDictionaryCreate({{"fs-blur"_hb, kHBTrue}, {"SSAO"_hb, kHBTrue},
        {"SMAA"_hb, kHBTrue}, {"fs-motionblur"_hb, HBBooleanFor(hasTrails)}});
    auto context = HGLContextCreate(HGLPixelFormatChoose(profile, 24, 8, 0).get());
    auto renderer = VORRenderer::offscreenRendererWithSize({192, 108}, context, options);
    renderer->setScene(makeFocusedStillLife());
    std::vector<HBRef<HGImage>> pictures;
    for (size_t i = 0; i < count; i++) {
        // Even pictures are plain, odd ones refined.
        renderer->setJitteringEnabled(i % 2);
        pictures.push_back(renderer->copySnapshotWithSize({192, 108}));
    }
    // Reading the error needs the context to be current on this thread.
    HGLContextLock lock(context);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    return pictures;
}

// Snapshots have blue first, stored pictures red.
static HBRef<HGImage> decode(const HBRef<HGImage>& picture)
{
    auto file = HGImageCopyEncoded(picture, HGFileFormat::PNG);
    return HGImageSourceCreateImage(HGImageSourceCreateWithData(file).get());
}

TEST(StillLife, HasAllEffectsAtOnce)
{
    LogLines log;
    auto pictures = drawInTurns(4, kHGLProfileLegacy, false);
    expectPicture(decode(pictures[0]), "ZandorKit/context/still-life.png");
    expectPicture(decode(pictures[1]), "ZandorKit/context/still-life-refined.png");
    // Pictures 2 and 0 are both plain, with a refined one between them. Both are snapshots with
    // the same byte order, so neither has to be decoded.
    expectPicture(pictures[2], pictures[0], "the first", 0);
    expectPicture(pictures[3], pictures[1], "the second", 1);
    auto others = drawInTurns(2, kHGLProfile3_2Core, false);
    for (size_t i = 0; i < 2; i++)
        expectPicture(others[i], pictures[i], "the legacy profile", 0);
    // Nothing in the scene moves, so the third picture must equal the first even with motion blur
    // switched on.
    auto withTrails = drawInTurns(3, kHGLProfile3_2Core, true);
    expectPicture(withTrails[2], withTrails[0], "the first with trails", 0);
    EXPECT_TRUE(log.take().empty());
}
