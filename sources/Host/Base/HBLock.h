#pragma once

#include "Host/Base/HBObject.h"

#include <mutex>
#include <pthread.h>

// The order in which locks are taken, first to last. Debug builds keep what each thread holds:
// waiting for a lock whose place lies before one already held, or for a second lock of one place,
// prints both names and aborts. Taking a recursive lock again is always right.
enum class HBLockPlace : int {
    Loading = 10,
    SoftwareGL = 15, // frames of views where Mesa draws on the processor
    GLContext = 20,  // several at once are allowed
    View = 30,
    Renderer = 40,
    Flush = 60,         // the read side of frames, the write side of a flush
    Scene = 70,         // several at once are allowed
    SceneEnd = 75,      // a scene is taken apart, and others wait until it has gone
    GeometryNodes = 78, // those that show a geometry hear of its changes under it
    ResourceCommands = 80,
    ResourceResidency = 85,
    ImageBitmaps = 90, // pictures are decoded under it
    Leaf = 100,        // nothing is called under it
};

struct HBLockLabel {
    const char* name;
    HBLockPlace place;
    bool recursive = false;
};

// The check of the order. Release builds have these functions but call none of them.
void HBLockOrderWillLock(const HBLockLabel& lock);
void HBLockOrderDidTryLock(const HBLockLabel& lock); // whoever doesn't wait may take any lock
void HBLockOrderWillUnlock(const HBLockLabel& lock);
bool HBLockOrderIsHeld(const HBLockLabel& lock);

#ifdef NDEBUG
static constexpr bool kHBLockOrderIsChecked = false;
#else
static constexpr bool kHBLockOrderIsChecked = true;
#endif

// What the two mutexes share.
template <class Mutex, bool recursive> class HBLabelledMutex {
public:
    constexpr explicit HBLabelledMutex(const char* name, HBLockPlace place)
        : label{name, place, recursive}
    {
    }

    void lock()
    {
        if constexpr (kHBLockOrderIsChecked)
            HBLockOrderWillLock(label);
        mutex.lock();
    }

    bool try_lock()
    {
        if (!mutex.try_lock())
            return false;
        if constexpr (kHBLockOrderIsChecked)
            HBLockOrderDidTryLock(label);
        return true;
    }

    void unlock()
    {
        if constexpr (kHBLockOrderIsChecked)
            HBLockOrderWillUnlock(label);
        mutex.unlock();
    }

    // By this thread. Only for asserts, since release builds don't know it.
    bool isHeld() const { return HBLockOrderIsHeld(label); }

private:
    HBLockLabel label;
    Mutex mutex;
};

// All three locks work with the standard guards and can be constant-initialized.
class HBMutex : public HBLabelledMutex<std::mutex, false> {
public:
    constexpr explicit HBMutex(const char* name, HBLockPlace place = HBLockPlace::Leaf)
        : HBLabelledMutex(name, place)
    {
    }
};

class HBRecursiveMutex : public HBLabelledMutex<std::recursive_mutex, true> {
public:
    using HBLabelledMutex::HBLabelledMutex;
};

// Not recursive, and prefers writers: once one waits, new readers wait behind it. std::shared_lock
// takes the read side.
class HBReadWriteLock {
public:
    constexpr explicit HBReadWriteLock(const char* name, HBLockPlace place)
        : label{name, place}
    {
    }
    void lock();
    bool try_lock();
    void unlock();
    void lock_shared();
    bool try_lock_shared();
    void unlock_shared();

private:
    HBLockLabel label;
    pthread_rwlock_t rwlock = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
};

// Holds a lock that lies in an object, and keeps the object until the lock is given back.
template <class Mutex> class HBObjectLock {
public:
    HBObjectLock(const HBObject* owner, Mutex& mutex)
        : owner(const_cast<HBObject*>(owner))
        , mutex(mutex)
    {
        mutex.lock();
    }
    ~HBObjectLock() { mutex.unlock(); }
    HBObjectLock(const HBObjectLock&) = delete;
    HBObjectLock& operator=(const HBObjectLock&) = delete;

private:
    HBRef<HBObject> owner;
    Mutex& mutex;
};
