#pragma once

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Primitives/Text/ZDRTextParameters.h"

struct ZDRShapeGeometryWords;

extern HBClass kZDRShapeGeometryContextClass;

// A path as a solid. Texts begin with it. The mesh is built when it is asked for, and dropped when
// a parameter changes.
struct ZDRShapeGeometry : ZDRGeometry {
    static constexpr HBClass& kClass = kZDRShapeGeometryContextClass;

    ZDRShapeParameters shape;
    const ZDRShapeGeometryWords* words = nullptr; // of its kind

    // What an application has set reaches the geometry with its transaction. Who asks for the size
    // before gets it from this mesh, which the geometry takes over once the parameters are its own.
    HBRef<ZDRMesh> pendingMesh;
    ZDRTextParameters pendingParameters;
};

HBRef<ZDRShapeGeometry> ZDRShapeGeometryCreate(); // with one material, no path and no depth
uint32_t ZDRShapeGeometryGetTypeID();

// Of shapes and texts. Nobody changes a path that has been set; it brings its flatness with it.
int32_t ZDRShapeGeometryGetPrimitiveType(const ZDRShapeGeometry* geometry);
double ZDRShapeGeometryGetFlatness(const ZDRShapeGeometry* geometry);
double ZDRShapeGeometryGetExtrusionDepth(const ZDRShapeGeometry* geometry);
double ZDRShapeGeometryGetChamferRadius(const ZDRShapeGeometry* geometry);
int32_t ZDRShapeGeometryGetChamferMode(const ZDRShapeGeometry* geometry);
double ZDRShapeGeometryGetMaxDiscretizedStraightLineLength(const ZDRShapeGeometry* geometry);
HGPath* ZDRShapeGeometryGetPeerPath(const ZDRShapeGeometry* geometry);
HGPath* ZDRShapeGeometryGetPeerChamferProfile(const ZDRShapeGeometry* geometry);
void ZDRShapeGeometrySetPrimitiveType(ZDRShapeGeometry* geometry, int32_t type);
void ZDRShapeGeometrySetFlatness(ZDRShapeGeometry* geometry, double flatness);
void ZDRShapeGeometrySetExtrusionDepth(ZDRShapeGeometry* geometry, double depth);
void ZDRShapeGeometrySetChamferRadius(ZDRShapeGeometry* geometry, double radius);
void ZDRShapeGeometrySetChamferMode(ZDRShapeGeometry* geometry, int32_t mode);
void ZDRShapeGeometrySetMaxDiscretizedStraightLineLength(ZDRShapeGeometry* geometry, double length);
void ZDRShapeGeometrySetPeerPath(ZDRShapeGeometry* geometry, HGPath* path);
void ZDRShapeGeometrySetPeerChamferProfile(ZDRShapeGeometry* geometry, HGPath* profile);

void ZDRShapeGeometryInvalidate(ZDRShapeGeometry* geometry); // drops the mesh

// All parameters, with a text's own. Those of a text mean nothing to a shape.
ZDRTextParameters ZDRShapeGeometryGetZDRKitParameters(const ZDRShapeGeometry* geometry);

// As the geometry will be with these parameters. False when there is nothing to see.
bool ZDRShapeGeometryGetBoundingBox(ZDRShapeGeometry* geometry, const ZDRTextParameters& parameters,
    ZDRVector3* minimum, ZDRVector3* maximum);
bool ZDRShapeGeometryGetBoundingSphere(
    ZDRShapeGeometry* geometry, const ZDRTextParameters& parameters, ZDRSphere* sphere);
