// The children of a node. The public tree changes at once, that of the runtime in transactions.

#include "ZandorKit/classes/VORNodeInternal.h"

#include "Host/Base/HBException.h"
#include "Host/Base/HBFormat.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDRScene.h"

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

std::vector<HBRef<VORNode>>& VORNode::children() const
{
    auto& own = state<VORNodeReserved>();
    if (!own.childrenAreLoaded) {
        std::vector<HBRef<VORNode>> children;
        auto node = static_cast<ZDRNode*>(own.coreObject.get());
        ZDREntityLockScene lock(node);
        size_t count = 0;
        ZDRNodeApplyChildren(node, [&](ZDRNode* child) {
            willWrap(child);
            count++;
        });
        children.reserve(count);
        ZDRNodeApplyChildren(
            node, [&](ZDRNode* child) { children.push_back(nodeWithNodeRef(child)); });
        own.children = std::move(children);
        own.childrenAreLoaded = true;
    }
    return own.children;
}

HBArrayOf<VORNode> VORNode::childNodes() const
{
    if (!isPresentationInstance())
        return HBArrayOf<VORNode>(children());
    std::vector<HBRef<VORNode>> shown;
    auto node = nodeRef();
    ZDREntityLockScene lock(node);
    ZDRNodeApplyChildren(
        node, [&](ZDRNode* child) { shown.push_back(nodeWithNodeRef(child)->presentationNode()); });
    return HBArrayOf<VORNode>(shown);
}

int64_t VORNode::countOfChildNodes() const
{
    return isPresentationInstance() ? childNodes().count() : int64_t(children().size());
}

HBRef<VORNode> VORNode::objectInChildNodesAtIndex(int64_t index) const
{
    if (isPresentationInstance())
        return childNodes().at(index);
    return uint64_t(index) < children().size() ? children()[size_t(index)] : nullptr;
}

int64_t VORNode::indexOfChildNode(const HBRef<VORNode>& child) const
{
    if (isPresentationInstance()) {
        auto shown = childNodes();
        auto found = std::find(shown.begin(), shown.end(), child.get());
        return found == shown.end() ? kHBNotFound : std::distance(shown.begin(), found);
    }
    auto found = std::find(children().begin(), children().end(), child);
    return found == children().end() ? kHBNotFound : found - children().begin();
}

HBRef<VORNode> VORNode::parentNode() const
{
    if (!isPresentationInstance())
        return nodeWithNodeRef(state<VORNodeReserved>().parent);
    auto node = nodeRef();
    ZDREntityLockScene lock(node);
    auto parent = nodeWithNodeRef(ZDRNodeGetParent(node));
    return parent ? parent->presentationNode() : nullptr;
}

bool VORNode::canAddChildNode(const HBRef<VORNode>& child) const
{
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

void VORNode::addChildNode(const HBRef<VORNode>& child)
{
    if (isPresentationInstance())
        return model<VORNode>()->addChildNode(child);
    insertChildNode(child, countOfChildNodes());
}

void VORNode::insertChildNode(const HBRef<VORNode>& given, int64_t index)
{
    if (isPresentationInstance())
        return model<VORNode>()->insertChildNode(given, index);
    auto child = modelOf(given);
    if (!child)
        return;
    if (!canAddChildNode(child)) {
        throw HBException(
            "Vorlane - circular scene graph"_hb, "attempt to add a parent node as a child node"_hb);
    }
    auto& link = child->state<VORNodeReserved>().parent;
    if (link == state<VORNodeReserved>().coreObject.get())
        return;
    throwUnlessInRange(this, index, countOfChildNodes() + 1);

    child->removeFromParentNode();
    link = nodeRef();
    children().insert(children().begin() + index, child);
    VORNode* previous = index ? children()[size_t(index - 1)].get() : nullptr;
    post<VORNode>(kVORNodeInsertChild, HBArrayCreate({child, previous}).get());
    didChangeValueForKey("childNodes"_hb);
}

void VORNode::removeObjectFromChildNodesAtIndex(int64_t index)
{
    if (isPresentationInstance())
        return model<VORNode>()->removeObjectFromChildNodesAtIndex(index);
    throwUnlessInRange(this, index, countOfChildNodes());
    auto child = children()[size_t(index)];
    child->state<VORNodeReserved>().parent = nullptr;
    children().erase(children().begin() + index);
    post<VORNode>(kVORNodeRemoveChild, child);
    didChangeValueForKey("childNodes"_hb);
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
    // One of the siblings leaves a gap.
    replacement->removeFromParentNode();
    children()[size_t(indexOfChildNode(child))] = replacement;
    child->state<VORNodeReserved>().parent = nullptr;
    replacement->state<VORNodeReserved>().parent = nodeRef();
    post<VORNode>(kVORNodeReplaceChild, HBArrayCreate({child, replacement}).get());
    didChangeValueForKey("childNodes"_hb);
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
    ZDREntityLockScene lock(node);
    auto scene = ZDRGetScene(node);
    return scene && ZDRSceneGetRootNode(scene) == node;
}

void VORNode::removeFromParentNode()
{
    if (isPresentationInstance())
        return model<VORNode>()->removeFromParentNode();
    auto parent = parentNode();
    if (!parent) {
        if (isRootOfItsScene(nodeRef().get()))
            VORKitLogErr("removing the root node of a scene from its scene is not allowed");
        return;
    }
    int64_t index = parent->indexOfChildNode(this);
    if (index == kHBNotFound)
        VORKitLogErr("error in removeFromParentNode : inconsistent tree");
    else
        parent->removeObjectFromChildNodesAtIndex(index);
}

void VORNode::removeAllChilds()
{
    if (isPresentationInstance())
        return model<VORNode>()->removeAllChilds();
    // One by one, the list would close a gap for each of them.
    auto removed = std::exchange(children(), {});
    for (const HBRef<VORNode>& child : removed) {
        child->state<VORNodeReserved>().parent = nullptr;
        post<VORNode>(kVORNodeRemoveChild, child);
    }
    if (!removed.empty())
        didChangeValueForKey("childNodes"_hb);
}
