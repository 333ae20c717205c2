#pragma once

#include "ZandorKit/classes/VORAnimatable.h"

#include <memory>

struct ZDRConstraint;

extern VORClass kVORConstraintClass;

// Rewrites the transform of the nodes that carry it, in each frame after their animations. The
// application's values stay as they are. Its own values change at once, not in transactions, and
// can't be animated.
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
