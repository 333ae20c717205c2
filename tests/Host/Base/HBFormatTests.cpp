/*
 * Holds the formatter against tables of placeholders and expected texts. Numbers come out as
 * printf writes them, %@ adds objects, and widths of text count characters instead of UTF-8 bytes.
 * Further tests pin down what happens when arguments and placeholders don't match, and that the
 * locale doesn't change the decimal point.
 */
#include "Host/Base/HBFormat.h"

#include "GermanLocale.h"
#include "Host/Base/HBNumber.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(HBFormat, WritesPlaceholdersAsTheCLibraryDoes)
{
    // The argument's own type sets its size, so INT64_MIN comes out whole under a plain %i. 0.25
    // lies exactly between two results and is rounded to the even digit, 0.2.
    const std::pair<std::string, const char*> cases[] = {
        {HBFormat("%d %i %u", -1, INT64_MIN, UINT32_MAX), "-1 -9223372036854775808 4294967295"},
        {HBFormat("%8x|%02x|%-4d|%+d|% d|%05d", 0xAB, 3, 7, 7, 7, -7),
            "      ab|03|7   |+7| 7|-0007"},
        {HBFormat("%x %X %#x %o %.3d", -1, 255, 255, 8, 5), "ffffffff FF 0xff 10 005"},
        {HBFormat("%ld %llu %zu %hhx", 1L, 2ULL, size_t(3), int8_t(-1)), "1 2 3 ff"},
        {HBFormat("%f %.1f %5.2f %05.1f", 0.5, 0.25, 1.0, -1.5), "0.500000 0.2  1.00 -01.5"},
        {HBFormat("%g %g %g %.7g %e", 0.1, 1e20, 100000.0, 1 / 3.0, 12345.678),
            "0.1 1e+20 100000 0.3333333 1.234568e+04"},
        {HBFormat("%05f %f", HUGE_VAL, -HUGE_VAL), "  inf -inf"},
        {HBFormat("%.0f", 1e300).substr(0, 3), "100"},
        {HBFormat("%c%c|%-3c|", 'a', 0xE9, 'b'), "aé|b  |"},
        {HBFormat("%s|%6s|%-6s|%.2s", "text", "é", std::string("é"), "éàü"),
            "text|     é|é     |éà"},
        {HBFormat("%*s|%-*s|", 3, "a", 3, "b"), "  a|b  |"},
        {HBFormat("100%%"), "100%"},
    };
    for (auto& [text, expected] : cases)
        EXPECT_EQ(text, expected);
}

TEST(HBFormat, WritesObjectsAndAddresses)
{
    auto pointer = reinterpret_cast<void*>(0xABC0);
    HBRef<HBNumber> number = HBNumberCreate(0.1);
    HBString* none = nullptr;
    const char* noText = nullptr;
    EXPECT_EQ(HBFormat("%@ %@ %@", "text"_hb, number, kHBTrue), "text 0.1 true");
    EXPECT_EQ(HBFormat("%p %p", pointer, nullptr), "0xabc0 0x0");
    EXPECT_EQ(HBFormat("%@ %s %@", none, noText, nullptr), "(null) (null) (null)");
}

TEST(HBFormat, SurvivesWhatDoesNotFit)
{
    char buffer[] = "buffer";
    char* text = buffer;
    // A placeholder without an argument stays as it is, and surplus arguments are dropped. Where
    // the kinds differ, the argument decides: 2.5 under %@ is written as a number, text under %d
    // as text.
    EXPECT_EQ(HBFormat("%d %s", 1), "1 %s");
    EXPECT_EQ(HBFormat("%d", 1, 2), "1");
    EXPECT_EQ(HBFormat("%s %@ %d %f %d", 1, 2.5, "text", 3, text), "1 2.5 text 3.000000 buffer");
    EXPECT_EQ(HBFormat("%y %5.1", 1), "%y %5.1");
    EXPECT_EQ(HBFormat("%"), "%");
    // The byte E9 starts a longer UTF-8 sequence that never follows, so U+FFFD takes its place.
    EXPECT_EQ(HBStringCreateWithFormat("%s", "caf\xE9")->text(), "caf\uFFFD");
    // The width is capped, so a format can't ask for a text of any size.
    EXPECT_EQ(HBFormat("%999999999999d", 1).size(), 1000u);
}

TEST(HBFormat, WritesAPointInEveryLocale)
{
    GermanLocale locale;
    EXPECT_EQ(HBFormat("%.1f %g %@", 0.5, 0.5, HBNumberCreate(0.5)), "0.5 0.5 0.5");
}
