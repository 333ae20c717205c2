#pragma once

#include <cstdint>
#include <span>
#include <vector>

// The sides of many triangles, sorted by the two vertices that they join: those of neighbours lie
// next to each other. Takes linear time for ordinary surfaces and never more than sorting.
class ZDRTriangleEdges {
public:
    // Three corners for each triangle, all below the vertex count.
    ZDRTriangleEdges(std::span<const uint32_t> corners, int64_t vertexCount);

    // One side: that from corner `corner() % 3` of triangle `corner() / 3` to the next one.
    //   | its larger vertex 32 | number of the corner 32 |
    struct Side {
        uint64_t bits;
        uint32_t vertex() const { return uint32_t(bits >> 32); }
        uint32_t corner() const { return uint32_t(bits); }
    };

    // Calls visit(smaller vertex, larger vertex, sides) for each edge, in the order of its
    // vertices. The sides are in the order of the triangles.
    template <class Visit> void forEachEdge(Visit&& visit) const
    {
        for (size_t vertex = 0; vertex + 1 < starts.size(); vertex++) {
            const Side *side = sides.data() + starts[vertex],
                       *end = sides.data() + starts[vertex + 1];
            while (side < end) {
                const Side* first = side;
                while (side < end && side->vertex() == first->vertex())
                    side++;
                visit(uint32_t(vertex), first->vertex(), std::span(first, side));
            }
        }
    }

    std::span<const Side> sidesBetween(uint64_t a, uint64_t b) const;

private:
    std::vector<uint32_t> starts; // by smaller vertex
    std::vector<Side> sides;
};
