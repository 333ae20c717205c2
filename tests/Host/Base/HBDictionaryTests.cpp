/*
 * Checks lookup, order, equality and copying of dictionaries. Keys with a value, such as strings
 * and numbers, are found by equality, and other objects by identity. Tests of order and of copies
 * compare the description of the whole dictionary, which lists the entries as they are kept.
 */
#include "Host/Base/HBDictionary.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBNumber.h"

#include <gtest/gtest.h>

static std::string text(const HBObject* object)
{
    return std::string(HBCopyDescription(object)->text());
}

TEST(HBDictionary, AConstantKeyFindsWhatIsStoredUnderEqualText)
{
    auto dictionary = HBMutableDictionaryCreate();
    auto made = HBStringCreate("name");
    dictionary->set(made, kHBTrue);
    EXPECT_EQ(dictionary->get("name"_hb), kHBTrue);
    // The equal key replaces the value but not the key object, so `made` is still the one in the
    // list of keys.
    dictionary->set("name"_hb, kHBFalse);
    EXPECT_EQ(dictionary->count(), 1);
    EXPECT_EQ(*HBDictionaryCreateKeyArray(dictionary)->begin(), made.get());
}

// Few entries and many are kept in different ways.
TEST(HBDictionary, KeepsTheOrderOfInsertion)
{
    auto dictionary = HBMutableDictionaryCreate();
    for (HBString* key : {"a"_hb, "b"_hb, "c"_hb, "d"_hb})
        dictionary->set(key, key);
    // A new value leaves "b" in its place, and null removes "c". Since "a" is removed before it is
    // set again, it moves to the end.
    dictionary->set("b"_hb, "B"_hb);
    dictionary->set("c"_hb, nullptr);
    dictionary->remove("a"_hb);
    dictionary->set("a"_hb, "A"_hb);
    EXPECT_EQ(text(dictionary), "{b = B, d = d, a = A}");
}

// The class gives nothing but a name, no equality of its own, so two objects of it are never
// equal.
static constinit HBClass runtimeKeyClass{.name = "RuntimeKey"};

struct RuntimeKey : HBObject {
    static constexpr HBClass& kClass = runtimeKeyClass;
};

// Both sorts of key in one dictionary, of few entries and of many.
TEST(HBDictionary, FindsValuesByEqualityAndRuntimeObjectsByIdentity)
{
    // Each round stores two entries for every number, 6 and then 100.
    for (int count : {3, 50}) {
        auto dictionary = HBMutableDictionaryCreate();
        std::vector<HBRef<RuntimeKey>> runtimeKeys;
        for (int i = 0; i < count; i++) {
            runtimeKeys.push_back(HBCreate<RuntimeKey>());
            auto number = HBNumberCreate(i);
            dictionary->set(runtimeKeys.back(), number);
            dictionary->set(number, runtimeKeys.back());
        }
        for (int i = 0; i < count; i++) {
            // The keys were made from integers and are looked up as doubles: 2 and 2.0 have to be
            // equal and have the same hash.
            auto equal = HBNumberCreate(double(i));
            EXPECT_EQ(dictionary->get(equal), runtimeKeys[size_t(i)]);
            EXPECT_TRUE(HBEqual(dictionary->get(runtimeKeys[size_t(i)]), equal));
        }
        // Of the same class as the keys but never stored, so it must not be found.
        auto other = HBCreate<RuntimeKey>();
        EXPECT_FALSE(dictionary->contains(other));
    }
}

TEST(HBDictionary, IsEqualInAnyOrder)
{
    // The null value leaves "c" out, so this has two entries like the second.
    auto first = HBDictionaryCreate({{"a"_hb, kHBTrue}, {"b"_hb, kHBFalse}, {"c"_hb, nullptr}});
    auto second = HBDictionaryCreate({{"b"_hb, kHBFalse}, {"a"_hb, kHBTrue}});
    EXPECT_TRUE(HBEqual(first, second));
    EXPECT_EQ(HBHash(first), HBHash(second));

    auto part = HBDictionaryCreate({{"a"_hb, kHBTrue}});
    // Asked both ways, because a comparison that only looked up the entries of its left side would
    // take the part for equal.
    EXPECT_FALSE(HBEqual(part, first));
    EXPECT_FALSE(HBEqual(first, part));
}

TEST(HBDictionary, CopiesShareAndDeepCopiesDoNot)
{
    auto label = HBMutableStringCreate("old");
    auto inner = HBMutableArrayCreate();
    inner->append(label);
    auto dictionary = HBDictionaryCreate({{"inner"_hb, inner}});
    // Copies the outer dictionary only. `inner` is the same array in both, so the new label and
    // the added element both show in the copy, while the deep copy keeps the old state.
    auto copy = HBDictionaryCreateMutableCopy(dictionary);
    auto deepCopy = HBCast<HBDictionary>(HBCreateDeepCopy(dictionary));
    label->set("new");
    inner->append(kHBTrue);
    EXPECT_EQ(text(copy), "{inner = (new, true)}");
    EXPECT_EQ(text(deepCopy), "{inner = (old)}");

    // Typed access gives null for another type, so this shows that array and string are still
    // mutable after a deep copy.
    auto innerCopy = deepCopy->get<HBMutableArray>("inner"_hb);
    ASSERT_NE(innerCopy, nullptr);
    EXPECT_NE(innerCopy->at<HBMutableString>(0), nullptr);
}
