/*
 * Keeps what a scene is to be loaded from, works out its format and passes it to the reader for
 * COLLADA, archives or OBJ. Data, if present, decides the format, with the URL's extension as a
 * hint; otherwise the file behind the URL is examined. A load makes a new library, lets the reader
 * fill it together with the source's properties, and finalizes the scene if there is one. Loads
 * and consistency checks hold one mutex for the process, which a handler also takes at exit.
 */
#include "ZandorIO/ZDRSceneSource.h"

#include "Host/Base/HBClock.h"
#include "Host/Base/HBFile.h"
#include "Host/Base/HBLock.h"
#include "Host/Base/HBSet.h"
#include "ZandorIO/Core/ZDRIOImport.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/ZDRSceneArchive.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <thread>

// constinit demands constant initialization, so the class is ready before any dynamic initializer
// could ask for it.
constinit HBClass kZDRSceneSourceContextClass{
    .name = "ZDRSceneSource",
    .create = HBCreateInstance<ZDRSceneSource>,
    .copyDescription = [](const HBObject*) { return HBRef<HBString>("<ZDRSceneSource >"_hb); },
};

uint32_t ZDRSceneSourceGetTypeID()
{
    return ZDRTypeRegister(kZDRSceneSourceContextClass);
}

HBRef<ZDRSceneSource> ZDRSceneSourceCreate()
{
    return HBCreate<ZDRSceneSource>();
}

HBRef<ZDRSceneSource> ZDRSceneSourceCreateWithURL(HBURL* url, HBDictionary*)
{
    auto source = ZDRSceneSourceCreate();
    source->url = url;
    return source;
}

HBRef<ZDRSceneSource> ZDRSceneSourceCreateWithData(HBData* data, HBDictionary*)
{
    auto source = ZDRSceneSourceCreate();
    source->data = data;
    return source;
}

HBURL* ZDRSceneSourceGetURL(const ZDRSceneSource* source)
{
    return source->url;
}

HBData* ZDRSceneSourceGetData(const ZDRSceneSource* source)
{
    return source->data;
}

void ZDRSceneSourceSetData(ZDRSceneSource* source, HBData* data)
{
    // Data decides the format from now on, even if there is a URL. Null makes the source go by its
    // URL again.
    source->data = data;
}

ZDRLibrary* ZDRSceneSourceGetLibrary(const ZDRSceneSource* source)
{
    return source->library;
}

void ZDRSceneSourceSetLibrary(ZDRSceneSource* source, ZDRLibrary* library)
{
    // Lasts until the next load, which puts a new library in its place.
    source->library = library;
}

int64_t ZDRSceneSourceGetSceneCount(const ZDRSceneSource*)
{
    return 1;
}

int32_t ZDRSceneSourceGetStatus(const ZDRSceneSource* source)
{
    return source->status;
}

int32_t ZDRSceneSourceGetStatusAtIndex(const ZDRSceneSource* source, int64_t)
{
    // The index is not looked at; the status belongs to the source as a whole.
    return source->status;
}

HBRef<HBDictionary> ZDRSceneSourceCopyProperties(const ZDRSceneSource* source)
{
    // A copy, because readers are handed the source's own dictionary and may fill it during later
    // loads.
    return HBDictionaryCreateCopy(source->properties);
}

HBRef<HBDictionary> ZDRSceneSourceCopyPropertiesAtIndex(
    const ZDRSceneSource* source, int64_t index, HBDictionary*)
{
    return index ? nullptr : ZDRSceneSourceCopyProperties(source);
}

void ZDRSceneSourceSetProperty(ZDRSceneSource* source, HBString* key, HBObject* value)
{
    source->properties->set(key, value);
}

// Formats

static constexpr std::string_view kArchiveStart = "bplist";

static bool beginsLikeAnArchive(const HBString* path)
{
    // Must be as long as kArchiveStart, or the comparison below could never succeed.
    char start[6];
    std::FILE* file = path ? std::fopen(path->utf8(), "rb") : nullptr;
    if (!file)
        return false;
    size_t length = std::fread(start, 1, sizeof start, file);
    std::fclose(file);
    // Compares only the bytes that were read, so a file of three bytes is unequal rather than
    // compared with uninitialized ones.
    return std::string_view(start, length) == kArchiveStart;
}

