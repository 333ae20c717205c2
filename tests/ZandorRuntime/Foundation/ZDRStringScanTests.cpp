/*
 * Runs texts through two scanners for lists of numbers and compares all four slots of the result,
 * including those after the last number.
 */
#include "ZandorRuntime/Foundation/ZDRStringScan.h"

#include <gtest/gtest.h>

#include <array>

struct ScanCase {
    const char* text;
    std::array<double, 4> floats, hostFloats;
};

TEST(ZDRStringScan, NumbersAreScannedFromLists)
{
    const ScanCase cases[] = {
        {"0.5", {0.5, 0.5, 0.5, 0.5}, {0.5, 0, 0, 0}},
        {"1,2", {1, 2, 0, 9}, {1, 2, 0, 0}},
        {" 1 , 2\n3\t,4,5", {1, 2, 3, 4}, {1, 2, 3, 4}},
        {"1,,2", {1, 1, 1, 1}, {1, 0, 0, 0}},
        {"", {0, 9, 9, 9}, {0, 0, 0, 0}},
    };
    for (const auto& [text, floats, hostFloats] : cases) {
        std::array<double, 4> numbers{9, 9, 9, 9};
        // A lone number, or one before an empty element, fills every slot; "1,2" adds a single 0
        // and keeps the last 9.
        HBStringScanFloats(text, numbers.data(), 4);
        EXPECT_EQ(numbers, floats) << text;
        // The array still holds the first scan's result, so the trailing zeros have to be written
        // by this call.
        HBStringScanHGFloats(text, numbers.data(), 4);
        EXPECT_EQ(numbers, hostFloats) << text;
    }
}
