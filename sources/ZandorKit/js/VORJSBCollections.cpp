/*
 * Carries out what scripts do to a live collection directly on the native array or dictionary, so
 * both sides see each other's changes. Reading, writing and deleting go through access(), which
 * finds the realm by the anchor and turns the engine's key into text. For a list that text is then
 * read as an index or as "length"; for a dictionary it is the key itself. Writing needs one of the
 * mutable classes and is refused with an exception otherwise.
 */
#include "ZandorKit/js/VORJSBCollectionsInternal.h"

#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"
#include "ZandorKit/js/VORJSBConversionsInternal.h"

#include <js/Conversions.h>
#include <js/friend/ErrorMessages.h>

#include <unordered_set>

static constexpr std::string_view kLength = "length";

bool VORJSBCheckLength(JSContext* cx, double length)
{
    // At most 16777216. NaN fails the first comparison and 2.5 the last, so the casts to int64_t
    // that follow a successful check are exact.
    if (length >= 0 && length <= 1 << 24 && length == std::floor(length))
        return true;
    JS_ReportErrorNumberASCII(cx, js::GetErrorMessage, nullptr, JSMSG_BAD_ARRAY_LENGTH);
    return false;
}

static bool refuseChange(JSContext* cx, const HBString* key)
{
    JS_ReportErrorNumberUTF8(cx, js::GetErrorMessage, nullptr, JSMSG_READ_ONLY, key->utf8());
    return false;
}

// -1 for what is no index. Any digits are one, and none at all are the first.
static double indexFrom(const HBString* key)
{
    double index = 0;
    for (char digit : key->text()) {
        if (digit < '0' || digit > '9')
            return -1;
        // "12" gives 1, then 1 * 10 + 2 = 12. Being a double, a long row of digits grows large
        // instead of overflowing.
        index = index * 10 + (digit - '0');
    }
    return index;
}

// Runs function(realm, native, key). Symbols are no keys: they get an empty answer.
template <class Function>
static bool access(
    JSContext* cx, JS::HandleObject collection, JS::HandleId id, const Function& function)
{
    VORJSBRealm& realm = *VORJSBRealm::ofAnchor(&js::GetProxyPrivate(collection).toObject());
    return VORJSBValueFromBlock(cx, realm, [&] {
        // Nothing is reported as found, so a lookup of Symbol.iterator carries on in the
        // prototype.
        if (id.isSymbol())
            return true;
        auto key = VORJSBCopyKey(cx, id);
        return key && function(realm, VORJSBObjectOf(collection), key);
    });
}

bool VORJSBCollectionGet(JSContext* cx, JS::HandleObject collection, JS::HandleId id,
    JS::MutableHandleValue value, bool* isThere)
{
    return access(cx, collection, id, [&](VORJSBRealm& realm, HBObject* native, HBString* key) {
        HBRef<HBObject> found;
        auto list = HBCast<HBArray>(native);
        if (!list)
            found = static_cast<HBDictionary*>(native)->get(key);
        else if (key->equals(kLength))
            found = HBNumberCreate(list->count());
        else if (double index = indexFrom(key); index >= 0 && index < double(list->count()))
            found = list->at(int64_t(index));
        *isThere = found != nullptr;
        return VORJSBToScript(cx, realm, found, value);
    });
}

// A ring could neither be described nor released.
static bool isInside(const HBObject* collection, HBObject* object)
{
    if (!HBCast<HBArray>(object) && !HBCast<HBDictionary>(object))
        return false;
    // A list of work in place of recursion, so deep nesting can't exhaust the stack; seen keeps a
    // collection that is shared from being walked twice.
    std::vector<HBObject*> left{object};
    std::unordered_set<HBObject*> seen{object};
    auto add = [&](HBObject* each) {
        if (seen.insert(each).second)
            left.push_back(each);
    };
    while (!left.empty()) {
        HBObject* next = left.back();
        left.pop_back();
        if (next == collection)
            return true;
        if (auto list = HBCast<HBArray>(next)) {
            for (HBObject* element : *list)
                add(element);
        } else if (auto dictionary = HBCast<HBDictionary>(next)) {
            for (auto [key, value] : *dictionary)
                add(value);
        }
    }
    return false;
}

