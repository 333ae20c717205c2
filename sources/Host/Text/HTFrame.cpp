/*
 * Lays out attributed text with Pango and turns it into lines of placed glyphs. Setter does all
 * its work in its constructor: it gives each paragraph a layout of its own, stacks their lines
 * downwards and leaves lines and size to be read. HTFrameCreate keeps the lines that fit the
 * height, turns their origins to count from the bottom and exchanges Pango's fonts for HTFont
 * objects. The lock of Pango is held while Setter runs and again when its fonts are released, but
 * not in between, because making an HTFont takes it too.
 */
#include "Host/Text/HTFrame.h"

#include "Host/Graphics/HGContext.h"
#include "Host/Text/HTPangoInternal.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <mutex>
#include <string>

constinit HBClass kHTFrameClass{.name = "HTFrame"};

namespace {

// The glyphs of a line before their fonts have become objects.
struct Run {
    // A reference of its own, since the layout that chose the font is gone once its paragraph is
    // set.
    HTPangoRef<PangoFont> font;
    std::vector<HTGlyph> glyphs;
};
struct Line {
    HGPoint origin; // y down from the top of the text
    // The lower edge, also from the top of the text. HTFrameCreate holds it against the height of
    // the frame.
    double bottom;
    std::vector<Run> runs;
};

double units(int pangoUnits)
{
    return double(pangoUnits) / PANGO_SCALE;
}

// Sets one paragraph after the other. The lock of Pango is held.
class Setter {
public:
    // Without a width, lines break only where the text says so.
    Setter(const HTAttributedString* string, PangoContext* context, double width)
        : text(string->string->text())
        , context(context)
        , width(width)
    {
        // Parts start at UTF-16 units, Pango wants UTF-8 bytes. A lead byte counts one unit, or
        // two from 0xF0 on, where UTF-16 needs a surrogate pair; continuation bytes count none. In
        // "é😀a" unit 3 is byte 6, the "a". Both counters run on from part to part, so the parts
        // must come in ascending order.
        size_t byte = 0;
        int64_t unit = 0;
        for (const HTAttributedString::Part& part : string->parts()) {
            for (; unit < part.start; byte++)
                unit +=
                    (uint8_t(text[byte]) & 0xC0) != 0x80 ? 1 + (uint8_t(text[byte]) >= 0xF0) : 0;
            // The count is reached right after a lead byte, so the rest of that character is still
            // to be skipped.
            while (byte < text.size() && (uint8_t(text[byte]) & 0xC0) == 0x80)
                byte++;
            parts.push_back({byte, &part});
        }
        // The separator belongs to neither paragraph: "a\r\nb" gives an end of 1 and a next start
        // of 3. Empty text sets no line at all, and a separator at the very end adds no empty line
        // after it.
        for (size_t start = 0; start < text.size();) {
            int end, next;
            pango_find_paragraph_boundary(
                text.data() + start, int(text.size() - start), &end, &next);
            setParagraph(start, start + size_t(end));
            start += size_t(next);
        }
    }

    std::vector<Line> lines;
    HGSize size;

private:
    struct Part {
        size_t start; // in bytes
        const HTAttributedString::Part* part;
    };

