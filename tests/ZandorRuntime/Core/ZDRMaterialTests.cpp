/*
 * Checks materials, the profiles they hold and the ways their values are reached: setters, key
 * paths and archives. Colours, images and numbers live in the common profile, while the cull mode
 * and the double-sided switch belong to the material, though an archived profile repeats them.
 * Reading a material takes two steps, first its property list and then the library, where images
 * and the effect are found by ID. Several tests put a wrong entry next to sound ones to show how
 * far reading gets. Bind infos and materials without a common profile come last.
 */
#include "ZandorRuntime/Core/ZDRMaterial.h"

#include "FinalizeFromLibrary.h"
#include "Host/Base/HBFormat.h"
#include "LogLines.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Foundation/ZDRPropertyList.h"
#include "ZandorRuntime/Model/ZDRModelDescription.h"

#include <gtest/gtest.h>

#include <thread>

static constexpr ZDRColor4 kRed{1, 0, 0, 1};

TEST(ZDRMaterial, PrefersAProgramOfTheApplication)
{
    auto material = ZDRMaterialCreate();
    ZDREffectProfile* common = ZDRMaterialGetCommonProfile(material);
    // With false the call merely looks, with true it makes the profile if there is none, and a
    // second call with true returns the one already there.
    EXPECT_EQ(ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, false), nullptr);
    EXPECT_EQ(ZDRMaterialGetPreferredProfile(material), common);
    ZDREffectProfile* program = ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, true);
    EXPECT_EQ(ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, true), program);
    EXPECT_EQ(ZDRMaterialGetPreferredProfile(material), program);
    EXPECT_TRUE(ZDRMaterialRemoveProfile(material, kZDREffectProfileGLSL));
    // The first removal reports that something was removed, the second that nothing was left. The
    // preferred profile then falls back to the common one.
    EXPECT_FALSE(ZDRMaterialRemoveProfile(material, kZDREffectProfileGLSL));
    EXPECT_EQ(ZDRMaterialGetPreferredProfile(material), common);
    // Asking for this kind with true still gives null, so callers have to check the result even
    // when they ask for a profile to be made.
    EXPECT_EQ(ZDRMaterialGetProfile(material, kZDREffectProfileOpenCL, true), nullptr);
}

// Views draw on threads of their own.
TEST(ZDRMaterial, TellsSeveralThreadsOfTheDefault)
{
    // Runs on two threads at once, so getting the default, its common profile and the two answers
    // must bear simultaneous calls.
    auto read = [] {
        ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(ZDRMaterialGetDefault());
        EXPECT_TRUE(ZDREffectCommonProfileIsOpaque(profile));
        EXPECT_EQ(ZDREffectCommonProfileGetImagesCount(profile), 0u);
    };
    std::thread other(read);
    read();
    // Joined before the test ends, because destroying a std::thread that is still joinable
    // terminates the program.
    other.join();
}

TEST(ZDRMaterial, CopiesEverythingButItsProgram)
{
    auto material = ZDRMaterialCreate();
    ZDRMaterialSetName(material, "paint"_hb);
    ZDREntitySetID(material, "id"_hb);
    ZDRMaterialSetDoubleSided(material, true);
    ZDRMaterialSetCullMode(material, kZDRCullModeFront);
    ZDRMaterialSetEnableWriteInDepthBuffer(material, false);
    ZDREffectCommonProfileSetColor(ZDRMaterialGetCommonProfile(material), 2, &kRed);
    // Added so that its absence from the copy means something, since a material has no such
    // profile until it is asked for.
    ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, true);

    auto copy = ZDRMaterialCreateCopy(material);
    EXPECT_TRUE(HBEqual(ZDRMaterialGetName(copy), "paint"_hb));
    EXPECT_TRUE(HBEqual(ZDREntityGetID(copy), "id"_hb));
    EXPECT_TRUE(ZDRMaterialIsDoubleSided(copy));
    EXPECT_EQ(ZDRMaterialGetCullMode(copy), kZDRCullModeFront);
    EXPECT_FALSE(ZDRMaterialGetEnableWriteInDepthBuffer(copy));
    EXPECT_TRUE(ZDRMaterialGetEnableReadsFromDepthBuffer(copy));
    EXPECT_EQ(*ZDREffectCommonProfileGetColor(ZDRMaterialGetCommonProfile(copy), 2), kRed);
    EXPECT_EQ(ZDRMaterialGetProfile(copy, kZDREffectProfileGLSL, false), nullptr);
}

