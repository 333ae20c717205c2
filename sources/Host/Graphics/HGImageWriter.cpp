/*
 * Encodes images and bitmaps as PNG or TIFF in memory. Both public functions pass layout and bytes
 * to encode(), which fills a temporary pixbuf row by row and has gdk-pixbuf save it.
 */
#include "Host/Graphics/HGImageWriter.h"

#include "Host/Graphics/HGPixelsInternal.h"

#include <gdk-pixbuf/gdk-pixbuf.h>

static HBRef<HBData> encode(const HGPixelLayout& layout, const uint8_t* bytes, HGFileFormat format)
{
    GdkPixbuf* picture = gdk_pixbuf_new(
        GDK_COLORSPACE_RGB, layout.hasAlpha(), 8, int(layout.width), int(layout.height));
    if (!picture)
        return nullptr;
    uint8_t* pixels = gdk_pixbuf_get_pixels(picture);
    for (int64_t y = 0; y < layout.height; y++) {
        // A pixbuf holds colours that are not multiplied by alpha, and its rows may be padded
        // differently, so each side advances by its own row length.
        HGPixelsCopyStraightRow(
            layout, bytes + y * layout.bytesPerRow, pixels + y * gdk_pixbuf_get_rowstride(picture));
    }
    gchar* file = nullptr;
    gsize length = 0;
    const char* name = format == HGFileFormat::PNG ? "png" : "tiff";
    gdk_pixbuf_save_to_bufferv(picture, &file, &length, name, nullptr, nullptr, nullptr);
    g_object_unref(picture);
    // `file` is still null when saving failed, and so is the result; g_free() accepts null.
    auto data = file ? HBDataCreate(file, int64_t(length)) : nullptr;
    g_free(file);
    return data;
}

HBRef<HBData> HGImageCopyEncoded(const HBRef<HGImage>& image, HGFileFormat format)
{
    return image ? encode(image->layout, image->bytes(), format) : nullptr;
}

HBRef<HBData> HGBitmapCopyEncoded(const HBRef<HGBitmap>& bitmap, HGFileFormat format)
{
    return bitmap ? encode(bitmap->layout, bitmap->bytes(), format) : nullptr;
}
