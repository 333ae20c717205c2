/*
 * Checks how a scene holds its root node, answers names and key paths, refuses animations it has
 * no target for, and survives being written to a file and read again. Changes are made on the
 * model nodes, and VORTransaction::flush() carries them to the runtime before presentation nodes
 * or rendered pixels are looked at. LogLines collects what gets logged, so that a test can demand
 * silence or particular lines. The file tests write into a TemporaryFolder, open the result as a
 * second scene and compare that one.
 */
#include "NodeTrees.h"

#include "LogLines.h"
#include "PictureFiles.h"
#include "TemporaryFolder.h"
#include "ZandorRuntime/Core/ZDRImage.h"

#include <cstring>
#include <thread>

// Options that ask for the archive format outright, so the writer needn't go by the name of the
// file.
static const auto kArchive = HBDictionaryCreate({{VORSceneSourceFormat, VORSceneSourceFormatZDR}});

TEST(VORScene, HasARootFromTheStart)
{
    auto scene = VORScene::scene();
    auto root = scene->rootNode();
    ASSERT_TRUE(root);
    // Asking twice must give the same object, since callers compare nodes by identity and hang
    // children on what they got.
    EXPECT_EQ(scene->rootNode(), root);
    EXPECT_EQ(root->scene(), scene);
    // Going down to the runtime's reference and up again has to end at the same wrapper, not at a
    // second one for the same scene.
    EXPECT_EQ(VORScene::sceneWithSceneRef(scene->sceneRef().get()), scene);

    // A new root takes over the link to the scene, and the old one loses it in the same step,
    // without a flush.
    auto other = VORNode::node();
    scene->setRootNode(other);
    EXPECT_EQ(other->scene(), scene);
    EXPECT_EQ(root->scene(), nullptr);
}

// Also while this thread or another one has a transaction open.
TEST(VORScene, TakesARootThatWasInATreeAMomentAgo)
{
    enum { Outside, Inside, BesideAnother };
    for (auto way : {Outside, Inside, BesideAnother}) {
        LogLines log;
        auto scene = VORScene::scene();
        auto old = scene->rootNode();
        auto floor = VORNode::nodeWithGeometry(VORFloor::floor());
        auto tree = makeNode("tree"_hb, {floor});

        // The two threads take turns through this number: 0 until the other thread has changed
        // something inside its transaction, 1 while it holds that transaction open, 2 once it may
        // finish.
        std::atomic<int> step = 0;
        std::thread other;
        if (way == BesideAnother) {
            other = std::thread([&] {
                // The scope stays open across the wait below, so the main thread changes its tree
                // while this transaction is still pending.
                VORTransactionScope scope;
                VORNode::node()->setPosition({1, 0, 0});
                step = 1;
                step.notify_all();
                step.wait(1);
            });
            // Blocks until the number leaves 0. Without it the main thread could be done before
            // the other transaction has even begun.
            step.wait(0);
        }
        if (way == Inside)
            VORTransaction::begin();
        // The tree is still a child of the old root when it becomes the root itself, so
        // setRootNode has to take it out of there first. With these two calls swapped, nothing
        // would be left to detach.
        old->addChildNode(tree);
        scene->setRootNode(tree);
        if (way == Inside)
            VORTransaction::commit();
        if (way == BesideAnother) {
            // Releasing the other thread comes after the changes above, and joining it before the
            // flush makes sure that its transaction has ended by then.
            step = 2;
            step.notify_all();
            other.join();
            VORTransaction::flush();
        }

        EXPECT_EQ(scene->rootNode(), tree) << way;
        EXPECT_EQ(tree->scene(), scene) << way;
        EXPECT_EQ(floor->scene(), scene) << way;
        EXPECT_EQ(old->scene(), nullptr) << way;
        // The same is asked of the model nodes and of their presentation nodes: the link must be
        // gone from both ends, the child's parent as well as the parent's count.
        for (auto& [parent, child] :
            {std::pair(old, tree), {old->presentationNode(), tree->presentationNode()}}) {
            EXPECT_EQ(child->parentNode(), nullptr) << way;
            EXPECT_EQ(parent->countOfChildNodes(), 0) << way;
        }
        EXPECT_EQ(log.take(), std::vector<std::string>()) << way;
    }
}

