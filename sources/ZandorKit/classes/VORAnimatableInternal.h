#pragma once

#include "ZandorKit/classes/VORAnimatable.h"
#include "ZandorKit/classes/VORObjectInternal.h"
#include "ZandorKit/classes/VORTransaction.h"
#include "ZandorKit/utils/VORConversions.h"
#include "ZandorRuntime/Core/ZDREntity.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <cstring>

struct VORAnimatableReserved : VORObjectReserved {
    HBRef<HBObject> coreObject;
    HBRef<VORAnimatable> model; // of a presentation object whose runtime object is another one's
    HBRef<HBMutableDictionary> animations; // see VORAnimatableAnimations.cpp; null until needed
    bool isPresentationInstance = false;
    bool wasMadeAmongAnimations = false; // something in its scene was animated then
};

// Plain values
//
// A plain value is a field of the companion that mirrors a value of the runtime object. One row
// names both, and everything else follows from it: the accessors call get and set, and wrapping,
// copying and applying commands need no code.
//
//   VORValue<&VORCamera::aperture, &VORCamera::setAperture, &VORCameraReserved::aperture,
//       ZDRCameraGetAperture, ZDRCameraSetAperture>("aperture"_hb, 9)

// How the type of a field gets into a command, and what the runtime's functions take and give.
template <class T> struct VORStored {
    template <class Given> static T kept(const Given& value) { return T(value); }
    static bool areEqual(const T& a, const T& b) { return a == b; }
    static bool canApply(const T&) { return true; }

    static HBRef<HBObject> arguments(const T& value)
    {
        auto arguments = ZDRValueCreate(VORBaseTypeOf<T>(), 1);
        std::memcpy(ZDRValueGetBytes(arguments), &value, sizeof value);
        return arguments;
    }
    static T fromArguments(HBObject* arguments)
    {
        T value;
        std::memcpy(&value, ZDRValueGetBytes(static_cast<ZDRValue*>(arguments)), sizeof value);
        return value;
    }

    template <class Runtime> static T fromRuntime(const Runtime& value) { return T(value); }
    static const T& toRuntime(const T& value) { return value; }
};

template <> struct VORStored<HBRef<HBString>> {
    using Text = HBRef<HBString>;
    static Text kept(const HBString* text) { return text ? HBStringCreateCopy(text) : nullptr; }
    static bool areEqual(const Text& a, const Text& b) { return HBEqual(a, b); }
    static bool canApply(const Text&) { return true; }
    static HBRef<HBObject> arguments(const Text& text) { return text; }
    static Text fromArguments(HBObject* text) { return static_cast<HBString*>(text); }
    static Text fromRuntime(const HBString* text) { return kept(text); }
    static HBString* toRuntime(const Text& text) { return text; }
};

template <> struct VORStored<HBRef<HGColor>> {
    using Color = HBRef<HGColor>;
    static Color kept(const Color& color) { return color; }
    static bool areEqual(const Color& a, const Color& b) { return HBEqual(a, b); }
    static bool canApply(const Color& color) { return color != nullptr; }
    static HBRef<HBObject> arguments(const Color& color) { return ZDRValueFromColor(color); }
    static Color fromArguments(HBObject* arguments)
    {
        return fromRuntime(VORStored<ZDRColor4>::fromArguments(arguments));
    }
    static Color fromRuntime(const ZDRColor4& color) { return HGColorCreateWithZDRColor4(color); }
    static ZDRColor4 toRuntime(const Color& color) { return HGColorGetZDRColor4(color); }
};

template <class Field> struct VORFieldSignature;
template <class Reserved_, class Value_> struct VORFieldSignature<Value_ Reserved_::*> {
    using Reserved = Reserved_;
    using Value = Value_;
};
template <auto field> using VORFieldValue = typename VORFieldSignature<decltype(field)>::Value;

template <auto field> VORFieldValue<field>& VORFieldOf(VORObjectReserved* reserved)
{
    using Reserved = typename VORFieldSignature<decltype(field)>::Reserved;
    return static_cast<Reserved*>(reserved)->*field;
}

// The same without the types. `value` is one of the field's type.
struct VORStoredValue {
    const void* field; // which one: the address of a kVORFieldID
    ZDRCommandApplyFunction commandFunction;
    void* (*fieldOf)(VORObjectReserved* reserved);
    void (*read)(HBObject* coreObject, void* value);
    void (*readArguments)(HBObject* arguments, void* value);
    void (*apply)(HBObject* coreObject, HBObject* arguments);
};
template <auto field> inline constexpr char kVORFieldID = 0;

// Does what a command with this number stands for in the table of the class, or else in its apply
// function.
bool VORApplyCommand(const VORClass& type, HBObject* object, uint64_t commandID,
    HBObject* arguments, HBString* keyPath, double duration);
