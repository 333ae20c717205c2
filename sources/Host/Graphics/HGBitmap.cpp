/*
 * Draws with Cairo into 32-bit pixels, in memory of the caller or allocated here. Every operation
 * runs begin(), its Cairo calls, then end(). The first begin() creates the Cairo context, which
 * later ones use again. Where Cairo can't work on the rows directly, begin() copies them into an
 * aligned buffer and end() copies them back, so that between operations the memory holds the whole
 * picture.
 */
#include "Host/Graphics/HGBitmap.h"

#include "Host/Graphics/HGPixelsInternal.h"

#include <algorithm>
#include <cairo.h>
#include <climits>
#include <cstring>

constinit HBClass kHGBitmapClass{.name = "HGBitmap", .base = &kHGContextClass};

HBRef<HGBitmap> HGBitmapCreateWithMemory(int64_t width, int64_t height, int64_t bytesPerRow,
    HGByteOrder byteOrder, void* memory, int64_t length, std::function<void()> giveBack)
{
    HGPixelLayout layout{width, height, bytesPerRow, byteOrder,
        byteOrder == HGByteOrder::RGBA ? HGAlphaKind::PremultipliedLast
                                       : HGAlphaKind::PremultipliedFirst};
    // Null memory counts as a length of 0, whatever the caller says.
    if (layout.fits(memory ? length : 0))
        return HBCreate<HGBitmap>(layout, static_cast<uint8_t*>(memory), std::move(giveBack));
    // The memory is given back on failure too, so the caller must not free it after this call in
    // either case.
    giveBack();
    return nullptr;
}

HBRef<HGBitmap> HGBitmapCreate(int64_t width, int64_t height)
{
    HGPixelLayout layout{width, height, 4 * width};
    // There is no memory to measure yet, so the largest length is passed and only the layout
    // itself can be refused.
    if (!layout.fits(INT64_MAX))
        return nullptr;
    int64_t size = layout.bytesPerRow * height;
    uint8_t* memory = HGPixelsAllocate(size);
    if (!memory)
        return nullptr;
    // From here on the lambda owns the memory, even if no bitmap comes of it.
    return HGBitmapCreateWithMemory(width, height, layout.bytesPerRow, layout.byteOrder, memory,
        size, [memory, size] { HGPixelsFree(memory, size); });
}

HBRef<HGImage> HGBitmapCopyImage(const HBRef<HGBitmap>& bitmap)
{
    const HGPixelLayout& layout = bitmap->layout;
    return HGImageCreate(layout, bitmap->bytes(), layout.bytesPerRow * layout.height);
}

uint8_t HGBitmapGetLowestAlpha(const HGBitmap* bitmap)
{
    const HGPixelLayout& layout = bitmap->layout;
    uint8_t lowest = 255;
    for (int64_t y = 0; y < layout.height; y++) {
        // Steps by the stride but looks at `width` pixels only, so padding at the end of rows has
        // no say.
        const uint8_t* row = bitmap->bytes() + y * layout.bytesPerRow;
        lowest = std::min(lowest, HGPixelsGetLowestAlpha(row, layout.width));
    }
    return lowest;
}

// Drawing

static bool isUsableByCairo(const HGPixelLayout& layout, const uint8_t* memory)
{
    // Cairo takes the stride as an int and a multiple of 4. Rows of 3 pixels with a stride of 14
    // fail, as 14 % 4 is 2.
    return layout.bytesPerRow % 4 == 0 && layout.bytesPerRow <= INT_MAX
        && reinterpret_cast<uintptr_t>(memory) % 4 == 0;
}

static void copyRows(
    const uint8_t* from, int64_t fromStride, uint8_t* to, int64_t toStride, int64_t height)
{
    // Between strides of 14 and 12 it copies 12 bytes, so the 2 bytes of padding are neither read
    // nor overwritten.
    size_t length = size_t(std::min(fromStride, toStride));
    for (int64_t y = 0; y < height; y++)
        std::memcpy(to + y * toStride, from + y * fromStride, length);
}

// Cairo treats the three colours alike, so the order of its own does not matter.
static cairo_surface_t* createSurface(
    cairo_format_t format, uint8_t* pixels, const HGPixelLayout& layout, int64_t bytesPerRow)
{
    // Cairo does not copy the pixels: they must stay until the surface is finished.
    return cairo_image_surface_create_for_data(
        pixels, format, int(layout.width), int(layout.height), int(bytesPerRow));
}

