/*
 * Collects the corners of triangles and strips, and stays empty for the types that come after
 * these.
 */
#include "ZandorRuntime/Core/ZDRFaces.h"

ZDRFaces::ZDRFaces(const ZDRMeshElement* element, int64_t vertexCount)
{
    ZDRIndexReader reader(element, vertexCount);
    if (reader.type() > kZDRMeshElementTriangleStrip)
        return;
    // In a strip each primitive begins one index further: number 2 reads indices 2 to 4, where
    // separate triangles read 6 to 8.
    int64_t step = reader.type() == kZDRMeshElementTriangles ? 3 : 1;
    corners.reserve(size_t(reader.primitiveCount()) * 3);
    numbers.reserve(size_t(reader.primitiveCount()));
    for (int64_t i = 0; i < reader.primitiveCount(); i++) {
        uint32_t a = reader[i * step], b = reader[i * step + 1], c = reader[i * step + 2];
        if (!reader.hasVertex(a) || !reader.hasVertex(b) || !reader.hasVertex(c))
            continue;
        corners.insert(corners.end(), {a, b, c});
        numbers.push_back(uint32_t(i));
    }
}
