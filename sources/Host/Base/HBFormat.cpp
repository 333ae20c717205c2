/*
 * Formats text in the manner of printf, but with arguments that know their own kind, so a wrong
 * letter can't misread memory. HBFormatArguments copies plain text and hands each "%" to
 * parsePlaceholder; appendArgument then chooses a writer by the argument's kind, with the letter
 * deciding only the form. The writers build a prefix and a body, which appendPadded brings to the
 * width. One Arguments cursor runs through it all, so the order in which placeholders and "*" take
 * arguments matters.
 */
#include "Host/Base/HBFormat.h"

#include "Host/Base/HBUnicode.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>

namespace {

// %[flags][width][.precision][length letters]conversion
struct Placeholder {
    bool left = false, plus = false, blank = false, alternate = false, zeros = false;
    int width = 0;
    int precision = -1;  // not given
    char conversion = 0; // not known

    bool is(std::string_view conversions) const
    {
        return conversion && conversions.find(conversion) != conversions.npos;
    }
};

using Kind = HBFormatArgument::Kind;

// What is left of the list. A "*" takes its argument before the value: "%*d" with 5 and 42 gives
// 42 after three blanks.
struct Arguments {
    const HBFormatArgument* next;
    const HBFormatArgument* end;
};

} // namespace

static bool parseFlag(char flag, Placeholder& placeholder)
{
    switch (flag) {
    case '-':
        return placeholder.left = true;
    case '+':
        return placeholder.plus = true;
    case ' ':
        return placeholder.blank = true;
    case '#':
        return placeholder.alternate = true;
    // Flags are read before the width, so in "%05d" the 0 is a flag and the width is 5.
    case '0':
        return placeholder.zeros = true;
    }
    return false;
}

// A width or precision: digits, or the next argument for "*". Held at what a line can use.
static int parseCount(const char*& at, const char* end, Arguments& arguments)
{
    constexpr int64_t kMaximum = 1000;
    int64_t count = 0;
    if (at != end && *at == '*') {
        at++;
        if (arguments.next != arguments.end)
            count = arguments.next++->integer;
        // A "*" with no argument left counts as 0, and so does a negative one.
        return int(std::clamp<int64_t>(count, 0, kMaximum));
    }
    for (; at != end && *at >= '0' && *at <= '9'; at++)
        count = std::min(count * 10 + (*at - '0'), kMaximum);
    return int(count);
}

// Moves `at` from behind the "%" to behind the placeholder.
static Placeholder parsePlaceholder(const char*& at, const char* end, Arguments& arguments)
{
    // The length letters are skipped, since each argument carries its size. "%" is a conversion
    // too, which makes "%%" a placeholder.
    constexpr std::string_view kLengthLetters = "hlqLzjt", kConversions = "@scdiuxXopfeg%";
    Placeholder placeholder;
    while (at != end && parseFlag(*at, placeholder))
        at++;
    placeholder.width = parseCount(at, end, arguments);
    if (at != end && *at == '.')
        placeholder.precision = parseCount(++at, end, arguments);
    while (at != end && kLengthLetters.find(*at) != kLengthLetters.npos)
        at++;
    // An unknown letter is not passed over: the caller copies it later as plain text.
    if (at != end && kConversions.find(*at) != kConversions.npos)
        placeholder.conversion = *at++;
    return placeholder;
}

static size_t countCharacters(std::string_view text)
{
    // Counts each byte except the continuation bytes of UTF-8, 10xxxxxx, so "é" with its two bytes
    // counts once.
    return size_t(std::ranges::count_if(text, [](char c) { return (c & 0xC0) != 0x80; }));
}

