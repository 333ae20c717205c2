#pragma once

#include <cstdlib>

// Plain memory of the C library, for blocks that a data object takes over or a C interface fills.
inline void* ZDRMalloc(size_t size)
{
    return std::malloc(size);
}

// The name says at the call what the block is for.
inline void* ZDRMallocWithName(size_t size, const char* /*name*/)
{
    return std::malloc(size);
}

inline void ZDRFree(void* block)
{
    std::free(block);
}
