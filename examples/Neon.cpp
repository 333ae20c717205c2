// Draws a neon sign on a brick wall above wet ground, and saves the picture.
#include "ZandorKit/Vorlane.h"

#include <cmath>

// White letters with a coloured edge, and three lamps that colour the wall. x moves past them.
static HBRef<VORNode> write(const HBRef<HBString>& word, const HBRef<HGColor>& color, double* x)
{
    auto text = VORText::textWithString(word, 0.08);
    text->setFont(HTFontCreate("DejaVu Sans"_hb, 1));
    text->setFlatness(0.002); // round letters
    text->setChamferRadius(0.04);
    text->firstMaterial()->setLightingModelName(VORLightingModelConstant);
    text->firstMaterial()->diffuse()->setContents(color);
    text->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointSurface, R"(
        _surface.diffuse.rgb += .8 * smoothstep(.6, 1., dot(_surface.normal, _surface.view));)"_hb}}));
    auto node = VORNode::nodeWithGeometry(text);
    node->setPosition({*x + 0.2, 0, 0});
    *x += text->textSize().width + 0.4;
    for (int i = 1; i < 6; i += 2) {
        auto lamp = VORNode::node();
        lamp->setLight(VORLight::light());
        lamp->light()->setType(VORLightTypeOmni);
        lamp->light()->setColor(color);
        lamp->light()->setAttenuationEnd(3); // as far as it shines
        lamp->setPosition({text->textSize().width * i / 6, 0.35, 0.3});
        node->addChildNode(lamp);
    }
    return node;
}

// A normal map: red and green say how far the water leans to either side.
static HBRef<HGImage> makeRipples()
{
    std::vector<uint8_t> pixels;
    for (int i = 0; i < 64 * 64; i++) {
        double x = i % 64 * 0.0982, y = i / 64 * 0.0982; // up to a full turn
        auto red = uint8_t(128 + 40 * std::sin(3 * x + 2 * std::sin(2 * y)));
        auto green = uint8_t(128 + 40 * std::sin(5 * y + 2 * std::sin(x)));
        pixels.insert(pixels.end(), {red, green, 255, 255});
    }
    return HGImageCreate({64, 64, 64 * 4}, pixels.data(), int64_t(pixels.size()));
}

int main()
{
    auto bricks = VORPlane::planeWithWidth(16, 6);
    bricks->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointSurface, R"(
        vec2 place = _surface.diffuseTexcoord * vec2(32., 36.);
        place.x += .5 * mod(floor(place.y), 2.);
        vec2 brick = floor(place), edge = 2. * fract(place) - 1.;
        float shade = .7 + .2 * sin(dot(brick, vec2(12.9, 78.2)));
        float mortar = max(smoothstep(.92, .96, abs(edge.x)), smoothstep(.84, .92, abs(edge.y)));
        _surface.diffuse.rgb = mix(shade * vec3(1., .8, .75), vec3(.3), mortar);
        _surface.normal.xy += edge * smoothstep(vec2(.85, .7), vec2(1.), abs(edge));)"_hb}}));
    auto wall = VORNode::nodeWithGeometry(bricks);
    wall->setPosition({0, 3, 0});

    auto water = VORFloor::floor();
    water->firstMaterial()->diffuse()->setContents(HGColorCreate(0.15, 0.15, 0.18, 1));
    water->firstMaterial()->normal()->setContents(makeRipples());
    water->setReflectivity(0.9);
    water->setReflectionJittering(0.025);
    auto ground = VORNode::nodeWithGeometry(water);
    ground->setScale({0.01, 0.01, 0.01}); // a picture on a floor is 100 wide

    double width = 0;
    auto sign = VORNode::node();
    sign->addChildNode(write("Hello"_hb, HGColorCreate(1, 0.1, 0.4, 1), &width));
    sign->addChildNode(write("world"_hb, HGColorCreate(0.1, 0.5, 1, 1), &width));
    sign->setPosition({-width / 2, 0.7, 0.2});
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->camera()->setYFov(40);
    eye->setPosition({0, 1, std::max(6., width)}); // sees the whole sign
    eye->setRotation({1, 0, 0, -0.14});

    auto scene = VORScene::scene();
    for (auto& node : {wall, ground, sign, eye})
        scene->rootNode()->addChildNode(node);

    auto glow = HBDictionaryCreate({{"fs-blur"_hb, kHBTrue}}); // of what is nearly white
    auto renderer = VORRenderer::offscreenRendererWithSize({640, 360}, nullptr, glow);
    renderer->setScene(scene);
    renderer->setJitteringEnabled(true); // smooth edges
    auto picture = renderer->copySnapshotWithSize({640, 360});
    auto file = picture ? HGImageCopyEncoded(picture, HGFileFormat::PNG) : nullptr;
    return file && HBFileWrite("neon.png", file) ? 0 : 1;
}
