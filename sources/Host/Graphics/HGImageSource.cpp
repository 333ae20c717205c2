/*
 * Turns encoded files into sources that know their properties, and sources into images or bitmaps,
 * with gdk-pixbuf as the codec. Creating a source reads only the header, or asks the codec for
 * formats HGImageHeaderRead() doesn't know. Both functions that deliver pixels go through
 * decode(), which feeds the file to a Decoding and returns a DecodedPicture. The duty to release
 * the pixels travels with it as `giveBack` and ends up with the image or bitmap.
 */
#include "Host/Graphics/HGImageSource.h"

#include "Host/Base/HBFile.h"
#include "Host/Base/HBLog.h"
#include "Host/Graphics/HGImageHeaderInternal.h"
#include "Host/Graphics/HGPixelsInternal.h"

#include <gdk-pixbuf/gdk-pixbuf.h>

#include <algorithm>
#include <functional>

constinit HBClass kHGImageSourceClass{.name = "HGImageSource"};

HGImageSource::HGImageSource(HBData* data, const HGImageProperties& properties)
    : data(data)
    , properties(properties)
{
}

namespace {

// A file on its way through the codec that knows it.
class Decoding {
public:
    // `sizeKnown` is called before any memory is taken for the pixels, and ends the decoding with
    // false.
    explicit Decoding(std::function<bool(int64_t width, int64_t height)> sizeKnown)
        : sizeKnown(std::move(sizeKnown))
        , loader(gdk_pixbuf_loader_new())
    {
        g_signal_connect(loader, "size-prepared", G_CALLBACK(sizePrepared), this);
        g_signal_connect(loader, "area-prepared", G_CALLBACK(areaPrepared), nullptr);
    }
    ~Decoding()
    {
        // A loader must be closed before its last reference goes. Closing it again after an
        // earlier finish() does nothing.
        finish();
        g_object_unref(loader);
    }
    // The loader's signal holds the address of this object, so a copy would not receive it.
    Decoding(const Decoding&) = delete;

    bool write(std::span<const uint8_t> bytes)
    {
        // An empty span may have a null pointer, which the loader would refuse.
        return bytes.empty()
            || gdk_pixbuf_loader_write(loader, bytes.data(), bytes.size(), nullptr);
    }
    bool finish() { return gdk_pixbuf_loader_close(loader, nullptr); }
    bool isKnownFormat() const { return gdk_pixbuf_loader_get_format(loader); }
    GdkPixbuf* picture() const { return gdk_pixbuf_loader_get_pixbuf(loader); }

private:
    static void sizePrepared(GdkPixbufLoader* loader, int width, int height, Decoding* decoding)
    {
        if (!decoding->sizeKnown(width, height))
            gdk_pixbuf_loader_set_size(loader, 0, 0);
    }

    // The memory is there, but most codecs have not touched it yet.
    static void areaPrepared(GdkPixbufLoader* loader, void*)
    {
        GdkPixbuf* picture = gdk_pixbuf_loader_get_pixbuf(loader);
        HGPixelsAskForLargePages(
            gdk_pixbuf_get_pixels(picture), int64_t(gdk_pixbuf_get_byte_length(picture)));
    }

    std::function<bool(int64_t, int64_t)> sizeKnown;
    GdkPixbufLoader* loader;
};

} // namespace

// Headers

// Nothing when no codec knows the file.
static std::optional<HGImageProperties> askCodec(std::span<const uint8_t> file)
{
    static constexpr size_t kPiece = 64 << 10;
    HGImageProperties properties;
    Decoding decoding([&properties](int64_t width, int64_t height) {
        properties.width = width;
        properties.height = height;
        return false;
    });
    // Goes on in pieces of 64 KiB only until the callback has set the width: a file of 150 KiB
    // takes at most three, of 64, 64 and 22. A failed write also ends the loop, and is expected,
    // since the callback stops the decoding.
    while (!file.empty() && !properties.width
        && decoding.write(file.first(std::min(kPiece, file.size()))))
        file = file.subspan(std::min(kPiece, file.size()));
    // The loader holds back the first bytes until it can tell the format; for a small file that
    // happens only on closing. The callback may therefore still run here, and the format has to be
    // asked for afterwards.
    decoding.finish();
    return decoding.isKnownFormat() ? std::optional(properties) : std::nullopt;
}

