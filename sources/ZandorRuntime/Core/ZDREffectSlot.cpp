/*
 * Holds what one shadable property shows and passes each relevant change on to whoever draws with
 * it. Most of the work follows one path: a setter compares with the stored value, writes it, then
 * reports to the profile, naming the kept answers that lapse, or to the holder of a custom slot. A
 * light hears only when its gobo gains or loses a picture. Animations take another way in:
 * resolveModelPath turns a path into the address of a member, and setValue later writes to that
 * address and reports.
 */
#include "ZandorRuntime/Core/ZDREffectSlot.h"

#include "ZandorRuntime/Core/ZDREffectCommonProfileInternal.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRLightInternal.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRImageProxy.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"

#include <cstring>

// Bits that name the answers a profile must work out anew. With 0 the profile is still told of the
// change, but keeps its answers.
static constexpr uint16_t kOpacity = kZDRCommonProfileOpacityValid;
static constexpr uint16_t kImagesCount = kZDRCommonProfileImagesCountValid;

// Reports

static void didChange(ZDREffectSlot* slot, uint16_t outdated = 0)
{
    // A gobo passes both tests here without a report, since tellLight speaks to its light. A
    // background slot has nobody to tell.
    if (slot->profile)
        ZDREffectCommonProfileDidChange(slot->profile, outdated);
    if (slot->property == kZDREffectSlotCustom)
        ZDRShadingDidUpdate(slot->owner.get().get());
}

// A light needs another program with a picture than without one.
static bool isProjected(const ZDREffectSlot* slot)
{
    // This asks for a picture, not for readable content, so an image counts from the moment it is
    // set.
    return slot->property == kZDREffectSlotGobo && ZDREffectSlotHasPicture(slot);
}

static void tellLight(const ZDREffectSlot* slot, bool wasProjected)
{
    // Swapping one picture for another leaves both sides true and sends nothing. The caller must
    // have taken wasProjected before it wrote the field, or the two would always agree.
    if (isProjected(slot) != wasProjected)
        ZDRLightGoboDidComeOrGo(slot->owner.get().get());
}

template <class T>
static void setReference(ZDREffectSlot* slot, HBRef<T>& field, T* object, uint16_t outdated = 0)
{
    // The same object again is no change, even if its contents differ by now.
    if (field == object)
        return;
    // The order matters: the old state is read before the field is overwritten, and the reports
    // follow the write, so that a listener who looks at the slot finds the new object.
    bool wasProjected = isProjected(slot);
    field = object;
    didChange(slot, outdated);
    tellLight(slot, wasProjected);
}

// Animations write the members by address. References take the place of references, all else is
// copied.

template <class T> static void assignReference(HBRef<T>& field, const void* bytes)
{
    // The bytes hold a pointer to the object, not the object. They need not be aligned for one,
    // hence the memcpy.
    HBObject* object;
    std::memcpy(&object, bytes, sizeof object);
    field = HBCast<T>(object);
}

// The address alone tells which member is meant. The picture references have branches of their own
// because a raw copy over an HBRef would bypass its reference count.
static void setValue(HBObject* object, void* address, const void* bytes, int64_t length)
{
    auto slot = static_cast<ZDREffectSlot*>(object);
    bool wasProjected = isProjected(slot);
    uint16_t outdated = 0;
    if (address == &slot->image) {
        assignReference(slot->image, bytes);
        outdated = kOpacity | kImagesCount;
    } else if (address == &slot->imageProxy) {
        assignReference(slot->imageProxy, bytes);
        outdated = kOpacity | kImagesCount;
    } else if (address == &slot->texture) {
        assignReference(slot->texture, bytes);
        outdated = kOpacity | kImagesCount;
    } else {
        std::memcpy(address, bytes, size_t(length));
        // True for an address anywhere inside the colour, so a write to color.a alone outdates the
        // opacity as well. Old and new colour are not compared here, in contrast to
        // ZDREffectSlotSetColor.
        bool isColor = address >= &slot->color && address < &slot->color + 1;
        outdated = isColor ? kOpacity : 0;
    }
    if (slot->profile)
        ZDREffectCommonProfileDidChange(slot->profile, outdated);
    tellLight(slot, wasProjected);
}

