/*
 * Builds the errors a scene load ends with and passes progress or a failure on to the caller's
 * status block, which may be empty.
 */
#include "Host/Base/HBFile.h"
#include "ZandorIO/ZDRSceneSourceStatus.h"

HBRef<HBError> ZDRSceneSourceCreateError(int64_t code, HBString* reason)
{
    return ZDRErrorCreate(code, HBLocalizedString("Could not load the scene"_hb).get(), reason);
}

HBRef<HBError> ZDRSceneSourceCreateMalformedDocumentError(bool isCollada)
{
    auto reason =
        HBLocalizedString(isCollada ? "The document does not appear to be a valid COLLADA file. "
                                      "Please check that is has not been corrupted."_hb
                                    : "The document does not appear to be valid. "
                                      "Please re-create it from your original COLLADA assets."_hb);
    return ZDRSceneSourceCreateError(kZDRErrorMalformedDocument, reason);
}

bool ZDRSceneSourceReport(
    const ZDRSceneSourceStatusBlock& block, float progress, ZDRSceneSourceStatus status)
{
    // Starts as false, so an empty block, or one that never touches it, lets the load go on.
    bool stop = false;
    if (block)
        block(progress, status, nullptr, &stop);
    return !stop;
}

void ZDRSceneSourceReportError(
    const ZDRSceneSourceStatusBlock& block, float progress, HBError* error)
{
    // The block's signature demands this flag, but its answer is dropped: the load has already
    // failed.
    bool stop = false;
    if (block)
        block(progress, ZDRSceneSourceStatusError, error, &stop);
}
