/*
 * Opens a document from a URL or from data, makes scenes of it and finds its entries by
 * identifier. The constructor starts a download for a URL that is not a file, and whole() waits
 * for it where the data is needed. Loads run through createSceneRef(), which remembers the last
 * scene and its options, and sceneWithOptions() hands that scene out again for equal options.
 * Lookups call loadedLibrary() first, which loads scene 0 if that has not succeeded yet, and then
 * use the kKinds table to get from core objects to public ones. Simple getters such as url() and
 * sceneCount() neither load nor wait.
 */
#include "ZandorKit/classes/VORSceneSource.h"

#include "Host/Base/HBFile.h"
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBHTTP.h"
#include "Host/Base/HBQueue.h"
#include "ZandorIO/Core/ZDRIOImport.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorKit/classes/VORCamera.h"
#include "ZandorKit/classes/VORGeometry.h"
#include "ZandorKit/classes/VORLight.h"
#include "ZandorKit/classes/VORMorpher.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/classes/VORObjectInternal.h"
#include "ZandorKit/classes/VORSceneSourceKeys.h"
#include "ZandorKit/classes/VORSkinner.h"
#include "ZandorKit/materials/VORMaterial.h"
#include "ZandorKit/materials/VORMaterialProperty.h"
#include "ZandorKit/utils/VORAnimationConversions.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"

// The options are those given to the constructor, used when a lookup has to load by itself.
// lastOptions belong to the latest load and can differ.
struct VORSceneSourceReserved : VORObjectReserved {
    HBRef<ZDRSceneSource> source;
    HBRef<HBDictionary> options;
    HBRef<HBOperationQueue> downloads; // null when nothing is fetched

    // Set by a successful load of scene 0 and not cleared by a later failure.
    bool isLoaded = false;
    // Null after a load that the reader could not finish, so a failure is not handed out again as
    // a result.
    HBRef<ZDRScene> lastScene;
    HBRef<HBDictionary> lastOptions;

    // Blocks the calling thread until the download has ended, whether it brought data or not.
    // Callers still have to check the data.
    ZDRSceneSource* whole() const // with what is being fetched
    {
        if (downloads)
            downloads->waitUntilAllHaveRun();
        return source;
    }
};

// Reading "data" by name waits for a download just as data() does, while the other two answer at
// once.
static constexpr VORMember kMembers[] = {
    VORProperty<&VORSceneSource::url>("url"_hb),
    VORProperty<&VORSceneSource::data>("data"_hb),
    VORProperty<&VORSceneSource::sceneCount>("sceneCount"_hb),
};

// constinit makes the compiler set this up before any code runs, so initialisers in other files
// can use the class in whatever order they run.
constinit VORClass kVORSceneSourceClass{
    {.name = "VORSceneSource", .base = &kVORObjectClass, .members = kMembers}};

VORSceneSource::VORSceneSource(HBRef<ZDRSceneSource> source, const HBRef<HBDictionary>& options)
    : VORObject(std::make_unique<VORSceneSourceReserved>())
{
    auto& own = state<VORSceneSourceReserved>();
    own.source = source;
    // A copy, so that changes the caller makes later don't reach a load that a lookup starts.
    own.options = options ? HBDictionaryCreateCopy(options) : nullptr;
    HBRef<HBURL> url = source->url;
    // Data in memory and local files need no download, and downloads stays null.
    if (!url || url->isFileURL())
        return;
    // Any number other than 0 turns safe mode on. Only the constructor's options count here: those
    // given to sceneWithOptions() come after the download has been decided on.
    int64_t isSafe = 0;
    if (options && VORUnboxInteger(options->get(kZDRIOSceneSourceUseSafeMode), &isSafe) && isSafe) {
        VORKitLogWarn("Safe mode enabled, preventing the download of a network asset %@", url);
        return;
    }
    own.downloads = HBOperationQueueCreate();
    // The task holds its own references to the source and the URL and does not touch this object,
    // which may be gone before the task runs.
    own.downloads->add([source, url] {
        // After a failed request the data stays unset, which createSceneRef() later reports as an
        // unreadable file.
        if (auto data = HBHTTPGet(url))
            ZDRSceneSourceSetData(source, data);
    });
}

