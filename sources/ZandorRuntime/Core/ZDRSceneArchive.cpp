// Scenes in archives. The nodes are entries of their own; the scene holds the shape of the tree.

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDREffectSlotInternal.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRSceneInternal.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

// Shared by the writer and both steps of reading, which have to agree on it.
static HBString* const kBackgroundKey = "background"_hb;

// Writing

// Gizmos and nodes without an entry are left out with all below them.
static HBRef<HBMutableDictionary> copySerializedHierarchy(ZDRNode* node, ZDRLibrary* library)
{
    if (ZDRNodeIsGizmo(node))
        return nullptr;
    auto entryID = int32_t(ZDRLibraryGetEntryID(library, node));
    if (!entryID) {
        ZDRLogErr("ZDRSceneRef _copySerializedHierarchy: lib entry not found");
        return nullptr;
    }
    auto list = HBMutableDictionaryCreate();
    list->set("nodeID"_hb, HBNumberCreate(entryID));
    if (ZDRNodeHasChildren(node)) {
        auto children = HBMutableArrayCreate();
        ZDRNodeApplyChildren(node,
            [&](ZDRNode* child) { children->append(copySerializedHierarchy(child, library)); });
        list->set("childs"_hb, children);
    }
    return list;
}

// The joints of a character may stand outside of the scene. They are read back below its root, with
// the nodes above them, which place them.
static void addJointsFromOutside(ZDRNode* root, ZDRLibrary* library, HBMutableDictionary* tree)
{
    HBTable<ZDRNode*, HBRef<HBMutableDictionary>> lists;
    // The root is known from the start, so each climb ends there at the latest, and new branches
    // join the tree that is already written.
    lists[root] = tree;
    auto add = [&](ZDRNode* joint) {
        HBRef<HBMutableDictionary> below;
        // Climbs from the joint to a node that has a list, hanging each list below the next. For a
        // joint J under P, where P has no parent, J and P get lists, J goes into P's childs and P
        // into those of the root. A second joint under P then stops at P, and a joint met twice
        // stops at once.
        for (ZDRNode* node = joint;; node = node->parent ? node->parent : root) {
            HBRef<HBMutableDictionary>& list = lists[node];
            // Noted before the list is made, since afterwards every node would look known.
            bool isKnown = list;
            if (!isKnown) {
                list = HBMutableDictionaryCreate();
                list->set(
                    "nodeID"_hb, HBNumberCreate(int32_t(ZDRLibraryGetEntryID(library, node))));
            }
            if (below) {
                // Children that the list has already stay, and the new one goes behind them.
                list->setIfAbsent("childs"_hb, HBMutableArrayCreate().get());
                list->get<HBMutableArray>("childs"_hb)->append(below);
            }
            if (isKnown)
                return;
            below = list;
        }
    };
    ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
        ZDRSkinner* skinner = ZDRNodeGetSkinner(node);
        auto joints = skinner ? ZDRSkinnerGetJoints(skinner) : nullptr;
        for (ZDRNode* joint : HBEach<ZDRNode>(joints)) {
            // Joints below the root are in the tree already, and one without an entry couldn't be
            // found again by the reader.
            if (ZDRLibraryGetEntryID(library, joint) && !ZDRNodeHasChildNode(root, joint))
                add(joint);
        }
        return kZDRNodeWalkOn;
    });
}

