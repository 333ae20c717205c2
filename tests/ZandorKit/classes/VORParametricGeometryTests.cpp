/*
 * Checks that parametric shapes answer with their new sizes at once, while what is on screen
 * follows through transactions and animations. The first tests ask the shapes alone, and a
 * parameterized suite runs one set of options through the factory methods. Later tests render
 * offscreen and measure the columns a box covers, or write a scene to a file and read it again.
 * The last one has several threads use equal shapes and compares the count of shared meshes before
 * and after, so it has to flush before both counts.
 */
#include "Host/Base/HBFormat.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Primitives/ZDRParametricGeometry.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include "DrawingTurn.h"
#include "SceneRenderer.h"
#include "TemporaryFolder.h"

#include <thread>

TEST(VORParametricGeometry, AnswersBeforeTheNextFlush)
{
    auto box = VORBox::boxWithWidth(1, 2, 3, 0.1);
    VORTransaction::flush();
    // An open transaction holds the new width back from the screen. The box answers 3 and its
    // presentation 1, while the copy, which has never been shown with another width, answers 3 for
    // both.
    VORTransaction::begin();
    box->setWidth(3);
    EXPECT_EQ(box->width(), 3);
    EXPECT_EQ(box->presentationBox()->width(), 1);
    auto copy = box->copy();
    EXPECT_EQ(copy->width(), 3);
    EXPECT_EQ(copy->presentationBox()->width(), 3);
    // The box is centred, so its upper corner is half of each size: 3 / 2, 2 / 2 and 3 / 2. The
    // width of 3 has to count although the transaction is still open.
    VORVector3 low, high;
    box->getBoundingBoxMin(&low, &high);
    EXPECT_EQ(high, (VORVector3{1.5, 1, 1.5}));
    VORTransaction::commit();
    VORTransaction::flush();
    EXPECT_EQ(box->presentationBox()->width(), 3);
    EXPECT_EQ(box->geometryElementCount(), 1);
}

TEST(VORParametricGeometry, HasTheBoxThatIsFixed)
{
    auto sphere = VORSphere::sphereWithRadius(1);
    VORVector3 corner{2, 2, 2}, low, high;
    sphere->setBoundingBoxMin(&low, &corner);
    sphere->getBoundingBoxMin(nullptr, &high);
    EXPECT_EQ(high, corner);
    // Two nulls take the fixed box away, and the sphere goes back to the one that follows from its
    // radius. When reading, a null only means that this corner isn't wanted.
    sphere->setBoundingBoxMin(nullptr, nullptr);
    sphere->getBoundingBoxMin(nullptr, &high);
    EXPECT_EQ(high, (VORVector3{1, 1, 1}));
}

TEST(VORParametricGeometry, SaysItsSizes)
{
    auto text = [](const HBRef<VORGeometry>& shape) {
        // The description is a temporary, so its text is copied before it goes. What follows the
        // last bar is the sizes, without the address, which changes from run to run.
        std::string full(shape->description()->text());
        return full.substr(full.rfind('|'));
    };
    EXPECT_EQ(text(VORPlane::planeWithWidth(2, 3)), "| width=2.000 height=3.000>");
    EXPECT_EQ(text(VORCapsule::capsuleWithCapRadius(0.25, 1)), "| capRadius=0.250 height=1.000>");
    EXPECT_EQ(text(VORTorus::torusWithRingRadius(2, 1)), "| ringRadius=2.000 pipeRadius=1.000>");
    auto ball = VORSphere::sphereWithRadius(2);
    ball->setName("ball"_hb);
    EXPECT_EQ(
        ball->description()->text(), HBFormat("<VORSphere: %p 'ball' | radius=2.000>", ball.get()));
}

TEST(VORSphere, IsGeodesicOrHalfOrNeither)
{
    auto sphere = VORSphere::sphereWithRadius(1);
    sphere->setHemispheric(true);
    sphere->setGeodesic(false);
    EXPECT_TRUE(sphere->isHemispheric());
    // Geodesic wins over hemispheric when it is turned on. Turning it off, as above, leaves the
    // hemisphere alone.
    sphere->setGeodesic(true);
    EXPECT_FALSE(sphere->isHemispheric());
    EXPECT_TRUE(sphere->presentationSphere() && sphere->isGeodesic());
    VORTransaction::flush();
    EXPECT_TRUE(sphere->presentationSphere()->isGeodesic());
}

