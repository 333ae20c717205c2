#include "ZandorIO/ZDRIOHKZipFileArchive.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBDate.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <zlib.h>

// All numbers are little-endian.
//   for each entry: local header 30 | name | data         "PK\3\4"
//   directory, for each entry: header 46 | name | extra    "PK\1\2"
//   end record 22                                          "PK\5\6"

static constexpr uint32_t kLocalHeader = 0x04034b50, kDirectoryHeader = 0x02014b50;
static constexpr uint32_t kEndRecord = 0x06054b50;
static constexpr uint32_t kEndRecord64 = 0x06064b50, kEndLocator64 = 0x07064b50;

constinit HBClass kZDRIOHKZipFileArchiveClass{.name = "ZDRIOHKZipFileArchive"};

HBRef<ZDRIOHKZipFileArchive> ZDRIOHKZipFileArchiveCreate(HBArray* names, HBDictionary* contents)
{
    if (!names || !names->count() || !contents)
        return nullptr;
    for (HBObject* name : *names) {
        if (!contents->get<HBData>(name))
            return nullptr;
    }
    auto archive = HBCreate<ZDRIOHKZipFileArchive>();
    archive->names = HBArrayCreateCopy(names);
    archive->contents = HBDictionaryCreateCopy(contents);
    return archive;
}

// Writing

namespace {

struct Moment {
    uint16_t time, date;
};

class Writer {
public:
    bool add(const HBString* name, const HBData* contents, Moment moment);
    HBRef<HBData> finish(int64_t entryCount);

private:
    HBRef<HBMutableData> entries = HBMutableDataCreate(), directory = HBMutableDataCreate();
};

} // namespace

static Moment momentOf(const HBCalendar& now)
{
    int year = std::max(now.year - 1980, 0);
    return {uint16_t(now.hour << 11 | now.minute << 5 | int(now.second) >> 1),
        uint16_t(year << 9 | now.month << 5 | now.day)};
}

static bool looksLikeText(const HBData* data)
{
    return std::ranges::none_of(data->span(), [](uint8_t byte) {
        return byte < 32 && !(byte >= 7 && byte <= 13) && byte != 26 && byte != 27;
    });
}

// Null when it would not become shorter.
static HBRef<HBData> deflateData(const HBData* data)
{
    if (data->length() < 2)
        return nullptr;
    auto result = HBMutableDataCreate(data->length() - 1);
    z_stream stream = {};
    if (!result || deflateInit2(&stream, 6, Z_DEFLATED, -15, 8, Z_DEFAULT_STRATEGY) != Z_OK)
        return nullptr;
    stream.next_in = const_cast<uint8_t*>(data->bytes());
    stream.avail_in = uInt(data->length());
    stream.next_out = result->mutableBytes();
    stream.avail_out = uInt(result->length());
    int status = deflate(&stream, Z_FINISH);
    auto length = int64_t(stream.total_out);
    bool isWhole = status == Z_STREAM_END && !stream.avail_in;
    deflateEnd(&stream);
    return isWhole && result->setLength(length) ? result : nullptr;
}

static uint32_t crcOf(const HBData* data)
{
    return uint32_t(crc32_z(0, data->bytes(), size_t(data->length())));
}

bool Writer::add(const HBString* name, const HBData* contents, Moment moment)
{
    static constexpr int64_t kLargest = UINT32_MAX;
    auto deflated = contents->length() < kLargest ? deflateData(contents) : nullptr;
    const HBData* stored = deflated ? deflated.get() : contents;
    uint16_t method = deflated ? Z_DEFLATED : 0;
    size_t nameLength = name->text().size();
    int64_t offset = entries->length();
    if (contents->length() >= kLargest || nameLength > UINT16_MAX
        || offset + stored->length() + int64_t(nameLength) + 30 >= kLargest)
        return false;

    auto writeCommon = [&](HBMutableData* out) {
        out->appendValue<uint16_t>(20); // version needed
        out->appendValue<uint16_t>(0);
        out->appendValue(method);
        out->appendValue(moment.time);
        out->appendValue(moment.date);
        out->appendValue(crcOf(contents));
        out->appendValue(uint32_t(stored->length()));
        out->appendValue(uint32_t(contents->length()));
        out->appendValue(uint16_t(nameLength));
        out->appendValue<uint16_t>(0); // extra
    };
    entries->appendValue(kLocalHeader);
    writeCommon(entries);
    entries->append(name->utf8(), int64_t(nameLength));
    bool isWritten = entries->append(stored);

    directory->appendValue(kDirectoryHeader);
    directory->appendValue<uint16_t>(20); // made by
    writeCommon(directory);
    directory->appendValue<uint16_t>(0); // comment
    directory->appendValue<uint16_t>(0); // disk
    directory->appendValue(uint16_t(looksLikeText(contents)));
    directory->appendValue<uint32_t>(0);
    directory->appendValue(uint32_t(offset));
    return directory->append(name->utf8(), int64_t(nameLength)) && isWritten;
}

