/*
 * Builds a scene of 300 balls in C++, evaluates a script file that must give a scene as its
 * result, and compares pictures of the two. Both scenes go through the same drawing function, with
 * the same size and a clock set ahead of now, so that the scenes are the only thing that can
 * differ.
 */
#include "GLPicture.h"
#include "ScriptContext.h"
#include "StoredFiles.h"

#include <gtest/gtest.h>

// What examples/Flower.js makes, three seconds later.
static HBRef<VORScene> makeOpenFlower()
{
    auto scene = VORScene::scene();
    auto addNode = [&](const VORVector3& position) {
        auto node = VORNode::node();
        node->setPosition(position);
        scene->rootNode()->addChildNode(node);
        return node;
    };
    for (int number = 0; number < 300; number++) {
        // The square root keeps the balls about equally dense from the middle outwards, as the
        // area grows in step with the number: ball 100 lies 1.5 from the middle, ball 299 about
        // 2.59.
        double far = 0.15 * std::sqrt(number), angle = 2.4 * number;
        auto ball = addNode({far * std::cos(angle), far * std::sin(angle), std::cos(far)});
        auto sphere = VORSphere::sphereWithRadius(0.05 + number * 0.0003);
        sphere->setSegmentCount(24);
        sphere->firstMaterial()->diffuse()->setContents(HGColorCreate(1, 1 - number / 300.0, 0.2));
        ball->setGeometry(sphere);
    }
    addNode({0, 0, 5})->setCamera(VORCamera::camera());
    auto light = VORLight::light();
    light->setType("omni"_hb);
    addNode({-5, 5, 9})->setLight(light);
    return scene;
}

static HBRef<HGImage> draw(const HBRef<VORScene>& scene)
{
    auto renderer = VORRenderer::offscreenRendererWithSize({240, 180});
    renderer->setScene(scene);
    renderer->setSystemTime(HBClockNow() + 3);
    return renderer->copySnapshotWithSize({240, 180});
}

TEST(Flower, LooksAsIfItWereWrittenInCpp)
{
    ScriptContext scripts(false);
    auto text = HBFileRead(storedFile("../examples/Flower.js"));
    ASSERT_TRUE(text);
    // The length is given explicitly, because the bytes of a file need not end with a zero.
    auto result =
        scripts.evaluate({reinterpret_cast<const char*>(text->bytes()), size_t(text->length())});
    ASSERT_TRUE(result) << scripts.errors;
    auto scene = result->objectValueOfClass<VORScene>();
    ASSERT_TRUE(scene);
    expectPicture(draw(scene), draw(makeOpenFlower()), "flower");
}
