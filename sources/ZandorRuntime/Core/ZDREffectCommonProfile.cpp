/*
 * Keeps what describes the look of a material: slots with a colour or image for properties such as
 * diffuse, floats such as shininess, and switches. Setters store a value and, where shading
 * depends on it, report to the material through ZDREffectCommonProfileDidChange, which also marks
 * cached results as outdated. Animations write to the members directly, and setValue then finds
 * out what has to be reported. Opacity and the number of images are computed when asked for and
 * kept, with a flag for their validity. The hash codes sum up the settings that call for a
 * different shader program.
 */
#include "ZandorRuntime/Core/ZDREffectCommonProfileInternal.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRImageProxy.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/FX/ZDRFXProgram.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"

#include <algorithm>
#include <cstring>

// Constants of the lighting models and properties

static constexpr const char* kLightingModelNames[] = {
    "constant", "lambert", "phong", "blinn", "none"};
// The names are found by number, so a new lighting model needs one at its place here and a row at
// the same place in the table below.
static_assert(std::size(kLightingModelNames) == kZDRLightingModelCount);

// Properties are numbered through: first those with a slot, then the floats from shininess on.
static constexpr int kPropertyCount = kZDREffectPropertyFresnelExponent + 1;

// clang-format off
static constexpr bool kEnabledProperties[][kPropertyCount] = {
    // emission ambient diffuse specular reflective transparent filter normal
    //                          shininess reflectivity transparency refraction fresnel
    {1, 1, 1, 0, 1, 1, 1, 0,    0, 1, 1, 1, 1}, // constant
    {1, 1, 1, 0, 1, 1, 1, 1,    0, 1, 1, 1, 1}, // lambert
    {1, 1, 1, 1, 1, 1, 1, 1,    1, 1, 1, 1, 1}, // phong
    {1, 1, 1, 1, 1, 1, 1, 1,    1, 1, 1, 1, 1}, // blinn
    {1, 0, 1, 0, 1, 1, 1, 0,    0, 1, 1, 1, 1}, // none
};
// clang-format on
static_assert(std::size(kEnabledProperties) == kZDRLightingModelCount);

static bool isLightingModel(int32_t model)
{
    // Models and properties arrive as plain integers, so they are checked before they index a
    // table.
    return model >= 0 && model < kZDRLightingModelCount;
}

const char* ZDREffectCommonProfileNameForLightingModel(int32_t model)
{
    return isLightingModel(model) ? kLightingModelNames[model] : nullptr;
}

int32_t ZDREffectCommonProfileLightingModelForName(const HBString* name)
{
    // A null name ends the loop at once and gives -1, as an unknown one does.
    // ZDREffectCommonProfileSetLightingModel refuses that number.
    for (int32_t model = 0; name && model < kZDRLightingModelCount; model++) {
        if (name->equals(kLightingModelNames[model]))
            return model;
    }
    return -1;
}

bool ZDREffectCommonProfileIsEffectPropertyEnabledForLightingModel(int32_t model, int32_t property)
{
    // Unknown numbers count as not enabled. Specular, for example, is off for lambert and on for
    // phong.
    return isLightingModel(model) && property >= 0 && property < kPropertyCount
        && kEnabledProperties[model][property];
}

ZDRColor4 ZDREffectCommonProfileDefaultColorForEffectProperty(int32_t property)
{
    // Emission, specular and reflective fall to the default, an opaque black.
    switch (property) {
    case kZDREffectPropertyAmbient:
        return {0.2f, 0.2f, 0.2f, 1};
    case kZDREffectPropertyDiffuse:
    case kZDREffectPropertyTransparent:
    case kZDREffectPropertyFilter:
    case kZDREffectPropertyNormal:
        return {1, 1, 1, 1};
    default:
        return {0, 0, 0, 1};
    }
}

float ZDREffectCommonProfileDefaultFloatValueForEffectProperty(int32_t property)
{
    // The fresnel exponent, the properties with slots and unknown numbers get 0.
    return property >= kZDREffectPropertyShininess
            && property <= kZDREffectPropertyIndexOfRefraction
        ? 1
        : 0;
}

// Reports

