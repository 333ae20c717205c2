/*
 * Loads documents, draws them and compares pixels, to show that texture coordinates, double-sided
 * meshes and mesh cleanup come out right on screen. The square and its picture are made up in a
 * temporary folder, since the document names the picture by a relative path. Each test then adds a
 * camera to the loaded scene, makes it the point of view of a SceneRenderer, draws one frame and
 * reads single pixels back.
 */
#include "GLProfiles.h"
#include "PictureFiles.h"
#include "SceneRenderer.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ColladaText.h"

// Shows the square by coordinates of that set.
static std::string showSquare(const std::string& name, int set)
{
    // The semantic "UV" has to match the texcoord name in the effect that makeSquare writes. This
    // binding joins that name to one of the mesh's TEXCOORD sets, so two nodes can show one
    // geometry in different ways.
    return colladaNode(name, "#g",
        "<bind_material><technique_common><instance_material symbol=\"s\" target=\"#m\">"
        "<bind_vertex_input semantic=\"UV\" input_semantic=\"TEXCOORD\" input_set=\""
            + std::to_string(set) + "\"/></instance_material></technique_common></bind_material>");
}

// A square with mirrored coordinates as set 0, upright ones as set 3 and others as set 1, in the
// colours of a picture.
static std::string makeSquare(const std::string& nodes)
{
    // The inputs share offset 0, so one index per corner serves them all. Set 3 is the third
    // TEXCOORD input, so a set number cannot pass for a position in the list. The lower left
    // corner (-1, -1) has (0, 0) in the upright set and (1, 0) in the mirrored one.
    auto mesh = colladaSource("p", 3, {-1, -1, 0, 1, -1, 0, 1, 1, 0, -1, 1, 0})
        + colladaSource("a", 2, {1, 0, 0, 0, 0, 1, 1, 1})
        + colladaSource("b", 2, {0, 0, 1, 0, 1, 1, 0, 1})
        + colladaSource("c", 2, {0, 0, 0, 0, 0, 0, 0, 0})
        + colladaVertices("v", colladaInput("POSITION", "p"))
        + "<polylist count=\"1\" material=\"s\">" + colladaInput("VERTEX", "v", 0)
        + colladaInput("TEXCOORD", "a", 0, 0) + colladaInput("TEXCOORD", "c", 0, 1)
        + colladaInput("TEXCOORD", "b", 0, 3) + "<vcount>4</vcount><p>0 1 2 3</p></polylist>";
    // The texture is found by a chain of names: sampler "t", surface "f", image "i", then the
    // file. It is emission in a constant material, so no light is needed, and NEAREST keeps the
    // four colours from blending.
    return colladaDocument(
        "<library_images><image id=\"i\"><init_from>quarters.png</init_from></image>"
        "</library_images><library_materials><material id=\"m\"><instance_effect "
        "url=\"#e\"/></material></library_materials><library_effects><effect id=\"e\">"
        "<profile_COMMON><newparam sid=\"f\"><surface type=\"2D\"><init_from>i</init_from>"
        "</surface></newparam><newparam sid=\"t\"><sampler2D><source>f</source>"
        "<minfilter>NEAREST</minfilter><magfilter>NEAREST</magfilter></sampler2D>"
        "</newparam><technique sid=\"q\"><constant><emission><texture texture=\"t\" "
        "texcoord=\"UV\"/></emission></constant></technique></profile_COMMON></effect>"
        "</library_effects><library_geometries>"
            + colladaGeometry("g", mesh) + "</library_geometries>",
        nodes);
}

static void addCamera(ZDRScene* scene, ZDRNode* camera)
{
    // Holds the scene's lock until the function returns, so the node is added under it.
    ZDREntityLockScene lock(scene);
    ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), camera);
}

TEST(ZDRIOColladaPictures, ShowATextureAsItsCoordinatesSay)
{
    const Pixel red{255, 0, 0, 255}, green{0, 255, 0, 255}, blue{0, 0, 255, 255},
        white{255, 255, 255, 255};
    TemporaryFolder folder;
    // Two rows of two RGB pixels: red and green, then blue and white.
    folder.write("quarters.png",
        encodePicture("png", 2, 2, 3, {255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 255}));
    for (int set : {3, 0}) {
        auto loaded = loadFile(folder.write("a.dae", makeSquare(showSquare("n", set))));
        ASSERT_TRUE(loaded.scene);
        auto camera = makeCamera();
        moveTo(camera, {0, 0, 2}); // the square fills the middle of the picture
        addCamera(loaded.scene, camera);
        for (int32_t profile : {kHGLProfileLegacy, kHGLProfile3_2Core}) {
            SceneRenderer renderer(profile, loaded.scene);
            ZDREngineContextSetPointOfView(renderer.context, camera);
            renderer.frame();
            // Each sample is 12 pixels from the middle at 32 in both directions, well away from
            // the borders between colours.
            std::array<Pixel, 4> quarters{
                renderer.at(20, 20), renderer.at(44, 20), renderer.at(20, 44), renderer.at(44, 44)};
            // Set 0 mirrors the picture, so left and right change places in both rows: red and
            // green become green and red.
            EXPECT_EQ(quarters,
                (set ? std::array{red, green, blue, white} : std::array{green, red, white, blue}))
                << set;
        }
    }
}

