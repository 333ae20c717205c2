/*
 * Brings a freshly loaded scene into the shape that the load options ask for. Under the scene's
 * lock, ZDRIOFinalizeLoadScene runs one step per option in a fixed order: first axis and unit,
 * then removals and additions, then clipping planes, and last the storage of meshes and images.
 * The steps walk the node tree and change nodes and meshes in place, apart from interleaving,
 * which puts copies in the place of meshes. Tangents are made even without options.
 */
#include "Host/Base/HBNumber.h"
#include "ZandorIO/Core/ZDRIOFinalizing.h"
#include "ZandorIO/Core/ZDRIOImport.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRMeshNormals.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Core/ZDRPointOfView.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Primitives/ZDRFloor.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"
#include "ZandorRuntime/Utils/ZDRMeshSplitting.h"

#include <cmath>

// Each mesh that came with the scene, once, so that its nodes go on sharing it. Parametric shapes
// and floors have meshes of their own making, which other scenes may show.
template <class Block> static void forEachMesh(ZDRNode* root, Block&& block)
{
    HBTable<ZDRMesh*> seen;
    auto visit = [&](ZDRGeometry* geometry) {
        if (!geometry || HBCast<ZDRParametricGeometry>(geometry) || HBCast<ZDRFloor>(geometry))
            return;
        ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
        if (mesh && seen.set(mesh))
            block(mesh);
    };
    ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        visit(node->geometry);
        // The targets of a morph are visited as well, so that normals and colours change in them
        // as in the base shape.
        const ZDRMorpher* morpher = ZDRNodeGetMorpher(node);
        const ZDRMorph* morph = morpher ? ZDRMorpherGetMorph(morpher) : nullptr;
        const HBArray* shapes = morph ? ZDRMorphGetTargets(morph) : nullptr;
        for (ZDRGeometry* shape : HBEach<ZDRGeometry>(shapes))
            visit(shape);
        return kZDRNodeWalkOn;
    });
}

// Tangents into the mesh itself, although others show it: none of them is on screen yet.
static void createTangents(ZDRNode* root)
{
    ZDRNodeApplyHierarchy(root, [](ZDRNode* node) {
        ZDRGeometry* geometry = node->geometry;
        if (!geometry || !ZDRGeometryHasNormalMap(geometry))
            return kZDRNodeWalkOn;
        if (HBCast<ZDRParametricGeometry>(geometry))
            ZDRGeometryCreateTextureTangentsIfNeeded(geometry);
        else if (ZDRMesh* mesh = ZDRGeometryGetMesh(geometry))
            ZDRMeshCreateTextureTangentsIfNeeded(mesh);
        return kZDRNodeWalkOn;
    });
}

static void createNormals(ZDRNode* root)
{
    forEachMesh(root, [](ZDRMesh* mesh) {
        // Meshes that have normals keep them, and one for which none can be made is left without.
        auto normals = ZDRMeshGetNormals(mesh) ? nullptr : ZDRCreateNormalsWithMesh(mesh);
        if (normals)
            ZDRMeshSetSourceWithInputSet(mesh, normals, 0);
    });
    createTangents(root); // those that had to wait for normals
}

static void removeColors(ZDRNode* root)
{
    forEachMesh(root, [](ZDRMesh* mesh) {
        // A mesh can have several colour sources, so input set 0 is removed until none is left.
        while (ZDRMeshContainsSourcesWithSemantic(mesh, kZDRMeshSemanticColor))
            ZDRMeshRemoveSourceWithSemanticAndInputSet(mesh, kZDRMeshSemanticColor, 0);
    });
}

