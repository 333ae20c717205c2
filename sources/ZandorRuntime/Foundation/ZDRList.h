#pragma once

#include "Host/Base/HBObject.h"

extern HBClass kZDRListContextClass;

// What can be in a list, in one at a time. It carries its own links, so that adding and removing
// take constant time and no memory.
struct ZDRLinkable : HBObject {
    ZDRLinkable* next = nullptr;
    ZDRLinkable* previous = nullptr;
    bool isInList = false; // the links mean nothing when it is false
};

// Keeps the objects in it.
struct ZDRList : HBObject {
    static constexpr HBClass& kClass = kZDRListContextClass;

    ZDRLinkable* head = nullptr;
    ZDRLinkable* tail = nullptr;
    ZDRLinkable* cursor = nullptr; // last read by index: reading 0, 1, 2, ... takes a step each
    int64_t cursorIndex = 0;
    int64_t count = 0;
};

uint32_t ZDRListGetTypeID();
HBRef<ZDRList> ZDRListCreate();

void ZDRListAddLinkableObjectFirst(ZDRList* list, ZDRLinkable* object);
void ZDRListAddLinkableObjectLast(ZDRList* list, ZDRLinkable* object);
void ZDRListMoveLinkableObjectFirst(ZDRList* list, ZDRLinkable* object);
void ZDRListRemoveLinkableObject(ZDRList* list, ZDRLinkable* object);
void ZDRListRemoveAllObjects(ZDRList* list);
void ZDRListTransferObjects(ZDRList* from, ZDRList* to); // in front of those in `to`

int64_t ZDRListGetCount(const ZDRList* list);
ZDRLinkable* ZDRListGetLastLinkableObject(const ZDRList* list);
ZDRLinkable* ZDRListGetLinkableObjectAtIndex(ZDRList* list, int64_t index); // null outside
