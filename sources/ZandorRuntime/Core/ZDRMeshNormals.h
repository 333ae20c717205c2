#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"

#include <vector>

struct ZDRGeometry;

// Smooth normals: at each vertex the unit normals of all triangles around it are added up.

// Adds those of one element to what the source holds. Lines and points, after a warning, have none.
void ZDRUnifyNormalsWithMeshElement(
    const ZDRMeshSource* vertices, const ZDRMeshElement* element, ZDRMeshSource* normals);
// New unit normals from the positions. Null for a mesh without elements or vertices.
HBRef<ZDRMeshSource> ZDRCreateNormalsWithMesh(const ZDRMesh* mesh);
// The same into the mesh's own normals, which must be mutable. Vertices that share one, if that is
// known, get that of all triangles around them.
void ZDRMeshUnifyNormals(ZDRMesh* mesh, const std::vector<uint32_t>& sharers = {});
// For each vertex the first one that has its place and its normal: a smooth surface has several
// there when their texture coordinates differ. Empty when each has its own. Takes longer than new
// normals do, so it is for meshes that get these often.
std::vector<uint32_t> ZDRMeshFindSharedNormals(const ZDRMesh* mesh);

// Texture tangents, for normal maps: x, y, z point to where the texture's u grows, and w tells
// whether its v runs as the right-hand rule wants (1) or is mirrored (-1).

// Null when no element has a triangle.
HBRef<ZDRMeshSource> ZDRCreateTexTangentWithGeometry(const ZDRMesh* mesh,
    const ZDRMeshSource* vertices, const ZDRMeshSource* normals, const ZDRMeshSource* coordinates);
// For every set of texture coordinates, unless the mesh has tangents or lacks what they are made
// from. Whether any were made.
bool ZDRMeshCreateTextureTangentsIfNeeded(ZDRMesh* mesh);
bool ZDRGeometryHasNormalMap(const ZDRGeometry* geometry);            // in one of its materials
bool ZDRGeometryCreateTextureTangentsIfNeeded(ZDRGeometry* geometry); // if it has a normal map
// Where others show the same mesh, the geometry gets another one. Its nodes are not told.
void ZDRGeometryCreateTextureTangents(ZDRGeometry* geometry);