// A node goes with its light unless it holds something else.
static void removeLights(ZDRNode* root)
{
    // The nodes are gathered first, because the loop takes some of them out of the tree.
    auto nodes = ZDRNodeCopyNodesWithAttribute(root, kZDRLightKey, false);
    for (ZDRNode* node : HBEach<ZDRNode>(nodes)) {
        // The root, parents, joints and nodes with a geometry or camera stay and lose only the
        // light. Children are looked at when the node's turn comes, so a parent whose children
        // went before it may go too.
        if (node == root || ZDRNodeHasChildren(node) || node->geometry || ZDRNodeHasCamera(node)
            || ZDRNodeIsJoint(node))
            ZDRNodeSetLight(node, nullptr);
        else
            ZDRNodeRemoveFromParentNode(node);
    }
}

static void createCamera(ZDRScene* scene)
{
    ZDRNode* root = ZDRSceneGetRootNode(scene);
    // One camera anywhere below the root is enough to leave the scene as it is.
    if (ZDRNodeCopyNodesWithAttribute(root, kZDRCameraKey, true)->count())
        return;
    if (auto camera = ZDRCreateDefaultCameraNode(scene, true))
        ZDRNodeAddChildNode(root, camera);
}

// The renderer's light shows shapes by their shades, which bright ambient light would drown.
static void askForLight(ZDRScene* scene)
{
    auto nodes = ZDRNodeCopyNodesWithAttribute(ZDRSceneGetRootNode(scene), kZDRLightKey, false);
    std::vector<ZDRLight*> bright;
    bool hasDirectLight = false;
    for (ZDRNode* node : HBEach<ZDRNode>(nodes)) {
        ZDRLight* light = ZDRNodeGetLight(node);
        const ZDRColor4& color = ZDRLightGetColor(light);
        hasDirectLight |= ZDRLightGetType(light) != kZDRLightTypeAmbient;
        // The sum of the channels decides, so the mean has to reach one half: three times 0.5 is
        // bright, while 0.4, 0.5 and 0.5 are not.
        if (color.r + color.g + color.b >= 1.5f)
            bright.push_back(light);
    }
    for (ZDRLight* light : bright) {
        // Without a direct light all lights are ambient, so only ambient ones turn black here. A
        // single direct light leaves every colour alone.
        if (!hasDirectLight)
            ZDRLightSetColor(light, {0, 0, 0, 0});
    }
    // Set whether or not the scene has lights of its own.
    ZDRSceneSetAttribute(scene, "defaultLight"_hb, kHBTrue);
}

// Clipping planes

static bool seesNothing(ZDRNode* node, const ZDRVector3& minimum, const ZDRVector3& maximum)
{
    // The box is already in world space, hence the identity matrix. A camera whose planes can't be
    // computed isn't reported as seeing nothing, and keeps its range.
    ZDRPlane planes[6];
    if (!ZDRComputeFrustumPlanesFromNode(node, {0, 0, 1, 1}, planes)
        || ZDRGetOBBRelativePositionAgainstFrustum(
               minimum, maximum, kZDRMatrix4x4Identity, planes, nullptr)
            != kZDRFrustumOutside)
        return false;
    ZDRIOLogWarn("invalid zRange detected (whole scene clipped)");
    return true;
}

// A floor has no end and says nothing about how far one has to see.
static void adjustClippingPlanes(ZDRNode* root)
{
    ZDRAABB box;
    if (!ZDRNodeGetBoundingBoxOmittingFloor(root, &box))
        return;
    // Into world space, where the camera's position and planes are compared with it.
    ZDRAABBXFormMatrix4x4(box, ZDRNodeGetWorldMatrix(root), &box);
    ZDRVector3 minimum, maximum;
    ZDRAABBGetExtrema(box, &minimum, &maximum);
    auto nodes = ZDRNodeCopyNodesWithAttribute(root, kZDRCameraKey, false);
    for (ZDRNode* node : HBEach<ZDRNode>(nodes)) {
        ZDRProjectionInfos* infos = ZDRCameraGetProjectionInfosPtr(ZDRNodeGetCamera(node));
        if (infos->flags & kZDRProjectionCustomMatrix) // which has its own planes
            continue;
        // A range in the right order that catches some of the scene is kept, even if it cuts off
        // parts.
        if (infos->zNear < infos->zFar && !seesNothing(node, minimum, maximum))
            continue;
        ZDRVector3 position;
        ZDRNodeGetWorldPosition(node, &position);
        // The diagonal of the box plus the way to its centre reaches past the farthest corner from
        // wherever the camera stands. With a diagonal of 10 and a distance of 15, far becomes 25
        // and near 0.1. Tying near to far keeps their ratio at 250, as depth precision suffers
        // when near gets too close to 0.
        double zFar = double(float(ZDRVector3Length(maximum - minimum)))
            + double(float(ZDRVector3Length(position - box.center)));
        ZDRProjectionInfosSetZFar(infos, zFar);
        ZDRProjectionInfosSetZNear(infos, zFar / 250);
    }
}

