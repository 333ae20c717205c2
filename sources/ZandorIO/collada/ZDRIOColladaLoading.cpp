/*
 * Loads a COLLADA document into a scene, or only checks it for consistency.
 * ZDRIO_COLLADA_LoadScene() reads and parses the text, asks for access where a sandbox needs it,
 * opens referenced documents, validates on demand, prepares the meshes, and then reads libraries,
 * nodes and animations into the scene. The steps share the open Documents and later a
 * ZDRIOColladaImport, and most build on what an earlier one left there. Failures are reported
 * through the status block and end in a null scene; a status report that returns false also ends
 * the load, except for the final one.
 */
#include "Host/Base/HBData.h"
#include "Host/Base/HBFile.h"
#include "Host/Base/HBFormat.h"
#include "Services/ZDRIOColladaResources.h"
#include "ZandorIO/Core/ZDRIOImport.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/CoherencytestInternal.h"
#include "ZandorIO/collada/ZDRIOColladaAssetInternal.h"
#include "ZandorIO/collada/ZDRIOColladaErrorHandlersInternal.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/collada/ZDRIOColladaTypesInternal.h"
#include "ZandorIO/conditioners/DeindexerInternal.h"
#include "ZandorIO/conditioners/SourceValuesInternal.h"
#include "ZandorIO/conditioners/TriangulatorsInternal.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"

using ZDRIOCollada::Documents;
using ZDRIOCollada::getAttribute;
using ZDRIOCollada::getChildren;
using ZDRIOCollada::resolve;

// Opening

static void installErrorHandler(const HBDictionary* options)
{
    // Remembered between loads: one without options keeps the handler of the last. With options
    // the handler is quiet unless verbose mode is on, and the very first load without any gets the
    // one that writes.
    static constinit daeErrorHandler* installed = nullptr;
    if (options && !HBIsTrue(options->get(kZDRIOSceneSourceVerboseMode)))
        installed = ZDRIOCollada::quietErrorHandler::sharedPlugin();
    else if (options || !installed)
        installed = ZDRIOCollada::stdErrPlugin::sharedPlugin();
    daeErrorHandler::setErrorHandler(installed);
}

// What references in a document without a URL are resolved against.
static HBRef<HBURL> chooseURL(HBURL* url, const HBDictionary* options)
{
    if (url)
        return url;
    auto folders = options ? options->get<HBArray>(kZDRIOSceneSourceAssetDirectoryURLs) : nullptr;
    // Only the first folder counts. Without one, a URL is still needed, and the null device stands
    // in for it.
    HBRef<HBURL> first = folders ? folders->at<HBURL>(0) : nullptr;
    return first ? first : HBURLCreateWithFileSystemPath("/dev/null");
}

static domCOLLADA* openDocument(Documents& documents, HBURL* url, const HBData* data)
{
    return documents.open(
        url, {reinterpret_cast<const char*>(data->bytes()), size_t(data->length())});
}

static HBRef<HBError> createParsingError()
{
    return ZDRSceneSourceCreateError(kZDRErrorParsing,
        HBLocalizedString(
            "An error occurred while parsing the COLLADA file. Please check that it has "
            "not been corrupted."_hb)
            .get());
}

static HBRef<HBData> readDocument(HBURL* url, HBData* given, const ZDRSceneSourceStatusBlock& block)
{
    // Given data goes before the URL, which then only serves to resolve references.
    if (given)
        return given;
    HBRef<HBError> error;
    auto data = ZDRCreateDataWithContentOfURL(url, &error);
    // A failure without an error of its own is reported as a file that doesn't exist.
    if (!data)
        ZDRSceneSourceReportError(block, 0, error ? error.get() : HBErrorCreatePOSIX(ENOENT).get());
    return data;
}

// Sandboxed applications

static bool liesInApplication(const HBURL* url)
{
    // Both are compared as paths. If either has none, the answer is no, and askForResources() goes
    // on to ask.
    auto folder = HBApplicationResourceFolderCopyURL();
    auto folderPath = folder ? folder->copyFileSystemPath() : nullptr;
    auto path = url->copyAbsoluteURL()->copyFileSystemPath();
    return folderPath && path && path->hasPrefix(folderPath->text());
}

// Asks for the right to read the pictures of a document. False when the load is to be abandoned.
static bool askForResources(
    HBURL* url, const HBDictionary* context, const ZDRSceneSourceStatusBlock& block)
{
    bool isSandboxed = HBIsTrue(context->get(kZDRIOSceneSourceProcessIsSandboxed));
    // Nothing is asked outside a sandbox, when the caller waives it, or for documents that came
    // with the application.
    if (!isSandboxed || HBIsTrue(context->get(kZDRIOSceneSourceSkipSandboxValidation))
        || liesInApplication(url))
        return true;
    // Only `stop` decides whether the load goes on.
    bool stop = false;
    ZDRIOColladaExtractAndValidateResources(
        url, context->get<HBArray>(kZDRIOSceneSourceAssetDirectoryURLs), block, &stop);
    return !stop;
}

