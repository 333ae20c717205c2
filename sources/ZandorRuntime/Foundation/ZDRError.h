#pragma once

#include "Host/Base/HBError.h"

extern HBString* const kZDRVorlaneErrorDomain; // "VORKitErrorDomain"

enum : int64_t { kZDRErrorMalformedDocument = -5 };

// The suggestion may be null.
HBRef<HBError> ZDRErrorCreate(int64_t code, HBString* description, HBString* suggestion);

// What property-list readers report for an archived value that can't be used. Defined by the layer
// that reads documents.
HBRef<HBError> ZDRSceneSourceCreateMalformedDocumentError(bool isCollada);
