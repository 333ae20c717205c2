#pragma once

#include "Host/Base/HBLock.h"
#include "ZandorKit/classes/VORObject.h"

#include <functional>
#include <memory>
#include <vector>

// The companion of a public object. Each class that has a state derives its own.
struct VORObjectReserved {
    virtual ~VORObjectReserved() { delete observers.load(); }

    static void* operator new(size_t size) { return HBAllocateBlock(size); }
    static void operator delete(void* memory, size_t size) { HBFreeBlock(memory, size); }

    struct Observer {
        HBWeak<HBObject> object;
        HBRef<HBString> key;
        std::function<void()> block;
    };
    // Renderers and views tell theirs on the thread that draws.
    struct Observers {
        HBMutex mutex{"observers of an object"};
        std::vector<Observer> list;
    };
    std::atomic<Observers*> observers = nullptr; // until there is the first one
};

// False, after an error line, for null: scripts may give anything.
bool VORIsKey(const HBString* key, const VORObject* object);
