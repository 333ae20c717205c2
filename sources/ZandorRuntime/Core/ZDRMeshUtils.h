#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

struct ZDRGeometry;

// Building, combining and changing whole meshes. What is created belongs to the caller; what is
// given stays as it is, unless a function says so.

HBRef<ZDRMesh> ZDRMeshCreateWithMeshSourcesAndMeshElements(
    const HBArray* sources, const HBArray* elements);
HBRef<ZDRGeometry> ZDRGeometryCreateWithMeshSourcesAndMeshElements(
    const HBArray* sources, const HBArray* elements);

// Positions, normals and first texture coordinates as floats; what a mesh lacks is zero. Every
// element stays one, single-sided. Null for no mesh, a copy for one.
HBRef<ZDRMesh> ZDRMeshCreateByMergingMeshes(const HBArray* meshes);
HBRef<ZDRGeometry> ZDRGeometryMergeMeshes(const HBArray* meshes);

// Positions as points, tangents as directions, normals by the normal matrix; under a singular
// matrix normals stay as they are. The other sources are shared.
HBRef<ZDRMesh> ZDRMeshCopyWithTransform(ZDRMesh* mesh, const ZDRMatrix4x4& matrix);
// The same with normals turned by the matrix itself and made unit vectors.
HBRef<ZDRMesh> ZDRCreateTransformedGeometry(ZDRMesh* mesh, const ZDRMatrix4x4& matrix);
// All sources in one block, a vertex after the other. Null, after a warning, when their counts
// differ.
HBRef<ZDRMesh> ZDRMeshCreateCopyWithInterleavedSources(ZDRMesh* mesh);

// Copies the values of a source to value `first` of another one and those after it, then transforms
// the copies: normals as directions, all others as points. The matrix may be null. False when the
// values don't fit.
bool ZDRTransformAndAppendMeshSource(ZDRMeshSource* destination, const ZDRMeshSource* source,
    const ZDRMatrix4x4* matrix, int64_t first);
// Transforms values in place. Directions keep their length.
void ZDRTransformFloatsInAccessor(const ZDRSourceAccessor* accessor, int64_t first, int64_t count,
    const ZDRMatrix4x4& matrix, bool asDirections);

// The mean of the positions; false, with zeros, when there is none.
bool ZDRMeshBarycenter(const ZDRMesh* mesh, ZDRVector3* center);
bool ZDRGeometryBarycenter(ZDRGeometry* geometry, ZDRVector3* center);

// Computed anew; ZDRGetBoundingBox and ZDRGetBoundingSphere answer from what the mesh keeps.
// Without positions the box is false and inside out.
bool ZDRMeshComputeBoundingBox(const ZDRMesh* mesh, ZDRVector3* minimum, ZDRVector3* maximum);
bool ZDRMeshComputeBoundingSphere(ZDRMesh* mesh, ZDRSphere* sphere);
// Without them a mesh keeps a point at its origin for its box, and its geometry has none.
bool ZDRMeshHasPositions(const ZDRMesh* mesh);

// Turns a strip with 16-bit indices into a list of triangles, in place; others stay as they are.
bool ZDRMeshElementConvertStripToTriangleList(ZDRMeshElement* element);

// Replaces normals by signed and colours by unsigned bytes, where the sources allow it.
void ZDRGeometryMakeSourcesCheaperWhenRelevant(ZDRGeometry* geometry, const HBDictionary* lightmap);
