/*
 * Decodes images, turns them upright by their stored orientation and draws them into bitmaps. The
 * functions build on each other, from data to source to image to bitmap, and a null at one step is
 * handed on to the end.
 */
#include "ZandorKit/utils/VORImageConversions.h"

HBRef<HGBitmap> VORCreateHGBitmapContextWithSize(double width, double height)
{
    // NaN fails these comparisons too, so the casts below only see sizes that fit. Fractions are
    // cut off: 100.7 becomes 100.
    bool fits = width >= 1 && height >= 1 && width <= HGPixelLayout::kMaximumSide
        && height <= HGPixelLayout::kMaximumSide;
    return fits ? HGBitmapCreate(int64_t(width), int64_t(height)) : nullptr;
}

HBRef<HGImage> VORHGImageFromHGImageSourceRef(const HBRef<HGImageSource>& source, int64_t index)
{
    auto image = source ? HGImageSourceCreateImage(source, index) : nullptr;
    int32_t orientation = source ? source->properties.orientation.value_or(1) : 1;
    if (!image || orientation < 2 || orientation > 8)
        return image;

    // A missing resolution and one of 0 both count as 72, which also keeps the divisions below
    // from dividing by zero.
    auto resolution = [](std::optional<int32_t> value) { return value && *value ? *value : 72; };
    double horizontal = resolution(source->properties.horizontalDPI),
           vertical = resolution(source->properties.verticalDPI);
    // Only ever enlarges, so no pixels are lost: 72 across and 144 down give sx = 2 and sy = 1.
    double sx = std::max(vertical / horizontal, 1.0), sy = std::max(horizontal / vertical, 1.0);
    double width = double(image->layout.width), height = double(image->layout.height);
    double w = width * sx, h = height * sy;
    // For orientations 2 to 8, in that order. From 5 on the axes change places, so a 400 by 300
    // picture needs a bitmap of 300 by 400.
    const HGTransform transforms[] = {
        {-sx, 0, 0, sy, w, 0},
        {-sx, 0, 0, -sy, w, h},
        {sx, 0, 0, -sy, 0, h},
        {0, -sx, -sy, 0, h, w},
        {0, -sx, sy, 0, 0, w},
        {0, sx, sy, 0, 0, 0},
        {0, sx, -sy, 0, h, 0},
    };
    bool liesOnItsSide = orientation >= 5;
    auto upright = VORCreateHGBitmapContextWithSize(liesOnItsSide ? h : w, liesOnItsSide ? w : h);
    if (!upright)
        return nullptr;
    // Has to come before the drawing, which uses the picture's unstretched size and leaves turning
    // and stretching to the transform.
    upright->concatenate(transforms[orientation - 2]);
    upright->drawImage(image, {0, 0, width, height});
    return HGBitmapCopyImage(upright);
}

HBRef<HGImage> VORHGImageFromData(const HBRef<HBData>& data)
{
    return data ? VORHGImageFromHGImageSourceRef(HGImageSourceCreateWithData(data)) : nullptr;
}

HBRef<HGBitmap> VORHGBitmapContextRefFromHGImageRef(const HBRef<HGImage>& image)
{
    if (!image)
        return nullptr;
    double width = double(image->layout.width), height = double(image->layout.height);
    auto bitmap = VORCreateHGBitmapContextWithSize(width, height);
    if (bitmap)
        bitmap->drawImage(image, {0, 0, width, height});
    return bitmap;
}

HBRef<HGBitmap> VORHGBitmapContextRefFromData(const HBRef<HBData>& data)
{
    return VORHGBitmapContextRefFromHGImageRef(VORHGImageFromData(data));
}
