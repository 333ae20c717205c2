/*
 * Reads data, strings and images from URLs, and finds where a file that a document refers to
 * really is. An application's callbacks, held in statics that the whole process shares, go before
 * the file system and the network when data or an image source is made from a URL. The search
 * builds candidate places, tries the preferred extensions at each, and takes the first that is
 * available and permitted. For an image, the options are turned into such a search, and the place
 * it finds is the key under which the image is cached.
 */
#include "ZandorIO/Core/ZDRIOURLLoading.h"

#include "Host/Base/HBFile.h"
#include "Host/Base/HBHTTP.h"
#include "Host/Graphics/HGImageSource.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/Core/ZDRIOUtils.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <filesystem>

// Reading

static constinit ZDRFileDecryptionCallbacks clientCallbacks;
static constinit void* clientInfo = nullptr;

// Null callbacks clear only `shouldHandle`, which is enough, since clientHandles tests it before
// anything else. The struct is copied, but `userInfo` is kept as a bare pointer and must stay
// valid while the callbacks are set.
void ZDRSetFileDecryptionCallbacks(const ZDRFileDecryptionCallbacks* callbacks, void* userInfo)
{
    clientInfo = userInfo;
    if (callbacks)
        clientCallbacks = *callbacks;
    else
        clientCallbacks.shouldHandle = nullptr;
}

// The pointer leads to the live struct, so a change made through it counts from the next read on.
ZDRFileDecryptionCallbacks* ZDRGetFileDecryptionCallbacks()
{
    return &clientCallbacks;
}

// Both callbacks must be set: with one missing, the URL is read in the usual way.
static bool clientHandles(HBURL* url)
{
    return clientCallbacks.shouldHandle && clientCallbacks.createData
        && clientCallbacks.shouldHandle(url, clientInfo);
}

// An empty file counts as a failure, with a warning and null. What the application supplies is
// returned as it is, and `error` is left untouched then.
HBRef<HBData> ZDRCreateDataWithContentOfURL(HBURL* url, HBRef<HBError>* error)
{
    if (clientHandles(url))
        return clientCallbacks.createData(url, clientInfo);
    HBRef<HBError> problem;
    auto data = HBFileReadURL(url, &problem);
    if (data && data->length())
        return data;
    ZDRLogWarn("_ZDRCreateDataWithContentsOfURL: fail to read data at %@", url);
    HBSetError(error, [&] { return problem; });
    return nullptr;
}

HBRef<HGImageSource> ZDRCreateImageSourceWithURL(HBURL* url)
{
    bool isHandled = clientHandles(url);
    // Only a file that the application doesn't handle is opened straight from its URL; for the
    // rest the bytes are fetched first.
    if (!isHandled && url->isFileURL())
        return HGImageSourceCreateWithURL(url);
    auto data = isHandled ? clientCallbacks.createData(url, clientInfo) : HBHTTPGet(url);
    return data ? HGImageSourceCreateWithData(data) : nullptr;
}

HBRef<HBString> ZDRCreateStringWithContentOfURL(HBURL* url)
{
    auto data = ZDRCreateDataWithContentOfURL(url, nullptr);
    return data ? HBStringCreateWithBytes(data->bytes(), size_t(data->length()), HBEncoding::ASCII)
                : nullptr;
}

HBRef<HBString> ZDRCreateStringWithContentsOfFile(HBString* path, HBEncoding encoding)
{
    static constexpr std::string_view kMark = "\xEF\xBB\xBF";
    HBRef<HBString> string;
    if (auto data = HBFileRead(path->text())) {
        std::string_view bytes(
            reinterpret_cast<const char*>(data->bytes()), size_t(data->length()));
        // The mark is dropped for UTF-8 only. With another encoding these bytes go on to the
        // decoder.
        if (encoding == HBEncoding::UTF8 && bytes.starts_with(kMark))
            bytes.remove_prefix(kMark.size());
        string = HBStringCreateWithBytes(bytes.data(), bytes.size(), encoding);
    }
    // Reached both when the file can't be read and when no string can be made of its bytes.
    if (!string)
        ZDRLogErr("failed to read %@", path);
    return string;
}

bool ZDRWriteStringToFile(const HBString* string, HBString* path)
{
    // The units go out in the machine's own byte order, and the mark in front tells a reader which
    // one that is. "ab" makes three units, so six bytes.
    std::u16string units = u"\uFEFF" + string->utf16();
    auto data = HBDataCreate(units.data(), int64_t(units.size() * sizeof units[0]));
    return data && HBFileWrite(path->text(), data);
}

