/*
 * Wraps a picture that comes from a URL, encoded data, an HGImage or a client image, and learns
 * its size, alpha and pixels on demand. Questions about size, texture formats and alpha first go
 * through ZDRImageGetSize, which tries a texture file, then a bitmap already in memory, then the
 * source itself. Alpha may need the pixels too, so it can cost a full decode. Flags record what
 * has been learned, so that it is not worked out again. Resizing swaps the source for a drawn
 * bitmap, which from then on holds the only pixels.
 */
#include "ZandorRuntime/Core/ZDRImage.h"

#include "Host/Base/HBLock.h"
#include "Host/Graphics/HGImageSource.h"
#include "ZandorRuntime/Core/ZDRImageInternal.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRResourceCache.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>

HBString* const kZDRImageRuntimePath = "runtimePath"_hb;
HBString* const kZDRImageRelativePath = "relativePath"_hb;
HBString* const kZDRImageLocation = "location"_hb;
HBString* const kZDRImageSubImage1 = "subImage-1"_hb;
HBString* const kZDRImageSubImage2 = "subImage-2"_hb;
HBString* const kZDRImageSubImage3 = "subImage-3"_hb;
HBString* const kZDRImageSubImage4 = "subImage-4"_hb;
HBString* const kZDRImageSubImage5 = "subImage-5"_hb;
HBString* const kZDRImageSubImage6 = "subImage-6"_hb;
// An attribute of the image. If it is true while validity is still unknown, ZDRImageIsValid says
// yes without reading a source.
HBString* const kZDRImageIsAttachment = "isAttachment"_hb;

// Guards the bitmaps of all images. Pictures are decoded under it.
static constinit HBRecursiveMutex bitmapMutex{"image bitmaps", HBLockPlace::ImageBitmaps};
using BitmapLock = std::lock_guard<HBRecursiveMutex>;

// The type

static void finalize(HBObject* object)
{
    // The cache of images and the GPU's resources must forget the address before it is free.
    ZDRNotificationCenterPostWillDie(kZDRNotificationImageWillDie, object);
}

static HBRef<HBString> copyDescription(const HBObject* image)
{
    return HBStringCreateWithFormat("<ZDRImage retainCount:%ld>", image->retainCount());
}

// Shows what is known so far: nothing is read or decoded to fill in size or alpha. The variable
// for the source comes first and is left out when the image has none.
static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    // Variables are described by address, and a single bit of the flags has none. Pointing into
    // this static array gives an address that is still good after the return.
    static constexpr bool kAnswers[] = {false, true};
    // Indexed by the source kind, so the order has to follow ZDRImageSourceKind.
    static constexpr HBString* kSourceNames[] = {
        nullptr, "url"_hb, "data"_hb, "hgImage"_hb, "clientImage"_hb};
    auto image = static_cast<ZDRImage*>(object);
    const bool* hasAlpha = &kAnswers[bool(image->flags & kZDRImageHasAlpha)];
    auto own = ZDRInstanceVariablesCreate({
        {"bitmap"_hb, kZDRBaseTypePtr, &image->bitmap, kZDRTypeSemanticObjectSlot},
        {"hasAlpha"_hb, kZDRBaseTypeBool, hasAlpha},
        {"size"_hb, kZDRBaseTypeVector2, &image->size},
        {"type"_hb, kZDRBaseTypeInt, &image->type},
        {"pvrtcInfo"_hb, kZDRBaseTypePtr, &image->pvrtcInfo},
        {"ddsInfo"_hb, kZDRBaseTypePtr, &image->ddsInfo},
    });
    HBString* name = kSourceNames[image->sourceKind];
    if (!name)
        return own;
    auto ofSource = ZDRInstanceVariablesCreate(
        {{name, kZDRBaseTypePtr, &image->source, kZDRTypeSemanticObjectSlot}});
    auto all = HBArrayCreateMutableCopy(ofSource);
    all->appendArray(own);
    return all;
}

static constexpr ZDRProtocolWords protocols{
    .copyInstanceVariables = copyInstanceVariables,
    .initWithPropertyList = ZDRImageInitWithPropertyList,
    .copyPropertyList = ZDRImageCopyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
};

constinit HBClass kZDRImageContextClass{
    .name = "ZDRImage",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRImage>,
    .finalize = finalize,
    .copyDescription = copyDescription,
    .protocols = &protocols,
};

uint32_t ZDRImageGetTypeID()
{
    return ZDRTypeRegister(kZDRImageContextClass);
}

// Making images

HBRef<ZDRImage> ZDRImageCreate()
{
    return HBCreate<ZDRImage>();
}

