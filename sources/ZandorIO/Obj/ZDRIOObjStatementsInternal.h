#pragma once

#include "Host/Base/HBData.h"
#include "Host/Base/HBString.h"

#include <charconv>
#include <string_view>

// The text of a file for the reader below. Some shells and editors write UTF-16, after a mark. Null
// when that is damaged, or without a file.
inline HBRef<HBData> ZDRIOObjCreateText(HBRef<HBData> file)
{
    if (!file)
        return nullptr;
    std::string_view bytes(reinterpret_cast<const char*>(file->bytes()), size_t(file->length()));
    if (!bytes.starts_with("\xFF\xFE") && !bytes.starts_with("\xFE\xFF"))
        return file;
    auto text = HBStringCreateWithBytes(bytes.data(), bytes.size(), HBEncoding::UTF16);
    return text ? HBDataCreate(text->utf8(), int64_t(text->text().size())) : nullptr;
}

// Reads one statement of a Wavefront file after the other: each line is one, and its first word
// says what it is. A backslash at the end of a line takes the next one along.
class ZDRIOObjStatements {
public:
    explicit ZDRIOObjStatements(const HBData* data)
        : at(reinterpret_cast<const char*>(data->bytes()))
        , end(at + data->length())
    {
        static constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
        if (std::string_view(at, size_t(end - at)).starts_with(kByteOrderMark))
            at += kByteOrderMark.size();
    }

    // The first word of the next statement; empty at the end. What is left of the last one is
    // passed over.
    std::string_view next()
    {
        std::string_view word;
        if (!isFirst)
            skipLine();
        isFirst = false;
        while ((word = readWord()).empty() && at != end)
            skipLine();
        return word;
    }

    std::string_view readWord()
    {
        skipBlanks();
        const char* start = at;
        while (at != end && !isLineEnd(*at) && *at != ' ' && *at != '\t')
            at++;
        return {start, size_t(at - start)};
    }

    // Of the line, with the blanks before it.
    std::string_view readRest()
    {
        const char* start = at;
        while (at != end && !isLineEnd(*at))
            at++;
        return {start, size_t(at - start)};
    }

    // False, with nothing stored, when no number follows.
    template <class T> bool readNumber(T* number)
    {
        skipBlanks();
        return readNumberHere(number);
    }
    template <class T> bool readNumberHere(T* number)
    {
        const char* start = at != end && *at == '+' ? at + 1 : at;
        const char* digits = start != end && *start == '-' ? start + 1 : start;
        if (digits == end || uint8_t(*digits) > '9') // words such as "nan" and "-inf"
            return false;
        auto [stop, failure] = std::from_chars(start, end, *number);
        if (stop == start)
            return false;
        if (failure != std::errc())
            *number = 0; // larger than anything that can be shown
        at = stop;
        return true;
    }

    bool skip(char c)
    {
        bool isThere = at != end && *at == c;
        at += isThere;
        return isThere;
    }

private:
    static bool isLineEnd(char c) { return c == '\n' || c == '\r' || !c; }

    void skipLine()
    {
        while (at != end && !isLineEnd(*at))
            at++;
        while (at != end && isLineEnd(*at))
            at++;
    }

    void skipBlanks()
    {
        for (; at != end; at++) {
            if (*at == '\\' && at + 1 != end && (at[1] == '\n' || at[1] == '\r'))
                at += 1 + (at + 2 != end && at[1] == '\r' && at[2] == '\n');
            else if (*at != ' ' && *at != '\t')
                return;
        }
    }

    const char* at;
    const char* end;
    bool isFirst = true;
};

inline std::string_view ZDRIOObjWithoutBlanks(std::string_view text)
{
    size_t first = text.find_first_not_of(" \t"), last = text.find_last_not_of(" \t");
    return first == text.npos ? std::string_view() : text.substr(first, last - first + 1);
}

// Old programs write names in the code of their system.
inline HBRef<HBString> ZDRIOObjCopyName(std::string_view name)
{
    auto text = HBStringCreate(name);
    return text ? text : HBStringCreateWithBytes(name.data(), name.size(), HBEncoding::Windows1252);
}

template <size_t count> void ZDRIOObjReadNumbers(ZDRIOObjStatements& text, float (&numbers)[count])
{
    for (float& number : numbers) {
        if (!text.readNumber(&number))
            return;
    }
}
