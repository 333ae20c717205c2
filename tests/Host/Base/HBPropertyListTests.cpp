/*
 * Checks how property lists are read from the binary form and from XML, and how they are written
 * in the binary form. Most tests go through read() and write(), which turn a refusal into null or
 * an empty string, and compare results by HBEqual, by describe() or by bytes. Lists that the
 * writer would not make, such as cycles, false lengths and odd reference sizes, are put together
 * by arrays() and sharedData(). The later tests fix limits on depth and on repeated content, which
 * keep a small input from growing without bound.
 */
#include "Host/Base/HBPropertyList.h"

#include "Host/Base/GermanLocale.h"
#include "Host/Base/HBArray.h"
#include "Host/Base/HBDate.h"
#include "Host/Base/HBFile.h"
#include "Host/Base/HBNumber.h"
#include "TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <pthread.h>

using std::string_literals::operator""s;

// Turns pairs of hex digits into bytes: "62 70" gives "bp". The i++ inside substr() steps over the
// second digit of a pair, so blanks may stand between pairs but not within one.
static std::string bytesOf(std::string_view hex)
{
    std::string bytes;
    for (size_t i = 0; i < hex.size(); i++) {
        if (hex[i] != ' ')
            bytes += char(std::stoi(std::string(hex.substr(i++, 2)), nullptr, 16));
    }
    return bytes;
}

// Read from a block of its own, so that the address sanitizer sees each byte too far.
static HBRef<HBObject> read(std::string_view bytes, HBRef<HBError>* error = nullptr)
{
    auto data = HBDataCreate(bytes.data(), int64_t(bytes.size()));
    return HBPropertyListCreateWithData(data, error);
}

// Gives "" for a list that is refused. No written list is empty, as each begins with a header, so
// tests can compare with "" to expect a refusal.
static std::string write(const HBRef<HBObject>& list)
{
    auto data = HBPropertyListCreateData(list);
    return data ? std::string(reinterpret_cast<const char*>(data->bytes()), size_t(data->length()))
                : "";
}

// Keys and values in their order.
static std::string describe(const HBRef<HBObject>& object)
{
    return object ? std::string(HBCopyDescription(object)->text()) : "null";
}

// Mixes what the form treats differently: plain ASCII and other text, a boolean, and integers that
// need one, two and eight bytes.
static HBRef<HBObject> sampleList()
{
    auto first = HBNumberCreate(1), second = HBNumberCreate(300), third = HBNumberCreate(-1);
    auto ids = HBArrayCreate({first, second, third});
    return HBDictionaryCreate(
        {{"version"_hb, "0.12"_hb}, {"zipped"_hb, kHBFalse}, {"ids"_hb, ids}, {"name"_hb, "é"_hb}});
}

static const std::string kSampleBytes = bytesOf(
    "62 70 6c 69 73 74 30 30 d4 01 02 03 04 05 06 07 0b 57 76 65 72 73 69 6f 6e 56 7a 69 70 70 65"
    "64 53 69 64 73 54 6e 61 6d 65 54 30 2e 31 32 08 a3 08 09 0a 10 01 11 01 2c 13 ff ff ff ff ff"
    "ff ff ff 61 00 e9 08 11 19 20 24 29 2e 2f 33 35 38 41 00 00 00 00 00 00 01 01 00 00 00 00 00"
    "00 00 0c 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 44");

TEST(HBPropertyList, WritesTheBinaryForm)
{
    auto list = sampleList();
    // Compares the exact bytes, so that writing an equal list with its objects in another order or
    // size fails as well.
    EXPECT_EQ(write(list), kSampleBytes);
    auto again = read(kSampleBytes);
    EXPECT_TRUE(HBEqual(again, list));
    EXPECT_EQ(describe(again), describe(list));
}

