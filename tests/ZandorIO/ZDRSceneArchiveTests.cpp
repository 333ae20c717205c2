/*
 * Saves scenes as archives, loads them again and checks that nodes, shared geometry, materials,
 * animations and settings survive, and that failures are reported and leave old files alone. Tests
 * start from a scene made in memory or from a stored file, change it, pass it through save() and
 * loadFile(), and look at the result with findNode() and xAt(). Several go through two or three
 * generations, because a loaded scene brings IDs and keys along that the next save has to respect.
 * xAt() moves the scene to a time and leaves the animated values on the nodes, so a matrix that is
 * read afterwards belongs to that time.
 */
#include "ZandorIO/SceneFixtures.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBPropertyList.h"
#include "LogLines.h"
#include "StoredFiles.h"
#include "ZandorIO/ZDRIOHKZipFileArchive.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Animation/ZDRSimpleAnimation.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"

#include <csignal>
#include <sys/resource.h>

// Checks what makeFullScene() puts into a scene, down to the geometry that two nodes share: it
// must come back as one object, not as two equal ones. ASSERT_TRUE leaves just this function, so a
// caller that goes on with the scene has to check it again.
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
    auto scene = makeFullScene();
    auto zip = HBDictionaryCreate({{kZDRIOCreatePropertyListShouldZip, kHBTrue}});
    ASSERT_TRUE(save(scene, folder / "plain.zdr"));
    ASSERT_TRUE(save(scene, folder / "zipped.zdr", zip));
    for (const char* name : {"plain.zdr", "zipped.zdr"}) {
        expectScene(loadFile(folder / name).scene.get());
        auto data = HBFileRead(folder / name);
        expectScene(load(ZDRSceneSourceCreateWithData(data)).scene.get());
    }
}

// What is in the file but its date, as bytes.
static HBRef<HBData> copyContent(const std::string& path)
{
    HBRef<HBData> data = HBFileRead(path);
    auto list = HBCast<HBDictionary>(HBPropertyListCreateWithData(data));
    // A zipped file is an envelope around a second list. The envelope is dropped and the inner
    // list compared, so a different compression of the same content makes no difference.
    if (auto zipped = list->get<HBData>("zippedData"_hb)) {
        data = ZDRIOCreateUnzippedData(zipped);
        list = HBCast<HBDictionary>(HBPropertyListCreateWithData(data));
    }
    // The date changes with the time of saving. Both files go through the same writer here, so the
    // comparison is about content and not about how a file happens to be laid out.
    auto content = HBDictionaryCreateMutableCopy(list);
    content->remove("created"_hb);
    return HBPropertyListCreateData(content);
}

// Files that earlier versions have written, with a picture beside them.
static void expectToWriteTheSame(const std::string& path, ZDRScene* scene, bool isZipped = false)
{
    TemporaryFolder folder;
    // Names the stored file as the destination although the bytes go to the temporary folder,
    // since the picture lies beside the stored one.
    auto options = HBDictionaryCreate({{kZDRIOSerializationDestinationURL, urlOf(path).get()},
        {kZDRIOCreatePropertyListShouldZip, HBBooleanFor(isZipped)}});
    ASSERT_TRUE(save(scene, folder / "again.zdr", options));
    auto before = copyContent(path), after = copyContent(folder / "again.zdr");
    EXPECT_TRUE(HBEqual(before, after)) << path;
}

TEST(ZDRSceneArchive, OpensStoredFilesAndWritesThemTheSame)
{
    for (bool isZipped : {false, true}) {
        auto path =
            storedFile(isZipped ? "ZandorIO/Archives/Zipped.zdr" : "ZandorIO/Archives/Scene.zdr");
        auto scene = loadFile(path).scene;
        expectScene(scene);
        ASSERT_TRUE(scene) << path;
        ZDRNode* node = findNode(scene, "c");
        ZDRMaterial* material = ZDRGeometryGetMaterialAtIndex(ZDRNodeGetGeometry(node), 0);
        ASSERT_TRUE(diffuseOf(material)->image);
        EXPECT_EQ(ZDRImageGetSize(diffuseOf(material)->image), (ZDRVector2{2, 2}));
        // Playing leaves animated values on the nodes, so the comparison at the end also shows
        // that saving writes none of them.
        EXPECT_NEAR(xAt(scene, "b", 0.25), 5, 1e-6);
        xAt(scene, "c", 1); // at the second key
        EXPECT_NEAR(ZDRTransformsGetScale(node->transforms).x, 2, 1e-6);
        expectToWriteTheSame(path, scene, isZipped);
    }
}