// Cuts from the end or fills up with kHBNull, so a list never has a gap.
static void setCount(HBMutableArray* list, int64_t count)
{
    while (list->count() > count)
        list->remove(list->count() - 1);
    while (list->count() < count)
        list->append(kHBNull);
}

static bool setInList(JSContext* cx, HBMutableArray* list, const HBString* key, HBObject* element,
    JS::HandleValue value)
{
    double number = indexFrom(key);
    if (key->equals(kLength)) {
        // Takes the script's own value, not the converted element: "3" would have become a string,
        // while ToNumber makes it 3.
        if (!JS::ToNumber(cx, value, &number) || !VORJSBCheckLength(cx, number))
            return false;
        setCount(list, int64_t(number));
    } else if (number >= 0) {
        // The count that the list would need. In a list of 2, writing index 5 asks for 6: places 2
        // to 5 are filled with null, then 5 is replaced.
        if (!VORJSBCheckLength(cx, number + 1))
            return false;
        if (number >= double(list->count()))
            setCount(list, int64_t(number) + 1);
        list->replace(int64_t(number), element);
    }
    return true; // lists have no other properties
}

bool VORJSBCollectionSet(
    JSContext* cx, JS::HandleObject collection, JS::HandleId id, JS::HandleValue value)
{
    return access(cx, collection, id, [&](VORJSBRealm& realm, HBObject* native, HBString* key) {
        auto list = HBCast<HBMutableArray>(native);
        auto dictionary = HBCast<HBMutableDictionary>(native);
        if (!list && !dictionary)
            return refuseChange(cx, key);
        HBRef<HBObject> object;
        // A plain script object is copied here, but a live collection goes in as the native one it
        // stands for, which is how a ring could arise.
        if (!VORJSBToNative(cx, realm, value, nullptr, &object))
            return false;
        if (!object)
            object = kHBNull;
        // Has to come before any change, so that a refused write leaves the collection as it was.
        if (isInside(native, object)) {
            JS_ReportErrorASCII(cx, "a collection can't contain itself");
            return false;
        }
        if (list)
            return setInList(cx, list, key, object, value);
        dictionary->set(HBStringCreateCopy(key).get(), object);
        return true;
    });
}

// A list has no holes: null takes the place of an element that a script deletes.
bool VORJSBCollectionRemove(JSContext* cx, JS::HandleObject collection, JS::HandleId id)
{
    return access(cx, collection, id, [&](VORJSBRealm&, HBObject* native, HBString* key) {
        if (auto list = HBCast<HBMutableArray>(native)) {
            double index = indexFrom(key);
            // Other keys, "length" among them, change nothing and still succeed.
            if (index >= 0 && index < double(list->count()))
                list->replace(int64_t(index), kHBNull);
        } else if (auto dictionary = HBCast<HBMutableDictionary>(native)) {
            dictionary->remove(key);
        } else {
            return refuseChange(cx, key);
        }
        return true;
    });
}

bool VORJSBCollectionKeys(
    JSContext* cx, JS::HandleObject collection, JS::MutableHandleIdVector keys)
{
    HBObject* native = VORJSBObjectOf(collection);
    JS::RootedId key(cx);
    if (auto list = HBCast<HBArray>(native)) {
        for (int64_t i = 0; i < list->count(); i++) {
            if (!keys.append(JS::PropertyKey::Int(int32_t(i))))
                return false;
        }
        // The engine expects keys that aren't enumerable as well; the descriptor is what keeps
        // length out of loops.
        return VORJSBCreateKey(cx, HBStringCreate(kLength).get(), &key) && keys.append(key);
    }
    for (auto [name, value] : *static_cast<HBDictionary*>(native)) {
        if (!VORJSBCreateKey(cx, HBCopyDescription(name).get(), &key) || !keys.append(key))
            return false;
    }
    return true;
}
