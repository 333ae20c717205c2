#pragma once

#include <cstdint>

struct ZDRGeometry;
struct ZDRMesh;
struct ZDRMeshEdgeAntialiasingCache; // what the engine has computed

// How the open edges of a mesh are smoothed. Only the switch has an effect on the data.
struct ZDRMeshEdgeAntialiasingSettings {
    bool enabled = false;
    float trimFactor = 1;
    float minimumEdgeLength = 0;
    float minimumEdgeAngle = 0;
    float minimumTriangleArea = 0;
    bool debugMode = false;
};

// Null when there are none and none are wanted.
ZDRMeshEdgeAntialiasingSettings* ZDRMeshGetEdgeAntialiasingSettings(ZDRMesh* mesh, bool create);

// After the settings, the mesh or its first element have changed. The mesh gets a source of edge
// data, two channels for each vertex: on an open edge one of them is 0 at both ends, so that what
// is interpolated between vertices tells how near the edge is. It goes when the switch is off.
void ZDRGeometryUpdateEdgeAntialiasingSettings(ZDRGeometry* geometry);
void ZDRGeometryUpdateEdgeAntialiasingCacheIfNeeded(ZDRMesh* mesh);

// Also removes the source of edge data from the mesh. Does nothing without a cache.
void ZDRMeshFreeEdgeAntialiasingCacheIfNeeded(ZDRMesh* mesh);
