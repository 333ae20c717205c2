#pragma once

#include "ZandorIO/ZDRLibrary.h"

// In which order the kinds of an archive are read. 0: not at all.
int32_t ZDRLibraryGetOrderOfType(uint32_t type);

// Drops what is only needed while an archive is read.
void ZDRLibraryForgetArchive(ZDRLibrary* library);

// Words of the class record.
bool ZDRLibraryInitWithPropertyList(
    HBObject* library, HBObject* list, HBDictionary* context, HBRef<HBError>* error);
HBRef<HBObject> ZDRLibraryCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
bool ZDRLibraryFinalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error);
