/*
 * Describes to scripts the three animation classes, of which VORAnimation has properties that read
 * and write the fields of the HCBasicAnimation inside it.
 */
#include "ZandorKit/js/VORJSAnimation.h"

// Makes a property from a pointer to a field. The getter deduces its type, but the setter's
// parameter needs T spelled out, so T has to match the field.
template <auto field, class T> static constexpr VORMember row(HBString* name)
{
    return VORProperty<&VORJSAnimation::get<field>, &VORJSAnimation::set<field, T>>(name);
}

static constexpr VORMember kMembers[] = {
    row<&HCBasicAnimation::keyPath, HBRef<HBString>>("keyPath"_hb),
    row<&HCBasicAnimation::fromValue, HBRef<HBObject>>("fromValue"_hb),
    row<&HCBasicAnimation::toValue, HBRef<HBObject>>("toValue"_hb),
    row<&HCBasicAnimation::repeatCount, float>("repeatCount"_hb),
    row<&HCBasicAnimation::timingFunction, HBRef<HCMediaTimingFunction>>("timingFunction"_hb),
    row<&HCBasicAnimation::duration, double>("duration"_hb),
};

constinit VORClass kVORJSAnimationClass{{
    .name = "VORAnimation",
    .base = &kVORJSObjectClass,
    .members = kMembers,
    .create = HBCreateInstance<VORJSAnimation>,
}};

// No members here or in the group below: scripts can make one with new and pass it on.
constinit VORClass kVORJSKeyframeAnimationClass{{
    .name = "VORKeyframeAnimation",
    .base = &kVORJSObjectClass,
    .create = HBCreateInstance<VORJSKeyframeAnimation>,
}};

constinit VORClass kVORJSAnimationGroupClass{{
    .name = "VORAnimationGroup",
    .base = &kVORJSObjectClass,
    .create = HBCreateInstance<VORJSAnimationGroup>,
}};
