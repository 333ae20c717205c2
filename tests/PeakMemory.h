#pragma once

#include <fstream>
#include <string>

// The most memory that the process has held since this was made.
class PeakMemory {
public:
    PeakMemory() { std::ofstream("/proc/self/clear_refs") << "5"; }

    long megabytes() const
    {
        std::ifstream status("/proc/self/status");
        for (std::string line; std::getline(status, line);) {
            if (line.starts_with("VmHWM:"))
                return std::stol(line.substr(6)) / 1024;
        }
        return 0;
    }
};