HBRef<VORSceneSource> VORSceneSource::sceneSourceWithURL(
    const HBRef<HBURL>& url, const HBRef<HBDictionary>& options)
{
    // Null stands for a missing URL. Whether the document can be read shows only when a scene is
    // loaded.
    return url ? HBCreate<VORSceneSource>(ZDRSceneSourceCreateWithURL(url), options) : nullptr;
}

HBRef<VORSceneSource> VORSceneSource::sceneSourceWithData(
    const HBRef<HBData>& data, const HBRef<HBDictionary>& options)
{
    return data ? HBCreate<VORSceneSource>(ZDRSceneSourceCreateWithData(data), options) : nullptr;
}

// Loading

// With the name of the document, and what the reader has to say.
static HBRef<HBError> makeCorruptFileError(HBURL* url, const HBError* error)
{
    auto description = HBLocalizedString("The document data could not be read."_hb);
    // Without a URL, as for a document from memory, there is no name to show and the general
    // sentence stays.
    if (url) {
        description = HBStringCreateWithFormat(
            HBLocalizedString("The document \"%@\" could not be opened."_hb)->text(),
            url->copyLastPathComponent());
    }
    // Only the recovery suggestion and the detailed errors are carried over from the reader's
    // error. Its domain, code and other entries are replaced.
    return HBErrorCreate(kHBErrorDomainFile, kHBErrorFileCorrupt,
        HBDictionaryCreate({{kHBErrorDescriptionKey, description.get()},
                               {kHBErrorRecoverySuggestionKey,
                                   error->userInfo->get(kHBErrorRecoverySuggestionKey)},
                               {kHBErrorURLKey, url},
                               {VORDetailedErrorsKey, error->userInfo->get(VORDetailedErrorsKey)}})
            .get());
}

// What applications know from other files.
static HBRef<HBError> translate(HBError* error, HBURL* url)
{
    // A failure without details still has to give an error object, because the overload of
    // sceneWithOptions() with an error argument records nothing for null.
    if (!error)
        return HBErrorCreate(kZDRVorlaneErrorDomain, 0, nullptr);
    // System errors keep their domain and code and only gain the URL, if there is one.
    if (HBEqual(error->domain, kHBErrorDomainPOSIX)) {
        return url ? HBErrorCreateByAdding(error, HBDictionaryCreate({{kHBErrorURLKey, url}}).get())
                   : HBRef<HBError>(error);
    }
    // Just these three codes of the reader mean a corrupt file. Other errors go to the caller
    // unchanged.
    bool isCorrupt = HBEqual(error->domain, kZDRVorlaneErrorDomain)
        && (error->code == kZDRErrorMalformedDocument || error->code == kZDRErrorUnknownFormat
            || error->code == kZDRErrorUnsupportedVersion);
    return isCorrupt ? makeCorruptFileError(url, error) : HBRef<HBError>(error);
}

// Every load goes through here, also those that lookups start. It waits for the data, has the
// reader build the scene and remembers the outcome for sceneWithOptions() and loadedLibrary().
HBRef<ZDRScene> VORSceneSource::createSceneRef(
    const HBRef<HBDictionary>& options, const VORSceneSourceStatusHandler& handler)
{
    auto& own = state<VORSceneSourceReserved>();
    ZDRSceneSource* source = own.whole();
    HBRef<HBURL> url = source->url;
    // The reader can open a file itself but not a web address, so a remote document without data
    // ends here, after a failed download or one that safe mode prevented. The remembered scene and
    // options stay as they were.
    if (!source->data && !(url && url->isFileURL())) {
        if (handler) {
            auto error = HBErrorCreate(kHBErrorDomainFile, kHBErrorFileUnreadable,
                HBDictionaryCreate({{kHBErrorURLKey, url.get()}}).get());
            bool stop = false;
            handler(0, ZDRSceneSourceStatusError, error, &stop);
        }
        return nullptr;
    }
    // Scene 0 is loaded when the options are null or name no index.
    int64_t index = 0;
    if (options)
        VORUnboxInteger(options->get(VORSceneSourceSceneIndexKey), &index);
    auto scene = ZDRSceneSourceCreateSceneAtIndex(source, index, options,
        [&](float progress, ZDRSceneSourceStatus status, HBError* error, bool* stop) {
            if (handler) {
                // The handler sees an error only together with the error status. The translated
                // error is a temporary that lives until the handler returns, so a handler that
                // wants to keep it must take a reference.
                handler(progress, status,
                    status == ZDRSceneSourceStatusError ? translate(error, url).get() : nullptr,
                    stop);
            }
        });
    // Lookups rely on scene 0. After loading scene 1 alone, the next lookup still loads scene 0
    // with the constructor's options.
    if (scene && !index)
        own.isLoaded = true;
    // Stored even when null, so that a failed load drops the earlier scene.
    own.lastScene = scene;
    // Copied, since a dictionary changed by the caller afterwards would otherwise still compare
    // equal to itself and bring back the wrong scene.
    own.lastOptions = options ? HBDictionaryCreateCopy(options) : nullptr;
    return scene;
}

