#include "ZandorRuntime/Core/ZDRMeshSubdivide.h"

#include "LogLines.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRMeshElementEditor.h"
#include "ZandorRuntime/Math/MathMatchers.h"

#include <algorithm>

struct CutCase {
    const char* name;
    int64_t (*cut)(ZDRMeshElementEditor*);
    int64_t first;
    Indexes indexes;
};

class Cuts : public testing::TestWithParam<CutCase> { };

TEST_P(Cuts, KeepTheWinding)
{
    auto element = makeElement(kZDRMeshElementTriangles, {9, 9, 9, 0, 1, 200}, 1);
    auto editor = ZDRMeshElementEditorCreateWithMeshElement(element);
    HBRef<ZDRMeshElement> before = ZDRMeshElementEditorGenerateMeshElement(editor);
    EXPECT_EQ(GetParam().cut(editor), GetParam().first);
    ZDRMeshElement* made = ZDRMeshElementEditorGenerateMeshElement(editor);
    EXPECT_NE(made, before.get());
    EXPECT_EQ(made, ZDRMeshElementEditorGenerateMeshElement(editor));
    EXPECT_EQ(indexesOf(made), GetParam().indexes);
}

template <int edge> static int64_t splitEdge(ZDRMeshElementEditor* editor)
{
    return ZDRMeshElementEditorSplitTriangleEdgeAtIndex(editor, 1, 5, edge);
}

INSTANTIATE_TEST_SUITE_P(ZDRMeshElementEditor, Cuts,
    testing::Values(CutCase{"AtAPoint",
                        [](ZDRMeshElementEditor* editor) {
                            return ZDRMeshElementEditorSplitTriangleAtIndex(editor, 1, 5);
                        },
                        2, {9, 9, 9, 0, 5, 200, 0, 1, 5, 5, 1, 200}},
        CutCase{"AtAB", splitEdge<0>, 2, {9, 9, 9, 0, 5, 200, 5, 1, 200}},
        CutCase{"AtBC", splitEdge<1>, 2, {9, 9, 9, 0, 1, 5, 0, 5, 200}},
        CutCase{"AtCA", splitEdge<2>, 2, {9, 9, 9, 0, 1, 5, 5, 1, 200}},
        CutCase{"NotThere",
            [](ZDRMeshElementEditor* editor) {
                return ZDRMeshElementEditorSplitTriangleAtIndex(editor, 2, 5);
            },
            -1, {9, 9, 9, 0, 1, 200}}),
    [](const auto& info) { return info.param.name; });

static HBRef<ZDRMeshElement> subdivide(ZDRMesh* mesh, bool smooth)
{
    ZDRMeshMakeSourcesMutable(mesh);
    return ZDRMeshSubdivide(mesh, 0, ZDRMeshGetElementAtIndex(mesh, 0), ZDRMeshGetVertices(mesh),
        ZDRMeshGetNormals(mesh),
        ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, 0), smooth);
}

TEST(ZDRMeshSubdivide, PutsAVertexInTheMiddleOfEachEdge)
{
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {0, 0, 0, 4, 0, 0, 0, 2, 0})},
        {makeElement(kZDRMeshElementTriangles, {0, 1, 2})});
    auto element = subdivide(mesh, false);
    EXPECT_EQ(indexesOf(element), (Indexes{0, 3, 4, 4, 5, 2, 4, 3, 5, 3, 1, 5}));
    EXPECT_EQ(numbersOf(ZDRMeshGetVertices(mesh)),
        (Numbers{0, 0, 0, 4, 0, 0, 0, 2, 0, 2, 0, 0, 0, 1, 0, 2, 1, 0}));
}

static HBRef<ZDRMesh> makeIcosahedron()
{
    const float a = 0.5257311f, b = 0.8506508f;
    std::vector<float> points{-a, 0, b, a, 0, b, -a, 0, -b, a, 0, -b, 0, b, a, 0, b, -a, 0, -b, a,
        0, -b, -a, b, a, 0, -b, a, 0, b, -a, 0, -b, -a, 0};
    return makeMesh({makeSource(kZDRMeshSemanticVertex, 3, points),
                        makeSource(kZDRMeshSemanticNormal, 3, points)},
        {makeElement(kZDRMeshElementTriangles,
            {1, 4, 0, 4, 9, 0, 4, 5, 9, 8, 5, 4, 1, 8, 4, 1, 10, 8, 10, 3, 8, 8, 3, 5, 3, 2, 5, 3,
                7, 2, 3, 10, 7, 10, 6, 7, 6, 11, 7, 6, 0, 11, 6, 1, 0, 10, 1, 6, 11, 0, 9, 2, 11, 9,
                5, 2, 9, 11, 2, 7})});
}

TEST(ZDRMeshSubdivide, RoundsAnIcosahedron)
{
    auto mesh = makeIcosahedron();
    auto element = subdivide(mesh, true);
    EXPECT_EQ(ZDRMeshElementGetCount(element), 80);
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh)), normals(ZDRMeshGetNormals(mesh));
    ASSERT_EQ(positions.count(), 42);
    ASSERT_EQ(normals.count(), 42);
    for (int64_t i = 0; i < 42; i++) {
        EXPECT_NEAR(ZDRVector3Length(positions.vector3(i)), 1, 1e-6);
        EXPECT_TRUE(isNear(normals.vector3(i), positions.vector3(i), 1e-6));
    }
}

// A byte can't name the new vertices.
TEST(ZDRMeshSubdivide, WidensTheIndices)
{
    Indexes fan;
    for (uint32_t i = 1; i < 199; i++)
        fan.insert(fan.end(), {0, i, i + 1});
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 1, std::vector<float>(200))},
        {makeElement(kZDRMeshElementTriangles, fan, 1)});
    auto element = subdivide(mesh, false);
    auto indexes = indexesOf(element);
    EXPECT_EQ(element->bytesPerIndex, 2u);
    EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(mesh)), 200 + 397);
    EXPECT_EQ(*std::max_element(indexes.begin(), indexes.end()), 596u);
}

// Lines have nothing to subdivide. Other types are taken for a mistake.
TEST(ZDRMeshSubdivide, LeavesTheSourcesAloneWhenItCannot)
{
    LogLines log;
    for (auto type : {kZDRMeshElementLines, kZDRMeshElementTriangleStrip, kZDRMeshElementPoints}) {
        auto mesh = makeQuad();
        ZDRMeshReplaceElementAtIndex(mesh, makeElement(type, {0, 1, 2, 3}, 1).get(), 0);
        EXPECT_FALSE(subdivide(mesh, false));
        EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(mesh)), 4);
        EXPECT_EQ(log.take().size(), type == kZDRMeshElementLines ? 0u : 1u);
    }
}
