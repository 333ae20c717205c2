/*
 * Builds a zip file in memory from two growing buffers: one takes the local header, name and data
 * of each entry, the other the matching directory record. `add` fills both in step, deflating
 * contents when that makes them shorter, and `finish` puts the directory behind the entries and
 * closes with the end record. The date and time are taken once, at construction, so the entries of
 * one writer share them. Call `finish` once and last, since it returns the entry buffer itself.
 */
#include "ZandorIO/ZDRIOHKZipWriter.h"

#include "Host/Base/HBDate.h"

#include <algorithm>
#include <zlib.h>

ZDRIOHKZipWriter::ZDRIOHKZipWriter()
{
    HBCalendar now = HBDateGetLocalCalendar(HBDateCreateNow().get());
    int year = std::max(now.year - 1980, 0);
    // Seconds are halved to fit into five bits: 13:45:31 gives 13 << 11 | 45 << 5 | 15, which is
    // 28079.
    time = uint16_t(now.hour << 11 | now.minute << 5 | int(now.second) >> 1);
    date = uint16_t(year << 9 | now.month << 5 | now.day);
}

static bool looksLikeText(const HBData* data)
{
    // Bytes from 128 up pass, so UTF-8 counts as text, and so does empty data.
    return std::ranges::none_of(data->span(), [](uint8_t byte) {
        return byte < 32 && !(byte >= 7 && byte <= 13) && byte != 26 && byte != 27;
    });
}

// Null when it would not become shorter.
static HBRef<HBData> deflateData(const HBData* data)
{
    if (data->length() < 2)
        return nullptr;
    // One byte less than the input, so deflate only reaches Z_STREAM_END when the result is
    // shorter. The -15 below asks for raw deflate data without the zlib header, as zip needs it.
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

uint32_t ZDRIOHKZipGetCRC(const HBData* data)
{
    return uint32_t(crc32_z(0, data->bytes(), size_t(data->length())));
}

bool ZDRIOHKZipWriter::add(const HBString* name, const HBData* contents)
{
    static constexpr int64_t kLargest = UINT32_MAX;
    auto deflated = contents->length() < kLargest ? deflateData(contents) : nullptr;
    const HBData* stored = deflated ? deflated.get() : contents;
    uint16_t method = deflated ? Z_DEFLATED : 0;
    size_t nameLength = name->text().size();
    int64_t offset = entries->length();
    // Checked before anything is written, so an entry refused here leaves both buffers as they
    // were. 30 is the size of the local header.
    if (contents->length() >= kLargest || nameLength > UINT16_MAX
        || offset + stored->length() + int64_t(nameLength) + 30 >= kLargest)
        return false;

    // The 26 bytes that both headers share. The CRC is that of the unpacked contents, even when
    // deflated data is stored.
    auto writeCommon = [&](HBMutableData* out) {
        out->appendValue<uint16_t>(20); // version needed
        out->appendValue<uint16_t>(0);
        out->appendValue(method);
        out->appendValue(time);
        out->appendValue(date);
        out->appendValue(ZDRIOHKZipGetCRC(contents));
        out->appendValue(uint32_t(stored->length()));
        out->appendValue(uint32_t(contents->length()));
        out->appendValue(uint16_t(nameLength));
        out->appendValue<uint16_t>(0); // extra
    };
    entries->appendValue(kZDRIOHKZipLocalHeader);
    writeCommon(entries);
    entries->append(name->utf8(), int64_t(nameLength));
    bool isWritten = entries->append(stored);

    directory->appendValue(kZDRIOHKZipDirectoryHeader);
    directory->appendValue<uint16_t>(20); // made by
    writeCommon(directory);
    directory->appendValue<uint16_t>(0); // comment
    directory->appendValue<uint16_t>(0); // disk
    directory->appendValue(uint16_t(looksLikeText(contents)));
    directory->appendValue<uint32_t>(0);
    directory->appendValue(uint32_t(offset));
    return directory->append(name->utf8(), int64_t(nameLength)) && isWritten;
}

HBRef<HBData> ZDRIOHKZipWriter::finish(int64_t entryCount)
{
    // Taken before the append below, while the length of the entries is still the place where the
    // directory starts.
    auto directoryOffset = uint32_t(entries->length());
    auto directoryLength = uint32_t(directory->length());
    bool isWhole = entries->append(directory);
    entries->appendValue(kZDRIOHKZipEndRecord);
    entries->appendValue<uint32_t>(0); // disks
    entries->appendValue(uint16_t(entryCount));
    entries->appendValue(uint16_t(entryCount));
    entries->appendValue(directoryLength);
    entries->appendValue(directoryOffset);
    return entries->appendValue<uint16_t>(0) && isWhole ? entries : nullptr;
}
