/*
 * Keeps the fonts and styles of a text as a sorted list of parts, each reaching to the start of
 * the next or the end of the text. Both setters go through change(), which splits parts at the
 * borders of the range, changes those between and joins neighbours that have become alike. That
 * makes the list the same however a state was reached, and equal() relies on it when it compares
 * part by part.
 */
#include "Host/Text/HTAttributedString.h"

#include <algorithm>

static bool equal(const HBObject* a, const HBObject* b)
{
    auto string = static_cast<const HTAttributedString*>(a);
    auto other = static_cast<const HTAttributedString*>(b);
    return string->string->equals(other->string)
        && std::equal(string->parts().begin(), string->parts().end(), other->parts().begin(),
            other->parts().end(),
            [](const HTAttributedString::Part& a, const HTAttributedString::Part& b) {
                return a.start == b.start && a.style == b.style && HBEqual(a.font, b.font);
            });
}

static size_t hash(const HBObject* object)
{
    // Texts that differ only in fonts or styles share a hash, and equal() tells them apart.
    return HBHash(static_cast<const HTAttributedString*>(object)->string);
}

static HBRef<HBString> copyDescription(const HBObject* object)
{
    return static_cast<const HTAttributedString*>(object)->string;
}

constinit HBClass kHTAttributedStringClass{
    .name = "HTAttributedString", .equal = equal, .hash = hash, .copyDescription = copyDescription};

HBRef<HTAttributedString> HTAttributedStringCreate(
    const HBRef<HBString>& string, const HBRef<HTFont>& font, const HTParagraphStyle& style)
{
    return HBCreate<HTAttributedString>(string, font, style);
}

HBRef<HTAttributedString> HTAttributedStringCreateCopy(const HTAttributedString* string)
{
    return HBCreate<HTAttributedString>(*string);
}

// The number of the part that begins there.
size_t HTAttributedString::split(int64_t position)
{
    auto next = std::find_if(
        list.begin(), list.end(), [=](const Part& part) { return part.start >= position; });
    if (position < string->length() && (next == list.end() || next->start > position)) {
        // There is a part before `next`, since the first one starts at 0 and would have been found
        // for position 0. At the end of the text nothing is inserted, and the result is the number
        // of parts.
        Part part = next[-1];
        part.start = position;
        next = list.insert(next, part);
    }
    return size_t(next - list.begin());
}

template <class Change> void HTAttributedString::change(HBRange range, Change&& change)
{
    // Cuts the range to the text without adding numbers that could overflow: 8 and 5 in a text of
    // 10 give 8 to 10.
    int64_t start = std::clamp<int64_t>(range.location, 0, string->length());
    int64_t end = start + std::clamp<int64_t>(range.length, 0, string->length() - start);
    if (start == end)
        return;
    // The start is split first, because an insertion at the end then leaves `i` valid. One part of
    // 10 units, changed from 3 to 6, becomes parts at 0, 3 and 6, with i = 1 and last = 2.
    for (size_t i = split(start), last = split(end); i < last; i++)
        change(list[i]);
    auto isSame = [](const Part& a, const Part& b) {
        return a.style == b.style && HBEqual(a.font, b.font);
    };
    // Of equal neighbours the first stays, and its start is right for the joined part.
    list.erase(std::unique(list.begin(), list.end(), isSame), list.end());
}

void HTAttributedString::setFont(const HBRef<HTFont>& font, HBRange range)
{
    change(range, [&](Part& part) { part.font = font; });
}

void HTAttributedString::setParagraphStyle(const HTParagraphStyle& style, HBRange range)
{
    change(range, [&style](Part& part) { part.style = style; });
}
