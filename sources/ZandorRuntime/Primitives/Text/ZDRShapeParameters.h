#pragma once

#include "Host/Graphics/HGPath.h"

#include <cfloat>

enum ZDRShapeChamferMode : int32_t {
    kZDRShapeChamferBoth = 0,
    kZDRShapeChamferFront = 1,
    kZDRShapeChamferBack = 2,
};

// How an outline becomes a solid. Key paths lead to the floats.
struct ZDRShapeParameters {
    int32_t primitiveType = 0; // kept for applications; the mesh has triangles
    float flatness = 0.6f;
    float extrusionDepth = 0;
    float chamferRadius = 0;
    int32_t chamferMode = kZDRShapeChamferBoth;
    float maxDiscretizedStraightLineLength = FLT_MAX;
    HBRef<HGPath> path;
    HBRef<HGPath> chamferProfile; // null: a quarter of a circle

    bool operator==(const ZDRShapeParameters&) const = default; // the very same paths
};

// As they are built: without what is no number or below 0, and with a chamfer that takes half of
// the depth at most.
double ZDRShapeGetDepth(const ZDRShapeParameters& parameters);
double ZDRShapeGetChamferRadius(const ZDRShapeParameters& parameters);
