#pragma once

#include <cstdint>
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

// std::unique_ptr<T, ZDRFreed> owns such a block.
struct ZDRFreed {
    void operator()(void* block) const { ZDRFree(block); }
};

inline void ZDRStaticArrayApplyFunction(
    void* const* words, int64_t count, void (*function)(void* word, void* context), void* context)
{
    for (int64_t i = 0; i < count; i++)
        function(words[i], context);
}
