/*
 * Makes a constraint around a runtime look-at constraint. The target is kept in the reserved state
 * as the public node, while the gimbal lock flag lives in the runtime object alone, so its getter
 * and setter both go there. The target is given once, when the constraint is made, and has no
 * setter.
 */
#include "ZandorKit/classes/VORLookAtConstraint.h"

#include "ZandorKit/classes/VORAnimatableInternal.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorRuntime/Controllers/ZDRConstraint.h"
#include "ZandorRuntime/Core/ZDRNode.h"

#include <memory>

struct VORLookAtReserved : VORAnimatableReserved {
    HBRef<VORNode> target;
};

static constexpr VORMember kMembers[] = {
    VORProperty<&VORLookAtConstraint::target>("target"_hb),
    VORProperty<&VORLookAtConstraint::gimbalLockEnabled,
        &VORLookAtConstraint::setGimbalLockEnabled>("gimbalLockEnabled"_hb),
};

constinit VORClass kVORLookAtConstraintClass{
    {.name = "VORLookAtConstraint", .base = &kVORConstraintClass, .members = kMembers}};

VORLookAtConstraint::VORLookAtConstraint(const HBRef<VORNode>& target)
    : VORConstraint(std::make_unique<VORLookAtReserved>())
{
    state<VORLookAtReserved>().target = target;
    // A null target is accepted and passed on as a null node.
    setConstraintRef(ZDRConstraintCreateLookAt(target ? target->nodeRef().get() : nullptr).get());
}

HBRef<VORLookAtConstraint> VORLookAtConstraint::lookAtConstraintWithTarget(
    const HBRef<VORNode>& target)
{
    return HBCreate<VORLookAtConstraint>(target);
}

HBRef<VORObject> VORLookAtConstraint::createCopy() const
{
    // The copy shares the target node but gets a runtime constraint of its own. The flag is
    // carried over separately, since the constructor takes only the target.
    auto copy = lookAtConstraintWithTarget(target());
    copy->setGimbalLockEnabled(gimbalLockEnabled());
    return copy;
}

HBRef<VORNode> VORLookAtConstraint::target() const
{
    return state<VORLookAtReserved>().target;
}

bool VORLookAtConstraint::gimbalLockEnabled() const
{
    auto constraint = HBCast<ZDRConstraintLookAt>(coreObject());
    return constraint && constraint->gimbalLockIsEnabled;
}

void VORLookAtConstraint::setGimbalLockEnabled(bool enabled)
{
    if (auto constraint = HBCast<ZDRConstraintLookAt>(coreObject()))
        ZDRConstraintLookAtSetGimbalLockEnabled(constraint, enabled);
}
