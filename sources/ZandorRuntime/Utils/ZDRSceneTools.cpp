/*
 * Scales the lengths of a scene, collects its geometries and works out how a node is turned.
 * Scaling walks the node tree and hands each mesh, light and camera to its own function, which can
 * also be called alone. Only the walk remembers what it has already scaled; the single functions
 * multiply again at each call.
 */
#include "ZandorRuntime/Utils/ZDRSceneTools.h"

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Math/ZDRMirror.h"
#include "ZandorRuntime/Utils/ZDRFlattening.h"

// Scaling

void ZDRApplyScaleFactorOnScene(ZDRScene* scene, double factor)
{
    ZDRApplyScaleFactorOnNode(ZDRSceneGetRootNode(scene), true, factor);
}

static void scalePositions(ZDRTransforms* transforms, double factor)
{
    ZDRVector3 position;
    ZDRTransformsGetPosition(transforms, &position);
    ZDRTransformsSetPosition(transforms, position * factor);
    if (!ZDRTransformsHasPivot(transforms))
        return;
    // The variable is used again, now for the pivot. A pivot at zero needs no new value, as zero
    // times the factor is zero.
    ZDRTransformsGetPivotPosition(&position, transforms);
    if (!ZDRVector3IsZero(position))
        ZDRTransformsSetPivotPosition(transforms, position * factor);
}

void ZDRApplyScaleFactorOnNode(ZDRNode* root, bool recursive, double factor)
{
    if (!root)
        return;
    // Holds the geometries, meshes, lights and cameras met in this call. Without it, a mesh under
    // two nodes would grow by 4 instead of 2 with a factor of 2.
    HBTable<const HBObject*> scaled;
    auto isFirst = [&scaled](const HBObject* object) { return object && scaled.set(object); };
    ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        scalePositions(node->transforms, factor);
        // Geometries and meshes are checked apart, because two geometries can share one mesh. The
        // mesh is then scaled once, but each geometry is still told of the change.
        if (isFirst(node->geometry)) {
            ZDRMesh* mesh = ZDRGeometryGetMesh(node->geometry);
            if (isFirst(mesh))
                ZDRApplyScaleFactorOnGeometry(mesh, factor);
            ZDRNotifyGeometryDidChange(node->geometry);
        }
        if (ZDRLight* light = ZDRNodeGetLight(node); isFirst(light))
            ZDRApplyScaleFactorOnLight(light, factor);
        if (ZDRCamera* camera = ZDRNodeGetCamera(node); isFirst(camera))
            ZDRApplyScaleFactorOnCamera(camera, factor);
        // Without recursion the walk ends after the root, which has been scaled by then.
        return recursive ? kZDRNodeWalkOn : kZDRNodeWalkStop;
    });
}

void ZDRApplyScaleFactorOnMesh(ZDRGeometry* geometry, double factor)
{
    if (ZDRMesh* mesh = ZDRGeometryGetMesh(geometry)) {
        ZDRApplyScaleFactorOnGeometry(mesh, factor);
        ZDRNotifyGeometryDidChange(geometry);
    }
}

void ZDRApplyScaleFactorOnGeometry(ZDRMesh* mesh, double factor)
{
    ZDRMeshSource* vertices = ZDRMeshGetVertices(mesh);
    // The new positions go into a copy, so whoever else holds the old source keeps its values. A
    // mesh without vertices, or a failed copy, leaves the mesh as it was.
    auto scaled = vertices ? ZDRMeshSourceCreateMutableCopy(vertices) : nullptr;
    if (!scaled)
        return;
    ZDRVertexReader reader(vertices);
    ZDRVertexWriter writer(scaled);
    for (int64_t i = 0; i < writer.count(); i++)
        writer.set(i, reader.vector3(i) * factor);
    // The copy is closed only after the last write and before the mesh gets it. Other sources,
    // such as normals, aren't touched.
    ZDRMeshSourceMakeImmutable(scaled);
    ZDRMeshSetSourceWithInputSet(mesh, scaled, 0);
}

