#pragma once

#include "Host/Base/HBString.h"
#include "Host/Graphics/HGPath.h"

struct HGContext;
struct _PangoFont;

extern HBClass kHTFontClass;

// A font at a size in units to the em. One that the machine lacks is drawn with what it puts in the
// place, but keeps its name. Equal by value.
struct HTFont : HBObject {
    static constexpr HBClass& kClass = kHTFontClass;

    const HBRef<HBString> name; // with the style, as "DejaVu Serif Bold"
    const double size;

    // What draws it. Null on a machine without fonts.
    _PangoFont* pangoFont() const { return font; }

protected:
    HTFont(HBString* name, double size, _PangoFont* owned)
        : name(name)
        , size(size)
        , font(owned)
    {
    }

private:
    _PangoFont* font;
};

HBRef<HTFont> HTFontCreate(const HBRef<HBString>& name, double size);

// The outlines of a glyph, which may cross. Empty for blanks and pictures.
HBRef<HGPath> HTFontCreateGlyphPath(const HTFont* font, uint16_t glyph);
HBRef<HBString> HTFontCopyGlyphName(const HTFont* font, uint16_t glyph);
HBRef<HBString> HTFontCopyFullName(const HTFont* font); // of the font that is drawn
