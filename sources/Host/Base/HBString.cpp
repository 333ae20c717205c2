/*
 * Creates, searches, converts and edits text that is stored as valid UTF-8 but measured in UTF-16
 * units. Creation checks or converts the input first and then passes it to makeString, which puts
 * the object and its bytes in one block. Positions from callers go through placeOf, which turns
 * units into byte offsets. A mutable string edits its buffer and then calls changed, since the
 * inherited readers see only the pointer and the counts set there. Splitting and number parsing
 * work on plain views and need no string object.
 */
#include "Host/Base/HBString.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBUnicode.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <glib.h>

static bool equalStrings(const HBObject* a, const HBObject* b)
{
    auto first = static_cast<const HBString*>(a);
    auto second = static_cast<const HBString*>(b);
    return first->length() == second->length() && first->text() == second->text();
}

static size_t hashString(const HBObject* string)
{
    return HBStringGetHash(static_cast<const HBString*>(string));
}

static HBRef<HBString> describeString(const HBObject* string)
{
    return HBStringCreateCopy(static_cast<const HBString*>(string));
}

constinit HBClass kHBStringClass{
    .name = "HBString",
    .equal = equalStrings,
    .hash = hashString,
    .copyDescription = describeString,
    .typeID = kHBStringTypeID,
};

constinit HBClass kHBMutableStringClass{.name = "HBMutableString", .base = &kHBStringClass};

size_t HBStringGetHash(const HBString* string)
{
    // Relaxed order is enough: the bytes of an immutable string do not change, so threads that
    // race here store the same number. A text whose hash really is 0 is simply computed again each
    // time.
    size_t hash = string->hash.load(std::memory_order_relaxed);
    if (!hash) {
        hash = HBHashBytes(string->bytes, string->byteCount);
        if (string->typeID() == kHBStringTypeID) // a mutable one is hashed anew
            string->hash.store(hash, std::memory_order_relaxed);
    }
    return hash;
}

namespace {

// Its bytes lie behind it in the same block.
struct InlineString : HBString {
    InlineString(std::string_view text, int64_t units)
    {
        // The copy starts at the first byte behind the object, so the block must have been made
        // with text.size() + 1 spare bytes, as makeString does. The inner copy returns the number
        // of bytes copied, which is the index of the closing zero: 3 for "abc".
        auto copy = reinterpret_cast<char*>(this + 1);
        copy[text.copy(copy, text.size())] = 0;
        bytes = copy;
        byteCount = text.size();
        unitCount = units;
    }
    size_t tailSize() const { return byteCount + 1; }
};

} // namespace

// From text that is known to be valid.
static HBRef<HBString> makeString(std::string_view text, int64_t units)
{
    return HBCreateWithTail<InlineString>(text.size() + 1, text, units);
}

// For callers that do not know the unit count; it costs one more pass over the text.
static HBRef<HBString> makeString(std::string_view text)
{
    return makeString(text, HBFindValidPart(text).units);
}

HBRef<HBString> HBStringCreate(std::string_view utf8)
{
    HBValidPart valid = HBFindValidPart(utf8);
    // The valid part is a prefix, so the text is valid as a whole only when that prefix is as long
    // as the text.
    return valid.bytes == utf8.size() ? makeString(utf8, valid.units) : nullptr;
}

HBRef<HBString> HBStringCreateCopy(const HBString* string)
{
    if (!HBCast<HBMutableString>(string))
        return const_cast<HBString*>(string);
    // A mutable string gets a snapshot. Its text is already valid and its units are counted, so
    // neither is done again.
    return makeString(string->text(), string->length());
}

// 0x80 to 0x9F; the rest is the same as in Unicode. Five bytes have no character and keep their
// number, as in browsers: so any bytes are a text, also those of another system's code.
static constexpr char16_t kWindows1252[32] = {0x20AC, 0x81, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020,
    0x2021, 0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x8D, 0x017D, 0x8F, 0x90, 0x2018, 0x2019,
    0x201C, 0x201D, 0x2022, 0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D, 0x017E,
    0x0178};

