/*
 * Checks how scene sources recognize documents, find entries by identifier, load scenes and report
 * what is wrong. The tests write small documents as text or save a scene, then hand them over as
 * data, as files in a temporary folder or through a test web server. A source shares its library
 * with the scenes it loads, so an entry that was looked up can belong to a loaded scene. A failed
 * load gives null and an error, while a lookup with the wrong class gives null and a log line, so
 * the log has to be set up before that call.
 */
#include "LogLines.h"
#include "PictureFiles.h"
#include "TemporaryFolder.h"
#include "WebServer.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/collada/ColladaText.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"

#include <cerrno>
#include <cstdlib>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

// The smallest document that is of use: a geometry called "square", in truth one triangle, and a
// node "hook" that shows it.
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

// Takes the length from the string, so zero bytes inside would not end the data early.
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
    // Starts after the lookup of "none", so it catches only what is said about an identifier that
    // exists with another class.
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
    // Entries come in an order, geometry before node, and identifiers are gathered to show it. The
    // test both accepts the node and stops there, so exactly one entry is found.
    auto found = source->entriesPassingTest([&](HBObject* entry, HBString* identifier, bool* stop) {
        seen += identifier->text();
        *stop = HBCast<VORNode>(entry);
        return *stop;
    });
    EXPECT_EQ(seen, "squarehook");
    ASSERT_EQ(found.count(), 1);
    EXPECT_EQ(found.at(0), node);
    EXPECT_EQ(source->valueForKey<int>("sceneCount"_hb), 1);
    // Three positions of three floats take 3 * 3 * 4 = 36 bytes, and the indices come on top.
    EXPECT_GT(HBCast<HBNumber>(source->propertyForKey("geometryMemory"_hb))->doubleValue(), 36);
}

TEST(VORSceneSource, KnowsTheMemoryOfTextures)
{
    auto scene = VORScene::scene();
    auto box = VORBox::boxWithWidth(1, 1, 1, 0);
    box->firstMaterial()->diffuse()->setContents(HGBitmapCopyImage(HGBitmapCreate(64, 32)));
    scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(box));
    TemporaryFolder folder;
    auto file = HBURLCreateWithFileSystemPath(folder / "box.zdr");
    ASSERT_TRUE(scene->writeToURL(file));
    auto source = VORSceneSource::sceneSourceWithURL(file);
    auto memory = source->propertyForKey(VORSceneSourceTextureMemoryUsageKey);
    // Four bytes for each of the 64 * 32 pixels, 8192 in all, and nothing for smaller versions of
    // the picture.
    EXPECT_EQ(HBCast<HBNumber>(memory)->doubleValue(), 64 * 32 * 4);
}

// A character with a face, a lamp and an eye, painted and moved.
static std::string makeDocumentWithEverything()
{
    auto triangle =
        "<triangles count=\"1\">" + colladaInput("VERTEX", "v", 0) + "<p>0 1 2</p></triangles>";
    // Makes a source of a single word, such as a joint name or the identifier of a morph target.
    // colladaSource() is for numbers.
    auto source = [](const char* id, const char* type, const char* value) {
        return HBFormat("<source id=\"%s\"><%s id=\"%sa\" count=\"1\">%s</%s></source>", id, type,
            id, value, type);
    };
    // The skin has one joint, "hip", with an identity matrix, and each of the three vertices
    // follows it with one weight: the pairs in v are joint 0 and weight 0. The morph uses the body
    // as its own target at 0.5. The animation moves the hip's translation along X from 0 to 10 in
    // one second. The sid of the hip node has to match the joint's name, and its id is what the
    // skeleton and the channel point to.
    return colladaDocument(
        "<library_images><image id=\"picture\"><init_from>a.png</init_from></image>"
        "</library_images><library_effects><effect id=\"e\"><profile_COMMON>"
        "<technique sid=\"t\"><constant/></technique></profile_COMMON></effect>"
        "</library_effects><library_materials><material id=\"paint\">"
        "<instance_effect url=\"#e\"/></material></library_materials>"
        "<library_cameras><camera id=\"eye\"><optics><technique_common>"
        "<perspective/></technique_common></optics></camera></library_cameras>"
        "<library_lights><light id=\"lamp\"><technique_common><ambient/>"
        "</technique_common></light></library_lights><library_geometries>"
            + colladaGeometry("body", colladaSimpleMesh({0, 0, 0, 1, 0, 0, 0, 1, 0}, triangle))
            + "</library_geometries><library_controllers><controller id=\"skin\"><skin "
              "source=\"#body\">"
            + source("j", "Name_array", "hip")
            + "<source id=\"b\"><float_array id=\"ba\" count=\"16\">1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 "
              "1</float_array><technique_common><accessor source=\"#ba\" count=\"1\" "
              "stride=\"16\"><param type=\"float4x4\"/></accessor></technique_common></source>"
            + colladaSource("w", 1, {1}) + "<joints>" + colladaInput("JOINT", "j")
            + colladaInput("INV_BIND_MATRIX", "b") + "</joints><vertex_weights count=\"3\">"
            + colladaInput("JOINT", "j", 0) + colladaInput("WEIGHT", "w", 1)
            + "<vcount>1 1 1</vcount><v>0 0 0 0 0 0</v></vertex_weights></skin></controller>"
              "<controller id=\"face\"><morph source=\"#body\">"
            + source("m", "IDREF_array", "body") + colladaSource("x", 1, {0.5}) + "<targets>"
            + colladaInput("MORPH_TARGET", "m") + colladaInput("MORPH_WEIGHT", "x")
            + "</targets></morph></controller></library_controllers><library_animations><animation "
              "id=\"walk\">"
            + colladaSource("time", 1, {0, 1}) + colladaSource("value", 1, {0, 10})
            + "<sampler id=\"s\">" + colladaInput("INPUT", "time") + colladaInput("OUTPUT", "value")
            + "</sampler><channel source=\"#s\" target=\"hip/place.X\"/></animation>"
              "</library_animations>",
        "<node id=\"hip\" sid=\"hip\" type=\"JOINT\"><translate sid=\"place\">0 0 0</translate>"
        "<instance_camera url=\"#eye\"/><instance_light url=\"#lamp\"/></node><node id=\"one\">"
        "<instance_controller url=\"#skin\"><skeleton>#hip</skeleton></instance_controller></node>"
        "<node id=\"two\"><instance_controller url=\"#face\"/></node>");
}

