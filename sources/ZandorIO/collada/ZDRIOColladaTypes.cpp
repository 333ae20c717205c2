/*
 * Parses the numbers, tokens and references of a COLLADA document in place of the document model's
 * own types. Single values are trimmed and handed to a parser; lists go through parseList, which
 * runs the same parser on word after word. References are first made into proper URI text and then
 * left to the model's resolver type. replaceTypes() puts these types into the model's metadata,
 * and so has to run before the elements that should use them are made.
 */
#include "ZandorIO/collada/ZDRIOColladaTypesInternal.h"

#include <dae/daeErrorHandler.h>
#include <dae/daeMetaAttribute.h>
#include <dae/daeMetaElement.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>

namespace ZDRIOCollada {

static constexpr std::string_view kBlanks = " \t\n\r";

// The text of a document has no other control characters than blanks, and a zero at its end.
static const char* skipBlanks(const char* text)
{
    // One comparison for two conditions: 1 to 32 become 0 to 31 and are skipped, while the zero at
    // the end becomes 255 and stops the loop.
    while (uint8_t(*text - 1) < ' ')
        text++;
    return text;
}

static const char* skipWord(const char* text)
{
    // Stops at the closing zero too. The cast keeps the bytes of UTF-8 letters, negative in a
    // signed char, from passing for blanks.
    while (uint8_t(*text) > ' ')
        text++;
    return text;
}

std::string_view trim(std::string_view text)
{
    size_t first = text.find_first_not_of(kBlanks);
    // This view has no data pointer, so the parsers must compare with the end before they read.
    if (first == text.npos)
        return {};
    return text.substr(first, text.find_last_not_of(kBlanks) + 1 - first);
}

// Numbers. Each parser gets the beginning of a word and the end of the text, and answers where it
// has stopped.

static_assert(std::is_same_v<daeFloat, double>);

static void warnAbout(const std::string& word)
{
    std::string message = word + " encountered while setting an attribute or value\n";
    daeErrorHandler::get()->handleWarning(message.c_str());
}

static void parseWord(std::string_view text, bool isNegative, double* value)
{
    *value = isNegative ? -0. : 0.;
    // parseReal returns right after this function, so the sign is settled here. A word that is no
    // number gives 0, or -0 behind a minus.
    if (text.starts_with("INF")) {
        warnAbout(isNegative ? "-INF" : "INF");
        *value = isNegative ? -INFINITY : INFINITY;
    } else if (text.starts_with("NaN")) {
        warnAbout("NaN");
        *value = std::bit_cast<double>(0x7FF0000000000002);
    }
}

// std::from_chars leaves the value alone when it is too large or too small.
static double parseExtreme(const char* start, const char* end)
{
    // With an exponent its sign decides: "1e-400" is 0 and "1e400" is infinite. Without one, a
    // leading point or zero means a long fraction. The caller adds the sign of the number.
    auto exponent = std::find_if(start, end, [](char c) { return c == 'e' || c == 'E'; });
    bool isSmall = exponent != end ? exponent + 1 != end && exponent[1] == '-'
                                   : *start == '.' || *start == '0';
    return isSmall ? 0 : INFINITY;
}

// "1.2.3" is 12.3, and "1e0.5" is 1.
static double parseWithManyPoints(const char* text, const char* end)
{
    std::string digits(text, std::find_if(text, end, [](char c) { return uint8_t(c) <= ' '; }));
    // Looks at points ahead of an exponent only. In "1.2.3" the last one is at 3, and the one
    // before it is removed, which leaves "12.3". In "1e0.5" there is none ahead of the e, and
    // std::from_chars stops at the point by itself.
    size_t last = digits.substr(0, digits.find_first_not_of("0123456789.")).rfind('.');
    if (last != digits.npos) {
        auto point = digits.begin() + std::ptrdiff_t(last);
        digits.erase(std::remove(digits.begin(), point, '.'), point);
    }
    double value = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), value);
    return value;
}

