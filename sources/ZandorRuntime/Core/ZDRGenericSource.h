#pragma once

#include "Host/Base/HBData.h"
#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Core/ZDRSourceAccessor.h"

#include <functional>

extern HBClass kZDRGenericSourceContextClass;

enum : uint8_t {
    kZDRGenericSourceMutable = 1 << 0,
    kZDRGenericSourceHasDelegationBlock = 1 << 1,
    kZDRGenericSourceIsShared = 1 << 2, // an archive has made others read its data
};

// A typed array: keyframes, morph weights, vertex data. Several sources can interleave their values
// in the data of one of them, the primary source.
struct ZDRGenericSource : ZDREntity {
    static constexpr HBClass& kClass = kZDRGenericSourceContextClass;

    HBRef<ZDRSourceAccessor> accessor;
    HBRef<HBData> data; // its own, null when the accessor reads another source's
    uint8_t flags = 0;
    HBRef<ZDRGenericSource> dataOwner; // that other source, kept as long as it is read
};

uint32_t ZDRGenericSourceGetTypeID();

// None of these sets the accessor's source: whoever has made the accessor does.
HBRef<ZDRGenericSource> ZDRGenericSourceCreateEmpty();
HBRef<ZDRGenericSource> ZDRGenericSourceCreate(ZDRSourceAccessor* accessor);
void ZDRGenericSourceInit(ZDRGenericSource* source, ZDRSourceAccessor* accessor);
// With `allocate`, zeros for all values of the accessor. Null when the memory can't be had.
HBRef<ZDRGenericSource> ZDRGenericSourceCreateMutable(ZDRSourceAccessor* accessor, bool allocate);

// Copies have an accessor of their own. Of a source that reads another one's data they have the
// values, packed; else a plain copy shares data that can't change.
HBRef<ZDRGenericSource> ZDRGenericSourceCreateCopy(ZDRGenericSource* source);
HBRef<ZDRGenericSource> ZDRGenericSourceCreateDeepCopy(ZDRGenericSource* source);
HBRef<ZDRGenericSource> ZDRGenericSourceCreateMutableCopy(ZDRGenericSource* source);
// The same into a new instance of a derived type.
void ZDRGenericSourceInitCopy(ZDRGenericSource* source, ZDRGenericSource* copy);
void ZDRGenericSourceInitDeepCopy(ZDRGenericSource* source, ZDRGenericSource* copy);
void ZDRGenericSourceInitMutableCopy(ZDRGenericSource* source, ZDRGenericSource* copy);

ZDRSourceAccessor* ZDRGenericSourceGetAccessor(const ZDRGenericSource* source);
void ZDRGenericSourceSetAccessor(ZDRGenericSource* source, ZDRSourceAccessor* accessor);
HBData* ZDRGenericSourceGetData(const ZDRGenericSource* source); // also another source's
HBData* ZDRGenericSourceGetOwnData(const ZDRGenericSource* source);
void ZDRGenericSourceSetData(ZDRGenericSource* source, HBData* data);

// Has data of its own, and reads it.
bool ZDRGenericSourceIsPrimary(const ZDRGenericSource* source);
bool ZDRGenericSourceIsMutable(const ZDRGenericSource* source);
void ZDRGenericSourceMakeImmutable(ZDRGenericSource* source);

// Called after an animation has written into the source.
using ZDRGenericSourceDelegationBlock = void(ZDRGenericSource* source);
void ZDRGenericSourceSetSourceDidChangeDelegationBlock(
    ZDRGenericSource* source, std::function<ZDRGenericSourceDelegationBlock> block); // or null
const std::function<ZDRGenericSourceDelegationBlock>*
ZDRGenericSourceGetSourceDidChangeDelegationBlock(const ZDRGenericSource* source);

// The source's data in archive form, with the values of all the accessors that read it side by
// side. Null when a base type has no such form or an accessor leaves the data.
HBRef<HBData> ZDRGenericSourceCreateSerializedDataWithAccessors(
    const ZDRGenericSource* source, const HBArray* accessors);
// The way back. The accessors must have one count, and fit the data when they are done with
// ZDRSourceAccessorsConvertToCurrentPlatform. Null when the archived data is too short.
HBRef<HBMutableData> ZDRGenericSourceCreateDeserializedDataWithAccessors(
    const ZDRGenericSource* source, const HBData* archived, const HBArray* accessors);

// Protocol words that derived types build on.
bool ZDRGenericSourceInitWithPropertyList(
    HBObject* source, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBObject> ZDRGenericSourceCopyPropertyList(
    HBObject* source, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
bool ZDRGenericSourceFinalizeDeserialization(
    HBObject* source, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error);