static HBRef<HBString> createWithWindows1252(std::string_view bytes)
{
    std::string text;
    for (char byte : bytes) {
        // By way of uint8_t, since a plain char may be signed and 0x80 would then become a huge
        // number. For example byte 0x93 takes entry 19 of the table, 0x201C.
        char32_t character = uint8_t(byte);
        if (character >= 0x80 && character < 0xA0)
            character = kWindows1252[character - 0x80];
        HBAppendCharacter(text, character);
    }
    return makeString(text);
}

// In this machine's byte order unless a mark says otherwise.
static HBRef<HBString> createWithUTF16Bytes(std::string_view bytes)
{
    if (bytes.size() % 2)
        return nullptr;
    std::u16string units(bytes.size() / 2, 0);
    // Copied rather than cast, because the bytes may lie at an odd address.
    std::memcpy(units.data(), bytes.data(), bytes.size());
    // The mark is 0xFEFF; read as 0xFFFE it shows that the text has the other byte order. Swapping
    // turns the mark itself into 0xFEFF too, so the test below finds it in both cases and drops
    // that one unit.
    if (units.starts_with(0xFFFE)) {
        for (char16_t& unit : units)
            unit = char16_t(unit << 8 | unit >> 8);
    }
    return HBStringCreateWithUTF16(std::u16string_view(units).substr(units.starts_with(0xFEFF)));
}

HBRef<HBString> HBStringCreateWithBytes(const void* bytes, size_t length, HBEncoding encoding)
{
    std::string_view text(static_cast<const char*>(bytes), length);
    switch (encoding) {
    case HBEncoding::UTF8:
        return HBStringCreate(text);
    case HBEncoding::ASCII:
        // In ASCII each byte is one unit, so the length serves as the unit count.
        return std::ranges::all_of(text, [](char c) { return uint8_t(c) < 0x80; })
            ? makeString(text, int64_t(length))
            : nullptr;
    case HBEncoding::Windows1252:
        return createWithWindows1252(text);
    case HBEncoding::UTF16:
        return createWithUTF16Bytes(text);
    }
    return nullptr;
}

// False when there was half a surrogate pair; U+FFFD stands for it.
static bool appendUTF16(std::string& text, std::u16string_view units)
{
    bool valid = true;
    for (size_t i = 0; i < units.size(); i++) {
        char32_t character = units[i];
        if (character >= 0xD800 && character < 0xE000) {
            char32_t next = i + 1 < units.size() ? units[i + 1] : 0;
            bool pair = character < 0xDC00 && next >= 0xDC00 && next < 0xE000;
            // Each half carries ten bits: 0xD83D and 0xDE00 give 0x3D << 10 | 0x200 = 0xF600, and
            // with 0x10000 added U+1F600. Anything but a high half followed by a low one becomes
            // U+FFFD, and only the one unit is used up.
            character = pair ? 0x10000 + ((character & 0x3FF) << 10 | (next & 0x3FF)) : 0xFFFD;
            valid &= pair;
            i += pair;
        }
        HBAppendCharacter(text, character);
    }
    return valid;
}

HBRef<HBString> HBStringCreateWithUTF16(std::u16string_view units)
{
    std::string text;
    text.reserve(units.size());
    // The input's size is the right count: a pair became one character of two units, and all else
    // one character of one unit.
    return appendUTF16(text, units) ? makeString(text, int64_t(units.size())) : nullptr;
}

namespace {

// A character of a text, by the unit at which it begins.
struct Place {
    size_t byte;
    int64_t unit;
};

} // namespace

