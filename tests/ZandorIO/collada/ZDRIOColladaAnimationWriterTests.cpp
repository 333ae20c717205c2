/*
 * Checks that animated scenes still move alike after they are written as a COLLADA document and
 * read back, and that the document's text suits programs that read it more narrowly. MovedNode
 * builds the scene, a test adds animations to its parts, and writeAndRead sends it through a file.
 * valueAt then sets the runtime scene to a time and reads numbers from it, and compare does so for
 * both scenes side by side. Other tests search the written text through write and findInText, or
 * compare pictures from drawAt. Scenes are given an end through setEnd where the rest after a
 * movement matters.
 */
#include "LogLines.h"
#include "TemporaryFolder.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/collada/ColladaAnimationText.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <cmath>
#include <regex>
#include <set>

using Numbers = std::vector<double>;

// A node with everything that can move.
struct MovedNode {
    // The position set below, 1 2 3, is where the node rests when nothing moves it. Many expected
    // numbers further down rely on the 1 as its x.
    HBRef<VORNode> node = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(1, 1));
    HBRef<VORScene> scene = VORScene::scene();

    MovedNode()
    {
        node->setName("n"_hb);
        node->setPosition({1, 2, 3});
        node->setCamera(VORCamera::camera());
        node->setLight(VORLight::light());
        node->light()->setType(VORLightTypeSpot);
        node->geometry()->setFirstMaterial(VORMaterial::material());
        auto morpher = VORMorpher::morpher();
        morpher->setTargets({VORPlane::planeWithWidth(2, 2), VORPlane::planeWithWidth(3, 3)});
        node->setMorpher(morpher);
        scene->rootNode()->addChildNode(node);
        // The flush comes before the identifiers are set, since these go to the core objects
        // behind the node and its parts and not through the classes used above.
        VORTransaction::flush();
        // None of them is an XML name, and the last one is that of the material's effect.
        const std::pair<std::string_view, const char*> identifiers[] = {
            {"", "7/n"}, {"camera", "a b"}, {"light", "effect__7_m"}, {"material", "7.m"}};
        // A COLLADA animation names its target as an identifier, a slash and the name of a part,
        // so an identifier such as 7/n would be cut at the wrong place if it were written as it
        // is. The empty owner stands for the node itself.
        for (auto [owner, identifier] : identifiers) {
            HBRef<ZDREntity> object = HBCast<ZDREntity>(find(owner)->coreObject());
            ZDREntitySetID(object, HBStringCreate(identifier).get());
        }
    }

    // Owners that aren't listed, the empty one included, give the node. The tables of the tests
    // rely on this, and valueAt resolves the same names on the runtime's side, so a new owner has
    // to be added to both.
    HBRef<VORAnimatable> find(std::string_view owner) const
    {
        if (owner == "camera")
            return node->camera();
        if (owner == "light")
            return node->light();
        if (owner == "material")
            return node->geometry()->firstMaterial();
        if (owner == "morpher")
            return node->morpher();
        return node;
    }
};

// The numbers of a value while its scene plays. Of nodes it is where they stand.
static Numbers valueAt(
    const HBRef<VORScene>& shown, std::string_view owner, const char* path, double time)
{
    HBRef<ZDRScene> scene = HBCast<ZDRScene>(shown->coreObject());
    // The lock is held to the end of the function because the numbers are read straight from the
    // memory of the runtime's objects.
    ZDREntityLockScene lock(scene);
    // The order matters: the storage is prepared, the animations are applied for the given time,
    // and the values are looked up after that. A look before it would show the state from before
    // this time.
    ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(scene));
    ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(scene), 0, time);
    ZDRNode* node = ZDRNodeGetNodeWithName(ZDRSceneGetRootNode(scene), "n"_hb);
    if (!path) {
        const auto& matrix = ZDRNodeGetWorldMatrix(node);
        return {std::begin(matrix.m), std::end(matrix.m)};
    }
    HBObject* object = owner == "camera" ? static_cast<HBObject*>(ZDRNodeGetCamera(node))
        : owner == "light"               ? ZDRNodeGetLight(node)
        : owner == "material"            ? ZDRGeometryGetMaterialAtIndex(node->geometry, 0)
        : owner == "morpher"             ? static_cast<HBObject*>(ZDRNodeGetMorpher(node))
                                         : node;
    auto info = ZDRHBTypeGetModelInfoAtPath(object, HBStringCreate(path).get());
    auto count = size_t(ZDRBaseTypeGetComponentCount(info.baseType));
    // A value has doubles if its size is 8 bytes for each component. Four components in 16 bytes
    // are therefore read as floats, and one component in 8 bytes as a double.
    bool hasDoubles = ZDRSizeOfBaseType(info.baseType) == int64_t(8 * count);
    Numbers numbers;
    // Without an address the loop doesn't run and the empty result tells compare that the value is
    // missing. Truth values take a branch of their own, as they are read as one byte and not as a
    // float.
    for (size_t i = 0; info.address && i < count; i++)
        numbers.push_back(info.baseType == kZDRBaseTypeBool ? *static_cast<uint8_t*>(info.address)
                : hasDoubles                                ? static_cast<double*>(info.address)[i]
                             : double(static_cast<float*>(info.address)[i]));
    return numbers;
}

