/*
 * Wraps each pooled object in a list node and moves the node between a free and a used list.
 * Handing out takes the head of the free list or makes a new node, and a table from object to node
 * lets a release find the node without a search. The table has to match the used list at all
 * times.
 */
#include "ZandorRuntime/Foundation/ZDRObjectPool.h"

#include "ZandorRuntime/Foundation/ZDRType.h"

constinit HBClass kZDRObjectPoolContextClass{.name = "ZDRObjectPool"};

uint32_t ZDRObjectPoolGetTypeID()
{
    return ZDRTypeRegister(kZDRObjectPoolContextClass);
}

static HBRef<ZDRListNode> createNode(const ZDRObjectPool* pool)
{
    auto object = ZDRTypeCreateInstance(pool->objectTypeID);
    if (!object)
        return nullptr;
    auto node = ZDRListNodeCreate();
    ZDRListNodeSetValue(node, object);
    return node;
}

HBRef<ZDRObjectPool> ZDRObjectPoolCreate(uint32_t objectTypeID, int64_t initialCount)
{
    auto pool = HBCreate<ZDRObjectPool>();
    pool->objectTypeID = objectTypeID;
    pool->usedNodes = ZDRListCreate();
    pool->freeNodes = ZDRListCreate();
    for (int64_t i = 0; i < initialCount; i++) {
        // A type that cannot be instantiated leaves the free list empty, and the pool is returned
        // all the same.
        if (auto node = createNode(pool))
            ZDRListAddLinkableObjectFirst(pool->freeNodes, node);
    }
    return pool;
}

HBObject* ZDRObjectPoolNewObject(ZDRObjectPool* pool)
{
    // This reference keeps the node alive between the two lists, since removing it from one
    // releases it.
    HBRef<ZDRListNode> node = static_cast<ZDRListNode*>(pool->freeNodes->head);
    if (node)
        ZDRListRemoveLinkableObject(pool->freeNodes, node);
    else
        node = createNode(pool);
    if (!node)
        return nullptr;
    ZDRListAddLinkableObjectFirst(pool->usedNodes, node);
    pool->nodes.set(node->value.get(), node);
    return node->value;
}

void ZDRObjectPoolReleaseObject(ZDRObjectPool* pool, HBObject* object)
{
    HBRef<ZDRListNode> node = pool->nodes.get(object);
    if (!node)
        return;
    ZDRListRemoveLinkableObject(pool->usedNodes, node);
    // Goes to the front, where ZDRObjectPoolNewObject takes its next node.
    ZDRListAddLinkableObjectFirst(pool->freeNodes, node);
    // Once the entry is gone, releasing the same object a second time finds no node and does
    // nothing.
    pool->nodes.remove(object);
}

void ZDRObjectPoolReset(ZDRObjectPool* pool)
{
    // The pool lets go of the objects in use as well and does not fill the free list again. A
    // later release of an object handed out before finds no entry and is ignored.
    ZDRListRemoveAllObjects(pool->freeNodes);
    ZDRListRemoveAllObjects(pool->usedNodes);
    pool->nodes.clear();
}
