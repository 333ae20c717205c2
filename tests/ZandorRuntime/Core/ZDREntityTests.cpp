/*
 * Exercises a scene entity through nodes and cameras: its attributes and name, its scene count,
 * its wrapper, its animations, its shader uniforms and its archived ID. Tests that care about
 * announcements attach an EntityListener through listenTo and compare the keys it has collected at
 * the end, so the place where a test starts to listen decides what it hears. The last part works
 * with property lists: a parameterized suite reads an ID out of differently shaped lists, and the
 * final test writes a node and checks that the writing left it as it was.
 */
#include "ZandorRuntime/Core/ZDREntity.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Animation/ZDRAnimationChannel.h"
#include "ZandorRuntime/Animation/ZDRAnimationGroup.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/FX/ZDRFXProgram.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <gtest/gtest.h>

// constinit makes the compiler insist on constant initialization, so no code that runs at startup
// can meet a half-built record.
static constinit HBClass listenerClass{.name = "EntityListener"};

namespace {

// Writes down the keys of the changed attributes of one entity.
struct EntityListener : HBObject {
    static constexpr HBClass& kClass = listenerClass;
    // A space follows each key, so two changes of "a" read "a a ", and an empty string means that
    // nothing was announced.
    std::string keys;
};

} // namespace

// The callback has no captures and reaches the listener through the observer argument alone. The
// cast inside holds because the observer registered here is that listener. The caller keeps the
// returned reference to read the keys later.
static HBRef<EntityListener> listenTo(ZDREntity* entity)
{
    auto listener = HBCreate<EntityListener>();
    ZDRNotificationCenterAddObserver(
        ZDRNotificationCenterGetSharedInstance(), listener,
        [](HBNotificationCenter*, HBObject* observer, HBString*, const void*, HBObject* key) {
            static_cast<EntityListener*>(observer)->keys += HBFormat("%@ ", key);
        },
        kZDRNotificationEntityAttributeDidChange, entity);
    return listener;
}

TEST(ZDREntity, AnnouncesChangesOfAttributesOnce)
{
    auto node = ZDRNodeCreate();
    auto listener = listenTo(node);
    // Removing a key that was not set announces nothing and does not create the dictionary, which
    // stays null.
    ZDREntitySetAttribute(node, "absent"_hb, nullptr);
    EXPECT_EQ(ZDREntityGetAttributes(node), nullptr);
    // Of the next four calls the first and the last are announced. The second sets the value that
    // is already there, the third asks for silence with false, and the null in the fourth removes
    // the key, which is a change. Together that gives "a a ".
    ZDREntitySetAttribute(node, "a"_hb, "1"_hb);
    ZDREntitySetAttribute(node, "a"_hb, "1"_hb);
    ZDREntitySetAttribute(node, "b"_hb, "1"_hb, false);
    ZDREntitySetAttribute(node, "a"_hb, nullptr);
    EXPECT_EQ(listener->keys, "a a ");
    EXPECT_FALSE(ZDREntityHasAttribute(node, "a"_hb));
}

