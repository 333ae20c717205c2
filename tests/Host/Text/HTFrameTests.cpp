/*
 * Lays out short texts and compares glyphs, lines and positions with numbers from the tables of
 * DejaVu Sans, which must be installed along with its bold and serif relatives. An attributed
 * string carries fonts and paragraph styles for ranges of a text, and a frame breaks it into lines
 * of placed glyphs. The font and lay helpers make these with one size, 36, so that kA, kB and
 * kLineHeight hold in most layout tests. The font tests cover substitutes, odd sizes and what
 * happens after hundreds of other fonts.
 */
#include "Host/Text/HTFrame.h"

#include "StoredFiles.h"
#include "TemporaryFolder.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

static HBRef<HTFont> font(HBString* name = "DejaVu Sans"_hb)
{
    return HTFontCreate(name, 36);
}

// From the font's own tables, 2048 units to the em.
static constexpr double kA = 1401 / 2048. * 36, kB = 1405 / 2048. * 36;
// Ascent and descent together: 2384 / 2048 * 36 is about 41.9.
static constexpr double kLineHeight = (1901 + 483) / 2048. * 36;

static HBRef<HTFrame> lay(HBString* text, HTParagraphStyle style, double width, double height)
{
    return HTFrameCreate(HTAttributedStringCreate(text, font().get(), style).get(), width, height);
}

// One number for each line, so a comparison checks the number of lines too.
static std::vector<size_t> glyphCounts(const HTFrame* frame)
{
    std::vector<size_t> counts;
    for (const HTLine& line : frame->lines)
        counts.push_back(line.glyphs.size());
    return counts;
}

TEST(HTFont, AnswersToTheNameAskedFor)
{
    auto missing = HTFontCreate("No Such Font Bold"_hb, 12);
    // A substitute draws the glyphs, but the font keeps the name asked for. Equality goes by that
    // name and the size, not by the substitute, which may be the same for several names.
    EXPECT_TRUE(missing->name->equals("No Such Font Bold"));
    EXPECT_FALSE(HTFontCreateGlyphPath(missing, 40)->elements().empty());
    EXPECT_TRUE(HBEqual(missing, HTFontCreate("No Such Font Bold"_hb, 12).get()));
    EXPECT_FALSE(HBEqual(missing, HTFontCreate("No Such Font Bold"_hb, 13).get()));
    EXPECT_FALSE(HBEqual(missing, HTFontCreate("No Such Font"_hb, 12).get()));
}

TEST(HTFont, GivesTheOutlinesOfGlyphs)
{
    auto sans = font(), bold = HTFontCreate("DejaVu Sans Bold"_hb, 36);
    // This 36 is the number of the glyph A, not the size. Outlines come in the size of the font,
    // so a height of 1493 units becomes 26.2.
    HGRect box = HTFontCreateGlyphPath(sans, 36)->boundingBox();
    EXPECT_NEAR(box.x, 16 / 2048. * 36, 0.01);
    EXPECT_NEAR(box.height, 1493 / 2048. * 36, 0.01);
    EXPECT_TRUE(HTFontCopyGlyphName(sans, 36)->equals("A"));
    EXPECT_TRUE(HTFontCopyFullName(sans)->equals("DejaVu Sans"));
    EXPECT_TRUE(HTFontCopyFullName(bold)->equals("DejaVu Sans Bold"));
    EXPECT_TRUE(HTFontCreateGlyphPath(sans, 3)->elements().empty()); // the blank
    EXPECT_TRUE(HTFontCreateGlyphPath(sans, 65535)->elements().empty());
}

TEST(HTFont, HasAnySize)
{
    for (double size : {0., -1., 1e-30, 1e30, double(NAN), double(INFINITY)}) {
        auto odd = HTFontCreate("DejaVu Sans"_hb, size);
        // A height that is not a number fails here too, since no comparison with it is true.
        EXPECT_LT(HTFontCreateGlyphPath(odd, 36)->boundingBox().height, 1e5);
    }
}

// Colours.ttf has a picture of this face and no outline. Fonts are looked for once in a process.
TEST(HTFontAlone, HasOutlinesWhereAnotherOneHasPictures)
{
    TemporaryFolder folder;
    // Includes the system's settings, so the usual fonts stay available beside the stored one.
    auto settings = folder.write("fonts.conf",
        "<fontconfig><include>/etc/fonts/fonts.conf</include><dir>" + storedFile("Host/Text")
            + "</dir></fontconfig>");
    // Has to be set before the first search for fonts. The test therefore needs a process in which
    // no other test has looked for one.
    setenv("FONTCONFIG_FILE", settings.c_str(), true);
    auto frame = lay("😀"_hb, {}, 100, 100);
    ASSERT_EQ(glyphCounts(frame), std::vector<size_t>{1});
    const HTGlyph& face = frame->lines[0].glyphs[0];
    EXPECT_FALSE(HTFontCreateGlyphPath(face.font, face.number)->elements().empty());
}

