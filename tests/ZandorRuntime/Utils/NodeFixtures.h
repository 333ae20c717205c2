/*
 * Builds small meshes and hangs them in nodes for tests that need a node tree. The triangle and
 * the cube both go through makeMesh, which packs positions in threes into one vertex source and
 * adds a single element. makeNode then joins a mesh, a place and a material.
 */
#pragma once

#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"

// Nodes with small meshes.

inline HBRef<ZDRMesh> makeMesh(const std::vector<float>& positions,
    const std::vector<uint32_t>& indexes, ZDRMeshElementType type = kZDRMeshElementTriangles)
{
    return makeMesh(
        {makeSource(kZDRMeshSemanticVertex, 3, positions)}, {makeElement(type, indexes)});
}

// The triangle (0, 0, 0), (1, 0, 0), (0, 1, 0).
inline HBRef<ZDRMesh> makeTriangle()
{
    return makeMesh({0, 0, 0, 1, 0, 0, 0, 1, 0}, {0, 1, 2});
}

// From -0.5 to 0.5; a strip joins its faces by repeated indices.
inline HBRef<ZDRMesh> makeCube(ZDRMeshElementType type)
{
    std::vector<float> positions;
    // The bits of a corner choose its sides, 1 for x, 2 for y and 4 for z: corner 5 is (0.5, -0.5,
    // 0.5).
    for (int corner = 0; corner < 8; corner++) {
        for (int axis : {1, 2, 4})
            positions.push_back(corner & axis ? 0.5f : -0.5f);
    }
    static constexpr uint32_t faces[6][4] = {
        {0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 2, 3, 1}, {4, 5, 7, 6}};
    std::vector<uint32_t> indexes;
    for (auto [a, b, c, d] : faces) {
        if (type == kZDRMeshElementTriangles) {
            indexes.insert(indexes.end(), {a, b, c, a, c, d});
            continue;
        }
        // Each later face adds six indices, for the second 6, 1 and then 1, 3, 5, 7. So every face
        // begins at an even place and keeps its winding.
        if (!indexes.empty())
            indexes.insert(indexes.end(), {indexes.back(), a});
        indexes.insert(indexes.end(), {a, b, d, c});
    }
    return makeMesh(positions, indexes, type);
}

// Without a mesh the node gets no geometry, and a material passed along is ignored.
inline HBRef<ZDRNode> makeNode(const char* name, ZDRMesh* mesh, const ZDRVector3& position = {},
    ZDRMaterial* material = nullptr)
{
    auto node = ZDRNodeCreate();
    ZDRNodeSetName(node, HBStringCreate(name).get());
    ZDRTransformsSetPosition(ZDRNodeGetTransform(node), position);
    if (!mesh)
        return node;
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, mesh);
    if (material)
        ZDRGeometryAppendMaterial(geometry, material);
    ZDRNodeSetGeometry(node, geometry);
    return node;
}
