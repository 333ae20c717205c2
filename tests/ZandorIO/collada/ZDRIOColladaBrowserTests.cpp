// Documents as another program shows them: three.js, in a browser.

#include "BrowserTable.h"
#include "WebServer.h"

#include <sstream>

static std::string readText(const std::string& path)
{
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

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

TEST(ZDRIOColladaWriter, MakesOtherProgramsShowTheSame)
{
    TemporaryFolder folder;
    auto scene = makeTable(folder);
    auto picture = drawHere(folder, scene, "here.png");
    auto file = HBURLCreateWithFileSystemPath(folder / "scene.dae");
    ASSERT_TRUE(scene->writeToURL(file, nullptr, nullptr));
    auto read = drawHere(folder, VORScene::sceneWithURL(file), "read.png");
    EXPECT_EQ(read.differenceFrom(picture), 0);
    EXPECT_LT(drawElsewhere(folder).differenceFrom(picture), 0.005);
}
