/*
 * Elements are checked by the indices they give when they are counted, merged, split, enumerated
 * or converted, with strips as the hard case: every second triangle of a strip has to be turned,
 * and triangles that name a vertex twice serve only to join. The skinning tests then divide
 * triangles into parts with few enough joints. A vertex that two parts use is doubled there, and
 * the mesh's sources get matching copies at their end.
 */
#include "LogLines.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Core/ZDRSkinningSplit.h"

TEST(ZDRMeshElement, CountsTheIndicesOfItsPrimitives)
{
    auto element = ZDRMeshElementCreate();
    ZDRMeshElementSetCount(element, 5);
    // For five primitives: three indices for each triangle, two more than the count for a strip,
    // two for each line, and one each for the last type.
    int64_t expected[] = {15, 7, 10, 5};
    for (int type = 0; type < 4; type++) {
        ZDRMeshElementSetType(element, ZDRMeshElementType(type));
        EXPECT_EQ(ZDRMeshElementGetIndexCount(element), expected[type]);
    }
}

TEST(ZDRMeshElement, MergesListsButNoStrips)
{
    auto two = makeElement(kZDRMeshElementTriangles, {0, 1, 2, 2, 1, 3});
    auto one = makeElement(kZDRMeshElementTriangles, {7, 8, 9});
    auto merged = ZDRMeshElementCreateByMergingElements(HBArrayCreate({two, one}).get());
    EXPECT_EQ(ZDRMeshElementGetCount(merged), 3);
    // The indices are appended as they are, without an offset, so both elements have to refer to
    // the same vertices.
    EXPECT_EQ(indexesOf(merged), (Indexes{0, 1, 2, 2, 1, 3, 7, 8, 9}));

    LogLines log;
    auto strip = makeElement(kZDRMeshElementTriangleStrip, {0, 1, 2, 3});
    EXPECT_FALSE(ZDRMeshElementCreateByMergingElements(HBArrayCreate({two, strip}).get()));
    // The same type but four bytes per index: elements of different widths are refused too, with
    // one line in the log for each refusal.
    auto wide = makeElement(kZDRMeshElementTriangles, {0, 1, 2}, 4);
    EXPECT_FALSE(ZDRMeshElementCreateByMergingElements(HBArrayCreate({two, wide}).get()));
    EXPECT_EQ(log.take().size(), 2u);
}

// With every width of indices.
TEST(ZDRMeshElement, SplitsStripsIntoListsOfTheSameFacing)
{
    for (uint32_t width : {1, 2, 4}) {
        auto strip = makeElement(kZDRMeshElementTriangleStrip, {0, 1, 2, 3, 4, 4, 5}, width);
        // Takes the triangles 1 to 3 of the strip. Triangle 1 is 1 2 3 and has an odd number, so
        // it is turned to 3 2 1; triangle 2 stays 2 3 4. The result can therefore have fewer
        // triangles than were asked for.
        auto part = ZDRMeshElementCreateSplittedElement(strip, 1, 3);
        EXPECT_EQ(ZDRMeshElementGetType(part), kZDRMeshElementTriangles);
        EXPECT_EQ(indexesOf(part), (Indexes{3, 2, 1, 2, 3, 4})) << width; // 3 4 4 only joins
    }
    auto list = makeElement(kZDRMeshElementLines, {0, 1, 2, 3, 4, 5});
    EXPECT_EQ(
        indexesOf(ZDRMeshElementCreateSplittedElement(list, 1, 2).get()), (Indexes{2, 3, 4, 5}));
}

