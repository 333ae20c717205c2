#include "Host/Base/HBArray.h"

#include "Host/Base/HBString.h"

#include <algorithm>

static bool equalArrays(const HBObject* a, const HBObject* b)
{
    auto first = static_cast<const HBArray*>(a);
    auto second = static_cast<const HBArray*>(b);
    return first->count() == second->count()
        && std::equal(first->begin(), first->end(), second->begin(),
            [](const HBObject* x, const HBObject* y) { return HBEqual(x, y); });
}

static size_t hashArray(const HBObject* object)
{
    size_t hash = 0;
    for (HBObject* element : *static_cast<const HBArray*>(object))
        hash = hash * 31 + HBHash(element);
    return hash;
}

static HBRef<HBString> describeArray(const HBObject* object)
{
    std::string text = "(";
    for (HBObject* element : *static_cast<const HBArray*>(object)) {
        text += text.size() > 1 ? ", " : "";
        text += HBCopyDescription(element)->text();
    }
    return HBStringCreate(text + ")");
}

constinit HBClass kHBArrayClass{
    .name = "HBArray",
    .equal = equalArrays,
    .hash = hashArray,
    .copyDescription = describeArray,
};

constinit HBClass kHBMutableArrayClass{.name = "HBMutableArray", .base = &kHBArrayClass};

int64_t HBArray::indexOf(const HBObject* element) const
{
    auto found = std::find_if(
        elements.begin(), elements.end(), [&](const auto& own) { return HBEqual(own, element); });
    return found == elements.end() ? -1 : found - elements.begin();
}

int64_t HBArray::indexOfIdentical(const HBObject* element) const
{
    auto found = std::find(elements.begin(), elements.end(), element);
    return found == elements.end() ? -1 : found - elements.begin();
}

HBRef<HBArray> HBArrayCreate(std::initializer_list<HBRef<HBObject>> elements)
{
    return HBArrayCreateWithVector({elements.begin(), elements.end()});
}

HBRef<HBArray> HBArrayCreateWithVector(std::vector<HBRef<HBObject>> elements)
{
    std::erase(elements, nullptr);
    return HBCreate<HBArray>(std::move(elements));
}

HBRef<HBArray> HBArrayCreateCopy(const HBArray* array)
{
    if (!HBCast<HBMutableArray>(array))
        return const_cast<HBArray*>(array);
    return HBCreate<HBArray>(std::vector<HBRef<HBObject>>(array->begin(), array->end()));
}

HBRef<HBMutableArray> HBMutableArrayCreate()
{
    return HBCreate<HBMutableArray>();
}

HBRef<HBMutableArray> HBArrayCreateMutableCopy(const HBArray* array)
{
    return HBCreate<HBMutableArray>(std::vector<HBRef<HBObject>>(array->begin(), array->end()));
}

void HBMutableArray::append(HBObject* element)
{
    append(HBRef<HBObject>(element));
}

void HBMutableArray::append(HBRef<HBObject>&& element)
{
    if (element)
        elements.push_back(std::move(element));
}

void HBMutableArray::appendArray(const HBArray* other)
{
    if (!other)
        return;
    int64_t count = other->count(); // it may be this array
    elements.reserve(elements.size() + size_t(count));
    for (int64_t i = 0; i < count; i++)
        elements.push_back(other->at(i));
}

bool HBMutableArray::insert(int64_t index, HBObject* element)
{
    if (!element || index < 0 || index > count())
        return false;
    elements.insert(elements.begin() + index, element);
    return true;
}

// What leaves the array is released last: its finalizer may look at the array.

bool HBMutableArray::replace(int64_t index, HBObject* element)
{
    if (!element || index < 0 || index >= count())
        return false;
    elements[size_t(index)] = element;
    return true;
}

bool HBMutableArray::remove(int64_t index)
{
    if (index < 0 || index >= count())
        return false;
    HBRef<HBObject> old = std::move(elements[size_t(index)]);
    elements.erase(elements.begin() + index);
    return true;
}

void HBMutableArray::removeAll()
{
    std::vector<HBRef<HBObject>> old;
    old.swap(elements);
}

void HBMutableArray::sort(HBFunctionRef<int(HBObject*, HBObject*)> compare)
{
    // std::sort runs out of the array when the function is no valid order. A copy is sorted since
    // the function may look at the array.
    auto sorted = elements;
    std::stable_sort(sorted.begin(), sorted.end(),
        [&](const auto& a, const auto& b) { return compare(a.get(), b.get()) < 0; });
    elements.swap(sorted);
}
