/*
 * Tests how morph weights and skinned skeletons pass from public nodes to the runtime, and how
 * they come through copying, animating, saving and flattening. makeFace builds a plane with two
 * morph targets, makeArm a plane bound to two joints; the tests change these and then look at
 * presentation objects, bounding boxes, hit counts or rendered pictures. Public changes reach the
 * runtime with a flush, so most checks of runtime state flush or render first, while some tests
 * leave the flush out to see what holds before it.
 */
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include "LogLines.h"
#include "TemporaryFolder.h"

static const auto kArchive = HBDictionaryCreate({{VORSceneSourceFormat, VORSceneSourceFormatZDR}});

// The base is 2 x 2 and the targets are 4 x 2 and 2 x 6, so target 0 changes only the width and
// target 1 only the height. The right edge lies at x = 1 without weights and at x = 2 with the
// full weight of target 0, which lets a bounding box tell how far the morph has come.
static HBRef<VORNode> makeFace()
{
    auto node = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(2, 2));
    node->setName("face"_hb);
    auto morpher = VORMorpher::morpher();
    morpher->setTargets({VORPlane::planeWithWidth(4, 2), VORPlane::planeWithWidth(2, 6)});
    node->setMorpher(morpher);
    return node;
}

// The largest x and y that a frame shows.
static VORVector3 cornerOf(const HBRef<VORNode>& node)
{
    VORVector3 low, high;
    node->presentationNode()->getBoundingBoxMin(&low, &high);
    return high;
}

TEST(VORMorpher, KeepsTheWeightsThatAreSet)
{
    LogLines log;
    auto node = makeFace();
    auto morpher = node->morpher();
    EXPECT_EQ(morpher->weightForTargetAtIndex(1), 0);
    morpher->setWeightForTargetAtIndex(0.5, 1);
    EXPECT_EQ(morpher->weightForTargetAtIndex(1), 0.5);
    EXPECT_EQ(morpher->weightForTargetAtIndex(0), 0);
    EXPECT_TRUE(log.take().empty());
    // The targets have the indices 0 and 1, so 2 is out of range: it must give one log line and
    // leave the other weights alone.
    morpher->setWeightForTargetAtIndex(1, 2);
    EXPECT_EQ(log.take().size(), 1u);
    auto copy = morpher->copy();
    EXPECT_EQ(copy->weightForTargetAtIndex(1), 0.5);
    // Nothing was flushed since the copy was made, so its presentation has to know the weight by
    // itself.
    EXPECT_EQ(copy->presentationMorpher()->weightForTargetAtIndex(1), 0.5);
    EXPECT_TRUE(copy->usesNormalizedWeights());
}

// A weight goes away with its target: after the second target is removed and put back it reads 0,
// not the former 0.5. Setting 0.5 again must then reach the presentation, although it is the same
// number as before the removal.
TEST(VORMorpher, BeginsWithoutAWeightForATargetThatComesBack)
{
    auto node = makeFace();
    auto morpher = node->morpher();
    auto targets = morpher->targets();
    morpher->setWeightForTargetAtIndex(0.5, 1);
    morpher->setTargets({targets.at(0)});
    morpher->setTargets(targets);
    EXPECT_EQ(morpher->weightForTargetAtIndex(1), 0);
    morpher->setWeightForTargetAtIndex(0.5, 1);
    VORTransaction::flush();
    EXPECT_EQ(morpher->presentationMorpher()->weightForTargetAtIndex(1), 0.5);
}