// The character that a position lies in, or the nearer end of the text.
static Place placeOf(const HBString* string, int64_t position)
{
    position = std::clamp<int64_t>(position, 0, string->length());
    // Here units and bytes coincide; other text is walked from its start, which takes time in
    // proportion to the position.
    if (string->isASCII())
        return {size_t(position), position};
    const char* start = string->utf8();
    const char* at = start;
    int64_t unit = 0;
    while (unit < position) {
        const char* next = at;
        int64_t nextUnit = unit + HBUnitCount(HBNextCharacter(next));
        // The position is the second half of a pair, so the walk stays at the pair's beginning. In
        // a text of "a", U+1F600 and "b", position 2 gives byte 1 and unit 1, as the next step
        // would lead to unit 3.
        if (nextUnit > position)
            break;
        at = next;
        unit = nextUnit;
    }
    return {size_t(at - start), unit};
}

// The bytes of a range, held within the text.
static std::string_view textInRange(const HBString* string, HBRange range)
{
    int64_t end;
    // A length such as INT64_MAX, meant as "to the end", may overflow the sum; placeOf then brings
    // the end back to the text's. A negative length counts as 0.
    if (__builtin_add_overflow(range.location, std::max<int64_t>(range.length, 0), &end))
        end = INT64_MAX;
    // Both ends move back to the beginning of a pair they fall into. So a range that starts inside
    // a pair and ends behind it takes in the whole pair, and one that ends inside a pair leaves it
    // out.
    size_t first = placeOf(string, range.location).byte;
    return string->text().substr(first, placeOf(string, end).byte - first);
}

HBRef<HBString> HBStringCreateSubstring(const HBString* string, HBRange range)
{
    // The units are counted afresh, since the range may have been cut or moved and its length need
    // not be that of the piece.
    return makeString(textInRange(string, range));
}

char16_t HBString::unitAt(int64_t index) const
{
    if (index < 0 || index >= unitCount)
        return 0;
    Place place = placeOf(this, index);
    const char* at = bytes + place.byte;
    char32_t character = HBNextCharacter(at);
    if (character < 0x10000)
        return char16_t(character);
    character -= 0x10000;
    // placeOf gives the unit at which the pair begins, so an index that differs from it asks for
    // the low half. U+1F600 less 0x10000 is 0xF600, which makes 0xD83D and 0xDE00.
    return char16_t(index == place.unit ? 0xD800 | character >> 10 : 0xDC00 | (character & 0x3FF));
}

std::u16string HBString::utf16() const
{
    std::u16string units;
    units.reserve(size_t(unitCount));
    for (const char* at = bytes; at != bytes + byteCount;) {
        char32_t character = HBNextCharacter(at);
        if (character >= 0x10000) {
            units += char16_t(0xD800 | (character - 0x10000) >> 10);
            // The low ten bits are the same with or without the 0x10000, so it need not be taken
            // off here.
            character = 0xDC00 | (character & 0x3FF);
        }
        units += char16_t(character);
    }
    return units;
}

int64_t HBString::find(std::string_view text, int64_t from) const
{
    // A start exactly at the end is allowed, and finds an empty text there. A negative one is held
    // at 0 by placeOf.
    if (from > unitCount)
        return kHBNotFound;
    Place start = placeOf(this, from);
    size_t found = this->text().find(text, start.byte);
    if (found == std::string_view::npos)
        return kHBNotFound;
    // The search yields a byte offset; the units between the start and the match are counted to
    // turn it into a position.
    return start.unit + HBFindValidPart(this->text().substr(start.byte, found - start.byte)).units;
}

bool HBString::contains(std::string_view text) const
{
    return this->text().find(text) != std::string_view::npos;
}

// One form for all cases of a letter, the same in every language.
static char32_t foldCase(char32_t character)
{
    if (character < 0x80)
        return character >= 'A' && character <= 'Z' ? character + 32 : character;
    // Upper case first, so that letters which share a capital meet: both small sigmas become the
    // capital one and then the same small one.
    return g_unichar_tolower(g_unichar_toupper(character));
}