    void setParagraph(size_t start, size_t end)
    {
        HTPangoRef<PangoLayout> layout(pango_layout_new(context));
        pango_layout_set_text(layout.get(), text.data() + start, int(end - start));
        // The last part that begins at or before the paragraph. With parts at 0, 5 and 9, a
        // paragraph at 7 finds 9 and steps back to 5. One part has to start at 0, or there would
        // be nothing to step back to.
        auto first = std::prev(std::find_if(
            parts.begin(), parts.end(), [=](const Part& part) { return part.start > start; }));
        // The style at the start of the paragraph holds for all of it; those of later parts are
        // not looked at.
        const HTParagraphStyle& style = first->part->style;
        pango_layout_set_font_description(layout.get(), describe(*first).get()); // of an empty line
        HTPangoRef<PangoAttrList> attributes(pango_attr_list_new());
        // Otherwise Pango may show a hyphen where it breaks a word, which the text doesn't have.
        pango_attr_list_insert(attributes.get(), pango_attr_insert_hyphens_new(false));
        for (auto part = first; part != parts.end() && part->start < end; ++part) {
            PangoAttribute* font = pango_attr_font_desc_new(describe(*part).get());
            // Attributes count from the start of the paragraph. A part from byte 5 to 9 in a
            // paragraph at 7 gets 0 to 2.
            font->start_index = guint(std::max(part->start, start) - start);
            font->end_index = part + 1 == parts.end() ? G_MAXUINT : guint(part[1].start - start);
            pango_attr_list_insert(attributes.get(), font);
        }
        pango_layout_set_attributes(layout.get(), attributes.get());
        fit(layout.get(), style);

        HTPangoRef<PangoLayoutIter> line(pango_layout_get_iter(layout.get()));
        // Taken once, because the layout measures all its lines from its own top while addLine
        // moves size.height on.
        double top = size.height;
        do
            addLine(line.get(), style.alignment, top);
        while (pango_layout_iter_next_line(line.get()));
    }

    static HTPangoRef<PangoFontDescription> describe(const Part& part)
    {
        const HTFont* font = part.part->font;
        return font ? HTPangoCreateFontDescription(font->name->utf8(), font->size)
                    : HTPangoCreateFontDescription("Helvetica", 12);
    }

    // Returning early leaves the layout without a width, so that it doesn't wrap. A negative width
    // becomes 0, since Pango would take it for no limit. With an ellipsis and no height set, Pango
    // makes a single line of the paragraph.
    void fit(PangoLayout* layout, const HTParagraphStyle& style) const
    {
        if (!std::isfinite(width) || style.lineBreaking == HTLineBreaking::None)
            return;
        // Rounded up, so that text doesn't break within its own width.
        pango_layout_set_width(
            layout, int(std::clamp(std::ceil(width * PANGO_SCALE), 0., double(INT32_MAX / 2))));
        pango_layout_set_wrap(layout, PANGO_WRAP_WORD_CHAR);
        pango_layout_set_justify(layout, style.alignment == HTAlignment::Justified);
        switch (style.lineBreaking) {
        case HTLineBreaking::TruncateStart:
            return pango_layout_set_ellipsize(layout, PANGO_ELLIPSIZE_START);
        case HTLineBreaking::TruncateEnd:
            return pango_layout_set_ellipsize(layout, PANGO_ELLIPSIZE_END);
        case HTLineBreaking::TruncateMiddle:
            return pango_layout_set_ellipsize(layout, PANGO_ELLIPSIZE_MIDDLE);
        default:
            return;
        }
    }

    void addLine(PangoLayoutIter* at, HTAlignment alignment, double top)
    {
        PangoLayoutLine* line = pango_layout_iter_get_line_readonly(at);
        PangoRectangle box;
        pango_layout_iter_get_line_extents(at, nullptr, &box);
        bool isToTheLeft = pango_layout_line_get_resolved_direction(line) == PANGO_DIRECTION_RTL;
        // What the line leaves free. A line of 150 in a width of 200 leaves 50: centred it starts
        // at 25, to the right at 50. Text from right to left goes to the right unless Left or
        // Center is asked for.
        double room = std::isfinite(width) ? width - units(box.width) : 0, left = 0;
        if (alignment == HTAlignment::Center)
            left = room / 2;
        else if (alignment == HTAlignment::Right || (alignment != HTAlignment::Left && isToTheLeft))
            left = room;
        size.width = std::max(size.width, units(box.width));
        size.height = top + units(box.y + box.height);
        lines.push_back({{left, top + units(pango_layout_iter_get_baseline(at))}, size.height, {}});

        // Carried through the runs, which Pango lists in the order they are seen, so each goes on
        // where the one before ended.
        double x = 0;
        for (GSList* run = line->runs; run; run = run->next)
            addRun(static_cast<PangoGlyphItem*>(run->data), lines.back(), x);
    }