TEST(HTFont, StaysTheSameAfterHundredsOfOthers)
{
    auto kept = font();
    auto outline = HTFontCreateGlyphPath(kept, 36)->boundingBox();
    // Enough sizes to push older entries out of a limited store. The kept font must still give its
    // outline, equal a new one and serve for a layout.
    for (int size = 1; size <= 600; size++)
        HTFontCreate("DejaVu Sans"_hb, size);
    EXPECT_EQ(HTFontCreateGlyphPath(kept, 36)->boundingBox(), outline);
    EXPECT_TRUE(HBEqual(kept, font()));
    auto frame = lay("AB"_hb, {}, 1000, 1000);
    EXPECT_EQ(glyphCounts(frame), std::vector<size_t>{2});
}

// Each takes 20 KB.
TEST(HTFont, ForgetsHundredsOfNames)
{
    auto first = HTFontCreate("No Such Font"_hb, 12);
    for (int i = 0; i < 600; i++)
        HTFontCreate(HBStringCreate("Font " + std::to_string(i) + "x"), 12);
    // A different Pango font for the same name shows that the first was dropped from the store and
    // looked up anew.
    EXPECT_NE(HTFontCreate("No Such Font"_hb, 12)->pangoFont(), first->pangoFont());
}

TEST(HTAttributedString, KeepsFontsAndStylesOfParts)
{
    auto sans = font(), serif = font("DejaVu Serif"_hb);
    auto string = HTAttributedStringCreate("0123456789"_hb, sans),
         copy = HTAttributedStringCreateCopy(string);
    EXPECT_TRUE(HBEqual(string, copy));
    // Ranges are start and length. The serif covers 2 to 4, and the style runs from 4 and is cut
    // at the end of the text. Changes of either begin a part, hence 0, 2, 4 and 5.
    string->setFont(serif, {2, 3});
    string->setParagraphStyle({HTAlignment::Right}, {4, 100});
    std::vector<int64_t> starts;
    for (const auto& part : string->parts())
        starts.push_back(part.start);
    EXPECT_EQ(starts, (std::vector<int64_t>{0, 2, 4, 5}));
    EXPECT_FALSE(HBEqual(string, copy));

    // Restores the whole text with a new font object, so the strings are equal by the value of
    // their fonts and not by identity.
    string->setFont(font().get(), {0, 10}); // an equal one
    string->setParagraphStyle({}, {0, 10});
    EXPECT_TRUE(HBEqual(string, copy));
    // Without a font, the text must still take up some width.
    EXPECT_GT(HTAttributedStringGetSize(HTAttributedStringCreate("A"_hb, nullptr).get()).width, 5);
    // A range behind the end and an empty one inside the text both change nothing.
    string->setFont(serif, {20, 5});
    string->setFont(serif, {3, 0});
    EXPECT_TRUE(HBEqual(string, copy));
}

TEST(HTFrame, SetsLinesFromTheTop)
{
    auto string = HTAttributedStringCreate("AB\n\nB\n"_hb, font().get());
    HGSize size = HTAttributedStringGetSize(string);
    EXPECT_NEAR(size.width, kA + kB, 0.01);
    EXPECT_NEAR(size.height, 3 * kLineHeight, 0.1); // the last break ends its line

    auto frame = HTFrameCreate(string, 100, 200);
    ASSERT_EQ(glyphCounts(frame), (std::vector<size_t>{2, 0, 1}));
    // Heights grow upwards, so the first baseline lies one ascent, about 33.4, below the top at
    // 200.
    EXPECT_NEAR(frame->lines[0].origin.y, 200 - 1901 / 2048. * 36, 0.1);
    EXPECT_NEAR(frame->lines[2].origin.y, frame->lines[0].origin.y - 2 * kLineHeight, 0.1);
    EXPECT_NEAR(frame->lines[0].glyphs[1].place.x, kA, 0.01);
    EXPECT_EQ(frame->lines[0].glyphs[0].number, 36);
    EXPECT_EQ(glyphCounts(HTFrameCreate(string, size.width, size.height).get()).size(), 3);
    // One unit too little drops the last line as a whole; it is not shown cut off.
    EXPECT_EQ(glyphCounts(HTFrameCreate(string, size.width, size.height - 1).get()).size(), 2);
    EXPECT_EQ(glyphCounts(lay(""_hb, {}, 100, 100).get()).size(), 0);
}

