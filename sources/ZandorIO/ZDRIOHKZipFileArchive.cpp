/*
 * Reads zip archives and writes new ones. The entries come from one of three sources: data whose
 * directory is read when the archive is made, a dictionary of contents, or a provider that is
 * asked when an entry is wanted. contentsForEntryName() hides the difference, and archiveData(),
 * the files written and the streams that no provider supplies are built on it. What is unpacked or
 * provided is kept in a cache unless the options forbid that. invalidate() drops all sources
 * together, and no entry can be had afterwards.
 */
#include "ZandorIO/ZDRIOHKZipFileArchive.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBByteReader.h"
#include "Host/Base/HBFile.h"
#include "Host/Base/HBNumber.h"
#include "ZandorIO/ZDRIOHKZipWriter.h"

#include <algorithm>
#include <fcntl.h>
#include <optional>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

constinit HBClass kZDRIOHKZipFileArchiveClass{.name = "ZDRIOHKZipFileArchive"};

HBString* const kZDRIOHKZipFileArchiveCompressionType = "ZDRIOHKZipFileArchiveCompressionType"_hb;
HBString* const kZDRIOHKZipFileArchiveHeaderOffset = "ZDRIOHKZipFileArchiveHeaderOffset"_hb;
HBString* const kZDRIOHKZipFileArchiveCRC = "ZDRIOHKZipFileArchiveCRC"_hb;
HBString* const kZDRIOHKZipFileArchiveCompressedLength = "ZDRIOHKZipFileArchiveCompressedLength"_hb;
HBString* const kZDRIOHKZipFileArchiveUncompressedLength =
    "ZDRIOHKZipFileArchiveUncompressedLength"_hb;

// Reading. Nothing that a file says is used before it is known to lie in the file.

// Offsets in the record at the directory's end, in its 64-bit form, and in the locator that points
// at the latter.
enum : uint64_t {
    kEndEntryCount = 8,
    kEndDirectory = 16,
    // Reaches to the end of the directory's offset, 16 + 4, the last field that is read here.
    kEndLength = 20,
    kEnd64EntryCount = 24,
    kEnd64Directory = 48,
    kEnd64Length = 56,
    kLocatorRecord = 8,
};

// In what the directory says of an entry. Its name, extra field and comment follow.
enum : uint64_t {
    kEntryCompression = 10,
    kEntryCRC = 16,
    kEntryCompressedLength = 20,
    kEntryUncompressedLength = 24,
    kEntryNameLength = 28,
    kEntryExtraLength = 30,
    kEntryCommentLength = 32,
    kEntryHeader = 42,
    kEntryLength = 46,
};

// In a block of the extra field; the sizes are there when it is of kind 1.
enum : uint64_t {
    kBlockKind = 0,
    kBlockLength = 2,
    kBlockHeaderLength = 4,
    kBlockUncompressedLength = 4,
    kBlockCompressedLength = 12,
    kBlockHeader = 20,
    // Room for all three numbers of 8 bytes: the last starts at 20 and ends at 28.
    kBlockOfSizesLength = 28,
};

// In the header before the contents. The name and another extra field lie between the two.
enum : uint64_t {
    kHeaderCompression = 8,
    kHeaderNameLength = 26,
    kHeaderExtraLength = 28,
    kHeaderLength = 30,
};

namespace {

struct Directory {
    uint64_t entryCount, offset;
};

} // namespace