// Some exporters write "0,5" where that is the custom. "1, 2" remain two numbers.
static double parseWithComma(const char* text, const char* comma, const char* end)
{
    // A copy, since the text is constant and std::from_chars knows only the point. The word "1,"
    // becomes "1.", which is still 1.
    std::string digits(text, std::find_if(text, end, [](char c) { return uint8_t(c) <= ' '; }));
    digits[size_t(comma - text)] = '.';
    double value = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), value);
    return value;
}

static const char* parseReal(const char* text, const char* end, double* value)
{
    bool isNegative = text != end && *text == '-';
    // std::from_chars takes no plus, and the helpers below expect a bare number. So the sign is
    // taken off here and put back at the end, which also keeps -0.
    if (isNegative || (text != end && *text == '+'))
        text++;
    // Has to come before std::from_chars, which would accept a second minus and its own spellings
    // of infinity.
    if (text == end || !(uint8_t(*text - '0') < 10 || *text == '.')) {
        parseWord({text, size_t(end - text)}, isNegative, value);
        return text;
    }
    *value = 0;
    auto [stop, failure] = std::from_chars(text, end, *value);
    if (failure == std::errc::result_out_of_range)
        *value = parseExtreme(text, stop);
    if (stop != end && *stop == '.')
        *value = parseWithManyPoints(text, end);
    // A comma counts as a point only if no point came before it: "0,5" is 0.5, but "1.5,2" stays
    // 1.5.
    if (stop != end && *stop == ',' && std::all_of(text, stop, [](char c) { return c != '.'; }))
        *value = parseWithComma(text, stop, end);
    if (isNegative)
        *value = -*value;
    // This may be in the middle of a word, as the helpers don't move it. parseList skips the rest.
    return stop;
}

// Null for a number below 0.
static const char* parseUnsigned(const char* text, const char* end, uint64_t* value)
{
    uint64_t number = 0;
    bool isNegative = text != end && *text == '-';
    for (; text != end && uint8_t(*text - '0') < 10; text++)
        number = number * 10 + uint8_t(*text - '0');
    *value = number;
    // Only the sign is looked at, so "-0" is refused too. The value has been set to 0 by then.
    return isNegative ? nullptr : text;
}

// Fresh memory costs more than parsing. So the array takes it once, as much as the first words let
// expect, and its values are set in stretches that stay in the processor's cache.
template <class Value, class Parse>
static bool parseList(const char* text, daeArray& array, Parse parse)
{
    static constexpr size_t kStretch = 2048;
    array.clear();
    array.setElementSize(sizeof(Value));
    if (!text)
        return false;
    const char* start = text = skipBlanks(text);
    const char* end = text + std::strlen(text);
    // A value takes at least one character and a blank, so half the length plus one is enough: "1
    // 2 3" has 5 characters and room for 3 values.
    array.grow(std::min(kStretch, size_t(end - text) / 2 + 1));
    for (size_t count = 0; text != end;) {
        size_t last = count + std::min(kStretch, size_t(end - text) / 2 + 1);
        // Scales what is left by the values per character so far. If 2048 values took 16384
        // characters and 81920 remain, 10240 more are expected. The first stretch already has its
        // room, so the division comes only after text has moved on.
        if (last > array.getCapacity())
            array.grow(last + size_t(double(end - text) * double(count) / double(text - start)));
        array.setCount(last);
        // Fetched anew for each stretch, since growing may have moved the values.
        auto values = reinterpret_cast<Value*>(array.getRaw(0));
        while (text != end && count < last) {
            text = parse(text, end, &values[count++]);
            if (!text) {
                // The count includes the refused value: "3 -1 5" leaves 3 and 0.
                array.setCount(count);
                return false;
            }
            // Drops what the parser left of the word, as in "12abc". It also moves on when the
            // parser took nothing, so the loop comes to an end.
            text = skipBlanks(skipWord(text));
        }
        // Gives back the places that the last stretch didn't fill.
        if (text == end)
            array.setCount(count);
    }
    return true;
}