void ZDREffectCommonProfileDidChange(ZDREffectCommonProfile* profile, uint16_t outdated)
{
    // The flags go first, so that a material which asks back during the report gets fresh results.
    // They are cleared even if there is no material to tell.
    profile->flags &= ~outdated;
    if (profile->material)
        ZDRMaterialShadingDidUpdate(profile->material);
    else
        ZDRLogErr("orphan effect common profile detected");
}

template <class T> static void setAndReport(ZDREffectCommonProfile* profile, T& field, T value)
{
    // An equal value causes no report, which spares the material needless work.
    if (field == value)
        return;
    field = value;
    ZDREffectCommonProfileDidChange(profile);
}

static void setFlag(ZDREffectCommonProfile* profile, ZDREffectCommonProfileFlag flag, bool on)
{
    profile->flags = (profile->flags & ~flag) | (on ? flag : 0);
}

// Animations write the members by address, also the short ones that stand for the call of a setter.
// The shader program changes with the hash and with whether there is a fresnel effect; where the
// transparency falls below 1 or comes back, so does the way the material blends.
static void setValue(HBObject* object, void* address, const void* bytes, int64_t length)
{
    // The address may be that of any member, so everything that matters is noted before the bytes
    // are copied and compared afterwards.
    auto profile = static_cast<ZDREffectCommonProfile*>(object);
    uint16_t oldHash = ZDREffectCommonProfileGetHashCode(profile);
    bool wasPerPixelLit = profile->perPixelLit;
    bool hadFresnel = profile->fresnelExponent != 0;
    bool wasOpaque = profile->transparency >= 1;
    std::memcpy(address, bytes, size_t(length));

    // A changed value counts as chosen on purpose, as in ZDREffectCommonProfileSetPerPixelLit.
    if (profile->perPixelLit != wasPerPixelLit)
        setFlag(profile, kZDRCommonProfilePerPixelLitIsExplicit, true);
    // One report at most is sent for a write. Crossing 1 comes first because it must also discard
    // the cached opacity: from 1 to 0.9 does so, while from 0.9 to 0.5 nothing is reported unless
    // the hash differs.
    if ((profile->transparency >= 1) != wasOpaque)
        ZDREffectCommonProfileDidChange(profile, kZDRCommonProfileOpacityValid);
    else if ((profile->fresnelExponent != 0) != hadFresnel
        || ZDREffectCommonProfileGetHashCode(profile) != oldHash)
        ZDREffectCommonProfileDidChange(profile);
}

// The place of a word is the number of its property, so the order must be that of the slots. The
// filter slot is called multiply here.
static constexpr std::string_view kSlotWords[kZDREffectSlotCount] = {"emission", "ambient",
    "diffuse", "specular", "reflective", "transparent", "multiply", "normal"};

static constexpr ZDRModelWord kWords[] = {
    {"shininess", kZDRBaseTypeFloat, ZDRMember<&ZDREffectCommonProfile::shininess>},
    {"transparency", kZDRBaseTypeFloat, ZDRMember<&ZDREffectCommonProfile::transparency>},
    {"indexOfRefraction", kZDRBaseTypeFloat, ZDRMember<&ZDREffectCommonProfile::indexOfRefraction>},
    {"fresnelExponent", kZDRBaseTypeFloat, ZDRMember<&ZDREffectCommonProfile::fresnelExponent>},
    {"litPerPixel", kZDRBaseTypeBool, ZDRMember<&ZDREffectCommonProfile::perPixelLit>},
    {"lockAmbientWithDiffuse", kZDRBaseTypeBool,
        ZDRMember<&ZDREffectCommonProfile::lockAmbientWithDiffuse>},
};

static void resolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    auto profile = static_cast<ZDREffectCommonProfile*>(object);
    // The profile's own members are tried before the slots, and a path that ends here leaves the
    // result alone.
    if (path.isAtEnd() || ZDRResolveMemberPath(kWords, profile, path, result))
        return;
    auto word = std::ranges::find(kSlotWords, path.word());
    if (word == std::end(kSlotWords))
        return path.logUnknownWord("_ZDRModelPathResolveCommonProfile");
    // The slot is made if it is missing, so that there is an address to write to. The rest of the
    // path is then resolved within the slot.
    auto property = int32_t(word - kSlotWords);
    ZDRResolveModelPath(
        ZDREffectCommonProfileGetEffectSlot(profile, property, true), path.next(), result);
}

