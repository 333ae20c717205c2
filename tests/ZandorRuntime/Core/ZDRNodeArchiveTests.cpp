/*
 * Sends nodes through property lists and back, and checks what a node holds afterwards. Writing
 * fills a library with the objects that the node refers to and then copies the node to a list.
 * Reading takes two calls in a fixed order: ZDRInitWithPropertyList takes what the list gives by
 * itself, then finalizeFromLibrary turns the numbers left in it into objects of the library. The
 * later tests skip the writing and feed handmade lists with old keys, dangling numbers or values
 * of the wrong kind.
 */
#include "FinalizeFromLibrary.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Animation/ZDRAnimation.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRNode.h"

#include <gtest/gtest.h>

// The library is filled before the list is copied, so that the objects have entries for the list
// to name. It stays with the caller, who needs the same one to finalize a node read from the list.
static HBRef<HBObject> archive(ZDRNode* node, ZDRLibrary* library)
{
    ZDRFillLibraryForSerialization(node, library, nullptr);
    return ZDRCopyPropertyList(node, library, nullptr, nullptr);
}

TEST(ZDRNodeArchive, BringsBackTheNodeAndWhatItCarries)
{
    auto node = ZDRNodeCreate();
    auto camera = HBCreate<ZDRCamera>();
    auto geometry = ZDRGeometryCreate();
    ZDRNodeSetName(node, "name"_hb);
    ZDRNodeSetCamera(node, camera);
    ZDRNodeSetGeometry(node, geometry);
    ZDRNodeSetAlpha(node, 0.25f);
    ZDRNodeSetHidden(node, true);
    ZDRNodeSetIsJoint(node, true);
    ZDRTransformsSetPosition(ZDRNodeGetTransform(node), {1, 2, 3});
    auto library = ZDRLibraryCreate();
    auto list = archive(node, library);

    auto read = ZDRNodeCreate();
    ASSERT_TRUE(ZDRInitWithPropertyList(read, list, nullptr, nullptr));
    EXPECT_EQ(ZDRNodeGetCamera(read), nullptr); // a number until all entries are there
    ASSERT_TRUE(finalizeFromLibrary(read, library, list, nullptr));
    EXPECT_TRUE(HBEqual(ZDRNodeGetName(read), "name"_hb));
    // Compared by pointer: the library hands back the instance that went in, not a copy of it.
    EXPECT_EQ(ZDRNodeGetCamera(read), camera.get());
    EXPECT_EQ(ZDRNodeGetGeometry(read), geometry.get());
    EXPECT_EQ(ZDRNodeGetAlpha(read), 0.25f);
    EXPECT_TRUE(ZDRNodeIsHidden(read));
    EXPECT_TRUE(ZDRNodeIsJoint(read));
    // Neither node has a parent, so this compares their own transforms, with the position {1, 2,
    // 3}.
    EXPECT_EQ(ZDRNodeGetWorldMatrix(read), ZDRNodeGetWorldMatrix(node));

    // A later archive must not name the geometry that has gone.
    ZDRNodeSetGeometry(read, nullptr);
    // The library is the one that the first archive filled with the geometry, so the key may only
    // stay away because the node has none now.
    auto again = HBCast<HBDictionary>(archive(read, library));
    EXPECT_FALSE(again->get<HBDictionary>("attributes"_hb)->contains(kZDRGeometryKey));
}

TEST(ZDRNodeArchive, KnowsTheKeysOfOlderVersions)
{
    // The first key is text that spells the constant's name, not the constant's value, and must
    // still arrive as the node's name. A key that the node doesn't know stays as a plain
    // attribute.
    auto attributes = HBDictionaryCreate({{"kZDRNameKey"_hb, "old"_hb}, {"other"_hb, "1"_hb}});
    auto list = HBDictionaryCreate({{"attributes"_hb, attributes}});
    auto node = ZDRNodeCreate();
    ASSERT_TRUE(ZDRInitWithPropertyList(node, list, nullptr, nullptr));
    EXPECT_TRUE(HBEqual(ZDRNodeGetName(node), "old"_hb));
    EXPECT_TRUE(HBEqual(ZDREntityGetAttribute(node, "other"_hb), "1"_hb));
}

TEST(ZDRNodeArchive, LeavesOutACameraThatTheArchiveLacks)
{
    // The library is empty, so the number 5 names no entry.
    auto attributes = HBDictionaryCreate({{kZDRCameraKey, HBNumberCreate(5).get()}});
    auto list = HBDictionaryCreate({{"attributes"_hb, attributes}});
    auto node = ZDRNodeCreate();
    auto library = ZDRLibraryCreate();
    ASSERT_TRUE(ZDRInitWithPropertyList(node, list, nullptr, nullptr));
    ASSERT_TRUE(finalizeFromLibrary(node, library, list, nullptr));
    EXPECT_FALSE(ZDRNodeHasCamera(node));
    // The number has to go too, or it would stay under a key where the runtime expects a camera.
    EXPECT_FALSE(ZDREntityHasAttribute(node, kZDRCameraKey));
}

