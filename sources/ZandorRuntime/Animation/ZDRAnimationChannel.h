#pragma once

#include "ZandorRuntime/Animation/ZDRAnimation.h"

extern HBClass kZDRAnimationChannelContextClass;

// Binds an animation to what it drives: a key path, and the target found there.
struct ZDRAnimationChannel : HBObject {
    static constexpr HBClass& kClass = kZDRAnimationChannelContextClass;

    HBRef<ZDRAnimation> animation;
    HBRef<HBArray> targetPath; // the words of the path
    // Where the path starts, if not at the object to which the channel is added. Once the root has
    // gone the path leads nowhere.
    HBWeak<HBObject> targetRoot;
    bool hasTargetRoot = false;
    HBRef<ZDRModelTarget> target;
    HBRef<HBString> sid; // the scoped identifier in the document it was read from
};

uint32_t ZDRAnimationChannelGetTypeID();
HBRef<ZDRAnimationChannel> ZDRAnimationChannelCreate();
HBRef<ZDRAnimationChannel> ZDRAnimationChannelCreateCopy(const ZDRAnimationChannel* channel);
// For a property of an object. Null when the path leads nowhere, or there is none.
HBRef<ZDRAnimationChannel> ZDRCreateAnimationChannelWithObjectAndPath(
    HBObject* object, const HBString* keyPath);

ZDRAnimation* ZDRAnimationChannelGetAnimation(const ZDRAnimationChannel* channel);
void ZDRAnimationChannelSetAnimation(ZDRAnimationChannel* channel, ZDRAnimation* animation);
HBArray* ZDRAnimationChannelGetTargetPath(const ZDRAnimationChannel* channel);
void ZDRAnimationChannelSetTargetPath(ZDRAnimationChannel* channel, HBArray* path);
HBRef<HBObject> ZDRAnimationChannelGetTargetRoot(const ZDRAnimationChannel* channel);
void ZDRAnimationChannelSetTargetRoot(ZDRAnimationChannel* channel, HBObject* root);
ZDRModelTarget* ZDRAnimationChannelGetTarget(const ZDRAnimationChannel* channel);
void ZDRAnimationChannelSetTarget(ZDRAnimationChannel* channel, ZDRModelTarget* target);
HBString* ZDRAnimationChannelGetSID(const ZDRAnimationChannel* channel);
void ZDRAnimationChannelSetSID(ZDRAnimationChannel* channel, HBString* sid);

// Finds the target from its own root or the given one, also for the channels of a group. A path
// that leads nowhere leaves the channel without a target.
void ZDRAnimationChannelComputeTargetsIfNeeded(ZDRAnimationChannel* channel, HBObject* root);
// Drops the targets, which keep their objects, so that the paths start at whatever the channel is
// added to next.
void ZDRAnimationChannelMakeRelative(ZDRAnimationChannel* channel);

// For animations of a document, whose paths begin with "/" and the ID of an entry. Null when the
// path leads nowhere.
HBRef<ZDRModelTarget> ZDRModelTargetCreateWithLibraryAndAnimationChannel(
    ZDRLibrary* library, ZDRAnimationChannel* channel);