HBRef<VORScene> VORSceneSource::sceneWithOptions(
    const HBRef<HBDictionary>& options, const VORSceneSourceStatusHandler& handler, VORClass& type)
{
    // Checked before the load, so that a class that is no scene class costs nothing.
    if (!HBClassIsKindOf(&type, &kVORSceneClass))
        return nullptr;
    auto& own = state<VORSceneSourceReserved>();
    auto wrap = [&](ZDRScene* scene) {
        auto wrapped = HBCast<VORScene>(VORAnimatable::withCoreObject(type, scene));
        // The core scene may come back in an object of another class than the one asked for. That
        // counts as no scene.
        if (!HBClassIsKindOf(wrapped->objectClass(), &type))
            return HBRef<VORScene>();
        // Gives the scene the library it was read into.
        wrapped->setLibrary(own.source->library);
        return wrapped;
    };
    // For a remembered scene the handler is not called at all. If that scene can't be had in the
    // wanted class, the code goes on and loads a fresh one.
    if (own.lastScene && HBEqual(options, own.lastOptions)) {
        if (auto scene = wrap(own.lastScene))
            return scene;
    }
    auto core = createSceneRef(options, handler);
    return core ? wrap(core) : nullptr;
}

HBRef<VORScene> VORSceneSource::sceneWithOptions(
    const HBRef<HBDictionary>& options, HBRef<HBError>* error, VORClass& type)
{
    HBRef<HBError> last;
    auto scene = sceneWithOptions(
        options,
        [&](float, ZDRSceneSourceStatus, HBError* reported, bool*) {
            // The last error wins. It is kept in a reference because the pointer is good only
            // during the call.
            if (reported)
                last = reported;
        },
        type);
    // Written on success as well, so an old error in the caller's variable is replaced by null.
    if (error)
        *error = last;
    return scene;
}

HBRef<VORScene> VORSceneSource::sceneAtIndex(
    int64_t index, const HBRef<HBDictionary>& options, HBRef<HBError>* error)
{
    auto all = options ? HBDictionaryCreateMutableCopy(options) : HBMutableDictionaryCreate();
    // The index becomes part of the options that are compared. After sceneWithOptions() without
    // options, sceneAtIndex(0) therefore loads again, though both mean scene 0.
    all->set(VORSceneSourceSceneIndexKey, HBNumberCreate(index));
    return sceneWithOptions(all, error);
}

int64_t VORSceneSource::sceneCount() const
{
    return ZDRSceneSourceGetSceneCount(state<VORSceneSourceReserved>().source);
}

// Entries

namespace {

// Ties a public class to its core counterpart. getTypeID selects the entries in the library,
// coreType checks one before it is converted, and name completes the log message "but is not a
// node".
struct Kind {
    HBClass& type;
    const char* name;
    uint32_t (*getTypeID)();
    HBClass& coreType;
    HBRef<HBObject> (*makePublic)(HBObject* core);
};

// The cast is unchecked: callers must first compare the object's class with the coreType of the
// same row.
template <class Core, auto make> HBRef<HBObject> makePublic(HBObject* core)
{
    return make(static_cast<Core*>(core));
}

HBRef<HCAnimation> makeAnimation(ZDRAnimation* animation)
{
    return VORAnimationToHCAnimation(animation);
}

} // namespace

