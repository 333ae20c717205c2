// Bundles as a browser draws them, with the page of the examples.

#include "BrowserTable.h"
#include "LogLines.h"
#include "StoredFiles.h"
#include "TextureFiles.h"
#include "WebServer.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <numbers>
#include <set>

// A window that gets twice as wide once the page in it is drawn.
static constexpr const char* kWindow = R"(<!DOCTYPE html>
<body style="margin: 0"><iframe src="/" style="border: 0; width: 320px; height: 360px"></iframe>
<script>setTimeout(() => document.querySelector("iframe").style.width = "640px", 1000)</script>)";

// Exports the scene into the folder, serves the example page and the two exported files from
// memory, and returns what the browser draws at the given path. With "/" that is the page itself,
// with "/window" the page inside the frame of kWindow. The identifier is passed on as an option of
// the export. A failed export is reported with its error, but the function goes on.
static BrowserPicture drawBundle(const TemporaryFolder& folder, const HBRef<VORScene>& scene,
    HBString* identifier, const char* path = "/")
{
    auto bundle = scene->exportAsWebGLOperationWithDestinationURL(
        HBURLCreateWithFileSystemPath(folder.path.string()), {640, 360},
        HBDictionaryCreate({{VORExportSceneIdentifier, identifier}}));
    auto queue = HBOperationQueueCreate();
    queue->add(bundle);
    // The files are read further down, so the export has to be over by then.
    queue->waitUntilAllHaveRun();
    EXPECT_TRUE(bundle->succeded()) << HBFormat("%@", bundle->error());
    std::ifstream page(storedFile("../examples/Bundle.html"));
    WebServer server(WebServer::Files{{"/", {std::istreambuf_iterator<char>(page), {}}},
        {"/window", kWindow}, {"/webGLExportScene.json", folder.read("webGLExportScene.json")},
        {"/shaders.js", folder.read("shaders.js")}});
    return drawPage(server.url + path, folder / "there.png");
}

// Neither normals nor a material.
static HBRef<VORGeometry> copyBareShape(const HBRef<VORGeometry>& geometry)
{
    // The elements are those of the given geometry, but of its sources just the vertices are
    // passed on. Normals and texture coordinates stay behind, and since no material is set, the
    // copy has none either.
    std::vector<HBRef<VORGeometryElement>> elements;
    for (int64_t i = 0; i < geometry->geometryElementCount(); i++)
        elements.push_back(geometry->geometryElementAtIndex(i));
    return VORGeometry::geometryWithSources(
        geometry->geometrySourcesForSemantic(VORGeometrySourceSemanticVertex),
        HBArrayOf<VORGeometryElement>(elements));
}

static HBArrayOf<VORMaterial> makeSixMaterials()
{
    std::vector<HBRef<VORMaterial>> materials;
    for (HBString* model :
        {VORLightingModelPhong, VORLightingModelLambert, VORLightingModelConstant,
            VORLightingModelBlinn, VORLightingModelPhong, VORLightingModelBlinn}) {
        // Taken before the material is added, so it runs from 0 to 5/6: the first colour is (1,
        // 0.4, 0), the last one about (0.17, 0.4, 0.83). No two materials share a colour or a
        // specular grey.
        auto part = double(materials.size()) / 6;
        auto material = VORMaterial::materialWithColor(HGColorCreate(1 - part, 0.4, part));
        material->setIdentifier("paint"_hb); // as copies of one material have it
        material->setLightingModelName(model);
        material->specular()->setContents(HGColorCreateWithGray(part / 2));
        materials.push_back(material);
    }
    // Two rows of two pixels with four bytes each, hence 8 bytes per row. They replace the colour
    // of the first material, which leaves it as the one with a picture among five plain ones.
    static constexpr uint8_t pixels[] = {
        255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255, 255, 128, 128, 128, 255};
    materials[0]->diffuse()->setContents(
        HGImageCreate({.width = 2, .height = 2, .bytesPerRow = 8}, pixels, sizeof pixels));
    return HBArrayOf<VORMaterial>(materials);
}