// Tools write it beside the mesh, not in the material.
TEST(ZDRIOColladaPictures, LightDoubleSidedMeshesFromBehind)
{
    // All four corners use the single normal (0, 0, 1): the index pairs are corner and normal, and
    // the second number is 0 in each.
    auto mesh = colladaSource("n", 3, {0, 0, 1})
        + colladaSimpleMesh({-1, -1, 0, 1, -1, 0, 1, 1, 0, -1, 1, 0},
            "<polylist count=\"1\">" + colladaInput("VERTEX", "v", 0)
                + colladaInput("NORMAL", "n", 1)
                + "<vcount>4</vcount><p>0 0 1 0 2 0 3 0</p></polylist>");
    auto text = colladaMeshDocument(mesh);
    // Goes in just before the closing tag, which makes the extra a child of the geometry and a
    // sibling of the mesh.
    text.insert(text.find("</geometry>"),
        "<extra><technique profile=\"MAYA\"><double_sided>1</double_sided></technique></extra>");
    for (auto angle : {"0", "180"}) {
        auto turned = text;
        // The rotate goes into the node ahead of its geometry. At 180 degrees the normal points to
        // (0, 0, -1), away from the camera, and the square must still come out fully lit.
        turned.insert(
            turned.find("<instance_geometry"), "<rotate>0 1 0 " + std::string(angle) + "</rotate>");
        auto scene = loadText(turned).scene;
        ASSERT_TRUE(scene);
        auto camera = makeCamera();
        moveTo(camera, {0, 0, 2});
        addCamera(scene, camera);
        // As a child of the camera the light shares its orientation, so it stays the same while
        // the square is turned.
        ZDRNodeAddChildNode(camera, makeLight(kZDRLightTypeDirectional).get());
        SceneRenderer renderer(kHGLProfile3_2Core, scene);
        ZDREngineContextSetPointOfView(renderer.context, camera);
        renderer.frame();
        EXPECT_EQ(renderer.at(32, 32), (Pixel{255, 255, 255, 255})) << angle;
    }
}

TEST(ZDRIOColladaPictures, StayWhenMeshesAreCleanedUp)
{
    TemporaryFolder folder;
    folder.write("quarters.png",
        encodePicture("png", 2, 2, 3, {255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 255}));
    auto moved = showSquare("b", 0);
    // The first closing bracket ends the node's opening tag, so the translate becomes its first
    // child and puts this square beside the other.
    moved.insert(moved.find('>') + 1, "<translate>2 0 0</translate>");
    auto path = folder.write("a.dae", makeSquare(showSquare("a", 3) + moved));
    std::vector<std::vector<Pixel>> pictures;
    for (bool cleansUp : {false, true}) {
        auto options =
            HBDictionaryCreate({{kZDRIOSceneSourceCleanupMeshes, cleansUp ? kHBTrue : kHBFalse}});
        auto scene = loadFile(path, options).scene;
        ASSERT_TRUE(scene);
        // No node shows set 1, so cleanup may drop it. Sets 0 and 3 are each bound by a node and
        // must stay, and the bindings must still lead to the right ones.
        EXPECT_EQ(ZDRMeshGetSourcesCountForSemantic(meshOf(scene, "a"), kZDRMeshSemanticTexcoord),
            cleansUp ? 2 : 3);
        auto camera = makeCamera();
        moveTo(camera, {1, 0, 2});
        addCamera(scene, camera);
        SceneRenderer renderer(kHGLProfile3_2Core, scene);
        ZDREngineContextSetPointOfView(renderer.context, camera);
        renderer.frame();
        auto& pixels = pictures.emplace_back();
        // Eight columns with two samples each, column by column, so index 0 is the pixel (4, 20)
        // and index 8 is (36, 20), in the same row on the other side of the middle.
        for (int x = 4; x < 64; x += 8) {
            for (int y : {20, 44})
                pixels.push_back(renderer.at(x, y));
        }
    }
    EXPECT_EQ(pictures[0], pictures[1]);
    EXPECT_NE(pictures[0][0], pictures[0][8]); // two ways to show the picture
}
