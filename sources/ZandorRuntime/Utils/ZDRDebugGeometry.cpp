/*
 * Makes boxes and spheres out of lines. The unit shapes are built once, on the first request, and
 * stay for the life of the process; coloured ones are copies of them in which a new material takes
 * the place of the one at index 0. Both builders therefore have to leave their unlit material at
 * that index.
 */
#include "ZandorRuntime/Utils/ZDRDebugGeometry.h"

#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"

static void appendUnlitMaterial(ZDRGeometry* geometry)
{
    auto material = ZDRMaterialCreate();
    ZDREffectCommonProfileSetLightingModel(
        ZDRMaterialGetCommonProfile(material), kZDRLightingModelNone);
    ZDRMaterialSetDoubleSided(material, true);
    ZDRGeometryAppendMaterial(geometry, material);
}

HBRef<ZDRGeometry> ZDRCreateWireFrameCube(double width, double height, double length)
{
    auto x = float(width / 2), y = float(height / 2), z = float(length / 2);
    const float positions[][3] = {{-x, y, -z}, {x, y, -z}, {x, -y, -z}, {-x, -y, -z}, {-x, y, z},
        {x, y, z}, {x, -y, z}, {-x, -y, z}};
    // Pairs of corners: four edges at -z, four at +z, then four that join them. Corner i + 4
    // differs from corner i only in z, so 0, 4 is such a join.
    static constexpr uint32_t edges[] = {
        0, 1, 1, 2, 2, 3, 3, 0, 4, 5, 5, 6, 6, 7, 7, 4, 0, 4, 1, 5, 3, 7, 2, 6};
    auto vertices = ZDRMeshSourceCreate(HBDataCreate(positions, sizeof positions).get(),
        kZDRMeshSemanticVertex, std::size(positions), 3, kHBNumberTypeFloat);
    // The last argument is the size of an index in bytes; 2 are enough for corners up to 7.
    auto element = ZDRMeshElementCreateWithIndexes(kZDRMeshElementLines, edges, 2);
    auto cube = ZDRGeometryCreateWithMeshSourcesAndMeshElements(
        HBArrayCreate({vertices.get()}).get(), HBArrayCreate({element.get()}).get());
    appendUnlitMaterial(cube);
    return cube;
}

HBRef<ZDRGeometry> ZDRCreateUnitSphere()
{
    auto sphere = ZDRParametricGeometryCreate(nullptr, kZDRSphereCallBacks);
    ZDRParametricGeometrySetFloatValue(sphere, kZDRParameterRadius, 1);
    ZDRParametricGeometrySetIntValue(sphere, kZDRParameterSegmentCount, 16);
    ZDRParametricGeometrySetIntValue(sphere, kZDRParameterPrimitiveType, kZDRMeshElementLines);
    // Makes room at index 0 for the unlit material, whatever the sphere was created with.
    ZDRGeometryRemoveAllMaterialsAndBindInfo(sphere);
    appendUnlitMaterial(sphere);
    return sphere;
}

// Copies show the same mesh in scenes of several threads: what it computes on demand must be there.
static ZDRGeometry* makeShared(HBRef<ZDRGeometry> geometry)
{
    if (ZDRMesh* mesh = geometry ? ZDRGeometryGetMesh(geometry) : nullptr) {
        ZDRVector3 minimum, maximum;
        ZDRSphere sphere;
        // The results are dropped. The calls run while the static of the caller is initialised,
        // which C++ leaves to one thread while others wait, so no caller gets the mesh before they
        // are done.
        ZDRGetBoundingBox(mesh, false, &minimum, &maximum);
        ZDRGetBoundingSphere(mesh, false, &sphere);
        ZDRMeshUpdateElementsBBoxIfNeeded(mesh);
        ZDRMeshHasMutableSources(mesh);
    }
    // This reference is never given back, which is why the shared shapes can be handed out as
    // plain pointers.
    return geometry.leak();
}

ZDRGeometry* ZDRSharedUnitWireframeCube()
{
    static ZDRGeometry* const cube = makeShared(ZDRCreateWireFrameCube(1, 1, 1));
    return cube;
}

ZDRGeometry* ZDRSharedUnitWireframeSphere()
{
    static ZDRGeometry* const sphere = makeShared(ZDRCreateUnitSphere());
    return sphere;
}

static HBRef<ZDRGeometry> createCopyWithColor(ZDRGeometry* shared, const ZDRColor4* color)
{
    if (!shared)
        return nullptr;
    auto copy = ZDRGeometryCreateCopy(shared);
    auto material = ZDRMaterialCreate();
    // Without a colour the new material keeps its defaults.
    if (color) {
        ZDREffectCommonProfileSetColor(
            ZDRMaterialGetCommonProfile(material), kZDREffectPropertyDiffuse, color);
    }
    ZDRGeometryReplaceMaterialAtIndex(copy, material, 0);
    return copy;
}

HBRef<ZDRGeometry> ZDRCreateUnitWireframeCubeWithColor(const ZDRColor4* color)
{
    return createCopyWithColor(ZDRSharedUnitWireframeCube(), color);
}

HBRef<ZDRGeometry> ZDRCreateUnitWireframeSphereWithColor(const ZDRColor4* color)
{
    return createCopyWithColor(ZDRSharedUnitWireframeSphere(), color);
}