TEST(VORWebGLExportOperation, MakesBrowsersShowTheSame)
{
    TemporaryFolder folder;
    auto scene = makeTable(folder);
    // The words are labels for a failure. What makes the second turn differ is the removal of the
    // cameras at the end of the first.
    for (auto way : {"with its camera", "without any"}) {
        auto picture = drawHere(folder, scene, "here.png");
        EXPECT_LT(drawBundle(folder, scene, "table"_hb).differenceFrom(picture), 0.005) << way;
        for (VORNode* eye : scene->rootNode()->childNodesWithAttribute(VORCamera::kClass, false))
            eye->removeFromParentNode();
        // Brings the removal into effect before the next turn draws the scene.
        VORTransaction::flush();
    }
}

TEST(VORWebGLExportOperation, HasAProgramForEachMaterialAndAllThatItNeeds)
{
    auto many = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0));
    many->geometry()->setMaterials(makeSixMaterials());
    many->setPosition({-0.8, 0, 0});
    // Mirrors this box, and the root node below mirrors everything once more. For this box the two
    // cancel out (-1 times -1 is 1), while the bare one keeps a single flip and has its faces
    // wound the other way round. Both cases have to come out right in the browser.
    many->setScale({-1, 1, 1});
    many->setRotation({1, 1, 0, 0.8});
    auto bare = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0));
    bare->setPosition({0.8, 0, 0});
    bare->setRotation({1, -1, 0, 0.8});
    auto sky = VORNode::node(), lamp = VORNode::node(), eye = VORNode::node();
    sky->setLight(VORLight::light()); // ambient
    sky->light()->setColor(HGColorCreateWithGray(0.3));
    lamp->setLight(VORLight::light());
    lamp->light()->setType(VORLightTypeOmni);
    lamp->setPosition({2, 3, 5});
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 0, 3});
    auto scene = VORScene::scene();
    scene->rootNode()->setScale({1, -1, 1});
    for (auto& node : {many, bare, sky, lamp, eye})
        scene->rootNode()->addChildNode(node);

    TemporaryFolder folder;
    // The order matters: this picture shows the second box with the normals it came with, and the
    // bare copy is put in afterwards. The bundle thus has to make up for the missing normals and
    // material to look the same.
    auto picture = drawHere(folder, scene, "here.png");
    bare->setGeometry(copyBareShape(bare->geometry()));
    EXPECT_LT(drawBundle(folder, scene, "7-a\"b"_hb).differenceFrom(picture), 0.005);

    std::string script = folder.read("shaders.js");
    // The identifier becomes part of a variable name. The hyphen and the quotation mark turn into
    // underscores, and one more goes in front, since a name in JavaScript can't start with a
    // digit: 7-a"b gives _7_a_b.
    EXPECT_TRUE(script.starts_with("var _7_a_b_shaders = {"));
    // Collects the text from the start of a key to the end of its line. Equal lines count once, so
    // the number is that of different programs for this node.
    std::set<std::string> keys;
    for (size_t at = 0; (at = script.find("\"shader-node(node/2)", at)) != script.npos; at++)
        keys.insert(script.substr(at, script.find('\n', at) - at));
    EXPECT_EQ(keys.size(), 6u);
}

// The ball has a radius of 1. Callers that give it contents of their own afterwards pass null as
// the colour.
static HBRef<VORNode> makeBall(const HBRef<HGColor>& color, double x)
{
    auto ball = VORNode::nodeWithGeometry(VORSphere::sphereWithRadius(1));
    ball->geometry()->setFirstMaterial(VORMaterial::materialWithColor(color));
    ball->setPosition({x, 0, 0});
    return ball;
}