// Places

static std::string resolvedPath(const HBURL* url)
{
    // A path that can't be resolved becomes empty, and isReadableFile turns that down, as it names
    // no regular file.
    auto path = url->copyFileSystemPath();
    return path ? HBFileGetRealPath(path->text()).value_or("") : "";
}

// liesInOneOf compares text with resolved paths, so these folders are resolved in the same way.
// One that can't be resolved is left out.
ZDRIOFolders ZDRIOSetUpSafeModeLimitations()
{
    ZDRIOFolders folders;
    for (std::string_view folder : kHBSystemFolders) {
        if (auto path = HBFileGetRealPath(folder))
            folders.push_back(*path);
    }
    return folders;
}

static bool liesInOneOf(std::string_view path, const ZDRIOFolders& folders)
{
    // A match must end where a component ends: "/usr" holds "/usr" and "/usr/lib", but not
    // "/usrlocal". The sizes are compared first, which keeps the index after them inside the path.
    return std::ranges::any_of(folders, [path](std::string_view folder) {
        return path.starts_with(folder)
            && (path.size() == folder.size() || folder.ends_with('/')
                || path[folder.size()] == '/');
    });
}

// A denied folder wins over an allowed one that contains it.
static bool isPermitted(const HBURL* url, const ZDRIOSearch& search)
{
    std::string path = resolvedPath(url);
    return (search.allowed.empty() || liesInOneOf(path, search.allowed))
        && !liesInOneOf(path, search.denied);
}

// A pipe or a device would keep the reader waiting, or never end, and so would some files of the
// kernel. The path has no links.
static bool isReadableFile(const std::string& path)
{
    std::error_code error;
    return !path.starts_with("/proc/") && !path.starts_with("/sys/")
        && std::filesystem::is_regular_file(path, error) && HBFileIsReadable(path);
}

// Zero stands for no answer. Such a host is remembered, so that many images on it cost one wait; a
// host that answers 404 is still asked for the next file.
static int32_t askForStatus(const HBURL* url, HBMutableSet* silentHosts)
{
    auto host = url->copyAbsoluteURL()->copyNetLocation();
    if (silentHosts && silentHosts->contains(host))
        return 0;
    int32_t status = HBHTTPGetStatus(url);
    if (silentHosts && !status)
        silentHosts->add(host);
    return status;
}

// Only plain http is asked. For other schemes, https among them, the caller's `otherSchemesAre` is
// the answer.
static bool isAvailable(const HBURL* url, const ZDRIOSearch& search, bool otherSchemesAre)
{
    auto scheme = url->copyScheme();
    if (!scheme)
        return false;
    if (scheme->equals("file"))
        return isReadableFile(resolvedPath(url));
    return scheme->equals("http") ? askForStatus(url, search.silentHosts) == 200 : otherSchemesAre;
}

// For "a.tga" with "png" preferred, "a.png" is tried first. Such a guess must be shown to exist,
// so schemes that can't be asked count as unavailable for it, while the URL as given passes with
// them.
static HBRef<HBURL> copyAvailableForm(HBURL* url, const ZDRIOSearch& search)
{
    for (int64_t i = 0; search.preferredExtensions && i < search.preferredExtensions->count();
         i++) {
        auto extension = search.preferredExtensions->at<HBString>(i);
        auto bare = extension ? HBURLCreateByDeletingExtension(url) : nullptr;
        auto preferred = bare ? HBURLCreateByAppendingExtension(bare, extension->text()) : nullptr;
        if (preferred && isAvailable(preferred, search, false))
            return preferred;
    }
    return isAvailable(url, search, true) ? url : nullptr;
}

// "..%2Fa.png" is one component.
static bool leadsUp(std::string_view component)
{
    auto names = HBSplit(component, "/");
    return std::ranges::find(names, "..") != names.end();
}

// The components behind the last "." or "..": what a document keeps beside itself lies in the asset
// folder under the same names.
static HBRef<HBURL> appendReference(const HBURL* folder, const HBURL* reference)
{
    auto components = HBURLGetPathComponents(reference);
    auto dots = std::find_if(components.rbegin(), components.rend(),
        [](const std::string& component) { return component == "." || leadsUp(component); });
    HBRef<HBURL> url = const_cast<HBURL*>(folder);
    // `base()` of the reverse search is the place just behind the component found:
    // "../maps/./wood/a.png" leaves "wood" and "a.png". Without dots it is the beginning, and
    // every component is taken.
    for (auto at = dots.base(); url && at != components.end(); ++at) {
        bool isLast = at + 1 == components.end();
        url = HBURLCreateByAppendingComponent(url, *at, !isLast || reference->isFolder());
    }
    return url;
}

