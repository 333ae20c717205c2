/*
 * Loads COLLADA documents with animations, sets the scene to chosen times and checks where nodes,
 * colours, cameras and morphs are then. Most tests build their text with makeNode and the collada
 * helpers, call showAt and read a result through placeOf. Several do this a second time with the
 * scene that saveAndLoad returns, so that the archive has to keep the animation as well. Expected
 * values are worked out by hand, except for the random nodes, which apply and valueAt evaluate
 * straight from their elements.
 */
#include "LogLines.h"
#include "ZandorIO/collada/ColladaAnimationText.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"

#include <cmath>
#include <numbers>
#include <random>

// Uses the identifier as the name too: animations address a node by the first, findNode looks it
// up by the second. The elements come before the children.
static std::string makeNode(
    const std::string& id, const std::string& elements, const std::string& children = "")
{
    return "<node id=\"" + id + "\" name=\"" + id + "\">" + elements + children + "</node>";
}

// Sets a time directly, without a clock or a renderer, so a test can jump to times in whatever
// order it likes.
static void showAt(ZDRScene* scene, double time)
{
    ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(scene));
    ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(scene), 0, time);
}

// Takes a point in the node's own space to the world. Without a point it gives the node's origin.
static ZDRVector3 placeOf(ZDRScene* scene, const char* name, const ZDRVector3& point = {})
{
    ZDRVector3 place;
    ZDRVector3MultMatrix4x4(point, ZDRNodeGetWorldMatrix(findNode(scene, name)), &place);
    return place;
}

// Returns null if saving fails, so callers have to check the result. The folder lasts until the
// function returns, by which time the file has been loaded. Animations that no node holds, such as
// those of clips, need the library to be passed along.
static HBRef<ZDRScene> saveAndLoad(ZDRScene* scene, ZDRLibrary* library = nullptr)
{
    TemporaryFolder folder;
    auto options = library ? HBDictionaryCreate({{kZDRIOSerializationLibrary, library}}) : nullptr;
    std::string path = folder / "saved.zdr";
    return save(scene, path, options) ? loadFile(path).scene : nullptr;
}

// Another animation lasts 4 s: what ends early rests at its end.
static const std::string kLongOne = colladaAnimation("long", "other/t.X", {{0, 4}, {0, 1}});
static const std::string kOther = makeNode("other", "<translate sid=\"t\">0 0 0</translate>");
// A turn between two moves, so the node doesn't turn about its own origin. At rest the origin is
// at 3 - 2 = 1. After 90 degrees (-2, 0) has become (0, -2) and the origin is at (3, -2). The
// point (1, 0, 0) gets to (3, -1).
static const std::string kQuarter = "<translate>3 0 0</translate><rotate sid=\"a\">0 0 1 0</rotate>"
                                    "<translate>-2 0 0</translate>";

