#include "SceneRenderer.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"

#include <cstdlib>
#include <malloc.h>
#include <sys/resource.h>

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // they have their own malloc

static long countPageFaults()
{
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_minflt;
}

// Memory that the process takes from the system anew while it draws. -1 on a graphics card.
static long countPageFaultsOfFrames()
{
    auto ball = ZDRParametricGeometryCreate(nullptr, kZDRSphereCallBacks);
    ZDRParametricGeometrySetIntValue(ball, kZDRParameterSegmentCount, 96);
    auto scene = makeScene({makeLight(kZDRLightTypeDirectional)});
    for (int i = 0; i < 300; i++) {
        auto node = ZDRNodeCreate();
        ZDRNodeSetGeometry(node, ball);
        moveTo(node, {i % 20 * 0.3 - 3, i / 20 * 0.3 - 2, 0});
        ZDRNodeAddChildNode(ZDRSceneGetRootNode(scene), node);
    }
    SceneRenderer renderer(kHGLProfile3_2Core, scene);
    if (!renderer.context->rendererContext->drawsOnProcessor)
        return -1;
    long before = countPageFaults();
    for (int i = 0; i < 20; i++)
        renderer.frame();
    return countPageFaults() - before;
}

TEST(SoftwareGLMemoryAlone, StaysWithTheProcessBetweenDraws)
{
    EXPECT_LT(countPageFaultsOfFrames(), 100'000);
}

// How Mesa's threads share their memory depends on the machine, so this asks malloc itself: it maps
// large blocks alone and gives them back, unless it has learnt to keep them.
TEST(SoftwareGLMemoryAlone, GoesBackToTheSystemAsTheProgramHasSet)
{
    mallopt(M_TRIM_THRESHOLD, 131072);
    SceneRenderer renderer(kHGLProfile3_2Core, makeScene({}));
    renderer.frame();
    size_t before = mallinfo2().hblks;
    void* volatile block = std::malloc(1 << 20);
    EXPECT_EQ(mallinfo2().hblks, before + 1);
    std::free(block);
}

#endif
