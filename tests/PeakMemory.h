#pragma once

#include <fstream>
#include <string>

// How much larger the process has been, at most, than when this was made.
class PeakMemory {
public:
    PeakMemory() { std::ofstream("/proc/self/clear_refs") << "5"; }

    long megabytes() const { return (kilobytes("VmHWM:") - atStart) / 1024; }

private:
    static long kilobytes(const std::string& name)
    {
        std::ifstream status("/proc/self/status");
        for (std::string line; std::getline(status, line);) {
            if (line.starts_with(name))
                return std::stol(line.substr(name.size()));
        }
        return 0;
    }

    const long atStart = kilobytes("VmRSS:");
};