// The engine lights it from the camera, since the option has asked for that.
static HBRef<VORScene> loadBallWithoutLamp(const TemporaryFolder& folder, bool hidesCamera)
{
    auto scene = VORScene::scene();
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->setPosition({3, 0, 3});
    // A camera looks along its negative z axis. Turned by 45 degrees about y, it looks from (3, 0,
    // 3) towards the origin, where the ball is.
    eye->setRotation({0, 1, 0, std::numbers::pi / 4});
    eye->setHidden(hidesCamera);
    auto sky = VORNode::node();
    sky->setLight(VORLight::light()); // ambient
    sky->light()->setColor(HGColorCreateWithGray(0.2));
    for (auto& node : {makeBall(HGColorCreate(1, 0.5, 0), 0), eye, sky})
        scene->rootNode()->addChildNode(node);
    // The option applies to loading, so the scene has to go through a file. A second call with the
    // same folder writes to the same file again.
    auto url = HBURLCreateWithFileSystemPath(folder / "ball.dae");
    EXPECT_TRUE(scene->writeToURL(url, nullptr, nullptr));
    return VORScene::sceneWithURL(
        url, HBDictionaryCreate({{VORSceneSourceCreateLightIfAbsentKey, kHBTrue}}));
}

// All have one identifier, and so have their materials one name.
static HBRef<VORScene> makeClones()
{
    auto scene = VORScene::scene();
    auto lamp = VORNode::node();
    lamp->setLight(VORLight::light());
    lamp->light()->setType(VORLightTypeOmni);
    lamp->setPosition({2, 4, 5});
    scene->rootNode()->addChildNode(lamp);
    // The balls stand at x = -3, 0 and 3: this one is the first, and the loop places its clones at
    // 3 * i.
    auto ball = makeBall(HGColorCreate(1, 0, 0), -3);
    ball->setIdentifier("ball"_hb);
    ball->geometry()->firstMaterial()->setName("paint"_hb);
    scene->rootNode()->addChildNode(ball);
    for (int i = 0; i < 2; i++) {
        auto clone = ball->clone();
        clone->setPosition({3.0 * i, 0, 0});
        // Geometry and material are both copied before anything is changed, so that the first ball
        // stays red.
        clone->setGeometry(ball->geometry()->copy());
        auto blue = VORCopy(ball->geometry()->firstMaterial().get());
        blue->diffuse()->setContents(HGColorCreate(0, 0, 1));
        // The two blue balls have the same colour and the same names but different lighting
        // models. An export that tells things apart by name would mix them up.
        blue->setLightingModelName(i ? VORLightingModelConstant : VORLightingModelLambert);
        clone->geometry()->setFirstMaterial(blue);
        scene->rootNode()->addChildNode(clone);
    }
    return scene;
}

TEST(VORWebGLExportOperation, ShowsTheLightOfTheEngineAndTellsClonesApart)
{
    TemporaryFolder folder;
    // The list is complete before the first turn, so both loaded scenes have been read by the time
    // anything is drawn. The turns then share one folder, where later files replace earlier ones.
    for (auto& scene :
        {loadBallWithoutLamp(folder, false), loadBallWithoutLamp(folder, true), makeClones()}) {
        auto picture = drawHere(folder, scene, "here.png");
        EXPECT_LT(drawBundle(folder, scene, "balls"_hb).differenceFrom(picture), 0.005);
    }
}

TEST(VORWebGLExportOperation, ShowsWhatLiesBehindClearThings)
{
    TemporaryFolder folder;
    auto scene = makeTable(folder);
    // The first ball gets its real place further down, three units before the second.
    auto near = makeBall(HGColorCreate(0, 1, 0), 0), far = makeBall(HGColorCreate(0, 0, 1), -0.5);
    for (auto& ball : {near, far})
        ball->geometry()->firstMaterial()->setTransparency(0.5);
    near->setPosition({0, 0, 3});
    // Both go to the front of the list, the near one last, so the nodes come in the order near,
    // far, table, wall. Blending needs nearly the reverse: what is drawn after a clear thing
    // before it can't show through. The browser has to sort them to match.
    scene->rootNode()->insertChildNode(far, 0);
    scene->rootNode()->insertChildNode(near, 0);
    auto wall = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(20, 20));
    wall->setPosition({0, 0, -3});
    scene->rootNode()->addChildNode(wall);
    auto picture = drawHere(folder, scene, "here.png");
    EXPECT_LT(drawBundle(folder, scene, "balls"_hb).differenceFrom(picture), 0.005);
}