TEST(VORSceneSource, FindsEveryKindOfEntry)
{
    TemporaryFolder folder;
    // The picture has to lie next to the document, which names it by the relative path a.png. That
    // is also why the source is made from a URL and not from data.
    auto picture = encodeBlackPicture("png", 8, 4);
    folder.write("a.png", {picture.begin(), picture.end()});
    auto source = VORSceneSource::sceneSourceWithURL(
        HBURLCreateWithFileSystemPath(folder.write("all.dae", makeDocumentWithEverything())));
    // Documents have no identifiers for these.
    auto file = [&](const char* identifier, const char* owner, auto get) {
        // Takes the runtime object from the node that uses it and puts it into the source's
        // library under the given identifier, so that the loop below can look it up like the
        // others.
        auto node = source->entryWithIdentifier<VORNode>(HBStringCreate(owner))->nodeRef();
        auto key = HBStringCreate(identifier);
        ZDRLibraryAddEntryWithUniqueID(source->library().get(), key, identifier, get(node));
    };
    file("skin", "one", ZDRNodeGetSkinner);
    // What is filed is the morph, not the morpher that holds it, yet a lookup with the class
    // VORMorpher has to find it.
    file("face", "two", [](ZDRNode* node) { return ZDRMorpherGetMorph(ZDRNodeGetMorpher(node)); });
    const std::pair<HBClass*, const char*> cases[] = {{&VORGeometry::kClass, "body"},
        {&VORMaterial::kClass, "paint"}, {&HCAnimation::kClass, "walk"}, {&VORNode::kClass, "hip"},
        {&VORCamera::kClass, "eye"}, {&VORLight::kClass, "lamp"}, {&VORSkinner::kClass, "skin"},
        {&VORMorpher::kClass, "face"}, {&HGImage::kClass, "picture"}};
    LogLines log;
    for (auto [type, name] : cases) {
        auto identifier = HBStringCreate(name);
        auto entry = source->entryWithIdentifier(identifier, *type);
        ASSERT_TRUE(entry) << name;
        EXPECT_TRUE(HBClassIsKindOf(entry->objectClass(), type)) << name;
        auto all = source->identifiersOfEntriesWithClass(*type);
        EXPECT_TRUE(all.get()->contains(identifier)) << name << HBFormat(" %@", all.get());
    }
    // One identifier can answer for two classes: the picture is found as an image above and as its
    // URL here, without a complaint in the log.
    EXPECT_TRUE(source->entryWithIdentifier<HBURL>("picture"_hb));
    EXPECT_TRUE(log.take().empty());
    auto scene = source->sceneWithOptions();
    // After the scene has been loaded, the node found by its identifier is part of that scene and
    // not a second one.
    EXPECT_EQ(source->entryWithIdentifier<VORNode>("hip"_hb)->scene(), scene);
    EXPECT_EQ(scene->library(), source->library());
}