// Sources

// Blended shapes are written in each frame, value by value, and stay as they are.
template <class Block> static void forEachUnblendedNode(ZDRNode* root, Block&& block)
{
    // Gathered in a walk of its own, because a plain node may share the mesh of a morphing node
    // that comes later in the tree.
    HBTable<const ZDRMesh*> blended;
    ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        if (ZDRNodeGetMorpher(node) && node->geometry)
            blended.set(ZDRGeometryGetMesh(node->geometry));
        return kZDRNodeWalkOn;
    });
    ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        ZDRGeometry* geometry = node->geometry;
        if (geometry && !HBCast<ZDRParametricGeometry>(geometry) && !HBCast<ZDRFloor>(geometry)
            && ZDRGeometryGetMesh(geometry) && !blended.contains(ZDRGeometryGetMesh(geometry)))
            block(node);
        return kZDRNodeWalkOn;
    });
}

static void makeSourcesCheaper(ZDRNode* root)
{
    // Goes by node and not by mesh, since the lightmap belongs to the node. A geometry that
    // several nodes show is handed over once for each.
    forEachUnblendedNode(root, [](ZDRNode* node) {
        ZDRGeometryMakeSourcesCheaperWhenRelevant(node->geometry, ZDRNodeGetLightmapInfo(node));
    });
}

// The replacement takes over type and ID, so that a lookup by ID finds the mesh that the scene now
// shows. Without a library, or for a mesh it doesn't list, nothing happens.
static void replaceEntry(ZDRLibrary* library, ZDRMesh* mesh, ZDRMesh* replacement)
{
    uint32_t type = 0;
    int64_t entryID = 0;
    if (library && ZDRLibraryGetEntryInfo(library, mesh, &type, &entryID))
        ZDRLibraryReplaceEntry(library, type, entryID, replacement);
}

static void interleaveSources(ZDRNode* root, ZDRLibrary* library)
{
    // Geometries that share a mesh go on sharing its copy. The keys hold the originals, which
    // keeps their addresses from being used again for a copy during the walk. A null entry records
    // that no copy came about, so it isn't tried again.
    HBTable<HBRef<ZDRMesh>, HBRef<ZDRMesh>> copies; // by what they were made from
    HBTable<ZDRMesh*> made;
    forEachUnblendedNode(root, [&](ZDRNode* node) {
        HBRef<ZDRMesh> mesh = ZDRGeometryGetMesh(node->geometry);
        // The first node already gave the shared geometry its copy, which would otherwise be
        // copied in turn.
        if (made.contains(mesh.get())) // by another node with the geometry
            return;
        if (!copies.contains(mesh)) {
            auto copy = ZDRMeshCreateCopyWithInterleavedSources(mesh);
            copies.set(mesh, copy);
            made.set(copy.get());
            if (copy)
                replaceEntry(library, mesh, copy);
        }
        if (ZDRMesh* copy = *copies.find(mesh))
            ZDRGeometrySetMesh(node->geometry, copy);
    });
}

// Options

static bool isOn(const HBDictionary* options, HBString* key)
{
    return HBIsTrue(options->get(key));
}