// The largest difference while both play for two seconds, as a part of the value.
static double compare(const HBRef<VORScene>& scene, const HBRef<VORScene>& other,
    std::string_view owner, const char* path)
{
    double largest = 0;
    for (int i = 0; i < 50; i++) {
        // The size starts at 1, so that small values are compared by their plain difference and
        // only larger ones by a part of it. A difference of 0.009 counts as 0.001 where the
        // largest expected number is 9, but as 0.009 where it is 0.5.
        double time = 2 * (i + 0.5) / 50, size = 1, difference = 0;
        auto expected = valueAt(scene, owner, path, time);
        auto found = valueAt(other, owner, path, time);
        // A value that is missing or has another number of components counts as infinitely far
        // off, so no tolerance lets it pass.
        if (found.empty() || found.size() != expected.size())
            return INFINITY;
        for (size_t k = 0; k < found.size(); k++) {
            difference = std::max(difference, std::abs(found[k] - expected[k]));
            size = std::max(size, std::abs(expected[k]));
        }
        largest = std::max(largest, difference / size);
    }
    return largest;
}

// The result is null if the writing fails. The scene is read while the folder still exists, as
// that is a local of this function.
static HBRef<VORScene> writeAndRead(const HBRef<VORScene>& scene)
{
    TemporaryFolder folder;
    auto file = HBURLCreateWithFileSystemPath(folder / "scene.dae");
    return scene->writeToURL(file, nullptr, nullptr) ? VORScene::sceneWithURL(file) : nullptr;
}

static HBRef<HBObject> number(double value)
{
    return HBNumberCreate(value);
}
static HBRef<HBObject> color(double red, double green, double blue)
{
    return HGColorCreate(red, green, blue);
}
static HBRef<HBObject> vector(double x, double y, double z)
{
    return VORBoxValue(VORVector3{x, y, z});
}
// The axis comes first and the angle, in radians, last. The axis needn't have the length 1.
static HBRef<HBObject> turn(double x, double y, double z, double angle)
{
    return VORBoxValue(VORVector4{x, y, z, angle});
}
// Stretches along x and then moves along x. The movement is the 13th number, index 12, the same
// one the tests read from valueAt.
static HBRef<HBObject> transform(double stretch, double x)
{
    return VORBoxValue(HCTransform3D{stretch, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, 0, 0, 1});
}

// The end is set on the core scene. Tests that look at the rest after a movement set it past their
// last moment, for example to 4 for a look at 3.5 s.
static void setEnd(const HBRef<VORScene>& scene, double seconds)
{
    HBRef<ZDRScene> core = HBCast<ZDRScene>(scene->coreObject());
    ZDRSceneSetEndTime(core, seconds);
}

namespace {

// One row for the test below: what is animated, through which key path, where the runtime keeps
// it, and the three values it passes through. The key path and the runtime's path can differ, as
// with opacity and alpha.
struct MovedValue {
    const char *owner, *keyPath, *path; // the last one in the runtime; null: the node's place
    std::vector<HBRef<HBObject>> values;
};

} // namespace

// All numbers and colours in the tables of these classes.
static std::vector<MovedValue> valuesOfClasses()
{
    const std::pair<const char*, VORClass*> owners[] = {
        {"camera", &kVORCameraClass}, {"light", &kVORLightClass}, {"material", &kVORMaterialClass}};
    std::vector<MovedValue> result;
    for (auto [owner, type] : owners) {
        // The cases come from the tables themselves, so a colour or number added to one of these
        // classes is tested without a change here. The member's name becomes the key path of the
        // animation, and its own key path is where the runtime is read. Members without one, or of
        // other types, are skipped.
        for (const VORMember& member : type->members) {
            bool isColor = member.baseType == kZDRBaseTypeColor4;
            bool isNumber = member.baseType == kZDRBaseTypeDouble;
            if (!member.keyPath || !(isColor || isNumber))
                continue;
            result.push_back({owner, member.name->utf8(), member.keyPath->utf8(),
                isColor ? std::vector{color(1, 0, 0), color(0, 1, 0), color(0.5, 1, 1)}
                        : std::vector{number(0.3), number(1), number(0.5)}});
        }
    }
    return result;
}

