// A scene is described by numbers: which choice each of its things has made for each aspect below.
// Scenes of the same numbers look alike, whatever has happened in them.

#include "Host/Base/HBClock.h"
#include "Host/Base/HBQueue.h"
#include "ZandorKit/Vorlane.h"

#include "GLPicture.h"
#include "GLProfiles.h"

#include <array>
#include <random>
#include <sstream>

namespace {

// The objects that the choices of one thing change. They live as long as the stage, even while the
// node is out of the scene or shows something else, so a later choice can bring them back with all
// that has been set on them.
struct ChangingThing {
    HBRef<VORNode> node = VORNode::node();
    // Shown one at a time. The last one stands in for the others from afar.
    std::vector<HBRef<VORGeometry>> shapes;
    // The index of the shape that the node shows. copyShape needs it to find the one to replace.
    size_t shape = 0;
    HBRef<VORMaterial> material = VORMaterial::material();
    // Kept here as well, because the material may use its diffuse property as a mask for a while
    // and then return to this one.
    HBRef<VORMaterialProperty> mask = VORMaterialProperty::materialPropertyWithContents(nullptr);
    // Painted over rather than replaced, so new contents come in an object that the renderer has
    // seen before.
    HBRef<HGBitmap> painting = HGBitmapCreate(2, 2);
    HBRef<VORLight> lamp = VORLight::light();
};

// The constructor puts just the camera into the scene. The things join it through their first
// choice of a parent, so a stage is ready to be drawn after ChangedScenes::build.
struct ChangingScene {
    static constexpr int kThings = 3;

    ChangingScene();

    HBRef<VORScene> scene = VORScene::scene();
    HBRef<VORNode> eye = VORNode::node();
    ChangingThing things[kThings];
    double time = 0; // on the clock of the scene
};

// A choice must lead to the same look whatever was chosen before, since a scene with a long past
// is compared with one where each choice is made once. Aspects with a single choice replace
// objects by copies, which must not show at all.
struct Aspect {
    const char* name;
    int things;  // the first ones, which have it
    int choices; // the first one is that of a new scene
    void (*choose)(ChangingScene& stage, ChangingThing& thing, int choice);
};

} // namespace

// What things are made of

static HBRef<HBObject> contents(int choice)
{
    // Bytes lie in memory from the lowest up on little-endian machines, so 0xff0000ff is opaque
    // red and 0x80800000 a half clear blue, multiplied by alpha. Choices 2 and 3 are pictures,
    // which callers that need an HGImage rely on.
    static const uint32_t opaque[] = {0xff0000ff, 0xff00ff00, 0xffff0000, 0xffffffff};
    static const uint32_t clear[] = {0xff0000ff, 0, 0x80800000, 0xff00ffff};
    const HGPixelLayout layout{.width = 2, .height = 2, .bytesPerRow = 8};
    switch (choice) {
    case 0:
        return HGColorCreate(0.8, 0.8, 0.8);
    case 1:
        return HGColorCreate(0.1, 0.4, 0.9, 0.5);
    case 2:
        return HGImageCreate(layout, opaque, sizeof opaque);
    default:
        return HGImageCreate(layout, clear, sizeof clear);
    }
}

static HCTransform3D placeOfPicture(int choice)
{
    HCTransform3D place = kHCTransform3DIdentity;
    // This element moves along x: choice 2 shifts the picture by 0.6 of its width.
    place.m[12] = 0.3 * choice;
    return place;
}

// Materials and shapes have uniforms with names of their own.
static HBRef<HBDictionary> code(int choice, const std::string& owner)
{
    // Puts the owner in place of each @, so "@Level" becomes "shapeLevel" for a shape. The values
    // that the aspects set under such names reach the code this way. An owner with an @ in it
    // would keep the loop from ending.
    auto text = [&owner](std::string text) {
        for (size_t at; (at = text.find('@')) != text.npos;)
            text.replace(at, 1, owner);
        return HBStringCreate(text);
    };
    if (choice == 0)
        return nullptr;
    // This code reads the level, the mask and the texture coordinates of the mask, so it shows
    // changes of all three.
    if (choice == 1) {
        return HBDictionaryCreate({{VORShaderModifierEntryPointSurface,
            text("uniform float @Level;\nuniform sampler2D @Mask;\n"
                 "_surface.diffuse.rgb *= @Level;\n"
                 "_surface.emission.rgb += 0.4 * texture2D(@Mask, _surface.@MaskTexcoord).rgb\n"
                 "    + 0.3 * vec3(fract(_surface.diffuseTexcoord), 0.);")}});
    }
    // Moves the vertices and swaps the colour channels. It uses the level but no mask, so a change
    // from the other code also changes which uniforms there are.
    return HBDictionaryCreate({{VORShaderModifierEntryPointGeometry,
                                   text("uniform float @Level;\n"
                                        "_geometry.position.x += 0.3 * @Level;")},
        {VORShaderModifierEntryPointFragment, text("_output.color.rgb = _output.color.brg;")}});
}

