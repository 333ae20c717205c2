#include "Host/Base/HBArray.h"
#include "Host/Base/HBDate.h"
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBPropertyListInternal.h"

#include <bit>

// What is shared is written at each of its places, so a few arrays that hold each other many times
// could fill any memory. So many bytes may be written again; a value counts with what writing it
// takes.
static constexpr double kMaximumWrittenAgain = 1 << 30;
static constexpr double kBytesForValue = 64;

namespace {

// Finds out whether a list can be written and read again, looking into each array once.
class Inspector {
public:
    const char* findFailure(const HBObject* list);

private:
    struct Extent {
        double bytes = kBytesForValue; // more than 64 bits could count
        uint32_t height = 0;           // levels of arrays and dictionaries
    };

    Extent measure(const HBObject* object, uint32_t depth);
    void addElements(const HBObject* object, uint32_t depth, Extent& extent);

    HBTable<const HBObject*, Extent> extents; // of what is written at each of its places
    double bytes = 0;                         // if each were written once
    const char* failure = nullptr;
};

class Writer {
public:
    explicit Writer(const HBPropertyListSink& sink)
        : sink(sink)
    {
    }
    void write(const HBObject* list);
    const char* failure = nullptr;

private:
    void fail(const char* reason) { failure = failure ? failure : reason; }

    uint32_t add(const HBObject* object);
    uint32_t* placeOf(const HBObject* object);
    void addElements(const HBArray* array);
    void addEntries(const HBDictionary* dictionary);

    uint64_t position() const { return given + bytes.size(); }
    void flush();
    void putBytes(const void* piece, size_t length);
    void put(uint64_t value, size_t length);
    void putInteger(uint64_t value);
    void putMarker(uint8_t kind, size_t length);
    void putObject(const HBObject* object);
    void putNumber(const HBNumber* number);
    void putText(const HBString* text);
    void putReferences(uint8_t kind, size_t length, size_t count);

    std::vector<const HBObject*> objects; // by number
    std::vector<uint32_t> references;     // of all arrays and dictionaries in the objects' order
    size_t nextReference = 0;
    size_t referenceSize = 0;

    const HBPropertyListSink& sink;
    std::string bytes;  // that the sink hasn't got yet
    uint64_t given = 0; // how many it has
    bool isStopped = false;

    // The numbers + 1 of what is written once; floats and doubles by their bits.
    HBTable<const HBObject*, uint32_t, HBObjectsByValue> texts;
    HBTable<uint64_t, uint32_t> integers, floats, doubles;
    uint32_t emptyArray = 0, emptyDictionary = 0;
};

} // namespace

const char* Inspector::findFailure(const HBObject* list)
{
    double unfolded = measure(list, 0).bytes;
    if (!failure && unfolded - bytes > kMaximumWrittenAgain)
        failure = "it unfolds to too many values";
    return failure;
}

Inspector::Extent Inspector::measure(const HBObject* object, uint32_t depth)
{
    Extent extent;
    auto data = HBCast<HBData>(object);
    bool hasElements = !data && (HBCast<HBArray>(object) || HBCast<HBDictionary>(object));
    if (!data && !hasElements) {
        bytes += extent.bytes;
        return extent;
    }
    if (const Extent* known = extents.find(object)) {
        extent = *known;
    } else {
        extent.bytes += data ? double(data->length()) : 0;
        bytes += extent.bytes;
        extent.height = hasElements;
        if (hasElements && depth < kHBPropertyListMaximumDepth) // an array may be inside itself
            addElements(object, depth + 1, extent);
        extents.set(object, extent);
    }
    if (depth + extent.height > kHBPropertyListMaximumDepth)
        failure = kHBPropertyListTooDeep;
    return extent;
}

void Inspector::addElements(const HBObject* object, uint32_t depth, Extent& extent)
{
    auto add = [&](const HBObject* element) {
        if (failure)
            return;
        Extent inner = measure(element, depth);
        extent.bytes += inner.bytes;
        extent.height = std::max(extent.height, inner.height + 1);
    };
    if (auto array = HBCast<HBArray>(object)) {
        for (const HBObject* element : *array)
            add(element);
    } else {
        for (auto [key, value] : *HBCast<HBDictionary>(object)) {
            add(key);
            add(value);
        }
    }
}

static size_t sizeOfInteger(uint64_t value)
{
    return value <= UINT8_MAX ? 1 : value <= UINT16_MAX ? 2 : value <= UINT32_MAX ? 4 : 8;
}

void Writer::write(const HBObject* list)
{
    failure = Inspector().findFailure(list);
    if (!failure)
        add(list);
    if (failure)
        return;
    bytes = kHBPropertyListMagic;
    referenceSize = sizeOfInteger(objects.size() - 1);
    std::vector<uint64_t> offsets;
    offsets.reserve(objects.size());
    for (const HBObject* object : objects) {
        offsets.push_back(position());
        putObject(object);
        if (failure || isStopped)
            return;
    }

    uint64_t start = position();
    size_t offsetSize = sizeOfInteger(offsets.back());
    for (uint64_t offset : offsets)
        put(offset, offsetSize);
    put(offsetSize, 7);
    put(referenceSize, 1);
    put(objects.size(), 8);
    put(0, 8);
    put(start, 8);
    flush();
}

void Writer::flush()
{
    given += bytes.size();
    isStopped = isStopped || !sink(bytes.data(), int64_t(bytes.size()));
    bytes.clear();
}

