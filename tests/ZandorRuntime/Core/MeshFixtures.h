/*
 * Builds meshes from plain lists of numbers and turns sources and elements back into lists, so
 * that tests can write their input and expected output as literals. Sources and elements are made
 * first and then joined by makeMesh. The functions for reading go through the vertex and index
 * readers, so their results do not depend on how the bytes are stored.
 */
#pragma once

#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

// Small meshes from lists of numbers.

inline HBRef<ZDRMeshSource> makeSource(
    ZDRMeshSourceSemantic semantic, int64_t components, const std::vector<float>& numbers)
{
    auto data = HBDataCreate(numbers.data(), int64_t(numbers.size() * sizeof(float)));
    // Twelve numbers with 3 components make 4 vectors. The division drops a remainder, so the
    // length should be a multiple of components, which must not be 0.
    auto count = int64_t(numbers.size()) / components;
    return ZDRMeshSourceCreate(data, semantic, count, components, kHBNumberTypeFloat);
}

// With the bytes of any base type.
template <class T>
HBRef<ZDRMeshSource> makeSource(ZDRMeshSourceSemantic semantic, int64_t components,
    ZDRBaseType type, const std::vector<T>& numbers)
{
    // The bytes are taken as they are, without conversion, so T has to have the layout that type
    // names.
    auto data = HBDataCreate(numbers.data(), int64_t(numbers.size() * sizeof(T)));
    auto count = int64_t(numbers.size()) / components;
    auto accessor = ZDRSourceAccessorCreate(type, components, count, 0, 0);
    return ZDRMeshSourceCreateWithData(accessor, data, semantic);
}

// Two bytes hold indexes up to 65535; larger ones need a wider bytesPerIndex.
inline HBRef<ZDRMeshElement> makeElement(
    ZDRMeshElementType type, const std::vector<uint32_t>& indexes, uint32_t bytesPerIndex = 2)
{
    return ZDRMeshElementCreateWithIndexes(type, indexes, bytesPerIndex);
}

inline HBRef<ZDRMesh> makeMesh(const std::vector<HBRef<ZDRMeshSource>>& sources,
    const std::vector<HBRef<ZDRMeshElement>>& elements)
{
    auto mesh = ZDRMeshCreate();
    // Sources and elements are added in the order of the lists, sources first.
    for (const auto& source : sources)
        ZDRMeshAddSource(mesh, source);
    for (const auto& element : elements)
        ZDRMeshAppendElement(mesh, element);
    return mesh;
}

// The square from (0, 0, 0) to (1, 1, 0), seen from +z, with texture coordinates equal to x and y.
inline HBRef<ZDRMesh> makeQuad()
{
    // Both triangles run counterclockwise seen from +z, in line with the normals, and share the
    // diagonal from vertex 0 to vertex 2.
    return makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0}),
                        makeSource(kZDRMeshSemanticNormal, 3, {0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1}),
                        makeSource(kZDRMeshSemanticTexcoord, 2, {0, 0, 1, 0, 1, 1, 0, 1})},
        {makeElement(kZDRMeshElementTriangles, {0, 1, 2, 0, 2, 3})});
}

inline std::vector<uint32_t> indexesOf(const HBRef<ZDRMeshElement>& element)
{
    ZDRIndexReader reader(element, 0);
    std::vector<uint32_t> indexes;
    for (int64_t i = 0; i < reader.indexCount(); i++)
        indexes.push_back(reader[i]);
    return indexes;
}

inline std::vector<double> numbersOf(const HBRef<ZDRMeshSource>& source)
{
    ZDRVertexReader reader(source);
    auto components = int(reader.componentCount());
    // The vectors lie one after another, vector i from i * components on, and an empty source
    // gives an empty list.
    std::vector<double> numbers(size_t(reader.count() * components));
    for (int64_t i = 0; i < reader.count(); i++)
        reader.read(i, &numbers[size_t(i * components)], components);
    return numbers;
}

using Numbers = std::vector<double>;
using Indexes = std::vector<uint32_t>;

// The triangles of an element as a set that knows their winding, but neither their order nor where
// each of them begins.
inline std::vector<std::array<uint32_t, 3>> trianglesOf(const HBRef<ZDRMeshElement>& element)
{
    std::vector<std::array<uint32_t, 3>> triangles;
    ZDRIndexReader(element, INT64_MAX)
        .forEachTriangle([&](int64_t, uint32_t a, uint32_t b, uint32_t c) {
            // Turning the smallest index to the front keeps the winding: (2, 0, 1) becomes (0, 1,
            // 2), while the reversed (2, 1, 0) becomes (0, 2, 1) and stays different.
            std::array<uint32_t, 3> triangle{a, b, c};
            std::rotate(triangle.begin(), std::min_element(triangle.begin(), triangle.end()),
                triangle.end());
            triangles.push_back(triangle);
        });
    // Sorting removes the order of the triangles. One that occurs twice stays in the list twice,
    // so a comparison notices it.
    std::sort(triangles.begin(), triangles.end());
    return triangles;
}