// Key paths

namespace {

struct MaterialPathCase {
    const char* path;
    ZDRBaseType type;
    // A function rather than a pointer, because the material exists only while the test runs. It
    // returns null where the path leads nowhere.
    const void* (*address)(ZDRMaterial* material);
    ZDRTypeSemantic semantic = kZDRTypeSemanticPlain;
};

class MaterialPath : public testing::TestWithParam<MaterialPathCase> { };

} // namespace

TEST_P(MaterialPath, LeadsToAValue)
{
    auto node = ZDRNodeCreate();
    auto geometry = ZDRGeometryCreate();
    auto material = ZDRMaterialCreate();
    ZDRGeometryAppendMaterial(geometry, material);
    ZDRNodeSetGeometry(node, geometry);
    // Gives the diffuse slot a sampler beforehand, so that its border colour has a place to be
    // found in. The ambient slot gets none, and the lookup has to make it.
    ZDREffectCommonProfileSetTextureSampler(
        ZDRMaterialGetCommonProfile(material), 2, ZDRTextureSamplerCreate().get());
    auto path = HBStringCreate("geometry.firstMaterial." + std::string(GetParam().path));
    ZDRModelInfo found = ZDRHBTypeGetModelInfoAtPath(node, path);
    // The expected address has to be worked out after the lookup: for the ambient border colour it
    // goes through the sampler that the lookup makes, and would find none before.
    EXPECT_EQ(found.address, GetParam().address(material));
    EXPECT_EQ(found.baseType, GetParam().type);
    EXPECT_EQ(found.typeSemantic, GetParam().semantic);
}

// Taking the member as a template argument leaves a plain function, which fits the function
// pointer in the case. A lambda that captured the member would not.
template <auto member> static const void* inMaterial(ZDRMaterial* material)
{
    return &(material->*member);
}

template <auto member> static const void* inProfile(ZDRMaterial* material)
{
    return &(ZDRMaterialGetCommonProfile(material)->*member);
}

template <int32_t property, auto member> static const void* inSlot(ZDRMaterial* material)
{
    return &(ZDRMaterialGetCommonProfile(material)->slots[property]->*member);
}

// Expected for a name looked up in the wrong place, as cullMode in the common profile, and for a
// path that ends at diffuse.texture, although normal.texture.image passes through such a step.
static const void* nowhere(ZDRMaterial*)
{
    return nullptr;
}

INSTANTIATE_TEST_SUITE_P(ZDRMaterial, MaterialPath,
    testing::Values(
        MaterialPathCase{"diffuse.color", kZDRBaseTypeColor4, inSlot<2, &ZDREffectSlot::color>},
        MaterialPathCase{"diffuse.color.a", kZDRBaseTypeFloat,
            [](ZDRMaterial* m) -> const void* {
                return &ZDRMaterialGetCommonProfile(m)->slots[2]->color.a;
            }},
        MaterialPathCase{"commonProfile.multiply.intensity", kZDRBaseTypeFloat,
            inSlot<6, &ZDREffectSlot::intensity>},
        MaterialPathCase{"normal.texture.image", kZDRBaseTypePtr, inSlot<7, &ZDREffectSlot::image>,
            kZDRTypeSemanticObjectSlot},
        MaterialPathCase{"diffuse.borderColor", kZDRBaseTypeColor4,
            [](ZDRMaterial* m) -> const void* {
                return &ZDRMaterialGetCommonProfile(m)->slots[2]->textureSampler->borderColor;
            }},
        MaterialPathCase{"diffuse.contentsTransform.m41", kZDRBaseTypeHGFloat,
            [](ZDRMaterial* m) -> const void* {
                // m41 is the first entry of the fourth row: (4 - 1) * 4 + (1 - 1) = 12.
                return &ZDRMaterialGetCommonProfile(m)->slots[2]->imageTransform->matrix.m[12];
            }},
        MaterialPathCase{
            "transparency", kZDRBaseTypeFloat, inProfile<&ZDREffectCommonProfile::transparency>},
        MaterialPathCase{"lockAmbientWithDiffuse", kZDRBaseTypeBool,
            inProfile<&ZDREffectCommonProfile::lockAmbientWithDiffuse>},
        MaterialPathCase{"cullMode", kZDRBaseTypeInt, inMaterial<&ZDRMaterial::cullMode>},
        MaterialPathCase{"doubleSided", kZDRBaseTypeBool, inMaterial<&ZDRMaterial::doubleSided>},
        MaterialPathCase{"ambient.borderColor", kZDRBaseTypeColor4, // makes a sampler
            [](ZDRMaterial* m) -> const void* {
                return &ZDRMaterialGetCommonProfile(m)->slots[1]->textureSampler->borderColor;
            }},
        MaterialPathCase{"commonProfile.cullMode", kZDRBaseTypeNone, nowhere},
        MaterialPathCase{"indexOfRefraction", kZDRBaseTypeFloat,
            inProfile<&ZDREffectCommonProfile::indexOfRefraction>},
        MaterialPathCase{"diffuse.texture", kZDRBaseTypeNone, nowhere}),
    [](const auto& info) { return HBFormat("Case%d", info.index); });