// The type

static void initialize(HBObject* object)
{
    auto profile = static_cast<ZDREffectCommonProfile*>(object);
    for (int32_t property = 0; property < kZDREffectSlotCount; property++) {
        // Every slot exists from the start, so the null checks in the getters matter only for
        // numbers without a slot or slots that were emptied later.
        auto slot = ZDREffectCommonProfileGetEffectSlot(profile, property, true);
        // Written directly, without a report: the material is not set until HBCreate has returned,
        // and a report would be logged as coming from an orphan.
        slot->color = ZDREffectCommonProfileDefaultColorForEffectProperty(property);
    }
}

static void finalize(HBObject* object)
{
    auto profile = static_cast<ZDREffectCommonProfile*>(object);
    // Sent while the slots are still in place, so that observers can look at the profile one last
    // time.
    ZDRNotificationCenterPostNotification(
        ZDRNotificationCenterGetSharedInstance(), kZDRNotificationProfileWillDie, profile);
    // A slot that is still held elsewhere outlives the profile and must not point back to it.
    for (auto& slot : profile->slots) {
        if (slot)
            slot->profile = nullptr;
    }
}

static HBRef<HBString> copyDescription(const HBObject* object)
{
    return HBStringCreateWithFormat("<ZDRCommonProfileEffect %p>", object);
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto profile = static_cast<ZDREffectCommonProfile*>(object);
    // Gives the address of the reference in the array, not of the slot it refers to, so it works
    // for an empty place too.
    auto slot = [profile](HBString* name, ZDREffectProperty property) -> ZDRInstanceVariable {
        return {name, kZDRBaseTypePtr, &profile->slots[property], kZDRTypeSemanticObjectSlot};
    };
    return ZDRInstanceVariablesCreate({
        {"parameters"_hb, kZDRBaseTypePtr, &profile->parameters, kZDRTypeSemanticObjectSlot},
        {"techniques"_hb, kZDRBaseTypePtr, &profile->techniques, kZDRTypeSemanticObjectSlot},
        {"profile"_hb, kZDRBaseTypeInt, &profile->kind},
        {"mainTechniqueID"_hb, kZDRBaseTypePtr, &profile->mainTechniqueID,
            kZDRTypeSemanticObjectSlot},
        slot("emission"_hb, kZDREffectPropertyEmission),
        slot("ambient"_hb, kZDREffectPropertyAmbient),
        slot("diffuse"_hb, kZDREffectPropertyDiffuse),
        slot("specular"_hb, kZDREffectPropertySpecular),
        slot("reflective"_hb, kZDREffectPropertyReflective),
        slot("transparent"_hb, kZDREffectPropertyTransparent),
        slot("filter"_hb, kZDREffectPropertyFilter),
        slot("normal"_hb, kZDREffectPropertyNormal),
        {"shininess"_hb, kZDRBaseTypeFloat, &profile->shininess},
        {"transparency"_hb, kZDRBaseTypeFloat, &profile->transparency},
        {"indexOfRefraction"_hb, kZDRBaseTypeFloat, &profile->indexOfRefraction},
        {"fresnelExponent"_hb, kZDRBaseTypeFloat, &profile->fresnelExponent},
        {"lightingModel"_hb, kZDRBaseTypeInt, &profile->lightingModel},
        {"transparencyMode"_hb, kZDRBaseTypeInt, &profile->transparencyMode},
        {"imagesCount"_hb, kZDRBaseTypeInt, &profile->imagesCount},
        {"attachedProgram"_hb, kZDRBaseTypePtr, &profile->attachedProgram,
            kZDRTypeSemanticObjectSlot},
    });
}

// Through this table, code that knows just the class record reaches the functions here. A write
// that goes through setValue is reported; one straight to an address is not.
static constexpr ZDRProtocolWords protocols{
    .setValue = setValue,
    .resolveModelPath = resolveModelPath,
    .copyInstanceVariables = copyInstanceVariables,
    .initWithPropertyList = ZDREffectCommonProfileInitWithPropertyList,
    .copyPropertyList = ZDREffectCommonProfileCopyPropertyList,
    .finalizeDeserialization = ZDREffectCommonProfileFinalizeDeserialization,
    .fillLibraryForSerialization = ZDREffectCommonProfileFillLibraryForSerialization,
};

