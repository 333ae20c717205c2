/*
 * Flattens small node trees into one geometry and checks its elements, vertices and materials.
 * Nodes are built with makeNode, gathered under a root by makeTree and flattened; valuesOf and
 * indexesAt then read the merged mesh. Vertices follow the order of the nodes, and the indices of
 * each node are moved up by the number of vertices before it. Much of the rest concerns what must
 * survive the merging: the facing of triangles, the directions of normals, and vertex data that
 * only some nodes have.
 */
#include "ZandorRuntime/Utils/ZDRFlattening.h"

#include "LogLines.h"
#include "ZandorRuntime/Math/MathMatchers.h"
#include "ZandorRuntime/Math/ZDRTriangle3.h"
#include "ZandorRuntime/Utils/NodeFixtures.h"

#include <algorithm>

static HBRef<ZDRMaterial> makeMaterial(HBString* name)
{
    auto material = ZDRMaterialCreate();
    ZDRMaterialSetName(material, name);
    return material;
}

// Children come as bare pointers. Temporaries in the caller's list live until its statement ends,
// and from then on the tree keeps the nodes.
static HBRef<ZDRNode> makeTree(std::initializer_list<ZDRNode*> children)
{
    auto root = makeNode("root", nullptr);
    for (ZDRNode* child : children)
        ZDRNodeAddChildNode(root, child);
    return root;
}

static Numbers valuesOf(ZDRGeometry* geometry, ZDRMeshSourceSemantic semantic)
{
    return numbersOf(
        ZDRMeshGetSourceWithSemanticAtIndex(ZDRGeometryGetMesh(geometry), semantic, 0));
}

static Indexes indexesAt(ZDRGeometry* geometry, int64_t element)
{
    return indexesOf(ZDRMeshGetElementAtIndex(ZDRGeometryGetMesh(geometry), element));
}

TEST(ZDRFlattening, MergesTheElementsOfAMaterial)
{
    auto a = makeMaterial("a"_hb), b = makeMaterial("b"_hb);
    auto root = makeTree({makeNode("1", makeTriangle().get(), {5, 0, 0}, b).get(),
        makeNode("2", makeTriangle().get(), {0, 7, 0}, a).get(),
        makeNode("3", makeTriangle().get(), {}, b).get()});
    // The places of the root and of its parent are left out.
    ZDRTransformsSetPosition(ZDRNodeGetTransform(root), {100, 0, 0});
    auto parent = makeNode("parent", nullptr, {0, 30, 0});
    ZDRNodeAddChildNode(parent, root);
    auto flat = ZDRCreateFlattenedGeometryFromNodeHierarchy(root);
    EXPECT_EQ(ZDRGeometryGetMaterialsAndBindInfoCount(flat), 2);
    EXPECT_EQ(ZDRGeometryGetMaterialAtIndex(flat, 0), a.get());
    // The second child is the node with material a, so the bind info comes from the geometry that
    // brought the material.
    EXPECT_EQ(ZDRGeometryGetBindInfoAtIndex(flat, 0),
        ZDRGeometryGetBindInfoAtIndex(root->firstChild->nextSibling->geometry, 0));
    // Material a comes first although a node with b leads the tree. Its node is the second and
    // owns vertices 3 to 5, while the nodes with b own 0 to 2 and 6 to 8.
    EXPECT_EQ(indexesAt(flat, 0), (Indexes{3, 4, 5}));
    EXPECT_EQ(indexesAt(flat, 1), (Indexes{0, 1, 2, 6, 7, 8}));
    EXPECT_EQ(valuesOf(flat, kZDRMeshSemanticVertex),
        (Numbers{5, 0, 0, 6, 0, 0, 5, 1, 0, 0, 7, 0, 1, 7, 0, 0, 8, 0, 0, 0, 0, 1, 0, 0, 0, 1, 0}));
}

