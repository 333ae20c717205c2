#pragma once

#include "Host/Base/HBFormat.h"

// Whether the application's preferences ask for a kind of line. Read once per process.
class ZDRLogSwitch {
public:
    constexpr explicit ZDRLogSwitch(std::string_view key)
        : key(key)
    {
    }
    bool isOn()
    {
        State known = state.load(std::memory_order_relaxed);
        return known == State::Unread ? read() : known == State::On;
    }

private:
    enum class State : uint8_t { Unread, Off, On };
    bool read();

    std::string_view key;
    std::atomic<State> state = State::Unread;
};

// The log of one layer: a prefix for each severity, and the switches of warnings and debug lines.
// Errors are always written. A line whose switch is off costs one load.
struct ZDRLogFamily {
    std::string_view errorPrefix, warningPrefix, plainPrefix;
    ZDRLogSwitch warnings, debug;

    template <class... Arguments>
    void error(std::string_view format, const Arguments&... arguments) const
    {
        write(errorPrefix, format, {HBFormatArgument(arguments)...});
    }
    template <class... Arguments>
    void warning(std::string_view format, const Arguments&... arguments)
    {
        if (warnings.isOn())
            write(warningPrefix, format, {HBFormatArgument(arguments)...});
    }
    template <class... Arguments> void plain(std::string_view format, const Arguments&... arguments)
    {
        if (debug.isOn())
            write(plainPrefix, format, {HBFormatArgument(arguments)...});
    }
    // Reports a failed check; the process goes on. The result is always 0.
    template <class... Arguments>
    int assertion(const char* expression, const char* file, const char* function,
        std::string_view format, const Arguments&... arguments) const
    {
        error("Assertion failure (%s) - %s - file:%s function:%s", expression,
            HBFormat(format, arguments...), file, function);
        return 0;
    }

private:
    static void write(std::string_view prefix, std::string_view format,
        std::initializer_list<HBFormatArgument> arguments);
};

// "Vorlane: ", under the preferences ZDREnableLogging and ZDREnableDebugLogging.
extern ZDRLogFamily kZDRLogFamily;

template <class... Arguments> void ZDRLogErr(std::string_view format, const Arguments&... arguments)
{
    kZDRLogFamily.error(format, arguments...);
}

template <class... Arguments>
void ZDRLogWarn(std::string_view format, const Arguments&... arguments)
{
    kZDRLogFamily.warning(format, arguments...);
}

template <class... Arguments> void ZDRLog(std::string_view format, const Arguments&... arguments)
{
    kZDRLogFamily.plain(format, arguments...);
}

// For callers whose warning needs work before it can be written.
inline bool ZDRShouldLogWarn()
{
    return kZDRLogFamily.warnings.isOn();
}
inline bool ZDRShouldLog()
{
    return kZDRLogFamily.debug.isOn();
}

template <class... Arguments>
int ZDRRaiseAssert(const char* expression, const char* file, const char* function, int /*line*/,
    std::string_view format, const Arguments&... arguments)
{
    return kZDRLogFamily.assertion(expression, file, function, format, arguments...);
}

// Reports on standard output and aborts.
[[noreturn]] void ZDRCrash(const char* file, const char* function, int line, const char* message);

// A preference of the application: a boolean, or an integer that is not 0.
bool ZDRPreferencesBooleanValueForKey(std::string_view key, bool defaultValue);
