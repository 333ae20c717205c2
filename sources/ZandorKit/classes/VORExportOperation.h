#pragma once

#include "Host/Base/HBQueue.h"
#include "Host/Graphics/HGImage.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/classes/VORScene.h"

struct VORExportOperation;

extern HBClass kVORExportOperationClass;
extern HBClass kVORExportOperationDelegateClass;

// Attributes of exports.
extern HBString* const VORExportPointOfViewAttribute; // the VORNode to look from
extern HBString* const VORExportSceneIdentifier;      // the name of the scene in a bundle's scripts
// "vp9", or another one that ffmpeg knows. Without it h264, which a movie named .webm can't hold.
extern HBString* const VORExportMovieCodec;

// Called on the thread that exports.
struct VORExportOperationDelegate : HBObject {
    static constexpr HBClass& kClass = kVORExportOperationDelegateClass;

    // Once for each operation that a queue has run, whatever became of it.
    virtual void exportDidEnd(const HBRef<VORExportOperation>& operation, void* userInfo)
    {
        (void)operation, (void)userInfo;
    }
    // What a movie shows in place of the picture. Null: the one before stands longer.
    virtual HBRef<HGImage> imageToEncode(
        const HBRef<VORExportOperation>& operation, const HBRef<HGImage>& picture)
    {
        (void)operation;
        return picture;
    }
};

// Takes a scene elsewhere while the program goes on. A scene makes the operation, and a queue of
// the application runs it:
//
//   queue->add(scene->exportAsMovieOperationWithDestinationURL(url, {640, 360}));
//
// What it is given is set before it runs. A file is there as a whole, or the old one stays. A
// program that ends meanwhile leaves a hidden file beside it, unless it cancels the operation and
// waits for the queue first.
//
// Changes wait for the picture of a movie that is being drawn, which takes as long as 82 frames,
// whatever scene they are for. All views wait with them.
struct VORExportOperation : HBOperation {
    static constexpr HBClass& kClass = kVORExportOperationClass;

    // Asks it to end, which takes a moment. It fails then, also when it hasn't begun yet. A movie
    // that has pictures ends with them.
    void cancel() override { isCanceled = true; }
    bool canceled() const { return isCanceled; }
    double progress() const { return done; } // from 0 to 1

    // Known once it has ended. Until then it has not succeeded, and has no error.
    bool succeded() const { return hasEnded && hasSucceeded; }
    HBRef<HBError> error() const { return hasEnded ? problem : nullptr; }

    HBRef<VORScene> scene() const { return exportedScene; }
    HBRef<HBURL> outputURL() const { return destination; }
    HBRef<HBDictionary> attributes() const { return givenAttributes; }

    // Of movies: pixels, seconds on the scene's clock, and the node to look from.
    ZDRVector2 size() const { return pictureSize; }
    void setSize(const ZDRVector2& size) { pictureSize = size; }
    double startTime() const { return start; }
    void setStartTime(double seconds) { start = seconds; }
    double endTime() const { return end; }
    void setEndTime(double seconds) { end = seconds; }
    HBRef<VORNode> pointOfView() const { return eye; }
    void setPointOfView(const HBRef<VORNode>& node) { eye = node; }

    HBRef<VORExportOperationDelegate> delegate() const { return listener.get(); } // not kept
    void setDelegate(const HBRef<VORExportOperationDelegate>& delegate) { listener = delegate; }
    void* userInfo() const { return information; }
    void setUserInfo(void* userInfo) { information = userInfo; }

    void main() final;

protected:
    // Start and end are those of the scene, and the point of view is that of the attributes.
    VORExportOperation(const HBRef<VORScene>& scene, const HBRef<HBDictionary>& attributes,
        const HBRef<HBURL>& outputURL, const ZDRVector2& size = {});
    ~VORExportOperation();

    // Does the work, on the queue's thread. False without an error is a failure, too.
    virtual bool run(HBRef<HBError>* error) = 0;
    void setProgress(double progress) { done = progress; }

private:
    HBRef<VORScene> exportedScene;
    HBRef<HBDictionary> givenAttributes;
    HBRef<HBURL> destination;
    ZDRVector2 pictureSize;
    double start, end;
    HBRef<VORNode> eye;
    HBWeak<VORExportOperationDelegate> listener;
    void* information = nullptr;

    std::atomic<bool> isCanceled = false, hasEnded = false;
    std::atomic<double> done = 0;
    bool hasSucceeded = false; // these two before `hasEnded`
    HBRef<HBError> problem;
};
