#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

struct ZDRMesh;

// Which joints move a vertex, and how much: vertex v has the influences from starts[v] to
// starts[v + 1].
struct ZDRSkinInfluences {
    const int64_t* starts;
    const int16_t* joints;
    const float* weights;
};

// Primitives in parts of at most 20 joints each. A part names its joints by their place in a list
// of its own, so a vertex that several parts use is needed once for each of them.
struct ZDRSkinningSplit {
    struct Part {
        std::vector<uint32_t> indexes;
        std::vector<int32_t> joints;
    };
    struct Vertex {
        uint32_t number;
        uint32_t influenceCount;
        uint8_t places[4]; // among the joints of its part
        float weights[4];
    };

    std::vector<Part> parts;
    std::vector<uint32_t> copies; // what each vertex behind the present ones is a copy of
    std::vector<Vertex> vertices; // all that the parts use
};

// `isTaken` tells of each vertex whether a part uses it already, and is brought up to date.
// Nothing, after a warning, when a vertex has more than 4 influences.
std::optional<ZDRSkinningSplit> ZDRSkinningSplitCreate(std::span<const uint32_t> indexes,
    int indexesPerPrimitive, const ZDRSkinInfluences& influences, std::vector<bool>& isTaken);

// Doubles some of the first `vertexCount` vertices, behind those, in all sources. They must be
// mutable.
void ZDRMeshAppendCopiesOfVertices(
    ZDRMesh* mesh, int64_t vertexCount, std::span<const uint32_t> vertices);
