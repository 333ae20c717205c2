/*
 * Defines the shared log family at compile time, so static initialisers elsewhere can already use
 * it.
 */
#include "ZandorKit/utils/VORLog.h"

constinit ZDRLogFamily kVORKitLogFamily{
    .errorPrefix = "[VORKit ERROR] ",
    .warningPrefix = "[VORKit WARNING] ",
    .plainPrefix = "[VORKit] ",
    .warnings = ZDRLogSwitch("VORKitEnableLogging"),
    .debug = ZDRLogSwitch("VORKitEnableDebugLogging"),
};