// An arm whose elbow moves, with a picture on it, and a face that is half way to a wider one.
TEST(ZDRSceneArchive, OpensStoredCharactersAndWritesThemTheSame)
{
    auto path = storedFile("ZandorIO/Archives/Character.zdr");
    auto scene = loadFile(path).scene;
    ASSERT_TRUE(scene);
    expectToWriteTheSame(path, scene);

    ZDRNode *arm = findNode(scene, "arm"), *face = findNode(scene, "face");
    ZDRSkinner* skinner = ZDRNodeGetSkinner(arm);
    ZDRMorpher* morpher = ZDRNodeGetMorpher(face);
    ASSERT_TRUE(skinner && morpher);
    auto corner = [](ZDRMesh* mesh) {
        return ZDRVertexReader(ZDRMeshGetVertices(mesh)).vector3(2);
    };
    EXPECT_EQ(corner(makeQuad().get()), (ZDRVector3{1, 1, 0}));
    xAt(scene, "elbow", 0.25);
    // The third corner is at x = 1 in the quad and follows the elbow by 5, which gives 6.
    EXPECT_EQ(corner(ZDRSkinnerGetSkinnedMesh(skinner, arm)), (ZDRVector3{6, 1, 0}));
    // Brings the morphed mesh up to date before it is read. The result fits half way from (1, 1,
    // 0) to (2, 1, 4).
    ZDRMorpherUpdateIfNeeded(morpher, face);
    EXPECT_EQ(corner(ZDRMorpherGetMorphedMesh(morpher)), (ZDRVector3{1.5, 1, 2}));
    ZDREffectSlot* paint = diffuseOf(ZDRGeometryGetMaterialAtIndex(ZDRNodeGetGeometry(arm), 0));
    ASSERT_TRUE(paint->image && paint->textureSampler);
    EXPECT_EQ(ZDRImageGetSize(paint->image), (ZDRVector2{2, 2}));
    EXPECT_EQ(paint->textureSampler->anisotropy, 4);
}

static HBRef<HBString> describeFile(const std::string& path)
{
    return HBCopyDescription(HBPropertyListCreateWithData(HBFileRead(path).get()).get());
}