// Zeros go between the prefix, which is a sign or "0x", and the digits.
static void appendPadded(std::string& result, const Placeholder& placeholder,
    std::string_view prefix, std::string_view body)
{
    // With width 6 and zeros, "-" and "42" take 3 places and the other 3 become zeros: "-00042". A
    // body wider than the field is not cut, and left alignment overrules zeros.
    size_t taken = prefix.size() + countCharacters(body);
    size_t missing = size_t(placeholder.width) > taken ? size_t(placeholder.width) - taken : 0;
    bool zeros = placeholder.zeros && !placeholder.left;
    if (!placeholder.left && !zeros)
        result.append(missing, ' ');
    result += prefix;
    if (zeros)
        result.append(missing, '0');
    result += body;
    if (placeholder.left)
        result.append(missing, ' ');
}

static void appendText(std::string& result, Placeholder placeholder, std::string_view text)
{
    // Declared out here because text may point into it until the end.
    std::string valid;
    if (HBFindValidPart(text).bytes != text.size())
        text = valid = HBMakeValid(text);
    // Precision counts characters, not bytes: "%.2s" makes "hé" of "héllo", which is three bytes.
    // The text is made valid first, so that each step covers a whole character.
    if (placeholder.precision >= 0) {
        const char* end = text.data();
        for (int i = 0; i < placeholder.precision && end != text.data() + text.size(); i++)
            HBNextCharacter(end);
        text = {text.data(), end};
    }
    placeholder.zeros = false;
    appendPadded(result, placeholder, {}, text);
}

static std::string_view signPrefix(const Placeholder& placeholder, bool negative)
{
    return negative ? "-" : placeholder.plus ? "+" : placeholder.blank ? " " : "";
}

// std::to_chars writes what printf does, but in no locale.
static void appendDouble(std::string& result, Placeholder placeholder, double value)
{
    char digits[1400]; // the largest double and the longest precision
    // The sign is written as a prefix, so that zeros can go behind it.
    double magnitude = std::abs(value);
    char* end = std::end(digits);
    if (placeholder.is("feg")) {
        auto format = placeholder.conversion == 'f' ? std::chars_format::fixed
            : placeholder.conversion == 'e'         ? std::chars_format::scientific
                                                    : std::chars_format::general;
        int precision = placeholder.precision < 0 ? 6 : placeholder.precision;
        end = std::to_chars(digits, end, magnitude, format, precision).ptr;
    } else {
        // For other letters, such as "%d" or "%@", the shortest digits that read back as the same
        // value: 0.1 gives "0.1". Precision has no effect here.
        end = std::to_chars(digits, end, magnitude).ptr;
    }
    // Infinity and NaN are padded with blanks, as zeros before "inf" would make no number.
    placeholder.zeros &= std::isfinite(value);
    // signbit also finds the minus of -0.0, which a comparison with 0 would miss.
    bool negative = std::signbit(value) && !std::isnan(value);
    appendPadded(result, placeholder, signPrefix(placeholder, negative), {digits, end});
}

static void appendCharacter(std::string& result, const Placeholder& placeholder, uint64_t code)
{
    // Surrogates and codes above 0x10FFFF are no characters and become U+FFFD.
    bool valid = code < 0xD800 || (code >= 0xE000 && code < 0x110000);
    std::string character;
    HBAppendCharacter(character, valid ? char32_t(code) : 0xFFFD);
    appendText(result, placeholder, character);
}

