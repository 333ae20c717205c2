#pragma once

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Controllers/ZDRConstraint.h"

#include <vector>

struct ZDRModelValueStorageItem;
struct ZDRScene;

extern HBClass kZDRConstraintControllerContextClass;
extern HBClass kZDRConstraintManagerContextClass;

// One constraint at work on one node.
struct ZDRConstraintController : HBObject {
    static constexpr HBClass& kClass = kZDRConstraintControllerContextClass;

    HBRef<ZDRConstraint> constraint;
    HBRef<ZDRNode> node;
    HBRef<ZDRModelTarget> target;
    ZDRModelValueStorageItem* modelValue = nullptr; // counted there; null when it has been removed
    float weight = 0;
};

// The constraints that are applied to a scene's nodes. Used under the lock of the scene.
struct ZDRConstraintManager : HBObject {
    static constexpr HBClass& kClass = kZDRConstraintManagerContextClass;

    using Controllers = std::vector<HBRef<ZDRConstraintController>>;

    HBTable<HBRef<HBString>, Controllers, HBObjectsByValue> controllers;
    ZDRScene* scene = nullptr; // not retained; cleared when the scene goes
};

uint32_t ZDRConstraintControllerGetTypeID();
uint32_t ZDRConstraintManagerGetTypeID();
HBRef<ZDRConstraintController> ZDRConstraintControllerCreate(
    ZDRConstraint* constraint, ZDRNode* node, ZDRModelTarget* target);
HBRef<ZDRConstraintManager> ZDRConstraintManagerCreate(ZDRScene* scene);

// Replaces the constraints of the key. Null removes them. In a flush, the old and the new pose
// blend within the duration of the transaction.
void ZDRConstraintManagerSetConstraintsForKey(
    ZDRConstraintManager* manager, HBArray* constraints, ZDRNode* node, HBString* key);
// The node leaves the scene, and gets its own transform back at once.
void ZDRConstraintManagerRemoveConstraintsForKey(ZDRConstraintManager* manager, HBString* key);

// In each frame, after the animations: those of one node in their order, each on the result of the
// one before. False when there are none.
bool ZDRConstraintManagerApply(ZDRConstraintManager* manager);
