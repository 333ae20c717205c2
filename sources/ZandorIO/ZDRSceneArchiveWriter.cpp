/*
 * Turns a scene and its library into a property list and writes it to a file, or hands both to the
 * COLLADA writer if the options name that format. The writer first gathers the library from the
 * scene, then adds entries left over from the library the scene was loaded with. Library and scene
 * become parts of one envelope, which can carry them plain or as zipped data. Progress goes to a
 * block after each stage, and a stop from the block ends the save with a null envelope.
 */
#include "Host/Base/HBArray.h"
#include "Host/Base/HBDate.h"
#include "Host/Base/HBFile.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBPropertyList.h"
#include "ZandorIO/Core/ZDRIOImport.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/ZDRIOHKZipFileArchive.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/ZDRSceneArchive.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRMeshSource.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRUtils.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <list>

HBString* const kZDRIOCreatePropertyListShouldZip = "kCreatePropertyListShouldZipOption"_hb;
HBString* const kZDRIOSerializationLibrary = "kSceneSourceInputLibrary"_hb;
HBString* const kZDRIOSerializationFormat = "kSceneSourceFormat"_hb;
HBString* const VORSceneSourceFormat = "kSceneSourceFormat"_hb;

// False when the save is to be abandoned.
static bool report(const ZDRSceneExportProgressBlock& block, float progress, HBError* error)
{
    // Starts as false, so a block that leaves the flag alone lets the save go on, as does a
    // missing block.
    bool stop = false;
    if (block)
        block(progress, error, &stop);
    return !stop;
}

// Returns a null pointer so that callers with any reference type can write "return fail(...)". The
// block's wish to stop is ignored, since the save ends anyway.
static std::nullptr_t fail(const ZDRSceneExportProgressBlock& block, float progress, HBString* text)
{
    ZDRIOLogErr("%@", text);
    report(block, progress, ZDRErrorCreate(0, text, nullptr).get());
    return nullptr;
}

// A part of the envelope, without which there is nothing to read back.
static bool addPart(HBMutableDictionary* body, HBString* key, HBRef<HBObject> list, float progress,
    HBRef<HBError>& error, const ZDRSceneExportProgressBlock& block)
{
    // A null list means that serializing failed. The block gets an error even if the serializer
    // left none, and its answer does not matter because the result is false either way.
    if (!list) {
        if (!error)
            error = HBErrorCreate(kZDRVorlaneErrorDomain, 0, nullptr);
        report(block, progress, error);
        return false;
    }
    body->set(key, std::move(list));
    // An error may be set although the list exists. It is passed on, but only the block can make
    // it end the save.
    return report(block, progress, error);
}

static HBRef<HBArray> createContributors()
{
    auto application = HBApplicationCopyIdentifier();
    // An application without an identifier still gets an authoring tool entry, with the fallback
    // name.
    auto contributor = HBDictionaryCreate(
        {{kZDRIOSceneSourceAssetAuthoringTool, application ? application.get() : "Vorlane"_hb},
            {kZDRIOSceneSourceAssetAuthor, "Vorlane"_hb}});
    return HBArrayCreate({contributor});
}

// Serializes the body, zips the bytes and stores them in the envelope. Both failures are reported
// here, at 0.8 and 0.85, so the caller just returns.
static bool zip(HBMutableDictionary* envelope, const HBDictionary* body,
    const ZDRSceneExportProgressBlock& block)
{
    HBRef<HBError> error;
    auto data = HBPropertyListCreateData(body, &error);
    if (!data) {
        ZDRLogErr("can't serize plist :%@", error);
        fail(block, 0.8f, "Could not get the data for the serialized property list"_hb);
        return false;
    }
    auto zipped = ZDRIOCreateZippedData(data);
    if (!zipped) {
        fail(block, 0.85f, "Could not zip the serialized property list"_hb);
        return false;
    }
    envelope->set("zippedData"_hb, zipped);
    return true;
}