static void resolveTexturePath(ZDREffectSlot* slot, ZDRModelPath path, ZDRModelInfo* result)
{
    // A path that ends at "texture" leaves the result untouched and logs nothing.
    if (path.word() == "image")
        *result = {slot, &slot->image, kZDRBaseTypePtr, kZDRTypeSemanticObjectSlot};
    else if (!path.isAtEnd())
        path.logUnknownWord("_ZDRModelPathResolveCommonProfileTexture");
}

static void resolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    auto slot = static_cast<ZDREffectSlot*>(object);
    if (path.isAtEnd())
        return;
    if (path.word() == "color") {
        ZDRResolveValuePath(
            &slot->color, kZDRBaseTypeColor4, kZDRTypeSemanticPlain, path.next(), result);
    } else if (path.word() == "intensity") {
        *result = {slot, &slot->intensity, kZDRBaseTypeFloat};
    } else if (path.word() == "texture") {
        resolveTexturePath(slot, path.next(), result);
    } else if (path.word() == "contentsTransform") {
        // Resolving this path is not a mere look: it makes the transform if there is none, marks
        // it as moving and reports that the first time.
        ZDRResolveModelPath(ZDREffectSlotGetMovingImageTransform(slot), path.next(), result);
    } else if (path.word() == "borderColor") {
        // There must be a sampler before the address of its border colour can be given out. It
        // comes in through the setter, so the change is reported.
        if (!slot->textureSampler)
            ZDREffectSlotSetTextureSampler(slot, ZDRTextureSamplerCreate().get());
        // The address lies inside the sampler, so the sampler is the owner, not the slot.
        result->owner = slot->textureSampler;
        ZDRResolveValuePath(&slot->textureSampler->borderColor, kZDRBaseTypeColor4,
            kZDRTypeSemanticPlain, path.next(), result);
    } else {
        path.logUnknownWord("_ZDRModelPathResolveCommonProfileProperty");
    }
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto slot = static_cast<ZDREffectSlot*>(object);
    // Some names differ from the members: "sampler" is textureSampler and "transforms" is
    // imageTransform. The property, movesImage and the links to the profile and owner are not
    // listed.
    return ZDRInstanceVariablesCreate({
        {"color"_hb, kZDRBaseTypeColor4, &slot->color},
        {"image"_hb, kZDRBaseTypePtr, &slot->image, kZDRTypeSemanticObjectSlot},
        {"sampler"_hb, kZDRBaseTypePtr, &slot->textureSampler, kZDRTypeSemanticObjectSlot},
        {"texture"_hb, kZDRBaseTypePtr, &slot->texture, kZDRTypeSemanticObjectSlot},
        {"imageProxy"_hb, kZDRBaseTypePtr, &slot->imageProxy, kZDRTypeSemanticObjectSlot},
        {"transforms"_hb, kZDRBaseTypePtr, &slot->imageTransform, kZDRTypeSemanticObjectSlot},
        {"uvSet"_hb, kZDRBaseTypeInt, &slot->uvSet},
        {"intensity"_hb, kZDRBaseTypeFloat, &slot->intensity},
    });
}

static constexpr ZDRProtocolWords protocols{
    .setValue = setValue,
    .resolveModelPath = resolveModelPath,
    .copyInstanceVariables = copyInstanceVariables,
};

constinit HBClass kZDREffectSlotContextClass{
    .name = "ZDREffectSlot",
    .create = HBCreateInstance<ZDREffectSlot>,
    .protocols = &protocols,
};

uint32_t ZDREffectSlotGetTypeID()
{
    return ZDRTypeRegister(kZDREffectSlotContextClass);
}

HBRef<ZDREffectSlot> ZDREffectSlotCreate(HBObject* owner, int32_t property)
{
    auto slot = HBCreate<ZDREffectSlot>();
    slot->property = property;
    // This choice settles who hears of changes. Properties 0 to 12 take the owner as their
    // profile, by a plain pointer; a gobo (14) or custom slot (16) holds it weakly; a background
    // slot (15) keeps neither.
    if (property <= kZDREffectPropertyFresnelExponent)
        slot->profile = HBCast<ZDREffectCommonProfile>(owner);
    else if (property == kZDREffectSlotGobo || property == kZDREffectSlotCustom)
        slot->owner = owner;
    return slot;
}

