/*
 * Turns an XML property list into objects while libxml2 parses it, without building a tree. The
 * parser's callbacks go to one XMLReader: the start of an element opens a collection or selects a
 * reader of single values, text gathers until the element ends, and the finished value goes into
 * the innermost open collection or becomes the result. The first failure is kept with its line and
 * stops the parser, and the caller then gets null and the reason.
 */
#include "Host/Base/HBArray.h"
#include "Host/Base/HBDate.h"
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBPropertyListInternal.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <climits>
#include <cstdio>
#include <libxml/SAX2.h>
#include <libxml/parser.h>

static constexpr std::string_view kSpace = " \t\r\n";

// The readers of single values get the text of the element and answer null when it is no such
// value.

static std::string_view trimmed(std::string_view text)
{
    // For text of nothing but spaces, start is the size and the last position wraps to 0, so the
    // result is empty instead of out of range.
    size_t start = std::min(text.find_first_not_of(kSpace), text.size());
    return text.substr(start, text.find_last_not_of(kSpace) + 1 - start);
}

static HBRef<HBObject> readString(std::string_view text)
{
    return HBStringCreate(text);
}

static HBRef<HBObject> readInteger(std::string_view text)
{
    text = trimmed(text);
    text.remove_prefix(text.starts_with('+'));
    int64_t value;
    auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), value);
    // Every character must belong to the number, so "12a" and empty text are refused before the
    // overflow is looked at.
    if (end != text.data() + text.size() || failure == std::errc::invalid_argument)
        return nullptr;
    // Whole numbers beyond 64 bits become floating-point ones: 9223372036854775808 is one too many
    // for int64_t.
    if (failure == std::errc::result_out_of_range)
        return HBNumberCreate(HBParseDouble(text));
    return HBNumberCreate(value);
}

static HBRef<HBObject> readReal(std::string_view text)
{
    text = trimmed(text);
    const char* end;
    double value = HBParseDouble(text, &end);
    if (end == text.data()) // "nan" and "-inf" are numbers, too
        end = std::from_chars(end, end + text.size(), value).ptr;
    return !text.empty() && end == text.data() + text.size() ? HBNumberCreate(value) : nullptr;
}

template <bool value> static HBRef<HBObject> readBoolean(std::string_view text)
{
    // The text is not trimmed here: even a space between the tags makes the value invalid.
    return text.empty() ? HBBooleanFor(value) : nullptr;
}

// yyyy-MM-ddTHH:mm:ssZ
static HBRef<HBObject> readDate(std::string_view text)
{
    std::string form(trimmed(text));
    int year, month, day, hour, minute, second;
    if (std::sscanf(
            form.c_str(), "%4d-%2d-%2dT%2d:%2d:%2dZ", &year, &month, &day, &hour, &minute, &second)
        != 6)
        return nullptr;
    auto date = HBDateCreateWithCalendar({year, month, day, hour, minute, double(second)});
    // sscanf is lenient: it takes one-digit months, a missing Z and trailing text. Writing the
    // date out again and comparing lets only the exact form through.
    return HBDateCopyText(date)->equals(form) ? date : nullptr;
}

// The value of each Base64 digit by its character, -1 for all others: 'A' is 0, '/' is 63.
static constexpr std::array<int8_t, 256> kBase64Digits = [] {
    std::array<int8_t, 256> digits;
    digits.fill(-1);
    int8_t value = 0;
    for (char c :
        std::string_view("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/"))
        digits[uint8_t(c)] = value++;
    return digits;
}();

