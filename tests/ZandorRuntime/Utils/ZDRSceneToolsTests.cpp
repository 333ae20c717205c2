/*
 * Scales whole scenes, lists their geometries and adds up rotations along a branch of nodes.
 * Objects shared by several nodes have to be treated once, and geometry baked into world space has
 * to look as it did on its node. The tests for baking draw both versions and compare a pixel; the
 * others read the numbers directly.
 */
#include "ZandorRuntime/Utils/ZDRSceneTools.h"

#include "SceneRenderer.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Math/MathMatchers.h"
#include "ZandorRuntime/Utils/NodeFixtures.h"

static HBRef<ZDRScene> makeScene(ZDRNode* root)
{
    auto scene = ZDRSceneCreate();
    ZDRSceneSetRootNode(scene, root);
    return scene;
}

static ZDRVector3 positionOf(ZDRNode* node)
{
    ZDRVector3 position;
    ZDRTransformsGetPosition(ZDRNodeGetTransform(node), &position);
    return position;
}

TEST(ZDRSceneTools, ScaleWhatNodesShareOnce)
{
    auto mesh = makeTriangle();
    auto light = HBCreate<ZDRLight>();
    ZDRLightSetFloatAttenuation(light, kZDRLightAttenuationStart, 200);
    ZDRLightSetFloatAttenuation(light, kZDRLightAttenuationEnd, 300);
    auto camera = HBCreate<ZDRCamera>();
    auto root = makeNode("root", nullptr), a = makeNode("a", mesh, {100, 0, 0});
    auto b = makeNode("b", mesh, {100, 0, 0});
    // Both nodes hold the same mesh, light and camera. If these were scaled once for each node,
    // the attenuation start would go from 200 to 0.02 and not to 2. The positions belong to the
    // nodes, so each goes from 100 to 1.
    for (ZDRNode* node : {a.get(), b.get()}) {
        ZDRNodeAddChildNode(root, node);
        ZDRNodeSetLight(node, light);
        ZDRNodeSetCamera(node, camera);
    }
    ZDRAABB box;
    // Asking for the box now gives the node a chance to remember it. The box read after the
    // scaling must be the small one.
    ASSERT_TRUE(ZDRNodeGetBoundingBox(root, true, &box));
    ZDRApplyScaleFactorOnScene(makeScene(root).get(), 0.01);
    EXPECT_EQ(positionOf(b), (ZDRVector3{1, 0, 0}));
    EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(mesh)), 3);
    EXPECT_NEAR(numbersOf(ZDRMeshGetVertices(mesh))[3], 0.01, 1e-9);
    EXPECT_EQ(ZDRLightGetZFar(light), 1);
    EXPECT_FLOAT_EQ(ZDRLightGetFloatAttenuation(light, kZDRLightAttenuationStart), 2);
    EXPECT_FLOAT_EQ(ZDRLightGetFloatAttenuation(light, kZDRLightAttenuationEnd), 3);
    EXPECT_EQ(camera->projectionInfos.zFar, 1);
    EXPECT_FLOAT_EQ(ZDRCameraGetFocalDistance(camera), 0.1f);
    ASSERT_TRUE(ZDRNodeGetBoundingBox(root, true, &box));
    // Both triangles lie in the same place, one unit wide before and 0.01 after, so half the size
    // is 0.005.
    EXPECT_TRUE(isNear(box.halfExtents, {0.005, 0.005, 0}, 1e-8));
}

TEST(ZDRSceneTools, ListGeometriesInTheirOwnOrWorldSpace)
{
    auto root = makeNode("root", nullptr), a = makeNode("a", makeTriangle().get(), {5, 0, 0});
    auto b = ZDRNodeCreateCopy(a, false), c = makeNode("c", makeTriangle().get());
    for (ZDRNode* node : {a.get(), b.get(), c.get()})
        ZDRNodeAddChildNode(root, node);
    auto scene = makeScene(root);
    // The first flag asks for world space and the second for each geometry just once. The first
    // two nodes share one, hence 3 without the second flag and 2 with it.
    EXPECT_EQ(ZDRSceneCopyMeshes(scene, false, false)->count(), 3);
    auto own = ZDRSceneCopyMeshes(scene, false, true);
    ASSERT_EQ(own->count(), 2);
    EXPECT_EQ(own->at(0), ZDRNodeGetGeometry(a));
    auto baked = ZDRSceneCopyMeshes(scene, true, true);
    // Baking must work on a copy, as the original still serves two nodes. In the copy the move by
    // 5 is part of the vertices.
    EXPECT_NE(baked->at(0), ZDRNodeGetGeometry(a));
    EXPECT_EQ(numbersOf(ZDRMeshGetVertices(ZDRGeometryGetMesh(baked->at<ZDRGeometry>(0)))),
        (Numbers{5, 0, 0, 6, 0, 0, 5, 1, 0}));
}