TEST(ZDRIOColladaAnimationWriter, MovesEverythingAsBefore)
{
    // The turn up to 6 radians is almost a whole one and must not be replaced by the short way
    // back. The turn about 1 1 0 lies along none of the three axes, so a single angle about x, y
    // or z can't express it.
    std::vector<MovedValue> cases = {
        {"", "position", nullptr, {vector(0, 0, 0), vector(1, 2, 3), vector(9, 0, 1)}},
        {"", "position.y", nullptr, {number(0), number(7), number(1)}},
        {"", "scale", nullptr, {vector(1, 1, 1), vector(1, 2, 3), vector(2, 2, 1)}},
        {"", "scale.x", nullptr, {number(1), number(7), number(2)}},
        {"", "rotation", nullptr, {turn(0, 1, 0, 0), turn(0, 1, 0, 6), turn(0, 1, 0, 1)}},
        {"", "rotation", nullptr, {turn(1, 1, 0, 0), turn(1, 1, 0, 1), turn(1, 1, 0, 3)}},
        {"", "transform", nullptr, {transform(1, 0), transform(2, 3), transform(1, 7)}},
        {"", "opacity", "alpha", {number(0), number(1), number(0.5)}},
        {"", "hidden", "hidden", {kHBFalse, kHBTrue, kHBFalse}},
        {"morpher", "weights[1]", "weights[1]", {number(0), number(1), number(0.5)}},
    };
    for (const char* path : {"diffuse.color", "emission.color", "multiply.color", "ambient.color",
             "specular.color", "reflective.color", "transparent.color"})
        cases.push_back(
            {"material", path, path, {color(1, 0, 0), color(0, 1, 0), color(0.5, 1, 1)}});
    std::ranges::move(valuesOfClasses(), std::back_inserter(cases));
    for (const auto& [owner, keyPath, path, values] : cases) {
        // Each value is tried with each way of timing, so a failure is told by owner, key path and
        // kind in the trace.
        for (auto kind : {"straight", "stepped", "eased", "eased as a whole", "cubic", "late",
                 "at rest before and after", "in a group"}) {
            std::string_view name = kind;
            SCOPED_TRACE(HBFormat("%s %s %s", owner, keyPath, kind));
            auto animation = HCKeyframeAnimationCreate(HBStringCreate(keyPath));
            animation->values = HBArrayOf<HBObject>(values);
            // The keys are deliberately uneven: with a duration of 2 they are at 0, 0.5 and 2 s. A
            // writer that spread them evenly would put the middle one at 1 s and fail.
            animation->keyTimes = {0, 0.25, 1};
            animation->duration = 2;
            animation->usesSceneTimeBase = true;
            auto ease = HCMediaTimingFunctionCreate(0.42f, 0, 0.7f, 0.9f);
            if (name == "stepped")
                animation->calculationMode = kHCCalculationModeDiscrete;
            else if (name == "cubic")
                animation->calculationMode = kHCCalculationModeCubic;
            else if (name == "eased")
                animation->timingFunctions = {ease, ease};
            else if (name == "eased as a whole")
                animation->timingFunction = ease;
            else if (name == "late") {
                // The movement covers 0.5 to 1.5 s, with its middle key at 0.75 s. Because it
                // fills both sides, its first value holds before and its last one after.
                animation->beginTime = 0.5;
                animation->duration = 1;
                animation->fillMode = kHCFillModeBoth;
            } else if (name == "at rest before and after") {
                // Here nothing is filled, so the value jumps from its rest to the first key at
                // 0.51 s and back at 1.49 s. The moments of compare next to these are 0.50 and
                // 0.54, and 1.46 and 1.50, so none falls on a jump. The one timing function covers
                // the first of the two ways.
                animation->beginTime = 0.51;
                animation->duration = 0.98;
                animation->timingFunctions = {ease};
            }
            auto group = HCAnimationGroupCreate();
            group->animations = {animation};
            group->duration = 2;
            group->usesSceneTimeBase = true;
            MovedNode moved;
            moved.node->camera()->setYFov(40);
            // The orthographic scale is tested on a camera that uses it, and the other values on
            // one with perspective. The angle is set above because a camera without one is a case
            // of its own, tested further down.
            moved.node->camera()->setUsesOrthographicProjection(
                std::string_view(keyPath) == "orthographicScale");
            setEnd(moved.scene, 2);
            moved.find(owner)->addAnimation(
                name == "in a group" ? HBRef<HCAnimation>(group) : animation, "moving"_hb);
            auto read = writeAndRead(moved.scene);
            ASSERT_TRUE(read);
            // The runtime finds the place on a curve to a thousandth of the time, and turns about
            // slanted axes are read at 30 moments of a second.
            double tolerance = name == "eased as a whole" ? 0.006
                : name == "at rest before and after"      ? 0.002
                                                          : 0.001;
            EXPECT_LT(compare(moved.scene, read, owner, path), tolerance);
        }
    }
}