TEST(ZDRMaterial, HasItsCullModeWrittenAlone)
{
    auto material = ZDRMaterialCreate();
    ZDRMaterialSetDoubleSided(material, true);
    ZDRModelInfo found = ZDRHBTypeGetModelInfoAtPath(material, "cullMode"_hb);
    int32_t number = kZDRCullModeFront;
    // Copies the four bytes of number to the address that the key path gave. The size must match
    // the field, and the last check shows that the write left double-sidedness as it was.
    ZDRSetValue(found.owner, found.address, &number, sizeof number);
    EXPECT_EQ(ZDRMaterialGetCullMode(material), kZDRCullModeFront);
    EXPECT_TRUE(ZDRMaterialIsDoubleSided(material));
}

// Archives

static HBRef<HBDictionary> archiveProfile(ZDRMaterial* material, ZDRLibrary* library)
{
    // Lists the profile and not the material, yet cull mode and double-sidedness turn up in it
    // too, because the profile's list carries settings of its material.
    return HBCast<HBDictionary>(
        ZDRCopyPropertyList(ZDRMaterialGetCommonProfile(material), library, nullptr, nullptr));
}

TEST(ZDRMaterialArchive, WritesWhatIsNotDefaultOnlyWhenItIsSet)
{
    auto material = ZDRMaterialCreate();
    auto library = ZDRLibraryCreate();
    ZDREffectCommonProfileSetPerPixelLit(ZDRMaterialGetCommonProfile(material), true); // as it was
    auto list = archiveProfile(material, library);
    // litPerPixel is not among these 16 entries, because setting it to true changed nothing. It
    // appears below once it is false.
    EXPECT_EQ(list->count(), 2 + 8 + 5 + 1); // cull mode, function, colours, floats, mode
    EXPECT_TRUE(HBEqual(list->get("cullMode"_hb), "cullBack"_hb));
    EXPECT_TRUE(HBEqual(list->get("function"_hb), "blinn"_hb));
    EXPECT_TRUE(HBEqual(list->get("transparencyMode"_hb), "A_ONE"_hb));
    EXPECT_EQ(list->get<HBNumber>("shininess"_hb)->numberType(), kHBNumberTypeFloat);

    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    ZDRMaterialSetDoubleSided(material, true);
    ZDREffectCommonProfileSetPerPixelLit(profile, false);
    ZDREffectCommonProfileSetUVSet(profile, kZDREffectPropertyNormal, 2);
    list = archiveProfile(material, library);
    EXPECT_EQ(list->get("double sided"_hb), kHBTrue);
    EXPECT_EQ(list->get("litPerPixel"_hb), kHBFalse);
    EXPECT_EQ(list->get<HBNumber>("normalUVSet"_hb)->numberType(), kHBNumberTypeLong);
}

