/*
 * Builds small scenes in memory, lets ZDRIOFinalizeLoadScene work on them with a few options
 * switched on, and compares what became of nodes, meshes, lights, cameras and pictures. Two tests
 * about units go through a file or a COLLADA text instead, so that loading itself does the
 * finalizing. The helpers at the top make the pieces: addMesh hangs a mesh below a node, makeSkin
 * binds its vertices to joints, and makeScene puts a scene around the root. The tests keep
 * references to the pieces they made and look at these afterwards, since finalizing changes a
 * scene in place.
 */
#include "ZandorIO/Core/ZDRIOImport.h"

#include "PictureFiles.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ColladaText.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRPointOfView.h"

// Each key given is set to true and the others are left out. Options that need a number, such as a
// unit or a budget, can't go this way, so their tests build a dictionary and call
// ZDRIOFinalizeLoadScene themselves.
static void finalize(
    ZDRScene* scene, std::initializer_list<HBString*> switches, ZDRLibrary* library = nullptr)
{
    auto options = HBMutableDictionaryCreate();
    for (HBString* key : switches)
        options->set(key, kHBTrue);
    ZDRIOFinalizeLoadScene(scene, library, options, nullptr);
}

// Each call makes a geometry and a material of its own, even where several nodes get the same
// mesh. Tests of shared meshes rely on this: the mesh is one, but the geometries around it differ.
static HBRef<ZDRNode> addMesh(ZDRNode* parent, const char* name, ZDRMesh* mesh, double x = 0)
{
    auto node = makeNode(parent, name, x);
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, mesh);
    ZDRGeometryAppendMaterial(geometry, ZDRMaterialCreate().get());
    ZDRNodeSetGeometry(node, geometry);
    return node;
}

static HBRef<ZDRScene> makeScene(ZDRNode* root)
{
    auto scene = ZDRSceneCreate();
    ZDRSceneSetRootNode(scene, root);
    return scene;
}

// Binds each vertex to one joint with the full weight. The entries of vertex i run from starts[i]
// up to starts[i + 1], so with one entry for each the starts after the first are 1, 2, 3 and so
// on. The list must have as many joints as the mesh has vertices, and the tests use the joints 0
// and 1 alone.
static HBRef<ZDRSkin> makeSkin(ZDRGeometry* geometry, const std::vector<int16_t>& joints)
{
    auto skin = ZDRSkinCreateWith(geometry, 2, int64_t(joints.size()));
    skin->joints = joints;
    for (size_t i = 0; i < joints.size(); i++) {
        skin->weights[i] = 1;
        skin->starts[i + 1] = int64_t(i) + 1;
    }
    return skin;
}

// Other units and axes

// In a scene of centimetres: "arm" with a mesh and a pivot moves along x, and a joint that moves
// bends the mesh of "body", bound away from the origin.
static HBRef<ZDRScene> makeMovingScene(const ZDRVector3& up)
{
    auto root = makeNode(nullptr, "root");
    auto arm = addMesh(root, "arm", makeQuad().get(), 50);
    ZDRTransformsSetEulerRotation(arm->transforms, {0.3, 0.2, 0.1});
    ZDRTransformsSetPivotPosition(arm->transforms, {0, 7, 2});
    auto body = addMesh(root, "body", makeQuad().get(), 20);
    auto joint = makeNode(root, "joint", 30);
    ZDRTransformsSetEulerRotation(joint->transforms, {0, 0, 1});
    auto skin = makeSkin(ZDRNodeGetGeometry(body), {0, 1, 0, 1});
    // This matrix and the shape matrix below hold lengths in centimetres too. Their translations
    // have parts across the x axis, so a conversion that forgets to scale or turn either of them
    // moves the bent vertices to a wrong place.
    ZDRMatrix4x4MakeTranslation(ZDRSkinGetInverseBindMatricesPtr(skin), {-3, 4, 1});
    ZDRMatrix4x4 shape;
    ZDRMatrix4x4MakeTranslation(&shape, {0, 0, 9});
    ZDRSkinSetDefaultShapeMatrix(skin, shape);
    auto skinner = ZDRSkinnerCreateWith(skin);
    ZDRSkinnerSetSkeleton(skinner, root);
    // The order gives the indexes of the skin their meaning: 0 is "joint" and 1 is the root.
    // Vertices 0 and 2 of the body thus follow the moving joint, while 1 and 3 stay with the root.
    ZDRSkinnerSetJoints(skinner, HBArrayCreate({joint, root}).get());
    ZDRNodeSetSkinner(body, skinner);

    auto scene = makeScene(root);
    ZDRSceneSetUnit(scene, 0.01f);
    ZDRSceneSetUpAxis(scene, up);
    animate(arm);
    animate(joint, "position.y"_hb);
    return scene;
}

