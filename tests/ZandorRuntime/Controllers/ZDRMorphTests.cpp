/*
 * Checks that morphing blends a node's geometry with weighted target shapes, and that the result
 * reaches normals, bounding boxes, skinning and key paths. Most tests build small geometries, put
 * them as targets into a morph, wrap the morph in a morpher and attach that to a node whose
 * geometry is the base. ZDRMorpherUpdateIfNeeded then does the blending, and the morphed mesh or
 * the node's box is read back. The morpher and the test share the morph, so a weight set after
 * attaching still counts at the next update.
 */
#include "ZandorRuntime/Controllers/ZDRMorph.h"

#include "LogLines.h"
#include "ZandorRuntime/Controllers/CharacterFixtures.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Core/ZDRMeshInternal.h"
#include "ZandorRuntime/Model/ZDRModelDescription.h"

#include <cmath>

// All vertices lie at (x, 0, 0), so a blend shows up as one number. A different vertex count makes
// a shape that does not match the others. The mesh has no elements, as these tests read positions
// alone.
static HBRef<ZDRGeometry> shape(float x, int vertices = 1)
{
    std::vector<float> positions;
    for (int i = 0; i < vertices; i++)
        positions.insert(positions.end(), {x, 0, 0});
    auto geometry = ZDRGeometryCreate();
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, positions)}, {});
    ZDRGeometrySetMesh(geometry, mesh);
    return geometry;
}

TEST(ZDRMorpher, BlendsShapesByTheirWeights)
{
    struct Case {
        int32_t mode;
        float first, second;
        int secondCount;
        double x;
    };
    // The base is at 2 and the targets at 6 and 10. Mode 0 gives the base what the weights leave
    // over: 0.75 * 2 + 0.25 * 6 = 3, and with both targets 0.25 * 2 + 0.25 * 6 + 0.5 * 10 = 7.
    // Mode 1 adds to the whole base: 2 + 0.25 * 6 = 3.5. In the last case the second target has
    // two vertices against one, so its shape and its weight of 0.5 both drop out and the result is
    // 3 again.
    for (const Case& test : {Case{0, 0.25f, 0, 1, 3}, Case{1, 0.25f, 0, 1, 3.5},
             Case{0, 0.25f, 0.5f, 1, 7}, Case{0, 0.25f, 0.5f, 2, 3}}) {
        auto morph = ZDRMorphCreate();
        auto targets = HBArrayCreateWithVector({shape(6), shape(10, test.secondCount)});
        ZDRMorphSetTargets(morph, targets);
        ZDRMorphSetCalculationMode(morph, test.mode);
        ZDRMorphSetWeightAtIndex(morph, 0, test.first);
        ZDRMorphSetWeightAtIndex(morph, 1, test.second);
        auto morpher = ZDRMorpherCreateWith(morph);
        auto node = ZDRNodeCreate();
        ZDRNodeSetGeometry(node, shape(2).get());
        ZDRNodeSetMorpher(node, morpher);
        ZDRMorpherUpdateIfNeeded(morpher, node);
        ZDRMesh* mesh = ZDRMorpherGetMorphedMesh(morpher);
        EXPECT_NEAR(ZDRVertexReader(ZDRMeshGetVertices(mesh)).vector3(0).x, test.x, 1e-5);
        ZDRNodeSetGeometry(node, shape(4, 3).get()); // other vertices: no target fits
        ZDRMorpherUpdateIfNeeded(morpher, node);
        mesh = ZDRMorpherGetMorphedMesh(morpher);
        // Vertex 2 exists in the new base but in neither target, so reading 4 here shows that the
        // morphed mesh was replaced by one of the new size and holds the base as it is.
        EXPECT_EQ(ZDRVertexReader(ZDRMeshGetVertices(mesh)).vector3(2).x, 4);
    }
}

// Documents may have no normals for the targets.
TEST(ZDRMorpher, ComputesNormalsThatAreNotToBeBlended)
{
    auto makeTriangle = [](float z, bool blendsNormals) {
        auto geometry = ZDRGeometryCreate();
        auto mesh =
            makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {0, 0, 0, 1, 0, z, 0, 1, 0}),
                         makeSource(kZDRMeshSemanticNormal, 3, {0, z, 1, 0, z, 1, 0, z, 1})},
                {makeElement(kZDRMeshElementTriangles, {0, 1, 2})});
        // The mesh keeps its normal source; clearing this one bit merely marks the normals as not
        // to be blended. The cast is needed because ~ works on an int.
        if (!blendsNormals)
            mesh->flags &=
                uint8_t(~(1 << (kZDRMeshVerticesMaskShift + int(kZDRMeshSemanticNormal))));
        ZDRGeometrySetMesh(geometry, mesh);
        return geometry;
    };
    struct Case {
        bool ofBase, ofTarget;
        ZDRVector3 normal;
    };
    const double half = std::sqrt(0.5); // halfway to the target the slope is 1
    // All cases blend z = 0 and z = 2 by half. If the base's normals are not blended, they are
    // computed from the blended triangle: (1, 0, 1) x (0, 1, 0) = (-1, 0, 1), at unit length
    // (-half, 0, half). If only the target's are not, the base's (0, 0, 1) stays. If both are, (0,
    // 0, 1) and (0, 2, 1) give (0, 1, 1), which is not brought to unit length.
    for (const Case& test :
        {Case{false, true, {-half, 0, half}}, {true, false, {0, 0, 1}}, {true, true, {0, 1, 1}}}) {
        auto morph = ZDRMorphCreate();
        ZDRMorphSetTargets(morph, HBArrayCreateWithVector({makeTriangle(2, test.ofTarget)}).get());
        ZDRMorphSetWeightAtIndex(morph, 0, 0.5);
        auto node = ZDRNodeCreate();
        ZDRNodeSetGeometry(node, makeTriangle(0, test.ofBase).get());
        auto morpher = ZDRMorpherCreateWith(morph);
        ZDRNodeSetMorpher(node, morpher);
        ZDRMorpherUpdateIfNeeded(morpher, node);
        ZDRVertexReader normals(ZDRMeshGetNormals(ZDRMorpherGetMorphedMesh(morpher)));
        expectNear(normals.vector3(0), test.normal);
    }
}

