// The children of a node. The public tree changes at once, that of the runtime in transactions.

#include "ZandorKit/classes/VORNodeInternal.h"

#include "Host/Base/HBException.h"
#include "Host/Base/HBFormat.h"
#include "ZandorKit/classes/VORScene.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include <algorithm>
#include <utility>

// Fetches what a public object is made from.
static void willWrap(const ZDRNode* node)
{
    __builtin_prefetch(node);
    auto transforms = reinterpret_cast<const char*>(node->transforms.get());
    for (size_t offset = 0; offset < sizeof(ZDRTransforms); offset += 64)
        __builtin_prefetch(transforms + offset);
}

// Any threads edit the same tree. Lists of children and links to parents are read and changed under
// this mutex. Changes are posted under it, too, so that the runtime makes them in the same order.
static constinit HBMutex treeMutex{"public trees", HBLockPlace::GeometryNodes};

// A change that is made at once takes locks of its own.
static void unlockIfImmediate(std::unique_lock<HBMutex>& lock)
{
    if (ZDRTransactionIsImmediate(ZDRTransactionGetCurrent()))
        lock.unlock();
}

void VORNode::loadChildren() const
{
    auto& own = state<VORNodeReserved>();
    if (std::lock_guard lock(treeMutex); own.childrenAreLoaded)
        return;
    auto node = static_cast<ZDRNode*>(own.coreObject.get());
    std::vector<HBRef<VORNode>> children;
    ZDREntityLockScene sceneLock(node);
    size_t count = 0;
    ZDRNodeApplyChildren(node, [&](ZDRNode* child) {
        willWrap(child);
        count++;
    });
    children.reserve(count);
    ZDRNodeApplyChildren(node, [&](ZDRNode* child) { children.push_back(nodeWithNodeRef(child)); });
    std::lock_guard lock(treeMutex);
    if (!std::exchange(own.childrenAreLoaded, true))
        own.children.swap(children);
}

std::vector<HBRef<VORNode>> VORNode::copyChildren() const
{
    loadChildren();
    std::lock_guard lock(treeMutex);
    return state<VORNodeReserved>().children;
}

// Loops ask for it in each round. The leaves of a tree share one list.
static HBArrayOf<VORNode> listOfChildren(VORNodeReserved& own)
{
    static const auto& kNone = *new HBArrayOf<VORNode>(std::vector<HBRef<VORNode>>());
    std::lock_guard lock(treeMutex);
    if (own.children.empty())
        return kNone;
    if (!own.childList.get())
        own.childList = HBArrayOf<VORNode>(own.children);
    return own.childList;
}

// For a change. A list that was given stays as it is.
static std::vector<HBRef<VORNode>>& changeableChildren(VORNodeReserved& own)
{
    own.childList = nullptr;
    return own.children;
}

HBArrayOf<VORNode> VORNode::childNodes() const
{
    if (!isPresentationInstance()) {
        loadChildren();
        return listOfChildren(state<VORNodeReserved>());
    }
    std::vector<HBRef<VORNode>> shown;
    auto node = nodeRef();
    ZDREntityLockScene lock(node);
    ZDRNodeApplyChildren(
        node, [&](ZDRNode* child) { shown.push_back(nodeWithNodeRef(child)->presentationNode()); });
    return HBArrayOf<VORNode>(shown);
}

int64_t VORNode::countOfChildNodes() const
{
    if (isPresentationInstance())
        return childNodes().count();
    loadChildren();
    std::lock_guard lock(treeMutex);
    return int64_t(state<VORNodeReserved>().children.size());
}

HBRef<VORNode> VORNode::objectInChildNodesAtIndex(int64_t index) const
{
    if (isPresentationInstance())
        return childNodes().at(index);
    loadChildren();
    std::lock_guard lock(treeMutex);
    auto& children = state<VORNodeReserved>().children;
    return uint64_t(index) < children.size() ? children[size_t(index)] : nullptr;
}

int64_t VORNode::indexOfChildNode(const HBRef<VORNode>& child) const
{
    if (isPresentationInstance()) {
        auto shown = childNodes();
        auto found = std::find(shown.begin(), shown.end(), child.get());
        return found == shown.end() ? kHBNotFound : std::distance(shown.begin(), found);
    }
    loadChildren();
    std::lock_guard lock(treeMutex);
    auto& children = state<VORNodeReserved>().children;
    auto found = std::ranges::find(children, child);
    return found == children.end() ? kHBNotFound : found - children.begin();
}

HBRef<VORNode> VORNode::parentNode() const
{
    if (!isPresentationInstance()) {
        HBRef<ZDRNode> parent;
        {
            std::lock_guard lock(treeMutex);
            parent = state<VORNodeReserved>().parent;
        }
        return nodeWithNodeRef(parent);
    }
    auto node = nodeRef();
    ZDREntityLockScene lock(node);
    auto parent = nodeWithNodeRef(ZDRNodeGetParent(node));
    return parent ? parent->presentationNode() : nullptr;
}

