/*
 * Nodes form a tree in which parents own their children through a forward list of references,
 * while the ways back, to the parent and the previous sibling, are plain pointers. Adding and
 * inserting go through insert, which either moves a child inside its scene or takes it out and
 * links it anew; unlink and link edit the list. World matrices are computed on demand: a change
 * marks a subtree dirty, and the next read multiplies down from the nearest clean ancestor.
 * Transforms point back at their node, so they are disowned before the node dies or takes others.
 */
#include "ZandorRuntime/Core/ZDRNode.h"

#include "Host/Base/HBFormat.h"
#include "Host/Base/HBPool.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRNodeInternal.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <cassert>
#include <cstring>
#include <vector>

constinit HBPool kZDRNodePool;

ZDRNode::ZDRNode()
    : transforms(ZDRTransformsCreate())
{
    // The way back from the transforms does not own the node, so it has to be cut in finalize.
    transforms->observer = this;
}

ZDRNode::~ZDRNode() = default;

// An animation target may keep the transforms longer than the node does.
static void disownTransforms(ZDRNode* node)
{
    // Transforms given to a second node have that one as their parent by now; the check keeps the
    // first node from cutting a tie that is no longer its own.
    if (node->transforms && ZDRTransformsGetParent(node->transforms) == node)
        ZDRTransformsSetParent(node->transforms, nullptr);
}

// The world values of a child without parent are its own.
static void forgetParent(ZDRNode* child)
{
    // The parent goes first, so that world values computed after this no longer include it.
    child->parent = nullptr;
    ZDRNodeTransformDidChange(child);
    ZDRNodeMarkWorldOpacityDirty(child);
}

// Takes the node apart while its members are still alive. Children that somebody else holds live
// on as roots of their own trees.
static void finalize(HBObject* object)
{
    auto node = static_cast<ZDRNode*>(object);
    if (node->geometry)
        ZDRGeometryUntrackNode(node->geometry, node);
    // Sent before the transforms and children are let go, so observers still find both in place.
    ZDRNotificationCenterPostNotification(
        ZDRNotificationCenterGetSharedInstance(), kZDRNotificationNodeWillDie, node);
    disownTransforms(node);
    // Each turn detaches one child and hands its next sibling to the node, so a long list is
    // released in a loop and not by one sibling's release setting off the next.
    while (HBRef<ZDRNode> child = std::move(node->firstChild)) {
        node->firstChild = std::move(child->nextSibling);
        if (child->parent == node)
            forgetParent(child);
        else
            ZDRLogErr("inconsistency in scene graph found in ZDRNode finalize");
    }
}

static HBRef<HBString> copyDescription(const HBObject* object)
{
    auto node = static_cast<const ZDRNode*>(object);
    return HBStringCreateWithFormat("<ZDRNode:%p name:%@ geom:%@ attr:%@>",
        static_cast<const void*>(node), ZDRNodeGetName(node), node->geometry,
        ZDREntityGetAttributes(node));
}

// Writes a value to an address inside the node. Opacity and hidden go through their setters, which
// a plain copy of the bytes would bypass; an address that matches none of the cases gets the bytes
// as they are.
static void setValue(HBObject* object, void* address, const void* bytes, int64_t length)
{
    auto node = static_cast<ZDRNode*>(object);
    if (address == &node->opacity) {
        float opacity;
        // The bytes come without a type, and copying them makes no demand on their alignment.
        std::memcpy(&opacity, bytes, sizeof opacity);
        ZDRNodeSetAlpha(node, opacity);
    } else if (address == &node->hidden) {
        ZDRNodeSetHidden(node, *static_cast<const uint8_t*>(bytes));
    } else if (address == node->transforms.get()) {
        ZDRNodeTransformDidChange(node); // an object, not a value: its members are written
    } else {
        std::memcpy(address, bytes, size_t(length));
    }
}

