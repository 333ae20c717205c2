/*
 * Reads the same nine bytes in both byte orders, directly and through parts, and expects 0 or a
 * shortened part where the end is passed.
 */
#include "Host/Base/HBByteReader.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

struct ReadCase {
    uint64_t offset, length, little, big;
};

} // namespace

TEST(HBByteReader, ReadsNothingBehindTheEnd)
{
    const std::vector<uint8_t> bytes{1, 2, 3, 4, 5, 6, 7, 8, 9};
    HBByteReader little{bytes}, big{bytes, true};
    // Eight bytes at offset 1 just fit, at offset 2 they reach one too far. UINT64_MAX + 1 wraps
    // to 0, so comparing that sum with the size would let the read through.
    const ReadCase cases[] = {{0, 1, 1, 1}, {0, 3, 0x030201, 0x010203},
        {1, 8, 0x0908070605040302, 0x0203040506070809}, {2, 8, 0, 0}, {7, 2, 0x0908, 0x0809},
        {8, 2, 0, 0}, {9, 1, 0, 0}, {UINT64_MAX, 1, 0, 0}, {UINT64_MAX - 3, 4, 0, 0}};
    for (auto [offset, length, expectedLittle, expectedBig] : cases) {
        EXPECT_EQ(little.read(offset, length), expectedLittle) << offset;
        EXPECT_EQ(big.read(offset, length), expectedBig) << offset;
    }
    EXPECT_EQ(big.part(7).read2(0), 0x0809);
    EXPECT_EQ(big.part(7, 1).read2(0), 0);
    // Only two bytes follow offset 7, so the length of 100 is cut to 2.
    EXPECT_EQ(big.part(7, 100).size(), 2u);
    EXPECT_EQ(big.part(100).size(), 0u);
}
