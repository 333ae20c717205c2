#pragma once

#include <dae/daeErrorHandler.h>

// Where the document model's messages go. One handler holds for the whole process.
namespace ZDRIOCollada {

class stdErrPlugin : public daeErrorHandler {
public:
    static stdErrPlugin* sharedPlugin();
    void handleError(daeString message) override;
    void handleWarning(daeString message) override;
};

class quietErrorHandler : public daeErrorHandler {
public:
    static quietErrorHandler* sharedPlugin();
    void handleError(daeString) override { }
    void handleWarning(daeString) override { }
};

} // namespace ZDRIOCollada
