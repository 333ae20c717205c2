#pragma once

#include "Host/Base/HBData.h"
#include "ZandorRuntime/Foundation/ZDRBaseType.h"

// Buffers in the form of scene archives, the same on every machine: floats and doubles most
// significant byte first, integers least significant byte first, and what is held as doubles in
// memory (kZDRBaseTypeHGFloat, vectors, matrices) as floats.

HBRef<HBData> ZDRCreateSerializedDataFromZDRFloatBuffer(const double* numbers, int64_t count);
// False, with nothing written, when the data holds fewer floats.
bool ZDRInitZDRFloatArrayWithSerializedData(const HBData* data, int64_t count, double* numbers);

// Convert `valueCount` values of `componentCount` components each; lengths and strides in bytes.
// False, after an error log and with nothing written, when a side is too short or the base type has
// no such form.
bool ZDRConvertToPlatformIndependentData(const void* source, void* destination,
    int64_t sourceLength, int64_t destinationLength, ZDRBaseType type, int64_t componentCount,
    int64_t valueCount, int64_t sourceStride, int64_t destinationStride);
bool ZDRConvertFromPlatformIndependentData(const void* source, void* destination,
    int64_t sourceLength, int64_t destinationLength, ZDRBaseType type, int64_t componentCount,
    int64_t valueCount, int64_t sourceStride, int64_t destinationStride);

// The same for `count` numbers without gaps, such as indices. Null when the data holds fewer.
HBRef<HBData> ZDRCopyHostToLittleEndianRepresentationOfData(
    const HBData* data, HBNumberType type, int64_t count);
HBRef<HBData> ZDRCopyLittleEndianToHostRepresentationOfData(
    const HBData* data, HBNumberType type, int64_t count);

void ZDRConvertDoubleToFloat(const double* doubles, float* floats, int64_t count);
void ZDRConvertFloatToDouble(const float* floats, double* doubles, int64_t count);
