/*
 * Checks that animations taken from a document, or read back after saving, move their targets as
 * intended. The tests load COLLADA text or build a scene by hand, attach animations with play() or
 * addSceneAnimation(), and read presentation values after showAt(). The fixture's source, scene
 * and start are shared by its methods: load() replaces the first two, so nodes fetched before it
 * belong to the former scene, while play() sets start, from which showAt() derives the system
 * time.
 */
#include "LogLines.h"
#include "ZandorIO/collada/ColladaAnimationText.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

// Applications take animations out of documents and play them on other objects.
struct VORAnimationsOfDocuments : testing::Test {
    HBRef<VORSceneSource> source;
    HBRef<VORScene> scene;

    // A failed ASSERT leaves this method but not the test that called it, which then goes on with
    // a null scene.
    void load(const HBRef<VORSceneSource>& newSource)
    {
        source = newSource;
        scene = source->sceneWithOptions();
        ASSERT_TRUE(scene);
    }
    void load(const std::string& text)
    {
        load(VORSceneSource::sceneSourceWithData(HBDataCreate(text.data(), int64_t(text.size()))));
    }
    // Writes the scene to a temporary folder and loads it from there, which replaces source and
    // scene. Nodes and animations have to be looked up again afterwards. The folder is a local, so
    // it outlives the call of load() at the end. Formats other than ZDR get the ending .dae.
    void saveAndLoad(HBString* format = VORSceneSourceFormatZDR)
    {
        TemporaryFolder folder;
        auto url = urlOf(folder / (HBEqual(format, VORSceneSourceFormatZDR) ? "a.zdr" : "a.dae"));
        ASSERT_TRUE(scene->writeToURL(url,
            HBDictionaryCreate(
                {{VORSceneSourceFormat, format}, {VORSceneSourceInputSource, source}}),
            nullptr));
        load(VORSceneSource::sceneSourceWithURL(url));
    }
    HBRef<VORNode> node(HBString* name) { return scene->rootNode()->childNodeWithName(name, true); }
    HBRef<HCAnimation> animation(HBString* name)
    {
        return source->entryWithIdentifier<HCAnimation>(name);
    }
    // Seconds of the scene, and after the last flush.
    void showAt(double time)
    {
        // The manager gets two clocks: start + time for what play() has attached, and the plain
        // time for animations that go by the scene. The lock covers both the preparation of the
        // storage and the writing of the animated values.
        auto shown = scene->sceneRef();
        ZDREntityLockScene lock(shown);
        ZDRModelValueStoragePrepareNextFrame(ZDRSceneGetModelValueStorage(shown));
        ZDRAnimationManagerApply(ZDRSceneGetAnimationManager(shown), start + time, time);
    }
    // Puts the same animation on each target under one key. The time is read after the flush, so
    // showAt(0.25) means a quarter of a second after the commit; a time read earlier would also
    // count what the flush takes.
    void play(const HBRef<HCAnimation>& animation, std::initializer_list<HBRef<VORNode>> targets)
    {
        for (const auto& target : targets)
            target->addAnimation(animation, "test"_hb);
        VORTransaction::flush();
        start = ZDRTransactionGetAtomicTime();
    }
    static VORVector3 placeOf(const HBRef<VORNode>& node)
    {
        // The presentation node has the animated position, while the node itself keeps its model
        // value.
        return node->presentationNode()->position();
    }

    // System time of the last play(). Until the first one it is 0, and showAt() passes the same
    // number for both clocks.
    double start = 0;
};

// The id is what channels address, as in "door.1/t.X", where t is the sid of the translation. The
// equal name is what node() searches for. Children are nested inside and so move with the node.
static std::string makeMovingNode(const std::string& id, const std::string& children = "")
{
    return "<node id=\"" + id + "\" name=\"" + id + "\"><translate sid=\"t\">0 0 0</translate>"
        + children + "</node>";
}