constinit HBClass kZDREffectCommonProfileContextClass{
    .name = "ZDREffectCommonProfile",
    .base = &kZDREffectProfileContextClass,
    .create = HBCreateInstance<ZDREffectCommonProfile>,
    .init = initialize,
    .finalize = finalize,
    .copyDescription = copyDescription,
    .protocols = &protocols,
};

uint32_t ZDREffectCommonProfileGetTypeID()
{
    return ZDRTypeRegister(kZDREffectCommonProfileContextClass);
}

HBRef<ZDREffectCommonProfile> ZDREffectCommonProfileCreate(ZDRMaterial* material)
{
    auto profile = HBCreate<ZDREffectCommonProfile>();
    // Comes after initialize has run. From here on changes can be reported.
    profile->material = material;
    return profile;
}

void ZDREffectCommonProfileCopy(
    const ZDREffectCommonProfile* source, ZDREffectCommonProfile* destination)
{
    // Most values go through the setters, so that the destination reports to its own material and
    // equal values stay silent.
    ZDREffectCommonProfileSetLightingModel(destination, source->lightingModel);
    ZDREffectCommonProfileSetAttachedProgram(destination, source->attachedProgram);
    for (int32_t property = kZDREffectPropertyShininess; property < kPropertyCount; property++) {
        ZDREffectCommonProfileSetFloatProperty(
            destination, property, ZDREffectCommonProfileGetFloatProperty(source, property));
    }
    for (int32_t property = 0; property < kZDREffectSlotCount; property++) {
        // Where the source has no slot, that of the destination is kept with its content.
        if (const ZDREffectSlot* slot = source->slots[property]) {
            ZDREffectSlotCopy(
                slot, ZDREffectCommonProfileGetEffectSlot(destination, property, true));
        }
    }
    setFlag(destination, kZDRCommonProfileAvoidsOverLighting,
        source->flags & kZDRCommonProfileAvoidsOverLighting);
    // Like the flags around it, this is stored without a report. Per-pixel lighting, linear depth
    // and the two flags for normals are not copied and stay as the destination has them.
    destination->lockAmbientWithDiffuse = source->lockAmbientWithDiffuse;
    ZDREffectCommonProfileSetTransparencyMode(destination, source->transparencyMode);
    setFlag(destination, kZDRCommonProfileWriteDepthInShader,
        source->flags & kZDRCommonProfileWriteDepthInShader);
}

// The slots

ZDREffectSlot* ZDREffectCommonProfileGetEffectSlot(
    ZDREffectCommonProfile* profile, int32_t property, bool create)
{
    // Floats have no slot, so their numbers end here as well. The getters below take null for an
    // empty slot, and the setters ignore the call.
    if (property < 0 || property >= kZDREffectSlotCount)
        return nullptr;
    auto& slot = profile->slots[property];
    // Only callers that want to write ask for a new slot; reading leaves the profile as it is.
    if (!slot && create)
        slot = ZDREffectSlotCreate(profile, property);
    return slot;
}

static const ZDREffectSlot* slotOf(const ZDREffectCommonProfile* profile, int32_t property)
{
    // The const can be cast away because nothing is created or changed when the last argument is
    // false.
    return ZDREffectCommonProfileGetEffectSlot(
        const_cast<ZDREffectCommonProfile*>(profile), property, false);
}

// Hands a value to the setter of the slot, if the property has one.
template <class T>
static void setInSlot(ZDREffectCommonProfile* profile, int32_t property,
    void (*setter)(ZDREffectSlot*, T), std::type_identity_t<T> value)
{
    // A missing slot is made first, and a property without slots is passed over in silence. The
    // type is deduced from the setter alone, so the value may be anything that converts to it.
    if (auto slot = ZDREffectCommonProfileGetEffectSlot(profile, property, true))
        setter(slot, value);
}

const ZDRColor4* ZDREffectCommonProfileGetColor(
    const ZDREffectCommonProfile* profile, int32_t property)
{
    auto slot = slotOf(profile, property);
    // Points into the slot, so it shows later changes and is valid no longer than the slot.
    return slot ? &slot->color : nullptr;
}