TEST(ZDRFlattening, LeavesTheNodesAsTheyAre)
{
    auto root = makeNode("a", makeTriangle().get());
    // An axis of length 2 and an angle of more than a full turn would not come back from a matrix
    // or a quaternion, so the exact comparison below notices a rotation that was merely
    // recomputed.
    ZDRTransformsSetAxisAngleRotation(ZDRNodeGetTransform(root), {0, 0, 2, 7});
    ZDRCreateFlattenedGeometryFromNodeHierarchy(root);
    EXPECT_EQ(
        ZDRTransformsGetAxisAngleRotation(ZDRNodeGetTransform(root)), (ZDRVector4{0, 0, 2, 7}));
}

TEST(ZDRFlattening, JoinsStripsWithoutTurningThem)
{
    auto material = makeMaterial("a"_hb);
    // Six vertices, all at zero: only the indices matter here, and those of the second strip move
    // up by 6.
    std::vector<float> positions(18);
    auto strip = [&](const Indexes& indexes) {
        return makeNode("strip", makeMesh(positions, indexes, kZDRMeshElementTriangleStrip).get(),
            {}, material);
    };
    auto root = makeTree({strip({0, 1, 2, 3, 4}).get(), strip({0, 1, 2, 3, 4, 5}).get()});
    auto flat = ZDRCreateFlattenedGeometryFromNodeHierarchy(root);
    // Five indices are an odd number, so three are put between the strips: 4, 4 and 6. The second
    // then begins at place 8. With only two it would begin at 7, an odd place, and all its
    // triangles would face the other way.
    EXPECT_EQ(indexesAt(flat, 0), (Indexes{0, 1, 2, 3, 4, 4, 4, 6, 6, 7, 8, 9, 10, 11}));
    // Fourteen indices make twelve triangles, counting the flat ones that join the strips.
    EXPECT_EQ(ZDRMeshElementGetCount(ZDRMeshGetElementAtIndex(ZDRGeometryGetMesh(flat), 0)), 12);

    // An index without a vertex takes its triangles with it, and nothing else.
    auto broken = makeTree({strip({0, 1, 2, 3, 4}).get(), strip({0, 1, 2, 3, 99, 5, 4, 3}).get()});
    flat = ZDRCreateFlattenedGeometryFromNodeHierarchy(broken);
    using Triangles = std::vector<std::array<uint32_t, 3>>;
    // Of the second strip, the three triangles that touch 99 are gone. The last one, 5, 4, 3,
    // begins at the odd place 5 and so runs backwards; with 6 added that is 9, 10, 11.
    EXPECT_EQ(trianglesOf(ZDRMeshGetElementAtIndex(ZDRGeometryGetMesh(flat), 0)),
        (Triangles{{0, 1, 2}, {1, 3, 2}, {2, 3, 4}, {6, 7, 8}, {7, 9, 8}, {9, 10, 11}}));
}

TEST(ZDRFlattening, MergesWhatIsTransparentOnlyOnRequest)
{
    auto material = makeMaterial("a"_hb);
    auto root = makeTree({makeNode("1", makeTriangle().get(), {}, material).get(),
        makeNode("2", makeTriangle().get(), {}, material).get()});
    // The alpha is set on the root alone, so the nodes count as transparent through their parent,
    // although their shared material would let them merge.
    ZDRNodeSetAlpha(root, 0.5f);
    auto elements = [&root](bool merge) {
        auto flat = ZDRCreateFlattenedGeometryFromNodeHierarchy(root, merge);
        return ZDRMeshGetElementsCount(ZDRGeometryGetMesh(flat));
    };
    EXPECT_EQ(elements(false), 2);
    EXPECT_EQ(elements(true), 1);
}

