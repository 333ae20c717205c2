#include "ZandorIO/ZDRIOHKZipFileArchive.h"

#include "Host/Base/HBArray.h"

#include <gtest/gtest.h>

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
        EXPECT_LT(zipped->length(), data->length() + 200);
        EXPECT_TRUE(HBEqual(ZDRIOCreateUnzippedData(zipped).get(), data));

        auto commented = HBDataCreateMutableCopy(zipped); // a comment may follow
        commented->append(std::string(100, 'c').data(), 100);
        EXPECT_TRUE(HBEqual(ZDRIOCreateUnzippedData(commented).get(), data));

        auto damaged = HBDataCreateMutableCopy(zipped);
        damaged->mutableBytes()[40] ^= 1;
        EXPECT_EQ(ZDRIOCreateUnzippedData(damaged), nullptr);
    }
}

TEST(ZDRIOHKZipFileArchive, DoesNotBelieveTheSizeOfAnEntry)
{
    auto zipped =
        HBDataCreateMutableCopy(ZDRIOCreateZippedData(dataOf(std::string(1000, 'x')).get()).get());
    auto archive = ZDRIOHKZipFileArchiveCreateWithData(zipped);
    ASSERT_TRUE(archive);
    auto entry = archive->propertiesForEntryName("contents"_hb);
    ASSERT_TRUE(entry);
    // The directory lies behind the header, the name and the data.
    int64_t directory = int64_t(30 + 8 + entry->compressedLength);
    uint32_t huge = 0xFFFFFFFE;
    std::copy_n(reinterpret_cast<uint8_t*>(&huge), 4, zipped->mutableBytes() + directory + 24);
    EXPECT_EQ(ZDRIOCreateUnzippedData(zipped), nullptr);
}