// Two tasks share the work.
TEST(ZDRMorpher, BlendsLargeMeshes)
{
    // Being static, the count can be used in the lambda without a capture.
    static constexpr size_t kCount = 120000;
    auto makeShape = [](float x) {
        auto geometry = ZDRGeometryCreate();
        std::vector<float> numbers(kCount * 3, x);
        auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, numbers),
                                 makeSource(kZDRMeshSemanticNormal, 3, numbers)},
            {});
        ZDRGeometrySetMesh(geometry, mesh);
        return geometry;
    };
    auto morph = ZDRMorphCreate();
    ZDRMorphSetTargets(morph, HBArrayCreateWithVector({makeShape(3)}).get());
    ZDRMorphSetWeightAtIndex(morph, 0, 0.5);
    auto node = ZDRNodeCreate();
    ZDRNodeSetGeometry(node, makeShape(1).get());
    auto morpher = ZDRMorpherCreateWith(morph);
    ZDRNodeSetMorpher(node, morpher);
    ZDRMorpherUpdateIfNeeded(morpher, node);
    ZDRMesh* mesh = ZDRMorpherGetMorphedMesh(morpher);
    // Base 1 and target 3 at weight 0.5 give 2 in each component. The last vertex is the one that
    // stays wrong if the end of the work is left out.
    for (const ZDRMeshSource* source : {ZDRMeshGetVertices(mesh), ZDRMeshGetNormals(mesh)})
        expectNear(ZDRVertexReader(source).vector3(kCount - 1), {2, 2, 2});
}

// The morpher is updated before the skinner, because the skinner bends what the morpher blended:
// the target lifts the vertex to y = 0.25, then the joint carries it to x = 2. While there is a
// morpher the skinner renders in software, and taking it away ends that.
TEST(ZDRMorpher, FeedsTheSkinnerOfItsNode)
{
    Character character(oneVertex({0, 0, 0}), 1, {{{0, 1.f}}});
    moveTo(character.joints[0], {2, 0, 0});
    auto morph = ZDRMorphCreate();
    auto higher = ZDRGeometryCreate();
    ZDRGeometrySetMesh(higher, oneVertex({0, 1, 0}).get());
    auto targets = HBArrayCreateWithVector({higher});
    ZDRMorphSetTargets(morph, targets);
    ZDRMorphSetWeightAtIndex(morph, 0, 0.25f);
    ZDRNodeSetMorpher(character.node, ZDRMorpherCreateWith(morph).get());
    ZDRMorpherUpdateIfNeeded(ZDRNodeGetMorpher(character.node), character.node);
    EXPECT_TRUE(ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node));
    EXPECT_TRUE(ZDRSkinnerUsesSoftwareRendering(character.skinner));
    expectNear(bentVertex(character), {2, 0.25, 0});
    // The node's copy must have a morph of its own: with a shared one, weight 1 would lift the
    // original's vertex to y = 1.
    auto twin = ZDRNodeCreateCopy(character.node, false);
    ZDRMorphSetWeightAtIndex(ZDRMorpherGetMorph(ZDRNodeGetMorpher(twin)), 0, 1);
    expectNear(bentVertex(character), {2, 0.25, 0});
    ZDRNodeSetMorpher(character.node, nullptr);
    EXPECT_TRUE(ZDRSkinnerUpdateCurrentMesh(character.skinner, character.node));
    EXPECT_FALSE(ZDRSkinnerUsesSoftwareRendering(character.skinner));
}

