#pragma once

#include "Host/Base/HBObject.h"

#include <mutex>
#include <pthread.h>

// The order in which locks are taken, first to last. Debug builds keep the places that each thread
// holds: taking a lock whose place lies before one already held prints both names and aborts.
// Nothing is called under a leaf.
enum class HBLockPlace : int {
    Loading = 10,
    GLContext = 20, // several at once are allowed
    View = 30,
    Renderer = 40,
    Refinement = 50,
    Flush = 60, // the read side of frames, the write side of a flush
    Scene = 70, // several at once are allowed
    ResourceCommands = 80,
    ResourceResidency = 85,
    Leaf = 100,
};

// All three work with the standard guards and can be constant-initialized.
class HBMutex {
public:
    constexpr explicit HBMutex(const char* name, HBLockPlace place = HBLockPlace::Leaf)
        : name(name)
        , place(place)
    {
    }
    void lock();
    bool try_lock();
    void unlock();

private:
    const char* name;
    HBLockPlace place;
    std::mutex mutex;
};

class HBRecursiveMutex {
public:
    constexpr explicit HBRecursiveMutex(const char* name, HBLockPlace place)
        : name(name)
        , place(place)
    {
    }
    void lock();
    bool try_lock();
    void unlock();

private:
    const char* name;
    HBLockPlace place;
    std::recursive_mutex mutex;
};

// Not recursive, and prefers writers: once one waits, new readers wait behind it. std::shared_lock
// takes the read side.
class HBReadWriteLock {
public:
    constexpr explicit HBReadWriteLock(const char* name, HBLockPlace place)
        : name(name)
        , place(place)
    {
    }
    void lock();
    void unlock();
    void lock_shared();
    bool try_lock_shared();
    void unlock_shared();

private:
    const char* name;
    HBLockPlace place;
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
