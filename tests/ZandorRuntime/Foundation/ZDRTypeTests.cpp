/*
 * Checks that generic functions on objects reach the table of function pointers in the object's
 * class, and what they do when a class has no table. Two tiny classes serve for this: the
 * functions of one leave a name in a shared string or return a telling value, the other offers
 * only plain bytes. Further tests empty single table entries to find the one that decides on
 * conformance, register classes from several threads at once, and read the descriptions of
 * collection elements.
 */
#include "ZandorRuntime/Foundation/ZDRType.h"

#include "LogLines.h"

#include <gtest/gtest.h>

#include <thread>

using Lines = std::vector<std::string>;

static constinit HBClass plainClass{.name = "Plain"};
// Declared ahead because Speaking refers to it, while its definition needs the table of words
// further down.
extern HBClass speakingClass;

namespace {

struct Plain : HBObject {
    static constexpr HBClass& kClass = plainClass;
    // Four different start values make it visible which bytes a write has reached.
    uint8_t bytes[4] = {1, 2, 3, 4};
};

struct Speaking : HBObject {
    static constexpr HBClass& kClass = speakingClass;
};

} // namespace

// The words are plain function pointers, so their lambdas can capture nothing and have to leave
// their trace in a static variable. It keeps the last name until another word overwrites it.
static std::string called;

// Every word says its name and answers what is not the default.
static constexpr ZDRProtocolWords allWords{
    .setValue = [](HBObject*, void*, const void*, int64_t) { called = "setValue"; },
    .getValue = [](HBObject*, const void*, void*, int64_t) { called = "getValue"; },
    .getValueSharedGroup = [](HBObject*, const void*) { return 7; },
    .valuesAreLinked = [](HBObject*, const void* a, const void* b) { return a == b; },
    .valueDidChange = [](HBObject*, const void*) { called = "valueDidChange"; },
    .copyInstanceVariables = [](HBObject* object) { return HBArrayCreate({object}); },
    .getBoundingBox = [](HBObject*, bool flag, ZDRVector3*, ZDRVector3*) { return flag; },
    .getBoundingSphere = [](HBObject*, bool flag, ZDRSphere*) { return !flag; },
    .setSceneID = [](HBObject*, uint64_t, bool) {},
    .searchByID = [](HBObject*, HBObject* identifier) { return identifier; },
    .initWithPropertyList = [](HBObject*, HBObject* list, HBDictionary*,
                                HBRef<HBError>*) { return list == kHBTrue; },
    .copyPropertyList = [](HBObject* object, ZDRLibrary*, HBDictionary*,
                            HBRef<HBError>*) { return HBRef(object); },
    .finalizeDeserialization = [](HBObject*, ZDRLibrary*, HBObject* list,
                                   HBRef<HBError>*) { return list == kHBFalse; },
    .fillLibraryForSerialization = [](HBObject*, ZDRLibrary*,
                                       HBDictionary*) { called = "fillLibrary"; },
    .createCopy = [](HBObject*) { return HBRef<HBObject>(kHBNull); },
};

constinit HBClass speakingClass{.name = "Speaking", .protocols = &allWords};

TEST(ZDRType, GenericFunctionsCallTheWordsOfTheType)
{
    // Words without a result are recognised by the name they leave in called, the others by an
    // answer derived from their arguments.
    auto object = HBCreate<Speaking>();
    int member = 0;
    ZDRSetValue(object, &member, &member, 4);
    EXPECT_EQ(called, "setValue");
    ZDRGetValue(object, &member, &member, 4);
    EXPECT_EQ(called, "getValue");
    ZDRValueDidChange(object, &member);
    EXPECT_EQ(called, "valueDidChange");
    ZDRFillLibraryForSerialization(object, nullptr, nullptr);
    EXPECT_EQ(called, "fillLibrary");
    EXPECT_EQ(ZDRGetValueSharedGroup(object, &member), 7);
    EXPECT_TRUE(ZDRValuesAreLinked(object, &member, &member));
    // The box word returns the flag and the sphere word its opposite, so true here and false below
    // both come back as true only if the flag is handed through.
    EXPECT_TRUE(ZDRGetBoundingBox(object, true, nullptr, nullptr));
    EXPECT_TRUE(ZDRGetBoundingSphere(object, false, nullptr));
    EXPECT_EQ(ZDRSearchByID(object, kHBTrue), kHBTrue);
    // The lists are told apart by identity: this word accepts only kHBTrue, the finalizing one
    // only kHBFalse. Mixed up words or arguments would give false.
    EXPECT_TRUE(ZDRInitWithPropertyList(object, kHBTrue, nullptr, nullptr));
    EXPECT_EQ(ZDRCopyPropertyList(object, nullptr, nullptr, nullptr), object.get());
    EXPECT_TRUE(ZDRFinalizeDeserialization(object, nullptr, kHBFalse, nullptr));
    EXPECT_EQ(ZDRCreateCopy(object), kHBNull);
    EXPECT_EQ(ZDRCopyInstanceVariables(object)->at(0), object);
}

