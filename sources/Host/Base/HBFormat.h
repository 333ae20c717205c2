#pragma once

#include "Host/Base/HBString.h"

#include <initializer_list>

// One argument of a formatted text. It knows its own type, so a placeholder that does not fit
// prints oddly but never reads foreign memory.
class HBFormatArgument {
public:
    enum class Kind { Signed, Unsigned, Double, Text, Object, Pointer, None };

    template <class T>
    requires(std::is_integral_v<T> || std::is_enum_v<T>) HBFormatArgument(T value)
    {
        if constexpr (std::is_enum_v<T>) {
            *this = HBFormatArgument(static_cast<std::underlying_type_t<T>>(value));
        } else if constexpr (std::is_signed_v<T>) {
            kind = Kind::Signed;
            size = sizeof(T);
            integer = value;
        } else {
            kind = Kind::Unsigned;
            size = sizeof(T);
            natural = value;
        }
    }
    HBFormatArgument(double value)
        : kind(Kind::Double)
        , number(value)
    {
    }
    HBFormatArgument(const char* value)
        : kind(Kind::Text)
        , text(value ? std::string_view(value) : std::string_view("(null)"))
    {
    }
    HBFormatArgument(std::string_view value)
        : kind(Kind::Text)
        , text(value)
    {
    }
    HBFormatArgument(const std::string& value)
        : HBFormatArgument(std::string_view(value))
    {
    }
    HBFormatArgument(std::nullptr_t)
        : kind(Kind::Pointer)
        , pointer(nullptr)
    {
    }
    template <class T>
    HBFormatArgument(const HBRef<T>& value)
        : HBFormatArgument(value.get())
    {
    }
    template <class T> HBFormatArgument(T* value)
    {
        if constexpr (std::is_convertible_v<T*, const HBObject*>) {
            kind = Kind::Object;
            object = value;
        } else if constexpr (std::is_same_v<T, char>) {
            *this = HBFormatArgument(const_cast<const char*>(value));
        } else {
            if constexpr (!std::is_void_v<T> && !std::is_function_v<T>)
                static_assert(sizeof(T), "It may be an object: include its type's header.");
            kind = Kind::Pointer;
            pointer = reinterpret_cast<const void*>(value);
        }
    }

    Kind kind = Kind::None;
    uint8_t size = 8; // of an integer, in bytes: a negative char in %x prints two digits
    union {
        int64_t integer;
        uint64_t natural;
        double number;
        std::string_view text;
        const HBObject* object;
        const void* pointer;
    };
};

std::string HBFormatArguments(
    std::string_view format, std::initializer_list<HBFormatArgument> arguments);

// Knows %@ %s %c %d %i %u %x %X %o %p %f %e %g %% with flags, width and precision (also as *);
// length letters are read over. A missing argument prints its placeholder, surplus ones are
// ignored, and bytes that are no UTF-8 become U+FFFD. Text from outside is never a format.
template <class... Arguments>
std::string HBFormat(std::string_view format, const Arguments&... arguments)
{
    return HBFormatArguments(format, {HBFormatArgument(arguments)...});
}

template <class... Arguments>
HBRef<HBString> HBStringCreateWithFormat(std::string_view format, const Arguments&... arguments)
{
    return HBStringCreate(HBFormat(format, arguments...));
}

// Formatted text on standard output.
void HBPrintText(std::string_view text);

template <class... Arguments> void HBPrint(std::string_view format, const Arguments&... arguments)
{
    HBPrintText(HBFormat(format, arguments...));
}