// Green in the middle, clear around it, and half clear below.
static HBRef<HGImage> makeLeaf()
{
    std::vector<uint8_t> pixels;
    for (int i = 0; i < 8 * 8; i++) {
        // Columns and rows 2 to 5 are the inside, 16 pixels of the 64. Pixel 18 is in column 2 of
        // row 2 and thus opaque, pixel 48 starts row 6 and gets an alpha of 128.
        bool isInner = i % 8 > 1 && i % 8 < 6 && i / 8 > 1 && i / 8 < 6;
        uint8_t alpha = isInner ? 255 : i / 8 < 6 ? 0 : 128;
        // The colours are multiplied by alpha already, so full green has the value of alpha: a
        // half clear pixel is (0, 128, 0, 128).
        pixels.insert(pixels.end(), {0, alpha, 0, alpha});
    }
    return HGImageCreate({.width = 8, .height = 8, .bytesPerRow = 32}, pixels.data(), 256);
}

// Cards before a red wall that comes later.
TEST(VORWebGLExportOperation, ShowsWhatLiesBehindClearPicturesAndColors)
{
    auto wall = VORNode::nodeWithGeometry(VORBox::boxWithWidth(6, 2, 2, 0));
    wall->geometry()->setFirstMaterial(VORMaterial::materialWithColor(HGColorCreate(1, 0, 0)));
    // Three ways to be clear: a picture with alpha as the colour, the same picture as the
    // transparency of an otherwise plain material, and a colour with an alpha of 0.5.
    auto leaf = VORMaterial::materialWithContents(makeLeaf()), mask = VORMaterial::material(),
         glass = VORMaterial::materialWithColor(HGColorCreate(0, 0, 1, 0.5));
    mask->transparent()->setContents(makeLeaf());
    auto scene = VORScene::scene();
    for (auto& material : {leaf, mask, glass}) {
        auto card = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(1.2, 1.2));
        card->geometry()->setFirstMaterial(material);
        // The count is taken before the card is added, so the cards stand at x = -1.5, 0 and 1.5.
        // The wall is 2 deep and its front lies at z = 1, one unit behind them.
        card->setPosition({1.5 * double(scene->rootNode()->countOfChildNodes()) - 1.5, 0, 2});
        scene->rootNode()->addChildNode(card);
    }
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 0, 6});
    scene->rootNode()->addChildNode(wall);
    scene->rootNode()->addChildNode(eye);
    TemporaryFolder folder;
    auto picture = drawHere(folder, scene, "here.png");
    EXPECT_LT(drawBundle(folder, scene, "leaf"_hb).differenceFrom(picture), 0.005);
}

// Six walls, each of them redder to the right, greener and clearer below.
static HBRef<HBArray> makeRoom()
{
    std::vector<HBRef<HBObject>> walls;
    // The blue part tells the six walls apart, so a swapped side shows.
    for (int blue : {0, 50, 100, 150, 200, 250}) {
        std::vector<uint8_t> pixels;
        for (int i = 0; i < 64 * 64; i++) {
            // Alpha falls from 255 in the top row to 129 in the last. Red and green reach 4 * 63 =
            // 252 and fit into a byte. Multiplied by alpha, as the format wants it, the last pixel
            // gets a red of 252 * 129 / 255 = 127.
            int x = i % 64, y = i / 64, alpha = 255 - 2 * y;
            for (int part : {4 * x, 4 * y, blue, 255})
                pixels.push_back(uint8_t(part * alpha / 255));
        }
        walls.push_back(HGImageCreate({.width = 64, .height = 64, .bytesPerRow = 256},
            pixels.data(), int64_t(pixels.size())));
    }
    return HBArrayCreateWithVector(walls);
}

// White, in a format that browsers don't know.
static HBRef<HBData> makePaper()
{
    std::string file = makeDDS(4, 4, 1, 8);
    // A DDS file begins with 128 bytes of magic number and header, so these are the first four
    // bytes of the picture itself.
    file.replace(128, 4, "\xFF\xFF\xFF\xFF");
    return dataWith(file);
}

// Far away, which only depth that fits can tell apart.
static HBRef<VORNode> makePosterBeforeWall()
{
    auto wall = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(3, 3)),
         poster = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(2, 2));
    poster->geometry()->setFirstMaterial(VORMaterial::materialWithColor(HGColorCreate(0, 0, 1)));
    // Relative to the wall, its parent, so it lies at z = -1.45 in the scene, 0.05 before the
    // wall.
    poster->setPosition({0, 0, 0.05});
    wall->setPosition({0, 0, -1.5});
    wall->addChildNode(poster);
    return wall;
}