// At the end of the file, before a comment of any length. Numbers that do not fit into its record
// stand in a 64-bit one, which a locator before the record points at.
static std::optional<Directory> findDirectory(const HBByteReader& file)
{
    uint64_t size = file.size();
    auto readRecord64 = [&](uint64_t at) {
        return Directory{file.read8(at + kEnd64EntryCount), file.read8(at + kEnd64Directory)};
    };
    std::optional<Directory> found;
    // Goes backwards from the end, so the record nearest to it is found first. The limit by the
    // size keeps `at` from wrapping around, and a file of fewer than 20 bytes is not searched at
    // all.
    for (uint64_t back = kEndLength; back <= std::min<uint64_t>(size, 65999); back++) {
        uint64_t at = size - back;
        uint32_t signature = file.read4(at);
        if (signature == kZDRIOHKZipEndRecord && !found) {
            found = Directory{file.read2(at + kEndEntryCount), file.read4(at + kEndDirectory)};
            // Numbers at their maximum may only mean that the real ones are elsewhere, so the
            // search goes on towards the start. The record is kept in case no 64-bit one turns up.
            if (found->entryCount != UINT16_MAX && found->offset != UINT32_MAX)
                break;
        }
        // The search can also meet the 64-bit record itself. The distance from the end must cover
        // all its fields.
        if (signature == kZDRIOHKZipEndRecord64 && back >= kEnd64Length)
            return readRecord64(at);
        // Without a locator this is the file's size, where no record can lie, so the test below
        // fails.
        uint64_t record =
            signature == kZDRIOHKZipEndLocator64 ? file.read8(at + kLocatorRecord) : size;
        if (file.contains(record, kEnd64Length) && file.read4(record) == kZDRIOHKZipEndRecord64)
            return readRecord64(record);
    }
    return found;
}