// What is large goes to the sink from where it lies.
void Writer::putBytes(const void* piece, size_t length)
{
    static constexpr size_t kLarge = 4096, kBufferSize = 1 << 16;
    if (length >= kLarge || bytes.size() >= kBufferSize)
        flush();
    if (length < kLarge) {
        bytes.append(static_cast<const char*>(piece), length);
        return;
    }
    given += length;
    isStopped = isStopped || !sink(piece, int64_t(length));
}

// Gives the object and what is inside their numbers, depth first.
uint32_t Writer::add(const HBObject* object)
{
    if (objects.size() == UINT32_MAX)
        fail("it holds too many values");
    uint32_t* place = placeOf(object);
    if (failure || (place && *place))
        return place ? *place - 1 : 0;

    auto number = uint32_t(objects.size());
    objects.push_back(object);
    if (place)
        *place = number + 1;
    if (auto array = HBCast<HBArray>(object))
        addElements(array);
    else if (auto dictionary = HBCast<HBDictionary>(object))
        addEntries(dictionary);
    return number;
}

// Where the number of an equal object is kept; null for what is written each time.
uint32_t* Writer::placeOf(const HBObject* object)
{
    if (HBCast<HBString>(object))
        return &texts[object];
    if (auto number = HBCast<HBNumber>(object)) {
        if (number->isInteger())
            return &integers[uint64_t(number->integer())];
        auto& table = number->numberType() == kHBNumberTypeFloat ? floats : doubles;
        return &table[std::bit_cast<uint64_t>(number->doubleValue())];
    }
    if (auto array = HBCast<HBArray>(object))
        return array->count() ? nullptr : &emptyArray;
    if (auto dictionary = HBCast<HBDictionary>(object))
        return dictionary->count() ? nullptr : &emptyDictionary;
    return nullptr;
}

void Writer::addElements(const HBArray* array)
{
    size_t at = references.size();
    references.resize(at + size_t(array->count()));
    for (const HBObject* element : *array) {
        uint32_t number = add(element);
        references[at++] = number;
    }
}

void Writer::addEntries(const HBDictionary* dictionary)
{
    auto count = size_t(dictionary->count());
    size_t at = references.size();
    references.resize(at + 2 * count);
    for (auto [key, value] : *dictionary) {
        if (!HBCast<HBString>(key))
            fail(kHBPropertyListKeyIsNoText);
        uint32_t number = add(key);
        references[at++] = number;
    }
    for (auto [key, value] : *dictionary) {
        uint32_t number = add(value);
        references[at++] = number;
    }
}

void Writer::put(uint64_t value, size_t length)
{
    uint64_t word = __builtin_bswap64(value);
    putBytes(reinterpret_cast<const char*>(&word) + 8 - length, length);
}

void Writer::putInteger(uint64_t value)
{
    size_t length = sizeOfInteger(value);
    put(kHBPropertyListInteger + uint8_t(std::countr_zero(length)), 1);
    put(value, length);
}

void Writer::putMarker(uint8_t kind, size_t length)
{
    put(kind | std::min<size_t>(length, 0x0F), 1);
    if (length >= 0x0F)
        putInteger(length);
}

void Writer::putObject(const HBObject* object)
{
    if (auto text = HBCast<HBString>(object)) {
        putText(text);
    } else if (auto number = HBCast<HBNumber>(object)) {
        putNumber(number);
    } else if (auto array = HBCast<HBArray>(object)) {
        putReferences(kHBPropertyListArray, size_t(array->count()), size_t(array->count()));
    } else if (auto dictionary = HBCast<HBDictionary>(object)) {
        putReferences(kHBPropertyListDictionary, size_t(dictionary->count()),
            2 * size_t(dictionary->count()));
    } else if (auto boolean = HBCast<HBBoolean>(object)) {
        put(boolean->value ? kHBPropertyListTrue : kHBPropertyListFalse, 1);
    } else if (auto date = HBCast<HBDate>(object)) {
        put(kHBPropertyListDate, 1);
        put(std::bit_cast<uint64_t>(date->seconds), 8);
    } else if (auto data = HBCast<HBData>(object)) {
        putMarker(kHBPropertyListData, size_t(data->length()));
        putBytes(data->bytes(), size_t(data->length()));
    } else {
        fail(kHBPropertyListUnknownKind);
    }
}

void Writer::putNumber(const HBNumber* number)
{
    if (number->isInteger()) {
        putInteger(uint64_t(number->integer()));
    } else if (number->numberType() == kHBNumberTypeFloat) {
        put(kHBPropertyListFloat, 1);
        put(std::bit_cast<uint32_t>(float(number->doubleValue())), 4);
    } else {
        put(kHBPropertyListDouble, 1);
        put(std::bit_cast<uint64_t>(number->doubleValue()), 8);
    }
}

void Writer::putText(const HBString* text)
{
    putMarker(
        text->isASCII() ? kHBPropertyListASCII : kHBPropertyListUTF16, size_t(text->length()));
    if (text->isASCII()) {
        putBytes(text->utf8(), text->text().size());
        return;
    }
    for (char16_t unit : text->utf16())
        put(unit, 2);
}

void Writer::putReferences(uint8_t kind, size_t length, size_t count)
{
    putMarker(kind, length);
    for (size_t i = 0; i < count; i++)
        put(references[nextReference++], referenceSize);
}

const char* HBPropertyListWriteBinary(const HBObject* list, const HBPropertyListSink& sink)
{
    Writer writer(sink);
    writer.write(list);
    return writer.failure;
}
