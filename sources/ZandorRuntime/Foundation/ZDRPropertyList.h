#pragma once

#include "Host/Base/HBArray.h"
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBError.h"

struct ZDRLibrary;

// The forms in which scene archives hold values: numbers under keys, arrays of floats for vectors,
// matrices and colours, and collections of runtime objects.

bool ZDRSerializeFloatAsNumber(HBMutableDictionary* dictionary, HBString* key, float value);
bool ZDRSerializeIndexAsNumber(HBMutableDictionary* dictionary, HBString* key, int64_t index);

// The default stands for an absent value, one of another type, and a null dictionary.
float ZDRDictionaryFloatValueForKey(
    const HBDictionary* dictionary, const HBString* key, float defaultValue);
bool ZDRDictionaryBooleanValueForKey(
    const HBDictionary* dictionary, const HBString* key, bool defaultValue);

HBRef<HBArray> ZDRCreatePropertyListFromZDRFloatBuffer(const double* numbers, int64_t count);
HBRef<HBArray> ZDRCreatePropertyListFromFloatBuffer(const float* numbers, int64_t count);

// Read an array of numbers. False, with a logged error and the malformed-document error, for null,
// for an element that is no number and for more numbers than the capacity; the last leaves the
// buffer alone. A list that is no array reads nothing and is true.
bool ZDRInitZDRFloatArrayWithPropertyList(
    const HBObject* list, double* numbers, int64_t capacity, HBRef<HBError>* error);
bool ZDRInitFloatArrayWithPropertyList(
    const HBObject* list, float* numbers, int64_t capacity, HBRef<HBError>* error);

// Serializable objects become their property lists, collections are converted, plain values stay.
// What has no archive form is left out.
HBRef<HBMutableDictionary> ZDRCreatePropertyListFromDictionary(
    const HBDictionary* dictionary, HBDictionary* options, ZDRLibrary* library);
HBRef<HBMutableArray> ZDRCreatePropertyListFromArray(
    const HBArray* array, HBDictionary* options, ZDRLibrary* library);

HBRef<HBMutableArray> ZDRArrayCreateWithKeysOfDictionary(const HBDictionary* dictionary);