TEST(VORMorpher, ChangesTheFaceOfItsNodeAlone)
{
    auto scene = VORScene::scene();
    auto node = makeFace();
    scene->rootNode()->addChildNode(node);
    // Cloned before the weight changes. The twin must stay at its corner of x = 1 while the first
    // face grows, so the two may not share their weights.
    auto twin = node->clone();
    scene->rootNode()->addChildNode(twin);
    auto renderer = VORRenderer::offscreenRendererWithSize({8, 8});
    renderer->setScene(scene);
    renderer->render();
    VORTransaction::begin();
    VORTransaction::setAnimationDuration(1);
    // With linear timing the weight equals the elapsed part of the second, which the checks below
    // count on.
    VORTransaction::setAnimationTimingFunction(HCMediaTimingFunctionCreateWithName("linear"_hb));
    node->morpher()->setWeightForTargetAtIndex(1, 0);
    VORTransaction::commit();
    VORTransaction::flush();
    // Taken after the flush that starts the animation, so that start + 0.5 is half way through it.
    double start = ZDRTransactionGetAtomicTime();
    renderer->renderAtTime(start + 0.5);
    EXPECT_NEAR(node->morpher()->presentationMorpher()->weightForTargetAtIndex(0), 0.5, 1e-6);
    // Half way from the base to target 0: 1 + 0.5 * (2 - 1) = 1.5.
    EXPECT_NEAR(cornerOf(node).x, 1.5, 1e-6);
    auto morph = node->morpher()->morphRef();
    // A copy made in the middle of the animation takes the final value, not the 0.5 that is shown
    // at this moment.
    EXPECT_EQ(ZDRMorphGetWeightAtIndex(ZDRMorphCreateCopy(morph).get(), 0), 1); // as it was set
    renderer->renderAtTime(start + 1);
    EXPECT_NEAR(cornerOf(node).x, 2, 1e-6);
    EXPECT_NEAR(cornerOf(twin).x, 1, 1e-6);
}

// Lets all public objects go while a weight is still moving, and then makes a new public morpher
// for the same runtime morph. It must begin with the weight that was set, 1, and not with the
// value the animation had reached.
TEST(VORMorpher, BeginsWithTheWeightsThatWereSet)
{
    HBRef<ZDRMorph> morph;
    HBRef<ZDRScene> core;
    {
        auto scene = VORScene::scene();
        auto node = makeFace();
        scene->rootNode()->addChildNode(node);
        auto renderer = VORRenderer::offscreenRendererWithSize({8, 8});
        renderer->setScene(scene);
        renderer->render();
        VORTransaction::begin();
        VORTransaction::setAnimationDuration(1);
        node->morpher()->setWeightForTargetAtIndex(1, 0);
        VORTransaction::commit();
        VORTransaction::flush();
        renderer->renderAtTime(ZDRTransactionGetAtomicTime() + 0.5);
        morph = node->morpher()->morphRef();
        // Holding the runtime scene and the morph keeps both beyond the block, where the public
        // scene, node and renderer end.
        core = scene->sceneRef();
    }
    VORTransaction::flush();
    // Makes sure that the next check means something: if the runtime weight were 1 already, it
    // could not tell the set value from the shown one.
    EXPECT_LT(ZDRMorphGetWeightAtIndex(morph, 0), 1); // it is on its way
    EXPECT_EQ(VORMorpher::morpherWithMorphRef(morph)->weightForTargetAtIndex(0), 1);
}

TEST(VORMorpher, GoesOnWhileTargetsComeAndGo)
{
    auto scene = VORScene::scene();
    auto node = makeFace();
    scene->rootNode()->addChildNode(node);
    auto renderer = VORRenderer::offscreenRendererWithSize({8, 8});
    renderer->setScene(scene);
    renderer->render();
    auto morpher = node->morpher();
    auto targets = morpher->targets();
    VORTransaction::begin();
    VORTransaction::setAnimationDuration(1);
    VORTransaction::setAnimationTimingFunction(HCMediaTimingFunctionCreateWithName("linear"_hb));
    morpher->setWeightForTargetAtIndex(1, 0);
    morpher->setWeightForTargetAtIndex(1, 1);
    VORTransaction::commit();
    VORTransaction::flush();
    double start = ZDRTransactionGetAtomicTime();
    renderer->renderAtTime(start + 0.25);
    // Takes the second target away while both weights are moving. The first animation must go on
    // undisturbed and stand at 0.5 after half of its second.
    morpher->setTargets({targets.at(0)});
    VORTransaction::flush();
    renderer->renderAtTime(start + 0.5);
    EXPECT_NEAR(morpher->presentationMorpher()->weightForTargetAtIndex(0), 0.5, 1e-6);
    morpher->setTargets(targets);
    VORTransaction::flush();
    // The animations lasted one second, so from here on only final values may be seen.
    renderer->renderAtTime(start + 2);
    renderer->renderAtTime(start + 3);
    for (int i : {0, 1}) { // the second one had no target for a while
        // 1 - i is 1 for the first target, which kept its weight, and 0 for the second, whose
        // weight and animation were dropped with it and must not return.
        EXPECT_EQ(morpher->weightForTargetAtIndex(i), 1 - i);
        EXPECT_EQ(morpher->presentationMorpher()->weightForTargetAtIndex(i), 1 - i);
    }
}