// What the pattern finds in a document, with blanks in between.
static std::string findInText(const std::string& text, const std::string& pattern)
{
    std::string found;
    std::regex expression(pattern);
    for (std::sregex_iterator match(text.begin(), text.end(), expression), end; match != end;
         ++match)
        found += (found.empty() ? "" : " ") + (*match)[1].str();
    return found;
}

static std::string write(const HBRef<VORScene>& scene)
{
    TemporaryFolder folder;
    scene->writeToURL(HBURLCreateWithFileSystemPath(folder / "scene.dae"), nullptr, nullptr);
    return folder.read("scene.dae");
}

// They take one number for each name, and leave out curves whose ways are of several kinds.
TEST(ZDRIOColladaAnimationWriter, TellsOtherProgramsWhatTheNumbersAre)
{
    const struct {
        const char *owner, *keyPath;
        HBRef<HBObject> from, to;
        const char *names, *type, *stride;
    } cases[] = {
        {"", "position", vector(0, 0, 0), vector(1, 2, 3), "X Y Z", "float", "3"},
        {"", "position.y", HBNumberCreate(0), HBNumberCreate(1), "Y", "float", "1"},
        {"", "scale", vector(1, 1, 1), vector(1, 2, 3), "X Y Z", "float", "3"},
        {"material", "diffuse.color", color(1, 0, 0), color(0, 1, 0), "R G B A", "float", "4"},
        {"light", "color", color(1, 0, 0), color(0, 1, 0), "R G B", "float", "3"},
        {"", "rotation", turn(0, 1, 0, 0), turn(0, 1, 0, 2), "ANGLE", "float", "1"},
        {"", "opacity", HBNumberCreate(0), HBNumberCreate(1), "TRANSFORM", "float", "1"},
        {"", "transform", transform(1, 0), transform(2, 3), "TRANSFORM", "float4x4", "16"},
    };
    for (const auto& [owner, keyPath, from, to, names, type, stride] : cases) {
        for (double beginTime : {0, 1}) {
            for (bool isEased : {false, true}) {
                SCOPED_TRACE(HBFormat("%s from %g s on, eased: %d", keyPath, beginTime, isEased));
                auto animation = HCKeyframeAnimationCreate(HBStringCreate(keyPath));
                // The value goes there and back, so there are two ways. When eased, the first is a
                // curve and the second is straight, which tempts a writer to name two kinds of
                // interpolation in one animation. A begin at 1 s adds the rest before it.
                animation->values = {from, to, from};
                animation->beginTime = beginTime;
                animation->duration = 2;
                animation->usesSceneTimeBase = true;
                if (isEased) // the first of two ways
                    animation->timingFunctions = {HCMediaTimingFunctionCreate(0.42f, 0, 1, 1)};
                MovedNode moved;
                moved.find(owner)->addAnimation(animation);
                auto text = write(moved.scene);
                // Cuts out the first output source, so that the names, types and strides of the
                // times and handles don't mix with those of the values.
                auto begin = text.find("-output\"");
                auto output = text.substr(begin, text.find("</source>", begin) - begin);
                EXPECT_EQ(findInText(output, HBFormat("name=\"(\\w+)\" type=\"%s\"", type)), names);
                EXPECT_EQ(findInText(output, "stride=\"(\\d+)\""), stride);
                std::istringstream kinds(findInText(text, "<Name_array[^>]*>([^<]*)<"));
                // The set drops repeated words. If it holds exactly one, the keys of the document
                // all name the same kind of interpolation.
                std::set<std::string> known{std::istream_iterator<std::string>(kinds), {}};
                EXPECT_EQ(known.size(), 1);
            }
        }
    }
}