// Each step changes one input in a different way, and the blend at weight 0.5 has to notice it: (2
// + 6) / 2 = 4, then a new mesh in the target (2 + 10) / 2 = 6, new positions within the target's
// mesh (2 + 20) / 2 = 11, and new positions in the base (4 + 20) / 2 = 12.
TEST(ZDRMorpher, FollowsTheShapesOfItsTargets)
{
    auto morph = ZDRMorphCreate();
    auto target = shape(6);
    ZDRMorphSetTargets(morph, HBArrayCreateWithVector({target}).get());
    ZDRMorphSetWeightAtIndex(morph, 0, 0.5);
    auto morpher = ZDRMorpherCreateWith(morph);
    auto node = ZDRNodeCreate();
    ZDRNodeSetGeometry(node, shape(2).get());
    ZDRNodeSetMorpher(node, morpher);
    auto expectX = [&](double x) {
        ZDRAABB box;
        ASSERT_TRUE(ZDRNodeGetBoundingBox(node, true, &box)); // of what is blended, without a frame
        EXPECT_EQ(box.center.x, x);
    };
    expectX(4);
    auto other = shape(10);
    ZDRGeometrySetMesh(target, ZDRGeometryGetMesh(other));
    ZDRMorpherUpdateIfNeeded(morpher, node);
    expectX(6);
    // Loaders replace the positions within a mesh, for example for other units.
    auto replacePositions = [](ZDRMesh* mesh, float x) {
        ZDRMeshSetSourceWithInputSet(
            mesh, makeSource(kZDRMeshSemanticVertex, 3, {x, 0, 0}).get(), 0);
    };
    replacePositions(ZDRGeometryGetMesh(target), 20);
    ZDRMorpherUpdateIfNeeded(morpher, node);
    expectX(11);
    replacePositions(ZDRGeometryGetMesh(node->geometry), 4);
    ZDRMorpherUpdateIfNeeded(morpher, node);
    expectX(12);
    // The weight ends where it was at the last blend, so the update must find nothing to do and
    // leave the counter alone.
    uint32_t blendCount = morpher->blendCount;
    ZDRMorphSetWeightAtIndex(morph, 0, 0); // an animation that holds its value writes twice
    ZDRMorphSetWeightAtIndex(morph, 0, 0.5);
    ZDRMorpherUpdateIfNeeded(morpher, node);
    EXPECT_EQ(morpher->blendCount, blendCount);
}

TEST(ZDRMorph, HasKeyPathsForItsWeights)
{
    LogLines log;
    auto node = ZDRNodeCreate();
    auto morph = ZDRMorphCreate();
    ZDRNodeSetGeometry(node, shape(0).get());
    ZDRMorphSetTargets(morph, HBArrayCreateWithVector({shape(1), shape(2), shape(3)}).get());
    ZDRNodeSetMorpher(node, ZDRMorpherCreateWith(morph).get());
    struct Case {
        HBObject* object;
        HBString* path;
        int weight; // -1: none
        std::vector<std::string> messages;
    };
    // A path without an index means weight 0, and both kinds of brackets work. An index past the
    // last target gives no address and logs nothing, whereas an unknown name is logged.
    const Case cases[] = {
        {morph, "weights"_hb, 0, {}},
        {morph, "weights(2)"_hb, 2, {}},
        {node, "morpher.weights[1]"_hb, 1, {}},
        {morph, "weights[3]"_hb, -1, {}},
        {morph, "targets"_hb, -1, {"_ZDRModelPathResolveMorpher unknown path targets"}},
    };
    for (const auto& [object, path, weight, messages] : cases) {
        ZDRModelInfo info = ZDRHBTypeGetModelInfoAtPath(object, path, true);
        auto lines = log.take();
        // The sizes must match before the loop, which uses one index for both lists.
        ASSERT_EQ(lines.size(), messages.size()) << path->text();
        for (size_t i = 0; i < lines.size(); i++)
            EXPECT_NE(lines[i].find(messages[i]), std::string::npos) << lines[i];
        EXPECT_EQ(info.address != nullptr, weight >= 0) << path->text();
        if (!info.address)
            continue;
        EXPECT_EQ(info.baseType, kZDRBaseTypeFloat);
        // A different value for each weight, 0.5, 2.5 and 1.5 in turn, shows a write that lands in
        // the wrong place. The loop over target counts below relies on the 1.5 left in weight 1.
        float value = 0.5f + float(weight);
        ZDRSetValue(info.owner, info.address, &value, sizeof value);
        EXPECT_EQ(ZDRMorphGetWeightAtIndex(morph, weight), value) << path->text();
    }
    // Targets come and go, and the weights stay where animations write them.
    void* place = ZDRHBTypeGetModelInfoAtPath(morph, "weights"_hb).address;
    // Growing to 5 and shrinking to 2 must neither move the weights nor touch weight 1, since a
    // resolved address may still be in use. Weight 2 held 2.5, is dropped at count 2 and starts
    // again from 0 at the last count of 3.
    for (size_t count : {3, 5, 2, 3}) {
        std::vector<HBRef<HBObject>> targets(count, shape(4));
        ZDRMorphSetTargets(morph, HBArrayCreateWithVector(std::move(targets)).get());
        EXPECT_EQ(ZDRHBTypeGetModelInfoAtPath(morph, "weights"_hb).address, place) << count;
        EXPECT_EQ(ZDRMorphGetWeightAtIndex(morph, 1), 1.5f) << count;
    }
    EXPECT_EQ(ZDRMorphGetWeightAtIndex(morph, 2), 0); // it was gone
}
