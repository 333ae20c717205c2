#include "Host/Base/HBLock.h"

#include <cstdio>
#include <cstdlib>

namespace {

// A thread's locks, the last one first.
struct HeldLock {
    const HBLockLabel* lock;
    HeldLock* next;
};

} // namespace

static constinit thread_local HeldLock* heldLocks = nullptr;

static bool allowsSeveral(HBLockPlace place)
{
    return place == HBLockPlace::GLContext || place == HBLockPlace::Scene;
}

bool HBLockOrderIsHeld(const HBLockLabel& lock)
{
    for (HeldLock* held = heldLocks; held; held = held->next) {
        if (held->lock == &lock)
            return true;
    }
    return false;
}

static void checkOrder(const HBLockLabel& lock)
{
    if (lock.recursive && HBLockOrderIsHeld(lock))
        return;
    for (HeldLock* held = heldLocks; held; held = held->next) {
        bool several = held->lock != &lock && allowsSeveral(lock.place);
        if (held->lock->place < lock.place || (held->lock->place == lock.place && several))
            continue;
        std::fprintf(stderr, "Lock order: \"%s\" is taken while \"%s\" is held\n", lock.name,
            held->lock->name);
        std::abort();
    }
}

void HBLockOrderWillLock(const HBLockLabel& lock)
{
    checkOrder(lock);
    HBLockOrderDidTryLock(lock);
}

void HBLockOrderDidTryLock(const HBLockLabel& lock)
{
    heldLocks = new HeldLock{&lock, heldLocks};
}

void HBLockOrderWillUnlock(const HBLockLabel& lock)
{
    for (HeldLock** link = &heldLocks; *link; link = &(*link)->next) {
        HeldLock* held = *link;
        if (held->lock == &lock) {
            *link = held->next;
            delete held;
            return;
        }
    }
}

// An error here is a thread that waits for itself: going on without the lock would be worse.
static void require(int error, const HBLockLabel& lock)
{
    if (!error)
        return;
    std::fprintf(stderr, "Lock \"%s\": error %i\n", lock.name, error);
    std::abort();
}

void HBReadWriteLock::lock()
{
    if constexpr (kHBLockOrderIsChecked)
        HBLockOrderWillLock(label);
    require(pthread_rwlock_wrlock(&rwlock), label);
}

bool HBReadWriteLock::try_lock()
{
    if (pthread_rwlock_trywrlock(&rwlock))
        return false;
    if constexpr (kHBLockOrderIsChecked)
        HBLockOrderDidTryLock(label);
    return true;
}

void HBReadWriteLock::unlock()
{
    if constexpr (kHBLockOrderIsChecked)
        HBLockOrderWillUnlock(label);
    pthread_rwlock_unlock(&rwlock);
}

void HBReadWriteLock::lock_shared()
{
    if constexpr (kHBLockOrderIsChecked)
        HBLockOrderWillLock(label);
    require(pthread_rwlock_rdlock(&rwlock), label);
}

bool HBReadWriteLock::try_lock_shared()
{
    if (pthread_rwlock_tryrdlock(&rwlock))
        return false;
    if constexpr (kHBLockOrderIsChecked)
        HBLockOrderDidTryLock(label);
    return true;
}

void HBReadWriteLock::unlock_shared()
{
    unlock();
}
