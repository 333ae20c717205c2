#pragma once

#include "ZandorRuntime/Math/ZDRSegment3.h"
#include "ZandorRuntime/Utils/ZDRHitTestResult.h"

struct ZDRScene;

// Which geometry lies under a point of a viewport or along a segment, and the way between world and
// viewport points through a point of view: a node with a camera or a light. Lines and points are
// never hit. Points of a viewport are measured from its lower left corner, in the units of its
// size; their depth goes from 0 at the near plane to 1 at the far plane. Callers hold the scene's
// lock.

// Options. Those with a boolean value are on when it is true and off for any other value.

// On when they are absent:
extern HBString* const kZDRHitTestClipToZRange;        // else the ray from the segment's start
extern HBString* const kZDRHitTestBackFaceCulling;     // as the materials say
extern HBString* const kZDRHitTestSkipTransparentNode; // with descendants; needs the next one
extern HBString* const kZDRHitTestSkipHiddenNode;      // its visible descendants can be hit
extern HBString* const kZDRHitTestSortResults;         // nearest first
// Off when they are absent:
extern HBString* const kZDRHitTestIgnoreChildNodes;
extern HBString* const kZDRHitTestBoundingBoxOnly;
extern HBString* const kZDRHitTestFirstFoundOnly;
extern HBString* const kZDRHitTestRootNode; // a node to start from in place of the given one

// Arrays of ZDRHitTestResult, in world space, one for each face that is hit: on an edge, for the
// faces on both sides. The options may be null. The second is null for a scene without nodes, the
// third also for a point of view without projection.
HBRef<HBArray> ZDRNodeCreateHitTestResultsWithSegment(
    ZDRNode* node, const ZDRSegment3& segment, const HBDictionary* options);
HBRef<HBArray> ZDRSceneCreateHitTestResultsWithSegment(
    ZDRScene* scene, const ZDRSegment3& segment, const HBDictionary* options);
HBRef<HBArray> ZDRSceneCreateHitTestResultsAtPoint(ZDRScene* scene, ZDRNode* pointOfView,
    const HBDictionary* options, double x, double y, double width, double height);

// The segment from the near to the far plane behind a point of the viewport.
bool ZDRHitTestComputeHitSegment(ZDRNode* pointOfView, ZDRScene* scene, ZDRVector3* start,
    ZDRVector3* end, double width, double height, double x, double y);

// Between world and viewport points. False, with nothing written, without a projection, and for the
// way back from an empty viewport. With a scene, the planes of a camera that asks for it are fitted
// to it. A point in the plane of the viewer has no place in the viewport; it ends the list.
bool ZDRProjectPoints(const ZDRVector3* points, int64_t count, ZDRNode* pointOfView,
    ZDRVector3* result, double width, double height);
bool ZDRProjectPoints(const ZDRVector3* points, int64_t count, ZDRNode* pointOfView,
    ZDRScene* scene, ZDRVector3* result, double width, double height);
bool ZDRUnProjectPoints(const ZDRVector3* points, int64_t count, ZDRNode* pointOfView,
    ZDRScene* scene, ZDRVector3* result, double width, double height);
// The same with a matrix from the world into clip space.
void ZDRProjectPoints(const ZDRVector3* points, int64_t count, const ZDRMatrix4x4& viewProjection,
    ZDRVector3* result, double width, double height);
bool ZDRUnProjectPoints(const ZDRVector3* points, int64_t count, const ZDRMatrix4x4& viewProjection,
    ZDRVector3* result, double width, double height);