TEST(VORWebGLExportOperation, ShowsRoomsInMirrorsAndWhatLacksAPictureOrAShapeFromFarAway)
{
    // With a radius of 1 and centres 2.1 apart, the balls nearly touch but don't overlap. The last
    // node has a geometry without any sources or elements, which the export has to cope with.
    auto mirror = makeBall(HGColorCreate(0, 0, 0), -2.1), bare = makeBall(nullptr, 0),
         white = makeBall(nullptr, 2.1), empty = VORNode::nodeWithGeometry(VORGeometry::geometry());
    mirror->geometry()->firstMaterial()->reflective()->setContents(makeRoom());
    bare->geometry()->firstMaterial()->diffuse()->setContents("/nowhere/wood.png"_hb);
    white->geometry()->firstMaterial()->diffuse()->setContents(makePaper());
    auto lamp = VORNode::node(), eye = VORNode::node();
    lamp->setLight(VORLight::light());
    lamp->light()->setType(VORLightTypeOmni);
    lamp->setPosition({2, 4, 5});
    eye->setCamera(VORCamera::camera());
    // From a distance of 141 times the root of 2, about 199, this narrow angle takes in some 4.5
    // units from top to bottom, so the balls still fill the picture.
    eye->camera()->setYFov(1.3);
    // With so near a plane, a depth buffer can't tell 0.05 apart at a distance of 199. The browser
    // has to fit the range to the scene as well, or poster and wall run into each other.
    eye->camera()->setZNear(0.001);
    eye->camera()->setAutomaticallyAdjustsZRange(true);
    eye->setPosition({0, 141, 141});
    // Looks down by 45 degrees, from (0, 141, 141) towards the origin.
    eye->setRotation({1, 0, 0, -std::numbers::pi / 4});
    auto scene = VORScene::scene();
    auto core = scene->sceneRef();
    ZDRSceneSetUpAxis(core, {0, 0, 1});
    for (auto& node : {empty, mirror, bare, white, makePosterBeforeWall(), lamp, eye})
        scene->rootNode()->addChildNode(node);
    TemporaryFolder folder;
    LogLines log; // of the missing picture
    auto picture = drawHere(folder, scene, "here.png");
    EXPECT_LT(drawBundle(folder, scene, "room"_hb).differenceFrom(picture), 0.005);
}

TEST(VORWebGLExportOperation, KeepsBallsRoundWhenTheWindowChanges)
{
    TemporaryFolder folder;
    auto scene = loadBallWithoutLamp(folder, false);
    auto picture = drawHere(folder, scene, "here.png");
    // The frame starts at 320 by 360 and grows to 640 by 360 after a second. The picture to match
    // has the final width, so a page that kept its first proportions would show the ball
    // stretched.
    EXPECT_LT(drawBundle(folder, scene, "ball"_hb, "/window").differenceFrom(picture), 0.005);
}

TEST(VORWebGLExportOperation, LeavesOutFloorsAndWhatLightsProject)
{
    TemporaryFolder folder;
    auto scene = makeTable(folder);
    auto spot = VORNode::node();
    spot->setLight(VORLight::light());
    spot->light()->setType(VORLightTypeSpot);
    spot->setPosition({0, 0, 6});
    scene->rootNode()->addChildNode(spot);
    // Taken before the light gets a picture to project and before the floor is there. The bundle
    // is made with both and still has to match, while the plain light of the spot is in both
    // pictures.
    auto picture = drawHere(folder, scene, "here.png");
    spot->light()->gobo()->setContents(HBURLCreateWithFileSystemPath(folder / "tiles.png"));
    auto floor = VORNode::nodeWithGeometry(VORFloor::floor());
    floor->setPosition({0, -1, 0});
    scene->rootNode()->addChildNode(floor);
    EXPECT_LT(drawBundle(folder, scene, "table"_hb).differenceFrom(picture), 0.005);
}
