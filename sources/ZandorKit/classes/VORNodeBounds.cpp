// Bounding volumes of all that is drawn below a node, worked out from the public objects.

#include "ZandorKit/classes/VORBoundingBox.h"
#include "ZandorKit/classes/VORBoundingSphere.h"
#include "ZandorKit/classes/VORNodeInternal.h"

#include <algorithm>
#include <optional>

using Box = VORNodeReserved::Box;

// Either pointer may be null if the caller wants only one corner.
static void write(const Box& box, VORVector3* minimum, VORVector3* maximum)
{
    if (minimum)
        *minimum = box.minimum;
    if (maximum)
        *maximum = box.maximum;
}

// An empty optional means that nothing has been found yet. Starting with a box of zeros instead
// would pull the origin into each result. Example: x from 1 to 2 merged with x from 5 to 6 gives 1
// to 6.
static void merge(std::optional<Box>* box, const Box& other)
{
    if (!*box) {
        *box = other;
        return;
    }
    Box& own = **box;
    own.minimum = {std::min(own.minimum.x, other.minimum.x),
        std::min(own.minimum.y, other.minimum.y), std::min(own.minimum.z, other.minimum.z)};
    own.maximum = {std::max(own.maximum.x, other.maximum.x),
        std::max(own.maximum.y, other.maximum.y), std::max(own.maximum.z, other.maximum.z)};
}

// Takes the first source that applies: the runtime for a presentation node in a scene, the fixed
// box, or else the geometry merged with the children's boxes. The children are asked by the same
// method, so a fixed box further down counts in place of what lies below it.
bool VORNode::getBoundingBoxMin(VORVector3* minimum, VORVector3* maximum) const
{
    Box part;
    if (isPresentationInstance()) {
        auto node = nodeRef();
        ZDREntityLockScene lock(node);
        if (!ZDRGetSceneID(node)) // what it shows may be in scenes, each with a lock of its own
            return model<VORNode>()->getBoundingBoxMin(minimum, maximum);
        if (!ZDRGetBoundingBox(node, true, &part.minimum, &part.maximum))
            return false;
        write(part, minimum, maximum);
        return true;
    }
    if (const Box* fixed = state<VORNodeReserved>().fixedBox.get()) {
        write(*fixed, minimum, maximum);
        return true;
    }
    std::optional<Box> box;
    auto geometry = this->geometry();
    if (geometry && geometry->getBoundingBoxMin(&part.minimum, &part.maximum))
        merge(&box, part);
    // The copied list holds references, so the children stay alive during the walk even if the
    // tree changes.
    for (const auto& child : copyChildren()) {
        if (!child->getBoundingBoxMin(&part.minimum, &part.maximum))
            continue;
        Box moved;
        // The child's box is in the child's space and has to be brought into this one first.
        // Example: a child at x = 10, neither turned nor scaled, with a box from -1 to 1 adds 9 to
        // 11. With a rotation the new box can be larger than what it encloses.
        ZDRTransformBoundingBox(
            part.minimum, part.maximum, &moved.minimum, &moved.maximum, child->localTransform());
        merge(&box, moved);
    }
    if (box)
        write(*box, minimum, maximum);
    return box.has_value();
}

void VORNode::setBoundingBoxMin(const VORVector3* minimum, const VORVector3* maximum)
{
    if (isPresentationInstance())
        return model<VORNode>()->setBoundingBoxMin(minimum, maximum);
    auto& fixed = state<VORNodeReserved>().fixedBox;
    // One null pointer is enough to remove the box. The command is posted only if there was one.
    if (!minimum || !maximum) {
        if (std::exchange(fixed, nullptr))
            post<VORNode>(kVORNodeSetBoundingBox, nullptr);
        return;
    }
    if (fixed && fixed->minimum == *minimum && fixed->maximum == *maximum)
        return;
    fixed = std::make_unique<Box>(Box{*minimum, *maximum});
    auto corners = ZDRValueCreate(kZDRBaseTypeVector3, 2);
    // Copies the box as two vectors in a row, minimum first. setBoundingBox() among the commands
    // reads them as corners[0] and corners[1], so the layout of Box must stay like this.
    ZDRValueInitFrom(corners, fixed.get());
    post<VORNode>(kVORNodeSetBoundingBox, corners);
}

// Works like the box, but from spheres: the geometry's own, then each child's, moved into this
// space. The fixed box is not consulted for nodes outside the runtime's branch.
bool VORNode::getBoundingSphereCenter(VORVector3* center, double* radius) const
{
    std::optional<ZDRSphere> sphere;
    ZDRSphere part;
    if (isPresentationInstance()) {
        auto node = nodeRef();
        ZDREntityLockScene lock(node);
        if (!ZDRGetSceneID(node))
            return model<VORNode>()->getBoundingSphereCenter(center, radius);
        if (ZDRGetBoundingSphere(node, true, &part))
            sphere = part;
    } else {
        auto geometry = this->geometry();
        if (geometry && geometry->getBoundingSphereCenter(&part.center, &part.radius))
            sphere = part;
        for (const auto& child : copyChildren()) {
            if (!child->getBoundingSphereCenter(&part.center, &part.radius))
                continue;
            ZDRSphereXFormMatrix4x4(part, child->localTransform(), &part);
            // Spheres are merged two at a time, so the result encloses all of them but need not be
            // the smallest that does.
            if (sphere)
                ZDRSphereMakeByMergingSpheres(&part, *sphere, part);
            sphere = part;
        }
    }
    if (!sphere)
        return false;
    if (center)
        *center = sphere->center;
    if (radius)
        *radius = sphere->radius;
    return true;
}

HBRef<VORBoundingBox> VORNode::getBoundingBox() const
{
    return VORBoundingBox::boundingBoxOf(this);
}

HBRef<VORBoundingSphere> VORNode::getBoundingSphere() const
{
    return VORBoundingSphere::boundingSphereOf(this);
}
