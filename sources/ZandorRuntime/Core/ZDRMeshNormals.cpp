/*
 * Computes normals and texture tangents for the vertices of a mesh. Both are made by letting each
 * triangle add to a sum at its three corners and then writing one result per vertex.
 * ZDRMeshFindSharedNormals gives a table of vertices that are alike, with which
 * ZDRMeshUnifyNormals lets them go on sharing one normal when it recomputes them. For a geometry,
 * tangents are made if its mesh has normals and texture coordinates but no tangents yet, and a
 * mesh that other geometries show too is copied first.
 */
#include "ZandorRuntime/Core/ZDRMeshNormals.h"

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Core/ZDRGeometryInternal.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMeshInternal.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Math/ZDRTriangle3.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <functional>

namespace {

// Sums in single precision, a third of the memory that the loops run through.
struct Sum {
    float x = 0, y = 0, z = 0;

    Sum() = default;
    explicit Sum(const ZDRVector3& vector) { add(vector); }
    void add(const ZDRVector3& vector)
    {
        x += float(vector.x);
        y += float(vector.y);
        z += float(vector.z);
    }
    ZDRVector3 get() const { return {x, y, z}; }
};

} // namespace

static bool hasTriangles(const ZDRMeshElement* element)
{
    return element->type == kZDRMeshElementTriangles
        || element->type == kZDRMeshElementTriangleStrip;
}

// Normals

// `place` tells which sum a vertex belongs to.
template <class Place>
static void addNormals(const ZDRVertexReader& positions, const ZDRMeshElement* element,
    std::vector<Sum>& normals, const Place& place)
{
    // An element of lines or points is skipped with a warning; the mesh's other elements still add
    // theirs.
    if (!hasTriangles(element))
        return ZDRLogWarn("ZDRUnifyNormalsFromGeometry can only process triangles");
    ZDRIndexReader(element, int64_t(normals.size()))
        .forEachTriangle([&](int64_t, uint32_t a, uint32_t b, uint32_t c) {
            ZDRVector3 normal;
            ZDRTriangle3Normal(
                {{positions.vector3(a), positions.vector3(b), positions.vector3(c)}}, &normal);
            normals[place(a)].add(normal);
            normals[place(b)].add(normal);
            normals[place(c)].add(normal);
        });
}

// Adds to the normals that are there and doesn't bring the sums to unit length, so calls for
// several elements build on each other.
void ZDRUnifyNormalsWithMeshElement(
    const ZDRMeshSource* vertices, const ZDRMeshElement* element, ZDRMeshSource* normals)
{
    ZDRVertexReader positions(vertices), old(normals);
    // The smaller count keeps both the reads of the old normals and the writes below in range: 100
    // positions and 80 normals make 80 sums.
    std::vector<Sum> sums(size_t(std::min(positions.count(), old.count())));
    for (size_t i = 0; i < sums.size(); i++)
        sums[i].add(old.vector3(int64_t(i)));
    addNormals(positions, element, sums, std::identity());
    ZDRVertexWriter writer(normals);
    for (size_t i = 0; i < sums.size(); i++)
        writer.set(int64_t(i), sums[i].get());
}

template <class Place>
static void writeUnitNormals(const ZDRMesh* mesh, ZDRMeshSource* normals, const Place& place)
{
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
    std::vector<Sum> sums(size_t(positions.count()));
    for (ZDRMeshElement* element : HBEach<ZDRMeshElement>(mesh->elements))
        addNormals(positions, element, sums, place);
    ZDRVertexWriter writer(normals);
    for (size_t i = 0; i < sums.size(); i++) {
        // One pass is enough only because `place` never gives a number above the vertex, and gives
        // a first vertex itself. With the table {0, 1, 0}, vertex 2 copies sum 0, which has had
        // unit length since the first round.
        size_t first = place(i);
        if (first == i) {
            ZDRVector3 normal = sums[i].get();
            ZDRVector3Normalize(&normal);
            sums[i] = Sum(normal);
        }
        writer.set(int64_t(i), sums[first].get());
    }
}

