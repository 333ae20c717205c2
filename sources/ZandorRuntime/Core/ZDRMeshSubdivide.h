#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"

// A new element with four triangles for each one of a list. The sources, which must be mutable and
// of equal count, get a vertex for every edge: halfway, or with `smooth` and normals on the surface
// that the normals describe. Normals and texture coordinates may be null. Null, with the sources
// left alone, when that can't be done. The mesh keeps its element.
HBRef<ZDRMeshElement> ZDRMeshSubdivide(ZDRMesh* mesh, int64_t elementIndex, ZDRMeshElement* element,
    ZDRMeshSource* vertices, ZDRMeshSource* normals, ZDRMeshSource* coordinates, bool smooth);