// Measures the longest chain of nested subtrees. Entering a node raises the count and leaving it
// lowers the count: a node, its child, then a second child gives 1, 2, 1, 2, so the deepest is 2.
// A tree exactly at the limit still passes.
bool ZDRIOSceneIsTooDeep(ZDRScene* scene)
{
    ZDRNode* root = ZDRSceneGetRootNode(scene);
    if (!root)
        return false;
    struct Depth {
        int32_t now = 0, deepest = 0;
    } walk;
    ZDRNodeIterateTree(root,
        {
            .willIterateSubtree = [](ZDRNode*, void* info) -> int64_t {
                auto walk = static_cast<Depth*>(info);
                walk->deepest = std::max(walk->deepest, ++walk->now);
                return kZDRNodeIterationContinue;
            },
            .process = nullptr,
            .didIterateSubtree = [](ZDRNode*, void* info) { static_cast<Depth*>(info)->now--; },
        },
        false, &walk);
    return walk.deepest > kZDRMaximumArchivedDepth;
}

HBRef<HBDictionary> ZDRCreatePropertyListFromScene(ZDRScene* scene, ZDRLibrary* library,
    HBDictionary* options, const ZDRSceneExportProgressBlock& block)
{
    bool zips = options && HBIsTrue(options->get(kZDRIOCreatePropertyListShouldZip));
    auto envelope = HBMutableDictionaryCreate();
    envelope->set("version"_hb, kZDRIOSerializationFormatVersion);
    envelope->set(
        "readerMinimumRequiredVersion"_hb, kZDRIOSerializationFormatReaderMinRequiredVersion);
    // Without zipping, body and envelope are the same dictionary, so the parts land beside the
    // version. With zipping they are collected apart, and the version numbers stay readable
    // without unzipping.
    auto body = zips ? HBMutableDictionaryCreate() : envelope;
    HBRef<HBError> error;
    if (!report(block, 0.1f, nullptr))
        return nullptr;
    if (ZDRIOSceneIsTooDeep(scene))
        return fail(block, 0.1f, "The node tree is too deep to be saved"_hb);
    // The scene is serialized only if the library succeeded and the block did not stop. Both calls
    // get the same library, and both share one error, so one left by the library is also seen at
    // 0.75.
    if (!addPart(body, "library"_hb, ZDRCopyPropertyList(library, library, options, &error), 0.5f,
            error, block)
        || !addPart(body, "scene"_hb, ZDRCopyPropertyList(scene, library, options, &error), 0.75f,
            error, block))
        return nullptr;
    body->set("created"_hb, HBDateCreateNow());
    body->set("contributors"_hb, createContributors());
    if (!report(block, 0.77f, error))
        return nullptr;
    envelope->set("zipped"_hb, HBBooleanFor(zips));
    // The body must be complete before it is zipped, as later additions would miss the data.
    // Progress 1 means that the list is ready; the file is written afterwards by the caller, and a
    // stop here still drops the envelope.
    if ((zips && !zip(envelope, body, block)) || !report(block, 1, error))
        return nullptr;
    return envelope;
}

// Starts at the node itself and climbs until it meets a gizmo or runs out of parents. A null node
// gives false, so entries that are not nodes can be passed after the cast.
static bool isPartOfGizmo(const ZDRNode* node)
{
    while (node && !ZDRNodeIsGizmo(node))
        node = ZDRNodeGetParent(node);
    return node;
}

// What the source of the scene held beside it and the application may still want.
static void addEntriesOfSource(ZDRLibrary* library, ZDRLibrary* input, HBDictionary* options)
{
    for (auto [type, kind] : input->kinds) {
        auto entries = ZDRLibraryCopyEntriesWithKind(input, type);
        for (HBObject* entry : *entries) {
            if (isPartOfGizmo(HBCast<ZDRNode>(entry)))
                continue;
            auto entity = HBCast<ZDREntity>(entry);
            HBString* identifier = entity ? ZDREntityGetID(entity) : nullptr;
            auto group = HBCast<ZDRAnimationGroup>(entry);
            // Skips entries without an ID and those whose ID the library has already. The lookup
            // sees the library as it grows, so entries added in earlier turns count too. Keyframed
            // animations, mesh sources and groups that are not clips stay out even if they have an
            // ID.
            if (!identifier || ZDRLibraryGetEntryWithDocumentID(library, identifier)
                || HBCast<ZDRKeyframedAnimation>(entry) || HBCast<ZDRMeshSource>(entry)
                || (group && !ZDRAnimationGroupIsAnimationClip(group)))
                continue;
            ZDRLibraryAddEntry(library, entry);
            ZDRFillLibraryForSerialization(entry, library, options);
        }
    }
}