// For each position the list is first cut off there, which must be refused, and then read with
// each of the 256 values in that byte.
TEST(HBPropertyList, SurvivesAnyByteThatIsWrongOrMissing)
{
    for (size_t i = 0; i < kSampleBytes.size(); i++) {
        EXPECT_EQ(read(std::string_view(kSampleBytes).substr(0, i)), nullptr);
        std::string bytes = kSampleBytes;
        for (int value = 0; value < 256; value++) {
            bytes[i] = char(value);
            HBRef<HBError> error;
            auto list = read(bytes, &error);
            // Exactly one of the two is set: a list without an error, or an error without a list.
            ASSERT_NE(list == nullptr, error == nullptr);
            // A few of them are other lists.
            if (list) {
                // For such a list, one more round through write() and read() must not change the
                // bytes.
                ASSERT_EQ(write(read(write(list))), write(list));
            }
        }
    }
}

// As programs leave it that cut a name after so many units.
TEST(HBPropertyList, ReadsTextsThatEndWithinAnEmoji)
{
    // The emoji lies in the file as the UTF-16 units D83D and DE00. The second is overwritten with
    // that of "b", so the first is left alone and has to become U+FFFD. Four bytes replace four,
    // which keeps all lengths and offsets valid. The suffix s is needed for the zero bytes, and \0
    // is used because \x00b would be read as one hex number.
    std::string bytes = write(HBArrayCreate({"name"_hb, "a😀"_hb}));
    size_t emoji = bytes.find("\xD8\x3D\xDE\x00"s);
    ASSERT_NE(emoji, std::string::npos);
    bytes.replace(emoji, 4, "\xD8\x3D\0b"s);
    auto list = HBCast<HBArray>(read(bytes));
    ASSERT_TRUE(list);
    EXPECT_TRUE(list->at<HBString>(0)->equals("name"));
    EXPECT_TRUE(list->at<HBString>(1)->equals("a\uFFFDb"));
}

// Numbers of each kind and length stay what they are; texts, data and arrays on both sides of the
// lengths whose form differs.
TEST(HBPropertyList, KeepsEveryKindOfValue)
{
    auto list = HBMutableArrayCreate();
    // These lie on both sides of the largest values for one, two and four bytes, with both ends of
    // the signed range. Negative integers take eight bytes.
    for (int64_t integer :
        {0L, 255L, 256L, 65535L, 65536L, 4294967295L, 4294967296L, INT64_MAX, -1L, INT64_MIN})
        list->append(HBNumberCreate(integer));
    // Each real is added as a double and as a float, which have to stay apart. -0.0 is here for
    // its sign.
    for (double real : {1.0, -0.0, 0.1, 1e300, double(INFINITY)}) {
        list->append(HBNumberCreate(real));
        list->append(HBNumberCreate(float(real)));
    }
    // Up to 14 the length fits into the first byte of an object; from 15 on an integer follows it,
    // which takes one byte up to 255, two from 256 and four for 70000. The emoji forces the second
    // text into UTF-16.
    for (size_t length : {0, 14, 15, 255, 256, 70000}) {
        list->append(HBStringCreate(std::string(length, 'a')));
        list->append(HBStringCreate(std::string(length, 'a') + "😀"));
        list->append(HBDataCreate(std::string(length, 'd').data(), int64_t(length)));
        list->append(HBArrayCreateWithVector(std::vector<HBRef<HBObject>>(length, kHBTrue)));
    }
    list->append(HBDateCreate(0.1));
    list->append(HBDictionaryCreate());

    auto again = read(write(list));
    ASSERT_TRUE(HBEqual(again, list));
    auto array = HBCast<HBArray>(again);
    for (int64_t i = 0; i < list->count(); i++) {
        // Gives null for an element that is no number, which the loop then skips.
        auto before = list->at<HBNumber>(i), after = array->at<HBNumber>(i);
        if (!before)
            continue;
        // Integers are stored without their original type and all come back as long, while floats
        // and doubles keep theirs.
        EXPECT_EQ(
            after->numberType(), before->isInteger() ? kHBNumberTypeLong : before->numberType());
        // Comparing values would not do here, since 0.0 == -0.0.
        EXPECT_EQ(std::signbit(after->doubleValue()), std::signbit(before->doubleValue()));
    }
}

