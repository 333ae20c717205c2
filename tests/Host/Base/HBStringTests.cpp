/*
 * Pins down how strings behave at their edges: positions count UTF-16 units although the text is
 * given and returned as UTF-8, bad input yields null, and ranges outside the text are clamped.
 * Most tests walk a table of inputs with expected results. The mutable string is checked by random
 * edits next to a std::u16string, and by copies that must keep their text and hash when the
 * original changes.
 */
#include "Host/Base/HBString.h"

#include "GermanLocale.h"
#include "Host/Base/HBArray.h"
#include "Host/Base/HBRandom.h"

#include <gtest/gtest.h>

#include <cmath>

using std::string_literals::operator""s;
using std::string_view_literals::operator""sv;

TEST(HBString, CountsInUTF16Units)
{
    auto text = HBStringCreate("a😀é");
    EXPECT_EQ(text->length(), 4);
    EXPECT_EQ(text->utf16(), u"a😀é");
    const char16_t units[] = {u'a', 0xD83D, 0xDE00, 0x00E9, 0};
    // The emoji takes two units, so the length is 4, and index 4 is already past the end, where
    // the answer is 0 as it is for -1.
    for (int i = 0; i < 5; i++)
        EXPECT_EQ(text->unitAt(i), units[i]) << i;
    EXPECT_EQ(text->unitAt(-1), 0);
    EXPECT_EQ("a😀é"_hb->length(), 4);
    EXPECT_EQ(HBStringCreate("plain ASCII of some length")->unitAt(25), 'h');
}

TEST(HBString, IsMadeOnlyFromValidBytes)
{
    // Besides sequences cut short and stray bytes, these are overlong forms such as C0 80, the
    // surrogate ED A0 80, F4 90 80 80 beyond U+10FFFF, and a five-byte form.
    for (const char* bad : {"\xC3", "\x80", "\xC0\x80", "\xE0\x80\x80", "\xED\xA0\x80",
             "\xF0\x80\x80\x80", "\xF4\x90\x80\x80", "\xF8\x88\x80\x80\x80", "long and valid\xE9",
             "\xE2\x82", "\xF0\x9F\x98", "\xC3("})
        EXPECT_FALSE(HBStringCreate(bad)) << bad;
    EXPECT_FALSE(HBStringCreateWithUTF16({u"\xDE00\xD83D", 2}));
    EXPECT_FALSE(HBStringCreateWithBytes("\xE9", 1, HBEncoding::ASCII));
    // Three bytes cannot be whole UTF-16 units.
    EXPECT_FALSE(HBStringCreateWithBytes("abc", 3, HBEncoding::UTF16));
}

TEST(HBString, ConvertsBetweenEncodings)
{
    struct Case {
        HBEncoding encoding;
        std::string bytes, text;
    };
    // Texts with a zero byte need the s suffix, or they would end there. UTF-16 is written low
    // byte first, so 3D D8 is the unit 0xD83D. Byte 81 of Windows-1252 becomes U+0081 and has to
    // come back as the same byte.
    const Case cases[] = {
        {HBEncoding::UTF8, "caf\xC3\xA9", "café"},
        {HBEncoding::ASCII, "a\0b"s, "a\0b"s},
        {HBEncoding::Windows1252, "\x80 caf\xE9 \x81 \x9F", "€ café \u0081 Ÿ"},
        {HBEncoding::UTF16, "a\0\x3D\xD8\0\xDE"s, "a😀"},
    };
    for (const Case& expected : cases) {
        SCOPED_TRACE(expected.text);
        auto text = HBStringCreateWithBytes(
            expected.bytes.data(), expected.bytes.size(), expected.encoding);
        ASSERT_TRUE(text);
        EXPECT_EQ(text->text(), expected.text);
        EXPECT_EQ(HBStringEncode(text, expected.encoding, '?'), expected.bytes);
    }
    // The byte order mark FE FF switches to high byte first and is not part of the text.
    EXPECT_EQ(HBStringCreateWithBytes("\xFE\xFF\0a", 4, HBEncoding::UTF16)->text(), "a");
    // A character of two units is replaced by one substitute, not two.
    EXPECT_EQ(HBStringEncode("😀"_hb, HBEncoding::ASCII, ' '), " ");
    EXPECT_EQ(HBStringEncode("€ to Ω"_hb, HBEncoding::Windows1252, '?'), "\x80 to ?");
}

struct FindCase {
    const char *text, *wanted;
    int64_t from, exact, ignoringCase;
};

