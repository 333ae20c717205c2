#include "ZandorRuntime/Engine/ZDREnginePipeline.h"

#include "LogLines.h"
#include "SceneRenderer.h"
#include "ZandorRuntime/Engine/ZDREngineNotificationQueue.h"
#include "ZandorRuntime/Engine/ZDRRendererDelegate.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <map>
#include <random>
#include <set>
#include <thread>

static constexpr ZDRColor4 kWhite{1, 1, 1, 1}, kGrey{0.5f, 0.5f, 0.5f, 1};

static void add(const HBRef<ZDRScene>& scene, const HBRef<ZDRNode>& node)
{
    ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), node);
}

// What has changed since the last question, by entity.
static std::map<const ZDREntity*, uint64_t> takeChanges(const HBRef<ZDRScene>& scene, HBClass& type)
{
    std::map<const ZDREntity*, uint64_t> result;
    auto changes = ZDREngineNotificationQueueCreateCopyAndPurge(
        ZDREnginePipelineGetNotificationQueue(ZDRSceneGetEnginePipeline(scene)));
    if (!changes)
        return result;
    ZDREngineNotificationQueueApplyForEntityType(
        changes, HBClassGetTypeID(type),
        [](ZDREntity* entity, uint64_t word, void* context) {
            static_cast<decltype(result)*>(context)->insert({entity, word});
        },
        &result);
    return result;
}

TEST(EnginePipeline, HearsOnlyOfOpacitiesThatChangeHowNodesAreDrawn)
{
    HBRef<ZDRNode> chain[3];
    auto scene = makeScene({});
    HBRef<ZDRNode> parent = ZDRSceneGetRootNode(scene);
    for (auto& node : chain) {
        node = makePlane(kWhite);
        ZDRNodeAddChildNode(parent, node);
        parent = node;
    }
    auto readOpacities = [&] {
        for (auto& node : chain)
            ZDRNodeGetWorldAlpha(node);
    };
    ZDREnginePipelineApplyNotificationQueue(ZDRSceneGetEnginePipeline(scene));
    readOpacities();
    ZDRNodeSetAlpha(chain[0], 0.5f);
    auto changes = takeChanges(scene, kZDRNodeContextClass);
    EXPECT_EQ(changes.size(), 3u);
    for (auto [node, word] : changes)
        EXPECT_EQ(word, 0x401u);
    readOpacities();
    ZDRNodeSetAlpha(chain[0], 0.3f);
    EXPECT_TRUE(takeChanges(scene, kZDRNodeContextClass).empty());

    auto profile =
        ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(ZDRNodeGetGeometry(chain[0]), 0));
    for (auto [transparency, count] : {std::pair(0.5f, 1u), std::pair(0.6f, 0u)}) {
        ZDREffectCommonProfileSetFloatProperty(
            profile, kZDREffectPropertyTransparency, transparency);
        EXPECT_EQ(takeChanges(scene, kZDRMaterialContextClass).size(), count) << transparency;
    }
}

// Shapes build their meshes when a frame asks for them. A radius of 0 makes none.
TEST(EnginePipeline, HearsNothingOfShapesThatAreAskedForTheirMeshes)
{
    auto scene = makeScene({});
    auto node = ZDRNodeCreate();
    add(scene, node);
    ZDREnginePipelineApplyNotificationQueue(ZDRSceneGetEnginePipeline(scene));
    for (double radius : {0., 1.}) {
        auto sphere = ZDRParametricGeometryCreate(nullptr, kZDRSphereCallBacks);
        ZDRNodeSetGeometry(node, sphere);
        ZDRParametricGeometrySetFloatValue(sphere, kZDRParameterRadius, radius);
        EXPECT_EQ(takeChanges(scene, kZDRNodeContextClass).size(), 1u);
        for (int frame = 0; frame < 10; frame++)
            EXPECT_EQ(ZDRGeometryGetMesh(sphere) != nullptr, radius > 0);
        EXPECT_TRUE(takeChanges(scene, kZDRNodeContextClass).empty()) << radius;
    }
}

