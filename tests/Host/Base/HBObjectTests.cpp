/*
 * Tests the life and identity of counted objects: zeroed memory, finalizers, weak references,
 * casts, equality and descriptions. Thing carries many of the checks itself: its finalizer looks
 * at the state a dying object must show, and its destructor makes sure that the finalizer ran. The
 * finalizer also posts a notification, whose observer retains the dying object. In the threaded
 * test some threads drop things while others look them up in a global table of bare pointers,
 * guarded by its mutex.
 */
#include "Host/Base/HBObject.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBNotificationCenter.h"
#include "Host/Base/HBPool.h"
#include "Host/Base/HBRandom.h"

#include <gtest/gtest.h>

#include <mutex>
#include <thread>
#include <vector>

static void finalizeThing(HBObject* object);
static void finalizeDerived(HBObject* object);

static constinit HBClass thingClass{.name = "Thing", .finalize = finalizeThing};
// The base given here has to match the C++ base of the struct, since casts and the chain of
// finalizers go by it.
static constinit HBClass derivedClass{
    .name = "Derived", .base = &thingClass, .finalize = finalizeDerived};
static constinit HBClass otherClass{.name = "Other"};

namespace {

struct Thing : HBObject {
    static constexpr HBClass& kClass = thingClass;
    ~Thing() { EXPECT_TRUE(finalized); }

    // Weak, because a strong reference to itself would keep the object alive for ever.
    HBWeak<Thing> self;
    // Its place in the registry, or -1 if it was never entered there.
    int entry = -1;
    bool finalized = false;
};

struct Derived : Thing {
    static constexpr HBClass& kClass = derivedClass;
};

struct Other : HBObject {
    static constexpr HBClass& kClass = otherClass;
    // With a constructor written out, value initialization doesn't clear the members, so zeros
    // seen by the test come from the allocation.
    Other() { }
    int64_t untouched[4]; // left by the constructor as the memory was
};

// Bare pointers to living things. A dying one leaves it, unless its place was taken over.
struct Registry {
    std::mutex mutex;
    Thing* things[16] = {};
};

} // namespace

static Registry registry;
static std::atomic<int> finalizedCount;

static void finalizeThing(HBObject* object)
{
    auto thing = static_cast<Thing*>(object);
    // Nothing can bring the object back from here on: its weak references are empty, retaining is
    // refused, and a weak reference made now has nothing to give either.
    EXPECT_FALSE(thing->self.get());
    EXPECT_FALSE(thing->tryRetain());
    EXPECT_FALSE(HBWeak<Thing>(thing).get());
    // Sets the flag and returns its former value, so a second run would be noticed.
    EXPECT_FALSE(std::exchange(thing->finalized, true));
    if (thing->entry >= 0) {
        // The bare pointer must be gone from the table before the memory is. The lock ends with
        // this block, so the observers of the post below run without it.
        std::lock_guard lock(registry.mutex);
        Thing*& entry = registry.things[thing->entry];
        if (entry == thing)
            entry = nullptr;
    }
    HBNotificationPost("ThingWillDie"_hb, thing);
    finalizedCount++;
}

// Comes first; the destructor sees that the base's came, too.
static void finalizeDerived(HBObject* object)
{
    EXPECT_FALSE(static_cast<Thing*>(object)->finalized);
}

// The object of a post may be dying: keeping it for a while changes nothing.
static void keepForAWhile(
    HBNotificationCenter*, HBObject*, HBString*, const void* object, HBObject*)
{
    // The count goes up and down twice on a dying object, which must not start its finalizer
    // again.
    HBRef<Thing> first = static_cast<Thing*>(const_cast<void*>(object));
    HBRef<Thing> second = first;
}

TEST(HBObject, IsFinalizedOnceWhateverItsFinalizerRetains)
{
    auto observer = HBCreate<Other>();
    HBNotificationAddObserver(observer, keepForAWhile, "ThingWillDie"_hb, nullptr);
    finalizedCount = 0;
    auto thing = HBCreate<Thing>();
    thing->self = thing;
    EXPECT_EQ(thing->self.get(), thing);
    EXPECT_EQ(HBRef<HBObject>(thing), thing);
    HBWeak<Thing> weak = thing;
    // Lets go of the last strong reference, as thing->self is weak. The finalizer runs within this
    // statement, so its count can be checked right after.
    thing = nullptr;
    EXPECT_EQ(finalizedCount, 1);
    EXPECT_FALSE(weak.get());
}

static void dropThings(int count)
{
    for (int i = 0; i < count; i++) {
        auto thing = HBCreate<Thing>();
        thing->self = thing;
        // There are 16 places for all droppers, so they keep overwriting each other's entries.
        thing->entry = i % int(std::size(registry.things));
        // Declared after "thing" and therefore destroyed before it. The mutex is free again when
        // the thing is released, whose finalizer locks it on this same thread.
        std::lock_guard lock(registry.mutex);
        registry.things[thing->entry] = thing;
    }
}