// Some programs leave out turns about the opposites of x, y and z.
TEST(ZDRIOColladaAnimationWriter, TurnsAboutAxesThatPointForwards)
{
    // The axis 0 -2 0 must come out as 0 1 0 with the angle's sign turned. 0.5 radians are 28.65
    // degrees, and the pattern stops at the decimal point, which leaves -28. An angle of 0 must
    // stay 0 and not become -0.
    for (auto [angle, written] : {std::pair(0.0, "0 1 0 0"), {0.5, "0 1 0 -28"}}) {
        MovedNode moved;
        moved.node->setRotation({0, -2, 0, angle});
        auto animation = HCKeyframeAnimationCreate("rotation"_hb);
        animation->values = {turn(0, -2, 0, 0), turn(0, -2, 0, 3), turn(0, -2, 0, 1)};
        animation->duration = 2;
        animation->usesSceneTimeBase = true;
        animation->timingFunctions = {HCMediaTimingFunctionCreate(0.42f, 0, 1, 1)};
        moved.node->addAnimation(animation);
        EXPECT_EQ(findInText(write(moved.scene), "<rotate[^>]*>([-\\d ]+)"), written);
        auto read = writeAndRead(moved.scene);
        ASSERT_TRUE(read);
        EXPECT_LT(compare(moved.scene, read, "", nullptr), 0.001);
    }
}

namespace {

// Of the node's x from one number to another.
struct Movement {
    double from, to, beginTime, duration;
    HBString* fillMode = kHCFillModeRemoved;
    const char* keyPath = "position.x";

    HBRef<HCAnimation> create() const
    {
        auto animation = HCBasicAnimationCreate(HBStringCreate(keyPath));
        // A movement of the whole position keeps y and z at 2 and 3, where MovedNode rests, so
        // that x is the only number that changes.
        bool isWhole = std::string_view(keyPath) == "position";
        animation->fromValue = isWhole ? vector(from, 2, 3) : HBRef<HBObject>(HBNumberCreate(from));
        animation->toValue = isWhole ? vector(to, 2, 3) : HBRef<HBObject>(HBNumberCreate(to));
        setTime(animation);
        return animation;
    }
    // Apart from create because groups take their times from here too. For a group the numbers
    // from and to aren't used.
    void setTime(HCAnimation* animation) const
    {
        animation->beginTime = beginTime;
        animation->duration = duration;
        animation->fillMode = fillMode;
        animation->usesSceneTimeBase = true;
    }
};

} // namespace

// Each is shown in its time. Outside of that the node is where it rests, at 1, or where an earlier
// movement holds it.
TEST(ZDRIOColladaAnimationWriter, LetsMovementsFollowEachOther)
{
    HBString *const none = kHCFillModeRemoved, *const forwards = kHCFillModeForwards,
                    *const backwards = kHCFillModeBackwards, *const both = kHCFillModeBoth;
    // Where two overlap, the one added later wins: in "one within the other" the first alone would
    // be at 15 at 1.5 s, but 55 is expected. A fill mode reaches only as far as the group around
    // it, so "once, in a late group" is back at 1 at 2.5 s, while the group that fills both sides
    // holds 10.
    const struct {
        const char* name;
        std::vector<Movement> movements;
        Numbers places; // at 0.5, 1.5, 2.5 and 3.5 s
        std::optional<Movement> group{};
    } cases[] = {
        {"first there, then there", {{0, 10, 0, 1}, {10, 20, 1, 1}}, {5, 15, 1, 1}},
        {"and stays", {{0, 10, 0, 1, forwards}, {10, 20, 1, 1, forwards}}, {5, 15, 20, 20}},
        {"in a group", {{0, 10, 0, 1}, {10, 20, 1, 1}}, {5, 15, 1, 1}, {{0, 0, 0, 4}}},
        {"in a group, and stays", {{0, 10, 0, 1, forwards}, {10, 20, 1, 1, forwards}},
            {5, 15, 20, 20}, {{0, 0, 0, 4}}},
        {"back to the first", {{0, 10, 0, 1, forwards}, {50, 60, 1, 1}}, {5, 55, 10, 10}},
        {"with a break", {{0, 10, 0, 1}, {10, 20, 2, 1}}, {5, 1, 15, 1}},
        {"one within the other", {{0, 30, 0, 3}, {50, 60, 1, 1}}, {5, 55, 25, 1}},
        {"one hides the other", {{0, 10, 0, 1}, {50, 60, 1, 1, backwards}}, {50, 55, 1, 1}},
        {"as a whole, then one number",
            {{0, 10, 0, 1, none, "position"}, {10, 20, 1, 1}, {20, 30, 2, 1, none, "position"}},
            {5, 15, 25, 1}},
        {"once", {{0, 10, 1, 1}}, {1, 5, 1, 1}},
        {"once, in a late group", {{0, 10, 0, 1, both}}, {1, 5, 1, 1}, {{0, 0, 1, 1}}},
        {"once, in a group that stays", {{0, 10, 0, 1, both}}, {0, 5, 10, 10},
            {{0, 0, 1, 1, both}}},
        {"longer than its group", {{0, 10, 0, 2}}, {2.5, 1, 1, 1}, {{0, 0, 0, 1}}},
    };
    for (const auto& [name, movements, places, group] : cases) {
        SCOPED_TRACE(name);
        MovedNode moved;
        setEnd(moved.scene, 4);
        std::vector<HBRef<HCAnimation>> animations;
        for (const auto& movement : movements)
            animations.push_back(movement.create());
        if (group) {
            auto together = HCAnimationGroupCreate();
            together->animations = HBArrayOf<HCAnimation>(animations);
            group->setTime(together);
            animations = {together};
        }
        // Each animation gets a key of its own, and they are added in the order of the table, on
        // which the result of overlaps depends.
        for (size_t i = 0; i < animations.size(); i++)
            moved.node->addAnimation(animations[i], HBStringCreate(std::to_string(i)));
        auto read = writeAndRead(moved.scene);
        ASSERT_TRUE(read);
        for (size_t i = 0; i < places.size(); i++) {
            // The scene that was never written is checked as well. This proves the numbers of the
            // table against the runtime, so a failure of the second line alone points to the
            // writing or reading.
            EXPECT_NEAR(valueAt(moved.scene, "", nullptr, double(i) + 0.5)[12], places[i], 1e-6);
            EXPECT_NEAR(valueAt(read, "", nullptr, double(i) + 0.5)[12], places[i], 1e-6);
        }
    }
}