// Factory methods

struct FactoryCase {
    // Becomes part of the test's name, so it must be unique and made of letters and digits only.
    const char* name;
    HBRef<VORGeometry> (*create)(const HBRef<HBDictionary>& options);
    // Property keys with the expected values. They are all read as double, so a count compares as
    // a number and a flag as 0 or 1.
    std::vector<std::pair<HBString*, double>> values;
};

class Factory : public testing::TestWithParam<FactoryCase> { };

TEST_P(Factory, TakesTheOptionsOfItsShape)
{
    auto options = HBMutableDictionaryCreate();
    // Counts up so that each key has a number of its own and a mix-up shows: width 2, height 3,
    // chamfer 4, rotation 5, pipe 6, ring 7, cap 8.
    int64_t segments = 2;
    for (HBString* key : {VORPrimitiveWidthSegments, VORPrimitiveHeightSegments,
             VORPrimitiveChamferSegments, VORPrimitiveRotationSegments, VORPrimitivePipeSegments,
             VORPrimitiveRingSegments, VORPrimitiveCapSegments})
        options->set(key, HBNumberCreate(segments++).get());
    options->set(VORPrimitiveLengthSegments, "4"_hb); // no number
    options->set(VORPrimitiveSphereType, "kPrimitiveTypeGeosphere"_hb);
    auto shape = GetParam().create(options);
    for (auto [key, value] : GetParam().values)
        EXPECT_EQ(shape->valueForKey<double>(key), value) << key->text();
    // A shape must also come out when there are no options at all.
    EXPECT_TRUE(GetParam().create(nullptr));
}

using Options = HBRef<HBDictionary>;
// The lambdas capture nothing and spell out their return type, because they turn into the plain
// function pointer of FactoryCase only if the types match exactly.
INSTANTIATE_TEST_SUITE_P(VORGeometry, Factory,
    testing::Values(FactoryCase{"Plane",
                        [](const Options& options) -> HBRef<VORGeometry> {
                            return VORGeometry::planeWithWidth(5, 6, options);
                        },
                        {{"width"_hb, 5}, {"height"_hb, 6}, {"widthSegmentCount"_hb, 2},
                            {"heightSegmentCount"_hb, 3}}},
        FactoryCase{"Box",
            [](const Options& options) -> HBRef<VORGeometry> {
                // The length count stays 1: the text "4" in the options is not taken for a number.
                return VORGeometry::boxWithWidth(5, 6, 7, 0.5, options);
            },
            {{"length"_hb, 7}, {"chamferRadius"_hb, 0.5}, {"widthSegmentCount"_hb, 2},
                {"lengthSegmentCount"_hb, 1}, {"chamferSegmentCount"_hb, 4}}},
        FactoryCase{"Pyramid",
            [](const Options& options) -> HBRef<VORGeometry> {
                return VORGeometry::pyramidWithWidth(5, 6, 7, options);
            },
            {{"length"_hb, 7}, {"heightSegmentCount"_hb, 3}}},
        FactoryCase{"Sphere",
            [](const Options& options) -> HBRef<VORGeometry> {
                // The segment count comes from the rotation key, and the sphere type in the
                // options makes it geodesic.
                return VORGeometry::sphereWithRadius(2, options);
            },
            {{"radius"_hb, 2}, {"segmentCount"_hb, 5}, {"geodesic"_hb, 1}, {"hemispheric"_hb, 0}}},
        FactoryCase{"Cylinder",
            [](const Options& options) -> HBRef<VORGeometry> {
                return VORGeometry::cylinderWithRadius(2, 3, options);
            },
            {{"radius"_hb, 2}, {"height"_hb, 3}, {"radialSegmentCount"_hb, 5},
                {"heightSegmentCount"_hb, 3}}},
        FactoryCase{"Cone",
            [](const Options& options) -> HBRef<VORGeometry> {
                // The height comes first here, then the top and the bottom radius, unlike the
                // cylinder, which takes its radius first.
                return VORGeometry::coneWithHeight(2, 0, 1, options);
            },
            {{"topRadius"_hb, 0}, {"bottomRadius"_hb, 1}, {"height"_hb, 2},
                {"radialSegmentCount"_hb, 5}}},
        FactoryCase{"Tube",
            [](const Options& options) -> HBRef<VORGeometry> {
                return VORGeometry::tubeWithInnerRadius(1, 2, 3, options);
            },
            {{"innerRadius"_hb, 1}, {"outerRadius"_hb, 2}, {"height"_hb, 3},
                {"radialSegmentCount"_hb, 5}}},
        FactoryCase{"Capsule",
            [](const Options& options) -> HBRef<VORGeometry> {
                // The cap count is 24 and not the 8 that the options hold under the cap key.
                return VORGeometry::capsuleWithRadius(1, 3, options);
            },
            {{"capRadius"_hb, 1}, {"height"_hb, 3}, {"radialSegmentCount"_hb, 5},
                {"capSegmentCount"_hb, 24}}},
        FactoryCase{"Torus",
            [](const Options& options) -> HBRef<VORGeometry> {
                // The ring count is the 5 of the rotation key, not the 7 of the ring key.
                return VORGeometry::torusWithRingRadius(2, 1, options);
            },
            {{"ringRadius"_hb, 2}, {"pipeRadius"_hb, 1}, {"ringSegmentCount"_hb, 5},
                {"pipeSegmentCount"_hb, 6}}}),
    [](const auto& info) { return info.param.name; });

