/*
 * Gets a sandboxed process access to the files that a COLLADA document refers to, by way of a
 * service that the application has set. Within one connection, a read token for the document is
 * issued and sent with the document's URL and the asset folders, and the tokens in the reply are
 * consumed one by one. The outcome tells the loader whether it may count on the files.
 */
#include "Services/ZDRIOColladaResources.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBFile.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/Core/ZDRIOUtils.h"

HBString* const kZDRColladaResourcesServiceRequestArgumentsKey =
    "kZDRColladaResourcesServiceRequestArgumentsKey"_hb;
HBString* const kZDRColladaResourcesCoordinatorRequestURLKey =
    "kZDRColladaResourcesCoordinatorRequestURLKey"_hb;
HBString* const kZDRColladaResourcesCoordinatorRequestAssetDirectoryURLsKey =
    "kZDRColladaResourcesCoordinatorRequestAssetDirectoryURLsKey"_hb;
HBString* const kZDRColladaResourcesCoordinatorRequestExtensionKey =
    "kZDRColladaResourcesCoordinatorRequestExtensionKey"_hb;
HBString* const kZDRColladaResourcesServiceReplyArgumentsKey =
    "kZDRColladaResourcesServiceReplyArgumentsKey"_hb;
HBString* const kZDRColladaResourcesCoordinatorReplyExtensionsKey =
    "kZDRColladaResourcesCoordinatorReplyExtensionsKey"_hb;

using Service = ZDRIOColladaResourcesService;

// Borrowed, and read without a lock, so it must live as long as loads may use it.
static constinit Service* resourcesService = nullptr;

void ZDRIOSetColladaResourcesService(Service* service)
{
    resourcesService = service;
}

static HBRef<HBDictionary> createRequest(
    HBURL* document, HBArray* assetFolders, HBString* extension)
{
    auto arguments = HBMutableDictionaryCreate();
    arguments->set(kZDRColladaResourcesCoordinatorRequestURLKey, document);
    arguments->set(kZDRColladaResourcesCoordinatorRequestAssetDirectoryURLsKey, assetFolders);
    arguments->set(kZDRColladaResourcesCoordinatorRequestExtensionKey, extension);
    return HBDictionaryCreate({{kZDRColladaResourcesServiceRequestArgumentsKey, arguments}});
}

// An entry that has no token, or whose token isn't accepted, is logged and passed over. It doesn't
// turn the grant into a refusal.
static void consumeExtensions(Service& service, const HBArray* resources)
{
    for (int64_t i = 0; i < resources->count(); i++) {
        auto resource = resources->at<HBDictionary>(i);
        auto extension = resource ? resource->get<HBString>("extension"_hb) : nullptr;
        if (!extension)
            ZDRIOLogErr("Could not get extension at index: %d.", i);
        else if (!service.consumeExtension(extension))
            ZDRIOLogErr("Could not consume extension at index: %d.", i);
    }
}

// A service that fails to answer at all does not speak against the load.
static bool takeReply(Service& service, const HBObject* reply)
{
    // An error is only logged here. Not being a dictionary, it then leaves through the return of
    // true below.
    if (auto error = HBCast<HBError>(reply))
        ZDRIOLogErr("Message error: %s", HBErrorCopyLocalizedDescription(error)->text());
    auto message = HBCast<HBDictionary>(reply);
    if (!message)
        return true;
    // From here on the service has answered, so a missing part counts as a refusal. An empty list
    // is still a grant.
    auto arguments = message->get<HBDictionary>(kZDRColladaResourcesServiceReplyArgumentsKey);
    if (!arguments) {
        ZDRIOLogErr("[ResourcesSandboxing] Could not unarchive reply arguments.");
        return false;
    }
    auto resources = arguments->get<HBArray>(kZDRColladaResourcesCoordinatorReplyExtensionsKey);
    if (!resources) {
        ZDRIOLogErr("Could not get resource list from reply message.");
        return false;
    }
    consumeExtensions(service, resources);
    return true;
}

// Reports an error at progress 0. Whether *stop changes is up to the block.
static void reportRefusal(const ZDRSceneSourceStatusBlock& block, bool* stop)
{
    auto reason = HBLocalizedString(
        "An error occurred while locating the resources needed to open this COLLADA file. Please "
        "check that it has not been corrupted."_hb);
    if (block)
        block(0, ZDRSceneSourceStatusError,
            ZDRSceneSourceCreateError(kZDRErrorNoAccess, reason).get(), stop);
}

static bool askForResources(Service& service, HBURL* document, HBArray* assetFolders,
    const ZDRSceneSourceStatusBlock& block, bool* stop)
{
    auto path = ZDRIOCreateCPathFromHBURL(document);
    // The token lets the service read the document. Without a path or token nothing is sent, and
    // the failure goes to the log but not to the block.
    auto token = path ? service.issueReadExtension(*path) : std::nullopt;
    if (!token) {
        ZDRIOLogErr("Could not issue extension for path: %s.", path.value_or("(null)"));
        return false;
    }
    auto extension = HBStringCreate(*token);
    if (!extension)
        return false;
    auto reply = service.send(createRequest(document, assetFolders, extension).get());
    // Only a reply that amounts to a refusal reaches the block.
    bool isGranted = takeReply(service, reply);
    if (!isGranted)
        reportRefusal(block, stop);
    return isGranted;
}

bool ZDRIOColladaExtractAndValidateResources(
    HBURL* document, HBArray* assetFolders, const ZDRSceneSourceStatusBlock& block, bool* stop)
{
    // No service and a failed connection end alike: false, with nothing told to the block and no
    // disconnect.
    if (!resourcesService || !resourcesService->connect()) {
        ZDRIOLogErr("Could not create service connection.");
        return false;
    }
    // Kept in a variable so that the connection is closed whether or not access was granted.
    bool isGranted = askForResources(*resourcesService, document, assetFolders, block, stop);
    resourcesService->disconnect();
    return isGranted;
}
