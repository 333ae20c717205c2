/*
 * Checks geometries from the raw bytes of their sources and elements up to drawing, saving and
 * copying. Data in several number formats is drawn and the pictures compared; layouts that don't
 * fit their bytes have to give null and one line in the log. The rest is about materials: lists
 * without null, a picture shared by copies that is saved once, and texture coordinate bindings
 * that a copy keeps. Changes to a geometry reach its presentation by a flush, so some tests flush
 * first and one leaves a change pending on purpose.
 */
#include "LogLines.h"
#include "PictureFiles.h"
#include "SceneRenderer.h"
#include "TemporaryFolder.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"

#include <algorithm>
#include <fstream>

// The type given by the caller sets the width of a number: nine floats make 36 bytes, nine doubles
// 72.
template <class T> static HBRef<HBData> dataOf(std::initializer_list<T> values)
{
    return HBDataCreate(values.begin(), int64_t(values.size() * sizeof(T)));
}

static std::vector<uint8_t> draw(const HBRef<VORGeometry>& geometry)
{
    auto scene = VORScene::scene();
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 0, 4});
    scene->rootNode()->addChildNode(eye);
    scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(geometry));
    auto renderer = VORRenderer::offscreenRendererWithSize({64, 64});
    renderer->setScene(scene);
    auto picture = renderer->copySnapshotWithSize({64, 64});
    // Copies whole rows, with any padding, out of the picture, which ends with this function.
    return {picture->bytes(), picture->bytes() + picture->layout.bytesPerRow * 64};
}

TEST(VORGeometries, TakeNumbersOfAnyType)
{
    // The same triangle four times. 0x3C00 is 1.0 as a half float, and the integer 1 has to count
    // as 1, not as a fraction of the largest int16_t.
    struct {
        HBRef<HBData> data;
        bool isFloat;
        int64_t size;
    } cases[] = {
        {dataOf<float>({0, 0, 0, 1, 0, 0, 0, 1, 0}), true, 4},
        {dataOf<double>({0, 0, 0, 1, 0, 0, 0, 1, 0}), true, 8},
        {dataOf<uint16_t>({0, 0, 0, 0x3C00, 0, 0, 0, 0x3C00, 0}), true, 2},
        {dataOf<int16_t>({0, 0, 0, 1, 0, 0, 0, 1, 0}), false, 2},
    };
    auto element = VORGeometryElement::geometryElementWithData(
        dataOf<uint8_t>({0, 1, 2}), VORGeometryPrimitiveTypeTriangles, 1, 1);
    std::vector<uint8_t> expected;
    for (auto& [data, isFloat, size] : cases) {
        auto source = VORGeometrySource::geometrySourceWithData(
            data, VORGeometrySourceSemanticVertex, {3, isFloat, 3, size});
        ASSERT_TRUE(source) << size;
        auto picture = draw(VORGeometry::geometryWithSources({source}, {element}));
        // Without this, pictures that all lack the triangle would be equal and pass.
        EXPECT_GT(std::ranges::count(picture, 255), 64) << size;
        if (expected.empty())
            expected = picture;
        EXPECT_EQ(picture, expected) << size << isFloat;
    }
}

TEST(VORGeometries, RefuseWhatTheirDataDoesNotHold)
{
    auto data = dataOf<float>({0, 0, 0, 1, 0, 0, 0, 1, 0});
    // The data is 36 bytes, three packed vectors of 12. Four vectors need 48, an offset of 4 ends
    // at 40, and a stride of 16 ends at 2 * 16 + 12 = 44. The last three exceed int64_t in the
    // count, the offset and the stride, so a sum that wraps round must not pass for a small one.
    const VORGeometrySourceLayout layouts[] = {{4}, {-1}, {3, true, 3, 4, 4}, {3, true, 3, 4, -4},
        {3, true, 3, 4, 0, 16}, {3, true, 3, 4, 0, -12}, {3, true, 3, 3}, {3, true, 0},
        {INT64_MAX / 4}, {2, true, 3, 4, INT64_MAX}, {3, true, 3, 4, 0, INT64_MAX / 2}};
    for (auto& layout : layouts) {
        LogLines log;
        EXPECT_FALSE(VORGeometrySource::geometrySourceWithData(
            data, VORGeometrySourceSemanticVertex, layout))
            << &layout - layouts;
        EXPECT_EQ(log.take().size(), 1u) << &layout - layouts;
    }
    LogLines log;
    // Less than one vector: 3 - 12 is -9, and taking the offset from that would leave the range of
    // int64_t at the other end.
    EXPECT_FALSE(VORGeometrySource::geometrySourceWithData(
        HBDataCreate("abc", 3), VORGeometrySourceSemanticVertex, {1, true, 3, 4, INT64_MAX}));
    EXPECT_EQ(log.take().size(), 1u);
    // Here the 36 bytes are nine indices of 4. Four triangles need 12, and a strip of eight needs
    // 8 + 2 = 10. An index of 3 bytes doesn't exist, and three times INT64_MAX / 2 overflows.
    struct {
        VORGeometryPrimitiveType type;
        int64_t count, size;
    } elements[] = {{VORGeometryPrimitiveTypeTriangles, 4, 4},
        {VORGeometryPrimitiveTypeTriangles, -1, 4}, {VORGeometryPrimitiveTypeTriangles, 1, 3},
        {VORGeometryPrimitiveTypeTriangleStrip, 8, 4},
        {VORGeometryPrimitiveTypeTriangles, INT64_MAX / 2, 4}};
    for (auto [type, count, size] : elements) {
        LogLines log;
        EXPECT_FALSE(VORGeometryElement::geometryElementWithData(data, type, count, size)) << count;
        EXPECT_EQ(log.take().size(), 1u) << count;
    }
}

