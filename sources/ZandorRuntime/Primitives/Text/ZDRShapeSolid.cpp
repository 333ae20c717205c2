/*
 * Builds solids from filled regions and puts placed solids together into a mesh. The builder
 * settles from the parameters which surfaces exist and how the chamfer is shaped; build() then
 * makes faces, sides and chamfers with their own vertices, so that edges between surfaces stay
 * sharp. Solids lie around z = 0 and name their texture axes but have no coordinates yet. These
 * follow in MeshOfSolids, from the bounds of all placed solids together. The solids have to stay
 * alive until the mesh is made.
 */
#include "ZandorRuntime/Primitives/Text/ZDRShapeSolid.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cmath>
#include <memory>

static double positive(float value)
{
    // The test for finite values comes first, as the maximum of NaN and 0 would be NaN here.
    return std::isfinite(value) ? std::max(value, 0.f) : 0;
}

double ZDRShapeGetDepth(const ZDRShapeParameters& parameters)
{
    return positive(parameters.extrusionDepth);
}

double ZDRShapeGetChamferRadius(const ZDRShapeParameters& parameters)
{
    // A depth of 10 turns a radius of 8 into 5, where the front and back chamfers would meet.
    // Without depth there is no chamfer.
    return std::min(positive(parameters.chamferRadius), ZDRShapeGetDepth(parameters) / 2);
}

ZDRShapeSolidBuilder::ZDRShapeSolidBuilder(const ZDRShapeParameters& parameters)
    : half(ZDRShapeGetDepth(parameters) / 2)
{
    // A chamfer implies a depth, since the radius is limited by half of it.
    bool hasDepth = half > 0, hasChamfer = ZDRShapeGetChamferRadius(parameters) > 0;
    surfaces[kZDRShapeFront] = true;
    // A shape without depth is just its front.
    surfaces[kZDRShapeBack] = surfaces[kZDRShapeSides] = hasDepth;
    surfaces[kZDRShapeFrontChamfer] = hasChamfer && parameters.chamferMode != kZDRShapeChamferBack;
    surfaces[kZDRShapeBackChamfer] = hasChamfer && parameters.chamferMode != kZDRShapeChamferFront;
    if (hasChamfer)
        readProfile(parameters);
}

// Along z a profile runs from 0, where the side ends, to 1 on the face; across it, from 1 on the
// outline to 0 where the face begins.
void ZDRShapeSolidBuilder::readProfile(const ZDRShapeParameters& parameters)
{
    auto quarterCircle = HGPathCreate();
    quarterCircle->moveTo({0, 1});
    quarterCircle->addArc({1, 1}, {1, 0}, 1);
    std::vector<ZDRShapeVertex> samples;
    // The given profile comes first; the quarter circle steps in if that is null or gives fewer
    // than 2 points. Of a path with several outlines the first one counts.
    for (HGPath* path : {parameters.chamferProfile.get(), quarterCircle.get()}) {
        if (path && samples.size() < 2) {
            // A profile measures about 1 across, so it gets a tenth of the flatness: 0.6 becomes
            // 0.06.
            auto boundaries = ZDRShapeBoundaryMakeWithHGPath(path, parameters.flatness * 0.1, 0);
            if (!boundaries.empty())
                samples = std::move(boundaries[0].vertices);
        }
    }
    // Against gaps: what is meant to end on the side or the face does so exactly.
    auto exact = [](double value) {
        return std::abs(value - std::round(value)) < 1e-9 ? std::round(value) : value;
    };
    // A sample closes the piece before it with one entry and, at a corner, opens the next with a
    // second entry. Three samples with a corner in the middle give the entries first, middle,
    // middle, last, where the second and the last are joined to the one before: two pieces with a
    // sharp edge between them. The first sample is joined to nothing, so the profile stays open.
    for (size_t i = 0; i < samples.size(); i++) {
        const ZDRShapeVertex& sample = samples[i];
        ZDRVector2 place{exact(sample.position.x), exact(sample.position.y)};
        if (i > 0)
            profile.push_back({place, sample.normalIn, true});
        if (i == 0 || (sample.hasTwoNormals && i + 1 < samples.size()))
            profile.push_back(
                {place, sample.hasTwoNormals ? sample.normalOut : sample.normalIn, false});
    }
}