HBRef<HBObject> ZDRSceneCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto scene = static_cast<ZDRScene*>(object);
    auto list = ZDREntityCopyPropertyList(scene, library, options);
    if (scene->animationManager) {
        list->set(
            "animations"_hb, ZDRCopyPropertyList(scene->animationManager, library, options, error));
    }
    list->set("startTime"_hb, HBNumberCreate(scene->startTime));
    list->set("endTime"_hb, HBNumberCreate(scene->endTime));
    // Narrowed to a float, as the reader expects: 60 stays exact, while 29.97 comes back as about
    // 29.969999.
    list->set("frameRate"_hb, HBNumberCreate(float(scene->frameRate)));
    list->set("upAxis"_hb, ZDRVector3CopyPropertyList(&scene->upAxis));
    list->set("unit"_hb, HBNumberCreate(scene->unit));
    // Left out at the normal speed; a new scene starts with 1, so the reader gets the same value.
    if (scene->playbackSpeed != 1)
        list->set("playbackSpeed"_hb, HBNumberCreate(scene->playbackSpeed));
    ZDREffectSlotWriteAlone(scene->background, kBackgroundKey, list, library, options, error);
    auto tree = scene->rootNode ? copySerializedHierarchy(scene->rootNode, library) : nullptr;
    // Without a tree there is nothing to hang the joints on.
    if (tree)
        addJointsFromOutside(scene->rootNode, library, tree);
    list->set("nodeTree"_hb, tree);
    return list;
}

void ZDRSceneFillLibraryForSerialization(
    HBObject* object, ZDRLibrary* library, HBDictionary* options)
{
    auto scene = static_cast<ZDRScene*>(object);
    if (scene->rootNode) {
        // The root gets its entry here, and then whatever it refers to is added. This has to run
        // before ZDRSceneCopyPropertyList, which looks the IDs up.
        ZDRLibraryAddEntry(library, scene->rootNode);
        ZDRFillLibraryForSerialization(scene->rootNode, library, options);
    }
    if (scene->animationManager)
        ZDRFillLibraryForSerialization(scene->animationManager, library, options);
    ZDREffectSlotFillLibrary(scene->background, library, options);
}

// Reading

bool ZDRSceneInitWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary* options, HBRef<HBError>* error)
{
    auto scene = static_cast<ZDRScene*>(object);
    auto list = HBCast<HBDictionary>(value);
    if (!list)
        return false;
    ZDREntityInitWithPropertyList(scene, list);
    HBNumberGet(list->get("startTime"_hb), &scene->startTime);
    HBNumberGet(list->get("endTime"_hb), &scene->endTime);
    float frameRate;
    // Goes through a float of its own, which is used only if a number was read; otherwise the
    // scene keeps its rate.
    if (HBNumberGet(list->get("frameRate"_hb), &frameRate))
        scene->frameRate = frameRate;
    HBNumberGet(list->get("unit"_hb), &scene->unit);
    HBNumberGet(list->get("playbackSpeed"_hb), &scene->playbackSpeed);
    if (auto background = list->get<HBDictionary>(kBackgroundKey))
        ZDREffectSlotReadAlone(ZDRSceneGetBackgroundMap(scene, true), background, options, error);
    // Read into a copy, so an axis that fails halfway leaves the scene's own untouched. Such a
    // failure is passed over, while one in the animations below fails the whole scene.
    ZDRVector3 upAxis = scene->upAxis;
    HBObject* archivedAxis = list->get("upAxis"_hb);
    if (archivedAxis && ZDRVector3InitWithPropertyList(&upAxis, archivedAxis, options, nullptr))
        scene->upAxis = upAxis;

    HBObject* animations = list->get("animations"_hb);
    if (animations && scene->animationManager
        && !ZDRInitWithPropertyList(scene->animationManager, animations, options, error)) {
        ZDRLogErr("Could not read the animations manager");
        return false;
    }
    return true;
}

namespace {

// Builds the tree from the entries of the library. A node that can't be had is left out with all
// below it, and so is one that stands in the tree already: it would have two parents, or be its own
// ancestor.
class Hierarchy {
public:
    explicit Hierarchy(ZDRLibrary* library)
        : library(library)
    {
    }

