/*
 * Draws, animates, saves and replaces scenes that share one sphere, one plane and one morpher, and
 * checks that none of them is left with another scene's state. The fixture puts the shared objects
 * into two scenes, and the tests change them through transactions or explicit animations. Most
 * results are judged against what the application has set: either as a number, or as a picture of
 * a scene made from copies. Changes are flushed before scenes are drawn at chosen times, so that
 * an animation's start is known to lie before those times.
 */
#include "DrawingTurn.h"
#include "Host/Base/HBClock.h"
#include "Host/Base/HBQueue.h"
#include "TemporaryFolder.h"
#include "ZandorKit/Vorlane.h"

#include <chrono>
#include <gtest/gtest.h>
#include <random>
#include <thread>

// Gives an empty vector if there is no snapshot, which callers must tell apart from a picture.
static std::vector<uint8_t> takePicture(const HBRef<VORRenderer>& renderer)
{
    auto picture = renderer->copySnapshotWithSize({16, 16});
    return picture ? std::vector<uint8_t>(
               picture->bytes(), picture->bytes() + picture->layout.bytesPerRow * 16)
                   : std::vector<uint8_t>();
}

// The scenes have no lights of their own, so the shapes are lit by the default ones.
static HBRef<VORRenderer> makeRenderer(const HBRef<VORScene>& scene)
{
    auto renderer = VORRenderer::offscreenRendererWithSize({16, 16});
    renderer->setScene(scene);
    renderer->setAutoenablesDefaultLighting(true);
    return renderer;
}

namespace {

// Scenes that show the same shapes. The last one was the last to get them.
struct SharedObjects : testing::Test {
    HBRef<VORSphere> ball = VORSphere::sphereWithRadius(1);
    HBRef<VORPlane> sheet = VORPlane::planeWithWidth(1, 1);
    HBRef<VORMorpher> morpher = VORMorpher::morpher();
    HBRef<VORScene> scenes[2];

    SharedObjects()
    {
        morpher->setTargets({VORPlane::planeWithWidth(3, 2)});
        for (auto& scene : scenes)
            scene = makeScene();
        VORTransaction::flush();
    }

    // The ball's node is added first, and several tests rely on finding it as child 0. Each call
    // also attaches the shared shapes to one more scene.
    HBRef<VORScene> makeScene()
    {
        auto scene = VORScene::scene();
        auto left = VORNode::nodeWithGeometry(ball), right = VORNode::nodeWithGeometry(sheet);
        left->setPosition({-2, 0, 0});
        right->setPosition({2, 0, 0});
        right->setMorpher(morpher);
        auto eye = VORNode::node();
        eye->setCamera(VORCamera::camera());
        eye->setPosition({0, 0, 6});
        for (auto& node : {left, right, eye})
            scene->rootNode()->addChildNode(node);
        return scene;
    }

    // All that can be seen of them, in a moment or in some milliseconds.
    void change(std::mt19937& random, double duration)
    {
        // Gives 0.25, 0.5, 0.75 or 1. Zero is left out, so the ball keeps a size and no material
        // vanishes entirely.
        auto part = [&] { return double(random() % 4 + 1) / 4; };
        VORTransactionScope scope;
        VORTransaction::setAnimationDuration(duration);
        ball->setRadius(part());
        morpher->setWeightForTargetAtIndex(part(), 0);
        for (VORMaterial* material : {ball->firstMaterial().get(), sheet->firstMaterial().get()}) {
            material->diffuse()->setContents(HGColorCreate(part(), part(), part()));
            material->setTransparency(part());
            material->setLightingModelName(
                random() % 2 ? VORLightingModelBlinn : VORLightingModelConstant);
        }
    }

