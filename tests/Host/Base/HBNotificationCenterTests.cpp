/*
 * Registers observers for a name and an object, posts to them and checks who was called. Most
 * tests use a listener that records the object of each post it hears. A null object at
 * registration stands for any object; at removal both name and object can be left open like this.
 * Later tests change the registrations in the middle of a post, and let observers die on several
 * threads while others post to them.
 */
#include "Host/Base/HBNotificationCenter.h"

#include <gtest/gtest.h>

#include <thread>

static constinit HBClass listenerClass{.name = "Listener"};

namespace {

struct Listener : HBObject {
    static constexpr HBClass& kClass = listenerClass;
    std::vector<const void*> heard; // the objects of the posts
};

} // namespace

static void hear(
    HBNotificationCenter*, HBObject* observer, HBString*, const void* object, HBObject*)
{
    // The cast isn't checked, so this callback fits only observers that are a Listener.
    static_cast<Listener*>(observer)->heard.push_back(object);
}

// Two distinct addresses to post about; their values are not used.
static const int x = 0, y = 0;

using Objects = std::vector<const void*>;

TEST(HBNotificationCenter, CallsWhoWaitsForTheNameAndTheObject)
{
    auto any = HBCreate<Listener>();
    auto onlyX = HBCreate<Listener>();
    auto otherName = HBCreate<Listener>();
    HBNotificationAddObserver(any, hear, "changed"_hb, nullptr);
    HBNotificationAddObserver(onlyX, hear, "changed"_hb, &x);
    HBNotificationAddObserver(otherName, hear, "died"_hb, nullptr);

    // This name is made at run time and is another object than the literal, so the match must go
    // by its text.
    HBNotificationPost(HBStringCreate("changed").get(), &y);
    EXPECT_EQ(any->heard, Objects{&y});
    EXPECT_EQ(onlyX->heard, Objects{});

    HBNotificationPost("changed"_hb, &x);
    EXPECT_EQ(onlyX->heard, Objects{&x});
    EXPECT_EQ(otherName->heard, Objects{});
}

TEST(HBNotificationCenter, HandsOnWhatWasPosted)
{
    // Static, so that the lambda below reaches them without a capture.
    static HBNotificationCenter* center;
    static HBObject* payload;
    auto listener = HBCreate<Listener>();
    HBNotificationAddObserver(
        listener,
        [](HBNotificationCenter* from, HBObject*, HBString* name, const void*, HBObject* info) {
            center = from;
            payload = info;
            EXPECT_EQ(name, "changed"_hb);
        },
        "changed"_hb, nullptr);
    HBNotificationPost("changed"_hb, nullptr, "payload"_hb);
    EXPECT_EQ(center, HBNotificationCenterShared());
    EXPECT_EQ(payload, "payload"_hb);
}

TEST(HBNotificationCenter, AFreedAddressAsObjectIsOnlyCompared)
{
    auto listener = HBCreate<Listener>();
    HBNotificationAddObserver(listener, hear, "died"_hb, nullptr);
    // The only reference is a temporary that ends with this statement, which leaves the address of
    // a freed object. A post may pass it on, but must not retain or read it.
    const void* freed = HBCreate<Listener>().get();
    HBNotificationPost("died"_hb, freed);
    EXPECT_EQ(listener->heard, Objects{freed});
}

static HBRef<Listener> late;

// Takes its own observer out and puts a new one in while the post that called it is still going
// on.
static void replaceMyself(
    HBNotificationCenter*, HBObject* observer, HBString* name, const void* object, HBObject*)
{
    static_cast<Listener*>(observer)->heard.push_back(object);
    HBNotificationRemoveObserver(observer, name, nullptr);
    // Held globally, so that the newcomer outlives this call and the test can look at it.
    late = HBCreate<Listener>();
    HBNotificationAddObserver(late, hear, name, nullptr);
}

TEST(HBNotificationCenter, ObserversMayChangeDuringAPost)
{
    auto first = HBCreate<Listener>();
    auto second = HBCreate<Listener>();
    auto third = HBCreate<Listener>();
    HBNotificationAddObserver(first, replaceMyself, "changed"_hb, nullptr);
    HBNotificationAddObserver(second, hear, "changed"_hb, nullptr);
    HBNotificationAddObserver(third, hear, "changed"_hb, nullptr);

    HBNotificationPost("changed"_hb, &x);
    EXPECT_EQ(second->heard, Objects{&x});
    EXPECT_EQ(third->heard, Objects{&x});
    // Whoever registers during a post is not called for that post, only from the next one on.
    EXPECT_EQ(late->heard, Objects{});

    HBNotificationPost("changed"_hb, &y);
    EXPECT_EQ(first->heard, Objects{&x});
    EXPECT_EQ(second->heard, (Objects{&x, &y}));
    EXPECT_EQ(late->heard, Objects{&y});
    late = nullptr;
}

