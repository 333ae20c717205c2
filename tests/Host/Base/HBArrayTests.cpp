/*
 * Checks how arrays treat positions outside their range, equal elements, odd comparators and
 * elements that die on removal, and how a typed list filters a mixed one. Contents are mostly
 * compared as the description of the whole array, which shows order and count at once. The test of
 * dying elements shares two static variables with a finalizer, and has to set the watched array
 * before an element dies.
 */
#include "Host/Base/HBArrayOf.h"

#include "Host/Base/HBNumber.h"
#include "Host/Base/HBString.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

static std::string text(const HBRef<HBObject>& object)
{
    return std::string(HBCopyDescription(object)->text());
}

// An element of a list that nobody keeps must not become a pointer.
static_assert(!std::is_convertible_v<decltype(HBArrayOf<HBString>().at(0)), HBString*>);

TEST(HBArray, ChangesOnlyInsideItsRange)
{
    auto array = HBMutableArrayCreate();
    array->append("b"_hb);
    // Null is not stored. The count stays 1, so after the insertion of "a" position 2 is the end,
    // where inserting is still allowed.
    array->append(static_cast<HBObject*>(nullptr));
    EXPECT_TRUE(array->insert(0, "a"_hb));
    EXPECT_TRUE(array->insert(2, "d"_hb));
    EXPECT_TRUE(array->replace(2, "c"_hb));
    EXPECT_FALSE(array->insert(4, "x"_hb));
    EXPECT_FALSE(array->insert(-1, "x"_hb));
    EXPECT_FALSE(array->replace(3, "x"_hb));
    EXPECT_FALSE(array->replace(0, nullptr));
    EXPECT_FALSE(array->remove(3));
    // Appending an array to itself must add the three elements it had at the start and not run
    // after its own growing end.
    array->appendArray(array);
    EXPECT_EQ(text(array), "(a, b, c, a, b, c)");
    EXPECT_TRUE(array->remove(1));
    EXPECT_EQ(text(array), "(a, c, a, b, c)");
    EXPECT_EQ(array->at(5), nullptr);
    EXPECT_EQ(array->at(-1), nullptr);
}

TEST(HBArray, FindsByEqualityOrByIdentity)
{
    // Equal in text to the constant "a" but another object, so equality finds the constant at 1
    // and identity finds this one at 2.
    auto made = HBStringCreate("a");
    auto array = HBArrayCreate({kHBTrue, "a"_hb, made});
    EXPECT_EQ(array->indexOf(made), 1);
    EXPECT_EQ(array->indexOfIdentical(made), 2);
    EXPECT_EQ(array->indexOf("b"_hb), -1);
}

TEST(HBArray, SortsStablyAndSurvivesAComparatorWithoutSense)
{
    auto array = HBMutableArrayCreate();
    for (int i = 0; i < 1000; i++)
        array->append(HBNumberCreate(i));
    auto integer = [](HBObject* object) { return static_cast<HBNumber*>(object)->integer(); };
    // Only the remainders are compared, so 0, 3, 6 and so on count as equal and have to keep their
    // ascending order.
    array->sort([&](HBObject* a, HBObject* b) { return int(integer(a) % 3 - integer(b) % 3); });
    for (int64_t i = 1; i < 1000; i++) {
        int64_t before = integer(array->at(i - 1)), now = integer(array->at(i));
        // Pairs of remainder and number must rise strictly: 999, as (0, 999), stands just before
        // 1, as (1, 1).
        ASSERT_LT(std::pair(before % 3, before), std::pair(now % 3, now));
    }

    std::minstd_rand random(3);
    // These answers contradict each other, as does a constant -1. No order can be expected, only
    // that no element is lost or doubled, which the sorted numbers below show.
    array->sort([&](HBObject*, HBObject*) { return int(random() % 3) - 1; });
    array->sort([](HBObject*, HBObject*) { return -1; });
    std::vector<int64_t> left;
    for (HBObject* element : *array)
        left.push_back(integer(element));
    std::sort(left.begin(), left.end());
    for (int64_t i = 0; i < 1000; i++)
        ASSERT_EQ(left[size_t(i)], i);
}

// A finalizer that looks at the array from which its object has just gone.
static HBMutableArray* watched;
static int64_t seenCount;
static constinit HBClass watcherClass{
    .name = "Watcher",
    .finalize = [](HBObject*) { seenCount = watched->count(); },
};

struct Watcher : HBObject {
    static constexpr HBClass& kClass = watcherClass;
};

TEST(HBArray, IsWholeWhenARemovedElementDies)
{
    auto array = HBMutableArrayCreate();
    watched = array;
    // The temporary reference ends with this line. The array alone then keeps the object, and
    // removing it runs the finalizer at once.
    array->append(HBRef<HBObject>(HBCreate<Watcher>()));
    array->append(kHBTrue);
    array->remove(0);
    // The finalizer must see the array with the element already gone: kHBTrue alone is left. In
    // the same way removeAll() has to show it an empty array.
    EXPECT_EQ(seenCount, 1);
    array->append(HBRef<HBObject>(HBCreate<Watcher>()));
    array->removeAll();
    EXPECT_EQ(seenCount, 0);
}

TEST(HBArrayOf, HoldsOnlyElementsOfItsType)
{
    auto mixed = HBMutableArrayCreate();
    mixed->append("a"_hb);
    mixed->append(HBNumberCreate(1));
    mixed->append("b"_hb);
    HBArrayOf<HBString> texts(mixed);
    // The typed list has picked its elements already, so emptying the source takes nothing from
    // it.
    mixed->removeAll();
    std::string joined;
    for (HBString* text : HBArrayOf<HBString>(texts.get()))
        joined += text->text();
    EXPECT_EQ(joined, "ab");
    // An array in which every element fits is used as it is, without a copy.
    EXPECT_EQ(HBArrayOf<HBString>(texts.get()).get(), texts.get());
    // Null acts as an empty list, so the body must not run.
    for (HBString* text : HBArrayOf<HBString>(nullptr))
        FAIL() << text->text();
}
