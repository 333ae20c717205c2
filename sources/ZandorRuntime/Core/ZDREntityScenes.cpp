// The scenes that entities are in. Nearly all are in one. What several show has the ID of one of
// them, which animates it; their locks are one.

#include "ZandorRuntime/Core/ZDRSceneInternal.h"

#include <algorithm>

namespace {

// The places in a scene that hold an entity.
struct Places {
    uint64_t sceneID;
    uint32_t count;
};

using OtherScenes = HBTable<const ZDREntity*, std::vector<Places>>;

} // namespace

static constinit HBMutex otherScenesMutex{"what scenes share"};
static constinit std::atomic<size_t> sharedCount = 0; // so that others needn't ask

// Under the mutex: where else the entity is, besides the scene whose ID it has.
static OtherScenes& otherScenes()
{
    static OtherScenes* table = new OtherScenes;
    return *table;
}

bool ZDRAnythingIsShared()
{
    return sharedCount.load(std::memory_order_relaxed);
}

static std::vector<Places> otherScenesOf(const ZDREntity* entity)
{
    if (!ZDRAnythingIsShared())
        return {};
    std::lock_guard lock(otherScenesMutex);
    return otherScenes().get(entity);
}

static void setOtherScenes(const ZDREntity* entity, std::vector<Places> scenes)
{
    std::lock_guard lock(otherScenesMutex);
    if (scenes.empty())
        otherScenes().remove(entity);
    else
        otherScenes().set(entity, std::move(scenes));
    sharedCount = otherScenes().size();
}

static auto findScene(std::vector<Places>& scenes, uint64_t sceneID)
{
    return std::ranges::find(scenes, sceneID, &Places::sceneID);
}

uint64_t ZDRGetSceneID(const ZDREntity* entity)
{
    return entity->sceneID.load(std::memory_order_relaxed);
}

bool ZDRIsInScene(const ZDREntity* entity, uint64_t sceneID)
{
    if (ZDRGetSceneID(entity) == sceneID)
        return true;
    auto others = otherScenesOf(entity);
    return findScene(others, sceneID) != others.end();
}

HBRef<ZDRScene> ZDRGetScene(const HBObject* object)
{
    auto entity = HBCast<ZDREntity>(object);
    uint64_t sceneID = entity ? ZDRGetSceneID(entity) : 0;
    return sceneID && HBTypeIsZDREntity(entity) ? ZDRSceneGetSceneWithSceneID(sceneID) : nullptr;
}

std::vector<HBRef<ZDRScene>> ZDRCopyOtherScenes(const HBObject* object, uint64_t sceneID)
{
    std::vector<HBRef<ZDRScene>> scenes;
    auto entity = ZDRAnythingIsShared() ? HBCast<ZDREntity>(object) : nullptr;
    auto places = entity ? otherScenesOf(entity) : std::vector<Places>();
    if (places.empty())
        return scenes;
    places.push_back({ZDRGetSceneID(entity), 1});
    for (const Places& place : places) {
        auto scene = ZDRSceneGetSceneWithSceneID(place.sceneID);
        if (scene && place.sceneID != sceneID)
            scenes.push_back(std::move(scene));
    }
    return scenes;
}

// Joining and leaving

static void passOn(ZDREntity* entity, uint64_t sceneID, bool isIn)
{
    const ZDRProtocolWords* words = entity->objectClass()->protocols;
    if (words && words->setSceneID)
        words->setSceneID(entity, sceneID, isIn);
}

static void stopAnimations(ZDREntity* entity)
{
    if (auto scene = ZDRSceneGetSceneWithSceneID(ZDRGetSceneID(entity)))
        ZDREntityRemoveAnimationsFromScene(entity, scene);
}

static void startAnimations(ZDREntity* entity)
{
    if (!ZDREntityGetAnimations(entity))
        return;
    if (auto scene = ZDRSceneGetSceneWithSceneID(ZDRGetSceneID(entity)))
        ZDREntityAddAnimationsIntoScene(entity, scene);
}

static void join(ZDREntity* entity, uint64_t sceneID)
{
    stopAnimations(entity);
    entity->sceneID = sceneID;
    entity->sceneAttachCount = 1;
    passOn(entity, sceneID, true);
    startAnimations(entity);
}

// With the lock of the scene that the entity is in, from which it is also that of the next one.
static void joinAnother(ZDREntity* entity, uint64_t sceneID)
{
    auto others = otherScenesOf(entity);
    auto next = ZDRSceneGetSceneWithSceneID(sceneID), scene = ZDRGetScene(entity);
    for (size_t i = 0; !scene && i < others.size(); i++) // one of them may just end
        scene = ZDRSceneGetSceneWithSceneID(others[i].sceneID);
    if (scene && next)
        ZDRSceneShareLock(scene, next);
    if (auto known = findScene(others, sceneID); known != others.end()) {
        known->count++;
        return setOtherScenes(entity, std::move(others));
    }
    others.push_back({ZDRGetSceneID(entity), entity->sceneAttachCount});
    setOtherScenes(entity, std::move(others));
    join(entity, sceneID);
}

// The scene that the entity joined last takes the place of the one whose ID it had.
static void leave(ZDREntity* entity)
{
    auto others = otherScenesOf(entity);
    stopAnimations(entity);
    passOn(entity, ZDRGetSceneID(entity), false);
    Places next = others.empty() ? Places() : others.back();
    entity->sceneID = next.sceneID;
    entity->sceneAttachCount = next.count;
    if (others.empty())
        return;
    others.pop_back();
    setOtherScenes(entity, std::move(others));
    startAnimations(entity);
}

static void leaveAnother(ZDREntity* entity, uint64_t sceneID)
{
    auto others = otherScenesOf(entity);
    auto known = findScene(others, sceneID);
    if (known == others.end())
        return;
    bool isLeft = !--known->count;
    if (isLeft)
        others.erase(known);
    setOtherScenes(entity, std::move(others));
    if (isLeft)
        passOn(entity, sceneID, false);
}

void ZDRSetIsInScene(ZDREntity* entity, uint64_t sceneID, bool isIn)
{
    // The caller has the lock of this scene. What is in another one has its own lock.
    uint64_t current = ZDRGetSceneID(entity);
    ZDREntityLockScene lock(current && current != sceneID ? entity : nullptr);
    current = ZDRGetSceneID(entity);
    if (current && !entity->sceneAttachCount)
        return; // a scene keeps its own
    if (current && current != sceneID)
        return (isIn ? joinAnother : leaveAnother)(entity, sceneID);
    if (isIn && !current)
        join(entity, sceneID);
    else if (isIn)
        entity->sceneAttachCount++;
    else if (current && !--entity->sceneAttachCount)
        leave(entity);
}

void ZDRSetIsInScenesOf(const ZDREntity* owner, ZDREntity* entity, bool isIn)
{
    uint64_t sceneID = ZDRGetSceneID(owner);
    if (!entity || !sceneID)
        return;
    // The other scenes first: the entity gets the ID of the one that it joins last.
    for (const Places& other : otherScenesOf(owner))
        ZDRSetIsInScene(entity, other.sceneID, isIn);
    ZDRSetIsInScene(entity, sceneID, isIn);
}

void ZDREntityForgetScenes(const ZDREntity* entity)
{
    if (!otherScenesOf(entity).empty())
        setOtherScenes(entity, {});
}

void ZDRSetSceneID(ZDREntity* entity, uint64_t sceneID)
{
    ZDRSetIsInScene(entity, sceneID ? sceneID : ZDRGetSceneID(entity), sceneID != 0);
}
