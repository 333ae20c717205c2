#pragma once

#include "Host/Base/HBObject.h"

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct HBArray;
struct HBData;
struct HBMutableString;

extern HBClass kHBStringClass;
extern HBClass kHBMutableStringClass;

enum class HBEncoding { UTF8, ASCII, Windows1252, UTF16 };

// The same value at compile time and at run time; never stored outside the process.
constexpr size_t HBHashBytes(const char* bytes, size_t length)
{
    constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;
    uint64_t hash = length * kFactor;
    size_t at = 0;
    for (; at + 8 <= length; at += 8) {
        uint64_t word = 0;
        if (std::is_constant_evaluated()) {
            for (int i = 0; i < 8; i++)
                word |= uint64_t(uint8_t(bytes[at + i])) << 8 * i;
        } else {
            __builtin_memcpy(&word, bytes + at, 8);
        }
        hash = (hash ^ word) * kFactor;
        hash ^= hash >> 32;
    }
    uint64_t rest = 0;
    for (int shift = 0; at < length; at++, shift += 8)
        rest |= uint64_t(uint8_t(bytes[at])) << shift;
    // Twice, so that the last bytes reach the low bits, by which tables choose a place.
    hash = (hash ^ rest) * kFactor;
    hash = (hash ^ hash >> 32) * kFactor;
    return hash ^ hash >> 32;
}

// A range of UTF-16 units.
struct HBRange {
    int64_t location = 0;
    int64_t length = 0;
    bool operator==(const HBRange&) const = default;
};

inline constexpr int64_t kHBNotFound = -1;

// Text, immutable unless it is an HBMutableString. Stored as valid UTF-8; all positions and lengths
// count UTF-16 units. Positions beyond the text are held at its ends, and one inside a surrogate
// pair stands for the pair's beginning.
struct HBString : HBObject {
    static constexpr HBClass& kClass = kHBStringClass;

    // The UTF-8 bytes; a zero follows them.
    std::string_view text() const { return {bytes, byteCount}; }
    const char* utf8() const { return bytes; }

    int64_t length() const { return unitCount; }
    bool isEmpty() const { return !byteCount; }
    bool isASCII() const { return byteCount == size_t(unitCount); }
    char16_t unitAt(int64_t index) const; // 0 outside; constant time in ASCII text
    std::u16string utf16() const;         // for code that walks the whole text

    int64_t find(std::string_view text, int64_t from = 0) const; // kHBNotFound when absent
    int64_t findIgnoringCase(std::string_view text, int64_t from = 0) const;
    bool contains(std::string_view text) const;
    bool hasPrefix(std::string_view text) const { return this->text().starts_with(text); }
    bool hasSuffix(std::string_view text) const { return this->text().ends_with(text); }
    bool equals(std::string_view text) const { return this->text() == text; }
    // Known hashes that differ tell it without a look at the texts.
    bool equals(const HBString* other) const
    {
        size_t own = hash.load(std::memory_order_relaxed);
        size_t others = other->hash.load(std::memory_order_relaxed);
        return (own == others || !own || !others) && text() == other->text();
    }
    bool equalsIgnoringCase(std::string_view text) const;
    int compare(const HBString* other) const; // by code point: -1, 0, 1

    int64_t integerValue() const; // leading integer after white space and sign, else 0
    double doubleValue() const;   // leading number, whatever the process's locale

protected:
    friend HBRef<HBString> HBStringCreate(std::string_view);
    friend size_t HBStringGetHash(const HBString*);

    HBString() = default;
    constexpr HBString(const char* bytes, size_t byteCount, int64_t unitCount, size_t hash)
        : HBObject(kHBStringTypeID)
        , bytes(bytes)
        , byteCount(byteCount)
        , unitCount(unitCount)
        , hash(hash)
    {
    }

    const char* bytes = "";
    size_t byteCount = 0;
    int64_t unitCount = 0;
    mutable std::atomic<size_t> hash = 0; // 0: not known yet
};

size_t HBStringGetHash(const HBString* string);