static HBRef<Listener> victim;

TEST(HBNotificationCenter, AnObserverRemovedDuringAPostIsNotCalledAnyMore)
{
    auto remover = HBCreate<Listener>();
    victim = HBCreate<Listener>();
    HBNotificationAddObserver(
        remover,
        [](HBNotificationCenter*, HBObject*, HBString*, const void*, HBObject*) {
            // The remover was registered first and is called first, so the victim's turn is still
            // to come. The post has to notice the removal even if it had already gathered its
            // observers.
            HBNotificationRemoveObserver(victim, nullptr, nullptr);
        },
        "changed"_hb, nullptr);
    HBNotificationAddObserver(victim, hear, "changed"_hb, nullptr);
    HBNotificationPost("changed"_hb, nullptr);
    EXPECT_EQ(victim->heard, Objects{});
    victim = nullptr;
}

struct RemovalCase {
    HBString* name;
    const void* object;
    // Calls that still reach the listener after the removal, out of 5 without one.
    size_t left;
};

// Registered for ("a", x), ("a", y), ("a", any) and ("b", x); each is then posted once.
TEST(HBNotificationCenter, RemovingTakesAwayWhatMatches)
{
    // Without a removal, ("a", x) and ("a", y) reach two registrations each and ("b", x) one: 5
    // calls. Removing (null, x) takes ("a", x) and ("b", x) but not ("a", any), as that was
    // registered without an object; 1 + 2 + 0 = 3 calls are left.
    const RemovalCase cases[] = {
        {"a"_hb, &x, 4},
        {"a"_hb, nullptr, 1},
        {nullptr, &x, 3},
        {nullptr, nullptr, 0},
        {"never"_hb, nullptr, 5},
    };
    for (const RemovalCase& removal : cases) {
        auto listener = HBCreate<Listener>();
        HBNotificationAddObserver(listener, hear, "a"_hb, &x);
        HBNotificationAddObserver(listener, hear, "a"_hb, &y);
        HBNotificationAddObserver(listener, hear, "a"_hb, nullptr);
        HBNotificationAddObserver(listener, hear, "b"_hb, &x);
        HBNotificationRemoveObserver(listener, removal.name, removal.object);
        HBNotificationPost("a"_hb, &x);
        HBNotificationPost("a"_hb, &y);
        HBNotificationPost("b"_hb, &x);
        EXPECT_EQ(listener->heard.size(), removal.left);
    }
}

static void announceDeath(HBObject* object);

static constinit HBClass mortalClass{.name = "Mortal", .finalize = announceDeath};
static std::atomic<int> deaths;

namespace {

struct Mortal : HBObject {
    static constexpr HBClass& kClass = mortalClass;
};

} // namespace

static void announceDeath(HBObject* object)
{
    HBNotificationPost("mortalWillDie"_hb, object);
    // Has to come before the finalizer returns, since the object's memory goes soon after and a
    // registration would still lead to it.
    HBNotificationRemoveObserver(object, nullptr, nullptr);
}

static void keepForAMoment(
    HBNotificationCenter*, HBObject*, HBString*, const void* object, HBObject*)
{
    // Retains an object that is already dying and lets it go again. If that finalized it once
    // more, there would be another post and "deaths" would grow too large.
    HBRef<Mortal> dying = const_cast<Mortal*>(static_cast<const Mortal*>(object));
    deaths++;
}

// Observers of one thread die while others post to them, and each death is itself announced.
TEST(HBNotificationCenter, DyingObjectsTravelAndDyingObserversAreNotCalled)
{
    constexpr int kThreads = 4, kRounds = 2000;
    auto witness = HBCreate<Listener>();
    HBNotificationAddObserver(witness, keepForAMoment, "mortalWillDie"_hb, nullptr);
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; i++) {
        threads.emplace_back([] {
            for (int round = 0; round < kRounds; round++) {
                auto mortal = HBCreate<Mortal>();
                // The callback retains its observer, which must therefore still be alive, even if
                // its own thread is just letting go of it. If that thread is quicker, the
                // reference here is the last one and the object dies on the posting thread.
                HBNotificationAddObserver(
                    mortal,
                    [](HBNotificationCenter*, HBObject* observer, HBString*, const void*,
                        HBObject*) { HBRef<HBObject> held = observer; },
                    "tick"_hb, nullptr);
                HBNotificationPost("tick"_hb, nullptr);
            }
        });
    }
    for (auto& thread : threads)
        thread.join();
    // One announcement for each object: 4 * 2000 = 8000.
    EXPECT_EQ(deaths, kThreads * kRounds);
}
