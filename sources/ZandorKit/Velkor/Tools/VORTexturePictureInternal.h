#pragma once

#include "Host/Graphics/HGImage.h"

#include <gtk/gtk.h>

struct ZDRTexture;

// How the tools show a texture: stretched to a size in pixels, each texel as it is.
struct VORTextureLook {
    int32_t width = 0, height = 0;
    bool startsBelow = false; // the first row; that of a render target is the lowest one
    int32_t channels = 255;   // 1 red, 2 green, 4 blue; 8 alone: alpha, as grey
    // From 2 on a value s becomes s(1 - sⁿ): what is nearly white can be told apart.
    int32_t depthCoefficient = 1;
};

// With GL current and the renderer locked. Null for a texture that GL doesn't have.
HBRef<HGImage> VORCopyPictureOfTexture(const ZDRTexture* texture, const VORTextureLook& look);

// Of a picture whose colours are multiplied by alpha. Null for null.
GdkTexture* VORGdkTextureWithImage(const HBRef<HGImage>& image);

// What a material property shows, for a widget: a picture, in 64 x 64, or the file at a path or
// URL. Null for anything else. The way back keeps the size.
struct VOR_HKImageFromSlotContents {
    static GdkTexture* transformedValue(HBObject* contents); // the caller's
    static HBRef<HGImage> reverseTransformedValue(GdkTexture* texture);
};

// Shows it in the size that the widget has. Null shows black.
void VORShowTexture(GtkPicture* picture, const ZDRTexture* texture, VORTextureLook look);
