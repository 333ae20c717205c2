/*
 * Exports a scene as a COLLADA 1.4.1 document. ZDRIO_COLLADA_WriteScene first makes sure of the
 * file and the depth of the tree, then adds shown meshes to the library and lets one function
 * after another write its part through a shared context. Between the steps the progress block is
 * told how far things are and may stop the export. The file is finished only by text.end(), so
 * each earlier return gives the document up.
 */
#include "Host/Base/HBDate.h"
#include "ZandorIO/Core/ZDRIOImport.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/ZDRSceneArchive.h"
#include "ZandorIO/collada/ZDRIOColladaExportContextInternal.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRUtils.h"

#include <algorithm>
#include <cerrno>

using ZDRIOCollada::Element;

bool ZDRIO_COLLADA_CanWriteSceneLossLess(ZDRLibrary* library)
{
    auto materials = ZDRLibraryCopyEntriesWithKind(library, ZDRMaterialGetTypeID());
    for (ZDRMaterial* material : HBEach<ZDRMaterial>(materials)) {
        // One material with a GLSL profile is enough to say no. A library without materials can be
        // written.
        if (ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, false))
            return false;
    }
    return true;
}

// The asset

static void writeUnit(ZDRIOColladaExportContext& context, float meters)
{
    static constexpr std::pair<float, const char*> kNames[] = {{1, "meter"}, {0.01f, "centimeter"},
        {0.001f, "millimeter"}, {1000, "kilometer"}, {0.0254f, "inch"}, {0.3048f, "foot"}};
    // Also true for a value that is not a number. The document then has no unit element.
    if (!(meters > 0))
        return;
    // An exact comparison works because both sides are floats: 0.01f finds "centimeter". A length
    // that is not listed keeps its number under the name "unit".
    auto name = std::ranges::find(kNames, meters, [](const auto& entry) { return entry.first; });
    char text[32];
    Element unit(context.text, "unit");
    context.text.attribute("name", name != std::end(kNames) ? name->second : "unit");
    // Formatted as a float, 0.01f is "0.01". As a double it would show the digits of its rounding
    // error.
    context.text.attribute("meter",
        std::string_view(text, size_t(std::to_chars(text, std::end(text), meters).ptr - text)));
}

static void writeAsset(ZDRIOColladaExportContext& context)
{
    auto write = [&](const char* name, std::string_view content) {
        Element element(context.text, name);
        context.text.write(content);
    };
    Element asset(context.text, "asset");
    {
        // The block ends the contributor before "created" is written, which belongs beside it and
        // not inside.
        Element contributor(context.text, "contributor");
        write("authoring_tool", "Vorlane Collada Exporter v1.0");
    }
    auto now = HBDateCopyText(HBDateCreateNow().get());
    write("created", now->text());
    write("modified", now->text());
    writeUnit(context, ZDRSceneGetUnit(context.scene));
    ZDRVector3 up;
    ZDRSceneGetUpAxis(context.scene, &up);
    // The first part that isn't 0 decides, with y ahead of z: 0 0 1 is Z_UP. What has neither is
    // X_UP.
    write("up_axis", up.y != 0 ? "Y_UP" : up.z != 0 ? "Z_UP" : "X_UP");
}

// The document

// The library leaves out geometries that characters bend, also where others show them as they are.
static void addShownMeshes(ZDRScene* scene, ZDRLibrary* library)
{
    if (!ZDRSceneGetRootNode(scene))
        return;
    ZDRNodeApplyHierarchy(ZDRSceneGetRootNode(scene), [&](ZDRNode* node) {
        // Leaves out everything below a gizmo as well.
        if (ZDRNodeIsGizmo(node))
            return kZDRNodeWalkSkipChildren;
        // Decided for each node, so a geometry that is bent in one place is still added for
        // another node that shows it unbent.
        bool isBent = ZDRNodeGetSkinner(node) != nullptr;
        if (ZDRMesh* mesh =
                node->geometry && !isBent ? ZDRGeometryGetMesh(node->geometry) : nullptr)
            ZDRLibraryAddEntry(library, mesh);
        return kZDRNodeWalkOn;
    });
}