// Kind and source change together, because the getters rely on the kind before they cast the
// source. Bitmap, size and flags stay as they are; ZDRImageResize depends on that, having stored
// its bitmap just before.
void ZDRImageSetSource(ZDRImage* image, ZDRImageSourceKind kind, HBObject* source)
{
    image->source = source;
    image->sourceKind = kind;
}

static HBRef<ZDRImage> createWithSource(ZDRImageSourceKind kind, HBObject* source)
{
    auto image = ZDRImageCreate();
    ZDRImageSetSource(image, kind, source);
    return image;
}

HBRef<ZDRImage> ZDRImageCreateWithURL(HBURL* url)
{
    return createWithSource(kZDRImageSourceURL, url);
}

// A null path still gives an image, of the URL kind but without a URL.
HBRef<ZDRImage> ZDRImageCreateWithPath(HBString* path)
{
    auto url = path ? HBURLCreateWithFileSystemPath(path->text(), false) : nullptr;
    return ZDRImageCreateWithURL(url);
}

HBRef<ZDRImage> ZDRImageCreateWithData(HBData* data)
{
    return createWithSource(kZDRImageSourceData, data);
}

HBRef<ZDRImage> ZDRImageCreateWithHGImage(HGImage* picture)
{
    return createWithSource(kZDRImageSourceHGImage, picture);
}

// The picture is drawn at the new size at once and then let go. If drawing fails, the image keeps
// the picture as its source.
HBRef<ZDRImage> ZDRImageCreateWithHGImageAndSize(HGImage* picture, double width, double height)
{
    auto image = ZDRImageCreateWithHGImage(picture);
    ZDRImageResize(image, width, height);
    return image;
}

HBRef<ZDRImage> ZDRImageCreateWithClientImage(HBObject* clientImage)
{
    return createWithSource(kZDRImageSourceClientImage, clientImage);
}

HBRef<ZDRImage> ZDRImageCreateWithType(ZDRImageType type)
{
    auto image = ZDRImageCreate();
    image->type = type;
    // There is no source to judge by, so validity is declared here. The size stays unknown.
    image->flags |= kZDRImageValid | kZDRImageValidityKnown;
    return image;
}

HBRef<ZDRImage> ZDRImageGetCachedImageForSource(HBObject* source)
{
    return HBCast<ZDRImage>(
        ZDRResourceCacheGetResource(ZDRResourceCacheGetSharedInstance(), source));
}

void ZDRImageCacheImageWithSource(ZDRImage* image, HBObject* source)
{
    ZDRResourceCacheAddResource(ZDRResourceCacheGetSharedInstance(), source, image);
}

// Members

HBURL* ZDRImageGetURL(const ZDRImage* image)
{
    return image->sourceKind == kZDRImageSourceURL ? HBCast<HBURL>(image->source) : nullptr;
}

// Where the picture came from, even after a resize has dropped the source: ZDRImageResize saves
// the URL in the reference.
HBURL* ZDRImageGetReference(const ZDRImage* image)
{
    HBURL* url = ZDRImageGetURL(image);
    return url ? url : image->reference.get();
}

HBData* ZDRImageGetData(const ZDRImage* image)
{
    return image->sourceKind == kZDRImageSourceData ? HBCast<HBData>(image->source) : nullptr;
}

ZDRImageType ZDRImageGetImageType(const ZDRImage* image)
{
    return image->type;
}

HBObject* ZDRImageGetAttribute(const ZDRImage* image, const HBString* key)
{
    return ZDREntityGetAttribute(image, key);
}

void ZDRImageSetAttribute(ZDRImage* image, HBString* key, HBObject* value)
{
    ZDREntitySetAttribute(image, key, value);
}

bool ZDRImageNeedsUnpremultiply(const ZDRImage* image)
{
    return image->flags & kZDRImageNeedsUnpremultiply;
}

void ZDRImageSetNeedsUnpremultiply(ZDRImage* image, bool flag)
{
    if (flag)
        image->flags |= kZDRImageNeedsUnpremultiply;
    else
        image->flags &= uint8_t(~kZDRImageNeedsUnpremultiply);
}

// What is learned about an image

static void setSize(ZDRImage* image, double width, double height)
{
    image->size = {width, height};
    // Valid means that a size could be obtained, not that it is above zero.
    image->flags |= kZDRImageSizeKnown | kZDRImageValid | kZDRImageValidityKnown;
}