static HBRef<HBMutableDictionary> createWorkingOptions(
    HBURL* url, const HBDictionary* given, ZDRSceneExportDelegate* delegate)
{
    // Works on a copy, so the keys set below do not show up in the caller's dictionary.
    auto options = given ? HBDictionaryCreateMutableCopy(given) : HBMutableDictionaryCreate();
    options->setIfAbsent(
        kZDRIOSerializationDestinationURL, ZDRCopyResolvedURLFromFileURL(url).get());
    // A destination given by the caller wins over the URL being written. The enclosing folder
    // follows from it: /a/b.ext gives /a, while a destination that is a folder is used as it is.
    HBRef<HBURL> destination = options->get<HBURL>(kZDRIOSerializationDestinationURL);
    if (destination && !destination->isFolder())
        destination = HBURLCreateByDeletingLastComponent(destination);
    options->set(kZDRIOSerializationEnclosingFolderURLKey, destination);
    if (delegate)
        options->set(kZDRIOSerializationExportDelegate, delegate);
    return options;
}

bool ZDRIOWriteSceneToURL(HBURL* url, ZDRScene* scene, HBDictionary* options,
    ZDRSceneExportDelegate* delegate, const ZDRSceneExportProgressBlock& block)
{
    // The caller must hold the scene's mutex for the whole call. The scopes live in a list, which
    // never moves its elements, and as the first local they are destroyed after the library and
    // the envelope, so they cover all the writing.
    assert(scene->mutex.isHeld());
    std::list<ZDRModelValueScope> modelValues;
    modelValues.emplace_back(ZDRSceneGetModelValueStorage(scene));
    for (uint64_t sceneID : scene->animatingSceneIDs) {
        // An ID may no longer lead to a scene; such IDs are skipped.
        if (auto other = ZDRSceneGetSceneWithSceneID(sceneID))
            modelValues.emplace_back(ZDRSceneGetModelValueStorage(other));
    }
    auto library = ZDRLibraryCreate();
    ZDRLibraryFillWithContentOfScene(library, scene, options);
    if (auto input = options ? options->get<ZDRLibrary>(kZDRIOSerializationLibrary) : nullptr)
        addEntriesOfSource(library, input, options);
    auto format = options ? options->get<HBString>(kZDRIOSerializationFormat) : nullptr;
    // This format leaves before the working options are made, so its writer gets the caller's
    // options and the delegate separately.
    if (format && format->equals(kZDRIOSceneSourceCOLLADAFormat->text()))
        return ZDRIO_COLLADA_WriteScene(scene, url, library, options, delegate, block);

    auto workingOptions = createWorkingOptions(url, options, delegate);
    auto envelope = ZDRCreatePropertyListFromScene(scene, library, workingOptions, block);
    // Nothing is reported here: either the block asked to stop or it has already been told of the
    // failure.
    if (!envelope)
        return false;
    auto absolute = url->copyAbsoluteURL();
    auto path = absolute->isFileURL() ? absolute->copyFileSystemPath() : nullptr;
    // Only file URLs can be written. Others have no path, start with this error and skip the write
    // below, so both kinds of failure end in the same report.
    auto error = path ? nullptr : HBErrorCreatePOSIX(EPROTONOSUPPORT);
    if (path && HBPropertyListWriteToFile(envelope, path->text(), &error))
        return true;
    ZDRIOLogErr("failed to write scene : %@", HBErrorCopyLocalizedDescription(error));
    report(block, 1, error);
    return false;
}
