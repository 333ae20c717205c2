#pragma once

#include <cstdint>

struct ZDRMesh;
struct ZDRMeshEdgeAntialiasingCache; // what the engine has computed

// How the open edges of a mesh are smoothed.
struct ZDRMeshEdgeAntialiasingSettings {
    bool enabled = false;
    float trimFactor = 1;
    float minimumEdgeLength = 0;
    float minimumEdgeAngle = 0;
    float minimumTriangleArea = 0;
    bool debugMode = false;
};

// Also removes the source of edge data from the mesh. Does nothing without a cache.
void ZDRMeshFreeEdgeAntialiasingCacheIfNeeded(ZDRMesh* mesh);
