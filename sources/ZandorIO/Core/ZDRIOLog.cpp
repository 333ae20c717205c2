/*
 * Defines the log family behind ZDRIOLog.h: its three prefixes and the preferences that switch it.
 */
#include "ZandorIO/Core/ZDRIOLog.h"

constinit ZDRLogFamily kZDRIOLogFamily{
    .errorPrefix = "Vorlane IO: error, ",
    .warningPrefix = "Vorlane IO: warning, ",
    .plainPrefix = "Vorlane IO: ",
    .warnings = ZDRLogSwitch("ZDRIOEnableLogging"),
    .debug = ZDRLogSwitch("ZDRIOEnableDebugLogging"),
};
