/*
 * Gets the stamp of a file given as a path string or a URL, and 0 without a path.
 */
#include "Host/Base/HBFile.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"

double VORGetFileTimestampAtURL(const HBObject* file)
{
    if (auto path = HBCast<HBString>(file))
        return HBFileGetStamp(path->text());
    auto url = HBCast<HBURL>(file);
    auto path = url ? url->copyFileSystemPath() : nullptr;
    return path ? HBFileGetStamp(path->text()) : 0;
}
