/*
 * Allocates memory for pixels and converts them: between straight and premultiplied alpha, between
 * byte orders, and from three bytes to four. Small blocks come from calloc and big ones from mmap.
 * The size alone tells HGPixelsFree which it was, so it needs the same size as HGPixelsAllocate.
 * The arithmetic takes a pixel as one 32-bit number, and alpha is the fourth byte in memory
 * throughout.
 */
#include "Host/Graphics/HGPixelsInternal.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <sys/mman.h>

// Memory

static constexpr size_t kPage = 4096, kLargePage = size_t(2) << 20;

static size_t pagesFor(size_t size)
{
    // Rounds up to whole pages: 4096 stays as it is, 4097 becomes 8192.
    return (size + kPage - 1) & ~(kPage - 1);
}

void HGPixelsAskForLargePages(uint8_t* memory, int64_t size)
{
    // The bytes up to the next page boundary, 0 if the block begins on one. madvise takes only
    // such addresses, and the length is cut to whole pages so that the advice stays within the
    // block. It is a hint, so its failure changes nothing.
    size_t before = -reinterpret_cast<uintptr_t>(memory) & (kPage - 1);
    if (size_t(size) >= 2 * kLargePage)
        madvise(memory + before, (size_t(size) - before) & ~(kPage - 1), MADV_HUGEPAGE);
}

// From the address space, so that it is zero without being touched, and aligned, since large pages
// begin only at their own multiples.
static uint8_t* allocateLargePages(size_t size)
{
    // With one large page to spare, a multiple of 2 MiB lies within the first 2 MiB, and `size`
    // bytes fit behind it. If the mapping begins 0.5 MiB past a multiple, 1.5 MiB go back in front
    // and 0.5 MiB behind.
    size_t reserved = size + kLargePage;
    void* memory =
        mmap(nullptr, reserved, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED)
        return nullptr;
    auto begin = static_cast<uint8_t*>(memory);
    size_t before = -reinterpret_cast<uintptr_t>(begin) & (kLargePage - 1);
    // There may be nothing to give back in front, and munmap refuses a length of zero. Behind
    // there is always something, as `before` is less than a large page.
    if (before)
        munmap(begin, before);
    munmap(begin + before + size, kLargePage - before);
    HGPixelsAskForLargePages(begin + before, int64_t(size));
    return begin + before;
}

uint8_t* HGPixelsAllocate(int64_t size)
{
    if (size_t(size) < 2 * kLargePage)
        return static_cast<uint8_t*>(std::calloc(size_t(size), 1));
    return allocateLargePages(pagesFor(size_t(size)));
}

void HGPixelsFree(uint8_t* memory, int64_t size)
{
    if (size_t(size) < 2 * kLargePage)
        std::free(memory);
    else
        munmap(memory, pagesFor(size_t(size)));
}

// Pixels as 32-bit numbers, in any byte order of the machine

static constexpr uint32_t kAlphaMask =
    std::bit_cast<uint32_t>(std::array<uint8_t, 4>{0, 0, 0, 255});

static uint32_t load(const uint8_t* pixel)
{
    // Copied, since a pixel may begin at any address: HGPixelsWiden reads at multiples of three.
    uint32_t bits;
    std::memcpy(&bits, pixel, 4);
    return bits;
}

static void store(uint8_t* pixel, uint32_t bits)
{
    std::memcpy(pixel, &bits, 4);
}

// All four bytes times `factor` / 255, rounded; two at a time in 16 bits each.
static uint32_t multiply(uint32_t bits, uint32_t factor)
{
    auto pair = [factor](uint32_t bytes) {
        // 255 * 255 + 128 still fits in 16 bits, so neither byte runs into the other. Adding the
        // upper byte before the shift turns a division by 256 into one by 255: 200 * 128 + 128 =
        // 25728, plus 100 is 25828, and the shift leaves 100.
        uint32_t product = bytes * factor + 0x800080;
        return (product + (product >> 8 & 0xFF00FF)) >> 8 & 0xFF00FF;
    };
    return pair(bits & 0xFF00FF) | pair(bits >> 8 & 0xFF00FF) << 8;
}

static uint32_t alphaOf(uint32_t bits)
{
    return std::endian::native == std::endian::little ? bits >> 24 : bits & 255;
}