TEST(EnginePipeline, KeepsNothingThatHasLeftASceneWhichNobodyDraws)
{
    auto scene = makeScene({});
    for (const char* when : {"never drawn", "drawn once"}) {
        auto node = makePlane(kWhite);
        HBWeak<ZDRNode> weak(node);
        add(scene, node);
        ZDRNodeSetAlpha(node, 0.5f);
        ZDRNodeRemoveFromParentNode(node);
        node = nullptr;
        EXPECT_FALSE(weak.get()) << when;
        ZDREnginePipelineApplyNotificationQueue(ZDRSceneGetEnginePipeline(scene));
    }
}

TEST(EnginePipeline, LetsAllRenderersLookThroughANewCamera)
{
    auto scene = makeScene({makePlane(kWhite)});
    ZDRNodeRemoveFromParentNode(ZDRSceneGetRootNode(scene)->firstChild);
    SceneRenderer a(kHGLProfile3_2Core, scene), b(kHGLProfile3_2Core, scene);
    a.frame();
    b.frame();
    EXPECT_TRUE(a.context->defaultPointOfView && b.context->defaultPointOfView);
    auto camera = makeCamera();
    add(scene, camera);
    a.frame();
    b.frame();
    EXPECT_EQ(ZDREngineContextGetPointOfView(a.context), camera);
    EXPECT_EQ(ZDREngineContextGetPointOfView(b.context), camera);
}

// Changes as they come

namespace {

class RandomScene {
public:
    explicit RandomScene(uint32_t seed)
        : random(seed)
    {
        ZDRNode* eye = ZDRSceneGetRootNode(scene)->firstChild;
        ZDRProjectionInfos* projection = ZDRCameraGetProjectionInfosPtr(ZDRNodeGetCamera(eye));
        ZDRProjectionInfosSetOrtho(projection, true);
        ZDRProjectionInfosSetOrthographicScale(projection, 50);
        moveTo(eye, {0, 0, 50});
        for (int i = 0; i < 300; i++) {
            nodes.push_back(ZDRNodeCreate());
            moveTo(nodes.back(), {0, 0, real(-3, 3)});
            change(nodes.back(), 4);
            change(nodes.back(), 0);
        }
    }

    void change() { change(nodes[pick(nodes.size())], int(pick(8))); }

    HBRef<ZDRScene> scene = makeScene({});
    std::vector<HBRef<ZDRNode>> nodes;

private:
    size_t pick(size_t count) { return random() % count; }
    double real(double from, double to)
    {
        return std::uniform_real_distribution<double>(from, to)(random);
    }

    void change(const HBRef<ZDRNode>& node, int what)
    {
        switch (what) {
        case 0: { // below another one, not too deep
            ZDRNode* parent = nodes[pick(nodes.size())];
            bool fits =
                parent->parent && ZDRNodeGetDepth(parent) < 5 && !ZDRNodeHasChildNode(node, parent);
            ZDRNodeAddChildNode(fits ? parent : ZDRSceneGetRootNode(scene), node);
            break;
        }
        case 1:
            ZDRNodeRemoveFromParentNode(node);
            break;
        case 2:
            ZDRNodeSetHidden(node, !ZDRNodeIsHidden(node));
            break;
        case 3:
            ZDRNodeSetAlpha(node, float(pick(3)) / 2);
            break;
        case 4: {
            auto other = makePlane(makeMaterial(pick(2) ? kWhite : kGrey));
            ZDRNodeSetGeometry(node, pick(5) ? ZDRNodeGetGeometry(other) : nullptr);
            break;
        }
        case 5:
            ZDRNodeSetRenderingPriority(node, int64_t(pick(5)) - 2);
            break;
        default:
            if (ZDRGeometry* geometry = ZDRNodeGetGeometry(node)) {
                ZDRColor4 color{1, 1, 1, pick(2) ? 1.0f : 0.5f};
                ZDREffectCommonProfileSetColor(
                    ZDRMaterialGetCommonProfile(ZDRGeometryGetMaterialAtIndex(geometry, 0)),
                    kZDREffectPropertyDiffuse, &color);
            }
        }
    }