TEST(ZDRNodeArchive, RefusesALightmapThatTheArchiveLacks)
{
    auto info = HBDictionaryCreate({{"image"_hb, HBNumberCreate(5).get()}});
    auto attributes = HBDictionaryCreate({{kZDRLightmapInfoKey, info}});
    auto list = HBDictionaryCreate({{"attributes"_hb, attributes}});
    auto node = ZDRNodeCreate();
    auto library = ZDRLibraryCreate();
    ASSERT_TRUE(ZDRInitWithPropertyList(node, list, nullptr, nullptr));
    // A missing camera is dropped and finalizing succeeds, but a missing lightmap image makes it
    // fail, and no lightmap info stays behind.
    EXPECT_FALSE(finalizeFromLibrary(node, library, list, nullptr));
    EXPECT_EQ(ZDRNodeGetLightmapInfo(node), nullptr);
}

// Values of every kind under every key that the runtime would use as it is.
TEST(ZDRNodeArchive, TakesNothingOfTheWrongKind)
{
    HBString* const keys[] = {kZDRNameKey, kZDRRenderingPriorityKey, "_kvc"_hb, kZDRGeometryKey,
        kZDRCameraKey, kZDRLightKey, kZDRSkinnerKey, kZDRMorpherKey, kZDRLightmapInfoKey,
        kZDRAnimationsKey, kZDRConstraintsKey, kZDRShaderModifiersKey,
        kZDRShaderModifiersUniformValuesKey, kZDRFiltersKey, kZDRRendererDelegateKey,
        kZDRPushBlockKey, kZDROpenCLProfileKey, "kZDRCameraKey"_hb, "kZDRSkinnerKey"_hb};
    // Finite as a double, but beyond the range of float and of 64-bit integers, so a careless
    // conversion of it would show.
    auto number = HBNumberCreate(1e300);
    auto array = HBArrayCreate({"text"_hb});
    // A dictionary is the right outer kind for some of the keys, such as the lightmap info, so
    // here the wrong value sits one level deeper.
    auto dictionary = HBDictionaryCreate({{"image"_hb, "text"_hb}});
    auto library = ZDRLibraryCreate();
    for (HBObject* value : {static_cast<HBObject*>("text"_hb), static_cast<HBObject*>(number),
             static_cast<HBObject*>(array), static_cast<HBObject*>(dictionary)}) {
        auto attributes = HBMutableDictionaryCreate();
        for (HBString* key : keys)
            attributes->set(key, value);
        auto list = HBDictionaryCreate({{"attributes"_hb, attributes}});
        auto node = ZDRNodeCreate();
        ASSERT_TRUE(ZDRInitWithPropertyList(node, list, nullptr, nullptr));
        // The result is ignored, since it may differ with the kind of value. What counts is the
        // state of the node afterwards.
        finalizeFromLibrary(node, library, list, nullptr);
        EXPECT_EQ(ZDRNodeGetCamera(node), nullptr);
        EXPECT_EQ(ZDRNodeGetLight(node), nullptr);
        EXPECT_EQ(ZDREntityGetShaderModifiers(node), nullptr);
        // These calls have no expectations. They make the runtime use what was stored, and pass if
        // they get through it.
        ZDRNodeGetName(node);
        ZDREntityGetValueForKey(node, "image"_hb);
        ZDREntityAddAnimationForKey(node, ZDRAnimationCreate().get(), nullptr, "spin"_hb);
        ZDRCopyPropertyList(node, library, nullptr, nullptr);
    }
}

TEST(ZDRNodeArchive, RefusesATransformWithTooManyNumbers)
{
    auto numbers = HBMutableArrayCreate();
    // One number more than the 16 of a 4x4 matrix.
    for (int i = 0; i < 17; i++)
        numbers->append(HBNumberCreate(float(i)));
    auto transforms = HBDictionaryCreate({{"matrix4x4"_hb, numbers}});
    auto list = HBDictionaryCreate({{"transforms"_hb, transforms}});
    auto node = ZDRNodeCreate();
    HBRef<HBError> error;
    EXPECT_FALSE(ZDRInitWithPropertyList(node, list, nullptr, &error));
    EXPECT_TRUE(error);
    // Nothing of the refused matrix has reached the node: its transform is still the identity that
    // it began with.
    EXPECT_TRUE(ZDRTransformsIsIdentity(ZDRNodeGetTransform(node)));
}