static uint32_t premultiplied(uint32_t bits)
{
    // The multiplication has also changed alpha, so the old one is put back.
    return (multiply(bits, alphaOf(bits)) & ~kAlphaMask) | (bits & kAlphaMask);
}

// Most parts of most pictures are opaque, and cost no more than reading them.
static constexpr int64_t kBlock = 64;

static bool isOpaque(const uint8_t* block)
{
    uint32_t all = kAlphaMask;
    for (int64_t i = 0; i < kBlock; i++)
        all &= load(block + 4 * i);
    return all == kAlphaMask;
}

uint8_t HGPixelsPremultiply(uint8_t* pixels, int64_t count)
{
    uint8_t lowest = 255;
    for (int64_t first = 0; first < count; first += kBlock) {
        int64_t end = std::min(first + kBlock, count);
        // A factor of 255 changes no colour, so opaque blocks are skipped. isOpaque reads 64
        // pixels, so a shorter block at the end must not be given to it.
        if (end - first == kBlock && isOpaque(pixels + 4 * first))
            continue;
        for (uint8_t* pixel = pixels + 4 * first; pixel < pixels + 4 * end; pixel += 4) {
            lowest = std::min(lowest, pixel[3]);
            store(pixel, premultiplied(load(pixel)));
        }
    }
    return lowest;
}

uint8_t HGPixelsGetLowestAlpha(const uint8_t* pixels, int64_t count)
{
    uint8_t lowest = 255;
    for (int64_t i = 0; i < count; i++)
        lowest = std::min(lowest, pixels[4 * i + 3]);
    return lowest;
}

// Each load takes four bytes, of which the last belongs to the next colour; the mask overwrites it
// with full alpha.
void HGPixelsWiden(const uint8_t* colors, uint8_t* pixels, int64_t count)
{
    // The last one has no fourth byte behind it.
    for (int64_t i = 0; i + 1 < count; i++)
        store(pixels + 4 * i, load(colors + 3 * i) | kAlphaMask);
    if (count > 0) {
        std::memcpy(pixels + 4 * count - 4, colors + 3 * count - 3, 3);
        pixels[4 * count - 1] = 255;
    }
}

// Rows of other kinds

static uint8_t divided(uint8_t color, uint8_t alpha)
{
    // Alpha 0 has no colour to recover, and a colour above its alpha is held at 255. 100 with
    // alpha 128 gives 25564 / 128 = 199, which premultiplies to 100 again.
    return alpha ? uint8_t(std::min((color * 255 + alpha / 2) / alpha, 255)) : 0;
}

void HGPixelsCopyStraightRow(const HGPixelLayout& layout, const uint8_t* row, uint8_t* straight)
{
    bool isPremultiplied = layout.alphaKind == HGAlphaKind::PremultipliedLast
        || layout.alphaKind == HGAlphaKind::PremultipliedFirst;
    // Red and blue are at 0 and 2 or the other way round, so 2 - red is blue. Pixels with alpha
    // only come out black.
    int red = layout.byteOrder == HGByteOrder::RGBA ? 0 : 2;
    for (const uint8_t* pixel = row; pixel < row + 4 * layout.width; pixel += 4) {
        for (int component : {red, 1, 2 - red}) {
            uint8_t color = layout.alphaKind == HGAlphaKind::AlphaOnly ? 0 : pixel[component];
            *straight++ = isPremultiplied ? divided(color, pixel[3]) : color;
        }
        if (layout.hasAlpha())
            *straight++ = pixel[3];
    }
}

void HGPixelsCopyPremultipliedRow(
    const HGPixelLayout& layout, const uint8_t* row, HGByteOrder byteOrder, uint8_t* pixels)
{
    // The changes are made in the copy, so `row` stays as it was; the two must not overlap.
    // Swapping before premultiplying does no harm, as all three colours are multiplied alike.
    std::memcpy(pixels, row, size_t(4 * layout.width));
    for (uint8_t* pixel = pixels; pixel < pixels + 4 * layout.width; pixel += 4) {
        if (layout.alphaKind == HGAlphaKind::AlphaOnly)
            store(pixel, load(pixel) & kAlphaMask);
        if (layout.byteOrder != byteOrder)
            std::swap(pixel[0], pixel[2]);
    }
    if (layout.alphaKind == HGAlphaKind::StraightLast
        || layout.alphaKind == HGAlphaKind::StraightFirst)
        HGPixelsPremultiply(pixels, layout.width);
}