// The order of the rows is the order in which entriesPassingTest() visits entries, geometries
// first and images last. Animations are listed by the type ID of groups, but any ZDRAnimation is
// accepted.
static constexpr Kind kKinds[] = {
    {VORGeometry::kClass, "a geometry", ZDRGeometryGetTypeID, ZDRGeometry::kClass,
        makePublic<ZDRGeometry, VORGeometry::geometryWithGeometryRef>},
    {VORMaterial::kClass, "a material", ZDRMaterialGetTypeID, ZDRMaterial::kClass,
        makePublic<ZDRMaterial, VORMaterial::materialWithMaterialRef>},
    {HCAnimation::kClass, "an animation", ZDRAnimationGroupGetTypeID, ZDRAnimation::kClass,
        makePublic<ZDRAnimation, makeAnimation>},
    {VORNode::kClass, "a node", ZDRNodeGetTypeID, ZDRNode::kClass,
        makePublic<ZDRNode, VORNode::nodeWithNodeRef>},
    {VORLight::kClass, "a light", ZDRLightGetTypeID, ZDRLight::kClass,
        makePublic<ZDRLight, VORLight::lightWithLightRef>},
    {VORCamera::kClass, "a camera", ZDRCameraGetTypeID, ZDRCamera::kClass,
        makePublic<ZDRCamera, VORCamera::cameraWithCameraRef>},
    {VORScene::kClass, "a scene", ZDRSceneGetTypeID, ZDRScene::kClass,
        makePublic<ZDRScene, VORScene::sceneWithSceneRef>},
    {VORSkinner::kClass, "a skinner", ZDRSkinnerGetTypeID, ZDRSkinner::kClass,
        makePublic<ZDRSkinner, VORSkinner::skinnerWithSkinnerRef>},
    {VORMorpher::kClass, "a morpher", ZDRMorphGetTypeID, ZDRMorph::kClass,
        makePublic<ZDRMorph, VORMorpher::morpherWithMorphRef>},
    {HGImage::kClass, "an image", ZDRImageGetTypeID, ZDRImage::kClass,
        makePublic<ZDRImage, VORMaterialProperty::copyImageFromZDRImage>},
};

static const Kind* findKind(const HBClass& type)
{
    // Classes are compared by address, so a subclass of VORNode finds no row.
    auto found = std::ranges::find(kKinds, &type, [](const Kind& kind) { return &kind.type; });
    return found == std::end(kKinds) ? nullptr : found;
}

// A failed load leaves isLoaded false, so the next lookup tries again. Its errors go nowhere, as
// the handler is empty. The library belongs to the source, and callers that need it for longer
// take a reference.
ZDRLibrary* VORSceneSource::loadedLibrary()
{
    auto& own = state<VORSceneSourceReserved>();
    if (!own.isLoaded)
        createSceneRef(own.options, {});
    return own.source->library;
}

HBRef<HBObject> VORSceneSource::entryWithIdentifier(
    const HBRef<HBString>& identifier, HBClass& type)
{
    ZDRLibrary* library = loadedLibrary();
    HBObject* core =
        library && identifier ? ZDRLibraryGetEntryWithDocumentID(library, identifier) : nullptr;
    if (!core)
        return nullptr;
    auto image = HBCast<ZDRImage>(core);
    // HBURL has no row in kKinds and must be dealt with before findKind(). Only images have an
    // answer for it.
    if (&type == &HBURL::kClass)
        return image ? ZDRImageGetURL(image) : nullptr;
    const Kind* kind = findKind(type);
    if (!kind)
        return nullptr;
    // Guards the unchecked cast in makePublic().
    if (!HBClassIsKindOf(core->objectClass(), &kind->coreType)) {
        VORKitLogErr("entryWithUID:withClass: object with uid %@ exists but is not %s", identifier,
            kind->name);
        return nullptr;
    }
    auto entry = kind->makePublic(core);
    // The conversion of an image may yield something other than an HGImage. The caller asked for
    // that class, so one is then taken from the core image directly.
    return image && !HBCast<HGImage>(entry) ? HBRef<HBObject>(ZDRImageCopyHGImage(image)) : entry;
}

HBArrayOf<HBString> VORSceneSource::identifiersOfEntriesWithClass(HBClass& type)
{
    const Kind* kind = findKind(type);
    // Tested before loadedLibrary(), so an unknown class doesn't cause a load.
    if (!kind) {
        VORKitLogErr("entrieswithClass: class %s is not a known ZDR class", type.name);
        return {};
    }
    ZDRLibrary* library = loadedLibrary();
    return library ? HBArrayOf<HBString>(ZDRLibraryCopyIDsWithKind(library, kind->getTypeID()))
                   : nullptr;
}