// Gives the places in the world of the vertices of "arm" and then of "body", four each, as they
// are at a time. The order is the same for each scene, so two results can be compared index by
// index.
static std::vector<ZDRVector3> verticesAt(ZDRScene* scene, double time)
{
    // The value it returns is dropped. The call is here to bring the scene to the time, and so it
    // must come before the matrices and the bent mesh are read.
    xAt(scene, "arm", time);
    std::vector<ZDRVector3> vertices;
    for (const char* name : {"arm", "body"}) {
        ZDRNode* node = findNode(scene, name);
        ZDRSkinner* skinner = ZDRNodeGetSkinner(node);
        // A node with a skinner shows the mesh that its joints have bent, so the mesh of its
        // geometry would give the vertices at rest.
        ZDRMesh* mesh = skinner ? ZDRSkinnerGetSkinnedMesh(skinner, node)
                                : ZDRGeometryGetMesh(ZDRNodeGetGeometry(node));
        ZDRVertexReader reader(ZDRMeshGetVertices(mesh));
        for (int64_t i = 0; i < reader.count(); i++) {
            vertices.emplace_back();
            ZDRVector3MultMatrix4x4(
                reader.vector3(i), ZDRNodeGetWorldMatrix(node), &vertices.back());
        }
    }
    return vertices;
}

TEST(ZDRIOFinalize, ShowsTheSameInOtherUnitsAndAxes)
{
    // Each turn takes the up axis of its case to y. For Z up, {x, z, -y} makes {0, 1, 0} of {0, 0,
    // 1}; for X up, {-y, x, z} makes the same of {1, 0, 0}. Y up needs no turn, and there only the
    // unit changes.
    struct {
        ZDRVector3 up;
        ZDRVector3 (*turn)(const ZDRVector3& v);
    } cases[] = {
        {{0, 0, 1},
            [](const ZDRVector3& v) {
                return ZDRVector3{v.x, v.z, -v.y};
            }},
        {{1, 0, 0},
            [](const ZDRVector3& v) {
                return ZDRVector3{-v.y, v.x, v.z};
            }},
        {{0, 1, 0}, [](const ZDRVector3& v) { return v; }},
    };
    for (auto [up, turn] : cases) {
        auto original = makeMovingScene(up);
        auto options = HBDictionaryCreate({{kZDRIOSceneSourceConvertToYUpIfNeeded, kHBTrue},
            {kZDRIOSceneSourceConvertToUnit, HBNumberCreate(1.0f).get()}});
        TemporaryFolder folder;
        // The options go to the loading of the copy alone. The original keeps its centimetres and
        // its axes, and so gives the places to compare with.
        ASSERT_TRUE(save(original, folder / "scene.zdr"));
        auto converted = loadFile(folder / "scene.zdr", options).scene;
        ASSERT_TRUE(converted);
        EXPECT_EQ(converted->upAxis, (ZDRVector3{0, 1, 0}));
        EXPECT_EQ(ZDRSceneGetUnit(converted), 1);
        for (double time : {0.0, 0.3, 0.5, 0.9}) {
            auto before = verticesAt(original, time), after = verticesAt(converted, time);
            ASSERT_EQ(before.size(), 8u);
            for (size_t i = 0; i < before.size(); i++) {
                // A unit of 0.01 becomes 1, so lengths shrink to a hundredth: a vertex at x = 50
                // has to end at 0.5. The times between the ends show whether the animations were
                // converted along with the places at rest.
                ZDRVector3 expected = turn(before[i]) * 0.01;
                EXPECT_LT(ZDRVector3Length(after[i] - expected), 1e-6)
                    << up.x << up.y << up.z << " at " << time << ", vertex " << i;
            }
        }
    }
}