void ZDREffectCommonProfileSetColor(
    ZDREffectCommonProfile* profile, int32_t property, const ZDRColor4* color)
{
    setInSlot(profile, property, ZDREffectSlotSetColor, color);
}

ZDRImage* ZDREffectCommonProfileGetImage(const ZDREffectCommonProfile* profile, int32_t property)
{
    auto slot = slotOf(profile, property);
    // Null means either that there is no slot or that it has no image. The getters for the proxy,
    // texture, sampler and transforms work alike.
    return slot ? slot->image.get() : nullptr;
}

void ZDREffectCommonProfileSetImage(
    ZDREffectCommonProfile* profile, int32_t property, ZDRImage* image)
{
    setInSlot(profile, property, ZDREffectSlotSetImage, image);
}

ZDRImageProxy* ZDREffectCommonProfileGetImageProxy(
    const ZDREffectCommonProfile* profile, int32_t property)
{
    auto slot = slotOf(profile, property);
    return slot ? slot->imageProxy.get() : nullptr;
}

void ZDREffectCommonProfileSetImageProxy(
    ZDREffectCommonProfile* profile, int32_t property, ZDRImageProxy* proxy)
{
    setInSlot(profile, property, ZDREffectSlotSetImageProxy, proxy);
}

ZDRTexture* ZDREffectCommonProfileGetTexture(
    const ZDREffectCommonProfile* profile, int32_t property)
{
    auto slot = slotOf(profile, property);
    return slot ? slot->texture.get() : nullptr;
}

void ZDREffectCommonProfileSetTexture(
    ZDREffectCommonProfile* profile, int32_t property, ZDRTexture* texture)
{
    setInSlot(profile, property, ZDREffectSlotSetTexture, texture);
}

ZDRTextureSampler* ZDREffectCommonProfileGetTextureSampler(
    const ZDREffectCommonProfile* profile, int32_t property)
{
    auto slot = slotOf(profile, property);
    return slot ? slot->textureSampler.get() : nullptr;
}

void ZDREffectCommonProfileSetTextureSampler(
    ZDREffectCommonProfile* profile, int32_t property, ZDRTextureSampler* sampler)
{
    setInSlot(profile, property, ZDREffectSlotSetTextureSampler, sampler);
}

ZDRTransforms* ZDREffectCommonProfileGetImageTransforms(
    const ZDREffectCommonProfile* profile, int32_t property)
{
    auto slot = slotOf(profile, property);
    return slot ? slot->imageTransform.get() : nullptr;
}

void ZDREffectCommonProfileSetImageTransforms(
    ZDREffectCommonProfile* profile, int32_t property, ZDRTransforms* transforms)
{
    setInSlot(profile, property, ZDREffectSlotSetImageTransform, transforms);
}

float ZDREffectCommonProfileGetIntensity(const ZDREffectCommonProfile* profile, int32_t property)
{
    auto slot = slotOf(profile, property);
    // Without a slot there is nothing to show, hence 0 rather than full intensity.
    return slot ? slot->intensity : 0;
}

void ZDREffectCommonProfileSetIntensity(
    ZDREffectCommonProfile* profile, int32_t property, float intensity)
{
    setInSlot(profile, property, ZDREffectSlotSetIntensity, intensity);
}

int64_t ZDREffectCommonProfileGetUVSet(const ZDREffectCommonProfile* profile, int32_t property)
{
    auto slot = slotOf(profile, property);
    return slot ? slot->uvSet : -1;
}

void ZDREffectCommonProfileSetUVSet(
    ZDREffectCommonProfile* profile, int32_t property, int64_t uvSet)
{
    // As a missing slot reads as -1, setting -1 on one doesn't create it.
    if (ZDREffectCommonProfileGetUVSet(profile, property) != uvSet)
        setInSlot(profile, property, ZDREffectSlotSetUVSet, uvSet);
}

// The floats

static_assert(
    std::size(kZDREffectCommonProfileFloats) == kPropertyCount - kZDREffectPropertyShininess);

static bool isFloatProperty(int32_t property)
{
    // All numbers from shininess to the last property are floats, which the assertion above ties
    // to the length of the table of members.
    return property >= kZDREffectPropertyShininess && property < kPropertyCount;
}

