#include "LogLines.h"
#include "ZandorRuntime/Core/MeshFixtures.h"

#include "ZandorRuntime/Core/ZDRComponent.h"

#include <cmath>
#include <limits>

static constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

TEST(ZDRMeshSource, IsMadeOfBytesFloatsAndDoublesOnly)
{
    auto data = HBMutableDataCreate(24);
    auto make = [&](HBNumberType type) {
        return ZDRMeshSourceCreate(data, kZDRMeshSemanticVertex, 2, 3, type);
    };
    LogLines log;
    EXPECT_FALSE(make(kHBNumberTypeShort));
    EXPECT_FALSE(make(kHBNumberTypeInt));
    EXPECT_EQ(log.take().size(), 2u);
    EXPECT_EQ(ZDRSourceAccessorGetStride(make(kHBNumberTypeFloat)->accessor), 12);
}

struct MissingCase {
    const char* name;
    ZDRMeshSourceSemantic semantic;
    ZDRBaseType type;
    double third, fourth;
};

class MissingComponents : public testing::TestWithParam<MissingCase> { };

TEST_P(MissingComponents, AreSetAsTheSemanticWants)
{
    auto [name, semantic, type, third, fourth] = GetParam();
    auto accessor = ZDRSourceAccessorCreate(type, 4, 1, 0, 0);
    auto data = HBMutableDataCreate(ZDRSourceAccessorGetLength(accessor));
    auto source = ZDRMeshSourceCreateMutableWithAccessor(accessor, data, semantic);
    ZDRMeshSourceSetValueAtIndexAsVector2(source, {2, 3}, 0);
    ZDRVector4 value;
    ZDRMeshSourceGetValueAtIndexAsVector4(source, &value, 0);
    EXPECT_EQ(value, (ZDRVector4{2, 3, third, fourth}));
    ZDRMeshSourceAppendVector3(source, std::array{ZDRVector3{4, 5, 6}}.data(), 1);
    ZDRMeshSourceGetValueAtIndexAsVector4(source, &value, 1);
    EXPECT_EQ(value, (ZDRVector4{4, 5, 6, fourth}));
}