TEST(VORMorpher, ComesBackFromAFile)
{
    TemporaryFolder folder;
    auto url = HBURLCreateWithFileSystemPath(folder / "face.zdr");
    {
        auto scene = VORScene::scene();
        auto node = makeFace();
        node->morpher()->setWeightForTargetAtIndex(0.25, 1);
        scene->rootNode()->addChildNode(node);
        VORTransaction::flush();
        // The scene that is written ends with this block, so the weight checked below has to come
        // from the file.
        ASSERT_TRUE(scene->writeToURL(url, kArchive));
    }
    auto scene = VORScene::sceneWithURL(url);
    ASSERT_TRUE(scene);
    auto node = scene->rootNode()->childNodeWithName("face"_hb);
    ASSERT_TRUE(node && node->morpher());
    EXPECT_EQ(node->morpher()->targets().count(), 2);
    EXPECT_EQ(node->morpher()->weightForTargetAtIndex(1), 0.25);
}

// A square of which one joint moves the right half.
static HBRef<VORNode> makeArm(const HBRef<VORScene>& scene)
{
    auto plane = VORPlane::planeWithWidth(2, 2);
    auto core = plane->geometryRef();
    // Two joints, and four weights in all: one for each corner of the plane.
    auto skin = ZDRSkinCreateWith(core, 2, 4);
    int64_t* starts;
    int16_t* joints;
    float* weights;
    ZDRSkinGetVertexWeightsPointers(skin, &starts, &joints, &weights);
    ZDRVertexReader positions(ZDRMeshGetVertices(ZDRGeometryGetMesh(core)));
    for (int16_t i = 0; i < 4; i++) {
        // The weights of vertex i end before starts[i + 1]. With one weight each, the loop writes
        // 1, 2, 3 and 4.
        starts[i + 1] = i + 1;
        // The comparison is the joint's index: 0, the shoulder, for corners at x = -1 and 1, the
        // hand, for those at x = 1. It has to agree with the order of the array given to
        // ZDRSkinnerSetJoints.
        joints[i] = positions.vector3(i).x > 0;
        weights[i] = 1;
    }
    auto root = VORNode::node(), shoulder = VORNode::node(), hand = VORNode::node();
    shoulder->setName("shoulder"_hb);
    hand->setName("hand"_hb);
    shoulder->addChildNode(hand);
    root->setName("arm"_hb);
    auto body = VORNode::nodeWithGeometry(plane);
    body->setName("body"_hb);
    root->addChildNode(shoulder);
    root->addChildNode(body);
    scene->rootNode()->addChildNode(root);
    // Brings the new nodes into the runtime before the skinner is built from their runtime
    // counterparts.
    VORTransaction::flush();
    auto skinner = ZDRSkinnerCreateWith(skin);
    auto shoulderRef = shoulder->nodeRef(), handRef = hand->nodeRef();
    ZDRSkinnerSetSkeleton(skinner, shoulderRef);
    ZDRSkinnerSetJoints(skinner, HBArrayCreateWithVector({shoulderRef, handRef}).get());
    body->setSkinner(VORSkinner::skinnerWithSkinnerRef(skinner));
    VORTransaction::flush();
    return root;
}

// Counts what a line along z meets at this x. The line's y of 0.3 lies within all planes used
// here, also in the test that scales the arm down to a half height of 0.4.
static double hitAt(const HBRef<VORRenderer>& renderer, double x)
{
    auto hits = renderer->hitTestWithSegmentFromPoint({x, 0.3, 5}, {x, 0.3, -5});
    return double(hits.count());
}

