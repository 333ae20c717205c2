/*
 * A doubly linked list through the objects' own links, which holds one reference to each object in
 * it. Adding retains and removing releases, while moving and transferring only change links.
 * Reading by index leaves a cursor behind, and a change that could shift its index or take its
 * object away has to forget it.
 */
#include "ZandorRuntime/Foundation/ZDRList.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

// The links are plain pointers, so the references that the list holds are given back here.
static void finalizeList(HBObject* object)
{
    ZDRListRemoveAllObjects(static_cast<ZDRList*>(object));
}

static HBRef<HBString> copyListDescription(const HBObject* object)
{
    auto list = static_cast<const ZDRList*>(object);
    return HBStringCreateWithFormat("<ZDRList %p: head %p, tail %p, %ld objects>",
        static_cast<const void*>(list), static_cast<const void*>(list->head),
        static_cast<const void*>(list->tail), list->count);
}

constinit HBClass kZDRListContextClass{
    .name = "ZDRList",
    .create = HBCreateInstance<ZDRList>,
    .finalize = finalizeList,
    .copyDescription = copyListDescription,
};

uint32_t ZDRListGetTypeID()
{
    return ZDRTypeRegister(kZDRListContextClass);
}

HBRef<ZDRList> ZDRListCreate()
{
    return HBCreate<ZDRList>();
}

static void forgetCursor(ZDRList* list)
{
    list->cursor = nullptr;
}

// Sets both links of the object, whatever they held before, but leaves the reference, the flag and
// the count to the caller. Every index moves up by one, so the cursor goes.
static void linkFirst(ZDRList* list, ZDRLinkable* object)
{
    object->previous = nullptr;
    object->next = list->head;
    (list->head ? list->head->previous : list->tail) = object;
    list->head = object;
    forgetCursor(list);
}

void ZDRListAddLinkableObjectFirst(ZDRList* list, ZDRLinkable* object)
{
    HBRetain(object);
    linkFirst(list, object);
    object->isInList = true;
    list->count++;
}

void ZDRListAddLinkableObjectLast(ZDRList* list, ZDRLinkable* object)
{
    HBRetain(object);
    // The cursor may stay, since appending shifts no index.
    object->previous = list->tail;
    object->next = nullptr;
    (list->tail ? list->tail->next : list->head) = object;
    list->tail = object;
    object->isInList = true;
    list->count++;
}

void ZDRListMoveLinkableObjectFirst(ZDRList* list, ZDRLinkable* object)
{
    // An object in the list without a previous one is the head already. Past this check the
    // previous object can be used without a test.
    if (!object->isInList || !object->previous)
        return;
    // Closes the gap before linkFirst overwrites the links. If the object was the last one, its
    // previous object becomes the tail.
    object->previous->next = object->next;
    (object->next ? object->next->previous : list->tail) = object->previous;
    linkFirst(list, object);
}

void ZDRListRemoveLinkableObject(ZDRList* list, ZDRLinkable* object)
{
    if (!object->isInList)
        return;
    // An object without a previous one has to be the head of this list. If it is not, nothing is
    // changed and the object keeps its reference.
    if (object->previous) {
        object->previous->next = object->next;
    } else if (list->head == object) {
        list->head = object->next;
    } else {
        ZDRLogErr("inconsistency in lru list");
        return;
    }
    if (object->next)
        object->next->previous = object->previous;
    else if (list->tail == object)
        list->tail = object->previous;
    else
        ZDRLogErr("inconsistency in lru list (2)");
    object->isInList = false;
    list->count--;
    forgetCursor(list);
    // Comes last, because it may free the object.
    HBRelease(object);
}

void ZDRListRemoveAllObjects(ZDRList* list)
{
    while (list->tail)
        ZDRListRemoveLinkableObject(list, list->tail);
}

void ZDRListTransferObjects(ZDRList* from, ZDRList* to)
{
    if (!from->head)
        return;
    // With A, B in `from` and C in `to`, the result is A, B, C with a count of 3. The references
    // and the isInList flags pass over as they are, so the objects between the two ends are not
    // visited.
    from->tail->next = to->head;
    (to->head ? to->head->previous : to->tail) = from->tail;
    to->head = from->head;
    to->count += from->count;
    forgetCursor(to);
    from->head = from->tail = nullptr;
    from->count = 0;
    forgetCursor(from);
}

int64_t ZDRListGetCount(const ZDRList* list)
{
    return list->count;
}

ZDRLinkable* ZDRListGetLastLinkableObject(const ZDRList* list)
{
    return list->tail;
}

ZDRLinkable* ZDRListGetLinkableObjectAtIndex(ZDRList* list, int64_t index)
{
    if (index < 0 || index >= list->count)
        return nullptr;
    // Walks from the nearest of head, tail and cursor. With 10 objects, the cursor at 4 and index
    // 6 asked for, the tail is 3 steps away and the cursor 2, so the walk starts at the cursor.
    int64_t last = list->count - 1;
    bool fromTail = last - index <= index;
    ZDRLinkable* object = fromTail ? list->tail : list->head;
    int64_t at = fromTail ? last : 0;
    if (list->cursor && std::abs(list->cursorIndex - index) < std::abs(at - index)) {
        object = list->cursor;
        at = list->cursorIndex;
    }
    for (; at < index; at++)
        object = object->next;
    for (; at > index; at--)
        object = object->previous;
    // The cursor holds no reference of its own, which is why a removal must clear it.
    list->cursor = object;
    list->cursorIndex = index;
    return object;
}
