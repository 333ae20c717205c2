#pragma once

#include "Host/Base/HBArrayOf.h"
#include "Host/Base/HBBox.h"
#include "ZandorKit/utils/VORBoxing.h"

#include <functional>
#include <memory>

struct HBDate;
struct HBDictionary;
struct VORJSBGlobalContext;
struct VORJSBRealm;
struct VORJSBRoot;
struct VORJSBValue;

extern HBClass kVORJSBValueClass;
extern HBClass kVORJSBFunctionValueClass;

using VORJSBExceptionHandler = std::function<void(const HBRef<VORJSBValue>& exception)>;
// A function for scripts, with the "this" of its call. A null result is undefined.
using VORJSBBlock = std::function<HBRef<VORJSBValue>(
    const HBRef<VORJSBValue>& self, const HBArrayOf<VORJSBValue>& arguments)>;

// Keeps something from the engine's collector, and may be dropped on any thread.
struct VORJSBRootDeleter {
    void operator()(VORJSBRoot* root) const;
};
using VORJSBRootPointer = std::unique_ptr<VORJSBRoot, VORJSBRootDeleter>;

enum VORJSBType : int32_t {
    kVORJSBTypeUndefined = 0,
    kVORJSBTypeNull = 1,
    kVORJSBTypeBoolean = 2,
    kVORJSBTypeNumber = 3,
    kVORJSBTypeString = 4,
    kVORJSBTypeObject = 5,
};

enum VORJSBAttribute : uint32_t {
    kVORJSBAttributeReadOnly = 0x2,
    kVORJSBAttributeDontEnum = 0x4,
    kVORJSBAttributeDontDelete = 0x8,
};

// A value of a script, which lives as long as this. What fails goes to the exception handler of its
// context.
struct VORJSBValue : HBObject {
    static constexpr HBClass& kClass = kVORJSBValueClass;

    HBRef<VORJSBGlobalContext> context() const { return owner; }
    VORJSBType type() const;
    uint64_t JSValue() const; // the bits of the engine's JS::Value, as long as it doesn't collect
    HBRef<HBObject> object() const; // the one that a script object stands for, or null
    HBRef<HBString> description() const { return stringValue(); }

    bool isObject() const;
    bool isFunction() const;
    bool isArray() const;
    bool isDate() const;
    bool isInstanceOfValue(const HBRef<VORJSBValue>& constructor) const;
    bool isInstanceOfConstructor(const HBRef<HBString>& name) const; // a global one

    // As a script would convert it.
    bool boolValue() const;
    double numberValue() const;
    HBRef<HBString> stringValue() const;

    // Null for what is none, but any value other than null makes a date. Arrays and dictionaries
    // are copies: for changes see the functions with Self, and VORJSBDictionaryProxy.
    HBRef<HBDate> dateValue() const;
    HBRef<HBArray> arrayValue() const;
    HBRef<HBDictionary> dictionaryValue() const;

    // As an object of ours; null for undefined and null. One of another class than the wanted is an
    // error: "Unable to convert value to VORNode".
    HBRef<HBObject> objectValue() const;
    HBRef<HBObject> objectValueOfClass(HBClass& type) const;
    template <class T> HBRef<T> objectValueOfClass() const
    {
        return HBCast<T>(objectValueOfClass(T::kClass));
    }
    HBClass* classValue() const; // of a constructor

    // Structures as plain script objects. The encoder fills an empty one; the decoder reads it, and
    // answers false when it can't. They are found by the type, also for properties whose values are
    // boxes of it. The last ones that are registered hold.
    template <class T>
    static void registerStructType(std::function<void(VORJSBValue* object, const T& value)> encoder,
        std::function<bool(const VORJSBValue* object, T* value)> decoder)
    {
        registerStructType(
            typeid(T),
            [encoder = std::move(encoder)](VORJSBValue* object, HBBox* box) {
                encoder(object, *static_cast<const T*>(box->address()));
            },
            [decoder = std::move(decoder)](const VORJSBValue* object) {
                T value{};
                return decoder(object, &value) ? HBBoxCreate(std::move(value)) : nullptr;
            });
    }
    template <class T> bool structValue(T* value) const
    {
        auto box = structValueOfType(typeid(T));
        T* known = HBBoxGet<T>(box);
        if (known)
            *value = *known;
        return known;
    }

    // Properties

    HBRef<VORJSBValue> valueForKey(const HBRef<HBString>& key) const; // null when it has none
    void setValue(const VORBoxed& value, const HBRef<HBString>& key, uint32_t attributes = 0);
    void setConstantValue(const VORBoxed& value, const HBRef<HBString>& key);
    void removeValueForKey(const HBRef<HBString>& key);
    bool hasValueForKey(const HBRef<HBString>& key) const;
    HBArrayOf<HBString> allKeys() const;

    HBRef<VORJSBValue> callMethod(
        const HBRef<HBString>& name, const HBArrayOf<HBObject>& arguments = {});

    // A script array as a list that can be changed. What has no length has no elements.

    int64_t countOfSelf() const;
    HBRef<HBObject> objectInSelfAtIndex(int64_t index) const; // kHBNull for null and undefined
    void insertObjectInSelfAtIndex(const VORBoxed& object, int64_t index);
    void replaceObjectInSelfAtIndex(int64_t index, const VORBoxed& object);
    void removeObjectFromSelfAtIndex(int64_t index);

protected:
    friend struct VORJSBGlobalContext;
    friend class VORJSBEntry;

    VORJSBValue(const HBRef<VORJSBGlobalContext>& context, VORJSBRootPointer root);

private:
    friend struct VORJSBStructType;
    using Encoder = std::function<void(VORJSBValue* object, HBBox* value)>;
    using Decoder = std::function<HBRef<HBBox>(const VORJSBValue* object)>;
    static void registerStructType(const std::type_info& type, Encoder encoder, Decoder decoder);
    HBRef<HBBox> structValueOfType(const std::type_info& type) const;

    const HBRef<VORJSBGlobalContext> owner;
    const VORJSBRootPointer root;
};

// A function of a script, or one that scripts call.
struct VORJSBFunctionValue : VORJSBValue {
    static constexpr HBClass& kClass = kVORJSBFunctionValueClass;

    // Null after an error. Without a "this" it is undefined.
    HBRef<VORJSBValue> callWithThis(
        const HBRef<HBObject>& self, const HBArrayOf<HBObject>& arguments = {});

protected:
    using VORJSBValue::VORJSBValue;
};