// A place on an outline, with the normal for one side of it. Corners have two.
struct ZDRShapeOutlinePoint {
    // Points into the boundary, which must outlive the outline.
    const ZDRShapeVertex* vertex;
    ZDRVector2 normal;
    // False for the first of the two points at a corner. Both lie in the same place, and a band
    // between them would have no width.
    bool startsEdge;
};

// Backwards, so that what is filled lies to the left.
static std::vector<ZDRShapeOutlinePoint> outlineOf(const ZDRShapeBoundary& boundary)
{
    std::vector<ZDRShapeOutlinePoint> outline;
    outline.reserve(2 * boundary.vertices.size());
    for (auto vertex = boundary.vertices.rbegin(); vertex != boundary.vertices.rend(); ++vertex) {
        // Going backwards, the edge that leaves the vertex is the one that arrives here, so its
        // normal comes first. A square with four corners gives 8 points. The normals still point
        // away from the filled side.
        if (vertex->hasTwoNormals)
            outline.push_back({&*vertex, vertex->normalOut, false});
        outline.push_back({&*vertex, vertex->normalIn, true});
    }
    return outline;
}

// Seen from the side to which it turns most, the texture lies upright over a surface.
static void chooseTextureAxes(ZDRShapeSolid::Vertex& vertex)
{
    // These are positions in `places` in MeshOfSolids::addSources, where the last three hold 1
    // minus the first three. The order has to match.
    enum : uint8_t { X, Y, Z, FromRight, FromTop, FromFront };
    auto [x, y, z] = vertex.normal;
    auto choose = [&vertex](uint8_t u, uint8_t v) {
        vertex.textureAxes[0] = u;
        vertex.textureAxes[1] = v;
    };
    // A front face with normal (0, 0, 1) takes X and FromTop, the back FromRight and FromTop, so
    // that neither shows the texture mirrored.
    if (std::abs(x) > std::abs(y) && std::abs(x) > std::abs(z))
        choose(x > 0 ? Z : FromFront, FromTop);
    else if (std::abs(y) > std::abs(z))
        choose(y > 0 ? X : FromRight, Z);
    else
        choose(z > 0 ? X : FromRight, FromTop);
}

// Returns the index of the new vertex. It counts within this solid; MeshOfSolids shifts it later.
static uint32_t addVertex(ZDRShapeSolid& solid, const ZDRVector2& place, double z,
    const ZDRVector2& normal, double normalZ)
{
    ZDRShapeSolid::Vertex vertex{{float(place.x), float(place.y), float(z)},
        {float(normal.x), float(normal.y), float(normalZ)}, {}};
    chooseTextureAxes(vertex);
    solid.vertices.push_back(vertex);
    return uint32_t(solid.vertices.size() - 1);
}

// Between two rings of vertices along one outline, the upper one first. The other way round it is
// seen from the other side.
static void addBand(std::vector<uint32_t>& indexes, std::span<const ZDRShapeOutlinePoint> outline,
    uint32_t upper, uint32_t lower, bool reversed = false)
{
    for (uint32_t i = 0, count = uint32_t(outline.size()); i < count; i++) {
        if (!outline[i].startsEdge)
            continue;
        // The last point joins the first. With 8 points, rings at 0 and 8 and i = 7, the triangles
        // are 7, 15, 8 and 7, 8, 0.
        uint32_t next = i + 1 == count ? 0 : i + 1;
        if (reversed)
            indexes.insert(indexes.end(),
                {upper + i, lower + next, lower + i, upper + i, upper + next, lower + next});
        else
            indexes.insert(indexes.end(),
                {upper + i, lower + i, lower + next, upper + i, lower + next, upper + next});
    }
}

