#pragma once

#include "Host/Base/HBFormat.h"

#include <functional>

enum class HBLogKind { Log, Console };

// One finished line to the system log at level 5 and to standard error, from any thread.
void HBLogLine(std::string_view line);

// A line without prefix, to standard error only.
void HBConsoleLine(std::string_view line);

// Gets every log and console line in place of the system, from one thread at a time, and none once
// it is replaced. Null restores the system's way.
using HBLogSink = std::function<void(HBLogKind kind, std::string_view line)>;
void HBLogSetSink(HBLogSink sink);
