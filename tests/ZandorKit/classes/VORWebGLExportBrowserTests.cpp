// Bundles as a browser draws them, with the page of the examples.

#include "BrowserTable.h"
#include "StoredFiles.h"
#include "WebServer.h"

#include <set>

static BrowserPicture drawBundle(
    const TemporaryFolder& folder, const HBRef<VORScene>& scene, HBString* identifier)
{
    auto bundle = scene->exportAsWebGLOperationWithDestinationURL(
        HBURLCreateWithFileSystemPath(folder.path.string()), {640, 360},
        HBDictionaryCreate({{VORExportSceneIdentifier, identifier}}));
    auto queue = HBOperationQueueCreate();
    queue->add(bundle);
    queue->waitUntilAllHaveRun();
    EXPECT_TRUE(bundle->succeded()) << HBFormat("%@", bundle->error());
    std::ifstream page(storedFile("../examples/Bundle.html"));
    WebServer server(WebServer::Files{{"/", {std::istreambuf_iterator<char>(page), {}}},
        {"/webGLExportScene.json", folder.read("webGLExportScene.json")},
        {"/shaders.js", folder.read("shaders.js")}});
    return drawPage(server.url + "/", folder / "there.png");
}

// Neither normals nor a material.
static HBRef<VORGeometry> copyBareShape(const HBRef<VORGeometry>& geometry)
{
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
        auto part = double(materials.size()) / 6;
        auto material = VORMaterial::materialWithColor(HGColorCreate(1 - part, 0.4, part));
        material->setLightingModelName(model);
        material->specular()->setContents(HGColorCreateWithGray(part / 2));
        materials.push_back(material);
    }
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
    for (auto way : {"with its camera", "without any"}) {
        auto picture = drawHere(folder, scene, "here.png");
        EXPECT_LT(drawBundle(folder, scene, "table"_hb).differenceFrom(picture), 0.005) << way;
        for (VORNode* eye : scene->rootNode()->childNodesWithAttribute(VORCamera::kClass, false))
            eye->removeFromParentNode();
        VORTransaction::flush();
    }
}

TEST(VORWebGLExportOperation, HasAProgramForEachMaterialAndAllThatItNeeds)
{
    auto many = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0));
    many->geometry()->setMaterials(makeSixMaterials());
    many->setPosition({-0.8, 0, 0});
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
    for (auto& node : {many, bare, sky, lamp, eye})
        scene->rootNode()->addChildNode(node);

    TemporaryFolder folder;
    auto picture = drawHere(folder, scene, "here.png");
    bare->setGeometry(copyBareShape(bare->geometry()));
    EXPECT_LT(drawBundle(folder, scene, "7-a\"b"_hb).differenceFrom(picture), 0.005);

    std::string script = folder.read("shaders.js");
    EXPECT_TRUE(script.starts_with("var _7_a_b_shaders = {"));
    std::set<std::string> keys;
    for (size_t at = 0; (at = script.find("\"shader-node(node/2)", at)) != script.npos; at++)
        keys.insert(script.substr(at, script.find('\n', at) - at));
    EXPECT_EQ(keys.size(), 6u);
}