HBRef<HBData> Writer::finish(int64_t entryCount)
{
    auto directoryOffset = uint32_t(entries->length());
    auto directoryLength = uint32_t(directory->length());
    bool isWhole = entries->append(directory);
    entries->appendValue(kEndRecord);
    entries->appendValue<uint32_t>(0); // disks
    entries->appendValue(uint16_t(entryCount));
    entries->appendValue(uint16_t(entryCount));
    entries->appendValue(directoryLength);
    entries->appendValue(directoryOffset);
    return entries->appendValue<uint16_t>(0) && isWhole ? entries : nullptr;
}

HBRef<HBData> ZDRIOHKZipFileArchive::archiveData() const
{
    if (!contents || names->count() > UINT16_MAX)
        return nullptr;
    Writer writer;
    Moment moment = momentOf(HBDateGetLocalCalendar(HBDateCreateNow().get()));
    for (HBObject* name : *names) {
        auto text = static_cast<HBString*>(name);
        if (!text->isEmpty() && !writer.add(text, contents->get<HBData>(text), moment))
            return nullptr;
    }
    return writer.finish(names->count());
}

// Reading. Nothing that a file says is used before it is known to lie in the file.

template <class T> static T readAt(std::span<const uint8_t> bytes, uint64_t offset)
{
    T value = 0;
    if (offset <= bytes.size() && bytes.size() - offset >= sizeof value)
        std::memcpy(&value, bytes.data() + offset, sizeof value);
    return value;
}

namespace {

struct Directory {
    uint64_t entryCount, offset;
};

} // namespace

// At the end of the file, before a comment of any length.
static std::optional<Directory> findDirectory(std::span<const uint8_t> bytes)
{
    uint64_t size = bytes.size();
    auto readRecord64 = [&](uint64_t at) {
        return Directory{readAt<uint64_t>(bytes, at + 24), readAt<uint64_t>(bytes, at + 48)};
    };
    for (uint64_t back = 20; back <= std::min<uint64_t>(size, 65999); back++) {
        uint64_t at = size - back;
        uint32_t signature = readAt<uint32_t>(bytes, at);
        if (signature == kEndRecord)
            return Directory{readAt<uint16_t>(bytes, at + 8), readAt<uint32_t>(bytes, at + 16)};
        if (signature == kEndRecord64 && back >= 56)
            return readRecord64(at);
        uint64_t record = signature == kEndLocator64 ? readAt<uint64_t>(bytes, at + 8) : size;
        if (size >= 57 && record <= size - 56 && readAt<uint32_t>(bytes, record) == kEndRecord64)
            return readRecord64(record);
    }
    return std::nullopt;
}

// Sizes that do not fit in 32 bits stand in a block of the extra field.
static void readSizes64(ZDRIOHKZipFileArchive::Properties& entry, std::span<const uint8_t> extra)
{
    static constexpr uint64_t kElsewhere = UINT32_MAX;
    for (uint64_t at = 0; at + 4 <= extra.size(); at += 4 + readAt<uint16_t>(extra, at + 2)) {
        if (readAt<uint16_t>(extra, at) != 1 || extra.size() - at < 28)
            continue;
        if (entry.uncompressedLength == kElsewhere)
            entry.uncompressedLength = readAt<uint64_t>(extra, at + 4);
        if (entry.compressedLength == kElsewhere)
            entry.compressedLength = readAt<uint64_t>(extra, at + 12);
        if (entry.headerOffset == kElsewhere)
            entry.headerOffset = readAt<uint64_t>(extra, at + 20);
        return;
    }
}

static HBRef<HBString> createName(std::span<const uint8_t> bytes)
{
    auto name = HBStringCreateWithBytes(bytes.data(), bytes.size(), HBEncoding::UTF8);
    return name ? name
                : HBStringCreateWithBytes(bytes.data(), bytes.size(), HBEncoding::Windows1252);
}

bool ZDRIOHKZipFileArchive::readDirectory()
{
    auto bytes = data->span();
    auto directory = findDirectory(bytes);
    if (!directory || directory->offset >= bytes.size())
        return false;
    auto found = HBMutableArrayCreate();
    uint64_t at = directory->offset;
    for (uint64_t i = 0; i < directory->entryCount; i++) {
        if (bytes.size() - at < 46 || readAt<uint32_t>(bytes, at) != kDirectoryHeader)
            break;
        uint64_t nameLength = readAt<uint16_t>(bytes, at + 28);
        uint64_t extraLength = readAt<uint16_t>(bytes, at + 30);
        uint64_t commentLength = readAt<uint16_t>(bytes, at + 32);
        if (bytes.size() - at - 46 < nameLength)
            break;
        Properties entry{readAt<uint16_t>(bytes, at + 10), readAt<uint32_t>(bytes, at + 42),
            readAt<uint32_t>(bytes, at + 16), readAt<uint32_t>(bytes, at + 20),
            readAt<uint32_t>(bytes, at + 24)};
        auto name = createName(bytes.subspan(at + 46, nameLength));
        at += 46 + nameLength;
        readSizes64(entry, bytes.subspan(at, std::min(extraLength, bytes.size() - at)));
        if (name && !name->isEmpty() && entry.headerOffset < directory->offset) {
            found->append(name.get());
            properties.set(name, entry);
        }
        at = std::min<uint64_t>(at + extraLength + commentLength, bytes.size());
    }
    names = found;
    return names->count() > 0;
}