HBRef<ZDRMeshSource> ZDRCreateNormalsWithMesh(const ZDRMesh* mesh)
{
    int64_t count = ZDRVertexReader(ZDRMeshGetVertices(mesh)).count();
    if (!count || !ZDRMeshGetElementsCount(mesh))
        return nullptr;
    auto normals =
        ZDRMeshSourceCreateMutable(nullptr, kZDRMeshSemanticNormal, count, 3, kHBNumberTypeFloat);
    if (!normals)
        return nullptr;
    writeUnitNormals(mesh, normals, std::identity());
    // Comes last, as the writer fills a mutable source.
    ZDRMeshSourceMakeImmutable(normals);
    return normals;
}

void ZDRMeshUnifyNormals(ZDRMesh* mesh, const std::vector<uint32_t>& sharers)
{
    ZDRMeshSource* normals = ZDRMeshGetNormals(mesh);
    if (!normals || !ZDRMeshGetElementsCount(mesh))
        return;
    // A table of another length doesn't belong to these vertices, and reading it could run past
    // its end. The empty table for "nothing shared" comes this way too, and each vertex then uses
    // its own sum.
    if (int64_t(sharers.size()) == ZDRVertexReader(ZDRMeshGetVertices(mesh)).count())
        writeUnitNormals(mesh, normals, [&](size_t vertex) { return sharers[vertex]; });
    else
        writeUnitNormals(mesh, normals, std::identity());
}

// Vertices are often doubled where texture coordinates differ. Summed apart, such twins would get
// different normals and show an edge on a smooth surface. It compares the normals as they are now,
// so it has to run before they are recomputed.
std::vector<uint32_t> ZDRMeshFindSharedNormals(const ZDRMesh* mesh)
{
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh)), normals(ZDRMeshGetNormals(mesh));
    auto count = static_cast<size_t>(positions.count());
    if (normals.count() != positions.count())
        return {};
    auto read = [&](uint32_t vertex) {
        ZDRVector3 place = positions.vector3(vertex), normal = normals.vector3(vertex);
        std::array<uint64_t, 6> bits; // in which a NaN equals itself, and -0 has become 0
        std::ranges::transform(std::array{place.x, place.y, place.z, normal.x, normal.y, normal.z},
            bits.begin(), [](double number) { return std::bit_cast<uint64_t>(number + 0.0); });
        return bits;
    };
    // The firsts by what they have, each in the next free place after its hash.
    static constexpr uint32_t kNone = ~0u;
    // A power of two, so that a mask can wrap the position, and more than twice the count, so that
    // a free place ends each search: 3 vertices get bit_ceil(7) = 8 places.
    std::vector<uint32_t> sharers(count), firsts(std::bit_ceil(2 * count + 1), kNone);
    bool any = false;
    for (uint32_t i = 0; i < count; i++) {
        auto own = read(i);
        size_t hash = 0;
        for (uint64_t bits : own)
            hash = HBByValue::mix(hash ^ bits);
        size_t at = hash & (firsts.size() - 1);
        // Passes places taken by vertices that differ, and wraps at the end: with 8 places, (7 +
        // 1) & 7 = 0. The table holds vertex numbers only, so what they have is read again for
        // each comparison.
        while (firsts[at] != kNone && read(firsts[at]) != own)
            at = (at + 1) & (firsts.size() - 1);
        // Vertices come in rising order, so the one stored is the lowest of its kind and no entry
        // exceeds its own number, as writeUnitNormals needs. Vertices A, B, A give {0, 1, 0}.
        if (firsts[at] == kNone)
            firsts[at] = i;
        sharers[i] = firsts[at];
        any |= sharers[i] != i;
    }
    return any ? sharers : std::vector<uint32_t>();
}

// Tangents

namespace {

struct Directions {
    Sum u, v; // where the texture's coordinates grow
};

struct TangentInput {
    ZDRVertexReader positions, normals, coordinates;
};

} // namespace

// Tests the values as floats, because Sum adds them as such: 1e39 is finite as a double but
// infinite as a float, and would spoil the sum for good.
static bool isFinite(const ZDRVector3& vector)
{
    return std::isfinite(float(vector.x)) && std::isfinite(float(vector.y))
        && std::isfinite(float(vector.z));
}

