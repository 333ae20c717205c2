/*
 * Builds small skinned characters for tests: a node with a mesh, a chain of joints, and the skin
 * and skinner that tie them together. A test makes a Character from a mesh and a list of
 * influences, poses its joints with turn or scale, and reads a bent vertex back or draws the node.
 * The place of a joint in the chain is the number that the influences use for it. makeStrip puts
 * these parts together into a larger scene with two materials.
 */
#pragma once

#include "SceneRenderer.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRNodeInternal.h"

#include <algorithm>
#include <numbers>

// Joints and what they bend.

using Influences = std::vector<std::pair<int16_t, float>>; // joint and weight

// Needs one entry in influences for each vertex of the geometry, in the same order. The vertex
// count isn't passed on, so the geometry must have its mesh by now.
inline HBRef<ZDRSkin> makeSkin(
    ZDRGeometry* geometry, int16_t jointCount, const std::vector<Influences>& influences)
{
    // The skin is made with room for exactly this many joints and weights, and the loop below
    // writes through bare pointers with no check.
    int64_t count = 0;
    for (const Influences& vertex : influences)
        count += int64_t(vertex.size());
    auto skin = ZDRSkinCreateWith(geometry, jointCount, count);
    int64_t* starts;
    int16_t* joints;
    float* weights;
    ZDRSkinGetVertexWeightsPointers(skin, &starts, &joints, &weights);
    for (const Influences& vertex : influences) {
        for (auto [joint, weight] : vertex) {
            *joints++ = joint;
            *weights++ = weight;
        }
        // Each entry tells where the influences of a vertex begin, and the next one where they
        // end: vertices with 2 and 1 influences give 0, 2, 3. This needs a first entry of 0 from
        // the new skin and one entry more than there are vertices. A vertex without influences
        // repeats the offset.
        starts[1] = *starts + int64_t(vertex.size());
        starts++;
    }
    return skin;
}

// Joints one below the other, and a node that they bend.
struct Character {
    HBRef<ZDRNode> node = ZDRNodeCreate(), skeleton = ZDRNodeCreate();
    std::vector<HBRef<ZDRNode>> joints;
    HBRef<ZDRSkin> skin;
    HBRef<ZDRSkinner> skinner;

    Character(
        const HBRef<ZDRMesh>& mesh, int16_t jointCount, const std::vector<Influences>& influences)
    {
        auto geometry = ZDRGeometryCreate();
        ZDRGeometrySetMesh(geometry, mesh);
        ZDRNodeSetGeometry(node, geometry);
        auto list = HBMutableArrayCreate();
        for (int16_t i = 0; i < jointCount; i++) {
            joints.push_back(ZDRNodeCreate());
            // Each joint hangs below the one before it, so turning one also moves all that follow.
            // The first hangs below the skeleton node.
            ZDRNodeAddChildNode(i ? joints[size_t(i) - 1] : skeleton, joints.back());
            // Kept in the order of the chain, because the skin refers to joints by their index in
            // this list.
            list->append(joints.back());
        }
        skin = makeSkin(geometry, jointCount, influences);
        skinner = ZDRSkinnerCreateWith(skin);
        ZDRSkinnerSetSkeleton(skinner, skeleton);
        ZDRSkinnerSetJoints(skinner, list);
        ZDRNodeSetSkinner(node, skinner);
    }
};

inline void turn(const HBRef<ZDRNode>& node, const ZDRVector3& angles)
{
    ZDRTransformsSetEulerRotation(node->transforms, angles);
    // The angles are written straight into the node's transforms, so the node has to be told
    // afterwards that they have changed.
    ZDRNodeTransformDidChange(node);
}

inline void scale(const HBRef<ZDRNode>& node, const ZDRVector3& factors)
{
    ZDRTransformsSetScale(node->transforms, factors);
    ZDRNodeTransformDidChange(node);
}

// A single point is enough to follow one bend, and bentVertex reads vertex 0 unless told
// otherwise.
inline HBRef<ZDRMesh> oneVertex(const ZDRVector3& position)
{
    return makeMesh({makeSource(kZDRMeshSemanticVertex, 3,
                        {float(position.x), float(position.y), float(position.z)})},
        {makeElement(kZDRMeshElementPoints, {0})});
}

inline ZDRVector3 bentVertex(const Character& character, int64_t vertex = 0)
{
    ZDRMesh* mesh = ZDRSkinnerGetSkinnedMesh(character.skinner, character.node);
    return ZDRVertexReader(ZDRMeshGetVertices(mesh)).vector3(vertex);
}

static inline void expectNear(const ZDRVector3& a, const ZDRVector3& b)
{
    // The vertices are stored as floats and the expected values are doubles, so exact equality
    // would be too strict.
    EXPECT_NEAR(a.x, b.x, 1e-5);
    EXPECT_NEAR(a.y, b.y, 1e-5);
    EXPECT_NEAR(a.z, b.z, 1e-5);
}

// In radians, as turn takes its angles.
inline constexpr double kQuarter = std::numbers::pi / 2;

inline constexpr ZDRColor4 kRed{1, 0, 0, 1}, kBlue{0, 0, 1, 1};

// A red strip over thirty joints, more than an element can have on the GPU, and below it a blue
// patch that follows the first one.
inline Character makeStrip()
{
    std::vector<float> positions;
    std::vector<Influences> influences;
    std::vector<uint32_t> indexes;
    // Adds two vertices, the low one first, that follow one joint with full weight. The triangles
    // below rely on this order.
    auto addColumn = [&](double x, double low, double high, int joint) {
        for (double y : {low, high}) {
            positions.insert(positions.end(), {float(x), float(y), 0});
            influences.push_back({{int16_t(joint), 1.f}});
        }
    };
    for (uint32_t i = 0; i <= 30; i++) {
        // 31 columns bound 30 fields, but there are only 30 joints, so the last column shares
        // joint 29 with the one before it.
        addColumn(-3 + i * 0.2, 3, 3.5, int(std::min(i, 29u)));
        // The column starts at vertex 2 * i: v and v + 1 are its low and high ends, v + 2 and v +
        // 3 those of the next column. The last column has no next one and adds no triangles.
        uint32_t v = 2 * i;
        if (i < 30)
            indexes.insert(indexes.end(), {v, v + 2, v + 3, v, v + 3, v + 1});
    }
    // The strip has used vertices 0 to 61, so the patch gets 62 to 65, which its element below
    // names outright.
    addColumn(-1, 2.2, 2.7, 0);
    addColumn(1, 2.2, 2.7, 0);
    auto mesh = makeMesh({makeSource(kZDRMeshSemanticVertex, 3, positions)},
        {makeElement(kZDRMeshElementTriangles, indexes),
            makeElement(kZDRMeshElementTriangles, {62, 64, 65, 62, 65, 63})});
    Character strip(mesh, 30, influences);
    // Materials go with the elements by their order: the strip is the first element and gets red,
    // the patch is the second and gets blue.
    ZDRGeometryAppendMaterial(strip.node->geometry, makeMaterial(kRed).get());
    ZDRGeometryAppendMaterial(strip.node->geometry, makeMaterial(kBlue).get());
    return strip;
}
