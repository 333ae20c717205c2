#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"

struct ZDRMesh;
struct ZDRNode;

extern HBClass kZDRGeometryContextClass;

// What a node draws.
struct ZDRGeometry : ZDREntity {
    static constexpr HBClass& kClass = kZDRGeometryContextClass;
};

ZDRMesh* ZDRGeometryGetMesh(ZDRGeometry* geometry);
HBArray* ZDRGeometryGetLOD(const ZDRGeometry* geometry); // of ZDRLOD
// Never culled, because a program of the application draws it.
bool ZDRGeometryIsAlwaysRendered(const ZDRGeometry* geometry);

// Nodes that show the geometry are told when it changes. They are not retained.
void ZDRGeometryTrackNode(ZDRGeometry* geometry, ZDRNode* node);
void ZDRGeometryUntrackNode(ZDRGeometry* geometry, ZDRNode* node);

void ZDRGeometryShadingDidUpdate(ZDRGeometry* geometry);