// Pictures

static std::pair<int64_t, int64_t> columnsOf(const HBRef<HGImage>& picture)
{
    int64_t first = -1, last = -1;
    const uint8_t* middle =
        picture->bytes() + picture->layout.height / 2 * picture->layout.bytesPerRow;
    for (int64_t x = 0; x < picture->layout.width; x++) {
        if (!middle[x * 4 + 3])
            continue;
        first = first < 0 ? x : first;
        last = x;
    }
    return {first, last};
}

// The projection is orthographic, so the distance of 5 doesn't change any width. A scale of 2 is
// half the height of the view, so 64 pixels show 4 units, 16 pixels for each.
static HBRef<VORNode> makeEye()
{
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->camera()->setUsesOrthographicProjection(true);
    eye->camera()->setOrthographicScale(2);
    eye->setPosition({0, 0, 5});
    return eye;
}

TEST(VORParametricGeometry, GrowsOnTheScreen)
{
    auto scene = VORScene::scene();
    auto box = VORBox::boxWithWidth(1, 1, 1, 0);
    scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(box));
    scene->rootNode()->addChildNode(makeEye());
    auto renderer = VORRenderer::offscreenRendererWithSize({64, 64});
    renderer->setScene(scene);
    // Shows the box with its width of 1 first, so that the animation has something to start from.
    renderer->render();
    VORTransaction::begin();
    VORTransaction::setAnimationDuration(1);
    VORTransaction::setAnimationTimingFunction(HCMediaTimingFunctionCreateWithName("linear"_hb));
    box->setWidth(3);
    VORTransaction::commit();
    double start = ZDRTransactionGetAtomicTime();
    EXPECT_EQ(box->width(), 3);
    auto columns = [&](double time) {
        renderer->setSystemTime(start + time);
        return columnsOf(renderer->copySnapshotWithSize({64, 64}));
    };
    // At 16 pixels per unit, widths of 1, 2 and 3 cover 16, 32 and 48 columns around the middle:
    // 24 to 39, 16 to 47 and 8 to 55.
    EXPECT_EQ(columns(0), std::pair(int64_t(24), int64_t(39)));
    EXPECT_EQ(columns(0.5), std::pair(int64_t(16), int64_t(47)));
    EXPECT_EQ(columns(1), std::pair(int64_t(8), int64_t(55)));
}

TEST(VORPlane, AnimatesItsCornersByTheirOwnName)
{
    auto scene = VORScene::scene();
    auto plane = VORPlane::planeWithWidth(1, 1);
    scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(plane));
    auto animation = HCBasicAnimationCreate("cornerRadius"_hb);
    animation->fromValue = HBNumberCreate(0.0);
    animation->toValue = HBNumberCreate(0.5);
    // The offset starts the animation in its middle, where the radius is 0.25. Being so long, it
    // hardly moves while the test runs: the tolerance of 0.01 is worth 20 seconds.
    animation->duration = 1000;
    animation->timeOffset = 500;
    plane->addAnimation(animation);
    auto renderer = VORRenderer::offscreenRendererWithSize({8, 8});
    renderer->setScene(scene);
    renderer->render();
    EXPECT_NEAR(plane->presentationPlane()->cornerRadius(), 0.25, 0.01);
}