static HBRef<VORGeometry> line()
{
    // Two segments, from point 0 to 1 and from 1 to 2, without normals or texture coordinates.
    const VORVector3 points[] = {{-2, -0.7, 0}, {2, 0.8, 0}, {0, 1.5, 0.3}};
    const uint8_t order[] = {0, 1, 1, 2};
    return VORGeometry::geometryWithSources(
        {VORGeometrySource::geometrySourceWithVertices(points, 3)},
        {VORGeometryElement::geometryElementWithData(
            HBDataCreate(order, 4), VORGeometryPrimitiveTypeLine, 2, 1)});
}

// With two sets of texture coordinates.
static HBRef<VORGeometry> triangle()
{
    const VORVector3 corners[] = {{-1, -1, 0}, {1, -1, 0}, {0, 1, 0}};
    const VORVector3 normals[] = {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}};
    // The sets differ, so a change of the mapping channel shows on a triangle with a picture.
    const ZDRVector2 first[] = {{0, 0}, {1, 0}, {0.5, 1}}, second[] = {{0.9, 0}, {0, 0}, {0, 0.7}};
    const uint8_t order[] = {0, 1, 2};
    return VORGeometry::geometryWithSources(
        {VORGeometrySource::geometrySourceWithVertices(corners, 3),
            VORGeometrySource::geometrySourceWithNormals(normals, 3),
            VORGeometrySource::geometrySourceWithTextureCoordinates(first, 3),
            VORGeometrySource::geometrySourceWithTextureCoordinates(second, 3)},
        {VORGeometryElement::geometryElementWithData(
            HBDataCreate(order, 3), VORGeometryPrimitiveTypeTriangles, 1, 1)});
}

// No two faces lie in one plane, and only the last thing can be a line: where such things cross,
// the order in which they are drawn is open.
ChangingScene::ChangingScene()
{
    eye->setCamera(VORCamera::camera());
    scene->rootNode()->addChildNode(eye);
    for (ChangingThing& thing : things) {
        // The boxes get sizes of 1, 1.07 and 1.14.
        double size = 1 + 0.07 * double(&thing - things);
        // The two triangles are separate objects that look alike. A change from one to the other
        // must replace the geometry without any visible effect.
        thing.shapes = {VORBox::boxWithWidth(size, size, size, 0), VORSphere::sphereWithRadius(0.7),
            triangle(), triangle(), VORBox::boxWithWidth(0.6, 1.2, 0.6, 0)};
    }
    things[kThings - 1].shapes[0] = line();
}

// Aspects

static int numberOf(const ChangingScene& stage, const ChangingThing& thing)
{
    // The thing has to be an element of this very stage, as the number is its distance from the
    // start of the array.
    return int(&thing - stage.things);
}

template <class Change> static void forEachShape(const ChangingThing& thing, Change&& change)
{
    for (const auto& shape : thing.shapes)
        change(shape);
}

// Without the one that stands in for them, which has GLSL of its own at times.
template <class Change> static void forEachNearShape(const ChangingThing& thing, Change&& change)
{
    // Adding on the left rather than subtracting on the right keeps an empty list from wrapping
    // around to a huge count.
    for (size_t i = 0; i + 1 < thing.shapes.size(); i++)
        change(thing.shapes[i]);
}

static void chooseParent(ChangingScene& stage, ChangingThing& thing, int choice)
{
    // Choice 0 is the root node, 1 the thing before this one, and 2 no parent. The first thing has
    // none before it and goes to the root instead. Parents have lower numbers than their children,
    // so no circle can arise. A thing that leaves the scene takes along what hangs below it.
    bool isFirst = &thing == stage.things;
    if (choice == 2)
        thing.node->removeFromParentNode();
    else if (choice == 0 || isFirst)
        stage.scene->rootNode()->addChildNode(thing.node);
    else
        (&thing - 1)->node->addChildNode(thing.node);
}