void ZDRShapeSolidBuilder::addFaces(
    ZDRShapeSolid& solid, const std::vector<ZDRShapeTriangle>& triangles) const
{
    auto add = [&](const ZDRShapeVertex* vertex, bool isBack) {
        // With a chamfer the face begins where the chamfer ends, otherwise at the outline itself.
        bool isInset = surfaces[isBack ? kZDRShapeBackChamfer : kZDRShapeFrontChamfer];
        solid.indexes[isBack ? kZDRShapeBack : kZDRShapeFront].push_back(
            addVertex(solid, isInset ? vertex->insetPosition : vertex->position,
                isBack ? -half : half, {}, isBack ? -1 : 1));
    };
    for (const ZDRShapeTriangle& triangle : triangles) {
        auto [a, b, c] = triangle.vertices;
        for (const ZDRShapeVertex* vertex : {a, b, c})
            add(vertex, false);
        // The other way round, so that the back is counter-clockwise when seen from behind.
        for (const ZDRShapeVertex* vertex : {c, b, a}) {
            if (surfaces[kZDRShapeBack])
                add(vertex, true);
        }
    }
}

void ZDRShapeSolidBuilder::addSides(ZDRShapeSolid& solid, const ZDRShapeBoundary& boundary) const
{
    auto outline = outlineOf(boundary);
    // The back ring follows the front ring directly, so the loop below must add them in this order
    // and nothing in between.
    auto front = uint32_t(solid.vertices.size()), back = front + uint32_t(outline.size());
    for (bool isBack : {false, true}) {
        bool isInset = surfaces[isBack ? kZDRShapeBackChamfer : kZDRShapeFrontChamfer];
        for (const ZDRShapeOutlinePoint& point : outline) {
            // The side gives way to the chamfer by as much as the vertex really moved inwards,
            // which may differ between vertices. With a half depth of 5 and an inset of 2 it ends
            // at z = 3.
            double z = half - (isInset ? point.vertex->insetDistance : 0);
            addVertex(solid, point.vertex->position, isBack ? -z : z, point.normal, 0);
        }
    }
    addBand(solid.indexes[kZDRShapeSides], outline, front, back);
    if (surfaces[kZDRShapeFrontChamfer])
        addChamfer(solid, outline, false);
    if (surfaces[kZDRShapeBackChamfer])
        addChamfer(solid, outline, true);
}

void ZDRShapeSolidBuilder::addChamfer(ZDRShapeSolid& solid, Outline outline, bool isBack) const
{
    auto& indexes = solid.indexes[isBack ? kZDRShapeBackChamfer : kZDRShapeFrontChamfer];
    double side = isBack ? -1 : 1;
    // One ring for each sample. With a half depth of 5 and an inset distance of 2, the sample (0,
    // 1) lies on the outline at z = 3, where the side ends, and (1, 0) on the inset position at z
    // = 5, where the face begins.
    for (const ProfileSample& sample : profile) {
        auto ring = uint32_t(solid.vertices.size());
        for (const ZDRShapeOutlinePoint& point : outline) {
            const ZDRShapeVertex& vertex = *point.vertex;
            ZDRVector2 place =
                vertex.position * sample.place.y + vertex.insetPosition * (1 - sample.place.y);
            double z = half - vertex.insetDistance * (1 - sample.place.x);
            // Across the profile the normal follows that of the outline, along it the z axis. The
            // back mirrors z.
            addVertex(
                solid, place, side * z, point.normal * sample.normal.y, side * sample.normal.x);
        }
        // Joins this ring to the one just before. The first sample is never joined, so that ring
        // belongs to this chamfer as well. Mirrored in z the band would face inwards, hence the
        // reversal for the back.
        if (sample.isJoined)
            addBand(indexes, outline, ring, ring - uint32_t(outline.size()), isBack);
    }
}