TEST(ZDRMeshElement, EnumeratesAStripUpToItsLastWholeTriangle)
{
    auto strip = makeElement(kZDRMeshElementTriangleStrip, {0, 1, 2, 2, 3, 3, 4, 5});
    auto enumerator = ZDRPrimitiveIndexesCreateEnumeratorForMeshElement(strip);
    std::vector<std::array<int64_t, 3>> triangles;
    std::array<int64_t, 3> triangle;
    // Each call writes three indices into the same array, hence the copy into the list. Eight
    // indices end with the triangle that starts at index 5, and the call after it has to return
    // false.
    while (ZDRPrimitiveIndexesEnumeratorNextPrimitiveIndexes(enumerator.get(), triangle.data()))
        triangles.push_back(triangle);
    EXPECT_EQ(triangles, (std::vector<std::array<int64_t, 3>>{{0, 1, 2}, {3, 3, 4}, {3, 4, 5}}));
}

// A count that the data does not hold, and a vertex that is not there.
TEST(ZDRIndexReader, LeavesOutWhatIsNotThere)
{
    auto element = makeElement(kZDRMeshElementTriangles, {0, 1, 2, 1, 4, 2, 2, 1, 3});
    // The data holds three triangles, and reading must stop there. Of these, 1 4 2 is left out as
    // a whole, because the reader is told of four vertices, 0 to 3.
    ZDRMeshElementSetCount(element, 1000);
    EXPECT_EQ(ZDRMeshElementListTriangles(ZDRIndexReader(element, 4)), (Indexes{0, 1, 2, 2, 1, 3}));
    auto empty = ZDRMeshElementCreate();
    EXPECT_EQ(ZDRIndexReader(empty, 4).primitiveCount(), 0);
}

TEST(ZDRMeshElement, ConvertsStripsOfShortIndices)
{
    auto convert = [](const Indexes& indexes, uint32_t width) {
        auto element = makeElement(kZDRMeshElementTriangleStrip, indexes, width);
        ZDRMeshElementConvertStripToTriangleList(element);
        return element;
    };
    EXPECT_EQ(indexesOf(convert({0, 1, 2, 3}, 2).get()), (Indexes{0, 1, 2, 3, 2, 1}));
    // Both triangles, 0 1 1 and 1 1 2, name a vertex twice, which leaves an empty list. In the
    // next line a strip with four bytes per index stays a strip.
    EXPECT_EQ(convert({0, 1, 1, 2}, 2)->count, 0u);
    EXPECT_EQ(convert({0, 1, 2, 3}, 4)->type, kZDRMeshElementTriangleStrip);
}

namespace {

// The joints of vertex i lie from starts[i] up to but not including starts[i + 1], so starts has
// one entry more than there are vertices and begins with 0. Each joint of a vertex gets the same
// weight, 1/4 for four joints.
struct Influences {
    std::vector<int64_t> starts{0};
    std::vector<int16_t> joints;
    std::vector<float> weights;

    void add(std::initializer_list<int16_t> vertex)
    {
        for (int16_t joint : vertex) {
            joints.push_back(joint);
            weights.push_back(1 / float(vertex.size()));
        }
        starts.push_back(int64_t(joints.size()));
    }
    // The result points into these vectors. It is valid only while this object lives and until the
    // next add(), which may move them.
    operator ZDRSkinInfluences() const { return {starts.data(), joints.data(), weights.data()}; }
};

} // namespace

TEST(ZDRSkinningSplit, GivesEachPartItsOwnJoints)
{
    Influences influences;
    Indexes indexes;
    for (int16_t i = 0; i < 21; i++) {
        influences.add({int16_t(i + 100)});
        indexes.push_back(uint32_t(i));
    }
    // One entry for each vertex.
    std::vector<bool> isTaken(21);
    auto split = ZDRSkinningSplitCreate(indexes, 3, influences, isTaken);
    ASSERT_TRUE(split && split->parts.size() == 2);
    // Each vertex has a joint of its own, so a triangle brings three new ones. Six triangles make
    // 18 joints, and the seventh would make 21, so it starts a second part.
    EXPECT_EQ(split->parts[0].indexes.size(), 18u);
    EXPECT_EQ(split->parts[0].joints.size(), 18u);
    EXPECT_EQ(split->parts[1].indexes, (Indexes{18, 19, 20}));
    EXPECT_EQ(split->parts[1].joints, (std::vector<int32_t>{118, 119, 120}));
    EXPECT_TRUE(split->copies.empty());
}

