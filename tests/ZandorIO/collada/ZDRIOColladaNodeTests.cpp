/*
 * Checks how COLLADA node elements become scene nodes: their transforms, the things they instance,
 * extras written by tools, the limits on growth, and lightmaps. Small helpers put the XML
 * together, and loadText turns it into a scene whose nodes are then looked up by name. One test
 * goes a level deeper: it opens Documents itself and calls ZDRIO_COLLADA_ReadNodeTransforms
 * directly, because it has to change the import's set of driven elements between two readings.
 */
#include "LogLines.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ColladaText.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorRuntime/Core/ZDRImage.h"

static std::string makeNodeText(const std::string& name, const std::string& content)
{
    return "<node id=\"" + name + "\" name=\"" + name + "\">" + content + "</node>";
}

static std::string instanceOf(const std::string& id)
{
    return "<instance_node url=\"#" + id + "\"/>";
}

static std::string extra(const std::string& profile, const std::string& content)
{
    return "<extra><technique profile=\"" + profile + "\">" + content + "</technique></extra>";
}

// Goes through the world matrix, so the transforms of parents count as well as those of the node
// itself.
static ZDRVector3 placeOf(ZDRNode* node, const ZDRVector3& point)
{
    ZDRVector3 place;
    ZDRVector3MultMatrix4x4(point, ZDRNodeGetWorldMatrix(node), &place);
    return place;
}

TEST(ZDRIOColladaNodes, StandWhereTheirElementsPutThem)
{
    // Elements act on a point from the last to the first. With kMove + kTurnZ + kStretch the point
    // (1, 0, 0) is scaled to (2, 0, 0), turned to (0, 2, 0) and moved to (1, 4, 3).
    static const std::string kMove = "<translate>1 2 3</translate>",
                             kTurnX = "<rotate>1 0 0 90</rotate>",
                             kTurnY = "<rotate>0 1 0 90</rotate>",
                             kTurnZ = "<rotate>0 0 1 90</rotate>",
                             kStretch = "<scale>2 3 4</scale>";
    // The second word says whether one move, one turn and one scale do the same.
    const struct {
        // A skew changes nothing, and elements with too few numbers are left out, so a translate
        // with two numbers leaves the point where it was. The length of a rotation axis does not
        // matter unless it is zero, in which case there is no turn.
        std::string elements;
        // kStretch + kTurnZ is false because the turn comes before the scale: (1, 0, 0) goes to
        // (0, 1, 0) and then (0, 3, 0), where scaling first would give (0, 2, 0). A turn by zero
        // degrees does not count as a second turn, but another real one does, even about the same
        // axis.
        bool isDecomposable;
        // The point is in the node's space, the place in the world. A lookat lists eye, target and
        // up, and the node looks along its negative z axis: from the eye (0, 0, 10) towards the
        // origin, (1, 2, -3) lands on (1, 2, 7). If eye and target are the same, only the move is
        // left. If up is parallel to the view, the node must still get a proper turn.
        ZDRVector3 point, place;
    } cases[] = {
        {"", true, {1, 2, 3}, {1, 2, 3}},
        {kMove + kTurnZ + kStretch, true, {1, 0, 0}, {1, 4, 3}},
        {kMove + kTurnZ + kTurnY + kTurnX, true, {0, 1, 0}, {1, 3, 3}},
        {kStretch + kTurnZ, false, {1, 0, 0}, {0, 3, 0}},
        {kMove + kMove, false, {0, 0, 0}, {2, 4, 6}},
        {kTurnX + kTurnZ, false, {1, 0, 0}, {0, 0, 1}},
        {kTurnX + "<rotate>0 0 1 0</rotate>", true, {0, 1, 0}, {0, 0, 1}},
        {"<rotate>0 0 5 90</rotate>", true, {1, 0, 0}, {0, 1, 0}},
        {"<rotate>0 0 0 90</rotate>", true, {1, 0, 0}, {1, 0, 0}},
        {"<rotate>0 0.6 0.8 90</rotate>", true, {1, 0, 0}, {0, 0.8, -0.6}},
        {kTurnZ + "<rotate>0 0 5 90</rotate>", false, {1, 0, 0}, {-1, 0, 0}},
        {"<rotate>0 0 1 180</rotate>", false, {1, 0, 0}, {-1, 0, 0}},
        {"<translate>3 0 0</translate>" + kTurnZ + "<translate>-2 0 0</translate>", false,
            {1, 0, 0}, {3, -1, 0}},
        {"<matrix>1 0 0 5 0 1 0 6 0 0 1 7 0 0 9 1</matrix>", true, {1, 0, 0}, {6, 6, 7}},
        {kMove + "<matrix>1 0 0 5 0 1 0 6 0 0 1 7 0 0 0 1</matrix>", false, {0, 0, 0}, {6, 8, 10}},
        {"<lookat>0 0 10 0 0 0 0 1 0</lookat>", false, {1, 2, -3}, {1, 2, 7}},
        {"<lookat>0 0 10 0 0 0 0 2 2</lookat>", false, {1, 2, -3}, {1, 2, 7}},
        {"<lookat>0 0 0 10 0 0 0 1 0</lookat>", false, {0, 0, -1}, {1, 0, 0}},
        {"<lookat>0 0 10 0 0 10 0 1 0</lookat>", false, {1, 2, 3}, {1, 2, 13}},
        {"<lookat>0 10 0 0 0 0 0 1 0</lookat>", false, {1, 2, -3}, {1, 7, -2}},
        {"<lookat>0 0 10 0 0 0 0 0 1</lookat>", false, {1, 2, -3}, {1, 2, 7}},
        {"<lookat>10 0 0 0 0 0 1 0 0</lookat>", false, {0, 0, -3}, {7, 0, 0}},
        {"<skew>45 1 0 0 0 1 0</skew>" + kMove, true, {0, 0, 0}, {1, 2, 3}},
        {"<translate>1 2</translate><rotate>1 0 0</rotate><scale>2</scale><matrix>1 2</matrix>",
            true, {1, 2, 3}, {1, 2, 3}},
    };
    LogLines log;
    for (const auto& [elements, isDecomposable, point, place] : cases) {
        auto scene = loadText(colladaDocument("", makeNodeText("n", elements))).scene;
        ASSERT_TRUE(scene) << elements;
        auto node = findNode(scene, "n");
        // Sines and cosines of 90 degrees are not exact in floating point, so the distance is
        // compared, not the coordinates for equality.
        EXPECT_LT(ZDRVector3Length(placeOf(node, point) - place), 1e-12) << elements;
        EXPECT_EQ(ZDRTransformsGetSourceIsNotAnimatable(ZDRNodeGetTransform(node)), !isDecomposable)
            << elements;
    }
}

