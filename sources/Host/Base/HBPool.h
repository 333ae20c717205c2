#pragma once

#include "Host/Base/HBObject.h"

#include <mutex>

struct HBPoolChunk;

// The memory of one type's instances, all of one size. Instances made one after the other lie side
// by side, also where others have been before. Constant-initialized; its chunks stay with the
// process.
struct HBPool {
    std::mutex mutex;                 // guards the list and the next two
    HBPoolChunk* available = nullptr; // the chunks that may have free blocks
    uint32_t blockSize = 0;
    std::atomic<uint32_t> number = 0; // its place among the reserves of each thread, from 1
};