// `name` becomes part of the test's name, so it has to be unique and made of letters and digits.
// `description` is what describe() gives, "null" for a refusal.
struct XMLCase {
    const char* name;
    const char* value; // inside <plist>
    const char* description;
};

// GoogleTest finds this by the type of its argument and shows the XML of a failed case instead of
// its raw bytes.
static void PrintTo(const XMLCase& entry, std::ostream* out)
{
    *out << entry.value;
}

class XMLPropertyList : public testing::TestWithParam<XMLCase> { };

// Puts the value between the lines of a usual document, so a case with an empty value is a <plist>
// with nothing but blanks in it.
TEST_P(XMLPropertyList, IsReadOrRefused)
{
    auto text = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<plist version=\"1.0\">\n"
        + std::string(GetParam().value) + "\n</plist>\n";
    HBRef<HBError> error;
    auto list = read(text, &error);
    EXPECT_EQ(describe(list), GetParam().description);
    EXPECT_EQ(error == nullptr, list != nullptr);
}

// Blanks around an integer are dropped, but those in a text stay. 18446744073709551615 is 2^64 -
// 1, too large for a signed integer, and is described as 2^64, the nearest double. The refused
// date is February 29 of a year without one.
INSTANTIATE_TEST_SUITE_P(Cases, XMLPropertyList,
    testing::Values(
        XMLCase{"Order", "<dict><key>b</key><true/><key>a</key><array><false/></array></dict>",
            "{b = true, a = (false)}"},
        XMLCase{"Text", "<string> é&lt;&#x1F600;<![CDATA[&]]><!-- no --> </string>", " é<😀& "},
        XMLCase{"Integers",
            "<array><integer> +7 </integer><integer>-9223372036854775808</integer></array>",
            "(7, -9223372036854775808)"},
        XMLCase{"Unsigned", "<integer>18446744073709551615</integer>", "18446744073709551616"},
        XMLCase{"NotWhole", "<integer>7.5</integer>", "null"},
        XMLCase{"Reals", "<array><real>0.5</real><real>-1e3</real><real>-inf</real></array>",
            "(0.5, -1000, -inf)"},
        XMLCase{"NoReal", "<real>0,5</real>", "null"},
        XMLCase{"Date", "<date>2024-02-29T12:34:56Z</date>", "2024-02-29T12:34:56Z"},
        XMLCase{"NoDate", "<date>2023-02-29T12:34:56Z</date>", "null"},
        XMLCase{"BadData", "<data>YW!j</data>", "null"}, //
        XMLCase{"Empty", "", "null"},                    //
        XMLCase{"TwoValues", "<true/><true/>", "null"},
        XMLCase{"KeyAlone", "<dict><key>a</key></dict>", "null"},
        XMLCase{"ValueAlone", "<dict><true/></dict>", "null"},
        XMLCase{"KeyInArray", "<array><key>a</key></array>", "null"},
        XMLCase{"KeyAsList", "<key>a</key>", "null"},
        XMLCase{"ElementInText", "<string>a<true/></string>", "null"},
        XMLCase{"TextInArray", "<array>a</array>", "null"},
        XMLCase{"UnknownElement", "<set/>", "null"},
        XMLCase{"UnknownEntity", "<string>&what;</string>", "null"},
        XMLCase{"NotClosed", "<array><true/>", "null"}),
    [](const auto& info) { return info.param.name; });

// German numbers have a decimal comma. Functions such as strtod follow the locale and would stop
// at the point, making 0.5 a 0.
TEST(HBPropertyList, ReadsNumbersAlikeInEveryLocale)
{
    GermanLocale locale;
    EXPECT_EQ(describe(read("<plist><real>0.5</real></plist>")), "0.5");
}

