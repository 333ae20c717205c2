/*
 * Encodes characters as UTF-8 and checks or repairs text that should be UTF-8. HBFindValidPart
 * walks from the front, skips ASCII eight bytes at a time, hands all else to characterLength and
 * stops at the first byte that begins no whole character. HBMakeValid calls it on what is left
 * until nothing is, and puts a U+FFFD in place of each byte where it stopped.
 */
#include "Host/Base/HBUnicode.h"

#include <cstring>

void HBAppendCharacter(std::string& text, char32_t character)
{
    if (character < 0x80) {
        text += char(character);
        return;
    }
    // The number of bytes after the first. U+20AC has 2: 0xE0 | 0x2 gives 0xE2, then the loop adds
    // 0x82 and 0xAC, six bits each.
    int more = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    constexpr uint8_t kLead[] = {0, 0xC0, 0xE0, 0xF0};
    text += char(kLead[more] | character >> 6 * more);
    while (more--)
        text += char(0x80 | (character >> 6 * more & 63));
}

// The length of the character at `at`, or 0 when the bytes there are none.
static size_t characterLength(const char* at, const char* end)
{
    // Behind the end one reads 0, which continues nothing, so a character that is cut off fails
    // like a broken one.
    auto byte = [&](int index) { return at + index < end ? uint8_t(at[index]) : uint8_t(0); };
    auto continues = [&](int index) { return (byte(index) & 0xC0) == 0x80; };
    uint8_t lead = byte(0), second = byte(1);
    if (lead < 0x80)
        return 1;
    // 0x80 to 0xBF only continue a character, and 0xC0 and 0xC1 could only begin a longer form of
    // ASCII.
    if (lead < 0xC2 || lead > 0xF4 || !continues(1))
        return 0;
    if (lead < 0xE0)
        return 2;
    // Longer forms than needed, surrogates, and what lies above U+10FFFF.
    if ((lead == 0xE0 && second < 0xA0) || (lead == 0xED && second > 0x9F)
        || (lead == 0xF0 && second < 0x90) || (lead == 0xF4 && second > 0x8F) || !continues(2))
        return 0;
    if (lead < 0xF0)
        return 3;
    return continues(3) ? 4 : 0;
}

HBValidPart HBFindValidPart(std::string_view text)
{
    const char* at = text.data();
    const char* end = at + text.size();
    int64_t units = 0;
    while (at != end) {
        uint64_t word;
        // The mask has the top bit of each byte, so the byte order of the machine doesn't matter.
        // memcpy is there because the text may begin at any address.
        while (end - at >= 8 && (std::memcpy(&word, at, 8), !(word & 0x8080808080808080))) {
            at += 8;
            units += 8;
        }
        if (at == end)
            break;
        size_t length = characterLength(at, end);
        if (!length)
            break;
        at += length;
        units += length == 4 ? 2 : 1;
    }
    return {size_t(at - text.data()), units};
}

std::string HBMakeValid(std::string_view text)
{
    std::string valid;
    for (;;) {
        size_t length = HBFindValidPart(text).bytes;
        valid += text.substr(0, length);
        if (length == text.size())
            return valid;
        HBAppendCharacter(valid, 0xFFFD);
        // Only one byte is given up, and the search begins anew behind it: "a", 0xE2, 0x82 becomes
        // "a" and two U+FFFD.
        text.remove_prefix(length + 1);
    }
}