TEST(ZDREntity, HasItsNameAmongItsAttributes)
{
    auto node = ZDRNodeCreate();
    auto listener = listenTo(node);
    ZDREntitySetAttribute(node, "a"_hb, "1"_hb);
    auto name = HBMutableStringCreate("first");
    // The key is made from text at run time instead of using kZDRNameKey, and the value must still
    // become the name of the node.
    ZDREntitySetAttribute(node, HBStringCreate("kNameKey").get(), name);
    name->append("!"); // what is searched for is the name that was given
    EXPECT_EQ(ZDRNodeGetNodeWithName(node, "first"_hb), node.get());
    EXPECT_TRUE(HBEqual(ZDREntityGetAttribute(node, kZDRNameKey), "first"_hb));
    auto attributes = ZDREntityGetAttributes(node);
    // The name is listed first although "a" was set before it.
    auto expected = HBArrayCreate({kZDRNameKey, "a"_hb});
    EXPECT_TRUE(HBEqual(HBDictionaryCreateKeyArray(attributes).get(), expected));

    auto copy = ZDRNodeCreateCopy(node, false);
    EXPECT_EQ(ZDRNodeGetNodeWithName(copy, "first"_hb), copy.get());
    // Null drops all attributes and the name with them. The dictionary fetched earlier must not be
    // emptied along with the node, since it is used to restore the name three lines further down.
    ZDREntitySetAttributes(node, nullptr);
    EXPECT_EQ(ZDRNodeGetName(node), nullptr);
    EXPECT_EQ(ZDRNodeGetNodeWithName(node, "first"_hb), nullptr);
    ZDREntitySetAttributes(node, attributes);
    EXPECT_TRUE(HBEqual(ZDRNodeGetName(node), "first"_hb));
    // Just the two single sets were announced. Replacing the attributes as a whole, once with null
    // and once with the old dictionary, adds no key.
    EXPECT_EQ(listener->keys, "a kNameKey ");
}

TEST(ZDREntity, KnowsWhichTypesCanBelongToAScene)
{
    EXPECT_TRUE(HBTypeIsZDREntity(ZDRNodeCreate().get()));
    EXPECT_TRUE(HBTypeIsZDREntity(ZDRAnimationGroupCreate().get()));
    EXPECT_FALSE(HBTypeIsZDREntity(ZDRAnimationCreate().get()));
    EXPECT_FALSE(HBTypeIsZDREntity(HBCreate<ZDRFXProgram>().get()));
    EXPECT_FALSE(HBTypeIsZDREntity(ZDRTransformsCreate().get()));
    EXPECT_FALSE(HBTypeIsZDREntity(nullptr));
}

TEST(ZDREntity, CountsThePlacesThatHoldItInAScene)
{
    auto camera = HBCreate<ZDRCamera>();
    // A nonzero ID counts one more holder and 0 counts one less. Two sets and one 0 leave one
    // holder, so the ID stays 7; the second 0 takes away the last holder and the ID with it.
    ZDRSetSceneID(camera, 7);
    ZDRSetSceneID(camera, 7);
    ZDRSetSceneID(camera, 0);
    EXPECT_EQ(ZDRGetSceneID(camera), 7u);
    ZDRSetSceneID(camera, 0);
    EXPECT_EQ(ZDRGetSceneID(camera), 0u);
}

TEST(ZDREntity, ForgetsItsWrapperOnlyIfNoOtherTookItsPlace)
{
    auto node = ZDRNodeCreate();
    auto first = HBStringCreate("first"), second = HBStringCreate("second");
    ZDREntitySetPeerWrapper(node, first);
    EXPECT_EQ(ZDREntityGetPeerWrapper(node), first.get());
    ZDREntitySetPeerWrapper(node, second);
    // The first wrapper has been replaced by now, so its late clearing must not remove the second.
    // A wrapper can clear the place only while it is the current one.
    ZDREntityClearPeerWrapper(node, first);
    EXPECT_EQ(ZDREntityGetPeerWrapper(node), second.get());
    ZDREntityClearPeerWrapper(node, second);
    EXPECT_EQ(ZDREntityGetPeerWrapper(node), nullptr);
}

TEST(ZDREntity, SharesAttachmentsWithItsCopyButNotItsCustomValues)
{
    auto camera = HBCreate<ZDRCamera>(), copy = HBCreate<ZDRCamera>();
    ZDREntitySetID(camera, "camera-1"_hb);
    ZDREntitySetValueForKey(camera, "mood"_hb, "dark"_hb);
    // The camera becomes an attribute of itself, and the copy made next refers to the same camera,
    // not to a duplicate.
    ZDREntitySetAttribute(camera, "attached"_hb, camera);
    ZDREntityCopyTo(camera, copy);
    EXPECT_EQ(ZDREntityGetID(copy), "camera-1"_hb);
    EXPECT_EQ(ZDREntityGetAttribute(copy, "attached"_hb), camera.get());
    // The custom values were copied into a table of the copy's own, so "bright" must not reach the
    // camera.
    ZDREntitySetValueForKey(copy, "mood"_hb, "bright"_hb);
    EXPECT_EQ(ZDREntityGetValueForKey(camera, "mood"_hb), "dark"_hb);
    // The camera holds itself through this attribute, a ring that reference counting cannot end,
    // so it is cut by hand.
    ZDREntitySetAttribute(camera, "attached"_hb, nullptr);
    ZDREntitySetAttribute(copy, "attached"_hb, nullptr);
}

