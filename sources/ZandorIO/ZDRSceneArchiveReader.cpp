/*
 * Loads a scene from the framework's own format. The envelope is parsed, its version checked and
 * its body unzipped if necessary; then the library and the scene are made from their lists, their
 * references are resolved, and properties and animations are taken over. A context dictionary
 * carries the options, the version number and the library to the objects being made. Between the
 * stages the status block is told the progress and may stop the load. The library must be read
 * before the scene but finalized after it, as the scene still needs the remapping of entry IDs.
 */
#include "Host/Base/HBArray.h"
#include "Host/Base/HBDate.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBPropertyList.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/ZDRIOHKZipFileArchive.h"
#include "ZandorIO/ZDRLibraryInternal.h"
#include "ZandorIO/ZDRSceneArchive.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRUtils.h"

HBString* const kZDRIOSerializationFormatVersion = "0.12"_hb;
HBString* const kZDRIOSerializationFormatReaderMinRequiredVersion = "0.11"_hb;
HBString* const kZDRIOSerializationFormatMinSupportedVersion = "0.10"_hb;

namespace {

class Reader {
public:
    Reader(ZDRSceneSource* source, ZDRLibrary* library, HBMutableDictionary* context,
        const ZDRSceneSourceStatusBlock& block)
        : source(source)
        , library(library)
        , context(context)
        , block(block)
    {
    }

    HBRef<ZDRScene> read(HBData* data);

private:
    HBRef<HBDictionary> readBody(HBData* data);
    HBRef<HBDictionary> unzip(const HBDictionary* envelope);
    bool checkVersion(const HBDictionary* envelope);
    void readLibrary(HBObject* list);
    HBRef<ZDRScene> readScene(HBObject* list);
    bool finalize(ZDRScene* scene, const HBDictionary* body);
    void readProperties(ZDRScene* scene, const HBDictionary* body);
    void addAnimations(ZDRScene* scene);

    // False when the block wants the load to stop; read() then returns null without reporting an
    // error.
    bool goOn(float progress, ZDRSceneSourceStatus status = ZDRSceneSourceStatusProcessing)
    {
        return ZDRSceneSourceReport(block, progress, status);
    }
    // Reports a malformed document. The return type std::nullptr_t converts to a reference of any
    // type, so functions with different results can return refuse() directly.
    std::nullptr_t refuse()
    {
        ZDRSceneSourceReportError(
            block, 0, ZDRSceneSourceCreateMalformedDocumentError(false).get());
        return nullptr;
    }

    ZDRSceneSource* source;
    ZDRLibrary* library;
    HBMutableDictionary* context;
    // Only a reference, so a Reader must not outlive the call that the block was passed to.
    const ZDRSceneSourceStatusBlock& block;
};

} // namespace

// Two limits apply: the file must not be older than the oldest supported version, and the reader
// it asks for must not be newer than this one. A file of version "0.13" that asks for "0.11" is
// therefore accepted, while one that asks for "0.13" is refused.
bool Reader::checkVersion(const HBDictionary* envelope)
{
    auto required = envelope->get<HBString>("readerMinimumRequiredVersion"_hb);
    double version = ZDRParseVersionNumber(envelope->get<HBString>("version"_hb));
    // A file that names no required reader is treated as asking for the current version, which
    // passes the check.
    double needed = ZDRParseVersionNumber(required ? required : kZDRIOSerializationFormatVersion);
    // Stored before the checks and ahead of the library and the scene, whose objects get this
    // context.
    context->set("versionNumber"_hb, HBNumberCreate(version));
    if (version < ZDRParseVersionNumber(kZDRIOSerializationFormatMinSupportedVersion))
        ZDRLogErr("This file cannot be opened (version is too old)");
    else if (needed > ZDRParseVersionNumber(kZDRIOSerializationFormatVersion))
        ZDRLogErr(
            "This file cannot be opened (version of this zdr is too recent for this version of "
            "the framework)");
    else
        return true;
    ZDRSceneSourceReportError(block, 0,
        HBErrorCreate(kZDRVorlaneErrorDomain, kZDRErrorUnsupportedVersion, nullptr).get());
    return false;
}

// Failures are just logged here; readBody turns the null into the error that the block gets.
HBRef<HBDictionary> Reader::unzip(const HBDictionary* envelope)
{
    auto zipped = envelope->get<HBData>("zippedData"_hb);
    if (!zipped) {
        ZDRLogErr("Could not find the zipped data");
        return nullptr;
    }
    auto data = ZDRIOCreateUnzippedData(zipped);
    if (!data) {
        ZDRLogErr("Could not unzip the zipped data");
        return nullptr;
    }
    HBRef<HBError> error;
    auto body = HBCast<HBDictionary>(HBPropertyListCreateWithData(data, &error));
    if (!body)
        ZDRLogErr("Error loading the unzipped data: %@", error);
    return body;
}

