#include "ZandorRuntime/Utils/ZDRMeshSplitting.h"

#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Utils/NodeFixtures.h"

#include <map>

static ZDRMesh* meshOf(const ZDRNode* node)
{
    return ZDRGeometryGetMesh(node->geometry);
}

// The triangles below a node by the places of their corners, with their winding.
static std::map<std::array<double, 9>, int> facesBelow(ZDRNode* root)
{
    std::map<std::array<double, 9>, int> faces;
    ZDRNodeApplyHierarchy(root, [&faces](ZDRNode* node) {
        ZDRMesh* mesh = node->geometry ? meshOf(node) : nullptr;
        ZDRVertexReader vertices(mesh ? ZDRMeshGetVertices(mesh) : nullptr);
        for (int64_t i = 0; mesh && i < ZDRMeshGetElementsCount(mesh); i++) {
            for (auto [a, b, c] : trianglesOf(ZDRMeshGetElementAtIndex(mesh, i))) {
                ZDRVector3 p = vertices.vector3(a), q = vertices.vector3(b),
                           r = vertices.vector3(c);
                faces[{p.x, p.y, p.z, q.x, q.y, q.z, r.x, r.y, r.z}]++;
            }
        }
        return kZDRNodeWalkOn;
    });
    return faces;
}

// Vertices on a line, each with its number as x.
static HBRef<ZDRMesh> makeRow(size_t vertexCount, const Indexes& indexes, ZDRMeshElementType type)
{
    std::vector<float> positions(vertexCount * 3);
    for (size_t i = 0; i < vertexCount; i++)
        positions[i * 3] = float(i);
    return makeMesh(
        {makeSource(kZDRMeshSemanticVertex, 3, positions)}, {makeElement(type, indexes, 4)});
}

TEST(ZDRMeshSplitting, CutsWhatHasTooManyVertices)
{
    Indexes indexes;
    for (uint32_t i = 0; i + 2 < 65536; i++)
        indexes.insert(indexes.end(), {i, i + 1, i + 2});
    auto node = makeNode("N", makeRow(65536, indexes, kZDRMeshElementTriangles).get());
    auto faces = facesBelow(node);
    EXPECT_EQ(ZDRSplitMeshIfNeeded(node, 65536), nullptr);
    ZDRNode* container = ZDRSplitMeshIfNeeded(node, 65535);
    ASSERT_EQ(ZDRNodeGetParent(container), node.get());
    EXPECT_EQ(ZDRNodeGetGeometry(node), nullptr);
    EXPECT_EQ(ZDRNodeGetName(container)->text(), "N-splitContainer");
    ASSERT_EQ(ZDRNodeGetChildNodesCount(container), 2u);
    EXPECT_EQ(ZDRNodeGetName(ZDRNodeGetChildNodeAtIndex(container, 1))->text(),
        "N-splitContainer-split1");
    EXPECT_EQ(facesBelow(node), faces);

    // The last triangle stands alone, with its own three vertices.
    ZDRMesh* last = meshOf(ZDRNodeGetChildNodeAtIndex(container, 1));
    EXPECT_EQ(ZDRVertexReader(ZDRMeshGetVertices(last)).count(), 3);
    EXPECT_EQ(ZDRMeshGetElementAtIndex(last, 0)->bytesPerIndex, 1u);
}

TEST(ZDRMeshSplitting, KeepsAllSourcesMaterialsAndTypes)
{
    auto triangles = ZDRMaterialCreate(), lines = ZDRMaterialCreate();
    auto mesh = makeRow(6, {0, 1, 2, 3, 4, 5}, kZDRMeshElementTriangleStrip);
    ZDRMeshAppendElement(mesh, makeElement(kZDRMeshElementLines, {5, 4, 1, 0}).get());
    ZDRMeshAddSource(mesh,
        makeSource<int8_t>(kZDRMeshSemanticNormal, 3, kZDRBaseTypeChar,
            {0, 0, 1, 0, 0, 2, 0, 0, 3, 0, 0, 4, 0, 0, 5}) // one too few
            .get());
    auto node = makeNode("", mesh, {}, triangles);
    ZDRGeometryAppendMaterial(node->geometry, lines);
    auto faces = facesBelow(node);
    ZDRNode* container = ZDRSplitMeshIfNeeded(node, 4);
    EXPECT_EQ(facesBelow(node), faces);
    ASSERT_EQ(ZDRNodeGetChildNodesCount(container), 3u);

    ZDRNode* part = ZDRNodeGetChildNodeAtIndex(container, 2);
    EXPECT_EQ(ZDRGeometryGetMaterialAtIndex(part->geometry, 0), lines.get());
    ZDRMeshElement* element = ZDRMeshGetElementAtIndex(meshOf(part), 0);
    EXPECT_EQ(ZDRMeshElementGetType(element), kZDRMeshElementLines);
    EXPECT_EQ(indexesOf(element), (Indexes{0, 1, 2, 3}));
    EXPECT_EQ(
        numbersOf(ZDRMeshGetVertices(meshOf(part))), (Numbers{5, 0, 0, 4, 0, 0, 1, 0, 0, 0, 0, 0}));
    ZDRMeshSource* normals = ZDRMeshGetNormals(meshOf(part));
    EXPECT_EQ(ZDRSourceAccessorGetComponentsValueType(normals->accessor), kZDRBaseTypeChar);
    EXPECT_EQ(
        numbersOf(normals), (Numbers{0, 0, 0, 0, 0, 5 / 127., 0, 0, 2 / 127., 0, 0, 1 / 127.}));
}

TEST(ZDRMeshSplitting, SharesPartsAndSparesMorphedNodes)
{
    auto root = makeNode("root", nullptr);
    auto first = makeNode("first", makeRow(9, {0, 1, 2, 3, 4, 5, 6, 7, 8}, {}).get());
    auto second = ZDRNodeCreateCopy(first, false), morphed = ZDRNodeCreateCopy(first, false);
    ZDRNodeSetMorpher(morphed, ZDRMorpherCreate().get());
    for (ZDRNode* child : {first.get(), second.get(), morphed.get()})
        ZDRNodeAddChildNode(root, child);
    ZDRSplitMeshesIfNeededInNodeTree(root, 6);
    auto partOf = [](ZDRNode* node) { return node->firstChild->firstChild->geometry.get(); };
    EXPECT_EQ(partOf(first), partOf(second));
    EXPECT_NE(first->firstChild, second->firstChild);
    EXPECT_EQ(ZDRNodeGetGeometry(second), nullptr);
    EXPECT_NE(ZDRNodeGetGeometry(morphed), nullptr);
    EXPECT_FALSE(ZDRNodeHasChildren(morphed));
}
