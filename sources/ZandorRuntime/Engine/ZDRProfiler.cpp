/*
 * Times named sections of a frame and gathers them in a tree, whose blocks lie in a buffer that
 * the caller hands over and that is not freed here. Starting a timer looks for a block of that
 * name below the current one or appends one, and makes it current; ending it adds the time gone by
 * and steps back to the parent. Starts and ends must therefore pair up in nested order. The end of
 * a frame clears the tree, so its results have to be read before.
 */
#include "ZandorRuntime/Engine/ZDRProfiler.h"

#include "Host/Base/HBClock.h"
#include "Host/Base/HBLock.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

static constinit std::atomic<bool> isEnabled = false;

// What follows belongs to the mutex. Block 0 is the root.
static constinit HBMutex mutex{"profiler"};
static constinit ZDRProfilerBlock* blocks = nullptr;
static constinit uint32_t capacity = 0, blockCount = 0, current = 0;
// Sections that have found no room, inside of the current one. Their ends close nothing.
static constinit uint32_t lostCount = 0;

static uint64_t now()
{
    return uint64_t(HBClockNow() * 1e9);
}

static void reset()
{
    if (capacity)
        blocks[0] = {};
    blockCount = std::min(capacity, 1u);
    current = lostCount = 0;
}

void ZDRProfilerCreate(void* buffer, size_t size)
{
    std::lock_guard lock(mutex);
    blocks = static_cast<ZDRProfilerBlock*>(buffer);
    capacity = uint32_t(size / sizeof(ZDRProfilerBlock));
    reset();
}

bool ZDRProfilerIsEnabled()
{
    return isEnabled.load(std::memory_order_relaxed);
}

void ZDRProfilerEnable(bool enable)
{
    isEnabled = enable;
}

void ZDRProfilerCleanup()
{
    std::lock_guard lock(mutex);
    reset();
}

static uint32_t findChild(uint32_t parent, const char* name)
{
    uint32_t child = blocks[parent].firstChild;
    // Stored names are cut to fit, so only that much is compared: two long names that begin alike
    // share a block. Index 0 ends the list, as the root is nobody's child.
    while (child && std::strncmp(blocks[child].name, name, sizeof blocks[child].name - 1))
        child = blocks[child].nextSibling;
    return child;
}

static uint32_t appendChild(uint32_t parent, const char* name)
{
    uint32_t child = blockCount++;
    blocks[child] = {};
    blocks[child].parent = parent;
    // Leaves the last byte alone, which the clearing above has set to 0, so a name that is too
    // long still ends.
    std::strncpy(blocks[child].name, name, sizeof blocks[child].name - 1);
    uint32_t* link = &blocks[parent].firstChild;
    while (*link)
        link = &blocks[*link].nextSibling;
    *link = child;
    return child;
}

void ZDRProfilerStartTimer(const char* name)
{
    if (!ZDRProfilerIsEnabled())
        return;
    std::lock_guard lock(mutex);
    // While a section is lost, the ones inside are lost with it, or they would hang below the
    // wrong parent. Two lost starts make lostCount 2, and their two ends bring it back to 0 with
    // current unmoved.
    uint32_t child = capacity && !lostCount ? findChild(current, name) : 0;
    if (!child && !lostCount && blockCount < capacity)
        child = appendChild(current, name);
    if (!child) {
        lostCount++;
        return;
    }
    blocks[child].callCount++;
    blocks[child].startTime = now();
    current = child;
}

void ZDRProfilerEndTimer()
{
    if (!ZDRProfilerIsEnabled())
        return;
    std::lock_guard lock(mutex);
    if (lostCount) {
        lostCount--;
        return;
    }
    if (!current)
        return;
    blocks[current].time += now() - blocks[current].startTime;
    current = blocks[current].parent;
}

void ZDRProfilerEndFrame()
{
    if (ZDRProfilerIsEnabled())
        ZDRProfilerCleanup();
}

static void visitChildren(const std::vector<ZDRProfilerBlock>& copy, uint32_t parent,
    uint32_t depth, ZDRProfilerCallback callback, void* context)
{
    for (uint32_t child = copy[parent].firstChild; child; child = copy[child].nextSibling) {
        callback(&copy[child], depth, context);
        visitChildren(copy, child, depth + 1, callback, context);
    }
}

void ZDRProfilerProcessFrame(ZDRProfilerCallback callback, void* context)
{
    if (!ZDRProfilerIsEnabled())
        return;
    std::vector<ZDRProfilerBlock> copy; // the callback may time, too
    {
        std::lock_guard lock(mutex);
        copy.assign(blocks, blocks + blockCount);
    }
    // The root isn't reported; its children have depth 0.
    if (!copy.empty())
        visitChildren(copy, 0, 0, callback, context);
}

void ZDRConvertTimeToString(char* buffer, size_t size, double seconds)
{
    if (seconds < 1e-6)
        std::snprintf(buffer, size, "%.3f ns", seconds * 1e9);
    else if (seconds < 1e-3)
        std::snprintf(buffer, size, "%.3f us", seconds * 1e6);
    else if (seconds < 1)
        std::snprintf(buffer, size, "%.3f ms", seconds * 1e3);
    else
        std::snprintf(buffer, size, "%.3f s", seconds);
}

void ZDRProfilerProcessLogCallback(const ZDRProfilerBlock* block, uint32_t depth, void*)
{
    char time[32];
    ZDRConvertTimeToString(time, sizeof time, double(block->time) * 1e-9);
    // Depth 0 gets one space, depth 2 eight.
    ZDRLogErr("%s %s time : %s call : #%d", std::string(std::max(4 * depth, 1u), ' ').c_str(),
        static_cast<const char*>(block->name), static_cast<const char*>(time), block->callCount);
}
