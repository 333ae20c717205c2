#pragma once

#include "Host/Base/HBFile.h"

#include <charconv>
#include <cmath>

struct _xmlTextWriter;

namespace ZDRIOCollada {

// The text of a document on its way into a file, which is there as a whole or not at all. Numbers
// are gathered, since libxml2 takes its time for each call.
class Text {
public:
    explicit Text(std::string_view path);
    ~Text(); // without end(): nothing is left behind
    Text(const Text&) = delete;
    Text& operator=(const Text&) = delete;

    bool isWritable(HBRef<HBError>* error); // there is a place for the file
    bool begin();
    bool end(HBRef<HBError>* error);

    void open(const char* element);
    void close();
    void attribute(const char* name, std::string_view value);
    void attribute(const char* name, int64_t value);
    void write(std::string_view text); // into the open element

    // The shortest text that is read as the same number. Blanks stand between them.
    template <class Number> void number(Number number)
    {
        static constexpr size_t kLongest = 32;
        if (sizeof numbers - length < kLongest)
            writeNumbers();
        if constexpr (std::is_floating_point_v<Number>)
            number = std::isfinite(number) ? number : 0;
        length = size_t(std::to_chars(numbers + length, std::end(numbers), number).ptr - numbers);
        numbers[length++] = ' ';
    }

private:
    void writeNumbers();

    HBFileWriter file;
    _xmlTextWriter* writer = nullptr;
    size_t length = 0;
    char numbers[1 << 16];
};

// An element, or several inside of each other, for as long as this lives.
class Element {
public:
    Element(Text& text, std::initializer_list<const char*> names)
        : text(text)
        , depth(names.size())
    {
        for (auto name : names)
            text.open(name);
    }
    Element(Text& text, const char* name)
        : Element(text, {name})
    {
    }
    ~Element()
    {
        for (; depth; depth--)
            text.close();
    }
    Element(const Element&) = delete;
    Element& operator=(const Element&) = delete;

private:
    Text& text;
    size_t depth;
};

} // namespace ZDRIOCollada
