/*
 * Edits two scenes at random while two renderers draw them, then checks that neither renderer is
 * left with a stale picture. Stage builds the scenes, keeps the bodies and makes one random change
 * per call of edit(). The test hands edit() and both renderers to changeWhileDrawn, then compares
 * takePicture() of each with that of a fresh renderer for the same scene. Bodies and copies may go
 * into either scene, so a skin and its joints can end up apart.
 */
#include "DrawingTurn.h"
#include "Host/Base/HBClock.h"
#include "LogLines.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Controllers/CharacterFixtures.h"
#include "ZandorRuntime/Primitives/ZDRPrimitiveMeshes.h"

#include <random>

namespace {

// Two scenes with a character each, and all its clones.
struct Stage {
    std::mt19937 random{std::random_device{}()};
    HBRef<VORScene> scenes[2] = {VORScene::scene(), VORScene::scene()};
    std::vector<HBRef<VORNode>> bodies; // a skin and its joints

    Stage()
    {
        for (auto& scene : scenes) {
            auto eye = VORNode::node();
            eye->setCamera(VORCamera::camera());
            eye->setPosition({0, 0, 8});
            scene->rootNode()->addChildNode(eye);
            bodies.push_back(makeBody());
            scene->rootNode()->addChildNode(bodies.back());
        }
        VORTransaction::flush();
    }

    // A tube that three joints bend, and that can grow thick.
    static HBRef<VORNode> makeBody()
    {
        // The two tubes differ in radius alone, so their vertices correspond one to one, as a
        // morph target needs.
        auto makeTube = [](double radius) {
            return ZDRMeshCreateCylinder(kZDRMeshElementTriangles, 6, 2, radius, 3, 1);
        };
        auto mesh = makeTube(0.3);
        ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
        std::vector<Influences> influences;
        for (int64_t i = 0; i < positions.count(); i++) {
            // Each vertex follows a single joint with full weight: a height of 0.7 goes to joint
            // 2, 0.5 to joint 1 and -0.5 to joint 0.
            double height = positions.vector3(i).y;
            influences.push_back({{int16_t(height > 0.5 ? 2 : height > -0.5 ? 1 : 0), 1.f}});
        }
        Character character(mesh, 3, influences);
        auto skin = VORNode::nodeWithNodeRef(character.node);
        skin->geometry()->setFirstMaterial(VORMaterial::material());
        auto thick = ZDRGeometryCreate();
        ZDRGeometrySetMesh(thick, makeTube(1).get());
        auto morpher = VORMorpher::morpher();
        morpher->setTargets({VORGeometry::geometryWithGeometryRef(thick)});
        skin->setMorpher(morpher);
        auto body = VORNode::node();
        // Skin first, joints second: edit() finds them by these indices.
        body->addChildNode(skin);
        body->addChildNode(VORNode::nodeWithNodeRef(character.skeleton));
        return body;
    }

    double part() { return double(random() % 5) / 4; }

    void edit()
    {
        auto& body = bodies[random() % bodies.size()];
        auto skin = body->childNodes().at(0), joint = body->childNodes().at(1);
        auto& scene = scenes[random() % 2];
        VORTransactionScope scope;
        VORTransaction::setAnimationDuration(random() % 2 * 0.005);
        switch (random() % 8) {
        case 0:
        case 1:
            // Steps down from the first joint none, one or two times, which needs the joints to
            // hang in a chain.
            for (int64_t i = int64_t(random() % 3); i > 0; i--)
                joint = joint->childNodes().at(0);
            joint->setPosition({part() - 0.5, part() - 0.5, 0});
            break;
        case 2:
            skin->morpher()->setWeightForTargetAtIndex(part(), 0);
            break;
        case 6: { // for a while it doesn't fit its joints
            auto geometry = skin->geometry();
            skin->setGeometry(VORSphere::sphereWithRadius(0.5));
            // Half of the time a flush comes between the sphere and the return of the tube.
            if (random() % 2)
                VORTransaction::flush();
            skin->setGeometry(geometry);
            break;
        }
        case 7: {
            // Switches between one target and the same one twice. Index 0 exists either way, which
            // case 2 relies on.
            auto targets = skin->morpher()->targets();
            skin->morpher()->setTargets(targets.count() > 1
                    ? HBArrayOf<VORGeometry>{targets.at(0)}
                    : HBArrayOf<VORGeometry>{targets.at(0), targets.at(0)});
            break;
        }
        case 3: // all of it
            if (bodies.size() < 8) {
                // The clone is made before the vector grows. `body` refers into that vector and
                // must not be used after this line.
                bodies.push_back(body->clone());
                bodies.back()->setPosition({part() * 4 - 2, 0, 0});
                scene->rootNode()->addChildNode(bodies.back());
            }
            break;
        case 4: // without its joints
            scene->rootNode()->addChildNode(skin->copy());
            break;
        default:
            // Only 5 gets here. The last child goes while there are more than six, so the eye,
            // added first, stays.
            if (auto last = scene->rootNode()->childNodes(); last.count() > 6)
                last.at(last.count() - 1)->removeFromParentNode();
        }
    }
};

std::vector<uint8_t> takePicture(const HBRef<VORRenderer>& renderer, double time)
{
    // The snapshot takes no time as an argument, so the time is given by rendering first.
    renderer->renderAtTime(time);
    auto picture = renderer->copySnapshotWithSize({32, 32});
    return {picture->bytes(), picture->bytes() + picture->layout.bytesPerRow * 32};
}

HBRef<VORRenderer> makeRenderer(const HBRef<VORScene>& scene)
{
    auto renderer = VORRenderer::offscreenRendererWithSize({32, 32});
    renderer->setScene(scene);
    renderer->setAutoenablesDefaultLighting(true);
    return renderer;
}

} // namespace

TEST(CharacterThreads, BendAndMoveBetweenScenesThatAreDrawn)
{
    LogLines log;
    Stage stage;
    HBRef<VORRenderer> renderers[] = {makeRenderer(stage.scenes[0]), makeRenderer(stage.scenes[1])};
    changeWhileDrawn(renderers, [&] { stage.edit(); });

    // Each joint may be in the other scene.
    double later = HBClockNow() + 10;
    // Both are drawn before either is compared. The time lies 10 ahead, long past animations of at
    // most 0.005.
    for (auto& renderer : renderers)
        takePicture(renderer, later);
    for (auto& renderer : renderers) {
        auto picture = takePicture(makeRenderer(renderer->scene()), later);
        EXPECT_EQ(takePicture(renderer, later), picture);
    }
}
