/*
 * Lets shapes and texts share one geometry implementation. Two function pointers hold what differs
 * between them, and ZDRShapeGeometryMakeProtocolWords builds one table in which only the copy
 * function varies. Setters go through ZDRShapeGeometryChange, so the mesh is dropped just when a
 * value really differs.
 */
#pragma once

#include "ZandorRuntime/Core/ZDRGeometryInternal.h"
#include "ZandorRuntime/Primitives/ZDRShapeGeometry.h"

// In what shapes and texts differ.
struct ZDRShapeGeometryWords {
    // Fills in what the kind adds. For a text that is the layout and useSeparateGeometryElements;
    // the other fields stay as the caller left them.
    void (*getParameters)(const ZDRShapeGeometry* geometry, ZDRTextParameters* parameters);
    // Builds from the parameters passed in, which may differ from those the geometry holds at the
    // time.
    HBRef<ZDRMesh> (*createMesh)(ZDRShapeGeometry* geometry, const ZDRTextParameters& parameters);
};

void ZDRShapeGeometryInit(ZDRShapeGeometry* geometry, const ZDRShapeGeometryWords& words);

void ZDRShapeGeometrySetValue(HBObject* geometry, void* address, const void* bytes, int64_t length);
void ZDRShapeGeometryResolveModelPath(HBObject* geometry, ZDRModelPath path, ZDRModelInfo* result);

// Archives keep the mesh and the materials, and no parameters.
constexpr ZDRProtocolWords ZDRShapeGeometryMakeProtocolWords(
    HBRef<HBObject> (*createCopy)(HBObject*))
{
    return {
        .setValue = ZDRShapeGeometrySetValue,
        .resolveModelPath = ZDRShapeGeometryResolveModelPath,
        .copyInstanceVariables = ZDRGeometryCopyInstanceVariables,
        .getBoundingBox = ZDRGeometryGetBoundingBox,
        .getBoundingSphere = ZDRGeometryGetBoundingSphere,
        .setSceneID = ZDRGeometrySetSceneID,
        .searchByID = ZDRGeometrySearchByID,
        .initWithPropertyList = ZDRGeometryInitWithPropertyList,
        .copyPropertyList = ZDRGeometryCopyPropertyList,
        .finalizeDeserialization = ZDRGeometryFinalizeDeserialization,
        .fillLibraryForSerialization = ZDRGeometryFillLibraryForSerialization,
        .createCopy = createCopy,
    };
}

// Drops the mesh when the value is another one.
template <class T, class V>
void ZDRShapeGeometryChange(ZDRShapeGeometry* geometry, T& member, const V& value)
{
    // Without this test, setting the same value again would cost a rebuild of the mesh.
    if (member == value)
        return;
    member = value;
    ZDRShapeGeometryInvalidate(geometry);
}