// Checks one node at one time in each case. The first can be followed by hand: the elements apply
// from last to first, so (0, 1, 0) turns by 90 degrees about x to (0, 0, 1) and then by 120 about
// y to (0.866, 0, -0.5).
TEST(ZDRIOColladaAnimations, MoveNodesAsTheirElementsSay)
{
    const ColladaKeys to90{{0, 1}, {0, 90}};
    // The inner points of the curve lie at times 0.6 and 0.4 with values 0 and 10. Time 0.25 is
    // reached at s = 0.175, where the value is 10 (3 r s s + s s s) = 0.81, not the 2.5 of a
    // straight line.
    const ColladaKeys eased{{0, 1}, {0, 10}, "BEZIER BEZIER ", {0, 0, 0.4, 10}, {0.6, 0, 1, 10}};
    const struct {
        std::string elements;
        // Pairs of an address within the node and its curve. "a(3)(0)" is column 3, row 0 of a
        // matrix: half way from 0 to 4 it is 2, and with the point (1, 0, 0) x becomes 3.
        std::vector<std::pair<std::string, ColladaKeys>> keys;
        // The point in the node's space that is followed. One off the origin is needed to see a
        // turn or a scale.
        ZDRVector3 child;
        // Some times lie after the last key, where the value has to stay at its end.
        double time;
        // Where that point should be in the world. For tangents of one number, 8 out and -8 in at
        // two keys of value 0 act as inner values 8 and 8, so half way gives 3/8 x 8 + 3/8 x 8 =
        // 6, and a quarter of the way 4.5.
        ZDRVector3 place;
        // Bent curves that start and end flat get 0.05 in their cases, the others keep this
        // default.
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
        {"<rotate sid=\"a\">0 0 -2 0</rotate><scale>1 2 1</scale>", {{"a.ANGLE", to90}}, {1, 0, 0},
            1, {0, -1, 0}},
        {kQuarter, {{"a.ANGLE", to90}}, {1, 0, 0}, 1, {3, -1, 0}},
        {kQuarter, {{"a.ANGLE", {{0, 5.9}, {0, 90}, "STEP STEP "}}}, {1, 0, 0}, 7, {3, -1, 0}},
        {"<translate sid=\"a\">0 0 0</translate>", {{"a.X", eased}}, {}, 0.25, {0.81, 0, 0}, 0.05},
        {"<translate sid=\"a\">0 0 0</translate>", // bent up to a key from which it goes straight
                                                   // on
            {{"a.X", {{0, 1}, {0, 10}, "BEZIER LINEAR ", {0, 0, 2 / 3.0, 4}, {1 / 3.0, 0, 1, 10}}}},
            {}, 0.5, {2.75, 0, 0}},
        {"<translate sid=\"a\">0 0 0</translate>", // tangents of one number
            {{"a.X", {{0, 1}, {0, 0}, "BEZIER BEZIER ", {0, -8}, {8, 0}}}}, {}, 0.25, {4.5, 0, 0}},
        {"<translate sid=\"a\">0 0 0</translate>",
            {{"a.X", {{0, 1}, {0, 0}, "BEZIER BEZIER ", {0, -8}, {8, 0}}}}, {}, 0.5, {6, 0, 0}},
        {"<translate sid=\"a\">0 0 0</translate>",
            {{"a.X", {{0, 1}, {0, 8}, "HERMITE HERMITE ", {0, -8}, {8, 0}}}}, {}, 0.25, {2, 0, 0}},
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
        {"<matrix>1 0 0 5 0 1 0 6 0 0 1 7 0 0 0 1</matrix>", // by its own name
            {{"transform", {{0}, {0, -1, 0, 8, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}}}}, {1, 0, 0}, 0,
            {8, 1, 0}},
        {"<translate sid=\"a\">0 0 0</translate>",
            {{"a", colladaEasedWay({0, 0, 0}, {10, 10, 10}, 1)}}, {}, 0.25, {2.5, 0.81, 2.5}, 0.05},
        {"<matrix sid=\"a\">1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1</matrix>",
            {{"a",
                colladaEasedWay({1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1},
                    {2, 0, 0, 10, 0, 1, 0, 10, 0, 0, 1, 0, 0, 0, 0, 1}, 3)}},
            {1, 0, 0}, 0.25, {0.81 + 1.25, 2.5, 0}, 0.05},
    };
    for (const auto& [elements, keys, child, time, place, tolerance] : cases) {
        std::string animations = kLongOne;
        for (const auto& [target, curve] : keys)
            animations +=
                colladaAnimation("a" + std::to_string(animations.size()), "n/" + target, curve);
        // Puts the curves into one parent together with the animation of 4 s. The shorter ones end
        // while their parent is still running and have to hold their last value.
        auto group = "<animation>" + animations + "</animation>";
        auto scene =
            loadText(colladaDocument(colladaAnimations(group), makeNode("n", elements) + kOther))
                .scene;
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

// Random nodes against a direct evaluation of their elements

struct MovedElement {
    // The name of the tag. "translate" and "scale" have three numbers, "rotate" an axis of length
    // one and an angle in degrees.
    std::string name;
    std::vector<double> numbers;
    // The place in numbers that the keys replace, or -1 for an element at rest.
    int driven = -1; // one of the numbers
    ColladaKeys keys{};
};

// A cubic curve from a at s = 0 to d at s = 1, with b and c as its inner points. It serves for
// times and for values.
static double bezier(double a, double b, double c, double d, double s)
{
    double r = 1 - s;
    return r * r * r * a + 3 * r * r * s * b + 3 * r * s * s * c + s * s * s * d;
}

// Finds the first key after the given time. Before the first key and from the last one on, the end
// values hold.
static double valueAt(const ColladaKeys& keys, double time)
{
    size_t next = 0;
    while (next < keys.times.size() && keys.times[next] <= time)
        next++;
    if (!next || next == keys.times.size())
        return keys.values[next ? next - 1 : 0];
    size_t i = next - 1;
    double from = keys.times[i], to = keys.times[next];
    // Keys without tangents are joined by straight lines.
    if (keys.in.empty())
        return std::lerp(keys.values[i], keys.values[next], (time - from) / (to - from));
    // The curve gives time as a function of s, so s has to be searched for. Halving works because
    // time rises with s: the tangents of makeMovedElement reach at most 0.2 s from keys that are
    // at least 0.4 s apart. After 40 steps the interval is about 1e-12 wide.
    double low = 0, high = 1;
    for (int step = 0; step < 40; step++) {
        double s = (low + high) / 2;
        (bezier(from, keys.out[2 * i], keys.in[2 * next], to, s) < time ? low : high) = s;
    }
    return bezier(
        keys.values[i], keys.out[2 * i + 1], keys.in[2 * next + 1], keys.values[next], low);
}

static ZDRVector3 apply(const std::vector<MovedElement>& elements, double time, ZDRVector3 point)
{
    // The last element is nearest to the point and applies first, as in a product of matrices in
    // document order.
    for (size_t i = elements.size(); i--;) {
        auto v = elements[i].numbers;
        if (elements[i].driven >= 0)
            v[size_t(elements[i].driven)] = valueAt(elements[i].keys, time);
        ZDRVector3 vector{v[0], v[1], v[2]};
        if (elements[i].name == "translate") {
            point = point + vector;
        } else if (elements[i].name == "scale") {
            point = {point.x * v[0], point.y * v[1], point.z * v[2]};
        } else {
            // Turns the point about the axis by splitting it into the part along the axis, which
            // stays, and the part across it. The axis has to have length one, otherwise the result
            // is scaled as well.
            double angle = v[3] * std::numbers::pi / 180, c = std::cos(angle), s = std::sin(angle);
            double along = v[0] * point.x + v[1] * point.y + v[2] * point.z;
            ZDRVector3 side;
            ZDRVector3CrossProduct(vector, point, &side);
            point = point * c + side * s + vector * (along * (1 - c));
        }
    }
    return point;
}

static MovedElement makeMovedElement(std::mt19937& random)
{
    // Gives 0 to count - 1.
    auto pick = [&](int count) { return int(random() % unsigned(count)); };
    auto number = [&](double low, double high) {
        return std::uniform_real_distribution(low, high)(random);
    };
    MovedElement element;
    // Two of the four numbers give a turn, so turns are as frequent as moves and scales together.
    int kind = pick(4);
    element.name = kind == 0 ? "translate" : kind == 1 ? "scale" : "rotate";
    // Moves lie within 5 units, turns within 170 degrees, scales between a half and two, so a
    // scale is never zero or negative.
    double low = kind == 1 ? 0.5 : kind == 0 ? -5 : -170, high = kind == 1 ? 2 : -low;
    if (kind == 0) {
        element.numbers = {number(low, high), number(low, high), number(low, high)};
    } else if (kind == 1) {
        element.numbers = std::vector<double>(3, number(low, high));
        if (!pick(3)) // with turns before and after it, this shears
            element.numbers[size_t(pick(3))] = number(low, high);
    } else {
        static const std::vector<double> kAxes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0.6, 0.8}};
        element.numbers = kAxes[pick(4)];
        // One turn in three is written with angle 0, as joints at rest often are.
        element.numbers.push_back(pick(3) ? number(low, high) : 0);
    }
    // Scales are not animated here, and a third of the other elements stay still too.
    if (kind == 1 || !pick(3))
        return element;
    // For a turn the angle, which is number 3, for a move one of its three coordinates.
    element.driven = kind ? 3 : pick(3);
    ColladaKeys& keys = element.keys;
    // Four keys on frames of 1/30 s, the first on frame 0 or 6 and the next ones 12 to 23 frames
    // later. The last is at frame 75 or earlier, which is 2.5 s.
    for (int frame = pick(2) * 6; keys.times.size() < 4; frame += 12 + pick(12)) {
        keys.times.push_back(frame / 30.0);
        keys.values.push_back(number(low, high));
    }
    // Half of the curves stay straight.
    if (pick(2))
        return element;
    for (size_t i = 0; i < 4; i++) {
        double time = keys.times[i], value = keys.values[i], way = kind ? 30 : 1;
        // Each key gets one inner point before it and one after it, as pairs of time and value.
        // The value is up to 30 degrees or 1 unit away from that of the key.
        keys.kinds += "BEZIER ";
        keys.in.insert(keys.in.end(), {time - number(0.05, 0.2), value + number(-way, way)});
        keys.out.insert(keys.out.end(), {time + number(0.05, 0.2), value + number(-way, way)});
    }
    return element;
}

