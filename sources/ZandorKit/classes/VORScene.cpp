/*
 * Ties a public scene to its runtime scene: the root node, the clock, the attributes and the
 * search for nodes by key. Clock values live in the runtime scene and are read and written there
 * at once, under its lock. The root node is also remembered in the public object, guarded by
 * rootMutex, and reaches the runtime as a command that is posted and flushed at once. The
 * application's attributes, the background and the library are kept in the public object's
 * reserved state.
 */
#include "ZandorKit/classes/VORSceneInternal.h"

#include "Host/Base/HBLock.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <memory>
#include <utility>

HBString* const VORSceneStartTimeAttributeKey = "kSceneStartTimeAttributeKey"_hb;
HBString* const VORSceneEndTimeAttributeKey = "kSceneEndTimeAttributeKey"_hb;
HBString* const VORSceneFrameRateAttributeKey = "kSceneFrameRateAttributeKey"_hb;

// The one command of this class, which is why apply() doesn't look at the number it gets.
enum : uint32_t { kSetRootNode = 0 };

static bool apply(HBObject*, uint64_t, HBObject*, HBString*, double);

static constexpr VORMember kMembers[] = {
    VORMessage<&VORScene::sceneForJavascript>("constructor"_hb),
    VORProperty<&VORScene::rootNode, &VORScene::setRootNode>("rootNode"_hb),
    VORProperty<&VORScene::startTime, &VORScene::setStartTime>("startTime"_hb),
    VORProperty<&VORScene::endTime, &VORScene::setEndTime>("endTime"_hb),
    VORProperty<&VORScene::frameRate, &VORScene::setFrameRate>("frameRate"_hb),
    VORProperty<&VORScene::playbackSpeed, &VORScene::setPlaybackSpeed>(
        "playbackSpeed"_hb, kVORMemberHidden),
    VORProperty<&VORScene::background>("background"_hb, kVORMemberHidden),
};

constinit VORClass kVORSceneClass{{
    .name = "VORScene",
    .base = &kVORAnimatableClass,
    .members = kMembers,
    .create = HBCreateInstance<VORScene>,
    .createCoreObject = VORCreateCoreObject<ZDRSceneCreate>,
    .apply = apply,
}};

VORScene::VORScene()
    : VORAnimatable(std::make_unique<VORSceneReserved>())
{
}

HBRef<VORScene> VORScene::scene()
{
    return VORCreate<VORScene>();
}

HBRef<VORScene> VORScene::sceneWithSceneRef(ZDRScene* scene)
{
    return VORWithCoreObject<VORScene>(scene);
}

HBRef<VORObject> VORScene::createCopy() const
{
    return nullptr;
}

// Every public scene has a root node.
void VORScene::syncPeerModel()
{
    VORAnimatable::syncPeerModel();
    auto scene = static_cast<ZDRScene*>(state<VORSceneReserved>().coreObject.get());
    // A runtime scene that already has a root keeps it. Only one without gets an empty node, so
    // that rootNode() has something to stand for.
    if (!ZDRSceneGetRootNode(scene))
        ZDRSceneSetRootNode(scene, ZDRNodeCreate().get());
}

// Calls the function with the runtime scene, under its lock.
template <class Function> static auto locked(const VORScene* scene, Function&& function)
{
    // Declared before the lock and so destroyed after it. The result is returned by value and is
    // complete before the lock goes.
    auto core = HBCast<ZDRScene>(scene->coreObject());
    ZDREntityLockScene lock(core);
    return function(core);
}

// No scope releases this lock: each call needs its unlock() on every way out, early returns
// included.
void VORScene::lock() const
{
    ZDRSceneLock(HBCast<ZDRScene>(state<VORSceneReserved>().coreObject));
}

void VORScene::unlock() const
{
    ZDRSceneUnlock(HBCast<ZDRScene>(state<VORSceneReserved>().coreObject));
}

// The tree

static HBRef<VORNode> rootOf(const ZDRScene* scene)
{
    return VORNode::nodeWithNodeRef(ZDRSceneGetRootNode(scene));
}

// Views ask for it while a thread of the application has the scene.
static constinit HBMutex rootMutex{"roots of scenes"};