TEST(ZDRFlattening, GivesElementsWithoutMaterialOneBesideOthers)
{
    auto material = makeMaterial("z"_hb);
    auto plain = makeNode("1", makeTriangle().get()), other = makeNode("2", makeTriangle().get());
    auto flat = ZDRCreateFlattenedGeometryFromNodeHierarchy(makeTree({plain, other}).get());
    // Two nodes without a material are not taken for two of the same material, so they stay apart;
    // and where no element has a material, none is added.
    EXPECT_EQ(ZDRMeshGetElementsCount(ZDRGeometryGetMesh(flat)), 2);
    EXPECT_EQ(ZDRGeometryGetMaterialsAndBindInfoCount(flat), 0);

    ZDRNodeRemoveFromParentNode(plain);
    auto painted = makeNode("3", makeTriangle().get(), {}, material);
    flat = ZDRCreateFlattenedGeometryFromNodeHierarchy(makeTree({plain, painted}).get());
    EXPECT_EQ(indexesAt(flat, 0), (Indexes{0, 1, 2}));
    // Materials are found by the index of their element. The plain element comes first and must
    // fill place 0, or the material of the painted one would move there.
    EXPECT_EQ(ZDRGeometryGetMaterialAtIndex(flat, 1), material.get());
    EXPECT_NE(ZDRGeometryGetBindInfoAtIndex(flat, 1), nullptr);
}

TEST(ZDRFlattening, BringsVertexDataOfAllNodesTogether)
{
    auto red = makeTriangle(), plain = makeTriangle(), bytes = makeTriangle();
    ZDRMeshAddSource(
        red, makeSource(kZDRMeshSemanticColor, 4, {1, 0, 0, 1, 1, 0, 0, 1, 1, 0, 0, 1}).get());
    // Colors as three bytes must become four numbers from 0 to 1, like the floats of the first
    // node.
    ZDRMeshAddSource(bytes,
        makeSource<uint8_t>(
            kZDRMeshSemanticColor, 3, kZDRBaseTypeUChar, {0, 255, 0, 0, 255, 0, 0, 255, 0})
            .get());
    ZDRMeshAddSource(bytes,
        makeSource<int8_t>(
            kZDRMeshSemanticNormal, 3, kZDRBaseTypeChar, {127, 0, 0, 127, 0, 0, 127, 0, 0})
            .get());
    auto root = makeTree(
        {makeNode("1", red).get(), makeNode("2", plain).get(), makeNode("3", bytes).get()});
    auto flat = ZDRCreateFlattenedGeometryFromNodeHierarchy(root);
    Numbers colors = valuesOf(flat, kZDRMeshSemanticColor);
    // These are the last vertex of the first node and the first of the second, which has no colors
    // and gets opaque white.
    EXPECT_EQ(Numbers(colors.begin() + 8, colors.begin() + 16), (Numbers{1, 0, 0, 1, 1, 1, 1, 1}));
    // The byte 255 becomes 1, and the missing alpha is filled with 1.
    EXPECT_EQ(Numbers(colors.end() - 4, colors.end()), (Numbers{0, 1, 0, 1}));
    Numbers normals = valuesOf(flat, kZDRMeshSemanticNormal);
    // Signed bytes are scaled by 127. Normals are in the result although only the third node has
    // them.
    EXPECT_EQ(Numbers(normals.end() - 6, normals.end()), (Numbers{1, 0, 0, 1, 0, 0}));
}

TEST(ZDRFlattening, HasPositionsLikeTheFirstNode)
{
    auto weighted = makeMesh({makeSource(kZDRMeshSemanticVertex, 4, {1, 2, 3, 0.5f})},
        {makeElement(kZDRMeshElementPoints, {0})});
    auto flat2 = makeMesh(
        {makeSource(kZDRMeshSemanticVertex, 2, {1, 2})}, {makeElement(kZDRMeshElementPoints, {0})});
    auto first = makeNode("1", weighted, {0, 0, 1}), second = makeNode("2", flat2, {0, 0, 1});
    auto flat = ZDRCreateFlattenedGeometryFromNodeHierarchy(makeTree({first, second}).get());
    // The first node has four components, so the result has four. Its z goes from 3 to 4 and the
    // weight of 0.5 stays as it is, without scaling the shift. The second node lacks z and weight:
    // they start as 0 and 1, and the shift makes z 1.
    EXPECT_EQ(valuesOf(flat, kZDRMeshSemanticVertex), (Numbers{1, 2, 4, 0.5, 1, 2, 1, 1}));
    // Two components would not do: nodes turn.
    ZDRNodeRemoveFromParentNode(second);
    flat = ZDRCreateFlattenedGeometryFromNodeHierarchy(makeTree({second}).get());
    EXPECT_EQ(valuesOf(flat, kZDRMeshSemanticVertex), (Numbers{1, 2, 1}));
}

