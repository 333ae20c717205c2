/*
 * Checks the zip archives that wrap scene data, both through the pair of functions that zip and
 * unzip one block and through the archive class with its named entries. Several tests change bytes
 * at fixed places of the format, so they depend on the layout that the writer produces: one entry
 * named "contents", without extra fields, then the directory and an end record without a comment.
 */
#include "ZandorIO/ZDRIOHKZipFileArchive.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBNumber.h"
#include "TemporaryFolder.h"
#include "ZandorIO/ZipFixtures.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

static HBRef<HBData> dataOf(std::string_view text)
{
    return HBDataCreate(text.data(), int64_t(text.size()));
}

TEST(ZDRIOHKZipFileArchive, GivesBackWhatItHolds)
{
    for (const std::string& text : {std::string("0123456789"), std::string(100000, 'x')}) {
        auto data = dataOf(text);
        auto zipped = ZDRIOCreateZippedData(data);
        ASSERT_TRUE(zipped);
        // A short text may grow by the headers, but by less than 200 bytes; the long one must
        // shrink or stay about as it is.
        EXPECT_LT(zipped->length(), data->length() + 200);
        EXPECT_TRUE(HBEqual(ZDRIOCreateUnzippedData(zipped).get(), data));

        auto commented = HBDataCreateMutableCopy(zipped); // a comment may follow
        commented->append(std::string(100, 'c').data(), 100);
        EXPECT_TRUE(HBEqual(ZDRIOCreateUnzippedData(commented).get(), data));

        auto damaged = HBDataCreateMutableCopy(zipped);
        // The entry's data begins at 38, after a header of 30 bytes and a name of 8, so byte 40
        // lies within the data.
        damaged->mutableBytes()[40] ^= 1;
        EXPECT_EQ(ZDRIOCreateUnzippedData(damaged), nullptr);
    }
}

TEST(ZDRIOHKZipFileArchive, DoesNotBelieveTheSizeOfAnEntry)
{
    auto zipped =
        HBDataCreateMutableCopy(ZDRIOCreateZippedData(dataOf(std::string(1000, 'x')).get()).get());
    auto archive = ZDRIOHKZipFileArchive::initWithData(zipped);
    ASSERT_TRUE(archive);
    auto entry = archive->propertiesForEntryName("contents"_hb);
    ASSERT_TRUE(entry);
    // The directory lies behind the header, the name and the data.
    int64_t directory =
        30 + 8 + entry->get<HBNumber>(kZDRIOHKZipFileArchiveCompressedLength)->integer();
    uint32_t huge = 0xFFFFFFFE;
    // The uncompressed size stands 24 bytes into the directory entry. The value is one less than
    // 0xFFFFFFFF, which would mean that the size stands in a 64-bit field.
    std::copy_n(reinterpret_cast<uint8_t*>(&huge), 4, zipped->mutableBytes() + directory + 24);
    EXPECT_EQ(ZDRIOCreateUnzippedData(zipped), nullptr);
}

TEST(ZDRIOHKZipFileArchive, WritesFilesThatOthersRead)
{
    TemporaryFolder folder;
    auto text = dataOf("some text");
    auto archive =
        ZDRIOHKZipFileArchive::initWithEntryNames(HBArrayCreate({"a"_hb, "\u00e9"_hb}).get(),
            {.contentsForEntryName = [&](HBString*) { return text; }});
    ASSERT_TRUE(archive);
    ASSERT_TRUE(archive->writeToFile(folder / "two.zip"));
    EXPECT_EQ(listZipFile(folder / "two.zip"), "a\n\u00e9\n");

    auto read = ZDRIOHKZipFileArchive::initWithPath(folder / "two.zip");
    ASSERT_TRUE(read);
    std::string word;
    *read->streamForEntryName("\u00e9"_hb) >> word;
    EXPECT_EQ(word, "some");
    EXPECT_EQ(read->contentsForEntryName("b"_hb), nullptr);

    auto unread = ZDRIOHKZipFileArchive::initWithPath(
        folder / "two.zip", ZDRIOHKZipFileArchiveKeepDescriptor);
    // With this option the archive is valid but gives no contents, even for an entry that exists.
    EXPECT_EQ(unread->contentsForEntryName("a"_hb), nullptr);
    EXPECT_TRUE(unread->isValid());
    unread->invalidate();
    EXPECT_FALSE(unread->isValid());
}

// Numbers that are too large for the end record stand in another one.
TEST(ZDRIOHKZipFileArchive, ReadsA64BitDirectory)
{
    auto data = dataOf("text");
    auto zipped = ZDRIOCreateZippedData(data);
    // The end record takes 22 bytes, and the offset of the directory stands 16 bytes into it.
    int64_t end = zipped->length() - 22;
    uint32_t directory;
    std::memcpy(&directory, zipped->bytes() + end + 16, sizeof directory);
    auto file = HBMutableDataCreate();
    file->append(zipped->bytes(), end);
    file->appendValue<uint32_t>(0x06064b50);
    // The size leaves out the signature and itself: 56 - 12 = 44.
    file->appendValue<uint64_t>(44);
    // Skips the versions and disk numbers, 12 bytes after the first 12.
    file->setLength(end + 24);
    file->appendValue<uint64_t>(1); // entries here, and in all
    file->appendValue<uint64_t>(1);
    file->appendValue<uint64_t>(uint64_t(end) - directory);
    file->appendValue<uint64_t>(directory);
    // Written as 64 bits, the signature brings four zero bytes with it, the number of the disk.
    file->appendValue<uint64_t>(0x07064b50);
    file->appendValue(uint64_t(end));
    file->appendValue<uint32_t>(1);
    file->appendValue<uint64_t>(0x06054b50);
    // These eight bytes fill both entry counts and the directory's size, and the next four its
    // offset. All ones send the reader to the 64-bit record.
    file->appendValue<uint64_t>(UINT64_MAX);
    file->appendValue<uint32_t>(UINT32_MAX);
    file->appendValue<uint16_t>(0);
    EXPECT_TRUE(HBEqual(ZDRIOCreateUnzippedData(file).get(), data));
}
