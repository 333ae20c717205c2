/*
 * Posts changes as transaction commands and checks when, in what order and on which thread they
 * take effect. A change is a function that travels as the argument of a command and is called by
 * applyBlock when the queue is flushed; with a key path, a value and a duration it can become an
 * animation instead. Commits and explicit flushes empty the queue, and what they leave is applied
 * from the main queue, which the tests run by hand. Completion blocks arrive there as well, so
 * tests call runMainQueue before they look at them.
 */
#include "ZandorRuntime/Transactions/ZDRTransaction.h"

#include "Host/Base/HBClock.h"
#include "Host/Base/HBNotificationCenter.h"
#include "Host/Base/HBQueue.h"
#include "Host/Base/HBRunLoop.h"
#include "LogLines.h"
#include "ZandorRuntime/Animation/AnimatedScene.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"

#include <functional>
#include <future>
#include <thread>

// A change that is a function of the test.
static bool applyBlock(HBObject*, uint64_t, HBObject* arguments, HBString*, double duration)
{
    // The arguments are either the function itself or, for a change with a key path, an array of
    // the value and the function. The function comes last in it.
    auto list = HBCast<HBArray>(arguments);
    (*HBCallableGet<void(double)>(list ? list->at(list->count() - 1) : arguments))(duration);
    return true;
}

// The key path and value describe the change well enough to animate it, while the function remains
// the way to apply it directly. Without a key path there is nothing to animate and the function is
// called.
static void post(HBObject* coreObject, std::function<void(double duration)> change,
    HBString* keyPath = nullptr, const HBRef<ZDRValue>& value = nullptr)
{
    HBRef<HBObject> arguments = HBCallableCreate(std::move(change));
    if (keyPath)
        arguments = HBArrayCreate({value.get(), arguments.get()});
    ZDRTransactionAddCommand(ZDRTransactionGetCurrent(), nullptr, coreObject, coreObject, 0,
        arguments, keyPath, false, applyBlock);
}

// For changes without an object, which have no use for the duration.
static void post(std::function<void()> change)
{
    post(nullptr, [change = std::move(change)](double) { change(); });
}

static void setCompletionBlock(std::function<void()> block)
{
    ZDRTransactionSetCompletionBlock(HBCallableCreate(std::move(block)).get());
}

// Completion blocks are called on the main queue.
static void runMainQueue()
{
    // Blocks may queue further blocks, which a later round can pick up.
    for (int i = 0; i < 3; i++)
        HBMainQueueRun();
}

// Changes of values

struct Transactions : AnimatedScene {
    // Counts calls of the function. It stays at 0 for moves that were turned into animations,
    // which set the value without it.
    int applyCount = 0;

    void postMove(const ZDRVector3& place)
    {
        auto move = [=, this](double) {
            applyCount++;
            moveTo(place);
        };
        post(node, move, "translation"_hb, makeValue(place));
    }
    // The value that the node is heading for, as opposed to x(), which is what the animation
    // currently shows. It is -1 if the scene stores no model value for the translation.
    double modelX()
    {
        ZDRModelInfo place = ZDRHBTypeGetModelInfoAtPath(node, "translation"_hb);
        auto item = ZDRSceneGetModelValueStorage(scene)->items.get(place.address);
        return item ? static_cast<double*>(ZDRValueGetBytes(item->modelValue))[0] : -1;
    }
};