// The first answer stays and later ones are ignored. Both bits are set in one step, so the answer
// is there as soon as it counts as known.
static void setHasAlpha(ZDRImage* image, bool hasAlpha)
{
    if (!(image->flags & kZDRImageAlphaKnown))
        image->flags |= uint8_t(kZDRImageAlphaKnown | (hasAlpha ? kZDRImageHasAlpha : 0));
}

// Upright and with square pixels.
static void setSizeFromProperties(ZDRImage* image, const HGImageProperties& properties)
{
    // Only a definite no settles the matter. A picture with an alpha channel may still be opaque
    // throughout, which its pixels have to show.
    if (properties.hasAlphaChannel == false)
        setHasAlpha(image, false);
    // Decoding after ZDRImageGetSize comes through here again and must not alter the size already
    // given out.
    if (image->flags & kZDRImageSizeKnown)
        return;
    if (!properties.width || !properties.height) {
        setSize(image, 0, 0);
        return;
    }
    double width = double(*properties.width), height = double(*properties.height);
    // Orientations 5 to 8 lie on their side, so a file of 400 by 300 counts as 300 by 400. Without
    // an orientation the picture is taken as upright.
    if (properties.orientation.value_or(1) > 4)
        std::swap(width, height);
    double horizontal = properties.horizontalDPI.value_or(0);
    double vertical = properties.verticalDPI.value_or(0);
    // The axis with the lower density is stretched; neither is shrunk. An upright picture of 720
    // by 480 at 144 by 72 DPI becomes 720 by 960. If one density is missing, the size stays as it
    // is.
    if (horizontal > vertical && vertical > 0)
        height *= horizontal / vertical;
    else if (vertical > horizontal && horizontal > 0)
        width *= vertical / horizontal;
    setSize(image, width, height);
}

// Pixels

static bool isEncoded(const ZDRImage* image)
{
    return image->sourceKind == kZDRImageSourceURL || image->sourceKind == kZDRImageSourceData;
}

// For the URL and data kinds: what has no URL is opened as data.
static HBRef<HGImageSource> openSource(const ZDRImage* image)
{
    if (HBURL* url = ZDRImageGetURL(image))
        return ZDRCreateImageSourceWithURL(url);
    return HGImageSourceCreateWithData(ZDRImageGetData(image));
}

// Tries the cheapest way first: the HGImage it was made from, then a copy of the bitmap, then the
// client image, and last a fresh decode. The decoded picture goes to the caller only and is not
// kept as the bitmap.
HBRef<HGImage> ZDRImageCopyHGImage(ZDRImage* image)
{
    if (image->sourceKind == kZDRImageSourceHGImage)
        return HBCast<HGImage>(image->source);
    BitmapLock lock(bitmapMutex);
    if (image->bitmap)
        return HGBitmapCopyImage(image->bitmap);
    if (image->sourceKind == kZDRImageSourceClientImage)
        return VORCopyHGImageFromImage(image->source);
    auto source = openSource(image);
    return source ? HGImageSourceCreateImage(source) : nullptr;
}

// Pictures whose pixels are all but opaque count as opaque.
static constexpr uint8_t kLowestOpaqueAlpha = 254;

// Scales the picture to fill the bitmap and settles alpha on the way. Pixels are searched only if
// the layout has alpha: a lowest value of 253 means alpha, 254 counts as opaque.
static HBRef<HGBitmap> draw(
    ZDRImage* image, const HBRef<HGImage>& picture, int64_t width, int64_t height)
{
    auto bitmap = HGBitmapCreate(width, height);
    if (!bitmap) {
        ZDRLogWarn("WARNING: NULL CONTEXT for image size:%zd %zd\n", width, height);
        return nullptr;
    }
    bitmap->drawImage(picture, {0, 0, double(width), double(height)}, HGInterpolation::High);
    setHasAlpha(image,
        picture->layout.alphaKind == HGAlphaKind::AlphaOnly
            || (picture->layout.hasAlpha() && HGBitmapGetLowestAlpha(bitmap) < kLowestOpaqueAlpha));
    return bitmap;
}

// Size and alpha come with the same reading of the file.
static HBRef<HGBitmap> decode(ZDRImage* image)
{
    auto source = openSource(image);
    if (!source)
        return nullptr;
    uint8_t lowestAlpha;
    auto bitmap = HGImageSourceCreateBitmap(source, 0, &lowestAlpha);
    if (bitmap) {
        // The properties go first, so that a file declared to have no alpha channel keeps that
        // answer whatever the pixels say. Without a bitmap nothing is recorded, and a later call
        // tries again.
        setSizeFromProperties(image, source->properties);
        setHasAlpha(image, lowestAlpha < kLowestOpaqueAlpha);
    }
    return bitmap;
}