HBRef<HBDictionary> Reader::readBody(HBData* data)
{
    auto envelope = HBCast<HBDictionary>(HBPropertyListCreateWithData(data));
    if (!envelope)
        return refuse();
    // No refuse() here, since checkVersion has already reported a more precise error.
    if (!checkVersion(envelope))
        return nullptr;
    // Without zipping, the envelope is itself the body and holds the library and the scene
    // directly.
    if (!HBIsTrue(envelope->get("zipped"_hb)))
        return envelope;
    auto body = unzip(envelope);
    return body ? body : refuse();
}

// A failure is reported but doesn't end the load: read() goes on with the entries that could be
// made.
void Reader::readLibrary(HBObject* list)
{
    HBRef<HBError> error;
    if (ZDRInitWithPropertyList(library, list, context, &error))
        return;
    ZDRLogErr("cannot initialize library");
    ZDRSceneSourceReportError(block, 1, error);
}

// Never null: a scene that couldn't be initialized completely is reported and still handed on to
// finalize().
HBRef<ZDRScene> Reader::readScene(HBObject* list)
{
    auto scene = ZDRSceneCreate();
    HBRef<HBError> error;
    if (!ZDRInitWithPropertyList(scene, list, context, &error)) {
        ZDRLogErr("cannot initialize scene");
        ZDRSceneSourceReportError(block, 1, error);
    }
    return scene;
}

// The scene comes first: its nodes are bound to their children while the library still knows which
// entry was which.
bool Reader::finalize(ZDRScene* scene, const HBDictionary* body)
{
    HBObject* archivedLibrary = body->get("library"_hb);
    HBRef<HBError> error;
    bool isWhole = ZDRFinalizeDeserialization(scene, library, body->get("scene"_hb), &error);
    if (!isWhole) {
        ZDRLogErr("cannot finalize scene deserialization");
        ZDRSceneSourceReportError(block, 1, error);
    }
    // The wish to stop is only remembered, as the library has to be finalized in any case. When
    // the scene has failed, the block isn't asked.
    bool goesOn = isWhole && goOn(0.6f);
    HBRef<HBError> libraryError;
    // Entries that can't be finalized cost a warning and not the scene.
    if (!ZDRFinalizeDeserialization(library, library, archivedLibrary, &libraryError))
        ZDRIOLogWarn("cannot finalize library deserialization");
    return goesOn;
}

void Reader::readProperties(ZDRScene* scene, const HBDictionary* body)
{
    HBObject* created = body->get<HBDate>("created"_hb);
    ZDRSceneSourceSetProperty(source, kZDRIOSceneSourceAssetCreated, created);
    // The archive holds a single date, so it serves as the modification date, too.
    ZDRSceneSourceSetProperty(source, kZDRIOSceneSourceAssetModified, created);
    ZDRVector3 up;
    ZDRSceneGetUpAxis(scene, &up);
    // An upward y axis gives "0.0 1.0 0.0". The text is cut after 15 characters, which is enough
    // for components from -1 to 1: the longest, "-1.0 -1.0 -1.0", has 14.
    auto axis = HBFormat("%.1f %.1f %.1f", up.x, up.y, up.z).substr(0, 15);
    ZDRSceneSourceSetProperty(source, kZDRIOSceneSourceAssetUpAxis, HBStringCreate(axis).get());
    // The name is fixed; the scale of the scene lies in the number beside it.
    auto unit = HBDictionaryCreate({{kZDRIOSceneSourceAssetUnitName, "meter"_hb},
        {kZDRIOSceneSourceAssetUnitMeter, HBNumberCreate(ZDRSceneGetUnit(scene)).get()}});
    ZDRSceneSourceSetProperty(source, kZDRIOSceneSourceAssetUnit, unit);
    ZDRSceneSourceSetProperty(
        source, kZDRIOSceneSourceAssetContributors, body->get<HBArray>("contributors"_hb));
}

// Those that play as a part of another group. The library has them as entries of their own, too.
static HBTable<const HBObject*> findInnerGroups(const HBArray* groups)
{
    HBTable<const HBObject*> innerGroups;
    for (ZDRAnimationGroup* entry : HBEach<ZDRAnimationGroup>(groups)) {
        // Looks one level down from each group. Deeper levels are covered because nested groups
        // are in the list themselves.
        for (HBObject* subGroup : *entry->subGroups)
            innerGroups.set(subGroup);
    }
    return innerGroups;
}

// The names are also the keys under which groups play: one that is made up must not be that of
// another group, which would stop.
static void nameNamelessGroup(ZDRAnimationGroup* group, int64_t number,
    HBTable<HBRef<HBString>, HBNothing, HBObjectsByValue>& names)
{
    HBRef<HBString> name;
    // set() is false for a name that is already there. If "unnamed animation #2" is taken, #3 is
    // tried next, and the name found is reserved for the groups that follow.
    do {
        name = HBStringCreateWithFormat("unnamed animation #%d", number++);
    } while (!names.set(name));
    ZDRAnimationSetName(group, name);
}