TEST_F(Transactions, AnimateChangesOverTheirDuration)
{
    for (bool isLinear : {true, false}) {
        int completionCount = 0;
        // Undoes the previous round, which left the node at 10.
        moveTo({0, 0, 0});
        ZDRTransactionBegin();
        ZDRTransactionSetDuration(1);
        if (isLinear) {
            ZDRTransactionSetTimingFunction(
                ZDRTimingFunctionCreateWithName(kZDRTimingFunctionLinear).get());
        }
        setCompletionBlock([&] {
            EXPECT_TRUE(HBIsMainThread());
            completionCount++;
        });
        postMove({10, 0, 0});
        ZDRTransactionCommit();
        double start = ZDRTransactionGetAtomicTime();
        // The model value jumps to the target on commit, before any frame is drawn.
        EXPECT_EQ(modelX(), 10);
        frame(start - 0.01); // its time was taken before the change
        EXPECT_EQ(x(), 0);
        frame(start + 0.5);
        // Halfway through, the linear curve has covered half of the distance. The default curve is
        // already at about 8.
        EXPECT_NEAR(x(), isLinear ? 5 : 8.024, 0.01);
        frame(start + 1.01);
        frame(start + 1.02);
        EXPECT_EQ(x(), 10);
        EXPECT_TRUE(ZDRAnimationManagerIsEmpty(manager));
        EXPECT_TRUE(manager->animatedObjects.empty());
        EXPECT_FALSE(ZDRAnimationManagerNeedsRedraw(manager));
        runMainQueue();
        EXPECT_EQ(completionCount, 1);
    }
    // Both rounds were animated, so the function was not called in either.
    EXPECT_EQ(applyCount, 0);
}

TEST_F(Transactions, ApplyChangesAtOnceThatAreNotAnimated)
{
    ZDRTransactionBegin();
    // With actions disabled, the commit calls the function right away despite the default
    // duration.
    ZDRTransactionSetDisableActions(true);
    postMove({5, 0, 0});
    ZDRTransactionCommit();
    EXPECT_EQ(x(), 5);
    // Outside of Begin and Commit the move goes to the implicit transaction and waits for the
    // flush.
    postMove({10, 0, 0});
    EXPECT_EQ(x(), 5);
    ZDRTransactionFlush();
    EXPECT_EQ(x(), 10);
    EXPECT_EQ(applyCount, 2);
}

TEST_F(Transactions, EndTheAnimationOfWhatIsSetAtOnce)
{
    ZDRTransactionBegin();
    ZDRTransactionSetDuration(1);
    postMove({10, 0, 0});
    ZDRTransactionCommit();
    double start = ZDRTransactionGetAtomicTime();
    frame(start + 0.5);
    // The implicit transaction has no duration, so this move replaces the running animation. If
    // that went on, the next frame would show about 6 or more instead of 3.
    postMove({3, 0, 0});
    ZDRTransactionFlush();
    frame(start + 0.6);
    EXPECT_EQ(x(), 3);
}

TEST_F(Transactions, LeadFromWhatIsOnScreen)
{
    auto moveInASecond = [&](double x) {
        ZDRTransactionBegin();
        ZDRTransactionSetDuration(1);
        ZDRTransactionSetTimingFunction(
            ZDRTimingFunctionCreateWithName(kZDRTimingFunctionLinear).get());
        postMove({x, 0, 0});
        ZDRTransactionCommit();
        return ZDRTransactionGetAtomicTime();
    };
    // A million units in a second is one unit per microsecond, so the position tells exactly when
    // the second move took over.
    double first = moveInASecond(1e6);
    frame(first + 1e-6);
    while (HBClockNow() < first + 0.001) { }
    double second = moveInASecond(0);
    // If the second move starts 0.002 seconds after the first, the node has reached 2000. The way
    // back to 0 begins there and is at 1000 half a second later. The cap at 1 covers a first
    // animation that has already ended.
    double reached = std::min(second - first, 1.) * 1e6;
    frame(second);
    EXPECT_NEAR(x(), reached, 1);
    frame(second + 0.5);
    EXPECT_NEAR(x(), reached / 2, 1);
}

TEST_F(Transactions, MoveANodeWhosePoseIsConstrained)
{
    ZDRModelValueStorage* storage = ZDRSceneGetModelValueStorage(scene);
    ZDRModelInfo pose = ZDRHBTypeGetModelInfoAtPath(node, "transform"_hb);
    // The retained model value covers the whole transform, of which the translation is a part.
    // Updating it on each frame must not bring back the old position.
    auto tracked = ZDRModelValueStorageAddAndRetainModelValue(
        storage, ZDRModelTargetCreateWithModelDescription(&pose).get());
    postMove({5, 0, 0});
    ZDRTransactionFlush();
    for (int i = 0; i < 2; i++) {
        frame(i);
        ZDRModelValueStorageUpdatePresentationValueInNeeded(storage, tracked);
        EXPECT_EQ(x(), 5);
    }
}

