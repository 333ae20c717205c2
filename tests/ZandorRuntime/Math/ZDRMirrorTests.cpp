/*
 * Checks that a matrix counts as a mirror just when its three scales have a negative product,
 * whatever rotations surround them. Two negative scales amount to half a turn and cancel out; a
 * zero scale flattens space and must read as no mirror even if rounding leaves a tiny determinant.
 */
#include "ZandorRuntime/Math/ZDRMirror.h"

#include <gtest/gtest.h>

TEST(ZDRMirror, IsNoneWhereAScaleIsZero)
{
    struct {
        ZDRVector3 scale;
        bool isMirror;
    } const cases[] = {{{1, 1, 1}, false}, {{-1, 1, 1}, true}, {{-1, 1, -1}, false},
        {{-1, -1, -1}, true}, {{1e6, -1e6, 1e-3}, true}, {{2, 2, 0}, false}, {{-2, 2, 0}, false}};
    for (const auto& [scale, isMirror] : cases) {
        // However it is turned, before and afterwards.
        for (double angle = 0; angle < 6; angle += 0.1) {
            ZDRMatrix4x4 before, size, after, matrix;
            ZDRMatrix4x4MakeRotationX(&before, angle);
            ZDRMatrix4x4MakeRotationY(&after, 2 * angle);
            ZDRMatrix4x4MakeScale(&size, scale);
            // From here on before holds both turns, and it stands on each side of the scale.
            ZDRMatrix4x4Mult(before, after, &before);
            ZDRMatrix4x4Mult(before, size, &matrix);
            ZDRMatrix4x4Mult(matrix, before, &matrix);
            EXPECT_EQ(ZDRMatrix4x4IsMirror(matrix), isMirror)
                << scale.x << " " << scale.z << " " << angle;
        }
    }
}