TEST(ZDREntity, LeavesItsAnimationsToTheOriginalOfACopy)
{
    auto original = ZDRNodeCreate();
    auto animation = ZDRAnimationCreate();
    // No channel is passed, yet one exists under the key afterwards, as the lookup further down
    // shows.
    ZDREntityAddAnimationForKey(original, animation, nullptr, "spin"_hb);
    {
        auto copy = ZDRNodeCreate();
        ZDREntityCopyTo(original, copy);
        // The copy gets another animation under the same key and one under a new key, and is
        // destroyed at the end of the block. Neither may take the original's animation away from
        // it or add to its count of 1.
        ZDREntityAddAnimationForKey(copy, ZDRAnimationCreate().get(), nullptr, "spin"_hb);
        ZDREntityAddAnimationForKey(copy, ZDRAnimationCreate().get(), nullptr, "jump"_hb);
    }
    EXPECT_EQ(ZDRAnimationGetOwner(animation), original.get());
    ASSERT_EQ(ZDREntityGetAnimations(original)->count(), 1);

    // The channel is held by nothing but the key that it replaces.
    auto channel = ZDREntityGetAnimations(original)->get<ZDRAnimationChannel>("spin"_hb);
    // Storing the entry again must not release the old one before the channel is held anew;
    // reading the channel's animation afterwards would otherwise touch a dead object.
    ZDREntityAddAnimationForKey(original, animation, channel, "spin"_hb);
    EXPECT_EQ(ZDRAnimationChannelGetAnimation(channel), animation.get());
    ZDREntityRemoveAnimationForKey(original, "spin"_hb);
    EXPECT_EQ(ZDRAnimationGetOwner(animation), nullptr);
    // With its last entry gone, the attribute that keeps the animations disappears as well.
    EXPECT_FALSE(ZDREntityHasAttribute(original, kZDRAnimationsKey));
}

// ZDRValueInitFrom gets a bare pointer without the length of the list, so the list must hold
// enough numbers for one value of the type.
static HBRef<ZDRValue> valueOf(ZDRBaseType type, std::initializer_list<double> numbers)
{
    auto value = ZDRValueCreate(type, 1);
    ZDRValueInitFrom(value, numbers.begin());
    return value;
}

TEST(ZDREntity, ReplacesUniformValuesThatChangeTheirType)
{
    auto node = ZDRNodeCreate();
    auto number = valueOf(kZDRBaseTypeDouble, {1});
    ZDREntitySetShaderModifierUniformValue(node, "u"_hb, number);
    // The type is the same, so the 2 is written into the value object that the node already has:
    // the lookup still finds number, which now reads 2.
    ZDREntitySetShaderModifierUniformValue(node, "u"_hb, valueOf(kZDRBaseTypeDouble, {2}).get());
    EXPECT_EQ(ZDREntityGetShaderModifierUniformValue(node, "u"_hb, false), number.get());
    EXPECT_EQ(*static_cast<double*>(ZDRValueGetBytes(number)), 2);

    auto matrix = ZDRValueCreate(kZDRBaseTypeMatrix4x4, 1);
    // A matrix cannot be written into a double, so this time the node has to take the new object
    // itself.
    ZDREntitySetShaderModifierUniformValue(node, "u"_hb, matrix);
    EXPECT_EQ(ZDREntityGetShaderModifierUniformValue(node, "u"_hb, false), matrix.get());

    EXPECT_EQ(ZDREntityGetCustomSlot(node, "u"_hb, false), nullptr);
    // The last argument decides whether a missing slot is made. False found none above, true makes
    // one, and asking again returns that same slot.
    ZDREffectSlot* slot = ZDREntityGetCustomSlot(node, "u"_hb, true);
    ASSERT_TRUE(slot);
    EXPECT_EQ(ZDREntityGetCustomSlot(node, "u"_hb, true), slot);
    ZDREntitySetShaderModifierUniformValue(node, "u"_hb, nullptr);
    EXPECT_EQ(ZDREntityGetShaderModifierUniforms(node)->count(), 0);
    EXPECT_EQ(ZDREntityGetShaderModifierUniformValue(node, "undeclared"_hb, true), nullptr);
}

