/*
 * Turns hits of the runtime into public results and checks their node and world normal.
 */
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Utils/ZDRHitTestResult.h"

#include <gtest/gtest.h>

TEST(VORHitTestResult, NamesThePublicNode)
{
    auto node = VORNode::node();
    auto hit = ZDRHitTestResultCreate();
    ZDRHitTestResultSetNode(hit, node->nodeRef().get());
    hit->localNormal = {0, 0, 1};
    hit->modelTransform = {{3, 0, 0, 0, 0, 3, 0, 0, 0, 0, 3, 0, 0, 0, 0, 1}};
    auto results =
        VORHitTestResult::hitTestResultsFromHitTestResultRef(HBArrayCreate({hit, hit}).get());
    ASSERT_EQ(results.count(), 2);
    for (VORHitTestResult* result : results) {
        EXPECT_EQ(result->node(), node);
        // A scale of 3 makes the normal (0, 0, 3), so it has to be normalized again.
        EXPECT_EQ(result->worldNormal(), (VORVector3{0, 0, 1}));
    }
}