// In another unit, with Y up in place of Z.
static ZDRMatrix4x4 evaluate(
    const std::vector<MovedElement>& elements, double time, double unit, bool isTurned)
{
    // Turns Z up into Y up: (0, 0, 1) becomes (0, 1, 0), and (0, 1, 0) becomes (0, 0, -1).
    auto place = [&](const ZDRVector3& point) {
        auto v = apply(elements, time, point);
        return isTurned ? ZDRVector3{v.x, v.z, -v.y} : v;
    };
    // The images of the three unit vectors, less that of the origin, are the axes of the matrix.
    // The unit scales the place alone: 100 centimetres become 1, while the axes keep their length.
    auto origin = place({}), x = place({1, 0, 0}) - origin, y = place({0, 1, 0}) - origin,
         z = place({0, 0, 1}) - origin, move = origin * unit;
    // The place stands in numbers 12 to 14, as in the matrices of the nodes.
    return {{x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, move.x, move.y, move.z, 1}};
}

TEST(ZDRIOColladaAnimations, MoveNodesWithTheIdentifierOfTheirGeometry)
{
    // Geometry and node are both called "n". The address has to lead to the node, as the geometry
    // has no element "t".
    auto animation = colladaAnimation("a", "n/t.X", {{0, 1}, {0, 10}});
    std::string libraries = "<library_geometries><geometry id=\"n\"/></library_geometries>"
        + colladaAnimations(animation);
    auto scene = loadText(
        colladaDocument(libraries, makeNode("n", "<translate sid=\"t\">0 0 0</translate>")))
                     .scene;
    ASSERT_TRUE(scene);
    showAt(scene, 0.5);
    EXPECT_NEAR(placeOf(scene, "n").x, 5, 1e-5);
}

