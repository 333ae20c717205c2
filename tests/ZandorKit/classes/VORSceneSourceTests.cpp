#include "LogLines.h"
#include "TemporaryFolder.h"
#include "ZandorIO/collada/ColladaText.h"
#include "ZandorKit/Vorlane.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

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
    HBRef<HBError> error;
    auto path = folder / "my ship.dae";
    auto url = HBURLCreateWithFileSystemPath(path);
    EXPECT_FALSE(VORSceneSource::sceneSourceWithURL(url)->sceneWithOptions(nullptr, &error));
    ASSERT_TRUE(error);
    EXPECT_EQ(error->code, 2);
    EXPECT_EQ(error->userInfo->get(kHBErrorURLKey), url);

    folder.write("my ship.dae", "<COLLADA/>");
    EXPECT_FALSE(VORSceneSource::sceneSourceWithURL(url)->sceneWithOptions(nullptr, &error));
    EXPECT_EQ(error->code, kHBErrorFileCorrupt);
    EXPECT_EQ(HBErrorCopyLocalizedDescription(error)->text(),
        "The document \"my ship.dae\" could not be opened.");
    EXPECT_FALSE(
        VORSceneSource::sceneSourceWithData(dataOf("bplist00"))->sceneWithOptions(nullptr, &error));
    EXPECT_EQ(
        HBErrorCopyLocalizedDescription(error)->text(), "The document data could not be read.");
}

TEST(VORSceneSource, FetchesDocumentsFromTheWeb)
{
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    int server = socket(AF_INET, SOCK_STREAM, 0);
    ASSERT_EQ(bind(server, reinterpret_cast<sockaddr*>(&address), length), 0);
    listen(server, 8);
    getsockname(server, reinterpret_cast<sockaddr*>(&address), &length);
    auto url =
        HBURLCreate("http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/scene.dae");

    HBRef<HBError> error;
    auto safe = HBDictionaryCreate({{VORSceneSourceUseSafeModeKey, kHBTrue}});
    EXPECT_FALSE(VORScene::sceneWithURL(url, safe, &error)); // nobody answers yet
    ASSERT_TRUE(error);
    EXPECT_EQ(error->code, kHBErrorFileUnreadable);

    std::thread answer([&] {
        int connection = accept(server, nullptr, nullptr);
        char request[4096];
        EXPECT_GT(read(connection, request, sizeof request), 0);
        std::string text = makeDocument();
        text = "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: "
            + std::to_string(text.size()) + "\r\n\r\n" + text;
        EXPECT_EQ(write(connection, text.data(), text.size()), ssize_t(text.size()));
        close(connection);
    });
    auto scene = VORScene::sceneWithURL(url, nullptr, &error);
    answer.join();
    close(server);
    ASSERT_TRUE(scene) << HBFormat("%@", error);
    EXPECT_TRUE(scene->rootNode()->childNodeWithName("hook"_hb, true));
}
