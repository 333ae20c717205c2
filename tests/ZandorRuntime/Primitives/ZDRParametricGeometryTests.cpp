/*
 * Changes the parameters and materials of geometries and watches which mesh they hand out. A mesh
 * is asked for through ZDRGeometryGetMesh() and shared between geometries whose shapes are equal,
 * so most checks compare pointers before and after a change. The floor is checked for the
 * notifications it sends to its scene and for its bounds.
 */
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"

#include "SceneRenderer.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMeshNormals.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Model/ZDRModelDescription.h"
#include "ZandorRuntime/Primitives/ZDRFloor.h"

#include <cmath>

static HBRef<ZDRParametricGeometry> makeSphere(double radius = 0.5)
{
    auto sphere = ZDRParametricGeometryCreate(nullptr, kZDRSphereCallBacks);
    ZDRParametricGeometrySetFloatValue(sphere, kZDRParameterRadius, radius);
    return sphere;
}

TEST(ZDRParametricGeometry, SharesTheMeshOfEqualShapes)
{
    // Other geometries may still hold shared meshes, so only the difference to this number counts.
    int64_t before = ZDRParametricGeometryGetSharedMeshCount();
    {
        auto first = makeSphere(0.7), second = makeSphere(0.7);
        ZDRMesh* mesh = ZDRGeometryGetMesh(first);
        ASSERT_TRUE(mesh);
        EXPECT_EQ(ZDRGeometryGetMesh(second), mesh);
        auto copy = ZDRParametricGeometryCreateCopy(first);
        EXPECT_EQ(ZDRGeometryGetMesh(copy), mesh);
        // Values are kept as floats: 0.7 and double(0.7f) are the same there, so nothing changes
        // and the answer is false.
        EXPECT_FALSE(ZDRParametricGeometrySetFloatValue(first, kZDRParameterRadius, double(0.7f)));
        EXPECT_TRUE(ZDRParametricGeometrySetFloatValue(first, kZDRParameterRadius, 2));
        EXPECT_NE(ZDRGeometryGetMesh(first), mesh);
        // The change of the first sphere must not touch the mesh that the others still use.
        EXPECT_EQ(ZDRGeometryGetMesh(copy), mesh);
        ZDRParametricGeometryCopy(copy, first); // which gives its own mesh back
        EXPECT_EQ(ZDRGeometryGetMesh(first), mesh);
        // The mesh for radius 2 went when its only user took over the values of the copy. The one
        // for 0.7 is left, and goes with the last sphere at the end of the block.
        EXPECT_EQ(ZDRParametricGeometryGetSharedMeshCount(), before + 1);
    }
    EXPECT_EQ(ZDRParametricGeometryGetSharedMeshCount(), before);
}

TEST(ZDRParametricGeometry, GivesShapesWithNormalMapsAMeshOfTheirOwn)
{
    auto plain = makeSphere(), first = makeSphere(), second = makeSphere();
    ZDRMesh* mesh = ZDRGeometryGetMesh(plain);
    // The first sphere has its mesh before it gets tangents and the second does not. Both have to
    // end with the same new mesh, and the plain one has to stay without tangents.
    ZDRGeometryGetMesh(first);
    ZDRGeometryCreateTextureTangents(first);
    ZDRGeometryCreateTextureTangents(second);
    EXPECT_FALSE(ZDRMeshContainsSourcesWithSemantic(mesh, kZDRMeshSemanticTexTangent));
    EXPECT_TRUE(
        ZDRMeshContainsSourcesWithSemantic(ZDRGeometryGetMesh(first), kZDRMeshSemanticTexTangent));
    EXPECT_EQ(ZDRGeometryGetMesh(first), ZDRGeometryGetMesh(second));
    EXPECT_EQ(ZDRGeometryGetMesh(plain), mesh);
}

// The last material decides which faces join.
TEST(ZDRParametricGeometry, FollowsTheMaterialsOfABox)
{
    auto box = ZDRParametricGeometryCreate(nullptr, kZDRBoxCallBacks);
    auto elements = [&] { return ZDRMeshGetElementsCount(ZDRGeometryGetMesh(box)); };
    EXPECT_EQ(elements(), 1);
    // Holding the mesh keeps its address in use, so an equal pointer below really means the same
    // mesh.
    HBRef<ZDRMesh> mesh = ZDRGeometryGetMesh(box);
    ZDRGeometryShadingDidUpdate(box);
    EXPECT_EQ(ZDRGeometryGetMesh(box), mesh);
    HBRef<ZDRMaterial> first = ZDRGeometryGetMaterialAtIndex(box, 0);
    ZDRGeometryAppendMaterial(box, ZDRMaterialCreate().get());
    // The first face has the first material and the other five the last one, which makes two
    // groups.
    EXPECT_EQ(elements(), 2);
    ZDRGeometryAppendMaterial(box, first);
    // Now only the second face differs; the others all have the first material and join, so there
    // are still two.
    EXPECT_EQ(elements(), 2);
    ZDRGeometryRemoveAllMaterialsAndBindInfo(box);
    // Without materials nothing joins and each face has its own element. More than six materials
    // give no more than that either.
    EXPECT_EQ(elements(), 6);
    for (int i = 0; i < 9; i++)
        ZDRGeometryAppendMaterial(box, ZDRMaterialCreate().get());
    EXPECT_EQ(elements(), 6);
}

