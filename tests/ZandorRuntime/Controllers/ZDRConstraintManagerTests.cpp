/*
 * Checks that constraints change the matrix a node shows but leave its model alone. A test passes
 * constraints to setConstraints, whose transaction also says how long they are blended, then calls
 * frame and compares rows of the shown matrix with expectAxis. The frame has to come in between,
 * because there the animations are evaluated at the given time and the constraints applied. lookAt
 * also moves the second node, so a later call changes what earlier constraints look at.
 */
#include "Host/Base/HBArrayOf.h"
#include "ZandorRuntime/Controllers/ZDRConstraintManager.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include "../Animation/AnimatedScene.h"

#include <cmath>
#include <numbers>

// The node of the scene stands below its root here, beside the one that it looks at.
struct ZDRConstraints : AnimatedScene {
    HBRef<ZDRNode> constrained = ZDRNodeCreate();
    HBRef<ZDRNode> seen = ZDRNodeCreate();

    ZDRConstraints()
    {
        ZDRNodeAddChildNode(node, constrained);
        ZDRNodeAddChildNode(node, seen);
    }

    // Callbacks run last, after the matrix has been read, so what they change shows in the next
    // frame.
    void frame(double time = 0)
    {
        evaluate(time);
        ZDRConstraintManagerApply(ZDRSceneGetControllerManager(scene));
        ZDRNodeGetWorldMatrix(constrained); // which is drawn
        ZDRAnimationManagerTriggerCallbacks(manager);
    }

    HBRef<ZDRConstraintLookAt> lookAt(const ZDRVector3& place, bool isUpright)
    {
        ZDRTransformsSetPosition(ZDRNodeGetTransform(seen), place);
        auto constraint = ZDRConstraintCreateLookAt(seen);
        ZDRConstraintLookAtSetGimbalLockEnabled(constraint, isUpright);
        return constraint;
    }

    void turn(const ZDRVector3& axis, double degrees)
    {
        ZDRTransformsSetAxisAngleRotation(ZDRNodeGetTransform(constrained),
            {axis.x, axis.y, axis.z, degrees * std::numbers::pi / 180});
    }

    const ZDRMatrix4x4& shown() const
    {
        return ZDRTransformsGetMatrix(ZDRNodeGetTransform(constrained));
    }
    void expectAxis(int row, const ZDRVector3& axis)
    {
        // Rows 0 to 2 are the node's axes and row 3 is its position, each 4 numbers long.
        const double* m = reinterpret_cast<const double*>(&shown()) + 4 * row;
        EXPECT_NEAR(m[0], axis.x, 1e-3) << row;
        EXPECT_NEAR(m[1], axis.y, 1e-3) << row;
        EXPECT_NEAR(m[2], axis.z, 1e-3) << row;
    }

    // In a transaction of that length.
    void setConstraints(const HBArrayOf<ZDRConstraint>& constraints, double duration = 0)
    {
        // The lambda captures nothing, so it can serve as the plain function that the command
        // calls. A null list takes the constraints away.
        static auto apply = [](HBObject* object, uint64_t, HBObject* list, HBString*, double) {
            ZDRNodeSetConstraints(static_cast<ZDRNode*>(object), static_cast<HBArray*>(list));
            return true;
        };
        ZDRTransactionBegin();
        ZDRTransactionSetDuration(duration);
        ZDRTransactionSetTimingFunction(
            ZDRTimingFunctionCreateWithName(kZDRTimingFunctionLinear).get());
        ZDRTransactionAddCommand(ZDRTransactionGetCurrent(), scene, constrained, constrained, 0,
            constraints.get(), nullptr, false, apply);
        ZDRTransactionCommit();
    }
};

TEST_F(ZDRConstraints, LookAtPointsTheMinusZAxisAndKeepsTheNodeUpright)
{
    // This turn must leave no trace. Forward is (1, 1, -1), and its cross product with up, (0, 1,
    // 0), is (1, 0, 1), which at length 1 is the expected x axis.
    turn({0, 1, 0}, 60);
    setConstraints({lookAt({1, 1, -1}, true)});
    frame();
    expectAxis(0, {0.707, 0, 0.707});
    expectAxis(1, {-0.408, 0.816, 0.408});

    ZDRSceneSetUpAxis(scene, {0, 0, 1});
    turn({1, 0, 0}, 90);
    setConstraints({lookAt({1, 1, 1}, true)});
    frame();
    expectAxis(0, {0.707, -0.707, 0});
    expectAxis(1, {-0.408, -0.408, 0.816});
}

TEST_F(ZDRConstraints, LookStraightBehindAndNowhere)
{
    // Half a turn could go about many axes. The one expected here is y, which reverses x and z.
    setConstraints({lookAt({0, 0, 5}, false)});
    frame();
    expectAxis(0, {-1, 0, 0});
    expectAxis(2, {0, 0, -1});

    ZDRTransformsSetPosition(ZDRNodeGetTransform(seen), {}); // where the node is itself
    frame();
    expectAxis(0, {1, 0, 0});
    setConstraints({ZDRConstraintCreateLookAt(nullptr)});
    frame();
    expectAxis(2, {0, 0, 1});
}

TEST_F(ZDRConstraints, BuildOnEachOtherAndLeaveTheModelAlone)
{
    auto moveRight =
        ZDRConstraintCreateProcedural([](ZDRConstraint*, ZDRNode*, ZDRModelTarget* target) {
            ZDRMatrix4x4 moved;
            ZDRGetValue(target->target, target->targetAddress, &moved, sizeof moved);
            ZDRMatrix4x4Translate(&moved, {1, 0, 0});
            ZDRSetValue(target->target, target->targetAddress, &moved, sizeof moved);
        });
    ZDRTransformsSetPosition(ZDRNodeGetTransform(constrained), {5, 0, 0});
    // Listed twice, the same constraint counts twice: 5 + 1 + 1 = 7. Three frames still give 7,
    // since each starts from the model. Starting from the frame before would end at 11.
    setConstraints({moveRight, moveRight});
    for (int i = 0; i < 3; i++)
        frame(i);
    expectAxis(3, {7, 0, 0});

    // Leaving the scene brings the model back, and coming back the constraints.
    ZDRNodeRemoveFromParentNode(constrained);
    frame(3);
    expectAxis(3, {5, 0, 0});
    ZDRNodeAddChildNode(node, constrained);
    frame(4);
    expectAxis(3, {7, 0, 0});
}

TEST_F(ZDRConstraints, BlendWithinTheirTransaction)
{
    frame();
    setConstraints({lookAt({-1, 0, 0}, false)}, 1);
    double start = ZDRTransactionGetAtomicTime();
    frame(start);
    expectAxis(2, {0, 0, 1});
    // The timing is linear, so half of the duration gives half of the quarter turn, 45 degrees.
    frame(start + 0.5);
    expectAxis(2, {0.707, 0, 0.707});
    frame(start + 2);
    expectAxis(2, {1, 0, 0});

    setConstraints(nullptr, 1);
    start = ZDRTransactionGetAtomicTime();
    frame(start);
    expectAxis(2, {1, 0, 0});
    frame(start + 2);
    // The model is checked one frame after the end of the blending, when the callbacks of the
    // frame before have run.
    frame(start + 2.1);
    expectAxis(2, {0, 0, 1});
}
