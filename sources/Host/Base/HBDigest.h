#pragma once

#include "Host/Base/HBString.h"

#include <array>

// MD5, for cache keys.
class HBMD5 {
public:
    HBMD5();
    void update(const void* bytes, size_t length);
    void update(const HBString* string) { update(string->utf8(), string->text().size()); }
    std::array<uint8_t, 16> finish();

private:
    void block(const uint8_t* bytes);
    uint32_t state[4];
    uint64_t length = 0;
    uint8_t rest[64];
};

std::array<uint8_t, 16> HBMD5Get(const void* bytes, size_t length);
std::string HBMD5GetHexadecimal(const std::array<uint8_t, 16>& digest); // lower case