    std::mt19937 random;
};

struct Visible {
    const ZDRNode* node;
    int32_t priority;
    bool isOpaque;
    double depth;
};

} // namespace

static std::vector<Visible> visibleElements(const HBRef<ZDRScene>& scene)
{
    ZDREnginePipeline* pipeline = ZDRSceneGetEnginePipeline(scene);
    std::vector<Visible> result;
    for (uint32_t i = 0; i < pipeline->levels[0].visibleCount; i++) {
        auto element = ZDRRendererElementStoreGetElement(
            pipeline->elementStore, pipeline->levels[0].visibleElements[i]);
        ZDRVector3 place;
        ZDRNodeGetWorldPosition(element->node, &place);
        result.push_back({element->node, int32_t(element->renderingPriority),
            ZDRRendererElementIsOpaque(element), -place.z});
    }
    return result;
}

static void expectDrawingOrder(const std::vector<Visible>& elements)
{
    for (size_t i = 1; i < elements.size(); i++) {
        const Visible &a = elements[i - 1], &b = elements[i];
        ASSERT_LE(a.priority, b.priority);
        if (a.priority != b.priority)
            continue;
        ASSERT_GE(a.isOpaque, b.isOpaque);
        if (!a.isOpaque) {
            ASSERT_GE(a.depth, b.depth - 1e-4);
        }
    }
}

// After a frame, beside what a plain walk over the tree finds.
static void expectAllDrawnInOrder(const HBRef<ZDRScene>& scene)
{
    std::multiset<const ZDRNode*> expected, found;
    ZDRNodeApplyHierarchy(ZDRSceneGetRootNode(scene), [&](ZDRNode* node) {
        if (node->hidden || node->opacity <= 0)
            return kZDRNodeWalkSkipChildren;
        if (ZDRNodeGetGeometry(node))
            expected.insert(node);
        return kZDRNodeWalkOn;
    });
    auto elements = visibleElements(scene);
    for (const Visible& element : elements) {
        found.insert(element.node);
        ASSERT_EQ(element.isOpaque,
            ZDRNodeGetWorldAlpha(const_cast<ZDRNode*>(element.node)) >= 1
                && ZDREffectCommonProfileIsOpaque(ZDRMaterialGetCommonProfile(
                    ZDRGeometryGetMaterialAtIndex(ZDRNodeGetGeometry(element.node), 0))));
    }
    ASSERT_EQ(found, expected);
    expectDrawingOrder(elements);
}

TEST(EnginePipeline, DrawsWhatIsThereInOrderWhateverChanges)
{
    uint32_t seed = std::random_device()();
    SCOPED_TRACE(seed);
    RandomScene random(seed);
    SceneRenderer renderer(kHGLProfile3_2Core, random.scene);
    for (int i = 0; i < 2000 && !HasFatalFailure(); i++) {
        random.change();
        if (i % 10)
            continue;
        renderer.frame();
        expectAllDrawnInOrder(random.scene);
    }
}

// Changes while a frame is drawn

static HBRef<ZDRNode> makeDelegateNode(
    const HBRef<HBCallable>& action, int64_t priority, ZDRRendererDelegateCallback callback)
{
    auto node = ZDRNodeCreate();
    ZDRNodeSetRendererDelegate(node,
        ZDRRendererDelegateCreate(callback, kZDRRendererDelegateDrawsOpaqueContent, action).get());
    ZDRNodeSetRenderingPriority(node, priority);
    return node;
}

static void call(ZDREngineContext*, ZDRNode*, HBObject* action, ZDRFXRenderPass*)
{
    (*HBCallableGet<void()>(action))();
}