float ZDREffectCommonProfileGetFloatProperty(
    const ZDREffectCommonProfile* profile, int32_t property)
{
    // The table starts with shininess, so its number is subtracted to get the index. Other
    // properties read as 0.
    return isFloatProperty(property)
        ? profile->*kZDREffectCommonProfileFloats[property - kZDREffectPropertyShininess]
        : 0;
}

void ZDREffectCommonProfileSetFloatProperty(
    ZDREffectCommonProfile* profile, int32_t property, float value)
{
    if (!isFloatProperty(property))
        return;
    float& field = profile->*kZDREffectCommonProfileFloats[property - kZDREffectPropertyShininess];
    float old = field;
    field = value;
    // Floats numbered before transparency, such as shininess, are stored but never reported.
    if (value == old || property < kZDREffectPropertyTransparency)
        return;

    // At these values an effect is switched on or off, which takes another program.
    bool crossesZero = old == 0 || value == 0;
    // An index of refraction that goes from 1 to 1.5 is not reported, but one that goes from 0 to
    // 1.5 is.
    if (property != kZDREffectPropertyTransparency) {
        if (crossesZero)
            ZDREffectCommonProfileDidChange(profile);
    } else if (crossesZero || (old >= 1) != (value >= 1)) {
        // From 1 to 0.5 the profile stops being opaque, and from 0.5 to 0 it is reported as well.
        // From 0.5 to 0.4 nothing is.
        ZDREffectCommonProfileDidChange(profile, kZDRCommonProfileOpacityValid);
    }
}

// Switches

ZDRLightingModel ZDREffectCommonProfileGetLightingModel(const ZDREffectCommonProfile* profile)
{
    return profile->lightingModel;
}

void ZDREffectCommonProfileSetLightingModel(ZDREffectCommonProfile* profile, int32_t model)
{
    // An unknown number is logged and the old model kept.
    if (isLightingModel(model))
        setAndReport(profile, profile->lightingModel, ZDRLightingModel(model));
    else
        ZDRLogErr("%d is no lighting model", model);
}

uint8_t ZDREffectCommonProfileGetTransparencyMode(const ZDREffectCommonProfile* profile)
{
    return profile->transparencyMode;
}

void ZDREffectCommonProfileSetTransparencyMode(ZDREffectCommonProfile* profile, int32_t mode)
{
    // Compared after the cut to 8 bits, since that is how the mode is stored.
    if (profile->transparencyMode == uint8_t(mode))
        return;
    profile->transparencyMode = uint8_t(mode);
    // The mode decides how colours and images are judged, so the cached opacity no longer holds.
    ZDREffectCommonProfileDidChange(profile, kZDRCommonProfileOpacityValid);
}

bool ZDREffectCommonProfileIsPerPixelLit(const ZDREffectCommonProfile* profile)
{
    return profile->perPixelLit;
}

void ZDREffectCommonProfileSetPerPixelLit(ZDREffectCommonProfile* profile, bool flag)
{
    // Marked just when the value changes, and before the report, so that whoever is told finds the
    // mark in place. Setting the value it already has leaves no mark.
    if (profile->perPixelLit != flag)
        setFlag(profile, kZDRCommonProfilePerPixelLitIsExplicit, true);
    setAndReport(profile, profile->perPixelLit, flag);
}

bool ZDREffectCommonProfileGetAvoidsOverLighting(const ZDREffectCommonProfile* profile)
{
    return profile->flags & kZDRCommonProfileAvoidsOverLighting;
}

void ZDREffectCommonProfileSetAvoidsOverLighting(ZDREffectCommonProfile* profile, bool flag)
{
    if (ZDREffectCommonProfileGetAvoidsOverLighting(profile) == flag)
        return;
    setFlag(profile, kZDRCommonProfileAvoidsOverLighting, flag);
    ZDREffectCommonProfileDidChange(profile);
}

bool ZDREffectCommonProfileGetEnableLockAmbientWithDiffuse(const ZDREffectCommonProfile* profile)
{
    return profile->lockAmbientWithDiffuse;
}

