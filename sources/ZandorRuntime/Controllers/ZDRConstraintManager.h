#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

struct ZDRNode;
struct ZDRScene;

extern HBClass kZDRConstraintManagerContextClass;

// The constraints that are applied to a scene's nodes.
struct ZDRConstraintManager : HBObject {
    static constexpr HBClass& kClass = kZDRConstraintManagerContextClass;

    ZDRScene* scene = nullptr; // not retained; cleared when the scene goes
};

HBRef<ZDRConstraintManager> ZDRConstraintManagerCreate(ZDRScene* scene);
// Null removes the constraints of the key.
void ZDRConstraintManagerSetConstraintsForKey(
    ZDRConstraintManager* manager, HBArray* constraints, ZDRNode* node, HBString* key);
