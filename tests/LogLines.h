#pragma once

#include "Host/Base/HBLog.h"

#include <mutex>
#include <string>
#include <vector>

// Takes the place of the system's log while it lives, and keeps what is written.
class LogLines {
public:
    LogLines()
    {
        HBLogSetSink([this](HBLogKind, std::string_view line) {
            std::lock_guard lock(mutex);
            lines.emplace_back(line);
        });
    }
    ~LogLines() { HBLogSetSink(nullptr); }

    // What was written since the last call.
    std::vector<std::string> take()
    {
        std::lock_guard lock(mutex);
        return std::exchange(lines, {});
    }

private:
    std::mutex mutex;
    std::vector<std::string> lines;
};
