/*
 * Keeps a stack as one growing vector and an index to the current entry, which exists from the
 * start. A push or pop moves only the index; ZDRStackSetValue puts values in and passes them
 * through the callbacks, if there are any. A popped entry stays retained until it is replaced or
 * the stack is reset, at the latest by the finalizer.
 */
#include "ZandorRuntime/Foundation/ZDRStack.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

#include <algorithm>

static void* retainObject(void* entry)
{
    HBRetain(static_cast<HBObject*>(entry));
    return entry;
}

static void releaseObject(void* entry)
{
    HBRelease(static_cast<HBObject*>(entry));
}

static constexpr ZDRStackCallBacks objectCallBacks{retainObject, releaseObject};
const ZDRStackCallBacks* const kHBTypeStackCallBacks = &objectCallBacks;

static void finalize(HBObject* object)
{
    ZDRStackReset(static_cast<ZDRStack*>(object));
}

constinit HBClass kZDRStackContextClass{.name = "ZDRStack", .finalize = finalize};

uint32_t ZDRStackGetTypeID()
{
    return ZDRTypeRegister(kZDRStackContextClass);
}

HBRef<ZDRStack> ZDRStackCreate(uint32_t capacity, const ZDRStackCallBacks* callbacks)
{
    auto stack = HBCreate<ZDRStack>();
    // One entry at least, as index 0 is read and written without a push.
    stack->storage.resize(std::max(capacity, 1u));
    stack->callbacks = callbacks;
    return stack;
}

// Counts the pushes not yet popped, so it is 0 although one entry is current.
uint32_t ZDRStackGetCount(const ZDRStack* stack)
{
    return stack->top;
}

void ZDRStackPush(ZDRStack* stack)
{
    stack->top++;
    size_t capacity = stack->storage.size();
    if (stack->top < capacity)
        return;
    ZDRLogWarn("ZDRStackPush - maximum capacity reached - will try to grow");
    // Doubles, but adds 1024 at most: 4 becomes 8, 4096 becomes 5120. New entries are null.
    stack->storage.resize(std::min(capacity * 2, capacity + 1024));
}

void ZDRStackPop(ZDRStack* stack)
{
    if (stack->top)
        stack->top--;
}

void* ZDRStackGetValue(const ZDRStack* stack)
{
    return stack->storage[stack->top];
}

void ZDRStackSetValue(ZDRStack* stack, void* value)
{
    void*& entry = stack->storage[stack->top];
    if (entry == value)
        return;
    // The new value is retained before the old one is released, which might hold the last
    // reference to it.
    void* old = entry;
    entry = stack->callbacks ? stack->callbacks->retain(value) : value;
    if (stack->callbacks)
        stack->callbacks->release(old);
}

void** ZDRStackGetCurrentStackData(ZDRStack* stack)
{
    // Writing through this pointer goes past the callbacks.
    return &stack->storage[stack->top];
}

void ZDRStackReset(ZDRStack* stack)
{
    stack->top = 0;
    if (!stack->callbacks)
        return;
    for (void*& entry : stack->storage) {
        if (entry)
            stack->callbacks->release(std::exchange(entry, nullptr));
    }
}