cairo_t* HGBitmap::begin()
{
    int64_t packed = 4 * layout.width;
    if (!cairo) {
        if (!isUsableByCairo(layout, memory))
            aligned.reset(new uint8_t[size_t(packed * layout.height)]);
        cairo_surface_t* surface = createSurface(CAIRO_FORMAT_ARGB32,
            aligned ? aligned.get() : memory, layout, aligned ? packed : layout.bytesPerRow);
        start(cairo_create(surface), {0, 0, double(layout.width), double(layout.height)});
        // The Cairo context holds its own reference to the surface.
        cairo_surface_destroy(surface);
    }
    // Done each time, not just the first: the memory may have been written to since the last
    // end().
    if (aligned)
        copyRows(memory, layout.bytesPerRow, aligned.get(), packed, layout.height);
    cairo_surface_mark_dirty(cairo_get_target(cairo)); // the bytes are everybody's
    return cairo;
}

void HGBitmap::end()
{
    // Cairo may hold drawing back. It must be in the pixels before they are copied or read.
    cairo_surface_flush(cairo_get_target(cairo));
    if (aligned)
        copyRows(aligned.get(), 4 * layout.width, memory, layout.bytesPerRow, layout.height);
}

// A picture as Cairo can read it. The copy, if one is needed, must outlive the surface.
static cairo_surface_t* createSource(
    const HGImage* image, HGByteOrder byteOrder, std::unique_ptr<uint8_t[]>* copy)
{
    const HGPixelLayout& layout = image->layout;
    cairo_format_t format = layout.hasAlpha() ? CAIRO_FORMAT_ARGB32 : CAIRO_FORMAT_RGB24;
    bool isPremultiplied = layout.alphaKind == HGAlphaKind::PremultipliedLast
        || layout.alphaKind == HGAlphaKind::PremultipliedFirst;
    // The pixels are used in place only if order, alpha and alignment all suit; otherwise they are
    // converted row by row.
    if (layout.byteOrder == byteOrder && (isPremultiplied || !layout.hasAlpha())
        && isUsableByCairo(layout, image->bytes())) {
        // The cast is for Cairo's signature: the surface serves as a source only.
        return createSurface(
            format, const_cast<uint8_t*>(image->bytes()), layout, layout.bytesPerRow);
    }
    int64_t packed = 4 * layout.width;
    copy->reset(new uint8_t[size_t(packed * layout.height)]);
    for (int64_t y = 0; y < layout.height; y++) {
        HGPixelsCopyPremultipliedRow(
            layout, image->bytes() + y * layout.bytesPerRow, byteOrder, copy->get() + y * packed);
    }
    return createSurface(format, copy->get(), layout, packed);
}

void HGBitmap::drawImage(
    const HBRef<HGImage>& image, const HGRect& rect, HGInterpolation interpolation)
{
    // Put this way round, the test also turns away NaN.
    if (!(rect.width > 0 && rect.height > 0))
        return;
    std::unique_ptr<uint8_t[]> copy;
    cairo_surface_t* source = createSource(image, layout.byteOrder, &copy);
    double width = double(image->layout.width), height = double(image->layout.height);

    cairo_t* context = begin();
    cairo_save(context);
    // Flips the picture, whose first row is the top one. With 2 rows in a rect at y 10 of height
    // 4, the scale is -2: row 0 starts at 14 and the last one ends at 10.
    apply({rect.width / width, 0, 0, -rect.height / height, rect.x, rect.y + rect.height}, context);
    cairo_set_source_surface(context, source, 0, 0);
    // Without it the edges of a scaled picture would fade into what is around it.
    cairo_pattern_set_extend(cairo_get_source(context), CAIRO_EXTEND_PAD);
    cairo_pattern_set_filter(cairo_get_source(context),
        interpolation == HGInterpolation::High ? CAIRO_FILTER_BEST : CAIRO_FILTER_GOOD);
    // cairo_save does not cover the path; what was left of one would be filled too.
    cairo_new_path(context);
    cairo_rectangle(context, 0, 0, width, height);
    cairo_fill(context);
    cairo_restore(context);
    end();
    // The Cairo context may still refer to the surface. Finishing it ends its use of the pixels
    // before `copy` frees them.
    cairo_surface_finish(source);
    cairo_surface_destroy(source);
}

void HGBitmap::clearRect(const HGRect& rect)
{
    cairo_t* context = begin();
    cairo_save(context);
    // Sets the pixels to transparent; the usual operator would leave them as they are under a
    // transparent colour.
    cairo_set_operator(context, CAIRO_OPERATOR_CLEAR);
    cairo_new_path(context);
    cairo_rectangle(context, rect.x, rect.y, rect.width, rect.height);
    cairo_fill(context);
    cairo_restore(context);
    end();
}