static void findThings(const std::atomic<bool>& done, std::atomic<int>& found)
{
    HBRandom random;
    while (!done) {
        // Declared outside the locked block, because this reference may turn out to be the last
        // one, and the finalizer then needs the mutex.
        HBRef<Thing> thing;
        {
            std::lock_guard lock(registry.mutex);
            Thing* entry = registry.things[random.next() % std::size(registry.things)];
            // The entry may be dying already, with its finalizer waiting for the mutex. Its memory
            // is still valid while the lock is held here, but tryRetain refuses it. On success
            // adopt takes over the count that was added instead of adding another.
            if (entry && entry->tryRetain())
                thing = HBRef<Thing>::adopt(entry);
        }
        if (thing) {
            EXPECT_FALSE(thing->finalized);
            found++;
        }
    }
}

TEST(HBObject, ATableOfBarePointersNeverHandsOutADyingObject)
{
    constexpr int kThings = 5000;
    auto observer = HBCreate<Other>();
    HBNotificationAddObserver(observer, keepForAWhile, "ThingWillDie"_hb, nullptr);
    finalizedCount = 0;
    std::atomic<bool> done = false;
    std::atomic<int> found = 0;
    std::vector<std::thread> finders, droppers;
    for (int i = 0; i < 4; i++) {
        finders.emplace_back([&] { findThings(done, found); });
        droppers.emplace_back([] { dropThings(kThings); });
    }
    for (auto& dropper : droppers)
        dropper.join();
    auto last = HBCreate<Thing>(); // found at the latest now
    last->entry = 0;
    {
        std::lock_guard lock(registry.mutex);
        // The droppers are done and nobody overwrites this place any more, so a finder that draws
        // it will succeed. Without it the loop below might wait for ever.
        registry.things[0] = last;
    }
    while (!found)
        std::this_thread::yield();
    done = true;
    for (auto& finder : finders)
        finder.join();
    // The finders have ended and hold no references, so this is the last one: 4 * 5000 + 1 =
    // 20,001 finalized things.
    last = nullptr;
    EXPECT_EQ(finalizedCount, 4 * kThings + 1);
}

TEST(HBObject, StartsWithZeros)
{
    for (int i = 0; i < 100; i++) { // the later ones in memory that was used
        auto other = HBCreate<Other>();
        // The -1 left behind makes the memory dirty for a later object that gets the same block.
        for (int64_t& value : other->untouched)
            EXPECT_EQ(std::exchange(value, -1), 0);
    }
}

TEST(HBObject, IsCastToItsTypeAndWhatThatDerivesFrom)
{
    auto derived = HBCreate<Derived>();
    HBObject* object = derived;
    EXPECT_EQ(HBCast<Derived>(object), derived);
    EXPECT_EQ(HBCast<Thing>(object), derived);
    EXPECT_FALSE(HBCast<Other>(object));
    // The object's real class counts: a plain Thing is no Derived.
    EXPECT_FALSE(HBCast<Derived>(HBCreate<Thing>().get()));
    EXPECT_FALSE(HBCast<Thing>(static_cast<HBObject*>(nullptr)));
    EXPECT_EQ(HBClassWithTypeID(object->typeID()), &derivedClass);
    EXPECT_EQ(HBClassWithTypeID(0), nullptr);
}

TEST(HBObject, IsEqualToItselfOnlyUnlessItsTypeSaysOtherwise)
{
    auto one = HBCreate<Other>(), another = HBCreate<Other>();
    EXPECT_TRUE(HBEqual(one, one));
    EXPECT_FALSE(HBEqual(one, another));
    EXPECT_FALSE(HBEqual(one, nullptr));
    EXPECT_TRUE(HBEqual(nullptr, nullptr));
    EXPECT_EQ(HBCopyDescription(one)->text(), "<Other>");
}

TEST(HBObject, ConstantTextEqualsTextMadeAtRunTime)
{
    HBString* constant = "kNameKey"_hb;
    auto made = HBStringCreate("kNameKey");
    // The same literal gives the same object each time, so constants can be compared by pointer.
    // Text made at run time needs HBEqual.
    EXPECT_EQ(constant, "kNameKey"_hb);
    EXPECT_NE(constant, made.get());
    EXPECT_TRUE(HBEqual(constant, made));
    EXPECT_EQ(HBHash(constant), HBHash(made));
}

TEST(HBObject, IsOnlyNamedWithinItsOwnDescription)
{
    auto list = HBMutableArrayCreate(), other = HBMutableArrayCreate();
    list->append(list);
    EXPECT_EQ(HBCopyDescription(list)->text(), "(<HBMutableArray>)");
    list->append(other);
    // Closes a circle through a second list, so looking only for a list directly inside itself
    // wouldn't end the description.
    other->append(list);
    EXPECT_EQ(HBCopyDescription(list)->text(), "(<HBMutableArray>, (<HBMutableArray>))");
    list->remove(0);
    list->remove(0);
    list->append(other); // twice beside each other is no circle
    list->append(other);
    // Takes out the entry that led back to the list; "other" is empty now and is written as ()
    // both times.
    other->remove(0);
    EXPECT_EQ(HBCopyDescription(list)->text(), "((), ())");
}

TEST(HBObject, IsDescribedTenLevelsDeep)
{
    HBRef<HBArray> list = HBArrayCreate();
    for (int i = 0; i < 100; i++) // else there would be 2^100 of the innermost
        list = HBArrayCreate({list, list});
    auto text = HBCopyDescription(list);
    // Ten brackets open before the lists below are only named. The text thus holds 2^10 = 1024
    // names.
    EXPECT_TRUE(text->hasPrefix("((((((((((<HBArray>, <HBArray>), (<")) << text->text();
}
