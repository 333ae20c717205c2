/*
 * Checks how a lit scene looks in three ways: an example program against its stored picture,
 * shaded pixels against cosines worked out from hit tests, and a saved scene against the one it
 * was written from. The example's main is renamed while its source is included, so a test can call
 * it like any other function. The longer test keeps one scene and one renderer throughout, and its
 * second half saves the bodies that the first half has measured.
 */
#include "GLPicture.h"
#include "TemporaryFolder.h"

#include <cmath>

// The example as it stands.
#define main drawPlanet
#include "../../../examples/Planet.cpp"
#undef main

// It opens the README.
TEST(Planet, LooksAsItsPictureSays)
{
    expectExample(drawPlanet, "planet.png");
}

// Held against rays: a lamp beside the eye lights each surface by the angle at which one looks at
// it.
TEST(Planet, IsLitAsARayThroughEachPixelSays)
{
    static constexpr int64_t kSize = 64;
    static constexpr double kRing = 1.7;
    auto scene = VORScene::scene();
    HBRef<VORNode> bodies[] = {VORNode::nodeWithGeometry(VORSphere::sphereWithRadius(1)),
        VORNode::nodeWithGeometry(VORTorus::torusWithRingRadius(kRing, 0.15))};
    for (auto& body : bodies) {
        auto material = body->geometry()->firstMaterial();
        material->setLightingModelName(VORLightingModelLambert);
        // Green is 1 for both bodies, so that channel shows the light alone.
        material->diffuse()->setContents(HGColorCreate(body == bodies[0], 1, 0));
        scene->rootNode()->addChildNode(body);
    }
    bodies[1]->setRotation({1, 0, 0, 0.4});
    auto renderer = VORRenderer::offscreenRendererWithSize({kSize, kSize});
    renderer->setScene(scene);
    renderer->setAutoenablesDefaultLighting(true);
    auto picture = renderer->copySnapshotWithSize({kSize, kSize});
    ASSERT_TRUE(picture);

    struct Seen {
        int body = -1;
        double cosine = 0;
    };
    std::vector<Seen> seen(kSize * kSize);
    for (int64_t i = 0; i < kSize * kSize; i++) {
        // Hit tests count y upwards and picture rows count downwards: i = 0 is the top left pixel,
        // with its centre at (0.5, 63.5).
        ZDRVector2 point{double(i % kSize) + 0.5, double(kSize - 1 - i / kSize) + 0.5};
        auto hits = renderer->hitTest(point);
        if (hits.isEmpty())
            continue;
        auto hit = hits.at(0);
        seen[size_t(i)].body = hit->node() == bodies[1];
        VORVector3 normal = hit->localCoordinates();
        if (seen[size_t(i)].body) {
            // A torus normal points away from the nearest point of the ring's centre line. For a
            // hit at x = 1.85, z = 0 the factor 1 - 1.7 / 1.85 leaves 0.15, the radius of the
            // pipe. The turn by 0.4 then takes it from the node's space to the scene's, which the
            // unturned sphere doesn't need.
            double distance = std::hypot(normal.x, normal.z);
            normal = {
                normal.x * (1 - kRing / distance), normal.y, normal.z * (1 - kRing / distance)};
            normal = {normal.x, normal.y * std::cos(0.4) - normal.z * std::sin(0.4),
                normal.y * std::sin(0.4) + normal.z * std::cos(0.4)};
        }
        // Near point minus far point, so the ray runs towards the eye and visible surfaces get a
        // positive cosine.
        VORVector3 ray = renderer->unprojectPoint({point.x, point.y, 0})
            - renderer->unprojectPoint({point.x, point.y, 1});
        seen[size_t(i)].cosine =
            ZDRVector3Dot(normal, ray) / ZDRVector3Length(normal) / ZDRVector3Length(ray);
    }
    int compared[2] = {};
    for (int64_t y = 1; y < kSize - 1; y++) {
        for (int64_t x = 1; x < kSize - 1; x++) {
            auto [body, cosine] = seen[size_t(y * kSize + x)];
            bool isInside = body >= 0;
            // Only pixels whose eight neighbours show the same body count, as an outline pixel may
            // mix two colours.
            for (int64_t i = 0; i < 9; i++)
                isInside &= seen[size_t((y + i / 3 - 1) * kSize + x + i % 3 - 1)].body == body;
            if (!isInside)
                continue;
            compared[body]++;
            const uint8_t* pixel = picture->bytes() + y * picture->layout.bytesPerRow + x * 4;
            // A cosine of 0.5 accepts green values from 112 to 143.
            EXPECT_NEAR(pixel[1], 255 * cosine, 16) << x << " " << y << " " << body;
        }
    }
    // Without these counts the test would pass if no pixel had been compared.
    EXPECT_GT(compared[0], 100);
    EXPECT_GT(compared[1], 10);
    // Another program sees the same.
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 1, 5});
    scene->rootNode()->addChildNode(eye);
    renderer->setPointOfView(eye);
    auto before = renderer->copySnapshotWithSize({kSize, kSize});
    TemporaryFolder folder;
    auto url = HBURLCreateWithFileSystemPath(folder / "planet.zdr");
    ASSERT_TRUE(scene->writeToURL(
        url, HBDictionaryCreate({{VORSceneSourceFormat, VORSceneSourceFormatZDR}})));
    auto other = VORRenderer::offscreenRendererWithSize({kSize, kSize});
    other->setScene(VORScene::sceneWithURL(url));
    other->setAutoenablesDefaultLighting(true);
    auto after = other->copySnapshotWithSize({kSize, kSize});
    ASSERT_TRUE(before && after);
    EXPECT_EQ(std::memcmp(before->bytes(), after->bytes(), kSize * kSize * 4), 0);
    // The new eye must have changed the picture, or the match above would say nothing about the
    // saved camera.
    EXPECT_NE(std::memcmp(before->bytes(), picture->bytes(), kSize * kSize * 4), 0);
}
