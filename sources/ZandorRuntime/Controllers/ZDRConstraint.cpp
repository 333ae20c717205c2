/*
 * Adjusts a node's transform, either by turning the node to look at another node or by calling a
 * block. Each kind of constraint hands its own function to the base when it is constructed, and
 * ZDRConstraintApply calls whatever function is stored there. The look-at function reads the
 * matrix from the model target, puts a rotation in front of it, can roll the node upright, and
 * writes the matrix back. The weight sets how much of that rotation and roll is done.
 */
#include "ZandorRuntime/Controllers/ZDRConstraint.h"

#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

#include <algorithm>
#include <cmath>

constinit HBClass kZDRConstraintContextClass{.name = "ZDRConstraint"};
constinit HBClass kZDRConstraintLookAtContextClass{
    .name = "ZDRConstraintLookAt", .base = &kZDRConstraintContextClass};
constinit HBClass kZDRConstraintProceduralContextClass{
    .name = "ZDRConstraintProcedural", .base = &kZDRConstraintContextClass};

// The effective matrix has the pivot in it; a target's place is that of its transform.
static ZDRVector3 placeInWorld(ZDRNode* node)
{
    // The position is in the space of the parent, whose world matrix takes it on to the world. A
    // node without a parent is there already.
    ZDRVector3 place;
    ZDRTransformsGetPosition(ZDRTransformsGetShown(ZDRNodeGetTransform(node)), &place);
    if (node->parent)
        ZDRVector3MultMatrix4x4(place, ZDRNodeGetWorldMatrix(node->parent), &place);
    return place;
}

static ZDRMatrix4x4 rotationBefore(const ZDRQuaternion& rotation, const ZDRMatrix4x4& matrix)
{
    // The turn is the left factor, so it acts in the node's own space before its matrix does, and
    // the node turns in place without moving.
    ZDRMatrix4x4 turn, result;
    ZDRMatrix4x4MakeRotation(&turn, rotation);
    ZDRMatrix4x4Mult(turn, matrix, &result);
    return result;
}

// From the -Z axis to a unit vector. What lies straight behind is reached by turning about Y.
static ZDRQuaternion rotationTowards(const ZDRVector3& direction, float weight)
{
    // Straight behind, the two vectors are opposite and no single axis leads from one to the
    // other. The half turn about Y that `rotation` starts with is kept there.
    static constexpr double kOpposite = 1 - 1e-12;
    ZDRQuaternion rotation{0, 1, 0, 0};
    if (direction.z < kOpposite)
        ZDRQuaternionGetRotationBetweenNormalizedVectors(&rotation, {0, 0, -1}, direction);
    // Goes only part of the way from no rotation: a weight of 0.5 makes 45 degrees out of 90.
    if (weight != 1)
        ZDRQuaternionSlerp({0, 0, 0, 1}, rotation, &rotation, weight);
    return rotation;
}

static ZDRVector3 upAxis(ZDRNode* node)
{
    // The Y axis serves for a node that is in no scene.
    ZDRVector3 axis{0, 1, 0};
    if (auto scene = ZDRGetScene(node))
        ZDRSceneGetUpAxis(scene, &axis);
    return axis;
}

// Rolls the node about its line of sight until its Y axis is as near to the scene's up axis as that
// allows. Near that axis, where the roll would flip, it fades out.
static bool rollUpright(ZDRNode* node, float weight, ZDRMatrix4x4* matrix)
{
    static constexpr double kFadeBelow = 0.1;
    // Built from the matrix passed in, which has the new direction but has not been written to the
    // node yet.
    ZDRMatrix4x4 world = *matrix, inverse;
    if (node->parent)
        ZDRMatrix4x4Mult(*matrix, ZDRNodeGetWorldMatrix(node->parent), &world);
    if (!ZDRMatrix4x4Invert(world, &inverse))
        return false;
    ZDRVector3 up;
    // Takes the up axis into the node's own space. A roll is about Z, so only its x and y matter
    // from here on.
    ZDRVector3RotateAndScale(upAxis(node), inverse, &up);
    ZDRVector3Normalize(&up);
    // This is 1 when the node looks level and 0 when it looks straight along the up axis. At 0.05
    // the roll gets half its weight, and from 0.1 upwards all of it.
    double length = std::hypot(up.x, up.y);
    double share = weight * std::min(length / kFadeBelow, 1.);
    // The angle from the node's Y axis to the up axis: 0 if up is (0, 1), and 90 degrees if it is
    // (-1, 0). The quaternion below takes half of it, as quaternions do.
    double angle = std::atan2(-up.x, up.y) * share;
    *matrix = rotationBefore({0, 0, std::sin(angle / 2), std::cos(angle / 2)}, *matrix);
    return true;
}

