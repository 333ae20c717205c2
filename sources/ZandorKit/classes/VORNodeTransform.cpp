// Where a node stands: position, rotation and scale, the transform that they make, and the way from
// one node's space to another's.

#include "ZandorKit/classes/VORNodeInternal.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDRCamera.h"

#include <algorithm>
#include <utility>

// The transform a is applied first, then b. Callers rely on this order: a node's own transform
// stands on the left, that of its parent on the right.
static HCTransform3D product(const HCTransform3D& a, const HCTransform3D& b)
{
    HCTransform3D result;
    ZDRMatrix4x4Mult(a, b, &result);
    return result;
}

// What can't be undone is left as it is.
static HCTransform3D inverse(const HCTransform3D& transform)
{
    HCTransform3D result = kHCTransform3DIdentity;
    ZDRMatrix4x4Invert(transform, &result);
    return result;
}

static VORVector4 axisAngleOf(ZDRQuaternion quaternion)
{
    ZDRQuaternionNormalize(&quaternion); // that of a sheared matrix isn't of length 1
    VORVector4 axisAngle;
    ZDRQuaternionGetAxisAngle(quaternion, &axisAngle);
    return axisAngle;
}

// Zero turns nothing.
static VORVector4 atUnitLength(ZDRQuaternion quaternion)
{
    ZDRQuaternionNormalize(&quaternion);
    auto [x, y, z, w] = quaternion;
    return quaternion == ZDRQuaternion() ? VORVector4{0, 0, 0, 1} : VORVector4{x, y, z, w};
}

static ZDRQuaternion quaternionOf(const VORVector4& axisAngle)
{
    ZDRQuaternion quaternion;
    ZDRQuaternionMakeAxisAngle(&quaternion, axisAngle);
    return quaternion;
}

// What the runtime node has.
template <class Function> static auto read(const VORNode* node, Function&& function)
{
    auto core = node->nodeRef();
    // Held until the function has returned. The function must copy what it needs, as the
    // transforms may change once the lock is gone.
    ZDREntityLockScene lock(core);
    return function(ZDRNodeGetTransform(core));
}

// What it shows, for presentation objects.
template <class Function> static auto shown(const VORNode* node, Function&& function)
{
    return read(node,
        [&](ZDRTransforms* transforms) { return function(ZDRTransformsGetShown(transforms)); });
}

// Position, rotation and scale

// They wait to be asked for only where the matrix tells them.
void VORNode::updateParts() const
{
    auto& own = state<VORNodeReserved>();
    // Marks the parts as valid and leaves if they were so already. While they are not, the matrix
    // must be valid, since it is all they can be made from.
    if (std::exchange(own.partsAreValid, true))
        return;
    ZDRQuaternion rotation;
    ZDRMatrix4x4GetAffineTransforms(own.transform, &own.position, &rotation, &own.scale);
    own.rotation = axisAngleOf(rotation);
}

// Stores a part and drops the matrix, which no longer fits. Callers bring all parts up to date
// with updateParts first, or the other two would be lost with the matrix. False means that nothing
// has changed and no command is needed.
template <class T> bool VORNode::setPart(T* part, const T& value)
{
    if (*part == value)
        return false;
    *part = value;
    auto& own = state<VORNodeReserved>();
    own.transformIsValid = own.transformIsShown = false;
    return true;
}

template <class T> static HBRef<HBObject> argumentsFor(const T& value)
{
    return VORStored<T>::arguments(value);
}

VORVector3 VORNode::position() const
{
    // A presentation object answers with what the runtime shows, the model with its own values,
    // which may be ahead of the runtime.
    if (isPresentationInstance()) {
        return shown(this, [](ZDRTransforms* transforms) {
            VORVector3 position;
            ZDRTransformsGetPosition(transforms, &position);
            return position;
        });
    }
    updateParts();
    return state<VORNodeReserved>().position;
}

