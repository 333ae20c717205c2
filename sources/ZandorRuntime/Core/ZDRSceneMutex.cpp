#include "ZandorRuntime/Core/ZDRSceneMutex.h"

#include <cassert>
#include <thread>

struct ZDRSceneMutex::Lock : std::enable_shared_from_this<Lock> {
    HBRecursiveMutex mutex{"scene", HBLockPlace::Scene};
    std::atomic<std::thread::id> holder;
    int32_t depth = 0;                   // how often the holder has it
    std::atomic<int32_t> sceneCount = 1; // for which it stands, or once stood

    // The lock that has taken its place. It is written once, under both.
    std::atomic<Lock*> successor = nullptr;
    std::shared_ptr<Lock> keptSuccessor;

    void lock()
    {
        mutex.lock();
        didLock();
    }
    void didLock()
    {
        if (!depth++)
            holder.store(std::this_thread::get_id(), std::memory_order_relaxed);
    }
    void unlock()
    {
        if (!--depth)
            holder.store({}, std::memory_order_relaxed);
        mutex.unlock();
    }
};

ZDRSceneMutex::ZDRSceneMutex()
    : own(std::make_shared<Lock>())
{
}

ZDRSceneMutex::~ZDRSceneMutex() = default;

ZDRSceneMutex::Lock* ZDRSceneMutex::current() const
{
    Lock* lock = own.get();
    while (Lock* successor = lock->successor.load(std::memory_order_acquire))
        lock = successor;
    return lock;
}

void ZDRSceneMutex::lock()
{
    for (;;) {
        Lock* lock = current();
        lock->lock();
        if (!lock->successor)
            return;
        lock->unlock(); // it was replaced while this thread waited
    }
}

bool ZDRSceneMutex::try_lock()
{
    for (;;) {
        Lock* lock = current();
        if (!lock->mutex.try_lock())
            return false;
        lock->didLock();
        if (!lock->successor)
            return true;
        lock->unlock();
    }
}

void ZDRSceneMutex::unlock()
{
    current()->unlock();
}

bool ZDRSceneMutex::isHeld() const
{
    return current()->holder.load(std::memory_order_relaxed) == std::this_thread::get_id();
}

bool ZDRSceneMutex::isUnited() const
{
    return current()->sceneCount.load(std::memory_order_relaxed) > 1;
}

void ZDRSceneMutex::unite(ZDRSceneMutex& other)
{
    assert(isHeld() && other.isHeld());
    Lock *kept = current(), *replaced = other.current();
    if (kept == replaced)
        return;
    // The way from a scene to its lock stays short when many scenes come and go beside one.
    if (kept->sceneCount < replaced->sceneCount)
        std::swap(kept, replaced);
    kept->sceneCount += replaced->sceneCount;
    int32_t depth = replaced->depth;
    for (int32_t i = 0; i < depth; i++)
        kept->lock();
    replaced->keptSuccessor = kept->shared_from_this();
    replaced->successor.store(kept, std::memory_order_release);
    for (int32_t i = 0; i < depth; i++)
        replaced->unlock();
}
