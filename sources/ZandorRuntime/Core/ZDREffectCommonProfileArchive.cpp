// Common profiles in scene archives. Images are entries of their own there, named by their IDs.

#include "ZandorRuntime/Core/ZDREffectCommonProfileInternal.h"
#include "ZandorRuntime/Core/ZDREffectSlotInternal.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRPropertyList.h"

#include <algorithm>

static HBString* const kLightingModelKey = "function"_hb;
static HBString* const kDoubleSidedKey = "double sided"_hb;
static HBString* const kCullModeKey = "cullMode"_hb;
static HBString* const kAvoidsOverLightingKey = "avoidsOverlighting"_hb;
static HBString* const kLocksAmbientKey = "locksAmbientWithDiffuse"_hb;
static HBString* const kPerPixelKey = "litPerPixel"_hb;
static HBString* const kTransparencyModeKey = "transparencyMode"_hb;

// Indexed by effect property, so the entries must stay in the order of the property numbers.
// Shininess has a key here although it has no row in kSlotKeys; the bind info archives its nine
// indices under these same names.
HBString* const kZDREffectPropertyUVSetKeys[] = {
    "emissionUVSet"_hb,
    "ambientUVSet"_hb,
    "diffuseUVSet"_hb,
    "specularUVSet"_hb,
    "reflectiveUVSet"_hb,
    "transparentUVSet"_hb,
    "filterUVSet"_hb,
    "normalUVSet"_hb,
    "shininessUVSet"_hb,
};

// One row per slot, found by the slot's property number: colour, image, UV set, sampler, intensity
// and transform. The image key is used again on its own in the finalizing pass, when the images
// are bound.
static constexpr ZDREffectSlotKeys kSlotKeys[kZDREffectSlotCount] = {
    {"emissionColor"_hb, "emissionImageID"_hb, "emissionUVSet"_hb, "emissionTextureSampler"_hb,
        "emissionIntensity"_hb, "emissionImageTransform"_hb},
    {"ambientColor"_hb, "ambientImageID"_hb, "ambientUVSet"_hb, "ambientTextureSampler"_hb,
        "ambientIntensity"_hb, "ambientImageTransform"_hb},
    {"diffuseColor"_hb, "diffuseImageID"_hb, "diffuseUVSet"_hb, "diffuseTextureSampler"_hb,
        "diffuseIntensity"_hb, "diffuseImageTransform"_hb},
    {"specularColor"_hb, "specularImageID"_hb, "specularUVSet"_hb, "specularTextureSampler"_hb,
        "specularIntensity"_hb, "specularImageTransform"_hb},
    {"reflectiveColor"_hb, "reflectiveImageID"_hb, "reflectiveUVSet"_hb,
        "reflectiveTextureSampler"_hb, "reflectiveIntensity"_hb, "reflectiveImageTransform"_hb},
    {"transparentColor"_hb, "transparentImageID"_hb, "transparentUVSet"_hb,
        "transparentTextureSampler"_hb, "transparentIntensity"_hb, "transparentImageTransform"_hb},
    {"filterColor"_hb, "filterImageID"_hb, "filterUVSet"_hb, "filterTextureSampler"_hb,
        "filterIntensity"_hb, "filterImageTransform"_hb},
    {"normalColor"_hb, "normalImageID"_hb, "normalUVSet"_hb, "normalTextureSampler"_hb,
        "normalIntensity"_hb, "normalImageTransform"_hb},
};

// Parallel to kZDREffectCommonProfileFloats: entry i belongs to the property
// kZDREffectPropertyShininess + i, so entry 2 is transparency. The assertion below compares only
// the lengths; a swapped pair would compile and archive values under each other's names.
static HBString* const kFloatKeys[] = {"shininess"_hb, "reflectivity"_hb, "transparency"_hb,
    "indexOfRefraction"_hb, "fresnelExponent"_hb};
static_assert(std::size(kFloatKeys) == std::size(kZDREffectCommonProfileFloats));

// Writing

static void writeSwitches(const ZDREffectCommonProfile* profile, HBMutableDictionary* list)
{
    // Double-sidedness and cull mode belong to the material but travel with its profile. A profile
    // whose material is gone leaves both out.
    if (const ZDRMaterial* material = profile->material) {
        if (material->doubleSided)
            list->set(kDoubleSidedKey, kHBTrue);
        list->set(kCullModeKey, material->cullMode ? "cullFront"_hb : "cullBack"_hb);
    }
    if (ZDREffectCommonProfileGetAvoidsOverLighting(profile))
        list->set(kAvoidsOverLightingKey, kHBTrue);
    if (profile->lockAmbientWithDiffuse)
        list->set(kLocksAmbientKey, kHBTrue);
    // Written with its value, true or false, but only when someone has set it. Without the key,
    // the reader keeps whatever setting the profile already has.
    if (profile->flags & kZDRCommonProfilePerPixelLitIsExplicit)
        list->set(kPerPixelKey, HBBooleanFor(profile->perPixelLit));
}

