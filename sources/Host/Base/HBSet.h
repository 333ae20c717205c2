#pragma once

#include "Host/Base/HBTable.h"

extern HBClass kHBSetClass;
extern HBClass kHBMutableSetClass;

struct HBArray;

// Objects that differ by equality, in order of insertion. Immutable unless it is an HBMutableSet.
struct HBSet : HBObject {
    static constexpr HBClass& kClass = kHBSetClass;

    int64_t count() const { return int64_t(table.size()); }
    bool contains(const HBObject* member) const { return this->member(member) != nullptr; }
    HBObject* member(const HBObject* equal) const; // the one that is in the set, or null

    // for (HBObject* member : *set). Code that calls out walks HBSetCreateArray instead.
    using Table = HBTable<HBRef<HBObject>, HBNothing, HBObjectsByValue>;
    class Iterator {
    public:
        explicit Iterator(Table::Iterator at)
            : at(at)
        {
        }
        HBObject* operator*() const { return (*at).key.get(); }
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
    explicit HBSet(Table table = {})
        : table(std::move(table))
    {
    }

    Table table;
};

HBRef<HBSet> HBSetCreateWithArray(const HBArray* members);
HBRef<HBSet> HBSetCreateCopy(const HBSet* set);
HBRef<HBArray> HBSetCreateArray(const HBSet* set);

struct HBMutableSet : HBSet {
    static constexpr HBClass& kClass = kHBMutableSetClass;

    bool add(HBObject* member); // true when it was not there; null does nothing
    bool remove(const HBObject* member);
    void removeAll();

protected:
    using HBSet::HBSet;
};

HBRef<HBMutableSet> HBMutableSetCreate();
HBRef<HBMutableSet> HBSetCreateMutableCopy(const HBSet* set);
