#pragma once

#include "LogLines.h"
#include "TemporaryFolder.h"

// The log of an application that wants the runtime's warnings. Make it before anything is logged:
// the preference is read once.
class WarningLines : public LogLines {
public:
    WarningLines()
    {
        folder.write("vorlane.conf", "[vorlane-tests]\nZDREnableLogging=true\n");
        setenv("XDG_CONFIG_HOME", folder.path.c_str(), true);
    }

private:
    TemporaryFolder folder;
};
