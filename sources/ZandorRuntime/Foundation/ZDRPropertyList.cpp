/*
 * Converts between live values and the plain objects of a property list. Numbers go in and out of
 * dictionaries and arrays one by one, while whole dictionaries and arrays pass through
 * createArchiveForm, which picks a form for each value and comes back here for nested containers.
 * Objects that keep attributes are limited to one level by a flag for each thread, so that
 * references in a ring come to an end.
 */
#include "ZandorRuntime/Foundation/ZDRPropertyList.h"

#include "Host/Base/HBData.h"
#include "Host/Base/HBDate.h"
#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

#include <bit>

// T reaches HBNumberCreate unchanged, so an index is not turned into a float on the way. Without a
// dictionary or a key nothing is stored and the result is false.
template <class T> static bool store(HBMutableDictionary* dictionary, HBString* key, T value)
{
    if (!dictionary || !key)
        return false;
    dictionary->set(key, HBNumberCreate(value));
    return true;
}

bool ZDRSerializeFloatAsNumber(HBMutableDictionary* dictionary, HBString* key, float value)
{
    return store(dictionary, key, value);
}

bool ZDRSerializeIndexAsNumber(HBMutableDictionary* dictionary, HBString* key, int64_t index)
{
    return store(dictionary, key, index);
}

float ZDRDictionaryFloatValueForKey(
    const HBDictionary* dictionary, const HBString* key, float defaultValue)
{
    // Starts as the default, which is returned if there is no dictionary or no number is read into
    // it.
    float value = defaultValue;
    if (dictionary)
        HBNumberGet(dictionary->get(key), &value);
    return value;
}

bool ZDRDictionaryBooleanValueForKey(
    const HBDictionary* dictionary, const HBString* key, bool defaultValue)
{
    auto value = dictionary ? dictionary->get<HBBoolean>(key) : nullptr;
    return value ? value->value : defaultValue;
}

template <class T> static HBRef<HBArray> createList(const T* numbers, int64_t count)
{
    // No numbers with a count of 0 is an empty list, not a failure.
    // ZDRCreatePropertyListFromFloatBuffer differs here: it gives null for a null buffer whatever
    // the count.
    if (!numbers && count)
        return nullptr;
    std::vector<HBRef<HBObject>> elements;
    elements.reserve(size_t(count));
    HBRef<HBNumber> zero, one; // most of a transform, so they are made once
    for (int64_t i = 0; i < count; i++) {
        // Doubles are stored with the precision of a float.
        auto number = float(numbers[i]);
        // Zero is compared by its bits, because -0.0 == 0 is true and a negative zero would
        // otherwise lose its sign to the shared object.
        HBRef<HBNumber>* common = std::bit_cast<uint32_t>(number) == 0 ? &zero
            : number == 1                                              ? &one
                                                                       : nullptr;
        // The shared number is made when the first 0 or 1 turns up and is used again for the later
        // ones.
        if (common && !*common)
            *common = HBNumberCreate(number);
        elements.push_back(common ? *common : HBNumberCreate(number));
    }
    return HBArrayCreateWithVector(std::move(elements));
}

HBRef<HBArray> ZDRCreatePropertyListFromZDRFloatBuffer(const double* numbers, int64_t count)
{
    return createList(numbers, count);
}

HBRef<HBArray> ZDRCreatePropertyListFromFloatBuffer(const float* numbers, int64_t count)
{
    return numbers ? createList(numbers, count) : nullptr;
}

template <class T>
static bool readList(const HBObject* list, T* numbers, int64_t capacity, HBRef<HBError>* error)
{
    if (!list || !numbers) {
        return ZDRFailAsMalformed(
            error, "Could not deserialize a number array (nil buffer or serialized data)");
    }
    // Anything that is not an array leaves the numbers as they are and still counts as success.
    auto array = HBCast<HBArray>(list);
    if (!array)
        return true;
    // Only too many elements are an error. With 12 elements for a capacity of 16, the last 4
    // numbers keep what they held, so the caller should fill in defaults first.
    if (array->count() > capacity) {
        return ZDRFailAsMalformed(error,
            "Could not deserialize a number array (%ld numbers in place of %ld)", array->count(),
            capacity);
    }
    // Numbers are written as they are read, so a failure at the third element leaves the first two
    // changed.
    for (HBObject* element : *array) {
        if (!HBCast<HBNumber>(element))
            return ZDRFailAsMalformed(
                error, "Could not deserialize a number array (unexpected type)");
        if (!HBNumberGet(element, numbers++))
            return ZDRFailAsMalformed(
                error, "Could not deserialize a number (%@) in a number array", element);
    }
    return true;
}

