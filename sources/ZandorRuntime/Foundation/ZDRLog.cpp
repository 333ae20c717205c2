/*
 * Writes prefixed lines to the host's log, and holds the switches that decide about warnings and
 * debug lines. A switch looks up its preference when it is first asked and keeps the answer in an
 * atomic state.
 */
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include "Host/Base/HBLog.h"
#include "Host/Base/HBPreferences.h"

#include <cstdio>
#include <cstdlib>

constinit ZDRLogFamily kZDRLogFamily{
    .errorPrefix = "Vorlane: error, ",
    .warningPrefix = "Vorlane: warning, ",
    .plainPrefix = "Vorlane: ",
    .warnings = ZDRLogSwitch("ZDREnableLogging"),
    .debug = ZDRLogSwitch("ZDREnableDebugLogging"),
};

bool ZDRLogSwitch::read()
{
    bool isOn = ZDRPreferencesBooleanValueForKey(key, false);
    // Two threads may read it at the same time; the first one's answer holds.
    State known = State::Unread;
    // If the exchange succeeds, known stays Unread and this thread's own answer is returned. If
    // another thread was faster, the exchange puts that thread's state into known, and that one is
    // returned.
    state.compare_exchange_strong(known, isOn ? State::On : State::Off);
    return known == State::Unread ? isOn : known == State::On;
}

void ZDRLogFamily::write(std::string_view prefix, std::string_view format,
    std::initializer_list<HBFormatArgument> arguments)
{
    HBLogLine(std::string(prefix) + HBFormatArguments(format, arguments));
}

void ZDRCrash(const char* file, const char* function, int line, const char* message)
{
    std::printf("Assertion failure in %s (%s:%i): %s\n", function, file, line, message);
    std::printf("[Vorlane] %s %s", function, message);
    std::fflush(stdout); // abort() drops what a pipe's buffer still holds
    std::abort();
}

bool ZDRPreferencesBooleanValueForKey(std::string_view key, bool defaultValue)
{
    if (auto value = HBPreferenceGetBoolean(key))
        return *value;
    // Reached only when there is no boolean. A stored 0 is an answer too: it gives false even if
    // the default is true.
    if (auto value = HBPreferenceGetInteger(key))
        return *value != 0;
    return defaultValue;
}
