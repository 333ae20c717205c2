/*
 * Ties mesh elements to property lists: one function fills an element, the other describes one.
 */
#pragma once

#include "ZandorRuntime/Core/ZDRMeshElement.h"

// Protocol words.
bool ZDRMeshElementInitWithPropertyList(
    HBObject* element, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBObject> ZDRMeshElementCopyPropertyList(
    HBObject* element, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
