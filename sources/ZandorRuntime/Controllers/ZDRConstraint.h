#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

#include <functional>

struct ZDRConstraint;
struct ZDRModelTarget;
struct ZDRNode;

extern HBClass kZDRConstraintContextClass;
extern HBClass kZDRConstraintLookAtContextClass;
extern HBClass kZDRConstraintProceduralContextClass;

// The target is the matrix that is to be shown for the node: its own, or what the constraints
// before this one have made of it. True when a value was written.
using ZDRConstraintFunction = bool (*)(
    ZDRConstraint* constraint, ZDRNode* node, ZDRModelTarget* target, float weight);

// Says in each frame, when the animations have run, what is shown in place of a node's transform.
// The weight says how much, from 0 to 1.
struct ZDRConstraint : HBObject {
    static constexpr HBClass& kClass = kZDRConstraintContextClass;

    HBRef<HBString> name;
    const ZDRConstraintFunction apply;

protected:
    explicit ZDRConstraint(ZDRConstraintFunction apply)
        : apply(apply)
    {
    }
};

// Turns the node so that its -Z axis points at another one.
struct ZDRConstraintLookAt : ZDRConstraint {
    static constexpr HBClass& kClass = kZDRConstraintLookAtContextClass;

    const HBRef<ZDRNode> target;                   // null: it does nothing
    std::atomic<bool> gimbalLockIsEnabled = false; // keeps the node upright

protected:
    explicit ZDRConstraintLookAt(ZDRNode* target);
};

// Writes what it wants through the target.
using ZDRConstraintBlock =
    std::function<void(ZDRConstraint* constraint, ZDRNode* node, ZDRModelTarget* target)>;

// Lets the application write the transform. It gets no weight.
struct ZDRConstraintProcedural : ZDRConstraint {
    static constexpr HBClass& kClass = kZDRConstraintProceduralContextClass;

    const ZDRConstraintBlock block;

protected:
    explicit ZDRConstraintProcedural(ZDRConstraintBlock block);
};

uint32_t ZDRConstraintLookAtGetTypeID();
uint32_t ZDRConstraintProceduralGetTypeID();
HBRef<ZDRConstraintLookAt> ZDRConstraintCreateLookAt(ZDRNode* target);
HBRef<ZDRConstraintProcedural> ZDRConstraintCreateProcedural(ZDRConstraintBlock block);
HBRef<ZDRConstraintProcedural> ZDRProceduralConstraintCreateCopy(
    const ZDRConstraintProcedural* constraint); // without the name

HBString* ZDRConstraintGetName(const ZDRConstraint* constraint);
void ZDRConstraintSetName(ZDRConstraint* constraint, HBString* name);
void ZDRConstraintLookAtSetGimbalLockEnabled(ZDRConstraintLookAt* constraint, bool flag);

HBString* ZDRConstraintGetTargetModelPath(const ZDRConstraint* constraint); // from the node
bool ZDRConstraintApply(
    ZDRConstraint* constraint, ZDRNode* node, ZDRModelTarget* target, float weight);