// Most files have none of them, and read as they always did.
TEST(ZDRSceneArchive, HoldsSettingsOnlyWhereTheyAreMade)
{
    // These are searched for as parts of the whole text, so none of them may turn up in a name or
    // another key of the scene.
    static constexpr const char* kKeys[] = {
        "playbackSpeed", "background", "gobo", "diffuseIntensity", "diffuseImageTransform"};
    TemporaryFolder folder;
    auto scene = makeFullScene();
    auto materialIn = [](ZDRScene* scene) {
        return ZDRGeometryGetMaterialAtIndex(ZDRNodeGetGeometry(findNode(scene, "c")), 0);
    };
    auto lightIn = [](ZDRScene* scene) { return ZDRNodeGetLight(findNode(scene, "light")); };
    // Asks for the map and the gobo and adds a transform, but sets nothing in them. Being there
    // with its defaults must not be enough to put a key into the file.
    ZDRSceneGetBackgroundMap(scene, true);
    ZDRLightGetGobo(lightIn(scene), true);
    ZDREffectSlotSetImageTransform(diffuseOf(materialIn(scene)), ZDRTransformsCreate().get());
    ASSERT_TRUE(save(scene, folder / "scene.zdr"));
    auto text = describeFile(folder / "scene.zdr");
    for (const char* key : kKeys)
        EXPECT_FALSE(text->contains(key)) << key;

    ZDRSceneSetPlaybackSpeed(scene, 0.5);
    ZDRColor4 blue{0, 0, 1, 1};
    ZDREffectSlotSetColor(ZDRSceneGetBackgroundMap(scene, true), &blue);
    // Two rows of 12 bytes for 3 by 2 pixels; after loading, the size shows that this picture came
    // back.
    auto picture = HGImageCreate({3, 2, 12}, std::vector<uint8_t>(24).data(), 24);
    auto image = ZDRImageCreateWithHGImage(picture);
    ZDREffectSlotSetImage(ZDRLightGetGobo(lightIn(scene), true), image);
    ZDREffectSlotSetIntensity(diffuseOf(materialIn(scene)), 0.25f);
    // Works on the transform that was put on the slot before the first save.
    ZDRTransformsSetScale(diffuseOf(materialIn(scene))->imageTransform, {4, 2, 1});
    ASSERT_TRUE(save(scene, folder / "scene.zdr"));
    text = describeFile(folder / "scene.zdr");
    for (const char* key : kKeys)
        EXPECT_TRUE(text->contains(key)) << key;

    auto loaded = loadFile(folder / "scene.zdr").scene;
    ASSERT_TRUE(loaded);
    EXPECT_EQ(ZDRSceneGetPlaybackSpeed(loaded), 0.5);
    ASSERT_TRUE(loaded->background && lightIn(loaded)->gobo);
    EXPECT_EQ(loaded->background->color, blue);
    ASSERT_TRUE(lightIn(loaded)->gobo->image);
    EXPECT_EQ(ZDRImageGetSize(lightIn(loaded)->gobo->image), (ZDRVector2{3, 2}));
    ZDREffectSlot* diffuse = diffuseOf(materialIn(loaded));
    EXPECT_EQ(diffuse->intensity, 0.25f);
    ASSERT_TRUE(diffuse->imageTransform);
    EXPECT_EQ(ZDRTransformsGetScale(diffuse->imageTransform), (ZDRVector3{4, 2, 1}));
}

TEST(ZDRSceneArchive, ReportsItsProgressAndCanBeStopped)
{
    TemporaryFolder folder;
    ASSERT_TRUE(save(makeFullScene().get(), folder / "scene.zdr"));
    auto data = HBFileRead(folder / "scene.zdr");
    auto envelope = HBCast<HBDictionary>(HBPropertyListCreateWithData(data));
    ASSERT_TRUE(envelope);
    EXPECT_EQ(envelope->get<HBString>("version"_hb)->text(), "0.12");
    EXPECT_EQ(envelope->get<HBString>("readerMinimumRequiredVersion"_hb)->text(), "0.11");

    auto good = loadFile(folder / "scene.zdr");
    std::vector<LoadReport> expected{{0, 4, 0}, {0.2f, 12, 0}, {0.4f, 12, 0}, {0.5f, 12, 0},
        {0.6f, 12, 0}, {0.9f, 12, 0}, {1, 16, 0}};
    EXPECT_EQ(good.reports, expected);
    // Stops at each step in turn, the last one included: even at progress 1 no scene may come out,
    // and the library must have let go of its dictionary.
    for (const LoadReport& report : expected) {
        auto stopped = loadFile(folder / "scene.zdr", nullptr, report.progress);
        EXPECT_EQ(stopped.scene, nullptr);
        EXPECT_EQ(ZDRSceneSourceGetLibrary(stopped.source)->serializedDictionary, nullptr);
    }
}

namespace {

// Two version texts to write over those of an archive, and whether it is then expected to load.
struct VersionCase {
    const char *version, *needed;
    bool isRead;
};

} // namespace