TEST(EnginePipeline, LeavesOutWhatADelegateHidesAndRemoves)
{
    auto hidden = makePlane(kGrey), removed = makePlane(kGrey), kept = makePlane(kGrey);
    moveTo(hidden, {-2, 0, 0});
    moveTo(removed, {2, 0, 0});
    auto scene = makeScene({hidden, removed, kept});
    auto action = HBCallableCreate<void()>([&] {
        if (!removed)
            return;
        ZDRNodeSetHidden(hidden, true);
        ZDRNodeRemoveFromParentNode(removed);
        removed = nullptr;
        add(scene, makePlane(kGrey)); // may want the place of what has gone
    });
    add(scene, makeDelegateNode(action, -1, call));
    SceneRenderer renderer(kHGLProfile3_2Core, scene);
    renderer.frame();
    renderer.frame();
    EXPECT_EQ(renderer.at(16, 32)[0], 255);
    EXPECT_EQ(renderer.at(32, 32)[0], 128);
    EXPECT_EQ(renderer.at(47, 32)[0], 255);
}

TEST(EnginePipeline, TakesAnyChangeInsideOfAFrame)
{
    uint32_t seed = std::random_device()();
    SCOPED_TRACE(seed);
    RandomScene random(seed);
    auto action = HBCallableCreate<void()>([&] {
        for (int i = 0; i < 5; i++)
            random.change();
    });
    std::vector<HBRef<ZDRNode>> delegates;
    for (int priority = -2; priority <= 2; priority++)
        add(random.scene, delegates.emplace_back(makeDelegateNode(action, priority, call)));
    SceneRenderer renderer(kHGLProfile3_2Core, random.scene);
    for (int i = 0; i < 200; i++)
        renderer.frame();
    for (ZDRNode* node : delegates)
        ZDRNodeRemoveFromParentNode(node);
    renderer.frame();
    expectAllDrawnInOrder(random.scene);
}

TEST(EnginePipeline, StopsScenesThatDrawThemselves)
{
    auto scene = makeScene({makePlane(kGrey)});
    static int count;
    count = 0;
    auto owner = HBStringCreate("owner");
    auto node = ZDRNodeCreate();
    ZDRNodeSetRendererDelegate(node,
        ZDRRendererDelegateCreate(
            [](ZDREngineContext* context, ZDRNode*, HBObject*, ZDRFXRenderPass*) {
                count++;
                ZDRQuentaEngineRenderNodeTree(
                    context, nullptr, ZDRSceneGetRootNode(context->scene));
            },
            kZDRRendererDelegateDrawsOpaqueContent, owner)
            .get());
    add(scene, node);
    SceneRenderer renderer(kHGLProfile3_2Core, scene);
    LogLines log;
    renderer.frame();
    EXPECT_EQ(count, 16);
    EXPECT_EQ(log.take().size(), 1u);
    EXPECT_EQ(renderer.context->rendererContext->stats.drawCount, 16u);
    EXPECT_EQ(renderer.at(32, 32)[0], 128);
}

// Several renderers

static bool samePictures(const SceneRenderer& a, const SceneRenderer& b)
{
    return std::equal(a.picture->bytes(), a.picture->bytes() + 64 * 64 * 4, b.picture->bytes());
}

// Changes the scene as applications do.
static void commit(const HBRef<ZDRScene>& scene, const std::function<void()>& change)
{
    ZDRTransactionBegin();
    ZDRTransactionAddCommand(ZDRTransactionGetCurrent(), scene,
        HBCallableCreate<void()>(change).get(), ZDRSceneGetRootNode(scene), 0, nullptr, nullptr,
        false, [](HBObject* change, uint64_t, HBObject*, HBString*, double) {
            (*HBCallableGet<void()>(change))();
            return true;
        });
    ZDRTransactionCommit();
}

