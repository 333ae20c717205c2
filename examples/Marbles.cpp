// Marbles in a row, the third one in focus, and a lamp that glows. Saves the picture.
#include "ZandorKit/Vorlane.h"

// Builds a scene of seven marbles, a small sphere of constant colour and a camera with depth of
// field, then renders it once without a window and writes a PNG. The exit code is 1 if the
// picture, its encoding or the file fails.
int main()
{
    auto scene = VORScene::scene();
    for (int i = 0; i < 7; i++) {
        auto marble = VORNode::nodeWithGeometry(VORSphere::sphereWithRadius(0.5));
        marble->geometry()->firstMaterial()->diffuse()->setContents(
            HGColorCreate(0.9 - 0.1 * i, 0.2, 0.1 + 0.1 * i, 1));
        // The marbles run away from the eye in steps of 2. The one with i = 2 has z = 0, and the
        // eye stands at z = 10, which gives the focal distance of 10 below.
        marble->setPosition({i * 1.1 - 2, 0, 4 - i * 2.0});
        scene->rootNode()->addChildNode(marble);
    }
    auto lamp = VORNode::nodeWithGeometry(VORSphere::sphereWithRadius(0.3));
    // Drawn in its plain colour without shading. No light is attached, so it doesn't light the
    // marbles.
    lamp->geometry()->firstMaterial()->setLightingModelName(VORLightingModelConstant);
    lamp->setPosition({-0.9, 1.1, 0});
    scene->rootNode()->addChildNode(lamp);

    auto camera = VORCamera::camera();
    camera->setYFov(25);
    camera->setFocalDistance(10); // the third marble
    camera->setFocalSize(2);
    camera->setAperture(0.5);
    camera->setFocalBlurRadius(10); // pixels
    auto eye = VORNode::node();
    eye->setCamera(camera);
    eye->setPosition({0, 0.4, 10});
    scene->rootNode()->addChildNode(eye);

    auto renderer = VORRenderer::offscreenRendererWithSize({640, 360}, nullptr,
        HBDictionaryCreate({{"fs-blur"_hb, HBBooleanFor(true)}, {"SMAA"_hb, HBBooleanFor(true)}}));
    renderer->setScene(scene);
    renderer->setAutoenablesDefaultLighting(true);
    auto picture = renderer->copySnapshotWithSize({640, 360});
    auto file = picture ? HGImageCopyEncoded(picture, HGFileFormat::PNG) : nullptr;
    return file && HBFileWrite("marbles.png", file) ? 0 : 1;
}