// Validating

static bool wantsConsistencyTest(const HBDictionary* context)
{
    // The direct option wins whenever it is present, even when it says no. The older sense is
    // inverted: a skip option that is present and false asks for the test. With neither there is
    // none.
    if (auto given = context->get(kZDRIOSceneSourceCheckConsistency))
        return HBIsTrue(given);
    auto skips = context->get(kZDRIOSceneSourceSkipConsistencyCheck);
    return skips && !HBIsTrue(skips);
}

// A line for each: "geometry chair: ..." or "line 12: ...".
static std::string describeFaults(const HBArray* faults)
{
    std::string text;
    for (auto fault : HBEach<HBError>(faults)) {
        // A missing entry becomes an empty text, so a fault with few details still gets its line.
        auto entry = [&](HBString* key) {
            auto value = fault->userInfo->get<HBString>(key);
            return std::string(value ? value->text() : "");
        };
        int64_t line = 0;
        text += text.empty() ? "" : "\n";
        // A line number is preferred. Type and ID of the element are used only when there is none.
        text += HBNumberGet(fault->userInfo->get(VORConsistencyLineNumberErrorKey), &line)
            ? "line " + std::to_string(line)
            : entry(VORConsistencyElementTypeErrorKey) + " "
                + entry(VORConsistencyElementIDErrorKey);
        text += ": ";
        text += ZDRIOCollada::trim(entry(kHBErrorRecoverySuggestionKey));
    }
    return text;
}

static bool ZDRIOValidateDOM(
    Documents& documents, const HBData* data, const ZDRSceneSourceStatusBlock& block)
{
    if (!ZDRSceneSourceReport(block, 0.1f, ZDRSceneSourceStatusValidating))
        return false;
    // The test gets the raw text beside the parsed documents, so `data` has to be kept until this
    // is over.
    ZDRIOCollada::Coherencytest test(
        &documents.dae(), {reinterpret_cast<const char*>(data->bytes()), size_t(data->length())});
    HBRef<HBError> error;
    if (test.runChecks(&error))
        return true;
    // The caller gets the error itself, while the single faults also go to the log.
    ZDRSceneSourceReportError(block, 1, error);
    ZDRIOLogErr("Found errors while checking the document for coherency:");
    ZDRIOLogErr("%s", describeFaults(error->userInfo->get<HBArray>(VORDetailedErrorsKey)));
    ZDRIOLogErr("The DOM could not be loaded");
    return false;
}

// Conditioning

template <class Pass> static int run(Documents& documents)
{
    // The pass must know the documents before init(), and both come before the work. What
    // execute() returns is handed on; condition() takes anything but 0 from the deindexer as a
    // failure.
    Pass pass;
    pass.setDAE(&documents.dae());
    pass.init();
    return pass.execute();
}

static void reportMalformed(const ZDRSceneSourceStatusBlock& block, HBString* reason)
{
    ZDRSceneSourceReportError(
        block, 1, ZDRSceneSourceCreateError(kZDRErrorMalformedDocument, reason).get());
}

static bool condition(Documents& documents, const ZDRSceneSourceStatusBlock& block)
{
    if (!ZDRSceneSourceReport(block, 0.5f, ZDRSceneSourceStatusProcessing))
        return false;
    // All sources in the database are treated, those of referenced documents included, before the
    // deindexer goes through the meshes.
    for (auto source : documents.dae().getDatabase()->typeLookup<domSource>())
        ZDRIOCollada::removeUnnamedValues(source);
    if (run<ZDRIOCollada::Deindexer>(documents)) {
        ZDRIOLogErr("Could not deindex.");
        reportMalformed(block,
            HBLocalizedString("The meshes in the document appear to be corrupted."_hb).get());
        return false;
    }
    // The triangulators work on deindexed meshes. Unlike above, their results aren't looked at and
    // don't end the load.
    run<ZDRIOCollada::Polylist2Triangles>(documents);
    run<ZDRIOCollada::Polygons2Triangles>(documents);
    return ZDRSceneSourceReport(block, 0.7f, ZDRSceneSourceStatusProcessing);
}

// Reading