// Only the transforms need an answer here: the world matrix and the boxes derive from them.
static void valueDidChange(HBObject* object, const void* address)
{
    auto node = static_cast<ZDRNode*>(object);
    if (address == node->transforms.get())
        ZDRNodeTransformDidChange(node);
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto node = static_cast<ZDRNode*>(object);
    auto attributes = ZDREntityGetAttributes(node);
    return ZDRInstanceVariablesCreate({
        {"id"_hb, kZDRBaseTypePtr, node->identifier.get(), kZDRTypeSemanticObject},
        {"attributes"_hb, kZDRBaseTypePtr, attributes.get(), kZDRTypeSemanticObject, attributes},
        {"transforms"_hb, kZDRBaseTypePtr, &node->transforms, kZDRTypeSemanticObjectSlot},
        {"firstChild"_hb, kZDRBaseTypePtr, &node->firstChild, kZDRTypeSemanticObjectSlot},
        {"nextSibling"_hb, kZDRBaseTypePtr, &node->nextSibling, kZDRTypeSemanticObjectSlot},
        {"alpha"_hb, kZDRBaseTypeFloat, &node->opacity},
        {"hidden"_hb, kZDRBaseTypeBool, &node->hidden},
        {"parent"_hb, kZDRBaseTypeNone, node->parent},
        {"geometry"_hb, kZDRBaseTypePtr, &node->geometry, kZDRTypeSemanticObjectSlot},
    });
}

// The entries that this class answers for; the functions defined in this file are static and
// reached through this table alone.
static constexpr ZDRProtocolWords protocols{
    .setValue = setValue,
    .valueDidChange = valueDidChange,
    .resolveModelPath = ZDRNodeResolveModelPath,
    .copyInstanceVariables = copyInstanceVariables,
    .getBoundingBox = ZDRNodeGetBoundingBox,
    .getBoundingSphere = ZDRNodeGetBoundingSphere,
    .setSceneID = ZDRNodeSetSceneID,
    .searchByID = ZDRNodeSearchByID,
    .initWithPropertyList = ZDRNodeInitWithPropertyList,
    .copyPropertyList = ZDRNodeCopyPropertyList,
    .finalizeDeserialization = ZDRNodeFinalizeDeserialization,
    .fillLibraryForSerialization = ZDRNodeFillLibraryForSerialization,
};

constinit HBClass kZDRNodeContextClass{
    .name = "ZDRNode",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRNode>,
    .finalize = finalize,
    .copyDescription = copyDescription,
    .protocols = &protocols,
};

uint32_t ZDRNodeGetTypeID()
{
    return ZDRTypeRegister(kZDRNodeContextClass);
}

HBRef<ZDRNode> ZDRNodeCreate()
{
    return HBCreate<ZDRNode>();
}

// Copies

// The value of a member as the application has set it.
template <class T>
static T modelValueOf(
    const ZDRModelValueStorage* storage, ZDRNode* node, T ZDRNode::*member, ZDRBaseType type)
{
    // Without a storage, or without an entry for this node, the member itself holds the value that
    // was set.
    if (!storage || !storage->itemsByObject.contains(node))
        return node->*member;
    // The storage looks a value up by object, address and type, so the type passed in must be the
    // one of T; the result is read as a T without a check.
    ZDRModelInfo place{node, &(node->*member), type};
    auto value = ZDRModelValueStorageCopyModelValue(storage, &place);
    return *static_cast<T*>(ZDRValueGetBytes(value));
}

// What animates the source does not take the copy to its end.
static void copyAppearance(ZDRNode* source, ZDRNode* destination)
{
    auto scene = ZDRGetScene(source);
    const ZDRModelValueStorage* storage = scene ? ZDRSceneGetModelValueStorage(scene) : nullptr;
    // Outside a scene there is no storage to ask, and the current transforms are copied. Either
    // way the copy gets an object of its own and moves independently of the source.
    auto transforms = storage ? ZDRModelValueStorageCopyModelTransforms(storage, source->transforms)
                              : ZDRTransformsCreateCopy(source->transforms);
    ZDRNodeSetTransform(destination, transforms);
    ZDRNodeSetAlpha(
        destination, modelValueOf(storage, source, &ZDRNode::opacity, kZDRBaseTypeFloat));
    ZDRNodeSetHidden(
        destination, modelValueOf(storage, source, &ZDRNode::hidden, kZDRBaseTypeBool));
}

