/*
 * Renders VORLayer objects as the material contents of a wall in a second scene and checks which
 * rows of a 64 by 64 picture come out red. The fixture owns the scene that the layers show, while
 * Wall owns the scene and the renderer that look at a layer. A test changes the shown scene or the
 * layer and then takes a new picture through redRows. Orthographic eyes and constant lighting on
 * the planes keep the rows exact: one unit of height is 32 rows.
 */
#include "GLPicture.h"
#include "Host/Compositor/HCAnimation.h"
#include "ZandorKit/Vorlane.h"

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>

static constexpr uint32_t kRed = 0xFFFF0000, kWhite = 0xFFFFFFFF;

// Constant lighting passes the contents through unshaded, so that pixels can be compared for
// equality. A width of 2 spans the picture seen by the eye of makeScene.
static HBRef<VORNode> makePlane(double height, const HBRef<HBObject>& contents)
{
    auto plane = VORPlane::planeWithWidth(2, height);
    plane->firstMaterial()->setLightingModelName(VORLightingModelConstant);
    plane->firstMaterial()->diffuse()->setContents(contents);
    return VORNode::nodeWithGeometry(plane);
}

// The given node becomes child 0 and the eye child 1, which FitTheirPlanesToWhatIsInView relies
// on. The eye sees y from -1 to 1, so y = 0.5 lies at row 16 of 64.
static HBRef<VORScene> makeScene(const HBRef<VORNode>& node)
{
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->camera()->setUsesOrthographicProjection(true);
    eye->setPosition({0, 0, 5});
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(node);
    scene->rootNode()->addChildNode(eye);
    return scene;
}

namespace {

// Layers of one scene, whose red plane fills their upper half.
struct VORLayers : testing::Test {
    // The name is what the key path in MoveThingsForThemselves looks up. A height of 1 centred at
    // 0.5 covers y 0 to 1, which is rows 0 to 31.
    VORLayers()
    {
        half->setName("half"_hb);
        half->setPosition({0, 0.5, 0});
    }

    HBRef<VORLayer> makeLayer() const
    {
        auto layer = VORLayer::layer();
        layer->setBounds({0, 0, 32, 32});
        // 32 points at scale 2 give 64 pixels, one for each pixel of Wall's picture, so the edge
        // between red and white stays sharp.
        layer->setContentsScale(2);
        layer->setBackgroundColor(HGColorCreate(1, 1, 1));
        layer->setScene(scene);
        return layer;
    }

    // Must be declared before the scene, whose initialiser uses it.
    HBRef<VORNode> half = makePlane(1, HGColorCreate(1, 0, 0));
    HBRef<VORScene> scene = makeScene(half);
};

// A wall in another scene that shows the layer and fills the picture.
struct Wall {
    explicit Wall(const HBRef<VORLayer>& layer)
        : node(makePlane(2, layer))
    {
        renderer->setScene(makeScene(node));
    }

    // The rows that are red, from the top. The others must be white.
    std::pair<int, int> redRows() const
    {
        auto picture = renderer->copySnapshotWithSize({64, 64});
        // Without a red row both keep these values, and the result is {64, -1}.
        int first = 64, last = -1;
        for (int y = 0; y < 64; y++) {
            uint32_t row[64];
            // Rows may be padded, so the step is bytesPerRow although 256 bytes are read.
            std::memcpy(row, picture->bytes() + y * picture->layout.bytesPerRow, sizeof row);
            for (uint32_t pixel : row)
                EXPECT_EQ(pixel, row[0]);
            EXPECT_TRUE(row[0] == kRed || row[0] == kWhite) << y << " " << std::hex << row[0];
            first = row[0] == kRed ? std::min(first, y) : first;
            last = row[0] == kRed ? y : last;
        }
        return {first, last};
    }

    HBRef<VORNode> node;
    HBRef<VORRenderer> renderer = VORRenderer::offscreenRendererWithSize({64, 64});
};

using Rows = std::pair<int, int>;

} // namespace