static domVisual_scene* findVisualScene(domCOLLADA* document)
{
    auto scene = document->getScene();
    // A document without a scene element isn't logged here, unlike a broken reference. The caller
    // reports an error in all of these cases.
    if (!scene)
        return nullptr;
    auto instance = scene->getInstance_visual_scene();
    if (!instance) {
        ZDRIOLogErr("Could not get the instance_visual_scene");
        return nullptr;
    }
    auto visualScene = resolve<domVisual_scene>(instance->getUrl());
    if (!visualScene)
        ZDRIOLogErr("Unable to get the referenced visual_scene");
    return visualScene;
}

// One kind after the other, so that each finds what it refers to in the library.
static void readLibraries(ZDRIOColladaImport& import)
{
    // The loops over the documents are inside those over the kinds, so that a material can use an
    // image from another document.
    auto roots = import.documents.roots();
    for (auto root : roots)
        ZDRIO_COLLADA_ReadImageLibrary(root->getLibrary_images_array(), import);
    for (auto root : roots)
        ZDRIO_COLLADA_ReadMaterialLibrary(root->getLibrary_materials_array(), import);
    // Has to wait until the materials of all documents are read.
    ZDRIO_COLLADA_ShowMaterials(import);
    for (auto root : roots)
        ZDRIO_COLLADA_ReadLightLibrary(root->getLibrary_lights_array(), import);
    for (auto root : roots)
        ZDRIO_COLLADA_ReadCameraLibrary(root->getLibrary_cameras_array(), import);
    for (auto root : roots)
        ZDRIO_COLLADA_ReadGeometryLibrary(root->getLibrary_geometries_array(), import);
}

static void readAnimations(ZDRScene* scene, ZDRIOColladaImport& import)
{
    auto manager = ZDRAnimationManagerCreate();
    // The scene gets its manager before anything is read, so that it is in place for the readers
    // that are given the scene.
    ZDRSceneSetAnimationManager(scene, manager);
    auto roots = import.documents.roots();
    // Clips come before the animations, for all documents.
    for (auto root : roots) {
        auto& libraries = root->getLibrary_animation_clips_array();
        for (size_t i = 0; i < libraries.getCount(); i++)
            ReadAnimationClipLibrary(libraries[i], import);
    }
    // Libraries of all documents are gathered first and read in a single call, not one by one as
    // above.
    std::vector<domLibrary_animations*> animationLibraries;
    for (auto root : roots) {
        auto& libraries = root->getLibrary_animations_array();
        for (size_t i = 0; i < libraries.getCount(); i++)
            animationLibraries.push_back(libraries[i]);
    }
    if (!animationLibraries.empty())
        ReadAnimationLibraries(animationLibraries, scene, import);
    double start, end;
    // Without a range, the scene keeps its times. readSceneExtras() runs later and can replace the
    // ones set here.
    if (ZDRAnimationManagerGetSceneTimeRange(manager, &start, &end)) {
        ZDRSceneSetStartTime(scene, start);
        ZDRSceneSetEndTime(scene, end);
    }
}

// What tools keep beside the nodes.
static void readSceneExtras(
    domVisual_scene* visualScene, ZDRScene* scene, const HBDictionary* context)
{
    auto read = [&](const std::string& profile, std::string_view name, std::string_view text) {
        // Parsed for every entry, though only the times and the frame rate use it.
        double number = HBParseDouble(ZDRIOCollada::trim(text));
        if (profile == "FCOLLADA" && name == "start_time")
            ZDRSceneSetStartTime(scene, number);
        else if (profile == "FCOLLADA" && name == "end_time")
            ZDRSceneSetEndTime(scene, number);
        else if (profile == "MAX3D" && name == "frame_rate")
            ZDRSceneSetFrameRate(scene, number);
        // Program texts are collected only if the caller put a mutable string into the context.
        // Several are joined in document order.
        auto programs = context->get<HBMutableString>("clVertexProgram"_hb);
        if (programs && profile == "OpenCL" && name == "vertex_program")
            programs->append(text);
    };
    auto& extras = visualScene->getExtra_array();
    for (size_t i = 0; i < extras.getCount(); i++) {
        auto& techniques = extras[i]->getTechnique_array();
        for (size_t k = 0; k < techniques.getCount(); k++) {
            for (auto child : getChildren(techniques[k])) {
                // The profile is an attribute of the technique around the entry, and the name is
                // that of the element itself. Entries without text are passed over.
                if (std::string text = child->getCharData(); !text.empty())
                    read(getAttribute(techniques[k], "profile"), child->getElementName(), text);
            }
        }
    }
}

