#pragma once

#include "Host/Base/HBString.h"
#include "Host/Base/HBTable.h"

#include <initializer_list>

struct HBArray;

extern HBClass kHBDictionaryClass;
extern HBClass kHBMutableDictionaryClass;

// Objects under objects, in order of insertion. Keys are found by equality: text, data and URLs by
// value, runtime objects by identity. Immutable unless it is an HBMutableDictionary.
struct HBDictionary : HBObject {
    static constexpr HBClass& kClass = kHBDictionaryClass;

    int64_t count() const { return int64_t(table.size()); }
    HBObject* get(const HBObject* key) const;
    // Null also when the value is of another type.
    template <class T> T* get(const HBObject* key) const { return HBCast<T>(get(key)); }
    bool contains(const HBObject* key) const { return get(key) != nullptr; }

    // for (auto [key, value] : *dictionary). Code that calls out walks HBDictionaryCreateCopy
    // instead.
    using Table = HBTable<HBRef<HBObject>, HBRef<HBObject>, HBObjectsByValue>;
    class Iterator {
    public:
        explicit Iterator(Table::Iterator at)
            : at(at)
        {
        }
        std::pair<HBObject*, HBObject*> operator*() const
        {
            auto entry = *at;
            return {entry.key.get(), entry.value.get()};
        }
        Iterator& operator++()
        {
            ++at;
            return *this;
        }
        bool operator==(const Iterator& other) const { return at == other.at; }

    private:
        Table::Iterator at;
    };
    Iterator begin() const { return Iterator(table.begin()); }
    Iterator end() const { return Iterator(table.end()); }

protected:
    friend HBRef<HBDictionary> HBDictionaryCreateCopy(const HBDictionary*);
    friend struct HBMutableDictionary;

    explicit HBDictionary(Table table = {})
        : table(std::move(table))
    {
    }

    Table table;
};

using HBKeyAndValue = std::pair<HBRef<HBObject>, HBRef<HBObject>>;

// Pairs with a null are left out.
HBRef<HBDictionary> HBDictionaryCreate(std::initializer_list<HBKeyAndValue> entries = {});

// Copies share keys and values. That of an immutable dictionary is the dictionary itself.
HBRef<HBDictionary> HBDictionaryCreateCopy(const HBDictionary* dictionary);

// In one parallel order.
HBRef<HBArray> HBDictionaryCreateKeyArray(const HBDictionary* dictionary);
HBRef<HBArray> HBDictionaryCreateValueArray(const HBDictionary* dictionary);

struct HBMutableDictionary : HBDictionary {
    static constexpr HBClass& kClass = kHBMutableDictionaryClass;

    // Keeps the key object it is given. Null as value removes the key; a replaced value keeps the
    // key's place in the order.
    void set(HBObject* key, HBObject* value);
    template <class T> void set(HBObject* key, const HBRef<T>& value)
    {
        set(key, static_cast<HBObject*>(value.get()));
    }
    bool setIfAbsent(HBObject* key, HBObject* value);
    bool remove(const HBObject* key);
    void removeAll();
    void setAll(const HBDictionary* other);

protected:
    using HBDictionary::HBDictionary;
};

HBRef<HBMutableDictionary> HBMutableDictionaryCreate();
HBRef<HBMutableDictionary> HBDictionaryCreateMutableCopy(const HBDictionary* dictionary);

// Also copies the collections and texts inside; the copies of mutable ones are mutable.
HBRef<HBObject> HBCreateDeepCopy(HBObject* object);
