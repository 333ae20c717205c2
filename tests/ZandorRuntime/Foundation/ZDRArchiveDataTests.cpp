/*
 * Tests converting numbers between their form in memory and the form used in archives, in both
 * directions. The calls take lengths in bytes for both sides, then the type, the components of
 * each value, the number of values and both strides. Sizes can differ between the sides: doubles
 * of vectors and of HGFloat become 4-byte floats in an archive. Bad arguments make a call return
 * false or null.
 */
#include "ZandorRuntime/Foundation/ZDRArchiveData.h"

#include "LogLines.h"

#include <gtest/gtest.h>

#include <cstring>

using Bytes = std::vector<uint8_t>;

// One value in the form of archives, and back.
template <class T> static Bytes archive(ZDRBaseType type, const T& value, int64_t length)
{
    // The length is the size in the archive, while sizeof gives the size in memory: a Vector3 has
    // 24 bytes here and 12 there.
    Bytes bytes(size_t(length), 0);
    EXPECT_TRUE(ZDRConvertToPlatformIndependentData(
        &value, bytes.data(), sizeof value, length, type, 1, 1, sizeof value, length));
    T back{};
    EXPECT_TRUE(ZDRConvertFromPlatformIndependentData(
        bytes.data(), &back, length, sizeof back, type, 1, 1, length, sizeof back));
    EXPECT_EQ(back, value);
    return bytes;
}

