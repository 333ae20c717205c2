#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

struct ZDRGenericSource;

extern HBClass kZDRSourceAccessorContextClass;

// Where the values of a source lie: value i begins `offset` + i `stride` bytes into the data.
// Lengths and distances are in bytes.
struct ZDRSourceAccessor : HBObject {
    static constexpr HBClass& kClass = kZDRSourceAccessorContextClass;

    ZDRGenericSource* source = nullptr; // whose data is read; not retained
    ZDRBaseType baseType = kZDRBaseTypeNone;
    int64_t componentsCountPerValue = 0;
    int64_t count = 0;
    int64_t stride = 0;
    int64_t offset = 0;
    int64_t padding = 0; // bytes at the end of each value that belong to no component
};

uint32_t ZDRSourceAccessorGetTypeID();
HBRef<ZDRSourceAccessor> ZDRSourceAccessorCreate(); // all zero
// A stride of 0 stands for packed values. Its maker sets the source whose data it reads.
HBRef<ZDRSourceAccessor> ZDRSourceAccessorCreate(ZDRBaseType baseType,
    int64_t componentsCountPerValue, int64_t count, int64_t stride, int64_t offset);
HBRef<ZDRSourceAccessor> ZDRSourceAccessorCreateCopy(const ZDRSourceAccessor* accessor); // unpadded

ZDRBaseType ZDRSourceAccessorGetComponentsValueType(const ZDRSourceAccessor* accessor);
int64_t ZDRSourceAccessorGetComponentsCountPerValue(const ZDRSourceAccessor* accessor);
int64_t ZDRSourceAccessorGetCount(const ZDRSourceAccessor* accessor);
int64_t ZDRSourceAccessorGetStride(const ZDRSourceAccessor* accessor);
int64_t ZDRSourceAccessorGetOffset(const ZDRSourceAccessor* accessor);
ZDRGenericSource* ZDRSourceAccessorGetSource(const ZDRSourceAccessor* accessor);
HBData* ZDRSourceAccessorGetData(const ZDRSourceAccessor* accessor); // of its source, or null

// Before the accessor is given to a source that reads another one's data.
void ZDRSourceAccessorSetSource(ZDRSourceAccessor* accessor, ZDRGenericSource* source);
void ZDRSourceAccessorSetCount(ZDRSourceAccessor* accessor, int64_t count);
void ZDRSourceAccessorSetPadding(ZDRSourceAccessor* accessor, int64_t padding);

// Null without data. Only the second looks at the index; it is for data that can be changed. Loops
// over many values use ZDRVertexReader.
const void* ZDRSourceAccessorGetValuePtrAtIndex(const ZDRSourceAccessor* accessor, int64_t index);
void* ZDRSourceAccessorGetMutableValuePtrAtIndex(const ZDRSourceAccessor* accessor, int64_t index);

// Whether something else than the padding lies between the values.
bool ZDRSourceAccessorIsInterleaved(const ZDRSourceAccessor* accessor);

int64_t ZDRSourceAccessorGetLength(const ZDRSourceAccessor* accessor); // count x stride
// Of the components alone, in memory and in archives.
int64_t ZDRSourceAccessorGetPlatformValueLength(const ZDRSourceAccessor* accessor);
int64_t ZDRSourceAccessorGetPlatformLength(const ZDRSourceAccessor* accessor);
int64_t ZDRSourceAccessorGetPlatformIndependentValueLength(const ZDRSourceAccessor* accessor);
int64_t ZDRSourceAccessorGetPlatformIndependentLength(const ZDRSourceAccessor* accessor);

// Copies all values to value `index` and those after it. False, with nothing written, when the base
// types or component counts differ or there is no room.
bool ZDRSourceAccessorCopyDataToAccessor(
    const ZDRSourceAccessor* from, const ZDRSourceAccessor* to, int64_t index);

// Gives accessors of one block the layout in which it has been read from an archive: the values
// side by side, in the order of the list.
void ZDRSourceAccessorsConvertToCurrentPlatform(const HBArray* accessors);
