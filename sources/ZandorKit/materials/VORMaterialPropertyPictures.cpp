// The runtime's images of the objects that stand for pictures.

#include "Host/Graphics/HGImageSource.h"
#include "ZandorKit/materials/VORMaterialProperty.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRResourceCache.h"

#include <algorithm>
#include <cstring>

// What the cache finds a picture by. It must not change.
static HBRef<HBObject> cacheKey(const HBRef<HBObject>& image)
{
    // Text, data and lists can come in as mutable objects, so the key is a copy. A caller who
    // edits the original later can't alter the key that the cache already holds.
    if (auto text = HBCast<HBString>(image))
        return HBStringCreateCopy(text);
    if (auto data = HBCast<HBData>(image))
        return HBDataCreateCopy(data);
    if (auto list = HBCast<HBArray>(image))
        return HBArrayCreateCopy(list);
    // Other objects are their own key. A bitmap is among them although it can be painted on, which
    // is why a cache hit on one is compared by its pixels in isUpToDate.
    return image;
}

static HBRef<ZDRImage> createImageWithText(HBString* text)
{
    auto url = HBURLCreate(text->text());
    return url && url->copyScheme() ? ZDRImageCreateWithURL(url) : ZDRImageCreateWithPath(text);
}

// Calls the function with the attribute and the image of each face.
template <class Function> static void forEachFace(const HBArray* faces, Function&& function)
{
    static HBString* const keys[] = {kZDRImageSubImage1, kZDRImageSubImage2, kZDRImageSubImage3,
        kZDRImageSubImage4, kZDRImageSubImage5, kZDRImageSubImage6};
    // Elements after the sixth are ignored, and a shorter list leaves the remaining faces unset.
    // Each face goes through copyZDRImageFromImage, so it has a cache entry of its own.
    int64_t count = std::min<int64_t>(faces->count(), std::size(keys));
    for (int64_t i = 0; i < count; i++)
        function(keys[i], VORMaterialProperty::copyZDRImageFromImage(faces->at(i)));
}

static HBRef<ZDRImage> createCubeMap(const HBArray* faces)
{
    auto result = ZDRImageCreateWithType(kZDRImageTypeCube);
    forEachFace(faces, [&](HBString* key, const HBRef<ZDRImage>& face) {
        // A face that gives no image is logged and left out; the cube map is still returned with
        // the others.
        if (face)
            ZDRImageSetAttribute(result, key, face);
        else
            ZDRLogWarn("copyZDRImageFromImage: invalid sub-image\n");
    });
    return result;
}

static HBRef<ZDRImage> createImage(const HBRef<HBObject>& image)
{
    if (auto text = HBCast<HBString>(image))
        return createImageWithText(text);
    if (auto url = HBCast<HBURL>(image))
        return ZDRImageCreateWithURL(url);
    if (auto faces = HBCast<HBArray>(image))
        return createCubeMap(faces);
    if (auto data = HBCast<HBData>(image))
        return ZDRImageCreateWithData(data);
    if (auto picture = HBCast<HGImage>(image))
        return ZDRImageCreateWithHGImage(picture);
    // The image holds a snapshot. Later painting shows up only when a new request finds the pixels
    // different and makes another image.
    if (auto bitmap = HBCast<HGBitmap>(image)) // as it is now
        return ZDRImageCreateWithHGImage(HGBitmapCopyImage(bitmap).get());
    return nullptr;
}

// The rows of a bitmap can lie farther apart than those of its picture.
static bool showsBitmap(const ZDRImage* image, const HGBitmap* bitmap)
{
    auto picture = HBCast<HGImage>(image->source);
    if (!picture)
        return false;
    // Compares 4 bytes per pixel and skips the padding at the end of a row: at a width of 3, only
    // 12 bytes count even if the rows lie 16 apart.
    for (int64_t y = 0; y < bitmap->layout.height; y++) {
        const uint8_t* shown = picture->bytes() + y * picture->layout.bytesPerRow;
        const uint8_t* painted = bitmap->bytes() + y * bitmap->layout.bytesPerRow;
        if (std::memcmp(shown, painted, size_t(4 * bitmap->layout.width)))
            return false;
    }
    return true;
}

// The cache looks at the dates of files itself, but not at those in a cube map.
static bool isUpToDate(const ZDRImage* image, const HBRef<HBObject>& source)
{
    if (auto bitmap = HBCast<HGBitmap>(source))
        return showsBitmap(image, bitmap);
    bool isSame = true;
    if (auto faces = HBCast<HBArray>(source)) {
        // Asks for the faces again, which renews an outdated one. Its image is then another object
        // than the one stored in the cube map, so comparing pointers is enough.
        forEachFace(faces, [&](HBString* key, const HBRef<ZDRImage>& face) {
            isSame &= ZDRImageGetAttribute(image, key) == face.get();
        });
    }
    return isSame;
}

HBRef<ZDRImage> VORMaterialProperty::copyZDRImageFromImage(const HBRef<HBObject>& image)
{
    if (!image || HBCast<ZDRImage>(image))
        return HBCast<ZDRImage>(image);
    auto key = cacheKey(image);
    // An outdated entry falls through to the code below, which stores the new image under the same
    // key.
    if (auto known = ZDRImageGetCachedImageForSource(key); known && isUpToDate(known, key))
        return known;
    auto created = createImage(key);
    // A failure isn't stored, so the next call tries again.
    if (!created)
        return nullptr;
    // A cube map is skipped here because its faces have been through this function themselves.
    if (created->type != kZDRImageTypeCube)
        ZDRImageCacheBitmap(created);
    ZDRImageCacheImageWithSource(created, key);
    return created;
}

HBRef<HBObject> VORMaterialProperty::copyImageFromZDRImage(ZDRImage* image)
{
    if (ZDRImageIsDDS(image))
        return nullptr;
    ZDRResourceCache* cache = ZDRResourceCacheGetSharedInstance();
    // The object that the image was made from comes first, so a caller gets back what was put in.
    // Next comes the URL, and a picture is made from the image only when neither is known. That
    // picture is then registered as the source, so the next call finds it here.
    if (auto source = ZDRResourceCacheGetSource(cache, image))
        return source;
    if (HBURL* url = ZDRImageGetURL(image))
        return url;
    auto picture = ZDRImageCopyHGImage(image);
    if (picture)
        ZDRResourceCacheAddResource(cache, picture, image);
    return picture;
}

HBRef<HGImage> VORCopyHGImageFromImage(HBObject* object)
{
    // A bitmap is copied so that later painting doesn't change the result. Objects of other kinds
    // than bitmap and picture give null.
    if (auto bitmap = HBCast<HGBitmap>(object))
        return HGBitmapCopyImage(bitmap);
    return HBCast<HGImage>(object);
}