// References have them escaped.
TEST(ZDRIOColladaAnimations, MoveNodesWhateverTheirIdentifiersAre)
{
    // The last one contains a percent sign of its own and mustn't be read as "door 1".
    for (std::string id : {"Würfel", "door 1", "door%201"}) {
        auto animation = colladaAnimation(id, id + "/t.X", {{0, 1}, {0, 10}});
        auto node = makeNode(id, "<translate sid=\"t\">0 0 0</translate>");
        auto scene = loadText(colladaDocument(colladaAnimations(animation), node)).scene;
        ASSERT_TRUE(scene);
        showAt(scene, 0.5);
        EXPECT_NEAR(placeOf(scene, id.c_str()).x, 5, 1e-5) << id;
    }
}

// Level by level, within the element that the address names.
TEST(ZDRIOColladaAnimations, MoveTheNearestOfSeveralNodes)
{
    const std::string place = "<translate sid=\"t\">0 0 0</translate>";
    // Node "n" has no "t" itself. One level below it "near" has one, so "far", which comes earlier
    // in the text but lies deeper, isn't meant. "before" and "after" are outside of "n" and stay
    // where they are.
    auto nodes = makeNode("before", place)
        + makeNode("n", "", makeNode("a", "", makeNode("far", place)) + makeNode("near", place))
        + makeNode("after", place);
    auto animation = colladaAnimation("x", "n/t.X", {{0, 1}, {0, 10}})
        + colladaAnimation("y", "a/t.Y", {{0, 1}, {0, 10}});
    auto scene = loadText(colladaDocument(colladaAnimations(animation), nodes)).scene;
    ASSERT_TRUE(scene);
    showAt(scene, 0.5);
    const std::pair<const char*, ZDRVector3> places[] = {
        {"before", {}}, {"far", {0, 5, 0}}, {"near", {5, 0, 0}}, {"after", {}}};
    for (auto [name, expected] : places)
        EXPECT_LT(ZDRVector3Length(placeOf(scene, name) - expected), 1e-5) << name;
}

// Compares 500 random nodes in three scenes at 100 random times: as loaded, after saving and
// loading, and converted to metres with Y up. Nodes have one to five elements. The seed is printed
// with a failure.
TEST(ZDRIOColladaAnimations, MoveAnyNodeAsADirectEvaluationDoes)
{
    unsigned seed = std::random_device()();
    std::mt19937 random(seed);
    std::vector<std::vector<MovedElement>> nodes(500);
    std::string text, animations;
    for (size_t i = 0; i < nodes.size(); i++) {
        std::string elements, name = "n" + std::to_string(i);
        for (size_t k = 0, count = 1 + random() % 5; k < count; k++) {
            auto element = makeMovedElement(random);
            std::string sid = "e" + std::to_string(k);
            elements += "<" + element.name + " sid=\"" + sid + "\">" + colladaList(element.numbers)
                + "</" + element.name + ">";
            // The order has to match the places in MovedElement::numbers, since driven selects the
            // member.
            static const char* kMembers[] = {".X", ".Y", ".Z", ".ANGLE"};
            if (element.driven >= 0)
                animations += colladaAnimation(
                    name + sid, name + "/" + sid + kMembers[element.driven], element.keys);
            nodes[i].push_back(std::move(element));
        }
        text += makeNode(name, elements);
    }
    auto document = inCentimetresWithZUp(colladaDocument(colladaAnimations(animations), text));
    auto options = metresWithYUp();
    auto scene = loadText(document).scene, converted = loadText(document, options).scene;
    ASSERT_TRUE(scene && converted);
    auto loaded = saveAndLoad(scene);
    ASSERT_TRUE(loaded);
    // Holds the nodes scene by scene, so i modulo 500 is the number of the node, and those from
    // 1000 on belong to the converted scene.
    std::vector<ZDRNode*> found;
    for (auto shown : {scene, loaded, converted}) {
        for (size_t i = 0; i < nodes.size(); i++)
            found.push_back(findNode(shown, ("n" + std::to_string(i)).c_str()));
    }
    for (int frame = 0; frame < 100; frame++) {
        // Times go up to 4 s although the last key is at 2.5 s or earlier, so the rest after the
        // end is covered too.
        double time = std::uniform_real_distribution(0.0, 4.0)(random);
        for (auto shown : {scene, loaded, converted})
            showAt(shown, time);
        for (size_t i = 0; i < found.size(); i++) {
            bool isConverted = i >= 2 * nodes.size();
            auto expected =
                evaluate(nodes[i % nodes.size()], time, isConverted ? 0.01 : 1, isConverted);
            double error = ZDRMatrix4x4Distance(ZDRNodeGetWorldMatrix(found[i]), expected);
            // The limit grows with the matrix, since a node far away may be further off than one
            // near the origin.
            ASSERT_LT(error, 0.02 * ZDRMatrix4x4Length(expected))
                << "seed " << seed << " node " << i << " time " << time;
        }
    }
}

