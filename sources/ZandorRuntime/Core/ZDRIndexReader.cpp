/*
 * Resolves an element's index width and usable counts once, in the constructor, so that loops can
 * read the raw bytes without asking the element again. The list functions build on that reader and
 * drop primitives whose vertices don't exist, and ZDRIndexDataCreate packs such lists back into
 * bytes. The reader only borrows the bytes.
 */
#include "ZandorRuntime/Core/ZDRIndexReader.h"

ZDRIndexReader::ZDRIndexReader(const ZDRMeshElement* element, int64_t vertexCount)
    : vertexCount(vertexCount)
    , elementType(element->type)
{
    // All counts stay 0 then, so loops over the reader do nothing.
    if (!element->indexes)
        return;
    bytes = element->indexes->bytes();
    bytesPerIndex =
        element->bytesPerIndex == 1 || element->bytesPerIndex == 2 ? element->bytesPerIndex : 4;
    int64_t held = element->indexes->length() / bytesPerIndex;
    // Ten bytes of 2-byte indices hold 5, so an element that claims 6 gets 5 indices and one whole
    // triangle.
    indices = std::min(ZDRMeshElementGetIndexCount(element), held);
    int64_t perPrimitive = ZDRMeshElementGetIndexCountPerPrimitive(element);
    // Each index after the first two adds a triangle: 5 indices make 3, and fewer than 3 make
    // none.
    if (elementType == kZDRMeshElementTriangleStrip)
        primitives = std::max<int64_t>(indices - 2, 0);
    else if (perPrimitive)
        primitives = indices / perPrimitive;
}

uint32_t ZDRIndexReader::operator[](int64_t index) const
{
    if (bytesPerIndex == 1)
        return bytes[index];
    if (bytesPerIndex == 2) {
        // Copied bytewise, as the data need not be aligned for the wider types.
        uint16_t value;
        std::memcpy(&value, bytes + index * 2, 2);
        return value;
    }
    uint32_t value;
    std::memcpy(&value, bytes + index * 4, 4);
    return value;
}

std::vector<uint32_t> ZDRMeshElementListTriangles(const ZDRIndexReader& reader)
{
    return ZDRMeshElementListTriangles(reader, 0, reader.primitiveCount());
}

std::vector<uint32_t> ZDRMeshElementListTriangles(
    const ZDRIndexReader& reader, int64_t firstPrimitive, int64_t count)
{
    std::vector<uint32_t> triangles;
    triangles.reserve(size_t(std::clamp<int64_t>(count, 0, reader.primitiveCount())) * 3);
    reader.forEachTriangle(firstPrimitive, count, [&](int64_t, uint32_t a, uint32_t b, uint32_t c) {
        triangles.insert(triangles.end(), {a, b, c});
    });
    return triangles;
}

std::vector<uint32_t> ZDRMeshElementListPrimitives(const ZDRIndexReader& reader)
{
    // Relies on triangles and strips being the first values of the enum.
    if (reader.type() <= kZDRMeshElementTriangleStrip)
        return ZDRMeshElementListTriangles(reader);
    std::vector<uint32_t> indexes;
    indexes.reserve(size_t(reader.indexCount()));
    // The distance from a primitive's first index to its last: 1 for lines, which then advance by
    // 2, and 0 for points. An odd index at the end of a line list is ignored.
    int64_t last = reader.type() == kZDRMeshElementLines ? 1 : 0;
    for (int64_t i = 0; i + last < reader.indexCount(); i += last + 1) {
        uint32_t from = reader[i], to = reader[i + last];
        if (!reader.hasVertex(from) || !reader.hasVertex(to))
            continue;
        indexes.push_back(from);
        if (last)
            indexes.push_back(to);
    }
    return indexes;
}

uint32_t ZDRBytesPerIndexForVertexCount(int64_t vertexCount)
{
    // With 0x10000 vertices the highest index is 0xFFFF, which still fits into 2 bytes.
    return vertexCount <= 0x10000 ? 2 : 4;
}

HBRef<HBData> ZDRIndexDataCreate(std::span<const uint32_t> indexes, uint32_t bytesPerIndex)
{
    if (bytesPerIndex == 4)
        return HBDataCreate(indexes.data(), int64_t(indexes.size_bytes()));
    auto data = HBMutableDataCreate(int64_t(indexes.size()) * bytesPerIndex);
    if (!data)
        return nullptr;
    uint8_t* bytes = data->mutableBytes();
    for (size_t i = 0; i < indexes.size(); i++) {
        if (bytesPerIndex == 1) {
            bytes[i] = uint8_t(indexes[i]);
        } else {
            auto index = uint16_t(indexes[i]);
            std::memcpy(bytes + i * 2, &index, 2);
        }
    }
    return data;
}
