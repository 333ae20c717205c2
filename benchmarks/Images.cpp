// Decoding into the bitmap that textures need, with the answer on alpha, beside GdkPixbuf decoding
// the same bytes into a buffer of its own.

#include "Host/Base/HBData.h"
#include "ZandorRuntime/Core/ZDRImage.h"

#include <benchmark/benchmark.h>

#include <gdk-pixbuf/gdk-pixbuf.h>

#include <algorithm>
#include <map>
#include <string>

// Measures how long the engine and GdkPixbuf take to decode one large picture as PNG with alpha,
// PNG without and JPEG. `draw` makes the pixels, `encode` turns them into a file in memory and
// keeps it, and both benchmarks fetch that same file before their loops start. Each pass decodes
// from the start with a new image or loader.
static constexpr int kSide = 4096;

struct Picture {
    const char* format;
    bool hasAlpha;
};

// Soft shapes with some noise and, if wanted, a transparent frame.
static GdkPixbuf* draw(bool hasAlpha)
{
    GdkPixbuf* picture = gdk_pixbuf_new(GDK_COLORSPACE_RGB, hasAlpha, 8, kSide, kSide);
    int channels = hasAlpha ? 4 : 3;
    uint32_t random = 1;
    for (int y = 0; y < kSide; y++) {
        // Rows may be padded, so the stride is used rather than width times channels.
        uint8_t* row = gdk_pixbuf_get_pixels(picture) + y * gdk_pixbuf_get_rowstride(picture);
        for (int x = 0; x < kSide; x++) {
            // A linear congruential step that wraps at 32 bits. Its fixed seed makes the same
            // picture in every run.
            random = random * 1664525 + 1013904223;
            uint8_t* pixel = row + x * channels;
            // The division comes before the xor. The noise is two high bits, so it changes a value
            // by at most 3; 4095 / 16 is 255, so the shape fits in a byte.
            pixel[0] = uint8_t(x / 16 ^ (random >> 30));
            pixel[1] = uint8_t(y / 16 ^ (random >> 28 & 3));
            pixel[2] = uint8_t((x + y) / 32);
            // Distance to the nearest edge. Alpha is half of it, so it rises from 0 at the edge to
            // 255 at 510 pixels inwards.
            int toEdge = std::min({x, y, kSide - 1 - x, kSide - 1 - y});
            if (hasAlpha)
                pixel[3] = uint8_t(std::min(toEdge / 2, 255));
        }
    }
    return picture;
}

// Made once: it takes longer than what is measured.
static HBRef<HBData> encode(const Picture& picture)
{
    static std::map<std::pair<std::string, bool>, HBRef<HBData>> files;
    // Looking up a missing key adds an empty entry, which the code below fills through this
    // reference. The key holds the format as a string, so it is compared by text and not by
    // pointer.
    HBRef<HBData>& file = files[{picture.format, picture.hasAlpha}];
    if (file)
        return file;
    GdkPixbuf* pixels = draw(picture.hasAlpha);
    gchar* bytes = nullptr;
    gsize length = 0;
    gdk_pixbuf_save_to_bufferv(pixels, &bytes, &length, picture.format, nullptr, nullptr, nullptr);
    file = HBDataCreate(bytes, int64_t(length));
    g_free(bytes);
    g_object_unref(pixels);
    return file;
}

static void cacheBitmap(benchmark::State& state, Picture picture)
{
    auto file = encode(picture);
    for (auto _ : state) {
        auto image = ZDRImageCreateWithData(file);
        ZDRImageCacheBitmap(image);
        benchmark::DoNotOptimize(ZDRImageHasAlpha(image));
    }
}

static void gdkPixbuf(benchmark::State& state, Picture picture)
{
    auto file = encode(picture);
    for (auto _ : state) {
        GdkPixbufLoader* loader = gdk_pixbuf_loader_new();
        gdk_pixbuf_loader_write(loader, file->bytes(), gsize(file->length()), nullptr);
        // Closing ends the decoding, so it must come before the picture is fetched. The loader
        // owns that picture, hence the single unref.
        gdk_pixbuf_loader_close(loader, nullptr);
        benchmark::DoNotOptimize(gdk_pixbuf_loader_get_pixbuf(loader));
        g_object_unref(loader);
    }
}

static constexpr Picture kPNGWithAlpha{"png", true}, kPNG{"png", false}, kJPEG{"jpeg", false};

BENCHMARK_CAPTURE(cacheBitmap, PNGWithAlpha, kPNGWithAlpha)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(gdkPixbuf, PNGWithAlpha, kPNGWithAlpha)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(cacheBitmap, PNG, kPNG)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(gdkPixbuf, PNG, kPNG)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(cacheBitmap, JPEG, kJPEG)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(gdkPixbuf, JPEG, kJPEG)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
