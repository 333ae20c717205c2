#pragma once

#include "Host/Text/HTFont.h"

extern HBClass kHTAttributedStringClass;

enum class HTAlignment { Natural, Left, Right, Center, Justified }; // natural: as the text runs

// What becomes of a line that is wider than its frame. Without a word about it all of it is shown.
enum class HTLineBreaking { Wrap, None, TruncateStart, TruncateEnd, TruncateMiddle };

struct HTParagraphStyle {
    HTAlignment alignment = HTAlignment::Natural;
    HTLineBreaking lineBreaking = HTLineBreaking::Wrap;
    bool operator==(const HTParagraphStyle&) const = default;
};

// Text whose parts have fonts and paragraph styles. Without a font a part has Helvetica with 12
// units to the em, and a paragraph takes the style of its beginning. Equal by value.
struct HTAttributedString : HBObject {
    static constexpr HBClass& kClass = kHTAttributedStringClass;

    // Text with the same font and style throughout, up to the next such part.
    struct Part {
        int64_t start;
        HBRef<HTFont> font;
        HTParagraphStyle style;
    };

    const HBRef<HBString> string;
    const std::vector<Part>& parts() const { return list; } // at least one, in order

    void setFont(const HBRef<HTFont>& font, HBRange range);
    void setParagraphStyle(const HTParagraphStyle& style, HBRange range);

protected:
    HTAttributedString(HBString* string, HTFont* font, const HTParagraphStyle& style)
        : string(string ? HBStringCreateCopy(string) : HBRef<HBString>(""_hb))
        , list{{0, font, style}}
    {
    }
    HTAttributedString(const HTAttributedString& other)
        : HBObject()
        , string(other.string)
        , list(other.list)
    {
    }

private:
    template <class Change> void change(HBRange range, Change&& change);
    size_t split(int64_t position);

    std::vector<Part> list;
};

HBRef<HTAttributedString> HTAttributedStringCreate(
    const HBRef<HBString>& string, const HBRef<HTFont>& font, const HTParagraphStyle& style = {});
HBRef<HTAttributedString> HTAttributedStringCreateCopy(const HTAttributedString* string);