static bool report(const ZDRSceneExportProgressBlock& block, float progress, HBError* error)
{
    bool stop = false;
    // Without a block, nothing can stop the export.
    if (block)
        block(progress, error, &stop);
    return !stop;
}

// False when the writer is to stop.
static bool writeParts(ZDRIOColladaExportContext& context, const ZDRSceneExportProgressBlock& block)
{
    static constexpr std::pair<void (*)(ZDRIOColladaExportContext&), float> kParts[] = {
        {ZDRIOCollada::writeAnimations, 0.3f}, {ZDRIOCollada::writeCameras, 0.35f},
        {ZDRIOCollada::writeLights, 0.4f}, {ZDRIOCollada::writeImages, 0.45f},
        {ZDRIOCollada::writeMaterials, 0.5f}, {ZDRIOCollada::writeEffects, 0.55f},
        {ZDRIOCollada::writeMeshes, 0.6f}, {ZDRIOCollada::writeControllers, 0.65f},
        {ZDRIOCollada::writeVisualScene, 0.7f}};
    // Closed when this function returns, and so before the caller ends the document.
    Element document(context.text, "COLLADA");
    context.text.attribute("xmlns", "http://www.collada.org/2005/11/COLLADASchema");
    context.text.attribute("version", "1.4.1");
    writeAsset(context);
    for (auto [write, progress] : kParts) {
        write(context);
        if (!report(block, progress, context.error))
            return false;
    }
    // Only now, with all parts written, is it known which animated values found no place. This
    // doesn't stop the export; the error goes out with the caller's next report.
    for (const auto& [address, sid] : context.sids) {
        if (!sid.isWritten)
            context.ZDRIOError("the document has no place for a value that is animated");
    }
    return true;
}

bool ZDRIO_COLLADA_WriteScene(ZDRScene* scene, HBURL* url, ZDRLibrary* library,
    HBDictionary* options, ZDRSceneExportDelegate* delegate,
    const ZDRSceneExportProgressBlock& block)
{
    HBRef<HBError> cause; // of the next failure, where the system knows one
    // Logs and reports the failure. What the block answers makes no difference, since the export
    // ends anyway.
    auto fail = [&](float progress, std::string_view text) {
        auto reason = HBStringCreate(text);
        if (cause)
            reason =
                HBStringCreateWithFormat("%s: %@", text, HBErrorCopyLocalizedDescription(cause));
        ZDRIOLogErr("%@", reason);
        report(block, progress, ZDRErrorCreate(0, reason, nullptr).get());
        return false;
    };
    if (!report(block, 0, nullptr))
        return false;
    // A destination in the options goes before the URL that is written to, as the two may differ.
    HBRef<HBURL> destination =
        options ? options->get<HBURL>(kZDRIOSerializationDestinationURL) : nullptr;
    if (!destination)
        destination = ZDRCopyResolvedURLFromFileURL(url);
    if (!report(block, 0.1f, nullptr))
        return false;
    auto absolute = url->copyAbsoluteURL();
    auto path = absolute->isFileURL() ? absolute->copyFileSystemPath() : nullptr;
    ZDRIOCollada::Text text(path ? path->text() : "");
    // A URL that isn't a file has no path to try, so the cause is set by hand. The check below
    // then never asks the text, which was made with an empty path.
    if (!path)
        cause = HBErrorCreatePOSIX(EPROTONOSUPPORT);
    if (!path || !text.isWritable(&cause))
        return fail(0.1f, "Error creating the xml writer");
    if (ZDRIOSceneIsTooDeep(scene))
        return fail(0.1f, "The node tree is too deep to be saved");
    if (!text.begin())
        return fail(0.2f, "Error at xmlTextWriterStartDocument");
    if (!report(block, 0.2f, nullptr))
        return false;
    // Changes the caller's library, and has to do so before the parts are written from it.
    addShownMeshes(scene, library);
    ZDRIOColladaExportContext context{text, scene, library, destination, delegate};
    if (!writeParts(context, block) || !report(block, 0.8f, context.error))
        return false;
    // Errors from writing the file come out here, so success can't be told any earlier.
    if (!text.end(&cause))
        return fail(0.9f, "Error at xmlTextWriterEndDocument");
    // The file is complete, so a wish to stop no longer counts.
    report(block, 0.9f, nullptr);
    return true;
}
