#include "ZandorRuntime/Foundation/ZDRSourceCode.h"

#include <gtest/gtest.h>

struct SourceCodeCase {
    const char* source;
    const char* other;
    bool isPrefix, isEquivalent;
};

TEST(ZDRSourceCode, IgnoresHowMuchWhiteSpaceSeparatesWords)
{
    static const SourceCodeCase kCases[] = {
        {"  uniform   float x;", "uniform float", true, false},
        {"uniformfloat", "uniform float", false, false},
        {"uniform float", "uniformfloat", false, false},
        {"uniform", "uniform \n", true, true},
        {"uniform", "uniform x", false, false},
        {"a  b\n", " a b", true, true},
        {"ab", "a b", false, false},
        {"a\u00A0\u2003\u3000b", "a b", true, true},
        {"a\u00A1b", "a b", false, false},
        {"", " ", true, true},
        {"a", "", true, false},
    };
    for (const SourceCodeCase& c : kCases) {
        EXPECT_EQ(ZDRSourceCodeHasPrefix(c.source, c.other), c.isPrefix) << c.source;
        EXPECT_EQ(ZDRSourceCodesAreEquivalent(c.source, c.other), c.isEquivalent) << c.source;
    }
}
