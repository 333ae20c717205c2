#pragma once

#include "Host/Base/HBDictionary.h"

extern HBClass kHBErrorClass;

extern HBString* const kHBErrorDomainPOSIX; // errno: 2 missing file, 12 no memory
extern HBString* const kHBErrorDomainFile;

enum : int64_t {
    kHBErrorFileUnreadable = 256,
    kHBErrorFileCorrupt = 259,
    kHBErrorFileUnwritable = 512,
};

extern HBString* const kHBErrorDescriptionKey;
extern HBString* const kHBErrorRecoverySuggestionKey;
extern HBString* const kHBErrorURLKey;

struct HBError : HBObject {
    static constexpr HBClass& kClass = kHBErrorClass;
    const HBRef<HBString> domain;
    const int64_t code;
    const HBRef<HBDictionary> userInfo; // never null

protected:
    HBError(HBString* domain, int64_t code, HBDictionary* userInfo);
};

// userInfo may be null.
HBRef<HBError> HBErrorCreate(HBString* domain, int64_t code, HBDictionary* userInfo);
HBRef<HBError> HBErrorCreatePOSIX(int code); // with the system's text as description
HBRef<HBError> HBErrorCreateByAdding(const HBError* error, HBDictionary* entries);

// The description of the user info, else one made of domain and code. Null for no error.
HBRef<HBString> HBErrorCopyLocalizedDescription(const HBError* error);
inline HBRef<HBString> HBErrorCopyLocalizedDescription(const HBRef<HBError>& error)
{
    return HBErrorCopyLocalizedDescription(error.get());
}

// Functions that can fail take an `HBRef<HBError>* error`, which may be null. They fill it through
// this, so that no error is made for nobody.
template <class Make> void HBSetError(HBRef<HBError>* error, Make&& make)
{
    if (error)
        *error = make();
}
