/*
 * Draws, edits, copies, measures and hit-tests texts from several threads and checks that each
 * measurement fits the latest edit. The edits are made on the main thread, which also flushes
 * them, while the others loop until an atomic flag is set and are joined at the end. Depth serves
 * as the measure because it can be set exactly and read back from a bounding box.
 */
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <gtest/gtest.h>
#include <thread>

// Two threads draw a scene with texts each, while a third one edits, copies and measures them.
TEST(TextThreads, DrawEditAndMeasureSideBySide)
{
    struct World {
        HBRef<ZDRScene> scene = ZDRSceneCreate();
        HBRef<ZDRNode> nodes[3] = {ZDRNodeCreate(), ZDRNodeCreate(), ZDRNodeCreate()};
        HBRef<VORText> texts[3];
    };
    World worlds[2];
    for (World& world : worlds) {
        auto root = ZDRNodeCreate();
        ZDRSceneSetRootNode(world.scene, root);
        for (int i = 0; i < 3; i++) {
            world.texts[i] = VORText::textWithString("Text"_hb, i);
            ZDRNodeSetGeometry(world.nodes[i], world.texts[i]->geometryRef().get());
            ZDRNodeAddChildNode(root, world.nodes[i]);
        }
    }
    VORTransaction::flush();

    std::atomic<bool> isOver = false;
    auto draw = [&isOver](const World& world) {
        while (!isOver) {
            // The lock of the transaction comes before that of the scene, and both are held while
            // the meshes are asked for.
            ZDRTransactionLock();
            ZDRSceneLock(world.scene);
            for (const HBRef<ZDRNode>& node : world.nodes)
                EXPECT_TRUE(ZDRGeometryGetMesh(ZDRNodeGetGeometry(node)));
            ZDRSceneUnlock(world.scene);
            ZDRTransactionUnlock();
        }
    };
    // A thread gets a copy of its World, but the references in it lead to the same scene and
    // nodes, so the edits below do concern what is drawn.
    std::thread first(draw, worlds[0]), second(draw, worlds[1]);
    for (int round = 0; round < 300; round++) {
        // The two remainders together reach all six texts within six rounds: 0/0, 1/1, 0/2, 1/0,
        // 0/1 and 1/2.
        HBRef<VORText>& text = worlds[round % 2].texts[round % 3];
        text->setString(HBStringCreateWithFormat("Text %d", round % 10));
        text->setExtrusionDepth(1 + round % 4);
        text->setChamferRadius(round % 5 * 0.1);
        VORVector3 low, high;
        ASSERT_TRUE(text->getBoundingBoxMin(&low, &high));
        // Measured before the flush, so the box has to follow edits that are still waiting. In
        // round 5 the depth is 1 + 5 % 4 = 2.
        EXPECT_EQ(high.z - low.z, 1 + round % 4);
        auto copy = text->copy();
        copy->setFont(HTFontCreate("DejaVu Serif"_hb, 10 + round % 7));
        // Only the copy gets the small font of 10 to 16 points. The text keeps its own, or the
        // heights would come out equal.
        EXPECT_LT(copy->textSize().height, text->textSize().height);
        VORTransaction::flush();
    }
    isOver = true;
    first.join();
    second.join();
}

// A node outside of all scenes shows the same text as one that another thread looks at.
TEST(TextThreads, MeasureAndFlattenWhatASceneShows)
{
    auto scene = VORScene::scene();
    auto text = VORText::textWithString("Text"_hb, 1);
    scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(text));
    auto outside = VORNode::node();
    outside->addChildNode(VORNode::nodeWithGeometry(text));
    VORTransaction::flush();
    std::atomic<bool> isOver = false;
    std::thread looking([&] {
        while (!isOver)
            scene->rootNode()->hitTestWithSegmentFromPoint({5, 5, 9}, {5, 5, -9});
    });
    for (int i = 1; i < 200; i++) {
        text->setExtrusionDepth(i);
        VORTransaction::flush();
        VORVector3 low, high;
        // The presentation node and the flattened clone are asked after the flush, and both have
        // to show depth i although the other thread uses the same text.
        ASSERT_TRUE(outside->presentationNode()->getBoundingBoxMin(&low, &high));
        EXPECT_EQ(high.z - low.z, i);
        ASSERT_TRUE(outside->flattenedClone()->getBoundingBoxMin(&low, &high));
        EXPECT_EQ(high.z - low.z, i);
    }
    isOver = true;
    looking.join();
}
