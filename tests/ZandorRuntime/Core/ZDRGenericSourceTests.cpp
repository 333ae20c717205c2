/*
 * Exercises sources of numbers together with the accessors that tell where in the bytes each value
 * lies. The helpers build a mutable source, point its accessor back at it and fill its data; from
 * then on, values are found through the accessor. An archive consists of two halves, a property
 * list with the layout and a block of data with the numbers, which readBack joins again. Later
 * tests feed in layouts with one wrong entry, and two sources that claim each other's data.
 */
#include "FinalizeFromLibrary.h"
#include "LogLines.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"

#include <gtest/gtest.h>

#include <cstring>

// Copies the numbers as raw bytes, so T has to match the layout that the type and the components
// describe. The count follows from the stride: six floats in threes are 24 bytes, divided by a
// stride of 12 that makes two values. A stride of 0 means tightly packed.
template <class T>
static HBRef<ZDRGenericSource> makeSource(
    ZDRBaseType type, int64_t components, const std::vector<T>& numbers, int64_t stride = 0)
{
    auto accessor = ZDRSourceAccessorCreate(type, components, 0, stride, 0);
    auto length = int64_t(numbers.size() * sizeof(T));
    ZDRSourceAccessorSetCount(accessor, length / ZDRSourceAccessorGetStride(accessor));
    // Comes after the count is set, because the data made here has to have room for the bytes
    // copied below.
    auto source = ZDRGenericSourceCreateMutable(accessor, true);
    ZDRSourceAccessorSetSource(accessor, source);
    // The cast holds because the source was created mutable and with data of its own.
    auto data = static_cast<HBMutableData*>(ZDRGenericSourceGetOwnData(source));
    std::memcpy(data->mutableBytes(), numbers.data(), size_t(length));
    return source;
}

static HBRef<ZDRGenericSource> makeFloats(int64_t components, const std::vector<float>& numbers)
{
    return makeSource(kZDRBaseTypeFloat, components, numbers);
}

// The index counts whole values, and the first component is read: index 1 of {1, 2, 3, 4, 5, 6} in
// threes gives 4. The bytes are copied out because an address inside the data need not be aligned
// for a float.
static float floatAt(const ZDRGenericSource* source, int64_t value)
{
    float number;
    std::memcpy(&number, ZDRSourceAccessorGetValuePtrAtIndex(source->accessor, value), 4);
    return number;
}

TEST(ZDRSourceAccessor, KnowsWhetherValuesLieSideBySide)
{
    // The stride of 0 becomes 3 * 4 = 12 bytes. The explicit 16 further down leaves 4 bytes
    // between values, which makes them interleaved.
    auto packed = ZDRSourceAccessorCreate(kZDRBaseTypeFloat, 3, 4, 0, 0);
    EXPECT_EQ(ZDRSourceAccessorGetStride(packed), 12);
    EXPECT_FALSE(ZDRSourceAccessorIsInterleaved(packed));
    auto spread = ZDRSourceAccessorCreate(kZDRBaseTypeFloat, 3, 4, 16, 0);
    EXPECT_TRUE(ZDRSourceAccessorIsInterleaved(spread));

    // Three chars in a stride of 4 leave one byte over. Declared as padding it fills the gap, 3 +
    // 1 = 4, and the values count as lying side by side.
    auto padded = ZDRSourceAccessorCreate(kZDRBaseTypeChar, 3, 4, 4, 0);
    ZDRSourceAccessorSetPadding(padded, 1);
    EXPECT_FALSE(ZDRSourceAccessorIsInterleaved(padded));
    auto copy = ZDRSourceAccessorCreateCopy(padded);
    // The copy does not take over the padding, so the same spare byte counts as a gap again.
    EXPECT_TRUE(ZDRSourceAccessorIsInterleaved(copy));
}

