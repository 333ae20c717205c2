#include "Host/Base/HBLog.h"

#include <cstdio>
#include <mutex>
#include <syslog.h>

// Held while a sink runs, which may itself log or replace the sink.
static constinit std::recursive_mutex sinkMutex;
static constinit HBLogSink* sink = nullptr;

static bool giveToSink(HBLogKind kind, std::string_view line)
{
    std::lock_guard lock(sinkMutex);
    if (!sink)
        return false;
    HBLogSink current = *sink;
    current(kind, line);
    return true;
}

// In one piece: the stream's own lock keeps lines from mixing, the application's included.
static void printLine(std::string_view line)
{
    std::string whole(line);
    whole += '\n';
    std::fwrite(whole.data(), 1, whole.size(), stderr);
}

void HBLogLine(std::string_view line)
{
    if (giveToSink(HBLogKind::Log, line))
        return;
    syslog(LOG_USER | LOG_NOTICE, "%s", std::string(line).c_str());
    printLine(line);
}

void HBConsoleLine(std::string_view line)
{
    if (!giveToSink(HBLogKind::Console, line))
        printLine(line);
}

void HBLogSetSink(HBLogSink newSink)
{
    auto replacement = newSink ? new HBLogSink(std::move(newSink)) : nullptr;
    std::unique_lock lock(sinkMutex);
    std::swap(sink, replacement);
    lock.unlock();
    delete replacement;
}