// At rest both turns are nothing. Once they move, their order matters.
TEST(ZDRIOColladaNodes, CountElementsThatAnimationsMove)
{
    ZDRIOCollada::Documents documents;
    // The text is handed over in memory, so the address only names the document and no file has to
    // exist there.
    ASSERT_TRUE(documents.open(HBURLCreate("file:///nowhere/a.dae").get(),
        colladaDocument(
            "", makeNodeText("n", "<rotate>1 0 0 0</rotate><rotate>0 1 0 0</rotate>"))));
    auto context = HBMutableDictionaryCreate();
    auto library = ZDRLibraryCreate();
    ZDRIOColladaImport import{documents, library, context};
    // The cast is unchecked, so the id must belong to a node element.
    auto element =
        static_cast<domNode*>(ZDRIOCollada::findElementWithID(documents.roots()[0], "n"));
    for (bool isDriven : {false, true}) {
        // Each round reads into a fresh node, so nothing from the first reading can decide the
        // second.
        auto node = ZDRNodeCreate();
        ZDRIO_COLLADA_ReadNodeTransforms(element, node, import);
        EXPECT_EQ(ZDRTransformsGetSourceIsNotAnimatable(ZDRNodeGetTransform(node)), isDriven);
        // Runs after the check, so the first round sees no driven elements and the second sees
        // both rotates. The elements themselves stay the same.
        for (size_t i = 0; i < 2; i++)
            import.drivenElements.insert(element->getRotate_array()[i]);
    }
}

