/*
 * Makes errors of a domain, a code and a dictionary of details, and lets them be compared, hashed
 * and described through the functions in kHBErrorClass. The creating functions all end in
 * HBErrorCreate, whose constructor takes its own copy of the dictionary.
 */
#include "Host/Base/HBError.h"

#include <glib.h>

HBString* const kHBErrorDomainPOSIX = "HBErrorDomainPOSIX"_hb;
HBString* const kHBErrorDomainFile = "HBErrorDomainFile"_hb;

HBString* const kHBErrorDescriptionKey = "HBErrorDescription"_hb;
HBString* const kHBErrorRecoverySuggestionKey = "HBErrorRecoverySuggestion"_hb;
HBString* const kHBErrorURLKey = "HBErrorURL"_hb;

static bool equalErrors(const HBObject* a, const HBObject* b)
{
    auto first = static_cast<const HBError*>(a);
    auto second = static_cast<const HBError*>(b);
    return first->code == second->code && HBEqual(first->domain, second->domain)
        && HBEqual(first->userInfo, second->userInfo);
}

static size_t hashError(const HBObject* object)
{
    auto error = static_cast<const HBError*>(object);
    // Equal errors agree in domain and code, so they hash alike although userInfo is left out.
    return HBHash(error->domain) + size_t(error->code);
}

static HBRef<HBString> describeError(const HBObject* object)
{
    auto error = static_cast<const HBError*>(object);
    HBString* description = error->userInfo->get<HBString>(kHBErrorDescriptionKey);
    std::string text(error->domain->text());
    // Code 2 gives "HBErrorDomainPOSIX 2", followed by ": " and the description if there is one.
    text += " " + std::to_string(error->code);
    if (description)
        text += ": " + std::string(description->text());
    return HBStringCreate(text);
}

constinit HBClass kHBErrorClass{
    .name = "HBError",
    .equal = equalErrors,
    .hash = hashError,
    .copyDescription = describeError,
};

// The copy keeps later changes of a mutable dictionary out of the error. Null becomes an empty
// dictionary, so readers use userInfo unchecked.
HBError::HBError(HBString* domain, int64_t code, HBDictionary* userInfo)
    : domain(domain)
    , code(code)
    , userInfo(userInfo ? HBDictionaryCreateCopy(userInfo) : HBDictionaryCreate())
{
}

HBRef<HBError> HBErrorCreate(HBString* domain, int64_t code, HBDictionary* userInfo)
{
    return HBCreate<HBError>(domain, code, userInfo);
}

HBRef<HBError> HBErrorCreatePOSIX(int code)
{
    auto description = HBStringCreate(g_strerror(code));
    auto userInfo = HBDictionaryCreate({{kHBErrorDescriptionKey, description}});
    return HBErrorCreate(kHBErrorDomainPOSIX, code, userInfo);
}

HBRef<HBError> HBErrorCreateByAdding(const HBError* error, HBDictionary* entries)
{
    // The given error stays as it was; an entry whose key is already there replaces the value.
    auto userInfo = HBDictionaryCreateMutableCopy(error->userInfo);
    userInfo->setAll(entries);
    return HBErrorCreate(error->domain, error->code, userInfo);
}

HBRef<HBString> HBErrorCopyLocalizedDescription(const HBError* error)
{
    if (!error)
        return nullptr;
    if (HBString* description = error->userInfo->get<HBString>(kHBErrorDescriptionKey))
        return description;
    // Without a description only domain and code remain, as in "HBErrorDomainFile 256".
    return describeError(error);
}