// Makes the destination look like the source, without touching children or parent. The geometry is
// shared; a source without one leaves the destination's in place.
void ZDRNodeCopyNode(ZDRNode* source, ZDRNode* destination)
{
    static constexpr uint32_t attachments = kZDRNodeHasLight | kZDRNodeHasCamera
        | kZDRNodeHasMorpher | kZDRNodeHasSkinner | kZDRNodeHasLightmapInfo | kZDRNodeHasFloor
        | kZDRNodeHasRendererDelegate | kZDRNodeHasFilters | kZDRNodeHasConstraints;

    copyAppearance(source, destination);
    if (source->geometry)
        ZDRNodeSetGeometry(destination, source->geometry);
    ZDREntityCopyTo(source, destination);
    // Just the attachment bits come from the source. The others, such as the dirty bits and the
    // joint and gizmo marks, stay the destination's, since they tell of its own state.
    destination->flags = (destination->flags & ~attachments) | (source->flags & attachments);
    // A pose and a face of its own.
    if (ZDRSkinner* skinner = ZDRNodeGetSkinner(source))
        ZDRNodeSetSkinner(destination, ZDRSkinnerCreateCopy(skinner).get());
    if (ZDRMorpher* morpher = ZDRNodeGetMorpher(source))
        ZDRNodeSetMorpher(destination, ZDRMorpherCreateCopy(morpher).get());
    // Another box holds for the source's children, which the copy does not have.
    ZDRNodeSetBoundingBox(
        destination, source->flags & kZDRNodeHasFixedBox ? &source->box : nullptr);
}

// Children are copied depth first and appended, so they keep their order. The call recurses once
// for each level of the tree.
HBRef<ZDRNode> ZDRNodeCreateCopy(ZDRNode* node, bool recursive)
{
    auto copy = ZDRNodeCreate();
    // The copy is filled before it has children, and each child's subtree is complete before it is
    // added.
    ZDRNodeCopyNode(node, copy);
    for (ZDRNode* child = recursive ? node->firstChild.get() : nullptr; child;
         child = child->nextSibling)
        ZDRNodeAddChildNode(copy, ZDRNodeCreateCopy(child, true).get());
    return copy;
}

// Names and switches

HBString* ZDRNodeGetName(const ZDRNode* node)
{
    return ZDREntityGetName(node);
}

void ZDRNodeSetName(ZDRNode* node, HBString* name)
{
    ZDREntitySetName(node, name);
}

HBString* ZDRNodeGetID(const ZDRNode* node)
{
    return ZDREntityGetID(node);
}

void ZDRNodeSetID(ZDRNode* node, HBString* identifier)
{
    ZDREntitySetID(node, identifier);
}

bool ZDRNodeIsJoint(const ZDRNode* node)
{
    return node->flags & kZDRNodeIsJoint;
}

void ZDRNodeSetIsJoint(ZDRNode* node, bool flag)
{
    ZDRNodeSetFlag(node, kZDRNodeIsJoint, flag);
}

bool ZDRNodeIsGizmo(const ZDRNode* node)
{
    return node->flags & kZDRNodeIsGizmo;
}

void ZDRNodeSetIsGizmo(ZDRNode* node, bool flag)
{
    ZDRNodeSetFlag(node, kZDRNodeIsGizmo, flag);
}

// The tree

ZDRNode* ZDRNodeGetParent(const ZDRNode* node)
{
    return node->parent;
}

bool ZDRNodeHasChildren(const ZDRNode* node)
{
    return node->firstChild != nullptr;
}

// Walks the whole list, as no count is kept; a loop over indices up to this count takes quadratic
// time.
uint32_t ZDRNodeGetChildNodesCount(const ZDRNode* node)
{
    uint32_t count = 0;
    for (const ZDRNode* child = node->firstChild; child; child = child->nextSibling)
        count++;
    return count;
}

ZDRNode* ZDRNodeGetChildNodeAtIndex(const ZDRNode* node, uint32_t index)
{
    // With children A, B, C, index 2 takes two steps to C, while index 3 runs off the list and
    // gives null.
    ZDRNode* child = node->firstChild;
    while (child && index--)
        child = child->nextSibling;
    return child;
}

int32_t ZDRNodeGetIndexOfChildNode(const ZDRNode* node, const ZDRNode* child)
{
    int32_t index = 0;
    for (const ZDRNode* other = node->firstChild; other; other = other->nextSibling, index++) {
        if (other == child)
            return index;
    }
    return -1;
}

// Climbs from the other node, so it finds descendants at any depth and not just direct children. A
// node counts as its own descendant; null gives false.
bool ZDRNodeHasChildNode(const ZDRNode* node, const ZDRNode* other)
{
    while (other && other != node)
        other = other->parent;
    return other != nullptr;
}