TEST(ZDRArchiveData, FloatsAreBigEndianAndIntegersLittleEndian)
{
    // As a float, 1 is 0x3f800000 and is stored from its highest byte; the integer 1 starts with
    // its lowest.
    EXPECT_EQ(archive(kZDRBaseTypeFloat, 1.f, 4), (Bytes{0x3f, 0x80, 0, 0}));
    EXPECT_EQ(archive(kZDRBaseTypeInt, 1, 4), (Bytes{1, 0, 0, 0}));
    EXPECT_EQ(archive(kZDRBaseTypeDouble, 1., 8), (Bytes{0x3f, 0xf0, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(archive(kZDRBaseTypeShort, int16_t(1), 2), (Bytes{1, 0}));
    EXPECT_EQ(archive(kZDRBaseTypeUShort, uint16_t(0xff01), 2), (Bytes{1, 0xff}));
    EXPECT_EQ(archive(kZDRBaseTypeBool, true, 1), (Bytes{1}));
    EXPECT_EQ(archive(kZDRBaseTypeHGFloat, -2., 4), (Bytes{0xc0, 0, 0, 0}));
    EXPECT_EQ(archive(kZDRBaseTypeVector3, std::array{1., 0., -2.}, 12),
        (Bytes{0x3f, 0x80, 0, 0, 0, 0, 0, 0, 0xc0, 0, 0, 0}));
}

TEST(ZDRArchiveData, VerticesKeepTheirStrides)
{
    // Two positions of two components among other data.
    const float source[] = {1, 2, 99, 3, 4, 99};
    float vertices[6] = {0, 0, 7, 0, 0, 7};
    Bytes bytes(16);
    // The last value needs no room for a whole stride: 12 + 2 * 4 = 20 bytes are enough for the
    // source, and 8 + 8 = 16 for the archive.
    EXPECT_TRUE(ZDRConvertToPlatformIndependentData(
        source, bytes.data(), 20, 16, kZDRBaseTypeFloat, 2, 2, 12, 8));
    EXPECT_TRUE(ZDRConvertFromPlatformIndependentData(
        bytes.data(), vertices, 16, 20, kZDRBaseTypeFloat, 2, 2, 8, 12));
    // The 7s lie between the positions and must survive the way back.
    EXPECT_EQ(std::to_array(vertices), (std::array<float, 6>{1, 2, 7, 3, 4, 7}));
}

struct ShortCase {
    int64_t sourceLength, destinationLength, components, values, sourceStride, destinationStride;
};

TEST(ZDRArchiveData, NothingIsWrittenWhenASideIsTooShort)
{
    constexpr int64_t kHuge = int64_t(1) << 61;
    // A side needs (values - 1) * stride + components * 4 bytes. With a stride of 9 that is 9 + 8
    // = 17, one more than there are. The huge counts would overflow 64 bits: 2^61 * 4 is 2^63.
    // Negative strides and counts are refused as well.
    const ShortCase cases[] = {
        {15, 16, 2, 2, 8, 8},
        {16, 15, 2, 2, 8, 8},
        {16, 16, 2, 2, 9, 8},
        {16, 16, 5, 1, 0, 0},
        {16, 16, kHuge, 1, 0, 0},
        {16, 16, 1, kHuge, 8, 8},
        {16, 16, 1, 2, -4, 4},
        {16, 16, -1, 2, 4, 4},
    };
    const float source[4] = {1, 1, 1, 1};
    float destination[4] = {};
    LogLines log;
    for (const auto& c : cases) {
        EXPECT_FALSE(ZDRConvertFromPlatformIndependentData(source, destination, c.sourceLength,
            c.destinationLength, kZDRBaseTypeFloat, c.components, c.values, c.sourceStride,
            c.destinationStride));
        // Taking the lines also empties the log, so each case must add exactly one.
        EXPECT_EQ(log.take().size(), 1u);
        EXPECT_EQ(destination[0], 0);
    }
}

TEST(ZDRArchiveData, SomeTypesHaveNoArchiveForm)
{
    // 24 bytes hold three doubles, enough for each type here, so a refusal is due to the type and
    // not to the length.
    const double source[3] = {};
    double destination[3] = {};
    LogLines log;
    auto write = [&](ZDRBaseType type) {
        return ZDRConvertToPlatformIndependentData(source, destination, 24, 24, type, 1, 1, 24, 24);
    };
    auto read = [&](ZDRBaseType type) {
        return ZDRConvertFromPlatformIndependentData(
            source, destination, 24, 24, type, 1, 1, 24, 24);
    };
    EXPECT_FALSE(write(kZDRBaseTypeIVector3));
    EXPECT_TRUE(read(kZDRBaseTypeIVector3));
    EXPECT_TRUE(write(kZDRBaseTypePtr));
    EXPECT_FALSE(read(kZDRBaseTypePtr));
    EXPECT_TRUE(write(kZDRBaseTypeHalf) && read(kZDRBaseTypeHalf));
    // The second call runs only because the first returns false, and the number of log lines below
    // counts on both.
    EXPECT_FALSE(write(kZDRBaseTypeNone) || read(ZDRBaseType(21)));
    EXPECT_EQ(log.take().size(), 7u);
}

TEST(ZDRArchiveData, BuffersOfNumbersAreCheckedAgainstTheirData)
{
    const double numbers[] = {1, -2};
    // Two doubles become two floats, hence 8 bytes. Asking for three numbers would need 12, so
    // that call fails and leaves the array as it was.
    auto data = ZDRCreateSerializedDataFromZDRFloatBuffer(numbers, 2);
    ASSERT_EQ(data->length(), 8);
    double back[3] = {5, 5, 5};
    EXPECT_FALSE(ZDRInitZDRFloatArrayWithSerializedData(data, 3, back));
    EXPECT_EQ(back[0], 5);
    EXPECT_TRUE(ZDRInitZDRFloatArrayWithSerializedData(data, 2, back));
    EXPECT_EQ(std::to_array(back), (std::array{1., -2., 5.}));

    auto empty = ZDRCreateSerializedDataFromZDRFloatBuffer(nullptr, 0);
    // No numbers give empty data, which is different from null, the sign of failure.
    ASSERT_NE(empty, nullptr);
    EXPECT_EQ(empty->length(), 0);
    EXPECT_TRUE(ZDRInitZDRFloatArrayWithSerializedData(empty, 0, nullptr));

    const int16_t indices[] = {1, 258};
    auto host = HBDataCreate(indices, sizeof indices);
    auto little = ZDRCopyHostToLittleEndianRepresentationOfData(host, kHBNumberTypeShort, 2);
    // 258 is 0x0102, so its bytes are 2 and 1. The length is given because the text contains a
    // zero byte.
    EXPECT_TRUE(HBEqual(little, HBDataCreate("\1\0\2\1", 4).get()));
    EXPECT_TRUE(HBEqual(
        host, ZDRCopyLittleEndianToHostRepresentationOfData(little, kHBNumberTypeShort, 2).get()));
    // Three shorts need 6 bytes and there are only 4.
    EXPECT_EQ(
        ZDRCopyLittleEndianToHostRepresentationOfData(little, kHBNumberTypeShort, 3), nullptr);
    EXPECT_EQ(ZDRCopyLittleEndianToHostRepresentationOfData(little, kHBNumberTypeNone, 1), nullptr);
}
