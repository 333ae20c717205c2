#include "Host/Base/HBJSON.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBPropertyListInternal.h"

#include <charconv>
#include <cmath>

static void quote(std::string& text, std::string_view plain)
{
    static constexpr char kHexDigits[] = "0123456789abcdef";
    text += '"';
    for (char c : plain) {
        if (c == '"' || c == '\\')
            text += '\\';
        if (uint8_t(c) >= ' ' && c != 0x7F) {
            text += c;
        } else if (c == '\n') {
            text += "\\n";
        } else {
            text += "\\u00";
            text += kHexDigits[uint8_t(c) >> 4];
            text += kHexDigits[c & 15];
        }
    }
    text += '"';
}

std::string HBJSONQuote(std::string_view text)
{
    std::string quoted;
    quote(quoted, text);
    return quoted;
}

namespace {

// False from the first value on that can't be written.
class Writer {
public:
    bool put(const HBObject* value, uint32_t depth);
    std::string text;

private:
    bool putNumber(const HBNumber* number);
    bool putArray(const HBArray* array, uint32_t depth);
    bool putDictionary(const HBDictionary* dictionary, uint32_t depth);
    void startLine(uint32_t depth) { text.append(1, '\n').append(2 * depth, ' '); }
};

} // namespace

bool Writer::putNumber(const HBNumber* number)
{
    char digits[32];
    char* end = std::end(digits);
    if (number->isInteger())
        end = std::to_chars(digits, end, number->integer()).ptr;
    else if (!std::isfinite(number->doubleValue()))
        return false;
    else if (number->numberType() == kHBNumberTypeFloat)
        end = std::to_chars(digits, end, float(number->doubleValue())).ptr;
    else
        end = std::to_chars(digits, end, number->doubleValue()).ptr;
    text.append(digits, end);
    return true;
}

static bool isCollection(const HBObject* value)
{
    return HBCast<HBArray>(value) || HBCast<HBDictionary>(value);
}

bool Writer::putArray(const HBArray* array, uint32_t depth)
{
    bool hasLines = false;
    text += '[';
    for (int64_t i = 0; i < array->count(); i++) {
        const HBObject* value = array->at(i);
        hasLines |= isCollection(value);
        if (i)
            text += hasLines ? "," : ", ";
        if (hasLines)
            startLine(depth + 1);
        if (!put(value, depth + 1))
            return false;
    }
    if (hasLines)
        startLine(depth);
    text += ']';
    return true;
}

bool Writer::putDictionary(const HBDictionary* dictionary, uint32_t depth)
{
    bool isFirst = true;
    text += '{';
    for (auto [key, value] : *dictionary) {
        auto name = HBCast<HBString>(key);
        if (!name)
            return false;
        if (!std::exchange(isFirst, false))
            text += ',';
        startLine(depth + 1);
        quote(text, name->text());
        text += ": ";
        if (!put(value, depth + 1))
            return false;
    }
    if (!isFirst)
        startLine(depth);
    text += '}';
    return true;
}

bool Writer::put(const HBObject* value, uint32_t depth)
{
    if (depth > kHBPropertyListMaximumDepth)
        return false;
    if (auto number = HBCast<HBNumber>(value))
        return putNumber(number);
    if (auto array = HBCast<HBArray>(value))
        return putArray(array, depth);
    if (auto dictionary = HBCast<HBDictionary>(value))
        return putDictionary(dictionary, depth);
    if (auto plain = HBCast<HBString>(value))
        quote(text, plain->text());
    else if (value == kHBNull)
        text += "null";
    else if (value == kHBTrue || value == kHBFalse)
        text += HBIsTrue(value) ? "true" : "false";
    else
        return false;
    return true;
}

HBRef<HBString> HBJSONCreateText(const HBObject* list)
{
    Writer writer;
    return writer.put(list, 0) ? HBStringCreate(writer.text) : nullptr;
}
