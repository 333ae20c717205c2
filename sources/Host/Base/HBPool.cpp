#include "Host/Base/HBPool.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>

// Under the address sanitizer every instance has a block of its own, or it could not see the use of
// one that is gone.
#ifndef __has_feature // clang asks so
#define __has_feature(name) 0
#endif
#if defined(__SANITIZE_ADDRESS__) || __has_feature(address_sanitizer)
static constexpr bool kUsesPools = false;
#else
static constexpr bool kUsesPools = true;
#endif

// A chunk begins at a multiple of its size, so that it is found from the address of a block.
static constexpr size_t kChunkSize = 2 * 1024 * 1024;

//   | this head | a bit for each free block, in words of 64 | blocks |
struct HBPoolChunk {
    using Word = std::atomic<uint64_t>;

    HBPool* pool;
    HBPoolChunk* next; // in the pool's list
    uint32_t wordCount;
    uint32_t firstBlock;                     // where the blocks begin
    std::atomic<uint32_t> firstFreeWord = 0; // a good place to start looking
    std::atomic<bool> isListed = true;

    Word* freeBits() { return reinterpret_cast<Word*>(this + 1); }
    std::byte* blocks() { return reinterpret_cast<std::byte*>(this) + firstBlock; }
};

namespace {

// Neighbouring blocks, one word of bits, that a thread has taken out of a chunk to hand them out
// without a lock.
struct Reserve {
    HBPoolChunk* chunk;
    uint32_t word;
    uint32_t blockSize;
    uint64_t bits;
};

constexpr uint32_t kMaximumPoolCount = 24;

} // namespace

[[gnu::tls_model(
    "initial-exec")]] static thread_local constinit Reserve reserves[kMaximumPoolCount + 1];

static void listChunk(HBPoolChunk* chunk)
{
    chunk->next = chunk->pool->available;
    chunk->pool->available = chunk;
    chunk->isListed = true;
}

// Whoever gives bits back looks at the list afterwards, and whoever takes a chunk off the list
// looks at its bits afterwards: one of them sees the other, and no free block is forgotten.
static void giveBack(HBPoolChunk* chunk, uint32_t word, uint64_t bits)
{
    chunk->freeBits()[word].fetch_or(bits);
    if (word < chunk->firstFreeWord.load(std::memory_order_relaxed))
        chunk->firstFreeWord.store(word, std::memory_order_relaxed);
    if (chunk->isListed)
        return;
    std::lock_guard lock(chunk->pool->mutex);
    if (!chunk->isListed)
        listChunk(chunk);
}

// The free blocks of the first word that has any, or only the first block.
static bool takeBlocks(HBPoolChunk* chunk, bool onlyOne, Reserve* reserve)
{
    uint32_t start = chunk->firstFreeWord.load(std::memory_order_relaxed);
    for (uint32_t i = 0; i < chunk->wordCount; i++) {
        uint32_t word = start + i < chunk->wordCount ? start + i : start + i - chunk->wordCount;
        uint64_t bits = chunk->freeBits()[word];
        if (!bits)
            continue;
        bits = onlyOne ? bits & -bits : bits;
        chunk->freeBits()[word].fetch_and(~bits);
        chunk->firstFreeWord.store(word, std::memory_order_relaxed);
        *reserve = {chunk, word, chunk->pool->blockSize, bits};
        return true;
    }
    return false;
}

namespace {

// Gives back what a thread has not used when it ends.
struct ReserveKeeper {
    bool isNeeded = false;
    ~ReserveKeeper();
};

thread_local ReserveKeeper keeper;

} // namespace

static thread_local constinit bool hasGivenBack = false;

ReserveKeeper::~ReserveKeeper()
{
    hasGivenBack = true;
    for (Reserve& reserve : reserves) {
        Reserve last = std::exchange(reserve, {});
        if (last.bits)
            giveBack(last.chunk, last.word, last.bits);
    }
}

static HBPoolChunk* createChunk(HBPool& pool, size_t alignment)
{
    void* memory = std::aligned_alloc(kChunkSize, kChunkSize);
    if (!memory)
        throw std::bad_alloc();
    size_t wordCount = (kChunkSize / pool.blockSize + 63) / 64;
    size_t head = sizeof(HBPoolChunk) + wordCount * sizeof(HBPoolChunk::Word);
    size_t firstBlock = (head + alignment - 1) / alignment * alignment;
    size_t count = (kChunkSize - firstBlock) / pool.blockSize;
    auto chunk =
        new (memory) HBPoolChunk{&pool, nullptr, uint32_t(wordCount), uint32_t(firstBlock)};
    for (size_t word = 0; word < wordCount; word++) {
        size_t left = count - std::min(count, word * 64);
        chunk->freeBits()[word] = left >= 64 ? ~uint64_t(0) : (uint64_t(1) << left) - 1;
    }
    return chunk;
}

