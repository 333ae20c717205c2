#pragma once

#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <unordered_map>
#include <vector>

// What a mesh encloses. Vertices in one place count as one.
class SolidMesh {
public:
    // With a tolerance, places count as one that are nearer to each other.
    explicit SolidMesh(ZDRMesh* mesh, double tolerance = 0)
    {
        ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
        std::vector<uint32_t> numberOf;
        for (int64_t i = 0; i < positions.count(); i++)
            numberOf.push_back(numberOfPlace(positions.vector3(i), tolerance));
        for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++) {
            ZDRIndexReader reader(ZDRMeshGetElementAtIndex(mesh, i), positions.count());
            reader.forEachTriangle([&](int64_t, uint32_t a, uint32_t b, uint32_t c) {
                triangles.push_back({numberOf[a], numberOf[b], numberOf[c]});
            });
        }
    }

    // Every edge runs as often in one direction as in the other.
    bool isClosed() const { return !openEdgeCount(); }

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

    // Of the edges that only one triangle has.
    int openEdgeCount() const
    {
        int count = 0;
        for (auto [edge, surplus] : surpluses())
            count += surplus != 0;
        return count;
    }

    // Vertices - edges + triangles: 2 for a ball, 0 for a ring.
    int64_t eulerNumber() const
    {
        return int64_t(places.size()) - int64_t(surpluses().size()) + int64_t(triangles.size());
    }

    std::vector<ZDRVector3> places;
    std::vector<std::array<uint32_t, 3>> triangles;

private:
    // How much oftener each edge runs in one direction than in the other.
    std::unordered_map<uint64_t, int> surpluses() const
    {
        std::unordered_map<uint64_t, int> edges;
        for (const auto& triangle : triangles) {
            for (size_t i = 0; i < 3; i++) {
                uint64_t from = triangle[i], to = triangle[(i + 1) % 3];
                edges[std::min(from, to) << 32 | std::max(from, to)] += (from < to) - (from > to);
            }
        }
        return edges;
    }

    uint32_t numberOfPlace(const ZDRVector3& place, double tolerance)
    {
        std::array<double, 3> cell{place.x, place.y, place.z};
        if (tolerance) {
            for (double& number : cell)
                number = std::floor(number / tolerance);
            for (int i = 0; i < 27; i++) {
                auto near = numbers.find(
                    {cell[0] + i % 3 - 1, cell[1] + i / 3 % 3 - 1, cell[2] + i / 9 - 1});
                if (near != numbers.end())
                    return near->second;
            }
        }
        auto [number, isNew] = numbers.try_emplace(cell, uint32_t(numbers.size()));
        if (isNew)
            places.push_back(place);
        return number->second;
    }

    std::map<std::array<double, 3>, uint32_t> numbers;
};
