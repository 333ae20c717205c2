/*
 * Compares filter kernels with points worked out by hand. The setups write into an array of the
 * caller, who passes its length and two radii.
 */
#include "ZandorRuntime/Utils/ZDRFilterKernels.h"

#include "ZandorRuntime/Math/MathMatchers.h"

#include <vector>

using Kernel = std::vector<ZDRVector2>;

static void expectNear(const Kernel& kernel, const Kernel& expected)
{
    // Only the expected points are compared, so a kernel may be longer but not shorter.
    for (size_t i = 0; i < expected.size(); i++)
        EXPECT_TRUE(isNear(kernel[i], expected[i], 1e-6)) << "at " << i;
}

TEST(ZDRFilterKernels, SpreadPointsByTheirDigits)
{
    Kernel kernel(4);
    ZDRSetupHaltonFilterKernel(kernel.data(), 4, 1, 1);
    // Point 3 is 11 in base 2, mirrored 3/4, and 10 in base 3, mirrored 1/9; stretched to -1 to 1
    // that gives 0.5 and -7/9.
    expectNear(kernel, {{-1, -1}, {0, -1 / 3.}, {-0.5, 1 / 3.}, {0.5, -7 / 9.}});
    ZDRSetupHammersleyFilterKernel(kernel.data(), 4, 2, 10);
    expectNear(kernel, {{-2, -7.5}, {0, -2.5}, {-1, 2.5}, {1, 7.5}});
}

TEST(ZDRFilterKernels, SetDiscsRingByRing)
{
    // The filling of 7 shows that the ninth place, which no full ring of points needs, is not
    // written.
    Kernel kernel(9, {7, 7});
    ZDRSetupDiscFilterKernel(kernel.data(), 9, 1, 2);
    expectNear(kernel,
        {{1, 0}, {-1, 0}, {0, 1.5}, {0, -1.5}, {-0.5, 0}, {0.5, 0}, {0, -0.5}, {0, 0.5}, {7, 7}});
    ZDRSetupDiscFilterKernel(kernel.data(), 3, 1, 1);
    expectNear(kernel, {{1, 0}});
}
