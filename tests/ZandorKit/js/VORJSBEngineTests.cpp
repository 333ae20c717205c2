/*
 * Checks how long script objects, their native nodes, contexts and threads live, and in which
 * order they may go. The tests hold nodes weakly, flush transactions and collect garbage, and then
 * look whether the nodes are there or gone. Others use values on a foreign thread or after their
 * context has ended, join a realm that was made directly with SpiderMonkey, and let several
 * threads edit one scene while it is drawn.
 */
#include "DrawingTurn.h"
#include "MemoryInUse.h"
#include "ScriptContext.h"

#include <gtest/gtest.h>
#include <js/GlobalObject.h>
#include <js/Initialization.h>
#include <js/RealmOptions.h>

#include <cmath>
#include <thread>

// A weak reference doesn't keep its node, so null here means that the last strong one is gone.
static bool isGone(const HBWeak<VORNode>& node)
{
    return !node.get();
}

// Script objects that are more than their node

TEST(VORJSBEngine, FindsObjectsAgainWithAllThatScriptsGaveThem)
{
    ScriptContext scripts;
    auto scene = VORScene::scene();
    scripts.context->globalValue()->setValue(scene, "scene"_hb);
    // Each node gets things that exist only on the script side: its class, the field goal and the
    // property home. One ball lies inside the other, so that a nested one is tested too.
    scripts.run(R"(
        class Ball extends VORNode { goal = 7 }
        for (const node of [new Ball(), new VORNode()]) {
            node.name = node.constructor.name;
            node.home = scene;
            scene.rootNode.addChildNode(node);
        }
        scene.rootNode.childNodeWithName("Ball").addChildNode(new Ball());
        0
    )");
    HBWeak<VORNode> ball = scene->rootNode()->childNodeWithName("Ball"_hb);
    HBWeak<VORNode> inner = ball.get()->childNodes().at(0);
    // No script variable holds the balls now. They must get through the collection because the
    // native tree still has their nodes.
    scripts.context->garbageCollect();
    EXPECT_EQ(scripts.run("{ const ball = scene.rootNode.childNodeWithName('Ball');"
                          "[ball instanceof Ball, ball.goal, ball.childNodes[0].goal,"
                          "scene.rootNode.childNodeWithName('VORNode').home === scene].join() }"),
        "true,7,7,true");

    // Each home leads from a node back to the scene that holds it. These cycles and the global are
    // cut first, so that the scene can go.
    scripts.run("for (const node of scene.rootNode.childNodes) delete node.home; delete scene.x;"
                "delete globalThis.scene");
    scene = nullptr;
    // What one collection releases may free more for the next, so flush and collection come twice.
    VORTransaction::flush();
    scripts.context->garbageCollect();
    VORTransaction::flush();
    scripts.context->garbageCollect();
    EXPECT_TRUE(isGone(ball) && isGone(inner));
}

TEST(VORJSBEngine, KeepsWhatWeakMapsKnowOfObjects)
{
    ScriptContext scripts;
    // The inner braces end the variable node, so that just the tree and the weak key lead to it.
    scripts.run("const speeds = new WeakMap(), root = new VORNode();"
                "{ const node = new VORNode(); speeds.set(node, 7); root.addChildNode(node) }");
    scripts.context->garbageCollect();
    // A new script object for the same node would be another key, and the answer would be
    // undefined.
    EXPECT_EQ(scripts.run("speeds.get(root.childNodes[0])"), "7");
    HBWeak<VORNode> node = scripts.evaluate("root.childNodes[0]")->objectValueOfClass<VORNode>();
    scripts.run("root.childNodes[0].removeFromParentNode()");
    VORTransaction::flush();
    scripts.context->garbageCollect();
    VORTransaction::flush();
    scripts.context->garbageCollect();
    EXPECT_TRUE(isGone(node));
}

// The end of contexts