// Eased, and later than the clip begins.
TEST_F(VORAnimationsOfDocuments, PlayOnAnyOtherNode)
{
    // The clip starts at second 2 of the document, but on the gate its time counts from play():
    // 0.25 seconds later the eased way has reached about 0.81 of 10. The id "door.1" has a dot in
    // it, which must not be taken for a separator in the path.
    auto keys = colladaEasedWay({0}, {10}, 0, 2);
    load(colladaDocument(colladaAnimations(colladaAnimation("opening", "door.1/t.X", keys))
            + "<library_animation_clips><animation_clip id=\"open\" start=\"2\" end=\"5\">"
              "<instance_animation url=\"#opening\"/></animation_clip></library_animation_clips>",
        makeMovingNode("door.1") + makeMovingNode("gate")));
    for (bool isSaved : {false, true}) {
        if (isSaved)
            saveAndLoad();
        auto clip = animation("open"_hb);
        ASSERT_TRUE(clip) << isSaved;
        // Second 3 lies within the clip, yet the door must stay at 0: a clip of the document
        // doesn't play until it is added to something.
        showAt(3);
        EXPECT_EQ(placeOf(node("door.1"_hb)).x, 0);
        play(clip, {node("gate"_hb)});
        showAt(0.25);
        EXPECT_NEAR(placeOf(node("gate"_hb)).x, 0.81, 0.05) << isSaved;
        // The way is over by now, but the clip, 3 seconds long, is not, so the gate has to stay at
        // the end value.
        showAt(2);
        EXPECT_EQ(placeOf(node("gate"_hb)).x, 10) << isSaved;
        EXPECT_EQ(placeOf(node("door.1"_hb)).x, 0);
        // The second pass saves this scene, and the gate must not bring an animation of the first
        // pass along.
        node("gate"_hb)->removeAllAnimations();
        VORTransaction::flush();
    }
    // In the time of the scene it is saved where it plays.
    scene->addSceneAnimation(animation("open"_hb), "test"_hb, node("gate"_hb));
    saveAndLoad();
    // start still has the time of the last play(). This animation goes by the scene's time, so
    // 0.25 leads to the same place as before.
    showAt(0.25);
    EXPECT_NEAR(placeOf(node("gate"_hb)).x, 0.81, 0.05);
}

// Animations inside others have no duration of their own.
TEST_F(VORAnimationsOfDocuments, LastAsLongAsTheirClip)
{
    load(colladaDocument(
        colladaAnimations("<animation id=\"all\">"
            + colladaAnimation("lift", "cabin/t.Y", {{2, 5}, {0, 30}}) + "</animation>")
            + "<library_animation_clips><animation_clip id=\"up\" start=\"2\" end=\"5\">"
              "<instance_animation url=\"#lift\"/></animation_clip></library_animation_clips>",
        makeMovingNode("cabin") + makeMovingNode("other")));
    play(animation("up"_hb), {node("other"_hb)});
    // Two seconds into the clip is second 4 of the document. The keys go from 0 at second 2 to 30
    // at second 5, which gives 30 × (4 - 2) / (5 - 2) = 20.
    showAt(2);
    EXPECT_NEAR(placeOf(node("other"_hb)).y, 20, 1e-3);
}

// Archives hold a single animation in a group without a duration.
TEST_F(VORAnimationsOfDocuments, PlayToTheirEndWhereverTheyAreAddedAgain)
{
    scene = VORScene::scene();
    auto door = VORNode::node();
    door->setName("door"_hb);
    scene->rootNode()->addChildNode(door);
    auto slide = HCBasicAnimationCreate("position.x"_hb);
    slide->fromValue = HBNumberCreate(0);
    slide->toValue = HBNumberCreate(10);
    slide->duration = 4;
    slide->repeatCount = 2;
    slide->beginTime = 2;
    slide->fillMode = kHCFillModeForwards;
    scene->addSceneAnimation(slide, "slide"_hb, door);
    saveAndLoad();

    // The node is made after saveAndLoad(), as the scene from before it has been replaced. For the
    // same reason the door is looked up by its name below.
    auto other = VORNode::node();
    scene->rootNode()->addChildNode(other);
    play(node("door"_hb)->animationForKey("slide"_hb), {other});
    // The slide begins at 2 and runs twice for 4 seconds. At 1 it hasn't begun; at 4 it is 2
    // seconds in, at 5; at 9 it is 3 seconds into the second run, at 7.5. At 20 both runs are over
    // since 10, and the fill mode holds the 10.
    for (auto [time, x] : {std::pair(1., 0.), {4., 5.}, {9., 7.5}, {20., 10.}}) {
        showAt(time);
        EXPECT_NEAR(placeOf(other).x, x, 1e-3) << time;
    }
}

