#pragma once

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Foundation/ZDRListNode.h"

extern HBClass kZDRObjectPoolContextClass;

// Instances of one runtime type that are handed out again as they were left.
struct ZDRObjectPool : HBObject {
    static constexpr HBClass& kClass = kZDRObjectPoolContextClass;

    uint32_t objectTypeID = 0;
    HBRef<ZDRList> usedNodes, freeNodes;
    HBTable<const HBObject*, HBRef<ZDRListNode>> nodes; // of the objects in use
};

uint32_t ZDRObjectPoolGetTypeID();
HBRef<ZDRObjectPool> ZDRObjectPoolCreate(uint32_t objectTypeID, int64_t initialCount);

// The pool keeps the object. Null when none can be made.
HBObject* ZDRObjectPoolNewObject(ZDRObjectPool* pool);
// The object is the next one to be handed out. One that is not in use here is ignored.
void ZDRObjectPoolReleaseObject(ZDRObjectPool* pool, HBObject* object);
void ZDRObjectPoolReset(ZDRObjectPool* pool);