static HBRef<HBObject> readData(std::string_view text)
{
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3);
    text = trimmed(text);
    // Padding carries no data; the count of digits alone tells where the bytes end.
    text = text.substr(0, text.find_last_not_of("=") + 1);
    uint32_t group = 0;
    int bits = 0;
    for (char c : text) {
        int digit = kBase64Digits[uint8_t(c)];
        if (digit < 0 && kSpace.find(c) == kSpace.npos)
            return nullptr;
        if (digit < 0)
            continue;
        // Digits already used move up and out of the 32 bits. They do no harm, as the cast to char
        // below keeps just the lowest eight bits after the shift.
        group = group << 6 | uint32_t(digit);
        bits += 6;
        if (bits >= 8) {
            bits -= 8;
            bytes += char(group >> bits);
        }
    }
    // "QQ" gives 12 bits: one byte, 1040 >> 4 = 65, and 4 bits that are dropped. Six bits left
    // mean a single digit at the end, which cannot make a byte.
    return bits == 6 ? nullptr : HBDataCreate(bytes.data(), int64_t(bytes.size()));
}

namespace {

struct ScalarElement {
    std::string_view name;
    HBRef<HBObject> (*read)(std::string_view text);
};

} // namespace

static constexpr ScalarElement kScalarElements[] = {
    {"key", readString},
    {"string", readString},
    {"integer", readInteger},
    {"real", readReal},
    {"true", readBoolean<true>},
    {"false", readBoolean<false>},
    {"date", readDate},
    {"data", readData},
};

namespace {

// Gets the elements and texts of the document one after the other.
class XMLReader {
public:
    // Good for one document per reader, since nothing is reset at the start.
    HBRef<HBObject> readList(const HBData* data);
    std::string failure;

private:
    // An array or dictionary whose end has not come yet.
    struct Collection {
        bool isDictionary;
        // Just one of the two is filled, depending on isDictionary.
        std::vector<HBRef<HBObject>> elements;
        HBDictionary::Table entries;
        HBRef<HBObject> key; // waits for its value
    };

    static xmlSAXHandler makeHandler();
    void startElement(std::string_view name);
    void endElement(std::string_view name);
    void addText(std::string_view part);
    void add(std::string_view element, HBRef<HBObject> value);
    void fail(const char* reason);

    xmlParserCtxtPtr parser = nullptr;
    bool isStarted = false; // the root element has come
    // Set from the start to the end of a single value's element, null otherwise.
    const ScalarElement* scalar = nullptr;
    std::string text; // of the scalar
    // The innermost one is last.
    std::vector<Collection> collections;
    HBRef<HBObject> list;
};

} // namespace

HBRef<HBObject> XMLReader::readList(const HBData* data)
{
    // libxml2 takes the length as an int.
    if (!data->length() || data->length() > INT_MAX) {
        failure = data->length() ? "it is too long" : "it is empty";
        return nullptr;
    }
    parser = xmlNewParserCtxt();
    if (!parser)
        throw std::bad_alloc();
    *parser->sax = makeHandler();
    // The callbacks get this pointer as their first argument and cast it back to the reader.
    parser->userData = this;
    // Without XML_PARSE_HUGE texts end at 10 MB. It also lifts the guard against entities that
    // unfold without end, so documents that declare any are refused.
    xmlFreeDoc(xmlCtxtReadMemory(parser, reinterpret_cast<const char*>(data->bytes()),
        int(data->length()), nullptr, nullptr, XML_PARSE_HUGE | XML_PARSE_NONET));
    // A reason of the reader's own takes precedence over what libxml2 says.
    if (failure.empty() && !parser->wellFormed) {
        const xmlError* error = xmlCtxtGetLastError(parser);
        failure = "line " + std::to_string(error ? error->line : 1) + ": "
            + (error && error->message ? std::string(trimmed(error->message)) : "not XML");
    }
    xmlFreeParserCtxt(parser);
    if (failure.empty() && !list)
        failure = "it is empty";
    // The list may be there already when something after it fails, so the failure decides.
    return failure.empty() ? list : nullptr;
}