// Two nodes show one geometry of a document in centimetres with Z up.
TEST(ZDRIOFinalize, ConvertsSharedMeshesOfDocumentsOnce)
{
    auto triangle =
        "<triangles count=\"1\">" + colladaInput("VERTEX", "v", 0) + "<p>0 1 2</p></triangles>";
    // Node "b" hangs below "a" and shows the same geometry. A conversion done once for each node
    // that shows it would reach the mesh twice.
    auto text = colladaDocument("<library_geometries>"
            + colladaGeometry("g", colladaSimpleMesh({100, 0, 0, 0, 100, 0, 0, 0, 100}, triangle))
            + "</library_geometries>",
        "<node id=\"a\" name=\"a\"><translate>100 0 0</translate><instance_geometry url=\"#g\"/>"
            + colladaNode("b", "#g") + "</node>");
    auto options = HBDictionaryCreate({{kZDRIOSceneSourceConvertToYUpIfNeeded, kHBTrue},
        {kZDRIOSceneSourceCleanupMeshes, kHBTrue},
        {kZDRIOSceneSourceConvertToUnit, HBNumberCreate(1.0f).get()}});
    auto scene = loadText(inCentimetresWithZUp(text), options).scene;
    ASSERT_TRUE(scene);
    ZDRAABB box;
    ASSERT_TRUE(ZDRNodeGetBoundingBox(ZDRSceneGetRootNode(scene), true, &box));
    ZDRVector3 minimum, maximum;
    ZDRAABBGetExtrema(box, &minimum, &maximum);
    // The corners {100, 0, 0}, {0, 100, 0} and {0, 0, 100} become {1, 0, 0}, {0, 0, -1} and {0, 1,
    // 0}, and the translation of 100 adds 1 to x. This gives a box from {1, 0, -1} to {2, 1, 0}. A
    // second conversion of the mesh would shrink its side to 0.01.
    EXPECT_LT(ZDRVector3Length(minimum - ZDRVector3{1, 0, -1}), 1e-6);
    EXPECT_LT(ZDRVector3Length(maximum - ZDRVector3{2, 1, 0}), 1e-6);
}

