#pragma once

#include "ZandorRuntime/Core/ZDRScene.h"

// The engine makes its effect passes anew. Null stands for what is in no scene.
void ZDRSceneInvalidatePasses(ZDRScene* scene);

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