// Room for everything is made at first.
ZDRShapeSolid ZDRShapeSolidBuilder::build(
    const std::vector<ZDRShapeConnectedComponent>& components) const
{
    size_t triangles = 0, outlineVertices = 0;
    for (const ZDRShapeConnectedComponent& component : components) {
        triangles += component.triangles.size();
        for (const ZDRShapeBoundary& boundary : component.boundaries)
            outlineVertices += boundary.vertices.size();
    }
    size_t chamfers = surfaces[kZDRShapeFrontChamfer] + surfaces[kZDRShapeBackChamfer];
    ZDRShapeSolid solid;
    // Upper limits: 6 vertices for a triangle with front and back, and two points for an outline
    // vertex in each ring. The sides have 2 rings, a chamfer has one for each profile entry.
    solid.vertices.reserve(6 * triangles + 2 * outlineVertices * (2 + profile.size() * chamfers));
    for (int surface = 0; surface < kZDRShapeSurfaceCount; surface++) {
        size_t bands = surface == kZDRShapeSides ? 1 : profile.size();
        // Relies on front and back being numbered before the sides. An outline edge takes 6
        // indexes in a band.
        if (surfaces[surface])
            solid.indexes[surface].reserve(
                surface < kZDRShapeSides ? 3 * triangles : 6 * outlineVertices * bands);
    }
    for (const ZDRShapeConnectedComponent& component : components) {
        addFaces(solid, component.triangles);
        for (const ZDRShapeBoundary& boundary : component.boundaries) {
            if (surfaces[kZDRShapeSides])
                addSides(solid, boundary);
        }
    }
    // A solid without vertices keeps these reversed bounds, which don't widen the bounds of a
    // mesh.
    std::fill_n(solid.low, 3, FLT_MAX);
    std::fill_n(solid.high, 3, -FLT_MAX);
    for (const ZDRShapeSolid::Vertex& vertex : solid.vertices) {
        for (int i = 0; i < 3; i++) {
            solid.low[i] = std::min(solid.low[i], vertex.position[i]);
            solid.high[i] = std::max(solid.high[i], vertex.position[i]);
        }
    }
    return solid;
}

namespace {

// Memory that data objects take over.
template <class T> class Block {
public:
    explicit Block(size_t count)
        : count(count)
        , memory(static_cast<T*>(std::malloc(std::max<size_t>(count, 1) * sizeof(T))), std::free)
    {
        if (!memory)
            throw std::bad_alloc();
    }
    T* get() const { return memory.get(); }
    HBRef<HBData> createData()
    {
        // Gives up the ownership, so this can be called once, after the last write through get().
        return HBDataCreateTakingOver(memory.release(), int64_t(count * sizeof(T)));
    }

private:
    size_t count;
    std::unique_ptr<T, void (*)(void*)> memory;
};

class MeshOfSolids {
public:
    explicit MeshOfSolids(std::span<const ZDRPlacedSolid> solids)
        : solids(solids)
    {
        for (const ZDRPlacedSolid& placed : solids) {
            // The vertices of a solid follow those of the solids before it. After one with 100
            // vertices the next starts at 100, and its index 7 becomes 107 in createElement.
            starts.push_back(vertexCount);
            vertexCount += placed.solid->vertices.size();
            for (int i = 0; i < 3; i++) {
                low[i] = std::min(low[i], placed.solid->low[i] + offset(placed, i));
                high[i] = std::max(high[i], placed.solid->high[i] + offset(placed, i));
            }
        }
        // Indexes have 32 bits. It throws what a lack of memory throws, so that both end in the
        // same handler.
        if (vertexCount > UINT32_MAX)
            throw std::bad_alloc();
    }

