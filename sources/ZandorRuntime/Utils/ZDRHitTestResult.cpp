/*
 * Answers questions about a hit: stored fields directly, texture coordinates, world normals and
 * smoothed values by calculation. Texture coordinates and smoothing find the hit triangle again in
 * a mesh and weight its corners by the place of the hit. That mesh is the one kept in the result,
 * or else the one the node presents at the time of the call. Smoothed values are computed once and
 * stored, so the node, the indexes and the local coordinate must be set before they are first
 * asked for.
 */
#include "ZandorRuntime/Utils/ZDRHitTestResult.h"

#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Math/ZDRTriangle3.h"

#include <cmath>

constinit HBClass kZDRHitTestResultContextClass{
    .name = "ZDRHitTestResult", .create = HBCreateInstance<ZDRHitTestResult>};

uint32_t ZDRHitTestResultGetTypeID()
{
    return ZDRTypeRegister(kZDRHitTestResultContextClass);
}

HBRef<ZDRHitTestResult> ZDRHitTestResultCreate()
{
    return HBCreate<ZDRHitTestResult>();
}

ZDRNode* ZDRHitTestResultGetNode(const ZDRHitTestResult* result)
{
    return result->node;
}

void ZDRHitTestResultSetNode(ZDRHitTestResult* result, ZDRNode* node)
{
    result->node = node;
}

int64_t ZDRHitTestResultGetGeometryIndex(const ZDRHitTestResult* result)
{
    return result->geometryIndex;
}

int64_t ZDRHitTestResultGetFaceIndex(const ZDRHitTestResult* result)
{
    return result->faceIndex;
}

const ZDRVector3& ZDRHitTestResultGetLocalCoordinate(const ZDRHitTestResult* result)
{
    return result->localCoordinate;
}

const ZDRVector3& ZDRHitTestResultGetLocalNormal(const ZDRHitTestResult* result)
{
    return result->localNormal;
}

const ZDRVector3& ZDRHitTestResultGetWorldCoordinate(const ZDRHitTestResult* result)
{
    return result->worldCoordinate;
}

const ZDRMatrix4x4& ZDRHitTestResultGetModelTransform(const ZDRHitTestResult* result)
{
    return result->modelTransform;
}

// Normals need the normal matrix: under a scale of (2, 1, 1) the plain transform would tilt the
// normal of a slanted face off its perpendicular. The matrix can change the length, hence the
// normalizing.
static ZDRVector3 worldNormal(const ZDRHitTestResult* result, const ZDRVector3& localNormal)
{
    ZDRMatrix4x4 normalMatrix = result->modelTransform;
    ZDRMatrix4x4ComputeNormalMatrix(result->modelTransform, &normalMatrix);
    ZDRVector3 normal;
    ZDRVector3RotateAndScale(localNormal, normalMatrix, &normal);
    ZDRVector3Normalize(&normal);
    return normal;
}

ZDRVector3 ZDRHitTestResultGetWorldNormal(const ZDRHitTestResult* result)
{
    return worldNormal(result, result->localNormal);
}

namespace {

// One triangle: the numbers of its vertices, which also pick values from other sources, and their
// positions.
struct Face {
    uint32_t corners[3];
    ZDRTriangle3 positions;
};

} // namespace

// Reads just the triangle with this number from the element. False, with nothing written, when the
// element is missing or has no such triangle.
static bool findFace(const ZDRMesh* mesh, int64_t elementIndex, int64_t face, Face* found)
{
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
    const ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, elementIndex);
    bool isFound = false;
    if (!element)
        return false;
    ZDRIndexReader(element, positions.count())
        .forEachTriangle(face, 1, [&](int64_t, uint32_t a, uint32_t b, uint32_t c) {
            *found = {
                {a, b, c}, {{positions.vector3(a), positions.vector3(b), positions.vector3(c)}}};
            isFound = true;
        });
    return isFound;
}

// The kept mesh goes first, since the node's own may have changed shape after the hit.
static const ZDRMesh* meshOf(const ZDRHitTestResult* result)
{
    if (result->mesh)
        return result->mesh;
    return result->node ? ZDRNodeGetPresentationMesh(result->node) : nullptr;
}

ZDRVector2 ZDRHitTestResultGetTextureCoordinate(const ZDRHitTestResult* result, int64_t channel)
{
    const ZDRMesh* mesh = meshOf(result);
    const ZDRMeshSource* source = mesh
        ? ZDRMeshGetSourceWithSemanticAndInputSet(mesh, kZDRMeshSemanticTexcoord, channel)
        : nullptr;
    Face face;
    // With a kept mesh the weights stored at the hit count, whatever the positions are now;
    // otherwise they are computed from the local coordinate.
    ZDRVector3 weights = result->placeInFace;
    if (!source || !findFace(mesh, result->geometryIndex, result->faceIndex, &face)
        || (!result->mesh
            && !ZDRTriangle3BarycentricCoordinates(
                face.positions, result->localCoordinate, &weights)))
        return {};
    ZDRVertexReader reader(source);
    const double weight[3] = {weights.x, weights.y, weights.z};
    // Weights of 0.5, 0.25 and 0.25 with values 0, 1 and 0 at the corners give 0.25.
    ZDRVector2 sum;
    for (int i = 0; i < 3; i++) {
        ZDRVector2 coordinates = reader.vector2(face.corners[i]);
        sum = {sum.x + coordinates.x * weight[i], sum.y + coordinates.y * weight[i]};
    }
    return sum;
}

