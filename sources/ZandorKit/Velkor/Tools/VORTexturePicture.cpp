/*
 * Turns GL textures into pictures that GTK can show, and converts images to and from GdkTexture.
 * VORShowTexture takes the size of the widget, has the texels read back and scaled on the CPU, and
 * sets the result. Reading needs the GL context of the texture to be current, so callers do it
 * inside VORViewUseEngine. A failure at any step of this path gives null, which empties the
 * widget.
 */
#include "ZandorKit/Velkor/Tools/VORTexturePictureInternal.h"

#include "Host/Base/HBURL.h"
#include "Host/GL/HGLPixelStore.h"
#include "Host/Graphics/HGBitmap.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"

#include <algorithm>
#include <cmath>
#include <epoxy/gl.h>
#include <vector>

namespace {

// The texels as GL has them, the first row first.
struct Texels {
    int width = 0, height = 0;
    int channels = 4;
    std::vector<float> depths; // one for each, in place of bytes
    std::vector<uint8_t> bytes;

    // Depth and one-channel textures answer red, green and blue alike, so they look grey, and
    // their alpha is 1. With four channels and a width of 10, channel 1 at x 3, y 2 is texel 23
    // and byte 93.
    float at(int x, int y, int channel) const
    {
        size_t place = size_t(y) * size_t(width) + size_t(x);
        if (!depths.empty())
            return channel == 3 ? 1 : depths[place];
        if (channels == 1)
            return channel == 3 ? 1 : float(bytes[place]) / 255;
        return float(bytes[place * 4 + size_t(channel)]) / 255;
    }
};

} // namespace

static GLenum bindingOf(GLenum target)
{
    switch (target) {
    case GL_TEXTURE_RECTANGLE:
        return GL_TEXTURE_BINDING_RECTANGLE;
    case GL_TEXTURE_CUBE_MAP:
        return GL_TEXTURE_BINDING_CUBE_MAP;
    default:
        return GL_TEXTURE_BINDING_2D;
    }
}

static Texels readTexels(const ZDRTexture* texture)
{
    GLenum target = texture->targetMode ? texture->targetMode : GL_TEXTURE_2D;
    // GL asks for the size and texels of a cube map by side; only the positive X side is shown.
    GLenum side = target == GL_TEXTURE_CUBE_MAP ? GL_TEXTURE_CUBE_MAP_POSITIVE_X : target;
    GLint bound = 0;
    // Remembered and bound again at the end, so that the engine finds its binding unchanged.
    glGetIntegerv(bindingOf(target), &bound);
    glBindTexture(target, GLuint(texture->name));
    Texels texels;
    GLint depthBits = 0;
    glGetTexLevelParameteriv(side, 0, GL_TEXTURE_WIDTH, &texels.width);
    glGetTexLevelParameteriv(side, 0, GL_TEXTURE_HEIGHT, &texels.height);
    glGetTexLevelParameteriv(side, 0, GL_TEXTURE_DEPTH_SIZE, &depthBits);
    size_t count = size_t(texels.width) * size_t(texels.height);
    // The buffers have no room for padding: with GL's default pack alignment of 4, a one-channel
    // row of 5 texels would take 8 bytes.
    HGLPixelStore store(HGLPixelStore::Writing);
    if (depthBits) {
        texels.depths.resize(count);
        glGetTexImage(side, 0, GL_DEPTH_COMPONENT, GL_FLOAT, texels.depths.data());
    } else {
        texels.channels = texture->format == GL_LUMINANCE ? 1 : 4;
        texels.bytes.resize(count * size_t(texels.channels));
        glGetTexImage(side, 0, texels.channels == 1 ? GL_RED : GL_RGBA, GL_UNSIGNED_BYTE,
            texels.bytes.data());
    }
    glBindTexture(target, GLuint(bound));
    return texels;
}

