#include "Host/Base/HBArray.h"
#include "Host/Base/HBByteReader.h"
#include "Host/Base/HBDate.h"
#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBPropertyListInternal.h"

#include <algorithm>
#include <bit>

// The trailer.
enum : uint64_t {
    kOffsetSize = 6,
    kReferenceSize = 7,
    kObjectCount = 8,
    kTopObject = 16,
    kOffsets = 24, // their own offset
    kTrailerSize = 32,
};

// What a list may unfold to, whatever its size. Other programs share all that is equal.
static constexpr uint64_t kValuesOnTrust = 1'000'000, kDataOnTrust = 256 << 20, kDataFactor = 64;

namespace {

class Reader {
public:
    explicit Reader(HBData* data)
        : data(data)
        , file{data->span(), true}
    {
    }

    HBRef<HBObject> readList();
    const char* failure = nullptr;

private:
    // Objects are read once and shared, so each remembers what it would unfold to.
    struct Made {
        HBRef<HBObject> object;
        uint32_t values = 1; // with those inside
        uint32_t height = 0; // levels of arrays and dictionaries
        uint64_t data = 0;   // bytes
    };

    // An array or dictionary until all that it refers to has been read.
    struct Open {
        Made& made;
        bool isDictionary; // refers to its keys, then to its values
        uint64_t at, count;
        size_t first; // of `elements`
    };

    std::nullptr_t fail(const char* reason)
    {
        failure = failure ? failure : reason;
        return nullptr;
    }

    bool readTrailer();
    const Made* read(uint64_t number);
    HBRef<HBObject> readNumber(uint8_t marker, uint64_t at);
    HBRef<HBObject> readSequence(Made& made, uint8_t marker, uint64_t at);
    bool readLength(uint64_t& at, uint64_t& length);
    HBRef<HBObject> readText(uint8_t kind, uint64_t at, uint64_t length);
    void readElements();
    void add(const Made& element, Made& made);
    void close();
    HBRef<HBObject> createDictionary(std::span<HBObject* const> contents);

    HBData* data;
    HBByteReader file;
    uint64_t offsetSize = 0, referenceSize = 0, topObject = 0;
    uint64_t end = 0;     // of the objects; their offsets begin here
    uint64_t claimed = 0; // bytes of the sequences read so far
    std::vector<Made> objects;
    std::vector<Open> open; // each inside the one before it; recursion would need a large stack
    std::vector<HBObject*> elements; // of all that is open
};

} // namespace

HBRef<HBObject> Reader::readList()
{
    if (!readTrailer())
        return fail("the table of its objects lies outside");
    const Made* top = read(topObject);
    while (!failure && !open.empty())
        readElements();
    return failure ? nullptr : top->object;
}

bool Reader::readTrailer()
{
    if (!file.startsWith(kHBPropertyListMagic)
        || file.size() < kHBPropertyListMagic.size() + kTrailerSize)
        return false;
    uint64_t trailer = file.size() - kTrailerSize;
    offsetSize = file.read1(trailer + kOffsetSize);
    referenceSize = file.read1(trailer + kReferenceSize);
    uint64_t count = file.read8(trailer + kObjectCount);
    topObject = file.read8(trailer + kTopObject);
    end = file.read8(trailer + kOffsets);
    if (offsetSize < 1 || offsetSize > 8 || referenceSize < 1 || referenceSize > 8
        || end < kHBPropertyListMagic.size() || end > trailer
        || count > (trailer - end) / offsetSize)
        return false;
    objects.resize(count);
    return true;
}

// What is still without its object has just been opened.
const Reader::Made* Reader::read(uint64_t number)
{
    if (number >= objects.size())
        return fail("it refers to an object that is not there");
    Made& made = objects[number];
    if (!made.object) {
        uint64_t at = file.read(end + number * offsetSize, offsetSize);
        if (at < kHBPropertyListMagic.size() || at >= end)
            return fail("an object lies outside");
        uint8_t marker = file.read1(at);
        made.object = marker < kHBPropertyListData ? readNumber(marker, at + 1)
                                                   : readSequence(made, marker, at + 1);
    } else if (open.size() + made.height > kHBPropertyListMaximumDepth) {
        return fail(kHBPropertyListTooDeep);
    }
    return failure ? nullptr : &made;
}

// Of 128 bits. Other programs write those from 2^63 on in this way.
static HBRef<HBObject> createInteger(int64_t high, uint64_t low)
{
    if (high == int64_t(low) >> 63)
        return HBNumberCreate(int64_t(low));
    return HBNumberCreate(double(high) * 0x1p64 + double(low));
}

HBRef<HBObject> Reader::readNumber(uint8_t marker, uint64_t at)
{
    uint64_t length = uint64_t(1) << (marker & 7);
    if (marker == kHBPropertyListFalse || marker == kHBPropertyListTrue)
        return HBBooleanFor(marker == kHBPropertyListTrue);
    if (length > end - at)
        return fail("a number is longer than its data");
    uint64_t bits = file.read(at, std::min<uint64_t>(length, 8));
    switch (marker) {
    case kHBPropertyListInteger:
    case kHBPropertyListInteger + 1:
    case kHBPropertyListInteger + 2:
    case kHBPropertyListInteger + 3:
        return HBNumberCreateWithInteger(kHBNumberTypeLong, int64_t(bits));
    case kHBPropertyListInteger + 4:
        return createInteger(int64_t(bits), file.read8(at + 8));
    case kHBPropertyListFloat:
        return HBNumberCreateWithDouble(kHBNumberTypeFloat, std::bit_cast<float>(uint32_t(bits)));
    case kHBPropertyListDouble:
        return HBNumberCreateWithDouble(kHBNumberTypeDouble, std::bit_cast<double>(bits));
    case kHBPropertyListDate:
        return HBDateCreate(std::bit_cast<double>(bits));
    }
    return fail(kHBPropertyListUnknownKind);
}

