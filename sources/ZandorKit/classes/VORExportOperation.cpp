/*
 * Carries what exports share: it takes its defaults from the scene, has the subclass do the work
 * in run(), and publishes the outcome before the delegate hears of it.
 */
#include "ZandorKit/classes/VORExportOperation.h"

#include "ZandorRuntime/Foundation/ZDRError.h"

constinit HBClass kVORExportOperationClass{
    .name = "VORExportOperation", .base = &kHBOperationClass};
constinit HBClass kVORExportOperationDelegateClass{.name = "VORExportOperationDelegate"};

HBString* const VORExportPointOfViewAttribute = "kExportPointOfViewAttribute"_hb;
HBString* const VORExportMovieCodec = "VORExportMovieCodec"_hb;
HBString* const VORExportSceneIdentifier = "VORExportSceneIdentifier"_hb;

// The point of view is read from givenAttributes, which therefore has to be declared before `eye`.
VORExportOperation::VORExportOperation(const HBRef<VORScene>& scene,
    const HBRef<HBDictionary>& attributes, const HBRef<HBURL>& outputURL, const ZDRVector2& size)
    : exportedScene(scene)
    , givenAttributes(attributes ? HBDictionaryCreateCopy(attributes) : HBDictionaryCreate({}))
    , destination(outputURL)
    , pictureSize(size)
    , start(scene->startTime())
    , end(scene->endTime())
    , eye(givenAttributes->get<VORNode>(VORExportPointOfViewAttribute))
{
}

VORExportOperation::~VORExportOperation() = default;

void VORExportOperation::main()
{
    HBRef<HBError> error;
    hasSucceeded = run(&error);
    // A run that ends well in spite of a cancel() stays a success.
    if (!hasSucceeded && canceled())
        error = ZDRErrorCreate(0, "the export was canceled"_hb, nullptr);
    problem = error;
    // Set after the result and the error, since their getters read those plain fields only once
    // this is true.
    hasEnded = true;
    if (auto told = delegate())
        told->exportDidEnd(this, information);
}