HBRef<HGImageSource> HGImageSourceCreateWithData(HBData* data)
{
    if (!data || !data->length())
        return nullptr;
    // Preferred to the codec because it also finds alpha, orientation and resolution, where
    // askCodec() supplies just the size.
    if (auto header = HGImageHeaderRead(data->span()))
        return HBCreate<HGImageSource>(data, header->properties);
    if (auto properties = askCodec(data->span()))
        return HBCreate<HGImageSource>(data, *properties);
    return nullptr;
}

HBRef<HGImageSource> HGImageSourceCreateWithURL(const HBURL* url)
{
    auto data = url ? HBFileReadURL(url) : nullptr;
    return HGImageSourceCreateWithData(data);
}

// Pixels

static bool isAcceptable(int64_t width, int64_t height)
{
    static constexpr int64_t kMaximumPixels = int64_t(1) << 29;
    // The sides are checked first, which keeps the product small. 32,767 x 16,384 is 536,854,528
    // and passes; one more row makes 536,887,295, which is above 2^29.
    if (width <= HGPixelLayout::kMaximumSide && height <= HGPixelLayout::kMaximumSide
        && width * height <= kMaximumPixels)
        return true;
    HBLogLine(HBFormat(
        "Vorlane: warning, a picture of %d x %d pixels is too large to be decoded", width, height));
    return false;
}

// The codec for TIFF turns the picture as the file says, but only half of the ways. It gets to read
// that the picture is upright.
static bool writeFile(Decoding* decoding, std::span<const uint8_t> file, int64_t orientationAt)
{
    static constexpr uint8_t kUprightLittle[] = {1, 0}, kUprightBig[] = {0, 1};
    if (!orientationAt)
        return decoding->write(file);
    // Writes the file in three parts, leaving the data itself unchanged. With the orientation at
    // 18 these are bytes 0 to 17, the two replacements in the file's own byte order, and
    // everything from 20.
    return decoding->write(file.first(size_t(orientationAt)))
        && decoding->write(file[0] == 'I' ? kUprightLittle : kUprightBig)
        && decoding->write(file.subspan(size_t(orientationAt) + 2));
}

// Only PNG and JPEG files tell where they end; the empty mark of others is found anywhere.
static void warnIfCutShort(
    std::span<const uint8_t> file, const HGImageHeader& header, const GdkPixbuf* picture)
{
    // Looks only from the pixels on, since a preview inside the Exif data of a JPEG file has an
    // end mark of its own.
    auto rest = file.subspan(size_t(header.pixelsAt));
    std::string_view pixels(reinterpret_cast<const char*>(rest.data()), rest.size());
    if (pixels.rfind(header.endMark) != pixels.npos)
        return;
    HBLogLine(HBFormat("Vorlane: warning, the file of a picture of %d x %d pixels ends early",
        gdk_pixbuf_get_width(picture), gdk_pixbuf_get_height(picture)));
}

namespace {

// What becomes an image or a bitmap.
struct DecodedPicture {
    int64_t width = 0, height = 0;
    uint8_t* pixels = nullptr; // null when there is no picture
    // Frees the pixels. There is no destructor that calls it, so whoever gets a picture with
    // pixels must pass this on or they leak.
    std::function<void()> giveBack;
    bool hasAlphaChannel = false;
    // Stays at 255 for pictures without alpha, which widen() makes.
    uint8_t lowestAlpha = 255;

    DecodedPicture() = default;
    explicit DecodedPicture(const GdkPixbuf* picture)
        : width(gdk_pixbuf_get_width(picture))
        , height(gdk_pixbuf_get_height(picture))
    {
    }
    // The largest accepted picture takes 4 * 2^29 = 2^31 bytes, one more than a signed 32-bit
    // number holds.
    int64_t length() const { return 4 * width * height; }
};

} // namespace

// The same picture, or a copy where a codec has filled up its rows. Null when memory is short.
static GdkPixbuf* retainWithPackedRows(GdkPixbuf* picture)
{
    int width = gdk_pixbuf_get_width(picture), height = gdk_pixbuf_get_height(picture);
    // Expects four bytes per pixel, so only pictures with alpha may come here. Either way the
    // caller owns one reference to the result.
    if (gdk_pixbuf_get_rowstride(picture) == 4 * width)
        return GDK_PIXBUF(g_object_ref(picture));
    GdkPixbuf* packed = gdk_pixbuf_new(GDK_COLORSPACE_RGB, true, 8, width, height);
    if (packed)
        gdk_pixbuf_copy_area(picture, 0, 0, width, height, packed, 0, 0);
    return packed;
}

