// What finished code calls and whose own subsystem is still to come. Whoever brings it removes its
// lines here.

#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Utils/ZDRUtils.h"

constinit ZDRLogFamily kZDRLogFamily {"Vorlane: error, ", "Vorlane: warning, ", "Vorlane: ",
    ZDRLogSwitch("ZDREnableLogging"), ZDRLogSwitch("ZDREnableDebugLogging")};

bool ZDRLogSwitch::read()
{
    return false;
}

void ZDRLogFamily::write(std::string_view prefix, std::string_view format,
    std::initializer_list<HBFormatArgument> arguments)
{
    HBLogLine(std::string(prefix) + HBFormatArguments(format, arguments));
}

uint32_t ZDRGetCPUCaps()
{
    return 0;
}
