/*
 * Ties skinned nodes to their skeletons and joints after the document's nodes are made. Skeletons
 * that lie outside what was read so far have to be read first, since the second step finds only
 * nodes that exist and otherwise falls back to the root. That step numbers the nodes in tree
 * order, looks up each skeleton and joint by its identifier close to the character, and hands the
 * skinner a common ancestor and a full list of joints.
 */
#include "Host/Base/HBArray.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRNode.h"

#include <algorithm>

using ZDRIOCollada::getAttribute;

void ZDRIO_COLLADA_ReadMissingSkeletons(ZDRNode* root, ZDRIOColladaImport& import)
{
    for (size_t i = 0; i < import.skinnedNodes.size(); i++) { // there can be more meanwhile
        // This has to be a copy: reading a node below can add skinned nodes, which may move the
        // entries of the list. The loop counts by index for the same reason.
        auto skeletons = import.skinnedNodes[i].skeletons;
        for (domNode* element : skeletons) {
            if (!element || import.nodes.contains(element))
                continue;
            // Climbs to the topmost node, so that a skeleton deep in a tree comes with the nodes
            // above it. For C in B in A, A is read.
            while (auto parent = daeSafeCast<domNode>(element->getParent()))
                element = parent;
            ZDRIO_COLLADA_ReadNode(element, root, import);
        }
    }
}

// Both nodes must be in one tree, or the climb runs past the root. At equal depth a goes up first
// and b follows in the next round, so depths 3 and 2 become 2 and 2, 1 and 2, 1 and 1. If one node
// is above the other, it is the result itself.
static ZDRNode* findCommonAncestor(ZDRNode* a, ZDRNode* b)
{
    int32_t depthOfA = ZDRNodeGetDepth(a), depthOfB = ZDRNodeGetDepth(b);
    while (a != b) {
        if (depthOfA >= depthOfB) {
            a = ZDRNodeGetParent(a);
            depthOfA--;
        } else {
            b = ZDRNodeGetParent(b);
            depthOfB--;
        }
    }
    return a;
}

namespace {

// Finds nodes by what documents call them. Where a character is instanced, several have one name.
class NodeFinder {
public:
    using Places = std::unordered_map<std::string, std::vector<size_t>>; // in rising order

    NodeFinder(ZDRNode* root, const ZDRIOColladaImport& import)
    {
        ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
            places[node] = nodes.size();
            nodes.push_back(node);
            return kZDRNodeWalkOn;
        });
        for (const auto& [element, made] : import.nodes) {
            // Each of these nodes has to be in the tree of the root, because at() throws for one
            // that the walk didn't reach.
            for (auto node : made) {
                for (auto [table, name] :
                    {std::pair(&byID, "id"), std::pair(&bySID, "sid"), std::pair(&byName, "name")})
                    (*table)[getAttribute(const_cast<daeElement*>(element), name)].push_back(
                        places.at(node));
            }
        }
        // Elements needn't come in the order of the tree, but findNearest searches by halves,
        // which needs rising places.
        for (auto table : {&byID, &bySID, &byName}) {
            table->erase("");
            for (auto& [name, list] : *table)
                std::ranges::sort(list);
        }
    }

    // The one with the deepest ancestor in common: in the order of the tree it comes right before
    // or after. Of those below `origin` it is the first.
    ZDRNode* findNearest(const Places& table, const std::string& name, ZDRNode* origin) const
    {
        auto found = table.find(name);
        if (found == table.end())
            return nullptr;
        const auto& list = found->second;
        // The first place not before the origin. With places 3, 8 and 20 and the origin at 10, the
        // candidates are 20 and 8. An origin that has the name itself is found here, and wins.
        auto next = std::ranges::lower_bound(list, places.at(origin));
        // With candidates on one side only, there is nothing to compare: the first or the last is
        // the nearest.
        if (next == list.begin() || next == list.end())
            return nodes[next == list.end() ? list.back() : *next];
        auto before = nodes[next[-1]], after = nodes[*next];
        auto depthWith = [&](ZDRNode* node) {
            return ZDRNodeGetDepth(findCommonAncestor(node, origin));
        };
        // On a tie both share the same ancestor with the origin, and the earlier one is taken.
        return depthWith(after) > depthWith(before) ? after : before;
    }

    Places byID, bySID, byName;

