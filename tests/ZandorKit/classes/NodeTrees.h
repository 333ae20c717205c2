/*
 * Builds small trees and cubes for tests and plays the renderer's part for them without drawing.
 * ShownTree flushes first, so that the runtime nodes hold what the public ones were given, and
 * then puts the tree into a runtime scene. A frame applies animations and then constraints under
 * the scene's lock; tellEnds is to be called after it.
 */
#pragma once

#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Controllers/ZDRConstraintManager.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"
#include "ZandorRuntime/Utils/NodeFixtures.h"

#include <numbers>

inline HBRef<VORNode> makeNode(HBString* name, std::initializer_list<HBRef<VORNode>> children = {})
{
    auto node = VORNode::node();
    node->setName(name);
    for (auto& child : children)
        node->addChildNode(child);
    return node;
}

inline HBRef<VORGeometry> makePublicCube()
{
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, makeCube(kZDRMeshElementTriangles).get());
    return VORGeometry::geometryWithGeometryRef(geometry);
}

inline HCTransform3D translation(double x, double y, double z)
{
    // The offset sits in elements 12 to 14, so m[13] is the y of a transform.
    return {{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1}};
}

inline void expectNear(const VORVector3& a, const VORVector3& b)
{
    EXPECT_NEAR(a.x, b.x, 1e-9);
    EXPECT_NEAR(a.y, b.y, 1e-9);
    EXPECT_NEAR(a.z, b.z, 1e-9);
}

// A runtime scene around a tree, and what a renderer does with it.
struct ShownTree {
    HBRef<ZDRScene> scene = ZDRSceneCreate();

    explicit ShownTree(const HBRef<VORNode>& root)
    {
        VORTransaction::flush();
        ZDRSceneSetRootNode(scene, root->nodeRef().get());
    }
    void frame(double secondsAfterTheFlush, double sceneTime = 0)
    {
        ZDREntityLockScene lock(scene);
        ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(scene));
        // Animations come before constraints, so that these start from the transforms of this very
        // frame.
        ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(scene),
            ZDRTransactionGetAtomicTime() + secondsAfterTheFlush, sceneTime);
        ZDRConstraintManagerApply(ZDRSceneGetControllerManager(scene));
    }
    // What comes after a frame, when its locks have been given back.
    void tellEnds() { ZDRAnimationManagerTriggerCallbacks(ZDRSceneGetAnimationManager(scene)); }
};

// Changes that take a second, linearly.
class AnimatedTransaction {
public:
    AnimatedTransaction()
    {
        VORTransaction::setAnimationDuration(1);
        VORTransaction::setAnimationTimingFunction(
            HCMediaTimingFunctionCreateWithName("linear"_hb));
    }

private:
    // Members are built before the constructor's body runs, so duration and timing function go to
    // this scope's transaction and end with the object.
    VORTransactionScope scope;
};
