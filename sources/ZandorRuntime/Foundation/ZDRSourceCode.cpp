/*
 * Compares two source texts in one pass over both, without copies. A single matcher eats the
 * prefix from the front of the source; the prefix test stops there, while equivalence also wants
 * nothing but white space left over.
 */
#include "ZandorRuntime/Foundation/ZDRSourceCode.h"

#include <cstdint>

// The length of the blank character that the text begins with, or 0.
static size_t blankLength(std::string_view text)
{
    // Past the end this gives 0xFF, which no test accepts, so a character cut short is no blank.
    auto byte = [&](size_t at) { return at < text.size() ? uint8_t(text[at]) : uint8_t(0xFF); };
    if (byte(0) <= 0x20 || byte(0) == 0x7F)
        return 1;
    if (byte(0) == 0xC2 && byte(1) <= 0xA0) // U+0080 to U+00A0
        return 2;
    if (byte(0) == 0xE2 && byte(1) == 0x80 && byte(2) <= 0x8B) // U+2000 to U+200B
        return 3;
    if (byte(0) == 0xE3 && byte(1) == 0x80 && byte(2) == 0x80) // U+3000
        return 3;
    return 0;
}

void ZDRInlineBufferConsumeWhitespaces(std::string_view text, size_t* index, size_t end)
{
    // Cutting first keeps a blank character of several bytes from carrying the index beyond the
    // end.
    text = text.substr(0, end);
    while (size_t length = *index < text.size() ? blankLength(text.substr(*index)) : 0)
        *index += length;
}

static bool skipBlanks(std::string_view& text)
{
    size_t length = 0;
    ZDRInlineBufferConsumeWhitespaces(text, &length, text.size());
    text.remove_prefix(length);
    return length > 0;
}

// Moves the source behind the prefix if it begins with it.
static bool skipPrefix(std::string_view& source, std::string_view prefix)
{
    skipBlanks(source);
    skipBlanks(prefix);
    while (!prefix.empty()) {
        bool separated = skipBlanks(prefix);
        if (prefix.empty())
            break;
        // White space must stand here in both or in neither: the prefix "a b" fits "a \n b" but
        // not "ab". skipBlanks has to run first, as the tests behind it look at what follows.
        if (skipBlanks(source) != separated || source.empty() || source[0] != prefix[0])
            return false;
        source.remove_prefix(1);
        prefix.remove_prefix(1);
    }
    return true;
}

bool ZDRSourceCodeHasPrefix(std::string_view source, std::string_view prefix)
{
    return skipPrefix(source, prefix);
}

bool ZDRSourceCodesAreEquivalent(std::string_view a, std::string_view b)
{
    if (!skipPrefix(a, b))
        return false;
    skipBlanks(a);
    return a.empty();
}