TEST(ZDRFlattening, WarnsOfEachSourceThatItLeavesOut)
{
    LogLines log;
    auto mesh = makeTriangle();
    for (auto semantic : {kZDRMeshSemanticJoints, kZDRMeshSemanticWeights})
        ZDRMeshAddSource(mesh, makeSource(semantic, 1, {0, 0, 0}).get());
    auto root = makeTree({makeNode("1", mesh).get(), makeNode("2", mesh).get()});
    auto flat = ZDRCreateFlattenedGeometryFromNodeHierarchy(root);
    // Two nodes with two such sources each give four warnings: the shared mesh is reported once
    // for each node.
    EXPECT_EQ(log.take(),
        std::vector<std::string>(4, "Vorlane: warning, __MergeMeshSources unknown source type\n"));
    // Only the positions are left.
    EXPECT_EQ(ZDRMeshCopyAllSources(ZDRGeometryGetMesh(flat))->count(), 1);
}

TEST(ZDRFlattening, TurnsNormalsAndTangentsWithTheirNode)
{
    auto mesh = makeTriangle();
    ZDRMeshAddSource(mesh,
        makeSource(kZDRMeshSemanticTexTangent, 4, {1, 0, 0, 1, 1, 0, 0, -1, 1, 0, 0, 1}).get());
    ZDRMeshAddSource(
        mesh, makeSource(kZDRMeshSemanticNormal, 3, {1, 0, 0, 1, 0, 0, 0, 0, 1}).get());
    // The place must have no effect on directions; if it were added, the nines would show in the
    // results.
    auto node = makeNode("a", mesh, {9, 9, 9});
    ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(node), {0, 0, kPi / 2});
    auto flat = ZDRCreateFlattenedGeometryFromNodeHierarchy(makeTree({node}).get());
    // A quarter turn leaves tiny remainders where zeros are expected. Rounding removes them, and
    // adding 0.0 turns a negative zero into a plain one.
    auto near = [](double number) { return std::round(number * 1e6) / 1e6 + 0.0; };
    Numbers tangents = valuesOf(flat, kZDRMeshSemanticTexTangent);
    Numbers normals = valuesOf(flat, kZDRMeshSemanticNormal);
    std::transform(tangents.begin(), tangents.end(), tangents.begin(), near);
    std::transform(normals.begin(), normals.end(), normals.begin(), near);
    // The turn takes x to y. The fourth number of a tangent is a sign, not a direction, and must
    // come through unchanged, -1 included.
    EXPECT_EQ(tangents, (Numbers{0, 1, 0, 1, 0, 1, 0, -1, 0, 1, 0, 1}));
    EXPECT_EQ(normals, (Numbers{0, 1, 0, 0, 1, 0, 0, 0, 1}));
}

