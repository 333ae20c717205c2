#include "ZandorIO/SceneFixtures.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBPropertyList.h"
#include "LogLines.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"
#include "ZandorRuntime/Animation/ZDRKeyframedAnimation.h"
#include "ZandorRuntime/Core/MeshFixtures.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfile.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

#include <csignal>
#include <random>
#include <sys/resource.h>

static ZDREffectSlot* diffuseOf(ZDRMaterial* material)
{
    return ZDREffectCommonProfileGetEffectSlot(ZDRMaterialGetCommonProfile(material), 2, true);
}

static HBRef<ZDRGeometry> makeGeometry()
{
    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, makeQuad().get());
    auto material = ZDRMaterialCreate();
    ZDRColor4 color{1, 0.5f, 0.25f, 1};
    ZDREffectSlotSetColor(diffuseOf(material), &color);
    ZDRGeometryAppendMaterial(geometry, material);
    return geometry;
}

// root: a (hidden, with b), "é" and c, which share a geometry; a camera, a light, and a gizmo.
static HBRef<ZDRScene> makeScene()
{
    auto scene = ZDRSceneCreate();
    auto root = makeNode(nullptr, "root");
    auto a = makeNode(root, "a", 1);
    makeNode(a, "b", 2);
    ZDRNodeSetHidden(a, true);
    auto geometry = makeGeometry();
    ZDRNodeSetGeometry(makeNode(root, "\u00e9", 3).get(), geometry);
    auto c = makeNode(root, "c");
    ZDRNodeSetGeometry(c, geometry);
    ZDRNodeSetAlpha(c, 0.5f);
    ZDRNodeSetRenderingPriority(c, 2);
    auto gizmo = makeNode(root, "gizmo");
    ZDRNodeSetIsGizmo(gizmo, true);
    makeNode(gizmo, "below the gizmo");

    auto camera = ZDRCameraCreate();
    ZDRProjectionInfosSetYFov(&camera->projectionInfos, 50);
    ZDRNodeSetCamera(makeNode(root, "camera").get(), camera);
    auto light = ZDRLightCreate();
    ZDRLightSetType(light, kZDRLightTypeSpot);
    ZDRNodeSetLight(makeNode(root, "light").get(), light);
    ZDRSceneSetRootNode(scene, root);
    return scene;
}

static void expectScene(ZDRScene* scene)
{
    ASSERT_TRUE(scene);
    EXPECT_EQ(describeTree(ZDRSceneGetRootNode(scene)), "root(a(b) \u00e9 c camera light)");
    EXPECT_TRUE(ZDRNodeIsHidden(findNode(scene, "a")));
    ZDRNode* first = findNode(scene, "\u00e9");
    ZDRNode* second = findNode(scene, "c");
    EXPECT_EQ(first->transforms->matrix.m[12], 3);
    EXPECT_EQ(ZDRNodeGetAlpha(second), 0.5f);
    EXPECT_EQ(ZDRNodeGetRenderingPriority(second), 2);
    ZDRGeometry* geometry = ZDRNodeGetGeometry(first);
    ASSERT_TRUE(geometry);
    EXPECT_EQ(geometry, ZDRNodeGetGeometry(second));
    EXPECT_EQ(numbersOf(ZDRMeshGetVertices(ZDRGeometryGetMesh(geometry))),
        numbersOf(ZDRMeshGetVertices(makeQuad().get())));
    auto material = static_cast<ZDRMaterial*>(geometry->materials->at(0));
    EXPECT_EQ(*ZDREffectSlotGetColor(diffuseOf(material)), (ZDRColor4{1, 0.5f, 0.25f, 1}));
    EXPECT_EQ(ZDRNodeGetCamera(findNode(scene, "camera"))->projectionInfos.yFov, 50);
    EXPECT_EQ(ZDRLightGetType(ZDRNodeGetLight(findNode(scene, "light"))), kZDRLightTypeSpot);
}

TEST(ZDRSceneArchive, BringsASceneBackFromFilesAndData)
{
    TemporaryFolder folder;
    auto scene = makeScene();
    auto zip = HBDictionaryCreate({{kZDRIOCreatePropertyListShouldZip, kHBTrue}});
    ASSERT_TRUE(save(scene, folder / "plain.zdr"));
    ASSERT_TRUE(save(scene, folder / "zipped.zdr", zip));
    for (const char* name : {"plain.zdr", "zipped.zdr"}) {
        expectScene(loadFile(folder / name).scene.get());
        auto data = HBFileRead(folder / name);
        expectScene(load(ZDRSceneSourceCreateWithData(data)).scene.get());
    }
}

