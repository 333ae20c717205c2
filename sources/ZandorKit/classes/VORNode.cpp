/*
 * Implements the public node on top of a runtime ZDRNode. VORNodeReserved holds what the
 * application has set, and syncPeerModel fills it from a runtime node, using values without
 * animations where the node was made among them. Hidden, opacity and rendering order go through
 * the stored-value accessors and their rows in the member table. The gizmo and joint flags and the
 * attributes aren't kept here: they are read from the runtime node under the scene lock. The
 * presentation node is made on first request and then kept, guarded by a mutex because threads may
 * ask at the same time.
 */
#include "ZandorKit/classes/VORNodeInternal.h"

#include "Host/Base/HBLock.h"
#include "ZandorKit/classes/VORBoundingBox.h"
#include "ZandorKit/classes/VORBoundingSphere.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <algorithm>

constinit HBClass kVORNodeRendererDelegateClass{.name = "VORNodeRendererDelegate"};

// A form of the node's place. The node keeps all of them in step itself.
template <auto getter, auto setter>
static constexpr VORMember place(HBString* name, HBString* keyPath, uint32_t flags = 0)
{
    // VORProperty leaves the key path null, which means that the member can't be animated. The
    // forms that can be get theirs here; transform and worldTransform pass null.
    VORMember member = VORProperty<getter, setter>(name, flags);
    member.keyPath = keyPath;
    return member;
}

// The same function can stand behind two rows: childNodeWithNameRecursively lets the caller give
// the last argument, while childNodeWithName fixes it to true. VORInherited rows only place a base
// class member for scripts, and targetNode has no functions, so the object keeps its value itself.
static constexpr VORMember kMembers[] = {
    place<&VORNode::transform, &VORNode::setTransform>("transform"_hb, nullptr),
    place<&VORNode::position, &VORNode::setPosition>("position"_hb, "translation"_hb),
    place<&VORNode::rotation, &VORNode::setRotation>("rotation"_hb, "rotation.axisAngle"_hb),
    place<&VORNode::pivot, &VORNode::setPivot>("pivot"_hb, "transform.pivot"_hb),
    place<&VORNode::scale, &VORNode::setScale>("scale"_hb, "scale"_hb),
    place<&VORNode::worldTransform, &VORNode::setWorldTransform>(
        "worldTransform"_hb, nullptr, kVORMemberReadOnlyForScripts),
    VORValue<&VORNode::isHidden, &VORNode::setHidden, &VORNodeReserved::isHidden, ZDRNodeIsHidden,
        ZDRNodeSetHidden>("hidden"_hb, 7),
    VORValue<&VORNode::opacity, &VORNode::setOpacity, &VORNodeReserved::opacity, ZDRNodeGetAlpha,
        ZDRNodeSetAlpha>("opacity"_hb, 6, "alpha"_hb),
    VORValue<&VORNode::renderingOrder, &VORNode::setRenderingOrder,
        &VORNodeReserved::renderingOrder, ZDRNodeGetRenderingPriority, ZDRNodeSetRenderingPriority>(
        "renderingOrder"_hb, 8, nullptr),
    VORProperty<&VORNode::parentNode>("parentNode"_hb),
    VORProperty<&VORNode::childNodes>("childNodes"_hb),
    VORProperty<&VORNode::light, &VORNode::setLight>("light"_hb),
    VORProperty<&VORNode::camera, &VORNode::setCamera>("camera"_hb),
    VORProperty<&VORNode::geometry, &VORNode::setGeometry>("geometry"_hb),
    VORInherited("name"_hb),
    VORProperty<&VORNode::presentationNode>("presentationNode"_hb),
    VORProperty<&VORNode::rendererDelegate, &VORNode::setRendererDelegate>("rendererDelegate"_hb),
    VORCustomProperty<HBRef<VORNode>>("targetNode"_hb),

    VORMessage<&VORNode::insertChildNode>("insertChildNodeAtIndex"_hb),
    VORMessage<&VORNode::replaceChildNode>("replaceChildNodeWith"_hb),
    VORMessage<&VORNode::addChildNode>("addChildNode"_hb),
    VORMessage<&VORNode::childNodeWithName>("childNodeWithNameRecursively"_hb),
    VORMessage<&VORNode::childNodeWithName, true>("childNodeWithName"_hb),
    VORMessage<&VORNode::objectInChildNodesWithAttribute, false>("childNodesWithAttribute"_hb),
    VORInherited("addAnimationForKey"_hb),
    VORInherited("addAnimation"_hb),
    VORInherited("removeAnimationForKey"_hb),
    VORInherited("animationForKey"_hb),
    VORInherited("pauseAnimationForKey"_hb),
    VORInherited("resumeAnimationForKey"_hb),
    VORInherited("copy"_hb),
    VORMessage<&VORNode::removeFromParentNode>("removeFromParentNode"_hb),
    VORMessage<&VORNode::clone>("clone"_hb),
    VORInherited("removeAllAnimations"_hb),
    VORInherited("animationKeys"_hb),
    VORMessage<&VORNode::getBoundingBox>("getBoundingBox"_hb),
    VORMessage<&VORNode::getBoundingSphere>("getBoundingSphere"_hb),

    place<&VORNode::quaternion, &VORNode::setQuaternion>(
        "quaternion"_hb, "rotation.quaternion"_hb, kVORMemberHidden),
    VORProperty<&VORNode::skinner, &VORNode::setSkinner>("skinner"_hb, kVORMemberHidden),
    VORProperty<&VORNode::morpher, &VORNode::setMorpher>("morpher"_hb, kVORMemberHidden),
    VORProperty<&VORNode::constraints, &VORNode::setConstraints>(
        "constraints"_hb, kVORMemberHidden),
    VORProperty<&VORNode::filters, &VORNode::setFilters>("filters"_hb, kVORMemberHidden),
    VORProperty<&VORNode::isGizmo, &VORNode::setGizmo>("gizmo"_hb, kVORMemberHidden),
};