// As new nodes are. Doesn't load the children.
static bool isLeaf(const VORNodeReserved& own)
{
    {
        std::lock_guard lock(treeMutex);
        if (own.childrenAreLoaded)
            return own.children.empty();
    }
    auto node = static_cast<ZDRNode*>(own.coreObject.get());
    ZDREntityLockScene lock(node);
    return !ZDRNodeHasChildren(node);
}

bool VORNode::canAddChildNode(const HBRef<VORNode>& child) const
{
    if (child && isLeaf(child->state<VORNodeReserved>()))
        return child != this;
    HBRef<VORNode> node = const_cast<VORNode*>(this);
    while (node && node != child)
        node = node->parentNode();
    return !node;
}

// Editing

static HBRef<VORNode> modelOf(const HBRef<VORNode>& node)
{
    return node && node->isPresentationInstance() ? VORNode::nodeWithNodeRef(node->nodeRef().get())
                                                  : node;
}

static void throwUnlessInRange(const VORNode* node, int64_t index, int64_t end)
{
    if (uint64_t(index) >= uint64_t(end)) {
        throw HBException("index out of range"_hb,
            HBStringCreateWithFormat("%@ has no place %d among its children", node, index));
    }
}

static constexpr int64_t kBehindAllOthers = -1;

void VORNode::addChildNode(const HBRef<VORNode>& child)
{
    if (isPresentationInstance())
        return model<VORNode>()->addChildNode(child);
    insert(child, kBehindAllOthers);
}

void VORNode::insertChildNode(const HBRef<VORNode>& child, int64_t index)
{
    if (isPresentationInstance())
        return model<VORNode>()->insertChildNode(child, index);
    if (child && modelOf(child)->parentNode() != this)
        throwUnlessInRange(this, index, countOfChildNodes() + 1);
    insert(child, index);
}

void VORNode::insert(const HBRef<VORNode>& given, int64_t index)
{
    auto child = modelOf(given);
    if (!child)
        return;
    if (!canAddChildNode(child)) {
        throw HBException(
            "Vorlane - circular scene graph"_hb, "attempt to add a parent node as a child node"_hb);
    }
    if (child->parentNode() != this)
        takeOver(child, index, nullptr);
}

// A child comes to its new place in one step, and with one command: in its scene it moves on.
void VORNode::takeOver(const HBRef<VORNode>& child, int64_t index, const HBRef<VORNode>& replaced)
{
    loadChildren();
    HBRef<VORNode> parent;
    do // another thread may put it elsewhere
        parent = child->parentToLeave();
    while (!takeFrom(parent, child, index, replaced));
    if (parent && parent != this)
        parent->didChangeValueForKey("childNodes"_hb);
    didChangeValueForKey("childNodes"_hb);
}

// With its children loaded. Null for a root, whose scene goes on with an empty one.
HBRef<VORNode> VORNode::parentToLeave()
{
    auto parent = parentNode();
    if (parent)
        parent->loadChildren();
    else if (auto scene = sceneOfRoot())
        scene->setRootNode(nullptr);
    return parent;
}

// Under the mutex. False when it is not among the children any more.
static bool erase(VORNodeReserved& own, const HBRef<VORNode>& child)
{
    auto& children = changeableChildren(own);
    // Many are taken out last first.
    auto place = !children.empty() && children.back() == child ? children.end() - 1
                                                               : std::ranges::find(children, child);
    if (place == children.end())
        return false;
    children.erase(place);
    return true;
}

namespace {

struct Change {
    VORNodeCommand command;
    HBRef<HBObject> arguments;
};

} // namespace

static Change insertAt(
    int64_t index, const HBRef<VORNode>& child, std::vector<HBRef<VORNode>>& children)
{
    // Another thread may have removed some of those before it.
    size_t place = std::min(size_t(index), children.size());
    bool isLast = place == children.size();
    HBRef<VORNode> previous = place && !isLast ? children[place - 1] : nullptr;
    children.insert(children.begin() + int64_t(place), child);
    if (isLast)
        return {kVORNodeAppendChild, child};
    return {kVORNodeInsertChild, HBArrayCreate({child, previous})};
}

// False when the child has another parent than this one, or than none.
bool VORNode::takeFrom(const HBRef<VORNode>& parent, const HBRef<VORNode>& child, int64_t index,
    const HBRef<VORNode>& replaced)
{
    std::unique_lock lock(treeMutex);
    auto& link = child->state<VORNodeReserved>().parent;
    if (link != (parent ? parent->nodeRef() : nullptr))
        return false;
    auto& children = changeableChildren(state<VORNodeReserved>());
    if (replaced && std::ranges::find(children, replaced) == children.end())
        return true; // another thread has taken it out
    if (parent)
        erase(parent->state<VORNodeReserved>(), child);
    link = nodeRef();
    Change change;
    if (replaced) {
        *std::ranges::find(children, replaced) = child;
        replaced->state<VORNodeReserved>().parent = nullptr;
        change = {kVORNodeReplaceChild, HBArrayCreate({replaced, child})};
    } else {
        change = insertAt(index, child, children);
    }
    unlockIfImmediate(lock);
    post<VORNode>(change.command, change.arguments);
    if (parent)
        parent->post<VORNode>(kVORNodeLostChild, nullptr);
    return true;
}

