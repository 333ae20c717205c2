/*
 * Turns a tree of objects into the binary form in two passes. The first, add, walks the tree depth
 * first, gives each object to be written a number and collects the references of arrays and
 * dictionaries. The second writes the objects by number and takes the references in the order in
 * which they were reserved, then adds the offsets and the trailer. Bytes pass through a buffer to
 * the sink. Depth, keys and repeated volume are checked in the first pass, before the sink gets
 * anything.
 */
#include "Host/Base/HBArray.h"
#include "Host/Base/HBDate.h"
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBPropertyListInternal.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>

// What is shared is written at each of its places, so a few arrays that hold each other many times
// could fill any memory: that may add this many bytes. Values and the references to them count with
// what they take while the list is made.
static constexpr int64_t kMaximumWrittenAgain = 1 << 30;
static constexpr int64_t kBytesForValue = 1024;
static constexpr int64_t kBytesForReference = 64;

namespace {

constexpr size_t kBufferSize = 1 << 16;

// Unknown has to be 0, since the table of kinds starts zeroed. Data, Array and Dictionary have to
// stay side by side, since isWrittenAgain tests them as a range.
enum class Kind : uint8_t { Unknown, Text, Number, Boolean, Date, Data, Array, Dictionary, Other };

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

    Kind kindOf(const HBObject* object);
    uint32_t add(const HBObject* object, uint32_t depth);
    bool isWrittenAgain(const HBObject* object, Kind kind);
    uint32_t* placeOf(const HBObject* object, Kind kind);
    void addElements(const HBArray* array, uint32_t depth);
    void addEntries(const HBDictionary* dictionary, uint32_t depth);

    uint64_t position() const { return given + used; }
    void flush();
    void putBytes(const void* piece, size_t length);
    void put(uint64_t value, size_t length);
    void putInteger(uint64_t value);
    void putMarker(uint8_t kind, size_t length);
    void putObject(const HBObject* object);
    void putNumber(const HBNumber* number);
    void putText(const HBString* text);
    void putReferences(uint8_t kind, size_t length, size_t count);

    Kind kinds[kHBFirstIdentityTypeID] = {}; // by type id, as far as they are known

    // Not retained, and counts are read again in the second pass, so the list has to stay alive
    // and unchanged until write returns.
    std::vector<const HBObject*> objects; // by number
    std::vector<uint32_t> references;     // of all arrays and dictionaries in the objects' order
    size_t nextReference = 0;
    // Known only after the first pass, since it depends on the highest number.
    size_t referenceSize = 0;

    const HBPropertyListSink& sink;
    // The 8 spare bytes are for put, which stores a whole word even where it counts fewer: with
    // 65535 bytes used, a single byte still touches the 8 from there on.
    std::unique_ptr<char[]> buffer{new char[kBufferSize + 8]}; // what the sink hasn't got yet
    size_t used = 0;
    uint64_t given = 0; // bytes that it has
    // The sink has answered false. That is no failure of the list, so it is kept apart.
    bool isStopped = false;

    // The numbers + 1 of what is written once; floats and doubles by their bits.
    HBTable<const HBObject*, uint32_t, HBObjectsByValue> texts;
    // One table for each type, because 1, 1.0f and 1.0 are written differently and must not share
    // a number. By bits, 0.0 and -0.0 stay distinct and a NaN finds itself again.
    HBTable<uint64_t, uint32_t> integers, floats, doubles;
    uint32_t emptyArray = 0, emptyDictionary = 0;

    HBTable<const HBObject*> shared; // what has been written and may come again
    uint32_t repetitions = 0;        // in how many such things we are
    int64_t writtenAgain = 0;        // bytes
};

} // namespace

// The fewest bytes of 1, 2, 4 or 8 that hold the value: 255 takes one, 256 two. A negative integer
// arrives as a huge unsigned one and so takes 8, the size that is read with a sign.
static size_t sizeOfInteger(uint64_t value)
{
    return value <= UINT8_MAX ? 1 : value <= UINT16_MAX ? 2 : value <= UINT32_MAX ? 4 : 8;
}

void Writer::write(const HBObject* list)
{
    // The list itself is numbered first, so it is object 0, which the trailer names as the top.
    add(list, 0);
    if (failure)
        return;
    putBytes(kHBPropertyListMagic.data(), kHBPropertyListMagic.size());
    // By the highest number, not the count: 256 objects still do with references of one byte.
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
    // Offsets grow with the numbers, so the last is the largest and its size does for all.
    size_t offsetSize = sizeOfInteger(offsets.back());
    for (uint64_t offset : offsets)
        put(offset, offsetSize);
    // Seven bytes for a number below 9 give the six zero bytes of the trailer and the size at
    // once.
    put(offsetSize, 7);
    put(referenceSize, 1);
    put(objects.size(), 8);
    put(0, 8);
    put(start, 8);
    flush();
}