// A key after the last movement would make the scene longer in other programs.
TEST(ZDRIOColladaAnimationWriter, EndsWithTheLastMovement)
{
    MovedNode moved;
    // After 2 s the node is back at 1, but that rest must not add a third key. The pattern gathers
    // the times of the whole document, so a second animation would show up here too.
    moved.node->addAnimation(Movement{0, 10, 0, 2}.create());
    auto text = write(moved.scene);
    EXPECT_EQ(findInText(text, "<float_array id=\"[^\"]*-input-array\"[^>]*>([^<]*)"), "0 2");
}

// Some programs lay the handles anew, each by the keys beside its own. A jump there would bend the
// ways before and after it.
TEST(ZDRIOColladaAnimationWriter, StandsStillBeforeAndAfterAJump)
{
    // The node rests at 1, jumps to 5, moves to 3 and jumps back. The value on either side of a
    // jump is written twice, which keeps the curve level there. With a begin at 0.002 s the rest
    // before is too short to be written, and the values start with 5.
    for (auto [beginTime, places] : {std::pair(1.0, "1 1 1 5 5 3 3 1 1"), {0.002, "5 3 3 1 1"}}) {
        MovedNode moved;
        setEnd(moved.scene, 4);
        auto animation = Movement{5, 3, beginTime, 1}.create();
        animation->timingFunction = HCMediaTimingFunctionCreate(0.42f, 0, 0.58f, 1);
        moved.node->addAnimation(animation);
        auto text = write(moved.scene);
        EXPECT_EQ(findInText(text, "<float_array id=\"[^\"]*-output-array\"[^>]*>([^<]*)"), places);
    }
}

// A camera without an angle shows 60 degrees, but other programs those of the document.
TEST(ZDRIOColladaAnimationWriter, ZoomsFromTheAngleThatIsShown)
{
    auto writeZoom = [](double angle) {
        MovedNode moved;
        setEnd(moved.scene, 4);
        moved.node->camera()->setYFov(angle);
        // The zoom starts only at 1 s, so the rest before it needs the angle of the camera as a
        // key. For an angle of 0 that key must be 60, and the whole output must equal that of a
        // camera set to 60.
        moved.node->camera()->addAnimation(
            Movement{50, 30, 1, 1, kHCFillModeRemoved, "yFov"}.create());
        auto text = write(moved.scene);
        return findInText(text, "<float_array id=\"[^\"]*-output-array\"[^>]*>([^<]*)");
    };
    EXPECT_TRUE(writeZoom(0).starts_with("60 "));
    EXPECT_EQ(writeZoom(0), writeZoom(60));
}