TEST(ZDRIOFinalize, ConvertsWhatCamerasLightsAndClipsMeasure)
{
    auto root = makeNode(nullptr, "root"), node = makeNode(root, "node", 100);
    auto camera = ZDRCameraCreate();
    ZDRProjectionInfosSetOrthographicScale(&camera->projectionInfos, 300);
    auto light = ZDRLightCreate();
    ZDRLightSetFloatAttenuation(light, kZDRLightAttenuationEnd, 500);
    ZDRNodeSetCamera(node, camera);
    ZDRNodeSetLight(node, light);
    auto scene = makeScene(root);
    ZDRSceneSetUnit(scene, 0.01f);

    // A clip waits in the library: nothing plays it yet.
    auto controller =
        ZDRKeyframeControllerCreateWithCapacity(1, kZDRBaseTypeVector3, false, false, false, true);
    // Each component has two numbers in the tangent, {1, 10}, {1, 20} and {1, 30}. Only the second
    // of a pair is a length, as the checks at the end show.
    double value[] = {100, 200, 300}, tangent[] = {1, 10, 1, 20, 1, 30};
    ZDRKeyframeControllerSetKeyframeAtIndex(controller, 0, value, kZDRKeyframeInterpolationCubic,
        nullptr, tangent, tangent, 0, 0, 0, 0);
    auto animation = ZDRKeyframedAnimationCreate();
    ZDRKeyframedAnimationSetController(animation, controller);
    auto channel = ZDRAnimationChannelCreate();
    ZDRAnimationChannelSetAnimation(channel, animation);
    // The target is named by the ID under which the library tracks the node below. The clip has no
    // other tie to the node, so this path is what tells that its values are positions and have to
    // be scaled.
    ZDRAnimationChannelSetTargetPath(channel, HBArrayCreate({"/id"_hb, "position"_hb}).get());
    auto clip = ZDRAnimationGroupCreate();
    ZDRAnimationGroupSetIsAnimationClip(clip, true);
    ZDRAnimationGroupAppendAnimationChannel(clip, channel);
    auto library = ZDRLibraryCreate();
    ZDRLibraryTrackID(library, "id"_hb, ZDRLibraryAddEntry(library, node), node);
    ZDRLibraryAddEntry(library, clip);

    auto options =
        HBDictionaryCreate({{kZDRIOSceneSourceConvertToUnit, HBNumberCreate(1.0f).get()}});
    ZDRIOFinalizeLoadScene(scene, library, options, nullptr);
    EXPECT_NEAR(node->transforms->matrix.m[12], 1, 1e-6);
    EXPECT_NEAR(camera->projectionInfos.orthographicScale, 3, 1e-6);
    // The test sets no far plane, so this is the one a new camera has, and it must shrink as the
    // scale of 300 shrinks to 3.
    EXPECT_NEAR(camera->projectionInfos.zFar, 1, 1e-6);
    EXPECT_NEAR(ZDRLightGetFloatAttenuation(light, kZDRLightAttenuationEnd), 5, 1e-5);
    // Reads the keyframe back into the same array, whose 300 should now be 3.
    ZDRKeyframeControllerGetValueAtIndex(controller, 0, value);
    EXPECT_NEAR(value[2], 3, 1e-6);
    auto tangents = static_cast<const double*>(ZDRSourceAccessorGetValuePtrAtIndex(
        ZDRKeyframeControllerGetInTangents(controller)->accessor, 0));
    // The last pair {1, 30} has to become {1, 0.3}: the first number stays, the second shrinks
    // with the unit.
    EXPECT_EQ(tangents[4], 1);
    EXPECT_NEAR(tangents[5], 0.3, 1e-7);
}

// What is missing

TEST(ZDRIOFinalize, CreatesACameraThatSeesTheScene)
{
    // The second round starts with Z up and is turned to Y up in the same call. The camera has to
    // fit the scene as it stands after the turn.
    for (ZDRVector3 up : {ZDRVector3{0, 1, 0}, ZDRVector3{0, 0, 1}}) {
        auto root = makeNode(nullptr, "root");
        addMesh(root, "a", makeQuad().get(), 10);
        addMesh(root, "b", makeQuad().get(), -4);
        auto scene = makeScene(root);
        ZDRSceneSetUpAxis(scene, up);
        finalize(
            scene, {kZDRIOSceneSourceCreateCameraIfAbsent, kZDRIOSceneSourceConvertToYUpIfNeeded});
        auto cameras = ZDRNodeCopyNodesWithAttribute(root, kZDRCameraKey, false);
        ASSERT_EQ(cameras->count(), 1);
        ZDRPlane planes[6];
        // A node counts as seen when its box lies inside the six planes of the camera. The box
        // here goes around both quads, which stand 14 apart, so a camera aimed at one of them
        // would fail.
        ZDRComputeFrustumPlanesFromNode(cameras->at<ZDRNode>(0), {0, 0, 1, 1}, planes);
        ZDRAABB box;
        ASSERT_TRUE(ZDRNodeGetBoundingBox(root, true, &box));
        EXPECT_EQ(ZDRFrustumClassifyBox(planes, box), kZDRFrustumInside);
    }
}

