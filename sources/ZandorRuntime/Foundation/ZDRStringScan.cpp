/*
 * Reads numbers from a text with one scanner, whose view shrinks from the front as they are taken.
 * Where it finds none it stays put, and there the two public loops differ: one ends, the other
 * tries the same spot again for each place that is left.
 */
#include "ZandorRuntime/Foundation/ZDRStringScan.h"

#include <algorithm>
#include <charconv>

namespace {

// Reads one number after the other.
class NumberScanner {
public:
    explicit NumberScanner(std::string_view text)
        : rest(text)
    {
    }

    bool next(double* number)
    {
        skipSpace();
        const char* end;
        *number = parse(&end);
        // Nothing was parsed, yet the number has been written.
        if (end == rest.data())
            return false;
        rest.remove_prefix(size_t(end - rest.data()));
        skipSpace();
        if (rest.starts_with(','))
            rest.remove_prefix(1);
        return true;
    }

private:
    void skipSpace()
    {
        rest.remove_prefix(std::min(rest.find_first_not_of(" \t\n\v\f\r"), rest.size()));
    }

    // Decimal, or hexadecimal after "0x".
    double parse(const char** end) const
    {
        auto digits = rest.substr(rest.starts_with('-') || rest.starts_with('+'));
        if (digits.starts_with("0x") || digits.starts_with("0X")) {
            double number;
            auto result = std::from_chars(
                digits.data() + 2, digits.data() + digits.size(), number, std::chars_format::hex);
            *end = result.ptr;
            // from_chars takes neither the 0x nor a sign before it, so both are handled here. If
            // it fails, the decimal parser reads from the start and sets the end anew.
            if (result.ec == std::errc())
                return rest.starts_with('-') ? -number : number;
        }
        return HBParseDouble(rest, end);
    }

    std::string_view rest;
};

} // namespace

void HBStringScanFloats(std::string_view text, double* numbers, int64_t count)
{
    NumberScanner scanner(text);
    int64_t read = 0;
    while (read < count && scanner.next(&numbers[read]))
        read++;
    // "5" with a count of 3 gives 5 5 5; two numbers do not spread.
    if (read == 1)
        std::fill(numbers + 1, numbers + count, numbers[0]);
}

void HBStringScanHGFloats(std::string_view text, double* numbers, int64_t count)
{
    NumberScanner scanner(text);
    // In "1 x 2" the x blocks all later places, too.
    for (int64_t i = 0; i < count; i++)
        scanner.next(&numbers[i]);
}

HBRef<HBString> ZDRStringCreateSubstringAfterPrefix(const HBString* text, std::string_view prefix)
{
    size_t at = text->text().find(prefix);
    if (at == std::string_view::npos || at + prefix.size() == text->text().size())
        return nullptr;
    return HBStringCreate(text->text().substr(at + prefix.size()));
}