// The end of `prefix` in the text from `at` on, or null when it does not begin with it.
static const char* skipIgnoringCase(const char* at, const char* end, std::string_view prefix)
{
    // Goes character by character, since two cases of a letter may differ in their number of
    // bytes. Both texts must be valid UTF-8, which the callers check for the prefix. An empty
    // prefix matches at once.
    for (const char* other = prefix.data(); other != prefix.data() + prefix.size();) {
        if (at == end || foldCase(HBNextCharacter(at)) != foldCase(HBNextCharacter(other)))
            return nullptr;
    }
    return at;
}

int64_t HBString::findIgnoringCase(std::string_view text, int64_t from) const
{
    if (from > unitCount || HBFindValidPart(text).bytes != text.size())
        return kHBNotFound;
    Place place = placeOf(this, from);
    const char* end = bytes + byteCount;
    int64_t unit = place.unit;
    for (const char* at = bytes + place.byte;; unit += HBUnitCount(HBNextCharacter(at))) {
        // The match is tried before the test for the end, so that an empty text is found even at
        // the end. The test must in turn come before the loop's step, which would read a character
        // beyond the text.
        if (skipIgnoringCase(at, end, text))
            return unit;
        if (at == end)
            return kHBNotFound;
    }
}

bool HBString::equalsIgnoringCase(std::string_view text) const
{
    const char* end = bytes + byteCount;
    // A prefix that ends where the text ends is the whole text; a null for no match never equals
    // the end.
    return HBFindValidPart(text).bytes == text.size() && skipIgnoringCase(bytes, end, text) == end;
}

int HBString::compare(const HBString* other) const
{
    // Bytes are compared as unsigned, and in UTF-8 that order is the order of code points.
    int order = text().compare(other->text());
    return (order > 0) - (order < 0);
}

// The character as one byte, or the loss byte.
static char encodeCharacter(char32_t character, HBEncoding encoding, char loss)
{
    if (character < 0x80)
        return char(character);
    if (encoding != HBEncoding::Windows1252)
        return loss;
    if (character >= 0xA0 && character < 0x100)
        return char(character);
    // The position in the table gives the byte back: 0x20AC is entry 0 and becomes 0x80. The five
    // entries without a character of their own map to themselves, so decoded bytes return
    // unchanged.
    auto found = std::ranges::find(kWindows1252, character);
    return found == std::end(kWindows1252) ? loss : char(0x80 + (found - kWindows1252));
}

std::string HBStringEncode(const HBString* string, HBEncoding encoding, char loss)
{
    std::string_view text = string->text();
    if (encoding == HBEncoding::UTF8)
        return std::string(text);
    if (encoding == HBEncoding::UTF16) {
        std::u16string units = string->utf16();
        // Written in this machine's byte order and without a mark.
        return {reinterpret_cast<const char*>(units.data()), units.size() * sizeof(char16_t)};
    }
    std::string encoded;
    encoded.reserve(text.size());
    for (const char* at = text.data(); at != text.data() + text.size();)
        encoded += encodeCharacter(HBNextCharacter(at), encoding, loss);
    return encoded;
}

std::vector<std::string_view> HBSplit(
    std::string_view text, std::string_view separator, bool keepEmpty)
{
    std::vector<std::string_view> pieces;
    for (;;) {
        // An empty separator gives the whole text as one piece; find would report it at 0 again
        // and again and the loop would not end. The pieces are views and live no longer than the
        // text they came from.
        size_t end = separator.empty() ? text.npos : text.find(separator);
        std::string_view piece = text.substr(0, end);
        if (keepEmpty || !piece.empty())
            pieces.push_back(piece);
        if (end == text.npos)
            return pieces;
        text.remove_prefix(end + separator.size());
    }
}

std::optional<std::pair<std::string_view, std::string_view>> HBSplitAtFirst(
    std::string_view text, std::string_view separator)
{
    size_t at = text.find(separator);
    if (at == text.npos)
        return std::nullopt;
    return std::pair(text.substr(0, at), text.substr(at + separator.size()));
}

