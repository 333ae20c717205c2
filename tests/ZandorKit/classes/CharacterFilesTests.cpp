// Characters in scene files.

#include "DamagedLists.h"
#include "Host/Base/HBFile.h"
#include "Host/Base/HBPropertyList.h"
#include "LogLines.h"
#include "TemporaryFolder.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Controllers/CharacterFixtures.h"

// Sends skinned and morphed strips through scene files and checks that a loaded scene draws the
// same PNGs as the one it came from. The scene is built and flushed first, then drawn at scene
// times 0 and 0.5, written, read back and drawn again with the same renderer, so that the encoded
// pictures can be compared byte by byte. Counting vertices catches geometry that got lost or
// doubled without a trace in the pictures. Damaged files take the same path of loading, drawing
// and writing, and the last test checks which controllers a loaded scene still has.
static const auto kArchive = HBDictionaryCreate({{VORSceneSourceFormat, VORSceneSourceFormatZDR}});

// The strip moved down, as a shape to blend with.
static HBRef<VORGeometry> makeLowerStrip()
{
    auto lower = makeStrip();
    ZDRMesh* mesh = ZDRGeometryGetMesh(lower.node->geometry);
    // The sources have to be mutable while the writer changes them, and become immutable again
    // before the geometry is handed out.
    ZDRMeshMakeSourcesMutable(mesh);
    // Reader and writer go over the same vertices. That works in place because index i is read
    // before it is written and no step looks at another index. A vertex at y = 1 ends up at y =
    // -1.
    ZDRVertexReader from(ZDRMeshGetVertices(mesh));
    ZDRVertexWriter to(ZDRMeshGetVertices(mesh));
    for (int64_t i = 0; i < from.count(); i++)
        to.set(i, from.vector3(i) - ZDRVector3{0, 2, 0});
    ZDRMeshMakeSourcesImmutable(mesh);
    return VORGeometry::geometryWithGeometryRef(lower.node->geometry);
}

// A strip on its joints; a copy without a skeleton of its own, which goes down in a second of the
// scene's time; and one with joints of its own.
static HBRef<VORScene> makeCharacters()
{
    Character strip = makeStrip();
    for (size_t i = 0; i < strip.joints.size(); i++)
        ZDRNodeSetName(strip.joints[i], HBStringCreate("joint" + std::to_string(i)).get());
    auto scene = VORScene::sceneWithSceneRef(makeScene({strip.node, strip.skeleton}).get());
    auto node = VORNode::nodeWithNodeRef(strip.node);
    node->setName("strip"_hb);
    auto copy = node->clone();
    EXPECT_EQ(copy->skinner()->skeleton(), nullptr);
    auto morpher = VORMorpher::morpher();
    morpher->setTargets({makeLowerStrip()});
    copy->setMorpher(morpher);
    scene->rootNode()->addChildNode(copy);
    // The weight of the only target goes from 0.5 at scene time 0 to 1.0 at 1, so the two times
    // that draw uses show different shapes. With the scene's time base it depends on the
    // renderer's time alone and not on the clock, without which pictures from two moments could
    // not be compared.
    auto animation = HCKeyframeAnimationCreate("weights[0]"_hb);
    animation->values = {HBNumberCreate(0.5), HBNumberCreate(1.0)};
    animation->duration = 1;
    animation->usesSceneTimeBase = true;
    morpher->addAnimation(animation, "lower"_hb);

    auto skeleton = VORNode::nodeWithNodeRef(strip.skeleton)->clone();
    skeleton->setPosition({0, -5, 0});
    auto twin = node->clone();
    // The twin gets the cloned skeleton, which stands 5 lower, so a file that bound both strips to
    // one skeleton would draw the twin in the wrong place.
    twin->skinner()->setSkeleton(skeleton);
    scene->rootNode()->addChildNode(skeleton);
    scene->rootNode()->addChildNode(twin);
    VORTransaction::flush();
    return scene;
}

static std::vector<HBRef<HBData>> draw(
    const HBRef<VORRenderer>& renderer, const HBRef<VORScene>& scene)
{
    renderer->setScene(scene);
    std::vector<HBRef<HBData>> pictures;
    for (double time : {0., 0.5}) {
        renderer->setCurrentTime(time);
        auto picture = renderer->copySnapshotWithSize({64, 64});
        // A snapshot that fails leaves a null entry, so the result has two entries in either case
        // and callers may index 0 and 1.
        pictures.push_back(picture ? HGImageCopyEncoded(picture, HGFileFormat::PNG) : nullptr);
    }
    return pictures;
}

static int64_t countVertices(const HBRef<VORScene>& scene)
{
    int64_t count = 0;
    // Adds up the first vertex source of every geometry found, so each of these needs at least one
    // such source. A geometry that two nodes share counts twice.
    for (VORNode* node : scene->rootNode()->childNodesWithAttribute(VORGeometry::kClass, true))
        count += node->geometry()
                     ->geometrySourcesForSemantic(VORGeometrySourceSemanticVertex)
                     .at(0)
                     ->vectorCount();
    return count;
}

