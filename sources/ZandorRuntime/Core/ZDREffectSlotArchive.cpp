/*
 * Turns slots into property lists and back. The colour is written every time, other members only
 * when they differ from the default, and an image only as the ID that the library has for it, once
 * ZDREffectSlotFillLibrary has added it. Reading takes two steps: ZDREffectSlotRead restores the
 * members through the setters of the slot, so that changes are reported, and
 * ZDREffectSlotBindImage later looks up the image. The functions whose names end in Alone use the
 * same code with a fixed set of keys.
 */
#include "ZandorRuntime/Core/ZDREffectSlotInternal.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

// The strings are matched to the members of ZDREffectSlotKeys by position. As all have the same
// type, a swapped pair would compile and put values under the wrong keys.
static constexpr ZDREffectSlotKeys kKeysAlone = {
    "color"_hb, "imageID"_hb, "uvSet"_hb, "textureSampler"_hb, "intensity"_hb, "imageTransform"_hb};

// Writing

void ZDREffectSlotWrite(const ZDREffectSlot* slot, const ZDREffectSlotKeys& keys,
    HBMutableDictionary* list, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    list->set(keys.color, ZDRColor4CopyPropertyList(&slot->color));
    // An ID of 0 means that the library has no entry for the image. No key is written then, and
    // ZDREffectSlotBindImage likewise takes 0 as no image.
    if (int64_t entryID = slot->image ? ZDRLibraryGetEntryID(library, slot->image) : 0)
        list->set(keys.image, HBNumberCreate(int32_t(entryID)));
    if (slot->uvSet != -1)
        list->set(keys.uvSet, HBNumberCreate(int64_t(slot->uvSet)));
    if (slot->textureSampler)
        list->set(keys.sampler, ZDRCopyPropertyList(slot->textureSampler, library, options, error));
    if (slot->intensity != 1)
        list->set(keys.intensity, HBNumberCreate(slot->intensity));
    ZDRTransforms* transform = slot->imageTransform;
    // An identity with a pivot is written as well, or the pivot would be lost.
    if (transform && (ZDRTransformsHasPivot(transform) || !ZDRTransformsIsIdentity(transform)))
        list->set(keys.imageTransform, ZDRCopyPropertyList(transform, library, options, error));
}

void ZDREffectSlotFillLibrary(const ZDREffectSlot* slot, ZDRLibrary* library, HBDictionary* options)
{
    if (!slot || !slot->image)
        return;
    // The image becomes an entry first and then adds whatever it needs itself. Samplers and
    // transforms need no entry, as they are written into the list of the slot.
    ZDRLibraryAddEntry(library, slot->image);
    ZDRFillLibraryForSerialization(slot->image, library, options);
}

void ZDREffectSlotWriteAlone(const ZDREffectSlot* slot, HBString* key, HBMutableDictionary* list,
    ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    if (!slot)
        return;
    auto members = HBMutableDictionaryCreate();
    ZDREffectSlotWrite(slot, kKeysAlone, members, library, options, error);
    // The colour is always among the members, so a count of 1 means that all else is at its
    // default. Then only a colour other than that of a new slot is worth writing.
    if (members->count() > 1 || slot->color != ZDRColor4{})
        list->set(key, members);
}

// Reading

static bool failToRead(const HBString* key)
{
    // Returns false so that it can stand after || in ZDREffectSlotRead, where it runs only if the
    // reading before it failed.
    ZDRLogErr("Common profile deserialization: could not read the property %@", key);
    return false;
}

static bool readColor(
    ZDREffectSlot* slot, HBObject* archived, HBDictionary* options, HBRef<HBError>* error)
{
    ZDRColor4 color = slot->color;
    if (!ZDRColor4InitWithPropertyList(&color, archived, options, error)) {
        ZDRLogErr("Could not deserialize the color %@", archived);
        return false;
    }
    // Reached only after a full read, so a broken colour leaves the old one in place.
    ZDREffectSlotSetColor(slot, &color);
    return true;
}

static bool readSampler(ZDREffectSlot* slot, HBObject* archived, HBRef<HBError>* error)
{
    // Read into a new sampler, so that a failure halfway can't leave the slot with a half-filled
    // one.
    auto sampler = ZDRTextureSamplerCreate();
    if (!ZDRInitWithPropertyList(sampler, archived, nullptr, error)) {
        ZDRLogErr("Could not deserialize the texture sampler %@", archived);
        return false;
    }
    ZDREffectSlotSetTextureSampler(slot, sampler);
    return true;
}

static bool readImageTransform(
    ZDREffectSlot* slot, HBObject* archived, HBDictionary* options, HBRef<HBError>* error)
{
    auto transform = ZDRTransformsCreate();
    if (!ZDRInitWithPropertyList(transform, archived, options, error))
        return false;
    ZDREffectSlotSetImageTransform(slot, transform);
    return true;
}

bool ZDREffectSlotRead(ZDREffectSlot* slot, const ZDREffectSlotKeys& keys, const HBDictionary* list,
    HBDictionary* options, HBRef<HBError>* error)
{
    auto get = [list](HBString* key) { return key ? list->get(key) : nullptr; };
    // Failures are gathered, not returned at once: a bad UV set doesn't keep the intensity from
    // being read.
    bool done = true;
    if (HBObject* color = get(keys.color))
        done &= readColor(slot, color, options, error);
    if (HBObject* archived = get(keys.uvSet)) {
        // Starts as the present value, so that after a failed read the setter finds no difference
        // and reports nothing.
        int64_t uvSet = slot->uvSet;
        done &= HBNumberGet(archived, &uvSet) || failToRead(keys.uvSet);
        ZDREffectSlotSetUVSet(slot, uvSet);
    }
    if (HBObject* sampler = get(keys.sampler))
        done &= readSampler(slot, sampler, error);
    if (HBObject* archived = get(keys.intensity)) {
        float intensity = slot->intensity;
        done &= HBNumberGet(archived, &intensity) || failToRead(keys.intensity);
        ZDREffectSlotSetIntensity(slot, intensity);
    }
    if (HBObject* transform = get(keys.imageTransform)) {
        done &=
            readImageTransform(slot, transform, options, error) || failToRead(keys.imageTransform);
    }
    return done;
}

bool ZDREffectSlotBindImage(ZDREffectSlot* slot, HBString* key, const HBDictionary* list,
    ZDRLibrary* library, HBRef<HBError>* error)
{
    // A slot without an image has no such key, which is no failure.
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
    // The archived ID is that of the writer's library. It is translated for this one before the
    // lookup, which also needs the type of the entry.
    uint32_t typeID = ZDRTypeRegister(kZDRImageContextClass);
    int64_t entryID = ZDRLibraryGetRemappedID(library, archivedID, typeID);
    auto image = HBCast<ZDRImage>(ZDRLibraryGetEntry(library, typeID, entryID));
    if (!image) {
        ZDRLogErr("Cannot find the specified image");
        return ZDRFailAsMalformed(error);
    }
    // Going through the setter outdates the opacity and the image count that the profile may have
    // kept before the image arrived.
    ZDREffectSlotSetImage(slot, image);
    return true;
}

bool ZDREffectSlotReadAlone(
    ZDREffectSlot* slot, const HBDictionary* list, HBDictionary* options, HBRef<HBError>* error)
{
    return ZDREffectSlotRead(slot, kKeysAlone, list, options, error);
}

bool ZDREffectSlotBindImageAlone(
    ZDREffectSlot* slot, const HBDictionary* list, ZDRLibrary* library, HBRef<HBError>* error)
{
    return ZDREffectSlotBindImage(slot, kKeysAlone.image, list, library, error);
}