// Half-way round they go the shorter way. What they would commit on the system's clock stays.
TEST_F(VORAnimationsOfDocuments, TurnAndEndAsBeforeTheyWereSaved)
{
    // A quaternion around the z axis, with w last. It takes the sine and cosine of half the angle,
    // hence 360 rather than 180: 90 degrees give about (0, 0, 0.707, 0.707).
    auto turnBy = [](double degrees) {
        double half = degrees * M_PI / 360;
        return HBBoxCreate(VORVector4{0, 0, std::sin(half), std::cos(half)});
    };
    for (HBString* format : {VORSceneSourceFormatZDR, VORSceneSourceFormatCOLLADA}) {
        for (double degrees : {5., 170., 200., 355.}) {
            // The scene is made by hand, while source is still that of the previous pass. Without
            // the reset, saveAndLoad() would pass a foreign document as the input source.
            source = nullptr;
            scene = VORScene::scene();
            auto hand = VORNode::node();
            hand->setName("hand"_hb);
            scene->rootNode()->addChildNode(hand);
            auto turn = HCBasicAnimationCreate("quaternion"_hb);
            turn->fromValue = turnBy(0);
            turn->toValue = turnBy(degrees);
            turn->duration = 4;
            turn->commitsOnCompletion = true;
            scene->addSceneAnimation(turn, "turn"_hb, hand);
            VORTransaction::flush();
            saveAndLoad(format);
            // Turns above 180 degrees go backwards: 200 becomes -160, so after 1 of 4 seconds the
            // hand is at -40 degrees, not at 50. From second 4 on, the angle stays at its end.
            double way = degrees > 180 ? degrees - 360 : degrees;
            for (double time : {0., 0.3, 1., 2.5, 4., 7.}) {
                showAt(time);
                double angle = way * std::min(time / 4, 1.) * M_PI / 180;
                HCTransform3D shown = node("hand"_hb)->presentationNode()->transform();
                // For a turn around z, the first two elements of the matrix are the cosine and the
                // sine of the angle. The sine tells the two directions apart.
                EXPECT_NEAR(shown.m[0], std::cos(angle), 1.5e-3) << degrees << " " << time;
                EXPECT_NEAR(shown.m[1], std::sin(angle), 1.5e-3) << degrees << " " << time;
            }
        }
    }
}

// A NaN in the end value leaves no angle to turn by. saveAndLoad() asserts that writing and
// reading succeed in both formats; no animated value is compared.
TEST_F(VORAnimationsOfDocuments, CanBeSavedWithATurnThatIsNone)
{
    for (HBString* format : {VORSceneSourceFormatZDR, VORSceneSourceFormatCOLLADA}) {
        source = nullptr;
        scene = VORScene::scene();
        auto turn = HCBasicAnimationCreate("quaternion"_hb);
        turn->fromValue = HBBoxCreate(VORVector4{0, 0, 0, 1});
        turn->toValue = HBBoxCreate(VORVector4{0, 0, 0, NAN});
        scene->addSceneAnimation(turn, "turn"_hb, scene->rootNode());
        VORTransaction::flush();
        saveAndLoad(format);
        EXPECT_TRUE(scene);
    }
}

// Of the joints that a walk moves, characters may lack some.
TEST_F(VORAnimationsOfDocuments, MoveTheJointsThatAreThere)
{
    const ColladaKeys keys{{0, 1}, {0, 10}};
    load(colladaDocument(
        colladaAnimations("<animation id=\"walk\">" + colladaAnimation("a", "hip/t.X", keys)
            + colladaAnimation("b", "knee/t.Y", keys) + "</animation>"),
        makeMovingNode("hip", makeMovingNode("knee"))));
    auto walk = animation("walk"_hb);
    ASSERT_TRUE(walk);
    // At half speed, second 1 shows the middle of the keys, hence the 5 out of 10 below.
    walk->speed = 0.5f;
    // Joints get an ID but no name, so the ID is what can match them to the document. They are
    // direct children of the character, though the document has the knee inside the hip.
    auto other = [this](std::initializer_list<HBString*> joints) {
        auto character = VORNode::node();
        for (HBString* name : joints) {
            auto joint = VORNode::node();
            ZDREntitySetID(joint->nodeRef().get(), name);
            character->addChildNode(joint);
        }
        scene->rootNode()->addChildNode(character);
        return character;
    };
    // The knee comes first in the whole character, so child 0 moves along y and child 1 along x.
    auto whole = other({"knee"_hb, "hip"_hb}), kneeless = other({"hip"_hb}), crate = other({});
    // Created after loading, so that what play() logs is counted: one line for the crate, which
    // has no joint at all, and none for the missing knee.
    LogLines log;
    play(walk, {whole, kneeless, crate});
    EXPECT_EQ(log.take().size(), 1u); // of the crate
    showAt(1);
    EXPECT_EQ(placeOf(whole->childNodes().at(0)).y, 5);
    EXPECT_EQ(placeOf(whole->childNodes().at(1)).x, 5);
    EXPECT_EQ(placeOf(kneeless->childNodes().at(0)).x, 5);
    // Neither a missing joint nor a found one may let the animation move the character itself.
    for (const auto& character : {whole, kneeless, crate})
        EXPECT_EQ(placeOf(character), VORVector3());
}

