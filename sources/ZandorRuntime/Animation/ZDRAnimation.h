#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"

struct ZDRAnimationEvents;
struct ZDRAnimationManager;
struct ZDRModelTarget;
struct ZDRTimingFunction;

extern HBClass kZDRAnimationContextClass;

enum ZDRAnimationFlag : uint16_t {
    kZDRAnimationAutoreverses = 0x1, // each cycle plays forwards, then backwards
    kZDRAnimationAdditive = 0x2,     // combined with the current value
    kZDRAnimationCumulative = 0x4,   // each cycle starts from where the one before has ended
    kZDRAnimationSceneTimeBased = 0x8,
    kZDRAnimationRemoveOnCompletion = 0x10,
    kZDRAnimationCommitWhenDone = 0x20, // the last value becomes the model value
    kZDRAnimationFillForwards = 0x40,   // holds the value after the end
    kZDRAnimationFillBackwards = 0x80,  // and before the beginning
    kZDRAnimationIsClip = 0x100,        // on groups, for readers and writers of documents
    kZDRAnimationImplicit = 0x200,      // made by a transaction from a change
};

// As in the fill-mode mask.
enum : uint16_t {
    kZDRFillModeNone = 0,
    kZDRFillModeForwards = 1,
    kZDRFillModeBackwards = 2,
    kZDRFillModeBoth = 3,
};

// The repeat count "for ever", and the total duration that follows from it.
inline constexpr float kZDRForever = 3.4028235e38f;

struct ZDRAnimationCallbacks {
    void (*didStart)(ZDRAnimation* animation) = nullptr;
    void (*didStop)(ZDRAnimation* animation, bool finished, ZDRAnimationManager* manager,
        HBString* key) = nullptr;
};

// How values change in time. One animation can play on many objects: what belongs to a playing
// instance is in its ZDRAnimationNode. Of the types derived from it, simple, keyframed and
// delegated animations make values, and groups play others. The system clock counts unless scene
// time is asked for.
struct ZDRAnimation : ZDREntity {
    static constexpr HBClass& kClass = kZDRAnimationContextClass;

    // What every frame reads.
    double duration = 0; // of one cycle, in seconds
    double speed = 1;    // below 0: backwards, but with autoreverse it plays forwards first
    double beginTime = 0;
    double timeOffset = 0; // into the cycle, in seconds
    double weight = 1;
    double fadeInDuration = 0;
    double fadeOutDuration = 0;
    float repeatCount = 0; // 0: once
    uint16_t flags = kZDRAnimationRemoveOnCompletion;
    bool hasPlayed = false;                  // its changes are told to the scenes that may play it
    HBRef<ZDRTimingFunction> timingFunction; // null: linear, as for the next two
    HBRef<ZDRTimingFunction> fadeInCurve;
    HBRef<ZDRTimingFunction> fadeOutCurve;
    HBRef<ZDRAnimationEvents> events;

    // What connects it with the public layer.
    void* delegate = nullptr; // not retained, and not used here
    HBRef<HBObject> clientAnimation;
    HBWeak<ZDREntity> owner; // what it was added to
    ZDRAnimationCallbacks callbacks;
};

// In what the kinds of animations differ. Without a word they have no values.
struct ZDRAnimationWords {
    bool (*setup)(ZDRAnimation*, ZDRAnimationManager*, ZDRModelTarget*) = nullptr;
    bool (*evaluate)(ZDRAnimation*, bool reverse, void* valueBytes, double t) = nullptr;
    void (*copy)(const ZDRAnimation* source, ZDRAnimation* destination) = nullptr; // its members
    bool (*needsCurrentValue)(const ZDRAnimation*) = nullptr; // besides additive ones
};

// Those of a kind T, from functions that take a T.
template <class T, auto setup, auto evaluate, auto copy,
    bool (*needsCurrentValue)(const ZDRAnimation*) = nullptr>
constexpr ZDRAnimationWords ZDRAnimationWordsOf{
    .setup =
        [](ZDRAnimation* animation, ZDRAnimationManager* manager, ZDRModelTarget* target) {
            return setup(static_cast<T*>(animation), manager, target);
        },
    .evaluate =
        [](ZDRAnimation* animation, bool reverse, void* valueBytes, double t) {
            return evaluate(static_cast<T*>(animation), reverse, valueBytes, t);
        },
    .copy =
        [](const ZDRAnimation* source, ZDRAnimation* destination) {
            copy(static_cast<const T*>(source), static_cast<T*>(destination));
        },
    .needsCurrentValue = needsCurrentValue,
};

uint32_t ZDRAnimationGetTypeID();
HBRef<ZDRAnimation> ZDRAnimationCreate();
void ZDRAnimationCommonInit(ZDRAnimation* animation); // speed and weight 1, removed when done
HBRef<ZDRAnimation> ZDRAnimationCreateCopy(ZDRAnimation* animation); // without weight and fades
void ZDRAnimationCopyTiming(const ZDRAnimation* source, ZDRAnimation* destination); // also flags
// Null for kinds that archives don't hold.
HBRef<ZDRAnimation> ZDRAnimationCreateWithPropertyList(HBObject* list);

HBString* ZDRAnimationGetName(const ZDRAnimation* animation);
void ZDRAnimationSetName(ZDRAnimation* animation, HBString* name);

