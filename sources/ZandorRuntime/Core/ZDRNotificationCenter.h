#pragma once

#include "Host/Base/HBNotificationCenter.h"

extern HBClass kZDRNotificationCenterContextClass;

// The runtime's door to the notification center of the process. Observers are called at once, on
// the posting thread, which usually holds a scene lock: they record what happened and never wait.
struct ZDRNotificationCenter : HBObject {
    static constexpr HBClass& kClass = kZDRNotificationCenterContextClass;
};

uint32_t ZDRNotificationCenterGetTypeID();
HBRef<ZDRNotificationCenter> ZDRNotificationCenterCreate();
ZDRNotificationCenter* ZDRNotificationCenterGetSharedInstance();

// An object of null stands for any.
void ZDRNotificationCenterAddObserver(ZDRNotificationCenter* center, HBObject* observer,
    HBNotificationCallback callback, HBString* name, const void* object);
void ZDRNotificationCenterRemoveObserver(
    ZDRNotificationCenter* center, HBObject* observer, HBString* name, const void* object);
void ZDRNotificationCenterPostNotification(
    ZDRNotificationCenter* center, HBString* name, const void* object, HBObject* payload = nullptr);

// Object: the entity. Payload: the key of the attribute.
extern HBString* const kZDRNotificationEntityAttributeDidChange;

// The engine rebuilds its effect passes. Object: the scene, null for an object outside any scene.
// Payload: none, except {kZDRCameraKey: camera} when a camera asks for it.
extern HBString* const kZDRNotificationEngineContextInvalidatePasses;

// Posted while the object is finalized.
extern HBString* const kZDRNotificationNodeWillDie;
extern HBString* const kZDRNotificationGeometryWillDie;
extern HBString* const kZDRNotificationProfileWillDie;
extern HBString* const kZDRNotificationProfileDidDie; // not posted
extern HBString* const kZDRNotificationRenderPassWillDie;
extern HBString* const kZDRNotificationRendererElementWillDie;

// The same for data with a copy in the GPU's memory. Here the object is a new 64-bit number that
// holds the address, so that only observers of any object receive them.
extern HBString* const kZDRNotificationMeshWillDie;
extern HBString* const kZDRNotificationMeshSourceWillDie;
extern HBString* const kZDRNotificationMeshElementWillDie;
extern HBString* const kZDRNotificationImageWillDie;
extern HBString* const kZDRNotificationImageProxyWillDie;
extern HBString* const kZDRNotificationTextureSamplerWillDie; // not posted
extern HBString* const kZDRNotificationProgramWillDie;

// Posts one of these.
void ZDRNotificationCenterPostWillDie(HBString* name, const void* dying);

// A flush of changes has reached the scene. Object: the scene.
extern HBString* const kZDRSceneDidUpdateNotification;

// Object: the scene's animation manager.
extern HBString* const kZDRSystemTimeBasedAnimationStarted;