void ZDRImageCacheBitmap(ZDRImage* image)
{
    BitmapLock lock(bitmapMutex);
    if (image->bitmap)
        return;
    // Encoded images skip ZDRImageCopyHGImage, since decode also learns the size. The other kinds
    // are drawn at their own size, which settles only alpha.
    if (isEncoded(image))
        image->bitmap = decode(image);
    else if (auto picture = ZDRImageCopyHGImage(image))
        image->bitmap = draw(image, picture, picture->layout.width, picture->layout.height);
}

// Takes the lock that ZDRImageCacheBitmap takes again, so the mutex has to be recursive. The
// caller gets a reference of its own, which outlasts ZDRImageReleaseBitmapCache.
HBRef<HGBitmap> ZDRImageCopyBitmap(ZDRImage* image, bool decodeIfMissing)
{
    BitmapLock lock(bitmapMutex);
    if (decodeIfMissing)
        ZDRImageCacheBitmap(image);
    return image->bitmap;
}

void ZDRImageReleaseBitmapCache(ZDRImage* image)
{
    BitmapLock lock(bitmapMutex);
    // Without a source, as after a resize, the bitmap could not be made again, so it is kept.
    if (image->sourceKind != kZDRImageSourceNone)
        image->bitmap = nullptr;
}

void* ZDRBitmapGetData(HGBitmap* bitmap)
{
    return bitmap->bytes();
}

void ZDRImageResize(ZDRImage* image, double width, double height)
{
    if ((image->flags & kZDRImageSizeKnown) && image->size == ZDRVector2{width, height})
        return;
    auto picture = ZDRImageCopyHGImage(image);
    if (!picture) {
        ZDRLogErr("unable to get a HGImageRef from image");
        return;
    }
    // Fractions are cut off for the pixels but kept in the size: 99.5 by 50 draws 99 by 50 pixels
    // and reports 99.5 by 50. If drawing fails, source, bitmap and size stay as they were.
    auto bitmap = draw(image, picture, int64_t(width), int64_t(height));
    if (!bitmap)
        return;
    // The cache finds images by source. Left there, this one would be handed, resized, to whoever
    // asks for the original.
    ZDRResourceCacheRemoveResource(ZDRResourceCacheGetSharedInstance(), image);
    BitmapLock lock(bitmapMutex);
    image->bitmap = bitmap;
    // Has to come before the source is cleared, or the URL would be lost. On a second resize this
    // keeps the reference saved by the first.
    image->reference = ZDRImageGetReference(image);
    ZDRImageSetSource(image, kZDRImageSourceNone, nullptr);
    setSize(image, width, height);
}

HBRef<ZDRImage> ZDRImageCreateResizedCopy(ZDRImage* image, double width, double height)
{
    auto picture = ZDRImageCopyHGImage(image);
    if (!picture)
        return nullptr;
    auto copy = ZDRImageCreateWithHGImageAndSize(picture, width, height);
    // The copy was made from a bare picture and knows no URL. This has to follow its creation,
    // where the resize writes the reference itself.
    copy->reference = ZDRImageGetReference(image);
    ZDRImageSetNeedsUnpremultiply(copy, ZDRImageNeedsUnpremultiply(image));
    return copy;
}

// Size, alpha and validity

// Any data may be a texture file, but only those URLs that say so are read for it.
static bool mayBeTextureFile(
    const ZDRImage* image, std::initializer_list<std::string_view> extensions)
{
    // Images made from pictures have neither URL nor data, so they fail both tests and no texture
    // reader is tried.
    HBURL* url = ZDRImageGetURL(image);
    auto extension = url ? url->copyPathExtension() : nullptr;
    return ZDRImageGetData(image)
        || std::any_of(extensions.begin(), extensions.end(), [&](std::string_view known) {
               return extension && extension->equalsIgnoringCase(known);
           });
}

static HBRef<HBData> copyFile(const ZDRImage* image)
{
    if (HBURL* url = ZDRImageGetURL(image))
        return ZDRCreateDataWithContentOfURL(url, nullptr);
    return ZDRImageGetData(image);
}

static bool loadPVR(ZDRImage* image)
{
    auto file = copyFile(image);
    auto info = file ? ZDRPVRTCInfoCreateWithData(file) : nullptr;
    if (!info)
        return false;
    // Info and alpha are stored before setSize, whose flag lets other threads read them without
    // the lock. If the file is no PVR, the image is left untouched for the next reader.
    image->pvrtcInfo = std::move(info);
    setHasAlpha(image, image->pvrtcInfo->hasAlpha);
    setSize(image, image->pvrtcInfo->width, image->pvrtcInfo->height);
    return true;
}