static ZDRVector3 normalized(ZDRVector3 vector)
{
    ZDRVector3Normalize(&vector);
    return vector;
}

// The position starts as the location, so an early return leaves the point on the flat face. The
// normal is written only once the face and the weights are found.
void ZDRSurfacePositionWithBlinnApproximationOnMeshAtLocation(ZDRVector3* position,
    const ZDRMesh* mesh, int64_t element, int64_t faceIndex, const ZDRVector3& location,
    ZDRVector3* normal)
{
    *position = location;
    Face face;
    ZDRVector3 weights;
    if (!findFace(mesh, element, faceIndex, &face)
        || !ZDRTriangle3BarycentricCoordinates(face.positions, location, &weights)) {
        ZDRLogErr("ZDRTriangle3BarycentricCoordinates fail");
        return;
    }
    ZDRVertexReader normals(ZDRMeshGetNormals(mesh));
    const double weight[3] = {weights.x, weights.y, weights.z};
    ZDRVector3 weighted[3];
    for (int i = 0; i < 3; i++)
        weighted[i] = normals.vector3(face.corners[i]) * weight[i];
    ZDRVector3 smoothed = normalized(weighted[0] + weighted[1] + weighted[2]);
    if (normal)
        *normal = smoothed;

    // Each corner says how far the surface bulges above the face.
    double height = 0;
    // With equal normals on a flat face, alpha is 90 degrees and beta 0, so cos(90) adds no
    // height. With beta at 60 degrees and a corner at distance 1, cos(90 - 30) / cos(30) gives
    // about 0.58, times the corner's weight.
    for (int i = 0; i < 3; i++) {
        ZDRVector3 toCorner = face.positions.points[i] - location;
        double alpha = ZDRVector3Angle(toCorner, smoothed);
        double beta = ZDRVector3Angle(smoothed, weighted[i]);
        double cosine = std::cos(beta / 2);
        if (cosine == 0) {
            ZDRLogErr("ZDRSurfacePositionWithBlinnApproximationOnMeshAtLocation inconsistency");
            return;
        }
        height += std::cos(alpha - beta / 2) * ZDRVector3Length(toCorner) / cosine * weight[i];
    }
    *position = location + smoothed * height;
}

// The flag is set before the checks, so a failure is logged once and not tried again. Without a
// node or a mesh the smoothed values stay as they were.
static void computeSmoothedValues(ZDRHitTestResult* result)
{
    if (result->smoothedValuesComputed)
        return;
    result->smoothedValuesComputed = true;
    if (!result->node)
        return ZDRLogErr("_ZDRHitTestResultComputeSmoothedValues no node");
    const ZDRMesh* mesh = meshOf(result);
    if (!mesh)
        return ZDRLogErr("_ZDRHitTestResultComputeSmoothedValues no mesh");
    ZDRSurfacePositionWithBlinnApproximationOnMeshAtLocation(&result->smoothedLocalCoordinate, mesh,
        result->geometryIndex, result->faceIndex, result->localCoordinate,
        &result->smoothedLocalNormal);
}

// Call it after the node, the indexes and the local coordinate are set, as it reads them. The mesh
// is stored first because the smoothing looks for it there. Without normals the smoothing waits
// for a request.
void ZDRHitTestResultKeepMesh(ZDRHitTestResult* result, ZDRMesh* mesh)
{
    result->mesh = mesh;
    Face face;
    if (findFace(mesh, result->geometryIndex, result->faceIndex, &face))
        ZDRTriangle3BarycentricCoordinates(
            face.positions, result->localCoordinate, &result->placeInFace);
    if (ZDRMeshGetNormals(mesh))
        computeSmoothedValues(result);
}

const ZDRVector3& ZDRHitTestResultGetSmoothedLocalCoordinate(ZDRHitTestResult* result)
{
    computeSmoothedValues(result);
    return result->smoothedLocalCoordinate;
}

const ZDRVector3& ZDRHitTestResultGetSmoothedLocalNormal(ZDRHitTestResult* result)
{
    computeSmoothedValues(result);
    return result->smoothedLocalNormal;
}

ZDRVector3 ZDRHitTestResultGetSmoothedWorldCoordinate(ZDRHitTestResult* result)
{
    ZDRVector3 world;
    ZDRVector3MultMatrix4x4(
        ZDRHitTestResultGetSmoothedLocalCoordinate(result), result->modelTransform, &world);
    return world;
}

ZDRVector3 ZDRHitTestResultGetSmoothedWorldNormal(ZDRHitTestResult* result)
{
    return worldNormal(result, ZDRHitTestResultGetSmoothedLocalNormal(result));
}
