#include "ZandorRuntime/Utils/ZDRTriangleStrip.h"

#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRTriangleEdges.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <numeric>

namespace {

// What lies across an edge: | triangle 30 | which of its edges 2 |
using Neighbour = uint32_t;
constexpr Neighbour kNone = UINT32_MAX;
constexpr size_t kMaximumTriangles = size_t(1) << 28;

constexpr uint8_t kNext[] = {1, 2, 0}, kPrevious[] = {2, 0, 1};

// Triangles are kept in the order of their smallest vertex, which brings neighbours close together
// in memory however the element lists them. Strips still begin in the element's order.
class Stripper {
public:
    Stripper(std::span<const uint32_t> corners, int64_t vertexCount);
    std::vector<uint32_t> run();

private:
    static constexpr uint32_t kPlaced = UINT32_MAX;

    struct Triangle {
        Neighbour neighbours[3] = {kNone, kNone, kNone}; // edge k joins corner k and the next
        uint32_t visit = 0;                              // the last walk that came here, or kPlaced
    };

    void connect(std::span<const ZDRTriangleEdges::Side> sides);
    void walk(uint32_t triangle, int edge, std::vector<Neighbour>& path);
    void addStrip(uint32_t first);
    void beginStrip(uint32_t firstIndex);

    std::vector<uint32_t> places;  // by number in the element
    std::vector<uint32_t> numbers; // the way back
    std::vector<uint32_t> corners;
    std::vector<Triangle> triangles;
    std::vector<Neighbour> paths[3];
    uint32_t walkCount = 0;
    std::vector<uint32_t> strip;
};

} // namespace

Stripper::Stripper(std::span<const uint32_t> listed, int64_t vertexCount)
    : places(listed.size() / 3)
    , numbers(places.size())
    , corners(listed.size())
    , triangles(places.size())
{
    std::vector<uint32_t> starts(size_t(vertexCount) + 1);
    auto smallest = [&](size_t i) {
        return std::min({listed[3 * i], listed[3 * i + 1], listed[3 * i + 2]});
    };
    for (size_t i = 0; i < places.size(); i++)
        starts[smallest(i) + 1]++;
    std::partial_sum(starts.begin(), starts.end(), starts.begin());
    for (size_t i = 0; i < places.size(); i++) {
        uint32_t place = places[i] = starts[smallest(i)]++;
        numbers[place] = uint32_t(i);
        std::copy_n(&listed[3 * i], 3, &corners[3 * size_t(place)]);
    }
    ZDRTriangleEdges(corners, vertexCount).forEachEdge([this](uint32_t, uint32_t, auto sides) {
        connect(sides);
    });
}

// Two triangles are neighbours unless they run through the edge in the same direction: they face
// opposite sides then and can't follow each other. Of more than two, the first is the neighbour of
// all others and the last one that of the first.
void Stripper::connect(std::span<const ZDRTriangleEdges::Side> sides)
{
    if (sides.size() < 2)
        return;
    auto link = [&](uint32_t corner, uint32_t other) {
        auto runsUp = [&](uint32_t from) {
            return corners[from] < corners[from - from % 3 + kNext[from % 3]];
        };
        if (corner / 3 != other / 3 && runsUp(corner) != runsUp(other))
            triangles[corner / 3].neighbours[corner % 3] = other / 3 << 2 | other % 3;
    };
    if (sides.size() == 2) {
        link(sides[0].corner(), sides[1].corner());
        link(sides[1].corner(), sides[0].corner());
        return;
    }
    std::vector<uint32_t> inOrder;
    for (auto side : sides)
        inOrder.push_back(side.corner());
    std::sort(inOrder.begin(), inOrder.end(),
        [&](uint32_t a, uint32_t b) { return numbers[a / 3] < numbers[b / 3]; });
    link(inOrder.front(), inOrder.back());
    for (size_t i = 1; i < inOrder.size(); i++)
        link(inOrder[i], inOrder.front());
    for (size_t i = 2; i < inOrder.size(); i++)
        ZDRLogWarn("FOUND an edge shared by more than 2 triangles");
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
    strip.reserve(corners.size());
    for (uint32_t triangle : places) {
        if (triangles[triangle].visit != kPlaced)
            addStrip(triangle);
    }
    return std::move(strip);
}

// Vertex numbers can be much larger than their count when the element shows a part of a mesh.
static std::vector<uint32_t> listVertices(std::span<const uint32_t> corners)
{
    std::vector<uint32_t> vertices(corners.begin(), corners.end());
    std::sort(vertices.begin(), vertices.end());
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
    return vertices;
}

static std::vector<uint32_t> createStrip(std::vector<uint32_t> corners, uint32_t largest)
{
    if (largest < corners.size() * 4)
        return Stripper(corners, int64_t(largest) + 1).run();
    auto vertices = listVertices(corners);
    for (uint32_t& corner : corners) {
        auto found = std::lower_bound(vertices.begin(), vertices.end(), corner);
        corner = uint32_t(found - vertices.begin());
    }
    auto strip = Stripper(corners, int64_t(vertices.size())).run();
    for (uint32_t& vertex : strip)
        vertex = vertices[vertex];
    return strip;
}

HBRef<ZDRMeshElement> ZDRMeshElementCreateTriangleStrip(const ZDRMeshElement* element)
{
    auto corners = ZDRMeshElementListTriangles(ZDRIndexReader(element, INT64_MAX));
    if (corners.empty() || corners.size() / 3 > kMaximumTriangles)
        return nullptr;
    uint32_t largest = *std::max_element(corners.begin(), corners.end());
    auto indexes = createStrip(std::move(corners), largest);
    auto strip = ZDRMeshElementCreateWithIndexes(
        kZDRMeshElementTriangleStrip, indexes, largest > 0xFFFF ? 4 : 2);
    strip->doubleSided = element->doubleSided;
    return strip;
}