TEST(VORSceneSource, LoadsOnceForTheSameOptions)
{
    auto source = VORSceneSource::sceneSourceWithData(dataOf(makeDocument()));
    auto scene = source->sceneWithOptions(HBDictionaryCreate({{"a"_hb, kHBTrue}}));
    ASSERT_TRUE(scene);
    EXPECT_EQ(scene->library(), source->library());
    // The two dictionaries are separate objects with equal content, so options are compared by
    // what they hold. Other options, or none, give another scene.
    EXPECT_EQ(scene, source->sceneWithOptions(HBDictionaryCreate({{"a"_hb, kHBTrue}})));
    EXPECT_NE(scene, source->sceneWithOptions());
    EXPECT_FALSE(source->sceneWithOptions(nullptr, nullptr, kVORNodeClass)); // no class of scenes
}

// What the document library has made for its first document ends with the process, while this
// thread goes on.
TEST(VORSceneSourceAlone, LoadsUntilTheProcessEnds)
{
    // The test runs in a child process because it has to end one. The parent only waits and looks
    // at how the child ended.
    pid_t child = fork();
    if (!child) {
        // Exit handlers run in reverse order. This one is registered before the first load, so it
        // runs after those the load has registered, and keeps the process alive for 100 ms while
        // the other thread goes on loading.
        std::atexit([] { std::this_thread::sleep_for(std::chrono::milliseconds(100)); });
        auto load = [] {
            VORSceneSource::sceneSourceWithData(dataOf(makeDocument()))->sceneWithOptions();
        };
        // Loads once before the thread starts, so that whatever the first load sets up is there
        // and registered for the end of the process.
        load();
        std::thread([load] {
            for (;;)
                load();
        }).detach();
        // It has to be exit, which runs the handlers. It also keeps the child from going on with
        // the other tests.
        std::exit(0);
    }
    int status;
    waitpid(child, &status, 0);
    // Zero means a normal end with code 0. If a signal had killed the child, the status would be
    // different.
    EXPECT_EQ(status, 0);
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
    // What each address must lead to. A file that is missing gives the system's ENOENT, a missing
    // web document counts as unreadable, and content that can't be understood as corrupt, with the
    // file's name in the text. An empty description means that the text isn't checked.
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
        // Making the source doesn't report anything yet. The error comes when the scene is asked
        // for.
        EXPECT_FALSE(VORSceneSource::sceneSourceWithURL(url)->sceneWithOptions(nullptr, &error));
        ASSERT_TRUE(error) << url->text()->text();
        EXPECT_TRUE(HBEqual(error->domain, domain)) << HBFormat("%@", error);
        EXPECT_EQ(error->code, code) << HBFormat("%@", error);
        EXPECT_TRUE(HBEqual(error->userInfo->get(kHBErrorURLKey), url)) << HBFormat("%@", error);
        auto text = HBErrorCopyLocalizedDescription(error);
        // With no description expected, this compares two empty texts and so passes whatever the
        // error says.
        EXPECT_EQ(description.empty() ? "" : text->text(), description);
    }
    HBRef<HBError> error;
    EXPECT_FALSE(
        VORSceneSource::sceneSourceWithData(dataOf("bplist00"))->sceneWithOptions(nullptr, &error));
    EXPECT_EQ(error->code, kHBErrorFileCorrupt);
    // Data has no file name, so the text speaks of the data only.
    EXPECT_EQ(
        HBErrorCopyLocalizedDescription(error)->text(), "The document data could not be read.");
}

TEST(VORSceneSource, TellsAuthorsWhereTheFaultsAre)
{
    TemporaryFolder folder;
    folder.write("b.dae", colladaDocument("", "<node id=\"n\"/>")); // it isn't blamed for the other
    // Writes a.dae anew with the given libraries and checks it. Its node always refers to one in
    // b.dae, so the check has to deal with a second document too.
    auto check = [&](const std::string& libraries) {
        auto path = folder.write(
            "a.dae", colladaDocument(libraries, "<node><instance_node url=\"b.dae#n\"/></node>"));
        return VORSceneSource::sceneSourceWithURL(urlOf(path))->performConsistencyCheck();
    };
    EXPECT_FALSE(check(""));
    // An empty library is a fault. The line break in front moves it down, so the reported line, 3,
    // shows that lines are counted in the document itself.
    auto error = check("\n<library_cameras/>");
    ASSERT_TRUE(error);
    auto faults = error->userInfo->get<HBArray>(VORDetailedErrorsKey);
    ASSERT_TRUE(faults && faults->count() == 1);
    EXPECT_EQ(
        HBFormat("%@", faults->at<HBError>(0)->userInfo->get(VORConsistencyLineNumberErrorKey)),
        "3");
}

