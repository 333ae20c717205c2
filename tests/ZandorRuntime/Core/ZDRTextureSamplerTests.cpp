/*
 * Checks the defaults of a texture sampler, its hash and its way through a property list. The hash
 * carries much of the file: its own table fixes exact values, and the archive tests compare
 * samplers by it instead of field by field. Since the border colour does not enter the hash, those
 * comparisons say nothing about it.
 */
#include "ZandorRuntime/Core/ZDRTextureSampler.h"

#include "LogLines.h"

#include <cmath>

TEST(ZDRTextureSampler, HasDefaults)
{
    auto sampler = ZDRTextureSamplerCreate();
    EXPECT_EQ(ZDRTextureSamplerGetWrapModeS(sampler), kZDRWrapModeClamp);
    EXPECT_EQ(ZDRTextureSamplerGetMinFilter(sampler), kZDRFilterModeLinear);
    EXPECT_FALSE(ZDRTextureSamplerUseMipmaps(sampler));
    EXPECT_EQ(*ZDRTextureSamplerGetBorderColor(sampler), (ZDRColor4{0, 0, 0, 1}));
    EXPECT_EQ(ZDRTextureSamplerGetAnisotropy(sampler), -1);
    EXPECT_EQ(ZDRTextureSamplerGetTextureType(sampler), kZDRTextureTypeOfImage);
    // The shared nearest sampler is bound to 2D textures, unlike a new one, which follows its
    // image.
    EXPECT_EQ(ZDRTextureSamplerGetTextureType(ZDRTextureSamplerNearest()), kZDRTextureType2D);
}

namespace {

struct SamplerHashCase {
    const char* name;
    HBRef<ZDRTextureSampler> (*create)();
    uint32_t hash;
};

} // namespace

// Sets the options to 0, so that the hashes of these cases differ only by what the anisotropy
// adds.
static HBRef<ZDRTextureSampler> withAnisotropy(float anisotropy)
{
    auto sampler = ZDRTextureSamplerCreateWithOptions(0, 0, 0, 0, 0, 0);
    ZDRTextureSamplerSetAnisotropy(sampler, anisotropy);
    return sampler;
}

namespace {

class ZDRTextureSamplerHashes : public testing::TestWithParam<SamplerHashCase> { };

} // namespace

// In these values the top byte is twice the anisotropy: 16 gives 0x20, and the -1 of a default
// sampler gives 0xFE. Twice 128 no longer fits into a byte, and from there on the byte is 0, as it
// is for NaN, whose conversion to an integer C++ leaves undefined. So the last three cases share
// the hash 1.
INSTANTIATE_TEST_SUITE_P(, ZDRTextureSamplerHashes,
    testing::Values(
        SamplerHashCase{"Default", [] { return ZDRTextureSamplerCreate(); }, 0xFE002893},
        SamplerHashCase{"AllTwo",
            [] { return ZDRTextureSamplerCreateWithOptions(2, 2, 2, 2, 2, 2); }, 0xFE00A925},
        SamplerHashCase{"Nearest", [] { return HBRef(ZDRTextureSamplerNearest()); }, 0x02001493},
        SamplerHashCase{
            "Bilinear", [] { return HBRef(ZDRTextureSamplerBilinearNoAnisotropy()); }, 0x02002893},
        SamplerHashCase{"Anisotropy16", [] { return withAnisotropy(16); }, 0x20000001},
        SamplerHashCase{"Anisotropy128", [] { return withAnisotropy(128); }, 1},
        SamplerHashCase{"Anisotropy200", [] { return withAnisotropy(200); }, 1},
        SamplerHashCase{"NoNumber", [] { return withAnisotropy(NAN); }, 1}),
    [](const auto& info) { return info.param.name; });

TEST_P(ZDRTextureSamplerHashes, NameWrapsFiltersAndAnisotropy)
{
    auto sampler = GetParam().create();
    EXPECT_EQ(ZDRTextureSamplerHash(sampler), GetParam().hash);
    EXPECT_EQ(HBHash(sampler), GetParam().hash);
    // Samplers that differ only in their border colour share a hash, so an equal hash does not
    // prove equal samplers.
    ZDRTextureSamplerSetBorderColor(sampler, {1, 0, 0, 1});
    EXPECT_EQ(ZDRTextureSamplerHash(sampler), GetParam().hash);
}

// Runs both steps of reading on a new sampler, without a library. Both must succeed even for bad
// values, which are reported through the error and not by a refusal.
static HBRef<ZDRTextureSampler> read(HBObject* list, HBRef<HBError>* error = nullptr)
{
    auto sampler = ZDRTextureSamplerCreate();
    EXPECT_TRUE(ZDRInitWithPropertyList(sampler, list, nullptr, error));
    EXPECT_TRUE(ZDRFinalizeDeserialization(sampler, nullptr, list, error));
    return sampler;
}

TEST(ZDRTextureSamplerArchive, BringsItBack)
{
    auto sampler = ZDRTextureSamplerCreateWithOptions(1, 2, 1, 3, 4, 1);
    ZDRTextureSamplerSetAnisotropy(sampler, 4);
    auto list = ZDRCopyPropertyList(sampler, nullptr, nullptr, nullptr);
    auto numbers = HBCast<HBDictionary>(list);
    // The types of the numbers are part of the format: wrap modes are written as integers, the
    // anisotropy as a float.
    EXPECT_EQ(numbers->get<HBNumber>("wrapT"_hb)->numberType(), kHBNumberTypeInt);
    EXPECT_EQ(numbers->get<HBNumber>("anisotropy"_hb)->numberType(), kHBNumberTypeFloat);
    EXPECT_EQ(ZDRTextureSamplerHash(read(list).get()), ZDRTextureSamplerHash(sampler));
}

TEST(ZDRTextureSamplerArchive, TakesDefaultsForWhatIsMissingOrNoNumber)
{
    auto empty = read(HBDictionaryCreate().get());
    EXPECT_EQ(ZDRTextureSamplerHash(empty), 0xA8A5u);
    // A missing anisotropy is read as 0, not as the -1 of a new sampler, so an empty list does not
    // give the same sampler as ZDRTextureSamplerCreate.
    EXPECT_EQ(ZDRTextureSamplerGetAnisotropy(empty), 0);

    LogLines log;
    HBRef<HBError> error;
    // A string of digits and a boolean are not taken as numbers. Both fall back to what an empty
    // list gives, hence the same hash.
    auto list = HBDictionaryCreate({{"wrapS"_hb, "3"_hb}, {"anisotropy"_hb, kHBTrue}});
    EXPECT_EQ(ZDRTextureSamplerHash(read(list, &error).get()), 0xA8A5u);
    ASSERT_NE(error, nullptr);
    EXPECT_EQ(error->code, -5);
    // Two values were bad, and two lines were logged.
    EXPECT_EQ(log.take().size(), 2u);
}
