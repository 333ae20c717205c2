#include "LogLines.h"
#include "TemporaryFolder.h"
#include "WebServer.h"
#include "ZandorIO/collada/ColladaText.h"
#include "ZandorKit/Vorlane.h"

#include <cerrno>

static std::string makeDocument()
{
    return colladaDocument("<library_geometries>"
            + colladaGeometry("square",
                colladaSource("p", 3, {0, 0, 0, 1, 0, 0, 0, 1, 0})
                    + colladaVertices("v", colladaInput("POSITION", "p"))
                    + "<triangles count=\"1\">" + colladaInput("VERTEX", "v", 0)
                    + "<p>0 1 2</p></triangles>")
            + "</library_geometries>",
        colladaNode("hook", "#square"));
}

static HBRef<HBData> dataOf(const std::string& text)
{
    return HBDataCreate(text.data(), int64_t(text.size()));
}

TEST(VORSceneSource, FindsWhatTheDocumentNames)
{
    auto source = VORSceneSource::sceneSourceWithData(dataOf(makeDocument()));
    auto node = source->entryWithIdentifier<VORNode>("hook"_hb);
    ASSERT_TRUE(node);
    EXPECT_TRUE(source->entryWithIdentifier<VORGeometry>("square"_hb));
    EXPECT_FALSE(source->entryWithIdentifier<VORNode>("none"_hb));
    LogLines log;
    EXPECT_FALSE(source->entryWithIdentifier<VORNode>("square"_hb));
    auto lines = log.take();
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_TRUE(lines[0].ends_with(
        "entryWithUID:withClass: object with uid square exists but is not a node"))
        << lines[0];

    EXPECT_EQ(
        HBFormat("%@", source->identifiersOfEntriesWithClass(VORNode::kClass).get()), "(hook)");
    std::string seen;
    auto found = source->entriesPassingTest([&](HBObject* entry, HBString* identifier, bool* stop) {
        seen += identifier->text();
        *stop = HBCast<VORNode>(entry);
        return *stop;
    });
    EXPECT_EQ(seen, "squarehook");
    ASSERT_EQ(found.count(), 1);
    EXPECT_EQ(found.at(0), node);
    EXPECT_EQ(source->valueForKey<int>("sceneCount"_hb), 1);
    EXPECT_GT(HBCast<HBNumber>(source->propertyForKey("geometryMemory"_hb))->doubleValue(), 36);
}

TEST(VORSceneSource, LoadsOnceForTheSameOptions)
{
    auto source = VORSceneSource::sceneSourceWithData(dataOf(makeDocument()));
    auto scene = source->sceneWithOptions(HBDictionaryCreate({{"a"_hb, kHBTrue}}));
    ASSERT_TRUE(scene);
    EXPECT_EQ(scene->library(), source->library());
    EXPECT_EQ(scene, source->sceneWithOptions(HBDictionaryCreate({{"a"_hb, kHBTrue}})));
    EXPECT_NE(scene, source->sceneWithOptions());
    EXPECT_FALSE(source->sceneWithOptions(nullptr, nullptr, kVORNodeClass)); // no class of scenes
}

TEST(VORSceneSource, SaysWhatIsWrongInTheWordsOfTheSystem)
{
    TemporaryFolder folder;
    WebServer server(WebServer::Files{{"/damaged.dae", "<COLLADA/>"}});
    auto fileURL = [&](const char* name) { return HBURLCreateWithFileSystemPath(folder / name); };
    auto webURL = [&](const char* path) { return HBURLCreate(server.url + path); };
    auto write = [&](const char* name, const std::string& text) {
        folder.write(name, text);
        return fileURL(name);
    };
    const struct {
        HBRef<HBURL> url;
        HBString* domain;
        int64_t code;
        std::string description;
    } cases[] = {
        {fileURL("none.dae"), kHBErrorDomainPOSIX, ENOENT, ""},
        {fileURL("none.obj"), kHBErrorDomainPOSIX, ENOENT, ""},
        {fileURL("none.zdr"), kHBErrorDomainPOSIX, ENOENT, ""},
        {write("my ship.dae", "<COLLADA/>"), kHBErrorDomainFile, kHBErrorFileCorrupt,
            "The document \"my ship.dae\" could not be opened."},
        {write("points.obj", "# no vertices\nf 1 2 3\n"), kHBErrorDomainFile, kHBErrorFileCorrupt,
            "The document \"points.obj\" could not be opened."},
        {write("odd.obj", "v 0 0 0\nvp 0.5\n"), kHBErrorDomainFile, kHBErrorFileCorrupt,
            "The document \"odd.obj\" could not be opened."},
        {write("old.zdr", "bplist00"), kHBErrorDomainFile, kHBErrorFileCorrupt,
            "The document \"old.zdr\" could not be opened."},
        {webURL("/none.dae"), kHBErrorDomainFile, kHBErrorFileUnreadable, ""},
        {webURL("/damaged.dae"), kHBErrorDomainFile, kHBErrorFileCorrupt,
            "The document \"damaged.dae\" could not be opened."},
    };
    for (const auto& [url, domain, code, description] : cases) {
        HBRef<HBError> error;
        EXPECT_FALSE(VORSceneSource::sceneSourceWithURL(url)->sceneWithOptions(nullptr, &error));
        ASSERT_TRUE(error) << url->text()->text();
        EXPECT_TRUE(HBEqual(error->domain, domain)) << HBFormat("%@", error);
        EXPECT_EQ(error->code, code) << HBFormat("%@", error);
        EXPECT_TRUE(HBEqual(error->userInfo->get(kHBErrorURLKey), url)) << HBFormat("%@", error);
        auto text = HBErrorCopyLocalizedDescription(error);
        EXPECT_EQ(description.empty() ? "" : text->text(), description);
    }
    HBRef<HBError> error;
    EXPECT_FALSE(
        VORSceneSource::sceneSourceWithData(dataOf("bplist00"))->sceneWithOptions(nullptr, &error));
    EXPECT_EQ(error->code, kHBErrorFileCorrupt);
    EXPECT_EQ(
        HBErrorCopyLocalizedDescription(error)->text(), "The document data could not be read.");
}

