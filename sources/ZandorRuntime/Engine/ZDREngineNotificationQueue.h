#pragma once

#include "Host/Base/HBLock.h"
#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Core/ZDREntity.h"

extern HBClass kZDREngineNotificationQueueContextClass;

// What has changed of an entity:
//   | node shown 1 | light attached 1 | 0 | attachments 6 | priority 1 | opacity 1 |
//   | shading or light colour 1 | light 1 | class of the last event 8 |
enum ZDREngineEventWord : uint64_t {
    kZDREngineEventClassMask = 0xFF,
    kZDREngineEventClassNode = 1,
    kZDREngineEventClassShading = 2,
    kZDREngineEventClassLight = 4,
    kZDREngineEventLight = 0x100,
    kZDREngineEventShading = 0x200, // of a light: its colour
    kZDREngineEventOpacity = 0x400,
    kZDREngineEventPriority = 0x800,
    kZDREngineEventGeometry = 0x1000, // the bits of attachments follow ZDREngineNodeSet
    kZDREngineEventCamera = 0x2000,
    kZDREngineEventOtherLight = 0x4000,
    kZDREngineEventRendererDelegate = 0x20000,
    kZDREngineEventLightAttached = 0x80000,
    kZDREngineEventNodeShown = 0x100000,
};

// What has changed in a scene since the last frame. Any thread may add to it; entities of other
// scenes are left out. Changes of one entity are merged.
struct ZDREngineNotificationQueue : HBObject {
    static constexpr HBClass& kClass = kZDREngineNotificationQueueContextClass;

    using Events = HBTable<HBRef<ZDREntity>, uint64_t>;

    uint64_t sceneID = 0; // 0: of any scene, or none
    bool isObserving = false;
    // Nobody has drawn the scene yet. Whoever does first looks at all of it.
    std::atomic<bool> ignoresEvents = false;

    HBMutex mutex{"engine notifications"}; // of all below
    HBTable<uint32_t, Events> events;      // by type
    size_t sizeToSweep = 1024;             // then those that have left the scene go
};

HBRef<ZDREngineNotificationQueue> ZDREngineNotificationQueueCreate();

// The code is one of ZDRPipelineEvent. Attachments without a key that the engine knows are left
// out.
void ZDREngineNotificationQueueEnqueueEvent(
    ZDREngineNotificationQueue* queue, int32_t code, HBObject* entity, HBString* key);
// Forgets the entity, and answers what had changed of it.
uint64_t ZDREngineNotificationQueueRemoveEntity(
    ZDREngineNotificationQueue* queue, ZDREntity* entity);

// Changes of attributes, of all entities.
void ZDREngineNotificationQueueStartObserving(ZDREngineNotificationQueue* queue);
void ZDREngineNotificationQueueStopObserving(ZDREngineNotificationQueue* queue);

// All that there is, in a new queue; null when there is nothing.
HBRef<ZDREngineNotificationQueue> ZDREngineNotificationQueueCreateCopyAndPurge(
    ZDREngineNotificationQueue* queue);

// For such a copy.
bool ZDREngineNotificationQueueContainsNotificationsForEntityType(
    const ZDREngineNotificationQueue* queue, uint32_t typeID);
using ZDREngineNotificationFunction = void (*)(ZDREntity* entity, uint64_t word, void* context);
void ZDREngineNotificationQueueApplyForEntityType(const ZDREngineNotificationQueue* queue,
    uint32_t typeID, ZDREngineNotificationFunction function, void* context);
