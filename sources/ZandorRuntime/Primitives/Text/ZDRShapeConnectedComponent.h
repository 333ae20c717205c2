#pragma once

#include "ZandorRuntime/Primitives/Text/ZDRShapeBoundary.h"

// Counter-clockwise. The vertices are those of the component's boundaries.
struct ZDRShapeTriangle {
    const ZDRShapeVertex* vertices[3];
};

// A filled region: an outline and the holes in it.
struct ZDRShapeConnectedComponent {
    std::vector<ZDRShapeBoundary> boundaries; // the outer one first
    std::vector<ZDRShapeTriangle> triangles;
};

// The regions that outlines fill, with their triangles and the inset of a chamfer. Outer outlines
// run clockwise, holes the other way; an outline in a hole fills a region of its own. Outlines that
// cross or touch themselves are left out, others that do so are joined.
std::vector<ZDRShapeConnectedComponent> ZDRShapeBuildConnectedComponents(
    std::vector<ZDRShapeBoundary> boundaries, double chamferRadius);

// The same for the outlines of a glyph, which may cross in any way.
std::vector<ZDRShapeConnectedComponent> ZDRShapeBuildGlyphComponents(
    const std::vector<ZDRShapeBoundary>& boundaries, double chamferRadius);