// The weights of a face are an object of their own, which its copies have, too.
TEST_F(VORAnimationsOfDocuments, BlendTheFaceOfACopy)
{
    // A triangle whose third corner is at the height chin. Both faces have the same number of
    // points in the same order, as morphing pairs them by index.
    auto makeFace = [](const std::string& id, double chin) {
        return colladaGeometry(id,
            colladaSource(id + "-p", 3, {0, 0, 0, 1, 0, 0, 0, chin, 0})
                + colladaVertices(id + "-v", colladaInput("POSITION", id + "-p"))
                + "<triangles count=\"1\">" + colladaInput("VERTEX", id + "-v", 0)
                + "<p>0 1 2</p></triangles>");
    };
    load(colladaDocument("<library_geometries>" + makeFace("calm", 1) + makeFace("happy", 2)
            + "</library_geometries><library_controllers><controller id=\"mimic\"><morph "
              "source=\"#calm\"><source id=\"t\"><IDREF_array id=\"ta\" "
              "count=\"1\">happy</IDREF_array>"
              "</source>"
            + colladaSource("w", 1, {0}) + "<targets>" + colladaInput("MORPH_TARGET", "t")
            + colladaInput("MORPH_WEIGHT", "w")
            + "</targets></morph></controller></library_controllers>"
            + colladaAnimations(colladaAnimation("smiling", "w(0)", {{0, 1}, {0, 1}}))
            + "<library_animation_clips><animation_clip id=\"smile\" start=\"0\" end=\"1\">"
              "<instance_animation url=\"#smiling\"/></animation_clip></library_animation_clips>",
        "<node id=\"face\" name=\"face\"><instance_controller url=\"#mimic\"/></node>"));
    // The document's animation names the weight by "w(0)" of the original controller. Added to the
    // copy, it has to reach the copy's morpher: at 0.5 its weight is 0.5, while the original stays
    // at 0.
    auto copy = node("face"_hb)->copy();
    copy->setName("copy"_hb);
    scene->rootNode()->addChildNode(copy);
    scene->addSceneAnimation(animation("smile"_hb), "test"_hb, copy);
    VORTransaction::flush();
    for (bool isSaved : {false, true}) {
        if (isSaved)
            saveAndLoad();
        showAt(0.5);
        for (auto [name, weight] : {std::pair{"face"_hb, 0.0}, std::pair{"copy"_hb, 0.5}}) {
            auto morpher = HBCast<VORMorpher>(node(name)->morpher()->presentationInstance());
            EXPECT_NEAR(morpher->weightForTargetAtIndex(0), weight, 1e-6)
                << name->text() << isSaved;
        }
    }
}

TEST_F(VORAnimationsOfDocuments, PlayWhatTheApplicationSets)
{
    load(colladaDocument(
        colladaAnimations(colladaAnimation("a", "n/t.X", colladaEasedWay({0}, {10}, 0))),
        makeMovingNode("n")));
    auto group = HBCast<HCAnimationGroup>(animation("a"_hb));
    ASSERT_TRUE(group && group->animations.count() == 1);
    auto original = HBCast<HCKeyframeAnimation>(group->animations.at(0));
    ASSERT_TRUE(original);

    // The copies are edited, not the original, since the second copy needs its key path and timing
    // unchanged. What is set on a copy must win over what the document said.
    auto upwards = HBCast<HCKeyframeAnimation>(original->copy());
    upwards->keyPath = "position.y"_hb;
    play(upwards, {node("n"_hb)});
    showAt(0.25);
    EXPECT_NEAR(placeOf(node("n"_hb)).y, 0.81, 0.05);

    auto farther = HBCast<HCKeyframeAnimation>(original->copy());
    farther->values = {HBNumberCreate(0.0), HBNumberCreate(100.0)};
    play(farther, {node("n"_hb)});
    // Halfway through, the eased way has covered half of the new distance, 50 out of 100.
    showAt(0.5);
    EXPECT_NEAR(placeOf(node("n"_hb)).x, 50, 1e-3);
}
