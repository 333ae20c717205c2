/*
 * Divides colours by their alpha, four pixels at a time in 16-byte vectors. A remainder goes
 * through the same code in a padded block. Source and destination may be the same array.
 */
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRPixels.h"

#include <algorithm>
#include <cstring>

using Words = uint32_t __attribute__((vector_size(16)));
using Integers = int32_t __attribute__((vector_size(16)));
using Floats = float __attribute__((vector_size(16)));

// One colour of four pixels. No quotient is above 255, as long as no colour is above its alpha.
static Words divide(Words colors, Floats factors)
{
    Floats quotients =
        __builtin_convertvector(__builtin_convertvector(colors, Integers), Floats) * factors;
    // A colour of 200 with alpha 100 gives 2, cut to 1. Otherwise it would spill into the next
    // channel when shifted.
    quotients = quotients > 1.0f ? Floats{1, 1, 1, 1} : quotients;
    // Rounds down: 64 with alpha 128 gives 0.5, then 127.5, then 127.
    return __builtin_convertvector(__builtin_convertvector(quotients * 255.0f, Integers), Words);
}

static void divideFour(const uint8_t* source, uint8_t* destination)
{
    Words pixels;
    std::memcpy(&pixels, source, sizeof pixels);
    Words alphas = pixels >> 24;
    Floats factors =
        1.0f / __builtin_convertvector(__builtin_convertvector(alphas, Integers), Floats);
    Words result = divide(pixels & 0xFF, factors) | divide(pixels >> 8 & 0xFF, factors) << 8
        | divide(pixels >> 16 & 0xFF, factors) << 16 | (pixels & 0xFF000000);
    result = alphas == 255 ? pixels : result;
    // Alpha 0 made the factor infinite, so those results are thrown away here.
    result = alphas == 0 ? Words{} : result;
    std::memcpy(destination, &result, sizeof result);
}

void ZDRPixelsDivideByAlpha(const uint8_t* source, uint8_t* destination, int64_t count)
{
    int64_t i = 0;
    for (; i + 4 <= count; i += 4)
        divideFour(source + 4 * i, destination + 4 * i);
    if (i == count)
        return;
    uint8_t rest[16] = {};
    // With six pixels, the last two are copied in and out as 8 bytes.
    std::memcpy(rest, source + 4 * i, size_t(4 * (count - i)));
    divideFour(rest, rest);
    std::memcpy(destination + 4 * i, rest, size_t(4 * (count - i)));
}