static void chooseLevel(ChangingScene&, ChangingThing& thing, int choice)
{
    // Stays empty for choice 0, which takes away the levels set before. Otherwise the last shape
    // takes over from a distance of 5 on, a limit that the camera crosses on its way from 4 to 7.
    HBArrayOf<VORLevelOfDetail> levels;
    if (choice)
        levels = {
            VORLevelOfDetail::levelOfDetailWithGeometryWorldSpaceDistance(thing.shapes.back(), 5)};
    forEachNearShape(thing, [&](const auto& shape) { shape->setLevelsOfDetail(levels); });
}

static void copyShape(ChangingScene&, ChangingThing& thing, int)
{
    // A reference into the list, so the assignment puts the copy in the place of the old shape.
    // The node still holds the old one until it is given the copy.
    auto& shape = thing.shapes[thing.shape];
    shape = shape->copy();
    thing.node->setGeometry(shape);
}

static void copyMaterial(ChangingScene& stage, ChangingThing& thing, int)
{
    // Held for the comparison below, which finds the shapes that use it. These may belong to other
    // things, since things can share a material, so the loop goes through the whole stage.
    auto old = thing.material;
    thing.material = old->copy();
    // Later choices change thing.mask and expect the new material to follow. If the copy has a
    // mask apart from its diffuse property, that one is taken over. If it has none, or uses the
    // diffuse property, the unused mask is copied separately, so that it is no longer the one of
    // the old material.
    auto mask = thing.material->valueForKey<HBRef<VORMaterialProperty>>("materialMask"_hb);
    bool isOwn = mask && mask != thing.material->diffuse();
    thing.mask = isOwn ? mask : HBCast<VORMaterialProperty>(VORCopy(thing.mask.get()));
    for (const ChangingThing& each : stage.things) {
        forEachShape(each, [&](const auto& shape) {
            if (shape->firstMaterial() == old)
                shape->setFirstMaterial(thing.material);
        });
    }
}

static void slidePicture(ChangingScene&, ChangingThing& thing, int choice)
{
    auto diffuse = thing.material->diffuse();
    // Comes first, so that the same choice can be made twice without two animations adding up.
    diffuse->removeAnimationForKey("slide"_hb);
    if (!choice)
        return;
    auto slide = HCBasicAnimationCreate("contentsTransform"_hb);
    slide->fromValue = VORBoxed(placeOfPicture(0)).object;
    slide->toValue = VORBoxed(placeOfPicture(1)).object;
    slide->duration = 1;
    // Ties the animation to the time of the scene instead of the moment it was added, which
    // differs between the old and the new scene. That time is at most 0.8, within the duration of
    // 1.
    slide->usesSceneTimeBase = true;
    diffuse->addAnimation(slide, "slide"_hb);
}

// The same bitmap each time.
static void paint(ChangingScene&, ChangingThing& thing, int choice)
{
    if (choice) {
        // The picture of choice 2 has clear pixels, through which the former painting would remain
        // visible.
        thing.painting->clearRect({0, 0, 2, 2});
        thing.painting->drawImage(HBCast<HGImage>(contents(1 + choice)), {0, 0, 2, 2});
    }
    // White leaves the colours as they are when multiplied, so choice 0 looks like no painting.
    thing.material->multiply()->setContents(
        choice ? HBRef<HBObject>(thing.painting) : HBRef<HBObject>(HGColorCreate(1, 1, 1)));
}

static void chooseLamp(ChangingScene&, ChangingThing& thing, int choice)
{
    HBString* const types[] = {
        VORLightTypeDirectional, VORLightTypeOmni, VORLightTypeSpot, VORLightTypeAmbient};
    // Choices 1 to 4 stand for the types 0 to 3. Without a lamp the type stays as it was, which
    // has no effect while the light is off the node.
    if (choice)
        thing.lamp->setType(types[choice - 1]);
    thing.node->setLight(choice ? thing.lamp : nullptr);
}

