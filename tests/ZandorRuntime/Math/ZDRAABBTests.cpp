/*
 * Tests boxes given by centre and half extents: merging, description, transformation, corners and
 * projection. A box with negative half extents is the empty one, the neutral start for merging.
 * Results are compared exactly where values should pass unchanged and with a tolerance where they
 * are computed.
 */
#include "ZandorRuntime/Math/ZDRAABB.h"

#include "MathMatchers.h"

#include "Host/Base/HBString.h"
#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

#include <limits>

TEST(ZDRAABB, MergingWithTheEmptyBoxGivesTheOtherExactly)
{
    // The half extent 1e-20 would vanish if the merge went through 0.2 - 1e-20 and 0.2 + 1e-20, so
    // the other box has to be taken over as it is.
    const ZDRAABB box = {{0.1, 0.2, 0.3}, {0.7, 1e-20, 0}};
    ZDRAABB empty, merged = box;
    ZDRAABBInvalidate(&empty);
    EXPECT_EQ(empty.halfExtents.x, -3.4028234663852886e37);
    ZDRAABBMerge(&merged, empty);
    EXPECT_EQ(merged, box);
    merged = empty;
    ZDRAABBMerge(&merged, empty);
    EXPECT_EQ(merged, empty);
    ZDRAABBMerge(&merged, box);
    EXPECT_EQ(merged, box);
    // In x the boxes span -0.6 to 0.8 and 4 to 6, together -0.6 to 6: centre 2.7, half extent 3.3.
    ZDRAABBMerge(&merged, {{5, 0, 0}, {1, 1, 1}});
    EXPECT_TRUE(isNear(merged, {{2.7, 0, 0}, {3.3, 1, 1}}));
}

TEST(ZDRAABB, DescribesItself)
{
    ZDRAABB box = {{1, 2, 3}, {0.5, 0.5, 0.5}};
    EXPECT_EQ(ZDRAABBCopyDescription(box)->text(), "[1.0,2.0,3.0 0.5,0.5,0.5]");
    ZDRAABBInvalidate(&box);
    EXPECT_EQ(ZDRAABBCopyDescription(box)->text(), "[infinite box]");
}

TEST(ZDRAABB, EnclosesTheTurnedBox)
{
    ZDRMatrix4x4 m;
    ZDRMatrix4x4MakeRotationZ(&m, kPi / 4);
    ZDRMatrix4x4Translate(&m, {1, 2, 3});
    ZDRAABB box = {{0, 0, 0}, {1, 1, 1}};
    // Source and result are the same box. At 45 degrees the half extents in x and y become cos +
    // sin = 1.414.
    ZDRAABBXFormMatrix4x4(box, m, &box);
    EXPECT_TRUE(isNear(box, {{1, 2, 3}, {std::sqrt(2), std::sqrt(2), 1}}));
}

TEST(ZDRAABB, CornersCountUpFromZToX)
{
    const ZDRAABB box = {{0, 0, 0}, {1, 2, 3}};
    ZDRMatrix4x4 m;
    ZDRMatrix4x4MakeTranslation(&m, {10, 20, 30});
    ZDRVector3 packed[8];
    ZDRVector4 apart[8];
    for (ZDRVector4& corner : apart)
        corner.w = 7;
    // A stride of 0 means tightly packed vectors. With the larger stride below, the fourth
    // component is skipped and keeps its 7.
    ZDRAABBComputeCorners(box, nullptr, packed, 0);
    ZDRAABBComputeCorners(box, &m, apart, sizeof apart[0]);
    for (int i = 0; i < 8; i++) {
        // The bits of the index choose the signs: corner 5, binary 101, is (1, -2, 3).
        double x = i & 4 ? 1 : -1, y = i & 2 ? 2 : -2, z = i & 1 ? 3 : -3;
        EXPECT_EQ(packed[i], (ZDRVector3{x, y, z}));
        EXPECT_EQ(apart[i], (ZDRVector4{10 + x, 20 + y, 30 + z, 7}));
    }
}

TEST(ZDRAABB, ProjectsToTheExtremaOfItsCorners)
{
    const ZDRAABB box = {{1, 0, -4}, {1, 1, 2}};
    ZDRMatrix4x4 m;
    ZDRMatrix4x4MakePerspective(&m, 90, 90, 1, 10);
    ZDRVector3 minimum, maximum;
    ZDRAABBProject(box, m, &minimum, &maximum);
    // The box reaches from z = -6 to -2. Its near side gives x = 2/2 = 1, y = 1/2 and depth (22/9
    // - 20/9)/2 = 1/9; the far side gives depth (66/9 - 20/9)/6 = 46/54.
    EXPECT_TRUE(isNear(minimum, {0, -0.5, 1. / 9}));
    EXPECT_TRUE(isNear(maximum, {1, 0.5, 46. / 54}));
}
