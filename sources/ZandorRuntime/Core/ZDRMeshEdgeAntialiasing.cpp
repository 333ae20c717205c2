/*
 * Turns the open edges of a mesh's first element into a vertex source with two floats per vertex.
 * ZDRGeometryUpdateEdgeAntialiasingSettings marks the cache stale and starts the update, which
 * triangulates the element, pairs edges that coincide in space and then lets triangles with open
 * edges claim channel values. The cache hangs on the mesh and carries both the mark and the last
 * triangulation, so unchanged geometry need not be triangulated again. With the switch on, the
 * update called alone returns at once while the cache is marked up to date.
 */
#include "ZandorRuntime/Core/ZDRMeshEdgeAntialiasing.h"

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRTriangulationInfo.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

// The mesh holds it by a bare pointer: made with new on the first enabled update, deleted in
// ZDRMeshFreeEdgeAntialiasingCacheIfNeeded.
struct ZDRMeshEdgeAntialiasingCache {
    // Valid for the indices and positions that they were made from.
    HBRef<ZDREdgeArray> edges;
    // Null when it could not be made; then all vertices keep 1 in both channels.
    HBRef<ZDRTriangulationInfo> triangulation;
    HBRef<HBData> indexes, positions;
    ZDRMeshElementType type = kZDRMeshElementTriangles;

    bool upToDate = false;
};

ZDRMeshEdgeAntialiasingSettings* ZDRMeshGetEdgeAntialiasingSettings(ZDRMesh* mesh, bool create)
{
    if (!mesh->edgeAntialiasingSettings && create)
        mesh->edgeAntialiasingSettings = std::make_unique<ZDRMeshEdgeAntialiasingSettings>();
    return mesh->edgeAntialiasingSettings.get();
}

void ZDRMeshFreeEdgeAntialiasingCacheIfNeeded(ZDRMesh* mesh)
{
    if (!mesh->edgeAntialiasingCache)
        return;
    // The mesh's pointer is cleared before the delete, so it is not left pointing to freed memory.
    delete std::exchange(mesh->edgeAntialiasingCache, nullptr);
    ZDRMeshRemoveSourceWithSemanticAndInputSet(mesh, kZDRMeshSemanticEdgeAA, 0);
}

void ZDRGeometryUpdateEdgeAntialiasingSettings(ZDRGeometry* geometry)
{
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    if (!mesh)
        return;
    // Only the mark is cleared. The triangulation stays, and triangulate decides whether it can
    // serve again.
    if (mesh->edgeAntialiasingCache)
        mesh->edgeAntialiasingCache->upToDate = false;
    ZDRGeometryUpdateEdgeAntialiasingCacheIfNeeded(mesh);
}

// Where vertices are doubled, for two normals or texture coordinates in one place, each side has an
// edge of its own there. Both lie on the surface, not at its border.
class Seams {
public:
    Seams(const ZDREdgeArray* edges, const ZDRVertexReader& positions)
    {
        for (auto [first, second] : edges->edges)
            ends.push_back({positions.vector3(int64_t(first)), positions.vector3(int64_t(second))});
        // placeOf reads ends, so that list has to be complete first. The position in ends is the
        // edge's index in the edge array.
        for (int64_t edge = 0; edge < int64_t(ends.size()); edge++)
            byPlace.push_back({placeOf(edge), edge});
        std::sort(byPlace.begin(), byPlace.end());
    }

    // The first other edge in the same place, or -1.
    int64_t equivalentOf(int64_t edge) const
    {
        double place = placeOf(edge);
        // Equal edges may differ by just under the tolerance in each coordinate of both ends,
        // which moves the place by less than 2 * (1 + 0.755 + 0.570) = 4.65 tolerances; 5 cover
        // it. The second term grows with the place and leaves room for rounding at large
        // coordinates.
        double reach = 5 * kTolerance + 1e-14 * std::fabs(place);
        int64_t found = -1;
        auto at = std::lower_bound(
            byPlace.begin(), byPlace.end(), std::pair<double, int64_t>{place - reach, 0});
        // The whole window is searched, since it is sorted by place and not by edge. If edges 4, 7
        // and 9 coincide, 4 gets 7, while 7 and 9 both get 4.
        for (; at != byPlace.end() && at->first <= place + reach; ++at) {
            int64_t other = at->second;
            if (other != edge && (found < 0 || other < found) && areEqual(edge, other))
                found = other;
        }
        return found;
    }

private:
    static constexpr double kTolerance = 1e-6; // in each coordinate of both ends

    struct Ends {
        ZDRVector3 first, second;
    };

