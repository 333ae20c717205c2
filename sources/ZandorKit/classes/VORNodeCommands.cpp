// What the changes of a node do in the runtime.

#include "ZandorKit/classes/VORNodeInternal.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Engine/FX/passes/ZDRFXNodeHFFilterPass.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"
#include "ZandorRuntime/Utils/ZDRFlattening.h"

#include <deque>
#include <map>

// Values and attachments

template <auto setter> static void setPlace(ZDRNode* node, HBObject* arguments)
{
    using Value = std::tuple_element_t<1, VORArgumentsOf<setter>>;
    // The value's type is the setter's second parameter. Whoever posts the command must box just
    // that type, since the bytes are read without a check.
    auto value = static_cast<ZDRValue*>(arguments);
    setter(ZDRNodeGetTransform(node), *static_cast<const Value*>(ZDRValueGetBytes(value)));
}

template <auto setter> static void attach(ZDRNode* node, HBObject* arguments)
{
    using Attachment = std::tuple_element_t<1, VORArgumentsOf<setter>>;
    // The cast leaves null as it is, so the same command sets an object and takes it off.
    setter(node, static_cast<Attachment>(arguments));
}

static void setMorph(ZDRNode* node, HBObject* morph)
{
    // A new morpher is made for each change, so nodes that show the same shapes do not share a
    // morpher.
    auto morpher = morph ? ZDRMorpherCreateWith(static_cast<ZDRMorph*>(morph)) : nullptr;
    ZDRNodeSetMorpher(node, morpher);
}

static void setBoundingBox(ZDRNode* node, HBObject* arguments)
{
    if (!arguments)
        return ZDRNodeSetBoundingBox(node, nullptr);
    // Two vectors, minimum and then maximum, as VORNode::setBoundingBoxMin() has packed them.
    auto corners =
        static_cast<const ZDRVector3*>(ZDRValueGetBytes(static_cast<ZDRValue*>(arguments)));
    ZDRAABB box;
    ZDRAABBCreateFromExtrema(&box, corners[0], corners[1]);
    ZDRNodeSetBoundingBox(node, &box);
}

// Calls the function for what other nodes may show, too, or null.
template <class Function> static void forEachShape(ZDRNode* node, Function&& function)
{
    // The materials are passed one by one, as each can belong to another scene than the geometry
    // does.
    if (const ZDRGeometry* geometry = node->geometry) {
        function(node->geometry);
        for (ZDRMaterial* material : HBEach<ZDRMaterial>(geometry->materials))
            function(material);
    }
    if (const ZDRSkinner* skinner = ZDRNodeGetSkinner(node))
        function(ZDRSkinnerGetSkin(skinner));
    if (const ZDRMorpher* morpher = ZDRNodeGetMorpher(node))
        function(ZDRMorpherGetMorph(morpher));
}

namespace {

// What a tree outside all scenes shows may be shown by scenes as well, and other threads draw them.
// Where several are locked, the older ones come first.
class ShapesLock {
public:
    // Finds one shape for each scene and locks the scene through it. The map is sorted by scene ID
    // and emplace() keeps the first entry, so shapes in scenes 7, 3 and 7 lead to two locks, 3
    // before 7. Threads that lock several scenes in this same order can't end up waiting for each
    // other in a circle.
    explicit ShapesLock(ZDRNode* tree)
    {
        if (ZDRGetSceneID(tree))
            return; // its lock is that of its shapes
        std::map<uint64_t, ZDREntity*> shapes;
        ZDRNodeApplyHierarchy(tree, [&shapes](ZDRNode* node) {
            forEachShape(node, [&shapes](ZDREntity* shape) {
                // An ID of 0 stands for no scene, and such a shape adds no lock.
                if (uint64_t sceneID = shape ? ZDRGetSceneID(shape) : 0)
                    shapes.emplace(sceneID, shape);
            });
            return kZDRNodeWalkOn;
        });
        for (auto [sceneID, shape] : shapes)
            locks.emplace_back(shape);
    }

private:
    // A deque builds the locks in place and does not move them as it grows, which a vector would
    // have to do.
    std::deque<ZDREntityLockScene> locks;
};

} // namespace

// The geometry stays the one that the public object stands for.
static void flatten(ZDRNode* clone, HBObject* arguments)
{
    // The list holds the runtime's source tree and then the geometry to fill. Both locks are held
    // to the end of the function, as the merge reads the shapes and the copy follows it.
    auto list = static_cast<HBArray*>(arguments);
    auto source = list->at<ZDRNode>(0);
    auto geometry = list->at<ZDRGeometry>(1);
    ZDREntityLockScene lock(source);
    ShapesLock shapesLock(source);
    ZDRGeometrySetBoundingBox(geometry, nullptr); // that of the public tree
    // A clone with a skinner or morpher of its own bends the geometry when it is drawn, so the
    // merge has to know that the pose is left to the clone.
    bool bendsItself = ZDRNodeGetSkinner(clone) || ZDRNodeGetMorpher(clone);
    if (auto merged = ZDRCreateFlattenedGeometryFromNodeHierarchy(source, true, bendsItself))
        ZDRGeometryCopy(merged, geometry);
}

// The tree
//
// Immediate changes overtake those that are still queued. The runtime's tree may then be another
// one than the public tree was when a change was posted, and it must stay a tree.

static ZDRNode* nodeIn(HBObject* arguments)
{
    // The arguments carry public nodes. Their runtime nodes are looked up when the command is
    // applied, not when it is posted.
    return HBCast<ZDRNode>(static_cast<VORNode*>(arguments)->coreObject().get());
}