constinit VORClass kVORNodeClass{{
    .name = "VORNode",
    .base = &kVOREntityClass,
    .members = kMembers,
    .create = HBCreateInstance<VORNode>,
    .createCoreObject = VORCreateCoreObject<ZDRNodeCreate>,
    .apply = VORNodeApplyCommand,
    .applyName = "_ZDRCommandApplyFunc(node)-",
}};

VORNode::VORNode()
    : VOREntity(std::make_unique<VORNodeReserved>())
{
}

// Another public object may have given the node another delegate meanwhile.
static bool removeRendererDelegate(HBObject* object, uint64_t, HBObject* record, HBString*, double)
{
    // Compares with the very record that the destructor put into the command. If a second public
    // object has set its own record since, the two differ and the newer delegate stays.
    auto node = static_cast<ZDRNode*>(object);
    if (ZDRNodeGetRendererDelegate(node) == record)
        ZDRNodeSetRendererDelegate(node, nullptr);
    return true;
}

// The delegate is known by the public node: without it the runtime draws what the node carries.
VORNode::~VORNode()
{
    auto& own = state<VORNodeReserved>();
    if (own.rendererRecord) {
        // The command is given the runtime node as its object, not this public node, which is gone
        // once the destructor ends. The record travels along as the argument, so that
        // removeRendererDelegate can compare it.
        ZDRTransactionAddCommand(ZDRTransactionGetCurrent(), nullptr, own.coreObject,
            own.coreObject, kVORNodeSetRendererDelegate, own.rendererRecord, nullptr, false,
            removeRendererDelegate);
    }
}

HBRef<VORNode> VORNode::node()
{
    return VORCreate<VORNode>();
}

HBRef<VORNode> VORNode::nodeWithGeometry(const HBRef<VORGeometry>& geometry)
{
    auto node = VORNode::node();
    node->setGeometry(geometry);
    return node;
}

HBRef<VORNode> VORNode::nodeWithNodeRef(ZDRNode* node)
{
    return VORWithCoreObject<VORNode>(node);
}

HBRef<ZDRNode> VORNode::nodeRef() const
{
    return HBCast<ZDRNode>(coreObject());
}

HBRef<VORNode> VORNode::presentationNode() const
{
    return HBCast<VORNode>(presentationInstance());
}

HBRef<VORAnimatable> VORNode::presentationInstance() const
{
    // An instance that is itself a presentation leaves the answer to the base class and keeps
    // nothing.
    if (isPresentationInstance())
        return VOREntity::presentationInstance();
    // Any thread may ask, and two may do so at the same time.
    static constinit HBMutex mutex{"presentation nodes"};
    HBRef<VORNode>& kept = state<VORNodeReserved>().presentation;
    {
        // The lock also covers the return, which copies the reference while no other thread can
        // write it.
        std::lock_guard lock(mutex);
        if (kept)
            return kept;
    }
    // Made without holding the mutex, so threads may each make one for the same node. The second
    // check lets the first one stored win; a later one is dropped, and callers get the same
    // object.
    auto made = HBCast<VORNode>(VOREntity::presentationInstance());
    std::lock_guard lock(mutex);
    if (!kept)
        kept = made;
    return kept;
}

// The place as the application has set it, wherever an animation shows the node.
static HBRef<ZDRTransforms> modelTransformsOf(const ZDRNode* node)
{
    // The runtime's transforms hold the values shown now. They equal the set ones as long as the
    // scene's storage has no entry for them, and are then returned as they are. The storage is
    // read without a test, so the node has to be in a scene that has one.
    ZDRTransforms* transforms = ZDRNodeGetTransform(node);
    auto scene = ZDRGetScene(node);
    const ZDRModelValueStorage* storage = ZDRSceneGetModelValueStorage(scene);
    auto isAnimated = [storage](
                          const HBObject* part) { return storage->itemsByObject.contains(part); };
    // The pivot has transforms of its own that can be animated while the node's are not, so both
    // are looked up.
    bool pivotIsAnimated = transforms->pivot && isAnimated(transforms->pivot->transforms.get());
    if (!isAnimated(transforms) && !pivotIsAnimated)
        return transforms;
    return ZDRModelValueStorageCopyModelTransforms(storage, transforms);
}