HBRef<HGImage> VORCopyPictureOfTexture(const ZDRTexture* texture, const VORTextureLook& look)
{
    // A widget that has no size yet also ends here.
    if (!texture || !texture->name || look.width < 1 || look.height < 1)
        return nullptr;
    Texels texels = readTexels(texture);
    if (!texels.width || !texels.height)
        return nullptr;
    std::vector<uint8_t> picture(size_t(look.width) * size_t(look.height) * 4);
    uint8_t* next = picture.data();
    for (int y = 0; y < look.height; y++) {
        // Takes the texel under the middle of the pixel. For 4 rows shown on 8 pixels, y 0 gives
        // 0.25 and so row 0, y 7 gives 3.75 and so row 3; the result never reaches the height.
        int row = int((y + 0.5) * texels.height / look.height);
        if (look.startsBelow)
            row = texels.height - 1 - row;
        for (int x = 0; x < look.width; x++, next += 4) {
            int column = int((x + 0.5) * texels.width / look.width);
            for (int channel = 0; channel < 3; channel++) {
                float value = 0;
                // 8 is the alpha bit alone, shown as grey. With 255 each channel shows itself and
                // alpha is not seen; with 1 only red is left.
                if (look.channels == 8)
                    value = texels.at(column, row, 3);
                else if (look.channels & 1 << channel)
                    value = texels.at(column, row, channel);
                if (look.depthCoefficient > 1)
                    value *= 1 - std::pow(value, float(look.depthCoefficient));
                next[channel] = uint8_t(std::lround(std::clamp(value, 0.0f, 1.0f) * 255));
            }
            // Opaque whatever the alpha of the texture, which also makes the premultiplied format
            // right.
            next[3] = 255;
        }
    }
    HGPixelLayout layout{.width = look.width, .height = look.height, .bytesPerRow = look.width * 4};
    return HGImageCreate(layout, picture.data(), int64_t(picture.size()));
}

// The caller owns the returned texture and must unref it.
GdkTexture* VORGdkTextureWithImage(const HBRef<HGImage>& image)
{
    if (!image)
        return nullptr;
    const HGPixelLayout& layout = image->layout;
    GdkMemoryFormat format = layout.byteOrder == HGByteOrder::BGRA
        ? GDK_MEMORY_B8G8R8A8_PREMULTIPLIED
        : GDK_MEMORY_R8G8B8A8_PREMULTIPLIED;
    // g_bytes_new copies the pixels, so the image may go before the texture does.
    GBytes* bytes = g_bytes_new(image->bytes(), size_t(layout.bytesPerRow * layout.height));
    GdkTexture* texture = gdk_memory_texture_new(
        int(layout.width), int(layout.height), format, bytes, size_t(layout.bytesPerRow));
    g_bytes_unref(bytes);
    return texture;
}

GdkTexture* VOR_HKImageFromSlotContents::transformedValue(HBObject* contents)
{
    static constexpr int kSide = 64;
    // An image is drawn into a square of 64 pixels, while a path or file URL is loaded at the
    // file's own size. Other contents, or a file that can't be loaded, give null.
    if (HBRef<HGImage> image = HBCast<HGImage>(contents)) {
        auto bitmap = HGBitmapCreate(kSide, kSide);
        bitmap->drawImage(image, {0, 0, kSide, kSide}, HGInterpolation::High);
        return VORGdkTextureWithImage(HGBitmapCopyImage(bitmap));
    }
    HBRef<HBString> path = HBCast<HBString>(contents);
    if (auto url = HBCast<HBURL>(contents))
        path = url->copyFileSystemPath();
    return path ? gdk_texture_new_from_filename(path->utf8(), nullptr) : nullptr;
}

HBRef<HGImage> VOR_HKImageFromSlotContents::reverseTransformedValue(GdkTexture* texture)
{
    if (!texture)
        return nullptr;
    // gdk_texture_download writes Cairo's ARGB32, which lies in memory as blue, green, red, alpha
    // on a little-endian machine.
    HGPixelLayout layout{.width = gdk_texture_get_width(texture),
        .height = gdk_texture_get_height(texture),
        .bytesPerRow = gdk_texture_get_width(texture) * 4,
        .byteOrder = HGByteOrder::BGRA,
        .alphaKind = HGAlphaKind::PremultipliedFirst};
    std::vector<uint8_t> bytes(size_t(layout.bytesPerRow * layout.height));
    gdk_texture_download(texture, bytes.data(), size_t(layout.bytesPerRow));
    return HGImageCreate(layout, bytes.data(), int64_t(bytes.size()));
}

void VORShowTexture(GtkPicture* picture, const ZDRTexture* texture, VORTextureLook look)
{
    // Widgets are measured in logical units: a width of 300 at scale 2 needs 600 pixels to look
    // sharp. A size given in look is replaced.
    int scale = gtk_widget_get_scale_factor(GTK_WIDGET(picture));
    look.width = gtk_widget_get_width(GTK_WIDGET(picture)) * scale;
    look.height = gtk_widget_get_height(GTK_WIDGET(picture)) * scale;
    GdkTexture* shown = VORGdkTextureWithImage(VORCopyPictureOfTexture(texture, look));
    gtk_picture_set_paintable(picture, GDK_PAINTABLE(shown));
    // The picture holds its own reference, so this one is given up.
    if (shown)
        g_object_unref(shown);
}