HBRef<HBObject> ZDREffectCommonProfileCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto profile = static_cast<ZDREffectCommonProfile*>(object);
    const char* lightingModel = ZDREffectCommonProfileNameForLightingModel(profile->lightingModel);
    // A profile without a nameable lighting model gives no list at all, because the reader counts
    // a missing model as a failure.
    if (!lightingModel)
        return nullptr;
    auto list = HBMutableDictionaryCreate();
    writeSwitches(profile, list);
    list->set(kLightingModelKey, HBStringCreate(lightingModel));
    // Slots are made on demand, so a null one was never set and adds no keys. The row comes from
    // the slot's own property number, not from its place in the loop.
    for (const ZDREffectSlot* slot : profile->slots) {
        if (slot)
            ZDREffectSlotWrite(slot, kSlotKeys[slot->property], list, library, options, error);
    }
    for (int32_t i = 0; i < int32_t(std::size(kFloatKeys)); i++) {
        ZDRSerializeFloatAsNumber(list, kFloatKeys[i],
            ZDREffectCommonProfileGetFloatProperty(profile, kZDREffectPropertyShininess + i));
    }
    list->set(kTransparencyModeKey, profile->transparencyMode ? "RGB_ZERO"_hb : "A_ONE"_hb);
    return list;
}

void ZDREffectCommonProfileFillLibraryForSerialization(
    HBObject* object, ZDRLibrary* library, HBDictionary* options)
{
    for (const ZDREffectSlot* slot : static_cast<ZDREffectCommonProfile*>(object)->slots)
        ZDREffectSlotFillLibrary(slot, library, options);
}

// Reading. What can't be read makes the result false and leaves its property as it was; all else is
// read nevertheless.

static bool readLightingModel(ZDREffectCommonProfile* profile, const HBDictionary* list)
{
    // Both failures return before the setter, so the profile keeps the lighting model it had.
    HBObject* name = list->get(kLightingModelKey);
    if (!name) {
        ZDRLogErr("No function %@ in the common profile %@", kLightingModelKey, list);
        return false;
    }
    // The negative answer is caught here because the setter returns nothing: it would log the
    // number and ignore it, and the failure would not reach the result.
    int32_t model = ZDREffectCommonProfileLightingModelForName(HBCast<HBString>(name));
    if (model < 0) {
        ZDRLogErr("Unknown function %@ in a common profile", name);
        return false;
    }
    ZDREffectCommonProfileSetLightingModel(profile, model);
    return true;
}

static bool failToRead(HBString* key)
{
    ZDRLogErr("Common profile deserialization: could not read the property %@", key);
    return false;
}

// An absent number is false, too.
static bool readFloat(
    ZDREffectCommonProfile* profile, ZDREffectProperty property, const HBDictionary* list)
{
    // The property must be one of the five from shininess to fresnel exponent. Reflectivity, for
    // instance, gives index 1; a slot's property would give a negative index.
    HBString* key = kFloatKeys[property - kZDREffectPropertyShininess];
    HBObject* archived = list->get(key);
    float value;
    // Absence is not logged, unlike a value of the wrong kind, because for some properties the
    // caller accepts it.
    if (!archived)
        return false;
    if (!HBNumberGet(archived, &value))
        return failToRead(key);
    ZDREffectCommonProfileSetFloatProperty(profile, property, value);
    return true;
}

// Archives of older versions lack the last two.
static bool readFloats(ZDREffectCommonProfile* profile, const HBDictionary* list)
{
    // The results are joined with &= and not with &&, which would skip the remaining reads after
    // the first failure. With shininess missing, reflectivity and transparency are still read.
    bool done = readFloat(profile, kZDREffectPropertyShininess, list);
    done &= readFloat(profile, kZDREffectPropertyReflectivity, list);
    done &= readFloat(profile, kZDREffectPropertyTransparency, list);
    // The fresnel exponent shows whether the archive knows the last two. When it is absent, the
    // index of refraction is not looked for and the result doesn't suffer; when it was read, a
    // missing index of refraction makes the result false.
    if (readFloat(profile, kZDREffectPropertyFresnelExponent, list))
        done &= readFloat(profile, kZDREffectPropertyIndexOfRefraction, list);
    return done;
}

