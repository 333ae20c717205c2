#pragma once

#include "ZandorRuntime/Core/ZDRMeshSource.h"

// What stands for a component that is not given. The last one of a value may have its own.
double ZDRMissingComponent(ZDRMeshSourceSemantic semantic, bool isLast);

// How components are read: colours of one and two bytes are never negative.
ZDRBaseType ZDRTypeOfComponents(ZDRMeshSourceSemantic semantic, ZDRBaseType type);

// The stored number that stands for 1. Positions, joint numbers and edge data are taken as stored.
double ZDRUnitOfComponents(ZDRMeshSourceSemantic semantic, ZDRBaseType type);

// Bytes take the low 8 bits of the integer part: joints rely on 255 for -1.
void ZDRStoreComponent(ZDRBaseType type, void* address, double value);

// Protocol words.
bool ZDRMeshSourceInitWithPropertyList(
    HBObject* source, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBObject> ZDRMeshSourceCopyPropertyList(
    HBObject* source, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
bool ZDRMeshSourceFinalizeDeserialization(
    HBObject* source, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error);