static HBRef<HBURL> appendName(const HBURL* folder, const HBURL* reference)
{
    auto name = reference->copyLastPathComponent();
    return name && !leadsUp(name->text())
        ? HBURLCreateByAppendingComponent(folder, name->text(), false)
        : nullptr;
}

static HBRef<HBArray> copyPlacesInFolders(const HBURL* reference, const ZDRIOSearch& search)
{
    auto places = HBMutableArrayCreate();
    auto addPlaces = [&](auto placeIn) {
        for (int64_t i = 0; search.folders && i < search.folders->count(); i++) {
            auto folder = search.folders->at<HBURL>(i);
            if (!folder || (search.isOffline && !folder->isFileURL()))
                continue;
            auto place = placeIn(folder, reference);
            if (place && !places->contains(place))
                places->append(place);
        }
    };
    // With folders F and G, "maps/a.png" gives F/maps/a.png, G/maps/a.png, F/a.png, G/a.png. A
    // path from the root is looked for by its name only.
    if (!reference->copyPath()->hasPrefix("/"))
        addPlaces(appendReference);
    addPlaces(appendName);
    return places;
}

HBRef<HBURL> ZDRIOCopyURLForInitialURL(HBURL* url, const ZDRIOSearch& search)
{
    auto findAt = [&](HBURL* place) -> HBRef<HBURL> {
        // Permission is checked on the form that was found, as another extension can be a link to
        // somewhere else. A form that is refused ends the search at this place.
        auto found = copyAvailableForm(place, search);
        return found && isPermitted(found, search) ? found->copyAbsoluteURL() : nullptr;
    };
    if (!search.skipsInitial) {
        if (auto found = findAt(url))
            return found;
    }
    auto places = copyPlacesInFolders(url, search);
    for (int64_t i = 0; i < places->count(); i++) {
        if (auto found = findAt(places->at<HBURL>(i)))
            return found;
    }
    return nullptr;
}

// Images

HBRef<HBURL> ZDRIOCopyResolvedImageURL(HBURL* url, const HBDictionary* options)
{
    ZDRIOSearch search;
    if (options) {
        search.folders = options->get<HBArray>(kZDRIOSceneSourceAssetDirectoryURLs);
        search.preferredExtensions = options->get<HBArray>(kZDRIOPreferredExtensions);
        search.skipsInitial = HBIsTrue(options->get(kZDRIOSceneSourceOverrideAssetURLs));
        search.isOffline = HBIsTrue(options->get(kZDRIOSceneSourceUseSafeMode));
        search.silentHosts = options->get<HBMutableSet>(kZDRIOSilentHosts);
    }
    if (search.isOffline) {
        // A reference without a scheme goes on, since it can still be found in one of the local
        // folders.
        auto scheme = url->copyScheme();
        if (scheme && !scheme->equals("file")) {
            ZDRIOLogWarn("Safe mode enabled, denying the download of a network URL %@", url);
            return nullptr;
        }
        search.denied = ZDRIOSetUpSafeModeLimitations();
    }
    return ZDRIOCopyURLForInitialURL(url, search);
}

HBRef<ZDRImage> ZDRIOCreateImageFromURLAndPreloadIfNeeded(HBURL* url, const HBDictionary* options)
{
    auto resolved = ZDRIOCopyResolvedImageURL(url, options);
    if (!resolved) {
        if (auto name = ZDRIOCopyLastPathComponent(url))
            ZDRIOLogWarn("Unable to find the image named %@ at the specified path (%@)", name, url);
        else
            ZDRIOLogWarn("Invalid URL %@", url);
        return nullptr;
    }
    // The key is the resolved place, so different references to one file share an image.
    if (auto known = ZDRImageGetCachedImageForSource(resolved))
        return known;
    auto image = ZDRImageCreateWithURL(resolved);
    if (options && HBIsTrue(options->get(kZDRIOSceneSourcePreloadImages)))
        ZDRImageCacheBitmap(image);
    ZDRImageCacheImageWithSource(image, resolved);
    return image;
}