daeBool DoubleType::stringToMemory(daeChar* text, daeChar* value)
{
    auto trimmed = trim(text);
    parseReal(trimmed.data(), trimmed.data() + trimmed.size(), reinterpret_cast<double*>(value));
    return true;
}
daeBool DoubleType::stringToArray(daeChar* text, daeArray& array)
{
    return parseList<double>(text, array, parseReal);
}

daeBool FloatType::stringToMemory(daeChar* text, daeChar* value)
{
    auto trimmed = trim(text);
    // A daeFloat is a double as well, which the assertion above makes sure of.
    parseReal(trimmed.data(), trimmed.data() + trimmed.size(), reinterpret_cast<double*>(value));
    return true;
}
daeBool FloatType::stringToArray(daeChar* text, daeArray& array)
{
    return parseList<double>(text, array, parseReal);
}

daeBool ULongType::stringToMemory(daeChar* text, daeChar* value)
{
    auto trimmed = trim(text);
    auto number = reinterpret_cast<uint64_t*>(value);
    bool isFine = parseUnsigned(trimmed.data(), trimmed.data() + trimmed.size(), number);
    if (!isFine)
        *number = 0;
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
        // Escapes that are already there stay, so "my%20wood" is not escaped twice. Any other
        // percent sign is escaped itself: "50% off" becomes "50%25%20off".
        if (isAllowed || (character == '%' && isHexadecimal(text.substr(i + 1, 2)))) {
            result += char(character);
        } else {
            // Goes byte by byte, so a letter of two bytes in UTF-8 becomes two escapes.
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
    // A "://" behind a slash, question mark or number sign belongs to a path, query or fragment.
    // Such a text has no authority and is returned as it is.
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
    std::string result;
    size_t begin = 0;
    // Goes on behind each match in the old text, so what was put in is not searched again.
    for (size_t at; (at = text.find(from, begin)) != text.npos; begin = at + from.size())
        result.append(text, begin, at - begin).append(to);
    text = result.append(text, begin);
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
    // Longer than any path of the system. To shorten "a/../b", the model takes quadratic time.
    static constexpr size_t kLongestWay = 4096;
    text = trim(text);
    auto way = text.substr(0, text.find_first_of("?#"));
    if (way.size() > kLongestWay && way.find("..") != way.npos)
        return "";
    // Only what is ahead of the fragment is treated as a path, so a backslash in the fragment is
    // escaped and not turned into a slash.
    size_t mark = text.find('#');
    std::string path(text.substr(0, mark));
    std::ranges::replace(path, '\\', '/');
    // "file:maps/wood.png" and "file://maps/wood.png" lie beside the document, not in the folder
    // where the program was started or on a machine called "maps".
    if (path.starts_with("file:") && !path.starts_with("file://localhost/")) {
        // Counts the slashes behind "file:". None gives 5 and two give 7, and both lose the
        // prefix; one or three make an absolute path, which stays.
        size_t start = std::min(path.find_first_not_of('/', 5), path.size());
        if (start == 5 || start == 7)
            path.erase(0, start);
    }
    bool hasDrive = path.size() > 2 && std::isalpha(uint8_t(path[0])) && path[1] == ':';
    std::string result = hasDrive ? "file:///" : "";
    appendEscaped(result, path);
    if (mark != text.npos) {
        result += '#';
        appendEscaped(result, text.substr(mark + 1));
    }
    // Comes last because appendEscaped lets colons and at signs through, which are fine in a path
    // but not in the model's hosts.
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
        // Lists of tokens and references keep the model's types, since TokenType and ResolverType
        // bring no stringToArray of their own.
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
        // The text between an element's tags is an attribute of its own here, and null for
        // elements that have none.
        if (auto value = elements[i]->getValueAttribute())
            replace(value);
    }
}

} // namespace ZDRIOCollada