TEST(HBPropertyList, IsWrittenIntoAFile)
{
    TemporaryFolder folder;
    auto list = sampleList();
    EXPECT_TRUE(HBPropertyListWriteToFile(list, folder / "list"));
    auto again = HBPropertyListCreateWithData(HBFileRead(folder / "list").get());
    EXPECT_TRUE(HBEqual(again, list));

    HBRef<HBError> error;
    // The two failures differ by domain: a list that cannot be written is an error of the file's
    // content, a folder that is missing is one of the system.
    EXPECT_FALSE(HBPropertyListWriteToFile(kHBNull, folder / "list", &error));
    EXPECT_EQ(error->domain, kHBErrorDomainFile);
    EXPECT_FALSE(HBPropertyListWriteToFile(list, folder / "no/list", &error));
    EXPECT_EQ(error->domain, kHBErrorDomainPOSIX);

    // The first reason stays.
    error = nullptr;
    auto missing = HBFileRead(folder / "no/list", &error);
    EXPECT_FALSE(HBPropertyListCreateWithData(missing, &error));
    EXPECT_EQ(error->domain, kHBErrorDomainPOSIX);
    // Cleared, because an error that is already set would be kept. Without one, null data gets an
    // error of its own.
    error = nullptr;
    EXPECT_FALSE(HBPropertyListCreateWithData(nullptr, &error));
    EXPECT_EQ(error->domain, kHBErrorDomainFile);
}

// `count` must not be negative, since the loop ends only when it meets zero.
static std::string repeat(std::string_view text, int count)
{
    std::string repeated;
    while (count--)
        repeated += text;
    return repeated;
}

TEST(HBPropertyList, ReadsLargeAndDeepXML)
{
    // Two million groups of "YWJj" give "abc" each, with white space between them that must be
    // skipped, and "YQ==" gives one more "a". That makes 6 MiB and one byte, ending in "abca".
    auto data = read("<plist><data>" + repeat("YWJj\n\t", 2 << 20) + "YQ==</data></plist>");
    ASSERT_NE(data, nullptr);
    auto bytes = HBCast<HBData>(data)->span();
    EXPECT_EQ(std::string(bytes.end() - 4, bytes.end()), "abca");
    EXPECT_EQ(bytes.size(), size_t(6 << 20) + 1);

    // The outer element is not counted in `levels`. 2500 arrays are read and 3000 refused; where
    // between them the limit for XML lies is left open.
    auto nested = [](int levels) {
        return "<plist>" + repeat("<array>", levels) + repeat("</array>", levels) + "</plist>";
    };
    EXPECT_NE(read(nested(2500)), nullptr);
    EXPECT_EQ(read(nested(3000)), nullptr);
}

TEST(HBPropertyList, OpensNothingThatADocumentTypeNamesAndRefusesEntities)
{
    // No file is at this place, so the list can only be read if nobody tries to open it.
    std::string type = "<!DOCTYPE plist PUBLIC \"-//A//DTD\" \"file:///nowhere/at/all.dtd\"";
    EXPECT_EQ(read(type + "><plist><true/></plist>"), kHBTrue);

    // Each entity names the one before it ten times. a0 is "lol", so a11 would stand for 10^11
    // copies of it, from a document of about a kilobyte.
    std::string bomb = type + " [<!ENTITY a0 \"lol\">";
    for (int i = 1; i < 12; i++) {
        auto name = "&a" + std::to_string(i - 1) + ";";
        bomb += "<!ENTITY a" + std::to_string(i) + " \"" + repeat(name, 10) + "\">";
    }
    HBRef<HBError> error;
    EXPECT_EQ(read(bomb + "]><plist><string>&a11;</string></plist>", &error), nullptr);
    EXPECT_TRUE(HBErrorCopyLocalizedDescription(error)->contains("entities"));
    // A declared entity is enough for a refusal, even if nothing uses it.
    EXPECT_EQ(read(type + " [<!ENTITY % p \"\">]><plist><true/></plist>"), nullptr);
}