TEST(HTFrame, BreaksAndAlignsLines)
{
    using enum HTAlignment;
    using enum HTLineBreaking;
    struct Case {
        HBString* text;
        HTParagraphStyle style;
        double width;
        std::vector<size_t> glyphCounts;
        double left;
    };
    // Two B take 49.4 of the width of 60 and three would take 74.1, so lines break after two, even
    // inside a word. The blank at a break is not among the glyphs. Set right, the line starts at
    // 60 - 49.4 = 10.6. Natural alignment follows the direction of the text and moves the Hebrew
    // letter to the right edge, while Left keeps it at 0.
    const Case cases[] = {
        {"BB BB"_hb, {Natural, Wrap}, 60, {2, 2}, 0},
        {"BB"_hb, {Left, Wrap}, 60, {2}, 0},
        {"BB"_hb, {Right, Wrap}, 60, {2}, 60 - 2 * kB},
        {"BB"_hb, {Center, Wrap}, 60, {2}, 30 - kB},
        {"BBBBB"_hb, {Natural, Wrap}, 60, {2, 2, 1}, 0}, // without hyphens
        {"BBBBB"_hb, {Natural, None}, 60, {5}, 0},
        {"\u05D0"_hb, {Left, Wrap}, 60, {1}, 0}, // the Hebrew alef
        {"\u05D0"_hb, {Natural, Wrap}, 60, {1}, 60 - 1369 / 2048. * 36},
    };
    for (const Case& each : cases) {
        auto frame = lay(each.text, each.style, each.width, 1000);
        EXPECT_EQ(glyphCounts(frame), each.glyphCounts) << each.text->utf8();
        EXPECT_NEAR(frame->lines[0].origin.x, each.left, 0.01) << each.text->utf8();
    }
}

TEST(HTFrame, TruncatesLinesWithAnEllipsis)
{
    // Laid out alone, the character tells its glyph number, so none has to be written down here.
    uint16_t ellipsis = lay("\u2026"_hb, {}, 100, 100)->lines[0].glyphs[0].number;
    auto numbers = [](HTLineBreaking breaking) {
        std::vector<uint16_t> numbers;
        // The seven letters do not fit into 4.5 widths of a B. Three of them stay beside the
        // ellipsis, and the line must not wrap.
        auto frame = lay("ABBBBBC"_hb, {.lineBreaking = breaking}, 4.5 * kB, 100);
        EXPECT_EQ(frame->lines.size(), 1);
        for (const HTGlyph& glyph : frame->lines[0].glyphs)
            numbers.push_back(glyph.number);
        return numbers;
    };
    uint16_t a = 36, b = 37, c = 38;
    EXPECT_EQ(numbers(HTLineBreaking::TruncateStart), (std::vector{ellipsis, b, b, c}));
    EXPECT_EQ(numbers(HTLineBreaking::TruncateEnd), (std::vector{a, b, b, ellipsis}));
    EXPECT_EQ(numbers(HTLineBreaking::TruncateMiddle), (std::vector{a, b, ellipsis, c}));
}

TEST(HTFrame, ListsGlyphsAsTheyAreSeen)
{
    // Mem follows alef, and is seen to the left of it.
    auto frame = lay("\u05D0\u05DE\tB\uFFFE"_hb, {HTAlignment::Left, HTLineBreaking::None}, 0, 100);
    const auto& glyphs = frame->lines[0].glyphs;
    ASSERT_EQ(glyphs.size(), 4); // a tab is a gap
    uint16_t mem = lay("\u05DE"_hb, {}, 100, 100)->lines[0].glyphs[0].number;
    EXPECT_EQ(std::count_if(glyphs.begin(), glyphs.end(),
                  [](const HTGlyph& glyph) { return glyph.number == 0; }),
        1); // what no font has
    auto at = std::find_if(
        glyphs.begin(), glyphs.end(), [=](const HTGlyph& glyph) { return glyph.number == mem; });
    ASSERT_NE(at, glyphs.end());
    // The list goes from left to right, so the entry after mem is the alef, which comes before it
    // in the text.
    EXPECT_LT(at->place.x, at[1].place.x);
}

// Each font that Pango has taken in place of the one asked for is an object once.
TEST(HTFrame, KeepsTheFontsOfItsGlyphs)
{
    // DejaVu Sans has no glyph for the ideograph in the middle, so another font may step in there.
    // The A and the B around it must still share one font object, which makes two at most.
    auto frame = lay("A\u4E00B"_hb, {}, 1000, 100);
    EXPECT_LE(frame->fonts.size(), 2);
    EXPECT_EQ(frame->lines[0].glyphs[0].font, frame->lines[0].glyphs.back().font);
}
