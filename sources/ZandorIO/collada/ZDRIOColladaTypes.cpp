#include "ZandorIO/collada/ZDRIOColladaTypesInternal.h"

#include <dae/daeErrorHandler.h>
#include <dae/daeMetaAttribute.h>
#include <dae/daeMetaElement.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

namespace ZDRIOCollada {

static constexpr std::string_view kBlanks = " \t\n\r";

static bool isBlank(char character)
{
    return character == ' ' || character == '\n' || character == '\t' || character == '\r';
}

std::string_view trim(std::string_view text)
{
    size_t first = text.find_first_not_of(kBlanks);
    if (first == text.npos)
        return {};
    return text.substr(first, text.find_last_not_of(kBlanks) + 1 - first);
}

// Numbers

template <class Number>
static Number parseWord(std::string_view text, bool isNegative, Number otherwise)
{
    auto warn = [&](const char* word) {
        std::string message =
            std::string(word) + " encountered while setting an attribute or value\n";
        daeErrorHandler::get()->handleWarning(message.c_str());
    };
    if (text.starts_with("INF")) {
        warn(isNegative ? "-INF" : "INF");
        return isNegative ? -INFINITY : INFINITY;
    }
    if (text.starts_with("NaN")) {
        warn("NaN");
        return std::numeric_limits<Number>::quiet_NaN();
    }
    return otherwise;
}

// std::from_chars leaves the value alone when it is too large or too small for the type.
template <class Number> static Number parseExtreme(const char* start, const char* end)
{
    auto exponent = std::find_if(start, end, [](char c) { return c == 'e' || c == 'E'; });
    bool isSmall = exponent != end ? exponent + 1 != end && exponent[1] == '-'
                                   : *start == '.' || *start == '0';
    return isSmall ? Number(0) : std::numeric_limits<Number>::infinity();
}

// The text doesn't begin with a blank.
template <class Number> static Number parseReal(const char* text, const char* end)
{
    bool isNegative = text != end && *text == '-';
    if (isNegative || (text != end && *text == '+'))
        text++;
    Number value = 0;
    if (text == end || !((*text >= '0' && *text <= '9') || *text == '.')) {
        value =
            parseWord<Number>({text, size_t(end - text)}, isNegative, isNegative ? -value : value);
        return value;
    }
    auto [stop, failure] = std::from_chars(text, end, value);
    if (failure == std::errc::result_out_of_range)
        value = parseExtreme<Number>(text, stop);
    return isNegative ? -value : value;
}

static bool parseUnsigned(const char* text, const char* end, uint64_t* value)
{
    *value = 0;
    if (text != end && *text == '-')
        return false;
    for (; text != end && *text >= '0' && *text <= '9'; text++)
        *value = *value * 10 + uint64_t(*text - '0');
    return true;
}

static size_t countWords(std::string_view text)
{
    size_t count = !text.empty() && !isBlank(text.front());
    for (size_t i = 1; i < text.size(); i++)
        count += isBlank(text[i - 1]) & !isBlank(text[i]);
    return count;
}

// `parse` gets the begin of a word, the end of the text, and where the value goes. The array takes
// its memory once; its values are set in stretches that stay in the processor's cache.
template <class Value, class Parse>
static bool parseList(const char* text, daeArray& array, Parse parse)
{
    static constexpr size_t kStretch = 2048;
    array.clear();
    array.setElementSize(sizeof(Value));
    if (!text)
        return false;
    const char* end = text + std::strlen(text);
    size_t count = countWords({text, size_t(end - text)});
    array.grow(count);
    for (size_t first = 0; first < count; first += kStretch) {
        size_t last = std::min(first + kStretch, count);
        array.setCount(last);
        auto values = reinterpret_cast<Value*>(array.getRaw(0));
        for (size_t i = first; i < last; i++) {
            while (isBlank(*text))
                text++;
            if (!parse(text, end, &values[i])) {
                array.setCount(i + 1);
                return false;
            }
            while (text != end && !isBlank(*text))
                text++;
        }
    }
    return true;
}

template <class Number> static bool parseReals(const char* text, daeArray& array)
{
    return parseList<Number>(text, array, [](const char* word, const char* end, Number* value) {
        *value = parseReal<Number>(word, end);
        return true;
    });
}

template <class Number> static void storeReal(const char* text, char* value)
{
    auto trimmed = trim(text);
    auto number = parseReal<Number>(trimmed.data(), trimmed.data() + trimmed.size());
    std::memcpy(value, &number, sizeof number);
}

daeBool DoubleType::stringToMemory(daeChar* text, daeChar* value)
{
    storeReal<double>(text, value);
    return true;
}
daeBool DoubleType::stringToArray(daeChar* text, daeArray& array)
{
    return parseReals<double>(text, array);
}

daeBool FloatType::stringToMemory(daeChar* text, daeChar* value)
{
    storeReal<daeFloat>(text, value);
    return true;
}
daeBool FloatType::stringToArray(daeChar* text, daeArray& array)
{
    return parseReals<daeFloat>(text, array);
}

daeBool ULongType::stringToMemory(daeChar* text, daeChar* value)
{
    auto trimmed = trim(text);
    uint64_t number;
    bool isFine = parseUnsigned(trimmed.data(), trimmed.data() + trimmed.size(), &number);
    std::memcpy(value, &number, sizeof number);
    return isFine;
}
daeBool ULongType::stringToArray(daeChar* text, daeArray& array)
{
    return parseList<uint64_t>(text, array, parseUnsigned);
}

// Texts

daeBool TokenType::stringToMemory(daeChar* text, daeChar* value)
{
    *reinterpret_cast<daeStringRef*>(value) = std::string(trim(text)).c_str();
    return true;
}

static bool isHexadecimal(std::string_view text)
{
    return text.size() == 2 && std::ranges::all_of(text, [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
    });
}

static void appendEscaped(std::string& result, std::string_view text)
{
    static constexpr std::string_view kAllowed = "-._~!$&'()*+,;=:@/?";
    static constexpr char kDigits[] = "0123456789ABCDEF";
    for (size_t i = 0; i < text.size(); i++) {
        auto character = uint8_t(text[i]);
        bool isAllowed = (character >= '0' && character <= '9')
            || (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z')
            || kAllowed.find(char(character)) != kAllowed.npos;
        if (isAllowed || (character == '%' && isHexadecimal(text.substr(i + 1, 2)))) {
            result += char(character);
        } else {
            result += '%';
            result += kDigits[character >> 4];
            result += kDigits[character & 15];
        }
    }
}

// Calls back with what stands between "//" and the path.
template <class Replace> static std::string replaceAuthority(std::string_view uri, Replace replace)
{
    size_t begin = uri.starts_with("//") ? 0 : uri.find("://");
    if (begin == uri.npos || uri.substr(0, begin).find_first_of("/?#") != uri.npos)
        return std::string(uri);
    begin = uri.find("//", begin) + 2;
    size_t end = std::min(uri.find_first_of("/?#", begin), uri.size());
    std::string authority(uri.substr(begin, end - begin));
    replace(authority);
    return std::string(uri.substr(0, begin)) + authority + std::string(uri.substr(end));
}

static void replaceAll(std::string& text, std::string_view from, std::string_view to)
{
    for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size())
        text.replace(at, from.size(), to);
}

std::string escapeAuthority(std::string_view uri)
{
    return replaceAuthority(uri, [](std::string& authority) {
        replaceAll(authority, ":", "%3A");
        replaceAll(authority, "@", "%40");
    });
}

std::string unescapeAuthority(std::string_view uri)
{
    return replaceAuthority(uri, [](std::string& authority) {
        replaceAll(authority, "%3A", ":");
        replaceAll(authority, "%40", "@");
    });
}

std::string makeURIText(std::string_view text)
{
    text = trim(text);
    size_t mark = text.find('#');
    std::string path(text.substr(0, mark));
    std::ranges::replace(path, '\\', '/');
    bool hasDrive =
        path.size() > 2 && std::isalpha(uint8_t(path[0])) && path[1] == ':' && path[2] == '/';
    std::string result = hasDrive ? "file:///" : "";
    appendEscaped(result, path);
    if (mark != text.npos) {
        result += '#';
        appendEscaped(result, text.substr(mark + 1));
    }
    return escapeAuthority(result);
}

daeBool ResolverType::stringToMemory(daeChar* text, daeChar* value)
{
    return daeResolverType::stringToMemory(makeURIText(text).data(), value);
}

void replaceTypes(DAE& dae)
{
    daeAtomicType* types[] = {new DoubleType(dae), new FloatType(dae), new ULongType(dae),
        new TokenType(dae), new ResolverType(dae)};
    for (auto type : types)
        dae.getAtomicTypes().append(type); // which destroys it

    auto replace = [&](daeMetaAttribute* attribute) {
        auto kind = attribute->getType()->getTypeEnum();
        bool isText = kind == daeAtomicType::TokenType || kind == daeAtomicType::ResolverType;
        auto type = std::ranges::find(types, kind, &daeAtomicType::getTypeEnum);
        if (type != std::end(types) && !(isText && attribute->isArrayAttribute()))
            attribute->setType(*type);
    };
    auto& elements = dae.getAllMetas();
    for (size_t i = 0; i < elements.getCount(); i++) {
        if (!elements[i])
            continue;
        auto& attributes = elements[i]->getMetaAttributes();
        for (size_t k = 0; k < attributes.getCount(); k++)
            replace(attributes[k]);
        if (auto value = elements[i]->getValueAttribute())
            replace(value);
    }
}

} // namespace ZDRIOCollada
