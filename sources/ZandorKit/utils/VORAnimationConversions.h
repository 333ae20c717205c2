#pragma once

#include "Host/Compositor/HCAnimation.h"
#include "ZandorKit/classes/VORAnimatable.h"

struct ZDRAnimation;
struct ZDRAnimationChannel;
struct ZDRModelTarget;

// With events of its own, and without delegates, also of the members of groups: these may keep what
// is animated, and the application can take them out of its own animation only.
HBRef<HCAnimation> VORAnimationCopyDetached(const HCAnimation* animation);

// What the runtime's animation knows of the application's: a box with this.
struct VORAddedAnimation {
    HBRef<HCAnimation> given;     // which delegates and events are told
    HBRef<HCAnimation> copy;      // as it was then, without its delegate
    double duration;              // which the transaction may have given
    HBRef<HBString> key;          // in the table of the object
    HBWeak<VORAnimatable> object; // it was added to: texture slots share the runtime's with others

    HBRef<HCAnimation> createCopy() const; // with the delegate that it has now
};

// What an application's animation drives, found when it is added. A group has one for each of its
// property animations, in the order in which one meets them.
struct VORAnimationBinding {
    VORAnimationTarget target;
    HBRef<HBArray> pathWords; // in place of the target's key path: see below
    // The value of a property that the runtime doesn't know yet. It is handed over under this key.
    HBRef<HBString> customKey;
    HBRef<ZDRValue> customValue;
};

// The runtime's animation, and a channel to its target; a group has channels of its own. Null,
// after an error line, for what can't be played. Called under the lock of the entity's scene.
struct VORConvertedAnimation {
    HBRef<ZDRAnimation> animation;
    HBRef<ZDRAnimationChannel> channel;
};
VORConvertedAnimation HCAnimationToVORAnimation(const HCAnimation* animation, HBObject* entity,
    const std::vector<VORAnimationBinding>& bindings);

// Back, for what no application has made. Null when it can't be expressed. The result and its
// copies play the very keys and path of the runtime, as long as the application sets none of its
// own.
HBRef<HCAnimation> VORAnimationToHCAnimation(const ZDRAnimation* animation);
HBRef<HCAnimation> VORAnimationToHCAnimation(const ZDRAnimationChannel* channel); // and its path

// The words of such a path, which begins with "/" and the ID of an object. Null for all others.
HBRef<HBArray> VORAnimationCopyPathWords(const HCPropertyAnimation* animation);

// What a target holds, as an object: images as those of the runtime. Both are called under the lock
// of its scene, and what can't be set leaves the old value.
HBRef<HBObject> VORAnimationTargetGetValue(const ZDRModelTarget* target);
void VORAnimationTargetSetValue(const ZDRModelTarget* target, const HBRef<HBObject>& value);