// Constant lighting shows the plain colour without a light in the scene, so a pixel can be
// compared with an exact value.
static HBRef<VORNode> makeColoredCube(double size, const HBRef<HGColor>& color)
{
    auto cube = VORBox::boxWithWidth(size, size, size, 0);
    cube->firstMaterial()->setLightingModelName(VORLightingModelConstant);
    cube->firstMaterial()->diffuse()->setContents(color);
    return VORNode::nodeWithGeometry(cube);
}

// A camera looks along its negative z axis, so from z = 5 it faces a cube at the origin; the front
// of one with size 2 lies at z = 1.
static HBRef<VORNode> makeEye()
{
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 0, 5});
    return eye;
}

// What is in the middle of a picture of the scene.
static uint32_t middleOf(const HBRef<VORScene>& scene)
{
    // An odd size has a true middle: of the pixels 0 to 8 it is number 4, in both directions.
    auto renderer = VORRenderer::offscreenRendererWithSize({9, 9});
    renderer->setScene(scene);
    auto picture = renderer->copySnapshotWithSize({9, 9});
    uint32_t pixel;
    // Skips four rows and then four pixels of 4 bytes. Rows are counted by bytesPerRow because
    // they may be padded to more than 9 * 4 = 36 bytes.
    std::memcpy(&pixel, picture->bytes() + 4 * picture->layout.bytesPerRow + 4 * 4, 4);
    return pixel;
}

TEST(VORScene, GoesOnWithAnEmptyRootWhenItsOwnGoesElsewhere)
{
    // Pixels read as one 32-bit number, with alpha in the highest byte, then red, green and blue.
    static constexpr uint32_t kRed = 0xFFFF0000, kGreen = 0xFF00FF00;
    using Move = void (*)(const HBRef<VORNode>& root, const HBRef<VORScene>& world);
    // Three ways for a node to leave the scene whose root it is. The moves take the root of one
    // scene and the other scene, and don't tell the first scene about it.
    static const std::pair<const char*, Move> kWays[] = {
        {"below another root",
            [](auto& root, auto& world) { world->rootNode()->addChildNode(root); }},
        {"in the place of another node",
            [](auto& root, auto& world) {
                auto old = VORNode::node();
                world->rootNode()->addChildNode(old);
                world->rootNode()->replaceChildNode(old, root);
            }},
        {"as another root", [](auto& root, auto& world) { world->setRootNode(root); }},
    };
    for (auto& [way, move] : kWays) {
        // Three ways, inside or outside a transaction, with the first or a later root, make 12
        // rounds.
        for (bool isInTransaction : {false, true}) {
            for (bool isFirstRoot : {true, false}) {
                SCOPED_TRACE(HBFormat("%s, in a transaction: %d, the first root: %d", way,
                    isInTransaction, isFirstRoot));
                LogLines log;
                auto world = VORScene::scene(), model = VORScene::scene();
                if (isInTransaction)
                    VORTransaction::begin();
                // The root that a scene made for itself and one that was set later may be kept
                // differently, so both are moved away.
                if (!isFirstRoot)
                    model->setRootNode(VORNode::node());
                auto root = model->rootNode();
                root->addChildNode(makeColoredCube(2, HGColorCreate(1, 0, 0)));
                root->addChildNode(makeEye());
                move(root, world);

                // The replacement must be there at once, even while the transaction is still open,
                // and must not be the node that has just left.
                auto next = model->rootNode();
                ASSERT_NE(next, root);
                EXPECT_EQ(next->countOfChildNodes(), 0);
                // Filling the new root shows that it is really connected: if it weren't, the
                // picture of this scene below would lack the green cube.
                next->addChildNode(makeColoredCube(1, HGColorCreate(0, 1, 0)));
                next->addChildNode(makeEye());
                if (isInTransaction)
                    VORTransaction::commit();
                // Rendering looks at the runtime's side, so the changes have to arrive there
                // first.
                VORTransaction::flush();
                EXPECT_EQ(root->scene(), world);
                // Red went along with the old root and green stayed with the new one; a mix-up of
                // the two roots would swap the colours or lose one.
                EXPECT_EQ(middleOf(world), kRed);
                EXPECT_EQ(middleOf(model), kGreen);
                EXPECT_EQ(log.take(), std::vector<std::string>());
            }
        }
    }
}