TEST(VORJSBEngine, LeavesNothingOfContextsThatHaveEnded)
{
    // Memory is first measured after 100 contexts, when what is set up once is there. The 300 that
    // follow may add less than 3 megabytes, about 10 kilobytes each, though each makes 1001 nodes
    // and a cycle through root.self.
    double before = 0;
    for (int i = 0; i < 400; i++) {
        HBWeak<VORNode> node;
        {
            ScriptContext scripts(false);
            auto last = scripts.evaluate("const root = new VORNode(); root.self = root;"
                                         "for (let i = 0; i < 1000; i++)"
                                         "    root.addChildNode(new VORNode());"
                                         "root");
            node = last->objectValueOfClass<VORNode>();
        }
        VORTransaction::flush();
        EXPECT_TRUE(isGone(node));
        if (i == 99)
            before = megabytesInUse();
    }
    EXPECT_LT(megabytesInUse() - before, 3);
}

TEST(VORJSBEngine, LetsScenesOutliveTheirThread)
{
    // Declared outside the thread, so that the scene is still held when the context that made its
    // script objects has ended.
    HBRef<VORScene> scene;
    std::thread([&] {
        ScriptContext scripts;
        scene = scripts
                    .evaluate("const scene = new VORScene(); scene.rootNode.note = 5;"
                              "scene.rootNode.addChildNode(new (class extends VORNode {})());"
                              "scene")
                    ->objectValueOfClass<VORScene>();
    }).join();
    EXPECT_EQ(scene->rootNode()->childNodes().count(), 1);
}

TEST(VORJSBEngine, KeepsValuesAndContextsToTheirThread)
{
    HBRef<VORJSBValue> number, object;
    std::thread([&] {
        ScriptContext scripts;
        number = scripts.evaluate("5");
        object = scripts.evaluate("new VORNode()");
        // Using a value or context on a foreign thread throws, but describing one works there, and
        // so does dropping the last reference, which the move brings about.
        std::thread([&] {
            EXPECT_THROW(number->numberValue(), HBException);
            EXPECT_THROW(scripts.context->evaluateScript("1"_hb), HBException);
            EXPECT_EQ(HBFormat("%@", object), "<VORJSBValue>"); // as the log of a renderer may
            HBRef<VORJSBValue> dropped = std::move(object);
        }).join();
        EXPECT_EQ(number->numberValue(), 5);
        object = scripts.evaluate("new VORNode()");
    }).join();
    // With their context gone, values answer as undefined, not a number or null, and evaluating
    // gives null.
    EXPECT_EQ(number->type(), kVORJSBTypeUndefined);
    EXPECT_TRUE(std::isnan(number->numberValue()));
    EXPECT_EQ(object->objectValue(), nullptr);
    EXPECT_EQ(object->context()->evaluateScript("1"_hb), nullptr);
}

// A program that runs the engine itself, on a thread of its own

static JSObject* createGlobal(JSContext* cx)
{
    // Static, because the engine keeps the pointer for as long as the global lives.
    static constexpr JSClass kClass{
        "global", JSCLASS_GLOBAL_FLAGS, &JS::DefaultGlobalClassOps, nullptr, nullptr, nullptr};
    return JS_NewGlobalObject(cx, &kClass, nullptr, JS::FireOnNewGlobalHook, JS::RealmOptions());
}

// Gives the application a thread with an engine context of its own, with a heap of 64 megabytes.
// Self-hosted code must be initialized before a global can be made. The application has to destroy
// the context itself.
static void runApplication(const std::function<void(JSContext*)>& application)
{
    VORJSBGlobalContext::context(); // starts the engine's library
    std::thread([&] {
        JSContext* cx = JS_NewContext(64 << 20);
        ASSERT_TRUE(cx && JS::InitSelfHostedCode(cx));
        application(cx);
    }).join();
}

