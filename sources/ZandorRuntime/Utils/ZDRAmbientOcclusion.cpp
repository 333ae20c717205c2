/*
 * Bakes how much a mesh hides its own vertices into their colours. Positions and normals become
 * discs, triangles share out their areas among these, and each disc is then shaded by the others
 * in front of it. The grey values go into a colour source on a copy of the mesh. All areas must be
 * complete before the first disc is lit, since each one reads those of the others.
 */
#include "ZandorRuntime/Utils/ZDRAmbientOcclusion.h"

#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"

#include <algorithm>
#include <cmath>
#include <numbers>

// The mesh stands for a cloud of discs, one for each vertex. They face away from what they shade.

namespace {

struct Disc {
    ZDRVector3 place, normal;
    double area = 0;
};

} // namespace

static double areaOfTriangle(const ZDRVector3& a, const ZDRVector3& b, const ZDRVector3& c)
{
    ZDRVector3 product;
    ZDRVector3CrossProduct(b - a, c - a, &product);
    return ZDRVector3Length(product) / 2;
}

// Each corner gets a third of its triangles, so that the discs add up to the surface.
static void addAreas(ZDRMeshElement* element, std::vector<Disc>* discs)
{
    // Vertices used only by other types keep an area of 0: they receive shade but cast none, as
    // the last factor in lightAt is then 1 - 1 / 1 = 0.
    if (element->type != kZDRMeshElementTriangles && element->type != kZDRMeshElementTriangleStrip)
        return;
    auto triangles = ZDRPrimitiveIndexesCreateEnumeratorForMeshElement(element);
    int64_t corners[3];
    while (
        triangles && ZDRPrimitiveIndexesEnumeratorNextPrimitiveIndexes(triangles.get(), corners)) {
        // There may be fewer discs than vertices. The cast makes a negative index huge, so one
        // test covers both ends, and a single bad corner drops the triangle.
        if (std::any_of(
                corners, corners + 3, [discs](int64_t i) { return uint64_t(i) >= discs->size(); }))
            continue;
        Disc *a = &(*discs)[size_t(corners[0])], *b = &(*discs)[size_t(corners[1])],
             *c = &(*discs)[size_t(corners[2])];
        double third = areaOfTriangle(a->place, b->place, c->place) / 3;
        for (Disc* disc : {a, b, c})
            disc->area += third;
    }
}

static std::vector<Disc> makeDiscs(ZDRMesh* mesh)
{
    ZDRVertexReader places(ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticVertex, 0));
    ZDRVertexReader normals(ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticNormal, 0));
    std::vector<Disc> discs(size_t(std::min(places.count(), normals.count())));
    for (size_t i = 0; i < discs.size(); i++)
        discs[i] = {places.vector3(int64_t(i)), normals.vector3(int64_t(i))};
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh); i++)
        addAreas(ZDRMeshGetElementAtIndex(mesh, i), &discs);
    return discs;
}

// How much light from all around the other discs leave.
static float lightAt(const Disc& disc, const std::vector<Disc>& discs)
{
    double light = 1;
    for (const Disc& other : discs) {
        ZDRVector3 way = other.place - disc.place;
        double square = ZDRVector3Dot(way, way);
        double before = ZDRVector3Dot(way, disc.normal), behind = ZDRVector3Dot(way, other.normal);
        // Leaves out the disc itself, at distance 0, those below its plane and those that face
        // towards it. Put as a negation, the test also drops NaN.
        if (!(square > 0 && before > 0 && behind > 0))
            continue;
        double distance = std::sqrt(square);
        // A disc of area pi at distance 1, straight ahead with the same normal, takes 1 * 1 * (1 -
        // 1 / sqrt(2)), about 0.29, and leaves 0.71.
        light -= behind / distance * std::min(4 * before / distance, 1.0)
            * (1 - 1 / std::sqrt(other.area / (std::numbers::pi * square) + 1));
    }
    // Each disc takes its share without regard to overlaps, so many can bring the sum below 0.
    return float(std::max(light, 0.0));
}

void ZDRFXAmbientOcclusionSetupGeometry(ZDRGeometry* geometry)
{
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    std::vector<Disc> discs = mesh ? makeDiscs(mesh) : std::vector<Disc>();
    if (discs.empty())
        return;
    std::vector<float> colors;
    colors.reserve(4 * discs.size());
    for (const Disc& disc : discs) {
        float light = lightAt(disc, discs);
        colors.insert(colors.end(), {light, light, light, 1});
    }
    auto data = HBDataCreate(colors.data(), int64_t(colors.size() * sizeof(float)));
    auto shaded = ZDRMeshCreateCopy(mesh);
    ZDRMeshSetSourceWithInputSet(shaded,
        ZDRMeshSourceCreate(
            data, kZDRMeshSemanticColor, int64_t(discs.size()), 4, kHBNumberTypeFloat)
            .get(),
        0);
    ZDRGeometrySetMesh(geometry, shaded);
}