TEST(VORScene, KeepsItsSpeedInStepWithTheFrameRate)
{
    auto scene = VORScene::scene();
    scene->setFrameRate(30);
    // Setting the rate through the attribute also scales the speed by new over old: 60 / 30 = 2.
    // The plain setter before it gives the old rate to compare with.
    scene->setAttribute(60, VORSceneFrameRateAttributeKey);
    EXPECT_EQ(scene->frameRate(), 60);
    EXPECT_EQ(scene->playbackSpeed(), 2);
    // From a rate of 0 there is no ratio to form, since 60 / 0 isn't finite, so the speed has to
    // stay at 2.
    scene->setFrameRate(0);
    scene->setAttribute(60, VORSceneFrameRateAttributeKey);
    EXPECT_EQ(scene->playbackSpeed(), 2);
    EXPECT_TRUE(
        HBEqual(scene->attributeForKey(VORSceneFrameRateAttributeKey), HBNumberCreate(60.0)));

    scene->setAttribute("harbour"_hb, "place"_hb);
    EXPECT_TRUE(HBEqual(scene->attributeForKey("place"_hb), "harbour"_hb));
    // Setting null removes the attribute, and reading it then gives null.
    scene->setAttribute(nullptr, "place"_hb);
    EXPECT_EQ(scene->attributeForKey("place"_hb), nullptr);
}

TEST(VORScene, KnowsItsNodesByName)
{
    auto scene = VORScene::scene();
    auto hook = makeNode("hook"_hb);
    scene->rootNode()->addChildNode(makeNode("arm"_hb, {hook}));
    // The first part of the path is looked up among the names in the whole tree, so the hook is
    // found although it hangs below the arm.
    scene->setValueForKeyPath(VORVector3{1, 2, 3}, "hook.position"_hb);
    EXPECT_EQ(hook->position(), (VORVector3{1, 2, 3}));
    EXPECT_THROW(scene->valueForKey("crane"_hb), HBException);

    // A target needs a node that exists and a property after it. So an unknown name gives null,
    // and so does the bare name of a node.
    std::pair<HBString*, HBRef<VORNode>> cases[] = {{"hook.position"_hb, hook},
        {"root.position"_hb, scene->rootNode()}, {"nodeNamed(hook).position"_hb, hook},
        {"crane.position"_hb, nullptr}, {"hook"_hb, nullptr}};
    for (auto& [path, node] : cases) {
        EXPECT_EQ(
            scene->animationTargetForKeyPath(path).object, node ? node->coreObject() : nullptr)
            << path->text();
    }
}

// Misspelt names, and values that only nodes have.
TEST(VORScene, RefusesToAnimateWhatItDoesntHave)
{
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(makeNode("door"_hb));
    auto layer = VORLayer::layer();
    layer->setScene(scene);
    // One path has a misspelt name, one names a property without its node, and others name a node
    // without a property.
    for (const char* path : {"dooor.position", "position", "root", "door", ""}) {
        LogLines log;
        scene->addAnimation(HCBasicAnimationCreate(HBStringCreate(path)));
        VORTransaction::flush();
        // The layer reaches the scene through its own "scene" key, so its message must quote the
        // whole path, prefix included, and not just the part that failed.
        auto layerPath = HBStringCreate(HBFormat("scene.%s", path));
        layer->addAnimation(HCBasicAnimationCreate(layerPath), "key"_hb);
        auto lines = log.take();
        // Asserted rather than expected, because the checks below index both lines: the first from
        // the scene, the second from the layer.
        ASSERT_EQ(lines.size(), 2u) << path;
        EXPECT_TRUE(lines[0].starts_with(
            HBFormat("[VORKit ERROR] %s is not an animatable path (from ", path)))
            << lines[0];
        EXPECT_TRUE(lines[1].starts_with(
            HBFormat("[VORKit ERROR] %@ is not an animatable path (from ", layerPath)))
            << lines[1];
    }
}