TEST(CharacterFiles, BringBackTheSamePictures)
{
    TemporaryFolder folder;
    auto scene = makeCharacters();
    auto renderer = VORRenderer::offscreenRendererWithSize({64, 64});
    auto pictures = draw(renderer, scene);
    // If both pictures were the same, a file that lost the animation would pass the comparisons
    // below.
    EXPECT_FALSE(HBEqual(pictures[0], pictures[1]));
    for (auto format : {VORSceneSourceFormatZDR, VORSceneSourceFormatCOLLADA}) {
        // No options are passed when writing here, so the extension of the URL is all that tells
        // the writer which format is meant.
        auto url =
            HBURLCreateWithFileSystemPath(folder / ("strips." + std::string(format->text())));
        ASSERT_TRUE(scene->writeToURL(url));
        auto loaded = VORScene::sceneWithURL(url);
        ASSERT_TRUE(loaded);
        auto again = draw(renderer, loaded);
        EXPECT_TRUE(HBEqual(again[0], pictures[0])) << format->text();
        EXPECT_TRUE(HBEqual(again[1], pictures[1])) << format->text();
        EXPECT_EQ(countVertices(loaded), countVertices(scene));
    }
}

TEST(CharacterFiles, BringAlongASkeletonFromOutsideTheScene)
{
    TemporaryFolder folder;
    auto url = HBURLCreateWithFileSystemPath(folder / "strip.zdr");
    Character strip = makeStrip();
    auto elsewhere = ZDRNodeCreate(); // the rest of a character that has been taken apart
    ZDRNodeAddChildNode(elsewhere, strip.skeleton);
    // The parent outside the scene is moved as well as the skeleton and a joint. The picture comes
    // back only if the file accounts for the parent's offset too, although the parent is no part
    // of the scene.
    moveTo(elsewhere, {0, -2, 0});
    moveTo(strip.skeleton, {0, -2, 0});
    moveTo(strip.joints[10], {0, 0.5, 0});
    auto scene = VORScene::sceneWithSceneRef(makeScene({strip.node}).get());
    auto renderer = VORRenderer::offscreenRendererWithSize({64, 64});
    auto pictures = draw(renderer, scene);
    ASSERT_TRUE(scene->writeToURL(url, kArchive));
    EXPECT_TRUE(HBEqual(draw(renderer, VORScene::sceneWithURL(url))[0], pictures[0]));
}

// Each is an error or a scene, and a scene can be drawn, played and saved.
TEST(CharacterFiles, DoNoHarmWhenTheyAreDamaged)
{
    LogLines log;
    // A fixed seed repeats the same damage in each run, so that a failure can be looked into.
    std::mt19937 random{22};
    TemporaryFolder folder;
    auto url = HBURLCreateWithFileSystemPath(folder / "strips.zdr");
    ASSERT_TRUE(makeCharacters()->writeToURL(url, kArchive));
    // The whole file is kept in memory because use writes each scene that still loads over the
    // file at url.
    auto whole = HBFileRead(folder / "strips.zdr");
    auto renderer = VORRenderer::offscreenRendererWithSize({64, 64});
    int sceneCount = 0;
    auto use = [&](const HBRef<HBData>& damaged) {
        auto source = damaged ? VORSceneSource::sceneSourceWithData(damaged) : nullptr;
        auto scene = source ? source->sceneWithOptions() : nullptr;
        if (!scene)
            return;
        sceneCount++;
        draw(renderer, scene);
        scene->writeToURL(url, kArchive);
    };
    for (int i = 0; i < 500; i++)
        use(damageBytes(whole, random));
    // Counts only the 500 files with damaged bytes. More than 50 of them have to load, or the test
    // would say little about drawing and saving such scenes.
    EXPECT_GT(sceneCount, 50);
    // The second kind of damage swaps values inside the property list. The result is encoded
    // properly again, so it gets past the reader of the list and reaches the code that interprets
    // the values.
    auto tree = HBPropertyListCreateWithData(whole);
    for (int i = 0; i < 100; i++) {
        auto damaged = damage(tree, [&](HBObject* value) -> std::optional<HBRef<HBObject>> {
            // An empty optional keeps the value. About one value in 1000 gets a substitute.
            if (random() % 1000)
                return {};
            auto others = substitutesFor(value);
            return others[random() % others.size()];
        });
        use(HBPropertyListCreateData(damaged));
    }
}

TEST(CharacterFiles, LeaveOutControllersThatCannotWork)
{
    LogLines log;
    TemporaryFolder folder;
    auto url = HBURLCreateWithFileSystemPath(folder / "odd.zdr");
    Character strip = makeStrip();
    auto scene = VORScene::sceneWithSceneRef(makeScene({strip.node, strip.skeleton}).get());
    auto node = VORNode::nodeWithNodeRef(strip.node);
    node->setName("unfit"_hb);
    node->setGeometry(VORSphere::sphereWithRadius(1)); // of more vertices than the skin knows
    auto add = [&](HBString* name, const HBArrayOf<VORGeometry>& targets) {
        auto face = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(1, 1));
        face->setName(name);
        face->setMorpher(VORMorpher::morpher());
        face->morpher()->setTargets(targets);
        scene->rootNode()->addChildNode(face);
    };
    add("without targets"_hb, {});
    add("with an empty one"_hb, {VORGeometry::geometry()});
    VORTransaction::flush();
    ASSERT_TRUE(scene->writeToURL(url, kArchive));
    auto loaded = VORScene::sceneWithURL(url);
    ASSERT_TRUE(loaded);
    auto find = [&](HBString* name) { return loaded->rootNode()->childNodeWithName(name); };
    // The skin is left out but its node keeps the new geometry, so only the controller is given up
    // and not what it was to deform.
    EXPECT_FALSE(find("unfit"_hb)->skinner());
    EXPECT_TRUE(find("unfit"_hb)->geometry());
    EXPECT_FALSE(find("without targets"_hb)->morpher());
    // A target without vertices is no reason to drop the morpher; it comes back with its one
    // target.
    EXPECT_EQ(find("with an empty one"_hb)->morpher()->targets().count(), 1);
}
