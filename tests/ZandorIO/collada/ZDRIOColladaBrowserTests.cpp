// Documents as another program shows them: three.js, in a browser.

#include "BrowserTable.h"
#include "WebServer.h"
#include "ZandorRuntime/Controllers/CharacterFixtures.h"

#include <sstream>

// Binary mode keeps the bytes of pictures unchanged. A file that can't be opened gives an empty
// string, not an error.
static std::string readText(const std::string& path)
{
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

static constexpr double kEdges = 0.005; // the part of a picture in which they may differ

// The names loaded here must match the paths that drawElsewhere serves. If the document has
// several cameras, the last one traversed is used, and its aspect takes effect only after
// updateProjectionMatrix. Drawing repeats each frame, so a texture that arrives after the first
// one still gets into the picture.
static const std::string kPage = R"(<!doctype html><style>body { margin: 0 }</style><body>
<script src="three.js"></script><script src="ColladaLoader.js"></script><script>
const renderer = new THREE.WebGLRenderer({ antialias: true });
renderer.setSize(640, 360);
document.body.appendChild(renderer.domElement);
new THREE.ColladaLoader().load('scene.dae', collada => {
    const scene = new THREE.Scene();
    scene.add(collada.scene);
    let camera;
    collada.scene.traverse(node => { if (node.isCamera) camera = node; });
    camera.aspect = 640 / 360;
    camera.updateProjectionMatrix();
    const draw = () => { renderer.render(scene, camera); requestAnimationFrame(draw); };
    draw();
});
</script>)";

// Needs scene.dae written to the folder beforehand; without tiles.png the server just answers with
// an empty body. The server is a local, so it stays up until drawPage has returned its picture.
static BrowserPicture drawElsewhere(const TemporaryFolder& folder)
{
    static const std::string kLibrary = "/usr/share/javascript/three/";
    WebServer server(
        WebServer::Files{{"/", kPage}, {"/three.js", readText(kLibrary + "three.min.js")},
            {"/ColladaLoader.js", readText(kLibrary + "examples/js/loaders/ColladaLoader.js")},
            {"/scene.dae", readText(folder / "scene.dae")},
            {"/tiles.png", readText(folder / "tiles.png")}});
    return drawPage(server.url + "/", folder / "elsewhere.png");
}

// Seen from behind.
static HBRef<VORNode> makeDoubleSidedCard()
{
    auto card = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(0.6, 0.6));
    auto green = VORMaterial::materialWithColor(HGColorCreate(0, 1, 0));
    green->setLightingModelName(VORLightingModelLambert);
    green->setDoubleSided(true);
    card->geometry()->setFirstMaterial(green);
    card->setPosition({0, 1.5, 0});
    // A turn of 3 is a little short of pi, so the back faces the viewer at a slight slant. The
    // card then shows only if its double-sidedness gets through the export.
    card->setRotation({0, 1, 0, 3});
    return card;
}

TEST(ZDRIOColladaWriter, MakesOtherProgramsShowTheSame)
{
    TemporaryFolder folder;
    auto scene = makeTable(folder);
    scene->rootNode()->addChildNode(makeDoubleSidedCard());
    // This picture is the reference for both comparisons. Reading the file back here must match it
    // exactly, while the other renderer may differ at edges.
    auto picture = drawHere(folder, scene, "here.png");
    auto file = HBURLCreateWithFileSystemPath(folder / "scene.dae");
    ASSERT_TRUE(scene->writeToURL(file, nullptr, nullptr));
    auto read = drawHere(folder, VORScene::sceneWithURL(file), "read.png");
    EXPECT_EQ(read.differenceFrom(picture), 0);
    EXPECT_LT(drawElsewhere(folder).differenceFrom(picture), kEdges);
}

// A white strip, of which a second joint bends one half up.
static HBRef<VORScene> makeBentStrip()
{
    std::vector<float> positions;
    std::vector<Influences> influences;
    std::vector<uint32_t> indexes;
    for (uint32_t i = 0; i <= 20; i++) {
        // The 21 columns run from x = -2 to 2. The second joint's weight rises from 0 at x = -0.5
        // to 1 at x = 0.5, so at x = 0 both joints have 0.5. The two weights of a vertex add up to
        // 1.
        float x = float(i) / 5 - 2, weight = std::clamp(x + 0.5f, 0.f, 1.f);
        for (float y : {-0.3f, 0.3f}) {
            positions.insert(positions.end(), {x, y, 0});
            influences.push_back({{0, 1 - weight}, {1, weight}});
        }
        // Each column adds a lower vertex v and an upper one v + 1, so the next column has v + 2
        // and v + 3. Both triangles run counterclockwise seen from +z. The last column has no
        // neighbour and adds no triangles; the highest index is 38 + 3 = 41, the last of 42
        // vertices.
        uint32_t v = 2 * i;
        if (i < 20)
            indexes.insert(indexes.end(), {v, v + 2, v + 3, v, v + 3, v + 1});
    }
    Character strip(makeMesh({makeSource(kZDRMeshSemanticVertex, 3, positions)},
                        {makeElement(kZDRMeshElementTriangles, indexes)}),
        2, influences);
    turn(strip.joints[1], {0, 0, 1});
    ZDRGeometryAppendMaterial(strip.node->geometry, makeMaterial({1, 1, 1, 1}).get());
    return VORScene::sceneWithSceneRef(makeScene({strip.node, strip.skeleton}).get());
}

TEST(ZDRIOColladaWriter, BendsCharactersInOtherPrograms)
{
    TemporaryFolder folder;
    auto scene = makeBentStrip();
    auto picture = drawHere(folder, scene, "here.png");
    ASSERT_TRUE(
        scene->writeToURL(HBURLCreateWithFileSystemPath(folder / "scene.dae"), nullptr, nullptr));
    EXPECT_LT(drawElsewhere(folder).differenceFrom(picture), kEdges);
}