// The change itself must not be lost.
TEST_F(Transactions, ApplyAtOnceWhatCannotBeAnimated)
{
    LogLines log;
    auto object = ZDRValueCreate(kZDRBaseTypePtr, 1);
    ZDREntitySetValueForKey(node, "object"_hb, object);
    struct {
        HBString* keyPath;
        HBRef<ZDRValue> value;
        double duration = 0;
    } cases[] = {
        {"translation"_hb, makeValue(1.0)}, // of another size
        {"alpha"_hb, nullptr}, {"customProperty.object"_hb, object},
        {"rotation"_hb, makeValue(ZDRVector3{})}, // is no value itself
        {"nowhere"_hb, makeValue(1.0), 0.25},     // whoever applies it may know a way
    };
    for (auto& [keyPath, value, duration] : cases) {
        int applyCount = 0;
        ZDRTransactionBegin();
        // The parameter hides the loop's duration, which is therefore captured under another name.
        // It is 0 where the path is known but can't be animated, and the transaction's 0.25 where
        // the path leads nowhere.
        auto apply = [&, expected = duration](double duration) {
            applyCount++;
            EXPECT_EQ(duration, expected) << keyPath->text();
        };
        post(node, apply, keyPath, value);
        ZDRTransactionCommit();
        EXPECT_EQ(applyCount, 1) << keyPath->text();
        EXPECT_TRUE(ZDRAnimationManagerIsEmpty(manager)) << keyPath->text();
    }
    // Just the unknown path is reported; the others are applied silently.
    EXPECT_EQ(log.take(),
        std::vector<std::string>{"Vorlane: error, invalid keypath: nowhere sent to object "
            + std::string(HBCopyDescription(node)->text())});
}

// Also while nothing animates.
TEST_F(Transactions, SayWhichPathLeadsNowhere)
{
    LogLines log;
    int applyCount = 0;
    for (HBString* keyPath : {"alpha"_hb, "nowhere"_hb, "alpha"_hb, "nowhere"_hb}) {
        post(
            node, [&](double) { applyCount++; }, keyPath, makeValue(1.0f));
    }
    ZDRTransactionFlush();
    EXPECT_EQ(applyCount, 4);
    std::string line = "Vorlane: error, invalid keypath: nowhere sent to object "
        + std::string(HBCopyDescription(node)->text());
    // One line for each posting with the bad path, even if it is the same path again. All four
    // functions are called nevertheless.
    EXPECT_EQ(log.take(), (std::vector<std::string>{line, line}));
}

TEST_F(Transactions, HideWhenTheyEnd)
{
    ZDRTransactionBegin();
    // A boolean has no values in between, so it changes when the default duration of 0.25 is over.
    // The function must not be called, as the animation sets the value.
    post(
        node, [](double) { FAIL(); }, "hidden"_hb, makeValue(kZDRBaseTypeBool, true));
    ZDRTransactionCommit();
    double start = ZDRTransactionGetAtomicTime();
    frame(start + 0.24);
    EXPECT_FALSE(ZDRNodeIsHidden(node));
    frame(start + 0.26);
    EXPECT_TRUE(ZDRNodeIsHidden(node));
}

// Order

struct TransactionOrder : testing::Test {
    std::string applied;

    void postLetter(char letter)
    {
        post([=, this] { applied += letter; });
    }
};

