// Balls, boxes and cylinders are their own mirror images: whoever mirrors them sees no difference.
// Nor does whoever is mirrored with all the world.

#include "GLPicture.h"
#include "GLProfiles.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Controllers/CharacterFixtures.h"

#include <functional>

namespace {

// What gets a scale of kMirror: nothing, each thing on its own, or the root node with lamp and eye
// below it.
enum class Mirrored { Nothing, Things, World };

// One negative axis makes the determinant -1, which turns the winding of triangles round:
// clockwise becomes counterclockwise. A renderer that doesn't allow for it would cull the near
// sides and show the far ones.
constexpr VORVector3 kMirror{-1, 1, 1};

// Three things above the ground, a lamp and an eye.
struct Setting {
    // The things are added through addThing(), which reads `mirrored`. A later change that adds
    // more of them gets them mirrored in the same way.
    Setting(Mirrored mirrored, int32_t profile)
        : mirrored(mirrored)
        , isCore(profile == kHGLProfile3_2Core)
    {
        if (mirrored == Mirrored::World)
            scene->rootNode()->setScale(kMirror);
        lamp->setLight(VORLight::light());
        lamp->light()->setType(VORLightTypeOmni);
        lamp->setPosition({2, 4, 3});
        eye->setCamera(VORCamera::camera());
        eye->setPosition({0, 1, 4});
        for (const HBRef<VORNode>& node : {group, lamp, eye})
            scene->rootNode()->addChildNode(node);
        addThing(VORSphere::sphereWithRadius(0.5), {-1.1, 0.7, 0});
        addThing(VORBox::boxWithWidth(0.8, 0.8, 0.8, 0), {0, 0.8, 0});
        addThing(VORCylinder::cylinderWithRadius(0.4, 0.9), {1.1, 0.8, 0});
    }

    HBRef<VORNode> addThing(const HBRef<VORGeometry>& shape, const VORVector3& place)
    {
        auto node = VORNode::nodeWithGeometry(shape);
        node->setPosition(place);
        node->setRotation({1, 0.5, 0, 0.6});
        // Scale comes before rotation and position in a node's transform, so a thing is mirrored
        // along its own x axis. Being symmetric there, it must look the same although it is
        // turned.
        if (mirrored == Mirrored::Things)
            node->setScale(kMirror);
        group->addChildNode(node);
        things.push_back(node);
        return node;
    }
    void addFloor(double reflectivity = 0) const
    {
        auto floor = VORFloor::floor();
        floor->setReflectivity(reflectivity);
        // Hangs from the root and not from the group, so filters on the group and its flattening
        // leave the floor alone.
        scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(floor));
    }
    template <class Block> void changeMaterials(Block&& block) const
    {
        for (const HBRef<VORNode>& thing : things)
            block(thing->geometry()->firstMaterial());
    }

    const Mirrored mirrored;
    const bool isCore;
    HBRef<VORScene> scene = VORScene::scene();
    HBRef<VORNode> group = VORNode::node(), lamp = VORNode::node(), eye = VORNode::node();
    std::vector<HBRef<VORNode>> things;
};

void removeNormals(Setting& setting)
{
    for (const HBRef<VORNode>& thing : setting.things) {
        auto shape = thing->geometry();
        std::vector<HBRef<VORGeometryElement>> elements;
        for (int64_t i = 0; i < shape->geometryElementCount(); i++)
            elements.push_back(shape->geometryElementAtIndex(i));
        auto bare = VORGeometry::geometryWithSources(
            shape->geometrySourcesForSemantic(VORGeometrySourceSemanticVertex),
            HBArrayOf<VORGeometryElement>(elements));
        bare->setFirstMaterial(shape->firstMaterial());
        thing->setGeometry(bare);
    }
}

// Colours are places on the surface: those of the far side differ.
void setProgram(Setting& setting)
{
    auto program = VORProgram::program();
    // A core context takes no attribute, varying or gl_FragColor, and a legacy one may not know
    // version 150, so the same program is written twice. `depth` is the z of the place as the eye
    // sees it.
    program->setVertexShader(setting.isCore
            ? "#version 150\nin vec4 place; uniform mat4 all, turn; out vec3 depth;\n"
              "void main() { gl_Position = all * place; depth = (turn * place).zzz; }"_hb
            : "attribute vec4 place; uniform mat4 all, turn; varying vec3 depth;\n"
              "void main() { gl_Position = all * place; depth = (turn * place).zzz; }"_hb);
    // fract() repeats the colours with each unit of depth: -3.4 gives 0.6 and -4.2 gives 0.8, so a
    // near and a far side can be told apart.
    program->setFragmentShader(setting.isCore
            ? "#version 150\nin vec3 depth; out vec4 color;\n"
              "void main() { color = vec4(fract(depth), 1.); }"_hb
            : "varying vec3 depth;\nvoid main() { gl_FragColor = vec4(fract(depth), 1.); }"_hb);
    program->setSemantic(VORGeometrySourceSemanticVertex, "place"_hb);
    program->setSemantic(VORModelViewProjectionTransform, "all"_hb);
    program->setSemantic(VORModelViewTransform, "turn"_hb);
    setting.changeMaterials([&](const auto& material) { material->setProgram(program); });
}