HBRef<ZDRIOHKZipFileArchive> ZDRIOHKZipFileArchiveCreateWithData(HBData* data)
{
    if (!data || data->length() < 21)
        return nullptr;
    auto archive = HBCreate<ZDRIOHKZipFileArchive>();
    archive->data = data;
    return archive->readDirectory() ? archive : nullptr;
}

const ZDRIOHKZipFileArchive::Properties* ZDRIOHKZipFileArchive::propertiesForEntryName(
    const HBString* name) const
{
    return properties.find(name);
}

// Memory grows with what the entry really holds, whatever size it declares.
static HBRef<HBData> inflateData(std::span<const uint8_t> bytes, uint64_t declared)
{
    static constexpr uint64_t kBestRatio = 1032, kStep = 16 << 20;
    if (declared > bytes.size() * kBestRatio)
        return nullptr;
    auto result = HBMutableDataCreate();
    z_stream stream = {};
    if (inflateInit2(&stream, -15) != Z_OK)
        return nullptr;
    stream.next_in = const_cast<uint8_t*>(bytes.data());
    uint64_t left = bytes.size();
    int status = Z_OK;
    while (status == Z_OK && uint64_t(result->length()) < declared) {
        auto done = uint64_t(result->length()), step = std::min(declared - done, kStep);
        if (!result->setLength(int64_t(done + step)))
            break;
        auto input = uInt(std::min<uint64_t>(left, UINT32_MAX));
        stream.avail_in = input;
        stream.next_out = result->mutableBytes() + done;
        stream.avail_out = uInt(step);
        status = inflate(&stream, Z_NO_FLUSH);
        left -= input - stream.avail_in;
        result->setLength(int64_t(done + step - stream.avail_out));
    }
    if (status == Z_OK) { // the end mark may still be to come
        uint8_t surplus;
        stream.avail_in = uInt(std::min<uint64_t>(left, UINT32_MAX));
        stream.next_out = &surplus;
        stream.avail_out = 1;
        status = inflate(&stream, Z_FINISH);
        if (!stream.avail_out)
            status = Z_DATA_ERROR;
    }
    inflateEnd(&stream);
    bool isWhole = status == Z_STREAM_END && uint64_t(result->length()) == declared;
    return isWhole ? result : nullptr;
}

HBRef<HBData> ZDRIOHKZipFileArchive::contentsForEntryName(const HBString* name) const
{
    if (contents)
        return contents->get<HBData>(name);
    const Properties* entry = propertiesForEntryName(name);
    auto bytes = data->span();
    if (!entry || bytes.size() < 30 || entry->headerOffset > bytes.size() - 30
        || !entry->compressedLength || !entry->uncompressedLength)
        return nullptr;
    auto local = bytes.subspan(entry->headerOffset);
    uint64_t start = 30ull + readAt<uint16_t>(local, 26) + readAt<uint16_t>(local, 28);
    if (readAt<uint32_t>(local, 0) != kLocalHeader
        || readAt<uint16_t>(local, 8) != entry->compressionType || start >= local.size()
        || local.size() - start < entry->compressedLength)
        return nullptr;
    auto stored = local.subspan(start, entry->compressedLength);
    HBRef<HBData> result;
    if (entry->compressionType == 0)
        result = HBDataCreate(stored.data(), int64_t(stored.size()));
    else if (entry->compressionType == Z_DEFLATED)
        result = inflateData(stored, entry->uncompressedLength);
    return result && crcOf(result) == entry->crc ? result : nullptr;
}

HBRef<HBData> ZDRIOCreateZippedData(const HBData* data)
{
    HBString* name = "contents"_hb;
    auto contents = HBDictionaryCreate({{name, const_cast<HBData*>(data)}});
    auto archive = ZDRIOHKZipFileArchiveCreate(HBArrayCreate({name}).get(), contents);
    return archive ? archive->archiveData() : nullptr;
}

HBRef<HBData> ZDRIOCreateUnzippedData(HBData* data)
{
    auto archive = ZDRIOHKZipFileArchiveCreateWithData(data);
    return archive ? archive->contentsForEntryName(archive->entryNames()->at<HBString>(0))
                   : nullptr;
}