static HBRef<ZDRScene> readScene(
    domVisual_scene* visualScene, HBMutableDictionary* properties, ZDRIOColladaImport& import)
{
    auto scene = ZDRSceneCreate();
    // Only the main document, the first of the roots, describes the asset.
    ZDRIOCollada::readAsset(import.documents.roots().front(), scene, properties, import.context);
    // Animation targets are looked up before libraries and nodes are read. Nodes follow the
    // libraries they take their contents from, and skeletons that are still missing are made up
    // for once all nodes exist.
    ZDRIO_COLLADA_FindAnimationTargets(import);
    readLibraries(import);
    auto root = ZDRNodeCreate();
    auto& nodes = visualScene->getNode_array();
    for (size_t i = 0; i < nodes.getCount(); i++)
        ZDRIO_COLLADA_ReadNode(nodes[i], root, import);
    ZDRIO_COLLADA_ReadMissingSkeletons(root, import);
    ZDRSceneSetRootNode(scene, root);
    readAnimations(scene, import);
    // Comes after the animations, so that times a tool has written win over those computed from
    // the keys. Strict conformance leaves them out.
    if (!import.isOn(kZDRIOSceneSourceStrictConformance))
        readSceneExtras(visualScene, scene, import.context);
    // Skinners are finished last, when the whole tree of nodes is there.
    ZDRIO_COLLADA_FinalizeSkinners(root, import);
    return scene;
}

HBRef<ZDRScene> ZDRIO_COLLADA_LoadScene(HBURL* givenURL, HBData* givenData, ZDRLibrary* library,
    HBDictionary* options, const ZDRSceneSourceStatusBlock& block, HBMutableDictionary* properties)
{
    if (!ZDRSceneSourceReport(block, 0, ZDRSceneSourceStatusParsing))
        return nullptr;
    // Set before parsing, so that messages of the parser already go to the chosen handler.
    installErrorHandler(options);
    if (!givenURL && !givenData) {
        ZDRSceneSourceReportError(block, 0,
            ZDRSceneSourceCreateError(
                kZDRErrorNothingToLoad, HBLocalizedString("No data or file to load from"_hb).get())
                .get());
        return nullptr;
    }
    // From here on there is a URL, even for bare data.
    auto url = chooseURL(givenURL, options);
    auto data = readDocument(url, givenData, block);
    if (!data)
        return nullptr;

    Documents documents;
    auto document = openDocument(documents, url, data);
    if (!document) {
        ZDRIOLogErr("The DOM could not be loaded");
        ZDRSceneSourceReportError(block, 0, createParsingError().get());
        return nullptr;
    }
    // A text without a URL has that of the first asset folder. Nothing above that is searched.
    bool hasOnlyAssets = options && HBIsTrue(options->get(kZDRIOSceneSourceOverrideAssetURLs));
    // When only asset folders are to be searched, the context gets the URL the caller gave, which
    // may be none, and not the substitute.
    auto context =
        ZDRIOCreateImportContextFromOptions(options, hasOnlyAssets ? givenURL : url.get());
    // Data handed in directly is exempt from asking. The question comes before any referenced
    // document is opened.
    if (!givenData && !askForResources(url, context, block))
        return nullptr;
    documents.openReferencedDocuments(context);
    // Referenced documents are open by now, so the test can follow references into them.
    if (wantsConsistencyTest(context) && !ZDRIOValidateDOM(documents, data, block))
        return nullptr;
    // Validating was the last use of the text. Letting go of it here keeps it from being held all
    // through the conditioning and reading.
    data = nullptr;
    // Changes the meshes in the documents themselves, so it has to come after the test, which
    // compares them with the text.
    if (!condition(documents, block))
        return nullptr;
    auto visualScene = findVisualScene(document);
    if (!visualScene) {
        reportMalformed(block,
            HBLocalizedString(
                "The document does not have a scene. Please check that it has not been "
                "corrupted."_hb)
                .get());
        return nullptr;
    }
    ZDRIOColladaImport import{documents, library, context};
    auto scene = readScene(visualScene, properties, import);
    // The scene is complete, so an answer that asks to stop no longer matters.
    ZDRSceneSourceReport(block, 1, ZDRSceneSourceStatusComplete);
    return scene;
}

void ZDRIO_COLLADA_PerformConsistencyCheck(
    HBURL* url, HBData* givenData, const ZDRSceneSourceStatusBlock& block)
{
    // Without a URL nothing is checked or reported, even if there is data.
    auto data = url ? readDocument(url, givenData, block) : nullptr;
    if (!data)
        return;
    Documents documents;
    if (!openDocument(documents, url, data)) {
        ZDRSceneSourceReportError(block, 0, createParsingError().get());
        return;
    }
    // There are no options here, and so no context to pass on.
    documents.openReferencedDocuments(nullptr);
    // The outcome reaches the caller only through the status block.
    ZDRIOValidateDOM(documents, data, block);
}
