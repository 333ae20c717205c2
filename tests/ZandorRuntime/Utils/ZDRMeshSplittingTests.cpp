/*
 * Splits meshes that have more vertices than a limit and checks that the same triangles remain. A
 * split node loses its geometry and gains a container child, whose children hold the parts. Since
 * parts renumber their vertices, the tests compare triangles by the places of their corners,
 * gathered before and after the split.
 */
#include "ZandorRuntime/Utils/ZDRMeshSplitting.h"

#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Utils/NodeFixtures.h"

#include <algorithm>
#include <map>

static ZDRMesh* meshOf(const ZDRNode* node)
{
    return ZDRGeometryGetMesh(node->geometry);
}

using Face = std::array<std::array<double, 3>, 3>;

// The triangles below a node by the places of their corners, with their winding. Each begins at its
// smallest corner.
static std::map<Face, int> facesBelow(ZDRNode* root)
{
    std::map<Face, int> faces;
    ZDRNodeApplyHierarchy(root, [&faces](ZDRNode* node) {
        ZDRMesh* mesh = node->geometry ? meshOf(node) : nullptr;
        // Nodes without geometry, such as the containers, get an empty reader, and the loop below
        // stops at once for them.
        ZDRVertexReader vertices(mesh ? ZDRMeshGetVertices(mesh) : nullptr);
        for (int64_t i = 0; mesh && i < ZDRMeshGetElementsCount(mesh); i++) {
            for (auto triangle : trianglesOf(ZDRMeshGetElementAtIndex(mesh, i))) {
                Face face;
                for (size_t k = 0; k < 3; k++)
                    vertices.read(triangle[k], face[k].data(), 3);
                // Turning the corners keeps the winding, which sorting them would lose. The places
                // can serve as exact keys because a split copies positions and does not compute
                // new ones.
                std::rotate(face.begin(), std::min_element(face.begin(), face.end()), face.end());
                // Counting keeps duplicates apart: a triangle that lands in two parts makes the
                // maps differ.
                faces[face]++;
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
    // This gives 65534 triangles, each sharing two vertices with the next, and the last one is the
    // only one to use vertex 65535.
    for (uint32_t i = 0; i + 2 < 65536; i++)
        indexes.insert(indexes.end(), {i, i + 1, i + 2});
    auto node = makeNode("N", makeRow(65536, indexes, kZDRMeshElementTriangles).get());
    // Gathered before the split, which takes the geometry away from the node.
    auto faces = facesBelow(node);
    // A mesh with exactly as many vertices as allowed is left alone, and null says so.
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
    // The two materials belong to the two elements in order, so each part must take the material
    // of the element it came from.
    auto triangles = ZDRMaterialCreate(), lines = ZDRMaterialCreate();
    auto mesh = makeRow(6, {0, 1, 2, 3, 4, 5}, kZDRMeshElementTriangleStrip);
    ZDRMeshAppendElement(mesh, makeElement(kZDRMeshElementLines, {5, 4, 1, 0}).get());
    // Both lack the last vertex.
    ZDRMeshAddSource(mesh,
        makeSource<int8_t>(kZDRMeshSemanticNormal, 3, kZDRBaseTypeChar,
            {0, 0, 1, 0, 0, 2, 0, 0, 3, 0, 0, 4, 0, 0, 5})
            .get());
    ZDRMeshAddSource(mesh, makeSource(kZDRMeshSemanticColor, 1, {0.5f, 0, 0, 0, 0.25f}).get());
    auto node = makeNode("", mesh, {}, triangles);
    ZDRGeometryAppendMaterial(node->geometry, lines);
    auto faces = facesBelow(node);
    ZDRNode* container = ZDRSplitMeshIfNeeded(node, 4);
    EXPECT_EQ(facesBelow(node), faces);
    // The lines fill their part; nothing comes after it.
    ASSERT_EQ(ZDRNodeGetChildNodesCount(container), 4u);

    ZDRNode* part = ZDRNodeGetChildNodeAtIndex(container, 3);
    EXPECT_EQ(ZDRGeometryGetMaterialAtIndex(part->geometry, 0), lines.get());
    ZDRMeshElement* element = ZDRMeshGetElementAtIndex(meshOf(part), 0);
    EXPECT_EQ(ZDRMeshElementGetType(element), kZDRMeshElementLines);
    // Vertices are numbered anew by first use: the old 5, 4, 1, 0 become 0, 1, 2, 3, and the
    // positions below follow in that order.
    EXPECT_EQ(indexesOf(element), (Indexes{0, 1, 2, 3}));
    EXPECT_EQ(
        numbersOf(ZDRMeshGetVertices(meshOf(part))), (Numbers{5, 0, 0, 4, 0, 0, 1, 0, 0, 0, 0, 0}));
    ZDRMeshSource* normals = ZDRMeshGetNormals(meshOf(part));
    EXPECT_EQ(ZDRSourceAccessorGetComponentsValueType(normals->accessor), kZDRBaseTypeChar);
    // Old vertex 5 has no normal and gets zeros. The others keep their signed bytes, which read as
    // fractions of 127: old vertex 4 has 5 / 127.
    EXPECT_EQ(
        numbersOf(normals), (Numbers{0, 0, 0, 0, 0, 5 / 127., 0, 0, 2 / 127., 0, 0, 1 / 127.}));
    auto colors = ZDRMeshGetSourceWithSemanticAtIndex(meshOf(part), kZDRMeshSemanticColor, 0);
    // A missing color is filled with one, not with zero as for normals, so old vertex 5 gets 1 and
    // old vertex 4 keeps 0.25.
    EXPECT_EQ(numbersOf(colors), (Numbers{1, 0.25, 0, 0.5}));
}

// The parts are those of the child, since children come first.
TEST(ZDRMeshSplitting, SharesPartsAndSparesMorphedNodes)
{
    auto child = makeNode("child", makeRow(9, {0, 1, 2, 3, 4, 5, 6, 7, 8}, {}).get());
    // Both copies are made before anything is split, so all three nodes start with the mesh of the
    // child. Nine vertices against a limit of 6 call for a split.
    auto parent = ZDRNodeCreateCopy(child, false), morphed = ZDRNodeCreateCopy(child, false);
    ZDRNodeSetName(parent, "parent"_hb);
    ZDRNodeSetMorpher(morphed, ZDRMorpherCreate().get());
    ZDRNodeAddChildNode(parent, morphed);
    ZDRNodeAddChildNode(parent, child);
    ZDRSplitMeshesIfNeededInNodeTree(parent, 6);
    ZDRNode* own = ZDRNodeGetChildNodeAtIndex(child, 0);
    // The parent has the morphed node and the child already, so its new container comes third.
    ZDRNode* copied = ZDRNodeGetChildNodeAtIndex(parent, 2);
    ASSERT_NE(copied, nullptr);
    EXPECT_NE(copied, own);
    // The container keeps the name it got from the child, although it now hangs below "parent". It
    // is a node of its own, as a node has one parent, but its parts share their geometries with
    // the first.
    EXPECT_EQ(ZDRNodeGetName(copied)->text(), "child-splitContainer");
    EXPECT_EQ(copied->firstChild->geometry, own->firstChild->geometry);
    EXPECT_EQ(ZDRNodeGetGeometry(parent), nullptr);
    // The morphed node keeps its geometry whole and gets no container, though its mesh is over the
    // limit too.
    EXPECT_NE(ZDRNodeGetGeometry(morphed), nullptr);
    EXPECT_FALSE(ZDRNodeHasChildren(morphed));
}