static void appendInteger(
    std::string& result, Placeholder placeholder, const HBFormatArgument& argument)
{
    // Keeps the bytes that the argument had: a 4-byte -1 in "%x" gives "ffffffff", not sixteen
    // digits. The size must be 1 to 8, since a shift by 64 is undefined.
    uint64_t bits = argument.natural & ~uint64_t(0) >> (64 - 8 * argument.size);
    if (placeholder.is("c"))
        return appendCharacter(result, placeholder, bits);

    bool withSign = argument.kind == Kind::Signed && !placeholder.is("uxXop");
    bool negative = withSign && argument.integer < 0;
    int base = placeholder.is("xXp") ? 16 : placeholder.is("o") ? 8 : 10;
    // Enough for 64 bits in octal, which take 22 digits.
    char digits[24];
    // Negating the unsigned value gives the magnitude even of the smallest int64_t, where negating
    // the signed one would overflow.
    auto end = std::to_chars(digits, std::end(digits), negative ? -argument.natural : bits, base);
    std::string body(digits, end.ptr);
    if (placeholder.is("X"))
        std::ranges::transform(body, body.begin(), [](char c) { return c < 'a' ? c : c - 32; });
    // Precision is the least number of digits and turns zero padding off: 42 gives "00042" in
    // "%.5d", and the same after three blanks in "%08.5d".
    if (placeholder.precision >= 0) {
        body.insert(0, std::max(size_t(placeholder.precision), body.size()) - body.size(), '0');
        placeholder.zeros = false;
    }
    // "%p" marks 0 too, as "0x0"; "#" marks only other numbers. A sign can't be lost to the mark,
    // because the hexadecimal letters never have one.
    bool marked = placeholder.is("p") || (placeholder.alternate && base == 16 && bits);
    auto sign = withSign ? signPrefix(placeholder, negative) : "";
    appendPadded(result, placeholder, marked ? "0x" : sign, body);
}

static void appendAddress(std::string& result, Placeholder placeholder, const void* address)
{
    // Makes an address hexadecimal with "0x" whatever letter was written.
    placeholder.conversion = 'p';
    appendInteger(result, placeholder, reinterpret_cast<uintptr_t>(address));
}

// An argument that the placeholder is not meant for is written in its own way.
static void appendArgument(
    std::string& result, const Placeholder& placeholder, const HBFormatArgument& argument)
{
    // Thus "%f" writes the integer 3 as "3.000000", and "%d" writes a text as it is.
    switch (argument.kind) {
    case Kind::Signed:
        return placeholder.is("feg") ? appendDouble(result, placeholder, double(argument.integer))
                                     : appendInteger(result, placeholder, argument);
    case Kind::Unsigned:
        return placeholder.is("feg") ? appendDouble(result, placeholder, double(argument.natural))
                                     : appendInteger(result, placeholder, argument);
    case Kind::Double:
        return appendDouble(result, placeholder, argument.number);
    case Kind::Text:
        return appendText(result, placeholder, argument.text);
    case Kind::Object:
        // The description lives until the whole expression ends, so its text stays valid during
        // the call.
        return placeholder.is("p")
            ? appendAddress(result, placeholder, argument.object)
            : appendText(result, placeholder, HBCopyDescription(argument.object)->text());
    case Kind::Pointer:
        // Only the text letters write "(null)"; others give "0x0".
        return placeholder.is("s@") && !argument.pointer
            ? appendText(result, placeholder, "(null)")
            : appendAddress(result, placeholder, argument.pointer);
    case Kind::None:
        return;
    }
}

std::string HBFormatArguments(std::string_view format, std::initializer_list<HBFormatArgument> list)
{
    std::string result;
    Arguments arguments{list.begin(), list.end()};
    const char* end = format.data() + format.size();
    for (const char* at = format.data(); at != end;) {
        const char* start = std::find(at, end, '%');
        result.append(at, start);
        if (start == end)
            break;
        at = start + 1;
        Placeholder placeholder = parsePlaceholder(at, end, arguments);
        // "%%" takes no argument. A placeholder with an unknown letter or no argument left stays
        // as written: "%d and %d" with only 1 gives "1 and %d". Surplus arguments are ignored.
        if (placeholder.is("%"))
            result += '%';
        else if (placeholder.conversion && arguments.next != arguments.end)
            appendArgument(result, placeholder, *arguments.next++);
        else
            result.append(start, at);
    }
    return result;
}

void HBPrintText(std::string_view text)
{
    // Written by length and not as a format, so "%" and zero bytes go through unchanged. No line
    // end is added.
    std::fwrite(text.data(), 1, text.size(), stdout);
}