int32_t ZDRNodeGetDepth(const ZDRNode* node)
{
    // The node itself counts: a root has depth 1, its child 2, and null 0.
    int32_t depth = 0;
    for (; node; node = node->parent)
        depth++;
    return depth;
}

// The first child's previousSibling leads round to the last child, which makes appending possible
// without a walk. An only child points at itself.
static ZDRNode* lastChildOf(const ZDRNode* parent)
{
    return parent->firstChild ? parent->firstChild->previousSibling : nullptr;
}

// The reference that leads to the child after the previous one, or to the first child.
static HBRef<ZDRNode>& linkAfter(ZDRNode* parent, ZDRNode* previous)
{
    return previous ? previous->nextSibling : parent->firstChild;
}

// The child whose `previousSibling` is the one that the link follows. Null without children.
static ZDRNode* childBehind(ZDRNode* parent, const HBRef<ZDRNode>& link)
{
    return link ? link : parent->firstChild;
}

// Out of the parent's list. The result is the reference that the list had.
static HBRef<ZDRNode> unlink(ZDRNode* node)
{
    // For the first child, previous is the last one, not a neighbour in front. That is why the
    // next line passes null for it, to get the parent's firstChild.
    ZDRNode *parent = node->parent, *previous = node->previousSibling;
    HBRef<ZDRNode>& link = linkAfter(parent, parent->firstChild == node ? nullptr : previous);
    // Moved out before the link is overwritten, since this may be the last reference to the node.
    HBRef<ZDRNode> kept = std::move(link);
    link = std::move(node->nextSibling);
    // From A, B, C, removing A makes B first with C as its previous; removing C makes A point back
    // at B. Removing an only child leaves nobody to correct.
    if (ZDRNode* next = childBehind(parent, link))
        next->previousSibling = previous;
    forgetParent(node);
    // The node no longer leads to its old parent, so the parent's boxes have to be marked here.
    ZDRNodeMarkBoxesDirty(parent, false);
    return kept;
}

// A marked node has marked ancestors, so the climb can end at the first mark it meets. Taking a
// child out leaves the marks of its former ancestors, hence a mark promises no skinner.
void ZDRNodeMarkSkinnerHolders(ZDRNode* node)
{
    for (; node && !(node->flags & kZDRNodeMayHoldSkinners); node = node->parent)
        ZDRNodeSetFlag(node, kZDRNodeMayHoldSkinners, true);
}

// Puts a child that is in no list behind previous, or in front of all others when that is null.
// The reference passed in becomes the one the list holds.
static void link(ZDRNode* parent, HBRef<ZDRNode> taken, ZDRNode* previous)
{
    assert(!previous || previous->parent == parent);
    ZDRNode* child = taken;
    HBRef<ZDRNode>& link = linkAfter(parent, previous);
    child->nextSibling = std::move(link);
    link = std::move(taken);
    // Behind the last place comes the first child, which keeps the way to the end. In a list that
    // was empty this is the child itself, and the two lines below make it point at itself.
    ZDRNode* next = childBehind(parent, child->nextSibling);
    child->previousSibling = next->previousSibling;
    next->previousSibling = child;

    child->parent = parent;
    // Comes after the parent is set: the child may be clean below a dirty parent, and marking it
    // restores the rule that everything below a dirty node is dirty.
    ZDRNodeTransformDidChange(child);
    if (!(child->flags & kZDRNodeWorldOpacityDirty))
        ZDRNodeMarkWorldOpacityDirty(child);
    if (child->flags & kZDRNodeMayHoldSkinners)
        ZDRNodeMarkSkinnerHolders(parent);
}

// In a scene nodes do so themselves when they come and go.
static void tellSkinners(ZDRNode* tree)
{
    // Subtrees without the mark are left out whole, so a tree without skinners costs a single look
    // at its root.
    ZDRNodeApplyHierarchy(tree, [](ZDRNode* node) {
        if (!(node->flags & kZDRNodeMayHoldSkinners))
            return kZDRNodeWalkSkipChildren;
        if (ZDRSkinner* skinner = ZDRNodeGetSkinner(node))
            ZDRSkinnerNodeDidMove(skinner, node);
        return kZDRNodeWalkOn;
    });
}

namespace {

// What constraints have made of a node.
struct SeenPlace {
    ZDRNode* node;
    ZDRMatrix4x4 matrix; // in the world
};

} // namespace