// In bytes, where 0 means no limit. The automatic budget is nine tenths of the texture memory, but
// a number given by the caller takes its place, even 0, which switches the limit off. Negative
// numbers count as 0.
static uint64_t getImageBudget(const HBDictionary* options)
{
    uint64_t budget = 0;
    if (isOn(options, kZDRIOSceneSourceAutoLimitMemoryForImages))
        budget = uint64_t(double(ZDRRendererContextMaximumAvailableTextureMemory()) * 0.9);
    if (int64_t given; HBNumberGet(options->get(kZDRIOSceneSourceMaximumMemoryForImages), &given))
        budget = uint64_t(std::max<int64_t>(given, 0));
    return budget;
}

static float getUnit(const HBDictionary* options)
{
    float unit = 0;
    HBNumberGet(options->get(kZDRIOSceneSourceConvertToUnit), &unit);
    // Zero, negative, infinite and undefined units all come out as 0.
    return std::isfinite(unit) && unit > 0 ? unit : 0;
}

void ZDRIOFinalizeLoadScene(
    ZDRScene* scene, ZDRLibrary* library, HBDictionary* options, HBMutableDictionary*)
{
    if (!scene)
        return;
    // Asking the renderer takes locks that come before the scene's.
    uint64_t imageBudget = options ? getImageBudget(options) : 0;
    bool flattens = options && isOn(options, kZDRIOSceneSourceFlattenScene);
    uint64_t videoMemory = flattens ? ZDRRendererContextMaximumAvailableVideoMemory() : 0;

    // Held until the function returns, through all the steps below.
    ZDREntityLockScene lock(scene);
    ZDRNode* root = ZDRSceneGetRootNode(scene);
    if (!root)
        return;
    createTangents(root);
    if (!options)
        return;
    // Before the other options, so that a camera added later and the clipping planes are worked
    // out in the final axes and unit.
    ZDRIOConvertUpAxisAndUnit(
        scene, library, isOn(options, kZDRIOSceneSourceConvertToYUpIfNeeded), getUnit(options));
    if (isOn(options, kZDRIOSceneSourceRemoveColorArrays))
        removeColors(root);
    if (isOn(options, kZDRIOSceneSourceRemoveAllLights))
        removeLights(root);
    if (isOn(options, kZDRIOSceneSourceCleanupMeshes))
        ZDRIOCleanUpMeshes(scene, library);
    if (isOn(options, kZDRIOSceneSourceCreateCameraIfAbsent))
        createCamera(scene);
    // After the removal of lights, so that with both options askForLight finds only the lights
    // that are left.
    if (isOn(options, kZDRIOSceneSourceCreateLightIfAbsent))
        askForLight(scene);
    if (isOn(options, kZDRIOSceneSourceCreateNormalsIfAbsent))
        createNormals(root);
    // After createCamera, so that the range of a new camera is checked as well.
    if (isOn(options, kZDRIOSceneSourceAutoAdjustInvalidZRange))
        adjustClippingPlanes(root);
    if (isOn(options, kZDRIOSceneSourceMakeSourcesCheaper))
        makeSourcesCheaper(root);
    // After the sources were made cheaper, since the interleaved copies are made from the meshes
    // as they are then.
    if (isOn(options, kZDRIOSceneSourceInterleaveSources))
        interleaveSources(root, library);
    if (imageBudget)
        ZDRIOLimitImageMemory(
            scene, imageBudget, isOn(options, kZDRIOSceneSourceTriggerOptionsForRealtimeViewer));
    if (flattens)
        ZDRIOFlattenScene(scene, library, videoMemory);
    // Last, so that the limit is applied to the meshes as the other steps leave them. The root is
    // fetched anew because flattening had the whole scene to work on.
    if (isOn(options, kZDRIOSceneSourceSplitMeshesForGLES))
        ZDRSplitMeshesIfNeededInNodeTree(ZDRSceneGetRootNode(scene), 65535);
}
