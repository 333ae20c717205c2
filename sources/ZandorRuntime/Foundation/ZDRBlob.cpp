/*
 * Keeps a byte buffer on the C heap whose length is raised first and whose new bytes the caller
 * then fills. Growing may move the buffer, so pointers into it last only until the next growth.
 */
#include "ZandorRuntime/Foundation/ZDRBlob.h"

#include <algorithm>
#include <cstdlib>

void ZDRBlobInitialize(ZDRBlob* blob, uint32_t capacity)
{
    blob->bytes = capacity ? static_cast<uint8_t*>(std::malloc(capacity)) : nullptr;
    blob->length = 0;
    blob->capacity = capacity;
}

bool ZDRBlobGrow(ZDRBlob* blob, uint64_t length)
{
    if (length > UINT32_MAX - blob->length)
        return false;
    uint64_t wanted = blob->length + length;
    // The test for null bytes covers a failed first allocation and a finalized blob, where the
    // capacity can still be above 0. Otherwise the capacity at least doubles: with 10 of 16 bytes
    // used, 10 more give 32.
    if (wanted > blob->capacity || (wanted && !blob->bytes)) {
        uint64_t capacity =
            blob->bytes ? std::max<uint64_t>(blob->capacity * 2ull, wanted) : wanted;
        capacity = std::min<uint64_t>(capacity, UINT32_MAX);
        void* bytes = std::realloc(blob->bytes, capacity);
        if (!bytes)
            return false;
        blob->bytes = static_cast<uint8_t*>(bytes);
        blob->capacity = uint32_t(capacity);
    }
    blob->length = uint32_t(wanted);
    return true;
}

void ZDRBlobFinalize(ZDRBlob* blob)
{
    std::free(blob->bytes);
    blob->bytes = nullptr;
    blob->length = 0;
}
