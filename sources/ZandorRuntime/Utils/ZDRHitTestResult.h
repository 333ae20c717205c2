#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Foundation/ZDRType.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

struct ZDRNode;

extern HBClass kZDRHitTestResultContextClass;

// Where a hit test has met a node. Local values are in the node's space.
struct ZDRHitTestResult : HBObject {
    static constexpr HBClass& kClass = kZDRHitTestResultContextClass;

    HBRef<ZDRNode> node;
    int64_t geometryIndex = 0; // the element of the mesh; 0 where a box was hit
    int64_t faceIndex = 0;     // its primitive; 0 where a box was hit
    ZDRVector3 localCoordinate;
    ZDRVector3 localNormal;
    ZDRVector3 worldCoordinate;
    ZDRMatrix4x4 modelTransform; // of the node, into world space

    // Of a bent or blended mesh, which soon has another shape: with the weights of the face's
    // corners at the hit.
    HBRef<ZDRMesh> mesh;
    ZDRVector3 placeInFace;

    bool smoothedValuesComputed = false;
    ZDRVector3 smoothedLocalNormal;
    ZDRVector3 smoothedLocalCoordinate;
};

uint32_t ZDRHitTestResultGetTypeID();
HBRef<ZDRHitTestResult> ZDRHitTestResultCreate();
// Keeps what can be asked of the mesh later, as it is now.
void ZDRHitTestResultKeepMesh(ZDRHitTestResult* result, ZDRMesh* mesh);
ZDRNode* ZDRHitTestResultGetNode(const ZDRHitTestResult* result);
void ZDRHitTestResultSetNode(ZDRHitTestResult* result, ZDRNode* node);
int64_t ZDRHitTestResultGetGeometryIndex(const ZDRHitTestResult* result);
int64_t ZDRHitTestResultGetFaceIndex(const ZDRHitTestResult* result);
const ZDRVector3& ZDRHitTestResultGetLocalCoordinate(const ZDRHitTestResult* result);
const ZDRVector3& ZDRHitTestResultGetLocalNormal(const ZDRHitTestResult* result);
const ZDRVector3& ZDRHitTestResultGetWorldCoordinate(const ZDRHitTestResult* result);
const ZDRMatrix4x4& ZDRHitTestResultGetModelTransform(const ZDRHitTestResult* result);
ZDRVector3 ZDRHitTestResultGetWorldNormal(const ZDRHitTestResult* result);

// (0, 0) without such coordinates.
ZDRVector2 ZDRHitTestResultGetTextureCoordinate(const ZDRHitTestResult* result, int64_t channel);

// On the curved surface that the normals of the hit face suggest. Computed at the first request.
const ZDRVector3& ZDRHitTestResultGetSmoothedLocalCoordinate(ZDRHitTestResult* result);
const ZDRVector3& ZDRHitTestResultGetSmoothedLocalNormal(ZDRHitTestResult* result);
ZDRVector3 ZDRHitTestResultGetSmoothedWorldCoordinate(ZDRHitTestResult* result);
ZDRVector3 ZDRHitTestResultGetSmoothedWorldNormal(ZDRHitTestResult* result);

// The same for a location on a face of a mesh. The normal may be null.
void ZDRSurfacePositionWithBlinnApproximationOnMeshAtLocation(ZDRVector3* position,
    const ZDRMesh* mesh, int64_t element, int64_t face, const ZDRVector3& location,
    ZDRVector3* normal);
