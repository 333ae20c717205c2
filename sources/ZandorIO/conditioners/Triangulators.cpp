/*
 * Replaces the polylists and polygons of all meshes with triangles. For each old element
 * convertAll makes a TriangleWriter, a convert function feeds it polygons as spans of the index
 * list, and place puts the collected result into the mesh. Positions are read only to decide how a
 * polygon is cut; the triangles get the original indices of their corners, so all inputs stay
 * valid. Polygons with unfitting lists are left out, and execute returns 0 all the same.
 */
#include "ZandorIO/conditioners/TriangulatorsInternal.h"

#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/Core/ZDRIOPolygon.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/conditioners/MeshSourceInfoInternal.h"

#include <algorithm>

namespace ZDRIOCollada {

// The <triangles> that one element of a mesh becomes.
class TriangleWriter {
public:
    TriangleWriter(domMesh* mesh, const domInputLocalOffset_Array& inputs);

    uint64_t stride() const { return cornerLength; }
    // The outline first. Each list holds whole corners.
    void addPolygon(const std::vector<std::span<const domUint>>& outlines);
    void place(const char* material);

private:
    ZDRVector3 getPosition(const domUint* corner) const;

    domMesh* mesh;
    const domInputLocalOffset_Array& inputs;
    uint64_t cornerLength;
    uint64_t positionOffset = 0;
    std::optional<SourceValues> positions;
    std::vector<domUint> indexes;
    // Of the last polygon; kept for their memory.
    std::vector<ZDRVector3> corners;
    // These point into the caller's lists and are of use only during addPolygon.
    std::vector<const domUint*> cornerIndexes;
    std::vector<uint32_t> holes, triangles;
};

TriangleWriter::TriangleWriter(domMesh* mesh, const domInputLocalOffset_Array& inputs)
    : mesh(mesh)
    , inputs(inputs)
    , cornerLength(getMaxOffset(inputs) + 1)
{
    auto vertices = mesh->getVertices().cast();
    for (size_t i = 0; i < inputs.getCount(); i++) {
        if (vertices && resolveInput(mesh, inputs[i]->getSource()) == vertices)
            positionOffset = inputs[i]->getOffset();
    }
    for (size_t i = 0; vertices && i < vertices->getInput_array().getCount(); i++) {
        auto input = vertices->getInput_array()[i];
        auto source = resolve<domSource>(input->getSource());
        // The first POSITION input with floats is taken, and later ones are ignored.
        if (!positions && source && source->getFloat_array()
            && getAttribute(input, "semantic") == "POSITION")
            positions.emplace(source);
    }
}

ZDRVector3 TriangleWriter::getPosition(const domUint* corner) const
{
    uint64_t index = corner[positionOffset];
    // A corner with a bad index still takes part, with a default position, so the numbering of the
    // corners stays intact. The check also keeps the reads below within the array.
    if (!positions || index >= positions->count)
        return {};
    const auto& values = positions->source->getFloat_array()->getValue();
    size_t first = positions->offset + index * positions->stride;
    // Positions with two components lie in the plane z = 0.
    auto component = [&](size_t i) { return i < positions->width ? values[first + i] : 0; };
    return {component(0), component(1), component(2)};
}

void TriangleWriter::addPolygon(const std::vector<std::span<const domUint>>& outlines)
{
    corners.clear();
    cornerIndexes.clear();
    holes.clear();
    triangles.clear();
    for (auto outline : outlines) {
        // Each hole is named by its first corner. An outline of 4 corners with two holes of 3
        // gives 4 and 7.
        if (!corners.empty())
            holes.push_back(uint32_t(corners.size()));
        for (size_t i = 0; i < outline.size(); i += cornerLength) {
            cornerIndexes.push_back(&outline[i]);
            corners.push_back(getPosition(&outline[i]));
        }
    }
    ZDRIOPolygonTriangulate(corners, holes, triangles);
    // The triangulator answers with places in `corners`. Each brings all indices of its corner
    // along, so normals and the like stay with it.
    for (uint32_t corner : triangles)
        indexes.insert(indexes.end(), cornerIndexes[corner], cornerIndexes[corner] + cornerLength);
}

void TriangleWriter::place(const char* material)
{
    // The reference keeps the new element alive until the mesh has it, and frees it if the mesh
    // doesn't take it.
    daeElementRef element = mesh->createElement("triangles");
    auto result = static_cast<domTriangles*>(element.cast());
    if (!placeElement(mesh, result))
        return;
    if (material)
        result->setMaterial(material);
    // The clones keep their offsets, which is why whole corners can be copied unchanged.
    for (size_t i = 0; i < inputs.getCount(); i++)
        result->placeElement(inputs[i]->clone());
    // A quad with 2 indices for each corner becomes 6 corners or 12 indices: 12 / 2 / 3 = 2
    // triangles.
    result->setCount(indexes.size() / cornerLength / 3);
    auto& list = static_cast<domP*>(result->add("p"))->getValue();
    list.setCount(indexes.size());
    if (!indexes.empty())
        std::ranges::copy(indexes, &list[0]);
}

// Calls back for each mesh, and takes the elements away that have been converted.
template <class Elements, class Convert>
static int convertAll(DAE* dae, Elements elementsOf, Convert convert)
{
    // Removal waits until the end, since taking elements out at once would shift the array that
    // the inner loop walks. The new triangles go into another array.
    std::vector<daeElement*> converted;
    for (auto geometry : dae->getDatabase()->typeLookup<domGeometry>()) {
        auto mesh = geometry->getMesh().cast();
        if (!mesh)
            continue;
        auto& elements = elementsOf(mesh);
        for (size_t i = 0; i < elements.getCount(); i++) {
            TriangleWriter writer(mesh, elements[i]->getInput_array());
            if (writer.stride())
                convert(elements[i], writer);
            writer.place(elements[i]->getMaterial());
            converted.push_back(elements[i]);
        }
    }
    removeElements(converted);
    return 0;
}

static void convert(domPolylist* polylist, TriangleWriter& writer)
{
    if (!polylist->getVcount() || !polylist->getP())
        return;
    const auto& counts = polylist->getVcount()->getValue();
    const auto& list = polylist->getP()->getValue();
    size_t next = 0;
    for (size_t i = 0; i < counts.getCount(); i++) {
        // Division avoids an overflow that a huge count would cause in the product. With 20
        // indices, stride 2 and 14 used, 3 corners are left, so a count of 4 ends the work. The
        // polygons before it are kept.
        if (counts[i] > (list.getCount() - next) / writer.stride()) {
            ZDRIOLogErr(
                "Polylist2Triangles::createTrianglesFromPolylist error: vertex index out of "
                "bounds\n");
            return;
        }
        size_t length = counts[i] * writer.stride();
        // For an empty polygon at the end, list[next] would lie behind the last index.
        if (length)
            writer.addPolygon({{&list[next], length}});
        next += length;
    }
}

int Polylist2Triangles::execute()
{
    return convertAll(
        dae, [](domMesh * mesh) -> auto& { return mesh->getPolylist_array(); },
        [](domPolylist* polylist, TriangleWriter& writer) {
            convert(polylist, writer);
            // The old elements stay until convertAll has been through all meshes, so their lists
            // would pile up beside the new ones.
            if (auto list = polylist->getP())
                list->getValue().clear(); // it would only take memory
        });
}

// addPolygon steps through a list by whole corners and would read past the end of one with a
// remainder. Empty lists are refused because the callers take the address of the first index.
static bool hasWholeCorners(const domListOfUInts& list, const TriangleWriter& writer)
{
    return list.getCount() && list.getCount() % writer.stride() == 0;
}

static void convert(domPolygons* polygons, TriangleWriter& writer)
{
    for (size_t i = 0; i < polygons->getP_array().getCount(); i++) {
        const auto& list = polygons->getP_array()[i]->getValue();
        if (hasWholeCorners(list, writer))
            writer.addPolygon({{&list[0], list.getCount()}});
    }
    for (size_t i = 0; i < polygons->getPh_array().getCount(); i++) {
        auto polygon = polygons->getPh_array()[i];
        // A bad outline drops the polygon with its holes, whereas a bad hole below is merely left
        // out and the polygon is filled there.
        if (!polygon->getP() || !hasWholeCorners(polygon->getP()->getValue(), writer))
            continue;
        const auto& outline = polygon->getP()->getValue();
        std::vector<std::span<const domUint>> outlines{{&outline[0], outline.getCount()}};
        for (size_t k = 0; k < polygon->getH_array().getCount(); k++) {
            const auto& hole = polygon->getH_array()[k]->getValue();
            if (hasWholeCorners(hole, writer))
                outlines.push_back({&hole[0], hole.getCount()});
        }
        writer.addPolygon(outlines);
    }
}

int Polygons2Triangles::execute()
{
    return convertAll(
        dae, [](domMesh * mesh) -> auto& { return mesh->getPolygons_array(); },
        [](domPolygons* polygons, TriangleWriter& writer) { convert(polygons, writer); });
}

} // namespace ZDRIOCollada