TEST(HBPropertyList, WritesEqualTextsAndNumbersOnce)
{
    // Made from different integer types, but equal and thus written once. The real 1.0 has another
    // form and needs an object of its own.
    auto one = HBNumberCreate(1), again = HBNumberCreate(int64_t(1));
    auto real = HBNumberCreate(1.0);
    auto text = HBStringCreate("a");
    auto empty = HBArrayCreate(), otherEmpty = HBArrayCreate();
    auto list = HBArrayCreate({one, again, real, text, "a"_hb, empty, otherEmpty});
    // Skips the header of eight bytes. The references of the outer array are 1 1 2 3 3 4 4: both
    // integers share an object, and so do both texts and both empty arrays.
    EXPECT_EQ(write(list).substr(8, 20),
        bytesOf("a7 01 01 02 03 03 04 04 10 01 23 3f f0 00 00 00 00 00 00 51"));
}

TEST(HBPropertyList, DataOfABinaryListIsNotCopied)
{
    auto bytes = HBDataCreate("0123456789", 10);
    auto file = HBPropertyListCreateData(bytes);
    auto again = HBCast<HBData>(HBPropertyListCreateWithData(file));
    EXPECT_TRUE(HBEqual(again, bytes));
    // The header takes eight bytes and the marker one, so the content begins at 9. From 15 bytes
    // on, a separate length would follow the marker and move it.
    EXPECT_EQ(again->bytes(), file->bytes() + 9);
}

TEST(HBPropertyList, RefusesToWriteWhatCouldNotBeRead)
{
    auto list = HBMutableArrayCreate();
    // The list holds itself, so following its elements would never end.
    list->append(list);
    list->append(list);
    HBRef<HBError> error;
    EXPECT_EQ(HBPropertyListCreateData(list, &error), nullptr);
    EXPECT_EQ(error->code, kHBErrorFileCorrupt);
    // Breaks the cycle of references, which would otherwise keep the list alive for good.
    list->removeAll();

    // Keys have to be texts, and neither the null object nor a null pointer has a form in the
    // file.
    EXPECT_EQ(write(HBDictionaryCreate({{kHBTrue, kHBTrue}})), "");
    EXPECT_EQ(write(HBArrayCreate({kHBNull})), "");
    EXPECT_EQ(write(nullptr), "");
}

// `levels` arrays inside each other, each holding the next one so many times.
static HBRef<HBObject> nest(int levels, size_t references, HBRef<HBObject> innermost = kHBTrue)
{
    // Every place of an array holds the same object, so nest(12, 10) needs only 12 arrays for
    // 10^12 places.
    while (levels--)
        innermost = HBArrayCreateWithVector(std::vector(references, innermost));
    return innermost;
}

TEST(HBPropertyList, WritesWhatIsSharedAsLongAsItFits)
{
    // 2500 levels of arrays are the most that can be written; one more is refused.
    EXPECT_NE(write(nest(2500, 1)), "");
    EXPECT_EQ(write(nest(2501, 1)), "");
    // Shared objects are few here, but count at each place where they are met: 10^12 places,
    // 2^2500 places, about 10 GB of data, and 10^8 numbers. The 90,000 places of nest(2, 300)
    // below still fit.
    EXPECT_EQ(write(nest(12, 10)), "");
    EXPECT_EQ(write(nest(2500, 2)), "");
    EXPECT_EQ(write(nest(1, 10000, HBMutableDataCreate(1 << 20))), "");
    EXPECT_EQ(write(nest(2, 10000, HBNumberCreate(1))), "");

    auto shared = nest(2, 300);
    auto again = read(write(shared));
    EXPECT_TRUE(HBEqual(again, shared));

    // Met near the top first, and then again at the end of a long chain.
    auto chain = nest(1500, 1), longer = nest(1000, 1, chain);
    // `chain` is fine at its first place, but at its second it lies below 1000 more arrays and the
    // outer one, which makes 2501 levels. That it was met before must not hide this.
    EXPECT_EQ(write(HBArrayCreate({chain, longer})), "");
}