TEST_F(VORLayers, StandUprightOnThingsInAnotherScene)
{
    auto layer = makeLayer();
    Wall wall(layer);
    EXPECT_EQ(wall.redRows(), Rows(0, 31));
    half->setPosition({0, -0.5, 0});
    EXPECT_EQ(wall.redRows(), Rows(32, 63));
    // From here on the layer alone keeps the new scene alive.
    layer->setScene(makeScene(makePlane(2, HGColorCreate(1, 0, 0))));
    EXPECT_EQ(wall.redRows(), Rows(0, 63));
    auto contents = wall.node->geometry()->firstMaterial()->diffuse();
    EXPECT_EQ(contents->contents(), layer);
    contents->setContents(HGColorCreate(1, 1, 1));
    EXPECT_EQ(wall.redRows(), Rows(64, -1));
    EXPECT_FALSE(contents->layer());
}

// All lies beyond the planes of its camera.
TEST_F(VORLayers, FitTheirPlanesToWhatIsInView)
{
    // The eye stands at z = 5 and the red plane at z = 0, so a far plane at 2 cuts it off unless
    // the layer's renderer fits the planes.
    scene->rootNode()->childNodes().at(1)->camera()->setZFar(2);
    for (bool adjusts : {false, true}) {
        auto layer = makeLayer();
        layer->renderer()->setAutoAdjustCamera(adjusts);
        EXPECT_EQ(Wall(layer).redRows(), adjusts ? Rows(0, 31) : Rows(64, -1));
    }
}

TEST_F(VORLayers, KeepNothingOfARendererThatHasShownThem)
{
    auto layer = makeLayer();
    // The layer outlives the wall, so a context that survives the inner block would be one that
    // the layer holds on to.
    HBWeak<HGLContext> context;
    {
        Wall wall(layer);
        EXPECT_EQ(wall.redRows(), Rows(0, 31));
        context = HBWeak(wall.renderer->context().get());
    }
    EXPECT_FALSE(context.get());
}

TEST_F(VORLayers, SayWhatTheyShow)
{
    std::string text(makeLayer()->description()->text());
    EXPECT_TRUE(text.starts_with("<VORLayer: ")) << text;
    EXPECT_NE(text.find("currentTime=0.000000 frame={{0, 0}, {32, 32}}"), text.npos) << text;
}

// The scene and its other pictures stay as they are.
TEST_F(VORLayers, MoveThingsForThemselves)
{
    auto layer = makeLayer(), other = makeLayer();
    auto animation = HCBasicAnimationCreate("scene.half.position"_hb);
    // Equal ends hold the plane at y = 0 whenever the frame is drawn. It then covers y -0.5 to
    // 0.5, rows 16 to 47. The long duration outlasts the test.
    animation->fromValue = animation->toValue = VORBoxed(VORVector3{0, 0, 0}).object;
    animation->duration = 1000;
    layer->addAnimation(animation, "down"_hb);
    Wall wall(layer), otherWall(other);
    // The walls take turns twice, so an animated position left behind in the shared scene would
    // show in the other wall or in the next frame.
    for (int frame = 0; frame < 2; frame++) {
        EXPECT_EQ(wall.redRows(), Rows(16, 47));
        EXPECT_EQ(otherWall.redRows(), Rows(0, 31));
        EXPECT_EQ(half->presentationNode()->position(), (VORVector3{0, 0.5, 0}));
    }
    EXPECT_LE(wall.renderer->nextFrameTime(), HBClockNow()); // it may move on
    layer->removeAnimationForKey("down"_hb);
    EXPECT_EQ(wall.redRows(), Rows(0, 31));
    EXPECT_EQ(wall.renderer->nextFrameTime(), INFINITY);
}

