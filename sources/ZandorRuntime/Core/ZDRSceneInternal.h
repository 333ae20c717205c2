#pragma once

#include "ZandorRuntime/Core/ZDRScene.h"

// The scene that must be locked before the entity is read or changed, null when it is in none. A
// scene that ends on another thread takes its nodes apart without a lock: then this waits until it
// has gone, and looks at the entity again.
HBRef<ZDRScene> ZDRSceneGetSceneToLock(const ZDREntity* entity);

// For asserts, before the scene with this ID or something in it changes: whether no other thread
// has locked it. Who is alone with a scene needs no lock.
bool ZDRSceneIsOpenHere(uint64_t sceneID);

bool ZDRSceneTryLock(ZDRScene* scene); // false when another thread has it

// What the calling thread is doing, so that a flush waits for nobody who waits for this thread.
bool ZDRSceneIsLockedHere(); // by ZDRSceneLock
bool ZDRSceneIsEndingHere();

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