TEST(ZDRIOColladaAnimations, KeepTheirTurnsInOtherUnitsAndAxes)
{
    // 100 centimetres have to become 1 metre. The node's point (1, 0, 0) keeps its length, so it
    // is at x = 2 at first. After the turn about Z it lies along the old Y axis, which becomes -Z,
    // hence (1, 0, -1).
    auto document = inCentimetresWithZUp(
        colladaDocument(colladaAnimations(colladaAnimation("a", "n/a.ANGLE", {{0, 1}, {0, 90}})
                            + colladaAnimation("t", "n/t.X", {{0, 1}, {100, 100}})),
            makeNode("n",
                "<translate sid=\"t\">100 0 0</translate><rotate sid=\"a\">0 0 1 0</rotate>")));
    auto scene = loadText(document, metresWithYUp().get()).scene;
    ASSERT_TRUE(scene);
    for (auto [time, place] :
        {std::pair{0.0, ZDRVector3{2, 0, 0}}, std::pair{1.0, ZDRVector3{1, 0, -1}}}) {
        showAt(scene, time);
        EXPECT_LT(ZDRVector3Length(placeOf(scene, "n", {1, 0, 0}) - place), 1e-6) << time;
    }
    // Without its animation the node has to rest at the converted place as well, at 1 and not at
    // 100.
    ZDREntityRemoveAllAnimations(findNode(scene, "n"));
    showAt(scene, 1);
    EXPECT_NEAR(placeOf(scene, "n").x, 1, 1e-6);
}

// Half of the width, or of the height, of a picture that is twice as wide as it is high.
TEST(ZDRIOColladaAnimations, ChangeTheScaleOfCameras)
{
    // Half way from 4 to 8 the value is 6. The camera keeps half of the height: for "ymag" that is
    // 6 itself, for "xmag" it is 6 divided by the aspect ratio of 2.
    for (auto [name, expected] : {std::pair("xmag", 3.0), {"ymag", 6.0}}) {
        std::string size = HBFormat("<%s sid=\"m\">4</%s>", name, name);
        auto camera = "<library_cameras><camera id=\"c\"><optics><technique_common><orthographic>"
            + size
            + "<aspect_ratio>2</aspect_ratio></orthographic></technique_common></optics></camera>"
              "</library_cameras>";
        auto animation = colladaAnimation("a", "c/m", {{0, 1}, {4, 8}});
        auto scene = loadText(colladaDocument(camera + colladaAnimations(animation),
                                  makeNode("n", "", "<instance_camera url=\"#c\"/>")))
                         .scene;
        ASSERT_TRUE(scene);
        showAt(scene, 0.5);
        auto shown = ZDRNodeGetCamera(findNode(scene, "n"));
        EXPECT_NEAR(shown->projectionInfos.orthographicScale, expected, 1e-6) << name;
    }
}

// Objects that share an address

