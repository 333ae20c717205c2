/*
 * Changes floors and lamps at random while two renderers draw the same room, then expects both to
 * show what a newly made renderer shows. A second test makes and drops whole rooms and watches the
 * memory in use. The room keeps its changeable nodes in a list, and the random edits pick from
 * that list, so the box and the eye stay as they were built.
 */
#include "DrawingTurn.h"
#include "LogLines.h"
#include "MemoryInUse.h"
#include "ZandorKit/Vorlane.h"

#include <gtest/gtest.h>

#include <random>

namespace {

// A box above two floors that reflect it, under a light that casts its shadow.
struct LitRoom {
    LitRoom()
    {
        add(VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, 0)))->setPosition({0, 1, 0});
        for (double height : {0.0, -1.0})
            things.push_back(add(makeFloor(height)));
        things.push_back(add(makeLamp()));
        auto eye = add(VORNode::node());
        eye->setCamera(VORCamera::camera());
        eye->setPosition({0, 1, 6});
        // Commits the nodes now, before a renderer or another thread works with the scene.
        VORTransaction::flush();
    }

    HBRef<VORNode> add(const HBRef<VORNode>& node) const
    {
        scene->rootNode()->addChildNode(node);
        return node;
    }

    static HBRef<VORNode> makeFloor(double height)
    {
        auto node = VORNode::nodeWithGeometry(VORFloor::floor());
        node->setPosition({0, height, 0});
        return node;
    }

    static HBRef<VORNode> makeLamp()
    {
        auto node = VORNode::node();
        auto light = VORLight::light();
        light->setType(VORLightTypeSpot);
        light->setCastsShadow(true);
        node->setLight(light);
        node->setPosition({0, 2, 8});
        return node;
    }

    void change()
    {
        VORTransactionScope scope;
        // Without animations the last edit takes effect at once, so the final pictures don't
        // depend on when they are taken.
        VORTransaction::setAnimationDuration(0);
        // A reference, so that the replacement below takes the old node's place in the list. A
        // floor is replaced by a floor and a lamp by a lamp, which keeps two floors and one light
        // in the room.
        auto& node = things[random() % things.size()];
        bool isOn = random() % 2;
        auto floor = HBCast<VORFloor>(node->geometry());
        auto light = node->light();
        switch (random() % 5) {
        case 0:
            node->removeFromParentNode();
            node = add(floor ? makeFloor(-double(random() % 2)) : makeLamp());
            break;
        case 1:
            node->setHidden(isOn);
            break;
        case 2:
            node->setOpacity(isOn ? 1 : 0.5);
            break;
        default:
            if (floor) {
                floor->setReflectivity(isOn ? 0.5 : 0);
                floor->setReflectionFalloffEnd(random() % 2);
            } else if (light) {
                light->setCastsShadow(isOn);
                light->setType(random() % 4 ? VORLightTypeSpot : VORLightTypeDirectional);
            }
        }
    }

    std::mt19937 random{std::random_device{}()};
    HBRef<VORScene> scene = VORScene::scene();
    std::vector<HBRef<VORNode>> things;
};

HBRef<VORRenderer> makeRenderer(const LitRoom& room)
{
    auto renderer = VORRenderer::offscreenRendererWithSize({32, 32});
    renderer->setScene(room.scene);
    return renderer;
}

std::vector<uint8_t> takePicture(const HBRef<VORRenderer>& renderer)
{
    auto picture = renderer->copySnapshotWithSize({32, 32});
    return {picture->bytes(), picture->bytes() + picture->layout.bytesPerRow * 32};
}

} // namespace

TEST(ShadowThreads, ChangeLightsAndFloorsOfASceneThatIsDrawnTwice)
{
    LogLines log;
    LitRoom room;
    HBRef<VORRenderer> renderers[] = {makeRenderer(room), makeRenderer(room)};
    changeWhileDrawn(renderers, [&] { room.change(); });
    // A renderer that has seen none of the edits gives the reference. Anything stale in the two
    // that drew meanwhile shows up as a differing byte.
    auto picture = takePicture(makeRenderer(room));
    for (auto& renderer : renderers)
        EXPECT_EQ(takePicture(renderer), picture);
}

TEST(ShadowsAlone, EndWithTheirScenes)
{
    double halfWay = 0;
    for (int i = 0; i < 20; i++) {
        // Room and renderer are both temporaries that end with this statement.
        takePicture(makeRenderer(LitRoom()));
        // The first ten rounds may fill caches that stay. The last ten together may add less than
        // 3 megabytes, or 0.3 for each room.
        if (i == 9)
            halfWay = megabytesInUse();
    }
    EXPECT_LT(megabytesInUse() - halfWay, 3);
}