// Must run before the tree is moved, as the matrices are those of the old place. Ancestors come
// before their descendants, and the places are restored in that order.
static std::vector<SeenPlace> findConstrainedNodes(ZDRNode* tree)
{
    std::vector<SeenPlace> places;
    ZDRNodeApplyHierarchy(tree, [&places](ZDRNode* node) {
        if (ZDRTransformsAreConstrained(node->transforms))
            places.push_back({node, ZDRNodeGetWorldMatrix(node)});
        return kZDRNodeWalkOn;
    });
    return places;
}

// Keeps a constrained node where it was seen, after its parent has changed. If the constraints had
// left its position alone, the position goes on following its own: with (1, 2, 3) for both and a
// new parent at (5, 0, 0), the converted (-4, 2, 3) is replaced by (1, 2, 3).
void ZDRNodeStayAt(ZDRNode* node, const ZDRMatrix4x4& seen)
{
    ZDRTransforms* own = node->transforms;
    ZDRVector3 place, shown;
    ZDRTransformsGetPosition(own, &place);
    // Read before ZDRNodeShowAt, which overwrites what is shown.
    ZDRTransformsGetPosition(ZDRTransformsGetShown(own), &shown);
    if (ZDRNodeShowAt(node, seen) && shown == place)
        ZDRTransformsSetPosition(ZDRTransformsGetConstrained(own), place);
}

// To another place in its scene, which it never leaves: what moves and constrains it goes on.
template <class FindPrevious>
static void moveWithinScene(ZDRNode* parent, ZDRNode* child, FindPrevious&& findPrevious)
{
    const ZDRNode* old = child->parent;
    // Look and places have to be taken while the child still hangs below its old parent; unlink
    // clears that pointer.
    ZDRNodeLook before = ZDRNodeGetLook(child->parent);
    std::vector<SeenPlace> constrained = findConstrainedNodes(child);
    HBRef<ZDRNode> taken = unlink(child);
    link(parent, std::move(taken), findPrevious());
    // A new order among the same siblings is not reported to the scene.
    HBRef<ZDRScene> scene = parent != old ? ZDRGetScene(child) : nullptr;
    // They may get other constraints in the same transaction, which lead over from there.
    for (const SeenPlace& seen : constrained) {
        // A place is converted with the parent's world matrix, so constrained ancestors must have
        // theirs back first.
        ZDRNodeStayAt(seen.node, seen.matrix);
        if (scene)
            ZDRSceneNodeHasMoved(scene, seen.node, child);
    }
    ZDRNodeLookDidChange(child, before);
    // The scene ID has not changed, so nothing else on this path tells the skinners that their
    // nodes have moved.
    tellSkinners(child);
}

// The child after which it comes is looked for when it has left its old place. Nothing changes when
// it is above its new parent: both would be lost to everybody.
template <class FindPrevious>
static void insert(ZDRNode* parent, ZDRNode* child, FindPrevious&& findPrevious)
{
    // A child without children can't be above anything, which spares the climb in the common case
    // of adding a leaf.
    if (child == parent || (child->firstChild && ZDRNodeHasChildNode(child, parent)))
        return ZDRLogErr("%@ can't be put below itself", child);
    uint64_t sceneID = ZDRGetSceneID(parent);
    assert(ZDRSceneIsOpenHere(sceneID));
    // A root of a scene has no parent to be moved from and takes the longer way below.
    if (child->parent && sceneID && ZDRGetSceneID(child) == sceneID)
        return moveWithinScene(parent, child, findPrevious);

    // Held here because the old parent may have the only reference, and removal would otherwise
    // destroy the child.
    HBRef<ZDRNode> taken = child;
    ZDRNodeRemoveFromParentNode(child);
    link(parent, std::move(taken), findPrevious());
    if (!sceneID && !ZDRGetSceneID(child))
        return tellSkinners(child);
    // Done after linking, so the child already has its new parent when it enters the scene, or
    // leaves one if the ID is 0.
    ZDRNodeMoveToScene(child, sceneID);
    ZDRNodeUpdateVisibility(child, ZDRNodeAppearance::Shown);
}

void ZDRNodeAddChildNode(ZDRNode* parent, ZDRNode* child)
{
    // Asked before the removal, the last child could be the child itself. Adding C again to A, B,
    // C finds B, and the order stays.
    insert(parent, child, [parent] { return lastChildOf(parent); });
}