TEST(ZDRIOColladaAnimations, MoveEverythingThatAnAddressStandsFor)
{
    const ColladaKeys keys{{0, 1}, {0, 1}};
    // Both materials use this one effect, so the animation of its colour has to reach each of
    // them.
    std::string effect = "<library_effects><effect id=\"fx\"><profile_COMMON><technique sid=\"c\">"
                         "<phong><diffuse><color sid=\"d\">0 0 0 1</color></diffuse></phong>"
                         "</technique></profile_COMMON></effect></library_effects>"
                         "<library_materials><material id=\"m1\" name=\"one\"><instance_effect "
                         "url=\"#fx\"/></material><material id=\"m2\"><instance_effect "
                         "url=\"#fx\"/></material></library_materials>";
    std::string triangle = "<triangles count=\"1\" material=\"s\">" + colladaInput("VERTEX", "v", 0)
        + "<p>0 1 2</p></triangles>";
    auto bind = [](const std::string& material) {
        return "<bind_material><technique_common><instance_material symbol=\"s\" target=\"#"
            + material + "\"/></technique_common></bind_material>";
    };
    std::string cameras = "<library_cameras><camera id=\"cam\"><optics><technique_common>"
                          "<perspective><yfov sid=\"f\">40</yfov><znear>1</znear><zfar>9</zfar>"
                          "</perspective></technique_common></optics></camera></"
                          "library_cameras><library_lights><light id=\"lamp\">"
                          "<technique_common><ambient><color sid=\"c\">0 0 0</color></ambient>"
                          "</technique_common></light></library_lights>";
    // Two nodes have an instance of the wheel, and each instance has to move.
    std::string wheel = "<library_nodes>"
        + makeNode("wheel", "<translate sid=\"t\">0 0 0</translate>") + "</library_nodes>";
    std::string instance = "<instance_node url=\"#wheel\"/>";
    auto text = colladaDocument(effect + cameras + "<library_geometries>"
            + colladaGeometry("g", colladaSimpleMesh({0, 0, 0, 1, 0, 0, 0, 1, 0}, triangle))
            + "</library_geometries>" + wheel
            + colladaAnimations(colladaAnimation("a", "fx/d.G", keys)
                + colladaAnimation("b", "wheel/t.X", keys)
                + colladaAnimation("c", "cam/f", {{0, 1}, {40, 60}})
                + colladaAnimation("d", "lamp/c", {{0, 1}, {0, 0, 0, 1, 0.5, 0}})),
        makeNode("left", "", instance) + makeNode("right", "", instance)
            + colladaNode("x", "#g", bind("m1")) + colladaNode("y", "#g", bind("m2"))
            + makeNode(
                "eye", "", "<instance_camera url=\"#cam\"/><instance_light url=\"#lamp\"/>"));
    // The values half way are 0.5 for the wheel, the green of the materials and the red of the
    // lamp, and 50 for the camera's angle between 40 and 60.
    auto scene = loadText(text).scene;
    ASSERT_TRUE(scene);
    for (auto shown : {scene, saveAndLoad(scene)}) {
        ASSERT_TRUE(shown);
        showAt(shown, 0.5);
        for (auto name : {"left", "right"}) {
            // The moving node is the child that the instance creates, not the named one.
            auto child = ZDRNodeGetChildNodeAtIndex(findNode(shown, name), 0);
            EXPECT_NEAR(ZDRNodeGetWorldMatrix(child).m[12], 0.5, 1e-6) << name;
        }
        for (auto name : {"x", "y"}) {
            auto material =
                ZDRGeometryGetMaterialAtIndex(ZDRNodeGetGeometry(findNode(shown, name)), 0);
            EXPECT_NEAR(diffuseOf(material)->color.g, 0.5, 1e-6) << name;
        }
        auto camera = ZDRNodeGetCamera(findNode(shown, "eye"));
        EXPECT_NEAR(ZDRCameraGetProjectionInfosPtr(camera)->yFov, 50, 1e-6);
        EXPECT_NEAR(ZDRNodeGetLight(findNode(shown, "eye"))->color.r, 0.5, 1e-6);
    }
}

TEST(ZDRIOColladaAnimations, BendTheNumbersOfAColourForThemselves)
{
    // With 1 the second number alone is bent and the others go straight. With -1 all three are
    // bent. At 0.25 a straight number is 0.25 and a bent one 0.081.
    for (int easedNumber : {1, -1}) {
        auto keys = colladaEasedWay({0, 0, 0}, {1, 1, 1}, easedNumber);
        auto text =
            colladaDocument("<library_lights><light id=\"lamp\"><technique_common><point><color "
                            "sid=\"c\">0 0 0</color></point></technique_common></light>"
                            "</library_lights>"
                    + colladaAnimations(colladaAnimation("a", "lamp/c", keys)),
                makeNode("n", "", "<instance_light url=\"#lamp\"/>"));
        auto scene = loadText(text).scene;
        for (auto shown : {scene, saveAndLoad(scene)}) {
            ASSERT_TRUE(shown);
            showAt(shown, 0.25);
            auto color = ZDRNodeGetLight(findNode(shown, "n"))->color;
            EXPECT_NEAR(color.r, easedNumber < 0 ? 0.081 : 0.25, 5e-3);
            EXPECT_NEAR(color.g, 0.081, 5e-3);
            // The keys have three numbers, so alpha has to stay at 1.
            EXPECT_EQ(color.a, 1);
        }
    }
}

// Clips

