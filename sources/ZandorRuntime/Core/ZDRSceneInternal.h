#pragma once

#include "ZandorRuntime/Core/ZDRScene.h"

// Words of the class record.
void ZDRSceneResolveModelPath(HBObject* scene, ZDRModelPath path, ZDRModelInfo* result);
bool ZDRSceneInitWithPropertyList(
    HBObject* scene, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBObject> ZDRSceneCopyPropertyList(
    HBObject* scene, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
bool ZDRSceneFinalizeDeserialization(
    HBObject* scene, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error);
void ZDRSceneFillLibraryForSerialization(
    HBObject* scene, ZDRLibrary* library, HBDictionary* options);