TEST(HBString, FindsTextFromAPosition)
{
    // Results are in UTF-16 units from the start of the text, not from the given position: after
    // the emoji and a space, "SketchUp" is at 3. A start past the end finds nothing. The Greek
    // case needs the final sigma to match a capital one.
    const FindCase cases[] = {
        {"one two one", "one", 0, 0, 0},
        {"one two one", "one", 1, 8, 8},
        {"one two one", "one", 9, -1, -1},
        {"one two one", "one", 99, -1, -1},
        {"😀 SketchUp", "sketchup", 0, -1, 3},
        {"😀 é É", "É", 2, 5, 3},
        {"ΟΔΟΣ", "οδος", 0, -1, 0},
        {"ab", "abc", 0, -1, -1},
    };
    for (const FindCase& expected : cases) {
        SCOPED_TRACE(expected.text);
        auto text = HBStringCreate(expected.text);
        EXPECT_EQ(text->find(expected.wanted, expected.from), expected.exact);
        EXPECT_EQ(text->findIgnoringCase(expected.wanted, expected.from), expected.ignoringCase);
    }
}

TEST(HBString, ComparesByCodePointOrIgnoringCase)
{
    EXPECT_EQ("a"_hb->compare("b"_hb), -1);
    EXPECT_EQ("b"_hb->compare("a"_hb), 1);
    EXPECT_EQ("a"_hb->compare(HBStringCreate("a").get()), 0);
    EXPECT_EQ("\uFF5E"_hb->compare("😀"_hb), -1); // by UTF-16 units it would be the other way
    EXPECT_TRUE("Été.DAE"_hb->equalsIgnoringCase("éTÉ.dae"));
    EXPECT_FALSE("dae"_hb->equalsIgnoringCase("da"));
    EXPECT_FALSE("da"_hb->equalsIgnoringCase("dae"));
}

TEST(HBString, CutsOutRangesWithoutBreakingCharacters)
{
    struct Case {
        HBRange range;
        const char* piece;
    };
    // The emoji fills units 1 and 2. An end of a range that falls between them moves back to 1:
    // {0, 2} loses the emoji and {2, 2} gains it whole. {-1, 2} covers -1 and 0, which leaves "a".
    // With INT64_MAX as the length, location plus length would overflow if simply added.
    const Case cases[] = {{{0, 1}, "a"}, {{1, 2}, "😀"}, {{3, 9}, "é"}, {{-1, 2}, "a"}, {{9, 1}, ""},
        {{0, 2}, "a"}, {{2, 2}, "😀é"}, {{1, INT64_MAX}, "😀é"}};
    for (const Case& expected : cases)
        EXPECT_EQ(HBStringCreateSubstring("a😀é"_hb, expected.range)->text(), expected.piece);
}

TEST(HBString, SplitsAndJoins)
{
    using Pieces = std::vector<std::string_view>;
    EXPECT_EQ(HBSplit("a\n", "\n"), (Pieces{"a", ""}));
    // Four dashes are two separators with an empty piece between them. Empty pieces are kept
    // unless the third argument is false.
    EXPECT_EQ(HBSplit("a--b----c", "--"), (Pieces{"a", "b", "", "c"}));
    EXPECT_EQ(HBSplit("/a//b/", "/", false), (Pieces{"a", "b"}));
    EXPECT_EQ(HBSplit("", ","), (Pieces{""}));
    EXPECT_EQ(HBSplitAtFirst("a.b.c", "."), std::pair("a"sv, "b.c"sv));
    EXPECT_FALSE(HBSplitAtFirst("abc", "."));

    auto pieces = HBStringCreateArrayBySeparating("é, b, "_hb, ", ");
    ASSERT_EQ(pieces->count(), 3);
    EXPECT_EQ(pieces->at<HBString>(0)->text(), "é");
    EXPECT_EQ(HBStringCreateByJoining(pieces, "+")->text(), "é+b+");
}

TEST(HBString, KnowsItsLastWord)
{
    // Punctuation is stripped from the ends of a word but kept inside it, so "(0.3.108)." gives
    // "0.3.108". Text without a word gives an empty one.
    const std::pair<const char*, const char*> cases[] = {{"Google SketchUp 7.0.10247", "7.0.10247"},
        {"Blender 2.49b ", "2.49b"}, {"Blender (0.3.108).", "0.3.108"}, {"SketchUp Pro", "Pro"},
        {"été", "été"}, {".5", "5"}, {" -", ""}, {"", ""}};
    for (auto [text, word] : cases)
        EXPECT_EQ(HBLastWord(text), word) << text;
}

TEST(HBString, KnowsKindsOfCharacters)
{
    // The loop also reaches the literal's terminating zero, the one character here that must not
    // count.
    for (char32_t c : U"aZ09éß中٣\u0301")
        EXPECT_EQ(HBCharacterIsAlphanumeric(c), c != 0) << uint32_t(c);
    for (char32_t c : {U'_', U' ', U'-', U'\n', U'€', U'😀'})
        EXPECT_FALSE(HBCharacterIsAlphanumeric(c)) << uint32_t(c);
    EXPECT_EQ(HBStringCreateByTrimmingWhitespace("\t a b\n "_hb)->text(), "a b\n");
    EXPECT_EQ(HBStringCreateByTrimmingWhitespace(" \t"_hb)->text(), "");
    EXPECT_EQ(HBStringCreateLowercase("ÉTÉ-中 A😀Z"_hb)->text(), "été-中 a😀z");
}

