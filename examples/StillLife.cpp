// A box on a floor that reflects it, under a spot light. Saves the picture.
#include "ZandorKit/Vorlane.h"

// Sets up the objects, renders a single frame off screen and encodes it as PNG. Lamp and eye are
// given only a position; a constraint on the box turns both towards it, so the box must exist
// before them. The exit code is 1 if rendering, encoding or writing fails.
int main()
{
    auto floor = VORNode::nodeWithGeometry(VORFloor::floor());
    auto box = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0));
    box->geometry()->firstMaterial()->diffuse()->setContents(HGColorCreate(0.9, 0.3, 0.1, 1));
    // Half the box is 0.5, so it floats 0.2 above the floor, apart from its reflection.
    box->setPosition({0, 0.7, 0});

    auto light = VORLight::light();
    light->setType(VORLightTypeSpot);
    light->setCastsShadow(true);
    light->setZNear(5); // the closer around the scene, the darker the shadow
    // The lamp is about 7.3 from the box, well between the two limits.
    light->setZFar(12);
    auto lamp = VORNode::node();
    lamp->setLight(light);
    lamp->setPosition({3, 5, 5});
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 2, 6});
    for (auto& node : {lamp, eye})
        node->setConstraints({VORLookAtConstraint::lookAtConstraintWithTarget(box)});

    auto scene = VORScene::scene();
    for (auto& node : {floor, box, lamp, eye})
        scene->rootNode()->addChildNode(node);
    auto renderer = VORRenderer::offscreenRendererWithSize({640, 360});
    renderer->setScene(scene);
    auto picture = renderer->copySnapshotWithSize({640, 360});
    auto file = picture ? HGImageCopyEncoded(picture, HGFileFormat::PNG) : nullptr;
    return file && HBFileWrite("still-life.png", file) ? 0 : 1;
}