// Goes from the strongest evidence to the weakest: first bytes or archive extension, stored type,
// type derived from the extension, and the plain "obj" extension last. Ends in Unknown with an
// error if none fits.
static ZDRSceneSourceFileFormat formatOfURL(const HBURL* url, HBRef<HBError>* error)
{
    auto absolute = url->copyAbsoluteURL();
    auto path = absolute->isFileURL() ? absolute->copyFileSystemPath() : nullptr;
    auto extension = absolute->copyPathExtension();
    auto hasExtension = [&](HBString* name) {
        return extension && extension->equalsIgnoringCase(name->text());
    };
    // The contents count even under another extension: a file named model.dae that begins with
    // "bplist" is an archive. The extension alone is enough too, which lets URLs without a file
    // path through.
    if (beginsLikeAnArchive(path) || hasExtension(kZDRIOSceneSourceZDRFormat))
        return ZDRSceneSourceFileFormatArchive;

    HBRef<HBError> problem;
    auto type = path ? HBFileCopyStoredType(path->text(), &problem) : nullptr;
    // From here on a file path is needed. A problem with reading the type is handed on as it is,
    // while a missing path gets an error of its own.
    if (!path || problem) {
        HBSetError(error, [&] {
            return problem ? problem
                           : ZDRSceneSourceCreateError(kZDRErrorUnknownFormat,
                               HBLocalizedString("Unable to determine the type of the file you "
                                                 "are trying to load"_hb)
                                   .get());
        });
        return ZDRSceneSourceFileFormatUnknown;
    }
    // The extension is consulted only if the file has no stored type. So a file with a stored
    // COLLADA type is taken as COLLADA even if it is called x.obj.
    if (!type && extension)
        type = HBFileTypeCreateWithExtension(extension->text());
    if (type && HBFileTypeConformsTo(type, kHBFileTypeCOLLADA))
        return ZDRSceneSourceFileFormatCOLLADA;
    if (hasExtension("obj"_hb))
        return ZDRSceneSourceFileFormatOBJ;
    HBSetError(error, [] {
        return ZDRSceneSourceCreateError(kZDRErrorUnknownFormat,
            HBLocalizedString(
                "Please make sure the file you are trying to load is a COLLADA file"_hb)
                .get());
    });
    return ZDRSceneSourceFileFormatUnknown;
}

// A comment, or one of the words that begin a statement there.
static bool beginsLikeAWavefrontFile(std::string_view text)
{
    // Compares the whole first word after a byte order mark and blanks. "\n v 1 0 0" gives "v" and
    // matches, "vertex" does not, and "#made" matches by its first character.
    static constexpr std::string_view kBlanks = " \t\r\n", kByteOrderMark = "\xEF\xBB\xBF";
    static constexpr std::string_view kWords[] = {
        "v", "vt", "vn", "f", "g", "o", "s", "mtllib", "usemtl"};
    if (text.starts_with(kByteOrderMark))
        text.remove_prefix(kByteOrderMark.size());
    // Text made of blanks alone gives npos, and removing more than the size is undefined, hence
    // the min. The word is then empty and matches nothing.
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    auto word = text.substr(0, text.find_first_of(kBlanks));
    return word.starts_with('#') || std::ranges::find(kWords, word) != std::end(kWords);
}

// Documents from the web have the extension of their URL, others only what they begin with.
static ZDRSceneSourceFileFormat formatOfData(const HBData* data, const HBURL* url)
{
    // A view into the data without a copy; it is not null-terminated and is valid only as long as
    // the data.
    std::string_view text(reinterpret_cast<const char*>(data->bytes()), size_t(data->length()));
    auto extension = url ? url->copyPathExtension() : nullptr;
    auto hasExtension = [&](HBString* name) {
        return extension && extension->equalsIgnoringCase(name->text());
    };
    if (text.starts_with(kArchiveStart) || hasExtension(kZDRIOSceneSourceZDRFormat))
        return ZDRSceneSourceFileFormatArchive;
    // Never Unknown: whatever is not recognized, such as text beginning with "<?xml" or empty
    // data, goes to the COLLADA reader, so no error arises from choosing the format of data.
    return hasExtension("obj"_hb) || beginsLikeAWavefrontFile(text)
        ? ZDRSceneSourceFileFormatOBJ
        : ZDRSceneSourceFileFormatCOLLADA;
}

ZDRSceneSourceFileFormat ZDRSceneSourceGetFileFormat(
    const ZDRSceneSource* source, HBRef<HBError>* error)
{
    // Cleared first, so callers can test the error alone. A source with neither data nor URL gives
    // Unknown without an error.
    if (error)
        *error = nullptr;
    if (const HBData* data = source->data)
        return formatOfData(data, source->url);
    return source->url ? formatOfURL(source->url, error) : ZDRSceneSourceFileFormatUnknown;
}