TEST(ZDRIOFinalize, AsksForLightWhereThereIsOnlyAmbientLight)
{
    for (auto type : {kZDRLightTypeAmbient, kZDRLightTypeOmni}) {
        auto root = makeNode(nullptr, "root");
        auto ambient = ZDRLightCreate(), other = ZDRLightCreate();
        // Only the second light gets a type. The first keeps the one it was created with in both
        // rounds.
        ZDRLightSetType(other, type);
        ZDRLightSetColor(other, {0.2f, 0.2f, 0.2f, 1});
        ZDRNodeSetLight(makeNode(root, "ambient").get(), ambient);
        ZDRNodeSetLight(makeNode(root, "other").get(), other);
        auto scene = makeScene(root);
        finalize(scene, {kZDRIOSceneSourceCreateLightIfAbsent});
        // The first light loses its red when the second is ambient, and keeps its 1 when the
        // second is an omni light. The second keeps its 0.2 in both rounds.
        EXPECT_EQ(ZDRLightGetColor(ambient).r, type == kZDRLightTypeAmbient ? 0 : 1);
        EXPECT_EQ(ZDRLightGetColor(other).r, 0.2f);
        EXPECT_TRUE(HBIsTrue(ZDRSceneGetAttribute(scene, "defaultLight"_hb)));
    }
}

TEST(ZDRIOFinalize, RemovesLightsButNothingElse)
{
    auto root = makeNode(nullptr, "root"), lamp = makeNode(root, "lamp");
    makeNode(lamp, "shade");
    for (ZDRNode* node : {lamp.get(), makeNode(root, "sun").get()})
        ZDRNodeSetLight(node, ZDRLightCreate().get());
    auto scene = makeScene(root);
    finalize(scene, {kZDRIOSceneSourceRemoveAllLights});
    // "sun" had nothing but its light and goes with it. "lamp" has a child, so the node stays and
    // only its light goes.
    EXPECT_EQ(describeTree(root), "root(lamp(shade))");
    EXPECT_FALSE(ZDRNodeGetLight(lamp));
}

// The box spans 0 to 2 on each axis, so its centre is {1, 1, 1} and half its diagonal 1.73205. The
// camera stands 10 from the centre, and the far plane that replaces a bad one lies two such halves
// behind it: 10 + 3.4641 = 13.4641.
TEST(ZDRIOFinalize, AdjustsClippingPlanesThatShowNothing)
{
    // In the first case the near plane lies behind the far one. In the second the far plane at 5
    // ends before the box, which begins at a distance of 9. The third shows the box and has to
    // stay as it is.
    struct {
        double zNear, zFar, adjustedFar;
    } cases[] = {{10, 1, 13.4641}, {1, 5, 13.4641}, {1, 20, 20}};
    for (auto [zNear, zFar, adjustedFar] : cases) {
        auto root = makeNode(nullptr, "root"), node = makeNode(root, "camera");
        addMesh(root, "box",
            makeMesh({makeSource(kZDRMeshSemanticVertex, 3, {0, 0, 0, 2, 2, 2, 0, 2, 0})},
                {makeElement(kZDRMeshElementTriangles, {0, 1, 2})})
                .get());
        auto camera = ZDRCameraCreate();
        camera->projectionInfos.zNear = zNear;
        camera->projectionInfos.zFar = zFar;
        ZDRNodeSetCamera(node, camera);
        ZDRTransformsSetPosition(node->transforms, {1, 1, 11});
        finalize(makeScene(root).get(), {kZDRIOSceneSourceAutoAdjustInvalidZRange});
        EXPECT_NEAR(camera->projectionInfos.zFar, adjustedFar, 1e-4);
        // The near plane follows the far one, at 13.4641 / 250 or about 0.054. Where the far plane
        // was kept, the near plane has to be kept too.
        EXPECT_NEAR(
            camera->projectionInfos.zNear, zFar == adjustedFar ? zNear : adjustedFar / 250, 1e-4);
    }
}

// Meshes

// Two triangles with a side in common, and a vertex of its own for each corner.
static HBRef<ZDRMesh> makeLooseTriangles(std::initializer_list<HBRef<ZDRMeshSource>> others = {})
{
    // Vertex 3 equals vertex 2 and vertex 4 equals vertex 1, so four places are left when equal
    // ones become one. Further sources need six entries each, one for each corner.
    std::vector<HBRef<ZDRMeshSource>> sources{makeSource(
        kZDRMeshSemanticVertex, 3, {0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 1, 0, 1, 0, 0, 1, 1, 0})};
    sources.insert(sources.end(), others);
    return makeMesh(sources, {makeElement(kZDRMeshElementTriangles, {0, 1, 2, 3, 4, 5})});
}

