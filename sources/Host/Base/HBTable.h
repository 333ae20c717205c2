#pragma once

#include "Host/Base/HBObject.h"

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// How keys are compared. HBByValue serves numbers, texts and bare addresses, HBObjectsByValue keys
// that are objects.
struct HBByValue {
    template <class Key> static size_t hash(const Key& key)
    {
        if constexpr (std::is_pointer_v<Key>)
            return mix(reinterpret_cast<uintptr_t>(key));
        else if constexpr (std::is_integral_v<Key> || std::is_enum_v<Key>)
            return mix(uint64_t(key));
        else
            return std::hash<Key>{}(key);
    }
    template <class A, class B> static bool equal(const A& a, const B& b) { return a == b; }

    static size_t mix(uint64_t bits)
    {
        bits *= 0x9E3779B97F4A7C15;
        return bits ^ bits >> 32;
    }
};

struct HBObjectsByValue {
    static size_t hash(const HBObject* key) { return HBHash(key); }
    static bool equal(const HBObject* a, const HBObject* b) { return a == b || HBEqual(a, b); }
};

// Keys and values in order of insertion: the one table behind dictionaries and sets, and for use
// inside a source file. It keeps only what is an HBRef. Up to eight entries it has no hash index.
template <class Key, class Value, class Comparison = HBByValue> class HBTable {
    struct Slot {
        Key key;
        Value value;
        size_t hash;
        bool live;
    };

public:
    // Null when the key is absent; a stored null or 0 is not "absent".
    template <class K> Value* find(const K& key)
    {
        int64_t at = locate(key, Comparison::hash(key));
        return at < 0 ? nullptr : &slots[at].value;
    }
    template <class K> const Value* find(const K& key) const
    {
        return const_cast<HBTable*>(this)->find(key);
    }
    // The stored key that equals the given one, or an empty one.
    template <class K> Key findKey(const K& key) const
    {
        int64_t at = locate(key, Comparison::hash(key));
        return at < 0 ? Key{} : slots[at].key;
    }
    template <class K> Value get(const K& key, Value absent = {}) const
    {
        const Value* value = find(key);
        return value ? *value : absent;
    }
    template <class K> bool contains(const K& key) const { return find(key) != nullptr; }

    // The value under the key, made when it is absent. Valid until the next change of the table.
    Value& operator[](const Key& key)
    {
        size_t hash = Comparison::hash(key);
        int64_t at = locate(key, hash);
        return at < 0 ? append(key, {}, hash) : slots[at].value;
    }

    // A replaced value keeps the key's place and its first key. True when the key is new.
    bool set(const Key& key, Value value)
    {
        size_t hash = Comparison::hash(key);
        int64_t at = locate(key, hash);
        if (at < 0) {
            append(key, std::move(value), hash);
            return true;
        }
        std::swap(slots[at].value, value);
        return false;
    }

    template <class K> bool remove(const K& key)
    {
        int64_t at = locate(key, Comparison::hash(key));
        if (at < 0)
            return false;
        Key oldKey = std::exchange(slots[at].key, Key{});
        [[maybe_unused]] Value oldValue = std::exchange(slots[at].value, Value{});
        slots[at].live = false;
        liveCount--;
        if (slots.size() > 8 && liveCount < slots.size() / 2)
            compact();
        return true;
    }

    void clear()
    {
        std::vector<Slot> old;
        old.swap(slots);
        index.clear();
        liveCount = 0;
    }

    size_t size() const { return liveCount; }
    bool empty() const { return !liveCount; }

    // for (auto& [key, value] : table). The table must not change meanwhile.
    struct Entry {
        const Key& key;
        Value& value;
    };
    class Iterator {
    public:
        Iterator(Slot* slot, Slot* end)
            : slot(slot)
            , end(end)
        {
            skip();
        }
        Entry operator*() const { return {slot->key, slot->value}; }
        Iterator& operator++()
        {
            slot++;
            skip();
            return *this;
        }
        bool operator==(const Iterator& other) const { return slot == other.slot; }

    private:
        void skip()
        {
            while (slot != end && !slot->live)
                slot++;
        }
        Slot* slot;
        Slot* end;
    };
    Iterator begin() const { return {first(), first() + slots.size()}; }
    Iterator end() const { return {first() + slots.size(), first() + slots.size()}; }

private:
    static constexpr size_t kUnindexed = 8;

    Slot* first() const { return const_cast<Slot*>(slots.data()); }

    template <class K> int64_t locate(const K& key, size_t hash) const
    {
        if (index.empty()) {
            for (size_t i = 0; i < slots.size(); i++) {
                if (slots[i].live && slots[i].hash == hash && Comparison::equal(slots[i].key, key))
                    return int64_t(i);
            }
            return -1;
        }
        size_t mask = index.size() - 1;
        for (size_t at = hash & mask; index[at]; at = (at + 1) & mask) {
            const Slot& slot = slots[index[at] - 1];
            if (slot.live && slot.hash == hash && Comparison::equal(slot.key, key))
                return int64_t(index[at]) - 1;
        }
        return -1;
    }

    Value& append(const Key& key, Value value, size_t hash)
    {
        slots.push_back({key, std::move(value), hash, true});
        liveCount++;
        if (slots.size() * 2 > index.size() && slots.size() > kUnindexed)
            rebuildIndex();
        else if (!index.empty())
            enter(slots.size() - 1);
        return slots.back().value;
    }

    void compact()
    {
        std::erase_if(slots, [](const Slot& slot) { return !slot.live; });
        rebuildIndex();
    }

    void rebuildIndex()
    {
        index.clear();
        if (slots.size() <= kUnindexed)
            return;
        size_t size = 32;
        while (size < slots.size() * 4)
            size *= 2;
        index.resize(size);
        for (size_t i = 0; i < slots.size(); i++)
            enter(i);
    }

    void enter(size_t slot)
    {
        size_t mask = index.size() - 1;
        size_t at = slots[slot].hash & mask;
        while (index[at])
            at = (at + 1) & mask;
        index[at] = uint32_t(slot + 1);
    }

    std::vector<Slot> slots;
    std::vector<uint32_t> index; // slot number + 1; 0 is free
    size_t liveCount = 0;
};
