#include "ZandorRuntime/Controllers/ZDRConstraintManager.h"

#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Animation/ZDRSimpleAnimation.h"
#include "ZandorRuntime/Animation/ZDRTransactionAnimations.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

constinit HBClass kZDRConstraintControllerContextClass{.name = "ZDRConstraintController"};
constinit HBClass kZDRConstraintManagerContextClass{.name = "ZDRConstraintManager"};

static HBString* const kControllerKey = "__controller"_hb;

uint32_t ZDRConstraintControllerGetTypeID()
{
    return ZDRTypeRegister(kZDRConstraintControllerContextClass);
}

uint32_t ZDRConstraintManagerGetTypeID()
{
    return ZDRTypeRegister(kZDRConstraintManagerContextClass);
}

HBRef<ZDRConstraintController> ZDRConstraintControllerCreate(
    ZDRConstraint* constraint, ZDRNode* node, ZDRModelTarget* target)
{
    auto controller = HBCreate<ZDRConstraintController>();
    controller->constraint = constraint;
    controller->node = node;
    controller->target = target;
    return controller;
}

HBRef<ZDRConstraintManager> ZDRConstraintManagerCreate(ZDRScene* scene)
{
    auto manager = HBCreate<ZDRConstraintManager>();
    manager->scene = scene;
    return manager;
}

// Blending

// Within the transaction that is being applied, from one value to another.
template <class T>
static HBRef<ZDRSimpleAnimation> createBlend(ZDRBaseType type, const T& from, const T& to)
{
    auto animation = ZDRSimpleAnimationCreate();
    auto value = ZDRValueCreate(type, 1);
    ZDRValueInitFrom(value, &from);
    ZDRSimpleAnimationSetStartValue(animation, value);
    ZDRValueInitFrom(value, &to);
    ZDRSimpleAnimationSetEndValue(animation, value);
    ZDRAnimationSetDuration(animation, ZDRTransactionGetCurrentlyCommittedDuration());
    ZDRAnimationSetTimingFunction(
        animation, ZDRTransactionGetCurrentlyCommittedTimingFunction().get());
    return animation;
}

static void blendIn(ZDRAnimationManager* animations, ZDRConstraintController* controller)
{
    auto animation = createBlend(kZDRBaseTypeFloat, 0.f, 1.f);
    ZDRAnimationSetCommitWhenDone(animation, true);
    auto weight = ZDRModelTargetCreate(
        controller, &controller->weight, kZDRBaseTypeFloat, kZDRTypeSemanticPlain);
    ZDRAnimationManagerAddAnimationForKey(
        animations, animation, weight, controller, kControllerKey, nullptr);
}

// What has been on screen becomes an additive animation over what the node does without its
// constraints, and fades.
static void blendOut(ZDRScene* scene, ZDRConstraintController* controller)
{
    ZDRTransforms* transforms = ZDRNodeGetTransform(controller->node);
    ZDRMatrix4x4 shown = ZDRTransformsGetTransformMatrix(transforms);
    ZDRModelValueStorageUpdatePresentationValueFromModelValue(
        ZDRSceneGetModelValueStorage(scene), controller->modelValue);
    ZDRAnimationManager* animations = ZDRSceneGetAnimationManager(scene);
    ZDRAnimationManagerApplyAnimationsForTarget(animations, controller->target);
    ZDRMatrix4x4 inverse, difference;
    if (!ZDRMatrix4x4Invert(ZDRTransformsGetTransformMatrix(transforms), &inverse))
        return;
    ZDRMatrix4x4Mult(shown, inverse, &difference);
    auto animation = createBlend(kZDRBaseTypeMatrix4x4, difference, kZDRMatrix4x4Identity);
    ZDRAnimationSetAdditive(animation, true);
    ZDRAnimationManagerAddAnimationForKey(
        animations, animation, controller->target, controller->node, kControllerKey, nullptr);
}

// Constraints

static void removeControllers(ZDRScene* scene, const ZDRConstraintManager::Controllers& controllers)
{
    ZDRModelValueStorage* storage = ZDRSceneGetModelValueStorage(scene);
    for (ZDRConstraintController* controller : controllers) {
        ZDRModelValueStorageItem* item = std::exchange(controller->modelValue, nullptr);
        ZDRModelValueStorageUpdatePresentationValueFromModelValue(storage, item);
        ZDRModelValueStorageReleaseModelValue(storage, item);
    }
}

void ZDRConstraintManagerRemoveConstraintsForKey(ZDRConstraintManager* manager, HBString* key)
{
    ZDRConstraintManager::Controllers* known = manager->controllers.find(key);
    if (!known)
        return;
    ZDRConstraintManager::Controllers controllers = std::move(*known);
    manager->controllers.remove(key);
    removeControllers(manager->scene, controllers);
}

static HBRef<ZDRConstraintController> createController(
    ZDRScene* scene, ZDRConstraint* constraint, ZDRNode* node)
{
    ZDRModelInfo place =
        ZDRHBTypeGetModelInfoAtPath(node, ZDRConstraintGetTargetModelPath(constraint));
    auto target = ZDRModelTargetCreateWithModelDescription(&place);
    auto controller = ZDRConstraintControllerCreate(constraint, node, target);
    controller->modelValue =
        ZDRModelValueStorageAddAndRetainModelValue(ZDRSceneGetModelValueStorage(scene), target);
    return controller;
}

void ZDRConstraintManagerSetConstraintsForKey(
    ZDRConstraintManager* manager, HBArray* constraints, ZDRNode* node, HBString* key)
{
    HBRef<ZDRScene> scene = manager->scene;
    bool blends = ZDRTransactionGetCurrentlyCommittedDuration() > 0;
    const ZDRConstraintManager::Controllers* known = manager->controllers.find(key);
    if (known && !known->empty() && blends)
        blendOut(scene, known->front()); // they all drive the same matrix
    ZDRConstraintManagerRemoveConstraintsForKey(manager, key);
    if (!constraints)
        return;

    ZDRConstraintManager::Controllers controllers;
    for (ZDRConstraint* constraint : HBEach<ZDRConstraint>(constraints)) {
        controllers.push_back(createController(scene, constraint, node));
        if (blends)
            blendIn(ZDRSceneGetAnimationManager(scene), controllers.back());
        else
            controllers.back()->weight = 1;
    }
    manager->controllers.set(key, std::move(controllers));
}

bool ZDRConstraintManagerApply(ZDRConstraintManager* manager)
{
    if (manager->controllers.empty())
        return false;
    ZDRModelValueStorage* storage = ZDRSceneGetModelValueStorage(manager->scene);
    // The blocks of an application may set other constraints.
    ZDRConstraintManager::Controllers applied;
    for (const auto& [key, controllers] : manager->controllers)
        applied.insert(applied.end(), controllers.begin(), controllers.end());
    for (ZDRConstraintController* controller : applied) {
        if (!controller->modelValue)
            continue;
        ZDRModelValueStorageUpdatePresentationValueInNeeded(storage, controller->modelValue);
        ZDRConstraintApply(
            controller->constraint, controller->node, controller->target, controller->weight);
    }
    return true;
}