TEST(VORSkinner, FollowsTheSkeletonOfACopiedCharacter)
{
    TemporaryFolder folder;
    auto url = HBURLCreateWithFileSystemPath(folder / "arm.zdr");
    auto scene = VORScene::scene();
    auto arm = makeArm(scene);
    auto twin = arm->clone();
    scene->rootNode()->addChildNode(twin);
    auto skinner = twin->childNodeWithName("body"_hb)->skinner();
    VORTransaction::flush();
    EXPECT_EQ(skinner->countOfJoints(), 2);
    EXPECT_EQ(skinner->objectInJointsAtIndex(1), twin->childNodeWithName("hand"_hb));
    // One past the last joint gives null.
    EXPECT_EQ(skinner->objectInJointsAtIndex(2), nullptr);
    twin->childNodeWithName("hand"_hb)->setPosition({4, 0, 0}); // from 1 to 5

    auto renderer = VORRenderer::offscreenRendererWithSize({8, 8});
    renderer->setScene(scene);
    renderer->render();
    // The arm still covers -1 to 1 and the twin, whose right half went with its own hand, covers
    // -1 to 5. So 0.5 meets both, 3.5 the twin alone and 5.5 neither. If the twin still followed
    // the first skeleton, 3.5 would meet nothing.
    EXPECT_EQ(hitAt(renderer, 0.5), 2);
    EXPECT_EQ(hitAt(renderer, 3.5), 1);
    EXPECT_EQ(hitAt(renderer, 5.5), 0);

    ASSERT_TRUE(scene->writeToURL(url, kArchive));
    auto loaded = VORScene::sceneWithURL(url);
    ASSERT_TRUE(loaded);
    // The same three counts must hold for the loaded scene, whose skinners have to find their
    // joints among the loaded nodes.
    renderer->setScene(loaded);
    renderer->render();
    EXPECT_EQ(hitAt(renderer, 0.5), 2);
    EXPECT_EQ(hitAt(renderer, 3.5), 1);
    EXPECT_EQ(hitAt(renderer, 5.5), 0);
}

TEST(VORSkinner, IsClonedWithJointsThatHaveJustBeenAdded)
{
    LogLines log;
    auto arm = makeArm(VORScene::scene());
    auto hand = arm->childNodeWithName("hand"_hb), elbow = VORNode::node();
    // Puts a new node between shoulder and hand and renames the hand, all without a flush. The
    // clone has to find its joint from the tree as it is now, since neither the former place nor
    // the former name fits.
    hand->parentNode()->addChildNode(elbow);
    elbow->addChildNode(hand);
    hand->setName("left hand"_hb);
    auto twin = arm->clone();
    EXPECT_TRUE(log.take().empty());
    auto skinner = twin->childNodeWithName("body"_hb)->skinner();
    EXPECT_EQ(skinner->objectInJointsAtIndex(1), twin->childNodeWithName("left hand"_hb));
}

TEST(VORSkinner, KeepsItsJointsWhenTheyAreBelowANewSkeleton)
{
    LogLines log;
    auto arm = makeArm(VORScene::scene());
    auto skinner = arm->childNodeWithName("body"_hb)->skinner();
    auto shoulder = skinner->skeleton(), hand = skinner->objectInJointsAtIndex(1);
    // Without a name the joint cannot be found again by name.
    hand->setName(nullptr);
    // First a node above the old skeleton, then none, then the old one again. The joint must
    // remain the same node each time, with nothing logged.
    for (const auto& skeleton : {arm, HBRef<VORNode>(), shoulder}) {
        skinner->setSkeleton(skeleton);
        VORTransaction::flush();
        EXPECT_EQ(skinner->skeleton(), skeleton);
        EXPECT_EQ(skinner->objectInJointsAtIndex(1), hand);
    }
    EXPECT_TRUE(log.take().empty());
}