    // Blanks without a shape have no glyph. For characters that no font has, all fonts have number
    // 0.
    static void addRun(const PangoGlyphItem* item, Line& line, double& x)
    {
        PangoFont* font = item->item->analysis.font;
        Run run{HTPangoRef<PangoFont>(PANGO_FONT(g_object_ref(font))), {}};
        for (int i = 0; i < item->glyphs->num_glyphs; i++) {
            const auto& [glyph, geometry, attributes] = item->glyphs->glyphs[i];
            // An offset shifts the glyph alone, not those after it. Pango's y points down, that of
            // the place up.
            HGPoint place{x + units(geometry.x_offset), -units(geometry.y_offset)};
            // Before the test for an empty glyph, so that blanks take their room although they are
            // left out.
            x += units(geometry.width);
            bool isMissing = glyph & PANGO_GLYPH_UNKNOWN_FLAG;
            if (glyph != PANGO_GLYPH_EMPTY)
                run.glyphs.push_back({isMissing ? uint16_t(0) : uint16_t(glyph), nullptr, place});
        }
        line.runs.push_back(std::move(run));
    }

    std::string_view text;
    PangoContext* context;
    double width;
    std::vector<Part> parts;
};

} // namespace

static constexpr double kUnlimited = std::numeric_limits<double>::infinity();

HGSize HTAttributedStringGetSize(const HTAttributedString* string)
{
    std::lock_guard lock(kHTPangoLock);
    PangoContext* context = HTPangoGetContext();
    return context ? Setter(string, context, kUnlimited).size : HGSize();
}

static std::vector<Line> setLines(const HTAttributedString* string, double width)
{
    std::lock_guard lock(kHTPangoLock);
    PangoContext* context = HTPangoGetContext();
    return context ? Setter(string, context, width).lines : std::vector<Line>();
}

// Pango has each font once.
static HTFont* findFont(HTFrame* frame, PangoFont* font)
{
    for (const HBRef<HTFont>& known : frame->fonts) {
        if (known->pangoFont() == font)
            return known;
    }
    // The frame's reference keeps the returned pointer valid; when the vector grows, only the
    // references move.
    return frame->fonts.emplace_back(HTFontCreateWithPangoFont(font));
}

HBRef<HTFrame> HTFrameCreate(const HTAttributedString* string, double width, double height)
{
    auto frame = HBCreate<HTFrame>();
    std::vector<Line> lines = setLines(string, width);
    for (Line& line : lines) {
        constexpr double kRounding = 0.5 / PANGO_SCALE;
        // The tolerance of half a Pango unit lets a frame of just the measured height keep its
        // last line. Later lines lie lower still, so the first that doesn't fit ends the loop.
        if (line.bottom > height + kRounding)
            break;
        HTLine& result = frame->lines.emplace_back();
        // In a frame 100 high, a baseline 12 below the top lies 88 above the bottom.
        result.origin = {line.origin.x, height - line.origin.y};
        for (Run& run : line.runs) {
            HTFont* font = findFont(frame, run.font.get());
            for (HTGlyph& glyph : run.glyphs) {
                glyph.font = font;
                result.glyphs.push_back(glyph);
            }
        }
    }
    std::lock_guard lock(kHTPangoLock); // under which their fonts go
    // Emptied by hand, because the vector was declared before the lock and would outlive it.
    lines.clear();
    return frame;
}

// The frame gets the measured size, so nothing is cut for want of room, but only the first line is
// drawn. Its origin isn't added, as the given place is already the left end of the baseline.
void HTDrawText(HBString* text, HTFont* font, HGPoint place, HGContext* context)
{
    auto string = HTAttributedStringCreate(text, font, {.lineBreaking = HTLineBreaking::None});
    HGSize size = HTAttributedStringGetSize(string);
    auto frame = HTFrameCreate(string, size.width, size.height);
    if (frame->lines.empty())
        return;
    for (const HTGlyph& glyph : frame->lines[0].glyphs) {
        // Saved and restored for each glyph, or the shifts would add up.
        context->save();
        context->concatenate({.tx = place.x + glyph.place.x, .ty = place.y + glyph.place.y});
        context->addPath(HTFontCreateGlyphPath(glyph.font, glyph.number).get());
        context->fillPath();
        context->restore();
    }
}