TEST(ZDRSkinningSplit, DoublesVerticesThatPartsShare)
{
    Influences influences;
    influences.add({0});
    influences.add({1, 2, 3, 4});
    influences.add({5, 6, 7, 8});
    influences.add({9, 10, 11, 12});
    influences.add({13, 14, 15, 16});
    influences.add({17, 18, 19, 20});
    std::vector<bool> isTaken(6);
    // The first two triangles need 13 joints together, and the third would add eight more, 21 in
    // all. It goes into a second part, and vertex 0 is then in both.
    Indexes indexes{0, 1, 2, 0, 2, 3, 0, 4, 5};
    auto split = ZDRSkinningSplitCreate(indexes, 3, influences, isTaken);
    ASSERT_TRUE(split && split->parts.size() == 2);
    EXPECT_EQ(split->copies, (Indexes{0}));
    // Vertex 0 needs other joint places in this part, so it gets a copy, numbered 6 behind the
    // vertices 0 to 5.
    EXPECT_EQ(split->parts[1].indexes, (Indexes{6, 4, 5}));
    EXPECT_EQ(split->parts[1].joints.front(), 0);
    EXPECT_EQ(split->vertices.back().number, 5u);
    // Places count within the part's own joints: 0, then 13 to 16, then 17 to 20. Joint 20, the
    // last of vertex 5, is thus at place 8.
    EXPECT_EQ(split->vertices.back().places[3], 8);
    EXPECT_EQ(split->vertices.back().weights[3], 0.25f);
}

// Copies stand behind the four vertices, whatever number of values a source has.
TEST(ZDRSkinningSplit, DoublesVerticesInAllSources)
{
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 1, {0, 1, 2, 3}),
                             makeSource(kZDRMeshSemanticColor, 1, {0.5f, 0.25f}),
                             makeSource(kZDRMeshSemanticTexcoord, 1, {4, 5, 6, 7, 8})},
        {});
    ZDRMeshMakeSourcesMutable(mesh);
    ZDRMeshAppendCopiesOfVertices(mesh, 4, Indexes{3, 0});
    auto numbers = [&](ZDRMeshSourceSemantic semantic) {
        return numbersOf(ZDRMeshGetSourceWithSemanticAtIndex(mesh, semantic, 0));
    };
    EXPECT_EQ(numbers(kZDRMeshSemanticVertex), (Numbers{0, 1, 2, 3, 3, 0}));
    // Two colors for four vertices are first filled up with 1, so the copy of vertex 3 is 1 and
    // that of vertex 0 is 0.5. The fifth coordinate, 8, is dropped instead, as the copies have to
    // begin at index 4 in every source.
    EXPECT_EQ(numbers(kZDRMeshSemanticColor), (Numbers{0.5, 0.25, 1, 1, 1, 0.5}));
    EXPECT_EQ(numbers(kZDRMeshSemanticTexcoord), (Numbers{4, 5, 6, 7, 7, 4}));
}

// A vertex can carry four joints at most. One with five makes the whole split fail with a null
// result and a single warning, and no joint is dropped to make it fit.
TEST(ZDRSkinningSplit, FailsWhereHardwareCannotFollow)
{
    LogLines log;
    Influences crowded;
    crowded.add({0, 1, 2, 3, 4});
    std::vector<bool> isTaken(1);
    EXPECT_FALSE(ZDRSkinningSplitCreate(Indexes{0, 0, 0}, 3, crowded, isTaken));
    EXPECT_EQ(log.take(),
        std::vector<std::string>{
            "Vorlane: warning, Too many influencing joints (5 > 4) on the vertex "
            "#0, falling back to software skinning rendering"});
}
