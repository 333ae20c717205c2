// Draws a chart of the highest mountain of each continent, and saves the picture.
#include "ZandorKit/Vorlane.h"

// Turns a table of names and heights into a row of cones with labels, lights them and writes one
// picture. For each entry main adds the three nodes made by `raise` and `write`: the mountain, its
// name on the ground in front and its height above the peak. The number of entries also sets where
// the row starts and how far away the eye stands, so the table can grow without other changes.
static constexpr std::pair<const char*, int> kMountains[] = {{"Denali", 6190}, {"Vinson", 4892},
    {"Aconcagua", 6961}, {"Kilimanjaro", 5895}, {"Elbrus", 5642}, {"Everest", 8849},
    {"Puncak Jaya", 4884}}; // metres, from west to east
// 2900 metres are one unit, so 8849 metres stand 3.05 high. kCount is a double because std::max
// below needs two arguments of one type.
static constexpr double kCount = std::size(kMountains), kScale = 1 / 2900.;

// A cone that GLSL gives ridges, flat faces, and the colours of its heights.
static HBRef<VORNode> raise(double metres, double x)
{
    auto shape = VORCone::coneWithTopRadius(0, metres / 6500, metres * kScale);
    // The ridges come from moving vertices, so the cone needs enough of them around and along its
    // height.
    shape->setRadialSegmentCount(36);
    shape->setHeightSegmentCount(12);
    // The sine's absolute value repeats every half wave, so 2.5 gives five valleys around the cone
    // and no seam where atan jumps by a full circle. Adding the metres shifts them, so the
    // mountains differ. The width varies between 0.7 and 1.1 of the cone's.
    auto ridges = R"(
        uniform float metres;
        vec4 p = _geometry.position;
        float valley = abs(sin(2.5 * atan(p.x, p.z) + metres + .4 * sin(3. * p.y + metres)));
        _geometry.position.xz *= 1.1 - .4 * valley;)"_hb;
    // Halfway up a mountain of 8849 metres the height is about 4424, past 4300 and so fully white.
    // The cross product of the derivatives is the normal of the flat triangle, in place of the
    // smooth one.
    auto colours = R"(
        uniform float metres;
        float height = metres * (1. - _surface.diffuseTexcoord.y);
        vec3 rock = mix(vec3(.4, .62, .36), vec3(.68, .62, .58), smoothstep(500., 3000., height));
        _surface.diffuse.rgb = mix(rock, vec3(1.), smoothstep(3500., 4300., height));
        _surface.normal = normalize(cross(dFdx(_surface.position), dFdy(_surface.position)));)"_hb;
    shape->setShaderModifiers(HBDictionaryCreate({{VORShaderModifierEntryPointGeometry, ridges},
        {VORShaderModifierEntryPointSurface, colours}}));
    // Feeds the uniform that both pieces of GLSL declare; the name must match theirs.
    shape->setValue(metres, "metres"_hb);
    auto node = VORNode::nodeWithGeometry(shape);
    // The cone's origin is in its middle, so half its height lifts the foot to the ground.
    node->setPosition({x, metres * kScale / 2, 0});
    return node;
}

static HBRef<VORNode> write(const std::string& words, double size, VORVector3 middle)
{
    auto text = VORText::textWithString(HBStringCreate(words), size / 12);
    text->setFont(HTFontCreate("DejaVu Sans Bold"_hb, size));
    text->setFlatness(size / 200); // round letters
    text->firstMaterial()->diffuse()->setContents(HGColorCreate(0.15, 0.2, 0.3, 1));
    auto node = VORNode::nodeWithGeometry(text);
    // Text starts at its left edge; going back by half its width centres it on x.
    node->setPosition({middle.x - text->textSize().width / 2, middle.y, middle.z});
    return node;
}

int main()
{
    auto floor = VORFloor::floor();
    floor->firstMaterial()->setLightingModelName(VORLightingModelConstant); // but for shadows
    floor->firstMaterial()->diffuse()->setContents(HGColorCreate(0.93, 0.94, 0.96, 1));
    floor->setReflectivity(0);
    auto ground = VORNode::nodeWithGeometry(floor);
    auto sun = VORNode::node();
    sun->setLight(VORLight::light());
    sun->light()->setType(VORLightTypeSpot);
    sun->light()->setCastsShadow(true);
    sun->light()->setShadowColor(HGColorCreate(0.15, 0.2, 0.35, 0.5));
    sun->light()->setShadowRadius(4); // soft
    // The sun is about 30.7 from the ground's origin, so 24 to 37 encloses the row and spends the
    // shadow map's depth on it alone.
    sun->light()->setZNear(24);
    sun->light()->setZFar(37);
    sun->setPosition({-16, 20, 17});
    sun->setConstraints({VORLookAtConstraint::lookAtConstraintWithTarget(ground)});
    auto sky = VORNode::node(); // light from the other side
    sky->setLight(VORLight::light());
    sky->light()->setType(VORLightTypeDirectional);
    sky->light()->setColor(HGColorCreate(0.55, 0.58, 0.65, 1));
    sky->setRotation({0, 1, 0, 0.9});
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->camera()->setYFov(16);
    eye->setPosition(VORVector3{0, 9, 19} * std::max(1., kCount / 7)); // seven fit there
    // From 9 up and 19 back this looks at a point about 1.2 above the ground in the row, not at
    // its foot.
    eye->setRotation({1, 0, 0, -0.39});

    auto scene = VORScene::scene();
    for (auto& node : {ground, sun, sky, eye})
        scene->rootNode()->addChildNode(node);
    // Half of the step of 1.34 for each gap centres the row: seven mountains run from -4.02 to
    // 4.02.
    double x = -0.67 * (kCount - 1);
    for (auto [name, metres] : kMountains) {
        for (auto& node : {raise(metres, x), write(name, 0.19, {x, 0, 1.8}),
                 write(std::to_string(metres) + " m", 0.26, {x, metres * kScale + 0.08, 0})})
            scene->rootNode()->addChildNode(node);
        x += 1.34;
    }

    auto renderer = VORRenderer::offscreenRendererWithSize({640, 360});
    renderer->setScene(scene);
    renderer->setJitteringEnabled(true); // smooth edges
    auto picture = renderer->copySnapshotWithSize({640, 360});
    auto file = picture ? HGImageCopyEncoded(picture, HGFileFormat::PNG) : nullptr;
    return file && HBFileWrite("mountains.png", file) ? 0 : 1;
}
