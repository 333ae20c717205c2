#pragma once

#include "Host/Base/HBFunctionRef.h"
#include "Host/Base/HBObject.h"

#include <initializer_list>
#include <vector>

extern HBClass kHBArrayClass;
extern HBClass kHBMutableArrayClass;

// Keeps its elements; none is null. Immutable unless it is an HBMutableArray.
struct HBArray : HBObject {
    static constexpr HBClass& kClass = kHBArrayClass;

    int64_t count() const { return int64_t(elements.size()); }
    HBObject* at(int64_t index) const // null outside
    {
        return uint64_t(index) < elements.size() ? elements[index].get() : nullptr;
    }
    template <class T> T* at(int64_t index) const { return HBCast<T>(at(index)); }

    // By equality, or by identity; -1 when absent.
    int64_t indexOf(const HBObject* element) const;
    int64_t indexOfIdentical(const HBObject* element) const;
    bool contains(const HBObject* element) const { return indexOf(element) >= 0; }

    // for (HBObject* element : *array). Code that calls out walks HBArrayCreateCopy instead.
    class Iterator {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = HBObject*;
        using difference_type = ptrdiff_t;
        using pointer = HBObject* const*;
        using reference = HBObject*;

        explicit Iterator(const HBRef<HBObject>* element)
            : element(element)
        {
        }
        HBObject* operator*() const { return element->get(); }
        Iterator& operator++()
        {
            element++;
            return *this;
        }
        bool operator==(const Iterator&) const = default;

    private:
        const HBRef<HBObject>* element;
    };
    Iterator begin() const { return Iterator(elements.data()); }
    Iterator end() const { return Iterator(elements.data() + elements.size()); }

protected:
    explicit HBArray(std::vector<HBRef<HBObject>> elements = {})
        : elements(std::move(elements))
    {
    }

    std::vector<HBRef<HBObject>> elements;
};

// Null elements are left out.
HBRef<HBArray> HBArrayCreate(std::initializer_list<HBRef<HBObject>> elements = {});
HBRef<HBArray> HBArrayCreateWithVector(std::vector<HBRef<HBObject>> elements);

// For asserts: whether all elements are of one type. Null stands for an empty list.
template <class T> bool HBArrayHoldsOnly(const HBArray* array)
{
    for (int64_t i = 0; array && i < array->count(); i++) {
        if (!array->at<T>(i))
            return false;
    }
    return true;
}

// Walks elements that are known to be of one type. Null stands for an empty list.
//     for (ZDRNode* node : HBEach<ZDRNode>(nodes))
template <class T> class HBEach {
public:
    explicit HBEach(const HBArray* array)
        : array(array)
    {
    }
    template <class Array>
    explicit HBEach(HBRef<Array>&&) = delete; // it would be gone before the loop

    struct Iterator : HBArray::Iterator {
        using value_type = T*;
        using reference = T*;

        T* operator*() const
        {
            HBObject* element = HBArray::Iterator::operator*();
            if constexpr (!std::is_same_v<T, HBObject>)
                assert(HBCast<T>(element));
            return static_cast<T*>(element);
        }
        Iterator& operator++()
        {
            HBArray::Iterator::operator++();
            return *this;
        }
    };
    Iterator begin() const { return {array ? array->begin() : HBArray::Iterator(nullptr)}; }
    Iterator end() const { return {array ? array->end() : HBArray::Iterator(nullptr)}; }

private:
    const HBArray* array;
};

// Copies share the elements. That of an immutable array is the array itself.
HBRef<HBArray> HBArrayCreateCopy(const HBArray* array);

struct HBMutableArray : HBArray {
    static constexpr HBClass& kClass = kHBMutableArrayClass;

    void append(HBObject* element); // null does nothing
    void append(HBRef<HBObject>&& element);
    template <class T> void append(const HBRef<T>& element)
    {
        append(static_cast<HBObject*>(element.get()));
    }
    void appendArray(const HBArray* other);
    // False outside the range or for null; nothing has changed then.
    bool insert(int64_t index, HBObject* element);
    bool replace(int64_t index, HBObject* element);
    bool remove(int64_t index);
    void removeAll();
    // Stable, and harmless whatever the function answers.
    void sort(HBFunctionRef<int(HBObject*, HBObject*)> compare);

protected:
    using HBArray::HBArray;
};

HBRef<HBMutableArray> HBMutableArrayCreate();
HBRef<HBMutableArray> HBArrayCreateMutableCopy(const HBArray* array);