TEST(ZDRParametricGeometry, AsksOnceForAMeshThatIsRefused)
{
    auto sphere = makeSphere(0);
    EXPECT_FALSE(ZDRGeometryGetMesh(sphere));
    // The refusal is remembered until a parameter changes. If it were not dropped then, the sphere
    // would stay without a mesh after it gets radius 1.
    EXPECT_TRUE(sphere->isRefused);
    ZDRParametricGeometrySetFloatValue(sphere, kZDRParameterRadius, std::nan(""));
    EXPECT_FALSE(ZDRGeometryGetMesh(sphere));
    ZDRParametricGeometrySetFloatValue(sphere, kZDRParameterRadius, 1);
    EXPECT_TRUE(ZDRGeometryGetMesh(sphere));
}

TEST(ZDRParametricGeometry, IsReachedByKeyPaths)
{
    auto node = ZDRNodeCreate();
    auto capsule = ZDRParametricGeometryCreate(nullptr, kZDRCapsuleCallBacks);
    ZDRNodeSetGeometry(node, capsule);
    ZDRModelInfo radius = ZDRHBTypeGetModelInfoAtPath(node, "geometry.capRadius"_hb);
    EXPECT_EQ(radius.baseType, kZDRBaseTypeFloat);
    // Both names lead to the same float of the capsule.
    EXPECT_EQ(radius.address, ZDRHBTypeGetModelInfoAtPath(node, "geometry.radius"_hb).address);
    HBRef<ZDRMesh> mesh = ZDRGeometryGetMesh(capsule);
    float value = 0.25;
    // Writes through the address instead of the setter. The geometry still has to notice, or it
    // would go on handing out the mesh for the old radius. 0.25 is exact as a float, which allows
    // the plain comparison below.
    ZDRSetValue(radius.owner, radius.address, &value, sizeof value);
    EXPECT_EQ(ZDRParametricGeometryGetFloatValue(capsule, kZDRParameterRadius), 0.25);
    EXPECT_NE(ZDRGeometryGetMesh(capsule), mesh);
    EXPECT_EQ(
        ZDRHBTypeGetModelInfoAtPath(node, "geometry.segmentCount"_hb).baseType, kZDRBaseTypeInt);
    EXPECT_TRUE(
        ZDRHBTypeGetModelInfoAtPath(node, "geometry.firstMaterial.diffuse.color"_hb).address);
}

TEST(ZDRFloor, AnnouncesOnlyStepsFromAndToZero)
{
    // Static, because the callback is passed as a plain function and can not capture a local
    // variable.
    static int count;
    count = 0;
    auto node = ZDRNodeCreate();
    auto floor = ZDRFloorCreate();
    ZDRNodeSetGeometry(node, floor);
    // The observer listens for this scene alone, so the floor has to be part of it to be heard.
    auto scene = makeScene({node});
    auto observer = HBMutableArrayCreate();
    ZDRNotificationCenterAddObserver(
        ZDRNotificationCenterGetSharedInstance(), observer,
        [](HBNotificationCenter*, HBObject*, HBString*, const void*, HBObject*) { count++; },
        kZDRNotificationEngineContextInvalidatePasses, scene);
    auto countOf = [&](auto set, float value) {
        int before = count;
        set(floor, value);
        return count - before;
    };
    // The reflectivity is not zero to begin with, so 0.5 is no step away from zero and stays
    // silent.
    EXPECT_EQ(countOf(ZDRFloorSetReflectivity, 0.5f), 0);
    EXPECT_EQ(countOf(ZDRFloorSetReflectivity, 0), 1);
    EXPECT_EQ(countOf(ZDRFloorSetReflectivity, 0), 0);
    // No number is not zero either, so setting it counts as a step.
    EXPECT_EQ(countOf(ZDRFloorSetReflectionFallOffEnd, NAN), 1);
    EXPECT_EQ(countOf(ZDRFloorSetReflectionBlur, 3), 0);
    // The centre is shared and outlives this test, so the observer has to be taken out before it
    // goes.
    ZDRNotificationCenterRemoveObserver(ZDRNotificationCenterGetSharedInstance(), observer,
        kZDRNotificationEngineContextInvalidatePasses, scene);
}

TEST(ZDRFloor, LiesAcrossTheUpAxisOfItsScene)
{
    auto floor = ZDRFloorCreate();
    ZDRVector3 minimum, maximum;
    ZDRGetBoundingBox(floor, false, &minimum, &maximum);
    // The floor is in no scene here and takes y as up. Its box is 1e-5 high rather than flat.
    EXPECT_EQ(minimum, (ZDRVector3{-1e9, 0, -1e9}));
    EXPECT_EQ(maximum, (ZDRVector3{1e9, 1e-5, 1e9}));
}
