#include "LogLines.h"
#include "ZandorIO/collada/ColladaText.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"

#include <cmath>
#include <numbers>

static const std::string kTriangle =
    "<triangles count=\"1\">" + colladaInput("VERTEX", "v", 0) + "<p>0 1 2</p></triangles>";

// Lets the joints "hip" and "knee", the latter at (0, 1, 0), move the corners of a triangle.
static std::string makeSkin(const std::string& influences, const std::string& names,
    const std::string& source = "g", const std::string& weights = "")
{
    return "<controller id=\"s\"><skin source=\"#" + source + "\"><source id=\"j\">" + names
        + "<technique_common><accessor source=\"#jn\" count=\"2\"><param name=\"JOINT\" "
          "type=\"name\"/></accessor></technique_common></source><source id=\"b\"><float_array "
          "id=\"bn\" count=\"32\">1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 1 0 0 0 0 1 0 -1 0 0 1 0 0 0 0 "
          "1</float_array><technique_common><accessor source=\"#bn\" count=\"2\" stride=\"16\">"
          "<param type=\"float4x4\"/></accessor></technique_common></source>"
        + colladaSource("w", 1, {1, 0.2, 0, 1e-7}) + "<joints>" + colladaInput("JOINT", "j")
        + colladaInput("INV_BIND_MATRIX", "b") + "</joints><vertex_weights count=\"3\">"
        + (weights.empty() ? colladaInput("JOINT", "j", 0) + colladaInput("WEIGHT", "w", 1)
                           : weights)
        + influences + "</vertex_weights></skin></controller>";
}

static const std::string kNames = "<Name_array id=\"jn\" count=\"2\">hip knee</Name_array>";
// The third corner follows the knee.
static const std::string kInfluences = "<vcount>1 1 1</vcount><v>0 0 0 0 1 0</v>";
static const std::string kSkeleton =
    "<node id=\"legs\" name=\"legs\"><node id=\"hip-id\" sid=\"hip\"><node id=\"knee-id\" "
    "sid=\"knee\" name=\"shin\"><translate>0 1 0</translate></node></node></node>";

static std::string makeLibraries(const std::string& controllers, const std::string& nodes = "")
{
    return "<library_geometries>"
        + colladaGeometry("g", colladaSimpleMesh({0, 0, 0, 1, 0, 0, 0, 2, 0}, kTriangle))
        + "</library_geometries><library_controllers>" + controllers
        + "</library_controllers><library_nodes>" + nodes + "</library_nodes>";
}

static std::string makeBody(const std::string& controller, const std::string& skeleton = "legs")
{
    return "<node name=\"body\"><instance_controller url=\"#" + controller + "\"><skeleton>#"
        + skeleton + "</skeleton></instance_controller></node>";
}

// Where the last corner is shown, in the node's space.
static ZDRVector3 cornerOf(ZDRNode* node)
{
    auto skinner = ZDRNodeGetSkinner(node);
    auto mesh = skinner ? ZDRSkinnerGetSkinnedMesh(skinner, node) : nullptr;
    return mesh ? valueAt(ZDRMeshGetVertices(mesh), 2) : ZDRVector3{};
}

static void turnLeft(ZDRNode* node)
{
    ZDRTransformsSetAxisAngleRotation(ZDRNodeGetTransform(node), {0, 0, 1, std::numbers::pi / 2});
}

TEST(ZDRIOColladaSkins, FollowTheirJointsWhereverTheseAre)
{
    const auto skin = makeSkin(kInfluences, kNames);
    const auto skinWithIDs =
        makeSkin(kInfluences, "<IDREF_array id=\"jn\" count=\"2\">hip-id knee-id</IDREF_array>");
    const auto skinWithNames =
        makeSkin(kInfluences, "<Name_array id=\"jn\" count=\"2\">hip shin</Name_array>");
    const struct {
        const char* what;
        std::string libraries, nodes;
    } cases[] = {
        {"beside the mesh", makeLibraries(skin), kSkeleton + makeBody("s")},
        {"after it", makeLibraries(skin), makeBody("s") + kSkeleton},
        {"in the library only", makeLibraries(skin, kSkeleton), makeBody("s")},
        {"by their IDs", makeLibraries(skinWithIDs), makeBody("s") + kSkeleton},
        {"below the second of two skeletons", makeLibraries(skin),
            "<node id=\"torso\"/><node sid=\"hip\"><node sid=\"knee\"/></node>" + kSkeleton
                + makeBody("s", "torso</skeleton><skeleton>#legs")},
        {"anywhere in the scene", makeLibraries(skin), makeBody("s", "scene") + kSkeleton},
    };
    for (const auto& [what, libraries, nodes] : cases) {
        auto scene = loadText(colladaDocument(libraries, nodes)).scene;
        ASSERT_TRUE(scene) << what;
        auto body = findNode(scene, "body");
        EXPECT_LT(ZDRVector3Length(cornerOf(body) - ZDRVector3{0, 2, 0}), 1e-6) << what;
        ZDREntityLockScene lock(scene);
        turnLeft(findNode(scene, "shin"));
        EXPECT_LT(ZDRVector3Length(cornerOf(body) - ZDRVector3{-1, 1, 0}), 1e-6) << what;
    }
}

