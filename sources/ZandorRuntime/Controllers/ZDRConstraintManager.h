#pragma once

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Controllers/ZDRConstraint.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <vector>

struct ZDRScene;

extern HBClass kZDRConstraintControllerContextClass;
extern HBClass kZDRConstraintManagerContextClass;

// One constraint at work on one node.
struct ZDRConstraintController : HBObject {
    static constexpr HBClass& kClass = kZDRConstraintControllerContextClass;

    HBRef<ZDRConstraint> constraint;
    HBRef<ZDRNode> node;
    HBRef<ZDRModelTarget> target;
    float weight = 0;
    bool fades = false;     // it goes when its weight has come to 0
    bool isRemoved = false; // perhaps while it is about to be applied
};

// The constraints that are applied to a scene's nodes. Used under the lock of the scene.
//
// Who sets or animates the place of a node moves it as if it had none. In each frame they start
// from there, and what they make is only shown.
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

// Replaces the constraints of the key, which is that of one node. Null removes them. If it
// `blends`, what is shown turns into what the new ones make, within the duration of the transaction
// that is being applied.
void ZDRConstraintManagerSetConstraintsForKey(
    ZDRConstraintManager* manager, HBArray* constraints, ZDRNode* node, HBString* key, bool blends);
// The node leaves the scene, and gets its own transform back at once.
void ZDRConstraintManagerRemoveConstraintsForKey(ZDRConstraintManager* manager, HBString* key);
// The node is hidden. What was shown before its constraints goes on turning into its own transform.
void ZDRConstraintManagerKeepRemainderForKey(ZDRConstraintManager* manager, HBString* key);
// The node has got another parent. If it is on its way, that goes on from where it is in the world.
// When the parent is further up, only a point of view does so.
void ZDRConstraintManagerGoOnFromSeenForKey(
    ZDRConstraintManager* manager, HBString* key, bool onlyFlights);
// A point of view begins what is left of its old constraints at that place in the world, and comes
// to the end of its way whatever constraints it gets meanwhile.
void ZDRConstraintManagerFlyFromForKey(
    ZDRConstraintManager* manager, HBString* key, const ZDRMatrix4x4& place);

// In each frame, after the animations: those of one node in their order, each on the result of the
// one before. False when there are none.
bool ZDRConstraintManagerApply(ZDRConstraintManager* manager);