TEST(VORSceneSource, FetchesDocumentsFromTheWeb)
{
    TemporaryFolder folder;
    auto saved = VORScene::scene();
    saved->rootNode()->addChildNode(VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0)));
    ASSERT_TRUE(saved->writeToURL(HBURLCreateWithFileSystemPath(folder / "scene.zdr"),
        HBDictionaryCreate({{VORSceneSourceFormat, VORSceneSourceFormatZDR}})));
    auto archive = HBFileRead(folder / "scene.zdr");
    // The model names its materials by a relative path, which must be resolved against its own
    // address: parts/paint.mtl becomes /a/parts/paint.mtl. The archive is given with its length
    // because it may hold zero bytes.
    WebServer server(WebServer::Files{{"/scene.dae", makeDocument()},
        {"/a/model.obj", "mtllib parts/paint.mtl\nusemtl red\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3"},
        {"/a/parts/paint.mtl", "newmtl red\nKd 1 0 0\n"},
        {"/cameras.dae", colladaDocument("<library_cameras/>", "")},
        {"/scene.zdr",
            {reinterpret_cast<const char*>(archive->bytes()), size_t(archive->length())}}});
    // Returns the geometry of the first node, or null if nothing was loaded. On the way it checks
    // that there is either a scene or an error, never both or neither.
    auto load = [&](const char* path, const HBRef<HBDictionary>& options = nullptr) {
        HBRef<HBError> error;
        auto scene = VORScene::sceneWithURL(HBURLCreate(server.url + path), options, &error);
        EXPECT_NE(!scene, !error);
        return scene ? scene->rootNode()->childNodes().at(0)->geometry() : nullptr;
    };
    EXPECT_TRUE(load("/scene.dae"));
    auto check = [&](const char* path) {
        return VORSceneSource::sceneSourceWithURL(HBURLCreate(server.url + path))
            ->performConsistencyCheck();
    };
    EXPECT_FALSE(check("/scene.dae"));
    EXPECT_TRUE(check("/cameras.dae")); // an empty library
    EXPECT_TRUE(load("/scene.zdr"));
    auto model = load("/a/model.obj");
    ASSERT_TRUE(model);
    EXPECT_EQ(HBFormat("%@", model->firstMaterial()->name()), "red");
    // The same document was loaded above without options, so it is safe mode that refuses it, with
    // an error.
    EXPECT_FALSE(load("/scene.dae", HBDictionaryCreate({{VORSceneSourceUseSafeModeKey, kHBTrue}})));
}

TEST(VORSceneSource, TellsWavefrontFilesByTheirContent)
{
    // Data comes without a file name, so the format must be told from the first lines: vertices at
    // once, a comment, a UTF-8 byte order mark with an empty line, or an object's name. Each time
    // the triangle has to arrive as geometry.
    for (const char* start : {"", "# a triangle\n", "\xEF\xBB\xBF\r\n", "o it\n"}) {
        auto scene = VORScene::sceneWithData(
            dataOf(start + std::string("v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n")));
        ASSERT_TRUE(scene) << start;
        EXPECT_TRUE(scene->rootNode()->childNodes().at(0)->geometry());
    }
}

TEST(VORSceneSource, KnowsWhatColladaDocumentsCanHold)
{
    // A material whose effect has the common profile and, if given, a further one behind it. The
    // two documents below thus differ in nothing but that profile.
    auto document = [](const std::string& profiles) {
        return dataOf(
            colladaDocument("<library_effects><effect id=\"e\"><profile_COMMON><technique "
                            "sid=\"t\"><constant/></technique></profile_COMMON>"
                    + profiles
                    + "</effect></library_effects><library_materials><material id=\"m\">"
                      "<instance_effect url=\"#e\"/></material></library_materials>",
                ""));
    };
    // A GLSL profile with a vertex and a fragment program, both taken from the same code element.
    // Its presence alone turns the answer from true to false.
    auto program = "<profile_GLSL><code sid=\"c\">a</code><technique sid=\"t\"><pass><shader "
                   "stage=\"VERTEXPROGRAM\"><name source=\"c\">main</name></shader><shader "
                   "stage=\"FRAGMENTPROGRAM\"><name source=\"c\">main</name></shader></pass>"
                   "</technique></profile_GLSL>";
    EXPECT_TRUE(
        VORSceneSource::sceneSourceWithData(document(""))->canExportToColladaWithNoDataLoss());
    EXPECT_FALSE(
        VORSceneSource::sceneSourceWithData(document(program))->canExportToColladaWithNoDataLoss());
}
