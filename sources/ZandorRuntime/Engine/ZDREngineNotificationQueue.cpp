/*
 * Gathers what changes in a scene between two frames, as one word of bits for each entity, in
 * tables by type. Pipeline events and attribute notifications both go through
 * ZDREngineNotificationQueueEnqueueEvent, which turns a code into bits and merges them under the
 * mutex. Once a frame ZDREngineNotificationQueueCreateCopyAndPurge moves the tables into a new
 * queue. The functions that read by type take no lock, so they are for such a copy, which no other
 * thread fills.
 */
#include "ZandorRuntime/Engine/ZDREngineNotificationQueue.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

using Queue = ZDREngineNotificationQueue;

static HBRef<HBString> copyDescription(const HBObject* queue)
{
    return HBStringCreateWithFormat(
        "<ZDREngineNotificationQueue %p>", static_cast<const void*>(queue));
}

constinit HBClass kZDREngineNotificationQueueContextClass{
    .name = "ZDREngineNotificationQueue",
    .create = HBCreateInstance<Queue>,
    .copyDescription = copyDescription,
};

HBRef<Queue> ZDREngineNotificationQueueCreate()
{
    return HBCreate<Queue>();
}

// The bit of what has changed and the class, 0 for what is left out.
static uint64_t wordOfEvent(int32_t code, const HBString* key)
{
    switch (code) {
    case kZDRPipelineEventNodeShown:
        return kZDREngineEventNodeShown | kZDREngineEventClassNode;
    case kZDRPipelineEventAttachment: {
        int32_t set = ZDREngineNodeSetForKey(key);
        // The bit is found by shifting: the camera is set 1, so 0x1000 << 1 gives 0x2000, which is
        // kZDREngineEventCamera, and with the class of nodes the word is 0x2001.
        return set == kZDREngineNodeSetCount
            ? 0
            : uint64_t(kZDREngineEventGeometry) << set | kZDREngineEventClassNode;
    }
    case kZDRPipelineEventLight:
        return kZDREngineEventLight | kZDREngineEventClassLight;
    case kZDRPipelineEventLightColor:
        return kZDREngineEventShading | kZDREngineEventClassLight;
    case kZDRPipelineEventLightAttached:
        return kZDREngineEventLightAttached | kZDREngineEventClassNode;
    case kZDRPipelineEventShading:
        return kZDREngineEventShading | kZDREngineEventClassShading;
    case kZDRPipelineEventOpacity:
        return kZDREngineEventOpacity | kZDREngineEventClassNode;
    case kZDRPipelineEventRenderingPriority:
        return kZDREngineEventPriority | kZDREngineEventClassNode;
    default:
        return 0;
    }
}

static bool belongsHere(const Queue* queue, const ZDREntity* entity)
{
    return !queue->sceneID || ZDRIsInScene(entity, queue->sceneID);
}

// With the mutex held. What has left the scene is handed over, to be released without it: nobody
// draws some scenes, and they would keep it.
static void sweep(Queue* queue, std::vector<HBRef<ZDREntity>>* gone)
{
    size_t count = 0;
    for (auto [type, events] : queue->events) {
        Queue::Events staying;
        for (auto [entity, word] : events) {
            if (belongsHere(queue, entity))
                staying.set(entity, word);
            else
                gone->push_back(entity);
        }
        events.swap(staying);
        count += events.size();
    }
    // The limit grows with what has stayed, or a big scene would be swept at every event. With
    // 3000 entities left the next sweep waits for 6000 of one type; with 100 left it waits for
    // 1024.
    queue->sizeToSweep = std::max<size_t>(1024, 2 * count);
}

