// The script objects that stand for ours.

#include "Host/Base/HBDictionary.h"
#include "ZandorKit/classes/VORAnimatable.h"
#include "ZandorKit/js/VORJSBConversionsInternal.h"

#include <js/MemoryFunctions.h>

#include <algorithm>

enum : uint32_t {
    // Owns one reference to the native object, which VORJSBAttach puts in and VORJSBFinalize takes
    // out.
    kObjectSlot,
    kSizeSlot, // what the collector has been told
    kSlotCount,
};

// A property of its own makes a script object worth keeping, and so does a place in a WeakMap.
bool VORJSBKeepObject(JSContext*, JS::HandleObject object)
{
    HBObject* native = VORJSBObjectOf(object);
    VORJSBEngine* engine = VORJSBEngine::known();
    // The callback does not say which realm the object is from, so all are searched. The same
    // native object can have a script object in each of them, hence the comparison with this one.
    for (size_t i = 0; engine && i < engine->realms.size(); i++) {
        VORJSBRealm* realm = engine->realms[i];
        if (auto known = realm->objects.find(native); known && known->object == object)
            known->isKept = true;
    }
    return true;
}

static bool addProperty(JSContext* cx, JS::HandleObject object, JS::HandleId, JS::HandleValue)
{
    return VORJSBKeepObject(cx, object);
}

void VORJSBFinalize(JS::GCContext*, JSObject* object)
{
    // Null for a script object that was made but never attached.
    auto native = HBRef<HBObject>::adopt(VORJSBObjectOf(object));
    if (!native)
        return;
    // This must be the size that VORJSBAttach has reported. It is read from the slot and not
    // computed anew, as a list may have grown since.
    JS::RemoveAssociatedMemory(
        object, JS::GetReservedSlot(object, kSizeSlot).toInt32(), JS::MemoryUse::Embedding1);
    // Dropping the last reference here would run a destructor in the middle of a collection, so
    // the engine's list takes it over.
    if (VORJSBEngine* engine = VORJSBEngine::known())
        engine->finalized.push_back(std::move(native));
}

static constexpr JSClassOps kObjectOperations{addProperty, nullptr, nullptr, nullptr, nullptr,
    nullptr, VORJSBFinalize, nullptr, nullptr, nullptr};
static constexpr JSClass objectClass(uint32_t flags)
{
    // Foreground finalization keeps VORJSBFinalize on the engine's thread, as it changes lists of
    // the engine.
    return {"Object", flags | JSCLASS_HAS_RESERVED_SLOTS(kSlotCount) | JSCLASS_FOREGROUND_FINALIZE,
        &kObjectOperations, nullptr, nullptr, nullptr};
}
static constexpr JSClass kObjectClass = objectClass(0);
// The engine tells us which objects of such a class a WeakMap has.
static constexpr JSClass kTrackedObjectClass = objectClass(JSCLASS_IS_DOMJSCLASS);

const JSClass* VORJSBObjectClass(const VORJSBRealm& realm)
{
    return realm.engine->isOwn ? &kTrackedObjectClass : &kObjectClass;
}

HBObject* VORJSBObjectOf(JSObject* object)
{
    // The slot may be read only after this comparison, since objects of other classes use their
    // slots differently or have none.
    const JSClass* type = JS::GetClass(object);
    return type == &kTrackedObjectClass || type == &kObjectClass || type == &kVORJSBCollectionClass
        ? JS::GetMaybePtrFromReservedSlot<HBObject>(object, kObjectSlot)
        : nullptr;
}

// The collector sees a few bytes where a node has thousands.
static int32_t sizeOf(HBObject* native)
{
    static constexpr int64_t kLargest = 1 << 30;
    if (HBCast<VORAnimatable>(native))
        return 2048;
    auto list = HBCast<HBArray>(native);
    // Eight bytes for each item: a list of 100 counts as 1056. The limit keeps the sum within
    // int32_t.
    return 256 + int32_t(std::min(list ? list->count() * 8 : 0, kLargest));
}

void VORJSBAttach(VORJSBRealm& realm, JSObject* object, HBObject* native)
{
    const int32_t size = sizeOf(native);
    JS::SetReservedSlot(object, kObjectSlot, JS::PrivateValue(HBRef(native).leak()));
    JS::SetReservedSlot(object, kSizeSlot, JS::Int32Value(size));
    JS::AddAssociatedMemory(object, size, JS::MemoryUse::Embedding1);
    realm.objects.set(native, {object});
}

JSObject* VORJSBObjectFor(JSContext* cx, VORJSBRealm& realm, HBObject* native)
{
    if (auto known = realm.objects.find(native)) {
        // The pointer comes from our own table, which traceAnchor does not trace. A collection
        // under way has to learn that the object is in use again.
        JS::ExposeObjectToActiveJS(known->object);
        return known->object;
    }
    HBClass& type = *native->objectClass();
    const bool isList = HBClassIsKindOf(&type, &kHBArrayClass);
    const bool isCollection = isList || HBClassIsKindOf(&type, &kHBDictionaryClass);
    // With the realm's own Array prototype, scripts can use the usual array methods on our lists.
    JS::RootedObject prototype(
        cx, isList ? JS::GetRealmArrayPrototype(cx) : VORJSBPrototypeFor(cx, realm, type));
    if (!prototype)
        return nullptr;
    JS::RootedObject anchor(cx, realm.anchor);
    JSObject* object = isCollection
        ? VORJSBCreateCollection(cx, anchor, prototype, isList)
        : JS_NewObjectWithGivenProto(cx, VORJSBObjectClass(realm), prototype);
    if (object)
        VORJSBAttach(realm, object, native);
    return object;
}
