/*
 * Defines the classes and constant strings of animations, and how animations are created and
 * copied. copy() is virtual and goes through the copy constructor of the object's own class, so a
 * caller that knows only an HCAnimation still gets all fields of the derived one. Groups alone go
 * deeper and copy their members too.
 */
#include "Host/Compositor/HCAnimation.h"

// The base entries repeat the C++ inheritance by hand, so both have to be changed together.
constinit HBClass kHCAnimationDelegateClass{.name = "HCAnimationDelegate"};
constinit HBClass kHCAnimationClass{.name = "HCAnimation"};
constinit HBClass kHCPropertyAnimationClass{
    .name = "HCPropertyAnimation", .base = &kHCAnimationClass};
constinit HBClass kHCBasicAnimationClass{
    .name = "HCBasicAnimation", .base = &kHCPropertyAnimationClass};
constinit HBClass kHCKeyframeAnimationClass{
    .name = "HCKeyframeAnimation", .base = &kHCPropertyAnimationClass};
constinit HBClass kHCAnimationGroupClass{.name = "HCAnimationGroup", .base = &kHCAnimationClass};

HBString* const kHCFillModeRemoved = "removed"_hb;
HBString* const kHCFillModeForwards = "forwards"_hb;
HBString* const kHCFillModeBackwards = "backwards"_hb;
HBString* const kHCFillModeBoth = "both"_hb;

HBString* const kHCCalculationModeLinear = "linear"_hb;
HBString* const kHCCalculationModeDiscrete = "discrete"_hb;
HBString* const kHCCalculationModePaced = "paced"_hb;
HBString* const kHCCalculationModeCubic = "cubic"_hb;
HBString* const kHCCalculationModeCubicPaced = "cubicPaced"_hb;

HBRef<HCAnimation> HCAnimation::copy() const
{
    return HBCreate<HCAnimation>(*this);
}

HBRef<HCAnimation> HCBasicAnimation::copy() const
{
    return HBCreate<HCBasicAnimation>(*this);
}

HBRef<HCAnimation> HCKeyframeAnimation::copy() const
{
    return HBCreate<HCKeyframeAnimation>(*this);
}

HBRef<HCAnimation> HCAnimationGroup::copy() const
{
    // This copies the timing of the group, but the list still has the members of the original.
    // Below they are replaced by copies, so that a later change to an original member doesn't
    // reach this group. A member that is a group does the same for its own.
    auto copy = HBCreate<HCAnimationGroup>(*this);
    std::vector<HBRef<HCAnimation>> members;
    for (HCAnimation* member : animations)
        members.push_back(member->copy());
    copy->animations = HBArrayOf<HCAnimation>(members);
    return copy;
}

HBRef<HCBasicAnimation> HCBasicAnimationCreate(const HBRef<HBString>& keyPath)
{
    // All but the key path stays as the header sets it, such as a speed of 1 and a duration of 0,
    // which means that of the transaction.
    auto animation = HBCreate<HCBasicAnimation>();
    animation->keyPath = keyPath;
    return animation;
}

HBRef<HCKeyframeAnimation> HCKeyframeAnimationCreate(const HBRef<HBString>& keyPath)
{
    auto animation = HBCreate<HCKeyframeAnimation>();
    animation->keyPath = keyPath;
    return animation;
}

HBRef<HCAnimationGroup> HCAnimationGroupCreate()
{
    return HBCreate<HCAnimationGroup>();
}
