/*
 * Plays animations that are seen in one layer only. Adding one copies it and binds it to a target
 * in the scene. For each frame a VORLayerPose writes the animated values into the scene, and its
 * destructor puts the old ones back. The list is shared by the application's and the drawing
 * threads: fieldsMutex guards it, it is copied before use, and delegates are told through the main
 * queue.
 */
#include "Host/Base/HBClock.h"
#include "Host/Base/HBQueue.h"
#include "Host/Compositor/HCAnimation.h"
#include "ZandorKit/classes/VORScene.h"
#include "ZandorKit/context/VORLayerInternal.h"
#include "ZandorKit/utils/VORAnimationConversions.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <algorithm>

static constexpr std::string_view kPrefix = "scene.";

// One that plays in a layer. The scene's own manager knows nothing of it.
struct VORLayerAnimation {
    HBRef<HBString> key;
    HBRef<HCBasicAnimation> client; // as the application gave it
    // Later changes to the application's object don't reach an animation that is playing.
    HBRef<HCBasicAnimation> timing; // a copy, which nobody changes
    double startTime = 0;

    // What it moves in the scene of the layer, and only with that locked. Without a node: nothing.
    uint64_t sceneID = 0;
    HBRef<ZDRAnimationNode> node;
    HBRef<ZDRModelTarget> target;

    void bindTo(const HBRef<VORScene>& scene);
};

void VORLayerAnimation::bindTo(const HBRef<VORScene>& scene)
{
    if (!scene)
        return;
    // "scene.door.rotation" is looked up in the scene as "door.rotation".
    auto path = HBStringCreate(timing->keyPath->text().substr(kPrefix.size()));
    VORAnimationBinding binding{scene->animationTargetForKeyPath(path), nullptr, nullptr, nullptr};
    auto core = scene->sceneRef();
    ZDREntityLockScene lock(core);
    sceneID = ZDRGetSceneID(core);
    auto converted = HCAnimationToVORAnimation(timing, core, {binding});
    target = converted.channel ? converted.channel->target : nullptr;
    // Without a target, or when the setup fails, the node stays null. The animation remains in the
    // list but moves nothing, and may find its target in the next scene.
    if (!target || !ZDRAnimationSetup(converted.animation, nullptr, target))
        return;
    node = ZDRAnimationNodeCreate();
    ZDRAnimationNodeSetAnimation(node, converted.animation);
    ZDRAnimationNodeSetStartTime(node, startTime);
}

static void tellOfStart(const HBRef<HCBasicAnimation>& animation)
{
    if (auto delegate = animation->delegate)
        HBMainQueueAsync([=] { delegate->animationDidStart(animation); });
}

static void tellOfStop(const HBRef<HCBasicAnimation>& animation, bool isFinished)
{
    if (auto delegate = animation->delegate)
        HBMainQueueAsync([=] { delegate->animationDidStop(animation, isFinished); });
}

static void finish(VORLayerReserved& layer, const std::shared_ptr<VORLayerAnimation>& animation)
{
    bool wasThere;
    {
        std::lock_guard lock(layer.fieldsMutex);
        // Two threads may see the end of the same animation. Only the one that really erased it
        // tells the delegate.
        wasThere = std::erase(layer.animations, animation);
    }
    if (wasThere)
        tellOfStop(animation->client, true);
}

// The pose

VORLayerPose::VORLayerPose(VORLayerReserved& layer, const ZDRScene* scene, double time)
{
    VORLayerReserved::Animations animations;
    {
        std::lock_guard lock(layer.fieldsMutex);
        // Works on a copy, since finish takes the same mutex and erases from the list.
        animations = layer.animations;
    }
    for (const auto& animation : animations) {
        // Skips what was bound to another scene, whose values this pose hasn't locked.
        if (!scene || !animation->node || animation->sceneID != ZDRGetSceneID(scene))
            continue;
        bool goesOn = show(*animation, time);
        moves |= goesOn;
        // One that isn't removed on completion stays in the list and is asked again in each frame.
        if (!goesOn && animation->timing->removedOnCompletion)
            finish(layer, animation);
    }
}

VORLayerPose::~VORLayerPose()
{
    // Backwards, for targets that were changed twice: with 0 saved first and 3 second, 3 goes back
    // first and 0 last, as it was at the beginning.
    for (auto value = replaced.rbegin(); value != replaced.rend(); ++value)
        ZDRSetValue(value->target->target, value->target->targetAddress, value->bytes,
            ZDRSizeOfBaseType(value->target->baseType));
}

