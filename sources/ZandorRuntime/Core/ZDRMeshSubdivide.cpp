/*
 * Splits each triangle of a list into four by putting a new vertex on every edge. The edges are
 * collected once for the whole element, and edge number e gets vertex count + e in each source,
 * where count is the number of old vertices; triangles that share an edge thus share its vertex.
 * The sources are grown first, then filled with normals, coordinates and positions in that order,
 * because rounded positions read the new normals. Last the faces are rewritten through an editor,
 * which yields the new element.
 */
#include "ZandorRuntime/Core/ZDRMeshSubdivide.h"

#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMeshElementEditor.h"
#include "ZandorRuntime/Core/ZDRTriangulationInfo.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cmath>

// The element itself, or a copy whose indices can name the last new vertex. What is no list of
// triangles stays as it is, for the editor to refuse.
static HBRef<ZDRMeshElement> widen(ZDRMeshElement* element, int64_t vertexCount)
{
    uint32_t width = ZDRBytesPerIndexForVertexCount(vertexCount);
    // One byte reaches index 255 and so is enough for 256 vertices, even where the width asked for
    // is greater.
    if (element->type != kZDRMeshElementTriangles || element->bytesPerIndex >= width
        || (element->bytesPerIndex == 1 && vertexCount <= UINT8_MAX + 1))
        return element;
    ZDRIndexReader reader(element, INT64_MAX);
    auto wide = ZDRMeshElementCreateWithIndexes(
        kZDRMeshElementTriangles, ZDRMeshElementListTriangles(reader), width);
    // The list is built from indices alone, so this setting has to be carried over by hand.
    wide->doubleSided = element->doubleSided;
    return wide;
}

// Room for one more value for each edge.
static bool grow(ZDRMeshSource* source, int64_t count)
{
    // A source that the caller did not give counts as done.
    return !source || ZDRMeshSourcePrepareAppend(source, count);
}

static void addNormals(ZDRMeshSource* normals, const ZDREdgeArray* edges, int64_t first)
{
    // Reader and writer share one source: both ends of an edge are old vertices below `first`, and
    // writing begins at `first`. They must be made after the source has grown. The sum of two unit
    // normals, normalized, lies midway between them: (1, 0, 0) and (0, 1, 0) give about (0.71,
    // 0.71, 0).
    ZDRVertexReader reader(normals);
    ZDRVertexWriter writer(normals);
    for (auto [p, q] : edges->edges) {
        ZDRVector3 normal = reader.vector3(int64_t(p)) + reader.vector3(int64_t(q));
        ZDRVector3Normalize(&normal);
        writer.set(first++, normal);
    }
}

static void addCoordinates(ZDRMeshSource* coordinates, const ZDREdgeArray* edges, int64_t first)
{
    ZDRVertexReader reader(coordinates);
    ZDRVertexWriter writer(coordinates);
    for (auto [p, q] : edges->edges) {
        ZDRVector2 middle;
        ZDRVector2Lerp(reader.vector2(int64_t(p)), reader.vector2(int64_t(q)), &middle, 0.5);
        writer.set(first++, middle);
    }
}

// How far along `normal`, that of the middle, one end of the edge says that the middle must move:
// to the arc that leaves the end square to its normal. Half of the answer, since both ends have a
// say.
static double arcHeight(const ZDRVector3& middle, const ZDRVector3& normal, const ZDRVector3& end,
    const ZDRVector3& endNormal)
{
    // Ends at 45 degrees to either side of the top of a unit circle have their middle at height
    // 0.707. The normals differ by 45 degrees, so the half turn is 22.5 and the slope 90:
    // cos(67.5) * 0.707 / cos(22.5) / 2 = 0.146. Both ends together give 0.293, which lifts the
    // middle to 1, onto the circle. On a flat edge the half turn is 0 and cos(90) gives no height.
    double halfTurn = ZDRVector3Angle(normal, endNormal) / 2;
    double slope = ZDRVector3Angle(end - middle, normal);
    double length = std::cos(halfTurn);
    if (length == 0) {
        ZDRLogErr("ZDRMeshSubdivide inconsistency");
        length = 1;
    }
    return std::cos(slope - halfTurn) * ZDRVector3Length(end - middle) / length / 2;
}