HBArrayOf<HBObject> VORSceneSource::entriesPassingTest(
    const std::function<bool(HBObject* entry, HBString* identifier, bool* stop)>& test)
{
    std::vector<HBRef<HBObject>> found;
    // A reference of its own, because the test is foreign code and may load another scene while
    // the loop runs.
    HBRef<ZDRLibrary> library = loadedLibrary();
    // Without a library the loop ends before its first round and the result is empty.
    bool stop = !library;
    for (const Kind& kind : kKinds) {
        if (stop)
            break;
        for (auto& identifier : ZDRLibraryCopyIDsWithKind(library, kind.getTypeID())) {
            HBObject* core = ZDRLibraryGetEntryWithDocumentID(library, identifier);
            auto entry = core && HBClassIsKindOf(core->objectClass(), &kind.coreType)
                ? kind.makePublic(core)
                : nullptr;
            // An entry for which the test returns true and also sets stop is still collected,
            // since stop is looked at afterwards. It then ends both loops.
            if (entry && test(entry, identifier, &stop))
                found.push_back(entry);
            if (stop)
                break;
        }
    }
    return HBArrayOf<HBObject>(found);
}

// Properties

bool VORSceneSource::canExportToColladaWithNoDataLoss()
{
    HBRef<ZDRLibrary> library = loadedLibrary();
    // When nothing could be loaded there is nothing to lose, and the answer is true.
    return !library || ZDRIO_COLLADA_CanWriteSceneLossLess(library);
}

HBRef<HBObject> VORSceneSource::propertyForKey(const HBRef<HBString>& key)
{
    // Loads for any key, also for those answered from the properties below, as
    // copyPropertiesAtIndex() does not load by itself.
    HBRef<ZDRLibrary> library = loadedLibrary();
    auto memoryOf = [&](uint32_t type) -> HBRef<HBObject> {
        return library ? HBNumberCreate(ZDRLibraryGetMemoryUsageForKind(library, type)) : nullptr;
    };
    if (HBEqual(key, VORSceneSourceGeometryMemoryUsageKey))
        return memoryOf(ZDRGeometryGetTypeID());
    if (HBEqual(key, VORSceneSourceTextureMemoryUsageKey))
        return memoryOf(ZDRImageGetTypeID());
    return copyPropertiesAtIndex(0)->get(key);
}

HBRef<HBDictionary> VORSceneSource::copyPropertiesAtIndex(
    int64_t index, const HBRef<HBDictionary>& options) const
{
    return ZDRSceneSourceCopyPropertiesAtIndex(
        state<VORSceneSourceReserved>().source, index, options);
}

HBRef<HBError> VORSceneSource::performConsistencyCheck() const
{
    HBRef<HBError> last;
    // Needs the data, so it waits for a download. When several errors are reported, the last one
    // is returned.
    ZDRSceneSourcePerformConsistencyCheck(state<VORSceneSourceReserved>().whole(),
        [&](float, ZDRSceneSourceStatus, HBError* error, bool*) {
            if (error)
                last = error;
        });
    return last;
}

HBRef<HBURL> VORSceneSource::url() const
{
    return state<VORSceneSourceReserved>().source->url;
}

HBRef<HBData> VORSceneSource::data() const
{
    return state<VORSceneSourceReserved>().whole()->data;
}

HBRef<ZDRSceneSource> VORSceneSource::sceneSourceRef() const
{
    return state<VORSceneSourceReserved>().source;
}

HBRef<HBObject> VORSceneSource::coreObject() const
{
    return sceneSourceRef();
}

HBRef<ZDRLibrary> VORSceneSource::library() const
{
    // Unlike loadedLibrary(), this never starts a load.
    return state<VORSceneSourceReserved>().source->library;
}

int32_t VORSceneSource::sourceStatus() const
{
    return ZDRSceneSourceGetStatus(state<VORSceneSourceReserved>().source);
}

HBArrayOf<HBString> VORSceneSource::sceneTypes()
{
    return {kHBFileTypeCOLLADA};
}

HBArrayOf<HBString> VORSceneSource::sceneFileTypes()
{
    return {VORSceneSourceFormatCOLLADA};
}

HBRef<HBString> VORSceneSource::description() const
{
    // Uses the URL alone, so printing a source doesn't wait for its download.
    if (auto location = url())
        return HBStringCreateWithFormat(
            "<%s: %p | URL='%@'>", publicClass().name, this, location->text());
    return HBStringCreateWithFormat("<%s: %p>", publicClass().name, this);
}