TEST(ZDRIOColladaSkins, GoWithTheirSceneAlsoBelowTheirJoints)
{
    std::string nodes = kSkeleton;
    nodes.insert(nodes.find("<translate>0 1 0</translate>") + 28, makeBody("s"));
    auto scene =
        loadText(colladaDocument(makeLibraries(makeSkin(kInfluences, kNames)), nodes)).scene;
    ASSERT_TRUE(scene);
    TemporaryFolder folder;
    ASSERT_TRUE(save(scene, folder / "legs.zdr"));
    for (bool isArchived : {false, true}) {
        if (isArchived)
            scene = loadFile(folder / "legs.zdr").scene;
        ASSERT_TRUE(scene);
        HBRef<ZDRNode> body = findNode(scene, "body");
        EXPECT_LT(ZDRVector3Length(cornerOf(body) - ZDRVector3{0, 1, 0}), 1e-6);
        HBWeak<ZDRNode> rest = body;
        body = nullptr;
        scene = nullptr;
        EXPECT_FALSE(rest.get()) << isArchived;
    }
}

TEST(ZDRIOColladaSkins, HangOnTheSkeletonWhereAJointIsMissing)
{
    auto skin = makeSkin(kInfluences, "<Name_array id=\"jn\" count=\"2\">hip tail</Name_array>");
    for (auto skeleton : {"scene", "legs"}) {
        LogLines log;
        auto text = colladaDocument(makeLibraries(skin), makeBody("s", skeleton) + kSkeleton);
        auto scene = loadText(text).scene;
        ASSERT_TRUE(scene);
        EXPECT_EQ(log.take().size(), 1u);
        EXPECT_LT(ZDRVector3Length(cornerOf(findNode(scene, "body")) - ZDRVector3{0, 1, 0}), 1e-6);
    }
}

TEST(ZDRIOColladaSkins, HaveASkeletonForEachInstance)
{
    auto instance = [](const char* name) {
        return "<node name=\"" + std::string(name)
            + "\"><instance_node url=\"#character\"/></node>";
    };
    for (const auto& parts : {makeBody("s") + kSkeleton, kSkeleton + makeBody("s")}) {
        auto libraries = makeLibraries(
            makeSkin(kInfluences, kNames), "<node id=\"character\">" + parts + "</node>");
        auto scene =
            loadText(colladaDocument(libraries, instance("left") + instance("right"))).scene;
        ASSERT_TRUE(scene);
        ZDREntityLockScene lock(scene);
        auto left = findNode(scene, "left"), right = findNode(scene, "right");
        turnLeft(ZDRNodeGetNodeWithName(right, "shin"_hb));
        auto leftCorner = cornerOf(ZDRNodeGetNodeWithName(left, "body"_hb));
        auto rightCorner = cornerOf(ZDRNodeGetNodeWithName(right, "body"_hb));
        EXPECT_LT(ZDRVector3Length(leftCorner - ZDRVector3{0, 2, 0}), 1e-6) << parts;
        EXPECT_LT(ZDRVector3Length(rightCorner - ZDRVector3{-1, 1, 0}), 1e-6) << parts;
    }
}

