/*
 * Collects the tokens of a range by advancing until the tokenizer reports the end, and compares
 * the list with the expected one.
 */
#include "ZandorRuntime/Foundation/ZDRStringTokenizer.h"

#include <gtest/gtest.h>

static std::vector<std::string> tokens(const char* text, HBRange range, bool reportSeparators)
{
    auto string = HBStringCreate(text);
    ZDRStringTokenizer tokenizer;
    ZDRStringTokenizerInit(&tokenizer, string, range.location, range.length, reportSeparators);
    std::vector<std::string> found;
    while (ZDRStringTokenizerAdvanceToNextToken(&tokenizer)) {
        HBRange token = ZDRStringTokenizerGetCurrentTokenRange(&tokenizer);
        bool isWhitespace = ZDRStringTokenizerIsCurrentIsTokenWhiteSpaceOnly(&tokenizer);
        found.push_back(isWhitespace ? "blank" : HBStringCreateSubstring(string, token)->utf8());
    }
    return found;
}

TEST(ZDRStringTokenizer, CutsATextIntoWordsAndSeparators)
{
    using Tokens = std::vector<std::string>;
    // Ranges count UTF-16 units, so the emoji takes two of the 15. Space and tab merge into one
    // blank, while the newline and each slash stand alone.
    EXPECT_EQ(tokens("vec3 \t_é2;\n//😀", {0, 15}, true),
        (Tokens{"vec3", "blank", "_é2", ";", "\n", "/", "/", "😀"}));
    EXPECT_EQ(tokens("vec3 \t_é2;\n//😀 ", {0, 16}, false), (Tokens{"vec3", "_é2"}));
    // The range ends before index 2 + 7 = 9 and cuts both words: its borders need not be those of
    // tokens.
    EXPECT_EQ(tokens("uniform float", {2, 7}, true), (Tokens{"iform", "blank", "f"}));
}

TEST(ZDRStringTokenizer, TellsTheRestOfAText)
{
    // The rest starts at 2 + 3 = 5 and ends where the whole does, at 10.
    EXPECT_EQ(ZDRRangeAfter({0, 10}, {2, 3}), (HBRange{5, 5}));
}
