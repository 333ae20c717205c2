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

HBRef<ZDRTextFrame> ZDRTextFrameCreate(HTFrame* frame, const ZDRShapeParameters& parameters)
{
    auto text = HBCreate<ZDRTextFrame>();
    text->frame = frame;
    for (const HTLine& hostLine : frame ? frame->lines : std::vector<HTLine>()) {
        auto line = HBCreate<ZDRTextLine>();
        line->origin = hostLine.origin;
        for (const HTGlyph& glyph : hostLine.glyphs) {
            HBRef<ZDRGlyph>& shape = text->glyphs[{glyph.font, glyph.number}];
            if (!shape)
                shape = ZDRGlyphCreate(glyph.font, glyph.number, parameters);
            line->glyphs.push_back(shape);
            line->places.push_back(glyph.place);
        }
        text->lines.push_back(std::move(line));
    }
    return text;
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
    std::map<const ZDRGlyph*, ZDRShapeSolid> solids;
    for (const auto& [key, glyph] : text->glyphs)
        solids.emplace(glyph.get(), builder.build(glyph->components));
    std::vector<ZDRPlacedSolid> placed;
    for (const HBRef<ZDRTextLine>& line : text->lines) {
        for (size_t i = 0; i < line->glyphs.size(); i++)
            placed.push_back({&solids.at(line->glyphs[i]),
                {origin.x + line->origin.x + line->places[i].x,
                    origin.y + line->origin.y + line->places[i].y}});
    }
    return ZDRMeshCreateWithSolids(builder, placed, separateElements);
}