// A triangle without area in the texture says nothing.
static void addDirections(
    const TangentInput& input, const uint32_t (&corners)[3], std::vector<Directions>& sums)
{
    ZDRVector3 from = input.positions.vector3(corners[0]);
    ZDRVector3 x1 = input.positions.vector3(corners[1]) - from;
    ZDRVector3 x2 = input.positions.vector3(corners[2]) - from;
    ZDRVector2 origin = input.coordinates.vector2(corners[0]), t1, t2;
    ZDRVector2Sub(input.coordinates.vector2(corners[1]), origin, &t1);
    ZDRVector2Sub(input.coordinates.vector2(corners[2]), origin, &t2);
    // Solves x1 = u * t1.x + v * t1.y and x2 = u * t2.x + v * t2.y. With t1 = (2, 0), t2 = (0, 4),
    // x1 = (6, 0, 0) and x2 = (0, 8, 0) the area is 8, u is (3, 0, 0) and v is (0, 2, 0). The area
    // is negative where the texture is mirrored.
    double area = t1.x * t2.y - t2.x * t1.y;
    ZDRVector3 u = (x1 * t2.y - x2 * t1.y) / area;
    ZDRVector3 v = (x2 * t1.x - x1 * t2.x) / area;
    // An area of 0 has made these infinite or NaN, and they must not reach the sums.
    if (!isFinite(u) || !isFinite(v))
        return;
    for (uint32_t corner : corners) {
        sums[corner].u.add(u);
        sums[corner].v.add(v);
    }
}

static ZDRVector3 anyPerpendicular(ZDRVector3 normal)
{
    ZDRVector3Normalize(&normal);
    // An axis well away from the normal, so that the difference below can't vanish. With |x| < 0.5
    // the x axis is over 60 degrees off; otherwise |y| is at most 0.87, and the y axis is about 30
    // degrees off or more.
    ZDRVector3 axis = std::abs(normal.x) < 0.5 ? ZDRVector3{1, 0, 0} : ZDRVector3{0, 1, 0};
    return axis - normal * ZDRVector3Dot(normal, axis);
}

static ZDRVector4 makeTangent(const Directions& sums, const ZDRVector3& normal)
{
    if (normal == ZDRVector3{}) // there a normal map shows nothing, as without tangents
        return {0, 0, 0, 1};
    ZDRVector3 u = sums.u.get(), bitangent;
    // Takes away the part of u along the normal, which needs a normal of unit length: u = (3, 0,
    // 4) and the normal (0, 0, 1) leave (3, 0, 0).
    ZDRVector3 tangent = u - normal * ZDRVector3Dot(normal, u);
    // Written with a negation so that NaN is caught as well. A vertex without usable triangles has
    // a sum of 0 and also gets some perpendicular.
    if (!(ZDRVector3Dot(tangent, tangent) > 0) || !isFinite(tangent))
        tangent = anyPerpendicular(normal);
    ZDRVector3Normalize(&tangent);
    ZDRVector3CrossProduct(normal, u, &bitangent);
    // The side on which v lies. For the normal (0, 0, 1) and u = (1, 0, 0) the cross product is
    // (0, 1, 0); a v of (0, -1, 0) then gives -1, a mirrored texture. A product of 0 counts as 1.
    double w = ZDRVector3Dot(bitangent, sums.v.get()) < 0 ? -1 : 1;
    return {tangent.x, tangent.y, tangent.z, w};
}

HBRef<ZDRMeshSource> ZDRCreateTexTangentWithGeometry(const ZDRMesh* mesh,
    const ZDRMeshSource* vertices, const ZDRMeshSource* normals, const ZDRMeshSource* coordinates)
{
    TangentInput input{
        ZDRVertexReader(vertices), ZDRVertexReader(normals), ZDRVertexReader(coordinates)};
    int64_t count = input.positions.count();
    std::vector<Directions> sums{size_t(count)};
    // Stays false if no element yields a triangle, and the result is then null instead of made-up
    // tangents.
    bool any = false;
    for (ZDRMeshElement* element : HBEach<ZDRMeshElement>(mesh->elements)) {
        ZDRIndexReader(element, count)
            .forEachTriangle([&](int64_t, uint32_t a, uint32_t b, uint32_t c) {
                any = true;
                addDirections(input, {a, b, c}, sums);
            });
    }
    auto tangents = any ? ZDRMeshSourceCreateMutable(
                        nullptr, kZDRMeshSemanticTexTangent, count, 4, kHBNumberTypeFloat)
                        : nullptr;
    if (!tangents)
        return nullptr;
    ZDRVertexWriter writer(tangents);
    for (int64_t i = 0; i < count; i++)
        writer.set(i, makeTangent(sums[size_t(i)], input.normals.vector3(i)));
    ZDRMeshSourceMakeImmutable(tangents);
    return tangents;
}