void VORNode::setPosition(const VORVector3& position)
{
    // A presentation object keeps no values of its own to set, so the change goes to its model.
    // The other setters here do the same.
    if (isPresentationInstance())
        return model<VORNode>()->setPosition(position);
    updateParts();
    auto& own = state<VORNodeReserved>();
    // Read before setPart, which clears the flag.
    bool keepsShear = own.transformIsShown;
    if (!setPart(&own.position, position))
        return;
    if (keepsShear) {
        // Only the translation is replaced: (1, 2, 3) goes to m[12], m[13] and m[14], while
        // rotation, scale and shear stay. Marking the matrix valid again keeps transform() from
        // rebuilding it out of the parts, which know no shear. Rotation and scale are mixed with
        // the shear, so their setters let it go.
        std::copy_n(&position.x, 3, &own.transform.m[12]);
        own.transformIsValid = own.transformIsShown = true;
    }
    // The runtime's key path is "translation", while observers know the property as "position".
    post<VORNode>(kVORNodeSetPosition, argumentsFor(position).get(), "translation"_hb);
    didChangeValueForKey("position"_hb);
}

VORVector4 VORNode::rotation() const
{
    if (isPresentationInstance())
        return shown(this, ZDRTransformsGetAxisAngleRotation);
    updateParts();
    return state<VORNodeReserved>().rotation;
}

void VORNode::setRotation(const VORVector4& axisAngle)
{
    if (isPresentationInstance())
        return model<VORNode>()->setRotation(axisAngle);
    updateParts();
    if (!setPart(&state<VORNodeReserved>().rotation, axisAngle))
        return;
    VORVector3 axis{axisAngle.x, axisAngle.y, axisAngle.z};
    // Only the runtime gets an axis of length 1. After (0, 2, 0, 1.5) has been set, rotation()
    // still gives (0, 2, 0, 1.5), but the command carries (0, 1, 0, 1.5).
    ZDRVector3Normalize(&axis);
    VORVector4 unit{axis.x, axis.y, axis.z, axisAngle.w};
    post<VORNode>(kVORNodeSetRotation, argumentsFor(unit).get(), "rotation.axisAngle"_hb);
    didChangeValueForKey("rotation"_hb);
}

VORVector4 VORNode::quaternion() const
{
    // The model stores no quaternion. It is made from the axis and angle each time.
    return atUnitLength(isPresentationInstance() ? shown(this, ZDRTransformsGetQuaternionRotation)
                                                 : quaternionOf(rotation()));
}

void VORNode::setQuaternion(const VORVector4& given)
{
    if (isPresentationInstance())
        return model<VORNode>()->setQuaternion(given);
    VORVector4 quaternion = atUnitLength({given.x, given.y, given.z, given.w});
    // Both sides have unit length, so (0, 0, 0, 2) counts as (0, 0, 0, 1). A quaternion and its
    // negative turn alike but still count as different. The getter also calls updateParts, which
    // has to happen before setPart below.
    if (quaternion == this->quaternion())
        return;
    VORVector4 axisAngle = axisAngleOf({quaternion.x, quaternion.y, quaternion.z, quaternion.w});
    setPart(&state<VORNodeReserved>().rotation, axisAngle);
    // The semantic tells the runtime that these four numbers are a quaternion and not a plain
    // vector.
    auto arguments = ZDRValueCreateWithSemantic(kZDRBaseTypeVector4, kZDRTypeSemanticQuaternion, 1);
    ZDRValueInitFrom(arguments, &quaternion);
    post<VORNode>(kVORNodeSetQuaternion, arguments, "rotation.quaternion"_hb);
    didChangeValueForKey("rotation"_hb);
}

VORVector3 VORNode::scale() const
{
    if (isPresentationInstance())
        return shown(this, ZDRTransformsGetScale);
    updateParts();
    return state<VORNodeReserved>().scale;
}

void VORNode::setScale(const VORVector3& scale)
{
    if (isPresentationInstance())
        return model<VORNode>()->setScale(scale);
    updateParts();
    if (!setPart(&state<VORNodeReserved>().scale, scale))
        return;
    post<VORNode>(kVORNodeSetScale, argumentsFor(scale).get(), "scale"_hb);
    didChangeValueForKey("scale"_hb);
}

