/*
 * Checks that a spline cannot be evaluated until it has vertices, then evaluates a copy, which
 * keeps the vertices but not the name.
 */
#include "ZandorRuntime/Utils/ZDRSpline.h"

#include "ZandorRuntime/Math/MathMatchers.h"

TEST(ZDRSpline, IsOneCurveOverAllVertices)
{
    auto spline = ZDRSplineCreate();
    ZDRVector3 point{7, 7, 7};
    EXPECT_FALSE(ZDRSplineEvaluate(spline, nullptr, 0));
    ZDRSplineSetControlVertexCount(spline, 3);
    // Vertex 0 is left unset and must read as the origin.
    ZDRSplineSetControlVertexAtIndex(spline, 1, {1, 0, 0});
    ZDRSplineSetControlVertexAtIndex(spline, 2, {1, 1, 0});
    ZDRSplineSetControlVertexAtIndex(spline, 3, {9, 9, 9}); // past the end
    ZDRSplineSetName(spline, "path"_hb);
    EXPECT_TRUE(ZDRSplineEvaluate(spline, nullptr, 0));

    auto copy = ZDRSplineCreateCopy(spline);
    EXPECT_EQ(ZDRSplineGetName(copy), nullptr);
    // At 0.5 the three vertices weigh 0.25, 0.5 and 0.25, so x = 0.5 + 0.25 and y = 0.25.
    for (auto [t, expected] : {std::pair(0.0, ZDRVector3{0, 0, 0}),
             std::pair(0.5, ZDRVector3{0.75, 0.25, 0}), std::pair(1.0, ZDRVector3{1, 1, 0})}) {
        EXPECT_TRUE(ZDRSplineEvaluate(copy, &point, t));
        EXPECT_TRUE(isNear(point, expected));
    }
}