double ZDRAnimationGetDuration(const ZDRAnimation* animation);
float ZDRAnimationGetRepeatCount(const ZDRAnimation* animation);
double ZDRAnimationGetBeginTime(const ZDRAnimation* animation);
double ZDRAnimationGetTimeOffset(const ZDRAnimation* animation);
double ZDRAnimationGetSpeed(const ZDRAnimation* animation);
double ZDRAnimationGetWeight(const ZDRAnimation* animation);
double ZDRAnimationGetFadeInDuration(const ZDRAnimation* animation);
double ZDRAnimationGetFadeOutDuration(const ZDRAnimation* animation);
void ZDRAnimationSetDuration(ZDRAnimation* animation, double seconds);
void ZDRAnimationSetRepeatCount(ZDRAnimation* animation, float count);
void ZDRAnimationSetBeginTime(ZDRAnimation* animation, double seconds);
void ZDRAnimationSetTimeOffset(ZDRAnimation* animation, double seconds);
void ZDRAnimationSetSpeed(ZDRAnimation* animation, double speed);
void ZDRAnimationSetWeight(ZDRAnimation* animation, double weight);
void ZDRAnimationSetFadeInDuration(ZDRAnimation* animation, double seconds);
void ZDRAnimationSetFadeOutDuration(ZDRAnimation* animation, double seconds);

bool ZDRAnimationGetAutoreverses(const ZDRAnimation* animation);
bool ZDRAnimationGetAdditive(const ZDRAnimation* animation);
bool ZDRAnimationGetCumulative(const ZDRAnimation* animation);
bool ZDRAnimationGetIsSceneTimeBased(const ZDRAnimation* animation);
bool ZDRAnimationGetRemoveOnCompletion(const ZDRAnimation* animation);
bool ZDRAnimationGetCommitWhenDone(const ZDRAnimation* animation);
bool ZDRAnimationGetIsImplicit(const ZDRAnimation* animation);
uint16_t ZDRAnimationGetFillModeMask(const ZDRAnimation* animation);
void ZDRAnimationSetAutoreverses(ZDRAnimation* animation, bool flag);
void ZDRAnimationSetAdditive(ZDRAnimation* animation, bool flag);
void ZDRAnimationSetCumulative(ZDRAnimation* animation, bool flag);
void ZDRAnimationSetIsSceneTimeBased(ZDRAnimation* animation, bool flag);
void ZDRAnimationSetRemoveOnCompletion(ZDRAnimation* animation, bool flag);
void ZDRAnimationSetCommitWhenDone(ZDRAnimation* animation, bool flag);
void ZDRAnimationSetIsImplicit(ZDRAnimation* animation, bool flag);
void ZDRAnimationSetFillModeMask(ZDRAnimation* animation, uint16_t mask);

ZDRTimingFunction* ZDRAnimationGetTimingFunction(const ZDRAnimation* animation);
ZDRTimingFunction* ZDRAnimationGetFadeInCurve(const ZDRAnimation* animation);
ZDRTimingFunction* ZDRAnimationGetFadeOutCurve(const ZDRAnimation* animation);
ZDRAnimationEvents* ZDRAnimationGetAnimationEvents(const ZDRAnimation* animation);
HBObject* ZDRAnimationGetClientAnimation(const ZDRAnimation* animation);
void* ZDRAnimationGetDelegate(const ZDRAnimation* animation);
HBRef<ZDREntity> ZDRAnimationGetOwner(const ZDRAnimation* animation); // null when it has gone
void ZDRAnimationSetTimingFunction(ZDRAnimation* animation, ZDRTimingFunction* function);
void ZDRAnimationSetFadeInCurve(ZDRAnimation* animation, ZDRTimingFunction* curve);
void ZDRAnimationSetFadeOutCurve(ZDRAnimation* animation, ZDRTimingFunction* curve);
void ZDRAnimationSetAnimationEvents(ZDRAnimation* animation, ZDRAnimationEvents* events);
void ZDRAnimationSetClientAnimation(ZDRAnimation* animation, HBObject* clientAnimation);
void ZDRAnimationSetDelegate(ZDRAnimation* animation, void* delegate);
void ZDRAnimationSetOwner(ZDRAnimation* animation, ZDREntity* owner);
ZDRAnimationCallbacks* ZDRAnimationGetAnimationCallbacks(ZDRAnimation* animation); // to be filled

// All cycles, there and back; kZDRForever when it never ends.
double ZDRAnimationGetTotalDuration(const ZDRAnimation* animation);
bool ZDRAnimationIsEndless(const ZDRAnimation* animation);
// Whether the result depends on what the value buffer holds.
bool ZDRAnimationNeedsCurrentValue(const ZDRAnimation* animation);

// Prepares it for one target, each time it is added. False when it can't drive that target.
bool ZDRAnimationSetup(
    ZDRAnimation* animation, ZDRAnimationManager* manager, ZDRModelTarget* target);
// Writes the value at t, from 0 to 1 in the cycle, into a buffer with the current value and room
// for any base type. False, with nothing written, when there is none.
bool ZDRAnimationEvaluate(ZDRAnimation* animation, bool reverse, void* valueBytes, double t);

// Differs from an earlier answer when an animation that may be playing, or its keys, have been
// changed since.
uint64_t ZDRAnimationGetRevision();
void ZDRAnimationCountRevision();

// What derived types use.
void ZDRAnimationDidChange(const ZDRAnimation* animation);
bool ZDRAnimationInitWithPropertyList(
    HBObject* animation, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBMutableDictionary> ZDRAnimationCreatePropertyList(
    ZDRAnimation* animation, ZDRLibrary* library, HBDictionary* options);