static Pixel middleOf(const HBRef<ZDRScene>& scene)
{
    SceneRenderer renderer(kHGLProfile3_2Core, scene);
    // Blue can't be mistaken for the white of a lit side or the black of an unlit one.
    renderer.background = {0, 0, 1, 1};
    renderer.frame();
    return renderer.at(32, 32);
}

// The light comes from where the eye is, and a side that is seen there is white.
TEST(ZDRSceneTools, BakeMirroredSurfacesAsTheyAreSeen)
{
    enum { OneSided, DoubleSidedByMaterial, DoubleSidedByElement };
    // A side can be made visible from behind by the material or by the mesh element, and baking
    // has to respect either.
    for (int sides : {OneSided, DoubleSidedByMaterial, DoubleSidedByElement}) {
        for (double degrees : {0, 180}) {
            Pixel expected{255, 255, 255, 255};
            if (sides == OneSided && degrees)
                expected = {0, 0, 255, 255}; // the background
            auto material = makeMaterial({1, 1, 1, 1}, kZDRLightingModelLambert);
            auto square = makePlane(material), light = makeLight(kZDRLightTypeDirectional);
            ZDRMesh* mesh = ZDRGeometryGetMesh(square->geometry);
            ZDRMaterialSetDoubleSided(material, sides == DoubleSidedByMaterial);
            ZDRMeshElementSetDoubleSided(
                ZDRMeshGetElementAtIndex(mesh, 0), sides == DoubleSidedByElement);
            ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(square), {0, degrees * kPi / 180, 0});
            // A negative scale on one axis mirrors the square and reverses the winding of its
            // triangles. Baking puts this into the vertices, so it must correct the winding, or
            // the side that was seen would be culled.
            ZDRTransformsSetScale(ZDRNodeGetTransform(square), {-1, 1, 1});
            auto scene = makeScene({square, light});
            // The unbaked scene is checked first, to show that the expected color holds before
            // baking is compared with it.
            EXPECT_EQ(middleOf(scene), expected) << sides << " " << degrees;
            auto geometries = ZDRSceneCopyMeshes(scene, true, true);
            auto baked = ZDRNodeCreate();
            // The new node has no transform of its own, so whatever turns or mirrors the square
            // now has to be in the geometry.
            ZDRNodeSetGeometry(baked, geometries->at<ZDRGeometry>(0));
            scene = makeScene({baked, light});
            EXPECT_EQ(middleOf(scene), expected) << sides << " " << degrees;
        }
    }
}

TEST(ZDRSceneTools, AddUpRotationsAlone)
{
    auto parent = makeNode("parent", nullptr, {1, 2, 3}),
         child = makeNode("child", nullptr, {4, 5, 6});
    ZDRNodeAddChildNode(parent, child);
    // The uneven scale and the positions must leave no trace: either would show in the matrix
    // compared at the end.
    ZDRTransformsSetScale(ZDRNodeGetTransform(parent), {2, 3, 4});
    ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(parent), {0, 0, kPi / 2});
    ZDRTransformsSetEulerRotation(ZDRNodeGetTransform(child), {kPi / 2, 0, 0});
    ZDRMatrix4x4 aboutX, aboutZ, both;
    ZDRMatrix4x4MakeRotationX(&aboutX, kPi / 2);
    ZDRMatrix4x4MakeRotationZ(&aboutZ, kPi / 2);
    // The order matters: the child's turn about x comes first and the parent's about z follows.
    // Swapped, the product would be a different rotation.
    ZDRMatrix4x4Mult(aboutX, aboutZ, &both);
    auto rotation = ZDRNodeCopyWorldRotationTransforms(child);
    EXPECT_TRUE(isNear(ZDRTransformsGetTransformMatrix(rotation), both));
}
