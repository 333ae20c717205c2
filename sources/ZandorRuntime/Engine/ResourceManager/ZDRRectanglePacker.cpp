/*
 * Divides a rectangle into a tree of nodes, from which parts are handed out and taken back. A
 * request looks for a free leaf with enough room and gives it up to three children: the part
 * handed out and the leftovers. A release finds the part by its exact rectangle, frees it and
 * merges upwards as far as all children are free leaves. A node with a taken child counts as
 * split, even if that child has since been freed.
 */
#include "ZandorRuntime/Engine/ResourceManager/ZDRRectanglePacker.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"

using Node = ZDRRectanglePacker::Node;

constinit HBClass kZDRRectanglePackerContextClass{
    .name = "ZDRRectanglePacker",
    .create = HBCreateInstance<ZDRRectanglePacker>,
};

// Null when nothing is left.
static std::unique_ptr<Node> makeNode(Node* parent, const ZDRRect& rect, bool free = true)
{
    if (rect.width <= 0 || rect.height <= 0)
        return nullptr;
    auto node = std::make_unique<Node>();
    node->parent = parent;
    node->rect = rect;
    node->free = free;
    return node;
}

HBRef<ZDRRectanglePacker> ZDRRectanglePackerCreateWithSize(float width, float height)
{
    auto packer = HBCreate<ZDRRectanglePacker>();
    packer->root = std::make_unique<Node>();
    packer->root->rect = ZDRRectMake(0, 0, width, height);
    return packer;
}

void ZDRRectanglePackerSetPadding(ZDRRectanglePacker* packer, double x, double y)
{
    packer->paddingX = x;
    packer->paddingY = y;
}

// The first free leaf with room for the size. What was taken once may be free again.
static Node* findRoom(Node* node, float width, float height)
{
    // A node's descendants lie inside it, so one that is too small rules out its whole subtree.
    if (!node || !node->free || node->rect.width < width || node->rect.height < height)
        return nullptr;
    if (!node->taken)
        return node;
    if (Node* found = findRoom(node->smaller.get(), width, height))
        return found;
    if (Node* found = findRoom(node->larger.get(), width, height))
        return found;
    return findRoom(node->taken.get(), width, height);
}

bool ZDRRectanglePackerGetRectWithSize(
    ZDRRectanglePacker* packer, ZDRRect* rect, float width, float height)
{
    // Written so that NaN fails too.
    if (!(width > 0 && height > 0))
        return false;
    Node* node = findRoom(packer->root.get(), width, height);
    if (!node)
        return false;

    // Padding needn't fit: in a node 100 wide, a width of 100 with a padding of 2 leaves -2, and
    // makeNode gives no node.
    const ZDRRect& whole = node->rect;
    float besideX = float(width + packer->paddingX), belowY = float(height + packer->paddingY);
    *rect = ZDRRectMake(whole.x, whole.y, width, height);
    ZDRRect beside = ZDRRectMake(whole.x + besideX, whole.y, whole.width - besideX, whole.height);
    ZDRRect below = ZDRRectMake(whole.x, whole.y + belowY, whole.width, whole.height - belowY);
    // The larger leftover keeps its full side. Taking 30 by 20 from 100 by 100 without padding
    // compares 100 * 80 with 100 * 70, so the leftovers are 100 by 80 below and 70 by 20 beside.
    bool belowIsLarger = whole.width * below.height > whole.height * beside.width;
    if (belowIsLarger)
        beside.height = height;
    else
        below.width = width;
    node->smaller = makeNode(node, belowIsLarger ? beside : below);
    node->larger = makeNode(node, belowIsLarger ? below : beside);
    node->taken = makeNode(node, *rect, false);
    return true;
}

static Node* findTaken(Node* node, const ZDRRect& rect)
{
    // A split node has the same rectangle as its taken child when the request filled it, so free
    // nodes must not match.
    while (node && (node->free || node->rect != rect)) {
        if (!ZDRRectContainsRect(node->rect, rect))
            return nullptr;
        if (Node* found = findTaken(node->smaller.get(), rect))
            return found;
        if (Node* found = findTaken(node->larger.get(), rect))
            return found;
        node = node->taken.get();
    }
    return node;
}

static bool isFreeLeaf(const Node* node)
{
    // A missing leftover counts as free, or a parent without one could never merge.
    return !node || (node->free && !node->taken);
}

bool ZDRRectanglePackerReleaseRect(ZDRRectanglePacker* packer, const ZDRRect& rect)
{
    Node* node = findTaken(packer->root.get(), rect);
    if (!node) {
        ZDRLogErr("ZDRRectanglePackerReleaseRect can't find rect");
        return false;
    }
    node->free = true;
    // A split node keeps its own rectangle, padding included: merging only drops the children.
    for (node = node->parent; node; node = node->parent) {
        if (!isFreeLeaf(node->smaller.get()) || !isFreeLeaf(node->larger.get())
            || !isFreeLeaf(node->taken.get()))
            break;
        node->smaller.reset();
        node->larger.reset();
        node->taken.reset();
    }
    return true;
}

bool ZDRRectanglePackerIsEmpty(const ZDRRectanglePacker* packer)
{
    // Merging reaches the root only when everything has been released.
    return !packer || !packer->root->taken;
}

HBObject* ZDRRectanglePackerGetTexture(const ZDRRectanglePacker* packer)
{
    return packer->texture;
}

void ZDRRectanglePackerSetTexture(ZDRRectanglePacker* packer, HBObject* texture)
{
    packer->texture = texture;
}