// False when it is over.
bool VORLayerPose::show(const VORLayerAnimation& animation, double time)
{
    ZDRAnimationNode* node = animation.node;
    bool isOver = ZDRAnimationNodeMoveToTime(node, time, nullptr);
    // Nothing was written, so there is nothing to put back.
    if (!(node->flags & kZDRAnimationNodeActive))
        return !isOver;
    Value value{animation.target, {}};
    ZDRModelTarget* target = value.target;
    int64_t length = ZDRSizeOfBaseType(target->baseType);
    ZDRGetValue(target->target, target->targetAddress, value.bytes, length);
    // Stored as a copy before the evaluation, which writes its result into the same bytes.
    replaced.push_back(value);
    bool isReversed = node->flags & kZDRAnimationNodeReverse;
    // Starts from the value that is there, including what earlier animations in the list have made
    // of it.
    ZDRAnimationEvaluate(node->animation, isReversed, value.bytes, node->currentEvaluationTime);
    ZDRSetValue(target->target, target->targetAddress, value.bytes, length);
    return !isOver;
}

// The layer's list

// Those whose key that is, or all. What replaces them comes last.
static void replace(VORLayerReserved& layer, const HBString* key,
    const std::shared_ptr<VORLayerAnimation>& replacement)
{
    VORLayerReserved::Animations removed;
    {
        std::lock_guard lock(layer.fieldsMutex);
        auto& known = layer.animations;
        // A null key keeps none, which is how removeAllAnimations empties the list.
        auto isKept = [key](const auto& each) { return key && !HBEqual(each->key, key); };
        // Stable, because the order of the list is the order in which values are applied.
        auto end = std::stable_partition(known.begin(), known.end(), isKept);
        removed.assign(end, known.end());
        known.erase(end, known.end());
        if (replacement)
            known.push_back(replacement);
    }
    // After the mutex is released, and with false, as these were ended early.
    for (const auto& animation : removed)
        tellOfStop(animation->client, false);
}

void VORLayer::addAnimation(const HBRef<HCBasicAnimation>& animation, const HBRef<HBString>& key)
{
    static constexpr double kDefaultDuration = 0.25;
    if (!animation || !key || !animation->keyPath
        || !animation->keyPath->text().starts_with(kPrefix))
        return VORKitLogErr("%@ has no animations but those of a key path in its scene", this);
    auto added = std::make_shared<VORLayerAnimation>();
    added->key = key;
    added->client = animation;
    added->timing = HBCast<HCBasicAnimation>(animation->copy());
    // 0 stands for no duration given. It is replaced in the copy alone.
    if (added->timing->duration == 0)
        added->timing->duration = kDefaultDuration;
    added->startTime = animation->beginTime ? animation->beginTime : HBClockNow();
    // Bound before it enters the list, so that a drawing thread never meets a half-made one.
    added->bindTo(scene());
    replace(state<VORLayerReserved>(), key, added);
    // After replace, so the stop of an animation with the same key is queued before this start.
    tellOfStart(animation);
    setNeedsDisplay();
}

void VORLayer::removeAnimationForKey(const HBRef<HBString>& key)
{
    if (!key)
        return;
    replace(state<VORLayerReserved>(), key, nullptr);
    setNeedsDisplay();
}

void VORLayer::removeAllAnimations()
{
    replace(state<VORLayerReserved>(), nullptr, nullptr);
    setNeedsDisplay();
}

// Animations go on with what has the same names there.
void VORLayer::setScene(const HBRef<VORScene>& scene)
{
    if (scene == this->scene())
        return;
    VORRendererOwner::setScene(scene);
    auto& own = state<VORLayerReserved>();
    VORLayerReserved::Animations animations;
    {
        std::lock_guard lock(own.fieldsMutex);
        animations = own.animations;
    }
    for (auto& animation : animations) {
        // Makes new objects instead of binding the old ones again: a frame that is being drawn may
        // still hold those. The start time is kept, so motion goes on where it was.
        auto bound = std::make_shared<VORLayerAnimation>();
        bound->key = animation->key;
        bound->client = animation->client;
        bound->timing = animation->timing;
        bound->startTime = animation->startTime;
        bound->bindTo(scene);
        animation = bound;
    }
    // Declared after the list, so the mutex is free again before the old animations are destroyed.
    std::lock_guard lock(own.fieldsMutex);
    own.animations.swap(animations);
}