TEST(VORScene, SaysThatThereIsNothingToAnimate)
{
    LogLines log;
    auto scene = VORScene::scene();
    // First an animation without a node to run on, then a node without an animation. Each call is
    // to log one line and go on.
    scene->addSceneAnimation(HCBasicAnimationCreate("position"_hb), "key"_hb, nullptr);
    scene->addSceneAnimation(nullptr, "key"_hb, scene->rootNode());
    EXPECT_EQ(log.take().size(), 2u);
}

TEST(VORScene, ComesBackFromAFileAsItWasSet)
{
    TemporaryFolder folder;
    auto file = HBURLCreateWithFileSystemPath(folder / "crane.zdr");
    {
        auto scene = VORScene::scene();
        auto hook = makeNode("hook"_hb);
        // With a pivot the node's origin lands elsewhere than its position. That makes a pivot
        // lost in the file show up in the numbers below.
        hook->setPivot(translation(1, 0, 0));
        scene->rootNode()->addChildNode(hook);
        {
            AnimatedTransaction transaction; // it is on its way while the file is written
            // The file must hold the values set here, not those that happen to be on screen when
            // it is written.
            hook->setRotation({0, 0, 1, std::numbers::pi / 2});
            hook->setPosition({5, 0, 0});
        }
        std::vector<float> progress;
        EXPECT_TRUE(scene->writeToURL(file, kArchive, nullptr,
            [&](float done, HBError*, bool*) { progress.push_back(done); }));
        ASSERT_FALSE(progress.empty());
        // Whatever steps were reported in between, the last one has to say that the work is
        // complete.
        EXPECT_EQ(progress.back(), 1);
    }
    auto scene = VORScene::sceneWithURL(file);
    ASSERT_TRUE(scene);
    auto hook = scene->rootNode()->childNodeWithName("hook"_hb);
    ASSERT_TRUE(hook);
    // The pivot first takes the origin to (-1, 0, 0), the quarter turn about z takes that to (0,
    // -1, 0), and the position adds 5 to x, which gives (5, -1, 0).
    expectNear(hook->convertPositionToNode({0, 0, 0}, nullptr), {5, -1, 0});
    // Moves on from the position as read, not from an assumed 5, so the result must shift by
    // exactly 1 in x.
    VORVector3 position = hook->position();
    hook->setPosition({position.x + 1, position.y, position.z});
    VORTransaction::flush();
    for (const auto& shown : {hook, hook->presentationNode()})
        expectNear(shown->convertPositionToNode({0, 0, 0}, nullptr), {6, -1, 0});
}

// Scaled to 1 again, they stand as before.
TEST(VORScene, KeepsFlatAndMirroredNodesInFiles)
{
    // A matrix alone can't bring these back: a scale of 0 wipes out the rotation along that axis,
    // and (-1, -1, 1) looks just like a half turn about z. The scale has to survive as its own
    // value.
    const std::pair<HBString*, VORVector3> cases[] = {{VORSceneSourceFormatZDR, {0, 0, 0}},
        {VORSceneSourceFormatZDR, {2, 0, 2}}, {VORSceneSourceFormatZDR, {-1, 1, 1}},
        {VORSceneSourceFormatZDR, {-1, -1, 1}}, {VORSceneSourceFormatCOLLADA, {2, 0, 2}}};
    TemporaryFolder folder;
    for (auto [format, scale] : cases) {
        auto file = HBURLCreateWithFileSystemPath(folder / "wing." + std::string(format->text()));
        auto scene = VORScene::scene();
        auto wing = makeNode("wing"_hb);
        wing->setRotation({0, 0, 1, std::numbers::pi / 2});
        wing->setScale(scale);
        scene->rootNode()->addChildNode(wing);
        auto options = HBDictionaryCreate({{VORSceneSourceFormat, format}});
        ASSERT_TRUE(scene->writeToURL(file, options, nullptr));
        auto opened = VORScene::sceneWithURL(file);
        ASSERT_TRUE(opened);
        wing = opened->rootNode()->childNodeWithName("wing"_hb);
        EXPECT_EQ(wing->scale(), scale);
        wing->setScale({1, 1, 1});
        VORTransaction::flush();
        for (const auto& shown : {wing, wing->presentationNode()}) {
            // With the scale at 1 a quarter turn about z takes (x, y) to (-y, x), so (2, 1) lands
            // on (-1, 2). A rotation lost in the file would leave the point at (2, 1).
            auto tip = shown->convertPositionToNode({2, 1, 0}, nullptr);
            EXPECT_LT(ZDRVector3Length(tip - VORVector3{-1, 2, 0}), 1e-6)
                << format->text() << scale.x;
        }
    }
}

