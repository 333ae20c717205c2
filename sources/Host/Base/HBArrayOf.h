#pragma once

#include "Host/Base/HBArray.h"

#include <algorithm>

// Keeps an unchangeable array whose elements have a known type, or none. Also a temporary can be
// walked:  for (VORNode* child : node->childNodes())
template <class T> class HBArrayOf {
public:
    HBArrayOf() = default;
    HBArrayOf(std::nullptr_t) { }
    HBArrayOf(std::initializer_list<HBRef<T>> elements)
        : array(HBArrayCreateWithVector({elements.begin(), elements.end()}))
    {
    }
    explicit HBArrayOf(const std::vector<HBRef<T>>& elements)
        : array(HBArrayCreateWithVector({elements.begin(), elements.end()}))
    {
    }
    // Elements of another type are left out.
    explicit HBArrayOf(const HBArray* elements)
        : array(elements ? checked(elements) : nullptr)
    {
    }

    int64_t count() const { return array ? array->count() : 0; }
    bool isEmpty() const { return !count(); }
    // Null outside. What comes from a list that nobody keeps is kept by itself.
    T* at(int64_t index) const& { return array ? static_cast<T*>(array->at(index)) : nullptr; }
    HBRef<T> at(int64_t index) && { return std::as_const(*this).at(index); }

    HBArray* get() const { return array; } // null when there is none

    using Iterator = typename HBEach<T>::Iterator;
    Iterator begin() const { return HBEach<T>(array.get()).begin(); }
    Iterator end() const { return HBEach<T>(array.get()).end(); }

private:
    static HBRef<HBArray> checked(const HBArray* elements)
    {
        if constexpr (!std::is_same_v<T, HBObject>) {
            auto fits = [](HBObject* element) { return HBCast<T>(element) != nullptr; };
            if (!std::all_of(elements->begin(), elements->end(), fits)) {
                std::vector<HBRef<HBObject>> fitting;
                std::copy_if(elements->begin(), elements->end(), std::back_inserter(fitting), fits);
                return HBArrayCreateWithVector(std::move(fitting));
            }
        }
        return HBArrayCreateCopy(elements);
    }

    HBRef<HBArray> array;
};
