#pragma once

#include "Host/Base/HBObject.h"

#include <cstddef>
#include <cstdint>
#include <span>

extern HBClass kHBDataClass;
extern HBClass kHBMutableDataClass;

// Bytes, equal by content. Those of an immutable object never move; all but slices are aligned
// to 16.
struct HBData : HBObject {
    static constexpr HBClass& kClass = kHBDataClass;

    const uint8_t* bytes() const { return memory; }
    int64_t length() const { return size; }
    std::span<const uint8_t> span() const { return {memory, size_t(size)}; }

protected:
    friend HBRef<HBData> HBDataCreateSlice(HBData*, int64_t, int64_t);
    friend HBRef<HBData> HBDataCreateCopy(const HBData*);

    HBData() = default;
    HBData(uint8_t* memory, int64_t size, HBData* owner)
        : memory(memory)
        , size(size)
        , owner(owner)
    {
    }
    ~HBData();

    uint8_t* memory = nullptr;
    int64_t size = 0;
    HBRef<HBData> owner; // of a slice; without one the memory is ours
};

// Null when the memory can't be had or a length is below 0.
HBRef<HBData> HBDataCreate(const void* bytes, int64_t length); // copies
// The block belongs to the data from here on, whatever the result, and is freed with free().
HBRef<HBData> HBDataCreateTakingOver(void* mallocBlock, int64_t length);
// Keeps the whole; one that is mutable is copied from. Null when the range lies outside.
HBRef<HBData> HBDataCreateSlice(HBData* whole, int64_t offset, int64_t length);
HBRef<HBData> HBDataCreateCopy(const HBData* data); // the same object when immutable and no slice

struct HBMutableData : HBData {
    static constexpr HBClass& kClass = kHBMutableDataClass;

    uint8_t* mutableBytes() { return memory; } // valid until the length changes
    bool setLength(int64_t length); // grows with zeros; false: no memory, nothing changed
    bool append(const void* bytes, int64_t length);
    bool append(const HBData* data) { return append(data->bytes(), data->length()); }
    template <class T> bool appendValue(T value) { return append(&value, sizeof value); }

protected:
    HBMutableData() = default;

private:
    friend HBRef<HBMutableData> HBMutableDataCreate(int64_t);
    friend HBRef<HBData> HBDataCreateTakingOver(HBMutableData*);
    bool reserve(int64_t length);

    int64_t capacity = 0;
};

HBRef<HBMutableData> HBMutableDataCreate(int64_t length = 0); // zeros; null when it can't be had
HBRef<HBMutableData> HBDataCreateMutableCopy(const HBData* data);
HBRef<HBData> HBDataCreateTakingOver(HBMutableData* data); // its bytes; it is empty then