bool ZDRMeshCreateTextureTangentsIfNeeded(ZDRMesh* mesh)
{
    ZDRMeshSource *vertices = ZDRMeshGetVertices(mesh), *normals = ZDRMeshGetNormals(mesh);
    int64_t setCount = ZDRMeshGetSourcesCountForSemantic(mesh, kZDRMeshSemanticTexcoord);
    if (!vertices || !normals
        || ZDRMeshContainsSourcesWithSemantic(mesh, kZDRMeshSemanticTexTangent))
        return false;
    bool any = false;
    // Each set of texture coordinates has directions of its own, so its tangents are stored at the
    // same index.
    for (int64_t i = 0; i < setCount; i++) {
        auto coordinates = ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, i);
        HBRef<ZDRMeshSource> tangents;
        try {
            tangents = ZDRCreateTexTangentWithGeometry(mesh, vertices, normals, coordinates);
        } catch (const std::bad_alloc&) { // the mesh is shown without its normal map
        }
        // Tangents are null here after a failed allocation too. A set that fails is logged, and
        // the next ones are still tried.
        if (tangents && ZDRMeshSetSourceWithInputSet(mesh, tangents, i))
            any = true;
        else
            ZDRLogErr("error in ZDRMeshCreateTextureTangentsIfNeeded\n");
    }
    return any;
}

bool ZDRGeometryHasNormalMap(const ZDRGeometry* geometry)
{
    for (int64_t i = 0; i < ZDRGeometryGetMaterialsAndBindInfoCount(geometry); i++) {
        const ZDRMaterial* material = ZDRGeometryGetMaterialAtIndex(geometry, i);
        auto profile = material ? ZDRMaterialGetCommonProfile(material) : nullptr;
        if (profile && ZDREffectCommonProfileGetImage(profile, kZDREffectPropertyNormal))
            return true;
    }
    return false;
}

void ZDRGeometryCreateTextureTangents(ZDRGeometry* geometry)
{
    // Holds a reference, as the mesh may be exchanged below.
    HBRef<ZDRMesh> mesh = ZDRGeometryGetMesh(geometry);
    if (auto parametric = HBCast<ZDRParametricGeometry>(geometry))
        return ZDRParametricGeometryCreateTextureTangents(parametric);
    if (!mesh || ZDRMeshContainsSourcesWithSemantic(mesh, kZDRMeshSemanticTexTangent)
        || !ZDRMeshGetNormals(mesh)
        || !ZDRMeshContainsSourcesWithSemantic(mesh, kZDRMeshSemanticTexcoord))
        return;
    // New tangents would change the mesh for the other geometries as well, so this one gets its
    // own copy first.
    if (ZDRMeshIsShared(mesh)) {
        mesh = ZDRMeshCreateCopy(mesh);
        ZDRGeometryExchangeMesh(geometry, mesh);
    }
    ZDRMeshCreateTextureTangentsIfNeeded(mesh);
}

bool ZDRGeometryCreateTextureTangentsIfNeeded(ZDRGeometry* geometry)
{
    const ZDRMesh* old = ZDRGeometryHasNormalMap(geometry) ? ZDRGeometryGetMesh(geometry) : nullptr;
    if (!old || ZDRMeshContainsSourcesWithSemantic(old, kZDRMeshSemanticTexTangent))
        return false;
    ZDRGeometryCreateTextureTangents(geometry);
    // Asks the geometry's present mesh, for the call may have exchanged the old one, which must
    // not be used from here on.
    return ZDRMeshContainsSourcesWithSemantic(geometry->mesh, kZDRMeshSemanticTexTangent);
}