TEST_F(TransactionOrder, IsThatOfPostingOnAllThreads)
{
    // In the second round the thread ends with its transaction still open. Its commands must not
    // be lost, nor hold up those of others for ever.
    for (bool commits : {true, false}) {
        applied.clear();
        std::promise<void> hasBegun, mayEnd;
        std::thread other([&] {
            ZDRTransactionBegin();
            postLetter('1');
            // The promises fix the order: '1' is posted before the main thread goes on, and its
            // transaction stays open until the main thread has tried to flush.
            hasBegun.set_value();
            mayEnd.get_future().wait();
            if (commits)
                ZDRTransactionCommit();
        });
        hasBegun.get_future().wait();
        postLetter('2');
        ZDRTransactionBegin();
        postLetter('3');
        ZDRTransactionCommit();
        // Nothing may be applied yet, as '1' was posted first and its transaction is open. '2' and
        // '3' have to wait although theirs are done.
        ZDRTransactionFlush();
        EXPECT_EQ(applied, "");
        mayEnd.set_value();
        other.join();
        if (!commits) {
            EXPECT_EQ(applied, "");
            // Nobody committed '1', so the main queue takes over for the thread that has gone.
            runMainQueue();
        }
        EXPECT_EQ(applied, "123");
    }
}

TEST_F(TransactionOrder, StaysAcrossManyCommandsAndAnOpenTransaction)
{
    std::promise<void> hasBegun, mayEnd;
    for (int i = 0; i < 250; i++)
        postLetter(char('a' + i % 26));
    std::thread other([&] {
        ZDRTransactionBegin();
        postLetter('!');
        hasBegun.set_value();
        mayEnd.get_future().wait();
        ZDRTransactionCommit();
    });
    hasBegun.get_future().wait();
    for (int i = 250; i < 500; i++)
        postLetter(char('a' + i % 26));
    ZDRTransactionFlush();
    // The first 250 letters precede the open transaction and can go. The second flush gets no
    // further, because '!' is next.
    EXPECT_EQ(applied.size(), 250);
    ZDRTransactionFlush();
    for (int i = 500; i < 600; i++)
        postLetter(char('a' + i % 26));
    mayEnd.set_value();
    // The commit on the other thread has applied the rest, including the letters that the main
    // thread posted since, so no run of the main queue is needed here.
    other.join();
    std::string expected;
    for (int i = 0; i < 600; i++)
        expected += i == 250 ? std::string("!") + char('a' + i % 26) : std::string(1, 'a' + i % 26);
    EXPECT_EQ(applied, expected);
}

TEST_F(TransactionOrder, HasASecondPassForWhatChangesPost)
{
    LogLines log;
    // The flush makes two passes: the first applies '1' and queues the next change, the second
    // applies '2' and queues '3'. That stays behind with a warning until the next flush.
    post([&] {
        applied += '1';
        ZDRTransactionFlush(); // does nothing here
        post([&] {
            applied += '2';
            postLetter('3');
        });
    });
    ZDRTransactionFlush();
    EXPECT_EQ(applied, "12");
    EXPECT_EQ(log.take(),
        std::vector<std::string>{"Vorlane: warning, ZDRTransactionFlush: command "
                                 "queue still not empty after 2 passes"});
    ZDRTransactionFlush();
    EXPECT_EQ(applied, "123");
}

TEST_F(TransactionOrder, IsLeftToTheMainLoopOutsideTransactions)
{
    HBMainQueueAsync([&] {
        postLetter('1');
        // Stopping the loop is itself a posted change, so it happens once the loop has applied the
        // queue without being asked to flush.
        post(HBRunLoopStop);
    });
    HBRunLoopRun(60);
    EXPECT_EQ(applied, "1");
}

TEST_F(TransactionOrder, IsLeftToTheMainQueueByThreadsWithoutALoop)
{
    std::thread([this] { postLetter('1'); }).join();
    EXPECT_EQ(applied, "");
    runMainQueue();
    EXPECT_EQ(applied, "1");

    // Also what comes too late for the flush of a commit.
    std::thread([this] {
        ZDRTransactionBegin();
        // The two passes of the commit run the outer and the inner function, and '2' is posted
        // during the second. The main queue has to apply it.
        post([this] { post([this] { postLetter('2'); }); });
        ZDRTransactionCommit();
    }).join();
    EXPECT_EQ(applied, "1");
    runMainQueue();
    EXPECT_EQ(applied, "12");
}

