#include "Host/Base/HBString.h"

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
    size_t hash = string->hash.load(std::memory_order_relaxed);
    if (!hash) {
        hash = HBHashBytes(string->bytes, string->byteCount);
        if (!HBCast<HBMutableString>(string))
            string->hash.store(hash, std::memory_order_relaxed);
    }
    return hash;
}

// The number of UTF-16 units, or -1 when the bytes are not valid UTF-8.
static int64_t countUnits(std::string_view text)
{
    int64_t units = 0;
    for (size_t i = 0; i < text.size();) {
        auto byte = [&](size_t at) { return at < text.size() ? uint8_t(text[at]) : 0; };
        uint8_t lead = byte(i);
        if (lead < 0x80) {
            units++;
            i++;
            continue;
        }
        size_t extra = lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : 1;
        if (lead < 0xC2 || lead > 0xF4)
            return -1;
        for (size_t j = 1; j <= extra; j++) {
            if ((byte(i + j) & 0xC0) != 0x80)
                return -1;
        }
        uint8_t second = byte(i + 1);
        if ((lead == 0xE0 && second < 0xA0) || (lead == 0xED && second > 0x9F)
            || (lead == 0xF0 && second < 0x90) || (lead == 0xF4 && second > 0x8F))
            return -1;
        units += extra == 3 ? 2 : 1;
        i += extra + 1;
    }
    return units;
}

namespace {

// Owns its bytes.
struct HeapString : HBString {
    explicit HeapString(std::string text, int64_t units)
        : text(std::move(text))
    {
        bytes = this->text.c_str();
        byteCount = this->text.size();
        unitCount = units;
    }
    std::string text;
};

} // namespace

HBRef<HBString> HBStringCreate(std::string_view utf8)
{
    int64_t units = countUnits(utf8);
    return units < 0 ? nullptr : HBRef<HBString>(HBCreate<HeapString>(std::string(utf8), units));
}

HBRef<HBString> HBStringCreateCopy(const HBString* string)
{
    if (!HBCast<HBMutableString>(string))
        return const_cast<HBString*>(string);
    return HBStringCreate(string->text());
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
    return at != end && *at == '+' && at + 1 != end && at[1] != '-' ? at + 1 : at;
}

int64_t HBParseInteger(std::string_view text, const char** end)
{
    const char* start = startOfNumber(text);
    int64_t value = 0;
    auto [stop, failure] = std::from_chars(start, text.data() + text.size(), value);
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
    const char* digits = start != limit && *start == '-' ? start + 1 : start;
    double value = 0;
    const char* stop = text.data();
    // Words such as "info" and "nancy" begin with what from_chars takes for a number.
    if (digits != limit && (*digits == '.' || (*digits >= '0' && *digits <= '9'))) {
        auto result = std::from_chars(start, limit, value);
        if (result.ec != std::errc::invalid_argument)
            stop = result.ptr;
        if (result.ec == std::errc::result_out_of_range) // infinite, or too small
            value = g_ascii_strtod(std::string(start, stop).c_str(), nullptr);
    }
    if (end)
        *end = stop;
    return value;
}