    // The root has depth 1, and what lies deeper than kZDRMaximumArchivedDepth is cut off, which
    // bounds the recursion. A null result clears complete but doesn't stop the siblings.
    ZDRNode* build(const HBObject* value, int depth = 1)
    {
        auto list = HBCast<HBDictionary>(value);
        ZDRNode* node = list && depth <= kZDRMaximumArchivedDepth ? findNode(list) : nullptr;
        // The parent test alone isn't enough: a node is attached only after everything below it is
        // built, so its ancestors on the way have no parent yet. If entry 1 names itself as a
        // child, the second visit finds no parent, but the node is in used and is left out.
        if (!node || node->parent || !used.set(node, true)) {
            complete = false;
            return nullptr;
        }
        auto children = list->get<HBArray>("childs"_hb);
        for (int64_t i = 0; children && i < children->count(); i++) {
            if (ZDRNode* child = build(children->at(i), depth + 1))
                ZDRNodeAddChildNode(node, child);
        }
        return node;
    }

    bool complete = true;

private:
    ZDRNode* findNode(const HBDictionary* list)
    {
        HBObject* archivedID = list->get("nodeID"_hb);
        int32_t number;
        if (!HBNumberGet(archivedID, &number)) {
            ZDRLogErr("_deserializeHierarchy: no nodeID specified!\n");
            return nullptr;
        }
        // The number in the archive isn't used directly: the library turns it into the ID under
        // which the node is held now, with 0 for none.
        int64_t entryID = ZDRLibraryGetRemappedID(library, number, ZDRNodeGetTypeID());
        if (!entryID) {
            ZDRLogErr("Library could not remap the ID %@", archivedID);
            return nullptr;
        }
        // An entry of another type becomes null in the cast and is reported like a missing one.
        auto node = HBCast<ZDRNode>(ZDRLibraryGetEntry(library, ZDRNodeGetTypeID(), entryID));
        if (!node) {
            ZDRLogErr("_deserializeHierarchy: could not find the specified node in the library\n");
        }
        return node;
    }

    ZDRLibrary* library;
    HBTable<ZDRNode*, bool> used;
};

} // namespace

// A tree with gaps still counts as success, with a warning. If not even the root could be built,
// the scene keeps the root it has; only a scene without one fails as malformed.
static bool buildNodeTree(
    ZDRScene* scene, ZDRLibrary* library, const HBObject* tree, HBRef<HBError>* error)
{
    Hierarchy hierarchy(library);
    ZDRNode* root = hierarchy.build(tree);
    if (!hierarchy.complete)
        ZDRLogWarn("Some nodes failed to be deserialized");
    if (root) {
        ZDRSceneSetRootNode(scene, root);
    } else if (!scene->rootNode) {
        ZDRLogErr("... and we do not even have a root node, so bailing out");
        return ZDRFailAsMalformed(error);
    }
    return true;
}

// The second step, which needs the library with its entries. A missing tree, background or
// animations is no failure.
bool ZDRSceneFinalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* value, HBRef<HBError>* error)
{
    auto scene = static_cast<ZDRScene*>(object);
    auto list = HBCast<HBDictionary>(value);
    HBObject* tree = list ? list->get("nodeTree"_hb) : nullptr;
    // The tree comes first, so the nodes are in the scene when the animations are finalized.
    if (tree && !buildNodeTree(scene, library, tree, error))
        return false;
    if (auto background = list ? list->get<HBDictionary>(kBackgroundKey) : nullptr) {
        ZDREffectSlotBindImageAlone(
            ZDRSceneGetBackgroundMap(scene, true), background, library, error);
    }

    HBObject* animations = list ? list->get("animations"_hb) : nullptr;
    // If this fails, the root set above stays in the scene, so the caller gets false with a scene
    // that is partly read.
    if (animations && scene->animationManager
        && !ZDRFinalizeDeserialization(scene->animationManager, library, animations, error)) {
        ZDRLogErr("Scene deserialization : cannot finalize the deserialization of the animation "
                  "manager");
        return ZDRFailAsMalformed(error);
    }
    return true;
}
