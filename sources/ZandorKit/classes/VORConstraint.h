#pragma once

#include "ZandorKit/classes/VORAnimatable.h"

#include <memory>

struct ZDRConstraint;

extern VORClass kVORConstraintClass;

// Says in each frame what is shown in place of the transforms of the nodes that carry it. It starts
// from where the application, transactions and animations have put a node, and these move it as if
// it had no constraints. When a transaction changes the constraints of a node, what they have made
// of it turns into what the new ones make, within the transaction's duration.
//
// The values of a constraint itself change at once, not in transactions, and can't be animated.
struct VORConstraint : VORAnimatable {
    static constexpr VORClass& kClass = kVORConstraintClass;

    HBRef<HBString> name() const;
    void setName(const HBRef<HBString>& name);

    HBRef<ZDRConstraint> constraintRef() const;
    void setConstraintRef(ZDRConstraint* constraint);

protected:
    VORConstraint();
    explicit VORConstraint(std::unique_ptr<VORObjectReserved> reserved); // for derived classes

    HBRef<VORObject> createCopy() const override; // null: there is nothing to copy
};
