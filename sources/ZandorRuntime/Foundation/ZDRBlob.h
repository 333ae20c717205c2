#pragma once

#include <cstdint>

// A byte buffer that grows. Its owner initializes and finalizes it.
struct ZDRBlob {
    uint8_t* bytes = nullptr;
    uint32_t length = 0;
    uint32_t capacity = 0;
};

void ZDRBlobInitialize(ZDRBlob* blob, uint32_t capacity);
// Adds bytes of any content. False, with nothing changed, when the memory can't be had.
[[nodiscard]] bool ZDRBlobGrow(ZDRBlob* blob, uint64_t length);
void ZDRBlobFinalize(ZDRBlob* blob);