TEST(ZDRType, WithoutWordsMembersAreBytesAndTheRestIsDeclined)
{
    LogLines log;
    auto object = HBCreate<Plain>();
    const uint8_t source[] = {9, 8, 7, 6};
    uint8_t copy[4] = {};
    // The size counts bytes: three of the four are replaced, so reading all four gives 9, 8, 7 and
    // the old 4.
    ZDRSetValue(object, object->bytes, source, 3);
    ZDRGetValue(object, object->bytes, copy, 4);
    EXPECT_EQ(std::to_array(copy), (std::array<uint8_t, 4>{9, 8, 7, 4}));
    EXPECT_EQ(ZDRCopyInstanceVariables(object), nullptr);
    // A null object is answered with null too, without a look at its class.
    EXPECT_EQ(ZDRSearchByID(nullptr, kHBTrue), nullptr);
    // Having no variables to show or nothing to search is an ordinary answer and stays silent;
    // only the refused copy is logged.
    EXPECT_EQ(log.take(), Lines());
    EXPECT_EQ(ZDRCreateCopy(object), nullptr);
    EXPECT_EQ(log.take(),
        Lines{"Vorlane: error, object <Plain> doesn't conform to the copying protocol"});
}

// Pairs a protocol with a function that clears the one word on which conformance to it depends.
struct ProtocolCase {
    int32_t protocol;
    void (*remove)(ZDRProtocolWords&);
};

TEST(ZDRType, OneWordTellsWhetherATypeConformsToAProtocol)
{
    const ProtocolCase cases[] = {
        {kZDRProtocolSerializable, [](auto& words) { words.copyPropertyList = nullptr; }},
        {kZDRProtocolAnimatable, [](auto& words) { words.getValue = nullptr; }},
        {kZDRProtocolIntrospection, [](auto& words) { words.copyInstanceVariables = nullptr; }},
        {kZDRProtocolBoundingVolumes, [](auto& words) { words.getBoundingBox = nullptr; }},
        {kZDRProtocolValueDidChange, [](auto& words) { words.valueDidChange = nullptr; }},
        {kZDRProtocolSceneID, [](auto& words) { words.setSceneID = nullptr; }},
        {kZDRProtocolSearchByID, [](auto& words) { words.searchByID = nullptr; }},
    };
    // The class points to this table, which changes after registration. The answers must follow
    // it, so conformance can't be settled once when the ID is given out.
    static ZDRProtocolWords words;
    static constinit HBClass type{.name = "Changing", .protocols = &words};
    uint32_t typeID = ZDRTypeRegister(type);
    for (const auto& [protocol, remove] : cases) {
        // Starts from the full table again, so that only the word of the current case is absent
        // and no earlier removal affects the answer.
        words = allWords;
        EXPECT_TRUE(ZDRTypeConformsToProtocol(typeID, protocol)) << protocol;
        remove(words);
        EXPECT_FALSE(ZDRTypeConformsToProtocol(typeID, protocol)) << protocol;
        EXPECT_FALSE(ZDRTypeConformsToProtocol(ZDRTypeRegister(plainClass), protocol)) << protocol;
    }
    EXPECT_FALSE(ZDRTypeConformsToProtocol(typeID, 7));
}

TEST(ZDRType, GetsOneIDWhenThreadsMeetAtItsFirstUse)
{
    // Being static, the array can be used in the lambdas without a capture. A hundred unregistered
    // classes give the threads many chances to meet at a first registration.
    static constinit HBClass types[100];
    std::array<std::vector<uint32_t>, 4> typeIDs;
    std::vector<std::thread> threads;
    for (auto& found : typeIDs) {
        // Each thread fills its own vector, so the test itself needs no lock; the vectors outlive
        // the threads, which are joined before the comparison.
        threads.emplace_back([&found] {
            for (HBClass& type : types)
                found.push_back(ZDRTypeRegister(type));
        });
    }
    for (auto& thread : threads)
        thread.join();
    // All threads walk the classes in the same order, so equal lists mean that each class got the
    // same ID everywhere.
    for (const auto& found : typeIDs)
        EXPECT_EQ(found, typeIDs[0]);
}

TEST(ZDRType, ARefusedInstanceIsLoggedAndNull)
{
    // The return type must be written out, since a body that only throws would be deduced as void.
    // The exception must not leave ZDRTypeCreateInstance but turn into null and a log line.
    static constinit HBClass type{
        .name = "Huge", .create = []() -> HBRef<HBObject> { throw std::bad_alloc(); }};
    LogLines log;
    EXPECT_EQ(ZDRTypeCreateInstance(ZDRTypeRegister(type)), nullptr);
    EXPECT_EQ(log.take(), Lines{"Vorlane: error, Failed to create instance of type Huge"});
}

TEST(ZDRType, ElementsOfCollectionsAreDescribedAsObjects)
{
    auto array = HBArrayCreate({kHBTrue, kHBNull});
    // The second key is "1" on purpose: array elements are named by their index, so this pair and
    // the array's element 1 have equal descriptions.
    auto dictionary = HBDictionaryCreate({{"first"_hb, kHBTrue}, {"1"_hb, kHBNull}});
    auto ofArray = ZDRCopyInstanceVariables(array);
    auto ofDictionary = ZDRCopyInstanceVariables(dictionary);
    ASSERT_EQ(ofArray->count(), 2);
    auto second = ofArray->at<HBDictionary>(1);
    // For an element, the address in the description is the object itself and not a place where a
    // pointer to it is stored.
    EXPECT_EQ(ZDRInstanceVariableDescriptionGetAddress(second), kHBNull);
    EXPECT_TRUE(HBEqual(second->get("name"_hb), "1"_hb));
    EXPECT_TRUE(HBEqual(second, ofDictionary->at(1)));
    // An empty collection gives an empty array, unlike an object without the introspection word,
    // which gives null.
    EXPECT_EQ(ZDRCopyInstanceVariables(HBArrayCreate().get())->count(), 0);
}