// Steps and choices refer to an aspect by its index here, and build applies them from top to
// bottom. Steps come in random order, so the table also says which order the changed scene is
// compared with.
static const Aspect kAspects[] = {
    {"parent", ChangingScene::kThings, 3, chooseParent},
    {"place", ChangingScene::kThings, 4,
        [](ChangingScene& stage, ChangingThing& thing, int choice) {
            // Thing 1 with choice 2 goes to x = 1.27 - 1.13 + 0.34 = 0.48, y = 0.14 and z = -1.49.
            int i = numberOf(stage, thing);
            thing.node->setPosition({1.27 * i - 1.13 + 0.17 * choice,
                0.41 * i - 0.53 + 0.13 * choice, 0.31 * i - 0.9 * choice});
        }},
    {"turn", ChangingScene::kThings, 3,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            thing.node->setRotation({0.6, 0.8, 0, 0.7 * choice});
        }},
    {"opacity", ChangingScene::kThings, 3,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            thing.node->setOpacity(1 - 0.4 * choice);
        }},
    {"lamp", ChangingScene::kThings, 5, chooseLamp},
    {"shape", ChangingScene::kThings, 4,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            thing.shape = size_t(choice);
            thing.node->setGeometry(thing.shapes[thing.shape]);
        }},
    {"level of detail", ChangingScene::kThings, 2, chooseLevel},
    {"copy of the shape", ChangingScene::kThings, 1, copyShape},
    {"code of the shape", ChangingScene::kThings, 3,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            forEachNearShape(thing,
                [=](const auto& shape) { shape->setShaderModifiers(code(choice, "shape")); });
        }},
    {"level of the shape", ChangingScene::kThings, 3,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            // Levels of 1, 0.7 and 0.4. The value is set even while the shape has no code to read
            // it, and has to count once such code is chosen.
            forEachNearShape(thing,
                [=](const auto& shape) { shape->setValue(1 - 0.3 * choice, "shapeLevel"_hb); });
        }},
    {"mask of the shape", ChangingScene::kThings, 2,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            forEachNearShape(thing, [=](const auto& shape) {
                shape->setValue(
                    VORMaterialProperty::materialPropertyWithContents(contents(2 + choice)),
                    "shapeMask"_hb);
            });
        }},
    {"code of the far shape", ChangingScene::kThings, 3,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            auto& shape = thing.shapes.back();
            shape->setShaderModifiers(code(choice, "far"));
            shape->setValue(0.5, "farLevel"_hb);
            shape->setValue(
                VORMaterialProperty::materialPropertyWithContents(contents(2)), "farMask"_hb);
        }},
    {"material", ChangingScene::kThings, 3,
        [](ChangingScene& stage, ChangingThing& thing, int choice) {
            // Choice 0 is the material of the thing itself, the others those of its neighbours,
            // counted in a circle: thing 2 with choice 1 gets (2 + 1) % 3 = 0. Two things may thus
            // share one material.
            auto& chosen = stage.things[(numberOf(stage, thing) + choice) % ChangingScene::kThings];
            forEachShape(
                thing, [&](const auto& shape) { shape->setFirstMaterial(chosen.material); });
        }},
    {"copy of the material", ChangingScene::kThings, 1, copyMaterial},
    {"lighting model", ChangingScene::kThings, 3,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            HBString* const models[] = {
                VORLightingModelLambert, VORLightingModelConstant, VORLightingModelBlinn};
            thing.material->setLightingModelName(models[choice]);
        }},
    {"transparency", ChangingScene::kThings, 2,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            thing.material->setTransparency(1 - 0.4 * choice);
        }},
    {"picture", ChangingScene::kThings, 4,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            thing.material->diffuse()->setColor(HGColorCreate(1, 1, 1)); // below a picture
            thing.material->diffuse()->setContents(contents(choice));
        }},
    {"place of the picture", ChangingScene::kThings, 4,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            thing.material->diffuse()->setContentsTransform(placeOfPicture(choice));
        }},
    {"sliding picture", ChangingScene::kThings, 2, slidePicture},
    {"mapping channel", ChangingScene::kThings, 2,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            // Channel 1 is the second set of texture coordinates, which triangle() has.
            thing.material->diffuse()->setMappingChannel(choice);
        }},
    {"painting", ChangingScene::kThings, 3, paint},
    {"code of the material", ChangingScene::kThings, 3,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            thing.material->setShaderModifiers(code(choice, "material"));
        }},
    {"level of the material", ChangingScene::kThings, 3,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            thing.material->setValue(1 - 0.3 * choice, "materialLevel"_hb);
        }},
    {"mask of the material", ChangingScene::kThings, 3,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            // With choice 2 the diffuse property serves as the mask too, so the picture and its
            // place count twice. The mask of the thing keeps its contents meanwhile and gets new
            // ones on the way back.
            if (choice < 2)
                thing.mask->setContents(contents(2 + choice));
            thing.material->setValue(
                choice < 2 ? thing.mask : thing.material->diffuse(), "materialMask"_hb);
        }},
    {"place of the mask", ChangingScene::kThings, 3,
        [](ChangingScene&, ChangingThing& thing, int choice) {
            thing.mask->setContentsTransform(placeOfPicture(choice));
        }},
    {"camera", 1, 4,
        [](ChangingScene& stage, ChangingThing&, int choice) {
            stage.eye->setPosition({0.3 * choice, 0, 4. + choice});
        }},
    {"lens", 1, 3,
        [](ChangingScene& stage, ChangingThing&, int choice) {
            // Each choice sets the three values anew, so nothing of an earlier lens is left over.
            stage.eye->camera()->setYFov(choice == 1 ? 40 : 60);
            stage.eye->camera()->setUsesOrthographicProjection(choice == 2);
            stage.eye->camera()->setOrthographicScale(2.5);
        }},
    {"clock", 1, 3,
        [](ChangingScene& stage, ChangingThing&, int choice) { stage.time = 0.4 * choice; }},
};