// Archives

namespace {

// One shape of property list: entries of the top level, entries below "attributes", and the ID
// that has to come out, compared as UTF-8 text.
struct ArchivedID {
    const char* name;
    std::vector<HBKeyAndValue> list, attributes;
    const char* expected;
};

class EntityArchivedID : public testing::TestWithParam<ArchivedID> { };

} // namespace

TEST_P(EntityArchivedID, IsFoundWhereEachVersionKeepsIt)
{
    auto list = HBMutableDictionaryCreate(), attributes = HBMutableDictionaryCreate();
    for (auto [key, value] : GetParam().list)
        list->set(key, value);
    for (auto [key, value] : GetParam().attributes)
        attributes->set(key, value);
    list->set("attributes"_hb, attributes);
    auto camera = HBCreate<ZDRCamera>();
    ZDREntityInitWithPropertyList(camera, list);
    // Has to stop the test, because the next line reads through the ID.
    ASSERT_TRUE(ZDREntityGetID(camera));
    EXPECT_STREQ(ZDREntityGetID(camera)->utf8(), GetParam().expected);
}

// The cases fix the order of the places. "id" at the top level beats "kIDKey" in the attributes,
// so "Now" gives x and not y. Without "id" the attributes are asked. "entity-ID" counts too, and
// "entity-name" beside it is not mistaken for it. An "id" that is a boolean is passed over without
// failing, so "NoText" ends at y.
INSTANTIATE_TEST_SUITE_P(ZDREntity, EntityArchivedID,
    testing::Values(ArchivedID{"Now", {{"id"_hb, "x"_hb}}, {{"kIDKey"_hb, "y"_hb}}, "x"},
        ArchivedID{"InAttributes", {}, {{"kIDKey"_hb, "y"_hb}}, "y"},
        ArchivedID{"First", {{"entity-name"_hb, "n"_hb}, {"entity-ID"_hb, "z"_hb}}, {}, "z"},
        ArchivedID{"NoText", {{"id"_hb, kHBTrue}}, {{"kIDKey"_hb, "y"_hb}}, "y"}),
    [](const auto& info) { return info.param.name; });

TEST(ZDREntity, WritesItsAttributesWithoutTouchingThem)
{
    auto node = ZDRNodeCreate();
    auto camera = HBCreate<ZDRCamera>();
    ZDREntitySetID(node, "n"_hb);
    ZDRNodeSetName(node, "name"_hb);
    ZDRNodeSetCamera(node, camera);
    // Starts to listen after the setters have run, so that whatever is heard comes from writing
    // the list.
    auto listener = listenTo(node);
    auto list = ZDREntityCopyPropertyList(node, nullptr, nullptr);
    auto attributes = list->get<HBDictionary>("attributes"_hb);
    // The camera is missing from the written attributes, while the ID appears among them under its
    // own key. The node must still have its camera afterwards, so the writer may not take it out
    // for the purpose.
    auto expected = HBDictionaryCreate({{kZDRNameKey, "name"_hb}, {"kIDKey"_hb, "n"_hb}});
    EXPECT_TRUE(HBEqual(attributes, expected));
    EXPECT_EQ(ZDRNodeGetCamera(node), camera.get());
    EXPECT_EQ(listener->keys, "");
}