TEST(ZDRIOColladaAnimationWriter, KeepsTheWayOfAnEasedMovement)
{
    auto animation = HCKeyframeAnimationCreate("position.x"_hb);
    animation->values = {HBNumberCreate(0), HBNumberCreate(10)};
    animation->duration = 4;
    animation->timingFunctions = {HCMediaTimingFunctionCreate(0.42f, 0, 1, 1)};
    animation->usesSceneTimeBase = true;
    MovedNode moved;
    moved.node->addAnimation(animation);
    auto read = writeAndRead(moved.scene);
    ASSERT_TRUE(read);
    // Half of the time on this curve is reached at about 0.374 of its parameter t, where 3t² - 2t³
    // is about 0.315, or 3.15 of 10. A straight way would be at 5.
    EXPECT_NEAR(valueAt(read, "", nullptr, 2)[12], 3.15, 0.01);
}

// A node is moved by its matrix or by its parts. The first animation decides.
TEST(ZDRIOColladaAnimationWriter, TellsWhichMovementItLeavesOut)
{
    MovedNode moved;
    auto add = [&](HBString* keyPath, const HBArrayOf<HBObject>& values) {
        auto animation = HCKeyframeAnimationCreate(keyPath);
        animation->values = values;
        animation->duration = 2;
        animation->usesSceneTimeBase = true;
        moved.node->addAnimation(animation, keyPath);
    };
    // The order decides the result: position comes first and gives 2 at 1 s, halfway to 4. If the
    // matrix were taken instead, x would be 50.
    add("position"_hb, {vector(0, 0, 0), vector(4, 0, 0)});
    add("transform"_hb, {transform(1, 0), transform(1, 100)});
    // The log is opened just before the writing, and it must hold this one message and nothing
    // else.
    LogLines log;
    auto read = writeAndRead(moved.scene);
    ASSERT_TRUE(read);
    EXPECT_NEAR(valueAt(read, "", nullptr, 1)[12], 2, 1e-5);
    EXPECT_EQ(log.take(),
        std::vector<std::string>{"Vorlane IO: error, can't mix animated matrix and affine "
                                 "tranforms for a single node transform"});
}

TEST(ZDRIOColladaAnimationWriter, KeepsClipsForTheApplication)
{
    TemporaryFolder folder;
    auto path = folder.write("walk.dae",
        colladaDocument(colladaAnimations(colladaAnimation("walk-x", "n/t.X", {{2, 3}, {4, 10}})
                            + colladaAnimation("stop-x", "n/t.X", {{0, 1}, {10, 10}}))
                + "<library_animation_clips><animation_clip id=\"walk\" start=\"2\" end=\"5\">"
                  "<instance_animation url=\"#walk-x\"/><instance_animation url=\"#stop-x\"/>"
                  "</animation_clip>"
                  "</library_animation_clips>",
            "<node id=\"n\" name=\"n\"><translate sid=\"t\">1 0 0</translate></node>"));
    // The first pass reads the document above and writes over it, and the second one reads what
    // the first wrote. The same expectations therefore hold for both.
    for (int i = 0; i < 2; i++) { // as it was written elsewhere, and by us
        auto url = HBURLCreateWithFileSystemPath(path);
        auto source = VORSceneSource::sceneSourceWithURL(url);
        auto scene = source->sceneWithOptions();
        ASSERT_TRUE(scene);
        HBRef<ZDRLibrary> library = source->library();
        auto clip = HBCast<ZDRAnimationGroup>(ZDRLibraryGetEntryWithDocumentID(library, "walk"_hb));
        ASSERT_TRUE(clip && ZDRAnimationGroupIsAnimationClip(clip));
        EXPECT_EQ(clip->timeOffset, 2);
        EXPECT_EQ(clip->duration, 3);
        ASSERT_EQ(clip->subGroups->count(), 2);
        // The clip is there for the application to start, so at 2.5 s, inside its span, the node
        // still stands at its rest.
        EXPECT_EQ(valueAt(scene, "", nullptr, 2.5)[12], 1); // it waits
        // They stay apart also when one follows the other.
        auto next = clip->subGroups->at<ZDRAnimationGroup>(1);
        ZDRAnimationSetFillModeMask(next, kZDRFillModeNone);
        ZDRAnimationSetBeginTime(next, 3);
        // The source is handed over as well, since the clip is reached through its library and not
        // through the nodes of the scene.
        ASSERT_TRUE(scene->writeToURL(
            url, HBDictionaryCreate({{VORSceneSourceInputSource, source.get()}}), nullptr));
    }
}

