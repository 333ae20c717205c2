#pragma once

#include "Host/Text/HTFrame.h"
#include "ZandorRuntime/Primitives/ZDRShape.h"

#include <map>

extern HBClass kZDRGlyphContextClass;
extern HBClass kZDRTextLineContextClass;
extern HBClass kZDRTextFrameContextClass;

// The shape of a letter.
struct ZDRGlyph : ZDRShape {
    static constexpr HBClass& kClass = kZDRGlyphContextClass;

    HBRef<HTFont> font;
    uint16_t glyph = 0;
};

// Each glyph of a font once. The fonts belong to the host's frame.
using ZDRGlyphCache = std::map<std::pair<HTFont*, uint16_t>, HBRef<ZDRGlyph>>;

struct ZDRTextLine : HBObject {
    static constexpr HBClass& kClass = kZDRTextLineContextClass;

    HGPoint origin; // the left end of the baseline, from the lower left corner of the frame
    std::vector<HBRef<ZDRGlyph>> glyphs; // as they are seen
    std::vector<HGPoint> advances;       // of the glyphs, from the origin
};

// Laid out text whose letters are ready to become solids.
struct ZDRTextFrame : HBObject {
    static constexpr HBClass& kClass = kZDRTextFrameContextClass;

    HBRef<HTFrame> frame;
    std::vector<HBRef<ZDRTextLine>> lines;
    ZDRGlyphCache glyphs;
};

// The parameters have no path; that of the glyph takes its place.
HBRef<ZDRGlyph> ZDRGlyphCreate(HTFont* font, uint16_t glyph, const ZDRShapeParameters& parameters);
// Without a frame there are no lines.
HBRef<ZDRTextFrame> ZDRTextFrameCreate(HTFrame* frame, const ZDRShapeParameters& parameters);

int64_t ZDRTextLineGetGlyphCount(const ZDRTextLine* line);
ZDRGlyph* ZDRTextLineGetGlyphAtIndex(const ZDRTextLine* line, int64_t index);
const std::vector<HGPoint>& ZDRTextLineGetAdvances(const ZDRTextLine* line); // places of the glyphs

// All letters as solids, with the elements of a shape for all of them or, when separate, for each.
// Null, after an error log, without a text.
HBRef<ZDRMesh> ZDRMeshCreateText(const ZDRTextFrame* text, const ZDRShapeParameters& parameters,
    bool separateElements, HGPoint origin);
