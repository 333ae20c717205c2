#pragma once

#include "Host/Base/HBObject.h"

#include <concepts>
#include <functional>
#include <typeinfo>

extern HBClass kHBBoxClass;
extern HBClass kHBCallableClass;

// Any C++ value as an object. Equal when type and value are equal.
struct HBBox : HBObject {
    static constexpr HBClass& kClass = kHBBoxClass;

    const std::type_info& valueType() const { return *info; }
    const void* address() const { return value; }
    bool equals(const HBBox* other) const
    {
        return *info == *other->info && same(value, other->value);
    }

protected:
    template <class T>
    HBBox(const T* value)
        : info(&typeid(T))
        , value(value)
        , same([](const void* a, const void* b) {
            if constexpr (std::equality_comparable<T>)
                return bool(*static_cast<const T*>(a) == *static_cast<const T*>(b));
            else
                return a == b;
        })
    {
    }

private:
    const std::type_info* info;
    const void* value;
    bool (*same)(const void*, const void*);
};

template <class T> struct HBBoxOf : HBBox {
    T value;

protected:
    explicit HBBoxOf(T value)
        : HBBox(&this->value)
        , value(std::move(value))
    {
    }
};

template <class T> HBRef<HBBox> HBBoxCreate(T value)
{
    return HBCreate<HBBoxOf<T>>(std::move(value));
}

// The value inside, or null when the object is no box or holds another type.
template <class T> T* HBBoxGet(HBObject* object)
{
    auto box = HBCast<HBBox>(object);
    return box && box->valueType() == typeid(T) ? &static_cast<HBBoxOf<T>*>(box)->value : nullptr;
}

// A closure with a fixed signature as an object.
struct HBCallable : HBObject {
    static constexpr HBClass& kClass = kHBCallableClass;
    const std::type_info& signature;

protected:
    explicit HBCallable(const std::type_info& signature)
        : signature(signature)
    {
    }
};

template <class Signature> struct HBCallableOf : HBCallable {
    const std::function<Signature> function;

protected:
    explicit HBCallableOf(std::function<Signature> function)
        : HBCallable(typeid(Signature))
        , function(std::move(function))
    {
    }
};

template <class Signature> HBRef<HBCallable> HBCallableCreate(std::function<Signature> function)
{
    return HBCreate<HBCallableOf<Signature>>(std::move(function));
}

// Null when the object is no callable or has another signature. The function lives as long as the
// object: keep that during the call.
template <class Signature> const std::function<Signature>* HBCallableGet(const HBObject* object)
{
    auto callable = HBCast<HBCallable>(object);
    return callable && callable->signature == typeid(Signature)
        ? &static_cast<const HBCallableOf<Signature>*>(callable)->function
        : nullptr;
}
