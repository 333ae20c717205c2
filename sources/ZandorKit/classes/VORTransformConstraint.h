#pragma once

#include "ZandorKit/classes/VORConstraint.h"

#include <functional>

struct VORNode;

extern VORClass kVORTransformConstraintClass;

// Gets a node and its transform, and answers the one that is to be shown. Called by the thread that
// draws, in each frame: it reads the node through its presentation object.
using VORTransformConstraintBlock =
    std::function<HCTransform3D(const HBRef<VORNode>& node, const HCTransform3D& transform)>;

// Lets the application compute a node's transform.
struct VORTransformConstraint : VORConstraint {
    static constexpr VORClass& kClass = kVORTransformConstraintClass;

    // In world space, or in that of the node's parent.
    static HBRef<VORTransformConstraint> transformConstraintInWorldSpace(
        bool inWorldSpace, VORTransformConstraintBlock block);
    HBRef<VORTransformConstraint> copy() const { return VORCopy(this); } // without the name

protected:
    VORTransformConstraint();

    HBRef<VORObject> createCopy() const override;
};
