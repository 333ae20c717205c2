/*
 * Exports a scene as a movie by drawing it offscreen, one picture for each thirtieth of a second,
 * and handing the pictures to a movie writer. The operation starts the writer, draws until the end
 * time, an error or cancellation, and then finishes the movie; an error in one step skips the
 * steps after it. The scene's method at the end only makes the operation and sets its delegate and
 * user info.
 */
#include "Host/Base/HBClock.h"
#include "Host/Media/HMMovieWriter.h"
#include "ZandorKit/classes/VORExportOperation.h"
#include "ZandorKit/classes/VORTransaction.h"
#include "ZandorKit/context/VORRenderer.h"
#include "ZandorKit/context/VORRendererOwnerInternal.h"
#include "ZandorKit/utils/VORLog.h"

#include <algorithm>

extern HBClass kVORMovieExportOperationClass;

// Canceled before its first picture, it fails. After that the movie ends where it is.
struct VORMovieExportOperation : VORExportOperation {
    static constexpr HBClass& kClass = kVORMovieExportOperationClass;

protected:
    using VORExportOperation::VORExportOperation;
    bool run(HBRef<HBError>* error) override;

private:
    HBRef<VORRenderer> createRenderer() const;
    HBRef<HGImage> copyPicture(VORRenderer* renderer);
    HBRef<HBError> addPictures(HMMovieWriter* writer);
};

constinit HBClass kVORMovieExportOperationClass{
    .name = "VORMovieExportOperation", .base = &kVORExportOperationClass};

HBRef<VORRenderer> VORMovieExportOperation::createRenderer() const
{
    auto renderer = VORRenderer::offscreenRendererWithSize(size());
    renderer->setScene(scene());
    renderer->setJitteringEnabled(true);
    if (pointOfView()) {
        // With actions disabled, the change to this point of view isn't animated into the first
        // pictures. The scope limits the setting to this block.
        VORTransactionScope scope;
        VORTransaction::setDisableActions(true);
        renderer->setPointOfView(pointOfView());
    }
    return renderer;
}

HBRef<HGImage> VORMovieExportOperation::copyPicture(VORRenderer* renderer)
{
    auto picture = renderer->copySnapshotWithSize(size());
    auto editor = delegate();
    // The delegate may return another picture to encode. It isn't asked when there is no snapshot.
    return picture && editor ? editor->imageToEncode(this, picture) : picture;
}

// Both clocks advance by a frame for each picture, however long it takes to draw.
HBRef<HBError> VORMovieExportOperation::addPictures(HMMovieWriter* writer)
{
    static constexpr double kFramesPerSecond = 30, kFrame = 1 / kFramesPerSecond;
    auto renderer = createRenderer();
    double systemTime = HBClockNow(), duration = endTime() - startTime();
    HBRef<HBError> error;
    for (int64_t i = 0; !error && !canceled(); i++) {
        // Computed from the count instead of summed up, so that rounding errors don't grow with
        // the length of the movie.
        double time = double(i) / kFramesPerSecond;
        // Half a frame of tolerance keeps the picture at the end time despite rounding. A duration
        // of 1 gives pictures 0 to 30, since 31/30 - 1/60 is more than 1; a duration of 0 gives
        // one picture. The negated test also ends the loop when a time is NaN.
        if (!(time - kFrame / 2 <= duration))
            break;
        VORWaitingView::letAllDraw();
        renderer->setCurrentTime(startTime() + time);
        renderer->setSystemTime(systemTime + time);
        error = writer->add(copyPicture(renderer));
        setProgress(duration > 0 ? std::min((time + kFrame) / duration, 1.0) : 1);
    }
    return error;
}

static int64_t sideInPixels(double side)
{
    // Fractions are cut off: 640.9 becomes 640. NaN fails both comparisons and gives 0 like a side
    // out of range, so only numbers that fit are converted.
    return side >= 1 && side <= HGPixelLayout::kMaximumSide ? int64_t(side) : 0;
}

bool VORMovieExportOperation::run(HBRef<HBError>* error)
{
    HMMovieWriter writer;
    auto url = outputURL();
    auto codec = attributes()->get<HBString>(VORExportMovieCodec);
    *error = writer.start(url, sideInPixels(size().x), sideInPixels(size().y), codec);
    // Cancellation is no error to addPictures, so finish still runs and closes the movie.
    if (!*error)
        *error = addPictures(&writer);
    if (!*error)
        *error = writer.finish();
    setProgress(1);
    if (*error && !canceled()) {
        VORKitLogErr(
            "error while exporting movie: %@", HBErrorCopyLocalizedDescription(error->get()));
    }
    return !*error;
}

HBRef<VORExportOperation> VORScene::exportAsMovieOperationWithDestinationURL(
    const HBRef<HBURL>& url, const ZDRVector2& size, const HBRef<HBDictionary>& attributes,
    const HBRef<VORExportOperationDelegate>& delegate, void* userInfo)
{
    auto operation =
        HBCreate<VORMovieExportOperation>(HBRef<VORScene>(this), attributes, url, size);
    operation->setDelegate(delegate);
    operation->setUserInfo(userInfo);
    return operation;
}