namespace {

// A thing makes another choice, at once or in the course of a second.
struct Step {
    // An index into kAspects.
    size_t aspect;
    int thing, choice;
    bool isAnimated;
    double seenAfter; // so many seconds; below 0: the next step comes first
};

} // namespace

// A step reads like "  turn of 1: 2, slowly, seen after 0.5 s".
static std::ostream& operator<<(std::ostream& out, const Step& step)
{
    out << "  " << kAspects[step.aspect].name << " of " << step.thing << ": " << step.choice;
    out << (step.isAnimated ? ", slowly" : "");
    return step.seenAfter < 0 ? out << "\n" : out << ", seen after " << step.seenAfter << " s\n";
}

// The first ones set the stage. Most of the others are about one thing.
static std::vector<Step> randomSteps(uint32_t seed)
{
    // The same seed gives the same steps as long as the standard library stays the same, since the
    // standard leaves open how its distributions use the generator.
    std::mt19937 random(seed);
    // The distribution includes both of its ends, hence the - 1. An end of 1 gives 0, as for the
    // aspects with one choice.
    auto below = [&random](int end) { return std::uniform_int_distribution(0, end - 1)(random); };
    std::vector<Step> steps;
    for (int i = 0; i < 90; i++) {
        // The first 60 steps pass without a picture. The 30 after them are each looked at after 0,
        // 0.5, 1 or 1.5 seconds.
        bool isFirst = i < 60;
        auto number = size_t(below(std::size(kAspects)));
        const Aspect& aspect = kAspects[number];
        // A later step draws from all things of the aspect one time in four and takes thing 0
        // otherwise. With three things, that makes thing 0 the target in 5 of 6 cases.
        int thing = isFirst || !below(4) ? below(aspect.things) : 0;
        double seenAfter = isFirst ? -1 : 0.5 * below(4);
        // Elements in braces are evaluated from left to right, so the random numbers are used in a
        // fixed order. As arguments in parentheses they might not be.
        steps.push_back({number, thing, below(aspect.choices), below(3) == 0, seenAfter});
    }
    return steps;
}

// Each test runs in both profiles.
class ChangedScenes : public testing::TestWithParam<int32_t> {
protected:
    struct Pictures {
        HBRef<HGImage> changed, anew;
    };
    // The first two that differ; null when none do.
    Pictures play(const std::vector<Step>& steps);
    std::vector<Step> withoutNeedless(std::vector<Step> steps);

private:
    using Choices = std::array<std::array<int, ChangingScene::kThings>, std::size(kAspects)>;

    static void build(ChangingScene& stage, const Choices& choices);
    HBRef<VORRenderer> makeRenderer(const ChangingScene& stage);
    static HBRef<HGImage> draw(
        const ChangingScene& stage, VORRenderer* renderer, double secondsFromNow);

