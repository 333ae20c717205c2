/*
 * Runs export operations in a queue and checks how they end: whether they succeed, which error
 * they give, what the delegate hears and what is left on disk. A small operation that writes
 * nothing serves for the calls to the delegate, and the real exports run through endOf, which
 * turns the outcome into a text, empty on success. To make writing fail midway, endOf holds a
 * limit on the length of files while the queue works. An export has to replace its files as a
 * whole or leave the old ones.
 */
#include "LogLines.h"
#include "TemporaryFolder.h"
#include "ZandorKit/Vorlane.h"

#include <csignal>
#include <sys/resource.h>

extern HBClass kCountingExportClass;

// Succeeds unless it is canceled.
struct CountingExport : VORExportOperation {
    static constexpr HBClass& kClass = kCountingExportClass;

protected:
    using VORExportOperation::VORExportOperation;

    bool run(HBRef<HBError>*) override
    {
        // While it runs, the outcome is still open: neither a success nor an error may be set.
        EXPECT_FALSE(succeded() || error());
        return !canceled();
    }
};
constinit HBClass kCountingExportClass{.name = "CountingExport", .base = &kVORExportOperationClass};

struct CountingExportDelegate : VORExportOperationDelegate {
    void exportDidEnd(const HBRef<VORExportOperation>& operation, void* userInfo) override
    {
        // One entry per call, so a second call for the same operation would make the list too
        // long.
        ends.push_back(operation->succeded());
        EXPECT_EQ(userInfo, this);
    }
    std::vector<bool> ends;
};

// A queue leaves out what has been canceled, and nobody would hear of it.
TEST(VORExportOperation, TellsOnceHowItHasEnded)
{
    auto scene = VORScene::scene();
    scene->setEndTime(2);
    auto eye = VORNode::node();
    auto delegate = HBCreate<CountingExportDelegate>();
    auto queue = HBOperationQueueCreate();
    for (bool isCanceled : {false, true}) {
        auto operation = HBCreate<CountingExport>(scene,
            HBRef<HBDictionary>(HBDictionaryCreate({{VORExportPointOfViewAttribute, eye.get()}})),
            HBURLCreateWithFileSystemPath("scene.test"));
        // The attributes name no end time, so it comes from the scene.
        EXPECT_EQ(operation->endTime(), 2);
        EXPECT_EQ(operation->pointOfView(), eye);
        operation->setDelegate(delegate);
        operation->setUserInfo(delegate.get());
        if (isCanceled)
            operation->cancel();
        queue->add(operation);
        queue->waitUntilAllHaveRun();
        EXPECT_NE(operation->succeded(), isCanceled);
        EXPECT_EQ(operation->error() != nullptr, isCanceled);
    }
    EXPECT_EQ(delegate->ends, (std::vector<bool>{true, false}));
}

// Stands in for a full disk: no file of this process gets longer.
class ShortFiles {
public:
    explicit ShortFiles(rlim_t length)
    {
        getrlimit(RLIMIT_FSIZE, &old);
        // Writing beyond the limit raises this signal, which by default ends the process. Ignored,
        // it lets the write fail with EFBIG, "File too large", which the export can report.
        signal(SIGXFSZ, SIG_IGN);
        // Just the soft limit is lowered. The hard one stays, since an ordinary process could not
        // raise it again in the destructor.
        rlimit small{length, old.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
    }
    ~ShortFiles() { setrlimit(RLIMIT_FSIZE, &old); }

private:
    rlimit old;
};

static std::string endOf(const HBRef<VORExportOperation>& operation, rlim_t longestFile)
{
    ShortFiles limit(longestFile);
    auto queue = HBOperationQueueCreate();
    queue->add(operation);
    queue->waitUntilAllHaveRun();
    HBRef<HBError> error = operation->error();
    EXPECT_NE(operation->succeded(), error != nullptr);
    return error ? std::string(HBErrorCopyLocalizedDescription(error)->text()) : "";
}

TEST(VORExportOperation, LeavesTheOldFilesAndSaysWhy)
{
    const std::string document = "Error creating the xml writer: ";
    const struct {
        std::string path;
        bool isCanceled = false;
        rlim_t longestFile = RLIM_INFINITY;
        std::string error = ""; // when it succeeds
    } cases[] = {
        {.path = "scene.dae"},
        {.path = "scene.dae", .isCanceled = true, .error = "the export was canceled"},
        {.path = "missing/scene.dae", .error = document + "No such file or directory"},
        {.path = "scene.dae/scene.dae", .error = document + "Not a directory"},
        {.path = "scene.dae",
            .longestFile = 1000,
            .error = "Error at xmlTextWriterEndDocument: File too large"},
        {.path = "bundle"},
        {.path = "bundle", .isCanceled = true, .error = "the export was canceled"},
        {.path = "bundle",
            .longestFile = 1000,
            .error = "the scene can't be archived: File too large"},
        // Enough for the archive of the bundle.
        {.path = "bundle", .longestFile = 200000, .error = "File too large"},
    };
    const std::string names[] = {"scene.dae", "bundle/webGLExportScene.zdr",
        "bundle/webGLExportScene.json", "bundle/shaders.js"};
    auto scene = VORScene::scene();
    scene->rootNode()->setGeometry(VORSphere::sphereWithRadius(1));
    LogLines log;
    for (const auto& [path, isCanceled, longestFile, error] : cases) {
        SCOPED_TRACE(path + ", " + error);
        TemporaryFolder folder;
        for (auto& name : names)
            folder.write(name, "old");
        auto url = HBURLCreateWithFileSystemPath(folder / path);
        auto operation = path == "bundle"
            ? scene->exportAsWebGLOperationWithDestinationURL(url, {640, 360})
            : scene->exportAsCOLLADAOperationWithDestinationURL(url);
        if (isCanceled)
            operation->cancel();
        // Drops what the preparation has logged, so that the check for a canceled export sees just
        // the lines of its run.
        log.take();
        EXPECT_EQ(endOf(operation, longestFile), error);
        EXPECT_EQ(operation->progress() == 1, error.empty());
        EXPECT_TRUE(!isCanceled || log.take().empty());
        // A success replaces the files whose names begin with the path, and leaves the others:
        // "scene.dae" doesn't touch the bundle. After an error each one still reads "old".
        for (auto& name : names)
            EXPECT_EQ(folder.read(name) != "old", error.empty() && name.starts_with(path)) << name;
        auto files = std::filesystem::recursive_directory_iterator(folder.path);
        // The four files and the folder "bundle". Another number would mean that a temporary file
        // stayed behind or an old file went.
        EXPECT_EQ(std::distance(begin(files), end(files)), 5);
    }
}

// A path with a blank, for example, makes none.
TEST(VORExportOperation, SaysWhyItFailsWithoutAURL)
{
    auto scene = VORScene::scene();
    for (auto& operation : {scene->exportAsCOLLADAOperationWithDestinationURL(nullptr),
             scene->exportAsWebGLOperationWithDestinationURL(nullptr, {64, 64}),
             scene->exportAsMovieOperationWithDestinationURL(nullptr, {64, 64})})
        EXPECT_NE(endOf(operation, RLIM_INFINITY), "");
}