TEST(ZDRIOColladaAnimations, OfClipsWaitForTheApplication)
{
    // The keys run from 2 to 3 s. "walk" gives an end of 5 and so lasts 3 s, whereas "rest" gives
    // none and ends with its last key after 1 s.
    auto text = colladaDocument(
        colladaAnimations(colladaAnimation("walk-x", "n/t.X", {{2, 3}, {4, 10}}))
            + "<library_animation_clips><animation_clip id=\"walk\" start=\"2\" end=\"5\">"
              "<instance_animation url=\"#walk-x\"/></animation_clip><animation_clip id=\"rest\" "
              "start=\"2\"><instance_animation url=\"#walk-x\"/></animation_clip>"
              "</library_animation_clips>",
        makeNode("n", "<translate sid=\"t\">1 0 0</translate>"));
    auto loaded = loadText(text);
    ASSERT_TRUE(loaded.scene);
    auto clip = HBCast<ZDRAnimationGroup>(
        ZDRLibraryGetEntryWithDocumentID(loaded.source->library, "walk"_hb));
    ASSERT_TRUE(clip);
    EXPECT_TRUE(ZDRAnimationGroupIsAnimationClip(clip));
    EXPECT_EQ(ZDRAnimationGetTimeOffset(clip), 2);
    EXPECT_EQ(ZDRAnimationGetDuration(clip), 3);
    EXPECT_EQ(ZDRAnimationGroupGetSubGroupsCount(clip), 1);
    auto withoutEnd = HBCast<ZDRAnimationGroup>(
        ZDRLibraryGetEntryWithDocumentID(loaded.source->library, "rest"_hb));
    ASSERT_TRUE(withoutEnd);
    EXPECT_EQ(ZDRAnimationGetDuration(withoutEnd), 1);
    for (auto shown : {loaded.scene, saveAndLoad(loaded.scene, loaded.source->library)}) {
        ASSERT_TRUE(shown);
        showAt(shown, 3);
        // At 3 s the keys would put the node at 10. It stays at 1, because no clip has been added
        // to it.
        EXPECT_EQ(placeOf(shown, "n").x, 1);
    }
}

// A turn in one library and a way in another one.
TEST(ZDRIOColladaAnimations, OfSeveralLibrariesMoveANodeTogether)
{
    auto libraries = colladaAnimations(colladaAnimation("a", "n/r.ANGLE", {{0, 1}, {0, 90}}))
        + colladaAnimations(colladaAnimation("b", "n/t.X", {{0, 1}, {0, 5}}));
    auto nodes =
        makeNode("n", "<rotate sid=\"r\">0 0 1 0</rotate><translate sid=\"t\">0 0 0</translate>");
    auto scene = loadText(colladaDocument(libraries, nodes)).scene;
    ASSERT_TRUE(scene);
    // Half way the node has turned by 45 degrees and moved by 2.5, which makes 2.5 x 0.7071 = 1.77
    // in both directions.
    const double half = 2.5 * std::sqrt(0.5);
    for (auto [time, place] :
        {std::pair{0.5, ZDRVector3{half, half, 0}}, std::pair{1.0, ZDRVector3{0, 5, 0}}}) {
        showAt(scene, time);
        EXPECT_LT(ZDRVector3Length(placeOf(scene, "n") - place), 1e-3) << time;
    }

    // A clip that names both animations has to list them as two members, though they move one
    // node.
    auto loaded = loadText(colladaDocument(libraries
            + "<library_animation_clips><animation_clip id=\"both\"><instance_animation "
              "url=\"#a\"/><instance_animation url=\"#b\"/></animation_clip>"
              "</library_animation_clips>",
        nodes));
    std::vector<int64_t> memberCounts; // of each clip
    ZDRLibraryApplyEntriesWithType(
        loaded.source->library, ZDRAnimationGroupGetTypeID(), [&](HBObject* entry) {
            auto group = static_cast<ZDRAnimationGroup*>(entry);
            if (ZDRAnimationGroupIsAnimationClip(group))
                memberCounts.push_back(ZDRAnimationGroupGetSubGroupsCount(group));
        });
    EXPECT_EQ(memberCounts, (std::vector<int64_t>{2}));
}

// Joints as modelling tools write them: their own turns come between others.
TEST(ZDRIOColladaAnimations, OfTwoClipsDoNotMixInOneNode)
{
    std::string animations, clips;
    // Both clips turn the same element, by 90 and by -90 degrees. If one took over the other's
    // keys, the point would end up on the wrong side of y = 0.
    for (auto [clip, angle] : {std::pair{"walk", 90.0}, std::pair{"bow", -90.0}}) {
        std::string name = clip;
        animations += colladaAnimation(name + "-a", "n/a.ANGLE", {{0, 1}, {0, angle}});
        clips += "<animation_clip id=\"" + name
            + "\" start=\"0\" end=\"1\"><instance_animation url=\"#" + name
            + "-a\"/></animation_clip>";
    }
    auto text = colladaDocument(colladaAnimations(animations) + "<library_animation_clips>" + clips
            + "</library_animation_clips>",
        makeNode("n", kQuarter));
    for (auto [clip, place] :
        {std::pair{"walk"_hb, ZDRVector3{3, -1, 0}}, std::pair{"bow"_hb, ZDRVector3{3, 1, 0}}}) {
        // Loads the text again for each clip, so that the one added before doesn't act on the node
        // any more.
        auto loaded = loadText(text);
        ASSERT_TRUE(loaded.scene);
        auto group = HBCast<ZDRAnimationGroup>(
            ZDRLibraryGetEntryWithDocumentID(loaded.source->library, clip));
        ASSERT_TRUE(group);
        // Ties the clip to the time of the scene, which is what showAt sets.
        ZDRAnimationSetIsSceneTimeBased(group, true);
        ZDREntityAddAnimationForKey(findNode(loaded.scene, "n"), group, nullptr, clip);
        showAt(loaded.scene, 1);
        EXPECT_LT(ZDRVector3Length(placeOf(loaded.scene, "n", {1, 0, 0}) - place), 1e-6)
            << clip->text();
    }
}

