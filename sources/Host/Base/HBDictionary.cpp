#include "Host/Base/HBDictionary.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBSet.h"

static bool equalDictionaries(const HBObject* a, const HBObject* b)
{
    auto first = static_cast<const HBDictionary*>(a);
    auto second = static_cast<const HBDictionary*>(b);
    if (first->count() != second->count())
        return false;
    for (auto [key, value] : *first) {
        if (!HBEqual(value, second->get(key)))
            return false;
    }
    return true;
}

// The order does not matter for equality, so it must not for the hash.
static size_t hashDictionary(const HBObject* object)
{
    size_t hash = 0;
    for (auto [key, value] : *static_cast<const HBDictionary*>(object))
        hash += HBHash(key) ^ HBHash(value) * 31;
    return hash;
}

static HBRef<HBString> describeDictionary(const HBObject* object)
{
    std::string text = "{";
    for (auto [key, value] : *static_cast<const HBDictionary*>(object)) {
        text += text.size() > 1 ? ", " : "";
        text += HBCopyDescription(key)->text();
        text += " = ";
        text += HBCopyDescription(value)->text();
    }
    return HBStringCreate(text + "}");
}

constinit HBClass kHBDictionaryClass{
    .name = "HBDictionary",
    .equal = equalDictionaries,
    .hash = hashDictionary,
    .copyDescription = describeDictionary,
};

constinit HBClass kHBMutableDictionaryClass{
    .name = "HBMutableDictionary",
    .base = &kHBDictionaryClass,
};

HBObject* HBDictionary::get(const HBObject* key) const
{
    auto value = key ? table.find(key) : nullptr;
    return value ? value->get() : nullptr;
}

static HBDictionary::Table tableOf(const HBDictionary* dictionary)
{
    HBDictionary::Table table;
    table.reserve(size_t(dictionary->count()));
    for (auto [key, value] : *dictionary)
        table.set(key, value);
    return table;
}

HBRef<HBDictionary> HBDictionaryCreate(std::initializer_list<HBKeyAndValue> entries)
{
    HBDictionary::Table table;
    table.reserve(entries.size());
    for (auto& [key, value] : entries) {
        if (key && value)
            table.set(key, value);
    }
    return HBCreate<HBDictionary>(std::move(table));
}

HBRef<HBDictionary> HBDictionaryCreateCopy(const HBDictionary* dictionary)
{
    if (!HBCast<HBMutableDictionary>(dictionary))
        return const_cast<HBDictionary*>(dictionary);
    return HBCreate<HBDictionary>(tableOf(dictionary));
}

HBRef<HBArray> HBDictionaryCreateKeyArray(const HBDictionary* dictionary)
{
    std::vector<HBRef<HBObject>> keys;
    keys.reserve(size_t(dictionary->count()));
    for (auto [key, value] : *dictionary)
        keys.push_back(key);
    return HBArrayCreateWithVector(std::move(keys));
}

HBRef<HBArray> HBDictionaryCreateValueArray(const HBDictionary* dictionary)
{
    std::vector<HBRef<HBObject>> values;
    values.reserve(size_t(dictionary->count()));
    for (auto [key, value] : *dictionary)
        values.push_back(value);
    return HBArrayCreateWithVector(std::move(values));
}

HBRef<HBMutableDictionary> HBMutableDictionaryCreate()
{
    return HBCreate<HBMutableDictionary>();
}

HBRef<HBMutableDictionary> HBDictionaryCreateMutableCopy(const HBDictionary* dictionary)
{
    return HBCreate<HBMutableDictionary>(tableOf(dictionary));
}

void HBMutableDictionary::set(HBObject* key, HBObject* value)
{
    if (!key)
        return;
    if (value)
        table.set(key, value);
    else
        table.remove(key);
}

bool HBMutableDictionary::setIfAbsent(HBObject* key, HBObject* value)
{
    if (!key || !value || contains(key))
        return false;
    table.set(key, value);
    return true;
}

bool HBMutableDictionary::remove(const HBObject* key)
{
    return key && table.remove(key);
}

void HBMutableDictionary::removeAll()
{
    table.clear();
}

void HBMutableDictionary::setAll(const HBDictionary* other)
{
    if (!other || other == this)
        return;
    for (auto [key, value] : *other)
        table.set(key, value);
}

static HBRef<HBObject> copyArray(HBArray* array)
{
    std::vector<HBRef<HBObject>> elements;
    elements.reserve(size_t(array->count()));
    for (HBObject* element : *array)
        elements.push_back(HBCreateDeepCopy(element));
    auto copy = HBArrayCreateWithVector(std::move(elements));
    if (HBCast<HBMutableArray>(array))
        return HBArrayCreateMutableCopy(copy);
    return copy;
}

static HBRef<HBObject> copyDictionary(HBDictionary* dictionary)
{
    auto copy = HBMutableDictionaryCreate();
    for (auto [key, value] : *dictionary) {
        auto keyCopy = HBCreateDeepCopy(key);
        copy->set(keyCopy, HBCreateDeepCopy(value));
    }
    if (HBCast<HBMutableDictionary>(dictionary))
        return copy;
    return HBDictionaryCreateCopy(copy);
}

static HBRef<HBObject> copySet(HBSet* set)
{
    auto copy = HBMutableSetCreate();
    for (HBObject* member : *set) {
        auto memberCopy = HBCreateDeepCopy(member);
        copy->add(memberCopy);
    }
    if (HBCast<HBMutableSet>(set))
        return copy;
    return HBSetCreateCopy(copy);
}

HBRef<HBObject> HBCreateDeepCopy(HBObject* object)
{
    if (auto array = HBCast<HBArray>(object))
        return copyArray(array);
    if (auto dictionary = HBCast<HBDictionary>(object))
        return copyDictionary(dictionary);
    if (auto set = HBCast<HBSet>(object))
        return copySet(set);
    if (auto text = HBCast<HBMutableString>(object))
        return HBMutableStringCreate(text->text());
    return object;
}
