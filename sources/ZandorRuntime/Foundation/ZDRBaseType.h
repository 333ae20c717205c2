#pragma once

#include "Host/Base/HBNumber.h"

#include <string_view>

// The layout of a value in memory.
enum ZDRBaseType : int16_t {
    kZDRBaseTypeNone = 0,
    kZDRBaseTypeFloat = 1,
    kZDRBaseTypeInt = 2,  // 32 bits
    kZDRBaseTypeBool = 3, // 1 byte
    kZDRBaseTypeChar = 4, // signed
    kZDRBaseTypePtr = 5,  // an address, an object reference, a GLSL sampler
    kZDRBaseTypeDouble = 6,
    kZDRBaseTypeHGFloat = 7, // a double that archives store as a float
    kZDRBaseTypeVector2 = 8, // vectors and matrices of doubles, archived as floats
    kZDRBaseTypeVector3 = 9,
    kZDRBaseTypeVector4 = 10,
    kZDRBaseTypeMatrix4x4 = 11,
    kZDRBaseTypeMatrix3x3 = 12, // in archives only
    kZDRBaseTypeColor4 = 13,    // 4 floats
    kZDRBaseTypeShort = 14,
    kZDRBaseTypeHalf = 15,
    kZDRBaseTypeUChar = 16,
    kZDRBaseTypeUShort = 17,
    kZDRBaseTypeIVector2 = 18, // doubles in memory, "ivec2" in GLSL
    kZDRBaseTypeIVector3 = 19,
    kZDRBaseTypeIVector4 = 20,
};

// How the bytes of a base type are to be treated.
enum ZDRTypeSemantic : uint16_t {
    kZDRTypeSemanticPlain = 0,
    kZDRTypeSemanticObject = 1,     // the object itself
    kZDRTypeSemanticObjectSlot = 2, // the address of an object reference
    kZDRTypeSemanticQuaternion = 3, // a kZDRBaseTypeVector4 that is a rotation
    kZDRTypeSemanticAxisAngle = 4,  // a kZDRBaseTypeVector4: axis and angle
};

// Types without a size log an error and answer 0 bytes, 1 component, or false.
int64_t ZDRSizeOfBaseType(ZDRBaseType type);
int64_t ZDRSizeOfBaseType_32(ZDRBaseType type); // in archives; none for 16-bit numbers
int64_t ZDRBaseTypeGetComponentCount(ZDRBaseType type);
bool ZDRBaseTypeIsFloatingValue(ZDRBaseType type);
bool ZDRBaseTypeRequires32to64Conversion(ZDRBaseType type);

ZDRBaseType ZDRBaseTypeFromString(std::string_view name); // a GLSL type's name
ZDRBaseType ZDRBaseTypeForHBNumberType(HBNumberType type);

// Arithmetic on single values; the result may be one of the operands. Types that can't be computed
// with log an error and leave the result alone.
void ZDRAddBaseType(ZDRBaseType type, const void* a, const void* b, void* result);
void ZDRSubBaseType(ZDRBaseType type, const void* a, const void* b, void* result);
void ZDRMultBaseTypeWithFloat(ZDRBaseType type, const void* a, void* result, float factor);
// How animations stack values: matrices are multiplied, a applied first, everything else is added.
void ZDRConcatBaseType(ZDRBaseType type, const void* a, const void* b, void* result);
