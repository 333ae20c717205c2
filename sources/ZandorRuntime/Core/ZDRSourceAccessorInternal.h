#pragma once

#include "ZandorRuntime/Core/ZDRSourceAccessor.h"

// Whether there is data and the values lie inside it.
bool ZDRSourceAccessorHoldsValues(const ZDRSourceAccessor* accessor, int64_t first, int64_t count);
// The same for data that the accessor is to read, of `length` bytes.
bool ZDRSourceAccessorFitsLength(
    const ZDRSourceAccessor* accessor, int64_t first, int64_t count, int64_t length);

// Archives hold numbers of 16 bits as floats.
ZDRBaseType ZDRArchivedBaseType(ZDRBaseType type);

// Protocol words.
bool ZDRSourceAccessorInitWithPropertyList(
    HBObject* accessor, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBObject> ZDRSourceAccessorCopyPropertyList(
    HBObject* accessor, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
bool ZDRSourceAccessorFinalizeDeserialization(
    HBObject* accessor, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error);
