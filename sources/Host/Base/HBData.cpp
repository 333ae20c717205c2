#include "Host/Base/HBData.h"

#include "Host/Base/HBString.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <memory>

static bool equalData(const HBObject* a, const HBObject* b)
{
    auto first = static_cast<const HBData*>(a);
    auto second = static_cast<const HBData*>(b);
    return first->length() == second->length()
        && (first->bytes() == second->bytes() || !first->length()
            || !std::memcmp(first->bytes(), second->bytes(), size_t(first->length())));
}

// The length and the beginning tell images and vertex arrays of many megabytes apart.
static size_t hashData(const HBObject* object)
{
    auto bytes = static_cast<const HBData*>(object)->span();
    auto text = reinterpret_cast<const char*>(bytes.data());
    return HBHashBytes(text, std::min<size_t>(bytes.size(), 1024)) + bytes.size();
}

constinit HBClass kHBDataClass{.name = "HBData", .equal = equalData, .hash = hashData};
constinit HBClass kHBMutableDataClass{.name = "HBMutableData", .base = &kHBDataClass};

HBData::~HBData()
{
    if (!owner)
        std::free(memory);
}

HBRef<HBData> HBDataCreate(const void* bytes, int64_t length)
{
    void* block = length > 0 ? std::malloc(size_t(length)) : nullptr;
    if (length < 0 || (length && !block))
        return nullptr;
    if (length)
        std::memcpy(block, bytes, size_t(length));
    return HBDataCreateTakingOver(block, length);
}

HBRef<HBData> HBDataCreateTakingOver(void* mallocBlock, int64_t length)
{
    std::unique_ptr<void, void (*)(void*)> block(mallocBlock, std::free);
    if (length < 0 || (length && !block))
        return nullptr;
    auto data = HBCreate<HBData>(static_cast<uint8_t*>(block.get()), length, nullptr);
    (void)block.release();
    return data;
}

HBRef<HBData> HBDataCreateSlice(HBData* whole, int64_t offset, int64_t length)
{
    if (offset < 0 || length < 0 || offset > whole->length() - length)
        return nullptr;
    if (HBCast<HBMutableData>(whole))
        return HBDataCreate(whole->bytes() + offset, length);
    HBData* owner = whole->owner ? whole->owner.get() : whole;
    return HBCreate<HBData>(whole->memory + offset, length, owner);
}

HBRef<HBData> HBDataCreateCopy(const HBData* data)
{
    if (!data->owner && !HBCast<HBMutableData>(data))
        return const_cast<HBData*>(data);
    return HBDataCreate(data->bytes(), data->length());
}

// Not inlined, since GCC then takes append() for a use of the old block.
[[gnu::noinline]] bool HBMutableData::reserve(int64_t length)
{
    if (length <= capacity)
        return true;
    int64_t wanted = std::max(length, capacity + capacity / 2);
    void* block = std::realloc(memory, size_t(wanted));
    if (!block)
        return false;
    memory = static_cast<uint8_t*>(block);
    capacity = wanted;
    return true;
}

bool HBMutableData::setLength(int64_t length)
{
    if (length < 0 || !reserve(length))
        return false;
    if (length > size)
        std::memset(memory + size, 0, size_t(length - size));
    size = length;
    return true;
}

bool HBMutableData::append(const void* bytes, int64_t length)
{
    int64_t end;
    if (length < 0 || __builtin_add_overflow(size, length, &end))
        return false;
    if (!length)
        return true;
    // The bytes may be our own, which growing moves.
    auto source = static_cast<const uint8_t*>(bytes);
    bool own = std::less_equal<>()(static_cast<const uint8_t*>(memory), source)
        && std::less<>()(source, static_cast<const uint8_t*>(memory) + size);
    int64_t ownOffset = own ? source - memory : 0;
    if (!reserve(end))
        return false;
    std::memmove(memory + size, own ? memory + ownOffset : source, size_t(length));
    size = end;
    return true;
}

HBRef<HBMutableData> HBMutableDataCreate(int64_t length)
{
    void* block =
        length > 0 ? std::calloc(size_t(length), 1) : nullptr; // knows what is zero already
    if (length < 0 || (length && !block))
        return nullptr;
    auto data = HBCreate<HBMutableData>();
    data->memory = static_cast<uint8_t*>(block);
    data->size = data->capacity = length;
    return data;
}

HBRef<HBMutableData> HBDataCreateMutableCopy(const HBData* data)
{
    auto copy = HBCreate<HBMutableData>();
    return copy->append(data) ? copy : nullptr;
}

// What it had in reserve stays behind the bytes: pages that nobody touches cost nothing.
HBRef<HBData> HBDataCreateTakingOver(HBMutableData* data)
{
    data->capacity = 0;
    return HBDataCreateTakingOver(
        std::exchange(data->memory, nullptr), std::exchange(data->size, 0));
}