TEST(ZDRSourceAccessor, CopiesValuesWhereThereIsRoom)
{
    auto ten = makeFloats(3, std::vector<float>(30, 1));
    auto twelve = makeFloats(3, std::vector<float>(36));
    LogLines log;
    // The last argument is the index of the first value written. Ten values from index 3 would
    // need 13 places where there are twelve, so nothing is written and one line is logged.
    EXPECT_FALSE(ZDRSourceAccessorCopyDataToAccessor(ten->accessor, twelve->accessor, 3));
    EXPECT_EQ(log.take().size(), 1u);
    EXPECT_EQ(floatAt(twelve, 3), 0);
    // From index 2 the ten values end exactly at the last place, 11, and value 1 keeps its 0.
    EXPECT_TRUE(ZDRSourceAccessorCopyDataToAccessor(ten->accessor, twelve->accessor, 2));
    EXPECT_EQ(floatAt(twelve, 1), 0);
    EXPECT_EQ(floatAt(twelve, 2), 1);
    EXPECT_EQ(floatAt(twelve, 11), 1);

    // Thirty pairs have room enough, but two components do not match three. This refusal logs
    // nothing.
    auto pairs = makeFloats(2, std::vector<float>(60));
    EXPECT_FALSE(ZDRSourceAccessorCopyDataToAccessor(ten->accessor, pairs->accessor, 0));
    EXPECT_TRUE(log.take().empty());
}

// Neither side is interleaved, but one has a byte of padding.
TEST(ZDRSourceAccessor, CopiesBetweenPaddedAndPackedValues)
{
    auto padded = makeSource<int8_t>(kZDRBaseTypeChar, 3, {1, 2, 3, 0, 4, 5, 6, 0}, 4);
    ZDRSourceAccessorSetPadding(padded->accessor, 1);
    auto packed = makeSource<int8_t>(kZDRBaseTypeChar, 3, std::vector<int8_t>(6));
    // Copying six bytes in one go would carry the padding along and give 1 2 3 0 4 5, so the
    // padding has to be skipped after each value.
    ASSERT_TRUE(ZDRSourceAccessorCopyDataToAccessor(padded->accessor, packed->accessor, 0));
    EXPECT_EQ(std::memcmp(packed->data->bytes(), "\1\2\3\4\5\6", 6), 0);
}

TEST(ZDRGenericSource, CopiesDifferInWhatTheyShare)
{
    auto source = makeFloats(1, {1, 2});
    // Both copies are made before the source gets its 5 and must keep the 1. Since the source is
    // mutable, neither may share its bytes.
    auto copy = ZDRGenericSourceCreateCopy(source);
    auto mutableCopy = ZDRGenericSourceCreateMutableCopy(source);
    *static_cast<float*>(ZDRSourceAccessorGetMutableValuePtrAtIndex(source->accessor, 0)) = 5;
    EXPECT_FALSE(ZDRGenericSourceIsMutable(copy));
    EXPECT_TRUE(ZDRGenericSourceIsMutable(mutableCopy));
    EXPECT_EQ(floatAt(copy, 0), 1);
    EXPECT_EQ(floatAt(mutableCopy, 0), 1);
    // What can't change is shared.
    auto second = ZDRGenericSourceCreateCopy(copy);
    EXPECT_EQ(ZDRGenericSourceGetOwnData(second), ZDRGenericSourceGetOwnData(copy));
    // Sharing bytes with another copy does not make a source a dependent one.
    EXPECT_TRUE(ZDRGenericSourceIsPrimary(second));
}

TEST(ZDRGenericSource, KeepsWhatItReadsAndCopiesItPacked)
{
    auto owner = makeFloats(3, {1, 2, 3, 4, 5, 6});
    // One float at offset 8 with a stride of 12 is the third component of each vector, here 3 and
    // 6.
    auto accessor = ZDRSourceAccessorCreate(kZDRBaseTypeFloat, 1, 2, 12, 8);
    ZDRSourceAccessorSetSource(accessor, owner);
    auto member = ZDRGenericSourceCreate(accessor);
    EXPECT_FALSE(ZDRGenericSourceIsPrimary(member));
    // Gives up the test's own reference. The member has to keep the bytes alive, or the next read
    // would go to freed memory.
    owner = nullptr;
    EXPECT_EQ(floatAt(member, 1), 6);
    // Whichever way the member is copied, the copy stands on its own and holds just its two
    // floats: 2 * 4 = 8 bytes, not the owner's 24.
    for (auto copy : {ZDRGenericSourceCreateCopy(member), ZDRGenericSourceCreateDeepCopy(member),
             ZDRGenericSourceCreateMutableCopy(member)}) {
        EXPECT_TRUE(ZDRGenericSourceIsPrimary(copy));
        EXPECT_EQ(ZDRGenericSourceGetOwnData(copy)->length(), 8);
        EXPECT_EQ(floatAt(copy, 1), 6);
    }
}

