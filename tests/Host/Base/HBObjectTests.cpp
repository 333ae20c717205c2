#include "Host/Base/HBObject.h"

#include "Host/Base/HBString.h"

#include <gtest/gtest.h>

#include <mutex>
#include <set>
#include <thread>
#include <vector>

static std::atomic<int> finalized;

static void finalizeThing(HBObject* object);

static constinit HBClass thingClass{.name = "Thing", .finalize = finalizeThing};

namespace {

struct Thing : HBObject {
    static constexpr HBClass& kClass = thingClass;
    HBWeak<Thing> self;
    bool aliveInFinalizer = false;
};

} // namespace

static void finalizeThing(HBObject* object)
{
    auto thing = static_cast<Thing*>(object);
    HBRef<Thing> again = thing; // balanced retains while dying change nothing
    if (thing->self.get() || thing->tryRetain())
        std::abort();
    finalized++;
}

TEST(HBObject, IsFinalizedOnceWhateverItsFinalizerRetains)
{
    finalized = 0;
    auto thing = HBCreate<Thing>();
    thing->self = thing;
    EXPECT_EQ(thing->self.get(), thing);
    HBWeak<Thing> weak = thing;
    thing = nullptr;
    EXPECT_EQ(finalized, 1);
    EXPECT_EQ(weak.get(), nullptr);
}

TEST(HBObject, ConstantTextEqualsTextMadeAtRunTime)
{
    HBString* constant = "kNameKey"_hb;
    auto made = HBStringCreate("kNameKey");
    EXPECT_EQ(constant, "kNameKey"_hb);
    EXPECT_NE(constant, made.get());
    EXPECT_TRUE(HBEqual(constant, made));
    EXPECT_EQ(HBHash(constant), HBHash(made));
}

// Four threads look things up in a table while others drop the last references.
TEST(HBObject, ATableOfBarePointersNeverHandsOutADyingObject)
{
    finalized = 0;
    constexpr int kThings = 20000;
    std::mutex mutex;
    Thing* entry = nullptr;
    std::atomic<bool> done = false;

    std::vector<std::thread> readers;
    for (int i = 0; i < 4; i++) {
        readers.emplace_back([&] {
            while (!done) {
                HBRef<Thing> found;
                std::lock_guard lock(mutex);
                if (entry && entry->tryRetain())
                    found = HBRef<Thing>::adopt(entry);
            }
        });
    }
    for (int i = 0; i < kThings; i++) {
        auto thing = HBCreate<Thing>();
        HBWeak<Thing> weak = thing;
        {
            std::lock_guard lock(mutex);
            entry = thing;
        }
        std::lock_guard lock(mutex);
        entry = nullptr;
    }
    done = true;
    for (auto& reader : readers)
        reader.join();
    EXPECT_EQ(finalized, kThings);
}