TEST(VORJSBEngine, JoinsTheRealmOfAnApplication)
{
    runApplication([](JSContext* cx) {
        // Declared outside the inner braces, so that the values outlive the realm and can be asked
        // once more after the engine's context is destroyed. The rooted global and the entered
        // realm must end before that.
        HBRef<VORJSBValue> number, node;
        {
            JS::RootedObject global(cx, createGlobal(cx));
            JSAutoRealm entered(cx, global);
            auto context = VORJSBGlobalContext::contextWithJSGlobalContext(cx);
            // While a wrapper for the realm lives, asking again gives the same one.
            EXPECT_EQ(VORJSBGlobalContext::contextWithJSGlobalContext(cx), context);
            EXPECT_EQ(context->JSContext(), cx);
            VORInitializeJavascriptContext(context);
            context->evaluateScript("globalThis.kept = new VORNode(); kept.x = 5"_hb);
            context = nullptr;

            // What scripts have stays without our context.
            JS_GC(cx);
            context = VORJSBGlobalContext::contextWithJSGlobalContext(cx);
            number = context->evaluateScript("kept.x + new VORNode().opacity"_hb);
            node = context->evaluateScript("kept"_hb);
            // The kept 5 plus the opacity 1 of a new node.
            EXPECT_EQ(number->numberValue(), 6);
            EXPECT_TRUE(node->objectValueOfClass<VORNode>());
        }
        JS_DestroyContext(cx);
        EXPECT_EQ(number->type(), kVORJSBTypeUndefined);
        EXPECT_EQ(node->objectValue(), nullptr);
    });
}

TEST(VORJSBEngine, FindsItsContextWhileAnotherThreadDropsIt)
{
    runApplication([](JSContext* cx) {
        // A slot that passes on ownership as a bare pointer. Both sides take from it by exchange,
        // so each reference is adopted by exactly one of them.
        std::atomic<VORJSBGlobalContext*> given = nullptr;
        std::atomic<bool> isDone = false;
        std::thread other([&] {
            while (!isDone)
                HBRef<VORJSBGlobalContext>::adopt(given.exchange(nullptr));
        });
        {
            JS::RootedObject global(cx, createGlobal(cx));
            JSAutoRealm entered(cx, global);
            for (int i = 0; i < 10'000; i++) {
                auto context = VORJSBGlobalContext::contextWithJSGlobalContext(cx);
                EXPECT_EQ(context->valueWithNumber(i)->numberValue(), i);
                // Puts this round's reference into the slot and drops the one that the other
                // thread has not fetched yet, if there is one.
                HBRef<VORJSBGlobalContext>::adopt(given.exchange(context.leak()));
            }
        }
        // The other thread must have stopped before the last reference is taken out of the slot,
        // and that must be released before the engine's context goes.
        isDone = true;
        other.join();
        HBRef<VORJSBGlobalContext>::adopt(given);
        JS_DestroyContext(cx);
    });
}

// Threads

TEST(VORJSBEngine, LetsThreadsEditASceneThatIsDrawn)
{
    auto scene = VORScene::scene();
    std::atomic<bool> isDone = false;
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; i++) {
        auto node = VORNode::node();
        scene->rootNode()->addChildNode(node);
        // The node is captured by value, so each thread has its own reference. The flag is shared,
        // and lives until all threads are joined.
        threads.emplace_back([node, &isDone] {
            ScriptContext scripts(false);
            scripts.context->globalValue()->setValue(node, "node"_hb);
            scripts.run("class Ball extends VORNode {}; let count = 0;");
            while (!isDone) {
                // Runs many times in one context, so sphere is a var, which may be declared again,
                // while Ball and count are made once before. Each round adds 20 balls and takes
                // away the oldest above 40. Those left must still be balls with their number.
                EXPECT_EQ(scripts.run(R"(
                    var sphere = Object.assign(new VORSphere(), {segmentCount: 6, radius: 0.1});
                    for (let i = 0; i < 20; i++) {
                        const ball = Object.assign(new Ball(), {geometry: sphere, number: count++});
                        ball.position = new VORVector3(Math.random(), Math.random(), -3);
                        node.addChildNode(ball);
                    }
                    while (node.childNodes.length > 40)
                        node.childNodes[0].removeFromParentNode();
                    VORTransaction.flush();
                    node.childNodes.every(ball => ball instanceof Ball && ball.number < count)
                )"),
                    "true");
            }
        });
    }
    auto renderer = VORRenderer::offscreenRendererWithSize({64, 64});
    renderer->setScene(scene);
    for (int i = 0; i < 100; i++) {
        DrawingTurn turn;
        EXPECT_TRUE(renderer->copySnapshotWithSize({64, 64}));
    }
    isDone = true;
    for (std::thread& thread : threads)
        thread.join();
}