void Writer::flush()
{
    given += used;
    // Once the sink has refused, it isn't called again; the buffer is emptied all the same, so
    // that later pieces still fit.
    isStopped = isStopped || !sink(buffer.get(), int64_t(used));
    used = 0;
}

// What is large goes to the sink from where it lies.
void Writer::putBytes(const void* piece, size_t length)
{
    static constexpr size_t kLarge = 4096;
    // A large piece also needs the flush, or it would overtake what is still in the buffer.
    if (used + std::min(length, kLarge) > kBufferSize || length >= kLarge)
        flush();
    if (length < kLarge) {
        std::copy_n(static_cast<const char*>(piece), length, buffer.get() + used);
        used += length;
        return;
    }
    given += length;
    isStopped = isStopped || !sink(piece, int64_t(length));
}

static Kind classify(const HBObject* object)
{
    return HBCast<HBString>(object)    ? Kind::Text
        : HBCast<HBNumber>(object)     ? Kind::Number
        : HBCast<HBBoolean>(object)    ? Kind::Boolean
        : HBCast<HBDate>(object)       ? Kind::Date
        : HBCast<HBData>(object)       ? Kind::Data
        : HBCast<HBArray>(object)      ? Kind::Array
        : HBCast<HBDictionary>(object) ? Kind::Dictionary
                                       : Kind::Other;
}

Kind Writer::kindOf(const HBObject* object)
{
    // Null and types beyond the table count as Other. As a key they fail in addEntries, elsewhere
    // in putObject.
    if (!object || object->typeID() >= std::size(kinds))
        return Kind::Other;
    Kind& kind = kinds[object->typeID()];
    if (kind == Kind::Unknown)
        kind = classify(object);
    return kind;
}

// Gives the object and what is inside their numbers, depth first.
uint32_t Writer::add(const HBObject* object, uint32_t depth)
{
    Kind kind = kindOf(object);
    bool hasElements = kind == Kind::Array || kind == Kind::Dictionary;
    // The outermost array has depth 0, so 2500 levels pass and the next one fails. This also ends
    // the walk of an array that holds itself.
    if (hasElements && depth == kHBPropertyListMaximumDepth)
        fail(kHBPropertyListTooDeep);
    // Leaves room for number + 1 in the tables, which would otherwise wrap to 0 and read as not
    // yet numbered.
    if (objects.size() == UINT32_MAX)
        fail("it holds too many values");
    uint32_t* place = placeOf(object, kind);
    if (failure || (place && *place))
        return place ? *place - 1 : 0;

    auto number = uint32_t(objects.size());
    objects.push_back(object);
    if (place)
        *place = number + 1;
    bool isAgain = isWrittenAgain(object, kind);
    // While this isn't 0, whatever gets a number lies inside something repeated and counts as
    // written again, even if it has only one holder itself.
    repetitions += isAgain;
    if (kind == Kind::Array)
        addElements(static_cast<const HBArray*>(object), depth + 1);
    else if (kind == Kind::Dictionary)
        addEntries(static_cast<const HBDictionary*>(object), depth + 1);
    repetitions -= isAgain;
    return number;
}

// What an object takes for itself beyond that, without the values to which it refers.
static int64_t bytesInside(const HBObject* object, Kind kind)
{
    if (kind == Kind::Data)
        return static_cast<const HBData*>(object)->length();
    if (kind == Kind::Array)
        return static_cast<const HBArray*>(object)->count() * kBytesForReference;
    // An entry has two references, to key and value: 10 entries count 10 * 2 * 64 = 1280 bytes.
    if (kind == Kind::Dictionary)
        return static_cast<const HBDictionary*>(object)->count() * 2 * kBytesForReference;
    return 0;
}

bool Writer::isWrittenAgain(const HBObject* object, Kind kind)
{
    // Something with a single holder can come again only along with that holder, which repetitions
    // covers. The kind is tested first, since the object may be null here.
    bool canRepeat = kind >= Kind::Data && kind <= Kind::Dictionary && object->retainCount() > 1;
    bool isAgain = canRepeat && !shared.set(object);
    if (isAgain || repetitions) {
        // A repeated array of 10 numbers counts 1024 + 10 * 64 = 1664 bytes; the numbers add
        // nothing more, as add finds them in their tables and returns before this.
        writtenAgain += kBytesForValue + bytesInside(object, kind);
        if (writtenAgain > kMaximumWrittenAgain)
            fail("it unfolds to too many values");
    }
    return isAgain;
}