// A list of arrays that refer to each other: `references[i]` is what array i holds.
// Offsets and references take `size` bytes.
static std::string arrays(const std::vector<std::vector<int>>& references, int size = 2)
{
    std::string bytes = "bplist00", offsets;
    // Appends the lowest `length` bytes of a value, the highest of them first: 0x1234 with length
    // 2 gives 12 34.
    auto put = [](std::string& bytes, uint64_t value, int length) {
        while (length--)
            bytes += char(value >> 8 * length);
    };
    for (const auto& array : references) {
        put(offsets, bytes.size(), size);
        // The count shares this byte with the marker, so an array may hold at most 14 references.
        put(bytes, 0xA0 + array.size(), 1);
        for (int reference : array)
            put(bytes, uint64_t(reference), size);
    }
    uint64_t start = bytes.size();
    bytes += offsets;
    // Starts the trailer: six zero bytes and the sizes of an offset and of a reference. The number
    // of objects, the index of the outermost one and the start of the offsets follow, with eight
    // bytes each.
    put(bytes, uint64_t(size << 8 | size), 8);
    put(bytes, references.size(), 8);
    put(bytes, 0, 8);
    put(bytes, start, 8);
    return bytes;
}

TEST(HBPropertyList, RefusesLengthsBeyondTheData)
{
    // Cuts off the header and the one-byte array, which leaves its offset, 8, and the trailer. Any
    // other single object can then be put in between.
    auto end = arrays({{}}).substr(9); // of a list with one object
    // The large lengths would overflow when they are added to a position or multiplied by the size
    // of an element. In the last two, the object ends before its length does.
    for (const char* object : {"4f 13 7f ff ff ff ff ff ff ff", "6f 13 7f ff ff ff ff ff ff ff",
             "af 13 ff ff ff ff ff ff ff ff", "df 13 40 00 00 00 00 00 00 00", "5f 14 00",
             "4f 13"}) {
        auto bytes = "bplist00" + bytesOf(object) + end;
        // The offsets now start behind the new object, and the last byte of the trailer has to say
        // so.
        bytes.back() = char(8 + bytesOf(object).size());
        HBRef<HBError> error;
        EXPECT_EQ(read(bytes, &error), nullptr) << object;
        EXPECT_TRUE(HBErrorCopyLocalizedDescription(error)->contains("longer")) << object;
    }
}

// Array i holds array i + 1 at each of its places and the last one is empty: chain(3, 2) gives
// {{1, 1}, {2, 2}, {}}. `levels` includes the empty one and must be at least 1.
static std::vector<std::vector<int>> chain(int levels, int references)
{
    std::vector<std::vector<int>> arrays;
    for (int i = 1; i < levels; i++)
        arrays.push_back(std::vector<int>(size_t(references), i));
    arrays.push_back({});
    return arrays;
}

// An array that refers to one piece of data at each of its places.
static std::string sharedData(uint32_t places, uint32_t length)
{
    std::string bytes = "bplist00";
    auto put = [&](uint64_t value, int length) {
        while (length--)
            bytes += char(value >> 8 * length);
    };
    // Writes an array whose length follows in four bytes, and then a one-byte reference to object
    // 1 for each place.
    put(0xAF12, 2);
    put(places, 4);
    bytes.append(places, 1);
    put(0x4F12, 2);
    put(length, 4);
    bytes.append(length, 'x');
    uint64_t start = bytes.size();
    // The array starts behind the header at 8. Its marker, length and references take 6 + places
    // bytes, so the data starts at 14 + places.
    put(8, 4);
    put(14 + places, 4);
    put(0x0401, 8);
    put(2, 8);
    put(0, 8);
    put(start, 8);
    return bytes;
}

TEST(HBPropertyList, ReadsWhatOtherProgramsShare)
{
    // An array with 100 references to one dictionary, {a = true, b = true, c = true, d = true}.
    auto bytes = "bplist00" + bytesOf("af 10 64") + std::string(100, 1)
        + bytesOf("d4 02 03 04 05 06 06 06 06 51 61 51 62 51 63 51 64 09"
                  "08 6f 78 7a 7c 7e 80 00 00 00 00 00 00 01 01 00 00 00 00 00 00 00 07"
                  "00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 81");
    auto list = HBCast<HBArray>(read(bytes));
    ASSERT_TRUE(list);
    EXPECT_EQ(describe(list->at(99)), "{a = true, b = true, c = true, d = true}");
}

