// Searches in a tree of nodes.

#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRNodeInternal.h"

// Ends the walk at the first node that passes the test. Null when none does.
template <class Test> static ZDRNode* findNode(ZDRNode* start, Test test)
{
    ZDRNode* found = nullptr;
    ZDRNodeApplyHierarchy(start, [&](ZDRNode* node) {
        if (!test(node))
            return kZDRNodeWalkOn;
        found = node;
        return kZDRNodeWalkStop;
    });
    return found;
}

ZDRNode* ZDRNodeGetNodeWithID(ZDRNode* node, const HBObject* identifier)
{
    return findNode(node, [=](ZDRNode* other) { return ZDREqual(other->identifier, identifier); });
}

ZDRNode* ZDRNodeGetNodeWithName(ZDRNode* node, const HBString* name)
{
    // Cut to 32 bits to match nameHash. Comparing hashes first spares most nodes the comparison of
    // names, which is still needed because different names can share a hash.
    uint32_t hash = name ? uint32_t(HBStringGetHash(name)) : 0;
    return findNode(node,
        [=](ZDRNode* other) { return other->nameHash == hash && ZDREqual(other->name, name); });
}

HBRef<HBMutableArray> ZDRNodeCopyNodesWithAttribute(ZDRNode* node, HBString* key, bool firstOnly)
{
    auto nodes = HBMutableArrayCreate();
    ZDRNodeApplyHierarchy(node, [&](ZDRNode* other) {
        // The geometry is a member of the node and not looked up as an attribute, so its key is
        // handled apart. The key is compared by address, not by its text.
        bool has =
            key == kZDRGeometryKey ? other->geometry != nullptr : ZDREntityHasAttribute(other, key);
        if (has)
            nodes->append(other);
        // With firstOnly the array holds one node at most.
        return has && firstOnly ? kZDRNodeWalkStop : kZDRNodeWalkOn;
    });
    return nodes;
}

HBRef<HBMutableArray> ZDRNodeCopyChildNodesPassingTest(
    ZDRNode* node, HBFunctionRef<bool(ZDRNode*, bool*)> test, bool recursive)
{
    auto nodes = HBMutableArrayCreate();
    // A lambda can't name itself, so it is handed to itself as the first argument.
    auto visit = [&](auto& visit, ZDRNode* other) -> bool {
        bool goOn = true;
        // The two answers are independent: a node that passes is added even if the test clears
        // goOn in the same call.
        if (test(other, &goOn))
            nodes->append(other);
        ZDRNode* child = goOn && recursive ? other->firstChild.get() : nullptr;
        while (child && visit(visit, child))
            child = child->nextSibling;
        return goOn;
    };
    visit(visit, node);
    return nodes;
}

// Looks at the node, then at what is attached to it, then at the children in the same way, and the
// first match wins. The result need not be a node: it may be a light or a geometry, for example.
HBObject* ZDRNodeSearchByID(HBObject* object, HBObject* identifier)
{
    auto node = static_cast<ZDRNode*>(object);
    if (ZDREqual(node->identifier, identifier))
        return node;
    HBObject* const attached[] = {node->geometry, ZDRNodeGetLight(node), ZDRNodeGetMorpher(node),
        ZDRNodeGetSkinner(node), ZDRNodeGetCamera(node)};
    for (HBObject* other : attached) {
        if (HBObject* found = ZDRSearchByID(other, identifier))
            return found;
    }
    // Each child is searched with its whole subtree before the next one.
    for (ZDRNode* child = node->firstChild; child; child = child->nextSibling) {
        if (HBObject* found = ZDRNodeSearchByID(child, identifier))
            return found;
    }
    return nullptr;
}
