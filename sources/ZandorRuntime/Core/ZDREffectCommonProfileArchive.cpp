// Common profiles in scene archives. Images are entries of their own there, named by their IDs.

#include "ZandorRuntime/Core/ZDREffectCommonProfileInternal.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRLibrary.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Utils/ZDRPropertyList.h"

#include <algorithm>

static HBString* const kLightingModelKey = "function"_hb;
static HBString* const kDoubleSidedKey = "double sided"_hb;
static HBString* const kCullModeKey = "cullMode"_hb;
static HBString* const kAvoidsOverLightingKey = "avoidsOverlighting"_hb;
static HBString* const kLocksAmbientKey = "locksAmbientWithDiffuse"_hb;
static HBString* const kPerPixelKey = "litPerPixel"_hb;
static HBString* const kTransparencyModeKey = "transparencyMode"_hb;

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

namespace {

struct SlotKeys {
    HBString *color, *image, *sampler;
};

} // namespace

static const SlotKeys kSlotKeys[kZDREffectSlotCount] = {
    {"emissionColor"_hb, "emissionImageID"_hb, "emissionTextureSampler"_hb},
    {"ambientColor"_hb, "ambientImageID"_hb, "ambientTextureSampler"_hb},
    {"diffuseColor"_hb, "diffuseImageID"_hb, "diffuseTextureSampler"_hb},
    {"specularColor"_hb, "specularImageID"_hb, "specularTextureSampler"_hb},
    {"reflectiveColor"_hb, "reflectiveImageID"_hb, "reflectiveTextureSampler"_hb},
    {"transparentColor"_hb, "transparentImageID"_hb, "transparentTextureSampler"_hb},
    {"filterColor"_hb, "filterImageID"_hb, "filterTextureSampler"_hb},
    {"normalColor"_hb, "normalImageID"_hb, "normalTextureSampler"_hb},
};

static HBString* const kFloatKeys[] = {"shininess"_hb, "reflectivity"_hb, "transparency"_hb,
    "indexOfRefraction"_hb, "fresnelExponent"_hb};

// Writing

static void writeSwitches(const ZDREffectCommonProfile* profile, HBMutableDictionary* list)
{
    if (const ZDRMaterial* material = profile->material) {
        if (material->doubleSided)
            list->set(kDoubleSidedKey, kHBTrue);
        list->set(kCullModeKey, material->cullMode ? "cullFront"_hb : "cullBack"_hb);
    }
    if (ZDREffectCommonProfileGetAvoidsOverLighting(profile))
        list->set(kAvoidsOverLightingKey, kHBTrue);
    if (profile->lockAmbientWithDiffuse)
        list->set(kLocksAmbientKey, kHBTrue);
    if (profile->flags & kZDRCommonProfilePerPixelLitIsExplicit)
        list->set(kPerPixelKey, HBBooleanFor(profile->perPixelLit));
}

static void writeSlot(const ZDREffectSlot* slot, HBMutableDictionary* list, ZDRLibrary* library,
    HBDictionary* options, HBRef<HBError>* error)
{
    const SlotKeys& keys = kSlotKeys[slot->property];
    list->set(keys.color, ZDRColor4CopyPropertyList(&slot->color));
    if (int64_t entryID = slot->image ? ZDRLibraryGetEntryID(library, slot->image) : 0)
        list->set(keys.image, HBNumberCreate(int32_t(entryID)));
    if (slot->uvSet != -1) {
        list->set(
            kZDREffectPropertyUVSetKeys[slot->property], HBNumberCreate(int64_t(slot->uvSet)));
    }
    if (slot->textureSampler) {
        list->set(keys.sampler, ZDRCopyPropertyList(slot->textureSampler, library, options, error));
    }
}

HBRef<HBObject> ZDREffectCommonProfileCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto profile = static_cast<ZDREffectCommonProfile*>(object);
    const char* lightingModel = ZDREffectCommonProfileNameForLightingModel(profile->lightingModel);
    if (!lightingModel)
        return nullptr;
    auto list = HBMutableDictionaryCreate();
    writeSwitches(profile, list);
    list->set(kLightingModelKey, HBStringCreate(lightingModel));
    for (const ZDREffectSlot* slot : profile->slots) {
        if (slot)
            writeSlot(slot, list, library, options, error);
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
    for (const ZDREffectSlot* slot : static_cast<ZDREffectCommonProfile*>(object)->slots) {
        if (!slot || !slot->image)
            continue;
        ZDRLibraryAddEntry(library, slot->image);
        ZDRFillLibraryForSerialization(slot->image, library, options);
    }
}

// Reading. What can't be read makes the result false and leaves its property as it was; all else is
// read nevertheless.

static bool readLightingModel(ZDREffectCommonProfile* profile, const HBDictionary* list)
{
    HBObject* name = list->get(kLightingModelKey);
    if (!name) {
        ZDRLogErr("No function %@ in the common profile %@", kLightingModelKey, list);
        return false;
    }
    int32_t model = ZDREffectCommonProfileLightingModelForName(HBCast<HBString>(name));
    if (model < 0) {
        ZDRLogErr("Unknown function %@ in a common profile", name);
        return false;
    }
    ZDREffectCommonProfileSetLightingModel(profile, model);
    return true;
}

static bool readColor(ZDREffectCommonProfile* profile, int32_t property, const HBDictionary* list,
    HBDictionary* options, HBRef<HBError>* error)
{
    HBObject* archived = list->get(kSlotKeys[property].color);
    if (!archived)
        return true;
    ZDRColor4 color = *ZDREffectCommonProfileGetColor(profile, property);
    if (!ZDRColor4InitWithPropertyList(&color, archived, options, error)) {
        ZDRLogErr("Could not deserialize the color %@", archived);
        return false;
    }
    ZDREffectCommonProfileSetColor(profile, property, &color);
    return true;
}