// Those flush for themselves.
TEST_F(TransactionOrder, SaysNothingOfWhatOtherThreadsPostMeanwhile)
{
    LogLines log;
    auto onAnotherThread = [](auto&& block) { std::thread(block).join(); };
    // Each pass waits for a thread that posts something new: the first leads to another change,
    // the second to '1'. So the queue isn't empty after two passes, as in the test with the
    // warning, but here the rest comes from another thread and no warning is due.
    post([=, this] {
        onAnotherThread(
            [=, this] { post([=, this] { onAnotherThread([this] { postLetter('1'); }); }); });
    });
    ZDRTransactionFlush();
    EXPECT_EQ(applied, "");
    EXPECT_TRUE(log.take().empty());
    runMainQueue();
    EXPECT_EQ(applied, "1");
}

TEST_F(Transactions, AreAppliedLaterWhenAThreadThatFlushesMayWantTheirScene)
{
    LogLines log;
    std::promise<void> hasBegun, mayEnd;
    std::thread other([&] {
        // Keeps the other thread inside its flush until the main thread has made its commit.
        post([&] {
            hasBegun.set_value();
            mayEnd.get_future().wait();
        });
        ZDRTransactionFlush();
    });
    hasBegun.get_future().wait();
    {
        // The commit can't wait for the other flush while this lock is held: that flush might need
        // the same scene, and both would wait for ever. The commit therefore returns with the move
        // still pending and logs a line.
        ZDREntityLockScene lock(node);
        ZDRTransactionBegin();
        ZDRTransactionSetDisableActions(true);
        postMove({5, 0, 0});
        ZDRTransactionCommit();
        EXPECT_EQ(x(), 0);
    }
    EXPECT_EQ(log.take().size(), 1);
    mayEnd.set_value();
    other.join();
    runMainQueue();
    EXPECT_EQ(x(), 5);
}

TEST_F(Transactions, MayBeCommittedUnderTheLockOfTheirScene)
{
    LogLines log;
    static constexpr int kCount = 1000;
    int changeCount = 0, otherCount = 0, otherPostCount = 0;
    std::atomic<bool> isOver = false;
    std::thread other([&] {
        for (; !isOver; otherPostCount++) {
            post(node, [&](double) { otherCount++; });
            ZDRTransactionFlush();
        }
    });
    for (int i = 0; i < kCount; i++) {
        // Each commit happens with the scene locked while the other thread keeps flushing changes
        // to the same scene. The test would hang if one of them waited for the other.
        ZDREntityLockScene lock(node);
        ZDRTransactionBegin();
        post(node, [&](double) { changeCount++; });
        ZDRTransactionCommit();
    }
    isOver = true;
    other.join();
    runMainQueue();
    // Whoever does the flushing, each change is applied exactly once. The counts are read after
    // the thread has ended and the main queue has applied the rest.
    EXPECT_EQ(changeCount, kCount);
    EXPECT_EQ(otherCount, otherPostCount);
}

// Two threads that draw, of which each holds the scene that the other wants to change.
TEST(ZDRTransaction, LeavesTheFlushToAnotherThreadThatDraws)
{
    HBRef<ZDRScene> scenes[] = {ZDRSceneCreate(), ZDRSceneCreate()};
    std::atomic<int> lockedCount = 0, appliedCount = 0;
    auto draw = [&](ZDRScene* drawn, ZDRScene* changed) {
        ZDRTransactionLock();
        ZDRSceneLock(drawn);
        lockedCount++;
        // Both threads hold their own scene before either commits, which makes the conflict
        // certain rather than a matter of timing. A commit that insisted on locking the changed
        // scene would never return.
        while (lockedCount < 2)
            std::this_thread::yield();
        ZDRTransactionBegin();
        post(changed, [&](double) { appliedCount++; });
        ZDRTransactionCommit();
        ZDRSceneUnlock(drawn);
        ZDRTransactionUnlock();
    };
    std::thread other([&] { draw(scenes[0], scenes[1]); });
    draw(scenes[1], scenes[0]);
    other.join();
    runMainQueue();
    EXPECT_EQ(appliedCount, 2);
}

