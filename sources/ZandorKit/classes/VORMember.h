#pragma once

#include "ZandorKit/utils/VORBoxing.h"

#include <array>
#include <span>
#include <tuple>

struct VORObject;
struct VORStoredValue;

enum VORMemberFlag : uint32_t {
    kVORMemberHidden = 0x1, // from scripts
    kVORMemberNotCopied = 0x2,
    kVORMemberInherited = 0x4, // only says where scripts see a member of a base class
    kVORMemberStored = 0x8,    // a plain value
    kVORMemberReadOnlyForScripts = 0x10,
};

// A property or a message of a public class, as key-value coding, scripts and tools know it: a row
// in the table of the class. The functions below make the rows.
struct VORMember {
    HBString* name = nullptr;
    uint32_t flags = 0;

    // Of a property. Without a getter it is a custom one, whose values the object keeps.
    ZDRBaseType baseType = kZDRBaseTypeNone; // kZDRBaseTypePtr: an object
    HBClass* valueClass = nullptr;           // of objects, as it is set; null: any
    HBRef<HBObject> (*get)(VORObject* object) = nullptr;
    bool (*set)(VORObject* object, HBObject* value) = nullptr; // false: a value of another kind

    // Of a message. Missing arguments, and those of another kind, are null or 0.
    HBRef<HBObject> (*call)(VORObject* object, std::span<HBObject* const> arguments) = nullptr;
    std::span<HBClass* const> argumentClasses = {};

    // Of a plain value, which the object keeps in step with the runtime.
    const VORStoredValue* stored = nullptr;
    uint32_t commandID = 0;
    HBString* keyPath = nullptr; // in the runtime; null: it can't be animated
};

// Member functions and, for classes that have no state, static ones.
template <class Function> struct VORSignature;
template <class Result_, class Class_, class... Arguments_>
struct VORSignature<Result_ (Class_::*)(Arguments_...)> {
    using Class = Class_;
    using Result = std::decay_t<Result_>;
    using Arguments = std::tuple<std::decay_t<Arguments_>...>;
};
template <class Result, class Class, class... Arguments>
struct VORSignature<Result (Class::*)(Arguments...) const>
    : VORSignature<Result (Class::*)(Arguments...)> {
};
template <class Result, class... Arguments>
struct VORSignature<Result (*)(Arguments...)> : VORSignature<Result (VORObject::*)(Arguments...)> {
};

template <auto function> using VORResultOf = typename VORSignature<decltype(function)>::Result;
template <auto function>
using VORArgumentsOf = typename VORSignature<decltype(function)>::Arguments;

template <auto function, class... Arguments>
decltype(auto) VORInvoke(VORObject* object, const Arguments&... arguments)
{
    if constexpr (std::is_member_function_pointer_v<decltype(function)>) {
        using Class = typename VORSignature<decltype(function)>::Class;
        return (static_cast<Class*>(object)->*function)(arguments...);
    } else {
        return function(arguments...);
    }
}

template <class T> constexpr HBClass* VORClassOfValue()
{
    using Object = typename VORObjectType<T>::Type;
    if constexpr (requires { Object::kClass; })
        return &Object::kClass;
    else
        return std::is_arithmetic_v<T> ? &kHBNumberClass : nullptr;
}

template <auto getter> HBRef<HBObject> VORGetProperty(VORObject* object)
{
    return VORBoxValue(VORInvoke<getter>(object));
}

template <auto setter> bool VORSetProperty(VORObject* object, HBObject* boxed)
{
    std::tuple_element_t<0, VORArgumentsOf<setter>> value{};
    if (!VORUnbox(boxed, &value))
        return false;
    VORInvoke<setter>(object, value);
    return true;
}

// VORProperty<&VORNode::parentNode>("parentNode"_hb), without a setter since it is read-only.
template <auto getter, auto setter = nullptr>
constexpr VORMember VORProperty(HBString* name, uint32_t flags = 0)
{
    using Value = VORResultOf<getter>;
    VORMember member{.name = name,
        .flags = flags,
        .baseType = VORBaseTypeOf<Value>(),
        .valueClass = kVORIsObject<Value> ? VORClassOfValue<Value>() : nullptr,
        .get = VORGetProperty<getter>};
    if constexpr (!std::is_null_pointer_v<decltype(setter)>) {
        using Given = std::tuple_element_t<0, VORArgumentsOf<setter>>;
        member.valueClass = kVORIsObject<Given> ? VORClassOfValue<Given>() : nullptr;
        member.set = VORSetProperty<setter>;
    }
    return member;
}

template <auto function, auto... lastArguments>
HBRef<HBObject> VORSendMessage(VORObject* object, std::span<HBObject* const> given)
{
    using Arguments = VORArgumentsOf<function>;
    constexpr size_t count = std::tuple_size_v<Arguments> - sizeof...(lastArguments);
    Arguments arguments;
    return [&]<size_t... i>(std::index_sequence<i...>)->HBRef<HBObject>
    {
        (VORUnbox(i < given.size() ? given[i] : nullptr, &std::get<i>(arguments)), ...);
        if constexpr (std::is_void_v<VORResultOf<function>>) {
            VORInvoke<function>(object, std::get<i>(arguments)..., lastArguments...);
            return nullptr;
        } else {
            return VORBoxValue(
                VORInvoke<function>(object, std::get<i>(arguments)..., lastArguments...));
        }
    }
    (std::make_index_sequence<count>());
}

template <class Arguments, size_t count> constexpr std::array<HBClass*, count> VORClassesOf()
{
    return []<size_t... i>(std::index_sequence<i...>)
    {
        return std::array<HBClass*, count>{
            VORClassOfValue<std::tuple_element_t<i, Arguments>>()...};
    }
    (std::make_index_sequence<count>());
}
template <class Arguments, size_t count>
inline constexpr auto kVORClassesOf = VORClassesOf<Arguments, count>();

// VORMessage<&VORNode::addChildNode>("addChildNode"_hb). Further template arguments are the
// function's last arguments, which the caller then doesn't give.
template <auto function, auto... lastArguments>
constexpr VORMember VORMessage(HBString* name, uint32_t flags = 0)
{
    using Arguments = VORArgumentsOf<function>;
    return {.name = name,
        .flags = flags,
        .call = VORSendMessage<function, lastArguments...>,
        .argumentClasses =
            kVORClassesOf<Arguments, std::tuple_size_v<Arguments> - sizeof...(lastArguments)>};
}

// A property that the class declares without functions: object->setValue(3.5, "mass"_hb) and
// object->valueForKey<double>("mass"_hb). It can be animated like any other.
template <class T> constexpr VORMember VORCustomProperty(HBString* name, uint32_t flags = 0)
{
    return {.name = name,
        .flags = flags,
        .baseType = VORBaseTypeOf<T>(),
        .valueClass = kVORIsObject<T> ? VORClassOfValue<T>() : nullptr};
}

// A member of a base class, at this place for scripts, also when it is hidden there.
constexpr VORMember VORInherited(HBString* name)
{
    return {.name = name, .flags = kVORMemberInherited};
}