TEST(ZDRIOColladaSkins, KeepTheInfluencesThatCount)
{
    using Influences = std::vector<std::pair<int, float>>; // joint and weight
    const struct {
        std::string influences;
        std::array<Influences, 3> expected;
        size_t warnings;
        std::string inputs;
    } cases[] = {
        {"<vcount>2 3 1</vcount><v>0 1 1 1 0 0 1 2 1 3 -1 0</v>",
            {Influences{{0, 0.5f}, {1, 0.5f}}, {{0, 1}}, {{0, 1}}}, 0, ""},
        // Nothing moves the second, and what the others have is damaged.
        {"<vcount>2 0 2</vcount><v>7 0 1 0 1 9 1 1</v>", {Influences{{1, 1}}, {{0, 1}}, {{1, 1}}},
            1, ""},
        {"<vcount>1</vcount><v>1 0</v>", {Influences{{1, 1}}, {{0, 1}}, {{0, 1}}}, 1, ""},
        {"", {Influences{{0, 1}}, {{0, 1}}, {{0, 1}}}, 1, ""},
        // The weight comes first, and a number that nobody asked for.
        {"<vcount>1 1 1</vcount><v>0 5 1 1 5 0 0 5 1</v>", {Influences{{1, 1}}, {{0, 1}}, {{1, 1}}},
            0, colladaInput("WEIGHT", "w", 0) + colladaInput("JOINT", "j", 2)},
    };
    for (const auto& [influences, expected, warnings, inputs] : cases) {
        LogLines log;
        auto scene =
            loadText(colladaDocument(makeLibraries(makeSkin(influences, kNames, "g", inputs)),
                         kSkeleton + makeBody("s")))
                .scene;
        ASSERT_TRUE(scene);
        EXPECT_EQ(log.take().size(), warnings) << influences;
        auto skinner = ZDRNodeGetSkinner(findNode(scene, "body"));
        ASSERT_TRUE(skinner) << influences;
        const int64_t* starts;
        const int16_t* joints;
        const float* weights;
        const ZDRSkin* skin = ZDRSkinnerGetSkin(skinner);
        ZDRSkinGetVertexWeightsPointers(skin, &starts, &joints, &weights);
        for (size_t vertex = 0; vertex < 3; vertex++) {
            Influences found;
            for (int64_t i = starts[vertex]; i < starts[vertex + 1]; i++)
                found.push_back({joints[i], weights[i]});
            EXPECT_EQ(found, expected[vertex]) << influences << vertex;
        }
    }
}

static std::string makeMorph(const std::string& id, const std::string& source,
    const std::string& method, const std::string& target = "h")
{
    return "<controller id=\"" + id + "\"><morph source=\"#" + source + "\" " + method
        + "><source id=\"t\"><IDREF_array id=\"tn\" count=\"1\">" + target
        + "</IDREF_array></source>" + colladaSource("mw", 1, {0.5}) + "<targets>"
        + colladaInput("MORPH_TARGET", "t") + colladaInput("MORPH_WEIGHT", "mw")
        + "</targets></morph></controller>";
}

static std::string withTarget(const std::string& libraries)
{
    auto mesh = colladaSource("hp", 3, {0, 0, 0, 1, 0, 0, 0, 4, 0})
        + colladaVertices("hv", colladaInput("POSITION", "hp")) + "<triangles count=\"1\">"
        + colladaInput("VERTEX", "hv", 0) + "<p>0 1 2</p></triangles>";
    return "<library_geometries>" + colladaGeometry("h", mesh) + "</library_geometries>"
        + libraries;
}

TEST(ZDRIOColladaMorphs, BlendForEachInstanceAlone)
{
    for (bool isRelative : {false, true}) {
        auto morph = makeMorph("m", "g", isRelative ? "method=\"RELATIVE\"" : "");
        auto text = colladaDocument(withTarget(makeLibraries(morph)),
            "<node name=\"a\"><instance_controller url=\"#m\"/></node><node name=\"b\">"
            "<instance_controller url=\"#m\"/></node>");
        auto scene = loadText(text).scene;
        ASSERT_TRUE(scene);
        ZDREntityLockScene lock(scene);
        auto heightOf = [&](const char* name) {
            auto morpher = ZDRNodeGetMorpher(findNode(scene, name));
            if (morpher)
                ZDRMorpherUpdateIfNeeded(morpher, findNode(scene, name));
            auto mesh = morpher ? ZDRMorpherGetMorphedMesh(morpher) : nullptr;
            return mesh ? valueAt(ZDRMeshGetVertices(mesh), 2).y : 0;
        };
        EXPECT_EQ(heightOf("a"), isRelative ? 4 : 3);
        auto morpher = ZDRNodeGetMorpher(findNode(scene, "b"));
        ASSERT_TRUE(morpher);
        ZDRMorphSetWeightAtIndex(ZDRMorpherGetMorph(morpher), 0, 0);
        EXPECT_EQ(heightOf("b"), 2);
        EXPECT_EQ(heightOf("a"), isRelative ? 4 : 3);
    }
}

