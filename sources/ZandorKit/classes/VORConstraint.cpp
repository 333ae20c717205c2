#include "ZandorKit/classes/VORConstraint.h"

#include "ZandorKit/classes/VORAnimatableInternal.h"

constinit VORClass kVORConstraintClass{{
    .name = "VORConstraint",
    .base = &kVORAnimatableClass,
    .create = HBCreateInstance<VORConstraint>,
}};

VORConstraint::VORConstraint()
    : VORConstraint(std::make_unique<VORAnimatableReserved>())
{
}

VORConstraint::VORConstraint(std::unique_ptr<VORObjectReserved> reserved)
    : VORAnimatable(std::move(reserved))
{
}

HBRef<VORObject> VORConstraint::createCopy() const
{
    return nullptr;
}