xmlSAXHandler XMLReader::makeHandler()
{
    auto text = [](void* self, const xmlChar* part, int length) {
        static_cast<XMLReader*>(self)->addText(
            {reinterpret_cast<const char*>(part), size_t(length)});
    };
    xmlSAXHandler handler{};
    // Without this mark libxml2 does not call the handlers with namespaces.
    handler.initialized = XML_SAX2_MAGIC;
    handler.startElementNs = [](void* self, const xmlChar* name, auto...) {
        static_cast<XMLReader*>(self)->startElement(reinterpret_cast<const char*>(name));
    };
    handler.endElementNs = [](void* self, const xmlChar* name, auto...) {
        static_cast<XMLReader*>(self)->endElement(reinterpret_cast<const char*>(name));
    };
    handler.characters = text;
    // White space counts within a string, so it takes the same way as other text; addText() drops
    // it between values.
    handler.ignorableWhitespace = text;
    handler.cdataBlock = text;
    handler.entityDecl = [](void* self, auto...) {
        static_cast<XMLReader*>(self)->fail("it declares entities");
    };
    // In a document that names an external DTD, an undeclared entity is no error of form. Its text
    // would otherwise be missing without notice.
    handler.reference = [](void* self, auto...) {
        static_cast<XMLReader*>(self)->fail("it refers to an unknown entity");
    };
    handler.serror = [](void*, xmlErrorPtr) {}; // instead of printing
    return handler;
}

void XMLReader::fail(const char* reason)
{
    if (failure.empty())
        failure = "line " + std::to_string(xmlSAX2GetLineNumber(parser)) + ": " + reason;
    xmlStopParser(parser);
}

void XMLReader::startElement(std::string_view name)
{
    // The root only opens the document and is not put on the stack. A plist further in is an
    // unknown element.
    if (!isStarted) {
        isStarted = true;
        if (name != "plist")
            fail("the root element is no plist");
        return;
    }
    if (scalar)
        return fail("an element inside a value");
    if (name == "dict" || name == "array") {
        // Checked before the push, so no more than the maximum are open at once; single values
        // still fit into the deepest.
        if (collections.size() == kHBPropertyListMaximumDepth)
            return fail(kHBPropertyListTooDeep);
        collections.push_back({name == "dict", {}, {}, {}});
        return;
    }
    auto found = std::ranges::find(kScalarElements, name, &ScalarElement::name);
    if (found == std::end(kScalarElements))
        return fail("an unknown element");
    scalar = found;
    text.clear();
}

void XMLReader::addText(std::string_view part)
{
    // One text may come in several parts, for example around a character reference, hence the
    // appending.
    if (scalar)
        text += part;
    else if (!trimmed(part).empty())
        fail("text between the values");
}

void XMLReader::endElement(std::string_view name)
{
    // The scalar is cleared before the value is added, so that the next element may start.
    if (scalar)
        return add(name, std::exchange(scalar, nullptr)->read(text));
    if (collections.empty())
        return; // the root
    // Taken off the stack first, so that add() finds the parent, not the collection itself.
    Collection collection = std::move(collections.back());
    collections.pop_back();
    if (collection.key)
        return fail("a key without a value");
    if (collection.isDictionary)
        add(name, HBCreate<HBDictionary>(std::move(collection.entries)));
    else
        add(name, HBArrayCreateWithVector(std::move(collection.elements)));
}

void XMLReader::add(std::string_view element, HBRef<HBObject> value)
{
    if (!value)
        return fail("a value that does not fit its element");
    Collection* collection = collections.empty() ? nullptr : &collections.back();
    bool isKey = element == "key";
    // A dictionary takes keys and values in turn: after <key>a</key> the key is set and a value is
    // due; storing that value empties the key again. Arrays and the root never want a key.
    bool wantsKey = collection && collection->isDictionary && !collection->key;
    // The second condition refuses another value beside the first one in the root.
    if (isKey != wantsKey || (!collection && list))
        return fail(isKey ? "a key without a dictionary" : "a value without a key");
    if (!collection)
        list = std::move(value);
    else if (isKey)
        collection->key = std::move(value);
    else if (collection->isDictionary)
        collection->entries.set(std::exchange(collection->key, nullptr), std::move(value));
    else
        collection->elements.push_back(std::move(value));
}

HBRef<HBObject> HBPropertyListReadXML(const HBData* data, std::string& failure)
{
    XMLReader reader;
    auto list = reader.readList(data);
    // Empty after success, whatever the caller had in it.
    failure = reader.failure;
    return list;
}
