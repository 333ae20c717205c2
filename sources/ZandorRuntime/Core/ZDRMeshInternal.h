/*
 * Gives the runtime's own code the state bits of a mesh, its ties to geometries and its
 * serialization.
 */
#pragma once

#include "ZandorRuntime/Core/ZDRMesh.h"

enum : uint8_t {
    kZDRMeshElementBoxesValid = 1 << 0,
    kZDRMeshHasMutableSources = 1 << 1,
    kZDRMeshKnowsMutableSources = 1 << 2,
    // Bits 3 to 6 hold a number from 0 to 15, read by masking first and then shifting: 0x28 & 0x78
    // is 0x28, and 0x28 >> 3 is 5.
    kZDRMeshVerticesMaskShift = 3,
    kZDRMeshVerticesMask = 0xF << 3,
};

// A geometry shows the mesh from now on, or no longer.
void ZDRMeshAddGeometry(ZDRMesh* mesh, ZDRGeometry* geometry);
void ZDRMeshRemoveGeometry(ZDRMesh* mesh, ZDRGeometry* geometry);
bool ZDRMeshIsShared(ZDRMesh* mesh); // several geometries show it

// Protocol words.
bool ZDRMeshInitWithPropertyList(
    HBObject* mesh, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBObject> ZDRMeshCopyPropertyList(
    HBObject* mesh, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
bool ZDRMeshFinalizeDeserialization(
    HBObject* mesh, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error);
void ZDRMeshFillLibraryForSerialization(HBObject* mesh, ZDRLibrary* library, HBDictionary* options);
