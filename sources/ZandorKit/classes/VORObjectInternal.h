#pragma once

#include "ZandorKit/classes/VORObject.h"

#include <functional>
#include <memory>

// The companion of a public object. Each class that has a state derives its own.
struct VORObjectReserved {
    virtual ~VORObjectReserved() = default;

    static void* operator new(size_t size) { return HBAllocateBlock(size); }
    static void operator delete(void* memory, size_t size) { HBFreeBlock(memory, size); }

    struct Observer {
        HBWeak<HBObject> object;
        HBRef<HBString> key;
        std::function<void()> block;
    };
    std::unique_ptr<std::vector<Observer>> observers; // null until there is one
};