void VORNode::syncPeerModel()
{
    VOREntity::syncPeerModel();
    auto& own = state<VORNodeReserved>();
    auto node = static_cast<ZDRNode*>(own.coreObject.get());

    // This reference keeps a copied set of transforms alive to the end of the function, since the
    // pointer used below doesn't own it. A node not made among animations skips the lookup and
    // uses its transforms directly.
    HBRef<ZDRTransforms> model = own.wasMadeAmongAnimations ? modelTransformsOf(node) : nullptr;
    ZDRTransforms* transforms = model ? model : node->transforms;
    own.transform = ZDRTransformsGetTransformMatrix(transforms);
    own.transformIsValid = own.transformIsShown = true;
    // The matrix is known in either case. When the runtime holds the place as a matrix, position,
    // rotation and scale aren't read and are marked as not valid.
    own.partsAreValid = !ZDRTransformsPartsAreInMatrix(transforms);
    if (own.partsAreValid) {
        ZDRTransformsGetPosition(transforms, &own.position);
        own.rotation = ZDRTransformsGetAxisAngleRotation(transforms);
        own.scale = ZDRTransformsGetScale(transforms);
    }
    // An identity pivot isn't stored, which spares most nodes the allocation.
    if (!ZDRTransformsPivotIsIdentity(transforms))
        own.pivot = std::make_unique<HCTransform3D>(*ZDRTransformsGetPivotMatrix(transforms));
    own.parent = ZDRNodeGetParent(node);

    // Loaded is true at once when there is nothing to load: a node without geometry needs no look
    // at the runtime later. False means that the runtime node has one whose public object hasn't
    // been fetched here. Filters, in contrast, are taken over right away.
    own.geometryIsLoaded = !node->geometry;
    own.lightIsLoaded = !(node->flags & kZDRNodeHasLight);
    own.cameraIsLoaded = !(node->flags & kZDRNodeHasCamera);
    own.skinnerIsLoaded = !(node->flags & kZDRNodeHasSkinner);
    own.morpherIsLoaded = !(node->flags & kZDRNodeHasMorpher);
    if (node->flags & kZDRNodeHasFilters)
        own.filters = HBArrayOf<HBObject>(ZDRNodeGetFilters(node));
    // The box is kept as its two corners, and only when the runtime node is flagged as having a
    // fixed one.
    if (node->flags & kZDRNodeHasFixedBox) {
        own.fixedBox = std::make_unique<VORNodeReserved::Box>();
        ZDRAABBGetExtrema(node->box, &own.fixedBox->minimum, &own.fixedBox->maximum);
    }
}

// Visibility

bool VORNode::isHidden() const
{
    // The member pointer picks the field. The VORValue row with the same pointer in kMembers names
    // the runtime functions that belong to it, so the two have to agree.
    return get<&VORNodeReserved::isHidden>();
}

void VORNode::setHidden(bool hidden)
{
    set<&VORNodeReserved::isHidden>(hidden);
}

double VORNode::opacity() const
{
    return get<&VORNodeReserved::opacity>();
}

void VORNode::setOpacity(double opacity)
{
    // Out of range values are pulled to the nearest end: 1.7 is stored as 1 and -0.2 as 0.
    set<&VORNodeReserved::opacity>(std::clamp(opacity, 0.0, 1.0));
}

int64_t VORNode::renderingOrder() const
{
    return get<&VORNodeReserved::renderingOrder>();
}

void VORNode::setRenderingOrder(int64_t order)
{
    set<&VORNodeReserved::renderingOrder>(order);
}

bool VORNode::isGizmo() const
{
    // The local reference is declared before the lock, so the lock is released first and the node
    // outlives it. The accessors below follow the same order.
    auto node = nodeRef();
    ZDREntityLockScene lock(node);
    return ZDRNodeIsGizmo(node);
}

void VORNode::setGizmo(bool isGizmo)
{
    auto node = nodeRef();
    ZDREntityLockScene lock(node);
    // Written directly to the runtime node under the lock, not posted as a command like the
    // morpher's values.
    ZDRNodeSetIsGizmo(node, isGizmo);
}

bool VORNode::isJoint() const
{
    auto node = nodeRef();
    ZDREntityLockScene lock(node);
    return ZDRNodeIsJoint(node);
}

// Attributes

HBRef<HBObject> VORNode::attributeForKey(const HBRef<HBString>& key) const
{
    // A key that VORIsKey refuses gives null before the scene is locked; the setter then changes
    // nothing.
    if (!VORIsKey(key, this))
        return nullptr;
    auto node = nodeRef();
    ZDREntityLockScene lock(node);
    return ZDREntityGetAttribute(node, key);
}

void VORNode::setAttribute(const VORBoxed& value, const HBRef<HBString>& key)
{
    if (!VORIsKey(key, this))
        return;
    auto node = nodeRef();
    ZDREntityLockScene lock(node);
    // The runtime gets the boxed object, so plain numbers and objects take the same way.
    ZDREntitySetAttribute(node, key, value.object);
}