// Nesting and completion

TEST(ZDRTransaction, TakesOverTheSettingsOfTheOneAroundIt)
{
    EXPECT_EQ(ZDRTransactionGetDuration(), 0);
    // Not passed on: the explicit transaction below starts with the default of 0.25. Nested ones
    // inherit from explicit transactions around them.
    ZDRTransactionSetDuration(7); // of the implicit one
    ZDRTransactionBegin();
    EXPECT_EQ(ZDRTransactionGetDuration(), 0.25);
    ZDRTransactionSetDuration(2);
    ZDRTransactionSetDisableActions(true);
    ZDRTransactionSetImmediateMode(true);
    ZDRTransactionSetTimingFunction(ZDRTimingFunctionGetDefaultFunction());
    ZDRTransactionSetValue("key"_hb, "value"_hb);
    ZDRTransactionBegin();
    EXPECT_EQ(ZDRTransactionGetCurrentDepth(), 2);
    EXPECT_EQ(ZDRTransactionGetDuration(), 2);
    EXPECT_TRUE(ZDRTransactionGetDisableActions());
    EXPECT_EQ(ZDRTransactionGetTimingFunction(), ZDRTimingFunctionGetDefaultFunction());
    // Immediate mode and values stored by key are not inherited, unlike duration, disabled actions
    // and timing function.
    EXPECT_FALSE(ZDRTransactionIsImmediate(ZDRTransactionGetCurrent()));
    EXPECT_EQ(ZDRTransactionGetValue("key"_hb), nullptr);
    ZDRTransactionCommit();
    EXPECT_EQ(ZDRTransactionGetValue("key"_hb), "value"_hb);
    ZDRTransactionCommit();
    EXPECT_EQ(ZDRTransactionGetCurrentDepth(), 0);
    // The implicit transaction outlives the test, so its duration is put back for whatever runs
    // next on this thread.
    ZDRTransactionSetDuration(0);
}

TEST(ZDRTransaction, ReportsACommitTooMany)
{
    LogLines log;
    std::thread([] { // which takes its implicit transaction with it
        bool isApplied = false;
        post([&] { isApplied = true; });
        // Without a Begin, this commits the implicit transaction: the change is applied, but the
        // missing Begin is reported. The second commit finds that transaction already committed.
        ZDRTransactionCommit();
        EXPECT_TRUE(isApplied);
        ZDRTransactionCommit();
    })
        .join();
    EXPECT_EQ(log.take(),
        (std::vector<std::string>{"Vorlane: error, unexpected transaction commit (missing being ?)",
            "Vorlane: error, ZDRTransactionCommit - transaction already committed"}));
}

TEST_F(Transactions, CompleteAfterTheirAnimationsAndThoseInsideThem)
{
    std::string completed;
    ZDRTransactionBegin();
    setCompletionBlock([&] { completed += "outer "; });
    ZDRTransactionBegin();
    ZDRTransactionSetDuration(1);
    setCompletionBlock([&] { completed += "inner "; });
    postMove({10, 0, 0});
    ZDRTransactionCommit();
    // The outer transaction has no animation of its own but waits for the one inside it. Its block
    // therefore comes second, after the animation's end.
    ZDRTransactionCommit();
    double start = ZDRTransactionGetAtomicTime();
    frame(start + 0.5);
    runMainQueue();
    EXPECT_EQ(completed, "");
    frame(start + 1.5);
    runMainQueue();
    EXPECT_EQ(completed, "inner outer ");
}