TEST(VORSceneSource, FetchesDocumentsFromTheWeb)
{
    TemporaryFolder folder;
    auto saved = VORScene::scene();
    saved->rootNode()->addChildNode(VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0)));
    ASSERT_TRUE(saved->writeToURL(HBURLCreateWithFileSystemPath(folder / "scene.zdr"),
        HBDictionaryCreate({{VORSceneSourceFormat, VORSceneSourceFormatZDR}})));
    auto archive = HBFileRead(folder / "scene.zdr");
    WebServer server(WebServer::Files{{"/scene.dae", makeDocument()},
        {"/a/model.obj", "mtllib parts/paint.mtl\nusemtl red\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3"},
        {"/a/parts/paint.mtl", "newmtl red\nKd 1 0 0\n"},
        {"/scene.zdr",
            {reinterpret_cast<const char*>(archive->bytes()), size_t(archive->length())}}});
    auto load = [&](const char* path, const HBRef<HBDictionary>& options = nullptr) {
        HBRef<HBError> error;
        auto scene = VORScene::sceneWithURL(HBURLCreate(server.url + path), options, &error);
        EXPECT_NE(!scene, !error);
        return scene ? scene->rootNode()->childNodes().at(0)->geometry() : nullptr;
    };
    EXPECT_TRUE(load("/scene.dae"));
    EXPECT_TRUE(load("/scene.zdr"));
    auto model = load("/a/model.obj");
    ASSERT_TRUE(model);
    EXPECT_EQ(HBFormat("%@", model->firstMaterial()->name()), "red");
    EXPECT_FALSE(load("/scene.dae", HBDictionaryCreate({{VORSceneSourceUseSafeModeKey, kHBTrue}})));
}

TEST(VORSceneSource, TellsWavefrontFilesByTheirContent)
{
    for (const char* start : {"", "# a triangle\n", "\xEF\xBB\xBF\r\n", "o it\n"}) {
        auto scene = VORScene::sceneWithData(
            dataOf(start + std::string("v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n")));
        ASSERT_TRUE(scene) << start;
        EXPECT_TRUE(scene->rootNode()->childNodes().at(0)->geometry());
    }
}

TEST(VORSceneSource, KnowsWhatColladaDocumentsCanHold)
{
    auto document = [](const std::string& profiles) {
        return dataOf(
            colladaDocument("<library_effects><effect id=\"e\"><profile_COMMON><technique "
                            "sid=\"t\"><constant/></technique></profile_COMMON>"
                    + profiles
                    + "</effect></library_effects><library_materials><material id=\"m\">"
                      "<instance_effect url=\"#e\"/></material></library_materials>",
                ""));
    };
    auto program = "<profile_GLSL><code sid=\"c\">a</code><technique sid=\"t\"><pass><shader "
                   "stage=\"VERTEXPROGRAM\"><name source=\"c\">main</name></shader><shader "
                   "stage=\"FRAGMENTPROGRAM\"><name source=\"c\">main</name></shader></pass>"
                   "</technique></profile_GLSL>";
    EXPECT_TRUE(
        VORSceneSource::sceneSourceWithData(document(""))->canExportToColladaWithNoDataLoss());
    EXPECT_FALSE(
        VORSceneSource::sceneSourceWithData(document(program))->canExportToColladaWithNoDataLoss());
}