INSTANTIATE_TEST_SUITE_P(ZDRMeshSource, MissingComponents,
    testing::Values(MissingCase{"Color", kZDRMeshSemanticColor, kZDRBaseTypeFloat, 1, 1},
        MissingCase{"Texcoord", kZDRMeshSemanticTexcoord, kZDRBaseTypeDouble, 0, 1},
        MissingCase{"Normal", kZDRMeshSemanticNormal, kZDRBaseTypeFloat, 0, 0},
        MissingCase{"JointsInBytes", kZDRMeshSemanticJoints, kZDRBaseTypeUChar, 255, 255},
        MissingCase{"JointsInSignedBytes", kZDRMeshSemanticJoints, kZDRBaseTypeChar, -1, -1}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRMeshSource, TouchesOnlyComponentsThatThereAre)
{
    auto accessor = ZDRSourceAccessorCreate(kZDRBaseTypeFloat, 2, 2, 0, 0);
    auto data = HBMutableDataCreate(16);
    auto source = ZDRMeshSourceCreateMutableWithAccessor(accessor, data, kZDRMeshSemanticTexcoord);
    ZDRMeshSourceSetValueAtIndexAsVector3(source, {1, 2, 3}, 1);
    ZDRMeshSourceSetValueAtIndexAsVector3(source, {4, 5, 6}, 0);
    ZDRVector3 value;
    ZDRMeshSourceGetValueAtIndexAsVector3(source, &value, 1);
    EXPECT_EQ(value, (ZDRVector3{1, 2, 0}));
}

TEST(ZDRMeshSource, ReadsBytesWithAndWithoutSign)
{
    ZDRVector2 value;
    auto bytes = makeSource<uint8_t>(kZDRMeshSemanticColor, 2, kZDRBaseTypeUChar, {200, 1});
    ZDRMeshSourceGetValueAtIndexAsVector2(bytes, &value, 0);
    EXPECT_EQ(value.x, 200);
    auto chars = makeSource<uint8_t>(kZDRMeshSemanticColor, 2, kZDRBaseTypeChar, {200, 1});
    ZDRMeshSourceGetValueAtIndexAsVector2(chars, &value, 0);
    EXPECT_EQ(value.x, -56);
}

TEST(ZDRMeshSource, RemovesValuesFromTheMiddleAndTheEnd)
{
    std::vector<float> numbers{0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
    auto fixed = makeSource(kZDRMeshSemanticWeights, 1, numbers);
    auto source = ZDRMeshSourceCreateMutableCopy(fixed);
    ZDRMeshSourceRemoveValuesInRange(source, 8, 2);
    ZDRMeshSourceRemoveValuesInRange(source, 2, 3);
    EXPECT_EQ(numbersOf(source), (Numbers{0, 1, 5, 6, 7}));
    ZDRMeshSourceRemoveValuesInRange(source, 4, 2); // reaches past the end
    ZDRMeshSourceAppendCopyOfElement(source, 2);
    EXPECT_EQ(numbersOf(source), (Numbers{0, 1, 5, 6, 7, 5}));
    ZDRMeshSourcePrepareAppend(source, 2); // one where values were, one behind
    EXPECT_EQ(numbersOf(source), (Numbers{0, 1, 5, 6, 7, 5, 0, 0}));
}

struct CheaperCase {
    const char* name;
    ZDRBaseType type;
    std::vector<float> numbers;
    int64_t stride;
    std::vector<int> stored;
};

class CheaperComponents : public testing::TestWithParam<CheaperCase> { };

TEST_P(CheaperComponents, HoldTheNearestValueTowardZeroThatTheyCan)
{
    const CheaperCase& test = GetParam();
    auto source = makeSource(kZDRMeshSemanticNormal, int64_t(test.numbers.size()), test.numbers);
    auto copy = ZDRMeshSourceCreateCopyWithComponentsBaseType(source, test.type);
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->accessor->stride, test.stride);
    EXPECT_FALSE(ZDRSourceAccessorIsInterleaved(copy->accessor));
    int64_t size = ZDRSizeOfBaseType(test.type);
    for (size_t i = 0; i < test.stored.size(); i++) {
        const uint8_t* component = copy->data->bytes() + int64_t(i) * size;
        auto type = test.type == kZDRBaseTypeHalf ? kZDRBaseTypeUShort : test.type;
        EXPECT_EQ(int(ZDRComponentRead(type, component)), test.stored[i]) << i;
    }
}

INSTANTIATE_TEST_SUITE_P(ZDRMeshSource, CheaperComponents,
    testing::Values(CheaperCase{"Char", kZDRBaseTypeChar, {1, 0, -1}, 4, {127, 0, -127}},
        CheaperCase{"CharPastItsRange", kZDRBaseTypeChar, {1.01f, -9, kNaN}, 4, {127, -128, 0}},
        CheaperCase{"Byte", kZDRBaseTypeUChar, {1, 0.5f, 1.2f, -1}, 4, {255, 127, 255, 0}},
        CheaperCase{"Short", kZDRBaseTypeShort, {1, -0.5f, 2}, 8, {32767, -16383, 32767}},
        CheaperCase{
            "Half", kZDRBaseTypeHalf, {1, -2, 65536, 1e-8f}, 8, {0x3C00, 0xC000, 0x7BFF, 0}},
        CheaperCase{"HalfOfNoNumber", kZDRBaseTypeHalf, {INFINITY, kNaN}, 4, {0x7C00, 0x7C01}}),
    [](const auto& info) { return info.param.name; });

// A source may claim more values than its data holds.
TEST(ZDRVertexReader, NeverLeavesTheData)
{
    auto data = HBMutableDataCreate(35); // the third value lacks a byte
    auto source =
        ZDRMeshSourceCreate(data, kZDRMeshSemanticVertex, INT64_MAX, 3, kHBNumberTypeFloat);
    EXPECT_EQ(ZDRVertexReader(source).count(), 2);
    source->accessor->offset = 36;
    EXPECT_EQ(ZDRVertexReader(source).count(), 0);
    source->accessor->offset = -12;
    EXPECT_EQ(ZDRVertexReader(source).count(), 0);
    EXPECT_EQ(ZDRVertexReader(nullptr).vector3(7), ZDRVector3());
}

TEST(ZDRVertexReader, GivesIntegersUnitScaleWhereTheyStandForFractions)
{
    auto colors = makeSource<uint8_t>(kZDRMeshSemanticColor, 3, kZDRBaseTypeUChar, {255, 51, 0});
    ZDRVertexReader reader(colors);
    EXPECT_EQ(reader.vector3(0), (ZDRVector3{1, 0.2, 0}));
    EXPECT_EQ(reader.vector3(1), (ZDRVector3{1, 1, 1})); // none is white

    // Colours are never negative, whatever the type says.
    auto chars = makeSource<uint8_t>(kZDRMeshSemanticColor, 3, kZDRBaseTypeChar, {255, 51, 0});
    EXPECT_EQ(ZDRVertexReader(chars).vector3(0), (ZDRVector3{1, 0.2, 0}));
    auto shorts =
        makeSource<uint16_t>(kZDRMeshSemanticColor, 3, kZDRBaseTypeShort, {65535, 13107, 0});
    EXPECT_EQ(ZDRVertexReader(shorts).vector3(0), (ZDRVector3{1, 0.2, 0}));

    auto joints = makeSource<uint8_t>(kZDRMeshSemanticJoints, 2, kZDRBaseTypeUChar, {255, 3});
    EXPECT_EQ(ZDRVertexReader(joints).vector2(0), (ZDRVector2{255, 3}));

    auto fixed = makeSource<int8_t>(kZDRMeshSemanticNormal, 3, kZDRBaseTypeChar, {0, 0, 0});
    auto normals = ZDRMeshSourceCreateMutableCopy(fixed);
    ZDRVertexWriter writer(normals);
    writer.set(0, ZDRVector3{0.6, -0.8, 0});
    EXPECT_EQ(std::memcmp(normals->data->bytes(), "\x4C\x9A\0", 3), 0); // 76, -102
}
