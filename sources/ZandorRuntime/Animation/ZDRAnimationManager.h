#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"

struct ZDRAnimation;
struct ZDRAnimationChannel;
struct ZDRAnimationGroup;
struct ZDRModelTarget;
struct ZDRModelValueStorage;

extern HBClass kZDRAnimationManagerContextClass;

// The running animations of a scene.
struct ZDRAnimationManager : HBObject {
    static constexpr HBClass& kClass = kZDRAnimationManagerContextClass;
};

HBRef<ZDRAnimationManager> ZDRAnimationManagerCreate();
void ZDRAnimationManagerSetModelValueStorage(
    ZDRAnimationManager* manager, ZDRModelValueStorage* storage);

void ZDRAnimationManagerAddAnimationForKey(ZDRAnimationManager* manager, ZDRAnimation* animation,
    ZDRModelTarget* target, HBObject* object, HBString* key, ZDRAnimationChannel* channel);
void ZDRAnimationManagerAddAnimationGroupForKey(
    ZDRAnimationManager* manager, ZDRAnimationGroup* group, HBObject* object, HBString* key);
void ZDRAnimationManagerRemoveAnimationForKey(
    ZDRAnimationManager* manager, HBObject* object, HBString* key);
void ZDRAnimationManagerRemoveAnimationsForObject(ZDRAnimationManager* manager, HBObject* object);
