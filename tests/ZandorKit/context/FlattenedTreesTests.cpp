// One geometry for a whole tree looks like the tree, whatever else its shapes have.

#include "GLPicture.h"
#include "GLProfiles.h"
#include "TemporaryFolder.h"
#include "ZandorKit/Vorlane.h"

namespace {

// Two things of one material, a lamp and an eye.
struct Tree {
    Tree()
    {
        lamp->setLight(VORLight::light());
        lamp->light()->setType(VORLightTypeOmni);
        lamp->setPosition({2, 4, 3});
        eye->setCamera(VORCamera::camera());
        eye->setPosition({0, 0, 4});
        // Lamp and eye stay outside the group, so that they keep their places when its flattened
        // clone replaces it.
        for (const HBRef<VORNode>& node : {group, lamp, eye})
            scene->rootNode()->addChildNode(node);
        material->specular()->setColor(HGColorCreate(1, 1, 1));
        for (const HBRef<VORNode>& node : {thing, other}) {
            node->geometry()->setFirstMaterial(material);
            group->addChildNode(node);
        }
        thing->setPosition({-0.6, 0, 0});
        thing->setRotation({1, 0.5, 0, 0.6});
        other->setPosition({0.6, 0, 0});
    }

    HBRef<VORScene> scene = VORScene::scene();
    HBRef<VORMaterial> material = VORMaterial::material();
    HBRef<VORNode> group = VORNode::node(), lamp = VORNode::node(), eye = VORNode::node();
    HBRef<VORNode> thing = VORNode::nodeWithGeometry(VORBox::boxWithWidth(0.8, 0.8, 0.8, 0));
    HBRef<VORNode> other = VORNode::nodeWithGeometry(VORSphere::sphereWithRadius(0.5));
};

// Builds the thing's geometry anew from its positions and elements, so normals and texture
// coordinates are both gone. `type` says what the elements are drawn as. The new geometry has to
// be given the material again.
template <VORGeometryPrimitiveType type> void removeNormals(Tree& tree)
{
    auto shape = tree.thing->geometry();
    std::vector<HBRef<VORGeometryElement>> elements;
    for (int64_t i = 0; i < shape->geometryElementCount(); i++)
        elements.push_back(shape->geometryElementAtIndex(i));
    auto bare = VORGeometry::geometryWithSources(
        shape->geometrySourcesForSemantic(VORGeometrySourceSemanticVertex),
        HBArrayOf<VORGeometryElement>(elements));
    bare->setPrimitiveType(type);
    bare->setFirstMaterial(tree.material);
    tree.thing->setGeometry(bare);
}

// `change` gets a fresh Tree before its first picture is taken, so the expected and the flattened
// pictures both have it.
struct FlattenedCase {
    const char* name;
    void (*change)(Tree&);
};

const FlattenedCase kCases[] = {
    {"plain", [](Tree&) {}},
    {"faces without normals", removeNormals<VORGeometryPrimitiveTypeTriangles>},
    {"lines without normals", removeNormals<VORGeometryPrimitiveTypeLine>},
    {"a normal map without normals",
        [](Tree& t) {
            removeNormals<VORGeometryPrimitiveTypeTriangles>(t);
            // A single pixel gives the same normal at whatever texture coordinates, which
            // removeNormals has dropped too.
            const uint8_t pixel[] = {220, 128, 200, 255};
            t.material->normal()->setContents(HGImageCreate({1, 1, 4}, pixel, 4));
        }},
    {"points without normals", removeNormals<VORGeometryPrimitiveTypePoint>},
    {"made flat",
        [](Tree& t) {
            // A scale of 0 leaves the matrix without an inverse, which is what normals are usually
            // transformed with.
            t.thing->setScale({1, 1, 0});
        }},
};

class FlattenedTrees : public testing::TestWithParam<int32_t> { };

} // namespace

INSTANTIATE_TEST_SUITE_P(
    , FlattenedTrees, testing::Values(kHGLProfileLegacy, kHGLProfile3_2Core), nameOfProfile);

// Three ways have to match the picture of the unchanged tree: flattened on opening, flattened in
// place, and saved after that.
TEST_P(FlattenedTrees, LookAsBefore)
{
    TemporaryFolder folder;
    auto url = HBURLCreateWithFileSystemPath(folder / "scene.zdr");
    auto context = HGLContextCreate(HGLPixelFormatChoose(GetParam(), 24, 8, 0).get());
    auto renderer = VORRenderer::offscreenRendererWithSize({64, 64}, context);
    auto draw = [&](const HBRef<VORScene>& scene) {
        renderer->setScene(scene);
        return renderer->copySnapshotWithSize({64, 64});
    };
    for (const auto& [name, change] : kCases) {
        Tree tree;
        change(tree);
        auto expected = draw(tree.scene);
        ASSERT_TRUE(tree.scene->writeToURL(url));
        // The file holds the tree with its group as it was; this option asks for flattening while
        // it is opened.
        auto options = HBDictionaryCreate({{VORSceneSourceFlattenSceneKey, kHBTrue}});
        expectPicture(draw(VORScene::sceneWithURL(url, options)), expected,
            name + std::string(", flattened when opened"), 3);

        auto flat = tree.group->flattenedClone();
        // The expected picture was taken above, before the tree loses its group.
        tree.scene->rootNode()->replaceChildNode(tree.group, flat);
        expectPicture(draw(tree.scene), expected, name, 3);
        // Overwrites the file, now with the flattened geometry. It is opened without the option,
        // so what is drawn has to come from the file itself.
        ASSERT_TRUE(tree.scene->writeToURL(url));
        expectPicture(
            draw(VORScene::sceneWithURL(url)), expected, name + std::string(", saved"), 3);
    }
}