// Works as loadPVR does and takes no lock itself; ZDRImageGetSize holds it around the call.
bool ZDRLoadDDS(ZDRImage* image)
{
    auto file = copyFile(image);
    auto info = file ? ZDRDDSInfoCreateWithData(file) : nullptr;
    if (!info)
        return false;
    image->ddsInfo = std::move(info);
    setHasAlpha(image, image->ddsInfo->hasAlpha);
    setSize(image, image->ddsInfo->width, image->ddsInfo->height);
    return true;
}

static bool readTextureFile(ZDRImage* image)
{
    // Encoded data is tried as PVR first and as DDS only if that fails.
    return (mayBeTextureFile(image, {"pvr", "pvrtc"}) && loadPVR(image))
        || (mayBeTextureFile(image, {"dds"}) && ZDRLoadDDS(image));
}

static bool readSizeOfBitmap(ZDRImage* image)
{
    // Serves images whose bitmap was drawn from a picture, since draw leaves the size unknown. The
    // source need not be opened again.
    if (image->bitmap)
        setSize(image, double(image->bitmap->layout.width), double(image->bitmap->layout.height));
    return image->bitmap != nullptr;
}

static void readSizeOfSource(ZDRImage* image)
{
    if (isEncoded(image)) {
        // Only the properties are read here, not the pixels, so alpha often stays open until
        // ZDRImageHasAlpha decodes them.
        if (auto source = openSource(image))
            setSizeFromProperties(image, source->properties);
    } else if (auto picture = ZDRImageCopyHGImage(image)) {
        setSize(image, double(picture->layout.width), double(picture->layout.height));
        if (!picture->layout.hasAlpha())
            setHasAlpha(image, false);
    }
}

// The flag comes last, so that whoever sees it may read the answers without the lock.
ZDRVector2 ZDRImageGetSize(ZDRImage* image)
{
    if (!(image->flags & kZDRImageSizeKnown)) {
        BitmapLock lock(bitmapMutex);
        // Asked again under the lock, because another thread may have found the size during the
        // wait. If all three ways fail, the flag stays unset and the next call starts over.
        if (!(image->flags & kZDRImageSizeKnown) && !readTextureFile(image)
            && !readSizeOfBitmap(image))
            readSizeOfSource(image);
    }
    return image->size;
}

bool ZDRImageHasAlpha(ZDRImage* image)
{
    // Texture info or the file's properties may settle alpha already, which saves decoding.
    ZDRImageGetSize(image);
    if (!(image->flags & kZDRImageAlphaKnown)) {
        BitmapLock lock(bitmapMutex);
        // A bitmap decoded just for this question is dropped again, while one that was there
        // before stays. If decoding fails, the answer is no and alpha remains unknown.
        bool wasDecoded = image->bitmap != nullptr;
        ZDRImageCacheBitmap(image);
        if (!wasDecoded)
            ZDRImageReleaseBitmapCache(image);
    }
    return image->flags & kZDRImageHasAlpha;
}

bool ZDRImageIsValid(ZDRImage* image)
{
    if (!(image->flags & kZDRImageValidityKnown)) {
        if (HBIsTrue(ZDREntityGetAttribute(image, kZDRImageIsAttachment)))
            image->flags |= kZDRImageValid;
        else
            ZDRImageGetSize(image);
        // A failed read is remembered too, so later calls say no without trying the source again.
        // The answer turns to yes if setSize succeeds later through another call.
        image->flags |= kZDRImageValidityKnown;
    }
    return image->flags & kZDRImageValid;
}

bool ZDRImageIsPVRTC(ZDRImage* image)
{
    return ZDRImageGetPVRTCInfo(image) != nullptr;
}

bool ZDRImageIsDDS(ZDRImage* image)
{
    return ZDRImageGetDDSInfo(image) != nullptr;
}

const ZDRPVRTCInfo* ZDRImageGetPVRTCInfo(ZDRImage* image)
{
    // The info exists only once the texture file has been read, which the size query does. The
    // pointer still belongs to the image; null means that no PVR file was recognized.
    ZDRImageGetSize(image);
    return image->pvrtcInfo.get();
}

const ZDRDDSInfo* ZDRImageGetDDSInfo(ZDRImage* image)
{
    // Needed for the same reason as in ZDRImageGetPVRTCInfo. An image recognized as PVR gets no
    // DDS info from this query.
    ZDRImageGetSize(image);
    return image->ddsInfo.get();
}