TEST(VORGeometries, HaveNoNullMaterials)
{
    LogLines log;
    auto box = VORBox::boxWithWidth(1, 2, 3, 0);
    auto first = box->firstMaterial();
    box->insertMaterial(nullptr, 0);
    box->replaceMaterialAtIndex(0, nullptr);
    EXPECT_EQ(log.take().size(), 2u);
    EXPECT_EQ(box->materials().count(), 1);
    EXPECT_EQ(box->firstMaterial(), first);

    auto bare = VORGeometry::geometry();
    for (auto& geometry : {HBRef<VORGeometry>(box), bare}) {
        // The bare geometry has no material, so this passes null. Unlike inserting or replacing
        // with null, that is allowed: it empties the list and logs nothing.
        geometry->setFirstMaterial(bare->firstMaterial());
        EXPECT_TRUE(geometry->materials().isEmpty());
    }
    VORTransaction::flush();
    EXPECT_TRUE(box->presentationGeometry()->materials().isEmpty());
    EXPECT_EQ(log.take(), std::vector<std::string>());

    EXPECT_FALSE(VORGeometrySource::geometrySourceWithVertices(nullptr, 3));
    EXPECT_EQ(log.take().size(), 1u);
    auto node = VORNode::nodeWithGeometry(box);
    double radius = 0;
    // Either result may be left out by passing null; the answer still tells that there are bounds.
    EXPECT_TRUE(node->getBoundingBoxMin(nullptr, nullptr));
    EXPECT_TRUE(node->getBoundingSphereCenter(nullptr, &radius));
    // Half the diagonal of 1, 2, 3 is about 1.87.
    EXPECT_GT(radius, 1);
}

TEST(VORGeometries, SaveAPictureOfACopiedMaterialOnce)
{
    TemporaryFolder folder;
    auto picture = folder.write("skin.png", encodeBlackPicture("png", 4, 4));
    auto scene = VORScene::scene();
    auto box = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0));
    box->geometry()->firstMaterial()->diffuse()->setContents(
        HBURLCreateWithFileSystemPath(picture));
    scene->rootNode()->addChildNode(box);
    auto url = HBURLCreateWithFileSystemPath(folder / "scene.zdr");
    auto options = HBDictionaryCreate({{VORSceneSourceFormat, VORSceneSourceFormatZDR}});
    ASSERT_TRUE(scene->writeToURL(url, options));

    scene = VORScene::sceneWithURL(url);
    ASSERT_TRUE(scene);
    box = scene->rootNode()->childNodes().at(0);
    // The geometry is copied first, so that setting the copied material leaves that of the box
    // alone.
    auto other = VORNode::nodeWithGeometry(box->geometry()->copy());
    other->geometry()->setFirstMaterial(box->geometry()->firstMaterial()->copy());
    scene->rootNode()->addChildNode(other);
    ASSERT_TRUE(scene->writeToURL(url, options));
    std::ifstream file(folder / "scene.zdr", std::ios::binary);
    std::string text{std::istreambuf_iterator<char>(file), {}};
    size_t first = text.find("skin.png");
    ASSERT_NE(first, text.npos);
    // The two materials are distinct but share their picture, so the file may name it just once
    // and hold one image entry.
    EXPECT_EQ(text.find("skin.png", first + 1), text.npos);
    EXPECT_EQ(VORSceneSource::sceneSourceWithURL(url)
                  ->identifiersOfEntriesWithClass(HGImage::kClass)
                  .count(),
        1);
}

TEST(VORGeometries, CopyTheTextureCoordinatesOfTheirMaterials)
{
    auto core = ZDRGeometryCreate();
    for (int i = 0; i < 2; i++) {
        auto bindInfo = ZDREffectCommonProfileBindInfoCreate();
        // Texture coordinates 1 for property 0, so that a binding made afresh in the copy could be
        // told from this one.
        ZDREffectCommonProfileBindInfoSetPropertyUV(bindInfo, 0, 1);
        ZDRGeometryAppendMaterialWithBindInfo(core, ZDRMaterialCreate().get(), bindInfo);
    }
    auto geometry = VORGeometry::geometryWithGeometryRef(core);
    auto material = VORMaterial::material();
    geometry->setFirstMaterial(material); // on its way to the runtime
    // No flush comes before the copy. It has to take the pending material at index 0 and still
    // keep the binding at index 1.
    auto copy = geometry->copy()->geometryRef();
    EXPECT_EQ(ZDRGeometryGetMaterialAtIndex(copy, 0), material->materialRef());
    auto bindInfo = ZDRGeometryGetBindInfoAtIndex(copy, 1);
    EXPECT_EQ(ZDREffectCommonProfileBindInfoGetPropertyUV(bindInfo, 0), 1);
}