TEST(ZDRSceneArchive, ReportsItsProgressAndCanBeStopped)
{
    TemporaryFolder folder;
    ASSERT_TRUE(save(makeScene().get(), folder / "scene.zdr"));
    auto data = HBFileRead(folder / "scene.zdr");
    auto envelope = HBCast<HBDictionary>(HBPropertyListCreateWithData(data));
    ASSERT_TRUE(envelope);
    EXPECT_EQ(envelope->get<HBString>("version"_hb)->text(), "0.12");
    EXPECT_EQ(envelope->get<HBString>("readerMinimumRequiredVersion"_hb)->text(), "0.11");

    auto good = loadFile(folder / "scene.zdr");
    std::vector<LoadReport> expected{{0, 4, 0}, {0.2f, 12, 0}, {0.4f, 12, 0}, {0.5f, 12, 0},
        {0.6f, 12, 0}, {0.9f, 12, 0}, {1, 16, 0}};
    EXPECT_EQ(good.reports, expected);
    for (const LoadReport& report : expected)
        EXPECT_EQ(loadFile(folder / "scene.zdr", nullptr, report.progress).scene, nullptr);
}

namespace {

struct VersionCase {
    const char *version, *needed;
    bool isRead;
};

} // namespace

TEST(ZDRSceneArchive, ReadsTheVersionsItKnows)
{
    TemporaryFolder folder;
    ASSERT_TRUE(save(makeScene().get(), folder / "scene.zdr"));
    auto data = HBFileRead(folder / "scene.zdr");
    for (auto [version, needed, isRead] :
        {VersionCase{"0.9", "0.9", false}, VersionCase{"0.10", "0.10", true},
            VersionCase{"0.11", "0.11", true}, VersionCase{"0.13", "0.13", false}}) {
        auto envelope = HBDictionaryCreateMutableCopy(
            HBCast<HBDictionary>(HBPropertyListCreateWithData(data)).get());
        envelope->set("version"_hb, HBStringCreate(version));
        envelope->set("readerMinimumRequiredVersion"_hb, HBStringCreate(needed));
        auto result = load(ZDRSceneSourceCreateWithData(HBPropertyListCreateData(envelope).get()));
        EXPECT_EQ(result.scene.get() != nullptr, isRead) << version;
        if (!isRead) {
            EXPECT_EQ(result.reports.back(), (LoadReport{0, -1, 1})) << version;
        }
    }
}

// Animations

// Position x of the node goes 0, 10, 0 in a second of the scene's time.
static void animate(ZDRNode* node)
{
    auto controller =
        ZDRKeyframeControllerCreateWithCapacity(3, kZDRBaseTypeDouble, false, false, false, false);
    double values[] = {0, 10, 0};
    for (int i = 0; i < 3; i++)
        ZDRKeyframeControllerSetKeyframeAtIndex(controller, i, &values[i],
            kZDRKeyframeInterpolationLinear, nullptr, nullptr, nullptr, i * 0.5, 0, 0, 0);
    auto animation = ZDRKeyframedAnimationCreate();
    ZDRKeyframedAnimationSetController(animation, controller);
    ZDRAnimationSetDuration(animation, 1);
    ZDRAnimationSetRepeatCount(animation, 2.5f);
    ZDRAnimationSetIsSceneTimeBased(animation, true);
    auto channel = ZDRCreateAnimationChannelWithObjectAndPath(node, "position.x"_hb);
    ASSERT_TRUE(channel);
    ZDRAnimationChannelSetAnimation(channel, animation);
    ZDREntityAddAnimationForKey(node, animation, channel, "move"_hb);
}

static double xAt(ZDRScene* scene, const char* name, double sceneTime)
{
    ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(scene));
    ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(scene), 0, sceneTime);
    return findNode(scene, name)->transforms->matrix.m[12];
}

TEST(ZDRSceneArchive, KeepsAnimationsOnTheirNodes)
{
    TemporaryFolder folder;
    auto scene = makeScene();
    animate(findNode(scene, "b"));
    EXPECT_NEAR(xAt(scene, "b", 0.25), 5, 1e-6);
    ASSERT_TRUE(save(scene, folder / "animated.zdr"));
    auto loaded = loadFile(folder / "animated.zdr").scene;
    ASSERT_TRUE(loaded);
    EXPECT_NEAR(xAt(loaded, "b", 0.25), 5, 1e-6);
    EXPECT_EQ(findNode(loaded, "root")->transforms->matrix.m[12], 0);
}

TEST(ZDRSceneArchive, SavesWhatTheApplicationHasSetWhileItIsAnimated)
{
    TemporaryFolder folder;
    auto scene = makeScene();
    ZDRNode* node = findNode(scene, "b");
    double x = node->transforms->matrix.m[12];
    animate(node);
    EXPECT_NEAR(xAt(scene, "b", 0.25), 5, 1e-6);
    ASSERT_TRUE(save(scene, folder / "animated.zdr"));
    EXPECT_NEAR(node->transforms->matrix.m[12], 5, 1e-6);
    auto loaded = loadFile(folder / "animated.zdr").scene;
    ASSERT_TRUE(loaded);
    EXPECT_EQ(findNode(loaded, "b")->transforms->matrix.m[12], x);
}

