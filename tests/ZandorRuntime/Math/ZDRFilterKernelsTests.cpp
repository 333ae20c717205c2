/*
 * Checks sample points for filters against values worked out by hand, and that a kernel can be
 * drawn into a PDF file. The generators write into an array of the caller and scale both axes
 * separately.
 */
#include "ZandorRuntime/Math/ZDRFilterKernels.h"

#include "Host/Base/HBString.h"
#include "TemporaryFolder.h"
#include "ZandorRuntime/Math/MathMatchers.h"

#include <iterator>
#include <vector>

using Kernel = std::vector<ZDRVector2>;

static void expectNear(const Kernel& kernel, const Kernel& expected)
{
    // Only as many points as expected are compared, so a shorter list leaves the rest of the
    // kernel open.
    for (size_t i = 0; i < expected.size(); i++)
        EXPECT_TRUE(isNear(kernel[i], expected[i], 1e-6)) << "at " << i;
}

TEST(ZDRFilterKernels, SpreadPointsByTheirDigits)
{
    Kernel kernel(4);
    ZDRSetupHaltonFilterKernel(kernel.data(), 4, 1, 1);
    // Digits are mirrored at the point, in base 2 for x and base 3 for y, then mapped to -1 to 1.
    // Index 3 is 11 and 10, giving 3/4 and 1/9, hence 0.5 and -7/9.
    expectNear(kernel, {{-1, -1}, {0, -1 / 3.}, {-0.5, 1 / 3.}, {0.5, -7 / 9.}});
    ZDRSetupHammersleyFilterKernel(kernel.data(), 4, 2, 10);
    // Here y is evenly spaced instead: (0 + 0.5)/4 = 0.125 maps to -0.75, times 10 is -7.5.
    expectNear(kernel, {{-2, -7.5}, {0, -2.5}, {-1, 2.5}, {1, 7.5}});
}

TEST(ZDRFilterKernels, SetDiscsRingByRing)
{
    // The sevens reveal what is not set: the ninth point gets no place on a ring but is still
    // scaled, from (7, 7) to (7, 14).
    Kernel kernel(9, {7, 7});
    ZDRSetupDiscFilterKernel(kernel.data(), 9, 1, 2);
    expectNear(kernel,
        {{1, 0}, {-1, 0}, {0, 1.5}, {0, -1.5}, {-0.5, 0}, {0.5, 0}, {0, -0.5}, {0, 0.5}, {7, 14}});
    ZDRSetupDiscFilterKernel(kernel.data(), 3, 1, 1);
    expectNear(kernel, {{1, 0}});
}

TEST(ZDRFilterKernels, CanBeSeenOnAPage)
{
    TemporaryFolder folder;
    std::string path = folder / "kernel.pdf";
    Kernel kernel = {{0, 0}, {1, -1}};
    ASSERT_TRUE(ZDRWriteKernelToURL(kernel.data(), 2, HBStringCreate(path).get()));
    std::ifstream stream(path, std::ios::binary);
    std::string file(std::istreambuf_iterator<char>(stream), {});
    EXPECT_NE(file.find("/Count 1\n"), file.npos);
    EXPECT_NE(file.find("/MediaBox [ 0 0 240 240 ]"), file.npos);
    EXPECT_NE(file.find("/Title (Kernel debug)"), file.npos);
    // The path leads below a regular file, so it can't be opened for writing.
    EXPECT_FALSE(ZDRWriteKernelToURL(kernel.data(), 2, HBStringCreate(path + "/no").get()));
}
