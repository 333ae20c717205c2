#pragma once

#include "ZandorRuntime/Core/ZDRMeshElement.h"

#include <algorithm>
#include <cstring>
#include <span>

// The way in which loops over many primitives read an element: the width of the indices is resolved
// once, and the count is cut to what the data really holds. A primitive with an index that is not
// below the vertex count is left out.
//
// Valid while the element keeps its index data.
class ZDRIndexReader {
public:
    ZDRIndexReader(const ZDRMeshElement* element, int64_t vertexCount);

    ZDRMeshElementType type() const { return elementType; }
    int64_t primitiveCount() const { return primitives; }
    int64_t indexCount() const { return indices; }         // n + 2 for a strip of n triangles
    uint32_t indexLength() const { return bytesPerIndex; } // 1, 2 or 4
    uint32_t operator[](int64_t index) const;              // below indexCount(); any number
    bool hasVertex(uint32_t vertex) const { return vertex < vertexCount; }

    // Calls visit(primitive, a, b, c) for each triangle, in the winding of the surface: the odd
    // ones of a strip are turned round, and those that only join its parts are left out. Lines and
    // points have none.
    template <class Visit> void forEachTriangle(Visit&& visit) const
    {
        forEachTriangle(0, primitives, visit);
    }
    template <class Visit>
    void forEachTriangle(int64_t firstPrimitive, int64_t count, Visit&& visit) const
    {
        if (bytesPerIndex == 1)
            walk<uint8_t>(firstPrimitive, count, visit);
        else if (bytesPerIndex == 2)
            walk<uint16_t>(firstPrimitive, count, visit);
        else
            walk<uint32_t>(firstPrimitive, count, visit);
    }

private:
    template <class Index, class Visit>
    void walk(int64_t firstPrimitive, int64_t count, Visit& visit) const
    {
        int64_t first = std::max<int64_t>(firstPrimitive, 0);
        int64_t end = first + std::min(count, primitives - first);
        if (elementType == kZDRMeshElementTriangles) {
            for (int64_t i = first; i < end; i++) {
                auto [a, b, c] = corners<Index>(3 * i);
                if (std::max({a, b, c}) < vertexCount)
                    visit(i, a, b, c);
            }
        } else if (elementType == kZDRMeshElementTriangleStrip) {
            for (int64_t i = first; i < end; i++) {
                auto [a, b, c] = corners<Index>(i);
                if (std::max({a, b, c}) >= vertexCount || a == b || b == c || a == c)
                    continue;
                if (i & 1)
                    visit(i, c, b, a);
                else
                    visit(i, a, b, c);
            }
        }
    }

    struct Corners {
        uint32_t a, b, c;
    };
    template <class Index> Corners corners(int64_t index) const
    {
        Index read[3];
        std::memcpy(read, bytes + index * int64_t(sizeof(Index)), sizeof read);
        return {read[0], read[1], read[2]};
    }

    const uint8_t* bytes = nullptr;
    int64_t indices = 0;
    int64_t primitives = 0;
    int64_t vertexCount = 0;
    uint32_t bytesPerIndex = 0;
    ZDRMeshElementType elementType = kZDRMeshElementTriangles;
};

// What forEachTriangle gives, as a list: three indices for each triangle.
std::vector<uint32_t> ZDRMeshElementListTriangles(const ZDRIndexReader& reader);
std::vector<uint32_t> ZDRMeshElementListTriangles(
    const ZDRIndexReader& reader, int64_t firstPrimitive, int64_t count);

// The indices of all primitives whose vertices exist; strips as lists of triangles.
std::vector<uint32_t> ZDRMeshElementListPrimitives(const ZDRIndexReader& reader);

uint32_t ZDRBytesPerIndexForVertexCount(int64_t vertexCount); // 2 or 4

// The width must hold every index.
HBRef<HBData> ZDRIndexDataCreate(std::span<const uint32_t> indexes, uint32_t bytesPerIndex);
