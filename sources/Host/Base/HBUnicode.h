#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The character that valid UTF-8 has at `at`, which moves behind it.
inline char32_t HBNextCharacter(const char*& at)
{
    auto byte = [&] { return char32_t(uint8_t(*at++)); };
    char32_t lead = byte();
    if (lead < 0x80)
        return lead;
    char32_t character = lead >= 0xF0 ? lead & 7 : lead >= 0xE0 ? lead & 15 : lead & 31;
    for (int more = lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : 1; more; more--)
        character = character << 6 | (byte() & 63);
    return character;
}

// How many UTF-16 units a character takes.
inline int64_t HBUnitCount(char32_t character)
{
    return character < 0x10000 ? 1 : 2;
}

void HBAppendCharacter(std::string& text, char32_t character);

// The length of the part that is valid UTF-8, and how many UTF-16 units that takes.
struct HBValidPart {
    size_t bytes = 0;
    int64_t units = 0;
};
HBValidPart HBFindValidPart(std::string_view text);

// Each byte that belongs to no character becomes U+FFFD.
std::string HBMakeValid(std::string_view text);