// Down by a quarter of the picture in each second of the scene.
TEST_F(VORLayers, ShowTheirSceneAtATimeOfTheirOwn)
{
    auto animation = HCBasicAnimationCreate("position"_hb);
    // From 1 to -3 in 8 seconds is half a unit, or 16 rows, a second. At time 0 the plane covers y
    // 0.5 to 1.5, of which rows 0 to 15 are in view.
    animation->fromValue = VORBoxed(VORVector3{0, 1, 0}).object;
    animation->toValue = VORBoxed(VORVector3{0, -3, 0}).object;
    animation->duration = 8;
    animation->usesSceneTimeBase = true;
    half->addAnimation(animation);
    auto layer = makeLayer();
    Wall wall(layer);
    EXPECT_EQ(wall.redRows(), Rows(0, 15));
    // The scene is then shown at 5 - 2 = 3 seconds, with the plane centred at 1 - 3 * 0.5 = -0.5.
    layer->setBeginTime(2);
    layer->setTimeOffset(5);
    EXPECT_EQ(wall.redRows(), Rows(32, 63));
    EXPECT_EQ(layer->currentTime(), 0);
}

// A reflecting floor draws them first, into a mirrored picture. Light falls on the ball's outside.
TEST_F(VORLayers, ShowTheOutsideOfThingsAboveAFloor)
{
    auto lamp = VORNode::node();
    lamp->setLight(VORLight::light());
    lamp->light()->setType(VORLightTypeDirectional);
    auto shown = makeScene(VORNode::nodeWithGeometry(VORSphere::sphereWithRadius(0.8)));
    shown->rootNode()->addChildNode(lamp);
    for (int32_t profile : {kHGLProfileLegacy, kHGLProfile3_2Core}) {
        std::vector<HBRef<HGImage>> pictures;
        // The picture with the dull floor is the reference. The eye sees either floor edge on, so
        // the two must be equal.
        for (double reflectivity : {0.5, 0.0}) {
            auto layer = makeLayer();
            layer->setScene(shown);
            auto floor = VORFloor::floor();
            floor->setReflectivity(reflectivity);
            auto ground = VORNode::nodeWithGeometry(floor);
            ground->setPosition({0, -1, 0});
            auto room = makeScene(makePlane(2, layer));
            room->rootNode()->addChildNode(ground);
            auto context = HGLContextCreate(HGLPixelFormatChoose(profile, 24, 8, 0).get());
            auto renderer = VORRenderer::offscreenRendererWithSize({64, 64}, context);
            renderer->setScene(room);
            pictures.push_back(renderer->copySnapshotWithSize({64, 64}));
        }
        EXPECT_GT(pictures[0]->bytes()[32 * pictures[0]->layout.bytesPerRow + 4 * 32], 250);
        expectPicture(pictures[0], pictures[1], "the layer above a dull floor", 0);
    }
}

// Each frame shows the picture before.
TEST_F(VORLayers, MayBeInTheSceneThatTheyShow)
{
    auto layer = makeLayer();
    auto mirror = makePlane(1, layer);
    mirror->setPosition({0, -0.5, 0});
    scene->rootNode()->addChildNode(mirror);
    auto renderer = VORRenderer::offscreenRendererWithSize({64, 64});
    renderer->setScene(scene);
    HBRef<HGImage> picture;
    for (int frame = 0; frame < 4; frame++)
        picture = renderer->copySnapshotWithSize({64, 64});
    // The mirror squeezes the whole last picture into rows 32 to 63, so row y shows row 2 * (y -
    // 32). Row 40 shows row 16, red after one reflection. Row 51 shows row 38, which shows row 12,
    // and needs two.
    for (auto [y, color] : {std::pair(16, kRed), std::pair(40, kRed), std::pair(51, kRed)}) {
        uint32_t pixel;
        std::memcpy(&pixel, picture->bytes() + y * picture->layout.bytesPerRow, sizeof pixel);
        EXPECT_EQ(pixel, color) << y;
    }
    // Breaks the loop of references from the scene through the mirror and the layer back to the
    // scene.
    mirror->geometry()->firstMaterial()->diffuse()->setContents(nullptr);
}
