/*
 * Changes scenes, draws them and checks what the engine pipeline hears of, what it keeps between
 * frames and what it draws. Changes are queued by entity, and the first tests empty that queue to
 * see what was reported. The next ones change trees at random and compare the result with a plain
 * walk over the tree or with a picture built anew. The rest change scenes from inside a frame,
 * draw from several threads and count what a frame sends. Random tests put their seed into the
 * failure message.
 */
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"

#include "DrawingTurn.h"
#include "LogLines.h"
#include "MaterialSquare.h"
#include "SceneRenderer.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRLOD.h"
#include "ZandorRuntime/Engine/ZDREngineNotificationQueue.h"
#include "ZandorRuntime/Engine/ZDRRendererDelegate.h"
#include "ZandorRuntime/FX/ZDRShaderModifier.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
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
    // Copying also purges, so each call starts a new count. There is no copy when nothing was
    // queued, and the answer is then an empty map.
    auto changes = ZDREngineNotificationQueueCreateCopyAndPurge(
        ZDREnginePipelineGetNotificationQueue(ZDRSceneGetEnginePipeline(scene)));
    if (!changes)
        return result;
    // The callback is a plain function without captures, so the map travels through the context
    // pointer. Should an entity come twice, insert keeps its first word.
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
    // Each node hangs below the one before, so the opacity of the first reaches all three.
    HBRef<ZDRNode> chain[3];
    auto scene = makeScene({});
    HBRef<ZDRNode> parent = ZDRSceneGetRootNode(scene);
    for (auto& node : chain) {
        node = makePlane(kWhite);
        ZDRNodeAddChildNode(parent, node);
        parent = node;
    }
    // Asks for every world opacity, so that each change below meets values that have already been
    // read.
    auto readOpacities = [&] {
        for (auto& node : chain)
            ZDRNodeGetWorldAlpha(node);
    };
    // Building the scene has queued changes too. They are applied here, or they would be counted
    // with the first opacity.
    ZDREnginePipelineApplyNotificationQueue(ZDRSceneGetEnginePipeline(scene));
    readOpacities();
    // From 1 to 0.5 the whole chain turns from opaque to see-through, so all three nodes are
    // reported. From 0.5 to 0.3 nothing changes sides, and nobody needs to hear of it.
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
    // The same holds for a material: 0.5 is reported once, and going on to 0.6 is not.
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
        // Both the new geometry and its radius concern this one node, so the map holds a single
        // entry.
        EXPECT_EQ(takeChanges(scene, kZDRNodeContextClass).size(), 1u);
        for (int frame = 0; frame < 10; frame++)
            EXPECT_EQ(ZDRGeometryGetMesh(sphere) != nullptr, radius > 0);
        // Asking for a mesh must not count as a change, or each frame would cause work for the
        // next. That matters most for radius 0, where there is never a mesh to keep and each
        // question could start a new attempt.
        EXPECT_TRUE(takeChanges(scene, kZDRNodeContextClass).empty()) << radius;
    }
}

TEST(EnginePipeline, KeepsNothingThatHasLeftASceneWhichNobodyDraws)
{
    auto scene = makeScene({});
    for (const char* when : {"never drawn", "drawn once"}) {
        auto node = makePlane(kWhite);
        // Watches the node without holding it. Once the tree and the local reference let go, a
        // queue that still owned the node would keep this one set.
        HBWeak<ZDRNode> weak(node);
        add(scene, node);
        ZDRNodeSetAlpha(node, 0.5f);
        ZDRNodeRemoveFromParentNode(node);
        node = nullptr;
        EXPECT_FALSE(weak.get()) << when;
        // The first round runs before the queue was ever applied, the second after it.
        ZDREnginePipelineApplyNotificationQueue(ZDRSceneGetEnginePipeline(scene));
    }
}

TEST(EnginePipeline, LetsAllRenderersLookThroughANewCamera)
{
    auto scene = makeScene({makePlane(kWhite)});
    // The camera of the scene goes first, so that both renderers have to fall back on a default
    // point of view.
    ZDRNodeRemoveFromParentNode(ZDRSceneGetRootNode(scene)->firstChild);
    SceneRenderer a(kHGLProfile3_2Core, scene), b(kHGLProfile3_2Core, scene);
    a.frame();
    b.frame();
    EXPECT_TRUE(a.context->defaultPointOfView && b.context->defaultPointOfView);
    auto camera = makeCamera();
    add(scene, camera);
    // The first renderer to draw may use up the news of the camera. The second has to find it all
    // the same.
    a.frame();
    b.frame();
    EXPECT_EQ(ZDREngineContextGetPointOfView(a.context), camera);
    EXPECT_EQ(ZDREngineContextGetPointOfView(b.context), camera);
}