// A coat that is worn over it, for example.
TEST(VORSkinner, BendsAnotherNodeAsWell)
{
    auto scene = VORScene::scene();
    auto arm = makeArm(scene);
    auto body = arm->childNodeWithName("body"_hb);
    // The right corners of the coat start at 2 and move 4 with the hand, to 6, while those of the
    // body come to 5. So 4.5 meets both and 5.5 the coat alone.
    auto coat = VORNode::nodeWithGeometry(VORPlane::planeWithWidth(4, 2));
    arm->addChildNode(coat);
    coat->setSkinner(body->skinner());
    coat->setPosition({0, 0, 1}); // it is drawn where the joints are
    arm->childNodeWithName("hand"_hb)->setPosition({4, 0, 0});
    auto renderer = VORRenderer::offscreenRendererWithSize({8, 8});
    renderer->setScene(scene);
    renderer->render();
    EXPECT_EQ(hitAt(renderer, 4.5), 2);
    EXPECT_EQ(hitAt(renderer, 5.5), 1);

    // The new base reaches 3 + 4 = 7. Just one hit at 6.5 means that the other node keeps the
    // shape it had.
    body->skinner()->setBaseGeometry(VORPlane::planeWithWidth(6, 2));
    renderer->render();
    EXPECT_EQ(hitAt(renderer, 6.5), 1);
    auto twin = arm->clone();
    scene->rootNode()->addChildNode(twin);
    renderer->render();
    EXPECT_EQ(hitAt(renderer, 6.5), 2);
}

// Joints and mesh lie below one node, the joints also below another one. Both make it smaller.
TEST(VORSkinner, KeepsItsSizeWhenTheRestOfTheModelGoes)
{
    for (bool isDrawnBefore : {true, false}) {
        auto model = VORScene::scene(), stage = VORScene::scene();
        auto arm = makeArm(model), armature = VORNode::node();
        auto body = arm->childNodeWithName("body"_hb);
        // Parts the joints from the mesh: they go below the armature, and the mesh goes to another
        // scene that knows nothing of the model.
        armature->addChildNode(arm->childNodeWithName("shoulder"_hb));
        arm->addChildNode(armature);
        arm->setScale({0.8, 0.8, 1});
        armature->setScale({0.5, 0.5, 1});
        stage->rootNode()->addChildNode(body);
        auto renderer = VORRenderer::offscreenRendererWithSize({8, 8});
        renderer->setScene(stage);
        if (isDrawnBefore)
            renderer->render();
        // Drops the test's references to the model, so that what is left of it depends on the
        // skinner of the body. This happens once after a frame and once before the first one.
        arm = armature = nullptr;
        model = nullptr;
        renderer->render();
        // Both scales above the joints count: 1 * 0.8 * 0.5 = 0.4 is the half width. Without the
        // 0.8 it would be 0.5, and 0.45 would be hit.
        EXPECT_EQ(hitAt(renderer, 0.35), 1) << isDrawnBefore;
        EXPECT_EQ(hitAt(renderer, 0.45), 0) << isDrawnBefore;
    }
}

// Also when the mesh comes below its joints, or below what places them, and nobody draws it there.
TEST(VORSkinner, KeepsNothingThatKeepsIt)
{
    for (bool isBelowJoint : {true, false}) {
        // A weak reference, so that the test itself does not keep the runtime node of the mesh.
        HBWeak<ZDRNode> kept;
        {
            auto arm = makeArm(VORScene::scene());
            auto body = arm->childNodeWithName("body"_hb);
            auto shoulder = arm->childNodeWithName("shoulder"_hb);
            auto armature = VORNode::node(), group = VORNode::node();
            kept = body->nodeRef().get();
            arm->removeFromParentNode();
            armature->addChildNode(shoulder);
            // The mesh goes below its joint, or below the parent of its joints, by way of a group.
            // Were the skinner to hold that node strongly, the two would keep each other and the
            // mesh would never go.
            group->addChildNode(body);
            VORTransaction::flush();
            (isBelowJoint ? shoulder : armature)->addChildNode(group);
            VORTransaction::flush();
        }
        // The public nodes are gone with the block; this flush lets the runtime release its own.
        VORTransaction::flush();
        EXPECT_FALSE(kept.get()) << isBelowJoint;
    }
}