TEST(HBPropertyList, ReadsIntegersOf128Bits)
{
    auto end = arrays({{}}).substr(9);
    // The first needs 64 bits without a sign and is rounded to a double, the second just fits into
    // a signed integer, and the third is negative through all 16 bytes.
    const std::pair<const char*, const char*> cases[] = {
        {"00 00 00 00 00 00 00 00 ff ff ff ff ff ff ff ff", "18446744073709551616"},
        {"00 00 00 00 00 00 00 00 7f ff ff ff ff ff ff ff", "9223372036854775807"},
        {"ff ff ff ff ff ff ff ff ff ff ff ff ff ff ff fe", "-2"},
    };
    for (auto [integer, description] : cases) {
        auto bytes = "bplist00" + bytesOf("14") + bytesOf(integer) + end;
        // Header, marker and 16 bytes of the integer lie before the offsets.
        bytes.back() = char(8 + 17);
        EXPECT_EQ(describe(read(bytes)), description);
    }
}

TEST(HBPropertyList, ReadsSharedDataWithinReason)
{
    // Each place counts with the full length: 100 MiB in all are read, while 1000 places, nearly 1
    // GiB, are refused, although the file is hardly larger than 1 MiB.
    auto list = HBCast<HBArray>(read(sharedData(100, 1 << 20)));
    ASSERT_TRUE(list);
    EXPECT_EQ(list->at<HBData>(99)->length(), 1 << 20);
    EXPECT_EQ(read(sharedData(1000, 1 << 20)), nullptr);
}

TEST(HBPropertyList, ReadsDeepAndSharedArraysWithinReason)
{
    EXPECT_NE(read(arrays(chain(2500, 1))), nullptr);
    EXPECT_EQ(read(arrays(chain(3000, 1))), nullptr);
    // References and offsets may have any size from one to eight bytes, not only powers of two.
    for (int size = 1; size <= 8; size++)
        EXPECT_EQ(describe(read(arrays({{2, 1}, {2, 2}, {}}, size))), "((), ((), ()))");
    // An array that holds itself, directly or through another one, is refused. One that is merely
    // shared, as in the next line, is not.
    EXPECT_EQ(read(arrays({{0}})), nullptr);
    EXPECT_EQ(read(arrays({{1, 1}, {0}})), nullptr);
    EXPECT_NE(read(arrays({{1, 1, 1}, {2}, {}})), nullptr);
    EXPECT_EQ(read(arrays(chain(13, 10))), nullptr);

    // The arrays from 1 to 1500 are read near the top, and then found again below 1501 to 3000.
    auto shared = chain(3001, 1);
    // The way through 1501 to 3000 goes on at 1000 and ends at 1500, about 2000 levels deep. Going
    // on at 1 instead makes it 3001 levels, though each array was already read at a small depth.
    shared[0] = {1, 1501};
    shared[1500] = {};
    shared[3000] = {1000};
    EXPECT_NE(read(arrays(shared)), nullptr);
    shared[3000] = {1};
    EXPECT_EQ(read(arrays(shared)), nullptr);
}

TEST(HBPropertyList, ReadsDeepListsOnThreadsWithSmallStacks)
{
    // std::thread cannot set the size of a stack, so this uses pthreads. The deepest list that is
    // accepted has to be readable within 2 MiB.
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    ASSERT_EQ(pthread_attr_setstacksize(&attributes, 2 << 20), 0);
    pthread_t thread;
    auto readDeepList = [](void*) -> void* {
        EXPECT_NE(read(arrays(chain(2500, 1))), nullptr);
        return nullptr;
    };
    ASSERT_EQ(pthread_create(&thread, &attributes, readDeepList, nullptr), 0);
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
}