TEST(VORFloor, ComesBackFromAFile)
{
    TemporaryFolder folder;
    auto url = HBURLCreateWithFileSystemPath(folder / "floor.zdr");
    {
        // The scene and floor that are written go away with this block, so what is checked below
        // can only come from the file.
        auto scene = VORScene::scene();
        auto floor = VORFloor::floor();
        floor->setReflectivity(0.75);
        floor->setReflectionFalloffStart(1);
        floor->setReflectionFalloffEnd(3);
        scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(floor));
        VORTransaction::flush();
        ASSERT_TRUE(scene->writeToURL(
            url, HBDictionaryCreate({{VORSceneSourceFormat, VORSceneSourceFormatZDR}})));
    }
    auto scene = VORScene::sceneWithURL(url);
    ASSERT_TRUE(scene);
    auto floor = HBCast<VORFloor>(scene->rootNode()->childNodes().at(0)->geometry());
    ASSERT_TRUE(floor);
    EXPECT_EQ(floor->reflectivity(), 0.75);
    EXPECT_EQ(floor->reflectionFalloffStart(), 1);
    EXPECT_EQ(floor->reflectionFalloffEnd(), 3);
    EXPECT_EQ(floor->materials().count(), 1);
}

// Two scenes are drawn while a third thread makes, changes and drops the same shapes.
TEST(VORParametricGeometry, SharesMeshesAmongThreads)
{
    // Settles what earlier tests have left, so that their meshes don't go missing from the count
    // later.
    VORTransaction::flush();
    int64_t before = ZDRParametricGeometryGetSharedMeshCount();
    {
        // Odd numbers give spheres and even ones boxes, and every third shape gets a normal map.
        // Twelve shapes therefore hold each of the four combinations at least twice.
        auto makeShape = [](int i) -> HBRef<VORGeometry> {
            HBRef<VORGeometry> shape = i % 2 ? HBRef<VORGeometry>(VORSphere::sphereWithRadius(1))
                                             : HBRef<VORGeometry>(VORBox::boxWithWidth(1, 1, 1, 0));
            if (i % 3 == 0)
                shape->firstMaterial()->normal()->setContents(HGColorCreate(0.5, 0.5, 1));
            return shape;
        };
        std::atomic<bool> isDone = false;
        auto draw = [&](const HBRef<VORRenderer>& renderer) {
            auto scene = VORScene::scene();
            for (int i = 0; i < 12; i++)
                scene->rootNode()->addChildNode(VORNode::nodeWithGeometry(makeShape(i)));
            renderer->setScene(scene);
            while (!isDone) {
                {
                    // The turn covers the rendering only. The copying below runs outside it, at
                    // the same time as whatever the other threads do.
                    DrawingTurn turn;
                    renderer->render();
                }
                for (VORNode* node : scene->rootNode()->childNodes())
                    node->setGeometry(node->geometry()->copy());
            }
        };
        HBRef<VORRenderer> renderers[2];
        for (auto& renderer : renderers)
            renderer = VORRenderer::offscreenRendererWithSize({16, 16});
        // The threads hold isDone and makeShape by reference, so they must be joined before this
        // block ends.
        std::thread first(draw, renderers[0]), second(draw, renderers[1]);
        for (auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
             std::chrono::steady_clock::now() < end;) {
            for (int i = 0; i < 12; i++) {
                auto shape = makeShape(i);
                VORVector3 low, high;
                shape->copy()->getBoundingBoxMin(&low, &high);
                shape->geometryElementCount();
                // Changes a shape whose mesh may be in use elsewhere through an equal sphere,
                // which must keep its own radius.
                if (auto sphere = HBCast<VORSphere>(shape))
                    sphere->setRadius(i);
            }
            VORTransaction::flush();
        }
        isDone = true;
        first.join();
        second.join();
    }
    VORTransaction::flush();
    VORTransaction::flush(); // of what the first one has let go
    EXPECT_EQ(ZDRParametricGeometryGetSharedMeshCount(), before);
}
