#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"

// The meshes of ready-made shapes, centred on the origin and upright: y is their axis. A radial
// span is the part of a full turn that is swept; below 1 the shape is closed by two more surfaces.
// Each surface is an element, in the order given below.
//
// Null for sizes that make no shape, such as a radius of 0, and, after an error log, when there
// would be too many vertices. Negative counts are 0.

enum ZDRSphereType : int32_t {
    kZDRSphereGeodesic = 1,     // of triangles of nearly equal size; it has no radial span
    kZDRSphereHemisphere = 2,   // the upper half, open below
    kZDRSphereLongitudinal = 3, // and any other value
};

HBRef<ZDRMesh> ZDRMeshCreateSphere(ZDRMeshElementType type, int64_t segments, int32_t sphereType,
    double radius, double radialSpan);

// Side, top, bottom. A radius of the cone may be 0, and that surface is missing then.
HBRef<ZDRMesh> ZDRMeshCreateCylinder(ZDRMeshElementType type, int64_t radialSegments,
    int64_t heightSegments, double radius, double height, double radialSpan);
HBRef<ZDRMesh> ZDRMeshCreateCone(ZDRMeshElementType type, int64_t radialSegments,
    int64_t heightSegments, double topRadius, double bottomRadius, double height);

// Outside, inside, top, bottom.
HBRef<ZDRMesh> ZDRMeshCreateTube(ZDRMeshElementType type, int64_t radialSegments,
    int64_t heightSegments, double innerRadius, double outerRadius, double height,
    double radialSpan);

// A cylinder between two half spheres, which belong to the height.
HBRef<ZDRMesh> ZDRMeshCreateCapsule(ZDRMeshElementType type, int64_t radialSegments,
    int64_t heightSegments, int64_t capSegments, double capRadius, double height);

HBRef<ZDRMesh> ZDRMeshCreateTorus(ZDRMeshElementType type, int64_t ringSegments,
    int64_t pipeSegments, double ringRadius, double pipeRadius, double radialSpan);

// Front, right, back, left, top, bottom. The edges are rounded by half the smallest side at most.
// The material map has 4 bits for each of them: those with the same number share one element, at
// the place of the first. With a map of 0 each has its own.
HBRef<ZDRMesh> ZDRMeshCreateChamferBox(ZDRMeshElementType type, int64_t widthSegments,
    int64_t heightSegments, int64_t lengthSegments, int64_t chamferSegments, uint32_t materialMap,
    double width, double height, double length, double chamferRadius);

// Front, right, back, left, base. The base lies in y = 0.
HBRef<ZDRMesh> ZDRMeshCreatePyramid(ZDRMeshElementType type, int64_t widthSegments,
    int64_t heightSegments, int64_t lengthSegments, double width, double height, double length);
