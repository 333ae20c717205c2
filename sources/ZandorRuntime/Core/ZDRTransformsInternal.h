/*
 * Declares what finds a value inside transforms by key path, and what turns transforms into a
 * property list and back.
 */
#pragma once

#include "ZandorRuntime/Core/ZDRTransforms.h"

// Words of the class record.
void ZDRTransformsResolveModelPath(HBObject* transforms, ZDRModelPath path, ZDRModelInfo* result);
bool ZDRTransformsInitWithPropertyList(
    HBObject* transforms, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBObject> ZDRTransformsCopyPropertyList(
    HBObject* transforms, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