// From UTF-8. Null when the bytes are not valid.
HBRef<HBString> HBStringCreate(std::string_view utf8);
// UTF-16 is in this machine's byte order unless a mark says otherwise.
HBRef<HBString> HBStringCreateWithBytes(const void* bytes, size_t length, HBEncoding encoding);
HBRef<HBString> HBStringCreateWithUTF16(std::u16string_view units); // null: lone surrogate
HBRef<HBString> HBStringCreateSubstring(const HBString* string, HBRange range);
HBRef<HBString> HBStringCreateCopy(const HBString* string); // the same object when immutable

// `loss` stands for each character that the encoding lacks.
std::string HBStringEncode(const HBString* string, HBEncoding encoding, char loss);

// Empty pieces are kept unless told otherwise: "a\n" split at "\n" is "a" and "".
HBRef<HBArray> HBStringCreateArrayBySeparating(
    const HBString* string, std::string_view separator, bool keepEmpty = true);
std::vector<std::string_view> HBSplit(
    std::string_view text, std::string_view separator, bool keepEmpty = true);
// At the first one only; nothing when there is none.
std::optional<std::pair<std::string_view, std::string_view>> HBSplitAtFirst(
    std::string_view text, std::string_view separator);
HBRef<HBString> HBStringCreateByJoining(const HBArray* strings, std::string_view separator);
std::string_view HBLastWord(std::string_view text); // "7.0.10247" is one word

// White space is space and tab, no line breaks. Letters, marks and digits are alphanumeric in any
// script.
bool HBCharacterIsWhitespace(char32_t character);
bool HBCharacterIsAlphanumeric(char32_t character);
HBRef<HBString> HBStringCreateByTrimmingWhitespace(const HBString* string);
HBRef<HBString> HBStringCreateLowercase(const HBString* string);

// Leading numbers in plain text, whatever the locale. `end`, if given, tells where the number ends
// (the text's start when there is none).
int64_t HBParseInteger(std::string_view text, const char** end = nullptr);
double HBParseDouble(std::string_view text, const char** end = nullptr);

// Bytes that are no UTF-8 become U+FFFD.
struct HBMutableString : HBString {
    static constexpr HBClass& kClass = kHBMutableStringClass;

    void append(std::string_view utf8);
    void append(const HBString* string) { append(string->text()); }
    void appendUnits(std::u16string_view units);
    void insert(int64_t location, std::string_view utf8);
    void remove(HBRange range) { replace(range, {}); }
    void replace(HBRange range, std::string_view utf8);
    void replaceAll(std::string_view found, std::string_view replacement);
    void set(std::string_view utf8);

private:
    void changed(int64_t units);
    std::string buffer;
};

HBRef<HBMutableString> HBMutableStringCreate(std::string_view utf8 = {});

template <size_t size> struct HBLiteral {
    consteval HBLiteral(const char (&text)[size])
    {
        for (size_t i = 0; i < size; i++)
            bytes[i] = text[i];
    }
    constexpr int64_t unitCount() const
    {
        int64_t units = 0;
        for (size_t i = 0; i + 1 < size; i++)
            units += (uint8_t(bytes[i]) & 0xC0) != 0x80 ? 1 + (uint8_t(bytes[i]) >= 0xF0) : 0;
        return units;
    }
    char bytes[size];
};

// One type for all of them: each further one would bring its own table of virtual functions.
struct HBConstantString final : HBString {
    template <size_t size>
    constexpr explicit HBConstantString(const HBLiteral<size>& literal)
        : HBString(literal.bytes, sizeof(literal.bytes) - 1, literal.unitCount(),
            HBHashBytes(literal.bytes, sizeof(literal.bytes) - 1))
    {
    }
};

template <HBLiteral literal> inline constinit HBConstantString kHBConstantString{literal};

// A constant text as an object: "kNameKey"_hb is the same HBString* everywhere in the process. Keys
// are declared `extern HBString* const kNameKey;` and defined `HBString* const kNameKey =
// "..."_hb;`.
template <HBLiteral literal> constexpr HBString* operator""_hb()
{
    return &kHBConstantString<literal>;
}