// With the pool locked.
static void checkBlockSize(HBPool& pool, uint32_t blockSize)
{
    static constinit std::atomic<uint32_t> poolCount = 0;
    if (!pool.blockSize) {
        pool.blockSize = blockSize;
        pool.number = ++poolCount;
    }
    if (pool.blockSize == blockSize && pool.number <= kMaximumPoolCount)
        return;
    std::fprintf(stderr, "HBPool: too many pools, or a derived type without one of its own\n");
    std::abort();
}

// What other thread-local objects take while they end comes one by one and through the place that
// no pool has: nobody would give a reserve back any more.
static Reserve& refill(HBPool& pool, size_t size, size_t alignment)
{
    if (!hasGivenBack)
        keeper.isNeeded = true;
    std::lock_guard lock(pool.mutex);
    checkBlockSize(pool, uint32_t((size + alignment - 1) / alignment * alignment));
    Reserve& reserve = reserves[hasGivenBack ? 0 : pool.number.load()];
    for (;;) {
        if (!pool.available)
            listChunk(createChunk(pool, alignment));
        HBPoolChunk* chunk = pool.available;
        if (takeBlocks(chunk, hasGivenBack, &reserve))
            return reserve;
        pool.available = chunk->next;
        chunk->isListed = false;
        if (takeBlocks(chunk, hasGivenBack, &reserve)) {
            listChunk(chunk);
            return reserve;
        }
    }
}

void* HBPoolTake(HBPool& pool, size_t size, size_t alignment)
{
    if (!kUsesPools)
        return HBAllocateInstance(size, alignment);
    Reserve* reserve = &reserves[pool.number.load(std::memory_order_relaxed)];
    while (!reserve->bits)
        reserve = &refill(pool, size, alignment);
    size_t index = reserve->word * 64 + size_t(std::countr_zero(reserve->bits));
    reserve->bits &= reserve->bits - 1;
    std::byte* block = reserve->chunk->blocks() + index * reserve->blockSize;
    for (int line = 0; line < 256; line += 64) // the next instance most likely lies here
        __builtin_prefetch(block + reserve->blockSize + line, 1);
    return block;
}

void HBPoolGive(HBPool& pool, void* memory)
{
    if (!kUsesPools)
        return std::free(memory);
    auto address = reinterpret_cast<uintptr_t>(memory);
    auto chunk = reinterpret_cast<HBPoolChunk*>(address & ~(kChunkSize - 1));
    uint32_t index = uint32_t(static_cast<std::byte*>(memory) - chunk->blocks()) / pool.blockSize;
    uint64_t bit = uint64_t(1) << index % 64;
    Reserve& reserve = reserves[pool.number.load(std::memory_order_relaxed)];
    if (reserve.chunk == chunk && reserve.word == index / 64)
        reserve.bits |= bit;
    else
        giveBack(chunk, index / 64, bit);
}

// Small blocks of any kind come from one pool for each size.

static constexpr size_t kStep = 16;
static constexpr size_t kLargestSmallSize = 128;
static constinit HBPool smallPools[kLargestSmallSize / kStep];

static size_t roundedUp(size_t size)
{
    return std::max(kStep, (size + kStep - 1) / kStep * kStep);
}

void* HBAllocateBlock(size_t size)
{
    if (kUsesPools && size <= kLargestSmallSize) {
        size_t blockSize = roundedUp(size);
        return HBPoolTake(smallPools[blockSize / kStep - 1], blockSize, kStep);
    }
    void* memory = std::malloc(size);
    if (!memory)
        throw std::bad_alloc();
    return memory;
}

void HBFreeBlock(void* memory, size_t size)
{
    if (kUsesPools && size <= kLargestSmallSize && memory)
        HBPoolGive(smallPools[roundedUp(size) / kStep - 1], memory);
    else
        std::free(memory);
}

void* HBAllocateInstance(size_t size, size_t alignment, size_t tail)
{
    size_t whole = size + tail;
    void* memory = alignment <= kStep
        ? HBAllocateBlock(whole)
        : std::aligned_alloc(alignment, (whole + alignment - 1) / alignment * alignment);
    if (!memory)
        throw std::bad_alloc();
    return std::memset(memory, 0, size);
}

void HBFreeInstance(void* memory, size_t size, size_t alignment)
{
    if (alignment <= kStep)
        HBFreeBlock(memory, size);
    else
        std::free(memory);
}
