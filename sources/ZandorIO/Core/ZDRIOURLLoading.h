#pragma once

#include "Host/Base/HBArray.h"
#include "Host/Base/HBSet.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"

#include <string>
#include <vector>

// Lets an application supply the bytes of files itself, for instance from a protected store. Set it
// while nothing is loaded.
struct ZDRFileDecryptionCallbacks {
    bool (*shouldHandle)(HBURL* url, void* userInfo) = nullptr;
    // Final, also when it is null: the file itself is not read then.
    HBRef<HBData> (*createData)(HBURL* url, void* userInfo) = nullptr;
};

void ZDRSetFileDecryptionCallbacks(const ZDRFileDecryptionCallbacks* callbacks, void* userInfo);
ZDRFileDecryptionCallbacks* ZDRGetFileDecryptionCallbacks();

// The text of a file in ASCII, through the application's callbacks.
HBRef<HBString> ZDRCreateStringWithContentOfURL(HBURL* url);
// Not through them. A byte-order mark may stand at the beginning.
HBRef<HBString> ZDRCreateStringWithContentsOfFile(HBString* path, HBEncoding encoding);
bool ZDRWriteStringToFile(const HBString* string, HBString* path); // UTF-16 with a byte-order mark

// Folders, without links in their paths.
using ZDRIOFolders = std::vector<std::string>;

// The folders from which safe mode takes nothing.
ZDRIOFolders ZDRIOSetUpSafeModeLimitations();

struct ZDRIOSearch {
    // URLs, searched after the place itself: all for the way that a relative reference names, then
    // all for the bare name.
    const HBArray* folders = nullptr;
    const HBArray* preferredExtensions = nullptr; // texts, tried before the one that is given
    ZDRIOFolders allowed, denied;                 // nothing is allowed: everything is
    bool skipsInitial = false;                    // only the folders are searched
    bool isOffline = false;                       // folders on the network are left out
    HBMutableSet* silentHosts = nullptr;          // not asked again; who gives no answer joins them
};

// Where the file that a URL means really is, as an absolute URL, or null.
HBRef<HBURL> ZDRIOCopyURLForInitialURL(HBURL* url, const ZDRIOSearch& search);

// The image that a document refers to. Null, after a warning, when it isn't found.
HBRef<ZDRImage> ZDRIOCreateImageFromURLAndPreloadIfNeeded(HBURL* url, const HBDictionary* options);