// Normals stand beside the triangles, whose corners have texture coordinates of their own.
static std::string makeBall(const std::string& id, double radius)
{
    static constexpr int kRings = 12, kSegments = 24;
    std::vector<double> places, normals;
    for (int ring = 0; ring <= kRings; ring++) {
        for (int i = 0; i < kSegments; i++) {
            double a = std::numbers::pi * ring / kRings, b = 2 * std::numbers::pi * i / kSegments;
            for (double number :
                {std::sin(a) * std::cos(b), std::sin(a) * std::sin(b), std::cos(a)}) {
                normals.push_back(number);
                places.push_back(number * radius);
            }
        }
    }
    std::string corners;
    int count = 0;
    auto addTriangle = [&](std::initializer_list<int> indexes) {
        for (int i : indexes)
            corners +=
                std::to_string(i) + " " + std::to_string(i) + " " + std::to_string(count++) + " ";
    };
    auto at = [](int ring, int i) { // the poles are one place each
        return ring * kSegments + (ring % kRings ? i % kSegments : 0);
    };
    for (int ring = 0; ring < kRings; ring++) {
        for (int i = 0; i < kSegments; i++) {
            if (ring < kRings - 1)
                addTriangle({at(ring, i), at(ring + 1, i), at(ring + 1, i + 1)});
            if (ring > 0)
                addTriangle({at(ring, i), at(ring + 1, i + 1), at(ring, i + 1)});
        }
    }
    std::vector<double> coordinates;
    for (int i = 0; i < count; i++)
        coordinates.insert(coordinates.end(), {double(i), 0});
    return colladaGeometry(id,
        colladaSource(id + "p", 3, places) + colladaSource(id + "n", 3, normals)
            + colladaSource(id + "t", 2, coordinates)
            + colladaVertices(id + "v", colladaInput("POSITION", id + "p")) + "<triangles count=\""
            + std::to_string(count / 3) + "\">" + colladaInput("VERTEX", id + "v", 0)
            + colladaInput("NORMAL", id + "n", 1) + colladaInput("TEXCOORD", id + "t", 2, 0) + "<p>"
            + corners + "</p></triangles>");
}

TEST(ZDRIOColladaMorphs, StaySmoothWhereCornersDifferInTheTexture)
{
    auto scene = loadText(colladaDocument("<library_geometries>" + makeBall("g", 1)
                                  + makeBall("h", 2) + "</library_geometries><library_controllers>"
                                  + makeMorph("m", "g", "") + "</library_controllers>",
                              "<node name=\"n\"><instance_controller url=\"#m\"/></node>"))
                     .scene;
    ASSERT_TRUE(scene);
    ZDREntityLockScene lock(scene);
    ZDRNode* node = findNode(scene, "n");
    ASSERT_TRUE(ZDRNodeGetMorpher(node));
    ZDRMorpherUpdateIfNeeded(ZDRNodeGetMorpher(node), node);
    ZDRMesh* mesh = ZDRMorpherGetMorphedMesh(ZDRNodeGetMorpher(node));
    auto places = cornersOf(mesh, 0, ZDRMeshGetVertices(mesh)),
         normals = cornersOf(mesh, 0, ZDRMeshGetNormals(mesh));
    ASSERT_GT(normals.size(), 1000u);
    for (size_t i = 0; i < normals.size(); i++) {
        EXPECT_NEAR(ZDRVector3Length(places[i]), 1.5, 1e-5);
        EXPECT_LT(ZDRVector3Length(normals[i] - places[i] * (1 / 1.5)), 8 / 255.0);
    }
}

TEST(ZDRIOColladaMorphs, ShowTheirSourceWhenTheyAreDamaged)
{
    auto skinOf = [](const char* source) { return makeSkin(kInfluences, kNames, source); };
    const struct {
        std::string controllers, instance;
        bool hasMesh, hasSkinner, hasMorpher;
    } cases[] = {
        {makeMorph("m", "g", "") + skinOf("m"), "s", true, true, true},
        {makeMorph("m", "g", "", "nothing") + skinOf("m"), "s", true, true, false},
        {makeMorph("m", "g", "")
                + makeSkin(kInfluences, "<Name_array id=\"jn\" count=\"1\">hip</Name_array>", "m"),
            "s", true, false, true},
        {makeMorph("m", "s", "") + skinOf("g"), "m", true, true, false},
        {makeMorph("m", "m", ""), "m", false, false, false},
        {makeMorph("m", "nothing", ""), "m", false, false, false},
        {"", "m", false, false, false},
    };
    LogLines log;
    for (const auto& [controllers, instance, hasMesh, hasSkinner, hasMorpher] : cases) {
        auto scene = loadText(
            colladaDocument(withTarget(makeLibraries(controllers)), kSkeleton + makeBody(instance)))
                         .scene;
        ASSERT_TRUE(scene) << controllers;
        auto body = findNode(scene, "body");
        EXPECT_EQ(meshOf(scene, "body") != nullptr, hasMesh) << controllers;
        EXPECT_EQ(ZDRNodeGetSkinner(body) != nullptr, hasSkinner) << controllers;
        EXPECT_EQ(ZDRNodeGetMorpher(body) != nullptr, hasMorpher) << controllers;
        EXPECT_EQ(log.take().empty(), hasSkinner && hasMorpher) << controllers;
    }
}