    // One number for each edge, the same for both directions. Few edges of a mesh have the same,
    // since its factors suit no grid.
    double placeOf(int64_t edge) const
    {
        auto& [a, b] = ends[size_t(edge)];
        // With factors of 1, unit edges from the origin along x and y would both give 1; here they
        // give 1 and 0.754877666. The two diagonals of a square still share a place, so areEqual
        // has the last word.
        return (a.x + b.x) + 0.754877666 * (a.y + b.y) + 0.569840291 * (a.z + b.z);
    }

    static bool areEqual(const ZDRVector3& a, const ZDRVector3& b)
    {
        return std::fabs(a.x - b.x) < kTolerance && std::fabs(a.y - b.y) < kTolerance
            && std::fabs(a.z - b.z) < kTolerance;
    }
    bool areEqual(int64_t edge, int64_t other) const
    {
        auto &a = ends[size_t(edge)], &b = ends[size_t(other)];
        // Two triangles can store the same edge in opposite directions, so both pairings of the
        // ends count.
        return (areEqual(a.first, b.first) && areEqual(a.second, b.second))
            || (areEqual(a.first, b.second) && areEqual(a.second, b.first));
    }

    std::vector<Ends> ends;
    std::vector<std::pair<double, int64_t>> byPlace;
};

static bool isOpen(const ZDRTriangulationInfo* info, uint64_t edge)
{
    return ZDRIndexSetGetCount(ZDRTriangulationInfoGetFacesAtEdgeIndex(info, int64_t(edge))) == 1;
}

static void triangulate(
    ZDRMeshEdgeAntialiasingCache* cache, const ZDRMeshElement* element, ZDRMeshSource* vertices)
{
    HBData* positions = ZDRMeshSourceGetData(vertices);
    // Mutable vertices are triangulated anew each time, because the same data object may hold
    // other positions by then. A null triangulation is not kept either, so a failed attempt is
    // repeated at the next update.
    bool isKept = cache->triangulation && cache->indexes == element->indexes
        && cache->type == element->type && cache->positions == positions
        && !ZDRMeshSourceIsMutable(vertices);
    if (isKept)
        return;
    cache->indexes = element->indexes;
    cache->type = element->type;
    cache->positions = positions;
    ZDRVertexReader reader(vertices);
    cache->edges = ZDREdgeArrayCreateFromMeshElement(element, reader.count());
    cache->triangulation =
        ZDRTriangulationInfoCreateFromMeshElement(element, vertices, cache->edges);
    if (!cache->triangulation)
        return;

    Seams seams(cache->edges, reader);
    std::vector<int64_t> equivalents(cache->edges->edges.size(), -1);
    for (size_t edge = 0; edge < equivalents.size(); edge++) {
        // Edges with any other number of faces keep -1, for no equivalent. The edge found may
        // itself be closed, as Seams holds them all.
        if (isOpen(cache->triangulation, edge))
            equivalents[edge] = seams.equivalentOf(int64_t(edge));
    }
    // The table goes without a length, so it needs one entry for each edge.
    ZDRTriangulationInfoMergeEdgesWithEquivalenceMapTable(cache->triangulation, equivalents.data());
}

// The two channels of all vertices. Each starts at 1 and takes one value for good; where two edges
// want different ones, the first has it.
class Channels {
public:
    explicit Channels(int64_t vertexCount)
        : numbers(size_t(vertexCount), {1, 1})
        , assigned(size_t(vertexCount))
    {
    }

    HBRef<ZDRMeshSource> makeSource() const
    {
        auto count = int64_t(numbers.size());
        auto data = HBDataCreate(numbers.data(), count * int64_t(sizeof numbers[0]));
        return ZDRMeshSourceCreate(data, kZDRMeshSemanticEdgeAA, count, 2, kHBNumberTypeFloat);
    }

    // Two open edges of one triangle meet at c.
    void setTwoEdges(uint64_t c, uint64_t p, uint64_t q)
    {
        if (holds(c, 0, 1) && holds(c, 1, 1))
            return;
        set(c, 0, 0);
        set(c, 1, 0);
        // One channel has to be 0 at both ends of each edge. On fresh vertices c becomes (0, 0), p
        // (0, 1) and q (1, 0): the first channel is 0 from c to p, the second from c to q. The
        // second turn swaps the roles. All four values are tested before one is set, so a failed
        // turn leaves nothing behind.
        for (int channel : {0, 1}) {
            int other = 1 - channel;
            if (canTake(p, channel, 0) && canTake(p, other, 1) && canTake(q, channel, 1)
                && canTake(q, other, 0)) {
                set(p, channel, 0);
                set(p, other, 1);
                set(q, channel, 1);
                set(q, other, 0);
                return;
            }
        }
        // Neither turn fits, for instance when p is already (0, 0) as the corner of another
        // triangle. Both ends keep their numbers, and a 1 among them now makes setOneEdge pass
        // over that channel.
        assigned[p] = assigned[q] = {true, true};
    }