// Of equal ones every second is mirrored. They are drawn together.
void addSixty(Setting& setting)
{
    auto shape = VORBox::boxWithWidth(0.2, 0.2, 0.2, 0);
    for (int i = 0; i < 60; i++) {
        // Ten in a row, six rows: number 37 is in column 7 of row 3, at x 1.0 and y 1.2. The
        // second division is one of integers, so a row keeps one height.
        auto thing = setting.addThing(shape, {i % 10 * 0.4 - 1.8, i / 10 * 0.4, 0.6});
        // addThing() has mirrored them if things are to be mirrored; the odd ones are set back
        // here. In the other two settings this changes nothing.
        if (i % 2)
            thing->setScale({1, 1, 1});
    }
}

void flatten(Setting& setting)
{
    // Flushed first, so that the clone is made of a tree whose changes have been applied.
    VORTransaction::flush();
    auto flat = setting.group->flattenedClone();
    // setting.group is out of the scene from here on; changes to it would no longer show.
    setting.scene->rootNode()->replaceChildNode(setting.group, flat);
}

void castShadows(Setting& setting)
{
    setting.addFloor();
    auto light = setting.lamp->light();
    light->setType(VORLightTypeSpot);
    light->setSpotOuterAngle(90);
    light->setCastsShadow(true);
    light->setZNear(1);
    light->setZFar(12);
    // Turns the lamp toward the things, since a spot has a direction, unlike the omni light it
    // was. The origin is about 5.4 away from the lamp at (2, 4, 3), between the near 1 and the far
    // 12.
    setting.lamp->setConstraints({VORLookAtConstraint::lookAtConstraintWithTarget(setting.group)});
}

void showOnScreen(Setting& setting)
{
    auto layer = VORLayer::layer();
    layer->setBounds({0, 0, 64, 64});
    layer->setBackgroundColor(HGColorCreate(0.2, 0.3, 0.4));
    // The layer must get the scene before setting.scene is replaced at the end.
    layer->setScene(setting.scene);
    // The room is the same in all three settings; only the scene in the layer is mirrored. The
    // profile matters to setProgram alone, which the room doesn't use.
    Setting room(Mirrored::Nothing, 0);
    room.group->removeFromParentNode();
    room.addFloor(0.5);
    auto screen = VORPlane::planeWithWidth(3, 2);
    // Constant lighting keeps the lamp of the room out of the layer's colours.
    screen->firstMaterial()->setLightingModelName(VORLightingModelConstant);
    screen->firstMaterial()->diffuse()->setContents(layer);
    auto node = VORNode::nodeWithGeometry(screen);
    node->setPosition({0, 1.1, 0});
    room.scene->rootNode()->addChildNode(node);
    setting.scene = room.scene;
}

// `change` works on the Setting, while `effect` and `samples` go to the renderer. A case may leave
// those two out.
struct Case {
    const char* name;
    std::function<void(Setting&)> change;
    HBString* effect = ""_hb;
    int64_t samples = 0;
};

const Case kCases[] = {
    {"plain", [](Setting&) {}},
    {"double-sided",
        [](Setting& s) {
            s.changeMaterials([](const auto& material) { material->setDoubleSided(true); });
        }},
    {"as double-sided points",
        [](Setting& s) {
            for (const HBRef<VORNode>& thing : s.things) {
                auto plane = VORPlane::planeWithWidth(0.8, 0.8);
                plane->setPrimitiveType(VORGeometryPrimitiveTypePoint);
                plane->firstMaterial()->setDoubleSided(true);
                thing->setGeometry(plane);
            }
        }},
    {"transparent",
        [](Setting& s) {
            s.changeMaterials([](const auto& material) { material->setTransparency(0.5); });
        }},
    {"without normals", removeNormals},
    {"with a modifier",
        [](Setting& s) {
            // Without abs() the negative parts of a normal would come out as 0. The sign of a
            // normal is therefore not tested here.
            auto modifiers = HBDictionaryCreate({{VORShaderModifierEntryPointSurface,
                "_surface.diffuse.rgb = abs(_surface.normal);"_hb}});
            s.changeMaterials(
                [&](const auto& material) { material->setShaderModifiers(modifiers); });
        }},
    {"with a program of their own", setProgram},
    {"sixty", addSixty},
    {"flattened", flatten},
    {"above a floor", [](Setting& s) { s.addFloor(0.5); }},
    {"with a shadow", castShadows},
    {"blurred", [](Setting& s) { s.group->setFilters({HFFilterCreate("GaussianBlur"_hb)}); }},
    {"with ambient occlusion", [](Setting& s) { s.addFloor(); }, "SSAO"_hb},
    {"glowing", [](Setting& s) { s.addFloor(); }, "fs-blur"_hb},
    {"out of focus",
        [](Setting& s) {
            s.eye->camera()->setFocalDistance(2);
            s.eye->camera()->setFocalBlurRadius(3);
        }},
    {"with samples", [](Setting&) {}, ""_hb, 4},
    {"without perspective",
        [](Setting& s) {
            s.eye->camera()->setUsesOrthographicProjection(true);
            s.eye->camera()->setOrthographicScale(2);
        }},
    {"in a layer above a floor", showOnScreen},
};

