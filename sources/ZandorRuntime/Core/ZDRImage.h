#pragma once

#include "Host/Base/HBURL.h"
#include "Host/Graphics/HGBitmap.h"
#include "ZandorRuntime/Core/ZDRDDSInfo.h"
#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Core/ZDRPVRTCInfo.h"
#include "ZandorRuntime/Math/ZDRVector2.h"

#include <memory>

struct HBData;

extern HBClass kZDRImageContextClass;

// What an image is made from.
enum ZDRImageSourceKind : int32_t {
    kZDRImageSourceNone = 0,
    kZDRImageSourceURL = 1,
    kZDRImageSourceData = 2, // an encoded picture
    kZDRImageSourceHGImage = 3,
    kZDRImageSourceClientImage = 4, // any object that the public layer can turn into a picture
};

enum ZDRImageType : int32_t {
    kZDRImageType1D = 0,
    kZDRImageType2D = 1,
    kZDRImageType3D = 2,
    kZDRImageTypeCube = 3, // its faces are the attributes kZDRImageSubImage1 to 6
};

enum ZDRImageFlag : uint8_t {
    kZDRImageHasAlpha = 0x1,
    kZDRImageNeedsUnpremultiply = 0x2, // before upload, if it has alpha
    kZDRImageAlphaKnown = 0x4,
    kZDRImageSizeKnown = 0x8,
    kZDRImageValid = 0x10,
    kZDRImageValidityKnown = 0x20,
};

// A picture for textures, cheap to make: size, alpha and pixels are read when someone asks. All
// open scenes that show a file share its image, with whatever is done to it.
struct ZDRImage : ZDREntity {
    static constexpr HBClass& kClass = kZDRImageContextClass;

    HBRef<HGBitmap> bitmap; // the decoded pixels, as stored; guarded by one lock for all images
    HBRef<HBObject> source;
    ZDRImageSourceKind sourceKind = kZDRImageSourceNone;
    ZDRVector2 size; // corrected for orientation and resolution
    std::atomic<uint8_t> flags = kZDRImageNeedsUnpremultiply;
    ZDRImageType type = kZDRImageType2D;
    std::unique_ptr<ZDRPVRTCInfo> pvrtcInfo;
    std::unique_ptr<ZDRDDSInfo> ddsInfo;
    // What archives name when the source is no file: it was missing, or the picture was resized.
    HBRef<HBURL> reference;
};

// Attributes. Archives store these texts.
extern HBString* const kZDRImageRuntimePath;  // "runtimePath", a file
extern HBString* const kZDRImageRelativePath; // "relativePath", from the document
extern HBString* const kZDRImageLocation;     // "location"
extern HBString* const kZDRImageSubImage1;    // "subImage-1"
extern HBString* const kZDRImageSubImage2;
extern HBString* const kZDRImageSubImage3;
extern HBString* const kZDRImageSubImage4;
extern HBString* const kZDRImageSubImage5;
extern HBString* const kZDRImageSubImage6;
extern HBString* const kZDRImageIsAttachment; // "isAttachment": true when a texture made elsewhere
                                              // is meant, and never archived

uint32_t ZDRImageGetTypeID();
HBRef<ZDRImage> ZDRImageCreate();
HBRef<ZDRImage> ZDRImageCreateWithURL(HBURL* url);
HBRef<ZDRImage> ZDRImageCreateWithPath(HBString* path);
HBRef<ZDRImage> ZDRImageCreateWithData(HBData* data);
HBRef<ZDRImage> ZDRImageCreateWithHGImage(HGImage* picture);
HBRef<ZDRImage> ZDRImageCreateWithHGImageAndSize(HGImage* picture, double width, double height);
HBRef<ZDRImage> ZDRImageCreateWithClientImage(HBObject* clientImage);
HBRef<ZDRImage> ZDRImageCreateWithType(ZDRImageType type); // without content, and valid

// Images are shared by what they are made from.
HBRef<ZDRImage> ZDRImageGetCachedImageForSource(HBObject* source);
void ZDRImageCacheImageWithSource(ZDRImage* image, HBObject* source);

HBURL* ZDRImageGetURL(const ZDRImage* image);
HBData* ZDRImageGetData(const ZDRImage* image);
ZDRImageType ZDRImageGetImageType(const ZDRImage* image);
HBObject* ZDRImageGetAttribute(const ZDRImage* image, const HBString* key);
void ZDRImageSetAttribute(ZDRImage* image, HBString* key, HBObject* value);

bool ZDRImageIsValid(ZDRImage* image);
ZDRVector2 ZDRImageGetSize(ZDRImage* image);
bool ZDRImageHasAlpha(ZDRImage* image);
bool ZDRImageNeedsUnpremultiply(const ZDRImage* image);
void ZDRImageSetNeedsUnpremultiply(ZDRImage* image, bool flag);

HBRef<HGImage> ZDRImageCopyHGImage(ZDRImage* image);
void ZDRImageCacheBitmap(ZDRImage* image);
HBRef<HGBitmap> ZDRImageCopyBitmap(ZDRImage* image, bool decodeIfMissing);
void ZDRImageReleaseBitmapCache(ZDRImage* image);
void* ZDRBitmapGetData(HGBitmap* bitmap);
// In all open scenes that show the image. Scenes loaded later get the file as it is, and so does
// whoever opens an archive of this one.
void ZDRImageResize(ZDRImage* image, double width, double height);
// To make one scene smaller: its slots get the copy. Null when there is no picture.
HBRef<ZDRImage> ZDRImageCreateResizedCopy(ZDRImage* image, double width, double height);

// Compressed textures, uploaded as they stand. Null for other pictures.
bool ZDRImageIsPVRTC(ZDRImage* image);
bool ZDRImageIsDDS(ZDRImage* image);
const ZDRPVRTCInfo* ZDRImageGetPVRTCInfo(ZDRImage* image);
const ZDRDDSInfo* ZDRImageGetDDSInfo(ZDRImage* image);
