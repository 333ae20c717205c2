// The runtime's images of the objects that stand for pictures.

#include "Host/Graphics/HGImageSource.h"
#include "ZandorKit/materials/VORMaterialProperty.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRResourceCache.h"

#include <algorithm>

// What the cache finds a picture by. It must not change.
static HBRef<HBObject> cacheKey(const HBRef<HBObject>& image)
{
    if (auto text = HBCast<HBString>(image))
        return HBStringCreateCopy(text);
    if (auto data = HBCast<HBData>(image))
        return HBDataCreateCopy(data);
    if (auto list = HBCast<HBArray>(image))
        return HBArrayCreateCopy(list);
    return image;
}

static HBRef<ZDRImage> createImageWithText(HBString* text)
{
    auto url = HBURLCreate(text->text());
    return url && url->copyScheme() ? ZDRImageCreateWithURL(url) : ZDRImageCreateWithPath(text);
}

static HBRef<ZDRImage> createCubeMap(const HBArray* faces)
{
    static HBString* const keys[] = {kZDRImageSubImage1, kZDRImageSubImage2, kZDRImageSubImage3,
        kZDRImageSubImage4, kZDRImageSubImage5, kZDRImageSubImage6};
    auto result = ZDRImageCreateWithType(kZDRImageTypeCube);
    int64_t count = std::min<int64_t>(faces->count(), std::size(keys));
    for (int64_t i = 0; i < count; i++) {
        if (auto face = VORMaterialProperty::copyZDRImageFromImage(faces->at(i)))
            ZDRImageSetAttribute(result, keys[i], face);
        else
            ZDRLogWarn("copyZDRImageFromImage: invalid sub-image\n");
    }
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
    return nullptr;
}

HBRef<ZDRImage> VORMaterialProperty::copyZDRImageFromImage(const HBRef<HBObject>& image)
{
    if (!image || HBCast<ZDRImage>(image))
        return HBCast<ZDRImage>(image);
    if (auto bitmap = HBCast<HGBitmap>(image)) // as it is now
        return ZDRImageCreateWithHGImage(HGBitmapCopyImage(bitmap).get());
    auto key = cacheKey(image);
    if (auto known = ZDRImageGetCachedImageForSource(key))
        return known;
    auto created = createImage(key);
    if (!created)
        return nullptr;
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
    if (auto bitmap = HBCast<HGBitmap>(object))
        return HGBitmapCopyImage(bitmap);
    return HBCast<HGImage>(object);
}
