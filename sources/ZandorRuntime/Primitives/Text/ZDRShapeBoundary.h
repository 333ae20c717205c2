#pragma once

#include "ZandorRuntime/Math/ZDRVector2.h"

#include <cstdint>
#include <vector>

struct HGPath;

enum ZDRShapeVertexOrigin : int32_t {
    kZDRShapeVertexOriginLine = 0,
    kZDRShapeVertexOriginCurveStart = 1,
    kZDRShapeVertexOriginCurveEnd = 2,
    kZDRShapeVertexOriginCurveInterior = 3,
};

// A corner of an outline. Normals have length 1 and point to the left of the outline's direction.
struct ZDRShapeVertex {
    ZDRVector2 position;
    ZDRVector2 normalIn = {};      // of the edge that arrives, and the only one of a smooth vertex
    ZDRVector2 normalOut = {};     // of the edge that leaves a corner
    ZDRVector2 insetPosition = {}; // where a chamfer meets the face
    double insetDistance = 0;      // how far the edges have moved inwards there
    bool hasTwoNormals = false;
    ZDRShapeVertexOrigin origin = kZDRShapeVertexOriginLine;
};

// A closed outline. It returns from the last vertex to the first.
struct ZDRShapeBoundary {
    std::vector<ZDRShapeVertex> vertices;
};

// One for each outline of the path, also for those that can't be filled. Curves become lines that
// stray from them by no more than the flatness, and lines are cut into pieces of the maximum
// length; 0 or less is no limit. Points closer together than 0.01 become one, in paths smaller than
// 10 than a thousandth of the larger side.
std::vector<ZDRShapeBoundary> ZDRShapeBoundaryMakeWithHGPath(
    const HGPath* path, double flatness, double maxLength);

enum class ZDRShapeOrientation { Clockwise, CounterClockwise };
ZDRShapeOrientation ZDRShapeBoundaryGetOrientation(const ZDRShapeBoundary& boundary);
double ZDRShapeBoundaryGetArea(const ZDRShapeBoundary& boundary); // below 0 when it runs clockwise
void ZDRShapeBoundaryReverse(ZDRShapeBoundary& boundary);         // with its normals