TEST(ZDRIOColladaAnimations, ThatLastTooLongLeaveTheirNodeAtRest)
{
    LogLines log;
    auto text =
        colladaDocument(colladaAnimations(colladaAnimation("a", "n/a.ANGLE", {{0, 1e12}, {0, 90}})),
            makeNode("n", kQuarter));
    auto scene = loadText(text).scene;
    ASSERT_TRUE(scene);
    // One line in the log tells of the animation that was given up.
    EXPECT_EQ(log.take().size(), 1u);
    showAt(scene, 1e12);
    // Resting means 3 - 2 = 1 for the origin. At the end of the turn it would be at 3.
    EXPECT_EQ(placeOf(scene, "n").x, 1);
}

// Three nodes with 33000 s each: the first two could still be animated, for the third it is too
// much. The limit thus covers the document as a whole, and the log gets one line.
TEST(ZDRIOColladaAnimations, OfManyNodesThatLastTooLongLeaveSomeAtRest)
{
    std::string nodes, animations;
    for (int i = 0; i < 3; i++) {
        auto name = "n" + std::to_string(i);
        nodes += makeNode(name, kQuarter);
        animations += colladaAnimation("a" + name, name + "/a.ANGLE", {{0, 33000}, {0, 90}});
    }
    LogLines log;
    auto scene = loadText(colladaDocument(colladaAnimations(animations), nodes)).scene;
    ASSERT_TRUE(scene);
    EXPECT_EQ(log.take().size(), 1u);
    showAt(scene, 33000);
    // At the end of its turn the origin of "n1" is at x = 3, while "n2" rests at 1.
    EXPECT_NEAR(placeOf(scene, "n1").x, 3, 1e-6);
    EXPECT_EQ(placeOf(scene, "n2").x, 1);
}

TEST(ZDRIOColladaAnimations, BlendEachInstanceOfAMorph)
{
    std::string triangle =
        "<triangles count=\"1\">" + colladaInput("VERTEX", "v", 0) + "<p>0 1 2</p></triangles>";
    auto mesh = colladaSimpleMesh({0, 0, 0, 1, 0, 0, 0, 2, 0}, triangle);
    // Differs from the base in its third vertex alone, where y is 4 in place of 2.
    auto target = colladaSource("hp", 3, {0, 0, 0, 1, 0, 0, 0, 4, 0})
        + colladaVertices("hv", colladaInput("POSITION", "hp")) + "<triangles count=\"1\">"
        + colladaInput("VERTEX", "hv", 0) + "<p>0 1 2</p></triangles>";
    std::string morph = "<controller id=\"m\"><morph source=\"#g\"><source id=\"t\"><IDREF_array "
                        "id=\"tn\" count=\"1\">h</IDREF_array></source>"
        + colladaSource("mw", 1, {0}) + "<targets>" + colladaInput("MORPH_TARGET", "t")
        + colladaInput("MORPH_WEIGHT", "mw") + "</targets></morph></controller>";
    auto libraries = "<library_geometries>" + colladaGeometry("g", mesh)
        + colladaGeometry("h", target) + "</library_geometries><library_controllers>" + morph
        + "</library_controllers>"
        + colladaAnimations(colladaAnimation("a", "mw(0)", {{0, 1}, {0, 1}}));
    std::string nodes;
    for (auto name : {"a", "b"}) {
        // The nodes add up: the first round has one instance of the controller, the second has two
        // that share it.
        nodes += makeNode(name, "", "<instance_controller url=\"#m\"/>");
        auto scene = loadText(colladaDocument(libraries, nodes)).scene;
        ASSERT_TRUE(scene);
        for (auto shown : {scene, saveAndLoad(scene)}) {
            ASSERT_TRUE(shown);
            ZDREntityLockScene lock(shown);
            showAt(shown, 0.5);
            ZDRNodeApplyChildren(ZDRSceneGetRootNode(shown), [&](ZDRNode* node) {
                auto morpher = ZDRNodeGetMorpher(node);
                ASSERT_TRUE(morpher);
                // No renderer runs here, so the blended mesh has to be brought up to date by hand
                // before it is read.
                ZDRMorpherUpdateIfNeeded(morpher, node);
                auto blended = ZDRMorpherGetMorphedMesh(morpher);
                ASSERT_TRUE(blended);
                // With a weight of 0.5 the third vertex is half way between 2 and 4.
                EXPECT_NEAR(valueAt(ZDRMeshGetVertices(blended), 2).y, 3, 1e-6)
                    << ZDRNodeGetName(node)->text() << " of " << name
                    << (shown == scene ? "" : " after loading");
            });
        }
    }
}