TEST(ZDRGenericSource, TellsWhenAnAnimationHasWrittenIntoIt)
{
    auto source = makeFloats(1, {0});
    void* address = ZDRSourceAccessorGetMutableValuePtrAtIndex(source->accessor, 0);
    int calls = 0;
    // Counts a call only if the 7 is already in the source, so a call made before the write would
    // leave calls at 0.
    ZDRGenericSourceSetSourceDidChangeDelegationBlock(source,
        [&](ZDRGenericSource* changed) { calls += changed == source && floatAt(changed, 0) == 7; });
    float value = 7;
    // The source is named beside the raw address, since the address alone does not say whose block
    // is to be called.
    ZDRSetValue(source, address, &value, 4);
    EXPECT_EQ(calls, 1);
    ZDRGenericSourceSetSourceDidChangeDelegationBlock(source, nullptr);
    EXPECT_EQ(ZDRGenericSourceGetSourceDidChangeDelegationBlock(source), nullptr);
    ZDRSetValue(source, address, &value, 4);
    EXPECT_EQ(calls, 1);
}

// Adds the source to the library before writing, as the list refers to sources by their number
// there. The result is null if the source cannot be written.
static HBRef<HBDictionary> archive(ZDRGenericSource* source, ZDRLibrary* library)
{
    ZDRLibraryAddEntry(library, source);
    return HBCast<HBDictionary>(ZDRCopyPropertyList(source, library, nullptr, nullptr));
}

// The order matters: the layout comes from the list, the data is then made to fit that layout, and
// the conversion works on the data once it is attached. Null means that the list was refused; a
// source that is returned may still lack data, so callers check both.
static HBRef<ZDRGenericSource> readBack(HBDictionary* list, const HBData* data)
{
    auto source = ZDRGenericSourceCreateEmpty();
    if (!ZDRInitWithPropertyList(source, list, nullptr, nullptr))
        return nullptr;
    auto accessors = HBArrayCreate({source->accessor});
    source->data = ZDRGenericSourceCreateDeserializedDataWithAccessors(source, data, accessors);
    ZDRSourceAccessorsConvertToCurrentPlatform(accessors);
    return source;
}

static HBRef<HBData> archiveData(ZDRGenericSource* source)
{
    auto accessors = HBArrayCreate({source->accessor});
    return ZDRGenericSourceCreateSerializedDataWithAccessors(source, accessors);
}

TEST(ZDRGenericSource, ComesBackFromAnArchive)
{
    auto library = ZDRLibraryCreate();
    // Two vectors of two doubles, 32 bytes in memory and half of that as floats.
    auto vectors = makeSource<double>(kZDRBaseTypeVector2, 1, {1, 2, 3, 4});
    auto list = archive(vectors, library);
    auto data = archiveData(vectors);
    ASSERT_EQ(data->length(), 16); // floats, most significant byte first
    // As floats, 1 is 3F800000 and 2 is 40000000, so the first vector fills these eight bytes.
    EXPECT_EQ(std::memcmp(data->bytes(), "\x3F\x80\0\0\x40\0\0\0", 8), 0);
    auto read = readBack(list, data);
    ASSERT_TRUE(read && read->data);
    // The numbers are doubles again after reading. The comparison can be exact because 1 to 4 lose
    // nothing as floats.
    EXPECT_TRUE(HBEqual(read->data, vectors->data));

    // Shorts have no archive form of their own.
    auto shorts = makeSource<int16_t>(kZDRBaseTypeShort, 1, {-3, 300});
    list = archive(shorts, library);
    data = archiveData(shorts);
    read = readBack(list, data);
    ASSERT_TRUE(read && read->data);
    // The original type does not come back, but a float holds any 16-bit integer exactly, so the
    // values do.
    EXPECT_EQ(read->accessor->baseType, kZDRBaseTypeFloat);
    EXPECT_EQ(floatAt(read, 0), -3);
    EXPECT_EQ(floatAt(read, 1), 300);
}

TEST(ZDRGenericSource, ArchivesOnlyValuesThatAreThere)
{
    for (ZDRBaseType type : {kZDRBaseTypeFloat, kZDRBaseTypeShort}) {
        // Eight bytes are two floats or four shorts, far from the 100 values claimed next. Both
        // types are tried because shorts have to be converted on the way, and neither path may
        // read past the end.
        auto source = makeSource<int32_t>(type, 1, {1, 2});
        ZDRSourceAccessorSetCount(source->accessor, 100);
        EXPECT_EQ(archiveData(source), nullptr) << type;
    }
}