// Works in the codec's own memory.
static DecodedPicture takeOver(GdkPixbuf* codecPicture, bool isPremultiplied)
{
    // The codec's picture belongs to the loader, which goes when decode() returns. This reference
    // keeps the pixels alive until `giveBack` drops it.
    GdkPixbuf* picture = retainWithPackedRows(codecPicture);
    if (!picture)
        return {};
    DecodedPicture decoded(picture);
    decoded.pixels = gdk_pixbuf_get_pixels(picture);
    decoded.giveBack = [picture] { g_object_unref(picture); };
    int64_t count = decoded.width * decoded.height;
    // Both calls yield the lowest alpha, but the second also changes the colours in place.
    // Multiplying colours that are premultiplied already would darken them.
    decoded.lowestAlpha = isPremultiplied ? HGPixelsGetLowestAlpha(decoded.pixels, count)
                                          : HGPixelsPremultiply(decoded.pixels, count);
    return decoded;
}

static DecodedPicture widen(GdkPixbuf* picture)
{
    DecodedPicture decoded(picture);
    int64_t length = decoded.length();
    uint8_t* pixels = HGPixelsAllocate(length);
    // The result then has a size but null pixels, which is what callers test.
    if (!pixels)
        return decoded;
    const uint8_t* colors = gdk_pixbuf_read_pixels(picture);
    // Rows of three-byte pixels may be padded: 5 pixels take 15 bytes, in a row of perhaps 16. The
    // widened row has exactly 20.
    int64_t stride = gdk_pixbuf_get_rowstride(picture);
    for (int64_t y = 0; y < decoded.height; y++)
        HGPixelsWiden(colors + y * stride, pixels + 4 * decoded.width * y, decoded.width);
    decoded.pixels = pixels;
    decoded.giveBack = [pixels, length] { HGPixelsFree(pixels, length); };
    return decoded;
}

static DecodedPicture decode(const HGImageSource* source, int64_t index)
{
    if (!source)
        return {};
    auto [width, height, hasAlphaChannel, orientation, horizontal, vertical] = source->properties;
    // Refuses by the stated size before the codec sees the file. The codec's own size is checked
    // as well, through the callback, because the header may lack one or say something else.
    if (index != 0 || (width && height && !isAcceptable(*width, *height)))
        return {};
    auto file = source->data->span();
    // Read again because the source keeps only the properties. For other formats the empty header
    // means that the file is written unchanged and its alpha is taken as straight.
    HGImageHeader header = HGImageHeaderRead(file).value_or(HGImageHeader{});
    Decoding decoding(isAcceptable);
    if (!writeFile(&decoding, file, header.orientationAt) || !decoding.finish())
        return {};
    GdkPixbuf* picture = decoding.picture();
    if (!picture)
        return {};
    warnIfCutShort(file, header, picture);
    if (!gdk_pixbuf_get_has_alpha(picture))
        return widen(picture);
    DecodedPicture decoded = takeOver(picture, header.isPremultiplied);
    // The codec's picture can have alpha where the file has none, so the header decides; if it
    // says nothing, the alpha counts.
    decoded.hasAlphaChannel = hasAlphaChannel.value_or(true);
    return decoded;
}

HBRef<HGImage> HGImageSourceCreateImage(const HGImageSource* source, int64_t index)
{
    DecodedPicture decoded = decode(source, index);
    if (!decoded.pixels)
        return nullptr;
    HGPixelLayout layout{decoded.width, decoded.height, 4 * decoded.width, HGByteOrder::RGBA,
        decoded.hasAlphaChannel ? HGAlphaKind::PremultipliedLast : HGAlphaKind::SkippedLast};
    // From here on the image is in charge of the pixels, even when creating it fails, as
    // `giveBack` then runs at once.
    return HGImageCreateTakingOver(
        layout, decoded.pixels, decoded.length(), std::move(decoded.giveBack));
}

HBRef<HGBitmap> HGImageSourceCreateBitmap(
    const HGImageSource* source, int64_t index, uint8_t* lowestAlpha)
{
    DecodedPicture decoded = decode(source, index);
    if (!decoded.pixels)
        return nullptr;
    // Left untouched when there is no picture.
    if (lowestAlpha)
        *lowestAlpha = decoded.lowestAlpha;
    return HGBitmapCreateWithMemory(decoded.width, decoded.height, 4 * decoded.width,
        HGByteOrder::RGBA, decoded.pixels, decoded.length(), std::move(decoded.giveBack));
}
