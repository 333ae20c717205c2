#pragma once

#include "ZandorRuntime/Core/ZDREffectCommonProfile.h"

// What the files of the common profile share.

// Tells the engine that the material draws in another way. `outdated` names the kept answers that
// no longer hold: kZDRCommonProfileOpacityValid, kZDRCommonProfileImagesCountValid.
void ZDREffectCommonProfileDidChange(ZDREffectCommonProfile* profile, uint16_t outdated = 0);

// "emissionUVSet" and so on, by property, shininess included. Bind infos use them, too.
extern HBString* const kZDREffectPropertyUVSetKeys[kZDREffectSlotCount + 1];

// Words of the class record.
bool ZDREffectCommonProfileInitWithPropertyList(
    HBObject* profile, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBObject> ZDREffectCommonProfileCopyPropertyList(
    HBObject* profile, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
bool ZDREffectCommonProfileFinalizeDeserialization(
    HBObject* profile, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error);
void ZDREffectCommonProfileFillLibraryForSerialization(
    HBObject* profile, ZDRLibrary* library, HBDictionary* options);
