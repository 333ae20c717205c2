/*
 * Records the source and element objects of a mesh, so that later a change in which ones it has
 * can be found by comparing pointers in the same order.
 */
#include "ZandorRuntime/Controllers/ZDRMeshParts.h"

#include "ZandorRuntime/Core/ZDRMesh.h"

#include <algorithm>

// Calls the block with the sources and elements of a mesh until it answers false.
template <class Block> static bool walkParts(const ZDRMesh* mesh, Block&& block)
{
    auto walk = [&](const HBArray* parts) {
        return !parts || std::all_of(parts->begin(), parts->end(), block);
    };
    return std::all_of(std::begin(mesh->sources), std::end(mesh->sources), walk)
        && walk(mesh->elements);
}

ZDRMeshParts::ZDRMeshParts(ZDRMesh* mesh)
    : mesh(mesh)
{
    if (!mesh)
        return;
    walkParts(mesh, [&](HBObject* part) {
        parts.push_back(part);
        return true;
    });
}

bool ZDRMeshParts::areAllOf(const ZDRMesh* other) const
{
    // Two nulls count as the same.
    if (mesh != other || !other)
        return mesh == other;
    // Stops at the first difference; the final count catches a mesh that has lost parts at its
    // end.
    size_t count = 0;
    return walkParts(other, [&](HBObject* part) {
        return count < parts.size() && parts[count++] == part;
    }) && count == parts.size();
}
