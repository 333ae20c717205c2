#pragma once

#include "Host/Base/HBObject.h"

#include <mutex>

// The memory of one type's instances. Constant-initialized; its blocks stay with the process.
struct HBPool {
    std::mutex mutex;
    void* free = nullptr;      // given back, the last one first
    std::byte* next = nullptr; // never used yet
    std::byte* end = nullptr;
    size_t blockSize = 0;
};