struct NumberTextCase {
    const char* text;
    int64_t integer;
    double real;
    int64_t used; // bytes of the double
};

TEST(HBString, ReadsLeadingNumbers)
{
    const double infinity = HUGE_VAL;
    // The used bytes include leading white space: three of it and seven of "-7.25e1" make 10. An
    // exponent without digits is left unread, so "1e" uses 1. Integers stop at the point or the e,
    // and are held at the limits of int64_t when too large. Hexadecimal, "nan" and "inf" are not
    // numbers here.
    const NumberTextCase cases[] = {
        {"12", 12, 12, 2},
        {" \t\n-7.25e1 apples", -7, -72.5, 10},
        {"+3.5", 3, 3.5, 4},
        {"2.49b", 2, 2.49, 4},
        {".5", 0, .5, 2},
        {"5.", 5, 5, 2},
        {"1e", 1, 1, 1},
        {"0x10", 0, 0, 1},
        {"9223372036854775808", INT64_MAX, 0x1p63, 19},
        {"-9999999999999999999", INT64_MIN, -1e19, 20},
        {"1e999", 1, infinity, 5},
        {"-1e999", -1, -infinity, 6},
        {"1e-999", 1, 0, 6},
        {"", 0, 0, 0},
        {" ", 0, 0, 0},
        {"-", 0, 0, 0},
        {"+-1", 0, 0, 0},
        {"- 1", 0, 0, 0},
        {"nancy", 0, 0, 0},
        {"info", 0, 0, 0},
        {"1,5", 1, 1, 1},
    };
    for (const NumberTextCase& expected : cases) {
        SCOPED_TRACE(expected.text);
        auto text = HBStringCreate(expected.text);
        EXPECT_EQ(text->integerValue(), expected.integer);
        EXPECT_EQ(text->doubleValue(), expected.real);
        const char* end;
        HBParseDouble(text->text(), &end);
        EXPECT_EQ(end - text->utf8(), expected.used);
    }
}

TEST(HBString, ReadsNumbersAlikeInEveryLocale)
{
    GermanLocale locale;
    EXPECT_EQ(HBStringCreate("0.5")->doubleValue(), 0.5);
    EXPECT_EQ(HBParseDouble("1.5e999"), HUGE_VAL);
}

// Against the same edits of a plain UTF-16 text.
TEST(HBMutableString, EditsAtUTF16Positions)
{
    auto text = HBMutableStringCreate();
    std::u16string model;
    HBRandom random;
    // No piece has a character of two units, so a random position cannot fall inside one.
    const char16_t* pieces[] = {u"", u"a", u"é", u"中文", u"plain text"};
    for (int i = 0; i < 2000; i++) {
        std::u16string piece = pieces[random.next() % 5];
        // One more than the size allows the very end, while a greater position would make
        // std::u16string throw. The length may reach past the end, where both sides have to stop.
        int64_t location = random.next() % int64_t(model.size() + 1);
        int64_t length = random.next() % 8;
        text->replace({location, length}, HBStringCreateWithUTF16(piece)->text());
        model.replace(size_t(location), size_t(length), piece);
        ASSERT_EQ(text->length(), int64_t(model.size()));
        ASSERT_EQ(text->utf16(), model);
    }
}

TEST(HBMutableString, AppendsInsertsAndReplaces)
{
    auto text = HBMutableStringCreate("one two");
    text->insert(3, ",");
    // The argument is the text that is being changed. The result is "one, twoone, two", which the
    // next two calls turn into 12 units and an emoji of 2.
    text->append(text);
    text->replaceAll("two", "2");
    text->appendUnits(u"😀");
    EXPECT_EQ(text->text(), "one, 2one, 2😀");
    EXPECT_EQ(text->length(), 14);
    text->remove({1, 11});
    EXPECT_EQ(text->text(), "o😀");
    // Replacing an empty text changes nothing, and the invalid byte appended next becomes U+FFFD.
    text->replaceAll("", "x");
    text->append("\xFF");
    EXPECT_EQ(text->text(), "o😀\uFFFD");
}

TEST(HBMutableString, ACopyStaysAsItIs)
{
    auto text = HBMutableStringCreate("before");
    size_t hash = HBHash(text);
    auto copy = HBStringCreateCopy(text);
    text->set("after");
    EXPECT_EQ(copy->text(), "before");
    EXPECT_EQ(HBHash(copy), hash);
    // The hash was already asked for before the change, so a remembered value must not survive
    // set().
    EXPECT_EQ(HBHash(text), HBHash("after"_hb));
    EXPECT_TRUE(HBEqual(text, "after"_hb));
    EXPECT_EQ(HBStringCreateCopy(copy), copy);
}