TEST(ZDRIOFinalize, MakesEqualVerticesOneUnlessTheyMoveApart)
{
    // The fourth normal alone points elsewhere. Vertex 3 thus differs from vertex 2 in spite of
    // the same place, while 4 can still join 1, which leaves five vertices.
    auto normals = makeSource(
        kZDRMeshSemanticNormal, 3, {0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 1, 0, 0, 0, 1, 0, 0, 1});
    auto root = makeNode(nullptr, "root");
    auto plain = makeLooseTriangles(), edged = makeLooseTriangles({normals}),
         bent = makeLooseTriangles();
    addMesh(root, "plain", plain);
    addMesh(root, "edged", edged);
    auto character = addMesh(root, "bent", bent);
    // Vertices 1 and 4 have one place but different joints, so they part when the joints move.
    // Vertices 2 and 3 share joint 0 and may become one.
    auto skin = makeSkin(ZDRNodeGetGeometry(character), {0, 0, 0, 0, 1, 1});
    ZDRNodeSetSkinner(character, ZDRSkinnerCreateWith(skin).get());
    auto face = makeLooseTriangles();
    auto shape = ZDRGeometryCreate();
    ZDRGeometrySetMesh(shape, makeLooseTriangles().get());
    auto morph = ZDRMorphCreate();
    // The target has six vertices of its own that match those of the face by index. Joining
    // vertices of the face would break the match, so this mesh has to keep all six.
    ZDRMorphSetTargets(morph, HBArrayCreate({shape.get()}).get());
    ZDRNodeSetMorpher(addMesh(root, "face", face).get(), ZDRMorpherCreateWith(morph).get());
    finalize(makeScene(root).get(), {kZDRIOSceneSourceCleanupMeshes});

    EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(plain)), 4);
    EXPECT_EQ(indexesOf(ZDRMeshGetElementAtIndex(plain, 0)), (Indexes{0, 1, 2, 2, 1, 3}));
    EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(edged)), 5);
    EXPECT_EQ(indexesOf(ZDRMeshGetElementAtIndex(bent, 0)), (Indexes{0, 1, 2, 2, 3, 4}));
    // The skin has to lose the entry of the vertex that went, or the later vertices would follow
    // the joints of their neighbours. Five vertices need six starts.
    EXPECT_EQ(skin->joints, (std::vector<int16_t>{0, 0, 0, 1, 1}));
    EXPECT_EQ(skin->starts.size(), 6u);
    // Joints and weights take part in the comparison of vertices, but must not stay behind in the
    // mesh as sources.
    EXPECT_EQ(ZDRMeshCopyAllSources(bent)->count(), 1);
    EXPECT_EQ(ZDRMeshSourceGetCount(ZDRMeshGetVertices(face)), 6);
}

TEST(ZDRIOFinalize, KeepsTheTextureCoordinatesThatAnyNodeUses)
{
    // Fills a whole set with one number, so that a set can be known by its content after its index
    // has changed.
    auto coordinates = [](float v) {
        return makeSource(kZDRMeshSemanticTexcoord, 2, std::vector<float>(12, v));
    };
    auto mesh =
        makeLooseTriangles({coordinates(0), coordinates(1), coordinates(2), coordinates(3)});
    // No node shows this geometry, so the sets it refers to must not count as used.
    auto waiting = ZDRGeometryCreate(); // as the library keeps one from which nodes have copies
    ZDRGeometrySetMesh(waiting, mesh);
    auto root = makeNode(nullptr, "root");
    ZDRGeometry* geometries[2];
    for (int i : {0, 1}) {
        geometries[i] = ZDRNodeGetGeometry(addMesh(root, "node", mesh).get());
        // The first node uses set 1 and the second set 3, both of the one mesh. Sets 0 and 2 are
        // free to go, but a cleanup that looks at one node alone would also drop the set of the
        // other.
        for (int64_t& set : ZDRGeometryGetBindInfoAtIndex(geometries[i], 0)->uvSets)
            set = i ? 3 : 1;
    }
    finalize(makeScene(root).get(), {kZDRIOSceneSourceCleanupMeshes});
    EXPECT_EQ(ZDRMeshGetSourcesCountForSemantic(mesh, kZDRMeshSemanticTexcoord), 2);
    // With two sets gone, the old indexes 1 and 3 no longer fit. Each geometry must have got a new
    // index that leads to the numbers it used before.
    for (int i : {0, 1}) {
        int64_t set = ZDREffectCommonProfileBindInfoGetPropertyUV(
            ZDRGeometryGetBindInfoAtIndex(geometries[i], 0), kZDREffectPropertyDiffuse);
        auto source = ZDRMeshGetSourceWithSemanticAtIndex(mesh, kZDRMeshSemanticTexcoord, set);
        ASSERT_TRUE(source);
        EXPECT_EQ(numbersOf(source)[0], i ? 3 : 1);
    }
}