    void addSources(ZDRMesh* mesh) const
    {
        Block<float> positions(3 * vertexCount), normals(3 * vertexCount);
        Block<float> coordinates(2 * vertexCount);
        float *position = positions.get(), *normal = normals.get(), *texture = coordinates.get();
        float scale[3];
        // Without extent along an axis the scale is 0, which avoids a division by 0 and puts all
        // vertices at the start of the texture.
        for (int i = 0; i < 3; i++)
            scale[i] = high[i] > low[i] ? 1 / (high[i] - low[i]) : 0;
        for (const ZDRPlacedSolid& placed : solids) {
            float x = offset(placed, 0), y = offset(placed, 1);
            for (const ZDRShapeSolid::Vertex& vertex : placed.solid->vertices) {
                *position++ = vertex.position[0] + x;
                *position++ = vertex.position[1] + y;
                *position++ = vertex.position[2];
                normal = std::copy_n(vertex.normal, 3, normal);
                float places[6];
                for (int i = 0; i < 3; i++) {
                    // `position` has already moved on by 3. Between bounds of 10 and 30, a value
                    // of 15 gives 0.25, and 0.75 from the other end. The bounds span all solids,
                    // so one texture stretches over the whole mesh.
                    places[i] = (position[i - 3] - low[i]) * scale[i];
                    places[i + 3] = 1 - places[i];
                }
                *texture++ = places[vertex.textureAxes[0]];
                *texture++ = places[vertex.textureAxes[1]];
            }
        }
        ZDRMeshAddSource(mesh, createSource(positions, kZDRMeshSemanticVertex, 3).get());
        ZDRMeshAddSource(mesh, createSource(normals, kZDRMeshSemanticNormal, 3).get());
        ZDRMeshAddSource(mesh, createSource(coordinates, kZDRMeshSemanticTexcoord, 2).get());
    }

    // One surface of solids that follow each other.
    HBRef<ZDRMeshElement> createElement(int surface, size_t first, size_t end) const
    {
        // Counted before, because a block can't grow. `end` is not included, and a surface without
        // indexes still gives an element with 0 triangles.
        size_t count = 0;
        for (size_t i = first; i < end; i++)
            count += solids[i].solid->indexes[surface].size();
        Block<uint32_t> indexes(count);
        uint32_t* index = indexes.get();
        for (size_t i = first; i < end; i++) {
            for (uint32_t vertex : solids[i].solid->indexes[surface])
                *index++ = uint32_t(starts[i]) + vertex;
        }
        auto element = ZDRMeshElementCreate();
        ZDRMeshElementSetCount(element, int64_t(count / 3));
        ZDRMeshElementSetIndexes(element, indexes.createData().get(), 4);
        return element;
    }

private:
    static float offset(const ZDRPlacedSolid& placed, int axis)
    {
        // Solids are moved in x and y only; addSources leaves z as it is for the same reason.
        return axis == 0 ? float(placed.place.x) : axis == 1 ? float(placed.place.y) : 0;
    }

    HBRef<ZDRMeshSource> createSource(
        Block<float>& values, ZDRMeshSourceSemantic semantic, int64_t components) const
    {
        return ZDRMeshSourceCreate(values.createData().get(), semantic, int64_t(vertexCount),
            components, kHBNumberTypeFloat);
    }

    std::span<const ZDRPlacedSolid> solids;
    std::vector<size_t> starts;
    size_t vertexCount = 0;
    float low[3] = {FLT_MAX, FLT_MAX, FLT_MAX}, high[3] = {-FLT_MAX, -FLT_MAX, -FLT_MAX};
};

} // namespace

// The builder tells which surfaces get elements, so it should be the one that built the solids.
HBRef<ZDRMesh> ZDRMeshCreateWithSolids(const ZDRShapeSolidBuilder& builder,
    std::span<const ZDRPlacedSolid> solids, bool separateElements)
{
    try {
        MeshOfSolids copies(solids);
        auto mesh = ZDRMeshCreate();
        copies.addSources(mesh);
        // Three solids with five surfaces give 15 elements when separate, in the order of solids
        // and then surfaces, and otherwise 5. Without solids the step may be 0, but then the loop
        // doesn't start.
        size_t step = separateElements ? 1 : solids.size();
        for (size_t first = 0; first < solids.size(); first += step) {
            for (int surface = 0; surface < kZDRShapeSurfaceCount; surface++) {
                if (builder.has(surface))
                    ZDRMeshAppendElement(
                        mesh, copies.createElement(surface, first, first + step).get());
            }
        }
        return mesh;
    } catch (const std::bad_alloc&) {
        ZDRLogErr("A text or shape is too large for a mesh");
        // The mesh begun above is dropped, and the caller gets an empty one instead of null.
        return ZDRMeshCreate(); // so that nobody tries it again in each frame
    }
}