// The library knows a group inside another one as an entry of its own, too.
TEST(ZDRSceneArchive, PlaysAGroupInsideAnotherOnce)
{
    TemporaryFolder folder;
    auto scene = makeScene();
    ZDRNode* node = findNode(scene, "b");
    animate(node);
    auto channel = ZDREntityGetAnimations(node)->get<ZDRAnimationChannel>("move"_hb);
    ZDRAnimationSetAdditive(ZDRAnimationChannelGetAnimation(channel), true);
    auto inner = ZDRAnimationGroupCreate(), outer = ZDRAnimationGroupCreate();
    for (ZDRAnimation* group : {inner.get(), outer.get()}) {
        ZDRAnimationSetDuration(group, 1);
        ZDRAnimationSetIsSceneTimeBased(group, true);
    }
    ZDRAnimationGroupAppendAnimationChannel(inner, channel);
    ZDRAnimationGroupAppendSubGroup(outer, inner);
    ZDREntityAddAnimationForKey(node, outer, nullptr, "move"_hb);
    double x = xAt(scene, "b", 0.25);
    for (const char* name : {"first.zdr", "second.zdr"}) {
        ASSERT_TRUE(save(scene, folder / name));
        scene = loadFile(folder / name).scene;
        ASSERT_TRUE(scene);
        EXPECT_NEAR(xAt(scene, "b", 0.25), x, 1e-6);
    }
}

// Nodes without an ID are named when they are read. A node that comes later must not take such a
// name.
TEST(ZDRSceneArchive, KeepsAnimationsApartInTheNextGeneration)
{
    TemporaryFolder folder;
    auto scene = ZDRSceneCreate();
    auto root = makeNode(nullptr, "root");
    makeNode(root, "A");
    makeNode(root, "B");
    ZDRSceneSetRootNode(scene, root);
    ASSERT_TRUE(save(scene, folder / "first.zdr"));

    auto second = loadFile(folder / "first.zdr").scene;
    ASSERT_TRUE(second);
    animate(findNode(second, "A"));
    auto c = ZDRNodeCreate();
    ZDRNodeSetName(c, "C"_hb);
    ZDRNodeInsertChildNodeAtIndex(ZDRSceneGetRootNode(second), c, 0);
    ASSERT_TRUE(save(second, folder / "second.zdr"));

    auto third = loadFile(folder / "second.zdr").scene;
    ASSERT_TRUE(third);
    EXPECT_EQ(describeTree(ZDRSceneGetRootNode(third)), "root(C A B)");
    EXPECT_NEAR(xAt(third, "A", 0.25), 5, 1e-6);
    EXPECT_EQ(findNode(third, "C")->transforms->matrix.m[12], 0);
}

TEST(ZDRSceneArchive, ForgetsAGeometryThatWasTakenOff)
{
    TemporaryFolder folder;
    ASSERT_TRUE(save(makeScene().get(), folder / "first.zdr"));
    auto second = loadFile(folder / "first.zdr").scene;
    ASSERT_TRUE(second);
    ZDRNodeSetGeometry(findNode(second, "c"), nullptr);
    ASSERT_TRUE(save(second, folder / "second.zdr"));
    auto third = loadFile(folder / "second.zdr").scene;
    ASSERT_TRUE(third);
    EXPECT_EQ(ZDRNodeGetGeometry(findNode(third, "c")), nullptr);
    EXPECT_TRUE(ZDRNodeGetGeometry(findNode(third, "\u00e9")));
}

// Failures

TEST(ZDRSceneArchive, SaysWhyNothingWasLoaded)
{
    TemporaryFolder folder;
    for (const char* name : {"x.zdr", "x.dae", "x.obj"}) {
        auto missing = loadFile(folder / name);
        EXPECT_EQ(missing.scene, nullptr);
        ASSERT_FALSE(missing.reports.empty()) << name;
        EXPECT_EQ(missing.reports[0].code, 2) << name;
    }
    folder.write("x.dae", "<COLLADA/>");
    folder.write("x.obj", "v 0 0 0");
    folder.write("x.zdr", "no archive");
    EXPECT_EQ(loadFile(folder / "x.dae").error, "COLLADA documents cannot be read yet");
    EXPECT_EQ(loadFile(folder / "x.obj").error, "OBJ files cannot be read yet");
    EXPECT_EQ(loadFile(folder / "x.zdr").reports.back(), (LoadReport{0, -1, -5}));
    EXPECT_TRUE(load(ZDRSceneSourceCreate()).reports.empty());
}

