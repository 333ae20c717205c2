/*
 * Builds errors in one domain, and gives property-list readers a way to end: the
 * malformed-document error is set and false comes back, so a reader can return the call itself.
 */
#include "ZandorRuntime/Foundation/ZDRError.h"

HBString* const kZDRVorlaneErrorDomain = "VORKitErrorDomain"_hb;

HBRef<HBError> ZDRErrorCreate(int64_t code, HBString* description, HBString* suggestion)
{
    auto userInfo = HBDictionaryCreate({
        {kHBErrorDescriptionKey, description},
        {kHBErrorRecoverySuggestionKey, suggestion},
    });
    return HBErrorCreate(kZDRVorlaneErrorDomain, code, userInfo);
}

bool ZDRFailAsMalformed(HBRef<HBError>* error)
{
    HBSetError(error, [] { return ZDRSceneSourceCreateMalformedDocumentError(false); });
    return false;
}
