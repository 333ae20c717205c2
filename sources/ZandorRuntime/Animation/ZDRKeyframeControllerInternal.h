#pragma once

#include "ZandorRuntime/Animation/ZDRKeyframeController.h"

// What the files of the keyframe controller share.

// Under the controller's mutex: whoever plays the keys takes them anew.
void ZDRKeyframeControllerOutdate(ZDRKeyframeController* controller);

// Zeros. Null when the memory can't be had.
HBRef<ZDRGenericSource> ZDRKeyframeSourceCreate(
    ZDRBaseType type, int64_t components, int64_t count);
int64_t ZDRKeyframeSourceGetCount(const ZDRGenericSource* source); // 0 for null
// The number of bytes, 0 when the source has no such value or it is longer than the capacity.
int64_t ZDRKeyframeSourceLoad(
    const ZDRGenericSource* source, int64_t index, void* destination, int64_t capacity);
// Does nothing without a source or bytes. False when there is no place for the value.
bool ZDRKeyframeSourceStore(const ZDRGenericSource* source, int64_t index, const void* bytes);

// Words of the class record.
bool ZDRKeyframeControllerInitWithPropertyList(
    HBObject* controller, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBObject> ZDRKeyframeControllerCopyPropertyList(
    HBObject* controller, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
