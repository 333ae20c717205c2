/*
 * Exports a scene as a COLLADA document. The scene's factory makes the operation and gives it its
 * delegate and user info. When it runs, it hands the scene's writer a callback that carries
 * progress and problems out and a cancellation in.
 */
#include "ZandorKit/classes/VORExportOperation.h"
#include "ZandorKit/classes/VORSceneSourceKeys.h"

extern HBClass kVORCOLLADAExportOperationClass;

// Ends with the writer's result. Parts that the document can't hold are an error, but no failure.
struct VORCOLLADAExportOperation : VORExportOperation {
    static constexpr HBClass& kClass = kVORCOLLADAExportOperationClass;

protected:
    using VORExportOperation::VORExportOperation;

    bool run(HBRef<HBError>* error) override
    {
        auto given = attributes();
        // The format is set in a copy, where it replaces one that was given, so the caller's
        // dictionary stays as it is.
        auto options = HBDictionaryCreateMutableCopy(given);
        options->set(VORSceneSourceFormat, VORSceneSourceFormatCOLLADA);
        return scene()->writeToURL(
            outputURL(), options, nullptr, [&](float progress, HBError* problem, bool* stop) {
                setProgress(double(progress));
                *stop = canceled();
                // A later problem replaces an earlier one, and the writer goes on unless stop is
                // set.
                if (problem)
                    *error = problem;
            });
    }
};

constinit HBClass kVORCOLLADAExportOperationClass{
    .name = "VORCOLLADAExportOperation", .base = &kVORExportOperationClass};

HBRef<VORExportOperation> VORScene::exportAsCOLLADAOperationWithDestinationURL(
    const HBRef<HBURL>& url, const HBRef<HBDictionary>& attributes,
    const HBRef<VORExportOperationDelegate>& delegate, void* userInfo)
{
    auto operation = HBCreate<VORCOLLADAExportOperation>(HBRef<VORScene>(this), attributes, url);
    operation->setDelegate(delegate);
    operation->setUserInfo(userInfo);
    return operation;
}
