/*
 * Passes errors and warnings on to one shared log family, so that callers need not name it and
 * prefixes and switches stay in one place.
 */
#pragma once

#include "ZandorRuntime/Foundation/ZDRLog.h"

// "[VORKit] ", under the preferences VORKitEnableLogging and VORKitEnableDebugLogging.
extern ZDRLogFamily kVORKitLogFamily;

template <class... Arguments>
void VORKitLogErr(std::string_view format, const Arguments&... arguments)
{
    kVORKitLogFamily.error(format, arguments...);
}

template <class... Arguments>
void VORKitLogWarn(std::string_view format, const Arguments&... arguments)
{
    kVORKitLogFamily.warning(format, arguments...);
}