    // Compares a renderer that has lived through the changes with a fresh one that draws copies.
    // The copies start from the values the application has set, so an animated value that lingers
    // in the shared objects makes the pictures differ.
    void expectLastState(const HBRef<VORRenderer>& renderer)
    {
        // Ten seconds ahead is well past the end of the animations of at most one second that the
        // callers start.
        double later = HBClockNow() + 10;
        renderer->renderAtTime(later);
        renderer->renderAtTime(later);
        auto alone = makeSceneOfCopies();
        auto fresh = makeRenderer(alone);
        // Both renderers get the same time, so that the clock can't be what makes their pictures
        // differ.
        fresh->setSystemTime(later);
        renderer->setSystemTime(later);
        auto picture = takePicture(fresh);
        // Two failed snapshots would both be empty and would count as equal.
        ASSERT_FALSE(picture.empty());
        EXPECT_EQ(takePicture(renderer), picture);
    }

    // The same as the application has set it up, with shapes of its own.
    HBRef<VORScene> makeSceneOfCopies()
    {
        auto scene = makeScene();
        for (VORNode* node : scene->rootNode()->childNodes()) {
            // The eye has no geometry and nothing to copy.
            if (!node->geometry())
                continue;
            auto shape = node->geometry()->copy();
            // The material and the morpher are copied as well as the shape, so that the reference
            // isn't drawn with the very objects that other scenes have animated.
            shape->setFirstMaterial(shape->firstMaterial()->copy());
            node->setGeometry(shape);
            if (node->morpher())
                node->setMorpher(node->morpher()->copy());
        }
        VORTransaction::flush();
        return scene;
    }
};

} // namespace

// Nobody may draw the other scene, and it may end.
TEST_F(SharedObjects, ComeToRestInTheSceneThatIsDrawn)
{
    std::mt19937 random(std::random_device{}());
    HBRef<VORRenderer> renderers[] = {makeRenderer(scenes[0]), makeRenderer(scenes[1])};
    for (auto& renderer : renderers)
        renderer->render();
    int completionCount = 0;
    // Of the two renderers only number i draws in each round, and the turns alternate. The change
    // must come to rest there although the other scene isn't drawn, whether or not this scene was
    // the last to get the shapes.
    for (int i : {0, 1, 0, 1}) {
        VORTransaction::begin();
        VORTransaction::setCompletionBlock([&] { completionCount++; });
        change(random, 1);
        VORTransaction::commit();
        // The comma makes the renderer draw first, so the question is put to it while the change
        // of one second is under way.
        EXPECT_TRUE((renderers[i]->render(), renderers[i]->needsRepetitiveRedraw())) << i;
        expectLastState(renderers[i]);
        HBMainQueueRun();
    }
    // One completion for each of the four rounds, so none may wait for the scene that wasn't
    // drawn.
    EXPECT_EQ(completionCount, 4);
    // From here on the shapes belong to one scene fewer, and the one that got them last is gone.
    // Changes with and without animation must still reach the first.
    renderers[1] = nullptr;
    scenes[1] = nullptr;
    VORTransaction::flush();
    for (double duration : {0., 1.}) {
        change(random, duration);
        expectLastState(renderers[0]);
    }
}

