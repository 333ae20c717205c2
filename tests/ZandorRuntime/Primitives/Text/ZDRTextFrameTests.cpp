/*
 * Lays out text in a frame and checks that lines refer to shared glyphs, then builds meshes from
 * frames that hold nothing.
 */
#include "ZandorRuntime/Primitives/Text/ZDRTextFrame.h"

#include "LogLines.h"

#include <gtest/gtest.h>

static HBRef<ZDRTextFrame> createFrame(HBString* text)
{
    auto font = HTFontCreate("DejaVu Sans"_hb, 36);
    auto string = HTAttributedStringCreate(text, font);
    return ZDRTextFrameCreate(HTFrameCreate(string, 1000, 1000).get(), {});
}

TEST(ZDRTextFrame, HasTheShapeOfEachLetterOnce)
{
    auto frame = createFrame("ABA\nB"_hb);
    ASSERT_EQ(frame->lines.size(), 2);
    const ZDRTextLine* line = frame->lines[0];
    ASSERT_EQ(ZDRTextLineGetGlyphCount(line), 3);
    EXPECT_EQ(ZDRTextLineGetGlyphAtIndex(line, 0), ZDRTextLineGetGlyphAtIndex(line, 2));
    // Both letters are stored once for the whole frame, although B stands on two lines.
    EXPECT_EQ(frame->glyphs.size(), 2);
    // The first advance of each line is zero, so the second line does not go on where the first
    // one ended.
    EXPECT_EQ(ZDRTextLineGetAdvances(line)[0], HGPoint());
    EXPECT_EQ(ZDRTextLineGetAdvances(frame->lines[1])[0], HGPoint());
    EXPECT_TRUE(HBCopyDescription(ZDRTextLineGetGlyphAtIndex(line, 0))
                    ->equals("<ZDRGlyph 'A' in 'DejaVu Sans'>"));
}

TEST(ZDRTextFrame, GivesAMeshForNoTextAndNoneWithoutAFrame)
{
    LogLines log;
    // A frame without text is valid and gives an empty mesh in silence, while a null frame gives
    // no mesh and one line in the log.
    auto mesh = ZDRMeshCreateText(ZDRTextFrameCreate(nullptr, {}).get(), {}, false, {});
    EXPECT_EQ(ZDRMeshGetElementsCount(mesh), 0);
    EXPECT_TRUE(log.take().empty());
    EXPECT_FALSE(ZDRMeshCreateText(nullptr, {}, false, {}));
    EXPECT_EQ(log.take().size(), 1);
}