static void readSwitches(ZDREffectCommonProfile* profile, const HBDictionary* list)
{
    // These setters run even when a key is missing, since the writer leaves out the switches that
    // are off. A profile that had one on before would otherwise keep it.
    if (ZDRMaterial* material = profile->material) {
        ZDRMaterialSetDoubleSided(material, HBIsTrue(list->get(kDoubleSidedKey)));
        bool cullsFront = HBEqual(list->get(kCullModeKey), "cullFront"_hb);
        ZDRMaterialSetCullMode(material, cullsFront ? kZDRCullModeFront : kZDRCullModeBack);
    }
    ZDREffectCommonProfileSetAvoidsOverLighting(
        profile, HBIsTrue(list->get(kAvoidsOverLightingKey)));
    ZDREffectCommonProfileSetEnableLockAmbientWithDiffuse(
        profile, HBIsTrue(list->get(kLocksAmbientKey)));
    // Here a missing key doesn't mean false. It means the setting was never made explicitly, so
    // the profile's present one stands.
    if (HBObject* perPixel = list->get(kPerPixelKey))
        ZDREffectCommonProfileSetPerPixelLit(profile, HBIsTrue(perPixel));
    // An absent mode is read as A_ONE. Any value that is there and differs from A_ONE selects
    // RGB_ZERO, not just that exact name.
    HBObject* mode = list->get(kTransparencyModeKey);
    ZDREffectCommonProfileSetTransparencyMode(profile,
        mode && !HBEqual(mode, "A_ONE"_hb) ? kZDRTransparencyModeRGBZero
                                           : kZDRTransparencyModeAOne);
}

bool ZDREffectCommonProfileInitWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary* options, HBRef<HBError>* error)
{
    auto profile = static_cast<ZDREffectCommonProfile*>(object);
    auto list = HBCast<HBDictionary>(value);
    if (!list)
        return false;
    // Without options the version stays 0, which is below 0.12, so the archive is taken for an old
    // one and its reflective colour is ignored.
    double version = 0;
    if (options)
        HBNumberGet(options->get("versionNumber"_hb), &version);

    // A failure here is only remembered. Slots, floats and switches are read all the same, so a
    // false result can come with a largely filled profile.
    bool done = readLightingModel(profile, list);
    for (int32_t property = 0; property < kZDREffectSlotCount; property++) {
        // A copy, because the colour key may be cleared for this one archive while the table
        // serves them all.
        ZDREffectSlotKeys keys = kSlotKeys[property];
        // Until version 0.12 the reflective colour was written, but meant nothing.
        if (property == kZDREffectPropertyReflective && version < 0.12)
            keys.color = nullptr;
        // Every slot is made, also those the archive says nothing about, so afterwards none of the
        // profile's slots is missing. Images are not bound yet; that is left to the finalizing
        // pass.
        auto slot = ZDREffectCommonProfileGetEffectSlot(profile, property, true);
        done &= ZDREffectSlotRead(slot, keys, list, options, error);
    }
    done &= readFloats(profile, list);
    readSwitches(profile, list);
    return done;
}

// Once all images of the archive exist. Ends at the first one that is not there, so the order
// decides which ones the others are.
bool ZDREffectCommonProfileFinalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* value, HBRef<HBError>* error)
{
    // This is the order of kSlotKeys except that normal comes before filter. If the normal image
    // is not there, the filter image stays unbound while the six before it are kept; a missing
    // filter image costs no other.
    static constexpr ZDREffectProperty kOrder[kZDREffectSlotCount] = {kZDREffectPropertyEmission,
        kZDREffectPropertyAmbient, kZDREffectPropertyDiffuse, kZDREffectPropertySpecular,
        kZDREffectPropertyReflective, kZDREffectPropertyTransparent, kZDREffectPropertyNormal,
        kZDREffectPropertyFilter};
    auto profile = static_cast<ZDREffectCommonProfile*>(object);
    auto list = HBCast<HBDictionary>(value);
    // A value that is no dictionary has no images to bind and counts as success, whereas the first
    // pass fails on it.
    return !list || std::ranges::all_of(kOrder, [&](ZDREffectProperty property) {
        return ZDREffectSlotBindImage(ZDREffectCommonProfileGetEffectSlot(profile, property, true),
            kSlotKeys[property].image, list, library, error);
    });
}