void ZDREffectSlotCopy(const ZDREffectSlot* source, ZDREffectSlot* destination)
{
    // Each setter reports for itself, so a copy that brings a new image and a new UV set tells the
    // profile twice. Callers that want the intensity as well must set it afterwards.
    ZDREffectSlotSetColor(destination, &source->color);
    ZDREffectSlotSetImage(destination, source->image);
    ZDREffectSlotSetImageProxy(destination, source->imageProxy);
    ZDREffectSlotSetTextureSampler(destination, source->textureSampler);
    auto transform =
        source->imageTransform ? ZDRTransformsCreateCopy(source->imageTransform) : nullptr;
    ZDREffectSlotSetImageTransform(destination, transform); // each is changed in place
    ZDREffectSlotSetTexture(destination, source->texture);
    ZDREffectSlotSetUVSet(destination, source->uvSet);
}

const ZDRColor4* ZDREffectSlotGetColor(const ZDREffectSlot* slot)
{
    return &slot->color;
}

// Whether the surface may turn from opaque to transparent, or back.
static bool opacityDependsOn(
    const ZDREffectSlot* slot, const ZDRColor4& old, const ZDRColor4& color)
{
    // Alpha going from 1 to 0.5 or from 0 to 0.5 leaves a limit, and from 0.5 to 1 it crosses into
    // opaque; all of these count. From 0.5 to 0.7, or to 0, the surface was and stays below 1, so
    // they don't.
    bool leavesLimit = (old.a == 0 || old.a == 1) && color.a != old.a;
    if (leavesLimit || (old.a >= 1) != (color.a >= 1))
        return true;
    // For the transparent slot the colour itself matters too, so turning to or from black counts
    // at any alpha.
    return slot->property == kZDREffectPropertyTransparent
        && ZDRColor4IsBlack(old, true) != ZDRColor4IsBlack(color, true);
}

void ZDREffectSlotSetColor(ZDREffectSlot* slot, const ZDRColor4* newColor)
{
    ZDRColor4 color = newColor ? *newColor : ZDRColor4{0, 0, 0, 1};
    ZDRColor4 old = slot->color;
    if (color == old)
        return;
    slot->color = color;
    // Every real change of colour is reported; the test only decides whether the kept opacity
    // survives it.
    didChange(slot, opacityDependsOn(slot, old, color) ? kOpacity : 0);
}

ZDRImage* ZDREffectSlotGetImage(const ZDREffectSlot* slot)
{
    return slot->image;
}

HBRef<ZDRImage>* ZDREffectSlotGetImageHandle(ZDREffectSlot* slot)
{
    // A write through this address tells nobody by itself. setValue recognises the address and
    // sends the reports.
    return &slot->image;
}

void ZDREffectSlotSetImage(ZDREffectSlot* slot, ZDRImage* image)
{
    setReference(slot, slot->image, image, kOpacity | kImagesCount);
}

ZDRImageProxy* ZDREffectSlotGetImageProxy(const ZDREffectSlot* slot)
{
    return slot->imageProxy;
}

void ZDREffectSlotSetImageProxy(ZDREffectSlot* slot, ZDRImageProxy* proxy)
{
    // This has to come before setReference, after which the old and the new proxy could no longer
    // be told apart.
    if (slot->profile && slot->imageProxy != proxy)
        slot->profile->proxyCache &= ~kZDRCommonProfileProxyCacheOfRenderer;
    setReference(slot, slot->imageProxy, proxy, kOpacity | kImagesCount);
}

ZDRTexture* ZDREffectSlotGetTexture(const ZDREffectSlot* slot)
{
    return slot->texture;
}

void ZDREffectSlotSetTexture(ZDREffectSlot* slot, ZDRTexture* texture)
{
    slot->texture = texture;
}

ZDRTextureSampler* ZDREffectSlotGetTextureSampler(const ZDREffectSlot* slot)
{
    return slot->textureSampler;
}