void ZDREngineNotificationQueueEnqueueEvent(
    Queue* queue, int32_t code, HBObject* object, HBString* key)
{
    if (!queue || queue->ignoresEvents.load(std::memory_order_relaxed))
        return;
    uint64_t event = wordOfEvent(code, key);
    auto entity = static_cast<ZDREntity*>(object);
    if (!event || !belongsHere(queue, entity))
        return;
    // Declared before the lock and so destroyed after it: the last release of an entity may run a
    // finalizer, which mustn't happen with the mutex held.
    std::vector<HBRef<ZDREntity>> gone;
    std::lock_guard lock(queue->mutex);
    Queue::Events& events = queue->events[entity->typeID()];
    uint64_t& word = events[entity];
    if (event & kZDREngineEventNodeShown && word & kZDREngineEventShading)
        ZDRLogWarn("adding a node that was just removed %p", static_cast<const void*>(entity));
    // Bits of changes add up, but the class is replaced, since two classes joined would name
    // neither. Opacity, 0x401, followed by priority, 0x801, gives 0xC01.
    word = (word & ~kZDREngineEventClassMask) | event;
    // Without a scene ID every entity belongs here, and a sweep would find nothing to drop.
    if (events.size() >= queue->sizeToSweep && queue->sceneID)
        sweep(queue, &gone);
}

uint64_t ZDREngineNotificationQueueRemoveEntity(Queue* queue, ZDREntity* entity)
{
    if (queue->ignoresEvents.load(std::memory_order_relaxed))
        return 0;
    HBRef<ZDREntity> kept; // released without the mutex
    std::lock_guard lock(queue->mutex);
    Queue::Events* events = queue->events.find(entity->typeID());
    uint64_t* word = events ? events->find(entity) : nullptr;
    if (!word)
        return 0;
    // Copied before the removal, because the pointer leads into the table.
    uint64_t result = *word;
    kept = entity;
    events->remove(entity);
    return result;
}

static void attributeDidChange(
    HBNotificationCenter*, HBObject* queue, HBString*, const void* entity, HBObject* key)
{
    ZDREngineNotificationQueueEnqueueEvent(static_cast<Queue*>(queue), kZDRPipelineEventAttachment,
        const_cast<ZDREntity*>(static_cast<const ZDREntity*>(entity)), static_cast<HBString*>(key));
}

void ZDREngineNotificationQueueStartObserving(Queue* queue)
{
    // Calling it again is harmless: the observer is registered once until it is stopped.
    if (std::exchange(queue->isObserving, true))
        return;
    ZDRNotificationCenterAddObserver(ZDRNotificationCenterGetSharedInstance(), queue,
        attributeDidChange, kZDRNotificationEntityAttributeDidChange, nullptr);
}

void ZDREngineNotificationQueueStopObserving(Queue* queue)
{
    if (!std::exchange(queue->isObserving, false))
        return;
    ZDRNotificationCenterRemoveObserver(ZDRNotificationCenterGetSharedInstance(), queue,
        kZDRNotificationEntityAttributeDidChange, nullptr);
}

HBRef<Queue> ZDREngineNotificationQueueCreateCopyAndPurge(Queue* queue)
{
    std::lock_guard lock(queue->mutex);
    // A type whose entities were all removed leaves an empty table behind, so each table is looked
    // at and not just their number.
    bool isEmpty = true;
    for (auto [type, events] : queue->events)
        isEmpty &= events.empty();
    if (isEmpty)
        return nullptr;
    auto copy = ZDREngineNotificationQueueCreate();
    copy->sceneID = queue->sceneID;
    // The swap leaves the queue empty and costs the same however much there is, so other threads
    // wait only briefly.
    copy->events.swap(queue->events);
    return copy;
}

bool ZDREngineNotificationQueueContainsNotificationsForEntityType(
    const Queue* queue, uint32_t typeID)
{
    const Queue::Events* events = queue->events.find(typeID);
    return events && !events->empty();
}

void ZDREngineNotificationQueueApplyForEntityType(
    const Queue* queue, uint32_t typeID, ZDREngineNotificationFunction function, void* context)
{
    const Queue::Events* events = queue->events.find(typeID);
    if (!events)
        return;
    for (auto [entity, word] : *events) {
        // Asked again, because an entity may have left the scene since its change was noted.
        if (belongsHere(queue, entity))
            function(entity, word, context);
    }
}