static bool failToRead(HBString* key)
{
    ZDRLogErr("Common profile deserialization: could not read the property %@", key);
    return false;
}

static bool readUVSet(ZDREffectCommonProfile* profile, int32_t property, const HBDictionary* list)
{
    HBString* key = kZDREffectPropertyUVSetKeys[property];
    HBObject* archived = list->get(key);
    if (!archived)
        return true;
    int64_t uvSet;
    if (!HBNumberGet(archived, &uvSet))
        return failToRead(key);
    ZDREffectCommonProfileSetUVSet(profile, property, uvSet);
    return true;
}

static bool readSampler(ZDREffectCommonProfile* profile, int32_t property, const HBDictionary* list,
    HBRef<HBError>* error)
{
    HBObject* archived = list->get(kSlotKeys[property].sampler);
    if (!archived)
        return true;
    auto sampler = ZDRTextureSamplerCreate();
    if (!ZDRInitWithPropertyList(sampler, archived, nullptr, error)) {
        ZDRLogErr("Could not deserialize the texture sampler %@", archived);
        return false;
    }
    ZDREffectCommonProfileSetTextureSampler(profile, property, sampler);
    return true;
}

// An absent number is false, too.
static bool readFloat(
    ZDREffectCommonProfile* profile, ZDREffectProperty property, const HBDictionary* list)
{
    HBString* key = kFloatKeys[property - kZDREffectPropertyShininess];
    HBObject* archived = list->get(key);
    float value;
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
    bool done = readFloat(profile, kZDREffectPropertyShininess, list);
    done &= readFloat(profile, kZDREffectPropertyReflectivity, list);
    done &= readFloat(profile, kZDREffectPropertyTransparency, list);
    if (readFloat(profile, kZDREffectPropertyFresnelExponent, list))
        done &= readFloat(profile, kZDREffectPropertyIndexOfRefraction, list);
    return done;
}

static void readSwitches(ZDREffectCommonProfile* profile, const HBDictionary* list)
{
    if (ZDRMaterial* material = profile->material) {
        ZDRMaterialSetDoubleSided(material, HBIsTrue(list->get(kDoubleSidedKey)));
        bool cullsFront = HBEqual(list->get(kCullModeKey), "cullFront"_hb);
        ZDRMaterialSetCullMode(material, cullsFront ? kZDRCullModeFront : kZDRCullModeBack);
    }
    ZDREffectCommonProfileSetAvoidsOverLighting(
        profile, HBIsTrue(list->get(kAvoidsOverLightingKey)));
    ZDREffectCommonProfileSetEnableLockAmbientWithDiffuse(
        profile, HBIsTrue(list->get(kLocksAmbientKey)));
    if (HBObject* perPixel = list->get(kPerPixelKey))
        ZDREffectCommonProfileSetPerPixelLit(profile, HBIsTrue(perPixel));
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
    double version = 0;
    if (options)
        HBNumberGet(options->get("versionNumber"_hb), &version);

    bool done = readLightingModel(profile, list);
    for (int32_t property = 0; property < kZDREffectSlotCount; property++) {
        // Until version 0.12 the reflective colour was written, but meant nothing.
        if (property != kZDREffectPropertyReflective || version >= 0.12)
            done &= readColor(profile, property, list, options, error);
        done &= readUVSet(profile, property, list);
        done &= readSampler(profile, property, list, error);
    }
    done &= readFloats(profile, list);
    readSwitches(profile, list);
    return done;
}

// Once all images of the archive exist

static bool bindImage(ZDREffectCommonProfile* profile, int32_t property, ZDRLibrary* library,
    const HBDictionary* list, HBRef<HBError>* error)
{
    HBString* key = kSlotKeys[property].image;
    HBObject* archived = list->get(key);
    if (!archived)
        return true;
    int32_t archivedID;
    if (!HBNumberGet(archived, &archivedID)) {
        ZDRLogErr("Cannot find the image ID for the key %@ in the dictionary %@", key, list);
        ZDRFailAsMalformed(error);
        return true;
    }
    if (!archivedID)
        return true;
    uint32_t typeID = ZDRTypeRegister(kZDRImageContextClass);
    int64_t entryID = ZDRLibraryGetRemappedID(library, archivedID, typeID);
    auto image = HBCast<ZDRImage>(ZDRLibraryGetEntry(library, typeID, entryID));
    if (!image) {
        ZDRLogErr("Cannot find the specified image");
        return ZDRFailAsMalformed(error);
    }
    ZDREffectCommonProfileSetImage(profile, property, image);
    return true;
}

// Ends at the first image that is not there, so the order decides which ones the others are.
bool ZDREffectCommonProfileFinalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* value, HBRef<HBError>* error)
{
    static constexpr ZDREffectProperty kOrder[kZDREffectSlotCount] = {kZDREffectPropertyEmission,
        kZDREffectPropertyAmbient, kZDREffectPropertyDiffuse, kZDREffectPropertySpecular,
        kZDREffectPropertyReflective, kZDREffectPropertyTransparent, kZDREffectPropertyNormal,
        kZDREffectPropertyFilter};
    auto profile = static_cast<ZDREffectCommonProfile*>(object);
    auto list = HBCast<HBDictionary>(value);
    return !list || std::ranges::all_of(kOrder, [&](ZDREffectProperty property) {
        return bindImage(profile, property, library, list, error);
    });
}