// In a transaction that takes time, an animation does what the setter would.
TEST(ZDRMaterialArchive, WritesLightingThatAnAnimationHasSet)
{
    auto material = ZDRMaterialCreate();
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    bool perPixel = false;
    // Writes the field past its setter, so whatever marks the lighting as set has to happen on
    // this way as well.
    ZDRSetValue(profile, &profile->perPixelLit, &perPixel, sizeof perPixel);
    auto list = archiveProfile(material, ZDRLibraryCreate().get());
    EXPECT_EQ(list->get("litPerPixel"_hb), kHBFalse);
}

TEST(ZDRMaterialArchive, BringsBackTheMaterialFromTheLibrary)
{
    auto material = ZDRMaterialCreate();
    auto image = ZDRImageCreateWithType(kZDRImageType2D);
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    ZDRMaterialSetName(material, "paint"_hb);
    ZDRMaterialSetCullMode(material, kZDRCullModeFront);
    ZDREffectCommonProfileSetLightingModel(profile, kZDRLightingModelPhong);
    ZDREffectCommonProfileSetImage(profile, kZDREffectPropertyFilter, image);
    ZDREffectCommonProfileSetColor(profile, kZDREffectPropertyReflective, &kRed);
    ZDREffectCommonProfileSetUVSet(profile, kZDREffectPropertyFilter, 1);
    ZDREffectCommonProfileSetTextureSampler(profile, kZDREffectPropertyFilter,
        ZDRTextureSamplerCreateWithOptions(1, 1, 2, 4, 3, 1).get());
    ZDREffectCommonProfileSetFloatProperty(profile, kZDREffectPropertyIndexOfRefraction, 1.5f);
    ZDREffectCommonProfileSetTransparencyMode(profile, kZDRTransparencyModeRGBZero);

    auto library = ZDRLibraryCreate();
    // The ID under which the library holds the material. Its effect is filed under the same
    // number, written as text, where reading looks it up.
    int64_t materialID = ZDRLibraryAddEntry(library, material);
    // Collects what the material refers to, here the filter image, before the lists are written,
    // so that they can name it by an ID in the library.
    ZDRFillLibraryForSerialization(material, library, nullptr);
    auto list = ZDRCopyPropertyList(material, library, nullptr, nullptr);
    auto effect = ZDRMaterialCopyEffectPropertyList(material, library, nullptr);
    auto effects =
        HBDictionaryCreate({{HBStringCreateWithFormat("%ld", materialID).get(), effect}});
    // Plays the library part of a document: an effect dictionary keyed by ID. It has to be in
    // place before the finalising step, which gets the effect from here.
    library->serializedDictionary = HBDictionaryCreate({{"effect"_hb, effects}});
    auto options = HBDictionaryCreate(
        {{"__library__"_hb, library}, {"versionNumber"_hb, HBNumberCreate(0.12).get()}});

    auto read = ZDRMaterialCreate();
    ASSERT_TRUE(ZDRInitWithPropertyList(read, list, options, nullptr));
    ASSERT_TRUE(finalizeFromLibrary(read, library, list, nullptr));
    EXPECT_TRUE(HBEqual(ZDRMaterialGetName(read), "paint"_hb));
    EXPECT_EQ(ZDRMaterialGetCullMode(read), kZDRCullModeFront);
    auto readProfile = ZDRMaterialGetCommonProfile(read);
    EXPECT_EQ(ZDREffectCommonProfileGetLightingModel(readProfile), kZDRLightingModelPhong);
    // The very same image object, taken from the library and not a copy of it.
    EXPECT_EQ(ZDREffectCommonProfileGetImage(readProfile, kZDREffectPropertyFilter), image.get());
    EXPECT_EQ(*ZDREffectCommonProfileGetColor(readProfile, kZDREffectPropertyReflective), kRed);
    EXPECT_EQ(ZDREffectCommonProfileGetUVSet(readProfile, kZDREffectPropertyFilter), 1);
    EXPECT_EQ(
        ZDREffectCommonProfileGetFloatProperty(readProfile, kZDREffectPropertyIndexOfRefraction),
        1.5f);
    EXPECT_EQ(ZDREffectCommonProfileGetTransparencyMode(readProfile), kZDRTransparencyModeRGBZero);
}

namespace {

struct ProfileListCase {
    const char* name;
    bool isRead;
    HBString* key;
    HBRef<HBObject> (*value)(); // null: the key is absent
    double version = 0.12;
};

class MaterialProfileList : public testing::TestWithParam<ProfileListCase> { };

} // namespace