void ZDREffectCommonProfileSetEnableLockAmbientWithDiffuse(
    ZDREffectCommonProfile* profile, bool flag)
{
    setAndReport(profile, profile->lockAmbientWithDiffuse, flag);
}

bool ZDREffectCommonProfileGetEnableNormals(const ZDREffectCommonProfile* profile)
{
    return profile->flags & kZDRCommonProfileEnableNormals;
}

void ZDREffectCommonProfileSetEnableNormals(ZDREffectCommonProfile* profile, bool flag)
{
    // Not reported, and neither are the other flags about normals and depth below. They take
    // effect when the hash code is next asked for.
    setFlag(profile, kZDRCommonProfileEnableNormals, flag);
}

bool ZDREffectCommonProfileGetNormalizeNormals(const ZDREffectCommonProfile* profile)
{
    return profile->flags & kZDRCommonProfileNormalizeNormals;
}

void ZDREffectCommonProfileSetNormalizeNormals(ZDREffectCommonProfile* profile, bool flag)
{
    setFlag(profile, kZDRCommonProfileNormalizeNormals, flag);
}

bool ZDREffectCommonProfileGetWriteDepthInShader(const ZDREffectCommonProfile* profile)
{
    return profile->flags & kZDRCommonProfileWriteDepthInShader;
}

void ZDREffectCommonProfileSetWriteDepthInShader(ZDREffectCommonProfile* profile, bool flag)
{
    setFlag(profile, kZDRCommonProfileWriteDepthInShader, flag);
}

bool ZDREffectCommonProfileGetLinearDepth(const ZDREffectCommonProfile* profile)
{
    return profile->flags & kZDRCommonProfileLinearDepth;
}

void ZDREffectCommonProfileSetLinearDepth(ZDREffectCommonProfile* profile, bool flag)
{
    setFlag(profile, kZDRCommonProfileLinearDepth, flag);
}

ZDRFXProgram* ZDREffectCommonProfileGetAttachedProgram(const ZDREffectCommonProfile* profile)
{
    return profile->attachedProgram;
}

void ZDREffectCommonProfileSetAttachedProgram(
    ZDREffectCommonProfile* profile, ZDRFXProgram* program)
{
    // Stored without a report to the material.
    profile->attachedProgram = program;
}

// Opacity

bool ZDREffectCommonProfileContentIsOpaqueForEffectProperty(
    const ZDREffectCommonProfile* profile, int32_t property)
{
    auto slot = slotOf(profile, property);
    // Nothing in the slot can let light through. The colour is judged apart, in colorsAreOpaque.
    if (!slot)
        return true;
    // In this mode transparency comes from red, green and blue, so an image without alpha proves
    // nothing. Any image or proxy in the slot counts as not opaque.
    if (profile->transparencyMode == kZDRTransparencyModeRGBZero
        && property == kZDREffectPropertyTransparent)
        return !slot->imageProxy && !slot->image;
    // A proxy takes precedence, and the image is then not looked at.
    if (slot->imageProxy)
        return ZDRImageProxyIsOpaque(slot->imageProxy, slot->textureSampler);
    return !slot->image || !ZDRImageHasAlpha(slot->image);
}

static bool colorsAreOpaque(const ZDREffectCommonProfile* profile)
{
    auto transparent = ZDREffectCommonProfileGetColor(profile, kZDREffectPropertyTransparent);
    auto diffuse = ZDREffectCommonProfileGetColor(profile, kZDREffectPropertyDiffuse);
    switch (profile->transparencyMode) {
    case kZDRTransparencyModeAOne:
        // Both alphas must reach 1: a diffuse alpha of 0.5 is enough to lose opacity. A missing
        // colour counts as opaque.
        return (!transparent || transparent->a >= 1) && (!diffuse || diffuse->a >= 1);
    case kZDRTransparencyModeRGBZero:
        // Here black is opaque. The default white of the slot is not, so switching to this mode
        // makes a fresh profile transparent.
        return !transparent || (transparent->r <= 0 && transparent->g <= 0 && transparent->b <= 0);
    default:
        ZDRLogWarn(
            "__OpacityFromColorSlot:unexpected transparency mode %d", profile->transparencyMode);
        return true;
    }
}

