#include "Host/Base/HBRandom.h"

#include <glib.h>

// The additive generator x[n] = x[n - 3] + x[n - 31] of the C library, begun with a multiplicative
// one. Its first ten rounds are thrown away.
HBRandom::HBRandom(uint32_t seed)
{
    auto word = int32_t(seed ? seed : 1);
    for (uint32_t& value : state) {
        value = uint32_t(word);
        word = int32_t(int64_t(word) * 16807 % 2147483647);
        if (word < 0)
            word += 2147483647;
    }
    for (int i = 0; i < 310; i++)
        next();
}

int32_t HBRandom::next()
{
    uint32_t sum = state[front] += state[rear];
    front = (front + 1) % 31;
    rear = (rear + 1) % 31;
    return int32_t(sum >> 1);
}

HBRef<HBString> HBCreateRandomIdentifier()
{
    char* identifier = g_uuid_string_random();
    for (char* at = identifier; *at; at++)
        *at = g_ascii_toupper(*at);
    auto result = HBStringCreate(identifier);
    g_free(identifier);
    return result;
}