TEST(ZDRIOColladaNodes, HoldWhatTheyInstance)
{
    auto mesh = colladaSimpleMesh({0, 0, 0, 1, 0, 0, 0, 1, 0},
        "<triangles count=\"1\">" + colladaInput("VERTEX", "v", 0) + "<p>0 1 2</p></triangles>");
    auto libraries = "<library_geometries>" + colladaGeometry("g", mesh)
        + "</library_geometries><library_cameras><camera id=\"c\" name=\"front\"><optics>"
          "<technique_common><orthographic/></technique_common></optics></camera><camera id=\"d\">"
          "<optics><technique_common/></optics></camera></library_cameras><library_lights>"
          "<light id=\"l\"><technique_common><ambient/></technique_common></light></library_lights>"
          "<library_nodes>"
        + makeNodeText("wheel", "<instance_geometry url=\"#g\"/>" + makeNodeText("tyre", ""))
        + "</library_nodes>";
    // The first node has one camera and one light and keeps them itself. The second has two
    // references of each kind, of which "#x" leads to nothing and the camera "d" has no
    // projection.
    auto nodes =
        makeNodeText("one",
            "<instance_camera url=\"#c\"/><instance_light url=\"#l\"/>" + instanceOf("wheel")
                + instanceOf("nothing") + instanceOf("wheel") + makeNodeText("child", ""))
        + makeNodeText("two",
            "<instance_geometry url=\"#g\"/><instance_geometry url=\"#x\"/><instance_camera "
            "url=\"#c\"/><instance_camera url=\"#d\"/><instance_light url=\"#l\"/><instance_light "
            "url=\"#l\"/>");
    auto scene = loadText(colladaDocument(libraries, nodes)).scene;
    ASSERT_TRUE(scene);
    // Children written in the node come before instanced ones, even though "child" stands last in
    // the text. Each instance of "wheel" gets its own copy of the subtree, and "nothing" leaves no
    // node. In "two", each thing that was found gets a child node, named by its name or else its
    // id.
    EXPECT_EQ(describeTree(ZDRSceneGetRootNode(scene)),
        "?(one(child wheel(tyre) wheel(tyre)) two(g front l l))");
    auto one = findNode(scene, "one"), two = findNode(scene, "two");
    EXPECT_TRUE(ZDRNodeGetCamera(one) && ZDRNodeGetLight(one));
    EXPECT_FALSE(ZDRNodeGetCamera(two) || ZDRNodeGetLight(two) || ZDRNodeGetGeometry(two));
    // Both nodes instance the camera "c" and must share one camera object.
    EXPECT_EQ(ZDRNodeGetCamera(one), ZDRNodeGetCamera(findNode(scene, "front")));
    EXPECT_TRUE(meshOf(scene, "g"));
    EXPECT_TRUE(meshOf(scene, "wheel"));
}

TEST(ZDRIOColladaNodes, ReadWhatToolsAdd)
{
    auto hidden = [](const std::string& text) {
        return extra("FCOLLADA", "<visibility>" + text + "</visibility>");
    };
    auto text = colladaDocument("",
        makeNodeText("a",
            hidden("0") + extra("FCOLLADA", "<opacity>0.5</opacity>")
                + extra("Vorlane", "<renderingOrder>3</renderingOrder>"))
            + makeNodeText("b", hidden("false") + extra("X", "<renderingOrder>3</renderingOrder>"))
            + "<node name=\"j\" type=\"JOINT\"/>");
    // Strict conformance drops what the extras say, so "a" falls back to being visible, opaque and
    // of priority 0. The JOINT type is a plain attribute of the node and counts either way.
    auto strict = HBDictionaryCreate({{kZDRIOSceneSourceStrictConformance, kHBTrue}});
    for (bool isStrict : {false, true}) {
        auto scene = loadText(text, isStrict ? strict.get() : nullptr).scene;
        ASSERT_TRUE(scene);
        auto a = findNode(scene, "a"), b = findNode(scene, "b");
        EXPECT_EQ(ZDRNodeIsHidden(a), !isStrict);
        EXPECT_EQ(ZDRNodeGetAlpha(a), isStrict ? 1 : 0.5f);
        EXPECT_EQ(ZDRNodeGetRenderingPriority(a), isStrict ? 0 : 3);
        // Only "0" hides a node here, not the word "false", and a rendering order under another
        // profile is not read.
        EXPECT_FALSE(ZDRNodeIsHidden(b) || ZDRNodeGetRenderingPriority(b));
        EXPECT_TRUE(ZDRNodeIsJoint(findNode(scene, "j")));
    }
}

