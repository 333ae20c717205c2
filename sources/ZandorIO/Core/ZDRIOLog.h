/*
 * Passes messages with their format and arguments on to one shared log family, which adds the
 * prefixes and holds the switches.
 */
#pragma once

#include "ZandorRuntime/Foundation/ZDRLog.h"

// "Vorlane IO: ", under the preferences ZDRIOEnableLogging and ZDRIOEnableDebugLogging.
extern ZDRLogFamily kZDRIOLogFamily;

template <class... Arguments>
void ZDRIOLogErr(std::string_view format, const Arguments&... arguments)
{
    kZDRIOLogFamily.error(format, arguments...);
}

template <class... Arguments>
void ZDRIOLogWarn(std::string_view format, const Arguments&... arguments)
{
    kZDRIOLogFamily.warning(format, arguments...);
}

template <class... Arguments> void ZDRIOLog(std::string_view format, const Arguments&... arguments)
{
    kZDRIOLogFamily.plain(format, arguments...);
}

// Arguments are evaluated before ZDRIOLogWarn is entered, so a caller can ask here first and spare
// itself costly ones.
inline bool ZDRIOShouldLogWarn()
{
    return kZDRIOLogFamily.warnings.isOn();
}
inline bool ZDRIOShouldLog()
{
    return kZDRIOLogFamily.debug.isOn();
}

// Hands back the family's result, so that it can stand within an expression.
template <class... Arguments>
int ZDRIORaiseAssert(const char* expression, const char* file, int /*line*/, const char* function,
    std::string_view format, const Arguments&... arguments)
{
    return kZDRIOLogFamily.assertion(expression, file, function, format, arguments...);
}