void ZDRApplyScaleFactorOnLight(ZDRLight* light, double factor)
{
    ZDRLightSetZNear(light, ZDRLightGetZNear(light) * factor);
    ZDRLightSetZFar(light, ZDRLightGetZFar(light) * factor);
    // Both ends of the falloff are distances and grow with the scene. The product is made in
    // double and only then cut to float.
    for (auto index : {kZDRLightAttenuationStart, kZDRLightAttenuationEnd}) {
        float distance = ZDRLightGetFloatAttenuation(light, index);
        ZDRLightSetFloatAttenuation(light, index, float(distance * factor));
    }
}

void ZDRApplyScaleFactorOnCamera(ZDRCamera* camera, double factor)
{
    ZDRCameraSetFocalDistance(camera, float(ZDRCameraGetFocalDistance(camera) * factor));
    ZDRCameraSetFocalSize(camera, float(ZDRCameraGetFocalSize(camera) * factor));
    // Not by the setters, which would drop a projection matrix that the camera was given.
    ZDRProjectionInfos* infos = ZDRCameraGetProjectionInfosPtr(camera);
    infos->zNear *= factor;
    infos->zFar *= factor;
}

// Copies and rotations

static HBRef<ZDRGeometry> createBakedCopy(ZDRNode* node)
{
    // The node's own geometry must stay as it is, so the baked mesh is put into this copy. A
    // geometry without a mesh is copied without baking.
    auto copy = ZDRGeometryCreateCopy(node->geometry);
    if (ZDRMesh* mesh = ZDRGeometryGetMesh(node->geometry)) {
        const ZDRMatrix4x4& matrix = ZDRNodeGetWorldMatrix(node);
        auto baked = ZDRMeshCopyWithTransform(mesh, matrix);
        // A mirroring matrix, such as a scale of (-1, 1, 1), reverses the order in which corners
        // run around a triangle. Turning the elements makes up for it, so that front faces stay in
        // front.
        if (ZDRMatrix4x4IsMirror(matrix))
            ZDRMeshTurnElements(baked);
        ZDRGeometrySetMesh(copy, baked);
    }
    return copy;
}

HBRef<HBArray> ZDRSceneCopyMeshes(ZDRScene* scene, bool bakeWorldTransform, bool skipShared)
{
    auto geometries = HBMutableArrayCreate();
    ZDRNode* root = ZDRSceneGetRootNode(scene);
    if (!root)
        return geometries;
    HBTable<const ZDRGeometry*> seen;
    HBRef<HBArray> nodes = ZDRNodeCopyNodesWithAttribute(root, kZDRGeometryKey, false);
    for (ZDRNode* node : HBEach<ZDRNode>(nodes)) {
        // The geometry is recorded in either case, and only `skipShared` makes a repeat count. One
        // geometry under three nodes gives three entries without it and one with it; when baked,
        // that one has the place of the first node.
        if (!seen.set(node->geometry.get()) && skipShared)
            continue;
        if (bakeWorldTransform)
            geometries->append(createBakedCopy(node));
        else
            geometries->append(node->geometry);
    }
    return geometries;
}

void ZDRNodeComputeWorldRotationMatrix(ZDRNode* node, ZDRMatrix4x4* matrix)
{
    *matrix = kZDRMatrix4x4Identity;
    // Goes from the node up to the root. A null node leaves the identity.
    for (; node; node = node->parent) {
        ZDRQuaternion rotation{0, 0, 0, 1};
        ZDRMatrix4x4 turned;
        // Only the rotation is asked for at each level, so translations and scales drop out before
        // they can mix into the product.
        ZDRMatrix4x4GetAffineTransforms(
            ZDRTransformsGetTransformMatrix(node->transforms), nullptr, &rotation, nullptr);
        ZDRMatrix4x4MakeRotation(&turned, rotation);
        // The turn of the child stands on the left and that of its parent on the right. Rotations
        // don't commute, so swapping them would give another result for nested turns.
        ZDRMatrix4x4Mult(*matrix, turned, matrix);
    }
}

HBRef<ZDRTransforms> ZDRNodeCopyWorldRotationTransforms(ZDRNode* node)
{
    ZDRMatrix4x4 rotation;
    ZDRNodeComputeWorldRotationMatrix(node, &rotation);
    auto transforms = ZDRTransformsCreate();
    ZDRTransformsSetTransformMatrix(transforms, rotation);
    return transforms;
}
