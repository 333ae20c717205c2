// Draws two rings before a string of pearls, through a lens that blurs what is far, and saves the
// picture.
#include "ZandorKit/Vorlane.h"

#include <cmath>
#include <numbers>

// Metal shows what is around it: here a sky that is brightest at the horizon, a dark floor, and a
// lamp on the left. What is seen brightly loses its colour.
static HBRef<VORNode> makeRing(const HBRef<HGColor>& color)
{
    auto ring = VORTorus::torusWithRingRadius(0.6, 0.07);
    // The shader mirrors the surroundings by the surface normal, so a coarse ring would show its
    // corners in the reflections as well as in its outline.
    ring->setRingSegmentCount(120);
    ring->setPipeSegmentCount(24);
    ring->firstMaterial()->diffuse()->setContents(color);
    // Below the horizon light is .1, just above it about 1.2, and it falls towards .35 overhead.
    // The exponent 1.6 - light fades the colour: a blue of .3 becomes about .16 where light is .1,
    // but .62 where it is 1.2. The diffuse colour is cut to a tenth only after the emission has
    // been taken from it; the other way round the metal would turn dark.
    ring->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointSurface, R"(
        vec3 seen = reflect(-_surface.view, _surface.normal);
        float up = dot(seen, vec3(0., .85, .5)), lamp = smoothstep(.72, .88, -seen.x);
        float light = mix(.1, mix(1.3, .35, up), smoothstep(-.08, .08, up)) + .4 * lamp;
        _surface.emission.rgb = light * pow(_surface.diffuse.rgb, vec3(1.6 - light));
        _surface.diffuse.rgb *= .1;)"_hb}}));
    return VORNode::nodeWithGeometry(ring);
}

int main()
{
    auto gold = makeRing(HGColorCreate(1, 0.7, 0.3, 1));
    // The quarter turn stands the ring upright. Its outer radius is 0.6 + 0.07, so at a height of
    // 0.67 it just touches the floor.
    gold->setPosition({-0.2, 0.67, 0});
    gold->setRotation({1, 0, 0.25, std::numbers::pi / 2});
    auto silver = makeRing(HGColorCreate(0.85, 0.87, 0.92, 1));
    // This ring lies almost flat. Tilted by 0.14, its lowest point is 0.6 * sin(0.14) + 0.07,
    // about 0.154, below its centre, so 0.155 rests it on the floor.
    silver->setPosition({0.3, 0.155, 0.1});
    silver->setRotation({0, 0, 1, -0.14});

    auto floor = VORFloor::floor();
    floor->firstMaterial()->diffuse()->setContents(HGColorCreate(0.11, 0.15, 0.24, 1));
    floor->setReflectivity(0.5);
    floor->setReflectionFalloffEnd(1.2);

    auto lamp = VORNode::node();
    lamp->setLight(VORLight::light());
    lamp->light()->setType(VORLightTypeSpot);
    lamp->light()->setSpotOuterAngle(100);
    lamp->light()->setCastsShadow(true);
    lamp->light()->setShadowRadius(5); // soft
    // The lamp is about 5.1 away from the gold ring, so the range from 3 to 9 has room for the
    // rings on both sides. Moving the lamp means choosing both limits again.
    lamp->light()->setZNear(3);
    lamp->light()->setZFar(9);
    lamp->setPosition({-2, 5, 2});
    lamp->setConstraints({VORLookAtConstraint::lookAtConstraintWithTarget(gold)});

    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->camera()->setYFov(28);
    eye->camera()->setFocalDistance(4.1); // the rings
    eye->camera()->setFocalSize(2);
    eye->camera()->setAperture(0.3);
    eye->camera()->setFocalBlurRadius(8); // pixels
    eye->setPosition({0.05, 2.6, 4});
    eye->setRotation({1, 0, 0, -0.5});

    auto scene = VORScene::scene();
    for (auto& node : {VORNode::nodeWithGeometry(floor), gold, silver, lamp, eye})
        scene->rootNode()->addChildNode(node);
    // All 80 nodes share this one geometry, so a change to its material changes every pearl.
    auto pearl = VORSphere::sphereWithRadius(0.1);
    pearl->setSegmentCount(16);
    pearl->firstMaterial()->diffuse()->setContents(HGColorCreate(0.9, 0.82, 0.78, 1));
    pearl->firstMaterial()->emission()->setContents(HGColorCreate(0.25, 0.2, 0.2, 1));
    VORVector3 place{-4.2, 0.1, -1.6};
    for (int i = 0; i < 80; i++) {
        double heading = 1.6 * std::sin(i * 0.25); // the string winds like a river
        // Each step is 0.2 long whatever the heading, and a pearl is 0.2 wide, so neighbours
        // touch. The height stays at the radius, 0.1, which keeps the string on the floor.
        place = place + VORVector3{0.2 * std::cos(heading), 0, -0.2 * std::sin(heading)};
        auto node = VORNode::nodeWithGeometry(pearl);
        node->setPosition(place);
        scene->rootNode()->addChildNode(node);
    }

    auto renderer = VORRenderer::offscreenRendererWithSize({640, 360});
    renderer->setScene(scene);
    renderer->setJitteringEnabled(true); // smooth edges
    auto picture = renderer->copySnapshotWithSize({640, 360});
    auto file = picture ? HGImageCopyEncoded(picture, HGFileFormat::PNG) : nullptr;
    return file && HBFileWrite("rings.png", file) ? 0 : 1;
}