HBRef<HBArray> HBStringCreateArrayBySeparating(
    const HBString* string, std::string_view separator, bool keepEmpty)
{
    std::vector<HBRef<HBObject>> pieces;
    for (std::string_view piece : HBSplit(string->text(), separator, keepEmpty))
        pieces.push_back(makeString(piece));
    return HBArrayCreateWithVector(std::move(pieces));
}

HBRef<HBString> HBStringCreateByJoining(const HBArray* strings, std::string_view separator)
{
    std::string joined;
    for (int64_t i = 0; i < strings->count(); i++) {
        if (i)
            joined += separator;
        joined += HBCopyDescription(strings->at(i))->text();
    }
    // Checked as a whole, because the separator may be any bytes; null if the result is not valid.
    // The members need not be strings, as their descriptions are joined.
    return HBStringCreate(joined);
}

std::string_view HBLastWord(std::string_view text)
{
    auto isInWord = [&](size_t at) { // bytes of letters beyond ASCII all count as letters
        return at < text.size() && (uint8_t(text[at]) >= 0x80 || g_ascii_isalnum(text[at]));
    };
    size_t end = text.size();
    while (end && !isInWord(end - 1))
        end--;
    size_t start = end;
    // A dot belongs to the word only between two word characters, so "a..b" gives "b". For a dot
    // at the very start, start - 2 wraps to a huge index, which isInWord rejects by its bounds
    // check.
    while (start && (isInWord(start - 1) || (text[start - 1] == '.' && isInWord(start - 2))))
        start--;
    return text.substr(start, end - start);
}

bool HBCharacterIsWhitespace(char32_t character)
{
    return character == ' ' || character == '\t';
}

bool HBCharacterIsAlphanumeric(char32_t character)
{
    return g_unichar_isalnum(character) || g_unichar_ismark(character);
}

HBRef<HBString> HBStringCreateByTrimmingWhitespace(const HBString* string)
{
    std::string_view text = string->text();
    size_t first = text.find_first_not_of(" \t");
    if (first == text.npos)
        return ""_hb;
    // Cutting at a space or tab cannot split a character, as these bytes occur in UTF-8 only as
    // themselves. In "  ab " the first is 2 and the last 3, which leaves 3 + 1 - 2 = 2 bytes.
    return makeString(text.substr(first, text.find_last_not_of(" \t") + 1 - first));
}

HBRef<HBString> HBStringCreateLowercase(const HBString* string)
{
    std::string lower;
    std::string_view text = string->text();
    lower.reserve(text.size());
    for (const char* at = text.data(); at != text.data() + text.size();)
        HBAppendCharacter(lower, g_unichar_tolower(HBNextCharacter(at)));
    return makeString(lower);
}

int64_t HBString::integerValue() const
{
    return HBParseInteger(text());
}

double HBString::doubleValue() const
{
    return HBParseDouble(text());
}

// The first character of a number, with its "-" but without a "+": std::from_chars knows none.
static const char* startOfNumber(std::string_view text)
{
    auto at = text.data(), end = at + text.size();
    while (at != end && (*at == ' ' || (*at >= '\t' && *at <= '\r')))
        at++;
    // "+5" starts at the 5, but a lone "+" and "+-5" stay at the plus, which from_chars then
    // refuses; otherwise "+-5" would be read as -5.
    return at != end && *at == '+' && at + 1 != end && at[1] != '-' ? at + 1 : at;
}

int64_t HBParseInteger(std::string_view text, const char** end)
{
    const char* start = startOfNumber(text);
    int64_t value = 0;
    auto [stop, failure] = std::from_chars(start, text.data() + text.size(), value);
    // from_chars leaves the value alone when it fails, so text without a number gives 0, and one
    // that is too large is held at the nearer limit here. It still moves past all the digits, and
    // `end` points behind them.
    if (failure == std::errc::result_out_of_range)
        value = *start == '-' ? INT64_MIN : INT64_MAX;
    if (end)
        *end = failure == std::errc::invalid_argument ? text.data() : stop;
    return value;
}