// A copy of a node takes its animations along into another scene.
TEST_F(SharedObjects, ReturnToWhatIsSetWhenSeveralScenesHaveAnimatedThem)
{
    for (bool isSetMeanwhile : {false, true}) {
        auto camera = VORCamera::camera();
        camera->setYFov(60);
        HBRef<VORNode> eyes[] = {VORNode::node(), nullptr};
        eyes[0]->setCamera(camera);
        auto zoom = HCBasicAnimationCreate("camera.yFov"_hb);
        // The animation adds to the set value: it starts at 60 - 30 = 30 degrees and ends with
        // nothing added, which leaves 60.
        zoom->fromValue = HBNumberCreate(-30);
        zoom->toValue = HBNumberCreate(0);
        zoom->duration = 1;
        zoom->additive = true;
        eyes[0]->addAnimation(zoom);
        HBRef<VORRenderer> renderers[] = {makeRenderer(scenes[0]), makeRenderer(scenes[1])};
        scenes[0]->rootNode()->addChildNode(eyes[0]);
        VORTransaction::flush();
        double start = ZDRTransactionGetAtomicTime();
        renderers[0]->renderAtTime(start + 0.5);
        // The copy is made while the animation is half over, so the second scene takes up one that
        // is already running.
        eyes[1] = eyes[0]->copy();
        scenes[1]->rootNode()->addChildNode(eyes[1]);
        VORTransaction::flush();
        renderers[1]->renderAtTime(start + 0.5);
        if (isSetMeanwhile)
            camera->setYFov(80);
        // The second scene finishes first, while the first was last drawn at half time. The camera
        // must show the set value after either of them: 80 if it was set meanwhile, otherwise 60.
        for (int i : {1, 0}) {
            renderers[i]->renderAtTime(start + 10);
            EXPECT_EQ(camera->presentationCamera()->yFov(), isSetMeanwhile ? 80 : 60) << i;
        }
    }
}

// A part of a material doesn't know its scenes, and a third scene may animate something else there.
TEST_F(SharedObjects, ReturnToWhatIsSetWhateverElseOfThemIsAnimated)
{
    auto camera = VORCamera::camera();
    camera->setYFov(60);
    ball->firstMaterial()->setShininess(0.5);
    // Each number is added at the start and fades to zero. Shininess, for example, begins at 0.5 -
    // 0.4 = 0.1 and has to end at 0.5.
    const std::pair<HBString*, double> fov{"camera.yFov"_hb, -30}, near{"camera.zNear"_hb, 1},
        shine{"geometry.firstMaterial.shininess"_hb, -0.4};
    auto animate = [](const HBRef<VORNode>& node, const std::pair<HBString*, double>& change) {
        auto animation = HCBasicAnimationCreate(change.first);
        animation->fromValue = HBNumberCreate(change.second);
        animation->toValue = HBNumberCreate(0);
        animation->duration = 1;
        animation->additive = true;
        node->addAnimation(animation);
    };
    HBRef<VORScene> shown[] = {scenes[0], scenes[1], makeScene()};
    std::vector<HBRef<VORRenderer>> renderers;
    std::vector<HBRef<VORNode>> nodes;
    for (auto& scene : shown) {
        renderers.push_back(makeRenderer(scene));
        nodes.push_back(VORNode::nodeWithGeometry(ball));
        nodes.back()->setCamera(camera);
        scene->rootNode()->addChildNode(nodes.back());
    }
    animate(nodes[0], fov);
    animate(nodes[0], shine);
    animate(nodes[1], near);
    VORTransaction::flush();
    double start = ZDRTransactionGetAtomicTime();
    // The first two scenes are stopped halfway, with different properties of the same camera in
    // motion.
    for (int i : {1, 0})
        renderers[size_t(i)]->renderAtTime(start + 0.5);
    // The third scene now animates the same properties as the first, whose own animations haven't
    // been drawn to their end.
    animate(nodes[2], fov);
    animate(nodes[2], shine);
    VORTransaction::flush();
    for (auto& renderer : renderers)
        renderer->renderAtTime(start + 10);
    EXPECT_EQ(camera->presentationCamera()->yFov(), 60);
    EXPECT_FLOAT_EQ(float(ball->firstMaterial()->presentationMaterial()->shininess()), 0.5f);
}