// Nobody may ever draw the scene. In between, changes may come at once.
TEST_F(Transactions, CompleteWithoutAFrameWhenOthersTakeTheirPlace)
{
    for (bool areMixed : {false, true}) {
        SCOPED_TRACE(areMixed);
        int completionCount = 0;
        for (int i = 1; i <= 100; i++) {
            if (areMixed) {
                // A move that is applied at once between two animated ones. It ends the animation
                // before it just as the next animated move would.
                postMove({-1, 0, 0});
                ZDRTransactionFlush();
            }
            ZDRTransactionBegin();
            ZDRTransactionSetDuration(1);
            setCompletionBlock([&] { completionCount++; });
            postMove({double(i), 0, 0});
            ZDRTransactionCommit();
        }
        double start = ZDRTransactionGetAtomicTime();
        runMainQueue();
        // Each move replaces the one before and thereby completes it, although no frame was drawn.
        // The hundredth has no successor and has to run its full second.
        EXPECT_EQ(completionCount, 99);
        EXPECT_TRUE(manager->pendingNodes.empty());
        frame(start + 0.9);
        EXPECT_NE(x(), 100);
        runMainQueue();
        EXPECT_EQ(completionCount, 99);
        frame(start + 1.01);
        frame(start + 1.02);
        runMainQueue();
        EXPECT_EQ(completionCount, 100);
        EXPECT_EQ(x(), 100);
        EXPECT_TRUE(ZDRAnimationManagerIsEmpty(manager));
    }
}

TEST_F(Transactions, CompleteWithoutAFrameWhenTheirObjectLeaves)
{
    bool isComplete = false;
    ZDRTransactionBegin();
    setCompletionBlock([&] { isComplete = true; });
    postMove({10, 0, 0});
    ZDRTransactionCommit();
    runMainQueue();
    EXPECT_FALSE(isComplete);
    // Replacing the root node takes the animated node out of the scene. That ends its animation
    // and completes the transaction, and the node keeps the target value of 10.
    ZDRSceneSetRootNode(scene, ZDRNodeCreate().get());
    runMainQueue();
    EXPECT_TRUE(isComplete);
    EXPECT_EQ(x(), 10);
    EXPECT_TRUE(manager->pendingNodes.empty());
}

TEST_F(Transactions, DoNotWaitForWhatNeverEndsByItself)
{
    bool isComplete = false;
    ZDRTransactionBegin();
    setCompletionBlock([&] { isComplete = true; });
    // Adds two animations that no passing of system time would finish: one whose numbers don't fit
    // a position, and one that follows the time of the scene. The transaction must complete
    // without them.
    auto play = [this](double) {
        auto unfit = makeAnimation(0.0, 1.0); // a number is no position
        ZDREntityAddAnimationForKey(
            node, unfit, makeChannel(unfit, "translation").get(), "unfit"_hb);
        auto inSceneTime = makeAnimation(0.0, 1.0);
        ZDRAnimationSetIsSceneTimeBased(inSceneTime, true);
        ZDREntityAddAnimationForKey(
            node, inSceneTime, makeChannel(inSceneTime, "translation.x").get(), "inSceneTime"_hb);
    };
    post(node, play);
    ZDRTransactionCommit();
    runMainQueue();
    EXPECT_TRUE(isComplete);
}

static constinit HBClass observerClass{.name = "Observer"};

namespace {

// Calls a function for each notification of the given name and sender, for as long as the object
// lives.
struct Observer : HBObject {
    static constexpr HBClass& kClass = observerClass;
    std::function<void()> callback;

protected:
    Observer(HBString* name, const void* object, std::function<void()> callback)
        : callback(std::move(callback))
    {
        // Captures nothing, so that it can serve as a plain function pointer. The observer comes
        // back as an argument and leads to the callback, which is already in place when the
        // registration below is made.
        auto call = [](HBNotificationCenter*, HBObject* observer, HBString*, const void*,
                        HBObject*) { static_cast<Observer*>(observer)->callback(); };
        HBNotificationAddObserver(this, call, name, object);
    }
    // Removes the registration before the object goes, as the center would otherwise call into
    // freed memory.
    ~Observer() { HBNotificationRemoveObserver(this, nullptr, nullptr); }
};

} // namespace