static void addPositions(ZDRMeshSource* vertices, const ZDRMeshSource* roundingNormals,
    const ZDREdgeArray* edges, int64_t first)
{
    ZDRVertexReader positions(vertices), normals(roundingNormals);
    ZDRVertexWriter writer(vertices);
    for (auto [p, q] : edges->edges) {
        ZDRVector3 from = positions.vector3(int64_t(p)), to = positions.vector3(int64_t(q));
        ZDRVector3 middle = (from + to) * 0.5;
        if (roundingNormals) {
            // The normal that addNormals has stored for this same new vertex, so that step must
            // come before this one.
            ZDRVector3 normal = normals.vector3(first);
            double height = arcHeight(middle, normal, from, normals.vector3(int64_t(p)))
                + arcHeight(middle, normal, to, normals.vector3(int64_t(q)));
            middle = middle + normal * height;
        }
        writer.set(first++, middle);
    }
}

static bool joins(const ZDREdge& edge, int64_t a, int64_t b)
{
    // Relies on edges that name their smaller vertex first. The direction in which a face runs
    // along the edge then makes no difference.
    return int64_t(edge.first) == std::min(a, b) && int64_t(edge.second) == std::max(a, b);
}

static void subdivideFace(ZDRMeshElementEditor* editor, int64_t face, const ZDREdgeArray* edges,
    const uint64_t* edgesOfFace, int64_t firstNewVertex)
{
    int64_t corners[3], middles[3] = {-1, -1, -1}; // of ab, bc and ca
    for (int i = 0; i < 3; i++)
        corners[i] = ZDRMeshElementEditorGetIndex(editor, face, i);
    for (int side = 0; side < 3; side++) {
        // The three edges of a face may come in any order, so each side looks for its own by the
        // corners. With 100 old vertices, edge 7 gives vertex 107.
        for (int i = 0; i < 3 && middles[side] < 0; i++) {
            auto edge = int64_t(edgesOfFace[i]);
            if (joins(*ZDREdgeArrayGetEdgeAtIndex(edges, edge), corners[side],
                    corners[(side + 1) % 3]))
                middles[side] = firstNewVertex + edge;
        }
        if (middles[side] < 0)
            return; // a corner is not there
    }
    ZDRMeshElementEditorSubdivideTriangleAtIndex(editor, face, middles[2], middles[0], middles[1]);
}

HBRef<ZDRMeshElement> ZDRMeshSubdivide(ZDRMesh*, int64_t, ZDRMeshElement* element,
    ZDRMeshSource* vertices, ZDRMeshSource* normals, ZDRMeshSource* coordinates, bool smooth)
{
    if (element->type == kZDRMeshElementLines)
        return nullptr;
    // These tests come before any source grows. Equal counts matter because one number, the old
    // count plus the edge's, must name the new vertex in every source.
    int64_t count = ZDRVertexReader(vertices).count();
    for (const ZDRMeshSource* source : {vertices, normals, coordinates}) {
        if (source
            && (!ZDRMeshSourceIsMutable(source)
                || ZDRVertexWriter(const_cast<ZDRMeshSource*>(source)).count() != count))
            return nullptr;
    }
    auto edges = ZDREdgeArrayCreateFromMeshElement(element, count);
    int64_t edgeCount = ZDREdgeArrayGetCount(edges);
    auto wide = widen(element, count + edgeCount);
    auto info = ZDRTriangulationInfoCreateFromMeshElement(wide, vertices, edges);
    // Room for the four triangles that each old one turns into.
    auto editor =
        ZDRMeshElementEditorCreateWithMeshElementAndCapacity(wide, int64_t(element->count) * 4);
    if (!info || !editor || !grow(vertices, edgeCount) || !grow(normals, edgeCount)
        || !grow(coordinates, edgeCount))
        return nullptr;
    if (normals)
        addNormals(normals, edges, count);
    if (coordinates)
        addCoordinates(coordinates, edges, count);
    addPositions(vertices, smooth ? normals : nullptr, edges, count);
    for (int64_t face = 0; edgeCount && face < int64_t(info->edgesAtFace.size()); face++)
        subdivideFace(editor, face, edges, info->edgesAtFace[size_t(face)].data(), count);
    return ZDRMeshElementEditorGenerateMeshElement(editor);
}
