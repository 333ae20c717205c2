#pragma once

#include "ZandorRuntime/Core/ZDRSourceAccessor.h"

// Whether there is data and the values lie inside it.
bool ZDRSourceAccessorHoldsValues(const ZDRSourceAccessor* accessor, int64_t first, int64_t count);

// Archives hold numbers of 16 bits as floats.
ZDRBaseType ZDRArchivedBaseType(ZDRBaseType type);

// Protocol words.
bool ZDRSourceAccessorInitWithPropertyList(
    HBObject* accessor, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBObject> ZDRSourceAccessorCopyPropertyList(
    HBObject* accessor, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
bool ZDRSourceAccessorFinalizeDeserialization(
    HBObject* accessor, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error);
