#pragma once

#include "ZandorIO/ZDRSceneSourceStatus.h"

#include <optional>
#include <string>

struct HBArray;
struct HBURL;

// A sandboxed application may read the document that its user has chosen, but not the pictures that
// the document refers to. A service outside the sandbox knows them and grants the access.

// What the application and the service tell each other:
//   request  {arguments: {URL, asset folders: array of URLs, extension: text}}
//   reply    {arguments: {extensions: array of {"extension": text}}}
extern HBString* const kZDRColladaResourcesServiceRequestArgumentsKey;
extern HBString* const kZDRColladaResourcesCoordinatorRequestURLKey;
extern HBString* const kZDRColladaResourcesCoordinatorRequestAssetDirectoryURLsKey;
extern HBString* const kZDRColladaResourcesCoordinatorRequestExtensionKey;
extern HBString* const kZDRColladaResourcesServiceReplyArgumentsKey;
extern HBString* const kZDRColladaResourcesCoordinatorReplyExtensionsKey;

// The way to the service, and to the sandbox that holds this process. An extension is a token that
// lets another process read what this one may.
class ZDRIOColladaResourcesService {
public:
    virtual ~ZDRIOColladaResourcesService() = default;

    virtual bool connect() = 0;
    virtual void disconnect() { }
    virtual std::optional<std::string> issueReadExtension(const std::string& path) = 0;
    // Waits for the reply: a dictionary, or an HBError.
    virtual HBRef<HBObject> send(HBDictionary* message) = 0;
    virtual bool consumeExtension(const HBString* extension) = 0; // for the rest of the process
};

// The caller keeps it. Set it while nothing is loaded; null, as at first, for none.
void ZDRIOSetColladaResourcesService(ZDRIOColladaResourcesService* service);

// Asks for the files of a document. True when the load may count on them; what the service refused
// is also told to the block, with *stop.
bool ZDRIOColladaExtractAndValidateResources(
    HBURL* document, HBArray* assetFolders, const ZDRSceneSourceStatusBlock& block, bool* stop);
