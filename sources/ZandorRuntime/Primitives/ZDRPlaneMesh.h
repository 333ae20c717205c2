#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"

// A rectangle in the plane z = 0 that faces +z, divided into a grid, with rounded corners if the
// radius is above 0. The texture spans all of it, upright. Triangles, lines and points have
// indices; a strip has none. Null, after an error log, when there would be too many.
HBRef<ZDRMesh> ZDRMeshCreatePlane(ZDRMeshElementType type, int64_t widthSegments,
    int64_t heightSegments, int64_t cornerSegments, double width, double height,
    double cornerRadius);
// The same around another centre.
HBRef<ZDRMesh> ZDRMeshCreatePlaneWithOffset(ZDRMeshElementType type, int64_t widthSegments,
    int64_t heightSegments, int64_t cornerSegments, double width, double height,
    double cornerRadius, double offsetX, double offsetY);