// Options

static HBRef<HBMutableDictionary> createAdjustedOptions(const HBDictionary* options)
{
    auto adjusted = options ? HBDictionaryCreateMutableCopy(options) : HBMutableDictionaryCreate();
    // Only absent keys are set, so a caller's explicit false survives. The trigger key is among
    // them, and adjusting options a second time changes nothing.
    for (HBString* key :
        {kZDRIOSceneSourceCreateCameraIfAbsent, kZDRIOSceneSourceCreateNormalsIfAbsent,
            kZDRIOSceneSourceCreateLightIfAbsent, kZDRIOSceneSourceAutoAdjustInvalidZRange,
            kZDRIOSceneSourceFlattenScene, kZDRIOSceneSourceAutoLimitMemoryForImages,
            kZDRIOSceneSourceTriggerOptionsForRealtimeViewer})
        adjusted->setIfAbsent(key, kHBTrue);
    return adjusted;
}

HBRef<HBMutableDictionary> ZDRIOCreateOptionsForRealtimeViewer()
{
    return createAdjustedOptions(nullptr);
}

static HBRef<HBURL> copyFolder(const HBURL* url)
{
    if (!url)
        return nullptr;
    // A remote URL just loses its last component. A file URL goes through its file system path,
    // and gives null if there is no path or no parent folder.
    if (!url->isFileURL())
        return HBURLCreateByDeletingLastComponent(url);
    auto path = url->copyFileSystemPath();
    auto folder = path ? HBFileGetParentFolder(path->text()) : std::nullopt;
    return folder ? HBURLCreateWithFileSystemPath(*folder, true) : nullptr;
}

HBRef<HBMutableDictionary> ZDRIOCreateImportContextFromOptions(
    const HBDictionary* options, const HBURL* url)
{
    auto context = options ? HBDictionaryCreateMutableCopy(options) : HBMutableDictionaryCreate();
    auto given = context->get<HBArray>(kZDRIOSceneSourceAssetDirectoryURLs);
    // The array is copied as well as the dictionary, otherwise the folder appended below would end
    // up in the caller's array.
    auto folders = given ? HBArrayCreateMutableCopy(given) : HBMutableArrayCreate();
    context->set(kZDRIOSceneSourceAssetDirectoryURLs, folders);
    // A new set for each context, so hosts remembered in one load do not affect the next.
    context->set(kZDRIOSilentHosts, HBMutableSetCreate());
    if (auto folder = copyFolder(url)) {
        context->set(kZDRIOEnclosingDirectoryURL, folder);
        // Folders given by the caller keep their places in front: [A] with a document in B becomes
        // [A, B], while [B] stays as it is.
        if (!folders->contains(folder))
            folders->append(folder);
    }
    return context;
}

// Loading

static constinit HBMutex loadingMutex{"loading", HBLockPlace::Loading};