bool ZDRInitZDRFloatArrayWithPropertyList(
    const HBObject* list, double* numbers, int64_t capacity, HBRef<HBError>* error)
{
    return readList(list, numbers, capacity, error);
}

bool ZDRInitFloatArrayWithPropertyList(
    const HBObject* list, float* numbers, int64_t capacity, HBRef<HBError>* error)
{
    return readList(list, numbers, capacity, error);
}

static bool isPlain(const HBObject* value)
{
    return HBCast<HBNumber>(value) || HBCast<HBBoolean>(value) || HBCast<HBData>(value)
        || HBCast<HBString>(value) || HBCast<HBDate>(value);
}

// An object with attributes among those of another one. Applications let them refer to each other
// in rings and nets, so it comes without the ones that it refers to itself.
static HBRef<HBObject> createFormWithAttributes(
    HBObject* object, HBDictionary* options, ZDRLibrary* library)
{
    // Suppose B is an attribute of A and refers back to A. The call for B sets the flag and copies
    // B's list; A turns up in there, finds the flag set and gives null, which ends the ring. Each
    // thread has its own flag, so that one thread's work does not cut short another's.
    static constinit thread_local bool isInsideAnother = false;
    if (isInsideAnother)
        return nullptr;
    isInsideAnother = true;
    auto list = ZDRCopyPropertyList(object, library, options, nullptr);
    // Cleared only by the call that set it, so the next attribute object beside this one is
    // written in full again.
    isInsideAnother = false;
    return list;
}

// Null for what has no archive form.
static HBRef<HBObject> createArchiveForm(
    HBObject* value, HBDictionary* options, ZDRLibrary* library)
{
    // Has to be asked before the protocol: an object that has both would otherwise be copied
    // without the flag, and a ring of such objects would never end.
    if (ZDRHasTrait(value, &ZDRProtocolWords::keepsAttributes))
        return createFormWithAttributes(value, options, library);
    if (ZDRTypeConformsToProtocol(value->typeID(), kZDRProtocolSerializable))
        return ZDRCopyPropertyList(value, library, options, nullptr);
    // Containers come back to this function for each of their values, with the same options and
    // library, so nesting may go to any depth.
    if (auto dictionary = HBCast<HBDictionary>(value))
        return ZDRCreatePropertyListFromDictionary(dictionary, options, library);
    if (auto array = HBCast<HBArray>(value))
        return ZDRCreatePropertyListFromArray(array, options, library);
    // A plain value is its own archive form and is shared, not copied.
    return isPlain(value) ? value : nullptr;
}

// Both walk a copy, since the objects' own functions are called meanwhile.

HBRef<HBMutableDictionary> ZDRCreatePropertyListFromDictionary(
    const HBDictionary* dictionary, HBDictionary* options, ZDRLibrary* library)
{
    auto list = HBMutableDictionaryCreate();
    auto entries = HBDictionaryCreateCopy(dictionary);
    for (auto [key, value] : *entries) {
        // Entries whose key is not a string are left out.
        if (HBCast<HBString>(key))
            list->set(key, createArchiveForm(value, options, library));
    }
    return list;
}

HBRef<HBMutableArray> ZDRCreatePropertyListFromArray(
    const HBArray* array, HBDictionary* options, ZDRLibrary* library)
{
    auto list = HBMutableArrayCreate();
    auto elements = HBArrayCreateCopy(array);
    for (HBObject* element : *elements)
        list->append(createArchiveForm(element, options, library));
    return list;
}

HBRef<HBMutableArray> ZDRArrayCreateWithKeysOfDictionary(const HBDictionary* dictionary)
{
    auto keys = HBDictionaryCreateKeyArray(dictionary);
    // The result is a separate mutable array, so the caller can change it without touching the
    // dictionary.
    return HBArrayCreateMutableCopy(keys);
}