// Also while another scene animates them.
TEST_F(SharedObjects, AreSavedAsTheApplicationHasSetThem)
{
    auto renderer = makeRenderer(scenes[0]);
    {
        VORTransactionScope scope;
        // Long enough that the fade is still far from its end when the scene is written. The file
        // must hold the 0.25 that was set, not the value on show.
        VORTransaction::setAnimationDuration(100);
        ball->firstMaterial()->setTransparency(0.25);
    }
    renderer->render();
    TemporaryFolder folder;
    auto url = HBURLCreateWithFileSystemPath(folder / "scene.zdr");
    ASSERT_TRUE(scenes[0]->writeToURL(url));
    auto saved = VORScene::sceneWithURL(url);
    ASSERT_TRUE(saved);
    auto shape = saved->rootNode()->childNodes().at(0)->geometry();
    EXPECT_FLOAT_EQ(float(shape->firstMaterial()->transparency()), 0.25f);
}

// Whichever scene animates them.
TEST_F(SharedObjects, MoveOnTheClockOfEachSceneAndInItsFiles)
{
    auto fade = HCBasicAnimationCreate("transparency"_hb);
    fade->fromValue = HBNumberCreate(0.0);
    fade->toValue = HBNumberCreate(1.0);
    fade->duration = 10;
    // The fade follows the scene's time rather than the system's, so a chosen time gives a fixed
    // value: 2.5 of 10 seconds is 0.25.
    fade->usesSceneTimeBase = true;
    ball->firstMaterial()->addAnimation(fade);
    auto shownAt = [](const HBRef<VORScene>& scene, double time) {
        auto renderer = makeRenderer(scene);
        renderer->setCurrentTime(time);
        renderer->render();
        auto shape = scene->rootNode()->childNodes().at(0)->geometry();
        return shape->firstMaterial()->presentationMaterial()->transparency();
    };
    TemporaryFolder folder;
    // The first scene comes again after the second, to show that it gets its own clock back.
    for (int i : {0, 1, 0}) {
        for (double time : {2.5, 7.5})
            EXPECT_NEAR(shownAt(scenes[i], time), time / 10, 1e-6) << i;
        for (auto name : {"scene.zdr", "scene.dae"}) {
            auto url = HBURLCreateWithFileSystemPath(folder / name);
            ASSERT_TRUE(scenes[i]->writeToURL(url));
            auto saved = VORScene::sceneWithURL(url);
            ASSERT_TRUE(saved);
            // Halfway through ten seconds, the scene that was read back must show 0.5, which also
            // proves that the animation itself was stored in either format.
            EXPECT_NEAR(shownAt(saved, 5), 0.5, 1e-6) << i << name;
        }
    }
}

TEST_F(SharedObjects, AreChangedWhileScenesComeAndGo)
{
    std::atomic<bool> isOver = false;
    std::mutex mutex; // of the scenes
    HBRef<VORRenderer> renderers[] = {makeRenderer(nullptr), makeRenderer(nullptr)};
    auto draw = [&](int index) {
        while (!isOver) {
            {
                // Held only while the reference is read, as the main thread swaps the same array
                // elements. Drawing goes on without it, so scenes can be replaced during a frame.
                std::lock_guard lock(mutex);
                renderers[index]->setScene(scenes[index]);
            }
            DrawingTurn turn;
            renderers[index]->render();
        }
    };
    std::thread first(draw, 0), second(draw, 1), editor([&] {
        std::mt19937 random(std::random_device{}());
        // Half of the changes are immediate and half take 3 milliseconds, so some animations are
        // running when scenes are exchanged.
        while (!isOver)
            change(random, random() % 2 * 0.003);
    });
    auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(500);
    for (int i = 0; std::chrono::steady_clock::now() < end; i++) {
        auto scene = makeScene();
        VORTransaction::flush();
        // The lock is declared after the scene and so is released first. The scene that was
        // swapped out is let go only then, without holding up the drawing threads.
        std::lock_guard lock(mutex);
        std::swap(scenes[i % 2], scene);
    }
    isOver = true;
    // The threads use local variables by reference and must end before these do. Once the editor
    // has stopped, the shapes have a last state to compare with.
    for (std::thread* thread : {&first, &second, &editor})
        thread->join();
    for (auto& scene : scenes)
        expectLastState(makeRenderer(scene));
}