static bool computeOpacity(const ZDREffectCommonProfile* profile)
{
    // All conditions must hold, and the cheapest comes first, so a transparency below 1 saves
    // looking at the images.
    return profile->transparency >= 1
        && ZDREffectCommonProfileContentIsOpaqueForEffectProperty(
            profile, kZDREffectPropertyTransparent)
        && ZDREffectCommonProfileContentIsOpaqueForEffectProperty(
            profile, kZDREffectPropertyDiffuse)
        && colorsAreOpaque(profile);
}

bool ZDREffectCommonProfileIsOpaque(ZDREffectCommonProfile* profile)
{
    // The result is kept until someone clears the valid flag. Whatever changes an input of
    // computeOpacity must therefore have it cleared, usually through
    // ZDREffectCommonProfileDidChange.
    if (!(profile->flags & kZDRCommonProfileOpacityValid)) {
        setFlag(profile, kZDRCommonProfileOpaque, computeOpacity(profile));
        setFlag(profile, kZDRCommonProfileOpacityValid, true);
    }
    return profile->flags & kZDRCommonProfileOpaque;
}

// Content and hash codes

bool ZDREffectCommonProfileContainsContentForEffectProperty(
    const ZDREffectCommonProfile* profile, int32_t property)
{
    auto slot = slotOf(profile, property);
    return slot && ZDREffectSlotHasContent(slot);
}

uint64_t ZDREffectCommonProfileGetImagesCount(ZDREffectCommonProfile* profile)
{
    if (!(profile->flags & kZDRCommonProfileImagesCountValid)) {
        profile->imagesCount = 0;
        // Counts slots, not pictures: one with both an image and a texture adds 1, an empty or
        // missing one adds 0.
        for (const ZDREffectSlot* slot : profile->slots)
            profile->imagesCount += slot && (slot->image || slot->texture || slot->imageProxy);
        setFlag(profile, kZDRCommonProfileImagesCountValid, true);
    }
    return profile->imagesCount;
}

uint16_t ZDREffectCommonProfileGetHashCode(const ZDREffectCommonProfile* profile)
{
    // The flags for cached results are left out. Otherwise asking for the opacity would change the
    // hash code, and with it the program.
    constexpr uint16_t flags = kZDRCommonProfileEnableNormals | kZDRCommonProfileNormalizeNormals
        | kZDRCommonProfileWriteDepthInShader | kZDRCommonProfileLinearDepth;
    // The lighting model takes the lowest bits, and the other settings are shifted or set above
    // it. A setting added here needs bits that no other one uses.
    uint32_t code = uint32_t(profile->lightingModel)
        | uint32_t(profile->flags & flags) << kZDRHashedProfileFlagsShift
        | uint32_t(profile->transparencyMode & kZDRHashedProfileTransparencyMode)
            << kZDRHashedProfileTransparencyModeShift;
    if (profile->perPixelLit)
        code |= kZDRHashedProfileIsLitPerPixel;
    // This one belongs to the material, so the code can change although the profile has not.
    if (profile->material && profile->material->doubleSided)
        code |= kZDRHashedProfileIsDoubleSided;
    if (profile->flags & kZDRCommonProfileAvoidsOverLighting)
        code |= kZDRHashedProfileAvoidsOverLighting;
    if (profile->lockAmbientWithDiffuse)
        code |= kZDRHashedProfileLocksAmbient;
    // Bits above the sixteenth would be lost, so all shifts have to stay below.
    return uint16_t(code);
}

uint32_t ZDREffectCommonProfileGetEffectPropertyHashCode(
    const ZDREffectCommonProfile* profile, int32_t property)
{
    // A slot knows its own code; what follows is for floats and missing slots.
    if (auto slot = slotOf(profile, property))
        return ZDREffectSlotGetHashCode(slot);
    if (property == kZDREffectPropertyReflective)
        return 16;
    // Zero switches the effect of a float off, so it needs a code of its own: a fresnel exponent
    // of 0 gives 16, and one of 5 gives 0. Reflectivity gives 0 for either, as do missing slots
    // other than the reflective one.
    bool countsZero = isFloatProperty(property) && property != kZDREffectPropertyReflectivity;
    return countsZero && ZDREffectCommonProfileGetFloatProperty(profile, property) == 0 ? 16 : 0;
}