// Sizes that do not fit in 32 bits stand in a block of the extra field.
template <class Entry> static void readSizes64(Entry& entry, const HBByteReader& extra)
{
    static constexpr uint64_t kElsewhere = UINT32_MAX;
    // Each step is at least the 4 bytes of a block's header, even when the block says that it is
    // empty, so the loop comes to an end.
    for (uint64_t at = 0; extra.contains(at, kBlockHeaderLength);
         at += kBlockHeaderLength + extra.read2(at + kBlockLength)) {
        if (extra.read2(at + kBlockKind) != 1 || !extra.contains(at, kBlockOfSizesLength))
            continue;
        // A number is replaced only if its 32-bit field is at the maximum; others already hold the
        // real value.
        if (entry.uncompressedLength == kElsewhere)
            entry.uncompressedLength = extra.read8(at + kBlockUncompressedLength);
        if (entry.compressedLength == kElsewhere)
            entry.compressedLength = extra.read8(at + kBlockCompressedLength);
        if (entry.headerOffset == kElsewhere)
            entry.headerOffset = extra.read8(at + kBlockHeader);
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
    HBByteReader file{data->span()};
    auto directory = findDirectory(file);
    // An offset beyond the file makes the whole archive invalid, whereas damage further on only
    // ends the list.
    if (!directory || directory->offset >= file.size())
        return false;
    auto found = HBMutableArrayCreate();
    uint64_t at = directory->offset;
    // The count is no more than an upper limit. The first record without the right signature, or
    // with a name that runs out of the file, ends the loop, and the entries before it stay usable.
    for (uint64_t i = 0; i < directory->entryCount; i++) {
        uint64_t nameLength = file.read2(at + kEntryNameLength);
        uint64_t extraLength = file.read2(at + kEntryExtraLength);
        uint64_t commentLength = file.read2(at + kEntryCommentLength);
        if (file.read4(at) != kZDRIOHKZipDirectoryHeader
            || !file.contains(at, kEntryLength + nameLength))
            break;
        Entry entry{file.read2(at + kEntryCompression), file.read4(at + kEntryHeader),
            file.read4(at + kEntryCRC), file.read4(at + kEntryCompressedLength),
            file.read4(at + kEntryUncompressedLength)};
        auto name = createName(file.part(at + kEntryLength, nameLength).bytes);
        at += kEntryLength + nameLength;
        // Has to come before the offset is compared below, because a 32-bit offset at its maximum
        // may still be replaced by the real one.
        readSizes64(entry, file.part(at, extraLength));
        // Contents lie before the directory, so an entry that points at or behind its start is
        // left out, as is one without a name.
        if (name && !name->isEmpty() && entry.headerOffset < directory->offset) {
            found->append(name.get());
            // A name that occurs twice stands twice in the list of names but has only one entry
            // here.
            entries.set(name, entry);
        }
        at += extraLength + commentLength;
    }
    names = found;
    // An archive in which no usable entry was found is refused.
    return names->count() > 0;
}

// Memory grows with what the entry really holds, whatever size it declares.
static HBRef<HBData> inflateData(std::span<const uint8_t> bytes, uint64_t declared)
{
    static constexpr uint64_t kBestRatio = 1032, kStep = 16 << 20;
    // Deflate can't do better than about 1032 to 1, so 1000 bytes that claim more than 1,032,000
    // are refused before any memory is taken.
    if (declared > bytes.size() * kBestRatio)
        return nullptr;
    auto result = HBMutableDataCreate();
    z_stream stream = {};
    // The negative window size tells zlib that the data is raw deflate, without a zlib header or
    // checksum, as zip stores it.
    if (inflateInit2(&stream, -15) != Z_OK)
        return nullptr;
    stream.next_in = const_cast<uint8_t*>(bytes.data());
    uint64_t left = bytes.size();
    int status = Z_OK;
    // Grows by 16 MB at most: 40 MB are made in steps of 16, 16 and 8 if each is filled. Input
    // that stops too early ends the loop, as inflate() then reports that it can't go on.
    while (status == Z_OK && uint64_t(result->length()) < declared) {
        auto done = uint64_t(result->length()), step = std::min(declared - done, kStep);
        // Without memory the result stays shorter than declared, and the last test turns it into
        // null.
        if (!result->setLength(int64_t(done + step)))
            break;
        // zlib counts input in 32 bits, so more than 4 GB are handed over in portions. It moves
        // next_in by itself; `left` has to be kept here.
        auto input = uInt(std::min<uint64_t>(left, UINT32_MAX));
        stream.avail_in = input;
        stream.next_out = result->mutableBytes() + done;
        stream.avail_out = uInt(step);
        status = inflate(&stream, Z_NO_FLUSH);
        left -= input - stream.avail_in;
        // Cut back to what was really written, because the length is also the place where the next
        // step starts.
        result->setLength(int64_t(done + step - stream.avail_out));
    }
    if (status == Z_OK) { // the end mark may still be to come
        uint8_t surplus;
        stream.avail_in = uInt(std::min<uint64_t>(left, UINT32_MAX));
        // One byte of room for what should be nothing. If it gets filled, the entry holds more
        // than it declared and is refused.
        stream.next_out = &surplus;
        stream.avail_out = 1;
        status = inflate(&stream, Z_FINISH);
        if (!stream.avail_out)
            status = Z_DATA_ERROR;
    }
    inflateEnd(&stream);
    // Both are needed: the end mark shows that the stream is complete, the length that the
    // directory told the truth.
    bool isWhole = status == Z_STREAM_END && uint64_t(result->length()) == declared;
    return isWhole ? result : nullptr;
}

// Finds the contents by way of the entry's own header and checks them against the directory. Null
// for an entry of length 0, for a compression other than none and deflate, and for contents that
// don't match their checksum.
HBRef<HBData> ZDRIOHKZipFileArchive::extract(const Entry& entry) const
{
    HBByteReader local = HBByteReader{data->span()}.part(entry.headerOffset);
    // Lengths are taken from this header and not from the directory, whose extra field may differ.
    // A name of 9 bytes and no extra field put the contents at 30 + 9 = 39.
    uint64_t start =
        kHeaderLength + local.read2(kHeaderNameLength) + local.read2(kHeaderExtraLength);
    if (!entry.compressedLength || !entry.uncompressedLength
        || local.read4(0) != kZDRIOHKZipLocalHeader
        || local.read2(kHeaderCompression) != entry.compressionType
        || !local.contains(start, entry.compressedLength))
        return nullptr;
    auto stored = local.part(start, entry.compressedLength).bytes;
    HBRef<HBData> result;
    if (entry.compressionType == 0)
        result = HBDataCreate(stored.data(), int64_t(stored.size()));
    else if (entry.compressionType == Z_DEFLATED)
        result = inflateData(stored, entry.uncompressedLength);
    // This also catches stored contents that were altered, for which nothing else compares the
    // bytes.
    return result && ZDRIOHKZipGetCRC(result) == entry.crc ? result : nullptr;
}

// Made of a file

HBRef<ZDRIOHKZipFileArchive> ZDRIOHKZipFileArchive::initWithData(
    HBData* data, uint32_t options, HBRef<HBError>* error)
{
    auto archive = HBCreate<ZDRIOHKZipFileArchive>();
    archive->data = data;
    if (!(options & ZDRIOHKZipFileArchiveNoContentsCaching))
        archive->cachedContents = HBMutableDictionaryCreate();
    // The archive must have its data before readDirectory() runs, which reads from there and fills
    // in the names and entries.
    if (data && data->length() >= 21 && archive->readDirectory())
        return archive;
    HBSetError(
        error, [] { return HBErrorCreate(kHBErrorDomainFile, kHBErrorFileCorrupt, nullptr); });
    return nullptr;
}

// Only regular files that hold something are opened.
static int openFile(const std::string& path, HBRef<HBError>* error)
{
    // Without O_NONBLOCK, opening a named pipe would wait until somebody writes to it; the test of
    // the file's kind comes only afterwards.
    int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    struct stat info;
    // The code is saved at once, since close() below may change errno.
    int problem = file < 0 || fstat(file, &info) ? errno : 0;
    if (!problem && S_ISREG(info.st_mode) && info.st_size)
        return file;
    if (file >= 0)
        close(file);
    HBSetError(error, [&] {
        // When the calls themselves succeeded, the file is empty or not a regular one, and there
        // is no system error to report.
        return problem ? HBErrorCreatePOSIX(problem)
                       : HBErrorCreate(kHBErrorDomainFile, kHBErrorFileUnreadable, nullptr);
    });
    return -1;
}

HBRef<ZDRIOHKZipFileArchive> ZDRIOHKZipFileArchive::initWithPath(
    std::string_view path, uint32_t options, HBRef<HBError>* error)
{
    std::string name(path);
    int file = openFile(name, error);
    if (file < 0)
        return nullptr;
    if (!(options & ZDRIOHKZipFileArchiveKeepDescriptor)) {
        // The descriptor only served to check the file, so that a folder or a pipe is refused
        // before anything is read.
        close(file);
        auto data = HBFileRead(name, error); // never mapped: files may be cut short meanwhile
        return data ? initWithData(data, options, error) : nullptr;
    }
    auto archive = HBCreate<ZDRIOHKZipFileArchive>();
    if (options & ZDRIOHKZipFileArchiveMapped) {
        close(file);
        archive->path = name;
    } else {
        // From here on the descriptor belongs to the archive, and invalidate() closes it.
        archive->descriptor = file;
    }
    return archive;
}

// Made of entries

HBRef<ZDRIOHKZipFileArchive> ZDRIOHKZipFileArchive::initWithEntryNames(
    HBArray* names, HBDictionary* contents, HBDictionary* properties)
{
    if (!names || !names->count() || !contents)
        return nullptr;
    for (HBObject* name : *names) {
        // Checked for each name now, so that contentsForEntryName() later has data for every name
        // in the list.
        if (!HBCast<HBString>(name) || !contents->get<HBData>(name))
            return nullptr;
    }
    auto archive = HBCreate<ZDRIOHKZipFileArchive>();
    // Copies, so that what the caller adds or removes afterwards doesn't make names and contents
    // disagree.
    archive->names = HBArrayCreateCopy(names);
    archive->contents = HBDictionaryCreateCopy(contents);
    archive->properties = properties ? HBDictionaryCreateCopy(properties) : nullptr;
    return archive;
}

HBRef<ZDRIOHKZipFileArchive> ZDRIOHKZipFileArchive::initWithEntryNames(
    HBArray* names, Provider provider, uint32_t options)
{
    // One of the two functions is enough, since contents can be read from a stream and a stream
    // can be made of contents.
    if (!names || !names->count()
        || (!provider.contentsForEntryName && !provider.streamForEntryName))
        return nullptr;
    auto archive = HBCreate<ZDRIOHKZipFileArchive>();
    archive->names = HBArrayCreateCopy(names);
    archive->provider = std::move(provider);
    if (!(options & ZDRIOHKZipFileArchiveNoContentsCaching))
        archive->cachedContents = HBMutableDictionaryCreate();
    return archive;
}

// Entries

static HBRef<HBData> readStream(std::unique_ptr<std::istream> stream)
{
    if (!stream)
        return nullptr;
    auto data = HBMutableDataCreate();
    char bytes[4096];
    do {
        stream->read(bytes, sizeof bytes);
        // The last read fails for want of bytes but still delivers some, so they are added before
        // the state is tested: 5000 bytes come as 4096 and 904.
        if (!data->append(bytes, stream->gcount()))
            return nullptr;
    } while (*stream);
    // Reaching the end also leaves the stream in a failed state; only a real reading error
    // discards the data.
    return stream->bad() ? nullptr : data;
}

HBRef<HBData> ZDRIOHKZipFileArchive::produceContents(HBString* name)
{
    // Entries exist only in an archive made of data, so this decides between a file and a
    // provider. A function that returns contents is preferred to one that returns a stream.
    if (const Entry* entry = entries.find(name))
        return extract(*entry);
    if (provider.contentsForEntryName)
        return provider.contentsForEntryName(name);
    return provider.streamForEntryName ? readStream(provider.streamForEntryName(name)) : nullptr;
}

HBRef<HBData> ZDRIOHKZipFileArchive::contentsForEntryName(HBString* name)
{
    // A dictionary is the complete answer: it needs no cache, and a name that it lacks is not
    // looked for elsewhere.
    if (contents)
        return contents->get<HBData>(name);
    if (HBRef<HBData> known = cachedContents ? cachedContents->get<HBData>(name) : nullptr)
        return known;
    auto produced = produceContents(name);
    if (cachedContents)
        cachedContents->set(name, produced);
    return produced;
}

HBRef<HBDictionary> ZDRIOHKZipFileArchive::propertiesForEntryName(HBString* name) const
{
    // Null means that there is no such entry. An entry of which nothing is known gets an empty
    // dictionary instead.
    if (!names || !names->contains(name))
        return nullptr;
    HBRef<HBDictionary> found;
    if (const Entry* entry = entries.find(name))
        found = HBDictionaryCreate({
            {kZDRIOHKZipFileArchiveCompressionType, HBNumberCreate(entry->compressionType).get()},
            {kZDRIOHKZipFileArchiveHeaderOffset, HBNumberCreate(entry->headerOffset).get()},
            {kZDRIOHKZipFileArchiveCRC, HBNumberCreate(entry->crc).get()},
            {kZDRIOHKZipFileArchiveCompressedLength, HBNumberCreate(entry->compressedLength).get()},
            {kZDRIOHKZipFileArchiveUncompressedLength,
                HBNumberCreate(entry->uncompressedLength).get()},
        });
    else if (properties)
        found = properties->get<HBDictionary>(name);
    else if (provider.propertiesForEntryName)
        found = provider.propertiesForEntryName(name);
    return found ? found : HBDictionaryCreate();
}

namespace {

class DataBuffer : public std::streambuf {
protected:
    explicit DataBuffer(HBData* data)
        : data(data)
    {
        // setg() wants pointers that aren't const, but the buffer has no function that writes
        // through them.
        char* bytes = reinterpret_cast<char*>(const_cast<uint8_t*>(data->bytes()));
        setg(bytes, bytes, bytes + data->length());
    }

private:
    // Keeps the bytes alive for as long as the stream reads them.
    HBRef<HBData> data;
};

// Reads data, which it keeps.
class DataStream : private DataBuffer, public std::istream {
public:
    explicit DataStream(HBData* data)
        : DataBuffer(data)
        , std::istream(static_cast<std::streambuf*>(this))
    {
    }
};

} // namespace

static std::unique_ptr<std::istream> createStream(HBRef<HBData> data)
{
    return data ? std::make_unique<DataStream>(data) : nullptr;
}

std::unique_ptr<std::istream> ZDRIOHKZipFileArchive::streamForEntryName(HBString* name)
{
    // A provider's stream is passed on directly and doesn't go through the cache, so large entries
    // needn't be held in memory.
    return provider.streamForEntryName ? provider.streamForEntryName(name)
                                       : createStream(contentsForEntryName(name));
}

// The whole

HBRef<HBData> ZDRIOHKZipFileArchive::archiveData()
{
    // The number of entries has to fit in the 16 bits that the end record has for it.
    if (!names || names->count() > UINT16_MAX)
        return nullptr;
    ZDRIOHKZipWriter writer;
    for (HBObject* object : *names) {
        auto name = HBCast<HBString>(object);
        // A name that yields no data is passed over, while an entry that the writer refuses makes
        // the whole archive fail.
        auto data = name && !name->isEmpty() ? contentsForEntryName(name) : nullptr;
        if (data && !writer.add(name, data))
            return nullptr;
    }
    return writer.finish(names->count());
}

std::unique_ptr<std::istream> ZDRIOHKZipFileArchive::archiveStream()
{
    return createStream(archiveData());
}

static bool writeData(const HBData* data, std::string_view path, HBRef<HBError>* error)
{
    // Contents that couldn't be had are reported as an unreadable file, and nothing is written to
    // the path.
    if (data)
        return HBFileWrite(path, data, error);
    HBSetError(
        error, [] { return HBErrorCreate(kHBErrorDomainFile, kHBErrorFileUnreadable, nullptr); });
    return false;
}

bool ZDRIOHKZipFileArchive::writeToFile(std::string_view path, HBRef<HBError>* error)
{
    return writeData(archiveData().get(), path, error);
}

bool ZDRIOHKZipFileArchive::writeContentsForEntryName(
    HBString* name, std::string_view path, HBRef<HBError>* error)
{
    return writeData(contentsForEntryName(name).get(), path, error);
}

bool ZDRIOHKZipFileArchive::isValid() const
{
    // An archive that has only a path or a descriptor counts as valid too, even though it has no
    // names.
    return contents || data || provider.contentsForEntryName || provider.streamForEntryName
        || descriptor >= 0 || !path.empty();
}

void ZDRIOHKZipFileArchive::invalidate()
{
    names = nullptr;
    data = nullptr;
    entries = {};
    contents = properties = nullptr;
    provider = {};
    cachedContents = nullptr;
    path.clear();
    // The member is reset in the same step, so a second call can't close a number that meanwhile
    // belongs to another file.
    if (descriptor >= 0)
        close(std::exchange(descriptor, -1));
}

// A single entry

HBRef<HBData> ZDRIOCreateZippedData(const HBData* data)
{
    // The name is of no consequence for reading, as ZDRIOCreateUnzippedData() takes the first
    // entry whatever it is called.
    HBString* name = "contents"_hb;
    auto contents = HBDictionaryCreate({{name, const_cast<HBData*>(data)}});
    auto archive = ZDRIOHKZipFileArchive::initWithEntryNames(HBArrayCreate({name}).get(), contents);
    return archive ? archive->archiveData() : nullptr;
}

HBRef<HBData> ZDRIOCreateUnzippedData(HBData* data)
{
    // The archive is gone after a single read, so a cache would serve nobody.
    auto archive =
        ZDRIOHKZipFileArchive::initWithData(data, ZDRIOHKZipFileArchiveNoContentsCaching);
    // There is a first name, because initWithData() refuses archives without entries.
    return archive ? archive->contentsForEntryName(archive->entryNames()->at<HBString>(0))
                   : nullptr;
}
