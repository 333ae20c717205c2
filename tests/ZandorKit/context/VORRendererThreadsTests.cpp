#include "DrawingTurn.h"
#include "Host/Base/HBClock.h"
#include "MemoryInUse.h"
#include "SceneRenderer.h"
#include "ZandorKit/Vorlane.h"

#include <random>
#include <thread>

namespace {

// Boxes of any colour before a camera that sees all of them.
struct Crowd {
    HBRef<VORScene> scene = VORScene::scene();
    HBRef<VORNode> eye = VORNode::node();
    std::vector<HBRef<VORNode>> boxes;

    Crowd()
    {
        eye->setCamera(VORCamera::camera());
        eye->setPosition({0, 0, 12});
        scene->rootNode()->addChildNode(eye);
        for (int i = 0; i < 10; i++) {
            auto box = VORNode::nodeWithGeometry(VORBox::boxWithWidth(1, 1, 1, i % 2 ? 0.2 : 0));
            scene->rootNode()->addChildNode(box);
            boxes.push_back(box);
        }
    }

    void edit(std::mt19937& random)
    {
        auto below = [&](int end) { return std::uniform_int_distribution(0, end - 1)(random); };
        auto& box = boxes[size_t(below(10))];
        VORVector3 place{below(80) / 10.0 - 4, below(80) / 10.0 - 4, below(4) - 2.0};
        VORTransactionScope scope;
        VORTransaction::setAnimationDuration(below(2) * 0.02);
        switch (below(5)) {
        case 0:
            box->geometry()->firstMaterial()->diffuse()->setContents(
                HGColorCreate(below(2), below(2), below(2), 1));
            break;
        case 1:
            box->removeFromParentNode();
            break;
        case 2:
            scene->rootNode()->addChildNode(box);
            break;
        case 3:
            scene->background()->setContents(HGColorCreate(below(2), 0, 0, 1));
            break;
        default:
            box->setPosition(place);
        }
    }
};

std::vector<uint8_t> takePicture(const HBRef<VORRenderer>& renderer)
{
    auto picture = renderer->copySnapshotWithSize({48, 48});
    return picture ? std::vector<uint8_t>(
               picture->bytes(), picture->bytes() + picture->layout.bytesPerRow * 48)
                   : std::vector<uint8_t>();
}

} // namespace

TEST(VORRendererThreads, ShowAtRestWhatAFreshRendererShows)
{
    Crowd crowds[2];
    std::random_device seeds;
    std::atomic<bool> isOver = false;
    HBRef<VORRenderer> renderers[3];
    std::vector<std::thread> threads;
    VORTransaction::flush();
    for (int i = 0; i < 3; i++) {
        threads.emplace_back([&, i, seed = seeds()] {
            std::mt19937 random(seed);
            auto& renderer = renderers[i];
            do {
                DrawingTurn turn;
                if (!renderer || random() % 16 == 0)
                    renderer = VORRenderer::offscreenRendererWithSize({48, 48});
                if (!renderer->scene() || random() % 8 == 0)
                    renderer->setScene(crowds[random() % 2].scene);
                renderer->setAutoenablesDefaultLighting(true);
                renderer->setJitteringEnabled(random() % 4 == 0);
                renderer->renderAtTime(HBClockNow());
                renderer->hitTest(ZDRVector2{24, 24});
            } while (!isOver);
            renderer->setJitteringEnabled(false);
        });
    }
    std::mt19937 random(seeds());
    for (int i = 0; i < 600; i++)
        crowds[i % 2].edit(random);
    isOver = true;
    for (auto& thread : threads)
        thread.join();

    VORTransaction::flush();
    HBMainQueueRun();
    VORTransaction::flush();
    double end = HBClockNow() + 10;
    for (auto& renderer : renderers) {
        renderer->renderAtTime(end);
        auto fresh = VORRenderer::offscreenRendererWithSize({48, 48});
        fresh->setScene(renderer->scene());
        fresh->setAutoenablesDefaultLighting(true);
        fresh->setSystemTime(end);
        renderer->setSystemTime(end);
        auto picture = takePicture(fresh);
        ASSERT_FALSE(picture.empty());
        EXPECT_EQ(takePicture(renderer), picture);
    }
}

TEST(VORRendererThreads, LeaveNothingBehind)
{
    Crowd crowd;
    VORTransaction::flush();
    double before = 0;
    for (int i = 0; i < 120; i++) {
        if (i == 40)
            before = megabytesInUse();
        auto renderer = VORRenderer::offscreenRendererWithSize({48, 48});
        renderer->setScene(crowd.scene);
        EXPECT_FALSE(takePicture(renderer).empty());
        std::thread([renderer = std::move(renderer)]() mutable { renderer = nullptr; }).join();
    }
    EXPECT_LT(megabytesInUse() - before, 20); // a context alone takes a megabyte
}
