/*
 * Runs exports to their end and looks at the files on disk and the state of the operation, with no
 * browser involved. One helper builds the URL, queues the export and hands it back finished, so
 * that tests can ask it for success or an error. The tests cover numbers read from interleaved
 * buffers, input that is no archive, and destinations that can or can't be written.
 */
#include "LogLines.h"
#include "TemporaryFolder.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorKit/classes/VORConvertZDRToJSon.h"

static HBRef<VORExportOperation> writeBundle(const HBRef<VORScene>& scene, const std::string& path,
    const HBRef<HBDictionary>& attributes = nullptr)
{
    // Absolute paths become file URLs. Anything else is parsed as a URL, which is how an http
    // address gets in.
    auto url = path.starts_with("/") ? HBURLCreateWithFileSystemPath(path) : HBURLCreate(path);
    auto bundle = scene->exportAsWebGLOperationWithDestinationURL(url, {640, 360}, attributes);
    auto queue = HBOperationQueueCreate();
    queue->add(bundle);
    queue->waitUntilAllHaveRun();
    return bundle;
}

// A position and two bytes of a colour in turn, and an index above 32,767.
TEST(VORWebGLExportOperation, HasTheNumbersOfMeshes)
{
    struct Vertex {
        float position[3];
        uint8_t color[4];
    };
    // The triangle uses vertices 0, 1 and 40000. The first and the last are equal, so vertex 1
    // gets numbers of its own to look for.
    std::vector<Vertex> vertices(40001, {{1, 2, 3}, {255, 0, 128, 255}});
    vertices[1] = {{0.1f, -5, 1e10f}, {1, 2, 3, 4}};
    auto data = HBDataCreate(vertices.data(), int64_t(vertices.size() * sizeof(Vertex)));
    VORGeometrySourceLayout layout{.vectorCount = 40001, .dataStride = sizeof(Vertex)};
    auto places =
        VORGeometrySource::geometrySourceWithData(data, VORGeometrySourceSemanticVertex, layout);
    layout.floatComponents = false;
    layout.componentsPerVector = 4;
    layout.bytesPerComponent = 1;
    // The colour follows three floats of 4 bytes. Both sources step by 16 bytes, the size of a
    // vertex.
    layout.dataOffset = 12;
    auto colors =
        VORGeometrySource::geometrySourceWithData(data, VORGeometrySourceSemanticColor, layout);
    // Read as a signed number, 40000 would come out as -25536.
    uint16_t indexes[] = {0, 1, 40000};
    auto triangle = VORGeometryElement::geometryElementWithData(
        HBDataCreate(indexes, sizeof indexes), VORGeometryPrimitiveTypeTriangles, 1, 2);
    auto scene = VORScene::scene();
    scene->rootNode()->setGeometry(VORGeometry::geometryWithSources({places, colors}, {triangle}));

    TemporaryFolder folder;
    // Neither folder of this path exists beforehand, so the export has to create both.
    auto bundle = writeBundle(scene, folder / "new/bundle");
    ASSERT_TRUE(bundle->succeded()) << HBFormat("%@", bundle->error());
    std::string text = folder.read("new/bundle/webGLExportScene.json");
    EXPECT_NE(text.find("\"indexes\": [0, 1, 40000]"), text.npos);
    for (const char* part : {"1, 2, 3", "0.1, -5, 1e+10"})
        EXPECT_NE(text.find(part), text.npos) << part;
}

TEST(VORConvertZDRToJSon, RefusesWhatIsNoArchive)
{
    LogLines log;
    EXPECT_FALSE(VORConvertZDRToJSon(nullptr));
    EXPECT_FALSE(VORConvertZDRToJSon(HBDictionaryCreate().get()));
    // One line for each refusal.
    EXPECT_EQ(log.take().size(), 2u);
}

TEST(VORWebGLExportOperation, EndsWithThreeFilesOrAnError)
{
    LogLines log;
    TemporaryFolder folder;
    folder.write("beside/page.html", "");
    auto attributes = HBDictionaryCreate({{VORSceneSourceFormat, VORSceneSourceFormatCOLLADA},
        {"kCreatePropertyListShouldZipOption"_hb, kHBTrue}});
    // The second part is the folder that has to hold the files, or empty where the export must
    // fail. The path of an existing file stands for the folder around it.
    const std::pair<std::string, std::string> cases[] = {{folder / "beside/page.html", "beside"},
        {folder / "new/folder", "new/folder"}, {"/proc/bundle", ""}, {"http://host/bundle", ""}};
    for (auto& [path, written] : cases) {
        auto bundle = writeBundle(VORScene::scene(), path, attributes);
        EXPECT_EQ(bundle->succeded(), !written.empty()) << path;
        EXPECT_EQ(!bundle->error(), !written.empty()) << path;
        for (const char* file : {"webGLExportScene.zdr", "webGLExportScene.json", "shaders.js"}) {
            EXPECT_TRUE(written.empty() || std::filesystem::exists(folder / written + "/" + file))
                << path;
        }
    }
}