// exit() destroys what the library for documents goes on using in other threads. So this keeps them
// from loading. It waits no longer than a second: a load may wait for the web, or have called
// exit() itself.
static void keepFromLoading()
{
    double latest = HBClockNow() + 1;
    // Tries about once a millisecond instead of blocking. Once gained, the mutex is deliberately
    // not released, so later loads wait at their lock until the process ends. After the deadline,
    // exit goes on without it.
    while (!loadingMutex.try_lock() && HBClockNow() < latest)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// After the first document: what the library has made for it is destroyed later then.
static void prepareForExit()
{
    // A local static is initialized once, even with several threads, so the handler is registered
    // once however many documents are loaded. Exit handlers run in reverse order of registration,
    // which is why this must come after the library's first use.
    [[maybe_unused]] static const int result = std::atexit(keepFromLoading);
}

static HBRef<ZDRScene> loadDocument(ZDRSceneSource* source, HBURL* url, HBData* data,
    HBDictionary* options, const ZDRSceneSourceStatusBlock& block)
{
    auto scene =
        ZDRIO_COLLADA_LoadScene(url, data, source->library, options, block, source->properties);
    // Also reached when no scene came back, since a failed load has used the library too.
    prepareForExit();
    return scene;
}

static HBRef<ZDRScene> loadWavefrontFile(
    ZDRSceneSource* source, HBDictionary* options, const ZDRSceneSourceStatusBlock& block)
{
    // The OBJ reader is not run when a consistency check is asked for; the caller gets an error
    // through the block and a null scene.
    if (options && HBIsTrue(options->get(kZDRIOSceneSourceCheckConsistency))) {
        auto reason = HBLocalizedString("OBJ are ignored if check-consistency is turned on"_hb);
        ZDRSceneSourceReportError(
            block, 1, ZDRSceneSourceCreateError(kZDRErrorUnknownFormat, reason).get());
        return nullptr;
    }
    return ZDRIO_OBJ_LoadScene(
        source->url, source->data, source->library, options, block, source->properties);
}

static HBRef<ZDRScene> loadFromURL(ZDRSceneSource* source, ZDRSceneSourceFileFormat format,
    HBDictionary* options, const ZDRSceneSourceStatusBlock& block)
{
    // Called only for sources without data, and the caller has made sure that one of the two
    // exists, so the URL is not null here.
    auto url = source->url->copyAbsoluteURL();
    switch (format) {
    case ZDRSceneSourceFileFormatCOLLADA:
        return loadDocument(source, url, nullptr, options, block);
    case ZDRSceneSourceFileFormatArchive:
        return ZDRIOCreateSceneAtURL(url, source, source->library, options, block);
    case ZDRSceneSourceFileFormatOBJ:
        return loadWavefrontFile(source, options, block);
    case ZDRSceneSourceFileFormatUnknown:
        // Any error has been reported before the format got here, so null is enough.
        break;
    }
    return nullptr;
}

static HBRef<ZDRScene> loadFromData(ZDRSceneSource* source, ZDRSceneSourceFileFormat format,
    HBDictionary* options, const ZDRSceneSourceStatusBlock& block)
{
    // Here the URL may be null. Everything but OBJ and archives goes to the document reader,
    // together with the data.
    if (format == ZDRSceneSourceFileFormatOBJ)
        return loadWavefrontFile(source, options, block);
    if (format != ZDRSceneSourceFileFormatArchive)
        return loadDocument(source, source->url, source->data, options, block);
    // With a URL, the archive reader gets that in place of the data, and can reach the data
    // through the source, which is passed along.
    return source->url
        ? ZDRIOCreateSceneAtURL(source->url, source, source->library, options, block)
        : ZDRIOCreateSceneWithData(source->data, source, source->library, options, block);
}

HBRef<ZDRScene> ZDRSceneSourceCreateSceneAtIndex(ZDRSceneSource* source, int64_t,
    HBDictionary* givenOptions, const ZDRSceneSourceStatusBlock& block)
{
    // Held until the scene is finalized, also while the block is told of errors. A block that
    // waits for a load in another thread would therefore wait forever.
    std::lock_guard lock(loadingMutex);
    if (!source->url && !source->data)
        return nullptr;
    HBRef<HBDictionary> options = givenOptions;
    if (options && HBIsTrue(options->get(kZDRIOSceneSourceTriggerOptionsForRealtimeViewer)))
        options = createAdjustedOptions(options);
    // Made anew before the reader runs, so entries of an earlier load do not mix with this one. If
    // the load fails, the source keeps this library and not the former one.
    source->library = ZDRLibraryCreate();

    HBRef<HBError> error;
    auto format = ZDRSceneSourceGetFileFormat(source, &error);
    // Not a return: an error comes with the format Unknown, for which loadFromURL gives null.
    if (error)
        ZDRSceneSourceReportError(block, 1, error);
    auto scene = source->data ? loadFromData(source, format, options, block)
                              : loadFromURL(source, format, options, block);
    if (scene)
        ZDRIOFinalizeLoadScene(scene, source->library, options, source->properties);
    return scene;
}

void ZDRSceneSourcePerformConsistencyCheck(
    ZDRSceneSource* source, const ZDRSceneSourceStatusBlock& block)
{
    std::lock_guard lock(loadingMutex);
    // Data alone is not enough for a check; without a URL nothing happens and the block is not
    // called.
    if (!source->url)
        return;
    HBRef<HBError> error;
    auto format = ZDRSceneSourceGetFileFormat(source, &error);
    if (error) {
        ZDRSceneSourceReportError(block, 1, error);
    } else if (format == ZDRSceneSourceFileFormatCOLLADA) {
        ZDRIO_COLLADA_PerformConsistencyCheck(
            source->url->copyAbsoluteURL().get(), source->data, block);
        // The check uses the document library as a load does, so it has to arrange for the exit as
        // well.
        prepareForExit();
    }
}