TEST(EnginePipeline, ServesRenderersOnSeveralThreads)
{
    auto material = makeMaterial(kGrey, kZDRLightingModelLambert);
    auto scene = makeScene({makePlane(material)});
    auto other = makePlane(kGrey);
    ZDRGeometryRemoveAllMaterialsAndBindInfo(ZDRNodeGetGeometry(other));
    auto otherScene = makeScene({other});
    auto options =
        HBDictionaryCreate({{kZDREngineRenderingOptionForceLighting, HBBooleanFor(true)}});

    struct Case {
        HBRef<ZDRScene> scene;
        HBRef<HBDictionary> options;
        std::unique_ptr<SceneRenderer> renderer = nullptr;
    } cases[] = {{scene, nullptr}, {scene, options}, {otherScene, nullptr}};
    std::vector<std::thread> threads;
    for (Case& test : cases) {
        test.renderer =
            std::make_unique<SceneRenderer>(kHGLProfile3_2Core, test.scene, test.options);
        threads.emplace_back([&test] {
            for (int i = 0; i < 100; i++)
                test.renderer->frame();
        });
    }
    threads.emplace_back([&] {
        for (int i = 0; i < 300; i++) {
            commit(scene, [&] {
                auto node = makePlane(kWhite);
                moveTo(node, {i % 5 - 2.0, 1, -0.01 * i}); // one clearly behind the other
                add(scene, node);
                if (i % 3)
                    ZDRNodeRemoveFromParentNode(node);
                float value = float(i % 7) / 8;
                ZDRColor4 color{value, value, value, 1};
                ZDREffectCommonProfileSetColor(
                    ZDRMaterialGetCommonProfile(material), kZDREffectPropertyDiffuse, &color);
            });
        }
    });
    for (std::thread& thread : threads)
        thread.join();
    for (Case& test : cases) {
        SceneRenderer fresh(kHGLProfile3_2Core, test.scene, test.options);
        fresh.frame();
        test.renderer->frame();
        EXPECT_TRUE(samePictures(*test.renderer, fresh));
    }
    EXPECT_FALSE(samePictures(*cases[0].renderer, *cases[1].renderer));
}

// What a frame costs

static void addBoxes(const HBRef<ZDRScene>& scene, const HBRef<ZDRMaterial> (&materials)[2])
{
    for (int i = 0; i < 100; i++) {
        auto node = makePlane(materials[i % 2]);
        moveTo(node, {i % 10 / 5.0 - 1, i / 50.0 - 1, 0});
        add(scene, node);
    }
}

TEST(EnginePipeline, SendsOnlyMatricesForMoreOfTheSame)
{
    auto scene = makeScene({makeLight(kZDRLightTypeDirectional)});
    const HBRef<ZDRMaterial> materials[] = {makeMaterial(kGrey, kZDRLightingModelLambert),
        makeMaterial({0.3f, 0.4f, 0.5f, 1}, kZDRLightingModelLambert)};
    addBoxes(scene, materials);
    addBoxes(scene, materials);
    SceneRenderer renderer(kHGLProfile3_2Core, scene);
    auto countFrame = [&] {
        ZDRRendererContextStats& stats = renderer.context->rendererContext->stats;
        ZDRRendererContextResetStats(renderer.context->rendererContext);
        renderer.frame();
        return stats;
    };
    countFrame();
    countFrame();
    ZDRRendererContextStats third = countFrame(), fourth = countFrame();
    // All counters lie in front of the times.
    EXPECT_FALSE(std::memcmp(&third, &fourth, offsetof(ZDRRendererContextStats, cpuTime)));
    EXPECT_EQ(third.prgCount, 1u);
    EXPECT_EQ(third.drawCount, 200u);
    addBoxes(scene, materials);
    countFrame();
    ZDRRendererContextStats more = countFrame();
    EXPECT_EQ(more.drawCount - third.drawCount, 100u);
    EXPECT_EQ(more.uniformMatrix4Sent - third.uniformMatrix4Sent, 200u);
    EXPECT_EQ(more.prgSwitches, third.prgSwitches);
}
