// Searches in a tree of nodes, its membership in a scene, and members written by address.

#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRNodeInternal.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <cstring>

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
    return findNode(node, [=](ZDRNode* other) { return ZDREqual(ZDRNodeGetName(other), name); });
}

HBRef<HBMutableArray> ZDRNodeCopyNodesWithAttribute(ZDRNode* node, HBString* key, bool firstOnly)
{
    auto nodes = HBMutableArrayCreate();
    ZDRNodeApplyHierarchy(node, [&](ZDRNode* other) {
        bool has =
            key == kZDRGeometryKey ? other->geometry != nullptr : ZDREntityHasAttribute(other, key);
        if (has)
            nodes->append(other);
        return has && firstOnly ? kZDRNodeWalkStop : kZDRNodeWalkOn;
    });
    return nodes;
}

HBRef<HBMutableArray> ZDRNodeCopyChildNodesPassingTest(
    ZDRNode* node, const std::function<bool(ZDRNode*, bool*)>& test, bool recursive)
{
    auto nodes = HBMutableArrayCreate();
    auto visit = [&](auto& visit, ZDRNode* other) -> bool {
        bool goOn = true;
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
    for (ZDRNode* child = node->firstChild; child; child = child->nextSibling) {
        if (HBObject* found = ZDRNodeSearchByID(child, identifier))
            return found;
    }
    return nullptr;
}

// Geometry and attachments join and leave the scene with their node.
static void passOnSceneID(ZDRNode* node, uint64_t sceneID)
{
    std::vector<HBRef<ZDREntity>> attached;
    if (node->attributes) {
        for (auto [key, value] : *node->attributes) {
            if (HBTypeIsZDREntity(value))
                attached.push_back(static_cast<ZDREntity*>(value));
        }
    }
    for (ZDREntity* entity : attached)
        ZDRSetSceneID(entity, sceneID);
    if (node->geometry)
        ZDRSetSceneID(node->geometry, sceneID);
}

void ZDRNodeSetSceneID(HBObject* object, uint64_t sceneID)
{
    auto node = static_cast<ZDRNode*>(object);
    if (auto oldScene = ZDRGetScene(node))
        ZDRSceneNodeWillBeRemoved(oldScene, node);
    node->sceneID = sceneID;

    auto scene = ZDRGetScene(node);
    if (scene)
        ZDRNodeRegisterWithScene(node, scene);
    passOnSceneID(node, sceneID);
    for (ZDRNode* child = node->firstChild; child; child = child->nextSibling)
        ZDRSetSceneID(child, sceneID);
    if (scene && !node->parent)
        ZDRNodeUpdateVisibility(node, ZDRNodeAppearance::Shown);
}

void ZDRNodeSetValue(HBObject* object, void* address, const void* bytes, int64_t length)
{
    auto node = static_cast<ZDRNode*>(object);
    if (address == &node->opacity) {
        float opacity;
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
