#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

void ZDREntityLockScene::lock(HBRef<ZDRScene> found)
{
    scene = std::move(found);
    if (scene)
        return ZDRSceneLock(scene);
    // Whoever has locked a scene or takes one apart must not wait for a flush, which may want it.
    keepsFlushesOut = !ZDRSceneIsLockedHere() && !ZDRSceneIsEndingHere();
    if (keepsFlushesOut)
        ZDRTransactionLock();
}

void ZDREntityLockScene::unlock()
{
    if (std::exchange(keepsFlushesOut, false))
        ZDRTransactionUnlock();
    if (scene)
        ZDRSceneUnlock(scene);
    scene = nullptr;
}

ZDREntityLockScene::ZDREntityLockScene(const HBObject* object)
{
    if (!HBTypeIsZDREntity(object))
        return;
    auto entity = static_cast<const ZDREntity*>(object);
    uint64_t sceneID;
    do { // while this thread waits for the lock, the entity may move to another scene
        unlock();
        sceneID = ZDRGetSceneID(entity);
        lock(ZDRSceneGetSceneToLock(entity));
    } while (ZDRGetSceneID(entity) != sceneID);
}

ZDREntityLockScene::~ZDREntityLockScene()
{
    unlock();
}
