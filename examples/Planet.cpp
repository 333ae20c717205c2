// Draws a planet with its rings and saves the picture.
#include "ZandorKit/Vorlane.h"

// A few lines of GLSL colour each pixel of the shape.
static HBRef<VORNode> paint(const HBRef<VORGeometry>& shape, HBString* code)
{
    // The modifier belongs to the geometry, so nodes that shared this shape would share the
    // painting too.
    shape->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointSurface, code}}));
    return VORNode::nodeWithGeometry(shape);
}

int main()
{
    // The colour depends on y alone, so the bands run round the sphere. The waves add at most .3 +
    // .2 to the middle of .5, which keeps band within 0 and 1 for mix.
    auto planet = paint(VORSphere::sphereWithRadius(1), R"(
        float y = _surface.diffuseTexcoord.y;
        float band = .5 + .3 * sin(y * 40.) + .2 * sin(y * 97. + sin(y * 31.));
        _surface.diffuse.rgb = mix(vec3(.85, .5, .3), vec3(1., .9, .7), band);)"_hb);
    // The axis leans between x and z, and the angle is in radians: 0.5 is about 29 degrees. The
    // rings are a child of the planet and tilt with it.
    planet->setRotation({2, 0, -1, 0.5});
    planet->addChildNode(paint(VORTube::tubeWithInnerRadius(1.3, 2.3, 0.001), R"(
        #pragma transparent
        float r = length(_surface.diffuseTexcoord - .5);
        _surface.diffuse = vec4(1., .9, .7, .5 + .3 * sin(r * 130.) * sin(r * 50.));)"_hb));

    auto light = VORLight::light();
    light->setType(VORLightTypeOmni);
    auto sun = VORNode::node();
    sun->setLight(light);
    sun->setPosition({-8, 8, 8});
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 0, 4});

    auto scene = VORScene::scene();
    for (auto& node : {planet, sun, eye})
        scene->rootNode()->addChildNode(node);

    auto renderer = VORRenderer::offscreenRendererWithSize({640, 360});
    renderer->setScene(scene);
    renderer->setJitteringEnabled(true); // smooth edges
    auto picture = renderer->copySnapshotWithSize({640, 360});
    auto file = picture ? HGImageCopyEncoded(picture, HGFileFormat::PNG) : nullptr;
    return file && HBFileWrite("planet.png", file) ? 0 : 1;
}