HBRef<VORNode> VORScene::rootNode() const
{
    // A presentation instance doesn't use the remembered root. It asks the runtime each time and
    // passes on that node's presentation node.
    if (isPresentationInstance()) {
        auto root = locked(this, rootOf);
        return root ? root->presentationNode() : nullptr;
    }
    auto& known = state<VORSceneReserved>().rootNode;
    // The mutex is held for this if and its return, so the reference is copied under it. It is
    // free again before locked() waits for the scene; holding both would make views wait for
    // whoever has the scene, even when the root is known.
    if (std::lock_guard lock(rootMutex); known)
        return known;
    auto root = locked(this, rootOf);
    std::lock_guard lock(rootMutex);
    // Another thread may have filled it in between, here or in setRootNode. What is there stays,
    // so that a newer root isn't overwritten by an older one.
    if (!known)
        known = root;
    return known;
}

void VORScene::setRootNode(const HBRef<VORNode>& node)
{
    // Changes belong to the model, so a presentation instance hands them on.
    if (isPresentationInstance())
        return model<VORScene>()->setRootNode(node);
    // Null gives a new empty node, so the scene is never set to have no root.
    auto root = node ? VORNode::nodeWithNodeRef(node->nodeRef().get()) : VORNode::node();
    // Setting the same root again posts nothing and notifies nobody.
    if (root == rootNode())
        return;
    root->becomeRootOf(this);
    {
        auto previous = root; // goes after the lock
        std::lock_guard lock(rootMutex);
        // Now previous holds the old root. Letting go of it can end a whole tree, which mustn't
        // happen while others wait for the mutex.
        std::swap(state<VORSceneReserved>().rootNode, previous);
    }
    // rootNode() gives the new root from the swap on; the runtime scene follows when apply() runs.
    post<VORScene>(kSetRootNode, root->nodeRef().get());
    VORTransaction::flush(); // at once, but after older changes of its tree
    didChangeValueForKey("rootNode"_hb);
}

// Carries out the command of setRootNode on the runtime scene. The argument is cast without a
// check, so the command must be posted with a runtime node that isn't null.
static bool apply(HBObject* object, uint64_t, HBObject* arguments, HBString*, double)
{
    auto scene = HBCast<ZDRScene>(static_cast<VORScene*>(object)->coreObject());
    auto root = static_cast<ZDRNode*>(arguments);
    ZDREntityLockScene lock(root); // it may still be in another scene
    if (ZDRNodeGetParent(root))    // an immediate change overtakes that which takes it out
        ZDRNodeRemoveFromParentNode(root);
    ZDRSceneSetRootNode(scene, root);
    return true;
}

HBRef<VORNode> VORScene::nodeWithName(const HBRef<HBString>& name) const
{
    return rootNode()->childNodeWithName(name);
}

// Keys that begin like this are expressions for the root node to resolve, not names of nodes. A
// null key is not special.
static bool isSpecialKey(const HBString* key)
{
    return key && (key->hasPrefix("nodeNamed(") || key->hasPrefix("children["));
}

// Special keys come first, then names of nodes, then the base class. A node whose name begins with
// "children[" can therefore not be found by its name here.
HBRef<HBObject> VORScene::valueForUndefinedKey(const HBRef<HBString>& key) const
{
    if (isSpecialKey(key))
        return rootNode()->valueForKeyPath(key);
    if (auto node = nodeWithName(key))
        return node;
    return VORAnimatable::valueForUndefinedKey(key);
}

// "hook.position" splits into "hook" and "position", and the node hook supplies the target for the
// rest. The head "root" means the root node even if another node has that name. An unknown name or
// a path that can't be split gives an empty target.
VORAnimationTarget VORScene::animationTargetForKeyPath(const HBRef<HBString>& keyPath) const
{
    if (isSpecialKey(keyPath))
        return rootNode()->animationTargetForKeyPath(keyPath);
    HBRef<HBString> head, rest;
    if (!VORKitSplitKVCPath(keyPath, &head, &rest))
        return {};
    auto node = head->equals("root"_hb) ? rootNode() : nodeWithName(head);
    return node ? node->animationTargetForKeyPath(rest) : VORAnimationTarget();
}

// The clock

double VORScene::startTime() const
{
    return locked(this, ZDRSceneGetStartTime);
}

void VORScene::setStartTime(double seconds)
{
    locked(this, [&](ZDRScene* scene) { ZDRSceneSetStartTime(scene, seconds); });
    // Observers are told after locked() has returned, so their code doesn't run under the lock
    // taken there. The other setters of the clock do the same.
    didChangeValueForKey("startTime"_hb);
}

double VORScene::endTime() const
{
    return locked(this, ZDRSceneGetEndTime);
}

void VORScene::setEndTime(double seconds)
{
    locked(this, [&](ZDRScene* scene) { ZDRSceneSetEndTime(scene, seconds); });
    didChangeValueForKey("endTime"_hb);
}

double VORScene::frameRate() const
{
    return locked(this, ZDRSceneGetFrameRate);
}

