#pragma once

#include <cstddef>
#include <cstdint>

size_t HBGetCacheLineSize(); // 64 when unknown, never below 8
int64_t HBGetMemorySize();   // of the machine, in bytes
