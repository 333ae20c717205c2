#pragma once

#include "Host/Base/HBString.h"

// The numbers of the C library's random() from a state of its own, so that the application's
// sequence is not disturbed. Seeds 0 and 1 begin 1804289383, 846930886.
class HBRandom {
public:
    explicit HBRandom(uint32_t seed = 1);
    int32_t next(); // 0 to 2^31 - 1

private:
    uint32_t state[31];
    int front = 3, rear = 0;
};

// 36 characters, upper-case hexadecimal with hyphens.
HBRef<HBString> HBCreateRandomIdentifier();