TEST(ZDRSceneArchive, LeavesTheOldFileWhenASaveFails)
{
    TemporaryFolder folder;
    auto scene = makeScene();
    ASSERT_TRUE(save(scene, folder / "scene.zdr"));
    auto before = HBFileRead(folder / "scene.zdr");
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit old, small;
    getrlimit(RLIMIT_FSIZE, &old);
    small = {100, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    LogLines log;
    EXPECT_FALSE(save(scene, folder / "scene.zdr"));
    setrlimit(RLIMIT_FSIZE, &old);
    EXPECT_TRUE(HBEqual(before, HBFileRead(folder / "scene.zdr").get()));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path), {}), 1);
}

TEST(ZDRSceneArchive, RefusesATreeThatNoReaderTakes)
{
    TemporaryFolder folder;
    auto scene = ZDRSceneCreate();
    auto root = makeNode(nullptr, "root");
    HBRef<ZDRNode> last = root;
    for (int i = 0; i < 1024; i++)
        last = makeNode(last, "n");
    ZDRSceneSetRootNode(scene, root);
    EXPECT_FALSE(save(scene, folder / "deep.zdr"));
    ZDRNodeRemoveFromParentNode(last);
    EXPECT_TRUE(save(scene, folder / "deep.zdr"));
    EXPECT_TRUE(loadFile(folder / "deep.zdr").scene);
}

// Damage

static void use(const Load& loaded)
{
    HBRef<ZDRScene> scene = loaded.scene;
    if (!scene)
        return;
    ZDRNode* root = ZDRSceneGetRootNode(scene);
    ZDRAABB box;
    if (root)
        ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
            ZDRNodeGetBoundingBox(node, true, &box);
            return 0;
        });
    for (double time : {0.0, 0.5, 1.0}) {
        ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(scene));
        ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(scene), 0, time);
    }
    TemporaryFolder folder;
    save(scene, folder / "again.zdr");
}

static HBRef<HBObject> makeSenselessValue(std::mt19937& random)
{
    switch (random() % 7) {
    case 0:
        return HBNumberCreate(-1);
    case 1:
        return HBNumberCreate(INT32_MAX);
    case 2:
        return HBNumberCreate(INT64_MAX);
    case 3:
        return HBNumberCreate(std::nan(""));
    case 4:
        return HBStringCreate("");
    case 5:
        return HBArrayCreate();
    }
    return HBDictionaryCreate();
}

// A copy in which about one value in `rarity` has been replaced.
static HBRef<HBObject> corrupt(HBObject* value, std::mt19937& random, int rarity)
{
    if (random() % uint32_t(rarity) == 0)
        return makeSenselessValue(random);
    if (auto dictionary = HBCast<HBDictionary>(value)) {
        auto copy = HBMutableDictionaryCreate();
        for (auto [key, member] : *dictionary)
            copy->set(key, corrupt(member, random, rarity));
        return copy;
    }
    if (auto array = HBCast<HBArray>(value)) {
        auto copy = HBMutableArrayCreate();
        for (HBObject* member : *array)
            copy->append(corrupt(member, random, rarity));
        return copy;
    }
    return value;
}

TEST(ZDRSceneArchive, SurvivesDamage)
{
    TemporaryFolder folder;
    LogLines log;
    auto scene = makeScene();
    animate(findNode(scene, "b"));
    auto zip = HBDictionaryCreate({{kZDRIOCreatePropertyListShouldZip, kHBTrue}});
    ASSERT_TRUE(save(scene, folder / "plain.zdr"));
    ASSERT_TRUE(save(scene, folder / "zipped.zdr", zip));
    std::mt19937 random(7);
    for (const char* name : {"plain.zdr", "zipped.zdr"}) {
        auto whole = HBFileRead(folder / name);
        for (int i = 0; i < 150; i++) {
            auto damaged = HBDataCreateMutableCopy(whole);
            if (i % 3 == 0)
                damaged->setLength(int64_t(random() % uint64_t(whole->length())));
            else
                for (int bit = 0; bit < 4; bit++)
                    damaged->mutableBytes()[random() % uint64_t(whole->length())] ^=
                        uint8_t(1 << random() % 8);
            use(load(ZDRSceneSourceCreateWithData(damaged)));
        }
    }
    auto tree = HBPropertyListCreateWithData(HBFileRead(folder / "plain.zdr").get());
    for (int i = 0; i < 300; i++) {
        auto damaged = corrupt(tree, random, 60 + i);
        if (auto data = HBPropertyListCreateData(damaged))
            use(load(ZDRSceneSourceCreateWithData(data)));
    }
}