// Counts the root too. The depth is that of the node visited last, which in a single chain is the
// deepest one. The walk must visit at least one node, or there is none to ask.
static int64_t countNodes(ZDRScene* scene, int32_t* depth)
{
    int64_t count = 0;
    ZDRNode* last = nullptr;
    ZDRNodeApplyHierarchy(ZDRSceneGetRootNode(scene), [&](ZDRNode* node) {
        count++;
        last = node;
        return kZDRNodeWalkOn;
    });
    *depth = ZDRNodeGetDepth(last);
    return count;
}

// Nodes "0", "1" and so on. Each instances the next one, and the last one the first if told so.
static std::string makeChain(int length, int times, bool isClosed)
{
    std::string nodes;
    for (int i = 0; i < length; i++) {
        std::string instances;
        // The remainder leads the last node back to "0", but only in a closed chain; in an open
        // one the last node instances nothing.
        for (int k = 0; k < times && (isClosed || i + 1 < length); k++)
            instances += instanceOf(std::to_string((i + 1) % length));
        nodes += makeNodeText(std::to_string(i), instances);
    }
    return colladaDocument(
        "<library_nodes>" + nodes + "</library_nodes>", makeNodeText("n", instanceOf("0")));
}

TEST(ZDRIOColladaNodes, NeverGrowWithoutEnd)
{
    LogLines log;
    // The closed chain of three gives the root, "n", "0", "1" and "2", so 5 nodes, and ends where
    // "0" would come again. The chain of 3000 is cut by depth. With two instances each, 40 nodes
    // would unfold to 2^40 - 1, about 10^12, so there the total is what has to be limited.
    const struct {
        int length, times;
        bool isClosed;
        int64_t fewest, most;
    } cases[] = {
        {3, 1, true, 5, 5},
        {3000, 1, false, 1000, kZDRMaximumArchivedDepth},
        {40, 2, false, 1'000'000, 1'000'100},
    };
    for (auto [length, times, isClosed, fewest, most] : cases) {
        auto scene = loadText(makeChain(length, times, isClosed)).scene;
        ASSERT_TRUE(scene);
        int32_t depth;
        int64_t count = countNodes(scene, &depth);
        EXPECT_GE(count, fewest);
        EXPECT_LE(count, most);
        EXPECT_LE(depth, kZDRMaximumArchivedDepth);
        // One line for each document, however many branches are cut. The log has to be emptied
        // each time for the next case to start from none.
        EXPECT_EQ(log.take().size(), 1u) << length;
    }
}

TEST(ZDRIOColladaNodes, PassTheLightmapOfAGroupOn)
{
    TemporaryFolder folder;
    // The picture is empty: the file has to be there, but loading does not depend on its contents.
    auto path = folder.write("map.png", "");
    auto properties = [](const std::string& text) {
        return extra("FCOLLADA", "<user_properties>" + text + "</user_properties>");
    };
    // The properties are lines of text. One without an equals sign is passed over, and spaces
    // around the sign and a carriage return at the end must not become part of a value.
    auto text = colladaDocument("",
        makeNodeText("group",
            properties("Room\nuv_set = 2\r\nlightmap_path = " + path) + makeNodeText("a", "")
                + makeNodeText("b", ""))
            + makeNodeText("c", properties("lightmap_path=/nowhere/map.png\nuv_set=1"))
            + makeNodeText("d", properties("uv_set=1")));
    LogLines log;
    auto scene = loadText(text).scene;
    ASSERT_TRUE(scene);
    auto info = ZDRNodeGetLightmapInfo(findNode(scene, "a"));
    ASSERT_TRUE(info);
    EXPECT_TRUE(info->get<ZDRImage>("image"_hb));
    int32_t set;
    EXPECT_TRUE(HBNumberGet(info->get("uv_set"_hb), &set) && set == 2);
    // The group hands its lightmap to its first child only and keeps none itself. "c" names a
    // picture that does not exist, and "d" names none.
    for (auto name : {"group", "b", "c", "d"})
        EXPECT_FALSE(ZDRNodeGetLightmapInfo(findNode(scene, name))) << name;
}