// A sound list, but for one key. All else is applied whatever that does.
TEST_P(MaterialProfileList, IsReadAsFarAsItCan)
{
    LogLines log;
    auto source = ZDRMaterialCreate();
    // Red in two slots and transparency mode 1 serve as marks: finding them afterwards shows that
    // the sound entries were applied.
    ZDREffectCommonProfileSetColor(ZDRMaterialGetCommonProfile(source), 2, &kRed);
    ZDREffectCommonProfileSetColor(
        ZDRMaterialGetCommonProfile(source), kZDREffectPropertyReflective, &kRed);
    ZDREffectCommonProfileSetTransparencyMode(ZDRMaterialGetCommonProfile(source), 1);
    auto list =
        HBDictionaryCreateMutableCopy(archiveProfile(source, ZDRLibraryCreate().get()).get());
    // Both go, so the case that sets fresnelExponent has it standing without an index of
    // refraction, which must be refused.
    list->remove("fresnelExponent"_hb);
    list->remove("indexOfRefraction"_hb);
    list->set(GetParam().key, GetParam().value ? GetParam().value() : HBRef<HBObject>());

    auto material = ZDRMaterialCreate();
    auto profile = ZDRMaterialGetCommonProfile(material);
    auto options =
        HBDictionaryCreate({{"versionNumber"_hb, HBNumberCreate(GetParam().version).get()}});
    // The result tells whether something was wrong, not whether anything was applied: the checks
    // below hold in the failing cases as well.
    EXPECT_EQ(ZDRInitWithPropertyList(profile, list, options, nullptr), GetParam().isRead);
    EXPECT_EQ(ZDREffectCommonProfileGetLightingModel(profile), kZDRLightingModelBlinn);
    EXPECT_EQ(*ZDREffectCommonProfileGetColor(profile, 2), kRed);
    EXPECT_EQ(ZDREffectCommonProfileGetTransparencyMode(profile), 1);
    // Lists older than 0.12 have their reflective colour replaced by opaque black, so the red
    // written by the source must not come through at 0.11.
    EXPECT_EQ(*ZDREffectCommonProfileGetColor(profile, kZDREffectPropertyReflective),
        (GetParam().version < 0.12 ? ZDRColor4{0, 0, 0, 1} : kRed));
}

static HBRef<HBObject> someText()
{
    return "text"_hb;
}

// An unknown key does no harm, nor does text in place of the shininess sampler, while a missing
// shininess or a mistyped number, UV set or colour makes the reading fail. Function names are
// written in small letters, as in "blinn", and "Phong" with a capital is refused.
INSTANTIATE_TEST_SUITE_P(ZDRMaterialArchive, MaterialProfileList,
    testing::Values(ProfileListCase{"OlderVersion", true, "unknown"_hb, someText, 0.11},
        ProfileListCase{"NoFunction", false, "function"_hb, nullptr},
        ProfileListCase{"UnknownFunction", false, "function"_hb, someText},
        ProfileListCase{
            "CapitalFunction", false, "function"_hb, [] { return HBRef<HBObject>("Phong"_hb); }},
        ProfileListCase{"NoShininess", false, "shininess"_hb, nullptr},
        ProfileListCase{"BadShininess", false, "shininess"_hb, someText},
        ProfileListCase{"FresnelWithoutRefraction", false, "fresnelExponent"_hb,
            [] { return HBRef<HBObject>(HBNumberCreate(1.f)); }},
        ProfileListCase{"BadUVSet", false, "normalUVSet"_hb, someText},
        ProfileListCase{"BadColour", false, "emissionColor"_hb,
            [] { return HBRef<HBObject>(HBArrayCreate({"text"_hb})); }},
        ProfileListCase{"IgnoredSampler", true, "shininessTextureSampler"_hb, someText}),
    [](const auto& info) { return info.param.name; });

namespace {

struct SwitchCase {
    const char* name;
    HBRef<HBObject> (*value)();
    bool doubleSided;
};

class MaterialSwitch : public testing::TestWithParam<SwitchCase> { };

} // namespace

