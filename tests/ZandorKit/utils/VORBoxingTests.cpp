/*
 * Checks how boxed objects, strings and null become the raw bytes of a base type, and which pairs
 * are refused. Each row of a table is written into a buffer with a known pattern, and the whole
 * buffer is compared. Where an object other than a string was accepted, it is also read back and
 * compared with the one put in.
 */
#include "ZandorKit/utils/VORBoxing.h"

#include "ZandorKit/utils/VORConversions.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>

template <class T> static std::vector<char> bytesOf(const T& value)
{
    std::vector<char> bytes(sizeof value);
    std::memcpy(bytes.data(), &value, sizeof value);
    return bytes;
}

TEST(VORBoxing, ReadsObjectsTextsAndNullAsTheTypeAsksFor)
{
    const std::vector<char> none;
    // Null is refused for doubles and 2-vectors, but accepted for 3-vectors and matrices. A single
    // number in a string fills a 4-vector: "5" gives four fives. 3e10 is refused as an int because
    // it exceeds 2147483647.
    const struct {
        ZDRBaseType type;
        HBRef<HBObject> object;
        std::vector<char> bytes; // none: refused
    } cases[] = {
        {kZDRBaseTypeFloat, VORBoxValue(0.5), bytesOf(0.5f)},
        {kZDRBaseTypeFloat, "0.5"_hb, bytesOf(0.5f)},
        {kZDRBaseTypeInt, VORBoxValue(-3), bytesOf(int32_t(-3))},
        {kZDRBaseTypeInt, VORBoxValue(3e10), none},
        {kZDRBaseTypeInt, VORBoxValue(std::nan("")), none},
        {kZDRBaseTypeBool, kHBTrue, bytesOf(true)},
        {kZDRBaseTypeDouble, nullptr, none},
        {kZDRBaseTypeDouble, VORBoxValue(VORVector3()), none},
        {kZDRBaseTypeVector2, "1, 2"_hb, bytesOf(ZDRVector2{1, 2})},
        {kZDRBaseTypeVector2, nullptr, none},
        {kZDRBaseTypeVector3, "1 2 3"_hb, bytesOf(VORVector3{1, 2, 3})},
        {kZDRBaseTypeVector3, nullptr, bytesOf(VORVector3())},
        {kZDRBaseTypeVector3, VORBoxValue(VORVector4()), none},
        {kZDRBaseTypeVector4, "5"_hb, bytesOf(VORVector4{5, 5, 5, 5})},
        {kZDRBaseTypeMatrix4x4, nullptr, bytesOf(HCTransform3D())},
        {kZDRBaseTypeMatrix4x4, VORBoxValue(kHCTransform3DIdentity),
            bytesOf(kHCTransform3DIdentity)},
        {kZDRBaseTypeColor4, "0 0.5 1 1"_hb, bytesOf(ZDRColor4{0, 0.5f, 1, 1})},
        {kZDRBaseTypeColor4, HGColorCreateWithGray(0.5), bytesOf(ZDRColor4{0.5f, 0.5f, 0.5f, 1})},
        {kZDRBaseTypeColor4, VORBoxValue(1), none},
        {kZDRBaseTypePtr, VORBoxValue(4096), none},
        {kZDRBaseTypeShort, VORBoxValue(1), none},
    };
    for (auto& [type, object, expected] : cases) {
        // The pattern reveals a write past the end of the type. For refused rows nothing is copied
        // into untouched, so the buffer must not have changed at all.
        std::vector<char> bytes(128, 0x55), untouched = bytes;
        bool success = VORWriteValueToTypedBytes(object, bytes.data(), type);
        EXPECT_EQ(success, !expected.empty()) << type;
        std::copy(expected.begin(), expected.end(), untouched.begin());
        EXPECT_EQ(bytes, untouched) << type;
        // A string comes back as a number, vector or colour, so it couldn't equal the input.
        if (success && object && !HBCast<HBString>(object)) {
            EXPECT_TRUE(HBEqual(VORHKValueFromTypedBytes(bytes.data(), type), object)) << type;
        }
    }
}
