/*
 * Declares a list node that refers to its value through an HBRef, so the value stays alive as long
 * as the node holds it.
 */
#pragma once

#include "ZandorRuntime/Foundation/ZDRList.h"

extern HBClass kZDRListNodeContextClass;

// Puts an object without links into a list.
struct ZDRListNode : ZDRLinkable {
    static constexpr HBClass& kClass = kZDRListNodeContextClass;
    HBRef<HBObject> value;
};

uint32_t ZDRListNodeGetTypeID();
HBRef<ZDRListNode> ZDRListNodeCreate();
HBObject* ZDRListNodeGetValue(const ZDRListNode* node);
void ZDRListNodeSetValue(ZDRListNode* node, HBObject* value);