// The profile's list says "double sided".
TEST_P(MaterialSwitch, OfTheMaterialWins)
{
    auto source = ZDRMaterialCreate();
    ZDRMaterialSetDoubleSided(source, true);
    auto list = HBMutableDictionaryCreate();
    list->set("commonProfile"_hb, archiveProfile(source, ZDRLibraryCreate().get()));
    // The material's own key is spelt without the space. An empty value leaves the profile's true
    // in force.
    list->set("doubleSided"_hb, GetParam().value());
    auto material = ZDRMaterialCreate();
    ASSERT_TRUE(ZDRInitWithPropertyList(material, list, nullptr, nullptr));
    EXPECT_EQ(ZDRMaterialIsDoubleSided(material), GetParam().doubleSided);
}

// Numbers work as switches, with 0 for false and 1 for true. Text is no switch and, like an absent
// key, leaves the true from the profile.
INSTANTIATE_TEST_SUITE_P(ZDRMaterialArchive, MaterialSwitch,
    testing::Values(SwitchCase{"Absent", [] { return HBRef<HBObject>(); }, true},
        SwitchCase{"False", [] { return HBRef<HBObject>(kHBFalse); }, false},
        SwitchCase{"Zero", [] { return HBRef<HBObject>(HBNumberCreate(0)); }, false},
        SwitchCase{"One", [] { return HBRef<HBObject>(HBNumberCreate(1)); }, true},
        SwitchCase{"Text", someText, true}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRMaterialArchive, StopsAtAnImageThatIsNotThere)
{
    LogLines log;
    auto material = ZDRMaterialCreate();
    auto library = ZDRLibraryCreate();
    auto image = ZDRImageCreateWithType(kZDRImageType2D);
    // The image gets ID 1, which the lists below use. The 0 given for emission does not keep the
    // ambient image from being set, while 7 is not in the library and ends the reading.
    ZDRLibraryAddEntry(library, image);
    auto profileList = HBDictionaryCreate({{"emissionImageID"_hb, HBNumberCreate(0).get()},
        {"ambientImageID"_hb, HBNumberCreate(1).get()},
        {"diffuseImageID"_hb, HBNumberCreate(7).get()},
        {"normalImageID"_hb, HBNumberCreate(1).get()}});
    auto list = HBDictionaryCreate({{"commonProfile"_hb, profileList}});
    HBRef<HBError> error;
    EXPECT_FALSE(finalizeFromLibrary(material, library, list, &error));
    EXPECT_TRUE(error);
    auto profile = ZDRMaterialGetCommonProfile(material);
    // Ambient is handled before diffuse and keeps its image, so a failure does not undo what was
    // set. Normal comes after and is not reached.
    EXPECT_EQ(ZDREffectCommonProfileGetImage(profile, kZDREffectPropertyAmbient), image.get());
    EXPECT_EQ(ZDREffectCommonProfileGetImage(profile, kZDREffectPropertyNormal), nullptr);

    // The filter comes last.
    profileList = HBDictionaryCreate({{"filterImageID"_hb, HBNumberCreate(7).get()},
        {"normalImageID"_hb, HBNumberCreate(1).get()}});
    list = HBDictionaryCreate({{"commonProfile"_hb, profileList}});
    EXPECT_FALSE(finalizeFromLibrary(material, library, list, nullptr));
    // Null after the first run, so this image was set in the second, before the filter failed.
    EXPECT_EQ(ZDREffectCommonProfileGetImage(profile, kZDREffectPropertyNormal), image.get());
}

TEST(ZDRMaterialArchive, NeedsNoCommonProfile)
{
    auto material = ZDRMaterialCreate();
    auto library = ZDRLibraryCreate();
    // Archived before the profile is removed, so the list holds a common profile that the material
    // no longer has a place for.
    auto list = HBDictionaryCreate({{"commonProfile"_hb, archiveProfile(material, library).get()},
        {"cullMode"_hb, HBNumberCreate(1).get()}});
    ZDRMaterialRemoveProfile(material, kZDREffectProfileCommon);
    ZDRFillLibraryForSerialization(material, library, nullptr);
    EXPECT_EQ(ZDRMaterialCopyEffectPropertyList(material, library, nullptr)->count(), 0);
    EXPECT_TRUE(ZDRInitWithPropertyList(material, list, nullptr, nullptr));
    EXPECT_TRUE(finalizeFromLibrary(material, library, list, nullptr));
    // Reading passes over the profile's entry and still applies the material's own cull mode,
    // where 1 means front.
    EXPECT_EQ(ZDRMaterialGetCullMode(material), kZDRCullModeFront);
}

// Bind infos

TEST(ZDRBindInfo, GivesWayToTheSetOfASlot)
{
    auto material = ZDRMaterialCreate();
    auto profile = ZDRMaterialGetCommonProfile(material);
    auto bindInfo = ZDREffectCommonProfileBindInfoCreate();
    // Asks the bind info with the profile beside it, since the slot's own UV set goes first when
    // it has one.
    auto uvSet = [&](int32_t property) {
        return ZDREffectCommonProfileBindInfoGetPropertyUVForCommonProfile(
            bindInfo, property, profile);
    };
    EXPECT_EQ(uvSet(kZDREffectPropertyReflective), -1);
    ZDREffectCommonProfileBindInfoSetPropertyUV(bindInfo, kZDREffectPropertyDiffuse, 3);
    EXPECT_EQ(uvSet(kZDREffectPropertyDiffuse), 3);
    ZDREffectCommonProfileSetUVSet(profile, kZDREffectPropertyDiffuse, 2);
    EXPECT_EQ(uvSet(kZDREffectPropertyDiffuse), 2);
    // Not a slot but a float property, and answered with 0 instead of -1.
    EXPECT_EQ(uvSet(kZDREffectPropertyFresnelExponent), 0);
}

TEST(ZDRBindInfo, KeepsSetsThatAnArchiveLacks)
{
    LogLines log;
    auto bindInfo = ZDREffectCommonProfileBindInfoCreate();
    ZDREffectCommonProfileBindInfoSetPropertyUV(bindInfo, kZDREffectPropertyFilter, 5);
    auto list = HBDictionaryCreateMutableCopy(
        HBCast<HBDictionary>(ZDRCopyPropertyList(bindInfo, nullptr, nullptr, nullptr)).get());
    // The list lacks the filter's set and has a different one for normal, so reading must change
    // one and leave the other alone.
    list->remove("filterUVSet"_hb);
    list->set("normalUVSet"_hb, HBNumberCreate(4));

    auto read = ZDREffectCommonProfileBindInfoCreateCopy(bindInfo);
    EXPECT_TRUE(HBEqual(read, bindInfo));
    EXPECT_TRUE(ZDRInitWithPropertyList(read, list, nullptr, nullptr));
    EXPECT_TRUE(ZDRFinalizeDeserialization(read, nullptr, list, nullptr));
    EXPECT_FALSE(HBEqual(read, bindInfo));
    ZDREffectCommonProfileBindInfoSetPropertyUV(bindInfo, kZDREffectPropertyNormal, 4);
    // Equal again once the original gets 4 for normal, which proves both that 4 was read and that
    // the filter's 5 was kept. Equal objects must also hash alike.
    EXPECT_TRUE(HBEqual(read, bindInfo));
    EXPECT_EQ(HBHash(read), HBHash(bindInfo));

    HBRef<HBError> error;
    list->set("normalUVSet"_hb, "text"_hb);
    EXPECT_FALSE(ZDRInitWithPropertyList(read, list, nullptr, &error));
    EXPECT_TRUE(error);
}

TEST(ZDRMaterial, HasNoPropertiesWithoutACommonProfile)
{
    auto material = ZDRMaterialCreate();
    ZDRMaterialRemoveProfile(material, kZDREffectProfileCommon);
    ZDRColor4 red{1, 0, 0, 1};
    // Without the profile there is nowhere to keep these values, so the setters do nothing and the
    // getters answer null or 0.
    ZDRMaterialSetColor(material, kZDREffectPropertyDiffuse, &red);
    ZDRMaterialSetFloatProperty(material, kZDREffectPropertyShininess, 2);
    EXPECT_EQ(ZDRMaterialGetColor(material, kZDREffectPropertyDiffuse), nullptr);
    EXPECT_EQ(ZDRMaterialGetImage(material, kZDREffectPropertyDiffuse), nullptr);
    EXPECT_EQ(ZDRMaterialGetFloatProperty(material, kZDREffectPropertyShininess), 0);
}
