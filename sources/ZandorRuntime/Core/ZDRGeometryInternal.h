#pragma once

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"

// Only the boxes of the nodes that show the geometry are out of date, not what draws them.
void ZDRGeometryBoundingBoxDidUpdate(ZDRGeometry* geometry);

// What is drawn changes, and the nodes are not told: they have heard that the old mesh is out of
// date, or the new one looks the same.
void ZDRGeometryExchangeMesh(ZDRGeometry* geometry, ZDRMesh* mesh);

// Callbacks of the class record, for derived types that add to them.
HBRef<HBString> ZDRGeometryHBCopyFormatDescription(const HBObject* geometry);
void ZDRGeometryResolveModelPath(HBObject* geometry, ZDRModelPath path, ZDRModelInfo* result);
HBRef<HBArray> ZDRGeometryCopyInstanceVariables(HBObject* geometry);
bool ZDRGeometryGetBoundingBox(
    HBObject* geometry, bool flag, ZDRVector3* minimum, ZDRVector3* maximum);
bool ZDRGeometryGetBoundingSphere(HBObject* geometry, bool flag, ZDRSphere* sphere);
void ZDRGeometrySetSceneID(HBObject* geometry, uint64_t sceneID, bool isIn);
HBObject* ZDRGeometrySearchByID(HBObject* geometry, HBObject* identifier);
bool ZDRGeometryInitWithPropertyList(
    HBObject* geometry, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBObject> ZDRGeometryCopyPropertyList(
    HBObject* geometry, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
bool ZDRGeometryFinalizeDeserialization(
    HBObject* geometry, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error);
void ZDRGeometryFillLibraryForSerialization(
    HBObject* geometry, ZDRLibrary* library, HBDictionary* options);