TEST(VORSkinner, IsCopiedAsItWasSetBeforeTheFlush)
{
    auto scene = VORScene::scene();
    auto arm = makeArm(scene), other = makeArm(scene);
    auto body = arm->childNodeWithName("body"_hb);
    auto shape = VORPlane::planeWithWidth(6, 2);
    // Not flushed, so the clone has to take the new shape from the public node.
    body->setGeometry(shape);
    EXPECT_EQ(arm->clone()->childNodeWithName("body"_hb)->skinner()->baseGeometry(), shape);

    auto skinner = body->skinner();
    skinner->setSkeleton(other->childNodeWithName("shoulder"_hb));
    auto copy = skinner->copy();
    // Both arms use the same names. The copy must give the hand below the new skeleton, not the
    // one of the first arm.
    EXPECT_EQ(copy->objectInJointsAtIndex(1), other->childNodeWithName("hand"_hb));
    skinner->setSkeleton(nullptr);
    EXPECT_EQ(skinner->copy()->skeleton(), nullptr);
}

static std::vector<uint8_t> pictureOf(const HBRef<VORNode>& node)
{
    auto scene = VORScene::scene();
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 0, 9});
    scene->rootNode()->addChildNode(eye);
    scene->rootNode()->addChildNode(node);
    auto renderer = VORRenderer::offscreenRendererWithSize({32, 32});
    renderer->setScene(scene);
    renderer->render();
    auto picture = renderer->copySnapshotWithSize({32, 32});
    // Rows may be longer than their 32 pixels, so the length comes from bytesPerRow.
    return {picture->bytes(), picture->bytes() + picture->layout.bytesPerRow * 32};
}

TEST(VORSkinner, KeepsItsPoseWhenItIsFlattenedWithOthers)
{
    auto arm = makeArm(VORScene::scene()), face = makeFace();
    auto hand = arm->childNodeWithName("hand"_hb), body = arm->childNodeWithName("body"_hb);
    hand->setPosition({2, 1, 0});
    face->morpher()->setWeightForTargetAtIndex(0.5, 1); // from 2 to 4 high
    face->setPosition({-3, 0, 0});
    auto group = VORNode::node();
    for (const auto& node : {arm, face})
        group->addChildNode(node);
    // Flattened while the hand is off its rest position and a weight is set, so the result must
    // contain the pose and not the shapes at rest.
    auto flat = group->flattenedClone();
    auto expected = pictureOf(group);
    EXPECT_EQ(pictureOf(flat), expected);
    group->addChildNode(VORNode::nodeWithGeometry(VORFloor::floor())); // is left out
    EXPECT_EQ(pictureOf(group->flattenedClone()), expected);

    // Alone it goes on to follow its joints.
    auto alone = body->flattenedClone();
    // Moves the hand after flattening. The picture can only agree if the flattened body is still
    // bound to these joints, and not frozen at {2, 1, 0}.
    hand->setPosition({1, 2, 0});
    VORTransaction::flush();
    EXPECT_EQ(pictureOf(alone), pictureOf(body));
}

TEST(VORMorpher, TakesItsAnimationsAlongWhenTheNodeIsFlattenedWithOthers)
{
    LogLines log;
    auto scene = VORScene::scene();
    auto face = makeFace();
    // A second geometry, so that flattening has something to join with the face.
    face->addChildNode(VORNode::nodeWithGeometry(VORPlane::planeWithWidth(1, 1)));
    for (HBString* path : {"morpher.weights[1]"_hb, "opacity"_hb}) {
        auto animation = HCBasicAnimationCreate(path);
        animation->toValue = HBNumberCreate(1.0);
        face->addAnimation(animation, path);
    }
    auto flat = face->flattenedClone();
    scene->rootNode()->addChildNode(flat);
    VORTransaction::flush();
    // The face has two animations, of which the flattened node is to have one, and leaving the
    // other out is not worth a log line.
    EXPECT_EQ(flat->animationKeys().count(), 1);
    EXPECT_TRUE(log.take().empty());
}
