/*
 * Asks sysconf for the machine's cache line size, with 64 in place of 0 or failure, and its
 * memory.
 */
#include "Host/Base/HBSystem.h"

#include <algorithm>
#include <unistd.h>

size_t HBGetCacheLineSize()
{
    long size = sysconf(_SC_LEVEL1_DCACHE_LINESIZE);
    return size > 0 ? std::max<size_t>(size_t(size), 8) : 64;
}

int64_t HBGetMemorySize()
{
    return int64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE);
}