// Changes as they come

namespace {

// A scene with 300 nodes that changes by random steps. The nodes are held here as well as in the
// tree, so that one which was removed can come back later.
class RandomScene {
public:
    explicit RandomScene(uint32_t seed)
        : random(seed)
    {
        // The check after a frame expects every node that isn't hidden to be drawn, so none may
        // fall out of view. Nodes are moved only along z, and an orthographic camera sees them at
        // the same spot from any distance.
        ZDRNode* eye = ZDRSceneGetRootNode(scene)->firstChild;
        ZDRProjectionInfos* projection = ZDRCameraGetProjectionInfosPtr(ZDRNodeGetCamera(eye));
        ZDRProjectionInfosSetOrtho(projection, true);
        ZDRProjectionInfosSetOrthographicScale(projection, 50);
        moveTo(eye, {0, 0, 50});
        for (int i = 0; i < 300; i++) {
            nodes.push_back(ZDRNodeCreate());
            moveTo(nodes.back(), {0, 0, real(-3, 3)});
            // First a geometry, then a place in the tree. The first node can only pick itself as
            // parent, and having no parent yet it goes below the root.
            change(nodes.back(), 4);
            change(nodes.back(), 0);
        }
    }

    // The order in which the two picks are made is up to the compiler, so a seed repeats a run
    // only with the same build.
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
            // The chosen parent must hang below something itself and must not lie below node, or
            // the tree would close into a ring. Otherwise the node goes to the root.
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
            // One of 0, 0.5 and 1: not drawn at all, see-through or opaque.
            ZDRNodeSetAlpha(node, float(pick(3)) / 2);
            break;
        case 4: {
            auto other = makePlane(makeMaterial(pick(2) ? kWhite : kGrey));
            // One time in five the node loses its geometry, but its children are still drawn.
            ZDRNodeSetGeometry(node, pick(5) ? ZDRNodeGetGeometry(other) : nullptr);
            break;
        }
        case 5:
            ZDRNodeSetRenderingPriority(node, int64_t(pick(5)) - 2);
            break;
        // Cases 6 and 7 change the alpha of the diffuse colour, so that a plane moves between the
        // opaque and the see-through ones without any change to its node.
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

// What was drawn, in plain values. The node is only compared by address or looked up while the
// scene still holds it.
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
    // The list holds indices into the element store, in the order of drawing.
    for (uint32_t i = 0; i < pipeline->levels[0].visibleCount; i++) {
        auto element = ZDRRendererElementStoreGetElement(
            pipeline->elementStore, pipeline->levels[0].visibleElements[i]);
        // The camera looks along negative z, so the negated z grows with the distance.
        ZDRVector3 place;
        ZDRNodeGetWorldPosition(element->node, &place);
        result.push_back({element->node, int32_t(element->renderingPriority),
            ZDRRendererElementIsOpaque(element), -place.z});
    }
    return result;
}

static void expectDrawingOrder(const std::vector<Visible>& elements)
{
    // Comparing neighbours is enough. Lower priorities come first; within one priority opaque
    // elements precede see-through ones, and those go from far to near, so that each blends over
    // what lies behind it. Depths of 2 and then -1 pass, the reverse fails. Opaque elements may
    // come at any depth.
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
    // Sets that count, so that an element drawn twice is noticed as well as one that is missing.
    std::multiset<const ZDRNode*> expected, found;
    ZDRNodeApplyHierarchy(ZDRSceneGetRootNode(scene), [&](ZDRNode* node) {
        // Hiding and an opacity of 0 pass on to everything below, so the walk leaves out the whole
        // branch.
        if (node->hidden || node->opacity <= 0)
            return kZDRNodeWalkSkipChildren;
        if (ZDRNodeGetGeometry(node))
            expected.insert(node);
        return kZDRNodeWalkOn;
    });
    auto elements = visibleElements(scene);
    for (const Visible& element : elements) {
        found.insert(element.node);
        // An element is opaque only if both the opacity through all its parents and its material
        // say so. A change to either that the pipeline missed shows up here.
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
    // A failed ASSERT inside the helper leaves only the helper, so the loop has to ask for itself.
    for (int i = 0; i < 2000 && !HasFatalFailure(); i++) {
        random.change();
        // Ten changes go into each frame, so that they also meet one another in the queue.
        if (i % 10)
            continue;
        renderer.frame();
        expectAllDrawnInOrder(random.scene);
    }
}

// What is kept from frame to frame, beside a tree that is drawn for the first time.
TEST(EnginePipeline, ShowsChangesAsIfAllWereNew)
{
    uint32_t seed = std::random_device()();
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    auto pick = [&](size_t count) { return size_t(random() % count); };
    auto color = [&] {
        return ZDRColor4{
            float(pick(5)) / 4, float(pick(5)) / 4, float(pick(5)) / 4, pick(4) ? 1.0f : 0.5f};
    };
    // Full green is easy to tell from the surface without the modifier, so a program that was not
    // renewed shows in the picture.
    auto modifier =
        ZDRShaderModifierCreate("_surface.diffuse.g = 1.;"_hb, kZDRShaderModifierSurface);
    HBRef<ZDRMaterial> materials[4];
    HBRef<ZDRGeometry> geometries[3];
    HBRef<ZDRNode> nodes[9];
    auto scene = makeScene({});
    for (auto& material : materials)
        material = makeMaterial(color(), kZDRLightingModelLambert);
    for (auto& geometry : geometries) {
        auto plane = makePlane(materials[pick(4)], 3);
        geometry = ZDRNodeGetGeometry(plane);
    }
    // Nine nodes share three geometries, and those share four materials. A change to one material
    // can therefore reach many nodes at once.
    for (size_t i = 0; i < std::size(nodes); i++) {
        // Depths add up along the tree: node 3 below node 1 lies at -0.08 - 0.02 = -0.10. A sum of
        // different powers of two tells which nodes it came from, so no other chain ends there,
        // and the order of see-through planes never hangs on a tie.
        nodes[i] = ZDRNodeCreate();
        // No two have the same depth, whichever is below which.
        moveTo(nodes[i], {double(i % 3) - 1, double(i / 3) - 1, -0.01 * double(1 << i)});
        ZDRNodeSetGeometry(nodes[i], geometries[i % 3]);
        add(scene, nodes[i]);
    }
    auto change = [&](ZDRNode* node, size_t what) {
        ZDRGeometry* geometry = geometries[pick(3)];
        ZDRMaterial* material = materials[pick(4)];
        auto profile = ZDRMaterialGetCommonProfile(material);
        ZDRColor4 value = color();
        // Made for every change although few use them; the lamp serves case 3, the plane cases 13
        // and 20.
        auto lamp = makeLight(ZDRLightType(pick(3)), value), plane = makePlane(kWhite);
        switch (what) {
        case 0:
            ZDRNodeSetHidden(node, !ZDRNodeIsHidden(node));
            break;
        case 1:
            ZDRNodeSetAlpha(node, float(pick(3)) / 2);
            break;
        case 2:
            ZDRNodeSetGeometry(node, pick(3) ? geometry : nullptr);
            break;
        case 3:
            ZDRNodeSetLight(node, pick(3) ? ZDRNodeGetLight(lamp) : nullptr);
            break;
        case 4:
            // Cases 4 and 5 do nothing while the node has no light, which is how all nodes start.
            if (ZDRLight* light = ZDRNodeGetLight(node))
                ZDRLightSetColor(light, value);
            break;
        case 5:
            if (ZDRLight* light = ZDRNodeGetLight(node))
                ZDRLightSetType(light, ZDRLightType(pick(3)));
            break;
        case 6:
            ZDREffectCommonProfileSetColor(profile, kZDREffectPropertyDiffuse, &value);
            break;
        case 7:
            ZDREffectCommonProfileSetColor(profile, kZDREffectPropertyEmission, &value);
            break;
        case 8:
            ZDREffectCommonProfileSetLightingModel(profile, int32_t(pick(5)));
            break;
        case 9:
            ZDREffectCommonProfileSetFloatProperty(
                profile, kZDREffectPropertyTransparency, float(pick(3)) / 2);
            break;
        case 10:
            ZDREffectCommonProfileSetTransparencyMode(profile, int32_t(pick(2)));
            break;
        case 11:
            ZDRGeometryReplaceMaterialAtIndex(geometry, material, 0);
            break;
        case 12:
            ZDRGeometrySetOverrideMaterial(geometry, pick(2) ? material : nullptr);
            break;
        case 13:
            // The mesh belongs to a plane made just now, so it cannot have been drawn before.
            ZDRGeometrySetMesh(geometry, ZDRNodeGetGeometry(plane)->mesh);
            break;
        case 14:
            ZDRNodeSetRenderingPriority(node, int64_t(pick(3)));
            break;
        case 15:
            // A node without parent is out of the picture but can still be changed. It returns
            // below the root, even if it hung below another node before.
            if (node->parent)
                ZDRNodeRemoveFromParentNode(node);
            else
                add(scene, node);
            break;
        case 16:
            ZDRMaterialSetDoubleSided(material, pick(2));
            break;
        case 17:
            ZDREffectCommonProfileSetEnableLockAmbientWithDiffuse(profile, pick(2));
            break;
        case 18:
            ZDREffectCommonProfileSetImage(profile, kZDREffectPropertyDiffuse,
                pick(2) ? makePixel({int(pick(256)), 99, 0, pick(2) ? 255 : 128}).get() : nullptr);
            break;
        case 19:
            // Both branches must have one type, so the material is cast and the geometry follows.
            ZDREntitySetShaderModifiers(pick(2) ? static_cast<ZDREntity*>(material) : geometry,
                pick(2) ? HBArrayCreate({modifier.get()}).get() : nullptr);
            break;
        case 20: {
            // A single level: the other plane takes over at a distance of 3, 4 or 5.
            auto levels = HBMutableArrayCreate();
            levels->append(ZDRLODCreate(
                ZDRNodeGetGeometry(plane), kZDRLODWorldSpaceDistance, double(3 + pick(3))));
            ZDRGeometrySetLOD(geometry, pick(2) ? levels.get() : nullptr);
            break;
        }
        case 21:
            // A scale of -1 along one axis turns the winding of the triangles round, which matters
            // as soon as back faces are culled.
            ZDRTransformsSetScale(ZDRNodeGetTransform(node), {pick(2) ? 1. : -1., 1, 1});
            break;
        case 22: {
            ZDRNode* child = nodes[pick(std::size(nodes))];
            // Neither itself nor a node that contains it, or the tree would become a ring. If node
            // is outside of the scene, the child leaves the scene with it.
            if (child != node && !ZDRNodeHasChildNode(child, node))
                ZDRNodeAddChildNode(node, child);
            break;
        }
        case 23:
            // For a moment the geometry has no material at all.
            ZDRGeometryRemoveAllMaterialsAndBindInfo(geometry);
            ZDRGeometryAppendMaterial(geometry, material);
            break;
        }
    };
    SceneRenderer renderer(kHGLProfile3_2Core, scene);
    renderer.frame();
    // Held here because the scene lets go of its root below, and all nodes would go with it.
    HBRef<ZDRNode> root = ZDRSceneGetRootNode(scene);
    for (int i = 0; i < 300; i++) {
        std::string steps;
        ZDRNode* node = nodes[pick(std::size(nodes))];
        // One to three changes before the frame, kept as numbers for the message of a failure.
        for (size_t count = 1 + pick(3); count; count--) {
            size_t what = pick(24);
            change(node, what);
            steps += std::to_string(what) + " ";
        }
        renderer.frame();
        // Keeps the picture that was drawn from the changes alone, as each frame puts a new one
        // into the renderer.
        HBRef<HGImage> picture = renderer.picture;
        // A frame with an empty root makes the pipeline drop everything it kept. When the old root
        // returns, all is built anew, and the picture must be the same as before.
        ZDRSceneSetRootNode(scene, ZDRNodeCreate().get());
        renderer.frame();
        ZDRSceneSetRootNode(scene, root);
        renderer.frame();
        int worst = 0;
        for (int k = 0; k < 64 * 64 * 4; k++)
            worst = std::max(worst, std::abs(picture->bytes()[k] - renderer.picture->bytes()[k]));
        // One step in a channel is allowed for rounding. Anything kept that is out of date would
        // differ by more in most cases.
        ASSERT_LE(worst, 1) << "step " << i << " after " << steps;
    }
}

// Changes while a frame is drawn

static HBRef<ZDRNode> makeDelegateNode(
    const HBRef<HBCallable>& action, int64_t priority, ZDRRendererDelegateCallback callback)
{
    auto node = ZDRNodeCreate();
    // The action rides along as the object of the delegate, which hands it to the callback. The
    // priority decides when in a frame it runs.
    ZDRNodeSetRendererDelegate(node,
        ZDRRendererDelegateCreate(callback, kZDRRendererDelegateDrawsOpaqueContent, action).get());
    ZDRNodeSetRenderingPriority(node, priority);
    return node;
}

// A callback is a plain function and cannot capture, so it gets the closure back from the object
// it is given.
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
        // An empty reference marks the work as done, so only the first frame changes the scene.
        if (!removed)
            return;
        ZDRNodeSetHidden(hidden, true);
        // With this and the next line the last references held here and by the tree are gone, in
        // the middle of a frame that had planned to draw the node.
        ZDRNodeRemoveFromParentNode(removed);
        removed = nullptr;
        add(scene, makePlane(kGrey)); // may want the place of what has gone
    });
    // Priority -1 puts the delegate in front of the planes, so its changes come before they are
    // drawn.
    add(scene, makeDelegateNode(action, -1, call));
    SceneRenderer renderer(kHGLProfile3_2Core, scene);
    renderer.frame();
    renderer.frame();
    // Left and right the background shows at 255, while the kept plane in the middle has 0.5 *
    // 255, rounded to 128.
    EXPECT_EQ(renderer.at(16, 32)[0], 255);
    EXPECT_EQ(renderer.at(32, 32)[0], 128);
    EXPECT_EQ(renderer.at(47, 32)[0], 255);
}

