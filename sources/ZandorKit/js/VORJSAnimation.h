/*
 * Wraps animations of the host so that scripts can hold them. The template keeps the host's object
 * and gives it back through hostObject(), which the conversion to native values uses. The three
 * classes below it differ in the type inside and in the table they name.
 */
#pragma once

#include "Host/Compositor/HCAnimation.h"
#include "ZandorKit/js/VORJSObject.h"

extern VORClass kVORJSAnimationClass;
extern VORClass kVORJSKeyframeAnimationClass;
extern VORClass kVORJSAnimationGroupClass;

// The animations of scripts, each with one of the host inside.
template <class T> struct VORJSAnimationOf : VORJSObject {
    HBRef<HBObject> hostObject() const override { return animation; }

protected:
    explicit VORJSAnimationOf(const HBRef<T>& animation)
        : animation(animation)
    {
    }

    // The pointer is fixed for the life of the wrapper, but the animation behind it isn't const:
    // what set() writes is seen by whoever else holds it.
    const HBRef<T> animation;
};

struct VORJSAnimation : VORJSAnimationOf<HCBasicAnimation> {
    static constexpr VORClass& kClass = kVORJSAnimationClass;

    template <auto field> auto get() const { return (*animation).*field; }
    template <auto field, class T> void set(const T& value) { (*animation).*field = value; }

protected:
    // With no argument, as when a script uses new, it wraps a fresh animation; the conversion to
    // scripts passes one that exists.
    explicit VORJSAnimation(const HBRef<HCBasicAnimation>& animation = HCBasicAnimationCreate())
        : VORJSAnimationOf(animation)
    {
    }
};

// Scripts can only hand these two on.

struct VORJSKeyframeAnimation : VORJSAnimationOf<HCKeyframeAnimation> {
    static constexpr VORClass& kClass = kVORJSKeyframeAnimationClass;

protected:
    explicit VORJSKeyframeAnimation(
        const HBRef<HCKeyframeAnimation>& animation = HCKeyframeAnimationCreate())
        : VORJSAnimationOf(animation)
    {
    }
};

struct VORJSAnimationGroup : VORJSAnimationOf<HCAnimationGroup> {
    static constexpr VORClass& kClass = kVORJSAnimationGroupClass;

protected:
    explicit VORJSAnimationGroup(const HBRef<HCAnimationGroup>& group = HCAnimationGroupCreate())
        : VORJSAnimationOf(group)
    {
    }
};