void VORScene::setFrameRate(double framesPerSecond)
{
    locked(this, [&](ZDRScene* scene) { ZDRSceneSetFrameRate(scene, framesPerSecond); });
    didChangeValueForKey("frameRate"_hb);
}

float VORScene::playbackSpeed() const
{
    return float(locked(this, ZDRSceneGetPlaybackSpeed));
}

void VORScene::setPlaybackSpeed(float speed)
{
    locked(this, [&](ZDRScene* scene) { ZDRSceneSetPlaybackSpeed(scene, speed); });
    didChangeValueForKey("playbackSpeed"_hb);
}

void VORScene::addSceneAnimation(const HBRef<HCAnimation>& animation, const HBRef<HBString>& key,
    const HBRef<VORAnimatable>& target)
{
    if (!animation || !target)
        return VORKitLogErr("can't add the animation %@ to %@", animation, target);
    // The time base is changed on a copy, so the caller's animation stays as it was and can be
    // added elsewhere with its own.
    auto copy = animation->copy();
    copy->usesSceneTimeBase = true;
    target->addAnimation(copy, key);
}

// Attributes

namespace {

// An attribute that is really a property of the clock, with the methods that read and write it.
// The key is a reference to the constant, so the table needs only its address and the pointer is
// read when a key is looked up.
struct TimeAttribute {
    HBString* const& key;
    double (VORScene::*get)() const;
    void (VORScene::*set)(double value);
};

} // namespace

static constexpr TimeAttribute kTimeAttributes[] = {
    {VORSceneStartTimeAttributeKey, &VORScene::startTime, &VORScene::setStartTime},
    {VORSceneEndTimeAttributeKey, &VORScene::endTime, &VORScene::setEndTime},
    {VORSceneFrameRateAttributeKey, &VORScene::frameRate, &VORScene::setFrameRate},
};

// Compares texts, not pointers, so a key built by the caller matches too. Null means that the
// attribute is the application's own.
static const TimeAttribute* timeAttributeWithKey(const HBString* key)
{
    for (const TimeAttribute& attribute : kTimeAttributes) {
        if (attribute.key->equals(key))
            return &attribute;
    }
    return nullptr;
}

HBRef<HBObject> VORScene::attributeForKey(const HBRef<HBString>& key) const
{
    if (!VORIsKey(key, this))
        return nullptr;
    // Clock attributes are asked from the runtime scene, so they also show changes made through
    // setStartTime and its like.
    if (const TimeAttribute* attribute = timeAttributeWithKey(key))
        return HBNumberCreate((this->*attribute->get)());
    const HBDictionary* attributes = state<VORSceneReserved>().userAttributes;
    return attributes ? attributes->get(key) : nullptr;
}

void VORScene::setAttribute(const VORBoxed& value, const HBRef<HBString>& key)
{
    if (!VORIsKey(key, this))
        return;
    if (const TimeAttribute* attribute = timeAttributeWithKey(key)) {
        // The old rate has to be read before the setter below replaces it.
        double number = 0, oldRate = float(frameRate());
        VORUnboxNumber(value.object, &number);
        (this->*attribute->set)(number);
        // The speed changes in proportion to the rate: from 24 to 48 at speed 1 gives 1 * 48 / 24
        // = 2. An old rate of 0 would be a division by zero, so the speed then stays. Calling
        // setFrameRate directly leaves the speed alone.
        if (attribute->set == &VORScene::setFrameRate && oldRate != 0)
            setPlaybackSpeed(float(playbackSpeed() * number / oldRate));
        return;
    }
    // The dictionary is made with the first attribute; until then attributeForKey answers null for
    // such keys.
    auto& attributes = state<VORSceneReserved>().userAttributes;
    if (!attributes)
        attributes = HBMutableDictionaryCreate();
    attributes->set(key, value.object);
}

HBRef<VORMaterialProperty> VORScene::background() const
{
    auto& background = state<VORSceneReserved>().background;
    // Made on first request and then kept, so later calls give the same property and what was set
    // on it lasts. The property needs a parent that isn't const, hence the cast.
    if (!background) {
        background = VORMaterialProperty::materialPropertyWithParent(
            const_cast<VORScene*>(this), kVORMaterialPropertyBackground);
    }
    return background;
}

HBRef<ZDRLibrary> VORScene::library() const
{
    return state<VORSceneReserved>().library;
}

// Only remembered for library(); the runtime scene isn't told.
void VORScene::setLibrary(ZDRLibrary* library)
{
    state<VORSceneReserved>().library = library;
}