void VORNode::didChangeValueForKey(const HBString* key)
{
    VOREntity::didChangeValueForKey(key);
    // What follows only tells observers of the values that depend on the key. It calls VOREntity
    // directly, so a rotation reports "quaternion" and "transform" once each and doesn't come back
    // here.
    if (!reserved->observers)
        return;
    if (key->equals("rotation"_hb))
        VOREntity::didChangeValueForKey("quaternion"_hb);
    if (key->equals("position"_hb) || key->equals("rotation"_hb) || key->equals("scale"_hb))
        VOREntity::didChangeValueForKey("transform"_hb);
}

// Transforms

HCTransform3D VORNode::transform() const
{
    if (isPresentationInstance())
        return shown(this, ZDRTransformsGetTransformMatrix);
    auto& own = state<VORNodeReserved>();
    // Built when it is first asked for, so setting several parts in a row costs one matrix. Made
    // from the parts alone, it has no shear.
    if (!own.transformIsValid) {
        ZDRQuaternion rotation = quaternionOf(own.rotation);
        ZDRMatrix4x4MakeAffine(&own.transform, &own.position, &rotation, &own.scale);
        own.transformIsValid = true;
    }
    return own.transform;
}

// The runtime gets the three parts. Shear stays here.
void VORNode::setTransform(const HCTransform3D& transform)
{
    if (isPresentationInstance())
        return model<VORNode>()->setTransform(transform);
    auto& own = state<VORNodeReserved>();
    // A matrix that isn't valid can't be compared; then the setters below find out which parts
    // differ.
    if (own.transformIsValid && own.transform == transform)
        return;
    VORVector3 position, scale;
    ZDRQuaternion rotation;
    // Taken apart before anything is stored, so a transform that is refused leaves the node as it
    // was.
    if (!ZDRMatrix4x4GetAffineTransforms(transform, &position, &rotation, &scale))
        return VORKitLogErr("%@ can't have a transform that flattens space", this);
    setPosition(position);
    setQuaternion({rotation.x, rotation.y, rotation.z, rotation.w});
    setScale(scale);
    // Must follow the three setters, as each part that changes invalidates the matrix. From here
    // on transform() gives back exactly what was set, shear included.
    own.transform = transform;
    own.transformIsValid = true;
    // The runtime got no shear, so there is none to keep in step with it. The next setPosition
    // that changes something goes back to a matrix made from the parts.
    own.transformIsShown = false;
    // The setters have reported "transform" for each part that changed, but before the given
    // matrix was in place. This one comes when it is.
    didChangeValueForKey("transform"_hb);
}

HCTransform3D VORNode::pivot() const
{
    if (isPresentationInstance()) {
        return read(this, [](ZDRTransforms* transforms) {
            // Null means the identity here too. The matrix is copied while the lock is held.
            const HCTransform3D* pivot = ZDRTransformsGetPivotMatrix(transforms);
            return pivot ? *pivot : kHCTransform3DIdentity;
        });
    }
    const HCTransform3D* pivot = state<VORNodeReserved>().pivot.get();
    return pivot ? *pivot : kHCTransform3DIdentity;
}

void VORNode::setPivot(const HCTransform3D& pivot)
{
    if (isPresentationInstance())
        return model<VORNode>()->setPivot(pivot);
    if (pivot == this->pivot())
        return;
    // The identity is stored as null, which spares localTransform an inversion and a product.
    state<VORNodeReserved>().pivot =
        pivot == kHCTransform3DIdentity ? nullptr : std::make_unique<HCTransform3D>(pivot);
    post<VORNode>(kVORNodeSetPivot, argumentsFor(pivot).get(), "transform.pivot"_hb);
    didChangeValueForKey("pivot"_hb);
}

HCTransform3D VORNode::localTransform() const
{
    const HCTransform3D* pivot = state<VORNodeReserved>().pivot.get();
    // The pivot is undone first, so the point at the pivot lands on the node's position. With a
    // pivot moved by (1, 0, 0) and a position of (5, 0, 0), the point (1, 0, 0) goes to the origin
    // and then to (5, 0, 0).
    return pivot ? product(inverse(*pivot), transform()) : transform();
}

HCTransform3D VORNode::worldTransform() const
{
    if (isPresentationInstance()) {
        auto node = nodeRef();
        ZDREntityLockScene lock(node);
        return ZDRNodeGetWorldMatrix(node);
    }
    HCTransform3D world = localTransform();
    // Goes up to the root, each parent's transform applied after those below it. A node at x = 1
    // in a parent at x = 2 stands at x = 3 in the world.
    for (auto node = parentNode(); node; node = node->parentNode())
        world = product(world, node->localTransform());
    return world;
}

