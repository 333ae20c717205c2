#include "ZandorRuntime/Utils/ZDRTriangleStrip.h"

#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Utils/ZDRTriangleEdges.h"

namespace {

// What lies across an edge: | triangle 30 | which of its edges 2 |
using Neighbour = uint32_t;
constexpr Neighbour kNone = UINT32_MAX;
constexpr size_t kMaximumTriangles = size_t(1) << 28;

constexpr uint8_t kNext[] = {1, 2, 0}, kPrevious[] = {2, 0, 1};

class Stripper {
public:
    explicit Stripper(std::vector<uint32_t> corners)
        : corners(std::move(corners))
        , triangles(this->corners.size() / 3)
    {
    }
    std::vector<uint32_t> run();

private:
    static constexpr uint32_t kPlaced = UINT32_MAX;

    struct Triangle {
        Neighbour neighbours[3] = {kNone, kNone, kNone}; // edge k joins corner k and the next
        uint32_t visit = 0;                              // the last walk that came here, or kPlaced
    };

    void findNeighbours();
    void connect(std::span<const ZDRTriangleEdges::Side> sides);
    void walk(uint32_t triangle, int edge, std::vector<Neighbour>& path);
    void addStrip(uint32_t first);
    void beginStrip(uint32_t firstIndex);

    std::vector<uint32_t> corners;
    std::vector<Triangle> triangles;
    std::vector<Neighbour> paths[3];
    uint32_t walkCount = 0;
    std::vector<uint32_t> strip;
};

} // namespace

// Vertex numbers can be much larger than their count when the element shows a part of a mesh.
static std::vector<uint32_t> makeDense(std::span<const uint32_t> corners, int64_t* vertexCount)
{
    std::vector<uint32_t> vertices(corners.begin(), corners.end());
    std::sort(vertices.begin(), vertices.end());
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
    std::vector<uint32_t> dense(corners.begin(), corners.end());
    for (uint32_t& corner : dense)
        corner =
            uint32_t(std::lower_bound(vertices.begin(), vertices.end(), corner) - vertices.begin());
    *vertexCount = int64_t(vertices.size());
    return dense;
}

// The first triangle at an edge is the neighbour of all others, and the last one that of the first.
// Two that run through the edge in the same direction face opposite sides and can't follow each
// other.
void Stripper::connect(std::span<const ZDRTriangleEdges::Side> sides)
{
    for (size_t i = 2; i < sides.size(); i++)
        ZDRLogWarn("FOUND an edge shared by more than 2 triangles");
    auto runsUp = [&](uint32_t corner) {
        return corners[corner] < corners[corner - corner % 3 + kNext[corner % 3]];
    };
    for (size_t i = 0; i < sides.size() && sides.size() > 1; i++) {
        uint32_t corner = sides[i].corner(), other = (i ? sides.front() : sides.back()).corner();
        if (corner / 3 != other / 3 && runsUp(corner) != runsUp(other))
            triangles[corner / 3].neighbours[corner % 3] = other / 3 << 2 | other % 3;
    }
}

void Stripper::findNeighbours()
{
    int64_t vertexCount = int64_t(*std::max_element(corners.begin(), corners.end())) + 1;
    auto visit = [this](uint32_t, uint32_t, auto sides) { connect(sides); };
    if (vertexCount <= int64_t(corners.size()) * 4) {
        ZDRTriangleEdges(corners, vertexCount).forEachEdge(visit);
    } else {
        auto dense = makeDense(corners, &vertexCount);
        ZDRTriangleEdges(dense, vertexCount).forEachEdge(visit);
    }
}

// Goes on across the edge as far as unused triangles follow, in the zigzag of a strip.
void Stripper::walk(uint32_t triangle, int edge, std::vector<Neighbour>& path)
{
    path.clear();
    walkCount++;
    Neighbour next = triangles[triangle].neighbours[edge];
    for (bool turnsBack = true; next != kNone; turnsBack = !turnsBack) {
        Triangle& entered = triangles[next >> 2];
        if (entered.visit == walkCount || entered.visit == kPlaced)
            return;
        entered.visit = walkCount;
        path.push_back(next);
        next = entered.neighbours[turnsBack ? kPrevious[next & 3] : kNext[next & 3]];
    }
}

// Joins with triangles that have no area, and an even number of indices before the strip: its
// facing depends on that.
void Stripper::beginStrip(uint32_t firstIndex)
{
    if (strip.empty())
        return;
    bool isOdd = strip.size() & 1;
    strip.insert(strip.end(), {strip.back(), firstIndex});
    if (isOdd)
        strip.push_back(firstIndex);
}

void Stripper::addStrip(uint32_t first)
{
    triangles[first].visit = kPlaced;
    int edge = 0;
    for (int i = 0; i < 3; i++) {
        walk(first, i, paths[i]);
        if (paths[i].size() > paths[edge].size())
            edge = i;
    }
    const uint32_t* corner = &corners[size_t(first) * 3];
    beginStrip(corner[kPrevious[edge]]);
    strip.insert(strip.end(), {corner[kPrevious[edge]], corner[edge], corner[kNext[edge]]});
    for (Neighbour entered : paths[edge]) {
        triangles[entered >> 2].visit = kPlaced;
        strip.push_back(corners[size_t(entered >> 2) * 3 + kPrevious[entered & 3]]);
    }
}

std::vector<uint32_t> Stripper::run()
{
    findNeighbours();
    strip.reserve(corners.size());
    for (uint32_t triangle = 0; triangle < triangles.size(); triangle++) {
        if (triangles[triangle].visit != kPlaced)
            addStrip(triangle);
    }
    return std::move(strip);
}

HBRef<ZDRMeshElement> ZDRMeshElementCreateTriangleStrip(const ZDRMeshElement* element)
{
    auto corners = ZDRMeshElementListTriangles(ZDRIndexReader(element, INT64_MAX));
    if (corners.empty() || corners.size() / 3 > kMaximumTriangles)
        return nullptr;
    uint32_t largest = *std::max_element(corners.begin(), corners.end());
    auto indexes = Stripper(std::move(corners)).run();
    auto strip = ZDRMeshElementCreateWithIndexes(
        kZDRMeshElementTriangleStrip, indexes, largest > 0xFFFF ? 4 : 2);
    strip->doubleSided = element->doubleSided;
    return strip;
}