TEST(ZDRIOFinalize, GoesOnSharingMeshesThatItChanges)
{
    auto root = makeNode(nullptr, "root");
    auto mesh = makeLooseTriangles();
    auto a = addMesh(root, "a", mesh), b = addMesh(root, "b", mesh);
    finalize(makeScene(root).get(),
        {kZDRIOSceneSourceCreateNormalsIfAbsent, kZDRIOSceneSourceMakeSourcesCheaper,
            kZDRIOSceneSourceInterleaveSources});
    // The mesh may be replaced by another, so it is fetched again from the node. Both nodes must
    // then have got the same replacement.
    ZDRMesh* result = ZDRGeometryGetMesh(ZDRNodeGetGeometry(a));
    EXPECT_EQ(result, ZDRGeometryGetMesh(ZDRNodeGetGeometry(b)));
    ASSERT_TRUE(ZDRMeshGetNormals(result));
    EXPECT_EQ(ZDRMeshGetNormals(result)->accessor->baseType, kZDRBaseTypeChar);
    // Interleaved sources lie in one block of data, so normals and vertices have to give the same
    // one.
    EXPECT_EQ(ZDRMeshSourceGetData(ZDRMeshGetNormals(result)),
        ZDRMeshSourceGetData(ZDRMeshGetVertices(result)));
    // A normal stored in signed bytes is not exact, so 1 comes back only to within a hundredth.
    EXPECT_NEAR(numbersOf(ZDRMeshGetNormals(result))[2], 1, 0.01);
}

// Memory

TEST(ZDRIOFinalize, ShrinksPicturesOfTheSceneAloneUntilTheyFit)
{
    auto root = makeNode(nullptr, "root");
    std::vector<HBRef<ZDRImage>> images;
    std::vector<ZDREffectSlot*> slots;
    for (int i = 0; i < 3; i++) {
        auto node = addMesh(root, "node", makeQuad().get());
        auto file = encodeBlackPicture("png", 100, 64);
        images.push_back(
            ZDRImageCreateWithData(HBDataCreate(file.data(), int64_t(file.size())).get()));
        slots.push_back(diffuseOf(ZDRGeometryGetMaterialAtIndex(ZDRNodeGetGeometry(node), 0)));
        ZDREffectSlotSetImage(slots.back(), images.back());
    }
    // Unpacked at 4 bytes a pixel, one picture takes 100 * 64 * 4 = 25600 bytes and the three
    // 76800. The budget is two thirds of this, 51200, so they can't all stay as they are.
    constexpr int64_t budget = 3 * 100 * 64 * 4 * 2 / 3;
    auto options = HBDictionaryCreate(
        {{kZDRIOSceneSourceMaximumMemoryForImages, HBNumberCreate(budget).get()}});
    ZDRIOFinalizeLoadScene(makeScene(root).get(), nullptr, options, nullptr);
    double total = 0;
    for (const ZDREffectSlot* slot : slots) {
        ZDRVector2 size = ZDRImageGetSize(slot->image);
        // Halving the width twice would give 25, which is more shrinking than this budget asks
        // for.
        EXPECT_GT(size.x, 30);
        total += size.x * size.y * 4;
    }
    EXPECT_LE(total, budget);
    // The slots must have got other, smaller images. Those made here may be in use elsewhere, so
    // they keep their size.
    for (const auto& image : images)
        EXPECT_EQ(ZDRImageGetSize(image).x, 100);
}

