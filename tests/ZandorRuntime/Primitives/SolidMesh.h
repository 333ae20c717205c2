#pragma once

#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"

#include <array>
#include <cmath>
#include <map>
#include <unordered_map>
#include <vector>

// What a mesh encloses. Vertices in one place count as one.
class SolidMesh {
public:
    explicit SolidMesh(ZDRMesh* mesh)
    {
        ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
        std::map<std::array<double, 3>, uint32_t> numbers;
        std::vector<uint32_t> numberOf;
        for (int64_t i = 0; i < positions.count(); i++) {
            ZDRVector3 position = positions.vector3(i);
            auto [number, isNew] =
                numbers.try_emplace({position.x, position.y, position.z}, uint32_t(numbers.size()));
            if (isNew)
                places.push_back(position);
            numberOf.push_back(number->second);
        }
        for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
            ZDRIndexReader reader(ZDRMeshGetElementAtIndex(mesh, i), positions.count());
            reader.forEachTriangle([&](int64_t, uint32_t a, uint32_t b, uint32_t c) {
                triangles.push_back({numberOf[a], numberOf[b], numberOf[c]});
            });
        }
    }

    // Every edge runs as often in one direction as in the other.
    bool isClosed() const
    {
        std::unordered_map<uint64_t, int> edges;
        for (const auto& triangle : triangles) {
            for (size_t i = 0; i < 3; i++) {
                uint64_t from = triangle[i], to = triangle[(i + 1) % 3];
                edges[std::min(from, to) << 32 | std::max(from, to)] += (from < to) - (from > to);
            }
        }
        for (auto [edge, surplus] : edges) {
            if (surplus)
                return false;
        }
        return true;
    }

    double volume() const
    {
        double sum = 0;
        for (auto [a, b, c] : triangles) {
            ZDRVector3 cross;
            ZDRVector3CrossProduct(places[b], places[c], &cross);
            sum += ZDRVector3Dot(places[a], cross) / 6;
        }
        return sum;
    }

    std::vector<ZDRVector3> places;
    std::vector<std::array<uint32_t, 3>> triangles;
};
