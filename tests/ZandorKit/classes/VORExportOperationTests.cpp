#include "LogLines.h"
#include "TemporaryFolder.h"
#include "ZandorKit/Vorlane.h"

extern HBClass kCountingExportClass;

// Succeeds unless it is canceled.
struct CountingExport : VORExportOperation {
    static constexpr HBClass& kClass = kCountingExportClass;

protected:
    using VORExportOperation::VORExportOperation;

    bool run(HBRef<HBError>* error) override
    {
        EXPECT_FALSE(succeded() || this->error());
        if (canceled())
            *error = HBErrorCreatePOSIX(ECANCELED);
        return !canceled();
    }
};
constinit HBClass kCountingExportClass{.name = "CountingExport", .base = &kVORExportOperationClass};

struct CountingExportDelegate : VORExportOperationDelegate {
    void exportDidEnd(const HBRef<VORExportOperation>& operation, void* userInfo) override
    {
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

TEST(VORCOLLADAExportOperation, TellsWhetherThereIsADocument)
{
    LogLines log;
    TemporaryFolder folder;
    folder.write("file", "");
    auto delegate = HBCreate<CountingExportDelegate>();
    auto queue = HBOperationQueueCreate();
    for (auto name : {"scene.dae", "file/scene.dae"}) {
        auto operation = VORScene::scene()->exportAsCOLLADAOperationWithDestinationURL(
            HBURLCreateWithFileSystemPath(folder / name), nullptr, delegate, delegate.get());
        queue->add(operation);
        queue->waitUntilAllHaveRun();
        EXPECT_NE(operation->succeded(), operation->error() != nullptr);
        EXPECT_EQ(std::filesystem::exists(folder / name), operation->succeded());
    }
    EXPECT_EQ(delegate->ends, (std::vector<bool>{true, false}));
}