TEST(ZDRSceneArchive, ReadsTheVersionsItKnows)
{
    TemporaryFolder folder;
    ASSERT_TRUE(save(makeFullScene().get(), folder / "scene.zdr"));
    auto data = HBFileRead(folder / "scene.zdr");
    // Versions count part by part: 0.10 comes after 0.9, though as a decimal number it would be
    // smaller. 0.10 and 0.11 are read, while 0.9 is too old and 0.13 asks for a later reader.
    for (auto [version, needed, isRead] :
        {VersionCase{"0.9", "0.9", false}, VersionCase{"0.10", "0.10", true},
            VersionCase{"0.11", "0.11", true}, VersionCase{"0.13", "0.13", false}}) {
        // Parses the data anew in each round and changes just the two texts, so nothing else can
        // be the reason for a refusal.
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

TEST(ZDRSceneArchive, KeepsAnimationsOnTheirNodes)
{
    TemporaryFolder folder;
    auto scene = makeFullScene();
    animate(findNode(scene, "b"));
    EXPECT_NEAR(xAt(scene, "b", 0.25), 5, 1e-6);
    ASSERT_TRUE(save(scene, folder / "animated.zdr"));
    auto loaded = loadFile(folder / "animated.zdr").scene;
    ASSERT_TRUE(loaded);
    EXPECT_NEAR(xAt(loaded, "b", 0.25), 5, 1e-6);
    // The animation must not have slid to the root, whose x stays 0.
    EXPECT_EQ(findNode(loaded, "root")->transforms->matrix.m[12], 0);
}

// So a new one takes the place of the one that was loaded, and that on another node stays.
TEST(ZDRSceneArchive, KeepsAnimationsUnderTheirKeys)
{
    TemporaryFolder folder;
    auto scene = makeFullScene();
    animate(findNode(scene, "b"));
    animate(findNode(scene, "c"));
    ASSERT_TRUE(save(scene, folder / "first.zdr"));
    auto second = loadFile(folder / "first.zdr").scene;
    ASSERT_TRUE(second);
    // animate() uses the same key for x and y, so this animation replaces the loaded one on c,
    // while b keeps its own.
    animate(findNode(second, "c"), "position.y"_hb);
    ASSERT_TRUE(save(second, folder / "second.zdr"));
    auto third = loadFile(folder / "second.zdr").scene;
    ASSERT_TRUE(third);
    EXPECT_NEAR(xAt(third, "b", 0.25), 5, 1e-6);
    EXPECT_EQ(xAt(third, "c", 0.25), 0);
    // Depends on the xAt() above, which has moved the scene to 0.25.
    EXPECT_NEAR(findNode(third, "c")->transforms->matrix.m[13], 5, 1e-6);
}

// Copies share the ID of their original, and applications give loaded nodes IDs of their own.
// Saving changes neither, so it can be done again.
TEST(ZDRSceneArchive, KeepsAnimationsOnCopiedAndRenamedNodes)
{
    TemporaryFolder folder;
    auto scene = makeFullScene();
    animate(findNode(scene, "b"));
    ASSERT_TRUE(save(scene, folder / "scene.zdr"));
    scene = loadFile(folder / "scene.zdr").scene;
    ASSERT_TRUE(scene);
    ZDRNode* original = findNode(scene, "b");
    // The copy brings the animation along. It gets a name of its own so that findNode() can tell
    // it from the original.
    auto copy = ZDRNodeCreateCopy(original, true);
    ZDRNodeSetName(copy, "copy"_hb);
    ZDRNodeInsertChildNodeAtIndex(ZDRSceneGetRootNode(scene), copy, 0);
    // The first round leaves both nodes with the same ID, so the file needs another way to tell
    // their animations apart. After a save the node must still have the ID it was given, as the
    // next round goes on with the same scene.
    for (HBString* identifier : {ZDRNodeGetID(original), "hero"_hb, ""_hb}) {
        ZDRNodeSetID(original, identifier);
        ASSERT_TRUE(save(scene, folder / "scene.zdr"));
        EXPECT_TRUE(HBEqual(ZDRNodeGetID(original), identifier));
        auto loaded = loadFile(folder / "scene.zdr").scene;
        ASSERT_TRUE(loaded);
        EXPECT_NEAR(xAt(loaded, "b", 0.25), 5, 1e-6);
        EXPECT_NEAR(xAt(loaded, "copy", 0.25), 5, 1e-6);
    }
}

// Moves the animation under the key "move" from the node into a new group, so animate() has to
// come first. The channel is fetched before the key is removed, and it must be removed, or it
// would play beside the group. Putting the group on a node is left to the caller.
static HBRef<ZDRAnimationGroup> takeIntoGroup(ZDRNode* node, HBString* name)
{
    auto group = ZDRAnimationGroupCreate();
    ZDRAnimationSetName(group, name);
    ZDRAnimationSetDuration(group, 1);
    ZDRAnimationSetIsSceneTimeBased(group, true);
    ZDRAnimationGroupAppendAnimationChannel(
        group, ZDREntityGetAnimations(node)->get<ZDRAnimationChannel>("move"_hb));
    ZDREntityRemoveAnimationForKey(node, "move"_hb);
    return group;
}

TEST(ZDRSceneArchive, KeepsAnimationsWhereNamesAndIDsAreTheSame)
{
    TemporaryFolder folder;
    auto scene = makeFullScene();
    ZDRNode* node = findNode(scene, "b");
    ZDRNodeSetGeometry(node, makeGeometry().get());
    // Node and geometry get the same ID, and both groups below the same name, so neither is enough
    // to tell entries apart. If one group took the place of the other, x or y would stay still.
    ZDRNodeSetID(node, "ship"_hb);
    ZDREntitySetID(ZDRNodeGetGeometry(node), "ship"_hb);
    for (HBString* path : {"position.x"_hb, "position.y"_hb}) {
        animate(node, path);
        ZDREntityAddAnimationForKey(node, takeIntoGroup(node, "sail"_hb).get(), nullptr, path);
    }
    ASSERT_TRUE(save(scene, folder / "scene.zdr"));
    auto loaded = loadFile(folder / "scene.zdr").scene;
    ASSERT_TRUE(loaded);
    EXPECT_NEAR(xAt(loaded, "b", 0.25), 5, 1e-6);
    EXPECT_NEAR(findNode(loaded, "b")->transforms->matrix.m[13], 5, 1e-6);
}

// Archives hold no animations without values, and whole numbers of repetitions.
TEST(ZDRSceneArchive, KeepsTheKeyframesOfAMixedGroup)
{
    TemporaryFolder folder;
    auto scene = makeFullScene();
    ZDRNode* node = findNode(scene, "b");
    animate(node);
    auto group = ZDRAnimationGroupCreate();
    ZDRAnimationSetDuration(group, 1);
    ZDRAnimationSetIsSceneTimeBased(group, true);
    // An animation without values for alpha. It stands first in the group, so the keyframes behind
    // it would be lost if saving stopped there.
    auto simple = ZDRCreateAnimationChannelWithObjectAndPath(node, "alpha"_hb);
    ZDRAnimationChannelSetAnimation(simple, ZDRSimpleAnimationCreate().get());
    ZDRAnimationGroupAppendAnimationChannel(group, simple);
    ZDRAnimationGroupAppendAnimationChannel(
        group, ZDREntityGetAnimations(node)->get<ZDRAnimationChannel>("move"_hb));
    // Takes the key from the plain animation, which from now on plays as part of the group.
    ZDREntityAddAnimationForKey(node, group, nullptr, "move"_hb);
    ASSERT_TRUE(save(scene, folder / "scene.zdr"));

    auto loaded = loadFile(folder / "scene.zdr");
    ASSERT_TRUE(loaded.scene);
    EXPECT_NEAR(xAt(loaded.scene, "b", 0.25), 5, 1e-6);
    auto groups = ZDRLibraryCopyEntriesWithKind(
        ZDRSceneSourceGetLibrary(loaded.source), ZDRAnimationGroupGetTypeID());
    auto channels = groups->at<ZDRAnimationGroup>(0)->channels;
    // The simple animation is gone, and the keyframes have moved up to index 0.
    ASSERT_EQ(channels->count(), 1);
    EXPECT_EQ(ZDRAnimationGetRepeatCount(channels->at<ZDRAnimationChannel>(0)->animation), 2);
}

TEST(ZDRSceneArchive, SavesWhatTheApplicationHasSetWhileItIsAnimated)
{
    TemporaryFolder folder;
    auto scene = makeFullScene();
    ZDRNode* node = findNode(scene, "b");
    // Taken before the animation runs, because xAt() writes the animated position into the same
    // matrix.
    double x = node->transforms->matrix.m[12];
    animate(node);
    EXPECT_NEAR(xAt(scene, "b", 0.25), 5, 1e-6);
    ASSERT_TRUE(save(scene, folder / "animated.zdr"));
    // Saving must write x to the file without putting it back on the node, which goes on showing
    // the animated position.
    EXPECT_NEAR(node->transforms->matrix.m[12], 5, 1e-6);
    auto loaded = loadFile(folder / "animated.zdr").scene;
    ASSERT_TRUE(loaded);
    EXPECT_EQ(findNode(loaded, "b")->transforms->matrix.m[12], x);
}

// The library knows a group inside another one as an entry of its own, too.
TEST(ZDRSceneArchive, PlaysAGroupInsideAnotherOnce)
{
    TemporaryFolder folder;
    auto scene = makeFullScene();
    ZDRNode* node = findNode(scene, "b");
    animate(node);
    auto channel = ZDREntityGetAnimations(node)->get<ZDRAnimationChannel>("move"_hb);
    // Additive, so that playing twice adds the offset twice and shows in x. A plain animation
    // would set the same value again and hide it.
    ZDRAnimationSetAdditive(ZDRAnimationChannelGetAnimation(channel), true);
    auto inner = ZDRAnimationGroupCreate(), outer = ZDRAnimationGroupCreate();
    for (ZDRAnimation* group : {inner.get(), outer.get()}) {
        ZDRAnimationSetDuration(group, 1);
        ZDRAnimationSetIsSceneTimeBased(group, true);
    }
    ZDRAnimationGroupAppendAnimationChannel(inner, channel);
    ZDRAnimationGroupAppendSubGroup(outer, inner);
    // Replaces the plain animation under its key, which would otherwise add its offset to that of
    // the groups.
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
    // Goes in front of A. If names were handed out by place, C would now get the one that A got in
    // the first reading, and the animation could land on C.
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
    ASSERT_TRUE(save(makeFullScene().get(), folder / "first.zdr"));
    auto second = loadFile(folder / "first.zdr").scene;
    ASSERT_TRUE(second);
    // Another node shares this geometry, so it stays in the file, but c must not get it back.
    ZDRNodeSetGeometry(findNode(second, "c"), nullptr);
    ASSERT_TRUE(save(second, folder / "second.zdr"));
    auto third = loadFile(folder / "second.zdr").scene;
    ASSERT_TRUE(third);
    EXPECT_EQ(ZDRNodeGetGeometry(findNode(third, "c")), nullptr);
    EXPECT_TRUE(ZDRNodeGetGeometry(findNode(third, "\u00e9")));
}

TEST(ZDRSceneArchive, BringsNoGizmoBackThroughTheLibraryOfItsSource)
{
    TemporaryFolder folder;
    ASSERT_TRUE(save(makeFullScene().get(), folder / "first.zdr"));
    auto first = loadFile(folder / "first.zdr");
    ASSERT_TRUE(first.scene);
    ZDRNodeSetIsGizmo(findNode(first.scene, "a"), true);
    // This library comes from reading the file while a was an ordinary node. Handing it over must
    // bring back neither a nor its child b.
    auto options =
        HBDictionaryCreate({{kZDRIOSerializationLibrary, ZDRSceneSourceGetLibrary(first.source)}});
    ASSERT_TRUE(save(first.scene, folder / "second.zdr", options));
    auto second = loadFile(folder / "second.zdr").scene;
    ASSERT_TRUE(second);
    EXPECT_EQ(describeTree(ZDRSceneGetRootNode(second)), "root(\u00e9 c camera light)");
}

TEST(ZDRSceneArchive, HoldsNodesThatReferToEachOther)
{
    TemporaryFolder folder;
    auto scene = makeFullScene();
    ZDRNode *a = findNode(scene, "a"), *b = findNode(scene, "b");
    ZDREntitySetValueForKey(a, "next"_hb, b);
    ZDREntitySetValueForKey(b, "next"_hb, a);
    // Keeps the result for later: ASSERT_TRUE would leave the test at once, with a and b still
    // holding each other.
    bool isSaved = save(scene, folder / "scene.zdr");
    ZDREntitySetValueForKey(b, "next"_hb, nullptr); // or they would keep each other
    ASSERT_TRUE(isSaved);
    expectScene(loadFile(folder / "scene.zdr").scene.get());
}

// Failures

TEST(ZDRSceneArchive, SaysWhyNothingWasLoaded)
{
    TemporaryFolder folder;
    // Has to run before the files below are written, while none of the three names exists.
    for (const char* name : {"x.zdr", "x.dae", "x.obj"}) {
        auto missing = loadFile(folder / name);
        EXPECT_EQ(missing.scene, nullptr);
        ASSERT_FALSE(missing.reports.empty()) << name;
        EXPECT_EQ(missing.reports[0].code, 2) << name;
    }
    // Now the files are there but hold no scene, which gives -5 and not the 2 of a missing file.
    folder.write("x.dae", "<COLLADA/>");
    folder.write("x.zdr", "no archive");
    EXPECT_EQ(loadFile(folder / "x.dae").reports.back(), (LoadReport{1, -1, -5}));
    EXPECT_EQ(loadFile(folder / "x.zdr").reports.back(), (LoadReport{0, -1, -5}));
    EXPECT_TRUE(load(ZDRSceneSourceCreate()).reports.empty());
}

TEST(ZDRSceneArchive, WritesNothingForAURLOnTheWeb)
{
    TemporaryFolder folder;
    // The path of the temporary folder becomes the path of the URL. A writer that looked at the
    // path and not at the scheme would put the file there, and the folder would not stay empty.
    auto url = HBURLCreate("http://127.0.0.1:1" + folder / "scene.zdr");
    auto scene = makeFullScene();
    LogLines log;
    {
        ZDREntityLockScene lock(scene);
        EXPECT_FALSE(ZDRIOWriteSceneToURL(url, scene, nullptr, nullptr));
    }
    EXPECT_TRUE(std::filesystem::is_empty(folder.path));
    // Written after the check for an empty folder. The file does exist under the path of the URL
    // and still must not be read, which gives -6 and not the -5 of a file without a scene.
    folder.write("x.dae", "<COLLADA/>");
    auto web = load(
        ZDRSceneSourceCreateWithURL(HBURLCreate("http://127.0.0.1:1" + folder / "x.dae").get()));
    EXPECT_EQ(web.reports, (std::vector<LoadReport>{{1, -1, -6}}));
}

TEST(ZDRSceneArchive, LeavesTheOldFileWhenASaveFails)
{
    TemporaryFolder folder;
    auto scene = makeFullScene();
    ASSERT_TRUE(save(scene, folder / "scene.zdr"));
    auto before = HBFileRead(folder / "scene.zdr");
    // The signal for a file that grows past the limit would end the process. Ignored, it lets the
    // write fail with an error instead.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit old, small;
    getrlimit(RLIMIT_FSIZE, &old);
    // Lowers just the soft limit, to 100 bytes. The hard one stays as it is, since an ordinary
    // process could not raise it again.
    small = {100, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    LogLines log;
    EXPECT_FALSE(save(scene, folder / "scene.zdr"));
    // Restored before the checks, since the limit holds for whatever file the process writes.
    setrlimit(RLIMIT_FSIZE, &old);
    EXPECT_TRUE(HBEqual(before, HBFileRead(folder / "scene.zdr").get()));
    // One entry is the old file, with no half-written one beside it.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path), {}), 1);
}

TEST(ZDRSceneArchive, RefusesATreeThatNoReaderTakes)
{
    TemporaryFolder folder;
    auto scene = ZDRSceneCreate();
    auto root = makeNode(nullptr, "root");
    HBRef<ZDRNode> last = root;
    // With the root this makes 1025 levels, one more than the tree that is accepted below. In the
    // end last is the deepest node.
    for (int i = 0; i < 1024; i++)
        last = makeNode(last, "n");
    ZDRSceneSetRootNode(scene, root);
    EXPECT_FALSE(save(scene, folder / "deep.zdr"));
    // Cuts off the deepest node. The 1024 levels that are left have to be written and also read.
    ZDRNodeRemoveFromParentNode(last);
    EXPECT_TRUE(save(scene, folder / "deep.zdr"));
    EXPECT_TRUE(loadFile(folder / "deep.zdr").scene);
}
