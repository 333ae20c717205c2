#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

// Reads numbers from the bytes of a file, which may end anywhere and say anything: what lies behind
// their end is 0. The offsets of a format are best named in an enum beside its reader.
struct HBByteReader {
    std::span<const uint8_t> bytes;
    bool isBigEndian = false;

    uint64_t size() const { return bytes.size(); }
    bool contains(uint64_t offset, uint64_t length) const
    {
        return offset <= size() && length <= size() - offset;
    }

    // An unsigned integer of 1 to 8 bytes.
    uint64_t read(uint64_t offset, uint64_t length) const
    {
        uint64_t word = 0;
        if (contains(offset, sizeof word)) // in one piece, which is quicker
            std::memcpy(&word, bytes.data() + offset, sizeof word);
        else if (contains(offset, length))
            std::memcpy(&word, bytes.data() + offset, length);
        uint64_t surplus = 64 - 8 * length;
        return isBigEndian ? __builtin_bswap64(word) >> surplus : word << surplus >> surplus;
    }
    uint8_t read1(uint64_t offset) const { return uint8_t(read(offset, 1)); }
    uint16_t read2(uint64_t offset) const { return uint16_t(read(offset, 2)); }
    uint32_t read4(uint64_t offset) const { return uint32_t(read(offset, 4)); }
    uint64_t read8(uint64_t offset) const { return read(offset, 8); }

    // As much of that part as there is.
    HBByteReader part(uint64_t offset, uint64_t length = UINT64_MAX) const
    {
        uint64_t start = std::min(offset, size());
        return {bytes.subspan(start, std::min(length, size() - start)), isBigEndian};
    }
    bool startsWith(std::string_view text) const
    {
        return std::string_view(reinterpret_cast<const char*>(bytes.data()), size())
            .starts_with(text);
    }
};