// False when it is not among the children any more.
bool VORNode::takeOut(VORNode* child)
{
    loadChildren();
    HBRef<VORNode> kept = child;
    {
        std::unique_lock lock(treeMutex);
        if (!erase(state<VORNodeReserved>(), kept))
            return false;
        child->state<VORNodeReserved>().parent = nullptr;
        unlockIfImmediate(lock);
        post<VORNode>(kVORNodeRemoveChild, child);
    }
    didChangeValueForKey("childNodes"_hb);
    return true;
}

void VORNode::removeObjectFromChildNodesAtIndex(int64_t index)
{
    if (isPresentationInstance())
        return model<VORNode>()->removeObjectFromChildNodesAtIndex(index);
    throwUnlessInRange(this, index, countOfChildNodes());
    if (auto child = objectInChildNodesAtIndex(index))
        takeOut(child);
}

void VORNode::replaceObjectInChildNodesAtIndex(int64_t index, const HBRef<VORNode>& given)
{
    if (isPresentationInstance())
        return model<VORNode>()->replaceObjectInChildNodesAtIndex(index, given);
    auto replacement = modelOf(given);
    if (!replacement)
        return removeObjectFromChildNodesAtIndex(index);
    auto child = objectInChildNodesAtIndex(index);
    if (!child || child == replacement || !canAddChildNode(replacement))
        return;
    takeOver(replacement, index, child);
}

void VORNode::replaceChildNode(const HBRef<VORNode>& child, const HBRef<VORNode>& replacement)
{
    if (isPresentationInstance())
        return model<VORNode>()->replaceChildNode(child, replacement);
    int64_t index = indexOfChildNode(modelOf(child));
    if (index != kHBNotFound)
        replaceObjectInChildNodesAtIndex(index, replacement);
}

static bool isRootOfItsScene(ZDRNode* node)
{
    if (!ZDRGetSceneID(node))
        return false;
    ZDREntityLockScene lock(node);
    auto scene = ZDRGetScene(node);
    return scene && ZDRSceneGetRootNode(scene) == node;
}

// The scene whose root it is. Until the next flush the runtime knows another one.
HBRef<VORScene> VORNode::sceneOfRoot() const
{
    HBRef<VORScene> found;
    {
        std::lock_guard lock(treeMutex);
        found = state<VORNodeReserved>().sceneAsRoot.get();
    }
    if (found && found->rootNode().get() == this)
        return found;
    found = isRootOfItsScene(nodeRef().get()) ? scene() : nullptr;
    return found && found->rootNode().get() == this ? found : nullptr;
}

// For another one. A scene whose root it is goes on with an empty root.
void VORNode::leavePlace()
{
    if (parentNode())
        removeFromParentNode();
    else if (auto scene = sceneOfRoot())
        scene->setRootNode(nullptr);
}

void VORNode::becomeRootOf(VORScene* scene)
{
    leavePlace();
    std::lock_guard lock(treeMutex);
    state<VORNodeReserved>().sceneAsRoot = scene;
}

void VORNode::removeFromParentNode()
{
    if (isPresentationInstance())
        return model<VORNode>()->removeFromParentNode();
    auto parent = parentNode();
    if (!parent && sceneOfRoot())
        VORKitLogErr("removing the root node of a scene from its scene is not allowed");
    while (parent && !parent->takeOut(this)) { // another thread has moved it
        auto next = parentNode();
        if (next == parent) {
            VORKitLogErr("error in removeFromParentNode : inconsistent tree");
            std::lock_guard lock(treeMutex);
            state<VORNodeReserved>().parent = nullptr;
            return;
        }
        parent = next;
    }
}

void VORNode::removeAllChilds()
{
    if (isPresentationInstance())
        return model<VORNode>()->removeAllChilds();
    // One by one, the list would close a gap for each of them.
    loadChildren();
    std::vector<HBRef<VORNode>> removed;
    {
        std::unique_lock lock(treeMutex);
        removed.swap(changeableChildren(state<VORNodeReserved>()));
        for (const HBRef<VORNode>& child : removed)
            child->state<VORNodeReserved>().parent = nullptr;
        unlockIfImmediate(lock);
        for (const HBRef<VORNode>& child : removed)
            post<VORNode>(kVORNodeRemoveChild, child);
    }
    if (!removed.empty())
        didChangeValueForKey("childNodes"_hb);
}
