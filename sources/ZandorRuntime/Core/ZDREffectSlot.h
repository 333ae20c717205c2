#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"
#include "ZandorRuntime/Math/ZDRColor4.h"

struct ZDREffectCommonProfile;
struct ZDRImage;
struct ZDRImageProxy;
struct ZDRTexture;
struct ZDRTextureSampler;
struct ZDRTransforms;

extern HBClass kZDREffectSlotContextClass;

// What a surface has. The first eight are slots, the next five floats of the common profile.
enum ZDREffectProperty : int32_t {
    kZDREffectPropertyEmission = 0,
    kZDREffectPropertyAmbient = 1,
    kZDREffectPropertyDiffuse = 2,
    kZDREffectPropertySpecular = 3,
    kZDREffectPropertyReflective = 4,
    kZDREffectPropertyTransparent = 5,
    kZDREffectPropertyFilter = 6, // "multiply" for applications
    kZDREffectPropertyNormal = 7,
    kZDREffectPropertyShininess = 8,
    kZDREffectPropertyReflectivity = 9,
    kZDREffectPropertyTransparency = 10,
    kZDREffectPropertyIndexOfRefraction = 11,
    kZDREffectPropertyFresnelExponent = 12,
};
constexpr int32_t kZDREffectSlotCount = 8;

// Slots that belong to no common profile.
enum : int32_t {
    kZDREffectSlotGobo = 14,       // of a light
    kZDREffectSlotBackground = 15, // of a scene
    kZDREffectSlotCustom = 16,     // of a geometry or material
};

// The content of one shadable property: a colour, an image, or a texture that someone else draws.
// The owner hears of every change that can alter a shader program. Colour, intensity and image are
// animated in place.
struct ZDREffectSlot : HBObject {
    static constexpr HBClass& kClass = kZDREffectSlotContextClass;

    ZDRColor4 color;
    HBRef<ZDRImage> image;
    HBRef<ZDRTextureSampler> textureSampler; // null: the renderer's default
    HBRef<ZDRTexture> texture;
    HBRef<ZDRImageProxy> imageProxy;
    HBRef<ZDRTransforms> imageTransform; // null: identity
    int32_t property = 0;
    float intensity = 1;
    int32_t uvSet = -1;      // -1: the material's bind info decides
    bool movesImage = false; // the transform is written in place, and may leave the identity

    // Who is told: the profile, which says when it goes, or what holds a gobo or a custom slot.
    ZDREffectCommonProfile* profile = nullptr;
    HBWeak<HBObject> owner;
};

uint32_t ZDREffectSlotGetTypeID();
HBRef<ZDREffectSlot> ZDREffectSlotCreate(HBObject* owner, int32_t property); // owner not retained
// Everything but the intensity, through the setters of the destination.
void ZDREffectSlotCopy(const ZDREffectSlot* source, ZDREffectSlot* destination);

const ZDRColor4* ZDREffectSlotGetColor(const ZDREffectSlot* slot);
void ZDREffectSlotSetColor(ZDREffectSlot* slot, const ZDRColor4* color); // null: opaque black
ZDRImage* ZDREffectSlotGetImage(const ZDREffectSlot* slot);
HBRef<ZDRImage>* ZDREffectSlotGetImageHandle(ZDREffectSlot* slot); // for animations
void ZDREffectSlotSetImage(ZDREffectSlot* slot, ZDRImage* image);
ZDRImageProxy* ZDREffectSlotGetImageProxy(const ZDREffectSlot* slot);
void ZDREffectSlotSetImageProxy(ZDREffectSlot* slot, ZDRImageProxy* proxy);
ZDRTexture* ZDREffectSlotGetTexture(const ZDREffectSlot* slot);
void ZDREffectSlotSetTexture(ZDREffectSlot* slot, ZDRTexture* texture); // reports nothing
ZDRTextureSampler* ZDREffectSlotGetTextureSampler(const ZDREffectSlot* slot);
void ZDREffectSlotSetTextureSampler(ZDREffectSlot* slot, ZDRTextureSampler* sampler);
ZDRTransforms* ZDREffectSlotGetImageTransform(const ZDREffectSlot* slot);
void ZDREffectSlotSetImageTransform(ZDREffectSlot* slot, ZDRTransforms* transforms);
// For whoever writes it in place, as animations do. The owner hears of the first time, and of
// nothing later. Made if missing.
ZDRTransforms* ZDREffectSlotGetMovingImageTransform(ZDREffectSlot* slot);
// Whether a program needs the matrix, also while it is the identity.
bool ZDREffectSlotIsTransformed(const ZDREffectSlot* slot);
float ZDREffectSlotGetIntensity(const ZDREffectSlot* slot);
void ZDREffectSlotSetIntensity(ZDREffectSlot* slot, float intensity);
// What is seen of the colour where there is no texture.
ZDRColor4 ZDREffectSlotGetColorWithIntensity(const ZDREffectSlot* slot);
int64_t ZDREffectSlotGetUVSet(const ZDREffectSlot* slot);
void ZDREffectSlotSetUVSet(ZDREffectSlot* slot, int64_t uvSet);

ZDREffectCommonProfile* ZDREffectSlotGetCommonProfile(const ZDREffectSlot* slot);

// An image that can be read, an image proxy or a texture.
bool ZDREffectSlotHasContent(const ZDREffectSlot* slot);
// The same, without a look at whether the image can be read.
bool ZDREffectSlotHasPicture(const ZDREffectSlot* slot);

// What selects a variant of a shader:
//   | intensity is not 1: bit 13 | opaque, white, black colour: bits 3, 2, 1 | has content: bit 0 |
// The colour counts only without content, and not for normals.
uint32_t ZDREffectSlotGetHashCode(const ZDREffectSlot* slot);
