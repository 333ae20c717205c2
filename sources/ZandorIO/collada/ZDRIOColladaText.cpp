/*
 * Streams an XML document through libxml2's text writer into a file that is finished only in
 * end(). Numbers gather in a buffer, which open(), close() and write() put out first, so that
 * numbers and markup keep their order. begin() has to succeed before anything is written, since
 * the other methods use the writer unchecked. Attributes come right after open(), before any
 * content.
 */
#include "ZandorIO/collada/ZDRIOColladaTextInternal.h"

#include "Host/Base/HBUnicode.h"

#include <libxml/xmlwriter.h>

#include <algorithm>

namespace ZDRIOCollada {

static const xmlChar* xml(const char* text)
{
    return reinterpret_cast<const xmlChar*>(text);
}

// What XML has no way to write becomes a replacement character.
static std::string makeWritable(std::string_view given)
{
    static constexpr std::string_view kReplacement = "\uFFFD";
    std::string text = HBMakeValid(given);
    for (size_t i = 0; i < text.size(); i++) {
        auto byte = uint8_t(text[i]);
        bool isControl = byte < 0x20 && byte != '\t' && byte != '\n' && byte != '\r';
        // U+FFFE and U+FFFF
        bool isNone =
            byte == 0xEF && text.compare(i, 2, "\xEF\xBF") == 0 && uint8_t(text[i + 2]) >= 0xBE;
        if (isControl || isNone) {
            text.replace(i, isNone ? 3 : 1, kReplacement);
            // Stops on the last of the three new bytes, for i++ to pass it.
            i += kReplacement.size() - 1;
        }
    }
    return text;
}

Text::Text(std::string_view path)
    : file(path)
{
}

Text::~Text()
{
    if (writer)
        xmlFreeTextWriter(writer);
}

bool Text::isWritable(HBRef<HBError>* error)
{
    // finish() is called only if the empty write fails, to fetch the error.
    return file.write(nullptr, 0) || file.finish(error);
}

// A full disk is noticed at the end.
bool Text::begin()
{
    auto write = [](void* file, const char* bytes, int length) {
        static_cast<HBFileWriter*>(file)->write(bytes, length);
        return length;
    };
    auto output = xmlOutputBufferCreateIO(write, nullptr, &file, nullptr);
    writer = output ? xmlNewTextWriter(output) : nullptr;
    if (!writer) {
        // A writer takes over its output only if it could be made. Otherwise the output is still
        // ours to close.
        if (output)
            xmlOutputBufferClose(output);
        return false;
    }
    xmlTextWriterSetIndent(writer, 1);
    return xmlTextWriterStartDocument(writer, nullptr, "utf-8", nullptr) >= 0;
}

bool Text::end(HBRef<HBError>* error)
{
    bool isWhole = xmlTextWriterEndDocument(writer) >= 0;
    // Freeing the writer sends its last bytes to the file, so this comes before finish(). The null
    // keeps the destructor from freeing it again.
    xmlFreeTextWriter(std::exchange(writer, nullptr));
    return isWhole && file.finish(error);
}

void Text::open(const char* element)
{
    writeNumbers();
    xmlTextWriterStartElement(writer, xml(element));
}

void Text::close()
{
    if (length)
        length--; // no blank behind the last number
    writeNumbers();
    xmlTextWriterEndElement(writer);
}

void Text::attribute(const char* name, std::string_view value)
{
    xmlTextWriterWriteAttribute(writer, xml(name), xml(makeWritable(value).c_str()));
}

void Text::attribute(const char* name, int64_t value)
{
    attribute(name, std::to_string(value));
}

void Text::write(std::string_view text)
{
    writeNumbers();
    xmlTextWriterWriteString(writer, xml(makeWritable(text).c_str()));
}

void Text::writeNumbers()
{
    if (length)
        xmlTextWriterWriteRawLen(writer, xml(numbers), int(std::exchange(length, 0)));
}

} // namespace ZDRIOCollada
