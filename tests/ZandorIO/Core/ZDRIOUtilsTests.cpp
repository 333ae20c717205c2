/*
 * Checks small helpers for names, paths and numbers in text, mostly with tables of inputs and
 * results. The inputs are chosen at the edges: escaped characters, empty parts, missing names and
 * a locale with a decimal comma.
 */
#include "ZandorIO/Core/ZDRIOUtils.h"

#include "Host/Base/GermanLocale.h"

TEST(ZDRIOUtils, FindsFileNamesInURLs)
{
    // %5C is a backslash, which parts names as a slash does. One at the end is passed over, and
    // without a path the host serves as the name.
    const std::pair<const char*, const char*> cases[] = {
        {"file:///a/b%20c.png", "b c.png"},
        {"file://C:%5Cdir%5Cx.png", "x.png"},
        {"file://C:%5Cdir%5C", "dir"},
        {"file://host", "host"},
    };
    for (auto [url, name] : cases)
        EXPECT_EQ(ZDRIOCopyLastPathComponent(HBURLCreate(url).get())->text(), name) << url;
    EXPECT_EQ(ZDRIOCopyLastPathComponent(HBURLCreate("#id").get()), nullptr);
}

TEST(ZDRIOUtils, URLsGiveTheirTextAndTheirPath)
{
    // The name of 300 letters would not fit a buffer of 256 bytes.
    auto folder = HBURLCreate("file:///" + std::string(300, 'a') + "/");
    auto url = HBURLCreate("b%20c.png", folder);
    EXPECT_EQ(ZDRIOCreateStringFromHBURL(url), "b%20c.png");
    EXPECT_EQ(ZDRIOCreateCPathFromHBURL(url), "/" + std::string(300, 'a') + "/b c.png");
}

// The numbers are the whole array after the call. A 9 stands where nothing was written.
struct FloatsCase {
    const char* text;
    bool complete;
    std::array<float, 3> numbers;
};

TEST(ZDRIOUtils, ReadsFloatsWhateverTheLocale)
{
    GermanLocale german;
    // Each single space parts two numbers, so "1  2" has an empty one between, which reads as 0.
    // The line break in "1 2\n" likewise opens an empty third.
    const FloatsCase cases[] = {
        {"0.5 2\t3 x", true, {0.5, 2, 3}},
        {"1 2", false, {1, 2, 9}},
        {"1  2", true, {1, 0, 2}},
        {"1 2\n", true, {1, 2, 0}},
        {"", false, {0, 9, 9}},
    };
    for (const auto& [text, complete, expected] : cases) {
        std::array<float, 3> numbers{9, 9, 9};
        EXPECT_EQ(ZDRIOReadFloatVectorFromCString(text, numbers.data(), 3), complete) << text;
        EXPECT_EQ(numbers, expected) << text;
    }
    EXPECT_FALSE(ZDRIOReadFloatVectorFromCString("1", nullptr, 0));
}

TEST(ZDRIOUtils, TrimsAndRenames)
{
    EXPECT_EQ(ZDRIOCopyTrimmedCString(" \t a b\n"), "a b");
    EXPECT_EQ(ZDRIOCopyTrimmedCString(" \t"), "");
    // A dot in a folder's name or at the start of a file's name begins no extension, so ".c"
    // becomes ".c.zdr".
    const std::tuple<HBString*, const char*> cases[] = {
        {"/a.b/c.dae"_hb, "/a.b/c.zdr"}, {"/a.b/c"_hb, "/a.b/c.zdr"}, {"/a/.c"_hb, "/a/.c.zdr"}};
    for (auto [path, renamed] : cases)
        EXPECT_EQ(ZDRIOCopyFilePathByChangingExtension(path, "zdr")->text(), renamed);
    EXPECT_EQ(ZDRIOCopyFilePathByChangingExtension("/a/"_hb, "zdr"), nullptr);
}