void ZDREffectSlotSetTextureSampler(ZDREffectSlot* slot, ZDRTextureSampler* sampler)
{
    setReference(slot, slot->textureSampler, sampler);
}

ZDRTransforms* ZDREffectSlotGetImageTransform(const ZDREffectSlot* slot)
{
    return slot->imageTransform;
}

void ZDREffectSlotSetImageTransform(ZDREffectSlot* slot, ZDRTransforms* transforms)
{
    setReference(slot, slot->imageTransform, transforms);
}

ZDRTransforms* ZDREffectSlotGetMovingImageTransform(ZDREffectSlot* slot)
{
    // A missing transform is assigned directly, not through the setter, so that making and marking
    // it lead to a single report. One that is already marked returns early. The mark makes
    // ZDREffectSlotIsTransformed true even for the identity, because later writes in place go
    // unseen here.
    if (!slot->imageTransform)
        slot->imageTransform = ZDRTransformsCreate();
    else if (slot->movesImage)
        return slot->imageTransform;
    slot->movesImage = true;
    didChange(slot);
    return slot->imageTransform;
}

bool ZDREffectSlotIsTransformed(const ZDREffectSlot* slot)
{
    return slot->imageTransform
        && (slot->movesImage || !ZDRTransformsIsIdentity(slot->imageTransform));
}

float ZDREffectSlotGetIntensity(const ZDREffectSlot* slot)
{
    return slot->intensity;
}

void ZDREffectSlotSetIntensity(ZDREffectSlot* slot, float intensity)
{
    float old = slot->intensity;
    slot->intensity = intensity;
    // Only leaving 0 or 1 is reported: 1 to 0.5 is, while 0.5 to 0.8 and 0.5 to 1 are not.
    if (intensity != old && (old == 0 || old == 1))
        didChange(slot);
}

ZDRColor4 ZDREffectSlotGetColorWithIntensity(const ZDREffectSlot* slot)
{
    ZDRColor4 c = slot->color;
    float i = slot->intensity;
    switch (slot->property) {
    case kZDREffectPropertyFilter:
        // Fades towards white, which leaves a product unchanged: a red of 0.2 at intensity 0.5
        // gives 0.2 * 0.5 + 0.5 = 0.6, and any colour at 0 gives 1.
        return {c.r * i + (1 - i), c.g * i + (1 - i), c.b * i + (1 - i), c.a};
    case kZDREffectPropertyTransparent:
        // Here alpha fades along with the colour; the other properties keep theirs.
        return {c.r * i, c.g * i, c.b * i, c.a * i};
    default:
        return {c.r * i, c.g * i, c.b * i, c.a};
    }
}

int64_t ZDREffectSlotGetUVSet(const ZDREffectSlot* slot)
{
    return slot->uvSet;
}

void ZDREffectSlotSetUVSet(ZDREffectSlot* slot, int64_t uvSet)
{
    if (uvSet == slot->uvSet)
        return;
    slot->uvSet = int32_t(uvSet);
    didChange(slot);
}

ZDREffectCommonProfile* ZDREffectSlotGetCommonProfile(const ZDREffectSlot* slot)
{
    return slot->profile;
}

bool ZDREffectSlotHasContent(const ZDREffectSlot* slot)
{
    return slot->texture || slot->imageProxy || (slot->image && ZDRImageIsValid(slot->image));
}

bool ZDREffectSlotHasPicture(const ZDREffectSlot* slot)
{
    return slot->texture || slot->imageProxy || slot->image;
}

uint32_t ZDREffectSlotGetHashCode(const ZDREffectSlot* slot)
{
    // An opaque white diffuse colour gives 4 + 8 = 12, and 8192 + 12 = 8204 when the intensity is
    // 0.5. With an image that can be read, the same slot gives 8193 whatever its colour.
    uint32_t hash = uint32_t(slot->intensity != 1) << 13;
    if (ZDREffectSlotHasContent(slot))
        return hash | 1;
    if (slot->property == kZDREffectPropertyNormal)
        return hash;
    return hash | uint32_t(ZDRColor4IsBlack(slot->color, true)) << 1
        | uint32_t(ZDRColor4IsWhite(slot->color, true)) << 2 | uint32_t(slot->color.a >= 1) << 3;
}
