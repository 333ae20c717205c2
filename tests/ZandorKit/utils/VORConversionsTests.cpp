/*
 * Checks the cutting of key paths at their first dot, and the test whether a node lies wholly in
 * front of a plane.
 */
#include "ZandorKit/utils/VORConversions.h"

#include "ZandorRuntime/Utils/NodeFixtures.h"

#include <gtest/gtest.h>

TEST(VORKitSplitKVCPath, SplitsAtTheFirstDot)
{
    HBRef<HBString> head, rest;
    EXPECT_TRUE(VORKitSplitKVCPath("a.b.c"_hb, &head, &rest));
    EXPECT_TRUE(head->equals("a") && rest->equals("b.c"));
    // Without a dot the whole path is the head, and rest, still "b.c" from the call above, must be
    // cleared.
    EXPECT_FALSE(VORKitSplitKVCPath("abc"_hb, &head, &rest));
    EXPECT_TRUE(head->equals("abc") && !rest);
}

// The triangle (0, 0, 0), (1, 0, 0), (0, 1, 0), ten times as high and moved to x = 1.
TEST(VORNodeIsInFrontOfPlane, FollowsUnequalScales)
{
    auto root = ZDRNodeCreate(), node = makeNode("", makeTriangle().get(), {1, 0, 0});
    ZDRNodeAddChildNode(root, node);
    ZDRTransformsSetScale(ZDRNodeGetTransform(node), {1, 10, 1});
    // The corners end up at (1, 0, 0), (2, 0, 0) and (1, 10, 0). Against the slanted planes x + y
    // counts, which is 11 at most: below 11.5, but not below 10.5. The corner (2, 10, 0) of the
    // bounding box would reach 12 and fail the first of them.
    const struct {
        ZDRVector3 normal, point;
        bool isInFront;
    } cases[] = {
        {{1, 0, 0}, {0.5, 0, 0}, true},
        {{1, 0, 0}, {1, 0, 0}, false}, // on the plane
        {{-1, -1, 0}, {0, 11.5, 0}, true},
        {{-1, -1, 0}, {0, 10.5, 0}, false},
    };
    for (auto& [normal, point, isInFront] : cases)
        EXPECT_EQ(VORNodeIsInFrontOfPlane(root, normal, point), isInFront) << point.x << point.y;
}
