#pragma once

#include <cstddef>

size_t HBGetCacheLineSize(); // 64 when unknown, never below 8