class MirrorImages : public testing::TestWithParam<int32_t> {
protected:
    HBRef<VORRenderer> makeRenderer(HBString* effect = ""_hb, int64_t samples = 0) const
    {
        auto options = HBDictionaryCreate(
            {{effect, kHBTrue}, {VORRendererOffscreenSampleCount, HBNumberCreate(samples).get()}});
        auto context = HGLContextCreate(HGLPixelFormatChoose(GetParam(), 24, 8, 0).get());
        return VORRenderer::offscreenRendererWithSize({64, 64}, context, options);
    }
};

} // namespace

INSTANTIATE_TEST_SUITE_P(
    , MirrorImages, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

TEST_P(MirrorImages, LookLikeTheirOriginals)
{
    for (const auto& [name, change, effect, samples] : kCases) {
        auto renderer = makeRenderer(effect, samples);
        HBRef<HGImage> expected;
        // Nothing has to come first: its picture is what the other two are compared with. The
        // renderer stays the same through all three, while each has a Setting of its own.
        for (Mirrored mirrored : {Mirrored::Nothing, Mirrored::Things, Mirrored::World}) {
            Setting setting(mirrored, GetParam());
            change(setting);
            renderer->setScene(setting.scene);
            auto picture = renderer->copySnapshotWithSize({64, 64});
            if (!expected)
                expected = picture;
            bool isWorld = mirrored == Mirrored::World;
            expectPicture(picture, expected, name + std::string(isWorld ? " in a mirror" : ""), 1);
        }
    }
}

// Two joints bend a tube where they are, wherever its own node is.
static Character makeBentTube()
{
    HBRef<ZDRMesh> mesh =
        ZDRGeometryGetMesh(VORTube::tubeWithInnerRadius(0.4, 0.7, 2)->geometryRef().get());
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
    std::vector<Influences> influences;
    // The comparison gives the joint's index: heights up to 0 follow joint 0, those above it joint
    // 1.
    for (int64_t i = 0; i < positions.count(); i++)
        influences.push_back({{positions.vector3(i).y > 0, 1.f}});
    Character tube(mesh, 2, influences);
    ZDRGeometryAppendMaterial(
        tube.node->geometry, makeMaterial(kRed, kZDRLightingModelLambert).get());
    moveTo(tube.skeleton, {0, 1, 0});
    turn(tube.joints[0], {0.4, 0.2, 0});
    turn(tube.joints[1], {0, 0, 0.4});
    return tube;
}

TEST_P(MirrorImages, OfCharactersStandWhereTheirJointsAre)
{
    for (auto [isBentByTheProcessor, isDoubleSided] :
        {std::pair(false, false), {false, true}, {true, false}, {true, true}}) {
        Setting setting(Mirrored::Nothing, GetParam());
        setting.group->removeFromParentNode();
        Character tube = makeBentTube();
        ZDRSkinnerSetForcesSoftwareRendering(tube.skinner, isBentByTheProcessor);
        auto body = VORNode::nodeWithNodeRef(tube.node);
        body->geometry()->firstMaterial()->setDoubleSided(isDoubleSided);
        setting.scene->rootNode()->addChildNode(body);
        // Tube and joints are siblings, so scaling the one leaves the other as it is.
        setting.scene->rootNode()->addChildNode(VORNode::nodeWithNodeRef(tube.skeleton));
        auto renderer = makeRenderer();
        renderer->setScene(setting.scene);
        auto look = [&] {
            auto picture = renderer->copySnapshotWithSize({64, 64});
            // The hit is looked for in the middle of the picture. If there is none, the
            // expectation fails and a zero place is returned, so at(0) isn't called on an empty
            // array.
            auto hits = renderer->hitTest({32, 32}, {64, 64});
            EXPECT_GT(hits.count(), 0);
            return std::pair(picture, hits.count() ? hits.at(0)->worldCoordinates() : VORVector3{});
        };
        auto [expected, place] = look();
        // A skin takes its place from its joints and not from its own node, so neither the picture
        // nor the place that was hit may change. The negative scale must not mislead the choice of
        // front sides either.
        body->setScale(kMirror);
        auto [picture, placeInMirror] = look();
        expectPicture(picture, expected, "character", 1);
        expectNear(placeInMirror, place);
    }
}
