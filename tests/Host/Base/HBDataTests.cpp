/*
 * Checks equality, slices, refused lengths and growth of byte buffers. Slices are tested for whose
 * memory they show: that of a constant whole is shared and kept alive, while later changes to a
 * mutable one must not show.
 */
#include "Host/Base/HBData.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string_view>

static std::string_view text(const HBData* data)
{
    return {reinterpret_cast<const char*>(data->bytes()), size_t(data->length())};
}

TEST(HBData, IsEqualByContent)
{
    auto data = HBDataCreate("bytes", 5);
    auto mutableData = HBDataCreateMutableCopy(data);
    EXPECT_TRUE(HBEqual(data, mutableData));
    EXPECT_EQ(HBHash(data), HBHash(mutableData));
    mutableData->mutableBytes()[4] = 'z';
    EXPECT_FALSE(HBEqual(data, mutableData));
    EXPECT_TRUE(HBEqual(HBDataCreate(nullptr, 0).get(), HBMutableDataCreate().get()));
}

TEST(HBData, ASliceKeepsTheWhole)
{
    auto whole = HBDataCreate("0123456789", 10);
    const uint8_t* bytes = whole->bytes();
    auto slice = HBDataCreateSlice(whole, 2, 5);
    // The offset counts from the slice, not the whole: 2 + 1 gives byte 3, hence "345".
    slice = HBDataCreateSlice(slice, 1, 3);
    // From here on only the slice keeps the bytes alive.
    whole = nullptr;
    EXPECT_EQ(text(slice), "345");
    EXPECT_EQ(slice->bytes(), bytes + 3);
    EXPECT_NE(HBDataCreateCopy(slice)->bytes(), slice->bytes());
    // The slice has 3 bytes. The first two cases pass its end by one, and those with INT64_MAX
    // would overflow if offset and length were simply added.
    for (auto [offset, length] : {std::pair<int64_t, int64_t>{0, 4}, {3, 1}, {-1, 1}, {1, -1},
             {INT64_MAX, 1}, {1, INT64_MAX}})
        EXPECT_FALSE(HBDataCreateSlice(slice, offset, length)) << offset << " " << length;
}

TEST(HBData, ASliceOfMutableBytesStaysAsItWas)
{
    auto data = HBDataCreateMutableCopy(HBDataCreate("abc", 3).get());
    auto slice = HBDataCreateSlice(data, 1, 2);
    data->mutableBytes()[1] = 'x';
    EXPECT_EQ(text(slice), "bc");
}

TEST(HBData, RefusesLengthsThatCannotBe)
{
    EXPECT_FALSE(HBDataCreate("", -1));
    EXPECT_FALSE(HBDataCreateTakingOver(std::malloc(1), -1));
    EXPECT_FALSE(HBMutableDataCreate(-1));
    auto data = HBMutableDataCreate(3);
    // 3 + INT64_MAX does not fit into the length, so nothing may be appended.
    EXPECT_FALSE(data->append("", INT64_MAX));
    EXPECT_FALSE(data->append("", -1));
    EXPECT_EQ(data->length(), 3);
}

TEST(HBMutableData, GrowsWithZerosAndTakesItsOwnBytes)
{
    auto data = HBMutableDataCreate();
    // Lowest byte first in memory, 0x4241 reads "AB", and the next value "CDEF".
    data->appendValue(uint16_t(0x4241));
    data->appendValue(uint32_t(0x46454443));
    for (int i = 0; i < 8; i++)
        EXPECT_TRUE(data->append(data));
    EXPECT_EQ(data->length(), 6 * 256);
    EXPECT_EQ(text(data).substr(6 * 255), "ABCDEF");
    EXPECT_TRUE(data->setLength(2));
    // Growing again must give zeros, not the old "CD".
    EXPECT_TRUE(data->setLength(4));
    EXPECT_EQ(text(data), std::string_view("AB\0\0", 4));
}
