#include "LogLines.h"
#include "ZandorIO/collada/ColladaText.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"

#include <cmath>
#include <numbers>
#include <random>

// What drives one number, or all numbers of one value.
struct Keys {
    std::vector<double> times, values;
    std::string kinds{}; // names, with a blank after each
    // The control points: a time and a number for each value.
    std::vector<double> in{}, out{};
};

static std::string makeNames(const std::string& id, const std::string& names)
{
    auto count = std::to_string(std::ranges::count(names, ' '));
    return "<source id=\"" + id + "\"><Name_array id=\"" + id + "-array\" count=\"" + count + "\">"
        + names + "</Name_array></source>";
}

static std::string makeAnimation(const std::string& id, const std::string& target, const Keys& keys)
{
    std::string sources = colladaSource(id + "-t", 1, keys.times)
        + colladaSource(id + "-v", 1, keys.values),
                inputs = colladaInput("INPUT", id + "-t") + colladaInput("OUTPUT", id + "-v");
    if (!keys.kinds.empty()) {
        sources += makeNames(id + "-k", keys.kinds);
        inputs += colladaInput("INTERPOLATION", id + "-k");
    }
    if (!keys.in.empty()) {
        sources += colladaSource(id + "-i", 2, keys.in) + colladaSource(id + "-o", 2, keys.out);
        inputs += colladaInput("IN_TANGENT", id + "-i") + colladaInput("OUT_TANGENT", id + "-o");
    }
    return "<animation id=\"" + id + "\">" + sources + "<sampler id=\"" + id + "-s\">" + inputs
        + "</sampler><channel source=\"#" + id + "-s\" target=\"" + target + "\"/></animation>";
}

static std::string library(const std::string& animations)
{
    return "<library_animations>" + animations + "</library_animations>";
}

static std::string makeNode(
    const std::string& id, const std::string& elements, const std::string& children = "")
{
    return "<node id=\"" + id + "\" name=\"" + id + "\">" + elements + children + "</node>";
}

static void showAt(ZDRScene* scene, double time)
{
    ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(scene));
    ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(scene), 0, time);
}

static ZDRVector3 placeOf(ZDRScene* scene, const char* name, const ZDRVector3& point = {})
{
    ZDRVector3 place;
    ZDRVector3MultMatrix4x4(point, ZDRNodeGetWorldMatrix(findNode(scene, name)), &place);
    return place;
}

static HBRef<ZDRScene> saveAndLoad(ZDRScene* scene)
{
    TemporaryFolder folder;
    std::string path = folder / "saved.zdr";
    return save(scene, path) ? loadFile(path).scene : nullptr;
}

// Another animation lasts 4 s: what ends early rests at its end.
static const std::string kLongOne = makeAnimation("long", "other/t.X", {{0, 4}, {0, 1}});
static const std::string kOther = makeNode("other", "<translate sid=\"t\">0 0 0</translate>");
static const std::string kQuarter = "<translate>3 0 0</translate><rotate sid=\"a\">0 0 1 0</rotate>"
                                    "<translate>-2 0 0</translate>";

TEST(ZDRIOColladaAnimations, MoveNodesAsTheirElementsSay)
{
    const Keys to90{{0, 1}, {0, 90}};
    const Keys eased{{0, 1}, {0, 10}, "BEZIER BEZIER ", {0, 0, 0.4, 10}, {0.6, 0, 1, 10}};
    const struct {
        std::string elements;
        std::vector<std::pair<std::string, Keys>> keys;
        ZDRVector3 child;
        double time;
        ZDRVector3 place;
        double tolerance = 1e-5;
    } cases[] = {
        {"<rotate>0 1 0 120</rotate><rotate sid=\"a\">1 0 0 0</rotate>", {{"a.ANGLE", to90}},
            {0, 1, 0}, 1, {0.8660254, 0, -0.5}},
        {"<rotate>0 1 0 120</rotate><rotate sid=\"a\">1 0 0 0</rotate>", {{"a.ANGLE", to90}},
            {0, 1, 0}, 3, {0.8660254, 0, -0.5}},
        {"<rotate sid=\"a\">0 0.6 0.8 0</rotate>", {{"a.ANGLE", {{0, 1}, {0, 180}}}}, {1, 0, 0},
            0.5, {0, 0.8, -0.6}},
        {"<rotate sid=\"a\">0 0.6 0.8 0</rotate>", {{"a.ANGLE", {{0, 1}, {-90, 0}}}}, {1, 0, 0}, 0,
            {0, -0.8, 0.6}},
        {"<rotate sid=\"a\">1 0 0 0</rotate><rotate sid=\"b\">0 1 0 0</rotate>",
            {{"a.ANGLE", to90}, {"b.ANGLE", to90}}, {1, 0, 0}, 1, {0, 1, 0}},
        {kQuarter, {{"a.ANGLE", to90}}, {1, 0, 0}, 1, {3, -1, 0}},
        {"<translate sid=\"a\">0 0 0</translate>", {{"a.X", eased}}, {}, 0.25, {0.81, 0, 0}, 0.05},
        {"<rotate>0 0 1 90</rotate><scale sid=\"a\">-1 1 1</scale>", {{"a.Y", {{0, 1}, {1, 3}}}},
            {1, 1, 0}, 1, {-3, -1, 0}},
        {"<translate sid=\"a\">1 2 3</translate>", {{"a", {{2, 3}, {0, 0, 0, 5, 6, 7}}}}, {}, 1,
            {0, 0, 0}},
        {"<translate sid=\"a\">1 2 3</translate>", {{"a.Y", {{1, 2, 3}, {5, 6, 7}, "STEP STEP "}}},
            {}, 1.9, {1, 5, 3}},
        {"<matrix sid=\"a\">1 0 0 5 0 1 0 6 0 0 1 7 0 0 0 1</matrix>",
            {{"a(3)(0)", {{0, 1}, {0, 4}}}}, {1, 0, 0}, 0.5, {3, 6, 7}},
        {"<matrix sid=\"a\">1 0 0 5 0 1 0 6 0 0 1 7 0 0 0 1</matrix>",
            {{"a",
                {{0, 1},
                    {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, -1, 0, 8, 1, 0, 0, 0, 0, 0,
                        1, 0, 0, 0, 0, 1}}}},
            {1, 0, 0}, 1, {8, 1, 0}},
    };
    for (const auto& [elements, keys, child, time, place, tolerance] : cases) {
        std::string animations = kLongOne;
        for (const auto& [target, curve] : keys)
            animations +=
                makeAnimation("a" + std::to_string(animations.size()), "n/" + target, curve);
        auto scene =
            loadText(colladaDocument(library(animations), makeNode("n", elements) + kOther)).scene;
        ASSERT_TRUE(scene);
        for (auto shown : {scene, saveAndLoad(scene)}) {
            ASSERT_TRUE(shown);
            showAt(shown, time);
            auto found = placeOf(shown, "n", child);
            EXPECT_LT(ZDRVector3Length(found - place), tolerance)
                << elements << " " << found.x << " " << found.y << " " << found.z
                << (shown == scene ? "" : " after loading");
        }
    }
}
