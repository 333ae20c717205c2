/*
 * Runs a block of the application on a node's transform and writes the answer into the runtime
 * node. The factory wraps the block in a procedural constraint; when that is applied, the wrapper
 * reads the matrix, asks the block and turns the answer back into the node's own matrix.
 */
#include "ZandorKit/classes/VORTransformConstraint.h"

#include "ZandorKit/classes/VORNode.h"
#include "ZandorRuntime/Controllers/ZDRConstraint.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

constinit VORClass kVORTransformConstraintClass{
    {.name = "VORTransformConstraint", .base = &kVORConstraintClass}};

VORTransformConstraint::VORTransformConstraint() = default;

// The block deals with the place that the node really has. What is written is its matrix without
// the pivot. False when a matrix on the way flattens space.
static bool getMatrixForPlace(
    ZDRNode* node, bool isInWorldSpace, const HCTransform3D& place, HCTransform3D* matrix)
{
    *matrix = place;
    // World is local times parent, so the parent's inverse goes on the right: a parent at x = 10
    // and a wanted x = 12 leave 2. A node without a parent needs no change.
    if (isInWorldSpace && node->parent) {
        HCTransform3D inverse;
        if (!ZDRMatrix4x4Invert(ZDRNodeGetWorldMatrix(node->parent), &inverse))
            return false;
        ZDRMatrix4x4Mult(place, inverse, matrix);
    }
    // The shown place lacks the pivot, so it's multiplied back in front. With plain shifts, pivot
    // 1 and place 5 are written as 6.
    if (const HCTransform3D* pivot = ZDRTransformsGetPivotMatrix(ZDRNodeGetTransform(node))) {
        HCTransform3D withPivot = *matrix;
        ZDRMatrix4x4Mult(*pivot, withPivot, matrix);
    }
    return true;
}

HBRef<VORTransformConstraint> VORTransformConstraint::transformConstraintInWorldSpace(
    bool inWorldSpace, VORTransformConstraintBlock block)
{
    auto apply = [inWorldSpace, block = std::move(block)](
                     ZDRConstraint*, ZDRNode* node, ZDRModelTarget* target) {
        // Calling an empty std::function would throw.
        if (!block)
            return;
        HCTransform3D shown = inWorldSpace ? ZDRNodeGetWorldMatrix(node)
                                           : ZDRTransformsGetMatrix(ZDRNodeGetTransform(node));
        HCTransform3D wanted = block(VORNode::nodeWithNodeRef(node), shown), matrix;
        // An unchanged answer isn't written, and neither is one that can't be converted: the node
        // then keeps its matrix.
        if (wanted != shown && getMatrixForPlace(node, inWorldSpace, wanted, &matrix))
            ZDRSetValue(target->target, target->targetAddress, &matrix, sizeof matrix);
    };
    auto constraint = HBCreate<VORTransformConstraint>();
    constraint->setConstraintRef(ZDRConstraintCreateProcedural(apply).get());
    return constraint;
}

HBRef<VORObject> VORTransformConstraint::createCopy() const
{
    auto copy = HBCreate<VORTransformConstraint>();
    // The copy gets a procedural constraint of its own. With any other core object it stays
    // without one.
    if (auto constraint = HBCast<ZDRConstraintProcedural>(coreObject()))
        copy->setConstraintRef(ZDRProceduralConstraintCreateCopy(constraint).get());
    return copy;
}