// Where the number of an equal object is kept; null for what is written each time.
uint32_t* Writer::placeOf(const HBObject* object, Kind kind)
{
    if (kind == Kind::Text)
        return &texts[object];
    if (kind == Kind::Number) {
        auto number = static_cast<const HBNumber*>(object);
        if (number->isInteger())
            return &integers[uint64_t(number->integer())];
        auto& table = number->numberType() == kHBNumberTypeFloat ? floats : doubles;
        return &table[std::bit_cast<uint64_t>(number->doubleValue())];
    }
    // All empty arrays share one object; others are written at each place, without a search for
    // equal ones.
    if (kind == Kind::Array)
        return static_cast<const HBArray*>(object)->count() ? nullptr : &emptyArray;
    if (kind == Kind::Dictionary)
        return static_cast<const HBDictionary*>(object)->count() ? nullptr : &emptyDictionary;
    return nullptr;
}

void Writer::addElements(const HBArray* array, uint32_t depth)
{
    size_t at = references.size();
    // Reserved before the elements are added, so that the references of an array come before those
    // of the arrays inside it, as putReferences expects. For [[a], b] the numbers are 0 for the
    // whole, 1 for [a], 2 for a and 3 for b, and the references 1, 3, 2.
    references.resize(at + size_t(array->count()));
    for (const HBObject* element : *array) {
        // This may make the vector grow and move, so the place is looked up by index afterwards.
        uint32_t number = add(element, depth);
        references[at++] = number;
    }
}

void Writer::addEntries(const HBDictionary* dictionary, uint32_t depth)
{
    auto count = size_t(dictionary->count());
    size_t at = references.size();
    references.resize(at + 2 * count);
    for (auto [key, value] : *dictionary) {
        if (kindOf(key) != Kind::Text)
            fail(kHBPropertyListKeyIsNoText);
        uint32_t number = add(key, depth);
        references[at++] = number;
    }
    // A second walk, since the form wants all keys before the first value. Both walks have to give
    // the entries in the same order, or keys would get the wrong values.
    for (auto [key, value] : *dictionary) {
        uint32_t number = add(value, depth);
        references[at++] = number;
    }
}

// The last bytes of the number. A whole word is written, since that is quicker.
void Writer::put(uint64_t value, size_t length)
{
    if (used + length > kBufferSize)
        flush();
    // Moves the wanted bytes to the front: 0x1234 with length 2 is stored as 12 34 and six zeros,
    // which the next piece overwrites. The length has to be 1 to 8, as a shift by 64 is undefined.
    uint64_t word = __builtin_bswap64(value << (64 - 8 * length));
    std::memcpy(buffer.get() + used, &word, sizeof word);
    used += length;
}

void Writer::putInteger(uint64_t value)
{
    size_t length = sizeOfInteger(value);
    // The marker holds the exponent of the size: 300 takes two bytes, 2^1, and becomes 11 01 2C.
    put(kHBPropertyListInteger + uint8_t(std::countr_zero(length)), 1);
    put(value, length);
}

void Writer::putMarker(uint8_t kind, size_t length)
{
    // Up to 14 the length fits into the marker. A text of 20 ASCII characters begins with 5F 10
    // 14, the last two being the integer object.
    put(kind | std::min<size_t>(length, 0x0F), 1);
    if (length >= 0x0F)
        putInteger(length);
}

void Writer::putObject(const HBObject* object)
{
    switch (kindOf(object)) {
    case Kind::Text:
        return putText(static_cast<const HBString*>(object));
    case Kind::Number:
        return putNumber(static_cast<const HBNumber*>(object));
    case Kind::Boolean:
        return put(object == kHBTrue ? kHBPropertyListTrue : kHBPropertyListFalse, 1);
    case Kind::Date:
        put(kHBPropertyListDate, 1);
        return put(std::bit_cast<uint64_t>(static_cast<const HBDate*>(object)->seconds), 8);
    case Kind::Data: {
        auto data = static_cast<const HBData*>(object)->span();
        putMarker(kHBPropertyListData, data.size());
        return putBytes(data.data(), data.size());
    }
    case Kind::Array: {
        auto count = size_t(static_cast<const HBArray*>(object)->count());
        return putReferences(kHBPropertyListArray, count, count);
    }
    case Kind::Dictionary: {
        auto count = size_t(static_cast<const HBDictionary*>(object)->count());
        return putReferences(kHBPropertyListDictionary, count, 2 * count);
    }
    case Kind::Unknown:
    case Kind::Other:
        // Found only in the second pass, so the sink may already have got the beginning of the
        // list.
        return fail(kHBPropertyListUnknownKind);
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
    // The length counts UTF-16 units, not bytes: é alone becomes 61 00 E9.
    putMarker(
        text->isASCII() ? kHBPropertyListASCII : kHBPropertyListUTF16, size_t(text->length()));
    if (text->isASCII()) {
        putBytes(text->utf8(), text->text().size());
        return;
    }
    for (char16_t unit : text->utf16())
        put(unit, 2);
}

// For a dictionary the marker has the number of entries, but twice as many references follow:
// three entries give D3 and six references.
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
    // Stays null when the sink has refused bytes, so a caller has to remember that itself.
    return writer.failure;
}