private:
    std::vector<ZDRNode*> nodes; // parents before their children
    std::unordered_map<const ZDRNode*, size_t> places;
};

} // namespace

static std::vector<ZDRNode*> findSkeletons(
    const ZDRIOColladaSkinnedNode& skinned, const NodeFinder& finder, ZDRNode* root)
{
    std::vector<ZDRNode*> skeletons;
    for (auto element : skinned.skeletons) {
        std::string identifier = getAttribute(element, "id");
        auto found = finder.findNearest(finder.byID, identifier, skinned.node);
        // A null element also ends at the root, but without a warning.
        if (element && !found)
            ZDRIOLogWarn(
                "Failed to find the skeleton for ID %s, falling back to the root node", identifier);
        skeletons.push_back(found ? found : root);
    }
    // The result is never empty; ZDRIO_COLLADA_FinalizeSkinners relies on that when it takes the
    // first.
    if (skeletons.empty())
        skeletons.push_back(root);
    return skeletons;
}

static ZDRNode* findJoint(const std::string& name, const ZDRIOColladaSkinnedNode& skinned,
    const std::vector<ZDRNode*>& skeletons, const NodeFinder& finder)
{
    const auto& table = skinned.deformer->jointsAreIDs ? finder.byID : finder.bySID;
    for (auto skeleton : skeletons) {
        auto joint = finder.findNearest(table, name, skeleton);
        // A skeleton without a parent is passed over. From a root, at place 0, findNearest gives
        // the first match in the whole tree, which may belong to another character; the search
        // from the skinned node below does better.
        if (joint && ZDRNodeGetParent(skeleton) && ZDRNodeHasChildNode(skeleton, joint))
            return joint;
    }
    auto joint = finder.findNearest(table, name, skinned.node);
    // Names are the last resort, and only for joints given by SID.
    if (!joint && !skinned.deformer->jointsAreIDs)
        joint = finder.findNearest(finder.byName, name, skinned.node);
    return joint;
}

// What joints that aren't there follow. A skinner doesn't keep nodes above its own, and such a one
// goes when an application takes over its children: then the character would stand still.
static ZDRNode* findStandIn(ZDRNode* skeleton, ZDRNode* skinned)
{
    if (!ZDRNodeHasChildNode(skeleton, skinned))
        return skeleton;
    auto node = ZDRNodeCreate();
    ZDRNodeAddChildNode(skeleton, node);
    return node;
}

void ZDRIO_COLLADA_FinalizeSkinners(ZDRNode* root, ZDRIOColladaImport& import)
{
    if (import.skinnedNodes.empty())
        return;
    ZDREntityLockScene lock(root);
    NodeFinder finder(root, import);
    for (const auto& skinned : import.skinnedNodes) {
        auto skeletons = findSkeletons(skinned, finder, root);
        ZDRNode* common = skeletons[0];
        for (auto skeleton : skeletons)
            common = findCommonAncestor(common, skeleton);
        // Made at the first missing joint and shared by the others of this skinned node.
        ZDRNode* standIn = nullptr;
        auto joints = HBMutableArrayCreate();
        for (const auto& name : skinned.deformer->joints) {
            auto joint = findJoint(name, skinned, skeletons, finder);
            if (!joint) {
                ZDRIOLogWarn("Failed to find the joint %s, the skeleton takes its place", name);
                standIn = standIn ? standIn : findStandIn(common, skinned.node);
            }
            // Each name gets an entry, so that places here match those in the deformer's list.
            // Leaving one out would shift all joints after it.
            joints->append(joint ? joint : standIn);
        }
        auto skinner = ZDRNodeGetSkinner(skinned.node);
        ZDRSkinnerSetSkeleton(skinner, common);
        ZDRSkinnerSetJoints(skinner, joints);
        ZDRSkinnerMakeCurrentMesh(skinner, skinned.node);
    }
}
