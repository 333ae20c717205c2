#pragma once

#include "Host/Base/HBObject.h"

#include <vector>

extern HBClass kZDRStackContextClass;

struct ZDRStackCallBacks {
    void* (*retain)(void* entry);
    void (*release)(void* entry);
};
extern const ZDRStackCallBacks* const kHBTypeStackCallBacks; // entries are objects or null

// Entries above the top stay where they are, so that a push finds again what a pop left there.
struct ZDRStack : HBObject {
    static constexpr HBClass& kClass = kZDRStackContextClass;

    std::vector<void*> storage;
    uint32_t top = 0; // index of the current entry
    const ZDRStackCallBacks* callbacks = nullptr;
};

uint32_t ZDRStackGetTypeID();
HBRef<ZDRStack> ZDRStackCreate(uint32_t capacity, const ZDRStackCallBacks* callbacks);

uint32_t ZDRStackGetCount(const ZDRStack* stack);
void ZDRStackPush(ZDRStack* stack);
void ZDRStackPop(ZDRStack* stack);
void* ZDRStackGetValue(const ZDRStack* stack);
void ZDRStackSetValue(ZDRStack* stack, void* value);
void** ZDRStackGetCurrentStackData(ZDRStack* stack); // valid until the next push
void ZDRStackReset(ZDRStack* stack); // releases and clears all entries, also those above the top