    // The edge from e0 to e1 is open, o the triangle's third corner. The second channel is tried
    // first.
    void setOneEdge(uint64_t e0, uint64_t e1, uint64_t o)
    {
        for (int channel : {1, 0}) {
            // With 0 at o too, the channel would be 0 across the whole triangle. If e0 is already
            // fixed at (0, 1), the second channel is refused and the first is tried. When both are
            // refused, the call changes nothing.
            if (numbers[o][channel] == 0 || holds(e0, channel, 1) || holds(e1, channel, 1))
                continue;
            set(e0, channel, 0);
            set(e1, channel, 0);
            // Its 1 now counts as held, so a later setOneEdge cannot pull it down to 0.
            assigned[o][channel] = true;
            return;
        }
    }

private:
    bool holds(uint64_t vertex, int channel, float number) const
    {
        // The initial 1 does not count until it has been assigned. Exact comparison works because
        // only 0 and 1 are stored.
        return assigned[vertex][channel] && numbers[vertex][channel] == number;
    }
    bool canTake(uint64_t vertex, int channel, float number) const
    {
        return !assigned[vertex][channel] || numbers[vertex][channel] == number;
    }
    void set(uint64_t vertex, int channel, float number)
    {
        numbers[vertex][channel] = number;
        assigned[vertex][channel] = true;
    }

    std::vector<std::array<float, 2>> numbers;
    std::vector<std::array<bool, 2>> assigned;
};

static uint64_t otherEnd(const ZDREdge& edge, uint64_t vertex)
{
    return edge.first == vertex ? edge.second : edge.first;
}

static uint64_t sharedEnd(const ZDREdge& a, const ZDREdge& b)
{
    // The edges must have a common end: for 3-5 and 5-8 the first test fails and 5 is returned
    // without being checked.
    return a.first == b.first || a.first == b.second ? a.first : a.second;
}

// Triangles at a corner of the surface decide first. One with three open edges stands alone and is
// left as it is.
static HBRef<ZDRMeshSource> makeEdgeData(
    const ZDRMeshEdgeAntialiasingCache* cache, int64_t vertexCount)
{
    Channels channels(vertexCount);
    const ZDRTriangulationInfo* info = cache->triangulation;
    if (!info)
        return channels.makeSource();
    auto& edges = cache->edges->edges;
    for (size_t wanted : {2, 1}) {
        for (auto& sides : info->edgesAtFace) {
            if (sides[1] == sides[2]) // no triangle
                continue;
            std::vector<uint64_t> open, closed;
            for (uint64_t side : sides)
                (isOpen(info, side) ? open : closed).push_back(side);
            if (open.size() != wanted)
                continue;
            const ZDREdge& first = edges[open[0]];
            if (wanted == 2) {
                const ZDREdge& second = edges[open[1]];
                uint64_t corner = sharedEnd(first, second);
                channels.setTwoEdges(corner, otherEnd(first, corner), otherEnd(second, corner));
            } else {
                // The two closed sides meet at the corner opposite the open edge.
                channels.setOneEdge(
                    first.first, first.second, sharedEnd(edges[closed[0]], edges[closed[1]]));
            }
        }
    }
    return channels.makeSource();
}

void ZDRGeometryUpdateEdgeAntialiasingCacheIfNeeded(ZDRMesh* mesh)
{
    if (!mesh->edgeAntialiasingSettings)
        return;
    if (!mesh->edgeAntialiasingSettings->enabled)
        return ZDRMeshFreeEdgeAntialiasingCacheIfNeeded(mesh);
    auto& cache = mesh->edgeAntialiasingCache;
    if (!cache)
        cache = new ZDRMeshEdgeAntialiasingCache;
    if (cache->upToDate)
        return;
    // Set before the work, so a mesh without element or vertices is not tried again until the mark
    // is cleared.
    cache->upToDate = true;
    ZDRMeshSource* vertices = ZDRMeshGetVertices(mesh);
    const ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, 0);
    int64_t vertexCount = ZDRVertexReader(vertices).count();
    if (!element || !vertexCount)
        return ZDRMeshRemoveSourceWithSemanticAndInputSet(mesh, kZDRMeshSemanticEdgeAA, 0);
    triangulate(cache, element, vertices);
    ZDRMeshSetSourceWithInputSet(mesh, makeEdgeData(cache, vertexCount).get(), 0);
}