TEST(ZDRIOFinalize, FlattensOnlyWhatLooksTheSame)
{
    // Plain and Mirrored can be merged into one mesh. Each of the others has one thing that a
    // merged mesh would show wrongly or could not follow later, and has to leave the scene alone.
    enum { Plain, Hidden, Mirrored, Transparent, Animated, HasClips, DrawnLater, PaintedOtherwise };
    for (int kind :
        {Plain, Hidden, Mirrored, Transparent, Animated, HasClips, DrawnLater, PaintedOtherwise}) {
        auto root = makeNode(nullptr, "root", 5), a = addMesh(root, "a", makeQuad().get(), 1);
        auto eye = addMesh(a, "eye", makeQuad().get(), 2);
        // The camera is why this node must outlast the flattening, although its mesh goes into the
        // merged one.
        ZDRNodeSetCamera(eye, ZDRCameraCreate().get());
        auto scene = makeScene(root);
        if (kind == Hidden)
            ZDRNodeSetHidden(a, true);
        if (kind == Mirrored)
            ZDRTransformsSetScale(a->transforms, {-1, 1, 1});
        if (kind == Transparent)
            ZDRNodeSetAlpha(eye, 0.5f);
        if (kind == Animated)
            animate(a);
        if (kind == DrawnLater)
            ZDRNodeSetRenderingPriority(a, 1);
        if (kind == PaintedOtherwise) { // by the same picture, at other texture coordinates
            auto info = ZDREffectCommonProfileBindInfoCreate();
            info->uvSets[0] = 1;
            // Both nodes now have the very same material, so only the bind info tells them apart.
            HBRef<ZDRMaterial> material = ZDRGeometryGetMaterialAtIndex(a->geometry, 0);
            ZDRGeometryReplaceMaterialAndBindInfoAtIndex(eye->geometry, material, info, 0);
        }
        auto library = ZDRLibraryCreate();
        // Even an empty clip in the library is enough to stop the flattening, since a clip may
        // move nodes later.
        if (kind == HasClips)
            ZDRLibraryAddEntry(library, ZDRAnimationGroupCreate().get());
        finalize(scene, {kZDRIOSceneSourceFlattenScene}, library);
        ZDRNode* now = ZDRSceneGetRootNode(scene);
        // Flattening gives the scene a new root, so finding the old one in place shows that
        // nothing was merged.
        if (kind != Plain && kind != Mirrored) {
            EXPECT_EQ(now, root.get()) << kind;
            continue;
        }
        EXPECT_EQ(describeTree(now), "?(eye nodeFromflattenedMesh)");
        ZDRNode* merged = findNode(scene, "nodeFromflattenedMesh");
        EXPECT_EQ(findNode(scene, "eye"), eye.get());
        EXPECT_FALSE(ZDRNodeGetGeometry(eye));
        ZDRVector3 place;
        ZDRNodeGetWorldPosition(eye, &place);
        // The root adds 5, "a" adds 1 and "eye" 2, which makes 8. Mirrored, the 2 counts the other
        // way: 5 + 1 - 2 = 4.
        EXPECT_EQ(place.x, kind == Mirrored ? 4 : 8);
        ZDRAABB box;
        ASSERT_TRUE(ZDRNodeGetBoundingBox(now, true, &box));
        EXPECT_NEAR(box.center.x, kind == Mirrored ? 4.5 : 7.5, 1e-6); // from 3 to 6, or 6 to 9
        // Two quads of four vertices each are now in one mesh.
        EXPECT_EQ(
            ZDRMeshSourceGetCount(ZDRMeshGetVertices(ZDRGeometryGetMesh(merged->geometry))), 8);
    }
}