TEST(VORScene, SavesWhatMovesOnItsClock)
{
    TemporaryFolder folder;
    auto file = HBURLCreateWithFileSystemPath(folder / "windmill.zdr");
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(makeNode("sail"_hb));
    auto turn = HCBasicAnimationCreate("position.x"_hb);
    // An end and a step without a start mean that it begins at 8 - 6 = 2. It runs to 8 in 4
    // seconds and, reversing, is back at 2 after 8.
    turn->toValue = HBNumberCreate(8);
    turn->byValue = HBNumberCreate(6);
    turn->duration = 4;
    turn->autoreverses = true;
    // Ties the animation to the time set on the renderer, so the moments below are exact and don't
    // depend on when the test runs.
    turn->usesSceneTimeBase = true;
    scene->rootNode()->childNodeWithName("sail"_hb)->addAnimation(turn);
    LogLines log;
    EXPECT_TRUE(scene->writeToURL(file));
    EXPECT_TRUE(log.take().empty());

    scene = VORScene::sceneWithURL(file);
    auto renderer = VORRenderer::offscreenRendererWithSize({16, 16});
    renderer->setScene(scene);
    auto sail = scene->rootNode()->childNodeWithName("sail"_hb);
    // At 1 it has done a quarter of the way, 2 + 6 / 4 = 3.5; at 4 it is at the end, 8; at 6 it is
    // halfway back, 5.
    for (auto [time, x] : {std::pair(1, 3.5), {4, 8}, {6, 5}}) {
        renderer->setCurrentTime(time);
        // Drawing a frame works out the animation for the time just set, so it has to come before
        // the presentation node is read.
        renderer->render();
        EXPECT_NEAR(sail->presentationNode()->position().x, x, 1e-6) << time;
    }
}

TEST(VORScene, SavesWhatTheOptionsOrTheNameSay)
{
    enum Format { Archive, Document };
    // A format in the options beats the extension, and the extension counts in capitals too. Where
    // neither says anything, the two functions differ: one writes an archive, the other a
    // document.
    const struct {
        const char* name;
        HBString* format;
        Format first, second; // of the two functions
    } cases[] = {
        {"a.dae", nullptr, Document, Document},
        {"a.zdr", nullptr, Archive, Archive},
        {"a.ZDR", nullptr, Archive, Archive},
        {"a", nullptr, Archive, Document},
        {"a.dae", VORSceneSourceFormatZDR, Archive, Archive},
        {"a.zdr", VORSceneSourceFormatCOLLADA, Document, Document},
        {"a", VORSceneSourceFormatCOLLADA, Document, Document},
        {"a", VORSceneSourceFormatZDR, Archive, Archive},
    };
    TemporaryFolder folder;
    for (const auto& [name, format, first, second] : cases) {
        auto url = HBURLCreateWithFileSystemPath(folder / name);
        auto options = format ? HBDictionaryCreate({{VORSceneSourceFormat, format}}) : nullptr;
        for (bool isSecond : {false, true}) {
            SCOPED_TRACE(HBFormat("%s %@ %d", name, format, isSecond));
            auto scene = VORScene::scene();
            scene->rootNode()->addChildNode(makeNode("hook"_hb));
            // The overload with a third argument is the second function of the table, the one
            // without it the first.
            ASSERT_TRUE(isSecond ? scene->writeToURL(url, options, nullptr)
                                 : scene->writeToURL(url, options));
            // A binary property list begins with these letters, which tells an archive from a
            // document whatever the file is called.
            bool isArchive = folder.read(name).starts_with("bplist");
            EXPECT_EQ(isArchive ? Archive : Document, isSecond ? second : first);
            if (format || first != second)
                continue; // then the name doesn't say it
            auto opened = VORScene::sceneWithURL(url);
            EXPECT_TRUE(opened && opened->rootNode()->childNodeWithName("hook"_hb));
        }
    }
}

