/*
 * Checks which combinations of size, row length and byte count an image accepts. HGImageCreate and
 * HGImageCreateTakingOver get the same layouts and must agree. For the second, a counter also
 * follows when the memory is given back.
 */
#include "Host/Graphics/HGImage.h"

#include <gtest/gtest.h>

#include <climits>
#include <vector>

namespace {

struct LayoutCase {
    const char* name;
    int64_t width, height, bytesPerRow, length;
    bool isAccepted;
};

class HGImageLayout : public testing::TestWithParam<LayoutCase> { };

} // namespace

// The last row needs no padding, so 3 x 2 pixels with rows of 17 need 17 + 12 = 29 bytes. The last
// two cases overflow if multiplied carelessly, and a wrapped result could seem to fit.
INSTANTIATE_TEST_SUITE_P(, HGImageLayout,
    testing::Values(LayoutCase{"ExactRows", 3, 2, 12, 24, true},
        LayoutCase{"LastRowWithoutPadding", 3, 2, 17, 29, true},
        LayoutCase{"OneByteShort", 3, 2, 17, 28, false},
        LayoutCase{"RowsTooShort", 3, 2, 11, 64, false}, LayoutCase{"NoWidth", 0, 2, 12, 64, false},
        LayoutCase{"NegativeHeight", 3, -1, 12, 64, false},
        LayoutCase{"SumBeyond64Bits", 3, 5, INT64_MAX / 2, 64, false},
        LayoutCase{"RowBeyond64Bits", INT64_MAX, 1, 12, 64, false}),
    [](const auto& info) { return info.param.name; });

TEST_P(HGImageLayout, IsCheckedAgainstTheBytes)
{
    auto [name, width, height, bytesPerRow, length, isAccepted] = GetParam();
    std::vector<uint8_t> bytes(size_t(length), 7);
    HGPixelLayout layout{width, height, bytesPerRow};
    auto image = HGImageCreate(layout, bytes.data(), length);
    ASSERT_EQ(image != nullptr, isAccepted);

    // Refused memory is given back at once. Accepted memory must stay until the second of two
    // references is gone, and be given back exactly once.
    int givenBack = 0;
    auto adopted =
        HGImageCreateTakingOver(layout, bytes.data(), length, [&givenBack] { givenBack++; });
    EXPECT_EQ(adopted != nullptr, isAccepted);
    EXPECT_EQ(givenBack, isAccepted ? 0 : 1);
    auto second = adopted;
    adopted = nullptr;
    EXPECT_EQ(givenBack, isAccepted ? 0 : 1);
    second = nullptr;
    EXPECT_EQ(givenBack, 1);
}
