#pragma once

#include "Host/Base/HBString.h"

#include <array>
#include <memory>

// MD5, for cache keys.
class HBMD5 {
public:
    HBMD5();
    void update(const void* bytes, size_t length);
    void update(const HBString* string) { update(string->utf8(), string->text().size()); }
    std::array<uint8_t, 16> finish(); // no updates after it

private:
    std::unique_ptr<void, void (*)(void*)> checksum;
};

std::array<uint8_t, 16> HBMD5Get(const void* bytes, size_t length);
std::string HBMD5GetHexadecimal(const std::array<uint8_t, 16>& digest); // lower case