TEST(ZDRGenericSource, DoesNotWriteCountsThatArchivesCannotHold)
{
    auto library = ZDRLibraryCreate();
    // INT32_MAX is the largest count that is written, and one more gives no list at all. Just the
    // layout is archived here, so the source needs no numbers.
    auto accessor = ZDRSourceAccessorCreate(kZDRBaseTypeFloat, 1, INT32_MAX, 0, 0);
    auto source = ZDRGenericSourceCreate(accessor);
    EXPECT_TRUE(archive(source, library));
    ZDRSourceAccessorSetCount(accessor, int64_t(INT32_MAX) + 1);
    EXPECT_FALSE(archive(source, library));
}

// Names one entry of an accessor's list and the wrong number to put there.
struct BadAccessorCase {
    const char* name;
    const char* key;
    int64_t value;
};

class BadAccessor : public testing::TestWithParam<BadAccessorCase> { };

TEST_P(BadAccessor, IsRefused)
{
    auto library = ZDRLibraryCreate();
    auto good = makeFloats(1, {1});
    auto archived = archive(good, library);
    // Starts from a list that was written properly, so that a refusal can be due to the one
    // changed entry alone.
    auto accessor = HBDictionaryCreateMutableCopy(archived->get<HBDictionary>("accessor"_hb));
    accessor->set(HBStringCreate(GetParam().key).get(), HBNumberCreate(GetParam().value));
    auto list = HBDictionaryCreate({{"accessor"_hb, accessor.get()}});
    auto source = ZDRGenericSourceCreateEmpty();
    HBRef<HBError> error;
    EXPECT_FALSE(ZDRInitWithPropertyList(source, list, nullptr, &error));
    // A refusal has to explain itself through the error as well as return false.
    EXPECT_TRUE(error);
}

// kZDRBaseTypeShort is a valid type in memory but is archived as floats, so a list that names it
// is refused like an unknown type. The huge count of 2 to the power of 40 lies beyond INT32_MAX.
INSTANTIATE_TEST_SUITE_P(ZDRGenericSource, BadAccessor,
    testing::Values(BadAccessorCase{"UnknownType", "componentsType", 99},
        BadAccessorCase{"TypeWithoutArchiveForm", "componentsType", kZDRBaseTypeShort},
        BadAccessorCase{"NegativeCount", "valuesCount", -1},
        BadAccessorCase{"HugeCount", "valuesCount", int64_t(1) << 40},
        BadAccessorCase{"NoComponents", "componentsPerValue", 0},
        BadAccessorCase{"NegativeStride", "stride", -4},
        BadAccessorCase{"NegativeOffset", "offset", -4},
        BadAccessorCase{"NegativePadding", "padding", -4}),
    [](const auto& info) { return info.param.name; });

// Two sources of a document that name each other as owners of their data.
TEST(ZDRGenericSource, DoesNotFormRings)
{
    auto library = ZDRLibraryCreate();
    HBRef<ZDRGenericSource> sources[] = {makeFloats(1, {1}), makeFloats(1, {2})};
    HBRef<HBMutableDictionary> accessors[2];
    // Archives both sources before either is finalized, so that each number can be found in the
    // library.
    for (int i = 0; i < 2; i++) {
        auto list = archive(sources[i], library);
        accessors[i] = HBDictionaryCreateMutableCopy(list->get<HBDictionary>("accessor"_hb));
    }
    for (int i = 0; i < 2; i++) {
        // 2 - i crosses the references: the first source names number 2, the second names number
        // 1.
        accessors[i]->set("sourceID"_hb, HBNumberCreate(int64_t(2 - i)));
        auto list = HBDictionaryCreate({{"accessor"_hb, accessors[i].get()}});
        EXPECT_TRUE(finalizeFromLibrary(sources[i], library, list, nullptr));
    }
    // The first source gets the second as its owner. When the second then names the first, the
    // link would close a ring, so it is dropped without an error and the second keeps reading its
    // own data.
    EXPECT_EQ(sources[0]->dataOwner, sources[1]);
    EXPECT_EQ(sources[1]->dataOwner, nullptr);
    EXPECT_EQ(sources[1]->accessor->source, sources[1].get());
}
