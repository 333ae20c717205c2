#pragma once

#include <cstddef>
#include <cstdint>

// Times sections of code, nested as they are called, into memory of the caller. One for the
// process; any thread may call it, but nesting is only meaningful while one thread times.
struct ZDRProfilerBlock {
    char name[24]; // 23 characters
    uint32_t callCount;
    uint64_t startTime;                       // nanoseconds of the monotonic clock
    uint64_t time;                            // nanoseconds so far
    uint32_t parent, nextSibling, firstChild; // 0: none
};
static_assert(sizeof(ZDRProfilerBlock) <= 72);

void ZDRProfilerCreate(void* buffer, size_t size);
bool ZDRProfilerIsEnabled();
void ZDRProfilerEnable(bool enable);
void ZDRProfilerCleanup();

void ZDRProfilerStartTimer(const char* name);
void ZDRProfilerEndTimer();
void ZDRProfilerEndFrame(); // forgets all sections

// Calls back for each section of the frame, outer ones first.
using ZDRProfilerCallback = void (*)(const ZDRProfilerBlock* block, uint32_t depth, void* context);
void ZDRProfilerProcessFrame(ZDRProfilerCallback callback, void* context);
void ZDRProfilerProcessLogCallback(const ZDRProfilerBlock* block, uint32_t depth, void* context);

void ZDRConvertTimeToString(char* buffer, size_t size, double seconds); // "250.000 ms"
