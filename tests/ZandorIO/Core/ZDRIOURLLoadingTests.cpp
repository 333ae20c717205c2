/*
 * Checks where references to pictures lead, and how the bytes and the text of files are read. Most
 * tests lay out a temporary folder, ask ZDRIOCopyResolvedImageURL for a reference and compare the
 * path it finds, or expect null. Those about the network use a local server that accepts no
 * request by itself, so the connections waiting in its queue tell whether and how often it was
 * asked.
 */
#include "ZandorIO/Core/ZDRIOURLLoading.h"

#include "Host/Base/HBPropertyList.h"
#include "LogLines.h"
#include "ZandorIO/SceneFixtures.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorRuntime/Core/ZDRImage.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

static HBRef<HBURL> fileURL(const std::string& path, bool isFolder = false)
{
    return HBURLCreateWithFileSystemPath(path, isFolder);
}

// Null becomes an empty text, so a reference that was not found fails a comparison instead of
// crashing the test.
static std::string pathOf(const HBRef<HBURL>& url)
{
    return url ? std::string(url->copyFileSystemPath()->text()) : "";
}

TEST(ZDRIOURLLoading, FindsImagesByExtensionAndInAssetFolders)
{
    TemporaryFolder folder;
    std::string png = folder.write("t.png", "x"), far = folder.write("assets/maps/far.png", "x");
    auto options = HBDictionaryCreate({{kZDRIOPreferredExtensions, HBArrayCreate({"png"_hb}).get()},
        {kZDRIOSceneSourceAssetDirectoryURLs,
            HBArrayCreate({fileURL(folder / "assets", true).get()}).get()}});
    // There is no t.tga, so the preferred extension leads to t.png beside it.
    EXPECT_EQ(pathOf(ZDRIOCopyResolvedImageURL(fileURL(folder / "t.tga").get(), options)), png);
    // This reference has no base. The leading ".." is passed over, and maps/far.png is found below
    // the asset folder.
    EXPECT_EQ(
        pathOf(ZDRIOCopyResolvedImageURL(HBURLCreate("../maps/far.png").get(), options)), far);
    EXPECT_EQ(ZDRIOCopyResolvedImageURL(fileURL(folder / "none.png").get(), options), nullptr);
}

// Two pictures may have one name.
TEST(ZDRIOURLLoading, FollowsTheWayOfAReferenceFirst)
{
    TemporaryFolder folder;
    std::string first = folder.write("others/t.png", "x"),
                second = folder.write("assets/a/t.png", "x"),
                third = folder.write("assets/b/t.png", "x");
    auto options = HBDictionaryCreate({{kZDRIOSceneSourceAssetDirectoryURLs,
        HBArrayCreate(
            {fileURL(folder / "others", true).get(), fileURL(folder / "assets", true).get()})
            .get()}});
    auto document = fileURL(folder / "documents", true);
    // The folder "others" is searched first and has a t.png, but "a/t.png" and "b/t.png" fit whole
    // paths below "assets", and these win. No folder has "c/t.png", so the bare name decides and
    // the first folder gives its file. The last reference leads from the document straight to a
    // file.
    const std::pair<const char*, std::string> cases[] = {
        {"a/t.png", second}, {"b/t.png", third}, {"c/t.png", first}, {"../assets/a/t.png", second}};
    for (auto& [reference, file] : cases) {
        auto url = HBURLCreateWithPathInFolder(reference, document);
        EXPECT_EQ(pathOf(ZDRIOCopyResolvedImageURL(url, options)), file) << reference;
    }
}

namespace {

// Accepts connections, but says nothing.
class Server {
public:
    Server()
    {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof address;
        socket = ::socket(AF_INET, SOCK_STREAM, 0);
        bind(socket, reinterpret_cast<sockaddr*>(&address), length);
        // The system completes up to about this many connections without any accept, so a client
        // can connect and then waits for an answer in vain.
        listen(socket, 8);
        getsockname(socket, reinterpret_cast<sockaddr*>(&address), &length);
        url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/";
    }
    ~Server() { close(socket); }
    // A waiting connection makes the listener readable. It is left in the queue, so asking again
    // gives the same answer. With nobody there, the call takes 100 milliseconds.
    bool wasAsked()
    {
        pollfd waiting{socket, POLLIN, 0};
        return poll(&waiting, 1, 100) > 0;
    }
    // Takes connections out of the queue and closes them until none comes for 100 milliseconds. A
    // second call therefore counts only new ones.
    int countConnections()
    {
        int count = 0;
        for (; wasAsked(); count++)
            close(accept(socket, nullptr, nullptr));
        return count;
    }
    std::string url;

private:
    int socket;
};

} // namespace

TEST(ZDRIOURLLoading, AsksNobodyInSafeMode)
{
    Server server;
    auto folder = HBURLCreate(server.url + "assets/");
    auto options = HBDictionaryCreate({{kZDRIOSceneSourceUseSafeMode, kHBTrue},
        {kZDRIOSceneSourceAssetDirectoryURLs, HBArrayCreate({folder}).get()}});
    // The server could be reached in two ways, by a full address and by a relative one through the
    // asset folder. Neither may open a connection.
    EXPECT_EQ(ZDRIOCopyResolvedImageURL(HBURLCreate(server.url + "a.png").get(), options), nullptr);
    EXPECT_EQ(ZDRIOCopyResolvedImageURL(HBURLCreate("maps/a.png").get(), options), nullptr);
    EXPECT_FALSE(server.wasAsked());
}