// Everything that has a length. Arrays and dictionaries are only opened.
HBRef<HBObject> Reader::readSequence(Made& made, uint8_t marker, uint64_t at)
{
    uint8_t kind = marker & 0xF0;
    uint64_t unit = kind == kHBPropertyListUTF16 ? 2
        : kind == kHBPropertyListArray           ? referenceSize
        : kind == kHBPropertyListDictionary      ? 2 * referenceSize
                                                 : 1;
    uint64_t length = marker & 0x0F;
    if ((length == 0x0F && !readLength(at, length)) || length > (end - at) / unit)
        return fail("an object is longer than its data");
    // No two objects lie in the same bytes: else few of them could stand for endless memory.
    claimed += length * unit;
    if (claimed > file.size())
        return fail("its objects overlap");

    switch (kind) {
    case kHBPropertyListData:
        made.data = length;
        return HBDataCreateSlice(data, int64_t(at), int64_t(length));
    case kHBPropertyListASCII:
    case kHBPropertyListUTF16:
        return readText(kind, at, length);
    case kHBPropertyListArray:
    case kHBPropertyListDictionary:
        if (open.size() == kHBPropertyListMaximumDepth) // an object inside itself ends here, too
            return fail(kHBPropertyListTooDeep);
        made.height = 1;
        open.push_back({made, kind == kHBPropertyListDictionary, at, length * unit / referenceSize,
            elements.size()});
        return nullptr;
    }
    return fail(kHBPropertyListUnknownKind);
}

// The integer object behind a marker that has no room for the length.
bool Reader::readLength(uint64_t& at, uint64_t& length)
{
    if (at == end || (file.read1(at) & 0xFC) != kHBPropertyListInteger)
        return false;
    uint64_t integerSize = uint64_t(1) << (file.read1(at) & 3);
    at++;
    if (integerSize > end - at)
        return false;
    length = file.read(at, integerSize);
    at += integerSize;
    return true;
}

HBRef<HBObject> Reader::readText(uint8_t kind, uint64_t at, uint64_t length)
{
    HBRef<HBString> text;
    if (kind == kHBPropertyListASCII) {
        text = HBStringCreateWithBytes(file.bytes.data() + at, length, HBEncoding::ASCII);
    } else {
        std::u16string units(length, 0);
        for (char16_t& unit : units) {
            unit = file.read2(at);
            at += 2;
        }
        text = HBStringCreateWithUTF16(units);
        if (!text) { // cut within an emoji, as some programs do; U+FFFD stands for the rest of it
            auto repaired = HBMutableStringCreate();
            repaired->appendUnits(units);
            text = HBStringCreateCopy(repaired);
        }
    }
    return text ? std::move(text) : HBRef<HBString>(fail("a text is not valid"));
}

// Those of what was opened last, up to one that has to be read before.
void Reader::readElements()
{
    const Open last = open.back();
    for (uint64_t i = elements.size() - last.first; i < last.count; i++) {
        const Made* element = read(file.read(last.at + i * referenceSize, referenceSize));
        if (!element || !element->object)
            return;
        add(*element, last.made);
    }
    if (!failure)
        close();
}

void Reader::add(const Made& element, Made& made)
{
    elements.push_back(element.object);
    made.height = std::max(made.height, element.height + 1);
    // A few shared arrays can stand for more values than any program could walk.
    uint64_t values = uint64_t(made.values) + element.values;
    if (values > std::clamp<uint64_t>(file.size(), kValuesOnTrust, UINT32_MAX))
        fail("it unfolds to far more values than it has bytes");
    made.values = uint32_t(values);
    // Whoever reads data copies it at each of its places. Programs do share what is equal.
    made.data += element.data;
    if (made.data > kDataOnTrust && made.data / kDataFactor > file.size())
        fail("it unfolds to far more data than it has bytes");
}

void Reader::close()
{
    const Open& last = open.back();
    auto contents = std::span(elements).subspan(last.first);
    last.made.object = last.isDictionary
        ? createDictionary(contents)
        : HBArrayCreateWithVector({contents.begin(), contents.end()});
    elements.resize(last.first);
    open.pop_back();
}

HBRef<HBObject> Reader::createDictionary(std::span<HBObject* const> contents)
{
    HBDictionary::Table table;
    size_t count = contents.size() / 2;
    table.reserve(std::min<size_t>(count, 64)); // all keys may be the same one
    for (size_t i = 0; i < count; i++) {
        if (!HBCast<HBString>(contents[i]))
            return fail(kHBPropertyListKeyIsNoText);
        table.set(contents[i], contents[count + i]);
    }
    return HBCreate<HBDictionary>(std::move(table));
}

HBRef<HBObject> HBPropertyListReadBinary(HBData* data, std::string& failure)
{
    Reader reader(data);
    auto list = reader.readList();
    if (!list)
        failure = reader.failure;
    return list;
}
