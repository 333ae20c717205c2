#pragma once

#include "Host/Base/HBString.h"

#include <bit>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string_view>
#include <type_traits>
#include <utility>

// How keys are compared. HBByValue serves numbers, texts and bare addresses (and HBRefs, by
// address), HBObjectsByValue keys that are objects. Near keys may have near hashes.
struct HBByValue {
    template <class Key> static size_t hash(const Key& key)
    {
        if constexpr (std::is_integral_v<Key> || std::is_enum_v<Key>)
            return size_t(key);
        else if constexpr (std::is_convertible_v<const Key&, std::string_view>)
            return hashText(key);
        else if constexpr (std::is_convertible_v<const Key&, const void*>)
            return reinterpret_cast<size_t>(static_cast<const void*>(key)) >> 4;
        else
            return std::hash<Key>{}(key);
    }
    template <class A, class B> static bool equal(const A& a, const B& b) { return a == b; }

    // For the hashes of types that are numbers inside.
    static size_t mix(uint64_t bits)
    {
        bits *= 0x9E3779B97F4A7C15;
        return bits ^ bits >> 32;
    }

private:
    static size_t hashText(std::string_view text) { return HBHashBytes(text.data(), text.size()); }
};

struct HBObjectsByValue {
    static size_t hash(const HBObject* key)
    {
        if (isText(key))
            return HBStringGetHash(static_cast<const HBString*>(key));
        return HBIsComparedByValue(key) ? HBHash(key) : HBByValue::hash(key);
    }
    static bool equal(const HBObject* a, const HBObject* b)
    {
        if (a == b)
            return true;
        if (!isText(a) || !isText(b))
            return HBEqual(a, b);
        return static_cast<const HBString*>(a)->equals(static_cast<const HBString*>(b));
    }

    // A small table looks for the same object first, and for an equal one only where there can be
    // any.
    static bool identical(const HBObject* a, const HBObject* b) { return a == b; }
    static bool canEqualAnother(const HBObject* key) { return HBIsComparedByValue(key); }

private:
    // Most keys are immutable texts. They need no look at their type's record.
    static bool isText(const HBObject* key) { return key->typeID() == kHBStringTypeID; }
};

struct HBNothing { }; // the value in a table that is a set