// The picture comes as encoded data, so HBEqual on two of them asks for the same picture and not
// for a similar one.
static HBRef<HBData> drawAt(const HBRef<VORScene>& scene, double time)
{
    auto renderer = VORRenderer::offscreenRendererWithSize({64, 64});
    renderer->setScene(scene);
    renderer->setCurrentTime(time);
    return HGImageCopyEncoded(renderer->copySnapshotWithSize({64, 64}), HGFileFormat::PNG);
}

// A pivot becomes a node of its own, which has what doesn't turn about it.
TEST(ZDRIOColladaAnimationWriter, TurnsAndFadesNodesWithAPivot)
{
    auto door = VORNode::nodeWithGeometry(VORBox::boxWithWidth(2, 3, 0.1, 0));
    auto red = VORMaterial::materialWithColor(HGColorCreate(1, 0, 0));
    // Constant lighting shows the colour as it is, so the picture doesn't depend on any light.
    red->setLightingModelName(VORLightingModelConstant);
    door->geometry()->setFirstMaterial(red);
    // The pivot is off by 1, half the width of the box, so the door turns about an edge and not
    // about its middle. If the pivot were lost, the picture would differ.
    door->setPivot({1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, -1, 0, 0, 1});
    auto add = [&](HBString* keyPath, const HBArrayOf<HBObject>& values) {
        auto animation = HCKeyframeAnimationCreate(keyPath);
        animation->values = values;
        animation->duration = 2;
        animation->usesSceneTimeBase = true;
        door->addAnimation(animation);
    };
    add("rotation"_hb, {turn(0, 1, 0, 0), turn(0, 1, 0, 2)});
    add("opacity"_hb, {HBNumberCreate(1), HBNumberCreate(0.2)});
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 0, 5});
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(door);
    scene->rootNode()->addChildNode(eye);
    auto read = writeAndRead(scene);
    ASSERT_TRUE(read);
    auto picture = drawAt(scene, 1);
    EXPECT_TRUE(HBEqual(drawAt(read, 1), picture));
    // Guards the comparison above: at 1 s the door is turned by 1 radian and faded to 0.6, so it
    // must look different from the start. Two pictures that show nothing would otherwise pass.
    EXPECT_FALSE(HBEqual(drawAt(scene, 0), picture));
}

// A document has one colour for what is a colour and its strength here.
TEST(ZDRIOColladaAnimationWriter, ShowsColorsAsStrongAsBefore)
{
    auto wall = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(9, 9));
    auto material = VORMaterial::materialWithColor(HGColorCreate(1, 0.6, 0.2));
    material->setLightingModelName(VORLightingModelConstant);
    material->diffuse()->setIntensity(0.4);
    material->multiply()->setContents(HGColorCreate(0.2, 1, 0.5));
    wall->geometry()->setFirstMaterial(material);
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    // From a distance of 3 with 60 degrees the camera sees about 3.5 of the 9 units, so the wall
    // fills the whole picture.
    eye->setPosition({0, 0, 3});
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(wall);
    scene->rootNode()->addChildNode(eye);
    auto move = [](const HBRef<VORAnimatable>& owner, HBString* keyPath,
                    const HBArrayOf<HBObject>& values) {
        auto animation = HCKeyframeAnimationCreate(keyPath);
        animation->values = values;
        animation->duration = 2;
        animation->usesSceneTimeBase = true;
        animation->timingFunctions = {HCMediaTimingFunctionCreate(0.42f, 0, 1, 1)};
        owner->addAnimation(animation);
    };
    // The still scene is compared first, before any animation is added, so the strength of 0.4 has
    // to be in the written colour itself.
    EXPECT_TRUE(HBEqual(drawAt(writeAndRead(scene), 0), drawAt(scene, 0)));
    move(material, "diffuse.color"_hb, {color(1, 0.6, 0.2), color(0, 0.5, 1)});
    // The two cases are opposites: above, the colour moves while its strength stays at 0.4, and
    // here the strength moves while the colour stays. In both, the written colours have to follow
    // the two together.
    move(material, "multiply.intensity"_hb, {HBNumberCreate(1), HBNumberCreate(0)});
    auto read = writeAndRead(scene);
    for (double time : {0.5, 1.5})
        EXPECT_TRUE(HBEqual(drawAt(read, time), drawAt(scene, time))) << time;
    // Makes sure that the colours really change between the two moments, as equal pictures would
    // prove little if nothing moved.
    EXPECT_FALSE(HBEqual(drawAt(scene, 0.5), drawAt(scene, 1.5)));
}
