#pragma once

#include "Host/Text/HTAttributedString.h"

extern HBClass kHTFrameClass;

struct HTGlyph {
    uint16_t number;
    HTFont* font;  // kept by the frame
    HGPoint place; // from the left end of the baseline
};

struct HTLine {
    HGPoint origin; // the left end of the baseline, from the lower left corner of the frame
    std::vector<HTGlyph> glyphs; // as they are seen, from left to right
};

// Text that has been laid out. Lines begin at the top; those that would reach below the frame are
// left out.
struct HTFrame : HBObject {
    static constexpr HBClass& kClass = kHTFrameClass;

    std::vector<HTLine> lines;
    std::vector<HBRef<HTFont>> fonts;
};

HBRef<HTFrame> HTFrameCreate(const HTAttributedString* string, double width, double height);

// What the text takes when only its own line breaks break it.
HGSize HTAttributedStringGetSize(const HTAttributedString* string);

// One line of black text, from the left end of its baseline.
void HTDrawText(HBString* text, HTFont* font, HGPoint place, HGContext* context);
