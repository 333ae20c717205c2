/*
 * Turns laid out lines of text into glyph shapes and those into one mesh. ZDRTextFrameCreate walks
 * the host's lines and makes each glyph through the cache of the text, so letters that repeat
 * share one shape. ZDRMeshCreateText later builds one solid for each cached glyph and places it
 * wherever a line shows it.
 */
#include "ZandorRuntime/Primitives/Text/ZDRTextFrame.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Primitives/Text/ZDRShapeSolid.h"

#include <cassert>

static HBRef<HBString> copyGlyphDescription(const HBObject* object)
{
    auto glyph = static_cast<const ZDRGlyph*>(object);
    return HBStringCreateWithFormat("<ZDRGlyph '%@' in '%@'>",
        HTFontCopyGlyphName(glyph->font, glyph->glyph), HTFontCopyFullName(glyph->font));
}

constinit HBClass kZDRGlyphContextClass{
    .name = "ZDRGlyph", .base = &kZDRShapeContextClass, .copyDescription = copyGlyphDescription};
constinit HBClass kZDRTextLineContextClass{.name = "ZDRTextLine"};
constinit HBClass kZDRTextFrameContextClass{.name = "ZDRTextFrame"};

HBRef<ZDRGlyph> ZDRGlyphCreate(HTFont* font, uint16_t number, const ZDRShapeParameters& parameters)
{
    // The path comes from the font, so one in the parameters would be ignored.
    assert(!parameters.path);
    auto glyph = HBCreate<ZDRGlyph>();
    glyph->font = font;
    glyph->glyph = number;
    glyph->path = HTFontCreateGlyphPath(font, number);
    glyph->components = ZDRShapeBuildGlyphComponents(
        ZDRShapeBoundaryMakeWithHGPath(
            glyph->path, parameters.flatness, parameters.maxDiscretizedStraightLineLength),
        ZDRShapeGetChamferRadius(parameters));
    return glyph;
}

// Made for the first letter that shows it.
static ZDRGlyph* ZDRTextFrameGetCachedGlyph(
    ZDRTextFrame* text, HTFont* font, uint16_t number, const ZDRShapeParameters& parameters)
{
    // The key has only font and number, not the parameters. That is enough because
    // ZDRTextFrameCreate uses the same parameters for the whole text.
    HBRef<ZDRGlyph>& glyph = text->glyphs[{font, number}];
    if (!glyph)
        glyph = ZDRGlyphCreate(font, number, parameters);
    return glyph;
}

static HBRef<ZDRTextLine> ZDRTextLineCreateWithTextFrame(
    const HTLine& hostLine, ZDRTextFrame* text, const ZDRShapeParameters& parameters)
{
    auto line = HBCreate<ZDRTextLine>();
    line->origin = hostLine.origin;
    for (const HTGlyph& glyph : hostLine.glyphs) {
        line->glyphs.push_back(
            ZDRTextFrameGetCachedGlyph(text, glyph.font, glyph.number, parameters));
        // A place measured from the line's origin, not a width. Both lists grow together, so one
        // index fits both.
        line->advances.push_back(glyph.place);
    }
    return line;
}

HBRef<ZDRTextFrame> ZDRTextFrameCreate(HTFrame* frame, const ZDRShapeParameters& parameters)
{
    auto text = HBCreate<ZDRTextFrame>();
    text->frame = frame;
    // The text is still valid then, and a mesh can be asked of it.
    if (!frame)
        return text;
    for (const HTLine& line : frame->lines)
        text->lines.push_back(ZDRTextLineCreateWithTextFrame(line, text, parameters));
    return text;
}

int64_t ZDRTextLineGetGlyphCount(const ZDRTextLine* line)
{
    return int64_t(line->glyphs.size());
}

// The index is not checked: it must be at least 0 and less than the glyph count.
ZDRGlyph* ZDRTextLineGetGlyphAtIndex(const ZDRTextLine* line, int64_t index)
{
    return line->glyphs[size_t(index)];
}

const std::vector<HGPoint>& ZDRTextLineGetAdvances(const ZDRTextLine* line)
{
    return line->advances;
}

HBRef<ZDRMesh> ZDRMeshCreateText(const ZDRTextFrame* text, const ZDRShapeParameters& parameters,
    bool separateElements, HGPoint origin)
{
    if (!text) {
        ZDRLogErr(
            "ZDRMeshCreateTextFrame: ZDRTextFrameRef object is NULL, will create NULL mesh\n");
        return nullptr;
    }
    ZDRShapeSolidBuilder builder(parameters);
    // A map keeps its elements in place, so the pointers in placed stay valid. It has to live
    // until the mesh is made.
    std::map<const ZDRGlyph*, ZDRShapeSolid> solids;
    // With one glyph for each letter, "hello" takes four solids for five places.
    for (const auto& [key, glyph] : text->glyphs)
        solids.emplace(glyph.get(), builder.build(glyph->components));
    std::vector<ZDRPlacedSolid> placed;
    for (const HBRef<ZDRTextLine>& line : text->lines) {
        const auto& advances = ZDRTextLineGetAdvances(line);
        for (int64_t i = 0; i < ZDRTextLineGetGlyphCount(line); i++) {
            auto [x, y] = advances[size_t(i)];
            placed.push_back({&solids.at(ZDRTextLineGetGlyphAtIndex(line, i)),
                {origin.x + line->origin.x + x, origin.y + line->origin.y + y}});
        }
    }
    return ZDRMeshCreateWithSolids(builder, placed, separateElements);
}
