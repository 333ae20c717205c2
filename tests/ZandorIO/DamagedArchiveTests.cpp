/*
 * Saves one rich scene to bytes, damages these in three ways and loads the results. Most checks
 * are silent: a test passes when neither loading nor the work that use does with a loaded scene
 * crashes or hangs. The fixture is made anew for each test, so each starts from the same bytes and
 * the same random numbers.
 */
#include "ZandorIO/SceneFixtures.h"

#include "DamagedLists.h"
#include "Host/Base/HBPropertyList.h"
#include "Host/Graphics/HGImageWriter.h"
#include "LogLines.h"
#include "ZandorIO/ZDRIOHKZipFileArchive.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"

// Whatever loads must work without the source it came from.
static void use(Load loaded)
{
    // Only the scene is kept. Clearing the rest lets go of the source, so a scene that still reads
    // from it would fail below.
    HBRef<ZDRScene> scene = loaded.scene;
    loaded = {};
    if (!scene)
        return;
    ZDRNode* root = ZDRSceneGetRootNode(scene);
    ZDRAABB box;
    if (root)
        ZDRNodeApplyHierarchy(root, [&](ZDRNode* node) {
            ZDRNodeGetBoundingBox(node, true, &box);
            return 0;
        });
    // Runs the animations at their start, middle and end, since damaged keyframes may do harm only
    // when they are evaluated.
    for (double time : {0.0, 0.5, 1.0}) {
        ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(scene));
        ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(scene), 0, time);
    }
    // Saving visits parts of the scene that the steps above don't touch.
    TemporaryFolder folder;
    save(scene, folder / "again.zdr");
}

class DamagedArchive : public testing::Test {
protected:
    DamagedArchive()
    {
        auto scene = makeFullScene();
        animate(findNode(scene, "b"));
        ZDRGeometry* geometry = ZDRNodeGetGeometry(findNode(scene, "c"));
        // A real PNG is used in three places, so that damage also reaches the decoding of
        // pictures.
        auto bitmap = HGBitmapCreate(4, 4);
        auto picture = HGBitmapCopyEncoded(bitmap, HGFileFormat::PNG);
        auto image = ZDRImageCreateWithData(picture);
        ZDREffectSlotSetImage(diffuseOf(ZDRGeometryGetMaterialAtIndex(geometry, 0)), image);
        ZDREffectSlotSetImage(ZDRSceneGetBackgroundMap(scene, true), image);
        ZDREffectSlotSetImage(
            ZDRLightGetGobo(ZDRNodeGetLight(findNode(scene, "light")), true), image);
        ZDRGeometrySetMesh(
            geometry, ZDRMeshCreateCopyWithInterleavedSources(makeQuad().get()).get());
        // Pictures go into the file itself, which makes it complete without the folder. The folder
        // is gone when the constructor ends, so the bytes are read before that.
        auto options = HBDictionaryCreate({{kZDRIOSerializationKeepsReferencesToFiles, kHBFalse}});
        TemporaryFolder folder;
        EXPECT_TRUE(save(scene, folder / "scene.zdr", options));
        file = HBFileRead(folder / "scene.zdr");
    }

    LogLines log;
    // The fixed seed makes a failure come back in each run. One more draw changes all damage after
    // it.
    std::mt19937 random{7};
    HBRef<HBData> file;
};

TEST_F(DamagedArchive, DoesNoHarmWithOtherBytes)
{
    for (int i = 0; i < 150; i++)
        use(load(ZDRSceneSourceCreateWithData(damageBytes(file, random).get())));
}

TEST_F(DamagedArchive, DoesNoHarmInsideAZipFile)
{
    auto envelope = HBDictionaryCreateMutableCopy(
        HBCast<HBDictionary>(HBPropertyListCreateWithData(file)).get());
    envelope->set("zipped"_hb, kHBTrue);
    auto zipped = ZDRIOCreateZippedData(file);
    // Odd rounds damage the zipped bytes. Even rounds damage the content first and zip it
    // afterwards, so the checksum fits and the damage reaches the reader of the scene.
    for (int i = 0; i < 150; i++) {
        // A checksum finds out most of what happens to the zip file itself.
        auto body = i % 2 ? damageBytes(zipped, random)
                          : ZDRIOCreateZippedData(damageBytes(file, random).get());
        envelope->set("zippedData"_hb, body);
        use(load(ZDRSceneSourceCreateWithData(HBPropertyListCreateData(envelope).get())));
    }
}

TEST_F(DamagedArchive, DoesNoHarmWithSenselessValues)
{
    auto tree = HBPropertyListCreateWithData(file);
    // Each value is replaced with a chance of 1 in rarity, from 1 in 60 down to 1 in 359. Early
    // rounds have many faults at once; later ones have few, so loading gets further before it
    // meets one.
    for (uint32_t rarity = 60; rarity < 360; rarity++) {
        auto damaged = damage(tree, [&](HBObject* value) -> std::optional<HBRef<HBObject>> {
            if (random() % rarity)
                return {};
            auto others = substitutesFor(value);
            return others[random() % others.size()];
        });
        // A damaged tree may hold something that can't be written as a property list, and such a
        // round is skipped.
        if (auto data = HBPropertyListCreateData(damaged))
            use(load(ZDRSceneSourceCreateWithData(data)));
    }
}