// The index counts the children without the moved one: taking A from A, B, C to index 1 gives B,
// A, C. An index past the end appends.
void ZDRNodeInsertChildNodeAtIndex(ZDRNode* parent, ZDRNode* child, uint32_t index)
{
    insert(parent, child, [=] {
        ZDRNode* previous = index ? ZDRNodeGetChildNodeAtIndex(parent, index - 1) : nullptr;
        return index && !previous ? lastChildOf(parent) : previous;
    });
}

// Null for previous puts the child first; otherwise previous must be a child of this parent. A
// child can't follow itself, so that request changes nothing.
void ZDRNodeInsertChildNodeAfterChild(ZDRNode* parent, ZDRNode* child, ZDRNode* previous)
{
    if (child != previous)
        insert(parent, child, [previous] { return previous; });
}

void ZDRNodeRemoveFromParentNode(ZDRNode* node)
{
    if (!node->parent)
        return;
    assert(ZDRSceneIsOpenHere(ZDRGetSceneID(node)));
    // Keeps the node alive to the end of the function, as the calls below still use it after the
    // list has let go.
    HBRef<ZDRNode> kept = unlink(node);
    if (ZDRGetSceneID(node))
        ZDRSetSceneID(node, 0);
    else
        tellSkinners(node);
}

// Places

ZDRTransforms* ZDRNodeGetTransform(const ZDRNode* node)
{
    return node->transforms;
}

void ZDRNodeSetTransform(ZDRNode* node, ZDRTransforms* transforms)
{
    if (node->transforms == transforms)
        return;
    // Has to come before the assignment, while the node still knows its old transforms; otherwise
    // they would go on pointing at it.
    disownTransforms(node);
    node->transforms = transforms;
    ZDRTransformsSetParent(transforms, node);
    ZDRNodeTransformDidChange(node);
}

// Below a dirty node everything is dirty already, so the walk turns back there. This holds because
// ZDRNodeGetWorldMatrix makes ancestors clean before the node itself; cleaning a node alone would
// leave later changes unnoticed.
static void markWorldMatrixDirty(ZDRNode* node)
{
    ZDRNodeApplyHierarchy(node, [](ZDRNode* other) {
        if (other->flags & kZDRNodeWorldMatrixDirty)
            return kZDRNodeWalkSkipChildren;
        other->flags |= kZDRNodeWorldMatrixDirty;
        return kZDRNodeWalkOn;
    });
}

void ZDRNodeTransformDidChange(ZDRNode* node)
{
    if (!(node->flags & kZDRNodeWorldMatrixDirty))
        markWorldMatrixDirty(node);
    // Runs even when the matrix was dirty before, as the boxes have marks of their own.
    ZDRNodeMarkBoxesDirty(node, false);
}

// Sets the constrained transforms so that the node appears at a place given in the world; its own
// transforms keep their values. False, with nothing changed, when the parent's world matrix can't
// be inverted.
bool ZDRNodeShowAt(ZDRNode* node, const ZDRMatrix4x4& place)
{
    ZDRTransforms* transforms = node->transforms;
    ZDRMatrix4x4 intoParent = kZDRMatrix4x4Identity, shown;
    if (node->parent && !ZDRMatrix4x4Invert(ZDRNodeGetWorldMatrix(node->parent), &intoParent))
        return false;
    // World is local times parent, so local is place times the inverse parent: with the parent at
    // x = 5 and the place at x = 7, the node is shown at x = 2.
    ZDRMatrix4x4Mult(place, intoParent, &shown);
    // As the left factor, the pivot acts on a point before the placement in the parent does.
    if (const ZDRMatrix4x4* pivot = ZDRTransformsGetPivotMatrix(transforms))
        ZDRMatrix4x4Mult(*pivot, shown, &shown);
    ZDRTransformsBeginConstraints(transforms);
    ZDRTransformsSetTransformMatrix(ZDRTransformsGetConstrained(transforms), shown);
    return true;
}

