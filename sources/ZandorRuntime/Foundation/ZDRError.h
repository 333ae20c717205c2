#pragma once

#include "Host/Base/HBError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

extern HBString* const kZDRVorlaneErrorDomain; // "VORKitErrorDomain"

enum : int64_t { kZDRErrorMalformedDocument = -5 };

// The suggestion may be null.
HBRef<HBError> ZDRErrorCreate(int64_t code, HBString* description, HBString* suggestion);

// What property-list readers report for an archived value that can't be used. Defined by the layer
// that reads documents.
HBRef<HBError> ZDRSceneSourceCreateMalformedDocumentError(bool isCollada);

// How such a reader ends: with that error, and false. A reason is logged.
bool ZDRFailAsMalformed(HBRef<HBError>* error);
template <class... Arguments>
bool ZDRFailAsMalformed(
    HBRef<HBError>* error, std::string_view reason, const Arguments&... arguments)
{
    ZDRLogErr(reason, arguments...);
    return ZDRFailAsMalformed(error);
}