void VORNode::setWorldTransform(const HCTransform3D& transform)
{
    if (isPresentationInstance())
        return model<VORNode>()->setWorldTransform(transform);
    auto parent = parentNode();
    // Solves worldTransform() for the node's own part. In a parent at x = 2, a world position of x
    // = 5 needs a local one of x = 3.
    HCTransform3D local =
        parent ? product(transform, inverse(parent->worldTransform())) : transform;
    const HCTransform3D* pivot = state<VORNodeReserved>().pivot.get();
    // localTransform will undo the pivot, so it is put in front here. setTransform may still
    // refuse the result if it flattens space.
    setTransform(pivot ? product(*pivot, local) : local);
}

// From one space to another

static HCTransform3D worldTransformOf(const HBRef<VORNode>& node)
{
    return node ? node->worldTransform() : kHCTransform3DIdentity;
}

HCTransform3D VORNode::convertTransformToNode(
    const HCTransform3D& transform, const HBRef<VORNode>& node) const
{
    // Saves the way to the world and back, which would add rounding errors.
    if (node == this)
        return transform;
    // By way of the world: x = 1 in a node at x = 10 is x = 11 there, and x = 7 in a node at x =
    // 4. Without a target it stays in the world.
    HCTransform3D world = product(transform, worldTransform());
    return node ? product(world, inverse(node->worldTransform())) : world;
}

HCTransform3D VORNode::convertTransformFromNode(
    const HCTransform3D& transform, const HBRef<VORNode>& node) const
{
    if (node == this)
        return transform;
    // The other way round: x = 1 in a node at x = 4 is x = 5 in the world, and x = -5 in this one
    // at x = 10.
    return product(product(transform, worldTransformOf(node)), inverse(worldTransform()));
}

static HCTransform3D translationBy(const VORVector3& position)
{
    HCTransform3D result;
    ZDRMatrix4x4MakeTranslation(&result, position);
    return result;
}

static VORVector3 translationOf(const HCTransform3D& transform)
{
    return {transform.m[12], transform.m[13], transform.m[14]};
}

VORVector3 VORNode::convertPositionToNode(
    const VORVector3& position, const HBRef<VORNode>& node) const
{
    // The point travels as a matrix that moves by it. After the products, the translation of the
    // result is where the point has gone, with rotation and scale of both spaces applied.
    return translationOf(convertTransformToNode(translationBy(position), node));
}

VORVector3 VORNode::convertPositionFromNode(
    const VORVector3& position, const HBRef<VORNode>& node) const
{
    return translationOf(convertTransformFromNode(translationBy(position), node));
}

// The plane goes from the world into the space around the object.
bool VORNodeCameraIsViewingTheObject(
    const HBRef<VORNode>& cameraNode, const HBRef<VORNode>& objectNode)
{
    auto camera = cameraNode ? cameraNode->camera() : nullptr;
    if (!camera || !objectNode)
        return false;
    HCTransform3D view = cameraNode->worldTransform();
    // The parent's space, in which the object's own transform places it. For an object without a
    // parent that is the world.
    HCTransform3D space = worldTransformOf(objectNode->parentNode());
    VORVector3 front, x, y, z;
    // A direction is only turned and scaled, not moved. A scaled camera node would change its
    // length, hence the normalizing.
    ZDRVector3RotateAndScale(ZDRCameraGetFrontDirection(camera->cameraRef().get()), view, &front);
    ZDRVector3Normalize(&front);
    ZDRMatrix4x4GetAxis(space, &x, &y, &z);
    // A plane's normal changes space by the transposed matrix, which is a dot product with each
    // axis. The point on the plane, the camera's position, goes by the inverse as points do.
    VORVector3 normal{ZDRVector3Dot(x, front), ZDRVector3Dot(y, front), ZDRVector3Dot(z, front)};
    return VORNodeIsInFrontOfPlane(
        objectNode->nodeRef().get(), normal, translationOf(product(view, inverse(space))));
}