// Written in one folder, and then moved to the pictures.
TEST(VORScene, NamesPicturesAsSeenFromItsDestination)
{
    for (HBString* format : {VORSceneSourceFormatZDR, VORSceneSourceFormatCOLLADA}) {
        TemporaryFolder folder;
        auto path = folder.write("there/pictures/tile.png", encodeBlackPicture("png", 8, 4));
        auto scene = VORScene::scene();
        auto plane = VORPlane::planeWithWidth(1, 1);
        plane->setFirstMaterial(
            VORMaterial::materialWithContents(HBURLCreateWithFileSystemPath(path)));
        scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(plane));
        // Names the place where the scene will lie later, next to the pictures folder. Seen from
        // there the picture is "pictures/tile.png"; seen from where the file is written it would
        // be "there/pictures/tile.png".
        auto destination = HBURLCreateWithFileSystemPath(folder / "there/scene");
        ASSERT_TRUE(scene->writeToURL(HBURLCreateWithFileSystemPath(folder / "scene"),
            HBDictionaryCreate({{VORSceneSourceFormat, format},
                {VORSceneExportDestinationURL, destination.get()}}),
            nullptr));
        // After this the absolute path of the picture leads nowhere, so it can be found just by a
        // path relative to the scene file.
        std::filesystem::rename(folder / "there", folder / "elsewhere");
        auto file = "elsewhere/scene." + std::string(format->text());
        std::filesystem::rename(folder / "scene", folder / file);
        auto read = VORScene::sceneWithURL(HBURLCreateWithFileSystemPath(folder / file));
        auto shown = read->rootNode()->childNodes().at(0)->geometry();
        auto slot = shown->firstMaterial()->diffuse()->effectSlot();
        ASSERT_TRUE(slot->image) << format->text();
        EXPECT_EQ(ZDRImageGetSize(slot->image), (ZDRVector2{8, 4})) << format->text();
    }
}

TEST(VORScene, SaysWhyThereIsNone)
{
    LogLines log;
    TemporaryFolder folder;
    HBRef<HBError> error;
    auto file = HBURLCreateWithFileSystemPath(folder.write("crane.zdr", "no scene"));
    EXPECT_EQ(VORScene::sceneWithURL(file, nullptr, &error), nullptr);
    EXPECT_TRUE(error);
    // Cleared so that the error of the first attempt can't pass for one of the second.
    error = nullptr;
    EXPECT_EQ(VORScene::sceneWithURL(nullptr, nullptr, &error), nullptr);
    EXPECT_TRUE(error);
    EXPECT_EQ(VORScene::sceneNamed("crane"_hb), nullptr);

    bool isDone = false;
    // Lies below a regular file, where no file can be made, so writing has to fail.
    auto below = HBURLCreateWithFileSystemPath(folder / "crane.zdr/crane.zdr");
    // Becomes true if completion is reported without an error, which mustn't happen for a file
    // that couldn't be written.
    EXPECT_FALSE(VORScene::scene()->writeToURL(below, kArchive, nullptr,
        [&](float done, HBError* failure, bool*) { isDone = done == 1 && !failure; }));
    EXPECT_FALSE(isDone);
}
