/*
 * Implements a linkable node that carries one arbitrary object, so that the object can be put into
 * a ZDRList without having links itself.
 */
#include "ZandorRuntime/Foundation/ZDRListNode.h"

#include "ZandorRuntime/Foundation/ZDRType.h"

constinit HBClass kZDRListNodeContextClass{
    .name = "ZDRListNode",
    .create = HBCreateInstance<ZDRListNode>,
};

uint32_t ZDRListNodeGetTypeID()
{
    return ZDRTypeRegister(kZDRListNodeContextClass);
}

HBRef<ZDRListNode> ZDRListNodeCreate()
{
    return HBCreate<ZDRListNode>();
}

HBObject* ZDRListNodeGetValue(const ZDRListNode* node)
{
    // The reference stays with the node; the caller gets a plain pointer.
    return node->value;
}

void ZDRListNodeSetValue(ZDRListNode* node, HBObject* value)
{
    node->value = value;
}
