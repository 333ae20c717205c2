/*
 * Pins when a colour counts as black or white, with and without its alpha, and how far two colours
 * are apart.
 */
#include "ZandorRuntime/Math/ZDRColor4.h"

#include <gtest/gtest.h>

TEST(ZDRColor4, AlphaAloneMakesBlackAndWhiteUnlessIgnored)
{
    struct Case {
        ZDRColor4 color;
        bool ignoreAlpha, isBlack, isWhite;
    };
    // Unless ignored, alpha 0 suffices for black and alpha 1 for white, so opaque black is both.
    const Case cases[] = {
        {{0, 0, 0, 1}, true, true, false},
        {{0, 0, 0, 1}, false, true, true},
        {{1, 0, 0, 0}, true, false, false},
        {{1, 0, 0, 0}, false, true, false},
        {{1, 0, 0, 1}, false, false, true},
        {{1, 1, 1, 0.5f}, true, false, true},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(ZDRColor4IsBlack(c.color, c.ignoreAlpha), c.isBlack);
        EXPECT_EQ(ZDRColor4IsWhite(c.color, c.ignoreAlpha), c.isWhite);
    }
}

TEST(ZDRColor4, DistanceIsThatOfAllFourComponents)
{
    // Four differences of 1 give the root of 4.
    EXPECT_EQ(ZDRColor4Distance({1, 0, 0, 0}, {0, 1, 1, 1}), 2);
}