TEST(EnginePipeline, TakesAnyChangeInsideOfAFrame)
{
    uint32_t seed = std::random_device()();
    SCOPED_TRACE(seed);
    RandomScene random(seed);
    // Five delegates with five changes each make 25 changes per frame, spread over all the
    // priorities the random nodes can have.
    auto action = HBCallableCreate<void()>([&] {
        for (int i = 0; i < 5; i++)
            random.change();
    });
    std::vector<HBRef<ZDRNode>> delegates;
    // The delegates are not among the nodes of the random scene, so no change can remove them and
    // each frame runs all five.
    for (int priority = -2; priority <= 2; priority++)
        add(random.scene, delegates.emplace_back(makeDelegateNode(action, priority, call)));
    SceneRenderer renderer(kHGLProfile3_2Core, random.scene);
    for (int i = 0; i < 200; i++)
        renderer.frame();
    // They go before the check: they would change the scene during that very frame, and they have
    // no geometry for the walk to expect.
    for (ZDRNode* node : delegates)
        ZDRNodeRemoveFromParentNode(node);
    renderer.frame();
    expectAllDrawnInOrder(random.scene);
}

TEST(EnginePipeline, StopsScenesThatDrawThemselves)
{
    auto scene = makeScene({makePlane(kGrey)});
    // The callback cannot capture, hence the static. It is set to 0 separately so that a repeated
    // run in one process starts afresh.
    static int count;
    count = 0;
    auto owner = HBStringCreate("owner");
    auto node = ZDRNodeCreate();
    ZDRNodeSetRendererDelegate(node,
        ZDRRendererDelegateCreate(
            [](ZDREngineContext* context, ZDRNode*, HBObject*, ZDRFXRenderPass*) {
                // Drawing the root again reaches this same delegate, which draws the root again,
                // and so on without end unless the engine stops it.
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
    // The delegate runs 16 times, and its last request to draw is refused with one line in the
    // log. The plane is drawn by the frame itself and by the 15 requests that were granted, 16
    // times in all.
    EXPECT_EQ(count, 16);
    EXPECT_EQ(log.take().size(), 1u);
    EXPECT_EQ(renderer.context->rendererContext->stats.drawCount, 16u);
    EXPECT_EQ(renderer.at(32, 32)[0], 128);
}

// Several renderers

static bool samePictures(const SceneRenderer& a, const SceneRenderer& b)
{
    // Byte for byte, without the tolerance used above, as both pictures show the same scene with
    // the same options.
    return std::equal(a.picture->bytes(), a.picture->bytes() + 64 * 64 * 4, b.picture->bytes());
}

// Changes the scene as applications do.
static void commit(const HBRef<ZDRScene>& scene, const std::function<void()>& change)
{
    ZDRTransactionBegin();
    // The closure becomes the object of a command, and the function at the end, which has no
    // captures, unpacks and calls it.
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
    // A geometry without any material has to be drawn too.
    ZDRGeometryRemoveAllMaterialsAndBindInfo(ZDRNodeGetGeometry(other));
    auto otherScene = makeScene({other});
    auto options =
        HBDictionaryCreate({{kZDREngineRenderingOptionForceLighting, HBBooleanFor(true)}});

    // Two renderers share one scene but differ in their options; the third has a scene of its own.
    struct Case {
        HBRef<ZDRScene> scene;
        HBRef<HBDictionary> options;
        std::unique_ptr<SceneRenderer> renderer = nullptr;
    } cases[] = {{scene, nullptr}, {scene, options}, {otherScene, nullptr}};
    std::vector<std::thread> threads;
    for (Case& test : cases) {
        // A turn lasts to the end of its block: here while the renderer is made, in the loop for
        // one frame, so that others get in between frames.
        DrawingTurn turn;
        test.renderer =
            std::make_unique<SceneRenderer>(kHGLProfile3_2Core, test.scene, test.options);
        // The reference to test stays valid because the array outlives the threads, which are
        // joined below.
        threads.emplace_back([&test] {
            for (int i = 0; i < 100; i++) {
                DrawingTurn turn;
                test.renderer->frame();
            }
        });
    }
    threads.emplace_back([&] {
        for (int i = 0; i < 300; i++) {
            commit(scene, [&] {
                auto node = makePlane(kWhite);
                moveTo(node, {i % 5 - 2.0, 1, -0.01 * i}); // one clearly behind the other
                add(scene, node);
                // Every third plane stays, 100 of 300. The others are added and removed in one
                // command.
                if (i % 3)
                    ZDRNodeRemoveFromParentNode(node);
                // The grey runs from 0 to 6/8. The last commit, i = 299, leaves 5/8, since 299 % 7
                // is 5.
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
        // Once all is quiet, a renderer that lived through the changes must show the same as one
        // that never saw them.
        SceneRenderer fresh(kHGLProfile3_2Core, test.scene, test.options);
        fresh.frame();
        test.renderer->frame();
        EXPECT_TRUE(samePictures(*test.renderer, fresh));
    }
    // Options belong to the renderer. If what is kept for the scene were mixed up between the two,
    // their pictures would be alike.
    EXPECT_FALSE(samePictures(*cases[0].renderer, *cases[1].renderer));
}

// What a frame costs

static void addBoxes(const HBRef<ZDRScene>& scene, const HBRef<ZDRMaterial> (&materials)[2])
{
    // Ten columns 0.2 apart, with rows that rise slightly: box 37 lies at x = 7 / 5 - 1 = 0.4 and
    // y = 37 / 50 - 1 = -0.26. Neighbours alternate between the two materials.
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
    // Although stats is a reference, the lambda returns a copy, so the numbers of one frame
    // survive the reset before the next.
    auto countFrame = [&] {
        ZDRRendererContextStats& stats = renderer.context->rendererContext->stats;
        ZDRRendererContextResetStats(renderer.context->rendererContext);
        renderer.frame();
        return stats;
    };
    // The first frames also send what later ones find in place, so they are left out of the
    // comparison.
    countFrame();
    countFrame();
    ZDRRendererContextStats third = countFrame(), fourth = countFrame();
    // All counters lie in front of the times.
    EXPECT_FALSE(std::memcmp(&third, &fourth, offsetof(ZDRRendererContextStats, cpuTime)));
    // The two materials differ only in their colour, so one program serves both.
    EXPECT_EQ(third.prgCount, 1u);
    EXPECT_EQ(third.drawCount, 200u);
    addBoxes(scene, materials);
    // The new boxes are drawn once without being counted, for the same reason as above.
    countFrame();
    ZDRRendererContextStats more = countFrame();
    // A hundred more boxes cost a hundred more draws and two matrices each. The switches between
    // programs stay as they were, however many boxes share them.
    EXPECT_EQ(more.drawCount - third.drawCount, 100u);
    EXPECT_EQ(more.uniformMatrix4Sent - third.uniformMatrix4Sent, 200u);
    EXPECT_EQ(more.prgSwitches, third.prgSwitches);
}
