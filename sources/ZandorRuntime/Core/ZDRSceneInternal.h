#pragma once

#include "ZandorRuntime/Core/ZDRScene.h"

// The scene that must be locked before the entity is read or changed, null when it is in none. A
// scene that ends on another thread takes its nodes apart without a lock: then this waits until it
// has gone, and looks at the entity again. One that shares its lock, which this thread has, ends
// when that is given back: until then it is returned, too.
HBRef<ZDRScene> ZDRSceneGetSceneToLock(const ZDREntity* entity);

// One more place in the scene holds the entity, or one less. It is in a scene as long as any place
// there holds it, and can be in several.
void ZDRSetIsInScene(ZDREntity* entity, uint64_t sceneID, bool isIn);
// The same for all scenes of what it belongs to. Null is passed over.
void ZDRSetIsInScenesOf(const ZDREntity* owner, ZDREntity* entity, bool isIn);
bool ZDRAnythingIsShared(); // by any scenes of the process
bool ZDRIsInScene(const ZDREntity* entity, uint64_t sceneID);
std::vector<HBRef<ZDRScene>> ZDRCopyOtherScenes(const HBObject* object, uint64_t sceneID);
void ZDREntityForgetScenes(const ZDREntity* entity); // which ends

// From now on both scenes have one lock.
void ZDRSceneShareLock(ZDRScene* scene, ZDRScene* other);
// The model values of any other scene that animates the one at this address, too. The calling
// thread has the lock of the scene with this ID, and so of all that share anything with it.
HBRef<ZDRModelValueStorage> ZDRSceneGetOtherStorageWithValue(const void* address, uint64_t sceneID);

// For asserts, before the scene with this ID or something in it changes: whether no other thread
// has locked it. Who is alone with a scene needs no lock.
bool ZDRSceneIsOpenHere(uint64_t sceneID);

// What the calling thread is doing, so that a flush waits for nobody who waits for this thread.
bool ZDRSceneIsLockedHere(); // by ZDRSceneLock
bool ZDRSceneIsEndingHere();
bool ZDRTransactionIsFlushingHere();

// The engine makes its effect passes anew, also for what else shows the object that has changed.
// Null stands for what is in no scene.
void ZDRSceneInvalidatePasses(ZDRScene* scene, const HBObject* object = nullptr);

// In the same scene a node, or one above it, has got another parent. What leads the node to another
// place goes on from where it is.
void ZDRSceneNodeHasMoved(ZDRScene* scene, ZDRNode* node, const ZDRNode* moved);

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