static bool lookAt(ZDRConstraint* constraint, ZDRNode* node, ZDRModelTarget* target, float weight)
{
    auto self = static_cast<ZDRConstraintLookAt*>(constraint);
    ZDRMatrix4x4 inverse;
    // The inverse takes the target's place into the node's own space, where the line of sight is
    // simply -Z. Without a target or an inverse nothing is written.
    if (!self->target || !ZDRMatrix4x4Invert(ZDRNodeGetWorldMatrix(node), &inverse))
        return false;
    ZDRVector3 direction;
    ZDRVector3MultMatrix4x4(placeInWorld(self->target), inverse, &direction);
    // A target in the same place gives no direction. Written this way round, the test also stops a
    // length that is not a number.
    if (!(ZDRVector3Length(direction) > 0))
        return false;
    ZDRVector3Normalize(&direction);
    ZDRMatrix4x4 matrix;
    ZDRGetValue(target->target, target->targetAddress, &matrix, sizeof matrix);
    matrix = rotationBefore(rotationTowards(direction, weight), matrix);
    // The result is not checked: if the roll can't be done, the matrix stays as it is and the turn
    // alone is written.
    if (self->gimbalLockIsEnabled)
        rollUpright(node, weight, &matrix);
    ZDRSetValue(target->target, target->targetAddress, &matrix, sizeof matrix);
    return true;
}

static bool callBlock(ZDRConstraint* constraint, ZDRNode* node, ZDRModelTarget* target, float)
{
    auto self = static_cast<ZDRConstraintProcedural*>(constraint);
    // The weight is not passed on to the block. Without a block this still counts as applied.
    if (self->block)
        self->block(constraint, node, target);
    return true;
}

// The function given to the base casts the constraint back to this type, so the two must stay
// paired.
ZDRConstraintLookAt::ZDRConstraintLookAt(ZDRNode* target)
    : ZDRConstraint(lookAt)
    , target(target)
{
}

ZDRConstraintProcedural::ZDRConstraintProcedural(ZDRConstraintBlock block)
    : ZDRConstraint(callBlock)
    , block(std::move(block))
{
}

uint32_t ZDRConstraintLookAtGetTypeID()
{
    return ZDRTypeRegister(kZDRConstraintLookAtContextClass);
}

uint32_t ZDRConstraintProceduralGetTypeID()
{
    return ZDRTypeRegister(kZDRConstraintProceduralContextClass);
}

HBRef<ZDRConstraintLookAt> ZDRConstraintCreateLookAt(ZDRNode* target)
{
    return HBCreate<ZDRConstraintLookAt>(target);
}

HBRef<ZDRConstraintProcedural> ZDRConstraintCreateProcedural(ZDRConstraintBlock block)
{
    return HBCreate<ZDRConstraintProcedural>(std::move(block));
}

HBRef<ZDRConstraintProcedural> ZDRProceduralConstraintCreateCopy(
    const ZDRConstraintProcedural* constraint)
{
    // Only the block goes over to the copy. The name, for one, does not.
    return ZDRConstraintCreateProcedural(constraint->block);
}

HBString* ZDRConstraintGetName(const ZDRConstraint* constraint)
{
    return constraint->name;
}

void ZDRConstraintSetName(ZDRConstraint* constraint, HBString* name)
{
    constraint->name = name;
}

void ZDRConstraintLookAtSetGimbalLockEnabled(ZDRConstraintLookAt* constraint, bool flag)
{
    constraint->gimbalLockIsEnabled = flag;
}

HBString* ZDRConstraintGetTargetModelPath(const ZDRConstraint*)
{
    // The same for both kinds. Looking at a target relies on it, since it reads and writes a whole
    // matrix there.
    return kZDRModelPathTransform;
}

bool ZDRConstraintApply(
    ZDRConstraint* constraint, ZDRNode* node, ZDRModelTarget* target, float weight)
{
    return constraint->apply(constraint, node, target, weight);
}