    HBRef<HGLContext> context = HGLContextCreate(HGLPixelFormatChoose(GetParam(), 24, 8, 0).get());
};
INSTANTIATE_TEST_SUITE_P(
    , ChangedScenes, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

// Makes one choice for each aspect and each thing that has it, in the order of the table. With
// zeros this gives the scene that a run starts from, with later choices the one it is compared
// with.
void ChangedScenes::build(ChangingScene& stage, const Choices& choices)
{
    for (size_t i = 0; i < choices.size(); i++) {
        for (int thing = 0; thing < kAspects[i].things; thing++)
            kAspects[i].choose(stage, stage.things[thing], choices[i][size_t(thing)]);
    }
}

HBRef<VORRenderer> ChangedScenes::makeRenderer(const ChangingScene& stage)
{
    auto renderer = VORRenderer::offscreenRendererWithSize({64, 64}, context);
    renderer->setScene(stage.scene);
    // Keeps a scene in which no thing has a lamp from being dark.
    renderer->setAutoenablesDefaultLighting(true);
    return renderer;
}

// Nobody waits for an animation: the system time given to the renderer lies ahead of the real one
// by so many seconds. The time of the scene is passed on separately.
HBRef<HGImage> ChangedScenes::draw(
    const ChangingScene& stage, VORRenderer* renderer, double secondsFromNow)
{
    renderer->setCurrentTime(stage.time);
    renderer->setSystemTime(HBClockNow() + secondsFromNow);
    return renderer->copySnapshotWithSize({64, 64});
}

// Takes one stage and one renderer through the steps and notes the choices made so far. After a
// step that is to be seen, it builds a second stage from these notes, draws it with a fresh
// renderer, and compares. Whatever the first renderer has kept from earlier states thus shows as a
// difference.
ChangedScenes::Pictures ChangedScenes::play(const std::vector<Step>& steps)
{
    // Far beyond the one second that an animated step takes, so such changes are complete by then.
    static constexpr double kAtRest = 100;
    Choices choices{};
    ChangingScene stage;
    build(stage, choices);
    auto renderer = makeRenderer(stage);
    for (const Step& step : steps) {
        choices[step.aspect][size_t(step.thing)] = step.choice;
        {
            // The changes take effect when the scope ends, before anything is drawn. A duration of
            // 0 makes them at once.
            VORTransactionScope scope;
            VORTransaction::setAnimationDuration(step.isAnimated ? 1 : 0);
            kAspects[step.aspect].choose(stage, stage.things[step.thing], step.choice);
        }
        // The choice is noted already, so the next comparison includes it.
        if (step.seenAfter < 0)
            continue;
        // This picture and the next are dropped. They lead the renderer through the middle of an
        // animation to its end, and the main queue then runs what has been left to it. The picture
        // that counts comes after that.
        draw(stage, renderer, step.seenAfter);
        draw(stage, renderer, kAtRest);
        HBMainQueueRun();
        ChangingScene anew;
        build(anew, choices);
        Pictures pictures{
            draw(stage, renderer, kAtRest), draw(anew, makeRenderer(anew).get(), kAtRest)};
        // Of 64 * 64 = 4096 pixels, up to 4 may differ.
        if (countDifferentPixels(pictures.changed, pictures.anew) > 4) // at edges
            return pictures;
    }
    return {};
}

// Shortens a list whose pictures differ. It leaves out runs of steps and keeps each shorter list
// for which play still finds a difference. The runs get shorter by half: for 90 steps they have
// lengths of 45, 22, 11, 5, 2 and 1. Each attempt plays the remaining steps from the start.
std::vector<Step> ChangedScenes::withoutNeedless(std::vector<Step> steps)
{
    for (size_t length = steps.size() / 2; length; length /= 2) {
        for (size_t i = 0; i + length <= steps.size();) {
            auto fewer = steps;
            fewer.erase(fewer.begin() + int64_t(i), fewer.begin() + int64_t(i + length));
            // After a removal the following steps move up to i, so i stays where it is.
            if (play(fewer).changed)
                steps = fewer;
            else
                i += length;
        }
    }
    return steps;
}

TEST_P(ChangedScenes, LookLikeThoseThatAreBuiltAnew)
{
    for (int round = 0; round < 2; round++) {
        // Each round tries other steps. The message below names the seed, and randomSteps turns it
        // back into the full list.
        uint32_t seed = std::random_device()();
        auto steps = randomSteps(seed);
        if (!play(steps).changed)
            continue;
        steps = withoutNeedless(steps);
        std::ostringstream text;
        text << "a new scene. With the seed " << seed << " it takes these steps:\n";
        for (const Step& step : steps)
            text << step;
        // Played once more, because the pictures have to be those of the shortened list that the
        // message shows.
        auto [changed, anew] = play(steps);
        expectPicture(changed, anew, text.str());
    }
}
