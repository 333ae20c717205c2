#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace ZDRIOCollada {

// The distinct vertices of a mesh, numbered in the order in which they first appear. Each is a row
// of indices: that of its position, and one for each further source of the mesh.
//
//   | position | source 1 | source 2 | ...
//
// Primitives need not use the same sources. A vertex that agrees with a present one in the position
// and in all sources that both have is the same vertex, and adds what that one lacks.
class VertexSet {
public:
    static constexpr uint32_t kNone = UINT32_MAX; // the primitive doesn't use this source

    // All primitives use all sources: nothing but whole rows need be compared.
    VertexSet(size_t positionCount, size_t sourceCount, bool isUniform);

    uint32_t insert(const uint32_t* row); // the vertex's number
    size_t size() const { return rows.size() / width; }
    uint32_t get(size_t vertex, size_t column) const { return rows[vertex * width + column]; }
    std::vector<uint32_t> copyColumn(size_t column) const;

private:
    struct Place {
        uint32_t hash = 0;
        uint32_t vertex = kNone;
    };

    bool agrees(uint32_t vertex, const uint32_t* row) const;
    uint32_t findOrAppend(const uint32_t* row);
    uint32_t findCompatible(const uint32_t* row);
    uint32_t append(const uint32_t* row);
    void remember(Place place);

    size_t width;
    std::vector<uint32_t> rows;
    std::vector<Place> places; // an open table; its size is a power of 2
    size_t placesTaken = 0;

    // If all rows are alike: the last vertex at each position. Neighbours often ask for the same.
    std::vector<uint32_t> recentAtPosition;
    // Otherwise the vertices at each position, in the order of their numbers.
    std::vector<uint32_t> firstAtPosition, lastAtPosition, nextAtPosition;
};

} // namespace ZDRIOCollada