template <class T>
bool VORCommandApplyFunction(
    HBObject* object, uint64_t commandID, HBObject* arguments, HBString* keyPath, double duration)
{
    return VORApplyCommand(T::kClass, object, commandID, arguments, keyPath, duration);
}

template <class Class, auto field, auto runtimeGetter, auto runtimeSetter> struct VORStoredValueOf {
    using Value = VORFieldValue<field>;
    using Stored = VORStored<Value>;

    static void* fieldOf(VORObjectReserved* reserved) { return &VORFieldOf<field>(reserved); }
    static void read(HBObject* coreObject, void* value)
    {
        using Core = std::tuple_element_t<0, VORArgumentsOf<runtimeGetter>>;
        *static_cast<Value*>(value) =
            Stored::fromRuntime(runtimeGetter(static_cast<Core>(coreObject)));
    }
    static void readArguments(HBObject* arguments, void* value)
    {
        *static_cast<Value*>(value) = Stored::fromArguments(arguments);
    }
    static void apply(HBObject* coreObject, HBObject* arguments)
    {
        using Core = std::tuple_element_t<0, VORArgumentsOf<runtimeSetter>>;
        using Given = std::tuple_element_t<1, VORArgumentsOf<runtimeSetter>>;
        Value value = Stored::fromArguments(arguments);
        runtimeSetter(static_cast<Core>(coreObject), static_cast<Given>(Stored::toRuntime(value)));
    }

    static constexpr VORStoredValue kValue{
        &kVORFieldID<field>, VORCommandApplyFunction<Class>, fieldOf, read, readArguments, apply};
};

// The key path is that of the runtime's value: null when it can't be animated.
template <auto getter, auto setter, auto field, auto runtimeGetter, auto runtimeSetter>
constexpr VORMember VORValue(
    HBString* name, uint32_t commandID, HBString* keyPath, uint32_t flags = 0)
{
    using Class = typename VORSignature<decltype(getter)>::Class;
    VORMember member = VORProperty<getter, setter>(name, flags | kVORMemberStored);
    member.stored = &VORStoredValueOf<Class, field, runtimeGetter, runtimeSetter>::kValue;
    member.commandID = commandID;
    member.keyPath = keyPath;
    return member;
}
template <auto getter, auto setter, auto field, auto runtimeGetter, auto runtimeSetter>
constexpr VORMember VORValue(HBString* name, uint32_t commandID)
{
    return VORValue<getter, setter, field, runtimeGetter, runtimeSetter>(name, commandID, name);
}

template <auto field> const VORMember& VORAnimatable::storedMember() const
{
    static const VORMember& member = storedMember(&kVORFieldID<field>);
    return member;
}

template <auto field> auto VORAnimatable::get() const
{
    if (!isPresentationInstance())
        return VORFieldOf<field>(reserved.get());
    VORFieldValue<field> value;
    readStored(storedMember<field>(), &value);
    return value;
}

template <auto field, class T> void VORAnimatable::set(const T& value, bool evenIfEqual)
{
    using Stored = VORStored<VORFieldValue<field>>;
    if (isPresentationInstance())
        return model<VORAnimatable>()->template set<field>(value, evenIfEqual);
    auto& own = VORFieldOf<field>(reserved.get());
    auto kept = Stored::kept(value);
    if (!evenIfEqual && Stored::areEqual(own, kept))
        return;
    own = std::move(kept);
    const VORMember& member = storedMember<field>();
    if (Stored::canApply(own)) {
        VORTransaction::postCommandWithContext(nullptr, this, member.commandID,
            Stored::arguments(own).get(), member.keyPath, member.stored->commandFunction);
    }
    didChangeValueForKey(member.name);
}

template <class T>
void VORAnimatable::post(uint32_t commandID, HBObject* arguments, HBString* keyPath)
{
    VORTransaction::postCommandWithContext(
        nullptr, this, commandID, arguments, keyPath, VORCommandApplyFunction<T>);
}

template <class T> HBRef<T> VORAnimatable::model() const
{
    auto& known = state<VORAnimatableReserved>().model;
    return HBCast<T>(known ? known : withCoreObject(publicClass(), coreObject().get()));
}

// The public object of a runtime object, found or made.
template <class T> HBRef<T> VORWithCoreObject(HBObject* coreObject)
{
    return HBCast<T>(VORAnimatable::withCoreObject(T::kClass, coreObject));
}

template <auto create> HBRef<HBObject> VORCreateCoreObject()
{
    return create();
}

// For tools that have changed the runtime object: the public one takes over what it holds now.
void VORSyncPeerModel(VORAnimatable* object);
