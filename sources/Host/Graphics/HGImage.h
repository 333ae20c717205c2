#pragma once

#include "Host/Base/HBObject.h"

#include <functional>

extern HBClass kHGImageClass;

// The order of a pixel's bytes in memory.
enum class HGByteOrder : int32_t { RGBA, BGRA };

// What the fourth byte of each pixel says. First and last tell where it lies when the pixel is seen
// as a 32-bit number: first with BGRA.
enum class HGAlphaKind : int32_t {
    None,
    PremultipliedLast, // the colours are multiplied by it
    PremultipliedFirst,
    StraightLast,
    StraightFirst,
    SkippedLast, // nothing: the picture is opaque
    SkippedFirst,
    AlphaOnly, // all there is: the picture is black
};

// How a picture lies in memory, the top row first. No operation converts colours. The defaults are
// what textures need.
struct HGPixelLayout {
    int64_t width = 0; // a side is 32,767 at most
    int64_t height = 0;
    int64_t bytesPerRow = 0; // any length that holds a row
    HGByteOrder byteOrder = HGByteOrder::RGBA;
    HGAlphaKind alphaKind = HGAlphaKind::PremultipliedLast;

    static constexpr int32_t bitsPerComponent = 8;
    static constexpr int32_t bitsPerPixel = 32;
    static constexpr int64_t kMaximumSide = 32767;

    bool hasAlpha() const;
    // Not empty, and so many bytes hold its rows.
    bool fits(int64_t length) const;
};

// A picture that never changes and that any thread may read.
struct HGImage : HBObject {
    static constexpr HBClass& kClass = kHGImageClass;

    const HGPixelLayout layout;
    const uint8_t* bytes() const { return memory; }

protected:
    HGImage(const HGPixelLayout& layout, const uint8_t* memory, std::function<void()> giveBack)
        : layout(layout)
        , memory(memory)
        , giveBack(std::move(giveBack))
    {
    }
    ~HGImage() { giveBack(); }

private:
    const uint8_t* memory;
    std::function<void()> giveBack;
};

// Copies the bytes. Null for an empty picture and when they are too few for its rows.
HBRef<HGImage> HGImageCreate(const HGPixelLayout& layout, const void* bytes, int64_t length);
// Uses the bytes where they are. `giveBack` runs once: when the picture goes, or at once when the
// result is null.
HBRef<HGImage> HGImageCreateTakingOver(
    const HGPixelLayout& layout, const void* bytes, int64_t length, std::function<void()> giveBack);
