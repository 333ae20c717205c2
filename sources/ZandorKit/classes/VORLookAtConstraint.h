#pragma once

#include "ZandorKit/classes/VORConstraint.h"

struct VORNode;

extern VORClass kVORLookAtConstraintClass;

// Turns a node so that its -Z axis points at another one.
struct VORLookAtConstraint : VORConstraint {
    static constexpr VORClass& kClass = kVORLookAtConstraintClass;

    static HBRef<VORLookAtConstraint> lookAtConstraintWithTarget(const HBRef<VORNode>& target);
    HBRef<VORLookAtConstraint> copy() const { return VORCopy(this); } // without the name

    HBRef<VORNode> target() const;  // without one it does nothing
    bool gimbalLockEnabled() const; // keeps the node upright
    void setGimbalLockEnabled(bool enabled);

protected:
    explicit VORLookAtConstraint(const HBRef<VORNode>& target);

    HBRef<VORObject> createCopy() const override;
};
