#include "ZandorIO/collada/ZDRIOColladaErrorHandlersInternal.h"

#include <cstdio>

namespace ZDRIOCollada {

// Never freed: the model keeps a pointer to the one that is installed.

stdErrPlugin* stdErrPlugin::sharedPlugin()
{
    static auto plugin = new stdErrPlugin;
    return plugin;
}

quietErrorHandler* quietErrorHandler::sharedPlugin()
{
    static auto handler = new quietErrorHandler;
    return handler;
}

void stdErrPlugin::handleError(daeString message)
{
    std::printf("ColladaDOM Error: %s\n", message);
}

void stdErrPlugin::handleWarning(daeString message)
{
    std::printf("ColladaDOM Warning: %s\n", message);
}

} // namespace ZDRIOCollada