double HBParseDouble(std::string_view text, const char** end)
{
    const char* start = startOfNumber(text);
    const char* limit = text.data() + text.size();
    // Looks behind the minus, so that "-inf" is refused like "inf". A lone "." passes the test
    // below but fails in from_chars, which leaves 0 and the text's start.
    const char* digits = start != limit && *start == '-' ? start + 1 : start;
    double value = 0;
    const char* stop = text.data();
    // Words such as "info" and "nancy" begin with what from_chars takes for a number.
    if (digits != limit && (*digits == '.' || (*digits >= '0' && *digits <= '9'))) {
        auto result = std::from_chars(start, limit, value);
        if (result.ec != std::errc::invalid_argument)
            stop = result.ptr;
        // In this case from_chars gives no value, so GLib decides: "1e999" becomes infinity. It
        // needs a closing zero, hence the copy of just the number, and it ignores the locale.
        if (result.ec == std::errc::result_out_of_range) // infinite, or too small
            value = g_ascii_strtod(std::string(start, stop).c_str(), nullptr);
    }
    if (end)
        *end = stop;
    return value;
}

// Must follow each change of the buffer, which may have moved its bytes. The hash needs no reset,
// since HBStringGetHash does not store it for a mutable string.
void HBMutableString::changed(int64_t units)
{
    bytes = buffer.c_str();
    byteCount = buffer.size();
    unitCount = units;
}

void HBMutableString::append(std::string_view utf8)
{
    HBValidPart valid = HBFindValidPart(utf8);
    // Calls itself once more at most, as the repaired text is valid.
    if (valid.bytes != utf8.size())
        return append(HBMakeValid(utf8));
    buffer.append(utf8);
    changed(unitCount + valid.units);
}

void HBMutableString::appendUnits(std::u16string_view units)
{
    // Halves without a partner go in as U+FFFD, one unit each, so the count below holds for them
    // too. A pair split over two calls becomes two such characters.
    appendUTF16(buffer, units);
    changed(unitCount + int64_t(units.size()));
}

void HBMutableString::insert(int64_t location, std::string_view utf8)
{
    replace({location, 0}, utf8);
}

void HBMutableString::replace(HBRange range, std::string_view utf8)
{
    HBValidPart valid = HBFindValidPart(utf8);
    if (valid.bytes != utf8.size())
        return replace(range, HBMakeValid(utf8));
    std::string_view old = textInRange(this, range);
    // Counted from the bytes that really go, not from range.length, which may reach beyond the
    // text. This must come before the buffer changes, because `old` is a view into it.
    int64_t units = unitCount - HBFindValidPart(old).units + valid.units;
    // Even an empty `old` points to its place in the text, which is how insert finds where to put
    // the new bytes.
    buffer.replace(size_t(old.data() - bytes), old.size(), utf8);
    changed(units);
}

void HBMutableString::replaceAll(std::string_view found, std::string_view replacement)
{
    // An empty text would be found at 0 each time and the rest would never shrink.
    if (found.empty() || !contains(found))
        return;
    std::string result;
    std::string_view rest = text();
    while (auto pieces = HBSplitAtFirst(rest, found)) {
        // Collected apart from the buffer, into which `rest` still points. Replacements are not
        // searched again: "aa" with "a" replaced by "ab" gives "abab".
        result.append(pieces->first).append(replacement);
        rest = pieces->second;
    }
    set(result.append(rest));
}

void HBMutableString::set(std::string_view utf8)
{
    replace({0, unitCount}, utf8);
}

HBRef<HBMutableString> HBMutableStringCreate(std::string_view utf8)
{
    auto string = HBCreate<HBMutableString>();
    // Through append, so that bytes which are not valid are replaced, where HBStringCreate would
    // return null.
    string->append(utf8);
    return string;
}