// Climbs as far as the ancestors are dirty and multiplies on the way back. The result refers to
// the node's own storage, which changes with the next computation, so keep a copy to compare
// across a move.
const ZDRMatrix4x4& ZDRNodeGetWorldMatrix(ZDRNode* node)
{
    if (!(node->flags & kZDRNodeWorldMatrixDirty))
        return node->worldMatrix;
    const ZDRMatrix4x4& local = ZDRTransformsGetMatrix(node->transforms);
    if (node->parent)
        ZDRMatrix4x4Mult(local, ZDRNodeGetWorldMatrix(node->parent), &node->worldMatrix);
    else
        node->worldMatrix = local;
    node->flags = (node->flags & ~kZDRNodeWorldMatrixDirty) | kZDRNodeWasSeen;
    return node->worldMatrix;
}

void ZDRNodeComputeWorldMatrix(ZDRNode* node, ZDRMatrix4x4* matrix)
{
    *matrix = ZDRNodeGetWorldMatrix(node);
}

void ZDRNodeGetWorldPosition(ZDRNode* node, ZDRVector3* position)
{
    ZDRMatrix4x4GetTranslation(ZDRNodeGetWorldMatrix(node), position);
}

// Walks

// Leaves the node, and its ancestors as long as nothing follows them. Null when the start is left.
static ZDRNode* leaveAndFindNext(ZDRNode* node, const ZDRNode* start, bool isStopped,
    const ZDRNodeIterateCallbacks& callbacks, void* userInfo)
{
    // Leaving the last grandchild of a tree can end several subtrees at once: each is reported,
    // innermost first. After a stop the climb goes on to the start, so every subtree that was
    // entered is also closed.
    for (;; node = node->parent) {
        if (callbacks.didIterateSubtree)
            callbacks.didIterateSubtree(node, userInfo);
        // Checked before the sibling, since the siblings of the start are not part of the walk.
        if (node == start)
            return nullptr;
        if (node->nextSibling && !isStopped)
            return node->nextSibling;
    }
}

// Works without recursion, so depth costs no stack. The links of a node are read after its
// callbacks, which must therefore leave it in its place.
static void iterateParentsFirst(
    ZDRNode* start, const ZDRNodeIterateCallbacks& callbacks, void* userInfo)
{
    for (ZDRNode* node = start; node;) {
        ZDRNodeWillVisit(node->nextSibling);
        int64_t answer = callbacks.willIterateSubtree ? callbacks.willIterateSubtree(node, userInfo)
                                                      : kZDRNodeIterationContinue;
        // Skipping from willIterateSubtree leaves out the node as well as its children; skipping
        // from process leaves out just the children.
        if (answer == kZDRNodeIterationContinue && callbacks.process)
            answer = callbacks.process(node, userInfo);
        bool isStopped = answer == kZDRNodeIterationStop;
        if (node->firstChild && answer != kZDRNodeIterationSkipChildren && !isStopped)
            node = node->firstChild;
        else
            node = leaveAndFindNext(node, start, isStopped, callbacks, userInfo);
    }
}

// Recurses once per level. The order for a node is willIterateSubtree, the children,
// didIterateSubtree and then process, so process comes after the subtree has been closed.
static int64_t iterateChildrenFirst(
    ZDRNode* node, const ZDRNodeIterateCallbacks& callbacks, void* userInfo)
{
    int64_t answer = callbacks.willIterateSubtree ? callbacks.willIterateSubtree(node, userInfo)
                                                  : kZDRNodeIterationContinue;
    if (answer != kZDRNodeIterationSkipChildren && answer != kZDRNodeIterationStop) {
        for (ZDRNode* child = node->firstChild; child; child = child->nextSibling) {
            ZDRNodeWillVisit(child->nextSibling);
            // A stop ends the walk over these siblings. Their parent is still closed and
            // processed, and its own answer is what goes up.
            if (iterateChildrenFirst(child, callbacks, userInfo) == kZDRNodeIterationStop)
                break;
        }
    }
    if (callbacks.didIterateSubtree)
        callbacks.didIterateSubtree(node, userInfo);
    // An answer from willIterateSubtree that skips or stops leaves the node unprocessed and is
    // passed on as it is.
    if (answer != kZDRNodeIterationContinue || !callbacks.process)
        return answer;
    return callbacks.process(node, userInfo);
}

void ZDRNodeIterateTree(
    ZDRNode* node, const ZDRNodeIterateCallbacks& callbacks, bool postOrder, void* userInfo)
{
    if (!node)
        return;
    if (postOrder)
        iterateChildrenFirst(node, callbacks, userInfo);
    else
        iterateParentsFirst(node, callbacks, userInfo);
}