void Reader::addAnimations(ZDRScene* scene)
{
    auto groups = ZDRLibraryCopyEntriesWithKind(library, ZDRAnimationGroupGetTypeID());
    auto innerGroups = findInnerGroups(groups);
    HBTable<HBRef<HBString>, HBNothing, HBObjectsByValue> names;
    // The names of all groups are gathered before the first one is made up, including those of
    // clips and inner groups that aren't added to the scene.
    for (ZDRAnimationGroup* group : HBEach<ZDRAnimationGroup>(groups)) {
        if (HBString* name = ZDRAnimationGetName(group))
            names.set(name);
    }
    for (int64_t i = 0; i < groups->count(); i++) {
        auto group = static_cast<ZDRAnimationGroup*>(groups->at(i));
        if (ZDRAnimationGroupIsAnimationClip(group) || innerGroups.contains(group))
            continue;
        // The name goes to the library's own group before it is copied, as the key below is read
        // from that group. The number is the index in the whole list, so skipped groups leave
        // gaps.
        if (!ZDRAnimationGetName(group))
            nameNamelessGroup(group, i, names);
        // The scene plays a copy, so the settings for scene time and completion don't change the
        // group in the library.
        auto copy = HBCast<ZDRAnimationGroup>(ZDRAnimationCreateCopy(group));
        ZDRAnimationSetIsSceneTimeBased(copy, true);
        ZDRAnimationSetRemoveOnCompletion(copy, false);
        ZDRAnimationManagerAddAnimationGroupToSceneForKey(
            ZDRSceneGetAnimationManager(scene), copy, scene, library, ZDRAnimationGetName(group));
    }
}

HBRef<ZDRScene> Reader::read(HBData* data)
{
    if (!goOn(0, ZDRSceneSourceStatusParsing))
        return nullptr;
    auto body = readBody(data);
    if (!body || !goOn(0.2f))
        return nullptr;
    HBObject* archivedLibrary = body->get("library"_hb);
    if (!archivedLibrary) {
        ZDRLogErr("Cannot get the library in the serialized data");
        return refuse();
    }
    readLibrary(archivedLibrary);
    if (!goOn(0.4f))
        return nullptr;
    HBObject* archivedScene = body->get("scene"_hb);
    if (!archivedScene)
        return refuse();
    auto scene = readScene(archivedScene);
    // The order counts: each step runs only if the one before has succeeded and the block hasn't
    // stopped the load.
    if (!goOn(0.5f) || !finalize(scene, body) || !goOn(0.9f))
        return nullptr;
    readProperties(scene, body);
    addAnimations(scene);
    return goOn(1, ZDRSceneSourceStatusComplete) ? scene : nullptr;
}

// Shared by both entry points. The library is in the context just for the duration of the reading.
static HBRef<ZDRScene> readArchive(HBData* data, ZDRSceneSource* source, ZDRLibrary* library,
    HBMutableDictionary* context, const ZDRSceneSourceStatusBlock& block)
{
    context->set("__library__"_hb, library); // materials find their effects through it
    auto scene = Reader(source, library, context, block).read(data);
    context->remove("__library__"_hb);
    ZDRLibraryForgetArchive(library); // also after a load that was stopped
    return scene;
}

HBRef<ZDRScene> ZDRIOCreateSceneWithData(HBData* data, ZDRSceneSource* source, ZDRLibrary* library,
    HBDictionary* options, const ZDRSceneSourceStatusBlock& block)
{
    // Without a URL no enclosing folder is set here, so relative image paths can be resolved only
    // if the options bring a folder along.
    auto context = ZDRIOCreateImportContextFromOptions(options, nullptr);
    return readArchive(data, source, library, context, block);
}

HBRef<ZDRScene> ZDRIOCreateSceneAtURL(HBURL* url, ZDRSceneSource* source, ZDRLibrary* library,
    HBDictionary* options, const ZDRSceneSourceStatusBlock& block)
{
    auto context = ZDRIOCreateImportContextFromOptions(options, url);
    auto folder = HBURLCreateByDeletingLastComponent(url);
    if (folder && folder->isFileURL())
        folder = ZDRCopyResolvedURLFromFileURL(folder);
    // A folder that the caller has given in the options takes precedence over that of the file.
    if (folder)
        context->setIfAbsent(kZDRIOSerializationEnclosingFolderURLKey, folder);

    HBRef<HBError> error;
    HBRef<HBData> data = ZDRSceneSourceGetData(source);
    if (!data)
        data = ZDRCreateDataWithContentOfURL(url, &error);
    if (!data) {
        // The block needs an error even if reading the file gave none, so a missing file is
        // assumed.
        if (!error)
            error = HBErrorCreatePOSIX(ENOENT);
        ZDRSceneSourceReportError(block, 0, error);
        return nullptr;
    }
    return readArchive(data, source, library, context, block);
}