// Keys and values in order of insertion: the one table behind dictionaries and sets, and for use
// inside a source file. It keeps only what is an HBRef. All of it is one block of memory:
//
//   | slots: key, value | up to here for 8 entries and fewer | index | which slots are holes |
//
// Removing leaves a hole in the order, which goes when the block is next rebuilt.
template <class Key, class Value = HBNothing, class Comparison = HBByValue> class HBTable {
    struct Slot {
        Key key;
        [[no_unique_address]] Value value;
    };
    struct IndexEntry {
        uint32_t hash;
        uint32_t slot; // its number + 1, or 0
    };
    static constexpr IndexEntry kLeft{1, 0}; // unlike a free one it may have been passed

public:
    HBTable() = default;
    HBTable(HBTable&& other) noexcept { swap(other); }
    HBTable(const HBTable& other)
    {
        reserve(other.size());
        for (auto [key, value] : other)
            append(key, value, hashOf(key));
    }
    HBTable& operator=(HBTable other) noexcept
    {
        swap(other);
        return *this;
    }
    ~HBTable()
    {
        for (uint32_t i = next(0); i < used; i = next(i + 1))
            slots[i].~Slot();
        HBFreeBlock(slots, capacity * sizeof(Slot) + indexSize(capacity));
    }

    void swap(HBTable& other) noexcept
    {
        std::swap(slots, other.slots);
        std::swap(used, other.used);
        std::swap(capacity, other.capacity);
    }

    // Null when the key is absent; a stored null or 0 is not "absent".
    template <class K> Value* find(const K& key)
    {
        Slot* slot = locate(key);
        return slot ? &slot->value : nullptr;
    }
    template <class K> const Value* find(const K& key) const
    {
        return const_cast<HBTable*>(this)->find(key);
    }
    // The key as it is stored.
    template <class K> const Key* findKey(const K& key) const
    {
        const Slot* slot = const_cast<HBTable*>(this)->locate(key);
        return slot ? &slot->key : nullptr;
    }
    template <class K> Value get(const K& key, Value absent = {}) const
    {
        const Value* value = find(key);
        return value ? *value : absent;
    }
    template <class K> bool contains(const K& key) const { return find(key) != nullptr; }

    // The value under the key, made when it is absent. Valid until the next change of the table.
    template <class K = Key> Value& operator[](const K& key)
    {
        uint32_t hash = hashOf(key);
        Slot* slot = locate(key, hash);
        return slot ? slot->value : append(key, Value{}, hash);
    }

    // A replaced value keeps the key's place and its first key. True when the key is new.
    template <class K = Key> bool set(const K& key, Value value = {})
    {
        uint32_t hash = hashOf(key);
        if (Slot* slot = locate(key, hash)) {
            std::swap(slot->value, value);
            return false;
        }
        append(key, std::move(value), hash);
        return true;
    }

    template <class K> bool remove(const K& key)
    {
        Slot* slot = locate(key);
        if (!slot)
            return false;
        if (isIndexed())
            index().leave({hashOf(key), uint32_t(slot - slots) + 1});
        // Released at the end, since a finalizer may look at the table.
        [[maybe_unused]] Slot old = std::move(*slot);
        if (isIndexed())
            leaveHole(uint32_t(slot - slots));
        else
            closeUp(slot);
        return true;
    }

    void clear() { HBTable().swap(*this); }

    void reserve(size_t count)
    {
        if (count > capacity)
            rebuild(count);
    }

    size_t size() const { return used - (isIndexed() ? index().holeCount : 0); }
    bool empty() const { return !size(); }

    // for (auto [key, value] : table). The table must not change meanwhile.
    struct Entry {
        const Key& key;
        Value& value;
    };
    class Iterator {
    public:
        Iterator(const HBTable* table, uint32_t at)
            : table(table)
            , at(at)
        {
        }
        Entry operator*() const { return {table->slots[at].key, table->slots[at].value}; }
        Iterator& operator++()
        {
            at = table->next(at + 1);
            return *this;
        }
        bool operator==(const Iterator& other) const { return at == other.at; }

    private:
        const HBTable* table;
        uint32_t at;
    };
    Iterator begin() const { return {this, next(0)}; }
    Iterator end() const { return {this, used}; }

private:
    static constexpr uint32_t kMaximumUnindexed = 8;

    // Near keys have near places, which is kind to the processor's caches: objects that are made
    // one after the other are often looked up so. A key that finds its place taken goes far away,
    // since where many near keys meet, the next places are taken, too.
    struct Index {
        uint32_t mask;
        uint32_t shift; // the number of its bits
        uint64_t holeCount;

        IndexEntry* entries() { return reinterpret_cast<IndexEntry*>(this + 1); }
        uint64_t* holes() { return reinterpret_cast<uint64_t*>(entries() + mask + 1); }
        bool isHole(uint32_t slot) { return holes()[slot / 64] >> slot % 64 & 1; }

        uint32_t first(uint32_t hash) const { return (hash + (hash >> shift)) & mask; }
        uint32_t next(uint32_t at, uint32_t hash) const
        {
            return (at + (hash * 0x9E3779B1 >> 8 | 1)) & mask;
        }

        void enter(IndexEntry entry)
        {
            uint32_t at = first(entry.hash);
            while (entries()[at].slot)
                at = next(at, entry.hash);
            entries()[at] = entry;
        }

        void leave(IndexEntry entry)
        {
            uint32_t at = first(entry.hash);
            while (entries()[at].slot != entry.slot)
                at = next(at, entry.hash);
            entries()[at] = kLeft;
        }
    };

    bool isIndexed() const { return capacity > kMaximumUnindexed; }
    Index& index() const { return *reinterpret_cast<Index*>(slots + capacity); }

    // Looked-up keys may have another type; numbers and addresses first get that of the stored.
    template <class K> static decltype(auto) comparable(const K& key)
    {
        if constexpr (std::is_scalar_v<Key>)
            return static_cast<Key>(key);
        else
            return (key);
    }

    // 0 while nobody needs it.
    template <class K> uint32_t hashOf(const K& key) const
    {
        if (!isIndexed())
            return 0;
        size_t hash = Comparison::hash(comparable(key));
        return uint32_t(hash + (hash >> 32));
    }

    template <class K> Slot* locate(const K& key) { return locate(key, hashOf(key)); }

    template <class K> Slot* locate(const K& key, uint32_t hash)
    {
        return isIndexed() ? locateIndexed(comparable(key), hash)
                           : locateUnindexed(comparable(key));
    }

    template <class K> Slot* locateUnindexed(const K& key)
    {
        Slot* end = slots + used;
        if constexpr (requires { Comparison::identical(slots->key, key); }) {
            for (Slot* slot = slots; slot != end; slot++) {
                if (Comparison::identical(slot->key, key))
                    return slot;
            }
            if (!Comparison::canEqualAnother(key))
                return nullptr;
        }
        for (Slot* slot = slots; slot != end; slot++) {
            if (Comparison::equal(slot->key, key))
                return slot;
        }
        return nullptr;
    }

    template <class K> Slot* locateIndexed(const K& key, uint32_t hash)
    {
        Index& index = this->index();
        for (uint32_t at = index.first(hash);; at = index.next(at, hash)) {
            IndexEntry entry = index.entries()[at];
            if (!entry.slot && !entry.hash)
                return nullptr;
            if (entry.hash == hash && entry.slot
                && Comparison::equal(slots[entry.slot - 1].key, key))
                return &slots[entry.slot - 1];
        }
    }

    template <class K> Value& append(const K& key, Value value, uint32_t hash)
    {
        if (used == capacity) {
            rebuild(roomToGrow());
            hash = hashOf(key);
        }
        Slot* slot = new (slots + used) Slot{static_cast<Key>(key), std::move(value)};
        used++;
        if (isIndexed())
            index().enter({hash, used});
        return slot->value;
    }

    // 1, 4, 8, 16, 32, ... unless holes go: very many tables have one entry for good.
    size_t roomToGrow() const { return empty() ? 1 : size() == 1 ? 4 : size() + size() / 2 + 2; }

    void leaveHole(uint32_t slot)
    {
        slots[slot].~Slot();
        index().holes()[slot / 64] |= uint64_t(1) << slot % 64;
        index().holeCount++;
        if (size() < used / 2)
            rebuild(roomToGrow());
    }

    void closeUp(Slot* slot)
    {
        for (Slot* end = slots + --used; slot != end; slot++)
            *slot = std::move(slot[1]);
        slot->~Slot();
    }

    // The next slot from `slot` on that is no hole.
    uint32_t next(uint32_t slot) const
    {
        if (isIndexed() && index().holeCount) {
            while (slot < used && index().isHole(slot))
                slot++;
        }
        return slot;
    }

    void rebuild(size_t count)
    {
        HBTable old;
        swap(old);
        allocate(count);
        for (uint32_t i = old.next(0); i < old.used; i = old.next(i + 1))
            new (slots + used++) Slot(std::move(old.slots[i]));
        for (uint32_t i = 0; isIndexed() && i < used; i++)
            index().enter({hashOf(slots[i].key), i + 1});
    }

    static size_t indexSize(size_t capacity)
    {
        if (capacity <= kMaximumUnindexed)
            return 0;
        return sizeof(Index) + 2 * capacity * sizeof(IndexEntry) + (capacity + 63) / 64 * 8;
    }

    void allocate(size_t count)
    {
        if (count > kMaximumUnindexed)
            count = std::bit_ceil(count);
        static_assert(alignof(Slot) <= alignof(std::max_align_t));
        slots = static_cast<Slot*>(HBAllocateBlock(count * sizeof(Slot) + indexSize(count)));
        capacity = uint32_t(count);
        if (isIndexed()) {
            std::memset(static_cast<void*>(&index()), 0, indexSize(capacity));
            index().mask = 2 * capacity - 1;
            index().shift = uint32_t(std::bit_width(index().mask));
        }
    }

    Slot* slots = nullptr;
    uint32_t used = 0; // slots, with the holes
    uint32_t capacity = 0;
};
