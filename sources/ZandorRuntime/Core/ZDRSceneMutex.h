#pragma once

#include "Host/Base/HBLock.h"

#include <memory>

// The lock of a scene. Scenes that share a geometry, a material or anything else that belongs to
// scenes have one together from then on: what they share needs no other lock, and whoever has
// locked one of them has locked all. Recursive, and works with the standard guards.
class ZDRSceneMutex {
public:
    ZDRSceneMutex();
    ~ZDRSceneMutex();
    ZDRSceneMutex(const ZDRSceneMutex&) = delete;
    ZDRSceneMutex& operator=(const ZDRSceneMutex&) = delete;

    void lock();
    bool try_lock();
    void unlock();
    bool isHeld() const; // by this thread, in release builds, too

    // The calling thread holds both locks, and from now on they are one.
    void unite(ZDRSceneMutex& other);
    bool isUnited() const; // with that of any other scene, also of one that has gone

private:
    struct Lock;
    Lock* current() const;

    std::shared_ptr<Lock> own;
};