static ZDRNode* nodeIn(HBObject* arguments, int64_t index)
{
    // An entry may be null, which insertChild() allows for the previous node.
    HBObject* node = static_cast<HBArray*>(arguments)->at(index);
    return node ? nodeIn(node) : nullptr;
}

static void appendChild(ZDRNode* node, HBObject* arguments)
{
    ZDRNode* child = nodeIn(arguments);
    ZDREntityLockScene lock(child); // it may still be in another scene
    ZDRNodeAddChildNode(node, child);
}

static void insertChild(ZDRNode* node, HBObject* arguments)
{
    ZDRNode* child = nodeIn(arguments, 0);
    ZDRNode* previous = nodeIn(arguments, 1);
    ZDREntityLockScene lock(child);
    // If the previous node has moved elsewhere in the meantime, it no longer marks a place here
    // and the child goes to the end. Example: b is to come after a in the list a, c, but a is
    // removed at once. The list is then c, b.
    if (previous && ZDRNodeGetParent(previous) != node)
        ZDRNodeAddChildNode(node, child);
    else
        ZDRNodeInsertChildNodeAfterChild(node, child, previous);
}

static void removeChild(ZDRNode* node, HBObject* arguments)
{
    ZDRNode* child = nodeIn(arguments);
    // With another parent by now, the child has been placed there by another change, which this
    // one must not undo.
    if (ZDRNodeGetParent(child) == node)
        ZDRNodeRemoveFromParentNode(child);
}

static void replaceChild(ZDRNode* node, HBObject* arguments)
{
    ZDRNode* child = nodeIn(arguments, 0);
    ZDRNode* replacement = nodeIn(arguments, 1);
    ZDREntityLockScene lock(replacement);
    // The child to be replaced has left already, so its place is unknown. The replacement is still
    // added, at the end, or it would be missing from the tree.
    if (ZDRNodeGetParent(child) != node)
        return ZDRNodeAddChildNode(node, replacement);
    // The child marks the place and so has to stay until the replacement is in. Removed first, it
    // would have no parent to insert into and no position to follow.
    ZDRNodeInsertChildNodeAfterChild(node, replacement, child);
    ZDRNodeRemoveFromParentNode(child);
}

namespace {

struct Command {
    VORNodeCommand number;
    void (*apply)(ZDRNode* node, HBObject* arguments);
};

} // namespace

// Searched by number, so the order of the rows has no meaning, but each command that a node posts
// needs one. An empty function, as for kVORNodeLostChild, makes a command count as known without
// changing the node.
static constexpr Command kCommands[] = {
    {kVORNodeAppendChild, appendChild},
    {kVORNodeSetPosition, setPlace<ZDRTransformsSetPosition>},
    {kVORNodeSetRotation, setPlace<ZDRTransformsSetAxisAngleRotation>},
    {kVORNodeSetQuaternion, setPlace<ZDRTransformsSetQuaternionRotation>},
    {kVORNodeSetScale, setPlace<ZDRTransformsSetScale>},
    {kVORNodeSetPivot, setPlace<ZDRTransformsSetPivotMatrix>},
    {kVORNodeSetLight, attach<ZDRNodeSetLight>},
    {kVORNodeSetCamera, attach<ZDRNodeSetCamera>},
    {kVORNodeSetSkinner, attach<ZDRNodeSetSkinner>},
    {kVORNodeSetMorph, setMorph},
    {kVORNodeSetGeometry, attach<ZDRNodeSetGeometry>},
    {kVORNodeSetConstraints, attach<ZDRNodeSetConstraints>},
    {kVORNodeInsertChild, insertChild},
    {kVORNodeReplaceChild, replaceChild},
    {kVORNodeRemoveChild, removeChild},
    {kVORNodeSetRendererDelegate, attach<ZDRNodeSetRendererDelegate>},
    {kVORNodeFlatten, flatten},
    {kVORNodeSetFilters, attach<ZDRNodeSetFilters>},
    {kVORNodeSetBoundingBox, setBoundingBox},
    {kVORNodeLostChild, [](ZDRNode*, HBObject*) {}},
};

static void setFilterValue(ZDRNode* node, HBObject* arguments, HBString* keyPath)
{
    auto value = static_cast<const ZDRValue*>(arguments);
    VORFilterValue place(ZDRNodeGetFilters(node), keyPath);
    // The setter gets bare storage, so the types must be equal or the bytes would be read as
    // something else. A path that leads to no value has the type kZDRBaseTypeNone and, like a null
    // value, changes nothing.
    if (value && place.type != kZDRBaseTypeNone && place.type == value->baseType)
        kZDRHFFilterParamControllerCallbacks.set(
            place.filter, place.key, value->storage, place.type);
}

bool VORNodeApplyCommand(
    HBObject* object, uint64_t commandID, HBObject* arguments, HBString* keyPath, double)
{
    // Within a transaction the runtime's node comes from the transaction. Null means that there is
    // none, and the object is then the public node itself. The reference keeps the runtime's node
    // alive while the command works on it.
    HBRef<ZDRNode> node = static_cast<ZDRNode*>(ZDRTransactionGetAppliedCoreObject(object));
    if (!node) // applied at once
        node = static_cast<VORNode*>(object)->nodeRef();
    // Handled apart from the table because it needs the key path, which the functions there do not
    // take.
    if (commandID == kVORNodeSetFilterValue) {
        setFilterValue(node, arguments, keyPath);
        return true;
    }
    for (const Command& command : kCommands) {
        if (command.number != commandID)
            continue;
        command.apply(node, arguments);
        return true;
    }
    // Tells the caller that the number is not a node's command; nothing has been changed.
    return false;
}