TEST(ZDRIOURLLoading, AsksASilentHostOnceInALoad)
{
    Server server;
    TemporaryFolder folder;
    auto geometry = makeGeometry();
    ZDRMaterial* material = ZDRGeometryGetMaterialAtIndex(geometry, 0);
    // The numbers of the two properties name the pictures, 2.png and 7.png. The names differ but
    // the host is one, so its silence on the first has to spare the second.
    for (int32_t property : {kZDREffectPropertyDiffuse, kZDREffectPropertyNormal}) {
        auto url = HBURLCreate(server.url + std::to_string(property) + ".png");
        ZDREffectCommonProfileSetImage(
            ZDRMaterialGetCommonProfile(material), property, ZDRImageCreateWithURL(url).get());
    }
    auto scene = ZDRSceneCreate();
    auto root = makeNode(nullptr, "root");
    ZDRNodeSetGeometry(root, geometry);
    ZDRSceneSetRootNode(scene, root);
    ASSERT_TRUE(save(scene, folder / "scene.zdr"));

    LogLines log;
    scene = loadFile(folder / "scene.zdr").scene;
    EXPECT_EQ(server.countConnections(), 1);
    ASSERT_TRUE(scene);
    // Pictures that could not be fetched must keep their addresses, or saving the scene again
    // would lose them.
    ASSERT_TRUE(save(scene, folder / "again.zdr"));
    auto list = HBPropertyListCreateWithData(HBFileRead(folder / "again.zdr").get());
    auto text = HBCopyDescription(list);
    EXPECT_TRUE(text->contains(server.url + "2.png") && text->contains(server.url + "7.png"));
}

TEST(ZDRIOURLLoading, TakesNothingFromSystemFoldersInSafeMode)
{
    std::string file;
    // Any file of the folder will do, and the last one listed is taken. Where the folder is
    // missing, as on systems not related to Debian, the iterator throws and the test fails.
    for (const auto& entry : std::filesystem::directory_iterator("/usr/share/common-licenses"))
        file = entry.path();
    auto safe = HBDictionaryCreate({{kZDRIOSceneSourceUseSafeMode, kHBTrue}});
    EXPECT_TRUE(ZDRIOCopyResolvedImageURL(fileURL(file).get(), nullptr));
    EXPECT_EQ(ZDRIOCopyResolvedImageURL(fileURL(file).get(), safe), nullptr);
}

// Whoever reads /proc/kmsg waits for the next message.
TEST(ZDRIOURLLoading, TakesNoFilesOfTheKernel)
{
    TemporaryFolder folder;
    // The link lies in an ordinary folder, so a look at the start of the path would not find out
    // that it leads to /proc.
    std::filesystem::create_symlink("/proc/version", folder / "link");
    for (const std::string& path : {std::string("/proc/version"), folder / "link"})
        EXPECT_EQ(ZDRIOCopyResolvedImageURL(fileURL(path).get(), nullptr), nullptr) << path;
    // /proc/self/root leads back to the root of the file system. The path starts with /proc, yet
    // the file is an ordinary one and must be found: what counts is where a path ends.
    std::string other = "/proc/self/root" + folder.write("t.png", "x");
    EXPECT_EQ(pathOf(ZDRIOCopyResolvedImageURL(fileURL(other).get(), nullptr)), other);
}

TEST(ZDRIOURLLoading, LetsAnApplicationSupplyTheBytes)
{
    TemporaryFolder folder;
    auto url = fileURL(folder.write("scene.zdr", "on disk"));
    // The first callback claims each file, the second gives its bytes from the pointer registered
    // along with them, or null.
    ZDRFileDecryptionCallbacks callbacks{
        [](HBURL*, void*) { return true; },
        [](HBURL*, void* info) {
            auto text = static_cast<const char*>(info);
            return text ? HBDataCreate(text, int64_t(strlen(text))) : nullptr;
        },
    };
    // With null the result has to be empty: the content on disk must not step in for bytes that
    // the application refused.
    for (const char* text : {"supplied", static_cast<const char*>(nullptr)}) {
        ZDRSetFileDecryptionCallbacks(&callbacks, const_cast<char*>(text));
        auto data = ZDRCreateDataWithContentOfURL(url, nullptr);
        EXPECT_EQ(
            data ? std::string(data->span().begin(), data->span().end()) : "", text ? text : "");
    }
    // The callbacks hold for the whole process, so they are taken back before later tests read
    // files. The 7 bytes are then those of "on disk".
    ZDRSetFileDecryptionCallbacks(nullptr, nullptr);
    EXPECT_EQ(ZDRCreateDataWithContentOfURL(url, nullptr)->length(), 7);
}

TEST(ZDRIOURLLoading, ReadsTheTextItWrites)
{
    TemporaryFolder folder;
    // The last character lies beyond 16 bits, so UTF-16 needs a pair of units for it.
    HBString* text = "\u00e9t\u00e9 \U0001F30D"_hb;
    auto path = HBStringCreate(folder / "text");
    ASSERT_TRUE(ZDRWriteStringToFile(text, path));
    EXPECT_TRUE(HBEqual(ZDRCreateStringWithContentsOfFile(path, HBEncoding::UTF16).get(), text));
    // The file starts with a byte order mark, which must not appear in the text. The literal is
    // split because "\xBFa" would be read as one longer escape.
    folder.write("text",
        "\xEF\xBB\xBF"
        "a\u00e9");
    EXPECT_EQ(ZDRCreateStringWithContentsOfFile(path, HBEncoding::UTF8)->text(), "a\u00e9");
    folder.write("text", "plain");
    EXPECT_EQ(ZDRCreateStringWithContentOfURL(fileURL(folder / "text").get())->text(), "plain");
}
