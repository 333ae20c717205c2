#pragma once

#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBError.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"

// Slots in scene archives. Their images are entries of their own there, named by their IDs.

// Where a list holds the members of a slot. A null key is not read.
struct ZDREffectSlotKeys {
    HBString *color, *image, *uvSet, *sampler, *intensity, *imageTransform;
};

void ZDREffectSlotWrite(const ZDREffectSlot* slot, const ZDREffectSlotKeys& keys,
    HBMutableDictionary* list, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
// False when something can't be read; it stays as it was.
bool ZDREffectSlotRead(ZDREffectSlot* slot, const ZDREffectSlotKeys& keys, const HBDictionary* list,
    HBDictionary* options, HBRef<HBError>* error);
// Once all images of the archive exist. False when there is no such image.
bool ZDREffectSlotBindImage(ZDREffectSlot* slot, HBString* key, const HBDictionary* list,
    ZDRLibrary* library, HBRef<HBError>* error);
void ZDREffectSlotFillLibrary(
    const ZDREffectSlot* slot, ZDRLibrary* library, HBDictionary* options);

// A slot with a list of its own, under a key of its owner's list. Nothing is written for null and
// for one that is as it was made.
void ZDREffectSlotWriteAlone(const ZDREffectSlot* slot, HBString* key, HBMutableDictionary* list,
    ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
bool ZDREffectSlotReadAlone(
    ZDREffectSlot* slot, const HBDictionary* list, HBDictionary* options, HBRef<HBError>* error);
bool ZDREffectSlotBindImageAlone(
    ZDREffectSlot* slot, const HBDictionary* list, ZDRLibrary* library, HBRef<HBError>* error);
