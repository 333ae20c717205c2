/*
 * Wraps a runtime constraint, which is kept as the core object in the state shared with other
 * animatable objects. The name has no copy here: it is read from and written to the runtime
 * constraint directly, without posting a command.
 */
#include "ZandorKit/classes/VORConstraint.h"

#include "ZandorKit/classes/VORAnimatableInternal.h"
#include "ZandorRuntime/Controllers/ZDRConstraint.h"

static constexpr VORMember kMembers[] = {
    VORProperty<&VORConstraint::name, &VORConstraint::setName>("name"_hb)};

constinit VORClass kVORConstraintClass{{
    .name = "VORConstraint",
    .base = &kVORAnimatableClass,
    .members = kMembers,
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

HBRef<ZDRConstraint> VORConstraint::constraintRef() const
{
    return HBCast<ZDRConstraint>(coreObject());
}

void VORConstraint::setConstraintRef(ZDRConstraint* constraint)
{
    state<VORAnimatableReserved>().coreObject = constraint;
}

HBRef<HBString> VORConstraint::name() const
{
    // Without a runtime constraint the name is null, and setName drops what it is given.
    auto constraint = constraintRef();
    return constraint ? ZDRConstraintGetName(constraint) : nullptr;
}

void VORConstraint::setName(const HBRef<HBString>& name)
{
    // The constraint gets a copy, so that later changes to a mutable string of the caller don't
    // reach it.
    if (auto constraint = constraintRef())
        ZDRConstraintSetName(constraint, name ? HBStringCreateCopy(name).get() : nullptr);
}