TEST(ZDRFlattening, TurnsTrianglesToTheNormalsOfMirroredNodes)
{
    std::vector<float> positions, normals;
    // Vertices 2y and 2y + 1 are the left and right end of a rung at height y, so the triangle 0,
    // 1, 2 runs counterclockwise and faces +z like the normals.
    for (float y = 0; y < 4; y++) {
        positions.insert(positions.end(), {0, y, 0, 1, y, 0});
        normals.insert(normals.end(), {0, 0, 1, 0, 0, 1});
    }
    // Strips of odd and of even length are joined differently, so both are needed.
    const std::pair<ZDRMeshElementType, Indexes> ladders[] = {
        {kZDRMeshElementTriangles, {0, 1, 2, 1, 3, 2}},
        {kZDRMeshElementTriangleStrip, {0, 1, 2, 3, 4}},
        {kZDRMeshElementTriangleStrip, {0, 1, 2, 3, 4, 5}},
    };
    for (const auto& [type, indexes] : ladders) {
        auto material = makeMaterial("a"_hb);
        auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, positions),
                                 makeSource(kZDRMeshSemanticNormal, 3, normals)},
            {makeElement(type, indexes)});
        auto tree = makeTree({});
        // Mirrored nodes stand first, before and after plain ones and next to each other, so that
        // the strips meet in different ways. A scale of -1 along x leaves the normals at +z but
        // reverses the triangles, whose corners must then be reordered.
        for (double side : {-1, 1, -1, -1, 1}) {
            auto node = makeNode("a", mesh, {}, material);
            ZDRTransformsSetScale(ZDRNodeGetTransform(node), {side, 1, 1});
            ZDRNodeAddChildNode(tree, node);
        }
        auto flat = ZDRCreateFlattenedGeometryFromNodeHierarchy(tree);
        auto flatMesh = ZDRGeometryGetMesh(flat);
        ZDRVertexReader places(ZDRMeshGetVertices(flatMesh));
        int along = 0, against = 0;
        for (auto [a, b, c] : trianglesOf(ZDRMeshGetElementAtIndex(flatMesh, 0))) {
            ZDRVector3 normal;
            ZDRTriangle3Normal(
                {{places.vector3(a), places.vector3(b), places.vector3(c)}}, &normal);
            (normal.z > 0 ? along : against)++;
        }
        // A strip of n indices has n - 2 triangles, so the five nodes give 10, 15 and 20. Flat
        // joining triangles must not be in the list, since their normal has no positive z and they
        // would count as against.
        int each = type == kZDRMeshElementTriangles ? 2 : int(indexes.size()) - 2;
        EXPECT_EQ(along, each * 5);
        EXPECT_EQ(against, 0);
    }
}

TEST(ZDRFlattening, WidensTheIndicesOfManyVertices)
{
    auto bytesPerIndex = [](size_t vertexCount) {
        std::vector<float> positions(vertexCount * 3);
        auto root = makeTree({makeNode("1", makeMesh(positions, {0, 1, 2}).get()).get(),
            makeNode("2", makeTriangle().get()).get()});
        auto flat = ZDRCreateFlattenedGeometryFromNodeHierarchy(root);
        // Without materials the nodes keep separate elements, so element 1 is the small triangle,
        // and its last index is that of the last vertex.
        EXPECT_EQ(indexesAt(flat, 1)[2], vertexCount + 2);
        return ZDRMeshGetElementAtIndex(ZDRGeometryGetMesh(flat), 1)->bytesPerIndex;
    };
    // With the three vertices of the triangle the greatest index is 65534, which fits in two
    // bytes. In the next case it is 69999, which needs four.
    EXPECT_EQ(bytesPerIndex(65532), 2u);
    EXPECT_EQ(bytesPerIndex(69997), 4u);
}

TEST(ZDRFlattening, GivesAnEmptyMeshForAnEmptySubtree)
{
    auto gizmo = makeNode("gizmo", makeTriangle().get());
    // A gizmo is left out even when it is the root itself, so nothing remains to merge.
    ZDRNodeSetIsGizmo(gizmo, true);
    auto flat = ZDRCreateFlattenedGeometryFromNodeHierarchy(gizmo);
    // The mesh must exist even without elements, so that callers can read it without a check for
    // null; the next line does so.
    ASSERT_NE(ZDRGeometryGetMesh(flat), nullptr);
    EXPECT_EQ(ZDRMeshGetElementsCount(ZDRGeometryGetMesh(flat)), 0);
}