TEST_F(Transactions, MayBeBegunWhenAFlushIsAnnounced)
{
    int updateCount = 0, startCount = 0, completionCount = 0;
    auto updates = HBCreate<Observer>(kZDRSceneDidUpdateNotification, scene.get(), [&] {
        // The commit below announces an update of its own and calls this block again. Without the
        // return, each announcement would cause another.
        if (updateCount++)
            return;
        ZDRTransactionBegin();
        postMove({7, 0, 0});
        ZDRTransactionCommit();
        // The nested commit takes effect here, in the middle of the flush that was just announced.
        EXPECT_EQ(modelX(), 7);
    });
    auto starts = HBCreate<Observer>(
        kZDRSystemTimeBasedAnimationStarted, manager.get(), [&] { startCount++; });
    ZDRTransactionBegin();
    setCompletionBlock([&] { completionCount++; });
    post(node, [](double) {});
    ZDRTransactionCommit();
    EXPECT_EQ(updateCount, 2);
    EXPECT_EQ(startCount, 1);
    frame(ZDRTransactionGetAtomicTime() + 1);
    runMainQueue();
    EXPECT_EQ(completionCount, 1);
}

TEST(ZDRTransaction, CompletesWhenItsSceneDies)
{
    bool isComplete = false;
    {
        auto scene = ZDRSceneCreate();
        auto node = ZDRNodeCreate();
        ZDRSceneSetRootNode(scene, node);
        ZDRTransactionBegin();
        setCompletionBlock([&] { isComplete = true; });
        // The animation of alpha keeps the transaction from completing while the scene lives. No
        // frame is ever drawn, so the end of the scene is what must release it.
        post(
            node, [](double) {}, "alpha"_hb, makeValue(0.0f));
        ZDRTransactionCommit();
        runMainQueue();
        EXPECT_FALSE(isComplete);
    }
    runMainQueue();
    EXPECT_TRUE(isComplete);
}

TEST(ZDRTransaction, MayHoldTheLastReferenceToItsScene)
{
    auto scene = ZDRSceneCreate();
    uint64_t sceneID = ZDRGetSceneID(scene);
    post(scene, [](double) {});
    // From here on the queued command holds the scene. The flush applies the command and drops it,
    // after which the scene can no longer be found by its ID.
    scene = nullptr;
    ZDRTransactionFlush();
    EXPECT_EQ(ZDRSceneGetSceneWithSceneID(sceneID), nullptr);
}

TEST_F(Transactions, LetAnimationsStartNowThatAreAddedOutside)
{
    ZDRTransactionBegin();
    post([] {});
    ZDRTransactionCommit();
    double flushed = ZDRTransactionGetAtomicTime();
    // Lets the clock move clearly past the time of the last flush, so that a start time taken from
    // that flush would be too early for the check below.
    while (HBClockNow() < flushed + 0.001) { }
    auto animated = ZDRNodeCreate();
    ZDREntityAddAnimationForKey(animated, makeAnimation(0.0, 10.0).get(),
        makeChannel(makeAnimation(0.0, 10.0), "translation.x").get(), "key"_hb);
    double before = HBClockNow();
    // The animation was added while the node belonged to no scene. Its start time must be no
    // earlier than its entry into this one.
    ZDRSceneSetRootNode(scene, animated);
    auto nodes = ZDRAnimationManagerGetAnimationsForObject(manager, animated);
    EXPECT_GE((*nodes->find("key"_hb))->startTime, before);
}

// Objects in an application's globals end after the main thread has.
static struct LastChange {
    // Set by the last test, so that the destructor posts nothing at the end of processes that run
    // other tests.
    bool isPosted = false;
    ~LastChange()
    {
        if (isPosted)
            post([] {});
    }
} lastChange;

TEST(ZDRTransaction, TakesTheLastChangesOfAProcess)
{
    // Creates the main thread's transaction state before the process ends, and the destructor of
    // lastChange then posts once more during the shutdown.
    post([] {});
    lastChange.isPosted = true; // a crash fails the test's process
}
