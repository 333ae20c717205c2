#include "Host/Base/HBFile.h"
#include "ZandorRuntime/Foundation/ZDRError.h"

HBRef<HBError> ZDRSceneSourceCreateMalformedDocumentError(bool isCollada)
{
    auto title = HBLocalizedString("Could not load the scene"_hb);
    auto reason =
        HBLocalizedString(isCollada ? "The document does not appear to be a valid COLLADA file. "
                                      "Please check that is has not been corrupted."_hb
                                    : "The document does not appear to be valid. "
                                      "Please re-create it from your original COLLADA assets."_hb);
    return ZDRErrorCreate(kZDRErrorMalformedDocument, title, reason);
}
